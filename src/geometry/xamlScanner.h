// Scan conversion of flattened geometry in device pixels, sampled once in each pixel and without
// anti-aliasing. A pixel's coverage never depends on the window that it is scanned in.
#pragma once

#include <vector>

#include "geometry/xamlGeomData.h"
#include "geometry/xamlMaskRows.h"

// A run-length mask. Each row starts uncovered, switches at each of its transitions (x relative to rect.left) and
// ends with the width of `rect`, which also closes a run that reaches the right edge.
struct xamlRuns_t {
    cmnRect_t rect;
    cmnRect_t ink;                      // the box of the covered pixels
    std::span<const uint32_t> rowEnds;  // for each row of `rect`, the transitions of all rows up to it
    std::span<const uint16_t> transitions;
    uint64_t covered = 0;  // pixels

    // Nothing is covered; the tables may then be missing.
    bool empty() const { return ink.isEmpty(); }

    // Calls visit(y, x0, x1) for each run, in page pixels.
    template <class Visit>
    void forEach(Visit visit) const {
        for (int32_t y = ink.top; y < ink.bottom; ++y) {
            const auto row = static_cast<size_t>(y - rect.top);
            for (uint32_t i = row ? rowEnds[row - 1] : 0; i + 1 < rowEnds[row]; i += 2) {
                visit(y, rect.left + transitions[i], rect.left + transitions[i + 1]);
            }
        }
    }
};

// The rows that each stretch of a large geometry's edges touches, so that a band visits only the stretches it meets.
// It holds for as long as the geometry is unchanged.
class xamlRowIndex {
public:
    // Below this many points an index does not pay.
    static constexpr size_t kMinPoints = 512;

    explicit xamlRowIndex(const xamlGeomView_t& geometry);

private:
    friend class xamlScanner;

    // The edges from edge `edge` of figure `figure` up to the start of the next stretch.
    struct Stretch {
        uint32_t figure, edge;
        float top, bottom;
    };
    std::vector<Stretch> stretches_;  // ends with one that marks the end; empty when nothing can be drawn
};

// Owns the working memory of scan conversion, which only grows: keep one for as long as drawing goes on. Every filled
// figure counts, closed or not. A geometry with a coordinate that is not finite covers nothing. Scanning is paid
// for (xamlWork.h), and so may throw.
class xamlScanner {
public:
    static constexpr int32_t kMaxSpanWidth = 65535;

    // The runs within `rect`, leaving its first minX columns uncovered; crossings round to the nearest pixel edge.
    // The result is valid until the next scan. Throws cmnException for a rectangle wider than kMaxSpanWidth.
    xamlRuns_t scanSpans(const xamlGeomView_t& geometry, xamlFillRule rule, const cmnRect_t& rect, int32_t minX = 0,
                         const xamlRowIndex* index = nullptr);

    // Adds the coverage within `rect`, which lies inside the mask, to the mask; crossings are truncated.
    // Answers whether any edge met the rows.
    bool scanFill(const xamlGeomView_t& geometry, xamlFillRule rule, const cmnRect_t& rect, const xamlMaskRows_t& mask,
                  const xamlRowIndex* index = nullptr);

private:
    struct Edge {
        cmnPoint_t upper;
        double dxdy;
        int32_t firstRow, endRow;  // within the window, relative to its top
        uint32_t upward;
    };

    bool addEdges(std::span<const cmnPoint_t> points, size_t first, size_t end, const cmnRect_t& window);
    bool collectEdges(const xamlGeomView_t& geometry, const cmnRect_t& window, const xamlRowIndex* index);
    void sortCrossings(std::span<uint32_t> crossings, uint32_t width);
    template <class Column, class Row>
    void scanRows(const cmnRect_t& window, Column column, Row row);

    std::vector<Edge> edges_;
    size_t edgeCount_ = 0;  // in use
    std::vector<uint32_t> rowCounts_;
    std::vector<uint32_t> crossings_;
    std::vector<uint32_t> histogram_;
    std::vector<uint32_t> rowEnds_;
    std::vector<uint16_t> transitions_;
};
