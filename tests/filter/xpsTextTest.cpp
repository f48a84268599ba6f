// Text and the error page, in whole jobs.
#include <gmock/gmock.h>

#include "font/xpsFontObfuscation.h"
#include "support/job/testTicket.h"
#include "support/print/testPrinter.h"
#include "support/text/testTextPage.h"

namespace {

std::string textPage(const std::string& fontUri) {
    return testPageMarkup(96, 96,
                          "<Glyphs FontRenderingEmSize='32' OriginX='40' OriginY='60' UnicodeString='A' Fill='#000000' "
                          "FontUri='" +
                              fontUri + "'/>");
}

class xpsText : public testing::TestWithParam<cfgRasterizer> {
protected:
    xpsText() {
        // The hook changes the settings of each job, so the same tests run once with each
        // rasterizer.
        printer.configure = [](cfgSettings_t& settings) { settings.rasterizer = GetParam(); };
    }

    testPrinter printer;
};
INSTANTIATE_TEST_SUITE_P(, xpsText, testing::Values(cfgRasterizer::Engine, cfgRasterizer::Gdi),
                         [](const auto& test) { return test.param == cfgRasterizer::Gdi ? "Gdi" : "Engine"; });

TEST_P(xpsText, PrintsFromPlainAndObfuscatedFonts) {
    const std::string name = "/0123ABCD-4455-6677-8899-AABBCCDDEEFF.odttf";
    testData obfuscated = testBlockFont().build();
    xpsFontKey::FromName(palToUtf16(name))->apply(obfuscated);
    testPackage job;
    job.jobTicket(testTicket(testResolution(96))).part("/f.ttf", testBlockFont().build()).part(name, obfuscated);
    job.page(textPage("/f.ttf"), {"/f.ttf"}).page(textPage(name), {name});

    const testPrintout out = printer.print(job);
    EXPECT_EQ(out.events, "");
    const std::vector<testPicture> sides = out.sides();
    ASSERT_EQ(sides.size(), 2u);
    // At 96 dpi the em is 32 pixels, and the ink of the block glyph is half an em on each side.
    EXPECT_EQ(sides[0].count(0x000000), 16u * 16);
    EXPECT_EQ(sides[1], sides[0]);
}

TEST_P(xpsText, ABrokenJobPrintsItsMessagesInsideTheSheet) {
    // The page names a font that the package lacks, and the message repeats that name, so
    // nameLength sets how long the printed message is.
    const auto errorPage = [&](size_t nameLength) {
        const testPrintout out = printer.print(testPackage().page(textPage("/" + std::string(nameLength, 'W'))));
        EXPECT_TRUE(out.succeeded);
        EXPECT_THAT(out.events, testing::HasSubstr("Failed to find referenced font part"));
        EXPECT_THAT(out.events, testing::Not(testing::HasSubstr("xpsErrorLog")));
        return out.sides().at(0);
    };
    const testPicture brief = errorPage(3), lengthy = errorPage(300);
    const cmnRect_t box = testInkBox(lengthy);
    // The long name has to wrap onto further lines, which moves the lower edge of the ink down.
    EXPECT_GT(box.bottom, testInkBox(brief).bottom);
    // The margins on the right and on the left may differ by one hundredth of the width; a line
    // that was cut off or ran over the edge would leave no such margin.
    EXPECT_NEAR(lengthy.width - box.right, box.left, lengthy.width / 100.0);
}

}  // namespace
