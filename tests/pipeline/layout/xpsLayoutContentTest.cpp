// Watermarks and overlays.
#include <gmock/gmock.h>

#include "common/stream/cmnStreamMem.h"
#include "pipeline/parts/xpsPage.h"
#include "platform/palSystem.h"
#include "support/basic/testFolders.h"
#include "support/image/testImageFiles.h"
#include "support/job/testJobRun.h"
#include "xaml/xamlFactory.h"
#include "xpsLayoutPrinter.h"

namespace {

using testing::HasSubstr;

// The tests with text need this font to be installed, and their measures are those of this face.
const std::string kFontFile = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

std::string base64(const std::vector<uint8_t>& bytes) { return palToUtf8(palBase64Encode(bytes)); }

// The size of 20 by 10 pixels is behind the boxes expected below and the count of 200 inked
// pixels.
std::vector<uint8_t> solidPng(uint32_t color) {
    return testPng{testRaster::rgb(20, 10, std::vector<uint32_t>(200, color))}.bytes();
}

// A PageWatermark feature with its parameters.
class Watermark {
public:
    static Watermark Image(uint32_t color) {
        return Watermark("zel:Image").with("zel:File", "logo.png", testEmbedded(base64(solidPng(color))));
    }
    static Watermark Text(const char* text) { return Watermark("psk:Text").with("psk:Text", text); }

    explicit Watermark(const char* form) : form_(form) {}

