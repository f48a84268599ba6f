#pragma once

#include <variant>

#include "color/core/icc/cmmProfile.h"
#include "color/core/spaces/cmmCam02.h"
#include "color/wcs/gamutmap/cmmGmProgram.h"
#include "color/wcs/models/cmmDeviceModel.h"

// Marks the plug-in elements of a WCS profile that are meant for this module: ink limits, black generation and
// linearization in a "cdm:PlugInDevice", a program in a "gmm:PlugInGamutMapModel". Profiles store it, so it must
// never change.
inline constexpr std::string_view kCmmWcsPlugInGuid = "{715CA508-7F9D-4088-AF93-9145990CEB42}";

struct cmmGamutMapModel_t {
    std::optional<cmmGmProgram> program;
    cmmSignature_t programSpace = kCmmJab;
};

// A WCS document: a colour device model, a colour appearance model or a gamut map model.
struct cmmWcsProfile_t {
    std::variant<cmmDeviceModel_t, cmmCam02Conditions_t, cmmGamutMapModel_t> model;
    // What an ICC profile would say of it. The class is "spac" for an appearance and "abst" for a gamut map model.
    cmmIccHeader_t header;
    std::optional<std::string> description;
    std::optional<std::string> author;
};

enum class cmmWcsExtent_t { Whole, HeaderOnly };

// Reads the stream to its end. Throws NotAProfile for a document that holds no model or lacks a part that its model
// needs, BadArgument for an absurd count, and what the parser and cmmGmProgram throw.
cmmWcsProfile_t cmmWcsProfileRead(cmmStream& stream, cmmWcsExtent_t extent = cmmWcsExtent_t::Whole);
