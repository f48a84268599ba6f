/*
 * Turns the press model into an ICC profile by tabulating it: forward tables hold what print gives
 * for a grid of inks, inverse tables what separate finds for a grid of Lab colours. Each table is
 * written as one "mft2" tag in the fixed order of header, entry counts, input curves, grid and
 * output curves. The black handed to both directions must be the same, or they would not describe
 * the same stretch.
 */
#include "pressProfile.h"

#include "color/core/icc/cmmTag.h"
#include "standardProfiles.h"

namespace {

using Lab = pressModel::Lab;

// An odd size puts the middle node, 16 of 0..32, exactly on the neutral axis. Each of the 35937
// nodes costs one search by separate.
constexpr unsigned kInverseGridSize = 33;
// With so many entries, one lies exactly on 0xFF00, which is white in the Lab of "mft2" tags.
constexpr unsigned kLabEntries = 258;

uint16_t roundedSample(double value) { return cmnSaturate<uint16_t>(value + 0.5); }

// The inverse grid is twice as dense near the neutral axis as on average. Both work on -1..1.
double chromaToGrid(double x) { return 2 * x / (std::abs(x) + 1); }
double gridToChroma(double t) { return t / (2 - std::abs(t)); }

Lab throughXyz(Lab color, void (*kernel)(const float*, float*, const cmmXyz_t&), const cmmXyz_t& black) {
    cmmLabToXyz(color.data(), color.data());
    kernel(color.data(), color.data(), black);
    cmmXyzToLab(color.data(), color.data());
    return color;
}

void writeIdentityTables(cmmStream& stream, unsigned count) {
    for (unsigned i = 0; i < count; ++i) {
        stream.write<uint16_t>(0, 65535);
    }
}

// `black` is the colour of the press that stands for the connection space's zero.
cmmTag_t forwardTable(pressModel& press, const cmmXyz_t& black) {
    cmmBufferStream stream;
    cmmLutTagHeaderWrite(stream, cmnTag("mft2"), 4, 3, pressModel::kGridSize);
    stream.write<uint16_t>(2, 2);
    writeIdentityTables(stream, 4);
    cmmGridForEach(std::vector(4, pressModel::kGridSize), [&](cmmInput_t inks) {
        for (const float level :
             throughXyz(press.print({inks[0], inks[1], inks[2], inks[3]}), cmmBlackPointRemove, black)) {
            // In this encoding a level of 255 becomes 0xFF00, the white, and 128 becomes 0x8000,
            // the neutral a or b.
            stream.write<uint16_t>(roundedSample(level * 256));
        }
    });
    writeIdentityTables(stream, 3);
    return stream.take();
}

cmmTag_t inverseTable(pressModel& press, const cmmXyz_t& black) {
    cmmBufferStream stream;
    cmmLutTagHeaderWrite(stream, cmnTag("mft2"), 3, 4, kInverseGridSize);
    stream.write<uint16_t>(kLabEntries, 2);
    for (unsigned channel = 0; channel < 3; ++channel) {
        for (unsigned i = 0; i < kLabEntries; ++i) {
            // For lightness, entry 256 yields 65535, so white falls on the last grid node; entry
            // 257 would exceed the range and is saturated. The a and b curves must remain the
            // inverse of gridToChroma below, which turns nodes back into colours.
            const double place = channel == 0 ? i / 256.0 : (chromaToGrid(2.0 * i / (kLabEntries - 1) - 1) + 1) / 2;
            stream.write<uint16_t>(roundedSample(65535 * place));
        }
    }
    cmmGridForEach(std::vector(3, kInverseGridSize), [&](cmmInput_t point) {
        const auto chroma = [](float place) { return static_cast<float>(128 + 128 * gridToChroma(place / 127.5 - 1)); };
        const Lab color = {point[0], chroma(point[1]), chroma(point[2])};
        for (const float ink : press.separate(throughXyz(color, cmmBlackPointAdd, black))) {
            // Inks fill the whole 16 bits, unlike Lab: 255 * 257 is 65535.
            stream.write<uint16_t>(roundedSample(ink * 257));
        }
    });
    writeIdentityTables(stream, 4);
    return stream.take();
}

// The original must already be in the profile, since the result of findTag is dereferenced at
// once.
void shareTag(cmmProfile& profile, cmmSignature_t signature, cmmSignature_t original) {
    cmmTagEntry_t entry = *profile.findTag(original);
    entry.signature = signature;
    profile.setTagEntry(entry);
}

}  // namespace

cmmProfile pressProfile(pressModel press) {
    // The darkest neutral is found by asking for L* 0 and printing the answer. Only its lightness
    // is kept, so that the black is exactly grey.
    cmmXyz_t black = {press.print(press.separate({0, 128, 128}))[0], 128, 128};
    cmmLabToXyz(black.data(), black.data());

    cmmProfile profile = describedProfile(kCmmOutputClass, kCmmCmyk, kCmmLab, "CMYK for SWOP grade 3 coated paper");
    profile.putTag(cmnTag("cprt"),
                   cmmTagText("Source of the characterization data: ANSI CGATS/SWOP TR 003-2007, copyright NPES"));
    profile.putTag(cmnTag("wtpt"), cmmTagEncodedXyz(press.paper().data()));
    profile.putTag(cmnTag("bkpt"), cmmTagEncodedXyz(black.data()));
    profile.putTag(cmnTag("A2B0"), forwardTable(press, black));
    profile.putTag(cmnTag("A2B1"), forwardTable(press, {}));
    profile.putTag(cmnTag("B2A0"), inverseTable(press, black));
    profile.putTag(cmnTag("B2A1"), inverseTable(press, {}));
    shareTag(profile, cmnTag("A2B2"), cmnTag("A2B0"));
    shareTag(profile, cmnTag("B2A2"), cmnTag("B2A0"));
    return profile;
}
