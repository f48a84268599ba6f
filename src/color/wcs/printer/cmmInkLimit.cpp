/*
 * Scales three colorants by one common factor to respect an ink limit. rescale() finds which share
 * of full strength the limit allows a mixture and builds a LimitCurve for it; compression and
 * expansion differ only in the direction they follow that curve.
 */
#include "color/wcs/printer/cmmInkLimit.h"

namespace {

// The curve for mixtures of which the limit allows `share` of the full strength. Strengths are 0..1.
class LimitCurve {
public:
    // At one half the exponent would be 0.
    explicit LimitCurve(double share)
        : share_(std::abs(share - 0.5) < 0.001 ? 0.5001 : share),
          exponent_(2 * share_ - 1),
          floor_(share_ * share_ / 2),
          span_(1 - std::pow(floor_, exponent_)) {}

    // Runs from 0 at strength 0 to share_ at strength 1. With a share of 0.8, strength 0.5 becomes
    // about 0.44.
    double compress(double strength) const {
        return (1 - std::pow(1 - span_ * strength, 1 / exponent_)) * share_ / (1 - floor_);
    }

    double expand(double strength) const {
        return (1 - std::pow(std::max(1 - (1 - floor_) * strength / share_, floor_), exponent_)) / span_;
    }

private:
    double share_;
    double exponent_;
    double floor_;
    double span_;
};

// Gives a mixture that the limit concerns the strength `change(curve, strength, share)`.
template <class Change>
cmmCmy_t rescale(double limit, cmmInput_t colorants, Change change) {
    cmmCmy_t cmy = {cmmClampLevel(colorants[0]), cmmClampLevel(colorants[1]), cmmClampLevel(colorants[2])};
    const double strength = std::ranges::max(cmy) / 255.0;
    const double total = double{cmy[0]} + cmy[1] + cmy[2];
    if (!(limit > 0)) {
        return {};
    }
    // The share depends on the proportions alone, so expansion finds the curve that compression
    // used. With a limit of 300, C and M at 255 have share 300 / 510, about 0.59, and so do C and
    // M at half strength, although their total is within the limit. Without ink the test is 0 < 0,
    // which avoids dividing by 0.
    if (limit < kCmmNoCmyLimit && strength * limit < total) {
        const double share = strength * limit / total;
        const double factor = change(LimitCurve(share), strength, share) / strength;
        for (float& colorant : cmy) {
            colorant = cmmClampLevel(static_cast<float>(colorant * factor));
        }
    }
    return cmy;
}

}  // namespace

cmmCmy_t cmmInkLimitCompress(double limit, cmmInput_t colorants) {
    return rescale(limit, colorants, [](const LimitCurve& curve, double strength, double share) {
        // The curve can end just above the share where the constructor replaced a share near one
        // half.
        return std::min(curve.compress(strength), share);
    });
}

cmmCmy_t cmmInkLimitExpand(double limit, cmmInput_t colorants) {
    return rescale(limit, colorants, [](const LimitCurve& curve, double strength, double share) {
        return curve.expand(std::min(strength, share));
    });
}
