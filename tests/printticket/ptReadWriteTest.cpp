/*
 * Checks which markup a ticket accepts, what values it takes from it and what it writes back. Most
 * tests are tables of fragments that the fixture's read wraps into a ticket and parses; a fragment
 * then gives a typed value, stays untyped and is written back as it was, or makes the whole ticket
 * fail, in which case read returns null. One large fragment with every feature goes through
 * reading, copying and writing, and has to come out the same. The last test writes into an
 * archive, where both success and failure must be remembered.
 */
#include "printticket/features/ptDocumentException.h"
#include "printticket/features/ptPageFeatures.h"
#include "ptTestTickets.h"

namespace {

using enum ptFeatureId;
using testing::HasSubstr;

// The text goes into the markup as it is, so a caller has to escape characters such as & and <
// itself.
std::string property(std::string_view name, std::string_view text) {
    return testElement("Property", name, testValue("string", text));
}

// Writes the value as a QName, which some properties insist on.
std::string scoredName(std::string_view name, std::string_view value) {
    return testElement("ScoredProperty", name, testValue("QName", value));
}

std::string usage(std::string_view option, std::string_view content = {}) {
    return testFeature("zel:ExceptionUsage", option, content);
}

// Every feature, as the filter itself would write it.
std::string everyFeature() {
    std::string parameters = testParameter("psk:DocumentCopiesAllPages", 2) +
                             testParameter("psk:DocumentPageRanges", "1-3") +
                             testParameter("psk:JobCopiesAllDocuments", 3) + testParameter("psk:PageCopies", 4) +
                             testParameter("psk:PageDeviceColorSpaceProfileURI", "/device.icc");
    for (const char* name : {"Contrast", "Brightness", "HalftoneFrequency", "HalftoneAngle"}) {
        parameters += testParameter(cmnFormat("zel:DocumentPS%s", name), 5);
    }
    // Numbers the parameters made by ref, so that each reference has its own. The number is also
    // the value unless a text is given; two properties that were mixed up in reading or copying
    // would therefore show different numbers.
    int serial = 0;
    const auto ref = [&](std::string_view name, const char* text = nullptr, std::string_view more = {}) {
        const std::string parameter = cmnFormat("zel:Page%d", ++serial);
        parameters += text ? testParameter(parameter, text) : testParameter(parameter, serial);
        return testScoredRef(name, parameter, more);
    };
    const auto refs = [&](std::initializer_list<const char*> names) {
        std::string text;
        for (const char* name : names) {
            text += ref(name);
        }
        return text;
    };
    // A function taken into a variable loses its default arguments, which is why calls through f
    // spell out an empty last one and the short form is the separate lambda below.
    const auto f = testFeature;
    const auto choice = [](std::string_view name, std::string_view option) { return testFeature(name, option); };
    const auto nUp = [&](const char* name, const std::string& borders) {
        return f(name, "", testScored("psk:PagesPerSheet", 6),
                 choice("psk:PresentationDirection", "psk:TopLeft") + borders);
    };
    // The data is split into numbered pieces, here 0 and 1, whose order has to survive. The second
    // holds escaped characters that must be escaped again on writing. The same pieces are used
    // with BinaryBase64, although the second is no Base64, so the text has to be kept as it came
    // and not decoded.
    const auto commands = [](const char* name, const char* prefix, const char* type) {
        return testElement("Property", cmnFormat("zel:Document%s", name),
                           property("zel:DataType", type) + property(cmnFormat("zel:%s0", prefix), "AAAA") +
                               property(cmnFormat("zel:%s1", prefix), "&lt;&amp;"));
    };
    // The name doubles as the file's path, so that the first overlay and the second cannot be
    // taken for each other.
    const auto overlay = [&](const char* name) {
        return f(name, "", testScored("zel:File", name, testEmbedded("UEsD")), "");
    };
    const auto placed = [&](const std::string& offsets) {
        return choice("psk:Layering", "psk:Underlay") + f("zel:Placement", "zel:Tiled", offsets, "") +
               choice("zel:Usage", "zel:FirstPageOnly");
    };
    const std::string paper = testMediaAndBin("psk:Bond", 3);
    // Evaluated before the list below, so its width refers to zel:Page1. The text is used in
    // several features, which then share that one parameter.
    const std::string ownSize =
        f("zel:MediaSize", "psk:CustomMediaSize", ref("zel:MediaSizeWidth") + testScored("zel:MediaSizeHeight", 9), "");
    const std::string pageSize = choice("zel:MediaSize", "zel:UsePageMediaSize");

    // The entries stand in the order in which they are expected to be written, so a new feature
    // has to go in at the matching place. The exceptions at the end have numbers that need not be
    // consecutive: 0 is allowed, 4 appears for an overlay and for a watermark, and 4000000000 is
    // beyond a signed 32-bit integer.
    const std::string features[] = {
        f("psk:DocumentBinding", "zel:JapaneseBooklet", refs({"psk:BindingGutter", "zel:SignaturePages"}), ""),
        choice("psk:DocumentCollate", "psk:Collated"),
        f("zel:DocumentCoverBack", "zel:PrintBoth", "", paper + ownSize),
        f("zel:DocumentCoverFront", "zel:BlankCover", "", paper + pageSize),
        f("psk:DocumentDuplex", "psk:TwoSidedShortEdge", scoredName("psk:DuplexMode", "psk:Manual"), ""),
        nUp("psk:DocumentNUp", f("zel:NUpBorders", "zel:Corner",
                                 refs({"zel:BorderWidth", "zel:BorderLength", "zel:BorderDashLength"}), "")),
        f("zel:DocumentInterleaves", "zel:DuplicateInterleaves", "", ownSize + paper),
        choice("psk:DocumentInputBin", "psk:Tractor"),
        f("zel:DocumentOverlay", "zel:IncludeOddEven", "",
          overlay("zel:Overlay") + overlay("zel:Overlay2") + choice("zel:Layering", "zel:Underlay")),
        choice("psk:JobBindAllDocuments", "psk:None"),
        choice("psk:JobCollateAllDocuments", "psk:Uncollated"),
        choice("psk:JobDuplexAllDocumentsContiguously", "psk:OneSided"),
        choice("psk:JobInputBin", ""),
        nUp("psk:JobNUpAllDocumentsContiguously", ""),
        choice("psk:JobPageOrder", "psk:Reverse"),
        property("zel:JobEpdPrinterAddress", "printer"),
        choice("zel:PageBlackText", "zel:BlackText"),
        choice("psk:PageDeviceFontSubstitution", "psk:On"),
        choice("psk:PageForceFrontSide", "psk:ForceFrontSide"),
        choice("psk:PageInputBin", "zel:Upper"),
        f("psk:PageMediaSize", "psk:ISOA4", testScored("psk:MediaSizeWidth", 8) + ref("psk:MediaSizeHeight"), ""),
        f("psk:PageMediaType", "psk:Plain", property("zel:SelectionString", "Heavy"), ""),
        choice("psk:PageOrientation", "psk:ReverseLandscape"),
        f("psk:PageOutputColor", "psk:Grayscale",
          testScored("psk:DeviceBitsPerPixel", 1) + testScored("psk:DriverBitsPerPixel", 8), ""),
        f("psk:PagePoster", "", testScored("psk:SheetsPerPage", 9), ""),
        f("psk:PageResolution", "", testScored("psk:ResolutionX", 600) + testScored("psk:ResolutionY", 1200), ""),
        f("psk:PageScaling", "psk:Custom",
          refs({"psk:OffsetWidth", "psk:OffsetHeight", "psk:ScaleWidth", "psk:ScaleHeight"}),
          choice("psk:ScaleOffsetAlignment", "psk:Center")),
        f("psk:PageWatermark", "psk:Text",
          refs({"psk:OriginWidth", "psk:OriginHeight", "psk:FontSize", "psk:Angle"}) +
              ref("psk:FontColor", "#80ff0000") + ref("psk:Transparency") + ref("psk:Text", "Draft") +
              ref("zel:Font", "Serif", testEmbedded("AAEA")) + refs({"zel:Outline", "zel:Bold", "zel:Italic"}),
          placed(refs({"zel:OffsetWidth", "zel:OffsetHeight"}))),
        f("psk:PageSourceColorProfile", "psk:RGB", ref("psk:SourceColorProfileURI", "/rgb.icc"),
          testElement("Option", "psk:CMYK", ref("psk:SourceColorProfileEmbedded", "AAAA"))),
        choice("psk:PageDeviceColorSpaceUsage", "psk:OverrideDeviceDefault"),
        f("psk:PageDestinationColorProfile", "psk:Application",
          ref("psk:DestinationColorProfileURI", "/out.icc") + ref("psk:DestinationColorProfileEmbedded", "BBBB"), ""),
        f("psk:PageBlendColorSpace", "psk:ICCProfile", ref("psk:URI", "/blend.icc"), ""),
        choice("psk:PageBorderless", "psk:Borderless"),
        choice("psk:PageMirrorImage", "psk:MirrorImageHeight"),
        choice("zel:PageRotate180", "zel:Rotate180"),
        choice("psk:PageNegativeImage", "psk:Negative"),
        choice("zel:DocumentPSFormat", "zel:EncapsulatedPostScript"),
        choice("zel:DocumentPSControlD", "zel:BeforeAndAfter"),
        choice("zel:DocumentPSErrorPage", "zel:PrintErrorPage"),
        commands("StartPJL", "PJLData", "String"),
        commands("EndPJL", "PJLData", "BinaryBase64"),
        commands("StartColorCorrectionCommands", "ColorCmdData", "String"),
        commands("PageColorCorrectionCommands", "ColorCmdData", "String"),
        commands("TextColorCorrectionCommands", "ColorCmdData", "String"),
        commands("ImageColorCorrectionCommands", "ColorCmdData", "String"),
        commands("GraphicsColorCorrectionCommands", "ColorCmdData", "String"),
        commands("EndOCMData", "OCMData", "String"),
        commands("SheetOCMData", "OCMData", "BinaryBase64"),
        commands("StartOCMData", "OCMData", "String"),
        testElement(
            "Feature", "zel:DocumentOverlayException4",
            usage("zel:EvenPages") + testElement("Option", "zel:Create",
                                                 testScored("zel:Directory", "/d") +
                                                     testScored("zel:FileExtension", "xps") + ref("zel:Name", "Form"))),
        testElement("Feature", "zel:DocumentMediaException4000000000",
                    usage("zel:SpecifiedPages", ref("zel:Pages", "1, 3")) + paper),
        f("zel:DocumentBlankSheetException0", "zel:AfterExceptionPages", "", usage("zel:OddPages") + paper + ownSize),
        testElement("Feature", "zel:DocumentWatermarkException4",
                    usage("zel:NotSpecifiedPages", ref("zel:Pages", "")) +
                        testElement("Option", "zel:Image",
                                    refs({"zel:ScaleWidth", "zel:ScaleHeight", "zel:Transparency"}) +
                                        ref("zel:File", "a.png", testEmbedded("iVBO"))) +
                        placed("")),
    };
    // Appended last, because building the features above was still adding parameters.
    for (const std::string& feature : features) {
        parameters += feature;
    }
    return parameters;
}

TEST_F(ptTicketTest, EveryFeatureSurvivesReadingCopyingAndWriting) {
    const std::string content = everyFeature();
    const ptTicket* ticket = read(content);
    ASSERT_NE(ticket, nullptr) << log.text();
    for (uint32_t id = 0; id < kPtFeatureCount; ++id) {
        // Exceptions are kept in a list of their own and are not found by id. A feature id that is
        // added without an entry in everyFeature fails here.
        EXPECT_EQ(ticket->feature(ptFeatureId(id)) == nullptr, ptIsException(ptFeatureId(id))) << id;
    }
    // One each for overlay, media, blank sheet and watermark.
    EXPECT_EQ(ticket->exceptions().size(), 4u);
    expectWritten(ticket, content);
    expectWritten(&ptTicket::derive(ticket, package), content);

    // A second round over the ticket's own output. The scope has to be set before digest, which
    // does the parsing.
    ptTicket& again = unread(written(*ticket));
    again.scopeLower(ptTicketScope::Job);
    ASSERT_TRUE(again.digest());
    EXPECT_EQ(written(again), written(*ticket));
    // The content names several profiles by path; a path the package cannot resolve leaves no
    // related part and does not fail the ticket.
    EXPECT_TRUE(ticket->related().empty()) << "the package has none of the profiles";
}

TEST_F(ptTicketTest, FragmentsThatGiveAValue) {
    using T = const ptTicket&;
    // Takes the number as text so that odd spellings can be tried, which testParameter with an
    // integer could not produce.
    const auto copies = [](const char* text) {
        return testElement("ParameterInit", "psk:PageCopies", testValue("integer", text));
    };
    // Manual duplex needs the QName psk:Manual; the plain text "Manual" used below does not count.
    const auto duplex = [](const std::string& mode) {
        return testFeature("psk:DocumentDuplex", "psk:TwoSidedLongEdge", mode);
    };
    // For the borders below: a width of 0 is replaced by 160, while a length of 0 is kept.
    const std::string zero = testParameter("zel:Zero", 0);
    // Each fragment is paired with a check on the ticket read from it. An integer may have blanks
    // before it and further words after it, may be interrupted by comments ("1", "2" gives 12) and
    // may be hexadecimal, while a leading zero does not make it octal. Copies below 1 become 1,
    // and of two equal parameters the later one wins. An option may also be named by a
    // psk:OptionName property. A job-wide one-sided choice overrides the document's duplex, but
    // the document's input bin goes before the job's.
    const std::pair<std::string, bool (*)(T)> cases[] = {
        {"", [](T t) { return t.getJobCopyCount() == 1 && !t.isDuplex() && !t.getPageMediaSize() && !t.getJobName(); }},
        {copies(" 12 x"), [](T t) { return t.getPageCopyCount() == 12; }},
        {copies("1<!-- a -->2<!-- b -->\n"), [](T t) { return t.getPageCopyCount() == 12; }},
        {copies("010"), [](T t) { return t.getPageCopyCount() == 10; }},
        {copies("0x1F"), [](T t) { return t.getPageCopyCount() == 31; }},
        {copies("-3"), [](T t) { return t.getPageCopyCount() == 1; }},
        {copies("0"), [](T t) { return t.getPageCopyCount() == 1; }},
        {copies("2") + copies("3"), [](T t) { return t.getPageCopyCount() == 3; }},
        {property("psk:JobName", "\t R&amp;D\n"), [](T t) { return *t.getJobName() == u"R&D"; }},
        {testFeature("psk:PageOrientation", "", scoredName("psk:OptionName", "psk:Landscape")),
         [](T t) { return t.getPageOrientation() == cfgOrientation::Landscape; }},
        {testFeature("psk:PageMediaSize", "psk:JapanDoubleHagakiPostcard"),
         [](T t) {
             // The name alone gives the size, in thousandths of a millimetre: 200 by 148 mm.
             return t.getPageMediaSize() == ptExtent_t{200000, 148000};
         }},
        {testFeature("psk:PageMediaSize", "psk:ISOA4", testScored("psk:MediaSizeWidth", 5)),
         [](T t) {
             // A size given in the ticket goes before the one the name stands for, separately for
             // each side: the width is the given 5, the height is that of A4.
             return t.getPageMediaSize() == ptExtent_t{5, 297000};
         }},
        {duplex("") + testFeature("psk:JobDuplexAllDocumentsContiguously", "psk:OneSided"),
         [](T t) { return !t.isDuplex(); }},
        {duplex(testScored("psk:DuplexMode", "Manual")),
         [](T t) { return !static_cast<const ptDuplex*>(t.feature(DocumentDuplex))->isManual(); }},
        {testFeature("psk:JobInputBin", "psk:A") + testFeature("psk:DocumentInputBin", "psk:B"),
         [](T t) { return t.getInputBin()->optionName() == u"B"; }},
        {testParameter("psk:DocumentPageRanges", "9 - 12, 2-20,08 ,40-30,50"),
         [](T t) {
             // Ranges may overlap and come in any order: 15 lies outside 9 to 12 but inside 2 to
             // 20. "40-30" runs backwards and covers nothing, so 35 is out.
             const auto& r = *t.getDocumentPageRanges();
             return !r.contains(1) && r.contains(2) && r.contains(15) && !r.contains(21) && !r.contains(35) &&
                    r.contains(50);
         }},
        {zero + testFeature("psk:DocumentNUp", "", testScored("psk:PagesPerSheet", 4),
                            testFeature("zel:NUpBorders", "zel:On",
                                        testScoredRef("zel:BorderWidth", "zel:Zero") +
                                            testScoredRef("zel:BorderLength", "zel:Zero"))),
         [](T t) { return t.getNUp()->borderWidth() == 160 && t.getNUp()->borderLength() == 0; }},
        {testParameter("psk:S", 150) +
             testFeature("psk:PageScaling", "psk:CustomSquare", testScoredRef("psk:Scale", "psk:S")),
         [](T t) {
             // The square form has a single scale, which serves both directions; without a stated
             // alignment the page stays at the top left.
             return t.getPageScaling()->scale().y == 150 &&
                    t.getPageScaling()->alignment() == ptScalingAlignment::TopLeft;
         }},
        {testParameter("psk:A", 1000) + testParameter("psk:B", -1000) +
             testFeature("psk:PageWatermark", "psk:Text",
                         testScoredRef("psk:OriginWidth", "psk:B") + testScoredRef("psk:OriginHeight", "psk:B") +
                             testScoredRef("psk:Transparency", "psk:A"),
                         testFeature("zel:Placement", "zel:Top", testScoredRef("zel:OffsetWidth", "psk:A"))),
         [](T t) {
             // Across, zel:OffsetWidth (1000) goes before psk:OriginWidth; down, there is no zel:
             // offset, so psk:OriginHeight (-1000) is used. 1000 * 96 / 25400 is 3.78, and the two
             // arrive as 4 and -3. A transparency of 1000 leaves an opacity of 0, not a negative
             // one.
             return t.getPageWatermark()->offset() == cmnPoint_t{4, -3} && t.getPageWatermark()->opacity() == 0;
         }},
        {testParameter("zel:P", "1, 3 5,") +
             testElement(
                 "Feature", "zel:DocumentMediaException",
                 usage("zel:NotSpecifiedPages", testScoredRef("zel:Pages", "zel:P")) + testMediaAndBin("psk:Bond", 1)),
         [](T t) { return t.exceptions().at(0)->containsPage(4) && !t.exceptions()[0]->containsPage(5); }},
        // The feature is the last to refer to the parameter that follows it.
        {testFeature("psk:PageOrientation", "psk:Portrait", testScoredRef("psk:Any", "psk:PageCopies")) + copies("7"),
         [](T t) { return t.getPageCopyCount() == 7; }},
    };
    for (const auto& [content, holds] : cases) {
        // The pointer is tested first, so a fragment that unexpectedly fails to parse is reported
        // with its text and does not crash the test.
        const ptTicket* ticket = read(content);
        EXPECT_TRUE(ticket && holds(*ticket)) << content;
    }
}

TEST_F(ptTicketTest, FragmentsThatStayUntypedAreWrittenBack) {
    // Near misses: an unknown option, an empty one, or a right name under the wrong prefix, such
    // as psk:Rotate180 for a zel: feature. An exception's number must be digits alone, which rules
    // out "7a", and 4294967295 is not taken as one either. An undeclared prefix is tolerated
    // inside a QName value, though as part of an element's name it fails the ticket in the next
    // test.
    const std::string cases[] = {
        testFeature("psk:DocumentDuplex", "zel:Fancy"),
        testFeature("psk:PageOrientation", ""),
        testFeature("zel:PageRotate180", "psk:Rotate180"),
        testFeature("psk:DocumentCoverFront", "zel:NoCover"),
        testFeature("zel:DocumentInterleaves", "zel:Blank"),
        testFeature("psk:PagePoster", "psk:Big"),
        testFeature("psk:PageWatermark", "zel:Text"),
        testFeature("zel:DocumentMediaException7a", "") + testFeature("zel:DocumentMediaException4294967295", ""),
        testElement("Feature", "zel:DocumentMediaException1", usage("psk:OddPages")),
        testParameter("psk:Width", 1) + testFeature("psk:PageScaling", "psk:CustomSquare",
                                                    testScoredRef("psk:Scale", "psk:Width"),
                                                    testFeature("psk:ScaleOffsetAlignment", "zel:Center")),
        testElement("Property", "psk:Values",
                    testValue("decimal", "1.5") + testValue("QName", "nowhere:x") + testValue("string", "")),
    };
    for (const std::string& content : cases) {
        SCOPED_TRACE(content);
        const ptTicket* ticket = read(content);
        // A fatal failure inside expectWritten returns from that function alone. Without this
        // wrapper the test would go on and use a null ticket.
        ASSERT_NO_FATAL_FAILURE(expectWritten(ticket, content));
        EXPECT_TRUE(ticket->exceptions().empty());
        for (uint32_t id = 0; id < kPtFeatureCount; ++id) {
            EXPECT_EQ(ticket->feature(ptFeatureId(id)), nullptr);
        }
    }
    // Untyped content is ordinary input and must not fill the log.
    EXPECT_EQ(log.text(), "");
}

TEST_F(ptTicketTest, FragmentsThatFailTheTicket) {
    std::string deep;
    // 300 elements inside one another; the reader must refuse such depth before it exhausts its
    // stack.
    for (int i = 0; i < 300; ++i) {
        deep = testElement("Property", "psk:P", deep);
    }
    const auto value = [](const char* type, const char* text) {
        return testElement("Property", "psk:P", testValue(type, text));
    };
    const auto commands = [](const std::string& content) {
        return testElement("Property", "zel:DocumentStartPJL", content);
    };
    // A text where numbers are expected: as a gutter it has the wrong type, and as a colour it has
    // three digits where the accepted example above has eight.
    const std::string text = testParameter("psk:T", "#F00");
    // The limits are narrow on purpose of the format: "12a" fails although "12 x" was accepted,
    // 2147483647 fails although it fits 32 bits, and names are compared with regard to case. A
    // known feature that lacks a required part fails too, such as a resolution with X alone, an
    // exception without media, or commands without their data type. "3," is refused for the
    // document's page ranges, while an exception's page list may end in a comma. A file extension
    // must not contain path separators.
    const std::string cases[] = {
        "<zel:Feature name='psk:A'/>",
        testElement("Feature", ""),
        testElement("Feature", "psk:A", testValue("string", "")),
        "<psf:Feature name='psk:A'></psf:Option>",
        testElement("Property", "nowhere:A"),
        deep,
        value("integer", "12a"),
        value("integer", "2147483647"),
        value("decimal", "1e999"),
        value("boolean", "true"),
        testFeature("psk:Any", "psk:A", testScoredRef("psk:A", "psk:Missing")),
        testFeature("psk:Any", "", testScored("psk:OptionName", 1)),
        testElement("Feature", "psk:DocumentCollate"),
        testFeature("psk:DocumentCollate", "psk:collated"),
        testFeature("psk:JobBindAllDocuments", "psk:BindLeft"),
        testFeature("psk:DocumentBinding", "zel:Booklet"),
        text + testFeature("psk:DocumentBinding", "psk:Booklet", testScoredRef("psk:BindingGutter", "psk:T")),
        testFeature("psk:PageMediaSize", "psk:ISOA4Tiny",
                    testScored("psk:MediaSizeWidth", 1) + testScored("psk:MediaSizeHeight", 1)),
        testFeature("psk:PageMediaSize", "zel:UsePageMediaSize"),
        testFeature("psk:PageResolution", "", testScored("psk:ResolutionX", 1)),
        testFeature("psk:DocumentNUp", "", testScored("psk:PagesPerSheet", 2), testFeature("zel:NUpBorders", "psk:On")),
        testFeature("zel:DocumentCoverFront", "psk:PrintFront", "", testMediaAndBin("psk:Bond", 1)),
        testFeature("zel:DocumentCoverFront", "zel:PrintFront", "", testFeature("zel:MediaType", "psk:Bond")),
        testElement("Feature", "zel:DocumentMediaException1", usage("zel:OddPages")),
        testParameter("psk:PageCopies", "2"),
        testParameter("psk:DocumentPageRanges", ""),
        testParameter("psk:DocumentPageRanges", "3,"),
        testParameter("psk:DocumentPageRanges", "3-"),
        testParameter("psk:DocumentPageRanges", "3;4"),
        commands(property("zel:PJLData0", "x")),
        commands(property("zel:DataType", "binarybase64")),
        testFeature("psk:PageDeviceColorSpaceUsage", "psk:MatchToDefault"),
        testFeature("psk:PageBlendColorSpace", "psk:ICCProfile"),
        text + testFeature("psk:PageWatermark", "psk:Text", testScoredRef("psk:FontColor", "psk:T")),
        text + testFeature("zel:DocumentOverlay", "zel:Create",
                           testScored("zel:Directory", "/d") + testScored("zel:FileExtension", "x/../../y") +
                               testScoredRef("zel:Name", "psk:T")),
    };
    for (const std::string& content : cases) {
        EXPECT_EQ(read(content), nullptr) << content;
    }

    // Three damaged tickets: cut off before the first closing tag, with the version attribute
    // misspelt as "Version", and empty.
    const std::string whole = testTicket("");
    for (const std::string& markup : {whole.substr(0, whole.find("</")),
                                      std::string(whole).replace(whole.find("version"), 1, "V"), std::string()}) {
        ptTicket& ticket = unread(markup);
        EXPECT_FALSE(ticket.digest()) << markup;
        // A failed ticket must not pass on a later call just because its markup has already been
        // consumed.
        EXPECT_FALSE(ticket.digest()) << "the second time";
    }
}

TEST_F(ptTicketTest, WritingFillsInDefaultsAndDropsWhatWasNotRead) {
    // The unknown psk:Named is dropped, and the missing direction is filled in as psk:RightBottom.
    // Borders that are off are not written, and zel:W goes with them since nothing else refers to
    // it; zel:Unused was never referred to and is kept. The single value of the commands is
    // rewritten as a type and piece 0.
    expectWritten(
        read(testParameter("zel:Unused", 1) + testParameter("zel:W", 1) +
             testFeature("psk:DocumentNUp", "psk:Named", testScored("psk:PagesPerSheet", 2),
                         testFeature("zel:NUpBorders", "zel:Off", testScoredRef("zel:BorderWidth", "zel:W"))) +
             testElement("Property", "zel:DocumentEndOCMData", testValue("string", "plain"))),
        testParameter("zel:Unused", 1) +
            testFeature("psk:DocumentNUp", "", testScored("psk:PagesPerSheet", 2),
                        testFeature("psk:PresentationDirection", "psk:RightBottom")) +
            testElement("Property", "zel:DocumentEndOCMData",
                        property("zel:DataType", "String") + property("zel:OCMData0", "plain")));
}

TEST_F(ptTicketTest, NamespacesOfInnerElementsAreDeclaredUnderPrefixesOfTheirOwn) {
    // The prefixes are declared on an inner element, so they have to be carried with it when it is
    // written back. The one for v is used only in the text of a QName value, where looking at
    // element names would miss it. The first address holds an ampersand and a quotation mark that
    // must be escaped again, and the last property holds an escaped closing tag that must remain
    // text.
    const std::string content = cmnFormat(
        "<psf:Property xmlns:a='urn:a&amp;&quot;b' xmlns:x='%ls' xmlns:v='urn:v' name='a:Outer'>%s</psf:Property>%s",
        namespaces.get(xmlNamespaceId_t::PrivateXps)->uri,
        testElement("Property", "x:Inner", testValue("QName", "v:Name")), property("zel:Own", "&lt;/psf:Value>"));
    expectWritten(read(content), content);
}

TEST_F(ptTicketTest, APartIsWrittenOnceAndAFailureIsRemembered) {
    const auto spool = std::make_shared<cmnStreamVector>();
    ptTicket* ticket = read(testParameter("psk:PageCopies", 2));
    // The part's name is made from the number 3 and is the one looked up in the archive below.
    ticket->nameSet(ticket->nameMake(3));
    {
        testOpenPackage target(spool, opcZipMode::Write);
        // The second write must succeed without adding the part again. The archive has to be
        // closed before it is read, because a zip file's directory is written at its end.
        EXPECT_TRUE(ticket->write(target.package) && ticket->write(target.package) && target.archive.close());
    }
    opcArchiveZip result(std::make_shared<cmnStreamMem>(spool->bytes()), opcZipMode::Read);
    EXPECT_EQ(testReadPart(result, u"/PrintTicket_3.tkt"), written(*ticket));

    ptTicket* refused = read("");
    // Eight bytes have no room even for the header of a zip entry, so writing has to fail.
    testOpenPackage full(std::make_shared<cmnStreamMem>(std::vector<uint8_t>(8), cmnStreamAccess::Write),
                         opcZipMode::Write);
    EXPECT_FALSE(refused->write(full.package));
    // The failure is remembered: a second attempt must not report success for a part that never
    // got into the archive.
    EXPECT_FALSE(refused->write(full.package));
}

}  // namespace
