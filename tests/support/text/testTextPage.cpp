/*
 * Sets up a page with a font and a rasteriser for text tests, and compares the ink in the pictures
 * that result. The constructor settles the configuration, then makes the rasteriser, then the font
 * that depends on it, and the destructor lets go in the opposite order. Ink here means any pixel
 * that is not pure white.
 */
#include "support/text/testTextPage.h"

#include "font/gphFontRipGdi.h"
#include "font/gphFontRipTovl.h"
#include "font/gphTextService.h"
#include "support/basic/testFolders.h"

namespace {

size_t unmatchedInk(const testPicture& picture, const testPicture& other) {
    size_t count = 0;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            bool matched = picture.at(x, y) == testPicture::kWhite;
            for (int i = 0; i < 9 && !matched; ++i) {
                // The index walks the 3 by 3 neighbourhood: 5, for instance, is one to the right
                // in the same row. Clamping keeps the lookup inside the other picture, which may
                // be smaller.
                matched = other.at(std::clamp(x + i % 3 - 1, 0, other.width - 1),
                                   std::clamp(y + i / 3 - 1, 0, other.height - 1)) != testPicture::kWhite;
            }
            count += !matched;
        }
    }
    return count;
}

}  // namespace

testSfnt testBlockFont() {
    const auto block = [](int width, int height) { return testSimpleGlyph({testRectangle(0, 0, width, height)}); };
    testSfnt font = testTrueType({{}, block(512, 512), block(256, 768), block(128, 256)});
    font.tables["cmap"] = testCmap({{3, 1, testSegmentMap('A', 'C', 1)}});
    return font;
}

std::string testGlyphs(std::string_view attributes, double em, double x, double y, std::string_view content) {
    return cmnFormat("<Glyphs FontUri='/f.ttf' FontRenderingEmSize='%g' OriginX='%g' OriginY='%g' %s>%s</Glyphs>", em,
                     x, y, attributes, content);
}

testTextPage::testTextPage(cfgRasterizer rasterizer, const testData& file,
                           const std::function<void(cfgSettings_t&)>& configure) {
    if (configure) {
        configure(config.settings());
    }
    if (rasterizer == cfgRasterizer::Gdi) {
        rip = std::make_unique<gphFontRipGdi>(memMgr(), config, std::make_unique<gphTextService>());
    } else {
        rip = std::make_unique<gphFontRipTovl>(memMgr(), config, out);
    }
    font = &addFont(u"/f.ttf", file);
}

// The fonts must go before their rasteriser.
testTextPage::~testTextPage() {
    // The page's parts and the package's cache can both hold fonts, and they belong to the base
    // class, which is destroyed after `rip`. Hence both are emptied here, while the rasteriser
    // still exists.
    part().relatedRelease();
    package().cache().packageClear(&package());
}

gphFont& testTextPage::addFont(cmnStringView name, const testData& file) {
    addMember(name, testText(file));
    return addPart<gphFont>(*rip, name, opcPartType_t::Font, package());
}

cmnRect_t testInkBox(const testPicture& picture) {
    cmnRect_t box = cmnRect_t::empty();
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            if (picture.at(x, y) != testPicture::kWhite) {
                // Right and bottom lie one past the ink: a single pixel at 3, 4 gives the box 3,
                // 4, 4, 5. An all-white picture gives the empty box.
                box = box.united({x, y, x + 1, y + 1});
            }
        }
    }
    return box;
}

// Looks both ways, because one direction would miss ink that only the second picture has. A line
// one pixel wide and 10 high counts 0 when moved sideways by one pixel, and 20 when moved by two.
size_t testStrayInk(const testPicture& a, const testPicture& b) { return unmatchedInk(a, b) + unmatchedInk(b, a); }
