#include "font/engine/truetype/tvlTtScale.h"

#include <bit>

namespace {

constexpr int32_t kTolerance = 33;

bool isNear(int64_t value, int64_t target) { return tvlAbs(value - target) <= kTolerance; }

int32_t largerOf(int32_t a, int32_t b) { return tvlClamp(std::max(tvlAbs(a), tvlAbs(b))); }

// An axis that lands on a diagonal is hinted on a grid twice as fine, which then meets the pixel grid again.
int32_t stretchOf(int32_t a, int32_t b) {
    return tvlClamp(int64_t(largerOf(a, b)) * (isNear(tvlAbs(a), tvlAbs(b)) ? 2 : 1));
}

int32_t roundToWhole(int32_t value) { return (value + kTvlOne / 2) & -kTvlOne; }

}  // namespace

tvlTtStretch_t::tvlTtStretch_t(const tvlTtMatrix_t& m)
    : identity(isNear(m.xx, kTvlOne) && isNear(m.yy, kTvlOne) && isNear(m.xy, 0) && isNear(m.yx, 0)),
      rotated((m.xx != 0 || m.yy != 0) && (m.xy != 0 || m.yx != 0)),
      stretched(tvlAbs(m.xx) != tvlAbs(m.yy)) {
    if (!identity) {
        ratio = {stretchOf(m.xx, m.xy), stretchOf(m.yx, m.yy)};
    }
}

tvlTtScale_t::tvlTtScale_t(const tvlTtMatrix_t& m, uint16_t unitsPerEm, bool wholePixelEm) : unitsPerEm_(unitsPerEm) {
    tvlPoint_t rows{largerOf(m.xx, m.xy), largerOf(m.yx, m.yy)};
    const int32_t largest = std::max({rows.x, rows.y, 1});
    normalized_ = m.after({largest, largest});
    if (wholePixelEm) {
        rows = {roundToWhole(rows.x), roundToWhole(rows.y)};
    }
    em_ = std::max(rows.x, rows.y);
    rowRatio_ = {tvlFixDiv(rows.x, em_), tvlFixDiv(rows.y, em_)};
    chooseForm();
}

void tvlTtScale_t::chooseForm() {
    uint32_t pixels = uint32_t(em_);
    uint32_t units = uint32_t(unitsPerEm_) << 16;
    const int common = std::max(std::countr_zero(pixels | units) - 1, 0);
    pixels >>= common;
    units >>= common;
    if (pixels < 0x2000000) {
        pixels <<= 6;
    } else {
        units >>= 6;
    }
    multiplier_ = int32_t(pixels);
    divisor_ = cmnSaturate<int32_t>(units);
    if (pixels >= 32768) {
        multiplier_ = tvlFixDiv(multiplier_, divisor_);
    } else {
        form_ = std::has_single_bit(units) ? Form::Shift : Form::Divide;
        shift_ = std::countr_zero(units);
    }
}
