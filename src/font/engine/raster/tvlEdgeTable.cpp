/*
 * Collects the columns where edges cross the rows, then sweeps upwards over the edges active on
 * each row. Each edge is a run within columns_, followed by index, so its crossings must be closed
 * before those of another edge are added. Active edges are kept in column order, as the winding
 * count runs from left to right.
 */
#include "font/engine/raster/tvlEdgeTable.h"

#include "common/cmnWorkMeter.h"

void tvlEdgeTable_t::clear() {
    columns_.clear();
    edges_.clear();
    active_.clear();
    edgeStart_ = 0;
}

void tvlEdgeTable_t::closeEdge(bool upwards) {
    const int32_t count = int32_t(columns_.size() - edgeStart_);
    if (count == 0) {
        return;
    }
    // Upward crossings on rows 3, 4, 5 and downward ones on 5, 4, 3 both give lowRow 3 and endRow
    // 6; the latter start from their last crossing and step back.
    const int32_t lowRow = upwards ? lastRow_ - (count - 1) : lastRow_;
    edges_.push_back({uint32_t(upwards ? edgeStart_ : columns_.size() - 1), upwards ? 1 : -1, lowRow, lowRow + count});
    edgeStart_ = columns_.size();
}

// Of edges that start on one row, the one closed last comes first.
void tvlEdgeTable_t::sortByLowRow() {
    std::ranges::sort(edges_, [](const Edge_t& a, const Edge_t& b) {
        return a.lowRow != b.lowRow ? a.lowRow < b.lowRow : a.crossing > b.crossing;
    });
}

void tvlEdgeTable_t::activate(const Edge_t& edge) {
    cmnSpend(cmnPrice::Comparison, active_.size());
    const uint16_t column = columnOf(edge);
    active_.insert(std::ranges::find_if(active_, [&](const Edge_t& other) { return columnOf(other) >= column; }), edge);
}

// Edges seldom change their order from one row to the next.
void tvlEdgeTable_t::sortActive() {
    const auto column = [this](const Edge_t& edge) { return columnOf(edge); };
    if (!std::ranges::is_sorted(active_, {}, column)) {
        cmnSpend(cmnPrice::FontPoint, active_.size());
        std::ranges::stable_sort(active_, {}, column);
    }
}

void tvlEdgeTable_t::advance(int32_t nextRow) {
    // Finished edges go first, as one more step would take them out of their own run.
    std::erase_if(active_, [&](const Edge_t& edge) { return edge.endRow <= nextRow; });
    for (Edge_t& edge : active_) {
        edge.crossing += uint32_t(edge.step);
    }
}
