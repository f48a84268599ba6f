// PrintTickets, through merging and layout to the sheets. The user has no folders, so a ticket reaches no file.

#include "common/cmnFormat.h"
#include "fuzzPrint.h"
#include "platform/palSystem.h"
#include "support/basic/testFolders.h"
#include "support/image/testImageFiles.h"
#include "support/job/testTicket.h"

namespace {

std::string page(double width, double height) {
    return testPageMarkup(width, height, "<Path Fill='#FF0000' Data='M 1,1 H 20 V 20 Z'/>");
}

// The input is a whole ticket. The job round it is fixed at two documents with four pages in all,
// so what varies is the ticket and, through its length, where it is attached.
bool run(fuzzInput input) {
    // The ticket always stands at one level, and at times at the others too.
    const size_t levels = input.size() % 5;
    const std::string_view ticket = fuzzText(input);
    // Serves as the job ticket when levels is 0 and the input goes to the document alone, so that
    // merging has a duplex setting to join with the input.
    const std::string plain = testTicket(testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge"));
    // Loaded once and kept for later calls. It becomes the part /rgb.icc because the colour
    // management seed in layouts names that URI.
    static const fuzzBytes profile = fuzzBuiltInProfile("sRGB.icm");
    testPackage job(kFuzzStored);
    job.part("/rgb.icc", profile);
    // With levels 0 the input stands on the first document, with 1 on the job and the first
    // document, with 2 on the job and the second page, and with 3 or 4 on the job alone. An input
    // of 12 bytes, for example, gives 2.
    job.jobTicket(levels == 0 ? plain : ticket).document(levels <= 1 ? ticket : "");
    // The middle page is landscape between two portrait ones, so layout meets a change of size
    // within one document.
    job.page(page(48, 64)).page(page(64, 48), {}, levels == 2 ? ticket : "").page(page(48, 64));
    // A second document without a ticket of its own gives the job-wide settings, such as N-up or
    // binding across all documents, a document boundary to cross.
    job.document().page(page(48, 64));
    return fuzzPrint(job.bytes(), input.size());
}

// A scored property and the parameter that it refers to.
struct Settings {
    template <class Value>
    Settings& with(const std::string& property, const Value& value, const std::string& more = "") {
        // Drops the four characters of the prefix, psk: or zel:, so psk:BindingGutter refers to
        // the parameter zel:PageBindingGutter. The prefix must have that length, and two
        // properties that differ only in it would share one parameter name.
        const std::string parameter = "zel:Page" + property.substr(4);
        parameters += testParameter(parameter, value);
        properties += testScoredRef(property, parameter, more);
        // Returned by reference for chaining. Callers that keep the result copy it into a Settings
        // of their own, since the temporary that starts the chain ends with the statement.
        return *this;
    }
    // Parameters stand in front of the feature and properties inside it. Nothing is changed here,
    // so one Settings can serve several features, as image and text do in contents.
    std::string feature(const char* name, const char* option, const std::string& subFeatures = "") const {
        return parameters + testFeature(name, option, properties, subFeatures);
    }

    std::string parameters, properties;
};

std::string embedded(const fuzzBytes& file) { return testEmbedded(palToUtf8(palBase64Encode(file))); }

std::string nUp(const char* feature, int pages, const char* direction, const char* border) {
    const Settings sizes =
        Settings().with("zel:BorderWidth", 300).with("zel:BorderLength", 2000).with("zel:BorderDashLength", 500);
    // Settings::feature would put the properties directly into the outer feature, but they belong
    // to zel:NUpBorders inside it. The two halves are therefore placed by hand, the parameters in
    // front and the properties in the nested feature.
    return sizes.parameters + testFeature(feature, "", testScored("psk:PagesPerSheet", pages),
                                          testFeature("psk:PresentationDirection", direction) +
                                              testFeature("zel:NUpBorders", border, sizes.properties));
}

std::string exception(const char* feature, const char* option, const char* usage, const std::string& more) {
    // Yields the parameter zel:PagePages with the value "1, 3". It is written whatever the usage
    // is, so the seed for zel:OddPages carries it as well.
    const Settings pages = Settings().with("zel:Pages", "1, 3");
    return pages.parameters +
           testFeature(feature, option, "", testFeature("zel:ExceptionUsage", usage, pages.properties) + more);
}

std::vector<std::string> layouts() {
    // Print Schema sizes are in micrometres, so this sheet is 30 by 40 mm, far smaller than the
    // 105 by 148 mm of a real A6.
    const std::string media =
        testFeature("psk:PageMediaSize", "psk:ISOA6",
                    testScored("psk:MediaSizeWidth", 30000) + testScored("psk:MediaSizeHeight", 40000));
    const std::string paper = testMediaAndBin("psk:Bond", 2);
    const std::string duplex = testFeature("psk:JobDuplexAllDocumentsContiguously", "psk:TwoSidedShortEdge",
                                           testScored("psk:DuplexMode", "Manual"));
    // Each entry is the content of one ticket. Settings that bear on each other share an entry,
    // such as N-up with duplex, or the booklet with reversed page order.
    return {
        nUp("psk:DocumentNUp", 4, "psk:RightBottom", "zel:On") + media,
        nUp("psk:JobNUpAllDocumentsContiguously", 6, "psk:TopLeft", "zel:Corner") + duplex,
        nUp("psk:DocumentNUp", 2, "psk:LeftTop", "zel:Grid") + testFeature("psk:PageOrientation", "psk:Landscape"),
        Settings()
                .with("psk:BindingGutter", 900)
                .with("zel:SignaturePages", 4)
                .feature("psk:DocumentBinding", "psk:Booklet") +
            testFeature("psk:JobPageOrder", "psk:Reverse"),
        Settings().with("psk:BindingGutter", 900).feature("psk:JobBindAllDocuments", "psk:BindLeft") + duplex +
            testFeature("psk:PageForceFrontSide", "psk:ForceFrontSide"),
        testFeature("psk:PagePoster", "", testScored("psk:SheetsPerPage", 4)) +
            testFeature("psk:PageMirrorImage", "psk:MirrorImageWidth") + testResolution(120),
        Settings()
                .with("psk:OffsetWidth", 500)
                .with("psk:OffsetHeight", -500)
                .with("psk:ScaleWidth", 50)
                .with("psk:ScaleHeight", 150)
                .feature("psk:PageScaling", "psk:Custom", testFeature("psk:ScaleOffsetAlignment", "psk:Center")) +
            media,
        testFeature("psk:PageScaling", "psk:FitApplicationMediaSizeToPageImageableSize") +
            Settings()
                .with("psk:MediaSizeWidth", 20000)
                .with("psk:MediaSizeHeight", 9000)
                .feature("psk:PageMediaSize", "psk:CustomMediaSize") +
            testFeature("psk:PageBorderless", "psk:Borderless"),
        testParameter("psk:JobCopiesAllDocuments", 2) + testParameter("psk:DocumentCopiesAllPages", 2) +
            testParameter("psk:PageCopies", 2) + testFeature("psk:DocumentCollate", "psk:Collated") +
            testFeature("psk:JobCollateAllDocuments", "psk:Uncollated") +
            testParameter("psk:DocumentPageRanges", "1-2,3"),
        testFeature("zel:DocumentCoverFront", "zel:PrintBoth", "", paper) +
            testFeature("zel:DocumentCoverBack", "zel:BlankCover", "", paper) +
            testFeature("zel:DocumentInterleaves", "zel:DuplicateInterleaves", "", paper),
        Settings().with("psk:SourceColorProfileURI", "/rgb.icc").feature("psk:PageSourceColorProfile", "psk:RGB") +
            Settings().with("psk:URI", "/rgb.icc").feature("psk:PageBlendColorSpace", "psk:ICCProfile") +
            Settings()
                .with("psk:DestinationColorProfileEmbedded", "AAAA")
                .feature("psk:PageDestinationColorProfile", "psk:Application") +
            testFeature("psk:PageDeviceColorSpaceUsage", "psk:MatchToDefault") +
            testParameter("psk:PageDeviceColorSpaceProfileURI", "/rgb.icc") +
            testElement("Property", "zel:JobEpdPrinterAddress", testValue("string", "a")) +
            testFeature("zel:DocumentPSFormat", "zel:Normal") + testParameter("zel:DocumentPSContrast", 5),
        testFeature(
            "zel:DocumentCoverBack", "zel:PrintFront", "",
            paper + testFeature("zel:MediaSize", "psk:CustomMediaSize",
                                testScored("zel:MediaSizeWidth", 20000) + testScored("zel:MediaSizeHeight", 9000))) +
            testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge"),
        exception("zel:DocumentMediaException1", "", "zel:SpecifiedPages", paper) + duplex,
        exception("zel:DocumentBlankSheetException1", "zel:AfterExceptionPages", "zel:OddPages", paper),
        testFeature("psk:PageOutputColor", "psk:Monochrome",
                    testScored("psk:DeviceBitsPerPixel", 1) + testScored("psk:DriverBitsPerPixel", 8)) +
            testFeature("psk:PageNegativeImage", "psk:Negative") + testFeature("zel:PageBlackText", "zel:BlackText") +
            testFeature("psk:PageBlendColorSpace", "psk:scRGB") + testFeature("zel:PageRotate180", "zel:Rotate180") +
            testFeature("psk:JobInputBin", "psk:Manual") + testFeature("psk:PageMediaType", "psk:Plain") +
            testElement("Property", "psk:JobName", testValue("string", "n")) + testParameter("psk:JobComment", "c") +
            testElement("Property", "zel:DocumentStartOCMData",
                        testElement("Property", "zel:DataType", testValue("string", "BinaryBase64")) +
                            testElement("Property", "zel:OCMData0", testValue("string", "AAEC"))),
    };
}

std::vector<std::string> contents() {
    // The overlay is a complete package of one page, carried in the ticket itself, so that it need
    // not be read from a folder.
    const std::string overlay =
        testScored("zel:File", "o", embedded(testPackage(kFuzzStored).page(page(30, 30)).bytes()));
    // The file's bytes go in as the third argument of with, so they stay with the property, while
    // the parameter zel:PageFile holds just the name "i".
    const Settings image = Settings()
                               .with("zel:File", "i", embedded(testPng{testRaster::noise(3, 2, 3, 8)}.bytes()))
                               .with("zel:Transparency", 30)
                               .with("zel:ScaleWidth", 200)
                               .with("zel:ScaleHeight", 300);
    // The colour has an alpha of 80 hexadecimal, 128 of 255 or about half, and the transparency of
    // 20 is set separately from it.
    const Settings text = Settings()
                              .with("psk:Text", "AB")
                              .with("zel:Font", "f", embedded(fuzzSmallOpenType()))
                              .with("psk:FontSize", 12)
                              .with("psk:FontColor", "#80FF0000")
                              .with("psk:Angle", 30)
                              .with("psk:Transparency", 20)
                              .with("psk:OriginWidth", 900)
                              .with("psk:OriginHeight", 900);
    const auto placed = [](const char* placement) { return testFeature("zel:Placement", placement); };
    return {
        image.feature("psk:PageWatermark", "zel:Image",
                      placed("zel:Tiled") + testFeature("psk:Layering", "psk:Underlay")),
        image.feature("zel:DocumentWatermarkException1", "zel:Image",
                      placed("zel:ScaleToPage") + testFeature("zel:ExceptionUsage", "zel:EvenPages")),
        text.feature("psk:PageWatermark", "psk:Text",
                     placed("zel:Center") + testFeature("zel:Usage", "zel:FirstPageOnly")),
        text.feature("psk:PageWatermark", "psk:Text", placed("zel:Tiled") + testFeature("zel:Outline", "zel:On")),
        testFeature("zel:DocumentOverlay", "zel:Include", "", testFeature("zel:Overlay", "", overlay)),
        testFeature("zel:DocumentOverlayException1", "zel:IncludeOddEven", "",
                    testFeature("zel:Overlay", "", overlay) + testFeature("zel:Overlay2", "", overlay) +
                        testFeature("zel:Layering", "zel:Underlay") +
                        testFeature("zel:ExceptionUsage", "zel:OddPages")),
    };
}

fuzzSeeds seeds() {
    fuzzSeeds tickets;
    // The braced list of two vectors lasts for the whole loop, so references to its strings stay
    // valid. The layout tickets come before the content tickets.
    for (const auto& list : {layouts(), contents()}) {
        for (const std::string& content : list) {
            // Wrapped into a full ticket here, because run attaches its input without adding
            // anything round it.
            tickets.push_back(testBytes(testTicket(content)));
        }
    }
    return tickets;
}

}  // namespace

const fuzzTarget kFuzzTicket{"ticket", run, seeds, fuzzShape::Markup};
