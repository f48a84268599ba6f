// Shapes to try, and slow but plain ways to say which pixels they cover.
#pragma once

#include <random>
#include <string>
#include <vector>

#include "geometry/xamlScanner.h"

using testPoints = std::vector<cmnPoint_t>;

// An open figure is filled too; it only lacks the closing edge when stroked. Tests pass 0 for a
// figure without fill.
inline constexpr uint32_t kOpen = xamlGeomFigure_t::kFilled;
inline constexpr uint32_t kClosed = xamlGeomFigure_t::kFilled | xamlGeomFigure_t::kClosed;

inline testPoints testRandomPoints(std::mt19937& random, size_t count, float low, float high) {
    std::uniform_real_distribution<float> coordinate(low, high);
    testPoints points(count);
    for (cmnPoint_t& point : points) {
        // Braces fix the order in which x and y are drawn, so a seed gives the same points however
        // the compiler orders arguments.
        point = {coordinate(random), coordinate(random)};
    }
    return points;
}

inline double testDistanceToEdge(cmnPoint_t p, cmnPoint_t a, cmnPoint_t b) {
    const double dx = double(b.x) - a.x, dy = double(b.y) - a.y, squared = dx * dx + dy * dy;
    // The nearest point is kept between a and b. For (5, 3) and the edge from (0, 0) to (4, 0), t
    // is 20 / 16, cut to 1, and the distance is hypot(1, 3). If a and b coincide, t is 0 and the
    // distance to that point is left.
    const double t = squared > 0 ? std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / squared, 0.0, 1.0) : 0;
    return std::hypot(p.x - a.x - t * dx, p.y - a.y - t * dy);
}

inline double testDistanceToPolyline(cmnPoint_t p, std::span<const cmnPoint_t> points) {
    // Fewer than two points make no edge, and the answer is then infinity.
    double nearest = INFINITY;
    for (size_t i = 1; i < points.size(); ++i) {
        nearest = std::min(nearest, testDistanceToEdge(p, points[i - 1], points[i]));
    }
    return nearest;
}

inline int testWinding(const xamlGeomView_t& geometry, double x, double y) {
    int winding = 0;
    for (const xamlGeomFigure_t& figure : geometry.figures) {
        const auto points = geometry.pointsOf(figure);
        for (size_t i = 0; i < points.size() && figure.isFilled(); ++i) {
            // The last point connects back to the first whether or not the figure is closed, as
            // filling requires.
            const cmnPoint_t a = points[i], b = points[(i + 1) % points.size()];
            // Counts edges that cross the row to the left of x. Comparing both ends with the same
            // strict test counts a corner on the row once and skips level edges.
            if ((a.y < y) != (b.y < y) && a.x + (y - a.y) * (double(b.x) - a.x) / (double(b.y) - a.y) < x) {
                winding += a.y < y ? 1 : -1;
            }
        }
    }
    return winding;
}

// A 1-bit mask at the page's origin.
struct testMask {
    int width, height;
    // The size is computed from width and height, so they must be declared before this member.
    std::vector<uint8_t> bits = std::vector<uint8_t>(size_t(stride() * height));

    int stride() const { return (width + 7) / 8; }
    cmnRect_t rect() const { return {0, 0, width, height}; }
    xamlMaskRows_t rows() { return {bits.data(), stride(), 0, 0}; }
    // The leftmost pixel is the highest bit of its byte. Pixel 10 is in byte 1, shifted down by 5.
    bool at(int x, int y) const { return bits[size_t(y * stride() + x / 8)] >> (7 - x % 8) & 1; }
    void add(const xamlRuns_t& runs) {
        runs.forEach([this](int32_t y, int32_t x0, int32_t x1) { rows().cover(y, x0, x1); });
    }
    // Rows of '#' and '.', each followed by '|'.
    std::string sketch() const {
        std::string text;
        for (int y = 0; y < height; ++y, text += '|') {
            for (int x = 0; x < width; ++x) {
                text += at(x, y) ? '#' : '.';
            }
        }
        return text;
    }
};
