#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct tvlPoint_t {
    int32_t x = 0;
    int32_t y = 0;

    bool operator==(const tvlPoint_t&) const = default;
};

struct tvlBox_t {
    int32_t xMin = 0;
    int32_t yMin = 0;
    int32_t xMax = 0;
    int32_t yMax = 0;

    bool operator==(const tvlBox_t&) const = default;
};

enum class tvlSegment : uint8_t { Move = 0, Line = 1, Quadratic = 2, Cubic = 3 };

// The number of points that a segment adds: its control points and its end.
constexpr uint32_t tvlPointCount(tvlSegment segment) {
    return segment == tvlSegment::Move ? 1 : static_cast<uint32_t>(segment);
}

struct tvlContourHeader_t {
    uint32_t firstSegment = 0;
    uint32_t segmentCount = 0;  // The move counts.
    uint32_t firstPoint = 0;
    uint32_t pointCount = 0;
    bool reversed = false;  // The ink is on the left (counter-clockwise outer contours) instead of the right.

    bool operator==(const tvlContourHeader_t&) const = default;
};

// Contours in fixed point, y upwards. Each starts with its one move and ends on its starting point.
struct tvlOutline_t {
    std::vector<tvlContourHeader_t> contours;
    std::vector<tvlSegment> segments;
    std::vector<tvlPoint_t> points;

    std::span<const tvlSegment> segmentsOf(const tvlContourHeader_t& contour) const {
        return {segments.data() + contour.firstSegment, contour.segmentCount};
    }
    std::span<const tvlPoint_t> pointsOf(const tvlContourHeader_t& contour) const {
        return {points.data() + contour.firstPoint, contour.pointCount};
    }

    void clear() {
        contours.clear();
        segments.clear();
        points.clear();
    }
    void moveTo(tvlPoint_t to, bool reversed) {
        contours.push_back({uint32_t(segments.size()), 0, uint32_t(points.size()), 0, reversed});
        add(tvlSegment::Move, to);
    }
    void lineTo(tvlPoint_t to) { add(tvlSegment::Line, to); }
    void quadTo(tvlPoint_t control, tvlPoint_t to) { add(tvlSegment::Quadratic, control, to); }
    void cubicTo(tvlPoint_t first, tvlPoint_t second, tvlPoint_t to) { add(tvlSegment::Cubic, first, second, to); }

    bool operator==(const tvlOutline_t&) const = default;

private:
    template <class... Points>
    void add(tvlSegment segment, Points... added) {
        segments.push_back(segment);
        (points.push_back(added), ...);
        contours.back().segmentCount += 1;
        contours.back().pointCount += sizeof...(added);
    }
};

// One bit per pixel, 1 for ink, the top row first and the leftmost pixel in the most significant bit.
struct tvlBitmap_t {
    uint16_t rowBytes = 0;  // A multiple of the configured alignment. Bits beyond `width` are not part of the glyph.
    uint16_t rows = 0;
    uint16_t width = 0;
    uint16_t height = 0;
    // From the glyph's origin to the left of the first column and up to the top of the top row, in 1/16 pixel.
    int32_t left = 0;
    int32_t top = 0;
    bool embedded = false;  // Copied from a bitmap strike of the font.
    std::vector<uint8_t> bits;

    bool operator==(const tvlBitmap_t&) const = default;
};

enum class tvlGlyphKind : uint8_t { Bitmap = 0, Outline = 1 };

// A finished glyph. It belongs to the engine's cache and is valid until the next call on that context.
struct tvlGlyph_t {
    tvlGlyphKind kind = tvlGlyphKind::Bitmap;

    uint16_t advance = 0;  // In design units, emboldening included.
    uint16_t unitsPerEm = 0;
    uint16_t deviceAdvance = 0;  // In 1/16 pixel when it is whole pixels along an axis, else 0.
    tvlPoint_t advanceVector;    // In 16.16 pixels.

    tvlBitmap_t bitmap;

    // Relative to the glyph's origin; a coordinate c stands for c * 2^exponent pixels.
    tvlOutline_t outline;
    tvlBox_t bounds;
    int16_t exponent = 0;
};

// What the font says about a glyph, in design units.
struct tvlMetrics_t {
    tvlBox_t box;
    tvlPoint_t sideBearing;
    int32_t advance = 0;
    int32_t unitsPerEm = 0;
};
