/*
 * Turns the WCS documents of a profile's tag into stages at the end of a chain. Forward, the
 * device model leads to XYZ and the appearance model from there to Jab; inverse, the gamut map
 * comes first, then the appearance model and the device model. The steps pass on the space in
 * which the chain ends, and a conversion goes in wherever the next stage wants another. The
 * inverse path also builds the device's forward chain, because the gamut-mapping program needs the
 * device's measured stimuli as constants before it is appended.
 */
#include "color/wcs/profile/cmmWcsLink.h"

#include "color/core/spaces/cmmSpace.h"
#include "color/wcs/models/cmmCameraModel.h"
#include "color/wcs/models/cmmDisplayModel.h"
#include "color/wcs/models/cmmVirtualModel.h"
#include "color/wcs/printer/cmmPrinterModel.h"
#include "color/wcs/profile/cmmWcsProfile.h"
#include "color/wcs/profile/cmmWcsTag.h"

namespace {

using enum cmmDirection_t;

// An empty member makes the builders leave out that stage.
struct cmmWcsModels_t {
    std::optional<cmmDeviceModel_t> device;
    std::optional<cmmCam02Conditions_t> appearance;
    std::optional<cmmGamutMapModel_t> gamutMap;
};

// The values of an additive device; a subtractive one takes their complements.
constexpr std::pair<std::string_view, std::array<float, 3>> kStimuli[] = {
    {"White", {255, 255, 255}}, {"Black", {0, 0, 0}},    {"Red", {255, 0, 0}},       {"Green", {0, 255, 0}},
    {"Blue", {0, 0, 255}},      {"Cyan", {0, 255, 255}}, {"Magenta", {255, 0, 255}}, {"Yellow", {255, 255, 0}},
};

// None for an absent document, and for one of another class unless that is an error.
template <class Model>
std::optional<Model> modelOf(std::span<const uint8_t> document, std::optional<cmmStatus_t> wrongClass) {
    if (document.empty()) {
        return std::nullopt;
    }
    cmmWcsProfile_t profile;
    try {
        cmmMemStream stream(document);
        profile = cmmWcsProfileRead(stream);
    } catch (const cmmError&) {
        // Whatever cmmError the reader raises, the caller gets this one status.
        throw cmmError(cmmStatus_t::NotAProfile);
    }
    if (Model* model = std::get_if<Model>(&profile.model)) {
        return std::move(*model);
    }
    // The device and gamut map slots pass a status and so fail on a document of another class; the
    // appearance slot passes none, and such a document then counts as absent.
    return wrongClass ? throw cmmError(*wrongClass) : std::nullopt;
}

cmmWcsModels_t modelsOf(const cmmWcsDocuments_t& documents, cmmIntent_t intent) {
    // An intent without a gamut map of its own uses the default one: Saturation with an empty
    // saturation slot reads kCmmWcsDefaultGamutMap.
    const std::vector<uint8_t>& ownGamutMap = documents[cmmWcsGamutMapSlot(intent)];
    // Braces evaluate from left to right, so a bad device document is reported before a bad gamut
    // map.
    return {modelOf<cmmDeviceModel_t>(documents[kCmmWcsDevice], cmmStatus_t::NotADeviceModel),
            modelOf<cmmCam02Conditions_t>(documents[kCmmWcsAppearance], std::nullopt),
            modelOf<cmmGamutMapModel_t>(ownGamutMap.empty() ? documents[kCmmWcsDefaultGamutMap] : ownGamutMap,
                                        cmmStatus_t::NotAGamutMapModel)};
}

void addDeviceStages(cmmSequence& chain, const cmmDeviceModel_t& device, cmmDirection_t direction, cmmIntent_t intent) {
    using enum cmmDeviceModelKind_t;
    switch (device.kind) {
        case Crt:
        case Lcd:
        case Projector: return cmmDisplayModelBuild(chain, device, direction);
        case Virtual: return cmmVirtualModelBuild(chain, device, direction);
        case Scanner:
        case Camera: return cmmCameraModelBuild(chain, device, direction);
        case Printer3:
        case Printer4:
        case PrinterN: return cmmPrinterModelBuild(chain, device, direction, intent);
        default: throw cmmError(cmmStatus_t::UnsupportedKind);
    }
}

// Appends the appearance model, between XYZ and Jab. Returns the space that the chain then ends in.
//
// The device models adapt their white to D50, and there it has to stay neutral: a second adaptation, or an incomplete
// one, would put ink on blank paper.
cmmSignature_t addAppearance(cmmSequence& chain, const cmmWcsModels_t& models, cmmSignature_t space,
                             cmmDirection_t direction) {
    if (!models.appearance) {
        return space;
    }
    cmmCam02Conditions_t conditions = *models.appearance;
    // This overwrites the document's own white and degree of adaptation; its other conditions
    // stand.
    conditions.white = kCmmD50;
    conditions.degreeOfAdaptation = 1;
    const cmmCam02Setup_t setup = cmmCam02Prepare(conditions);
    // The model goes from XYZ to Jab, and its inverse from Jab to XYZ, so the chain has to reach
    // the matching side first.
    cmmSpaceConvertBuild(chain, space, direction == Forward ? kCmmXyz : kCmmJab);
    chain.append(cmmKernelStage(direction == Forward ? cmmCam02Forward : cmmCam02Inverse, setup));
    return direction == Forward ? kCmmJab : kCmmXyz;
}

void cmmWcsDeviceForwardBuild(cmmSequence& chain, const cmmWcsModels_t& models, cmmSignature_t space,
                              cmmIntent_t intent) {
    if (chain.empty()) {
        chain.setPorts(3, 3);
    }
    if (models.device) {
        addDeviceStages(chain, *models.device, Forward, intent);
    }
    // The appearance stages are added while the argument is evaluated, and so stand ahead of the
    // conversion. Without an appearance model the conversion starts from XYZ.
    cmmSpaceConvertBuild(chain, addAppearance(chain, models, kCmmXyz, Forward), space);
}

void cmmWcsDeviceInverseBuild(cmmSequence& chain, const cmmWcsModels_t& models, cmmSignature_t space,
                              cmmIntent_t intent) {
    space = addAppearance(chain, models, space, Inverse);
    if (!models.device) {
        return;
    }
    const cmmDeviceModel_t& device = *models.device;
    // With a program this scaling is skipped, as the program has the printer's measured white
    // among its constants. By now cmmWcsGamutMapBuild has moved the program into the chain, but
    // moving from its contents leaves the optional engaged, so the test still tells whether there
    // was one.
    if (device.isPrinter() && !(models.gamutMap && models.gamutMap->program)) {
        cmmSpaceConvertBuild(chain, space, kCmmXyz);
        cmmPrinterPaperScaleAdd(chain, device, intent);
        space = kCmmXyz;
    }
    // The inverse printer model takes Jab, the other device models XYZ.
    cmmSpaceConvertBuild(chain, space, device.isPrinter() ? kCmmJab : kCmmXyz);
    addDeviceStages(chain, device, Inverse, intent);
}

void measureStimuli(cmmGmProgram& program, const std::string& side, cmmFunctor& device, bool subtractive) {
    constexpr unsigned kBlack = 3;
    // The table has three levels per colour, which would not fit into fewer channels; such a
    // device leaves the program's constants as they are.
    if (device.inputs() < 3) {
        return;
    }
    for (const auto& [color, levels] : kStimuli) {
        const std::string name = side + std::string(color);
        std::vector<float> values(device.inputs());
        // Subtractive red turns from {255, 0, 0} into {0, 255, 255}. Channels beyond the third
        // stay 0.
        std::ranges::transform(levels, values.begin(), [=](float level) { return subtractive ? 255 - level : level; });
        // The destination's black also gets full black ink in the fourth channel, while a source's
        // black is measured without it.
        if (name == "DstBlack" && values.size() > kBlack) {
            values[kBlack] = 255;
        }
        float encoded[3];
        device.evaluate(values, encoded);
        // Decodes the first component from 0..255 to 0..100 and centres the others on 0, so {255,
        // 128, 128} becomes {100, 0, 0}.
        program.setValue(name, std::array{encoded[0] / 2.55f, encoded[1] - 128, encoded[2] - 128});
    }
}

// Returns the space that the chain then ends in.
cmmSignature_t cmmWcsGamutMapBuild(cmmSequence& chain, cmmWcsModels_t& models, cmmSignature_t space, bool srgbStimuli) {
    if (!models.gamutMap) {
        return space;
    }
    auto& [program, programSpace] = *models.gamutMap;
    // Decided before the conversion below is appended, since that may give an empty chain inputs
    // of its own.
    const bool measuresChain = chain.inputs() > 0 && !srgbStimuli;
    // The conversion happens even without a program, so the returned space holds in both cases.
    cmmSpaceConvertBuild(chain, space, programSpace);
    if (program) {
        cmmSequence destination;
        // Ends in the program's space, so that the constants are in the coordinates in which the
        // program works. The intent is Perceptual whatever the link's own is.
        cmmWcsDeviceForwardBuild(destination, models, programSpace, cmmIntent_t::Perceptual);
        measureStimuli(*program, "Dst", destination, models.device && models.device->subtractive);

        cmmSequence srgb;
        srgb.setPorts(3, 3);
        cmmSpaceConvertBuild(srgb, kCmmSrgb, programSpace);
        cmmSequence& source = measuresChain ? chain : srgb;
        // A source with other than three channels is taken as subtractive.
        measureStimuli(*program, "Src", source, source.inputs() != 3);
        // The constants have to be set by now, because the program moves into the chain.
        chain.append(std::move(*program));
    }
    return programSpace;
}

}  // namespace

void cmmWcsLinkBuild(cmmSequence& chain, cmmSignature_t space, const cmmProfile& profile, cmmDirection_t direction,
                     cmmIntent_t intent, cmmWcsLinkOptions_t options) {
    const cmmSignature_t tag = options.privateTag && !profile.findTag(kCmmWcsTag) ? kCmmMaker : kCmmWcsTag;
    cmmWcsModels_t models = modelsOf(cmmWcsTagRead(profile.tagData(tag)), intent);
    if (direction == Forward) {
        cmmWcsDeviceForwardBuild(chain, models, space, intent);
    } else {
        // The gamut map's stages are appended while the argument is evaluated, before the inverse
        // build starts, and the space they end in is where that build begins.
        cmmWcsDeviceInverseBuild(chain, models, cmmWcsGamutMapBuild(chain, models, space, options.srgbStimuli), intent);
    }
}
