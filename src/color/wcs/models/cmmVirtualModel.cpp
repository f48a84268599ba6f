/*
 * Turns six samples into the stages between RGB and XYZ, with one tone curve for all three
 * channels and a matrix made from the colours of the pure primaries and the white.
 */
#include "color/wcs/models/cmmVirtualModel.h"

#include "color/core/spaces/cmmAdaptation.h"
#include "color/wcs/models/cmmTone.h"

namespace {

constexpr size_t kSampleCount = 6;

cmmVector3_t xyzAt(const cmmPointMap& samples, const std::array<float, 3>& rgb) {
    // The match is exact, and searching from the end lets the last of several equal RGB entries
    // win.
    for (size_t i = samples.count(); i-- > 0;) {
        if (std::ranges::equal(samples.inputArray()[i], rgb)) {
            return cmmVector3(samples.outputArray()[i].data());
        }
    }
    throw cmmError(cmmStatus_t::BadArgument);
}

}  // namespace

void cmmVirtualModelBuild(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction) {
    const cmmPointMap& samples = device.samples;
    const std::optional<cmmToneParams_t> tone = cmmToneEntryFind(samples);
    // This check and the lookups below come before the chain is touched, so a BadArgument from
    // them leaves it unchanged.
    cmmRequire(samples.count() == kSampleCount && tone, cmmStatus_t::BadArgument);

    const cmmMatrix3_t primaries =
        cmmTranspose({xyzAt(samples, {255, 0, 0}), xyzAt(samples, {0, 255, 0}), xyzAt(samples, {0, 0, 255})});
    const cmmMatrix3_t adaptation = cmmWhiteAdaptMatrix(xyzAt(samples, {255, 255, 255}), cmmVector3(kCmmD50.data()));

    constexpr double kPerLevel = 1.0 / 255;
    cmmAdditiveStagesAdd(chain, {*tone, *tone, *tone},
                         cmmScaleColumns(cmmCompose(adaptation, primaries), {kPerLevel, kPerLevel, kPerLevel}),
                         direction);
}
