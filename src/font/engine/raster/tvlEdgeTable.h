#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

// The scanline crossings of an outline, kept by monotone edge, for the non-zero winding rule.
// Rows count upwards from 0.
class tvlEdgeTable_t {
public:
    struct Edge_t {
        uint32_t crossing;  // Its column on the current row, as an index; the next row's is `step` further.
        int32_t step;
        int32_t lowRow;
        int32_t endRow;
        int32_t direction;  // +1 when the ink lies to its right, else -1.
        uint32_t contour;
    };

    void clear();
    // What it takes of the temporary pool.
    size_t size() const { return 42 * edges_.size() + 2 * columns_.size(); }

    // The crossings of one edge, row after row, and then what they have in common.
    void add(int32_t row, int32_t column) {
        lastRow_ = row;
        columns_.push_back(uint16_t(column));
    }
    void closeEdge(bool upwards, bool inkOnRight, uint32_t contour);

    // Uses the table up, calling `boundary(row, column, edge, entering)` wherever a row passes into or out of the ink.
    // Of several edges in one column the last stands for all. With `repeat`, boundaries to the left of the first place
    // where edges have changed their order since the row below are reported twice.
    template <class Boundary>
    void walk(int32_t rows, bool repeat, Boundary boundary) {
        sortByLowRow();
        auto waiting = edges_.cbegin();
        for (int32_t row = 0; row < rows; ++row) {
            for (; waiting != edges_.cend() && waiting->lowRow <= row; ++waiting) {
                activate(*waiting);
            }
            if (const size_t ordered = orderedCount(); ordered != active_.size()) {
                walkRow(row, repeat ? ordered - 1 : 0, boundary);
                sortActive();
            }
            walkRow(row, active_.size(), boundary);
            advance(row + 1);
        }
    }

private:
    uint16_t columnOf(const Edge_t& edge) const { return columns_[edge.crossing]; }

    template <class Boundary>
    void walkRow(int32_t row, size_t count, Boundary& boundary) const {
        int32_t winding = 0;
        bool inside = false;
        for (size_t i = 0; i < count; ++i) {
            const Edge_t& edge = active_[i];
            winding += edge.direction;
            if (inside != (winding != 0) && (i + 1 == active_.size() || columnOf(active_[i + 1]) != columnOf(edge))) {
                inside = !inside;
                boundary(row, columnOf(edge), edge, inside);
            }
        }
    }

    void sortByLowRow();
    void activate(const Edge_t& edge);
    size_t orderedCount() const;
    void sortActive();
    void advance(int32_t nextRow);

    std::vector<uint16_t> columns_;
    std::vector<Edge_t> edges_;
    std::vector<Edge_t> active_;
    size_t edgeStart_ = 0;
    int32_t lastRow_ = 0;
};
