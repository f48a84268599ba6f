// Some of an image's rows and columns, taken as a smaller image. One that is far larger than it is shown is decoded
// into that, so that its memory is in step with the device's pixels and not with its own.
#pragma once

#include <vector>

#include "common/cmnGeometry.h"
#include "kernels/pixSurface.h"

// `count` of the `length` positions from `first`, evenly spread.
struct xpsImageAxis_t {
    // Which of the positions that a sample stands for is taken. Counted from the far end, Last is the same as First.
    enum class Pick { First, Middle, Last };

    int32_t first = 0, length = 0, count = 0;
    Pick pick = Pick::First;

    int32_t at(int64_t index) const {
        const int64_t bias = pick == Pick::First ? 0 : pick == Pick::Middle ? length / 2 : length - 1;
        return first + int32_t((index * length + bias) / count);
    }
    friend bool operator==(const xpsImageAxis_t&, const xpsImageAxis_t&) = default;
};

struct xpsImageGrid_t {
    // Every pixel.
    static xpsImageGrid_t Whole(pixSize_t size) { return {{0, size.width, size.width}, {0, size.height, size.height}}; }
    // At most `size` of the pixels of a rectangle.
    static xpsImageGrid_t Over(const cmnRect_t& rect, pixSize_t size, xpsImageAxis_t::Pick pickX,
                               xpsImageAxis_t::Pick pickY) {
        return {{rect.left, rect.width(), std::clamp(size.width, 1, rect.width()), pickX},
                {rect.top, rect.height(), std::clamp(size.height, 1, rect.height()), pickY}};
    }

    cmnRect_t bounds() const { return {0, 0, columns.count, rows.count}; }
    // The image's pixels that a rectangle of the grid is taken from.
    cmnRect_t sourceOf(const cmnRect_t& rect) const {
        return {columns.at(rect.left), rows.at(rect.top), columns.at(rect.right - 1) + 1, rows.at(rect.bottom - 1) + 1};
    }
    friend bool operator==(const xpsImageGrid_t&, const xpsImageGrid_t&) = default;

    xpsImageAxis_t columns, rows;
};

// Copies the samples from `left` up to `right` of an axis out of a row, into a row that starts with sample `left`.
class xpsImageSampler {
public:
    // The source row holds every `sourceStep`th column from `sourceLeft`; samples that it lacks are left alone.
    xpsImageSampler(const xpsImageAxis_t& columns, int32_t left, int32_t right, uint32_t bitsPerPixel,
                    int32_t sourceLeft = 0, int32_t sourceStep = 1);

    void operator()(uint8_t* row, const uint8_t* source) const;
    // That it copies for one row, for cmnPrice.
    uint64_t bytes() const { return moves_.size(); }

private:
    struct Move_t {
        uint32_t to, from;
    };

    std::vector<Move_t> moves_;
    uint32_t bits_;
};
