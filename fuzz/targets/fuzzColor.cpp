// ICC profiles and WCS documents, linked in both directions, and now and then behind the colours of a page.

#include "color/api/cmmApi.h"
#include "color/core/icc/cmmTag.h"
#include "color/core/spaces/cmmSpace.h"
#include "color/wcs/profile/cmmWcsProfile.h"
#include "color/wcs/profile/cmmWcsTag.h"
#include "common/cmnFormat.h"
#include "fuzzPrint.h"
#include "support/basic/testFolders.h"
#include "support/fontdata/testSfnt.h"
#include "support/image/testImageFiles.h"

namespace {

// Only cmmError, and what derives from it, counts as a refusal. An exception of another type
// passes through to whoever runs the target, so a new kind of failure is not hidden among the
// refused inputs.
template <class Operation>
bool succeeds(Operation operation) {
    try {
        operation();
        return true;
    } catch (const cmmError&) {
        return false;
    }
}

// Serializes through the library's own writer, so the seeds have the layout that it produces, and
// a fuzzed profile that goes on to colorsPrint takes the writer along as well.
fuzzBytes written(const cmmProfile& profile) {
    cmmBufferStream stream;
    profile.write(stream);
    return stream.take();
}

// Takes a few colours through the stages; a world would take tens of thousands.
bool links(const cmmProfile& from, const cmmProfile& to, size_t variant) {
    using enum cmmWorldFlag;
    // UseWcs is added to each of the five, the empty one included. Four intents and five sets of
    // flags have no common factor, so twenty sizes in a row meet every pair: variant 7 takes
    // intent 3 with PreserveK.
    constexpr cmmWorldFlags kFlags[] = {{}, BlackPointCompensation, PreserveK, KeepBlack | PurePrimaries, GamutWarning};
    return succeeds([&] {
        const auto intent = cmmIntent_t(variant % 4);
        cmmSequence chain =
            cmmLinkBuild(std::array{&from, &to}, std::array{intent, intent}, kFlags[variant % 5] | UseWcs).chain;
        // The chain decides how wide a colour is on either side, so the buffers are sized from it
        // and not from the headers of the profiles.
        std::vector<float> input(chain.inputs()), output(chain.outputs());
        for (const size_t step : {0, 255, 77}) {
            for (size_t channel = 0; channel < input.size(); ++channel) {
                // Steps 0 and 255 give the two ends of the range in all channels. Step 77 gives
                // them different levels: 77, 154, 231, then 308 % 256 = 52. Step 255 has to bypass
                // the product, which would turn its second channel into 510 % 256 = 254.
                input[channel] = float(step == 255 ? step : step * (channel + 1) % 256);
            }
            chain.evaluate(input, output);
        }
    });
}

// The fill needs as many numbers after the opacity of 1 as the profile has channels: three give
// `ContextColor /p.icc 1,0.4,0.4,0.4`. The same profile then also converts an image, so both ways
// in which a page can name a profile are taken.
void colorsPrint(const fuzzBytes& file, unsigned channels, size_t variant) {
    std::string content = "<Path Data='M 0,0 H 9 V 9 Z' Fill='ContextColor /p.icc 1";
    for (unsigned channel = 0; channel < channels; ++channel) {
        content += ",0.4";
    }
    content += "'/>" + fuzzImagePath("{ColorConvertedBitmap /i.jpg /p.icc}");
    testPackage job(kFuzzStored);
    // The image has the channels of the profile where that is 1 or 4, and 3 otherwise, so a
    // profile of six colours meets an image of three.
    job.part("/p.icc", file)
        .part("/i.jpg",
              testJpeg{testRaster::noise(4, 4, channels == 1 || channels == 4 ? int(channels) : 3, 8)}.bytes());
    // The outcome is dropped: whether the page prints has no say in whether the profile is
    // accepted.
    fuzzPrint(job.page(testPageMarkup(64, 64, content), {"/p.icc", "/i.jpg"}).bytes(), variant);
}

// Tries the profile in each role and accepts it if any of them links. The roles are worked out in
// separate statements, not in one chain of ||, so that success in the first does not keep the
// others from running. `variant` is the size of the input, which makes the choice of extra work
// the same each time an input is replayed.
bool use(const cmmProfile& profile, size_t variant) {
    // Built on the first call and kept for the life of the process, since every input links
    // against it.
    static const cmmProfile lab = cmmSpaceProfileCreate(kCmmLab);
    const bool isSource = links(profile, lab, variant);
    // Only a profile of the link class is put on both sides of its own chain.
    const bool isLink = profile.header().profileClass == kCmmLinkClass && links(profile, profile, variant);
    const bool isDestination = variant % 3 == 0 && links(lab, profile, variant);
    // The page costs far more than a link, hence one size in 31. It does not depend on the links
    // above: a profile that failed all of them is printed too.
    if (variant % 31 == 0) {
        colorsPrint(written(profile), cmmSpaceChannels(profile.header().colorSpace), variant);
    }
    return isSource || isLink || isDestination;
}

// ---- ICC ----

bool runIcc(fuzzInput input) {
    cmmProfile profile;
    // Each reader gets a stream of its own, so that the second starts at the first byte wherever
    // the first one stopped.
    cmmMemStream header(input), whole(input);
    // The result is ignored: input whose header is refused here still goes to the full reader
    // below, which alone decides whether there is a profile to use.
    succeeds([&] { cmmProfile::readInfo(header); });
    return succeeds([&] { profile = cmmProfile::read(whole); }) && use(profile, input.size());
}

// Rises evenly from 0 and stays below 256 at any length: 24 bytes run 0, 10, 21 and so on up to
// 245. With no bytes the loop is not entered, so nothing is divided by zero.
fuzzBytes ramp(size_t bytes) {
    fuzzBytes values(bytes);
    for (size_t i = 0; i < bytes; ++i) {
        values[i] = uint8_t(i * 256 / bytes);
    }
    return values;
}

cmmTag_t legacyTable(unsigned inputs, unsigned outputs, bool wide) {
    cmmBufferStream stream;
    cmmLutTagHeaderWrite(stream, wide ? cmnTag("mft2") : cmnTag("mft1"), inputs, outputs, 2);
    // Two grid points for each input make 2^inputs nodes of `outputs` values: 4 inputs and 3
    // outputs give 48 values, beside 7 curves.
    const size_t grid = outputs << inputs, curves = inputs + outputs;
    // One ramp covers input curves, grid and output curves in a row. The wide form states two
    // entries for each curve and has two bytes to a value: 2 * (2 * 7 + 48) = 124 bytes for 4
    // inputs and 3 outputs. The narrow form has 256 entries to a curve and no counts: 256 * 6 + 24
    // = 1560 bytes for 3 and 3.
    return stream.take() + (wide ? testWords({2, 2}) + ramp(2 * (2 * curves + grid)) : ramp(256 * curves + grid));
}

// Three channels each way, with all five elements; the three sets of curves are the same bytes.
cmmTag_t elementTable(cmmSignature_t type) {
    const fuzzBytes curves = cmmTagParametric(0, std::array{2.2}) + cmmTagCurve(std::array<uint16_t, 2>{0, 0xFFFF}) +
                             cmmTagParametric(4, std::array{2.4, 0.9, 0.1, 0.08, 0.04, 0.0, 0.0});
    // An identity in 16.16 fixed point, followed by three zero offsets.
    const fuzzBytes matrix = testLongs({0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x10000, 0, 0, 0});
    // The 24 bytes at the end are two levels of each of three inputs, so eight nodes, times three
    // outputs.
    const fuzzBytes grid = testLongs({0x02020200, 0, 0, 0, 0x01000000}) + ramp(24);
    // Offsets count from the start of the tag. Its eight longs take 32 bytes, the matrix 48 and
    // the grid 20 + 24, so the grid is at 80 and the curves are at 124. The matrix has to stay
    // first, because its offset is written as a plain 32 below.
    const int64_t gridAt = 32 + std::ssize(matrix), curvesAt = gridAt + std::ssize(grid);
    return testLongs({type, 0, 0x03030000, curvesAt, 32, curvesAt, gridAt, curvesAt}) + matrix + grid + curves;
}

// A2B0 leads from the device to the connection space and B2A0 back. The seeds with a table for one
// direction only pass an empty `inverse`.
fuzzBytes tableProfile(cmmIccHeader_t header, const cmmTag_t& forward, const cmmTag_t& inverse) {
    cmmProfile profile;
    profile.setHeader(header);
    profile.putTag(cmnTag("desc"), cmmTagDescription("Seed"));
    profile.putTag(cmnTag("wtpt"), cmmTagXyz({0.9, 0.95, 0.8}));
    profile.putTag(cmnTag("A2B0"), forward);
    profile.putTag(cmnTag("B2A0"), inverse);
    return written(profile);
}

fuzzSeeds iccSeeds() {
    // The signatures have four characters, so the space at the end belongs to them.
    const cmmTag_t forward = elementTable(cmnTag("mAB ")), inverse = elementTable(cmnTag("mBA "));
    const auto header = [](uint32_t version, cmmSignature_t kind, cmmSignature_t space, cmmSignature_t pcs) {
        return cmmIccHeader_t{.version = version, .profileClass = kind, .colorSpace = space, .pcs = pcs};
    };
    // The channels of a table have to fit the spaces in its header: CMYK to Lab takes 4 in and 3
    // out, and the inverse 3 in and 4 out. The element tables are three by three, which suits the
    // RGB, XYZ and Lab of the last three seeds.
    return {fuzzBuiltInProfile("sRGB.icm"),
            fuzzBuiltInProfile("scRGB.icm"),
            fuzzBuiltInProfile("scGray.icm"),
            tableProfile(header(kCmmVersion2, kCmmOutputClass, kCmmCmyk, kCmmLab), legacyTable(4, 3, true),
                         legacyTable(3, 4, true)),
            tableProfile(header(kCmmVersion2, kCmmInputClass, kCmmRgb, kCmmXyz), legacyTable(3, 3, false), {}),
            tableProfile(header(kCmmVersion2, kCmmOutputClass, cmnTag("6CLR"), kCmmLab), legacyTable(6, 3, true),
                         legacyTable(3, 6, true)),
            tableProfile(header(kCmmVersion4, kCmmDisplayClass, kCmmRgb, kCmmXyz), forward, inverse),
            tableProfile(header(kCmmVersion4, kCmmLinkClass, kCmmRgb, kCmmRgb), forward, {}),
            tableProfile(header(kCmmVersion4, kCmmAbstractClass, kCmmLab, kCmmLab), forward, {})};
}

// ---- WCS ----

std::string element(const std::string& name, const std::string& content, const std::string& attributes = "") {
    // `attributes` follows the name directly, so it must bring its own leading space. Nothing is
    // escaped, which is what lets calls nest.
    return '<' + name + attributes + '>' + content + "</" + name + '>';
}

// `inDevice` goes inside the device's element, ahead of the measurements, and `plugIn` behind that
// element as its sibling.
std::string deviceModel(const std::string& device, const std::string& data, const std::string& inDevice = "",
                        const std::string& plugIn = "") {
    return element("cdm:ColorDeviceModel", element("cdm:Description", "<wcs:Text xml:lang='en'>Seed</wcs:Text>") +
                                               element(device, inDevice + element("cdm:MeasurementData", data)) +
                                               plugIn);
}

std::string plugIn(const std::string& name, const std::string& data) {
    return element(name, element("zel:ZELPlugInData", data), cmnFormat(" GUID='%s'", std::string(kCmmWcsPlugInGuid)));
}

// Red, green and blue add up to white: 41 + 36 + 18 = 95, and likewise 100 and 109. samples()
// mixes with the same numbers, so change both together.
constexpr const char* kPrimaries =
    "<cdm:WhitePrimary X='95' Y='100' Z='109'/><cdm:RedPrimary X='41' Y='21' Z='2'/>"
    "<cdm:GreenPrimary X='36' Y='72' Z='12'/><cdm:BluePrimary X='18' Y='7' Z='95'/><cdm:BlackPrimary X='0' Y='0' "
    "Z='0'/>";

std::string virtualDevice() {
    return deviceModel("cdm:RGBVirtualDevice",
                       std::string(kPrimaries) +
                           "<cdm:GammaOffsetGainLinearGain Gamma='2.4' Offset='0.05' Gain='0.95' "
                           "LinearGain='0.08' TransitionPoint='0.04'/>");
}

// A grid of `steps` levels for each channel of a device that mixes sRGB's primaries, by light or by ink.
std::string samples(const std::string& space, std::string_view channels, int steps) {
    const bool isInk = space != "cdm:RGB";
    std::string text;
    // std::pow may land just under a whole number, which the cast alone would cut to one sample
    // too few.
    for (int index = 0; index < int(std::pow(steps, channels.size()) + 0.5); ++index) {
        std::string values;
        // At most four channels fit. For RGB the fourth factor stays 1 and so has no effect.
        double light[4] = {1, 1, 1, 1};
        // Reads the index as a number in base `steps`, lowest digit first: with 3 steps, index 5
        // has the digits 2, 1, 0 and becomes R='255' G='127' B='0'. `steps` must be at least 2, or
        // the level below is divided by zero.
        for (int channel = 0, rest = index; channel < std::ssize(channels); ++channel, rest /= steps) {
            const double level = double(rest % steps) / (steps - 1);
            values += cmnFormat(" %s='%d'", channels.substr(size_t(channel), 1), int(level * (isInk ? 100 : 255)));
            // Light grows with the level and ink takes it away. The floor of 0.02 keeps the
            // darkest sample above zero: RGB black comes out as 1.9, 2.0, 2.2.
            light[channel] = 0.02 + 0.98 * std::pow(isInk ? 1 - level : level, 2);
        }
        // Cyan, magenta and yellow each dim one primary, while black dims the whole sum.
        const auto mix = [&](double r, double g, double b) {
            return (r * light[0] + g * light[1] + b * light[2]) * light[3];
        };
        text += cmnFormat("<cdm:Sample><%s%s/><cdm:CIEXYZ X='%.1f' Y='%.1f' Z='%.1f'/></cdm:Sample>", space, values,
                          mix(41, 36, 18), mix(21, 72, 7), mix(2, 12, 95));
    }
    return text;
}

constexpr const char* kInkData = R"(<zel:TotalInk>300</zel:TotalInk>
<zel:BlackReplacement Method='GCR' StartBlack='20' MaximumBlack='95' InkCoverage='280' Length='2'><zel:Replacement>
<zel:CurvePoint X='0' Y='0'/><zel:CurvePoint X='1' Y='1'/></zel:Replacement></zel:BlackReplacement>
<zel:Linearization Length='2'><zel:MLinearization><zel:Curve><zel:CurvePoint X='0' Y='5'/>
<zel:CurvePoint X='255' Y='205'/></zel:Curve></zel:MLinearization></zel:Linearization>)";

