// Pages through the example of a monochrome laser printer's module.

#include <gtest/gtest.h>

#include "support/basic/testFolders.h"
#include "support/bilevel/testBilevel.h"
#include "support/image/testImageFiles.h"
#include "support/print/testPrinter.h"

namespace {

// Prints one page through the laser module and decodes its output. No particular dot pattern is
// demanded, only that a grey repeats the same 8 by 8 cell and blackens the right number of dots in
// it.
TEST(BilevelJob, AColourAndAnImageComeOutHalftonedAndCoded) {
    testPackage job;
    job.part("/halves.png", testPng{testRaster::rgb(2, 1, {0x404040, 0xC0C0C0})}.bytes());
    job.page(testPageMarkup(96, 96, R"(
        <Path Fill="#808080" Data="M8,8 H88 V40 H8 Z"/>
        <Path Data="M16,48 H80 V88 H16 Z"><Path.Fill>
            <ImageBrush ImageSource="/halves.png" Viewbox="0,0,2,1" Viewport="16,48,64,40" ViewboxUnits="Absolute"
                        ViewportUnits="Absolute"/>
        </Path.Fill></Path>)"),
             {"/halves.png"});
    testPrinter printer;
    printer.printer.data.setString(u"Ocm", palToUtf16(testBinPath("../examples/laser.so")));
    const testPrintout out = printer.print(job);
    ASSERT_EQ(out.events, "");

    const testBilevelImage_t page = testJbigDecode(out.data);
    ASSERT_EQ(std::pair(page.width, page.height), std::pair(600u, 600u));
    // The page's 96 units become 600 pixels, a factor of 6.25, so the path from 8 to 88 covers 50
    // to 550. The image's two pixels meet at 300, midway between 100 and 500.
    const auto grayAt = [](int x, int y) {
        const auto inside = [&](const cmnRect_t& rect) { return rect.contains({x, y, x + 1, y + 1}); };
        return inside({50, 50, 550, 250})     ? 128
               : inside({100, 300, 300, 550}) ? 64
               : inside({300, 300, 500, 550}) ? 192
                                              : 255;
    };
    // Every grey has its share of the dots, in one pattern that repeats from the sheet's corner.
    constexpr int kCell = 8;
    std::map<std::array<int, 3>, bool> black;
    for (int y = 0; y < 600; ++y) {
        for (int x = 0; x < 600; ++x) {
            // try_emplace keeps the first pixel met for a grey and cell position, so later ones
            // are compared with it and don't replace it.
            const auto [dot, isFirst] = black.try_emplace({grayAt(x, y), x % kCell, y % kCell}, page.at(x, y));
            ASSERT_EQ(page.at(x, y), dot->second) << x << "," << y;
        }
    }
    for (const int gray : {64, 128, 192, 255}) {
        // Of 64 dots, grey 128 blackens 32, 64 blackens 48 and 192 blackens 16. For 255 the
        // integer division gives 0, so bare paper must have no dots.
        EXPECT_EQ(std::ranges::count_if(black, [&](const auto& dot) { return dot.first[0] == gray && dot.second; }),
                  (256 - gray) * kCell * kCell / 256)
            << gray;
    }
}

}  // namespace
