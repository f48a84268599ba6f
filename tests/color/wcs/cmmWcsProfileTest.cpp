/*
 * Feeds small XML documents, built as strings by helpers, through the WCS profile reader and
 * checks the models, header fields and ICC tags that come out. The reading tests take one
 * alternative of the model variant with std::get, which throws if the document was read as another
 * kind. The configuration test also writes a real file beside the module, because a gamut map can
 * name its configuration by file.
 */
#include <filesystem>
#include <fstream>

#include "color/core/icc/cmmTag.h"
#include "common/cmnOwnership.h"
#include "platform/palLibrary.h"
#include "support/world/testWorld.h"
#include "testWcs.h"

namespace {

using testing::ElementsAre;
using enum cmmStatus_t;

// Mixes lettered and numbered ink names with unusable values. The first sample must read as 255,
// 51, 0, 127.5: C2 fills the second channel, nan counts as 0 and C5, past the fourth channel, is
// ignored. The second sample has no ink and so stands for bare paper.
std::string cmykPrinter(const std::string& plugInData) {
    const auto sample = [](const std::string& inks, const std::string& xyz) {
        return testElement("cdm:Sample", "<cdm:CMYK " + inks + "/><cdm:CIEXYZ " + xyz + "/>");
    };
    return testDeviceModel(
        "cdm:CMYKPrinterDevice",
        testElement("cdm:ColorCube", sample("C='100' C2='20' Y='nan' K='50' C5='9'", "X='20' Y='1e99' Z='40'") +
                                         sample("", "X='80' Y='85' Z='70'")),
        "<cdm:PlugInDevice GUID='{other}'/>" + testPlugIn("cdm:PlugInDevice", plugInData));
}

TEST(cmmWcsProfile, ReadsAPrinterWithItsPlugInData) {
    // The last point steps back from X 255 to 1 and must have no effect. Level 51 then gives 5 +
    // 200 * 51 / 255 = 45; with that point sorted in, it would give about 41.
    const std::string points =
        "<zel:CurvePoint X='0' Y='5'/><zel:CurvePoint X='255' Y='205'/><zel:CurvePoint X='1' Y='1'/>";
    const auto linearization = [&](const std::string& channel) {
        return testElement("zel:" + channel + "Linearization", testElement("zel:Curve", points));
    };
    const cmmWcsProfile_t profile = testWcsRead(cmykPrinter(
        testElement("zel:TotalInk", "300") +
        testElement("zel:BlackReplacement", testElement("zel:Replacement", points),
                    "Method='UCR' StartBlack='20' InkCoverage='390'") +
        testElement("zel:Linearization",
                    linearization("M") + linearization("C3") + linearization("C4") + linearization(""), "Length='2'")));
    cmmDeviceModel_t device = std::get<cmmDeviceModel_t>(profile.model);

    EXPECT_EQ(profile.header.colorSpace, kCmmCmyk);
    EXPECT_TRUE(device.subtractive);
    EXPECT_THAT(device.samples.inputArray()[0], testNear({255, 51, 0, 127.5f}, 1e-4f));
    // XYZ is scaled so that 200 becomes 255: X 20 gives 25.5 and Z 40 gives 51. The Y of 1e99
    // reads as 0.
    EXPECT_THAT(device.samples.outputArray()[0], testNear({25.5f, 0, 51}, 1e-4f));
    // Percentages become levels by a factor of 2.55, so 300 gives 765 and 20 gives 51. The
    // coverage of 390 would be 994.5 but ends at the ink limit.
    EXPECT_THAT((testLevels{device.inkLimit, device.inkCoverage, device.startBlack, device.maximumBlack}),
                ElementsAre(765, 765, 51, 255));
    EXPECT_EQ(device.blackMethod, cmmBlackMethod_t::UnderColorRemoval);
    EXPECT_THAT(testEvaluate(*device.blackReplacement, {255, 255}), ElementsAre(205, 0));
    EXPECT_THAT(testEvaluate(*device.linearization, testLevels(4, 51)), testNear({51, 45, 51, 45}, 0.01f));
}

TEST(cmmWcsProfile, ReadsViewingConditions) {
    const cmmWcsProfile_t profile = testWcsRead(testElement(
        "cam:ColorAppearanceModel",
        testElement("cam:ViewingConditions", testElement("cam:WhitePointName", "D65") + "<cam:Background Y='18'/>" +
                                                 testElement("cam:Surround", "Dim") +
                                                 testElement("cam:LuminanceOfAdaptingField", " 16 cd"))));
    const auto& [white, luminance, surround, degree, background] = std::get<cmmCam02Conditions_t>(profile.model);
    // The white's Z of about 1.08845 becomes 138.777 at 127.5 per unit. The luminance is read
    // despite its leading blank and its unit, and the degree, which the document leaves out, reads
    // as -1.
    EXPECT_THAT((testLevels{white[2], luminance, surround, degree, background}),
                ElementsAre(138.77737f, 16, 0.1f, -1, 18));
    EXPECT_THAT(profile.header.illuminant, ElementsAre(62271, 65536, 71333));
}

TEST(cmmWcsProfile, IncompleteDocumentsAndBadCountsAreRefused) {
    const std::pair<std::string, cmmStatus_t> kCases[] = {
        {"<other/>", NotAProfile},
        {testElement("cdm:ColorDeviceModel", "<cdm:LCDDevice/>"), NotAProfile},
        {testDeviceModel("cdm:ScannerDevice", ""), NotAProfile},
        {testElement("cdm:ColorDeviceModel", testElement("cdm:NCLRPrinterDevice", "<cdm:Colorants Count='16'/>")),
         NotAProfile},
        {cmykPrinter("<zel:BlackReplacement Length='1'/>"), BadArgument},
        {cmykPrinter("<zel:Linearization Length='99999999999'/>"), BadArgument},
        {testGamutMapModel("", testElement("zel:GamutMappingConfiguration", testProcedure(testFunctor("?")))),
         UnresolvedReference},
        {testDeviceModel("cdm:CRTDevice", "<cdm:RedPrimary X='1' Y='1' Z='1'/>"), UnusableData},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(testStatusOf([&] { testWcsProfile({c.first}); }), c.second) << &c - kCases;
    }
}

TEST(cmmWcsProfile, AConfigurationFileMustLieInTheLibrarysFolder) {
    const std::string folder = palThisModuleFolder();
    const std::string name = "gamutMappingOfATest.xml";
    // Set up before the file is written, so that the file is removed even if reading throws.
    // Folder and name are held by reference and must be declared earlier.
    const cmnScopeExit removal([&] { std::filesystem::remove(folder + name); });
    // The stream is a temporary that closes at the end of this statement, so the file is complete
    // before a model reads it. The perceptual entry can't be resolved, yet HueMap must load, since
    // it takes the saturation entry.
    std::ofstream(folder + name) << testElement(
        "ZEL", testElement("ObjectList",
                           testProcedure(testFunctor("?"), "InfoCode='PerceptualMapping'") +
                               testProcedure(testSplit(3, 3), "InfoCode='SaturationMapping' StimulusCodes='scRGB'"),
                           "InfoCode='GamutMapping'"));
    const auto modelFor = [](const std::string& baseline, const std::string& file) {
        return std::get<cmmGamutMapModel_t>(
            testWcsRead(testGamutMapModel(baseline, "<zel:GamutMappingConfigurationFile Name='" + file + "'/>")).model);
    };
    EXPECT_TRUE(modelFor("HueMap", name).program);
    EXPECT_EQ(modelFor("HueMap", name).programSpace, kCmmScrgb);
    EXPECT_FALSE(modelFor("SGCK", name).program);
    const std::string last = std::filesystem::path(folder).parent_path().filename();
    // The first two paths lead to the same file that loads by its bare name, as does the third
    // where a backslash separates folders. The null character would go unnoticed if the name were
    // cut off there as a C string. Refusal shows as a missing program, not as an exception.
    for (const std::string& path :
         {folder + name, "../" + last + "/" + name, "..\\" + last + "\\" + name, name + '\0', std::string("..")}) {
        EXPECT_FALSE(modelFor("HueMap", path).program) << path;
    }
}

TEST(cmmWcsProfile, DocumentsGatherInOneIccProfile) {
    std::string printer = cmykPrinter("");
    printer.insert(printer.find("<cdm:CMYKP"),
                   testElement("cdm:Description", "<wcs:Text xml:lang='en'>Press</wcs:Text>"));
    const std::string gamutMap = testGamutMapModel("HPMinCD_Relative", "");
    EXPECT_EQ(testWcsProfile({printer}).header().pcs, kCmmXyz);

    const cmmProfile profile = testWcsProfile({printer, gamutMap});
    EXPECT_EQ(profile.header().pcs, kCmmJab);
    EXPECT_EQ(profile.header().profileClass, kCmmOutputClass);
    EXPECT_EQ(cmmWcsTagRead(profile.tagData(kCmmWcsTag)),
              (cmmWcsDocuments_t{testBytes(printer), {}, {}, testBytes(gamutMap), {}}));
    // The white point is the sample without ink: 80, 85 and 70 divided by 100.
    EXPECT_EQ(profile.tagData(cmnTag("wtpt")), cmmTagXyz({0.8, 0.85, 0.7}));
    EXPECT_EQ(profile.tagData(cmnTag("bkpt")), cmmTagXyz({0, 0, 0}));

    const std::vector<uint8_t> bytes = testBytes(printer);
    cmmProfileHandle_t info;
    ASSERT_EQ(cmmApiProfileLoadInfo({bytes}, info), cmmResult_t::Success);
    EXPECT_EQ(info->header().magic, kCmmWcsMagic);
    EXPECT_EQ(info->tagData(cmnTag("desc")), cmmTagDescription("Press"));
    EXPECT_EQ(profile.tagData(cmnTag("desc")), cmmTagDescription("Press"));
}

TEST(cmmWcsProfile, ReadsTheShortFormOfTheTag) {
    cmmBufferStream tag;
    // Eight words make a header of 32 bytes: signature, zero, then three pairs of offset and size.
    // The first text fills bytes 32 to 41, the zero pair gives an empty document, and the last
    // starts at 42 with a size far beyond the data, which is cut to what is left.
    tag.write<uint32_t>(cmnTag("MS10"), 0, 32, 10, 0, 0, 42, 0xffffffff);
    tag.writeText("device....gamut map.");
    EXPECT_EQ(cmmWcsTagRead(tag.take()), (cmmWcsDocuments_t{testBytes("device...."), {}, testBytes("gamut map.")}));
    EXPECT_EQ(testStatusOf([] { cmmWcsTagRead(cmmTagText("other")); }), NoWcsData);
}

}  // namespace
