/*
 * Reads a WCS document into its model, the header that an ICC profile would have, and its optional
 * description and author. The whole text is parsed into a tree, and then the readers for device,
 * gamut map and appearance models are tried in that order. The header's defaults are set first,
 * because a reader overwrites the fields that its model decides. The appearance reader is here
 * too, with the helpers for numbers, white points and plug-in elements that the readers share.
 */
#include "color/wcs/profile/cmmWcsReaders.h"
#include "color/wcs/xml/cmmXmlParser.h"

namespace {

// Whites in the module's encoding, with Y at kCmmXyzOne.
constexpr std::pair<std::string_view, cmmXyz_t> kIlluminants[] = {
    {"D50", kCmmD50},
    {"D55", {121.96013f, kCmmXyzOne, 117.43005f}},
    {"D65", {121.14795f, kCmmXyzOne, 138.77737f}},
    {"D90", {121.41315f, kCmmXyzOne, 176.82465f}},
};

constexpr std::pair<std::string_view, float> kSurrounds[] = {{"Average", 1}, {"Dim", 0.1f}, {"Dark", 0}};

void setIlluminant(cmmIccHeader_t& header, const cmmXyz_t& white) {
    // Dividing by kCmmXyzOne brings the white's Y to 1 before it becomes fixed-point.
    std::ranges::transform(white, header.illuminant.begin(),
                           [](double level) { return cmmFloatToFixed(level / kCmmXyzOne); });
}

// A text stands inside an element that names its language.
std::optional<std::string> localizedText(const cmmXmlElement_t* element) {
    // Only the first language is looked at, and an empty one gives no text.
    if (!element || element->children.empty() || element->children.front().children.empty()) {
        return std::nullopt;
    }
    return element->children.front().children.front().name;
}

}  // namespace

void cmmWcsNumberRead(std::string_view text, float& value, double scale) {
    // NAN marks the lack of a number. It cannot come from the text itself, as cmmXmlFloat's range
    // test fails for it.
    const float number = cmmXmlFloat(text, NAN);
    value = std::isnan(number) ? value : static_cast<float>(number * scale);
}

void cmmWcsXyzRead(const cmmXmlElement_t& element, cmmOutput_t xyz) {
    constexpr std::string_view kNames[] = {"X", "Y", "Z"};
    for (unsigned c = 0; c < 3; ++c) {
        // A Y of 100 becomes 127.5. A missing attribute leaves its own component alone.
        cmmWcsNumberRead(element.attribute(kNames[c]), xyz[c], 255.0 / 200);
    }
}

void cmmWcsWhiteRead(const cmmXmlElement_t& element, const std::string& prefix, cmmXyz_t& white,
                     cmmIccHeader_t& header) {
    if (element.isElement(prefix + "WhitePointName")) {
        // An unknown name keeps X and Z but still sets Y to kCmmXyzOne.
        white = cmmWcsLookUp(kIlluminants, element.text(), {white[0], kCmmXyzOne, white[2]});
    } else if (element.isElement(prefix + "WhitePoint")) {
        cmmWcsXyzRead(element, white);
    } else {
        // Any other element changes neither the white nor the header, so a caller may pass
        // whatever it finds.
        return;
    }
    setIlluminant(header, white);
}

bool cmmWcsIsOwnPlugIn(const cmmXmlElement_t& element, std::string_view name) {
    return element.isElement(name) && element.attribute("GUID") == kCmmWcsPlugInGuid;
}

cmmCam02Conditions_t cmmWcsAppearanceRead(const cmmXmlElement_t& element, cmmIccHeader_t& header,
                                          cmmWcsExtent_t extent) {
    header.profileClass = kCmmSpaceClass;
    header.colorSpace = header.pcs = kCmmJab;
    cmmCam02Conditions_t conditions;
    for (const cmmXmlElement_t& group : element.children) {
        // For the header alone every group is skipped: the conditions keep their defaults, and the
        // header the illuminant it came with.
        if (extent == cmmWcsExtent_t::HeaderOnly || !group.isElement("cam:ViewingConditions")) {
            continue;
        }
        for (const cmmXmlElement_t& item : group.children) {
            if (item.isElement("cam:Background")) {
                cmmWcsNumberRead(item.attribute("Y"), conditions.background);
            } else if (item.isElement("cam:Surround")) {
                // An unknown surround counts as Dark.
                conditions.surroundRatio = cmmWcsLookUp(kSurrounds, item.text(), 0.0f);
            } else if (item.isElement("cam:LuminanceOfAdaptingField")) {
                cmmWcsNumberRead(item.text(), conditions.adaptingLuminance);
            } else if (item.isElement("cam:DegreeOfAdaptation")) {
                cmmWcsNumberRead(item.text(), conditions.degreeOfAdaptation);
            } else {
                cmmWcsWhiteRead(item, "cam:", conditions.white, header);
            }
        }
    }
    return conditions;
}

cmmWcsProfile_t cmmWcsProfileRead(cmmStream& stream, cmmWcsExtent_t extent) {
    const cmmXmlElement_t document = cmmXmlParseTree(stream);
    cmmWcsProfile_t profile{
        .header = {.version = kCmmVersion2, .magic = kCmmWcsMagic, .platform = kCmmPlatform, .creator = kCmmMaker}};
    setIlluminant(profile.header, kCmmD50);

    const auto readIfPresent = [&](const std::string& prefix, const char* name, auto reader) {
        const cmmXmlElement_t* element = document.findChild(prefix + name);
        if (element) {
            // The element's prefix is also that of its description and author, which are direct
            // children of the model element.
            profile.model = reader(*element, profile.header, extent);
            profile.description = localizedText(element->findChild(prefix + "Description"));
            profile.author = localizedText(element->findChild(prefix + "Author"));
        }
        return element != nullptr;
    };
    // The first reader whose element is present stops the search, so a document with both a device
    // and a gamut map model counts as a device model.
    cmmRequire(readIfPresent("cdm:", "ColorDeviceModel", cmmWcsDeviceModelRead) ||
                   readIfPresent("gmm:", "GamutMapModel", cmmWcsGamutMapRead) ||
                   readIfPresent("cam:", "ColorAppearanceModel", cmmWcsAppearanceRead),
               cmmStatus_t::NotAProfile);
    return profile;
}
