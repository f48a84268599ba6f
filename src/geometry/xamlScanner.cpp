// Every edge writes its crossings of the window's rows straight into per-row lists, which are then sorted and read
// off. There is no list of active edges to keep, and a crossing is a plain integer: its column, doubled, plus one for
// an edge that runs upwards.
#include "geometry/xamlScanner.h"

#include <array>
#include <bit>

#include "common/cmnException.h"
#include "common/cmnWorkMeter.h"
#include "geometry/xamlVectorMath.h"

namespace {

constexpr uint32_t kStretchEdges = 64;
// Up to this many crossings in a row, an insertion sort is the quickest.
constexpr size_t kFewCrossings = 24;
// Rows are taken in batches of about this many crossings, which stay in the processor's cache.
constexpr size_t kBatchCrossings = 16384;

// Calls visit(from, to) for the edges `first` up to `end` of a figure, of which the last closes it.
template <class Visit>
void forEdges(std::span<const cmnPoint_t> points, size_t first, size_t end, Visit visit) {
    for (size_t i = first; i < end; ++i) {
        visit(points[i], points[i + 1 < points.size() ? i + 1 : 0]);
    }
}

std::span<const cmnPoint_t> filledPoints(const xamlGeomView_t& geometry, size_t figure) {
    const xamlGeomFigure_t& record = geometry.figures[figure];
    return record.isFilled() ? geometry.pointsOf(record) : std::span<const cmnPoint_t>();
}

// The bits of the winding number that say whether a point is inside; none for a rule that does not exist.
constexpr uint32_t insideBits(xamlFillRule rule) {
    return rule == xamlFillRule::EvenOdd ? 1 : rule == xamlFillRule::NonZero ? UINT32_MAX : 0;
}

// Writes the columns at which a sorted row enters and leaves the shape, without empty runs and gaps, and answers
// the end of what it wrote. It may write over the crossings themselves.
template <class Column>
Column* writeTransitions(std::span<const uint32_t> crossings, uint32_t inside, Column* const first) {
    Column* out = first;
    uint32_t winding = 0;
    for (const uint32_t crossing : crossings) {
        const bool before = (winding & inside) != 0;
        winding += (crossing & 1) * 2 - 1;
        if (before == ((winding & inside) != 0)) {
            continue;
        }
        const auto column = Column(crossing >> 1);
        if (out != first && out[-1] == column) {
            --out;
        } else {
            *out++ = column;
        }
    }
    return out;
}

// Sorts two or four crossings, which is what most rows have, without a branch that depends on them.
[[gnu::always_inline]] inline bool sortFew(std::span<uint32_t> crossings) {
    const auto order = [](uint32_t& low, uint32_t& high) {
        const uint32_t difference = (low ^ high) & -uint32_t(high < low);
        low ^= difference;
        high ^= difference;
    };
    if (crossings.size() == 2) {
        order(crossings[0], crossings[1]);
    } else if (crossings.size() == 4) {
        uint32_t a = crossings[0], b = crossings[1], c = crossings[2], d = crossings[3];
        order(a, b);
        order(c, d);
        order(a, c);
        order(b, d);
        order(b, c);
        std::ranges::copy(std::array{a, b, c, d}, crossings.begin());
    }
    return crossings.size() <= 2 || crossings.size() == 4;
}

template <class T>
T* atLeast(std::vector<T>& buffer, size_t size) {
    if (buffer.size() < size) {
        buffer.resize(std::max(size, 2 * buffer.size()));
    }
    return buffer.data();
}

}  // namespace

xamlRowIndex::xamlRowIndex(const xamlGeomView_t& geometry) {
    if (!std::ranges::all_of(geometry.points, xamlIsFinite)) {
        return;
    }
    uint32_t taken = kStretchEdges;
    for (uint32_t figure = 0; figure < geometry.figures.size(); ++figure) {
        const auto points = filledPoints(geometry, figure);
        uint32_t edge = 0;
        forEdges(points, 0, points.size(), [&](cmnPoint_t a, cmnPoint_t b) {
            if (taken == kStretchEdges) {
                stretches_.push_back({figure, edge, FLT_MAX, -FLT_MAX});
                taken = 0;
            }
            Stretch& stretch = stretches_.back();
            stretch.top = std::min({stretch.top, a.y, b.y});
            stretch.bottom = std::max({stretch.bottom, a.y, b.y});
            ++taken;
            ++edge;
        });
    }
    stretches_.push_back({uint32_t(geometry.figures.size()), 0, 0, 0});
}

