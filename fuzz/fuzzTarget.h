// A fuzz target: one kind of untrusted data, and the code that reads it.
//
// Inputs are plain files of their kind, so any real font, image or profile can seed a run. What else a target varies
// (the device, the size of the glyphs) it derives from the input's length, which most mutations leave alone.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

using fuzzInput = std::span<const uint8_t>;
using fuzzBytes = std::vector<uint8_t>;
using fuzzSeeds = std::vector<fuzzBytes>;

// What the mutator has to know of an input to change it without spoiling it.
enum class fuzzShape { Records, Markup, Archive, Sfnt, Type1 };

struct fuzzTarget {
    std::string_view name;
    // Whether the input was taken for sound data, as every seed must be. Anything thrown is a finding.
    bool (*run)(fuzzInput);
    fuzzSeeds (*seeds)();
    fuzzShape shape = fuzzShape::Records;
};

extern const fuzzTarget kFuzzPackage, kFuzzPage, kFuzzTicket;
extern const fuzzTarget kFuzzTrueType, kFuzzCff, kFuzzType1;
extern const fuzzTarget kFuzzPng, kFuzzJpeg, kFuzzTiff, kFuzzHdPhoto;
extern const fuzzTarget kFuzzIcc, kFuzzWcs, kFuzzScreens;

std::span<const fuzzTarget* const> fuzzTargets();
// Ends the program with a message when there is none of that name.
const fuzzTarget& fuzzTargetFind(std::string_view name);

inline std::string_view fuzzText(fuzzInput input) {
    return {reinterpret_cast<const char*>(input.data()), input.size()};
}
