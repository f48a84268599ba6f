#include "fuzzTarget.h"

#include <cstdio>
#include <cstdlib>

const fuzzTarget& fuzzTargetFind(std::string_view name) {
    std::string names;
    for (const fuzzTarget* target : {&kFuzzPackage, &kFuzzPage, &kFuzzTicket, &kFuzzTrueType, &kFuzzCff, &kFuzzType1,
                                     &kFuzzPng, &kFuzzJpeg, &kFuzzTiff, &kFuzzIcc, &kFuzzWcs, &kFuzzScreens}) {
        if (target->name == name) {
            return *target;
        }
        names.append(" ").append(target->name);
    }
    std::fprintf(stderr, "The targets are:%s\n", names.c_str());
    std::exit(2);
}