// Adds the edges `first` up to `end` of a figure, of which the last closes it. Whether an edge meets a row, and which
// way it runs, cannot be predicted, so the loop decides both without branching.
bool xamlScanner::addEdges(std::span<const cmnPoint_t> points, size_t first, size_t end, const cmnRect_t& window) {
    if (first >= end) {
        return true;
    }
    cmnSpend(cmnPrice::Edge, end - first);
    const auto rowOf = [top = window.top, bottom = window.bottom](float y) {
        return cmnRoundEdge(y, top, bottom) - top;
    };
    Edge* const edges = atLeast(edges_, edgeCount_ + end - first);
    size_t count = edgeCount_;
    int32_t fromRow = rowOf(points[first].y);
    bool finite = true;
    forEdges(points, first, end, [&](const cmnPoint_t& from, const cmnPoint_t& to) {
        const int32_t toRow = rowOf(to.y);
        const bool upward = toRow < fromRow;
        Edge& edge = edges[count];
        edge.upper = *(upward ? &to : &from);
        edge.dxdy = (double(to.x) - from.x) / (double(to.y) - from.y);
        edge.firstRow = std::min(fromRow, toRow);
        edge.endRow = std::max(fromRow, toRow);
        edge.upward = upward;
        count += fromRow != toRow;
        fromRow = toRow;
        finite &= xamlIsFinite(to);
    });
    edgeCount_ = count;
    return finite;
}

bool xamlScanner::collectEdges(const xamlGeomView_t& geometry, const cmnRect_t& window, const xamlRowIndex* index) {
    edgeCount_ = 0;
    if (window.isEmpty()) {
        return false;
    }
    bool finite = true;
    const auto addStretch = [&](const xamlRowIndex::Stretch& from, const xamlRowIndex::Stretch& to) {
        for (size_t figure = from.figure; figure <= to.figure && figure < geometry.figures.size(); ++figure) {
            const auto points = filledPoints(geometry, figure);
            finite &= addEdges(points, figure == from.figure ? from.edge : 0,
                               figure == to.figure ? to.edge : points.size(), window);
        }
    };
    if (!index) {
        addStretch({}, {uint32_t(geometry.figures.size()), 0, 0, 0});
    }
    cmnSpend(cmnPrice::Child, index ? index->stretches_.size() : geometry.figures.size());
    for (size_t i = 0; index && i + 1 < index->stretches_.size(); ++i) {
        const xamlRowIndex::Stretch& stretch = index->stretches_[i];
        if (stretch.bottom >= double(window.top) && stretch.top <= double(window.bottom)) {
            addStretch(stretch, index->stretches_[i + 1]);
        }
    }
    return finite && edgeCount_ != 0;
}

void xamlScanner::sortCrossings(std::span<uint32_t> crossings, uint32_t width) {
    const size_t count = crossings.size();
    cmnSpend(cmnPrice::Comparison, std::min<size_t>(count * size_t(std::bit_width(count)), count + width));
    if (count <= kFewCrossings) {
        for (size_t i = 1; i < count; ++i) {
            const uint32_t crossing = crossings[i];
            size_t j = i;
            for (; j > 0 && crossings[j - 1] > crossing; --j) {
                crossings[j] = crossings[j - 1];
            }
            crossings[j] = crossing;
        }
    } else if (count < width / 8) {
        std::ranges::sort(crossings);
    } else {
        histogram_.assign(2 * (size_t(width) + 1), 0);
        for (const uint32_t crossing : crossings) {
            ++histogram_[crossing];
        }
        auto out = crossings.begin();
        for (uint32_t crossing = 0; out != crossings.end(); ++crossing) {
            out = std::fill_n(out, histogram_[crossing], crossing);
        }
    }
}