constexpr const char* kAppearanceModel = R"(<cam:ColorAppearanceModel><cam:ViewingConditions>
<cam:WhitePoint X='95' Y='100' Z='109'/><cam:Background Y='18'/><cam:Surround>Dim</cam:Surround>
<cam:LuminanceOfAdaptingField>16</cam:LuminanceOfAdaptingField><cam:DegreeOfAdaptation>1</cam:DegreeOfAdaptation>
</cam:ViewingConditions></cam:ColorAppearanceModel>)";

// Each string fills the ObjectList of one seed in wcsSeeds. The YDim of a Value functor equals the
// count of numbers behind the colon of its Parameter.
constexpr const char* kPrograms[] = {
    R"(<Parallel><Functor FunctorID='Split' XDim='1' YDim='2'/><Functor FunctorID='Add' XDim='2'/></Parallel>
<Distribute><Functor FunctorID='Select'><Functor FunctorID='Value' YDim='1' Parameter=': 2'/>
<Functor FunctorID='Split' XDim='3' YDim='3'/></Functor><Functor FunctorID='Call' InfoText='k'/>
<Functor FunctorID='Divide'><Functor FunctorID='Split' XDim='1' YDim='1'/><Functor FunctorID='Call' InfoText='k'/>
</Functor></Distribute><Functor FunctorID='Value' InfoText='k' YDim='1' Parameter=': 10'/>
<Functor FunctorID='Split' XDim='1' YDim='0'/>)",
    R"(<Functor FunctorID='Curve' Type='CubicSpline' XDim='1' Size='2'>
