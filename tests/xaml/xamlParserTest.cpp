/*
 * Parses whole pages and checks the log of refused ones, and the tree, the written text or the
 * picture of accepted ones. Helpers wrap entries in the page's resource dictionary or build a bare
 * FixedPage, while other markup is parsed as page content. A large table pairs bad markup with its
 * message, and the later tests cover page boxes, nesting depth, growth through references and
 * colour syntax.
 */
#include <gmock/gmock.h>

#include "support/basic/testRepeated.h"
#include "support/page/testPage.h"
#include "xaml/xamlFactory.h"

using testing::HasSubstr;

namespace {

std::string resources(const std::string& entries) {
    return "<FixedPage.Resources><ResourceDictionary>" + entries + "</ResourceDictionary></FixedPage.Resources>";
}

// Makes a page without content, for cases about the attributes of FixedPage itself; the namespace
// has to be spelled out, since the element is not recognized without it.
std::string pageWith(const std::string& attributes) {
    return R"(<FixedPage xmlns="http://schemas.microsoft.com/xps/2005/06" )" + attributes + "/>";
}

// Both entries use the key k: together they collide, and alone each is found but of the wrong type
// where the other kind is wanted.
const std::string kRed = R"(<SolidColorBrush x:Key="k" Color="#FF0000"/>)";
const std::string kMatrix = R"(<MatrixTransform x:Key="k" Matrix="1,0,0,1,0,0"/>)";

}  // namespace

