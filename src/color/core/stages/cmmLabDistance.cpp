/*
 * Scores points for a search over the inputs of a colour transform. start converts the target to
 * the comparison space, derives the penalty weights from it and scores the first point. accept
 * scores later points against best_, and finish settles a fourth input that the search held at 0.
 * Both rely on what start stored, so start comes first.
 */
#include "color/core/stages/cmmLabDistance.h"

#include "color/core/cmmStatus.h"
#include "color/core/spaces/cmmSpace.h"

namespace {

constexpr double square(double value) { return value * value; }

}  // namespace

cmmLabDistance::cmmLabDistance(cmmFunctorPtr forward, const cmmLabDistanceParams_t& parameters)
    : parameters_(parameters), point_(forward->inputs()) {
    cmmRequire(forward->outputs() == 3, cmmStatus_t::BadArgument);
    parameters_.darkWeight = parameters.darkWeight != 0 ? parameters.darkWeight : 0.01f;
    parameters_.lightWeight = parameters.lightWeight != 0 ? parameters.lightWeight : 0.01f;
    parameters_.hueWeight = parameters.hueWeight != 0 ? parameters.hueWeight : 1.0f;
    cmmSpaceConvertBuild(conversion_, parameters.outputSpace, parameters.comparisonSpace);
    chain_.append(std::move(forward));
    // splice empties the sequence it is given, so it gets a copy; start still needs conversion_
    // for the target.
    chain_.splice(cmmSequence(conversion_));
}

void cmmLabDistance::start(cmmInput_t target, cmmInput_t point, cmmOutput_t color) {
    conversion_.evaluate(target, target_);
    if (!parameters_.plainDistance) {
        cmmLabToLch(target_.data(), targetPolar_.data());
        const double lightness = targetPolar_[0];
        const double chroma = targetPolar_[1];
        const double hue = targetPolar_[2] / 255.0;
        lightnessScale_ = 1 / (50 * std::exp(-0.5 * square(hue - 0.5)) * (0.5 * parameters_.darkWeight * chroma + 1));
        chromaWeight_ = (1 - std::exp(-1000 * square(hue - 0.25))) * 0.0011 * lightness / (0.045 * chroma + 1);
        // Near the neutral axis hue is unstable, so below a chroma of 5 it carries no weight.
        hueWeight_ = chroma < 5 ? 0 : parameters_.hueWeight * 0.011 * lightness / (0.0015 * chroma + 0.997);
    }
    best_ = _distance(point, color);
}

double cmmLabDistance::_distance(cmmInput_t point, cmmOutput_t color) {
    std::copy_n(point.begin(), point_.size(), point_.begin());
    if (_setsBlackLast()) {
        point_[kBlack] = 0;
    }
    chain_.evaluate(point_, color);
    double squared = 0;
    for (unsigned c = 0; c < 3; ++c) {
        squared += square(double{color[c]} - target_[c]);
    }
    if (parameters_.plainDistance || squared <= 1) {
        return squared;
    }
    float polar[3];
    cmmLabToLch(color.data(), polar);
    const double lightness = polar[0] - targetPolar_[0];
    const double hue = std::abs(polar[2] - targetPolar_[2]);
    // Hue runs round a circle of 255: 250 and 5 differ by 245, so the shorter way, 10, counts.
    const double penalty =
        (lightness < 0 ? parameters_.darkWeight : parameters_.lightWeight) * lightnessScale_ * square(lightness) +
        hueWeight_ * std::min(hue, 255 - hue) + chromaWeight_ * std::abs(polar[1] - targetPolar_[1]);
    // The factor squared - 1 is 0 where the early return ends, so the score does not jump there. A
    // squared distance of 5 with a penalty of 0.5 gives 4 x 0.25 + 5 = 6.
    return std::min(squared - 1, 1000.0) * square(penalty) + squared;
}

bool cmmLabDistance::accept(cmmInput_t point, cmmOutput_t color) {
    if (!cmmAreLevels(point)) {
        return false;
    }
    const double distance = _distance(point, color);
    // Ties and NaN are refused too. By now color already holds the refused point's colour.
    if (!(distance < best_)) {
        return false;
    }
    best_ = distance;
    return true;
}

void cmmLabDistance::finish(cmmOutput_t point, cmmOutput_t color) {
    if (_setsBlackLast()) {
        point[kBlack] = cmmMatchLightness(chain_, point, 0, target_[0]).lastTrial;
        chain_.evaluate(point, color);
    }
}

cmmBlackMatch_t cmmMatchLightness(cmmFunctor& rendering, cmmOutput_t colorants, float leastBlack, float lightness) {
    constexpr int kSteps = 16;
    float low = leastBlack;
    float high = 255;
    float& black = colorants[3];
    // Relies on the first output falling as the fourth colorant grows. From 0 the first trial is
    // 127.5, and a result that is too dark leads to 63.75.
    for (int step = 0; step < kSteps; ++step) {
        black = (low + high) / 2;
        float color[3];
        rendering.evaluate(colorants, color);
        (color[0] < lightness ? high : low) = black;
    }
    return {black, (low + high) / 2};
}
