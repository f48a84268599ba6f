/*
 * Splits a CMY mixture into CMYK. The constructor turns the device's black settings into lookup
 * curves, and generate() then works in a fixed order. Black is added first, in exchange for part
 * of the common grey where the settings allow it. The CMY that remain are then drawn towards the
 * neutral axis, so the pull judges the amounts left after the exchange. Clamping comes last.
 */
#include "color/wcs/printer/cmmBlackGenerator.h"

namespace {

// CMY that differ by less than this are drawn towards a neutral.
constexpr float kNeutralSpread = 25.5f;

// The square of the chroma, 0..1, from which on a method generates no black.
float squaredChromaReach(cmmBlackMethod_t method) {
    // The divisor is 2 * 128 * 128, the squared distance from neutral to a corner of the a, b
    // plane. The reach is thus about 24 units for UnderColorRemoval and 50 otherwise.
    return (method == cmmBlackMethod_t::UnderColorRemoval ? 600.0f : 2500.0f) / 32768;
}

cmmCurve cmmBlackTableBuild(cmmBlackMethod_t method, std::optional<cmmCurve> replacement) {
    cmmCurve table(2, 256, cmmCurveKind_t::Linear);
    std::ranges::fill(table.table().samples(), 0.0f);
    if (!replacement || method == cmmBlackMethod_t::None) {
        return table;
    }
    for (size_t row = 0; row < table.rows(); ++row) {
        const float chroma = static_cast<float>(row) / 255;
        const float inside = std::max(1 - chroma * chroma / squaredChromaReach(method), 0.0f);
        table.at(row, 0, 0) = cmmClampLevel(replacement->value(0, static_cast<float>(row)));
        // A smooth step: 255 at chroma 0, 127.5 where inside is 0.5, and 0 from the reach on.
        table.at(row, 0, 1) = 255 * (3 - 2 * inside) * inside * inside;
    }
    return table;
}

cmmCurve cmmGreyLevelCurve(const cmmCurve& greyAxis) {
    cmmCurve curve(1, greyAxis.rows(), cmmCurveKind_t::Bezier);
    for (size_t row = 1; row + 1 < curve.rows(); ++row) {
        curve.at(row, cmmCurve::kX, 0) = std::ranges::max(greyAxis.table()[row].subspan(3 * cmmCurve::kY, 3));
        curve.at(row, cmmCurve::kY, 0) = greyAxis.at(row, cmmCurve::kX, 0);
    }
    curve.prepare();
    return curve;
}

}  // namespace

// greyLevel_ reads the member greyAxis_, because the parameter has been moved from by then.
// greyAxis_ must stay declared before it.
cmmBlackGenerator::cmmBlackGenerator(const cmmDeviceModel_t& device, cmmCurve greyAxis)
    : blackTable_(cmmBlackTableBuild(device.blackMethod, device.blackReplacement)),
      greyAxis_(std::move(greyAxis)),
      greyLevel_(cmmGreyLevelCurve(greyAxis_)) {
    if (device.blackReplacement) {
        method_ = device.blackMethod;
        startBlack_ = cmmClampLevel(device.startBlack);
        maximumBlack_ = cmmClampLevel(device.maximumBlack);
    }
}

cmmBlackGenerator::Result cmmBlackGenerator::generate(const cmmCmy_t& cmy, cmmTone_t tone) {
    Result result = _addBlack(cmy, tone);
    _pullToNeutral(std::span(result.cmyk).first(3));
    std::ranges::transform(result.cmyk, result.cmyk.begin(), cmmClampLevel);
    return result;
}

cmmBlackGenerator::Result cmmBlackGenerator::_addBlack(const cmmCmy_t& cmy, cmmTone_t tone) {
    const auto [cyan, magenta, yellow] = cmy;
    const float grey = std::ranges::min(cmy);
    float most = blackTable_.value(0, tone.darkness) * blackTable_.value(1, tone.chroma) / 255;
    if (method_ == cmmBlackMethod_t::Skeleton) {
        return {{cyan, magenta, yellow, most}, 2 * most};
    }
    if (!(tone.darkness > startBlack_)) {
        return {{cyan, magenta, yellow, 0}, grey};
    }
    if (tone.darkness < 255) {
        // Holds black back just past its start. With startBlack_ 128 and darkness 191.5 the base
        // is 0.5 and the exponent 0.522, so black is capped at about 178. The divisor is not 0,
        // since darkness lies between startBlack_ and 255 here.
        const double onset = std::pow((tone.darkness - startBlack_) / (255.0 - startBlack_), startBlack_ / 255 + 0.02);
        most = std::min(most, static_cast<float>(255 * onset));
    }

    // Both branches give most * most / 255 at grey == most, for removed and for base, so neither
    // jumps there. Without settings most is 0: nothing is removed and base is the whole grey.
    const float removed = (grey < most ? grey : 2 * grey - most) * most / 255;
    const float base = grey < most ? removed : grey - (255 - most) * most / 255;
    // The less black the settings allow, the more ink a colour must hold before it gets any.
    const float threshold = 1.5f * (255 - most) * (255 - most) / 255;
    const float surplus = cyan + magenta + yellow - threshold;
    if (surplus <= 0) {
        return {{cyan, magenta, yellow, 0}, removed};
    }
    // Without settings threshold is 382.5. CMY of 200 each then leave a surplus of 217.5 and get
    // 200 * 217.5 / 382.5, about 114, of black.
    const float black = base * (surplus / (765 - threshold)) * maximumBlack_ / 255;
    return {{cyan - removed, magenta - removed, yellow - removed, black}, removed + black};
}

void cmmBlackGenerator::_pullToNeutral(cmmOutput_t cmy) {
    const auto [least, most] = std::ranges::minmax(cmy);
    // The share of its own values that a mixture keeps. A spread of 5.1 gives 0.2, so the result
    // is 80% neutral.
    const float own = (most - least) / kNeutralSpread;
    if (own < 1) {
        const float level = greyLevel_.value(0, least);
        for (unsigned c = 0; c < 3; ++c) {
            cmy[c] = (1 - own) * greyAxis_.value(c, level) + own * cmy[c];
        }
    }
}
