// WCS documents inside an ICC profile: the tag "MS00", and the ICC tags that are derived from a document.
#pragma once

#include "color/core/icc/cmmProfile.h"

inline constexpr cmmSignature_t kCmmWcsTag = cmnTag("MS00");

// The documents of an "MS10" container, in stored order. An absent one is empty.
enum cmmWcsSlot_t : unsigned {
    kCmmWcsDevice,
    kCmmWcsAppearance,
    kCmmWcsDefaultGamutMap,
    kCmmWcsColorimetricGamutMap,  // only the long form has this and the next
    kCmmWcsSaturationGamutMap,
    kCmmWcsSlotCount,
};
using cmmWcsDocuments_t = std::array<std::vector<uint8_t>, kCmmWcsSlotCount>;

cmmWcsSlot_t cmmWcsGamutMapSlot(cmmIntent_t intent);

// Throws NoWcsData for a tag of another type. A document ends with the tag, if that is sooner.
cmmWcsDocuments_t cmmWcsTagRead(std::span<const uint8_t> tag);

// Reads the rest of the stream as a WCS document and returns `profile` with the document's bytes in its slot. A
// device model also brings its header, white and black point and, for a display, the tags of a matrix profile.
// Fails as cmmWcsProfileRead and cmmDisplayModelFit do.
cmmProfile cmmWcsProfileLoad(cmmStream& stream, cmmProfile profile = {});

// Only the header and the description of a WCS document.
cmmProfile cmmWcsInIccLoad(cmmStream& stream);