    template <class Value>
    Watermark& with(const std::string& property, const Value& value, const std::string& more = "") {
        // Cuts off the four characters of the prefix, psk: or zel:, so that psk:Text is backed by
        // the parameter zel:PageText. The property only refers to the parameter, and a page ticket
        // can therefore restate the value alone.
        const std::string parameter = "zel:Page" + property.substr(4);
        parameters_ += testParameter(parameter, value);
        properties_ += testScoredRef(property, parameter, more);
        return *this;
    }
    Watermark& choose(const char* feature, const std::string& option) {
        choices_ += testFeature(feature, option);
        return *this;
    }
    // The parameters stand in front of the feature, while properties and choices go inside it. The
    // name is left to the caller, so that the same watermark can also serve as a numbered
    // exception.
    std::string as(const char* name) const { return parameters_ + testFeature(name, form_, properties_, choices_); }
    operator std::string() const { return as("psk:PageWatermark"); }

private:
    std::string form_, parameters_, properties_, choices_;
};

std::string overlayFile(const char* feature, const std::string& path, const std::string& more = "") {
    return testFeature(feature, "", testScored("zel:File", path, more));
}

std::string include(const std::string& path, const std::string& more = "") {
    return testFeature("zel:DocumentOverlay", "zel:Include", "", overlayFile("zel:Overlay", path) + more);
}

// Form is also the name that a test expects in the message of a failed creation, and the text that
// another test replaces by a much longer name.
std::string create(const std::string& folder) {
    return testParameter("zel:DocumentName", "Form") +
           testFeature("zel:DocumentOverlay", "zel:Create",
                       testScored("zel:Directory", folder) + testScored("zel:FileExtension", "xps") +
                           testScoredRef("zel:Name", "zel:DocumentName"));
}

TEST_F(xpsLayoutPrinter, EachWatermarkPlacementHasItsBox) {
    // Left, top, right and bottom in portrait. On the landscape page they turn with the paper: 8
    // is then at the left, 2 at the top, 4 at the right and 6 at the bottom.
    marginsSet(2, 4, 6, 8);
    // Edges count from the margins, but the centre is that of the whole page: on 100 units the
    // mark lies from 40 to 60, not around the middle of 2 to 94. ScaleToPage enlarges it five
    // times to 100 by 50 in portrait, hence 75 to 125 in height.
    const struct {
        const char* placement;
        cmnRect_t portrait, landscape;
    } cases[] = {
        {"Center", {40, 95, 60, 105}, {90, 45, 110, 55}},
        {"Top", {40, 4, 60, 14}, {90, 2, 110, 12}},
        {"TopRight", {74, 4, 94, 14}, {176, 2, 196, 12}},
        {"Right", {74, 95, 94, 105}, {176, 45, 196, 55}},
        {"BottomRight", {74, 182, 94, 192}, {176, 84, 196, 94}},
        {"Bottom", {40, 182, 60, 192}, {90, 84, 110, 94}},
        {"BottomLeft", {2, 182, 22, 192}, {8, 84, 28, 94}},
        {"Left", {2, 95, 22, 105}, {8, 45, 28, 55}},
        {"TopLeft", {2, 4, 22, 14}, {8, 2, 28, 12}},
        // These two span the paper, and the device cuts them at its margins.
        {"Tiled", {2, 4, 94, 192}, {8, 2, 196, 94}},
        {"ScaleToPage", {2, 75, 94, 125}, {8, 2, 196, 94}},
    };
    for (const auto& c : cases) {
        testPackage job = jobOf(Watermark::Image(kRed).choose("zel:Placement", cmnFormat("zel:%s", c.placement)), {""});
        const std::vector<testPicture> out = sides(job.page(testPageMarkup(200, 100)));
        EXPECT_EQ(extent(out.at(0), kRed), c.portrait) << c.placement;
        EXPECT_EQ(extent(out.at(1), kRed), c.landscape) << c.placement;
    }
}

TEST_F(xpsLayoutPrinter, AWatermarkAtAnEdgeIsWholeOnBoundAndTurnedSides) {
    marginsSet(2, 4, 6, 8);
    // 3175 micrometres are 12 units of 1/96 inch. In spite of this gutter the mark ends at 94, the
    // right margin, on both sides, and is not pushed over it.
    const std::string bound =
        testParameter("psk:Gutter", 3175) +
        testFeature("psk:DocumentBinding", "psk:BindLeft", testScoredRef("psk:BindingGutter", "psk:Gutter"));
    // Bound at the short edge, the back is turned by 180 degrees, so its top lies at the bottom
    // margin of 8. The front keeps 8 as well, although its own margin is 4.
    const std::string tumbled = testFeature("psk:DocumentDuplex", "psk:TwoSidedShortEdge");
    const struct {
        std::string ticket;
        const char* placement;
        cmnRect_t front, back;
    } cases[] = {
        {bound, "TopRight", {74, 4, 94, 14}, {74, 4, 94, 14}},
        {tumbled, "Top", {40, 8, 60, 18}, {40, 182, 60, 192}},
    };
    for (const auto& c : cases) {
        const std::string mark = Watermark::Image(kRed).choose("zel:Placement", cmnFormat("zel:%s", c.placement));
        const std::vector<testPicture> out = sides(jobOf(c.ticket + mark, {"", ""}));
        EXPECT_EQ(extent(out.at(0)), c.front) << c.placement;
        EXPECT_EQ(extent(out.at(1)), c.back) << c.placement;
    }
}

TEST_F(xpsLayoutPrinter, AZoomingWatermarkBelongsToThePageAndNotToItsPaper) {
    configure = [](cfgSettings_t& s) { s.wmZoom = true; };
    const std::string mark = Watermark::Image(kRed).choose("zel:Placement", "zel:BottomRight");
    const std::string ticket = mark + testFeature("psk:PageMediaSize", "psk:CustomMediaSize",
                                                  testScored("psk:MediaSizeWidth", 79375) +  // 300 by 400 units
                                                      testScored("psk:MediaSizeHeight", 105833));
    const std::string fit = testFeature("psk:PageScaling", "psk:FitApplicationMediaSizeToPageMediaSize", "",
                                        testFeature("psk:ScaleOffsetAlignment", "psk:Center"));
    // Fitting 100 by 200 units into 300 by 400 gives a factor of 2 and a page from 50 to 250. The
    // mark grows to 40 by 20 and ends at 250, the edge of the page. Without scaling, in the next
    // line, it keeps its size and lies in the corner of the paper.
    EXPECT_EQ(extent(sides(jobOf(ticket + fit, {""})).at(0)), (cmnRect_t{210, 380, 250, 400}));
    EXPECT_EQ(extent(sides(jobOf(ticket, {""})).at(0)), (cmnRect_t{280, 390, 300, 400}));
}

TEST_F(xpsLayoutPrinter, WatermarksGoOnTheirPagesAndLayers) {
    const std::vector<std::string> pages(3, box(0, {0, 0, 10, 10}));
    // Two samples tell page and mark apart: (5, 5) lies inside both the black box and the mark,
    // (15, 5) only inside the mark. A mark on top gives red twice, an underlay black and red.
    const auto corners = [&](const testPackage& job) {
        std::string seen;
        for (const testPicture& side : sides(job)) {
            seen += cmnFormat("%06X/%06X ", side.at(5, 5), side.at(15, 5));
        }
        return seen;
    };
    const std::string plain = "000000/FFFFFF ", red = "FF0000/FF0000 ";
    EXPECT_EQ(corners(jobOf(Watermark::Image(kRed).choose("zel:Usage", "zel:FirstPageOnly"), pages)),
              red + plain + plain);
    EXPECT_EQ(
        corners(jobOf(
            Watermark::Image(kRed).choose("zel:Usage", "zel:AllExceptFirstPage").choose("psk:Layering", "psk:Underlay"),
            pages)),
        plain + "000000/FF0000 000000/FF0000 ");
    EXPECT_EQ(
        corners(jobOf(
            Watermark::Image(kRed).choose("zel:ExceptionUsage", "zel:EvenPages").as("zel:DocumentWatermarkException1"),
            pages)),
        plain + red + plain);
    // A transparency below 0 counts as opaque. At half its width the mark ends at 10, so the
    // second sample is white.
    EXPECT_EQ(corners(jobOf(Watermark::Image(kRed).with("zel:Transparency", -50).with("zel:ScaleWidth", 50), {""})),
              "FF0000/FFFFFF ");
    // Blue is 255 on white paper and 0 in the mark; with 75 percent of the paper showing through,
    // 191 remains.
    EXPECT_NEAR(sides(jobOf(Watermark::Image(kRed).with("zel:Transparency", 75), {""})).at(0).at(5, 5) & 0xFF, 191, 1);

    // Another image under the same file name.
    EXPECT_EQ(corners(jobOf(Watermark::Image(kRed), {""})
                          .page(testPageMarkup(100, 200), {}, testTicket(std::string(Watermark::Image(kBlue))))),
              red + "0000FF/0000FF ");
}

TEST_F(xpsLayoutPrinter, APageMayRestateParametersOfTheJobsWatermark) {
    const auto text = [](const std::string& words, const char* color) {
        return Watermark("psk:Text").with("psk:Text", words).with("psk:FontColor", color);
    };
    // The page ticket holds parameters without a watermark feature, so it can take effect only
    // through the references that with() made.
    const auto job = [](const Watermark& watermark, const std::string& page) {
        return jobOf(watermark, {}).page(testPageMarkup(100, 200), {}, testTicket(page));
    };
    const std::string blueText = testParameter("zel:PageText", "ABC") + testParameter("zel:PageFontColor", "#0000FF");
    EXPECT_EQ(sides(job(text("i", "#FF0000").choose("zel:Placement", "zel:Center"), blueText))
                  .at(0)
                  .differences(sides(job(text("ABC", "#0000FF").choose("zel:Placement", "zel:Center"), "")).at(0)),
              0u);
    // Only the width is halved, from 20 to 10; the height stays at 10.
    EXPECT_EQ(
        extent(sides(job(Watermark::Image(kRed).with("zel:ScaleWidth", 100), testParameter("zel:PageScaleWidth", 50)))
                   .at(0)),
        (cmnRect_t{0, 0, 10, 10}));
    EXPECT_THAT(print(job(text("i", "#FF0000"), testParameter("zel:PageText", std::string(70'000, 'W')))).events,
                HasSubstr("Watermark text is too long; len: 70000"));
}

TEST_F(xpsLayoutPrinter, WatermarksWithNothingToShowLeaveThePageAlone) {
    const std::string cases[] = {
        Watermark::Image(kRed).with("zel:ScaleWidth", 0).choose("zel:Placement", "zel:ScaleToPage"),
        Watermark("zel:Image").with("zel:File", "/no/such/file.png"),
        Watermark("zel:Image").with("zel:File", "x", testEmbedded("bm8gaW1hZ2UgYXQgYWxs")),
        Watermark::Text(""),
        Watermark("psk:Text").choose("zel:Placement", "zel:Tiled"),
        Watermark::Text("Draft").with("zel:Font", "No Such Family"),
    };
    for (const std::string& ticket : cases) {
        // The page must still come out, with nothing on it but the 9 pixels of its own 3 by 3 box.
        EXPECT_EQ(sides(jobOf(ticket, {box(0, {0, 0, 3, 3})})).at(0).inked(), 9u) << ticket;
    }
    // The loop looks at pixels only; an embedded font that cannot be used must also leave an
    // event.
    EXPECT_FALSE(
        print(jobOf(Watermark::Text("x").with("zel:Font", "x", testEmbedded("bm8gZm9udA==")), {""})).events.empty());
}

TEST_F(xpsLayoutPrinter, TextWatermarksAreDrawnLikeThePagesOwnText) {
    const std::vector<uint8_t> font = testReadFile(kFontFile);
    // The family is given in lower case and must be found all the same.
    const auto text = [](const char* characters) {
        return Watermark::Text(characters)
            .with("psk:FontSize", 48)
            .with("psk:FontColor", "#0000ff")
            .with("zel:Font", "dejavu sans");
    };
    const auto drawn = [&](const std::string& ticket) { return sides(jobOf(ticket, {""}, 200, 300)).at(0); };

    // The capitals of this face are 1493 of 2048 units high.
    testPackage direct;
    // 48 points are 64 units of 1/96 inch. Capitals that are 1493 / 2048 of this high reach from a
    // baseline at 46.65625 up to 0, where a watermark without a placement begins.
    direct.part("/f.ttf", font)
        .page(testPageMarkup(200, 300,
                             "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='64' Fill='#0000FF' OriginX='0' "
                             "OriginY='46.65625' UnicodeString='HELL'/>"),
              {"/f.ttf"});
    const testPicture expected = sides(direct).at(0);
    // Guards the comparisons below, since two empty pictures would be equal as well.
    ASSERT_GT(expected.count(kBlue), 1000u);
    EXPECT_EQ(drawn(text("HELL")), expected);
    EXPECT_EQ(drawn(Watermark::Text("HELL")
                        .with("psk:FontSize", 48)
                        .with("psk:FontColor", "#0000ff")
                        .with("zel:Font", "Carried", testEmbedded(base64(font)))),
              expected);

    // Turned anticlockwise, the stem of the L lies at the bottom.
    const testPicture turned = drawn(text("L").with("psk:Angle", 90).choose("zel:Placement", "zel:Center"));
    // Left and right add up to 200 when the ink is centred on a page 200 wide. In the turned
    // letter, the height of about 47 units has become the width.
    const cmnRect_t ink = extent(turned);
    EXPECT_NEAR(ink.left + ink.right, 200, 2);
    EXPECT_NEAR(ink.width(), 47, 1);
    EXPECT_EQ(turned.at(ink.left + 1, ink.bottom - 2), kBlue);
    EXPECT_NE(turned.at(ink.left + 1, ink.top + 1), kBlue);

    // Amounts of ink stand in for shapes: bold must give over half as much again, an outline less
    // than two thirds, and tiling more than fifteen letters.
    const size_t plain = drawn(text("O")).inked();
    EXPECT_GT(drawn(text("O").with("zel:Bold", 1)).inked(), plain * 3 / 2);
    EXPECT_LT(drawn(text("O").with("zel:Outline", 1)).inked(), plain * 2 / 3);
    EXPECT_GT(drawn(text("O").choose("zel:Placement", "zel:Tiled")).inked(), plain * 15);
    EXPECT_GT(drawn(Watermark::Text("O")).inked(), 50u) << "the default face";

    // XAML takes a leading {} for an escape and drops it, so with this text the two ways of
    // drawing could easily differ.
    const testPicture split = drawn(text("{}H"));
    configure = [](cfgSettings_t& s) { s.splitTextWatermarks = false; };
    EXPECT_EQ(drawn(text("{}H")), split);
    // Takes the place of the setting above. On a page 200 wide, an offset of 170 from the right
    // leaves 30 units for the mark.
    configure = [](cfgSettings_t& s) { s.wmZoomClip = true, s.paperOffsetRight = 170; };
    EXPECT_LE(extent(drawn(text("HELL"))).right, 30);
}

TEST_F(xpsLayoutPrinter, AnOverlayThatIsCreatedAndIncludedEqualsDirectDrawing) {
    const testFolder folder;
    // Overlay files are read and written only in the user's folders, so the folder has to be
    // listed before a job runs.
    user.folders = {folder.path()};
    // The form uses an image through a dictionary, text with its own font and a half-transparent
    // curve, so the overlay file has to bring its resources along.
    const std::string form =
        "<Canvas><Canvas.Resources><ResourceDictionary Source='/r.dict'/></Canvas.Resources>"
        "<Path Fill='{StaticResource logo}' Data='M10,10 H50 V30 H10 Z'/></Canvas>"
        "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='20' Fill='#008000' OriginX='5' OriginY='60' "
        "UnicodeString='Form'/>"
        "<Path Stroke='#80000000' StrokeThickness='3' Data='M0,200 C50,0 60,0 100,200'/>";
    const auto formJob = [&](const std::string& ticket, const std::string& content) {
        testPackage job = jobOf(ticket, {});
        job.part("/f.ttf", testReadFile(kFontFile)).part("/i.png", solidPng(kRed));
        job.part(
            "/r.dict",
            cmnFormat("<ResourceDictionary xmlns='%ls' xmlns:x='%ls'><ImageBrush x:Key='logo' ImageSource='/i.png' "
                      "Viewbox='0,0,20,10' Viewport='10,10,40,20' ViewboxUnits='Absolute' "
                      "ViewportUnits='Absolute'/></ResourceDictionary>",
                      xmlNamespaceTbl().get(xmlNamespaceId_t::Xps)->uri,
                      xmlNamespaceTbl().get(xmlNamespaceId_t::ResourceKey)->uri));
        return job.page(testPageMarkup(100, 200, content), {"/f.ttf", "/i.png", "/r.dict"});
    };
    // Creating an overlay prints no sides. The large black box on the second page must not turn up
    // later: both pages of the including job get the form of the first page.
    EXPECT_TRUE(
        sides(formJob(create(folder.path()), form).page(testPageMarkup(100, 200, box(0, {0, 0, 99, 99})))).empty());
    ASSERT_EQ(folder.list().size(), 1u);
    const std::string path = folder.path(folder.list()[0]);

    // Overlaps the form, so that the order of drawing shows. If over and under were equal, the
    // layering checks would prove nothing.
    const std::string own = box(kBlue, {0, 20, 30, 150});
    const testPicture over = sides(formJob("", own + form)).at(0), under = sides(formJob("", form + own)).at(0);
    ASSERT_NE(over, under);
    EXPECT_EQ(sides(jobOf(include(path), {own, own})), (std::vector{over, over}));
    EXPECT_EQ(sides(jobOf(include(path, testFeature("zel:Layering", "zel:Underlay")), {own})).at(0), under);
}

TEST_F(xpsLayoutPrinter, OddAndEvenOverlaysStartAfreshInEachCopy) {
    const auto carried = [&](const char* feature, uint32_t color) {
        // The path is only a label here, as the content of the file is embedded in the ticket.
        return overlayFile(feature, "unread", testEmbedded(base64(jobOf("", {box(color, {0, 0, 9, 9})}).bytes())));
    };
    const std::string both = carried("zel:Overlay", kRed) + carried("zel:Overlay2", kBlue);
    const auto corners = [&](const std::string& ticket) {
        std::vector<uint32_t> seen;
        for (const testPicture& side : sides(jobOf(ticket, {"", "", ""}))) {
            seen.push_back(side.at(1, 1));
        }
        return seen;
    };
    // The second copy starts again with the odd overlay. Counting on through all six sides would
    // put blue on the fourth.
    EXPECT_THAT(
        corners(testFeature("zel:DocumentOverlay", "zel:IncludeOddEven", "", both) +
                testFeature("psk:DocumentCollate", "psk:Collated") + testParameter("psk:DocumentCopiesAllPages", 2)),
        testing::ElementsAre(kRed, kBlue, kRed, kRed, kBlue, kRed));
    // The exception limits both overlays to page 2, and the number of that page still picks the
    // second one.
    EXPECT_THAT(corners(testFeature("zel:DocumentOverlayException1", "zel:IncludeOddEven", "",
                                    both + testFeature("zel:ExceptionUsage", "zel:EvenPages"))),
                testing::ElementsAre(testPicture::kWhite, kBlue, testPicture::kWhite));
}

TEST_F(xpsLayoutPrinter, AnOverlayThatIncludesItselfIsDrawnOnce) {
    const testFolder folder;
    user.folders = {folder.path()};
    const std::string ticket = include(folder.path("self.xps"));
    folder.write("self.xps", testText(jobOf(ticket, {"<Path Fill='#80000000' Data='M0,0 H9 V9 H0 Z'/>"}).bytes()));
    // Half-transparent black over white leaves 127. Drawn twice, it would leave about 63.
    EXPECT_NEAR(sides(jobOf(ticket, {""})).at(0).at(1, 1) & 0xFF, 127, 1);
}

TEST_F(xpsLayoutPrinter, AnOverlayFileIsOpenedOnceAndFewAtATime) {
    const testFolder folder;
    user.folders = {folder.path()};
    folder.write("form.xps", testText(jobOf("", {box(kRed, {0, 0, 9, 9})}).bytes()));
    const auto exceptions = [&](bool sameName) {
        std::string ticket, path = folder.path("form.xps");
        for (int number = 0; number < 200; ++number) {
            ticket += testFeature(cmnFormat("zel:DocumentOverlayException%d", number), "zel:Include", "",
                                  overlayFile("zel:Overlay", path) +
                                      testFeature("zel:ExceptionUsage", number ? "zel:EvenPages" : "zel:OddPages"));
            // Puts another /. behind the folder in each round, so that one file gets 200 different
            // spellings. With sameName the path stays as it is.
            path.insert(folder.path().size(), sameName ? "" : "/.");
        }
        return jobOf(ticket, {""});
    };
    // Only exception 0 applies to page 1, and its 9 by 9 box gives 81 pixels. The exceptions for
    // even pages still count towards the limit below, although the job has no second page.
    EXPECT_EQ(sides(exceptions(true)).at(0).inked(), 81u);
    EXPECT_THAT(print(exceptions(false)).events, HasSubstr("too much memory for the size of the job"));
}

TEST_F(xpsLayoutPrinter, FilesOfOthersAreNeitherReadNorWritten) {
    const testFolder own, foreign;
    palSystemOverride machine;
    // The time becomes the name of a created overlay: 0xAB gives 000000AB.xps, so the test can put
    // a file in its way.
    machine.time = 0xAB;
    user.folders = {own.path()};
    const std::string overlay = foreign.write("form.xps", testText(jobOf("", {box(kRed, {0, 0, 9, 9})}).bytes()));
    const std::string image =
        Watermark("zel:Image").with("zel:File", foreign.write("logo.png", testText(solidPng(kRed))));
    const auto inked = [&](const std::string& ticket) { return sides(jobOf(ticket, {""})).at(0).inked(); };
    EXPECT_EQ(inked(include(overlay)) + inked(image), 0u);
    EXPECT_THAT(print(jobOf(create(foreign.path()), {""})).events, HasSubstr("Failed to create overlay; dst: Form"));
    // The two files that the test itself wrote are still the only ones, so the failed creation has
    // left nothing behind.
    EXPECT_EQ(foreign.list().size(), 2u);

    // A file of the same second is kept as it is.
    const std::string earlier = own.write("000000AB.xps", "earlier");
    EXPECT_THAT(print(jobOf(create(own.path()), {""})).events, HasSubstr("Failed to create overlay"));
    EXPECT_EQ(testText(testReadFile(earlier)), "earlier");

    // The same tickets work once the folder is listed, with 81 pixels from the overlay and 200
    // from the image. The zero above was therefore due to the folder alone.
    user.folders.push_back(foreign.path());
    EXPECT_EQ(inked(include(overlay)) + inked(image), 81u + 200u);
}

TEST_F(xpsLayoutPrinter, AnOverlayThatCannotBeFinishedLeavesNoFile) {
    const testFolder folder;
    user.folders = {folder.path()};
    std::string ticket = create(folder.path());
    // In UTF-16 the new name takes 80,000 bytes, while the comment of a ZIP archive can have
    // 65,535 at most.
    ticket.replace(ticket.find("Form"), 4, std::string(40000, 'x'));  // too long for an archive's comment
    EXPECT_THAT(print(jobOf(ticket, {""})).events, HasSubstr("Failed to set comment in archive"));
    EXPECT_TRUE(folder.list().empty());
}

TEST(xpsOverlay, ByReferenceSharesOneBrushBetweenPages) {
    struct : testConsumer {
        bool overlayByReference() const override { return true; }
    } consumer;
    std::set<const xamlNode*> brushes;
    // The overlay is the last child of the page, and the fill of its first child is the brush in
    // question. Collecting node addresses tells one shared brush from two that merely look alike.
    consumer.describe = [&](xpsPage& page) {
        const xamlSlot& fill = *page.root().lastChild()->firstChild()->slot(xamlRole::Fill);
        brushes.insert(fill.node());
        return palToUtf8(fill.node()->key());
    };
    const std::string carried = testEmbedded(base64(xpsLayoutPrinter::jobOf("", {""}).bytes()));
    testJobRun run(xpsLayoutPrinter::jobOf(
        testFeature("zel:DocumentOverlay", "", "", overlayFile("zel:Overlay", "", carried)), {"", ""}));
    run.config.featureOverlaysSet(true);
    EXPECT_TRUE(run.package.process(consumer)) << run.log.text();
    // The key appears once for each of the two pages, and the set then shows that both times it
    // was the same node.
    EXPECT_EQ(consumer.calls, "{ ( zelOverlay zelOverlay ) } reset");
    EXPECT_EQ(brushes.size(), 1u);
}

}  // namespace
