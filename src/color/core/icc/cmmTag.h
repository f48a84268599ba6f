// The stored bytes of the ICC tag types that the module writes, ready for cmmProfile::putTag.
#pragma once

#include <string_view>
#include <vector>

#include "color/core/cmmMatrix3.h"
#include "color/core/cmmSignature.h"
#include "color/core/io/cmmStream.h"

using cmmTag_t = std::vector<uint8_t>;

// The type signature and reserved word that every tag starts with.
inline constexpr size_t kCmmTagHeaderSize = 8;

inline constexpr cmmSignature_t kCmmColorantTags[] = {cmnTag("rXYZ"), cmnTag("gXYZ"), cmnTag("bXYZ")};
inline constexpr cmmSignature_t kCmmRgbCurveTags[] = {cmnTag("rTRC"), cmnTag("gTRC"), cmnTag("bTRC")};
inline constexpr cmmSignature_t kCmmGrayCurveTags[] = {cmnTag("kTRC")};

// How many parameters a "para" element has. Throws BadCurveType for a function type above 4.
unsigned cmmParaParameterCount(unsigned functionType);

cmmTag_t cmmTagCurve(std::span<const uint16_t> entries);
cmmTag_t cmmTagParametric(unsigned functionType, std::span<const double> parameters);
// In CIE units: the white's Y is 1.
cmmTag_t cmmTagXyz(const cmmVector3_t& xyz);
// From three floats in the module's XYZ encoding.
cmmTag_t cmmTagEncodedXyz(const float* xyz);
// With empty Unicode and ScriptCode parts.
cmmTag_t cmmTagDescription(std::string_view text);
cmmTag_t cmmTagText(std::string_view text);
// The "MS10" container of the five documents of a WCS profile.
cmmTag_t cmmTagWcs(std::span<const std::vector<uint8_t>, 5> documents);
cmmTag_t cmmTagRaw(cmmSignature_t type, std::span<const uint8_t> bytes);

// What "mft1" and "mft2" tags start with, up to and including an identity matrix.
void cmmLutTagHeaderWrite(cmmStream& stream, cmmSignature_t type, unsigned inputs, unsigned outputs, unsigned gridSize);
