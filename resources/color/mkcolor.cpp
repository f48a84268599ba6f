// mkcolor DATA FOLDER: writes the built-in colour profiles and worlds into FOLDER. DATA is the file of press
// measurements that the CMYK profile is fitted to.

#include <cstdio>

#include "color/api/cmmWorld.h"
#include "color/core/io/cmmFile.h"
#include "pressProfile.h"
#include "standardProfiles.h"

namespace {

// Through XYZ, because the direct step between sRGB and scRGB has another transfer curve.
cmmProfile linkThroughXyz(cmmSignature_t from, cmmSignature_t to) {
    const cmmProfile source = cmmSpaceProfileCreate(from);
    const cmmProfile xyz = cmmSpaceProfileCreate(kCmmXyz);
    const cmmProfile destination = cmmSpaceProfileCreate(to);
    const cmmProfile* const profiles[] = {&source, &xyz, &destination};
    return cmmWorld_t(profiles, {}, {}).deviceLink();
}

void save(const cmmPath_t& folder, std::string_view name, const cmmProfile& profile) {
    cmmFileStream stream(cmmPathJoin(folder, name), cmmFileMode_t::Write);
    profile.write(stream);
}

}  // namespace

int main(int count, char** arguments) try {
    if (count != 3) {
        std::fputs("usage: mkcolor DATA FOLDER\n", stderr);
        return 2;
    }
    const cmmPath_t folder = cmmPathCreate(arguments[2]);
    save(folder, "sRGB.icm", srgbProfile());
    save(folder, "scRGB.icm", scrgbProfile());
    save(folder, "sGray.icm", sgrayProfile());
    save(folder, "scGray.icm", scgrayProfile());
    save(folder, "swop.icm", pressProfile(pressModel(arguments[1])));
    save(folder, "sRGB-scRGB.cw", linkThroughXyz(kCmmSrgb, kCmmScrgb));
    save(folder, "scRGB-sRGB.cw", linkThroughXyz(kCmmScrgb, kCmmSrgb));
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "mkcolor: %s\n", error.what());
    return 1;
}
