/*
 * Builds ICC profiles from formulas instead of measurements. describedProfile lays down the header
 * and the tags that all of them share, and the other functions add the curves and colorants their
 * space needs; scRGB gets neither. Curves are sampled into 16-bit entries by sampledCurve.
 */
#include "standardProfiles.h"

#include "color/core/icc/cmmTag.h"
#include "color/core/spaces/cmmAdaptation.h"
#include "common/cmnMath.h"

namespace {

constexpr cmmVector3_t xyzOf(double x, double y) { return {x / y, 1, (1 - x - y) / y}; }

template <class Function>
cmmTag_t sampledCurve(unsigned intervals, Function&& function) {
    // There is one entry more than intervals, so both 0 and 1 are sampled. The function must stay
    // within 0..1 to fit 16 bits.
    std::vector<uint16_t> entries;
    for (unsigned i = 0; i <= intervals; ++i) {
        entries.push_back(static_cast<uint16_t>(cmnRound(65535 * function(double(i) / intervals))));
    }
    return cmmTagCurve(entries);
}

cmmTag_t srgbCurve() {
    return sampledCurve(1024, [](double v) { return v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); });
}

}  // namespace

cmmProfile describedProfile(cmmSignature_t profileClass, cmmSignature_t space, cmmSignature_t pcs,
                            std::string_view description) {
    cmmProfile profile;
    // The date is fixed so that every build makes the same bytes.
    profile.setHeader({.cmmType = kCmmMaker,
                       .version = 0x02100000,
                       .profileClass = profileClass,
                       .colorSpace = space,
                       .pcs = pcs,
                       .date = {2026, 1, 1},
                       .illuminant = {0xf6d6, 0x10000, 0xd32d},
                       .creator = kCmmMaker});
    profile.putTag(cmnTag("desc"), cmmTagDescription(description));
    profile.putTag(cmnTag("cprt"), cmmTagText("No copyright claimed"));
    profile.putTag(cmnTag("wtpt"), cmmTagXyz(kD50));
    return profile;
}

cmmProfile srgbProfile() {
    constexpr cmmVector3_t kD65 = xyzOf(0.3127, 0.3290);
    constexpr cmmMatrix3_t kPrimaries = cmmTranspose({xyzOf(0.64, 0.33), xyzOf(0.30, 0.60), xyzOf(0.15, 0.06)});
    // Read from the inside: the primaries are scaled to add up to D65, then adapted to D50, the
    // white of the connection space. The transpose makes each row one primary, as the loop below
    // needs.
    const cmmMatrix3_t colorants =
        cmmTranspose(cmmCompose(cmmWhiteAdaptMatrix(kD65, kD50), cmmPrimariesMatrix(kPrimaries, kD65)));
    cmmProfile profile = describedProfile(kCmmDisplayClass, kCmmRgb, kCmmXyz, "sRGB IEC 61966-2-1");
    for (unsigned c = 0; c < 3; ++c) {
        profile.putTag(kCmmColorantTags[c], cmmTagXyz(colorants[c]));
        profile.putTag(kCmmRgbCurveTags[c], srgbCurve());
    }
    return profile;
}

cmmProfile scrgbProfile() { return describedProfile(kCmmSpaceClass, kCmmScrgb, kCmmXyz, "scRGB IEC 61966-2-2"); }

cmmProfile sgrayProfile() {
    cmmProfile profile = describedProfile(kCmmDisplayClass, kCmmGray, kCmmXyz, "Gray with the sRGB curve");
    profile.putTag(kCmmGrayCurveTags[0], srgbCurve());
    return profile;
}

// Linear, but in scRGB's 16-bit code: black lies at 1/16 of the scale and white at 3/16.
cmmProfile scgrayProfile() {
    cmmProfile profile = describedProfile(kCmmDisplayClass, kCmmGray, kCmmXyz, "Linear gray in the scRGB encoding");
    // Entry 1 of 0..16 gives 0, entry 2 a half and entry 3 gives 1. Both bends of the curve thus
    // lie exactly on entries, and linear interpolation between them adds no error. Codes below
    // black or above white are clipped.
    profile.putTag(kCmmGrayCurveTags[0], sampledCurve(16, [](double v) { return std::clamp(8 * v - 0.5, 0.0, 1.0); }));
    return profile;
}