<Functor FunctorID='Value' YDim='4' Parameter=': 0 10 100 60'/><Functor FunctorID='Split' XDim='1' YDim='1'/></Functor>
<Functor FunctorID='Watch' YDim='3' Line='12'/>)",
    R"(<Functor FunctorID='Value' InfoText='DstMagenta' YDim='3' Parameter=': 0 0 0'/>)",
};

// The models of appearance and of gamut mapping work only beside that of a device.
bool runWcs(fuzzInput input) {
    const auto load = [](fuzzInput document, const cmmProfile& base) {
        cmmMemStream stream(document);
        return cmmWcsProfileLoad(stream, base);
    };
    // Loaded outside succeeds(), so if this document ever stopped loading, an exception would show
    // it rather than a run of refused inputs.
    static const cmmProfile display = load(testBytes(virtualDevice()), {});
    // A search of the raw text, made before any parsing, so even a mention of the name in a
    // comment makes the document count as a device.
    const bool isDevice = fuzzText(input).find("ColorDeviceModel") != std::string_view::npos;
    cmmProfile profile;
    return succeeds([&] { profile = load(input, isDevice ? cmmProfile() : display); }) && use(profile, input.size());
}

fuzzSeeds wcsSeeds() {
    // 27 samples, shared by the three kinds of device that call for RGB at three levels.
    const std::string rgb = samples("cdm:RGB", "RGB", 3);
    fuzzSeeds seeds;
    for (const std::string& document : {
             virtualDevice(),
             std::string(kAppearanceModel),
             deviceModel("cdm:LCDDevice", kPrimaries + element("cdm:ColorSamples", rgb)),
             deviceModel("cdm:CRTDevice", kPrimaries + element("cdm:GrayRamp", rgb)),
             deviceModel("cdm:CameraDevice", element("cdm:ColorSamples", samples("cdm:RGB", "RGB", 4))),
             deviceModel("cdm:RGBPrinterDevice", element("cdm:ColorCube", rgb)),
             deviceModel("cdm:CMYKPrinterDevice", element("cdm:ColorCube", samples("cdm:CMYK", "CMYK", 3)), "",
                         plugIn("cdm:PlugInDevice", kInkData)),
             deviceModel("cdm:NCLRPrinterDevice", element("cdm:ColorCube", samples("cdm:NCLR", "CMYK", 3)),
                         "<cdm:Colorants Count='5'/>"),
         }) {
        seeds.push_back(testBytes(document));
    }
    // These documents don't contain the name ColorDeviceModel, so runWcs loads them on top of its
    // display.
    for (const char* program : kPrograms) {
        const std::string procedure =
            element("Procedure", element("ObjectList", program, " Type='1'"), " StimulusCodes='Lab'");
        seeds.push_back(
            testBytes(element("gmm:GamutMapModel", element("gmm:DefaultBaselineGamutMapModel", "SGCK") +
                                                       plugIn("gmm:PlugInGamutMapModel",
                                                              element("zel:GamutMappingConfiguration", procedure)))));
    }
    return seeds;
}

}  // namespace

const fuzzTarget kFuzzIcc{"icc", runIcc, iccSeeds};
const fuzzTarget kFuzzWcs{"wcs", runWcs, wcsSeeds, fuzzShape::Markup};
