/*
 * Turns the matrix and em sizes of a request into pixels per em and derives the rest of the
 * transform from them. The quarter turn is applied first, then the cells are halved until they
 * fit. The em length and the small-size test come after that, so they describe the halved
 * transform, not the requested one.
 */
#include "font/engine/core/tvlTransform.h"

#include <cmath>

#include "font/engine/core/tvlFixed.h"

namespace {

constexpr double kMaxPixelsPerEm = 16666;
constexpr uint32_t kSmallSizeThreshold = 13;

void scaleDown(tvlTransform_t& t, tvlOutputType type) {
    // With 40000 pixels per em the cells are halved twice, to 10000, and `scaleDown` ends at 2.
    // Types other than outlines fail here instead.
    while (std::max(std::abs(t.m01) + std::abs(t.m11), std::abs(t.m00) + std::abs(t.m10)) > kMaxPixelsPerEm) {
        tvlRequire(tvlIsOutlineType(type), tvlErr::ScaleTooLarge);
        for (double* cell : {&t.m00, &t.m01, &t.m10, &t.m11}) {
            *cell /= 2;
        }
        ++t.scaleDown;
    }
}

// Along the axis that has fewer.
double pixelsPerEm(const tvlTransform_t& t) {
    const double a = std::abs(t.m00), b = std::abs(t.m01), c = std::abs(t.m10), d = std::abs(t.m11);
    double least = std::min(a, d);
    if (b != 0 && c != 0) {
        const double length = std::sqrt(a * a + b * b);
        least = least == 0 ? std::min(b, c) : std::min(length, std::abs(d * a - c * b) / length);
    }
    return least == 0 ? 1 : least;
}

}  // namespace

tvlTransform_t tvlTransformFromRequest(const tvlFontRequest_t& request, tvlFontFormat outlines, bool turned) {
    tvlRequire(request.form == kTvlMatrixForm, tvlErr::BadRequestForm);
    const auto cell = [&](int32_t value, int32_t emSize) {
        return tvlFixToDouble(value, int16_t(request.matrixShift)) *
               tvlFixToDouble(emSize, int16_t(request.emSizeShift));
    };
    tvlTransform_t t{cell(request.m00, request.xEmSize), cell(request.m01, request.xEmSize),
                     cell(request.m10, request.yEmSize), cell(request.m11, request.yEmSize)};
    if (turned) {
        // {20, 0, 0, 20} becomes {0, 20, -20, 0}. The determinant stays the same, so a turn does
        // not change `mirrors`.
        t = {t.m10, t.m11, -t.m00, -t.m01};
    }

    const bool isPostScript = outlines == tvlFontFormat::PostScript;
    const double determinant = t.m00 * t.m11 - t.m10 * t.m01;
    tvlRequire(determinant != 0 || !isPostScript, tvlErr::SingularTransform);
    t.mirrors = determinant < 0;
    scaleDown(t, request.outputType);
    t.emPixels = tvlRoundToShort(std::sqrt(t.m00 * t.m00 + t.m01 * t.m01));

    const uint32_t threshold =
        isPostScript && request.smallSizeThreshold ? request.smallSizeThreshold : kSmallSizeThreshold;
    // 50 pixels per em give 1000 / 50 = 20, above 13 and so small; 100 give 10 and are not.
    t.smallSize = request.options.has(tvlOption::SmallSize) || determinant == 0 ||
                  uint32_t(tvlRoundToShort(1000 / pixelsPerEm(t))) > threshold;
    return t;
}
