/*
 * Turns a gamut map model element into the ICC header fields it decides and, where a plug-in
 * element with this module's identifier supplies one, a gamut-mapping program. The baseline's name
 * gives the header's intent and the name of the procedure to look for. The plug-in then leads to
 * that procedure, through a configuration file or a configuration held in the profile itself. A
 * search that finds nothing hands on a null pointer, which ends in a model without a program.
 */
#include "color/core/io/cmmFile.h"
#include "color/wcs/profile/cmmWcsReaders.h"
#include "color/wcs/xml/cmmXmlParser.h"
#include "platform/palLibrary.h"

namespace {

// A baseline only chooses the intent and the procedure of a configuration file.
struct Baseline {
    cmmIntent_t intent = cmmIntent_t::Default;
    std::string_view procedure = "PerceptualMapping";
};

constexpr std::pair<std::string_view, Baseline> kBaselines[] = {
    {"SGCK", {cmmIntent_t::Perceptual, "PerceptualMapping"}},
    {"HPMinCD_Relative", {cmmIntent_t::Relative, "RelativeColorimetricMapping"}},
    {"HueMap", {cmmIntent_t::Saturation, "SaturationMapping"}},
};

constexpr std::pair<std::string_view, cmmSignature_t> kStimulusCodes[] = {
    {"Jab", kCmmJab}, {"Jch", kCmmJch},     {"Lab", kCmmLab},     {"Lch", kCmmLch},
    {"Luv", kCmmLuv}, {"Lchuv", kCmmLchuv}, {"XYZ", kCmmXyz},     {"Ycc", kCmmYcc},
    {"Yxy", kCmmYxy}, {"sRGB", kCmmSrgb},   {"scRGB", kCmmScrgb},
};

cmmGamutMapModel_t modelOf(const cmmXmlElement_t* procedure) {
    if (!procedure) {
        return {};
    }
    // An absent or unknown name falls back to Jab, so "Lab" selects kCmmLab and an empty attribute
    // kCmmJab.
    return {cmmGmProgram(*procedure), cmmWcsLookUp(kStimulusCodes, procedure->attribute("StimulusCodes"), kCmmJab)};
}

const cmmXmlElement_t* findByInfoCode(const cmmXmlElement_t* parent, std::string_view name, std::string_view code) {
    if (!parent) {
        return nullptr;
    }
    const auto found = std::ranges::find_if(parent->children, [&](const cmmXmlElement_t& child) {
        return child.isElement(name) && child.attribute("InfoCode") == code;
    });
    // The pointer leads into the parent's children, so the tree must outlive its use.
    return found != parent->children.end() ? &*found : nullptr;
}

// The name comes with the profile, and so with the job: it may only pick a file of the library's own folder. A file
// that cannot be used leaves the model without a program.
cmmGamutMapModel_t modelFromFile(std::string_view name, std::string_view procedure) try {
    // The explicit length of 4 keeps the NUL in the set, which a plain literal would lose.
    if (name.empty() || name.find_first_of(std::string_view("/\\:\0", 4)) != std::string_view::npos) {
        return {};
    }
    cmmFileStream file(cmmPathJoin(cmmPathCreate(palThisModuleFolder()), name), cmmFileMode_t::Read);
    const cmmXmlElement_t document = cmmXmlParseTree(file);
    const cmmXmlElement_t* list = findByInfoCode(document.findChild("ZEL"), "ObjectList", "GamutMapping");
    return modelOf(findByInfoCode(list, "Procedure", procedure));
} catch (const cmmError&) {
    // The handler covers the whole function, so an error from cmmGmProgram ends here just as one
    // from opening or parsing does.
    return {};
}

cmmGamutMapModel_t modelFromPlugIn(const cmmXmlElement_t* data, std::string_view procedure) {
    if (!data) {
        return {};
    }
    // A named file takes precedence: if it fails, an inline configuration beside it is not tried.
    if (const cmmXmlElement_t* file = data->findChild("zel:GamutMappingConfigurationFile")) {
        return modelFromFile(file->attribute("Name"), procedure);
    }
    const cmmXmlElement_t* configuration = data->findChild("zel:GamutMappingConfiguration");
    // Inline, the first Procedure is taken and the baseline's procedure name plays no part.
    return modelOf(configuration ? configuration->findChild("Procedure") : nullptr);
}

}  // namespace

cmmGamutMapModel_t cmmWcsGamutMapRead(const cmmXmlElement_t& element, cmmIccHeader_t& header, cmmWcsExtent_t extent) {
    header.profileClass = kCmmAbstractClass;
    header.colorSpace = header.pcs = kCmmJab;
    header.intent = cmmIntent_t::Default;
    Baseline baseline;
    // Order matters: the first matching plug-in ends the loop, so a baseline that follows it has
    // no effect on the intent or the procedure.
    for (const cmmXmlElement_t& child : element.children) {
        if (child.isElement("gmm:DefaultBaselineGamutMapModel")) {
            baseline = cmmWcsLookUp(kBaselines, child.text(), baseline);
            header.intent = baseline.intent;
        } else if (extent == cmmWcsExtent_t::Whole && cmmWcsIsOwnPlugIn(child, "gmm:PlugInGamutMapModel")) {
            return modelFromPlugIn(child.findChild("zel:ZELPlugInData"), baseline.procedure);
        }
    }
    return {};
}
