/*
 * Writes tiny bitmaps as BMP files and reads them back with a decoder that works from the bytes
 * alone. The decoder checks the sizes in the header while it turns the pixels into colours. One
 * test does this for a range of pixel formats, both with drawn pixels and with an erased plane;
 * the other looks at the file names given to several planes and at the log after a failed open.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "common/cmnByteView.h"
#include "support/basic/testErrorLog.h"
#include "support/basic/testFolders.h"
#include "testPixels.h"

using enum gphPlaneFormatFlag;
using testing::ElementsAre;

namespace {

// The colours of an uncompressed top-down BMP file as 0xRRGGBB, by the format's own rules.
std::vector<uint32_t> decodeBmp(const std::string& path) {
    const std::vector<uint8_t> bytes = testReadFile(path);
    const cmnByteView file(bytes);
    // A top-down file stores its height as a negative number. Negating the unsigned value recovers
    // the rows: 0xFFFFFFFE becomes 2.
    const uint32_t start = file.u32le(10), width = file.u32le(18), height = -file.u32le(22), bits = file.u16le(28);
    // Rows are padded to whole 32-bit words: two 24-bit pixels take 48 bits, and (48 + 31) / 32 *
    // 4 is 8 bytes.
    const uint32_t stride = (width * bits + 31) / 32 * 4;
    EXPECT_EQ(file.sub(0, 2).text(), "BM");
    EXPECT_EQ(file.u32le(2), file.size());
    EXPECT_EQ(start + stride * height, file.size());
    // The pixels must follow the file header, the info header and the palette directly, so the
    // header has to state its number of palette entries.
    EXPECT_EQ(start, 14 + file.u32le(14) + 4 * file.u32le(46));
    std::vector<uint32_t> colors;
    for (uint32_t y = 0; y < height; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            const uint64_t pixel = testLoad(file.sub(start + y * stride, stride).data(), bits, x);
            // Up to 8 bits a pixel is an index into the palette, which is read at 54 and so relies
            // on an info header of 40 bytes. Deeper pixels are the colour itself.
            colors.push_back(bits <= 8 ? file.u32le(54 + 4 * pixel) : uint32_t(pixel));
        }
    }
    return colors;
}

}  // namespace

TEST(gphBmp, EveryDepthReadsBackDrawnOrUniform) {
    const struct {
        gphFormat_t format;
        std::vector<uint8_t> row;
        // Colours expected for the two pixels of the top row. With one bit each, 0x40 starts with
        // 0 then 1: black, white. With four inks, the last darkens every channel: inks 0, 200, 0,
        // 100 leave 255 - 100 = 0x9B in red and blue, and green stops at 0.
        uint32_t first, second;
    } cases[] = {
        {testFormat(EraseOnes, 1), {0x40}, 0, 0xFFFFFF},
        {testFormat(EraseOnes, 2), {0x60}, 0x555555, 0xAAAAAA},
        {testFormat(EraseOnes, 3), {0b001'110'00}, 0x242424, 0xDADADA},
        {testFormat(EraseOnes, 4), {0x1E}, 0x111111, 0xEEEEEE},
        {testFormat(EraseOnes, 8), {7, 9}, 0x070707, 0x090909},
        {testFormat(EraseOnes, 16), {1, 7, 2, 9}, 0x070707, 0x090909},
        {gphFormat_t::init(kGphFormatRgb), {1, 2, 3, 4, 5, 6}, 0x010203, 0x040506},
        {gphFormat_t::init(kGphFormatBgr), {1, 2, 3, 4, 5, 6}, 0x030201, 0x060504},
        {testFormat(InkOnes, 32), {255, 0, 0, 0, 0, 200, 0, 100}, 0x00FFFF, 0x9B009B},
        {gphFormat_t::init(kGphFormatRgb16), {0, 1, 0, 2, 0, 3, 0, 4, 0, 5, 0, 6}, 0x010203, 0x040506},
        {gphFormat_t::init(kGphFormatScRgb),
         {0, 0x10, 0x93, 0x10, 0, 0x30, 0, 0x20, 0, 0, 0, 0xFF},
         0x0015FF,
         0xB400FF},
    };
    const testFolder folder;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        gphBitmapFeral bitmap(c.format, 2, 2);
        // Only the top row is drawn afterwards, so the lower row must read back white from this
        // clear.
        bitmap.clear(true);
        std::ranges::copy(c.row, bitmap.beginDrawing().bits);
        ASSERT_TRUE(bitmap.write(folder.widePath("drawn.bmp")));
        EXPECT_THAT(decodeBmp(folder.path("drawn.bmp")), ElementsAre(c.first, c.second, 0xFFFFFF, 0xFFFFFF));

        // The name remains from the previous case, and create_symlink throws if it exists. On the
        // first case there is nothing to remove, which is no error.
        std::filesystem::remove(folder.path("uniform.bmp"));
        std::filesystem::create_symlink(folder.path("drawn.bmp"), folder.path("uniform.bmp"));
        bitmap.plane(0).setErased();
        ASSERT_TRUE(bitmap.write(folder.widePath("uniform.bmp")));
        EXPECT_THAT(decodeBmp(folder.path("uniform.bmp")), ElementsAre(0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0xFFFFFF));
        // Had the write followed the link, this pixel would now be white, which no case has as its
        // first colour.
        EXPECT_EQ(decodeBmp(folder.path("drawn.bmp"))[0], c.first) << "written through a link";
    }
}

TEST(gphBmp, EachPlaneGetsAFileAndAFailureIsRecorded) {
    testErrorLog log;
    const testFolder folder;
    gphFormat_t twoInks = testFormat(InkOnes, 1);
    twoInks.addPlane(InkOnes, 1);
    gphBitmapFeral group(gphFormat_t::init(kGphFormatBgrAlpha), 1, 1), band(twoInks, 1, 1);
    group.clear(false);
    band.clear(false);
    EXPECT_TRUE(group.write(folder.widePath("a")) && band.write(folder.widePath("b")));
    // Colour with alpha keeps the given name and adds a suffixed file for the alpha, while ink
    // planes are numbered from 0.
    EXPECT_THAT(folder.list(), ElementsAre("a", "a.alpha.bmp", "b.0.bmp", "b.1.bmp"));

    EXPECT_FALSE(band.write(folder.widePath("missing/c")));
    EXPECT_THAT(log.text(), testing::StartsWith("gphBitmap::Plane_t::write: Could not open file; err: "));
}
