#pragma once

#include <cstdint>
#include <optional>
#include <vector>

// The unprintable border of a sheet, in 1/96 inch.
struct cfgBorder_t {
    float left, top, right, bottom;
};

// The printer data value "Margin": rows that each give the border of a set of papers. The first row that fits
// decides; when it has no resolution, there is no answer. Paper sizes are in 0.1 mm.
class cfgPaperOffsets {
public:
    enum Orientations : uint16_t { kPortrait = 0x1, kLandscape = 0x2 };

    cfgPaperOffsets() = default;
    explicit cfgPaperOffsets(std::vector<uint8_t> data) : data_(std::move(data)) {}

    // For a standard paper; without an orientation, the rows' own are not looked at.
    std::optional<cfgBorder_t> forPaperCode(uint32_t code, std::optional<Orientations> orientation) const;
    std::optional<cfgBorder_t> forCustomSize(float width, float height) const;

private:
    std::vector<uint8_t> data_;
};
