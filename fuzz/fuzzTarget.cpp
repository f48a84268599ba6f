/*
 * Keeps the table of fuzz targets and looks one up by name; a target must be in the table to be
 * found.
 */
#include "fuzzTarget.h"

#include <cstdio>
#include <cstdlib>

std::span<const fuzzTarget* const> fuzzTargets() {
    static const fuzzTarget* const kAll[] = {&kFuzzPackage, &kFuzzPage, &kFuzzTicket, &kFuzzTrueType, &kFuzzCff,
                                             &kFuzzType1,   &kFuzzPng,  &kFuzzJpeg,   &kFuzzTiff,     &kFuzzHdPhoto,
                                             &kFuzzIcc,     &kFuzzWcs,  &kFuzzScreens};
    return kAll;
}

const fuzzTarget& fuzzTargetFind(std::string_view name) {
    // Gathers the names passed over, so a failed search has the whole list to print.
    std::string names;
    for (const fuzzTarget* target : fuzzTargets()) {
        if (target->name == name) {
            return *target;
        }
        names.append(" ").append(target->name);
    }
    std::fprintf(stderr, "The targets are:%s\n", names.c_str());
    std::exit(2);
}
