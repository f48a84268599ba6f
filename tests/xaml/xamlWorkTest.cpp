// What bounds the time and the memory of drawing a page.
#include <gmock/gmock.h>

#include "common/cmnException.h"
#include "support/basic/testMarkup.h"
#include "support/basic/testRepeated.h"
#include "support/text/testTextPage.h"

namespace {

// The default shape covers the whole 64 by 64 page, so each repetition costs a full page of
// pixels.
std::string path(const char* fill, const std::string& data = "M0,0 H64 V64 H0 Z") {
    return cmnFormat("<Path Fill='%s' Data='%s'/>", fill, data);
}

// Each turn adds two edges that run the full height of the page, while the box stays the same. The
// edge count grows without a larger area.
std::string zigzag(int turns) { return "M0,0 L" + testRepeated("64,64 9,0 ", turns); }

// None of its sides is horizontal or vertical, so it cannot be handled as a plain rectangle.
const std::string kSlanted = "M0,0 L64,1 63,64 1,63 Z";
const std::string kSlantedGradient =
    "<LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' EndPoint='64,64'>"
    "<LinearGradientBrush.GradientStops><GradientStop Color='#FF0000' Offset='0'/>"
    "<GradientStop Color='#0000FF' Offset='1'/></LinearGradientBrush.GradientStops></LinearGradientBrush>";

// Each page is mostly one kind of work, and has too few nodes for those alone to matter.
TEST(xamlWork, EveryKindOfDrawingIsPaidFor) {
    const struct {
        const char* name;
        // So many copies must go over the budget, while a single one must fit and leave ink. For
        // 200 opaque rectangles that means roughly 5,000,000 units of work each.
        int tooMany;
        std::string (*markup)(int count);
    } kinds[] = {
        {"rectangles", 200, [](int n) { return testRepeated(path("#FF0000"), n); }},
        {"shapes", 100, [](int n) { return testRepeated(path("#FF0000", kSlanted), n); }},
        {"translucent rectangles", 20, [](int n) { return testRepeated(path("#80FF0000"), n); }},
        {"translucent shapes", 20, [](int n) { return testRepeated(path("#80FF0000", kSlanted), n); }},
        {"groups", 10,
         [](int n) {
             return testRepeated("<Canvas Opacity='0.5'>" + path("#FF0000") + path("#0000FF") + "</Canvas>", n);
         }},
        {"edges", 500, [](int n) { return path("#FF0000", zigzag(n)); }},
        {"edges of a clip", 500,
         [](int n) { return "<Canvas Clip='" + zigzag(n) + "'>" + path("#FF0000") + "</Canvas>"; }},
        {"thin lines", 500,
         [](int n) { return "<Path Stroke='#000000' StrokeThickness='0.01' Data='" + zigzag(n) + "'/>"; }},
        {"tiles", 4,
         [](int n) {
             // Tiles of 1.5 units on a side of 64 make about 43 in each direction, or some 1,800
             // tiles per fill.
             return testRepeated(
                 testFilled(64, testVisualBrush("Viewbox='0,0,64,64' Viewport='0,0,1.5,1.5' TileMode='Tile'",
                                                path("#FF0000", kSlanted))),
                 n);
         }},
        {"gradient samples", 40,
         [](int n) { return testRepeated(testFilled(kSlantedGradient, "M0,0 h1 L64,64 h-1 Z"), n); }},
        {"glyphs", 3000,
         [](int n) {
             // The first entry has no semicolon before it, hence n - 1. An advance of 0 stacks all
             // the glyphs in one place.
             return testGlyphs("Fill='#000000' Indices='1,0" + testRepeated(";1,0", n - 1) + "'", 64, 0, 64);
         }},
    };
    // At 600 dpi the 64 units become 64 * 600 / 96 = 400 pixels, so a full page has 160,000 of
    // them.
    const testPageOptions options{.dpi = 600, .work = 1'000'000'000};
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.name);
        testTextPage page;
        EXPECT_GT(page.draw(kind.markup(1), options).inked(), 0u);
        EXPECT_THAT([&] { page.draw(kind.markup(kind.tooMany), options); },
                    testing::ThrowsMessage<cmnException>(testing::HasSubstr("too much work")));
    }
}

// Drawings and graphs have thousands of these.
TEST(xamlWork, ALongSlantedHairlineDoesNotPayForItsBox) {
    testPage page;
    const std::string line = "<Path Stroke='#000000' StrokeThickness='0.01' Data='M0,0 L640,640'/>";
    const testPageOptions options{.bandHeight = 64, .dpi = 300, .work = 50'000'000};
    // The page is 640 * 300 / 96 = 2000 pixels wide and high, and the line inks one pixel in each
    // row. Its box has 4,000,000 pixels, so the budget leaves just 12.5 units for each, spread
    // over 32 bands.
    EXPECT_EQ(page.draw(testPage::Markup(line, 640, 640), options).inked(), 2000u);
}

// The band of eight rows is too small to be divided at any of these depths.
TEST(xamlStDraw, DeepContentIsDrawnInStripsWithTheSamePixels) {
    std::string markup = path("#00FF00", kSlanted);
    // Builds from the inside out: every level wraps the content so far in a clip or an opacity and
    // puts a small mark on top. Levels 0, 10, 20 and 30 also turn the result into a visual brush.
    for (int level = 0; level < 40; ++level) {
        const std::string mark = path(level % 2 ? "#FF0000" : "#800000FF", cmnFormat("M%d,%d h9 v20 Z", level, level));
        const char* const effect = level % 3 ? "Opacity='0.97'" : "Clip='M0,0 L64,2 62,64 0,64 Z'";
        markup = cmnFormat("<Canvas %s>%s%s</Canvas>", effect, markup, mark);
        if (level % 10 == 0) {
            markup = testFilled(64, testVisualBrush("Viewbox='0,0,64,64' Viewport='0,0,64,64' Opacity='0.9'", markup));
        }
    }
    testPage page;
    const testPicture whole = page.draw(markup, {.dpi = 600});
    // Guards the comparison below, which would prove little if both pictures were nearly blank.
    EXPECT_GT(whole.inked(), whole.pixels.size() / 2);
    // 400 rows in bands of eight make 50 bands, and no pixel may differ at their borders.
    EXPECT_EQ(whole.differences(page.draw(markup, {.bandHeight = 8, .dpi = 600})), 0u);
}

}  // namespace