// Calls row(index, sorted crossings) for each row of the window. column(x) gives the column within the window.
template <class Column, class Row>
void xamlScanner::scanRows(const cmnRect_t& window, Column column, Row row) {
    const int32_t height = window.height();
    cmnSpend(cmnPrice::Row, uint64_t(height));
    rowCounts_.assign(size_t(height) + 1, 0);
    uint32_t* const counts = rowCounts_.data();
    const std::span<const Edge> edges(edges_.data(), edgeCount_);
    for (const Edge& edge : edges) {
        ++counts[edge.firstRow];
        --counts[edge.endRow];
    }

    // Each batch looks at all edges, so it must hold enough crossings to be worth that.
    const size_t batchSize = std::max(kBatchCrossings, 4 * edges.size());
    uint32_t active = 0;
    for (int32_t first = 0, end = 0; first < height; first = end) {
        // counts[y] turns from the change in the number of edges into the place of the row's next crossing.
        size_t total = 0;
        for (; end < height && total < batchSize; ++end) {
            active += counts[end];
            counts[end] = uint32_t(total);
            total += active;
        }
        cmnSpend(cmnPrice::Crossing, total);
        uint32_t* const crossings = atLeast(crossings_, total);
        for (const Edge edge : edges) {
            const int32_t from = std::max(edge.firstRow, first), to = std::min(edge.endRow, end);
            double sampled = double(window.top) + from + kCmnSamplingPoint;
            for (int32_t y = from; y < to; ++y, sampled += 1) {
                crossings[counts[y]++] = column(edge.upper.x + (sampled - edge.upper.y) * edge.dxdy) * 2 + edge.upward;
            }
        }
        uint32_t start = 0;
        for (int32_t y = first; y < end; start = counts[y++]) {
            const std::span<uint32_t> list(crossings + start, crossings + counts[y]);
            if (!sortFew(list)) {
                sortCrossings(list, uint32_t(window.width()));
            }
            row(y, list);
        }
    }
}

xamlRuns_t xamlScanner::scanSpans(const xamlGeomView_t& geometry, xamlFillRule rule, const cmnRect_t& rect,
                                  int32_t minX, const xamlRowIndex* index) {
    xamlRuns_t runs{rect, cmnRect_t::empty(), {}, {}};
    const int32_t width = rect.width();
    if (width > kMaxSpanWidth) {
        throw cmnException("xamlScanner::scanSpans", "Too wide for a run-length mask; width: %d", width);
    }
    if (minX >= width || !collectEdges(geometry, rect, index)) {
        return runs;
    }

    const int32_t left = rect.left, low = left + std::max(minX, 0), high = rect.right;
    const uint32_t inside = insideBits(rule);
    uint32_t* const rowEnds = atLeast(rowEnds_, size_t(rect.height()));
    size_t used = 0;
    uint64_t covered = 0;
    cmnRect_t ink{width, rect.height(), 0, 0};
    scanRows(
        rect, [=](double x) { return uint32_t(cmnRoundEdge(x, low, high) - left); },
        [&](int32_t y, std::span<const uint32_t> crossings) {
            uint16_t* const first = atLeast(transitions_, used + crossings.size() + 1) + used;
            uint16_t* end = writeTransitions(crossings, inside, first);
            if (end != first) {
                ink = {std::min<int32_t>(ink.left, first[0]), std::min(ink.top, y),
                       std::max<int32_t>(ink.right, end[-1]), y + 1};
            }
            for (const uint16_t* run = first; run != end; run += 2) {
                covered += run[1] - run[0];
            }
            if (end == first || end[-1] != width) {
                *end++ = uint16_t(width);
            }
            used += size_t(end - first);
            rowEnds[y] = uint32_t(used);
        });
    if (!ink.isEmpty()) {
        runs.ink = ink.translated(rect.left, rect.top);
    }
    runs.rowEnds = {rowEnds, size_t(rect.height())};
    runs.transitions = {transitions_.data(), used};
    runs.covered = covered;
    return runs;
}

bool xamlScanner::scanFill(const xamlGeomView_t& geometry, xamlFillRule rule, const cmnRect_t& rect,
                           const xamlMaskRows_t& mask, const xamlRowIndex* index) {
    if (!collectEdges(geometry, rect, index)) {
        return false;
    }
    const double low = rect.left, high = rect.right;
    uint64_t runCount = 0;
    const uint32_t inside = insideBits(rule);
    scanRows(
        rect, [=](double x) { return uint32_t(int32_t(std::clamp(x, low, high)) - rect.left); },
        [&](int32_t y, std::span<uint32_t> crossings) {
            const uint32_t* const end = writeTransitions(crossings, inside, crossings.data());
            runCount += uint64_t(end - crossings.data()) / 2;
            for (const uint32_t* run = crossings.data(); run != end; run += 2) {
                mask.cover(rect.top + y, rect.left + int32_t(run[0]), rect.left + int32_t(run[1]));
            }
        });
    cmnSpend(cmnPrice::Row, runCount);
    return true;
}
