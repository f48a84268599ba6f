#pragma once

#include <vector>

#include "common/cmnMath.h"
#include "render/gphFormat.h"

// From page pixels to the samples of one plane.
class gphPlaneScale {
public:
    gphPlaneScale(gphSampling_t plane, gphSampling_t format)
        : x_(float(plane.x) / float(format.x)), y_(float(plane.y) / float(format.y)) {}

    pixPoint_t operator()(pixPoint_t point) const {
        return {cmnRound(float(point.x) * x_), cmnRound(float(point.y) * y_)};
    }
    cmnRect_t operator()(const cmnRect_t& rect) const {
        const pixPoint_t first = (*this)(pixPoint_t{rect.left, rect.top});
        const pixPoint_t last = (*this)(pixPoint_t{rect.right, rect.bottom});
        return {first.x, first.y, last.x, last.y};
    }

    // For each sample of the scaled area, the pixel that it belongs to, counted from the area's edge.
    std::vector<int32_t> columnsOf(const cmnRect_t& area) const { return pixelsOf(area.left, area.right, x_); }
    std::vector<int32_t> rowsOf(const cmnRect_t& area) const { return pixelsOf(area.top, area.bottom, y_); }

private:
    static std::vector<int32_t> pixelsOf(int32_t begin, int32_t end, float scale) {
        std::vector<int32_t> pixels;
        const int32_t firstSample = cmnRound(float(begin) * scale);
        for (int32_t pixel = begin; pixel < end; ++pixel) {
            pixels.resize(size_t(cmnRound(float(pixel + 1) * scale) - firstSample), pixel - begin);
        }
        return pixels;
    }

    float x_, y_;
};
