// The readers behind cmmWcsProfileRead, and what they share.
#pragma once

#include "color/wcs/profile/cmmWcsProfile.h"

// Each reads one model element, and sets in the header what that model decides.
cmmDeviceModel_t cmmWcsDeviceModelRead(const cmmXmlElement_t& element, cmmIccHeader_t& header, cmmWcsExtent_t extent);
cmmCam02Conditions_t cmmWcsAppearanceRead(const cmmXmlElement_t& element, cmmIccHeader_t& header,
                                          cmmWcsExtent_t extent);
cmmGamutMapModel_t cmmWcsGamutMapRead(const cmmXmlElement_t& element, cmmIccHeader_t& header, cmmWcsExtent_t extent);

// An attribute's number times `scale`; leaves `value` alone when there is none.
void cmmWcsNumberRead(std::string_view text, float& value, double scale = 1);
// The attributes "X", "Y" and "Z", where the white's Y is 100, into the module's encoding.
void cmmWcsXyzRead(const cmmXmlElement_t& element, cmmOutput_t xyz);
// When the element is `prefix` + "WhitePoint" or "WhitePointName", sets the white and the header's illuminant.
void cmmWcsWhiteRead(const cmmXmlElement_t& element, const std::string& prefix, cmmXyz_t& white,
                     cmmIccHeader_t& header);

// Whether it is a plug-in element of this name with this module's identifier.
bool cmmWcsIsOwnPlugIn(const cmmXmlElement_t& element, std::string_view name);

// The value that a table gives a name, or `fallback`.
template <class Value, size_t Size>
Value cmmWcsLookUp(const std::pair<std::string_view, Value> (&table)[Size], std::string_view name, Value fallback) {
    const auto found = std::ranges::find(table, name, &std::pair<std::string_view, Value>::first);
    return found != std::end(table) ? found->second : fallback;
}
