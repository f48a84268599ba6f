#pragma once

#include "font/gphFont.h"
#include "font/gphFontRip.h"
#include "support/fontdata/testSfnt.h"
#include "support/page/testPage.h"

// Four glyphs of 1,024 units to the em and an advance of 600: the empty 0, and for 'A' to 'C' rectangles from the
// origin that are 512 by 512, 256 by 768 and 128 by 256 units.
testSfnt testBlockFont();

// A Glyphs element of the font "/f.ttf".
std::string testGlyphs(std::string_view attributes, double em = 16, double x = 8, double y = 32,
                       std::string_view content = {});

// A page with a rasteriser and the font "/f.ttf".
class testTextPage : public testPage {
public:
    // The rasteriser is made from the settings as `configure` leaves them.
    explicit testTextPage(cfgRasterizer rasterizer = cfgRasterizer::Engine,
                          const testData& file = testBlockFont().build(),
                          const std::function<void(cfgSettings_t&)>& configure = {});
    ~testTextPage();

    gphFont& addFont(cmnStringView name, const testData& file);

    std::unique_ptr<gphFontRip> rip;
    gphFont* font;
};

// The box around everything that is not white.
cmnRect_t testInkBox(const testPicture& picture);
// The inked pixels of either picture that have none within one pixel in the other.
size_t testStrayInk(const testPicture& a, const testPicture& b);
