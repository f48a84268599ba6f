// Whole jobs through the filter, onto a device that looks at every band and keeps none.
#pragma once

#include "fuzzTarget.h"
#include "support/package/testPackage.h"

// Members are stored, so that a mutation of the archive reaches their content.
inline constexpr testZipForm kFuzzStored{.deflate = false};

// `variant` chooses the device's formats and capabilities, the settings, and how the spool arrives. The device gives up
// on large sheets and long jobs, which are slow by right. Answers whether the job printed without a recorded error.
// With XPS_FUZZ_VERBOSE in the environment the errors go to standard error.
// The job's user may use `folder` and no other.
bool fuzzPrint(fuzzBytes spool, size_t variant, const std::string& folder = {});

// A job without pages that has these parts, and the names to require them by: "/f.ttf", "/c.otf", "/i.png", "/a.png"
// (with alpha), "/i.jpg", "/i.tif", "/rgb.icc", "/gray.icc", "/r.dict".
testPackage fuzzResources(testZipForm form = kFuzzStored);
extern const std::vector<std::string> kFuzzResourceNames;

// A Path that an ImageBrush fills; the attributes go to the brush.
std::string fuzzImagePath(std::string_view source, std::string_view attributes = {});

// The first glyphs of an installed font, with its hinting programs; and a few CFF glyphs in an sfnt.
fuzzBytes fuzzSmallTrueType(const char* installed, int glyphCount);
fuzzBytes fuzzSmallOpenType();
fuzzBytes fuzzBuiltInProfile(const char* name);
