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
        int32_t step;       // +1 for an edge that runs upwards, else -1.
        int32_t lowRow;
        int32_t endRow;
    };

    void clear();
    // What it takes of the temporary pool.
    size_t size() const { return 42 * edges_.size() + 2 * columns_.size(); }

    // The crossings of one edge, row after row, and then what they have in common.
    void add(int32_t row, int32_t column) {
        lastRow_ = row;
        columns_.push_back(uint16_t(column));
    }
    void closeEdge(bool upwards);

    // Uses the table up, calling `boundary(row, column)` wherever a row passes into or out of the ink.
    template <class Boundary>
    void walk(int32_t rows, Boundary boundary) {
        sortByLowRow();
        auto waiting = edges_.cbegin();
        for (int32_t row = 0; row < rows; ++row) {
            for (; waiting != edges_.cend() && waiting->lowRow <= row; ++waiting) {
                activate(*waiting);
            }
            sortActive();
            walkRow(row, boundary);
            advance(row + 1);
        }
    }

private:
    uint16_t columnOf(const Edge_t& edge) const { return columns_[edge.crossing]; }

    template <class Boundary>
    void walkRow(int32_t row, Boundary& boundary) const {
        int32_t winding = 0;
        bool inside = false;
        for (size_t i = 0; i < active_.size(); ++i) {
            const Edge_t& edge = active_[i];
            winding += edge.step;
            if (inside != (winding != 0) && (i + 1 == active_.size() || columnOf(active_[i + 1]) != columnOf(edge))) {
                inside = !inside;
                boundary(row, columnOf(edge));
            }
        }
    }

    void sortByLowRow();
    void activate(const Edge_t& edge);
    void sortActive();
    void advance(int32_t nextRow);

    std::vector<uint16_t> columns_;
    std::vector<Edge_t> edges_;
    std::vector<Edge_t> active_;
    size_t edgeStart_ = 0;
    int32_t lastRow_ = 0;
};
