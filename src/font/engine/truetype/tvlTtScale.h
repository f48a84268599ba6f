// How the TrueType driver splits a transform. Hinting needs upright axes, so a glyph is scaled by the size of the em,
// stretched along its own axes, hinted, and only then given what remains: rotation, shear and mirroring.
#pragma once

#include <cstdint>

#include "font/engine/core/tvlFixed.h"

// 16.16; a point goes to (x xx + y yx, x xy + y yy).
struct tvlTtMatrix_t {
    int32_t xx = kTvlOne, xy = 0, yx = 0, yy = kTvlOne;

    tvlPoint_t apply(tvlPoint_t p) const {
        return {tvlAdd(tvlFixMul(p.x, xx), tvlFixMul(p.y, yx)), tvlAdd(tvlFixMul(p.x, xy), tvlFixMul(p.y, yy))};
    }
    // This one first.
    tvlTtMatrix_t then(const tvlTtMatrix_t& second) const {
        const tvlPoint_t x = second.apply({xx, xy});
        const tvlPoint_t y = second.apply({yx, yy});
        return {x.x, x.y, y.x, y.y};
    }
    // For points that have been stretched already.
    tvlTtMatrix_t after(tvlPoint_t stretch) const {
        return {tvlFixDiv(xx, stretch.x), tvlFixDiv(xy, stretch.x), tvlFixDiv(yx, stretch.y), tvlFixDiv(yy, stretch.y)};
    }
    bool mirrors() const { return int64_t(xx) * yy < int64_t(xy) * yx; }

    bool operator==(const tvlTtMatrix_t&) const = default;
};

// What hinting is told about a normalised transform.
struct tvlTtStretch_t {
    tvlTtStretch_t() = default;
    explicit tvlTtStretch_t(const tvlTtMatrix_t& normalized);

    tvlPoint_t apply(tvlPoint_t p) const { return {tvlFixMul(p.x, ratio.x), tvlFixMul(p.y, ratio.y)}; }

    tvlPoint_t ratio = {kTvlOne, kTvlOne};
    bool identity = true;
    bool rotated = false;
    bool stretched = false;
};

// The em in pixels along the strongest direction of a transform, and the transform divided by it.
class tvlTtScale_t {
public:
    tvlTtScale_t() = default;
    tvlTtScale_t(const tvlTtMatrix_t& pixelsPerEm, uint16_t unitsPerEm, bool wholePixelEm);

    int32_t em() const { return em_; }  // 16.16
    int32_t ppem() const { return (em_ + kTvlOne / 2) >> 16; }
    const tvlTtMatrix_t& normalized() const { return normalized_; }
    // The largest cell of each row over the larger of the two.
    tvlPoint_t rowRatio() const { return rowRatio_; }

    // Font units to 26.6 pixels, and back.
    int32_t toPixels(int32_t units) const {
        switch (form_) {
            case Form::Shift: return tvlClamp((int64_t(units) * multiplier_ + divisor_ / 2) >> shift_);
            case Form::Divide: return tvlFixMulDiv(units, multiplier_, divisor_);
            default: return tvlFixMul(units, multiplier_);
        }
    }
    tvlPoint_t toPixels(tvlPoint_t units) const { return {toPixels(units.x), toPixels(units.y)}; }
    tvlPoint_t toUnits(tvlPoint_t pixels) const {
        return {tvlFixMulDiv(pixels.x, unitsPerEm_ << 10, em_), tvlFixMulDiv(pixels.y, unitsPerEm_ << 10, em_)};
    }

private:
    // They differ in speed, and in how they round.
    enum class Form { Shift, Divide, Fixed };

    void chooseForm();

    tvlTtMatrix_t normalized_;
    tvlPoint_t rowRatio_;
    int32_t em_ = 0;
    int32_t unitsPerEm_ = 1;
    Form form_ = Form::Fixed;
    int32_t multiplier_ = 0;
    int32_t divisor_ = 1;
    int shift_ = 0;
};

constexpr int32_t tvlTtRoundToPixel(int32_t value) { return tvlAdd(value, 32) & ~63; }
