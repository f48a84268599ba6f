#pragma once

#include <array>
#include <optional>
#include <vector>

#include "common/cmnByteView.h"

// The output level of each sample value (row) against each threshold (column), for a screen that has one threshold a
// pixel but more than two levels.
using htLevelTable = std::array<std::array<uint8_t, 256>, 256>;
void htLevelTableFill(htLevelTable& table, unsigned levels);

// One screen as a "tHsG" screen set stores it.
struct htScreenData_t {
    // Each throws cmnRangeError for a set that is cut short.
    static bool IsScreenSet(cmnByteView set) { return set.u32(0) == cmnTag("tHsG"); }
    // The screen of that channel and depth; a 1-bit screen stands in for one of 2 to 4 bits.
    static std::optional<htScreenData_t> Find(cmnByteView set, uint32_t channel, uint32_t bits);

    uint32_t width, height;
    uint32_t thresholdsPerPixel;
    cmnByteView thresholds;
};

// A threshold screen, tiled over the device from its origin.
class htScreen_t {
public:
    // The cell is not empty. With a level table, which outlives the screen, it has one threshold a pixel.
    htScreen_t(const htScreenData_t& data, const htLevelTable* levelTable);

    // The size of a solid colour's tile, a whole number of cells.
    uint32_t wrapWidth() const;
    uint32_t height() const { return height_; }

    // The levels of `count` samples that start at device position (x, y).
    void screenRow(const uint8_t* samples, size_t count, int64_t x, int64_t y, uint8_t* levels) const;

private:
    uint32_t width_, height_, thresholdsPerPixel_;
    size_t run_;                       // samples that are screened in one go: a multiple of the cell's width
    std::vector<uint8_t> thresholds_;  // by row, then by rank: run_ + width_ each, so a run fits at every phase
    const htLevelTable* levelTable_;
};