TEST(xamlParser, BadMarkupGivesItsMessage) {
    // These are attributes that the page demands, so a case that adds a box fails only over the
    // box.
    const std::string sized = R"(Width="10" Height="10" xml:lang="en" )";
    // A resource can be used only after its element has ended and within the scope of its
    // dictionary. Here k is looked up before it is defined, from inside its own definition, and
    // after the Canvas that holds it has closed, and these lookups fail. Keys are compared
    // exactly, so a trailing space makes another name.
    const std::pair<std::string, const char*> cases[] = {
        // Elements
        {R"(<FixedPage Width="1"/>)", "/page.fpage[1]: Unrecognized namespace for element; ns: <nul>, nm: FixedPage"},
        {"<Frame/>", "Unexpected element; nm: Frame"},
        {"<Path><Path/></Path>", "Unexpected element; nm: Path"},
        {"<Canvas><Path.Fill/></Canvas>", "Unexpected element; nm: Path.Fill"},
        {"<Canvas><Canvas.Clip><Canvas/></Canvas.Clip></Canvas>", "Unexpected element; nm: Canvas"},
        {resources("<ResourceDictionary/>"), "Unexpected element; nm: ResourceDictionary"},
        {resources(R"(<SolidColorBrush x:Key="k" Color="#000000"><Path/></SolidColorBrush>)"),
         "SolidColorBrush cannot have a subelement; nm: Path"},
        {"<Canvas></Path>", "/page.fpage(1): Expecting Canvas element end, but encountered Path"},
        // Property elements
        {R"(<Path Fill="#000000"><Path.Fill/></Path>)", "Path already contains Path.Fill property"},
        {resources("") + resources(""), "FixedPage already contains FixedPage.Resources property"},
        {R"(<Canvas><Canvas.Clip Name="a"/></Canvas>)", "Unexpected element attributes; nm: Canvas.Clip"},
        {"<Canvas><Canvas.RenderTransform/></Canvas>", "Canvas.RenderTransform must have a subelement"},
        {"<Canvas><Canvas.Resources><ResourceDictionary/><ResourceDictionary/></Canvas.Resources></Canvas>",
         "Canvas.Resources cannot have more than one subelement"},
        // Attributes
        {R"(<Canvas Size="1"/>)", "Unexpected attribute; nm: Size"},
        {R"(<Canvas Key="1"/>)", "Unexpected attribute; nm: Key"},
        {R"(<Canvas Opacity="1" Opacity="1"/>)", "Duplicate attribute; nm: Opacity"},
        {R"(<Canvas Opacity="1.5"/>)", "Value less than 0.0 or greater than 1.0; val: 1.5"},
        {R"(<Canvas Opacity="1."/>)", "Invalid numeric format; val: 1."},
        {R"(<Canvas xml:lang="e1-US"/>)", "Invalid language code; lang: e1-US"},
        {R"(<Canvas RenderOptions.EdgeMode="aliased"/>)", "Unrecognized edge mode value; val: aliased"},
        {R"(<Canvas RenderTransform="1,0,0,1,0"/>)", "Invalid matrix format"},
        {R"(<Canvas RenderTransform="1,0,0,1,0,0,0"/>)", "Invalid matrix format"},
        {pageWith(R"(xml:lang="en")"), "Required attribute missing; atr: Width"},
        {pageWith(R"(Width="1" Height="1")"), "Required attribute missing; atr: lang"},
        {pageWith(R"(Width="0.5")"), "Double attribute value less than 1.0; val: 0.5"},
        {pageWith(sized + R"(ContentBox="1,2,3,9")"), "Invalid content box; box: (1, 2, 3, 9)"},
        {pageWith(sized + R"(BleedBox="0,0,-1,1")"), "box width or height negative"},
        {pageWith(sized + R"(BleedBox="0,0,1,1 x")"), "Invalid rectangle format"},
        // Resources
        {R"(<Canvas x:Key="k"/>)", "Canvas cannot have a Key outside a resource dictionary [M3.20]"},
        {resources(R"(<MatrixTransform Matrix="1,0,0,1,0,0"/>)"), "MatrixTransform missing resource Key attribute"},
        {resources(R"(<Canvas x:Key="k" Name="n"/>)"), "Canvas resource may not have a Name attribute [M9.10]"},
        {resources(kRed + kMatrix), "/page.fpage[1]: Failed to add resource to dictionary"},
        {resources(kRed + R"(<Canvas x:Key="k"/>)"), "/page.fpage(1): Failed to add resource to dictionary"},
        {resources(R"(<Canvas x:Key="c" OpacityMask="{StaticResource k}"/>)" + kRed), "Failed to resolved resource"},
        {resources(R"(<Canvas x:Key="k"><Path Fill="{StaticResource k}"/></Canvas>)"), "Failed to resolve named brush"},
        {resources(kMatrix) + R"(<Canvas OpacityMask="{StaticResource k}"/>)", "Failed to resolved resource; nm: k"},
        {resources(kRed) + R"(<Canvas RenderTransform="{StaticResource k}"/>)", "Failed to resolve named matrix"},
        {resources(kRed) + R"(<Path Fill="{staticResource k}"/>)", "Invalid resource reference format"},
        {resources(kRed) + R"(<Path Fill="{StaticResource k }"/>)", "Failed to resolve named brush; nm: k "},
        {"<Canvas><Canvas.Resources><ResourceDictionary>" + kRed +
             R"(</ResourceDictionary></Canvas.Resources></Canvas><Path Fill="{StaticResource k}"/>)",
         "Failed to resolve named brush; nm: k"},
        // Colours
        {R"(<Path Fill="#F00"/>)", "Unable to parse sRGB color from value; val: #F00"},
        {R"(<Path Fill="#FF0000 0"/>)", "Unable to parse sRGB color"},
        {R"(<Path Fill="Red"/>)", "Unrecognized color format; val: Red"},
        {R"(<Path Fill="sc#0.5,0.5"/>)", "Could not parse expected number of color components; cnt: 2, cmp: 3"},
        {R"(<Path Fill="sc#1e2,0,0"/>)", "Unexpected characters following component value"},
        {R"(<Path Fill="sc#1,1,1,1,1"/>)", "Unexpected characters following last color component"},
        {R"(<Path Fill="ContextColor "/>)", "Missing profile part URI"},
        {R"(<Path Fill="ContextColor /none.icc 1,1"/>)", "Failed to find referenced profile part; uri: /none.icc"},
        // Limits
        {testRepeated("<Canvas>", 100'000), "nested too deeply"},
    };
    for (const auto& [markup, message] : cases) {
        // The nesting case is 800,000 characters long, so the trace shows only the start.
        SCOPED_TRACE(markup.substr(0, 200));
        testPage page;
        EXPECT_FALSE(page.parse(markup));
        // The case has to stop here without an event, because front and back of an empty list are
        // undefined. The first event gives the cause, the last the general failure of the page.
        ASSERT_FALSE(page.log.events().empty());
        EXPECT_THAT(page.log.events().front().message, HasSubstr(message));
        EXPECT_THAT(page.log.events().back().message, HasSubstr("Missing FixedPage element, or element not closed"));
    }
}

TEST(xamlParser, HeaderOnlyIgnoresTheContent) {
    testPage page;
    // The content is an unknown element that is never closed. With true as the second argument the
    // parser does not look at it, so the size is known but there is no child and nothing is
    // logged.
    const auto root = page.parse(testPage::Markup("<Nonsense>", 30, 40), true);
    ASSERT_TRUE(root);
    EXPECT_EQ(root->height(), 40);
    EXPECT_FALSE(root->firstChild());
    EXPECT_EQ(page.log.text(), "");
}

TEST(xamlParser, BleedBoxMustEncloseThePage) {
    testPage page;
    const auto bleed = [&](const std::string& box) {
        return page.parse(pageWith(R"(Width="20" Height="20" xml:lang="" BleedBox=")" + box + '"'))->bleedBox();
    };
    // The box is given as x, y, width and height and comes back as edges, so -1,-2,30,30 ends at
    // 29 and 28. One that starts at 1,1 cuts into the page of 20 by 20, and the page itself is
    // returned in its place.
    EXPECT_EQ(bleed("-1,-2,30,30"), (cmnRectF_t{-1, -2, 29, 28}));
    EXPECT_EQ(bleed("1,1,30,30"), (cmnRectF_t{0, 0, 20, 20}));
}

TEST(xamlParser, DeepNestingWithinTheLimitIsDrawn) {
    testPage page;
    // The exact product of 500 such opacities is about 0.95, which would leave black slightly
    // grey. The 64 pixels are expected to be purely black, so 0.9999 has to count as opaque on
    // each level.
    const std::string open = R"(<Canvas Opacity="0.9999" Clip="M0,0 H60 V60 H0 Z">)";
    const testPicture picture = page.draw(testRepeated(open, 500) + R"(<Path Fill="#000000" Data="M0,0 H8 V8 H0 Z"/>)" +
                                          testRepeated("</Canvas>", 500));
    EXPECT_EQ(picture.count(0), 64u);
}

TEST(xamlParser, ReferencesCannotMultiplyAPageWithoutBound) {
    // The text stays near a megabyte while the content multiplies: 180 uses of 250,000 points make
    // 45 million and are accepted, 2000 uses make 500 million and are refused. The limit has to
    // count what references expand to, not the length of the markup.
    const std::string geometry =
        R"(<PathGeometry x:Key="g" Figures="M0,0 L)" + testRepeated("1,1 ", 250'000) + R"("/>)";
    const std::string use = R"(<Path Fill="#000000" Data="{StaticResource g}"/>)";
    testPage page;
    // A map's regions share the outline of the map.
    EXPECT_TRUE(page.parse(resources(geometry) + testRepeated(use, 180)));
    EXPECT_FALSE(page.parse(resources(geometry) + testRepeated(use, 2000)));
    EXPECT_THAT(page.log.text(), HasSubstr("expand to too much content"));
}

TEST(xamlColor, SyntaxesAndRenderFlags) {
    using enum xamlRender;
    // Alpha comes first where it is given, and at 1 or more it is left out when written, so
    // sc#2,0.5,0.5,0.5 comes back with three parts. Opacity is multiplied into it, 0x80 by 0.5
    // giving 0x40. Components of sc# may lie outside 0 to 1, so 1.5 and -0.25 are kept, while
    // those of a profile are clamped, 2 to 1 and -1 to 0. An alpha below 1 adds Transparency.
    const struct {
        const char* attributes;
        const char* written;
        xamlRenderFlags flags;
    } cases[] = {
        {R"(Color=" #ff00Aa ")", "#FF00AA", Color},
        {R"(Color="#FFFFFFFF")", "#FFFFFF", BlackWhite},
        {R"(Color="#80404040")", "#80404040", Gray | Transparency},
        {R"(Color="#80000000" Opacity="0.5")", "#40000000", BlackWhite | Transparency},
        {R"(Color="sc#1.5, .5 ,-0.25,")", "sc#1.5000,0.5000,-0.2500", Color},
        {R"(Color="sc#2,0.5,0.5,0.5")", "sc#0.5000,0.5000,0.5000", Color},
        {R"(Color="sc#0.25,0,0,1")", "sc#0.2500,0.0000,0.0000,1.0000", Color | Transparency},
        {R"(Color="ContextColor ink.icc 0.5,2,-1,0.25,0")", "ContextColor /ink.icc 0.5000,1.0000,0.0000,0.2500,0.0000",
         Color | Transparency},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.attributes);
        testPage page;
        // The ContextColor case gives four components after its alpha, to match this colour space.
        page.addPart<xpsProfile>(u"/ink.icc", page.package()).setColorSpace(0x434D594B);  // "CMYK"
        const auto root = page.parse(resources(cmnFormat(R"(<SolidColorBrush x:Key="k" %s/>)", c.attributes)));
        ASSERT_TRUE(root) << page.log.text();
        EXPECT_EQ(root->resources()->lookup(u"k")->renderFlags(false), c.flags);
        EXPECT_THAT(page.write(*root), HasSubstr(cmnFormat(R"(Color="%s")", c.written)));
    }
}

TEST(xamlColor, ContextColorNeedsARelatedProfile) {
    testPage page;
    // The profile is only in the cache, with no relation to the page, and the image is added to
    // the page but is no profile. The log keeps its text across parses, so both messages can be
    // sought at the end.
    page.package().cache().emplace<xpsProfile>(u"/stray.icc", page.package()).setColorSpace(0x47524159);  // "GRAY"
    page.addPart<opcPartManaged>(u"/image.png", opcPartType_t::Png, page.package());
    EXPECT_FALSE(page.parse(R"(<Path Fill="ContextColor /stray.icc 1"/>)"));
    EXPECT_FALSE(page.parse(R"(<Path Fill="ContextColor /image.png 1"/>)"));
    EXPECT_THAT(page.log.text(), HasSubstr("Referenced profile does not have relation to page; uri: /stray.icc"));
    EXPECT_THAT(page.log.text(), HasSubstr("Referenced part is not a profile; uri: /image.png"));
}
