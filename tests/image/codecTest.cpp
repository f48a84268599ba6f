/*
 * Builds PNG, JPEG, TIFF and HD Photo files in memory, opens them as xpsImage objects and compares
 * what comes out (pixels, alpha plane, palette, resolution, profile, logged events) with what went
 * in. The fixture's open puts an image into the job's cache, decode sizes the buffers from the
 * image's info and returns the pixels, and expectPixels asks one image for a series of windows, so
 * that later windows meet the decoder state that earlier ones left. An empty result from decode
 * stands for failure throughout. MeteredStream shows how much of a file was read, or makes reading
 * fail midway. One test goes the other way and decodes what encode wrote.
 */
#include <gmock/gmock.h>

#include "common/cmnByteView.h"
#include "image/codec/xpsImage.h"
#include "support/image/testImageFiles.h"
#include "support/package/testOpenPackage.h"

namespace {

using enum opcPartType_t;
using testing::HasSubstr;
using Alpha = testWmp::Alpha;

// The left operand is taken by value and handed back, so a chain of + keeps appending to one
// buffer.
testOctets operator+(testOctets a, const testOctets& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

testOctets text(std::string_view characters) { return {characters.begin(), characters.end()}; }

// The loss is counted from the end and must not exceed the size, since the unsigned subtraction
// would wrap. To keep a fixed head, callers pass the size less that head: cut(png, png.size() -
// 20) leaves the first 20 bytes.
testOctets cut(testOctets bytes, size_t lost) {
    bytes.resize(bytes.size() - lost);
    return bytes;
}

// Overwrites in place and never grows the copy, so offset plus the patch's length must stay within
// the file.
testOctets patched(testOctets bytes, size_t offset, const testOctets& patch) {
    std::ranges::copy(patch, bytes.begin() + ptrdiff_t(offset));
    return bytes;
}

// Gives the first match. Without a match the result is the size of bytes, which is one past the
// last valid index.
size_t offsetOf(const testOctets& bytes, const testOctets& wanted) {
    return size_t(std::ranges::search(bytes, wanted).begin() - bytes.begin());
}

// Counts the bytes read, and fails beyond a limit.
struct MeteredStream : cmnStreamMem {
    using cmnStreamMem::cmnStreamMem;

    // The limit is compared before reading, so the read that crosses it still succeeds and the
    // next one fails. What counts is got, the bytes delivered, and not the length asked for.
    bool read(void* buffer, size_t length, size_t& got) override {
        if (total > limit) {
            return fail(cmnStreamError::Io);
        }
        const bool result = cmnStreamMem::read(buffer, length, got);
        total += got;
        return result;
    }

    size_t total = 0;
    size_t limit = SIZE_MAX;
};

// Each test gets its own job, and with it an empty cache and log, because gtest constructs the
// fixture anew for each test.
class Codec : public testing::Test {
protected:
    // UnknownImage doubles as the request to detect the type. Detection has to come before the
    // stream is moved into the image. The name /i given here is the one that the expected event
    // texts contain.
    xpsImage& open(cmnStreamRef stream, opcPartType_t type = UnknownImage) {
        type = type == UnknownImage ? xpsImage::TypeDetect(*stream) : type;
        return job.cache.emplace<xpsImage>(u"/i", std::move(stream), type, job.package);
    }
    xpsImage& open(const testOctets& file, opcPartType_t type = UnknownImage) {
        return open(std::make_shared<cmnStreamMem>(file), type);
    }

    // Into a buffer of exactly the right size. Bits past the window's last pixel are cleared.
    static testOctets decode(xpsImage& image, cmnRect_t window = {}, testOctets* alpha = nullptr) {
        const xpsImageInfo_t* info = image.info();
        // An image whose header cannot be read has no info, and so no size to allocate for. The
        // empty result makes that look like any other failure to the callers.
        if (!info) {
            return {};
        }
        // The default window is empty and means the whole image.
        window = window.isEmpty() ? cmnRect_t{0, 0, info->size.width, info->size.height} : window;
        const size_t stride = info->format.rowBytes(window.width());
        // Rounds up to whole bytes: four pixels with 1 bit of alpha need (4 + 7) / 8 = 1 byte, and
        // a depth of 0 gives a plane without bytes.
        const size_t alphaStride = (size_t(window.width()) * info->alphaDepth() + 7) / 8;
        testOctets pixels(stride * size_t(window.height())), unused;
        // The plane is allocated in the caller's vector if there is one, else in a throwaway. The
        // decoder is thus handed an alpha buffer of the right size in both cases, also when the
        // test looks at the pixels alone.
        testOctets& plane = (alpha ? *alpha : unused) = testOctets(alphaStride * size_t(window.height()));
        if (!image.decode(window, {pixels.data(), pixels.size(), stride}, {plane.data(), plane.size(), alphaStride})) {
            return {};
        }
        // Clears the padding in the last byte of each row, which would otherwise upset a bytewise
        // comparison. The shift is the number of unused bits: for 27 pixels of 1 bit, -27 & 7 is
        // 5, so the mask is 0xE0 and the three pixels in the top bits stay. A row that fills its
        // last byte gets a shift of 0.
        for (size_t end = stride; end <= pixels.size(); end += stride) {
            pixels[end - 1] &= uint8_t(0xFF << (-uint32_t(window.width()) * info->format.bitsPerPixel & 7));
        }
        return pixels;
    }

    // The whole, and then windows that go down the image, overlap, jump ahead and go back.
    void expectPixels(const testOctets& file, const testRaster& expected, opcPartType_t type = UnknownImage) {
        xpsImage& image = open(file, type);
        const int w = expected.width, h = expected.height;
        // A failed ASSERT leaves this helper but not the test that called it, which goes on with
        // its next layout.
        ASSERT_EQ(decode(image), expected.bytes()) << job.log.text();
        // The order matters, since the same image serves all of them. Row 3 was already delivered
        // by the first window, row 19 skips ahead, and the last two windows start above where the
        // one before them ended.
        for (const cmnRect_t& r :
             {cmnRect_t{0, 1, w, 5}, {8, 3, w - 2, 9}, {0, 19, 5, 22}, {16, 2, w, h}, {0, 20, w, h}}) {
            ASSERT_EQ(decode(image, r), expected.part(r.left, r.top, r.right, r.bottom).bytes())
                << "from row " << r.top;
        }
    }

    testOpenPackage job;
};

TEST_F(Codec, DetectsTheTypeFromTheFirstBytes) {
    using namespace std::string_view_literals;
    // The sv suffix keeps the zero bytes, at which a plain literal would end. The two JFIF heads
    // with marker E0 differ by one byte: 12 bytes are recognized as JPEG, 11 are not.
    const std::pair<std::string_view, opcPartType_t> cases[] = {
        {"\xFF\xD8\xFF\xE0..JFIF\0."sv, Jpeg},
        {"\xFF\xD8\xFF\xE1..Exif\0."sv, Jpeg},
        {"\xFF\xD8\xFF\xE0..JFIF\0"sv, UnknownImage},
        {"\xFF\xD8\xFF\xE1..JFIF\0."sv, UnknownImage},
        {"\xFF\xD8\xFF\xDB..JFIF\0."sv, UnknownImage},
        {"\x89PNG\r\n\x1A\n"sv, Png},
        {"II*\0"sv, Tiff},
        {"MM\0*"sv, Tiff},
        {"MM*\0"sv, UnknownImage},
        {"II\xBC\x07"sv, HdPhoto},
    };
    for (const auto& [head, type] : cases) {
        cmnStreamMem stream(text(head));
        EXPECT_EQ(xpsImage::TypeDetect(stream), type) << head;
    }
    // Four of the heads above are expected to be UnknownImage, and each accounts for one event.
    EXPECT_EQ(job.log.events().size(), 4u);
    // An explicit type bypasses detection, so even an empty file can be opened and named; the
    // extension follows from the type. A type that is no image is refused on construction.
    EXPECT_EQ(open(testOctets(), Jpeg).nameMake(7), u"/Image_7.jpg");
    EXPECT_THROW(open(testOctets(), PrintTicket), cmnException);
}

// At 27 pixels a row, the depths of 1, 2 and 4 bits end within a byte (27, 54 and 108 bits), which
// exercises the padding as well.
TEST_F(Codec, PngDeliversEveryTypeAndDepthAsStored) {
    const std::pair<int, int> layouts[] = {{1, 1},  {1, 2}, {1, 4},  {1, 8}, {1, 16}, {2, 8},
                                           {2, 16}, {3, 8}, {3, 16}, {4, 8}, {4, 16}};
    for (const auto& [channels, depth] : layouts) {
        for (const bool interlaced : {false, true}) {
            SCOPED_TRACE(cmnFormat("%d x %d bits, interlaced %d", channels, depth, interlaced));
            const testRaster raster = testRaster::noise(27, 25, channels, depth);
            expectPixels(testPng{raster, {}, {}, interlaced}.bytes(), raster);
            // PNG allows a palette with a single channel of up to 8 bits. The expected pixels
            // remain the raw indices, although this palette has just two entries and the noise is
            // not limited to them.
            if (channels == 1 && depth <= 8) {
                expectPixels(testPng{raster, {1, 2, 3, 4, 5, 6}, {}, interlaced}.bytes(), raster);
            }
        }
    }
}

TEST_F(Codec, PngTransparencyBecomesAPlane) {
    const testRaster indices{4, 1, 1, 2, {0, 1, 2, 3}};
    // The two pixels differ only in the low byte of their last sample, so a key compared by its
    // high bytes would match both.
    const testRaster rgb16{2, 1, 3, 16, {0x0102, 3, 4, 0x0102, 3, 5}};
    const testOctets palette(12);
    // Alpha comes as 1 bit per pixel while the entries are just 0 or 255, and as 8 bits once
    // another value occurs. Indices beyond the end of tRNS are opaque: {255, 0} for indices 0 to 3
    // gives 1011, and {7, 0, 128} gives 7, 0, 128, 255. For a grey image the chunk is a key
    // instead, so key 2 clears the third pixel: 1101. A key that is too short matches nothing but
    // still yields a plane, whereas an empty chunk yields none.
    const std::pair<testPng, testOctets> cases[] = {
        {{indices, palette, {{"tRNS", {255, 0}}}}, {0b10110000}},
        {{indices, palette, {{"tRNS", {7, 0, 128}}}}, {7, 0, 128, 255}},
        {{indices, {}, {{"tRNS", {0, 2}}}}, {0b11010000}},
        {{rgb16, {}, {{"tRNS", {1, 2, 0, 3, 0, 4}}}}, {0b01000000}},
        {{rgb16, {}, {{"tRNS", {1, 2, 0}}}}, {0b11000000}},  // too short to be a key
        {{rgb16, {}, {{"tRNS", {}}}}, {}},
    };
    for (const auto& [png, expected] : cases) {
        testOctets alpha;
        EXPECT_EQ(decode(open(png.bytes()), {}, &alpha), png.raster.bytes());
        EXPECT_EQ(alpha, expected);
    }
}

TEST_F(Codec, PaletteExistsOnceDecoded) {
    xpsImage& image = open(testPng{testRaster::noise(3, 3, 1, 8), {1, 2, 3, 4, 5, 6}}.bytes());
    cmnColor_t entries[2];
    // Starts at 9 so that the 0 expected below must have been written by the failing call.
    uint32_t count = 9;
    EXPECT_FALSE(image.getPalette(entries, count));
    EXPECT_EQ(count, 0u);
    decode(image);
    // Room for one colour when there are two is a failure with an event, not a shortened copy.
    EXPECT_FALSE(image.getPalette({entries, 1}, count));
    ASSERT_TRUE(image.getPalette(entries, count));
    // The second palette entry is 4, 5, 6 in the file and comes back in reverse order, as the
    // Reversed flag says.
    EXPECT_EQ(testOctets(entries[1].u8, entries[1].u8 + 3), (testOctets{6, 5, 4}));
    EXPECT_EQ(entries[1].flags, cmnColorFlag::U8 | cmnColorFlag::Reversed);
    EXPECT_THAT(job.log.text(),
                HasSubstr("xpsImagePng::getPalette: /i: Not enough room in array[1] to copy 2 colors."));
}

TEST_F(Codec, TiffDeliversEveryTypeAndDepth) {
    // The photometric values are TIFF's own: 0 is white-is-zero, 1 black-is-zero, 2 RGB, 3 palette
    // and 5 separated inks.
    const struct {
        int photometric, channels, depth;
    } layouts[] = {{0, 1, 1}, {0, 1, 4}, {0, 1, 8},  {0, 2, 8}, {0, 2, 16}, {1, 1, 1}, {1, 1, 2}, {1, 1, 16},
                   {2, 3, 8}, {2, 4, 8}, {2, 4, 16}, {3, 1, 4}, {3, 2, 8},  {5, 4, 8}, {5, 5, 16}};
    for (const auto& [photometric, channels, depth] : layouts) {
        for (const int compression : {1, 5}) {
            SCOPED_TRACE(
                cmnFormat("photometric %d, %d x %d bits, compression %d", photometric, channels, depth, compression));
            testTiff tiff{testRaster::noise(27, 25, channels, depth), photometric, compression, 7};
            // Ties the byte order to the compression, so that two passes cover both byte orders
            // and both compressions without multiplying the cases.
            tiff.bigEndian = compression == 5;
            // The comparison is used as a size of 0 or 1. A file declares one extra sample, of
            // kind 2 (unassociated alpha), when it has one channel more than its photometric
            // needs: 4 for RGB, 5 for inks, otherwise 2.
            tiff.extraSamples.resize(channels == (photometric == 2 ? 4 : photometric == 5 ? 5 : 2), 2);
            // A TIFF colour map holds three runs of 2^depth values, so 48 at 4 bits.
            tiff.colorMap.resize(photometric == 3 ? 3u << depth : 0, 0x1234);
            testRaster expected = tiff.raster;
            // White-is-zero samples of 8 bits and more come out inverted, 10 as 245, whereas
            // smaller depths are delivered as stored. Stepping by the channel count leaves the
            // alpha sample alone.
            for (size_t i = 0; photometric == 0 && depth >= 8 && i < expected.samples.size(); i += size_t(channels)) {
                expected.samples[i] ^= (1u << depth) - 1;
            }
            expectPixels(tiff.bytes(), expected);
        }
    }
}

TEST_F(Codec, JpegWindowsAreCropsOfTheWhole) {
    for (const int channels : {1, 3, 4}) {
        testRaster raster = testRaster::noise(41, 37, channels, 8);
        for (size_t i = 0; i < raster.samples.size(); ++i) {
            // A smooth ramp, because noise would not survive lossy compression within the
            // tolerance. The value depends on channel and row alone: channel 2 in row 10 is 80 +
            // 20 = 100. The largest, channel 3 in row 36, is 192 and so fits 8 bits.
            raster.samples[i] = uint32_t(i % size_t(channels) * 40 + i / size_t(channels) / 41 * 2);
        }
        const testOctets file = testJpeg{raster}.bytes();
        const testOctets progressive = testJpeg{.raster = raster, .progressive = true}.bytes();
        const testOctets whole = decode(open(file, Jpeg));
        ASSERT_EQ(whole.size(), raster.samples.size());
        for (size_t i = 0; i < whole.size(); ++i) {
            ASSERT_NEAR(whole[i], raster.samples[i], 4);
        }
        // From here on the decoder's own output is the reference, since windows have to match the
        // whole exactly and not just nearly. The progressive file must give the very same pixels
        // too.
        raster.samples.assign(whole.begin(), whole.end());
        expectPixels(file, raster, Jpeg);
        expectPixels(progressive, raster, Jpeg);

        if (channels == 4) {
            // With the Adobe marker, four-channel samples come out inverted, so 100 turns into
            // about 155. The use of at makes a failed decode, which is empty, throw instead of
            // reading out of bounds.
            const testOctets marked = decode(open(testJpeg{.raster = raster, .adobe = true}.bytes(), Jpeg));
            for (size_t i = 0; i < whole.size(); ++i) {
                ASSERT_NEAR(marked.at(i), 255 - whole[i], 4);
            }
        }
    }
}

TEST_F(Codec, HdPhotoIsLosslessWithBothKindsOfAlpha) {
    // The channel count includes alpha where the format has it: 0x0F is three colours and alpha,
    // whereas 0x1C has four channels and no alpha.
    const struct {
        uint8_t id;
        int channels, depth;
        bool alpha;
    } formats[] = {{0x05, 1, 1, false},  {0x08, 1, 8, false}, {0x0A, 1, 16, false}, {0x0B, 1, 16, false},
                   {0x0C, 3, 8, false},  {0x0D, 3, 8, false}, {0x0F, 4, 8, true},   {0x12, 3, 16, false},
                   {0x15, 3, 16, false}, {0x16, 4, 16, true}, {0x1C, 4, 8, false},  {0x23, 6, 8, false},
                   {0x2C, 5, 8, true},   {0x1F, 4, 16, false}};
    for (const auto& [id, channels, depth, hasAlpha] : formats) {
        for (const Alpha alpha : hasAlpha ? std::vector{Alpha::Planar, Alpha::Interleaved} : std::vector{Alpha::None}) {
            SCOPED_TRACE(cmnFormat("format %x, alpha %d", id, alpha));
            // Neither 43 nor 37 is a multiple of 16, the side of an HD Photo macroblock, so the
            // right and bottom edges are partly filled blocks.
            const testRaster raster = testRaster::noise(43, 37, channels, depth);
            expectPixels(testWmp{raster, id, alpha}.bytes(), raster);
        }
    }
}

TEST_F(Codec, HdPhotoIsDecodedAsStoredWhateverItsOrientation) {
    const testRaster raster = testRaster::noise(43, 37, 4, 8);
    for (const Alpha alpha : {Alpha::Planar, Alpha::Interleaved}) {
        const testOctets file = testWmp{raster, 0x0F, alpha}.bytes();
        // The orientation is stored twice. In the container it is the directory entry with tag
        // 0xBC02, type 4 and count 1, here in little-endian bytes, and the value follows those 8
        // bytes.
        const size_t inContainer = offsetOf(file, {0x02, 0xBC, 4, 0, 1, 0, 0, 0}) + 8;
        const size_t inBitstream = offsetOf(file, text("WMPHOTO")) + 9;
        // If the entry were not found, offsetOf would give the file's size, and the sum would lie
        // beyond the bitstream and fail here.
        ASSERT_LT(inContainer, inBitstream);
        for (const uint8_t turn : {1, 4, 7}) {
            SCOPED_TRACE(cmnFormat("alpha %d, turn %d", alpha, turn));
            // In the bitstream the orientation takes three bits starting at bit 3, so a turn of 4
            // sets 0x20. The bits are merged with OR, which needs them to be zero in the file as
            // written.
            expectPixels(
                patched(patched(file, inContainer, {turn}), inBitstream, {uint8_t(file[inBitstream] | turn << 3)}),
                raster);
        }
    }
}

TEST_F(Codec, HdPhotoWithoutItsAlphaIsOpaque) {
    testRaster raster = testRaster::noise(27, 25, 4, 8);
    // The file is made before the raster's alpha samples are overwritten. The format promises
    // alpha but the file has none, and each pixel must then decode with 255.
    const testOctets file = testWmp{raster, 0x0F, Alpha::None}.bytes();
    for (size_t i = 3; i < raster.samples.size(); i += 4) {
        raster.samples[i] = 255;
    }
    expectPixels(file, raster);
}

// Adds an entry to the directory of an HD Photo file, in a copy at its end.
testOctets withEntry(testOctets file, uint16_t tag, uint16_t type, uint32_t count, uint32_t value) {
    // Little-endian, lowest byte first: number(0x131, 2) gives 31 01.
    const auto number = [](uint64_t n, size_t bytes) {
        testOctets octets;
        for (; octets.size() < bytes; n >>= 8) {
            octets.push_back(uint8_t(n));
        }
        return octets;
    };
    // The offset of the directory is stored at byte 4. The directory itself is a two-byte count,
    // entries of 12 bytes, and the offset of the next directory, written as 0 here.
    const cmnByteView old(file);
    const uint32_t start = old.u32le(4), entries = old.u16le(start);
    const cmnByteView before = old.sub(start + 2, entries * 12);
    // The new entry goes in front of the old ones, whatever its tag. The entries can be copied
    // unchanged because nothing else in the file moves, so the offsets inside them still hold.
    const testOctets directory = number(entries + 1, 2) + number(tag, 2) + number(type, 2) + number(count, 4) +
                                 number(value, 4) + testOctets(before.begin(), before.end()) + number(0, 4);
    // The patch replaces bytes without changing the length, so the appended directory starts
    // exactly at the old size, which is the offset written at byte 4.
    return patched(file, 4, number(file.size(), 4)) + directory;
}

TEST_F(Codec, HdPhotoPrintsWhateverItsOtherEntriesSay) {
    constexpr uint16_t kSoftware = 0x131, kExif = 0x8769, kOrientation = 0xBC02, kByte = 1, kText = 2, kLong = 4;
    const testRaster raster = testRaster::noise(27, 25, 3, 8);
    const testOctets file = testWmp{raster}.bytes();
    // Among these are a count far larger than the file, an empty entry with an offset of
    // UINT32_MAX, an orientation that is out of range, and an unknown tag of an unknown type. None
    // of them may cost the picture.
    const std::array<uint32_t, 4> entries[] = {{kSoftware, kText, 9, 100},        {kSoftware, kText, 1 << 30, 100},
                                               {kSoftware, kLong, 0, UINT32_MAX}, {kExif, kByte, 5, 1},
                                               {kOrientation, kLong, 1, 255},     {0xFFFF, 0xFFFF, 1, 0}};
    for (const auto& [tag, type, count, value] : entries) {
        EXPECT_EQ(decode(open(withEntry(file, uint16_t(tag), uint16_t(type), count, value))), raster.bytes())
            << tag << " " << job.log.text();
    }
}

TEST_F(Codec, AlphaCheckDeliversRowsUntilToldToStop) {
    const testRaster raster = testRaster::noise(21, 50, 4, 8);
    for (const testOctets& file :
         {testPng{raster}.bytes(), testTiff{raster, 2, 5, 4, {2}}.bytes(), testWmp{raster, 0x0F, Alpha::Planar}.bytes(),
          testWmp{raster, 0x0F, Alpha::Interleaved}.bytes()}) {
        for (const int wanted : {1, 20, 50}) {
            // One buffer receives each row in turn, so the callback has to copy it before it
            // returns.
            testOctets row(raster.rowBytes()), seen;
            EXPECT_TRUE(open(file).decodeForAlphaCheck({row.data(), row.size()}, {}, [&](int32_t y) {
                seen = seen + row;
                // Returning false ends the decoding after the row just delivered: with 1 wanted,
                // the callback refuses at row 0 and has seen one row. Stopping early still counts
                // as success.
                return y + 1 < wanted;
            }));
            EXPECT_EQ(seen, raster.part(0, 0, 21, wanted).bytes());
        }
    }
}

TEST_F(Codec, BandAfterBandReadsTheFileOnce) {
    const testRaster raster = testRaster::noise(500, 1600, 3, 8);
    for (const testOctets& file :
         {testPng{raster}.bytes(), testJpeg{raster}.bytes(), testTiff{raster, 2, 5, 9}.bytes()}) {
        const auto stream = std::make_shared<MeteredStream>(file);
        xpsImage& image = open(stream);
        const testOctets whole = decode(image);
        // Reset after the full decode, so that just the bands are measured.
        stream->total = 0;
        // The bands shrink by about half, and each overlaps the next by 4 rows: 0 to 804, 800 to
        // 1204, 1200 to 1404 and so on. Resuming therefore needs rows that were already delivered.
        for (int top = 0; top < 1600; top += 800 - top / 2) {
            const int bottom = std::min(top + 804 - top / 2, 1600);
            ASSERT_EQ(decode(image, {0, top, 500, bottom}),
                      testOctets(&whole[top * 1500], whole.data() + bottom * 1500));
            stream->seekTo(3);  // as any other user of the part would
            if (bottom == 1600) {
                break;
            }
        }
        // One pass over the file plus a tenth. Starting again for each band would read far more.
        EXPECT_LT(stream->total, file.size() * 11 / 10);

        // With the image referenced and its decode stopped at row 9, a third owner of the stream
        // appears beside the test and the image. The release has to end that unfinished decode and
        // give its share back.
        image.addRef();
        decode(image, {0, 0, 500, 9});
        EXPECT_EQ(stream.use_count(), 3);
        image.release();
        EXPECT_EQ(stream.use_count(), 2);
    }
}

TEST_F(Codec, BandsAcrossOrUpAnImageReadTheFileOnlyAFewTimes) {
    const testRaster raster = testRaster::noise(500, 1600, 3, 8);
    const testOctets file = testPng{raster}.bytes();
    for (const bool across : {true, false}) {
        const auto stream = std::make_shared<MeteredStream>(file);
        xpsImage& image = open(stream);
        for (int band = 0; band < 20; ++band) {
            // Across, each band runs to the last row, so decoding them one by one would take 20
            // passes. Upwards, band 0 is the lowest and band 19 starts at row 0; decoding from the
            // top each time would add up to about ten passes. The bound below allows less than
            // four.
            const cmnRect_t w = across ? cmnRect_t{band * 20, 5, band * 20 + 120, 1600}
                                       : cmnRect_t{0, 1520 - band * 80, 500, 1600 - band * 80};
            ASSERT_EQ(decode(image, w), raster.part(w.left, w.top, w.right, w.bottom).bytes()) << band;
        }
        EXPECT_LT(stream->total, file.size() * 4);
    }
}

// The literal ends in the high byte of the two-byte entry count, and entries supplies the low
// byte. Its explicit length of 15 keeps the zeros. The directory begins at offset 8 from MM, and
// the words that follow it are big-endian.
testOctets exif(std::initializer_list<uint32_t> afterEntryCount, uint8_t entries) {
    return text(std::string_view("Exif\0\0MM\0*\0\0\0\x08\0", 15)) + testOctets{entries} +
           testBigEndian(afterEntryCount);
}

TEST_F(Codec, Resolution) {
    const testRaster gray = testRaster::noise(8, 8, 1, 8);
    const auto png = [&](uint32_t perMetre, uint8_t unit) {
        return testPng{gray, {}, {{"pHYs", testBigEndian({perMetre, perMetre}) + testOctets{unit}}}}.bytes();
    };
    // Each constant packs two 16-bit fields into one word: tag 282 (XResolution) with type 5
    // (rational), tag 296 (ResolutionUnit) with type 3 (short). A short value sits in the upper
    // half of its field, hence 3 << 16 for centimetres.
    constexpr uint32_t kX = 282 << 16 | 5, kUnit = 296 << 16 | 3, kCentimetre = 3 << 16;
    // 3780 per metre is 3780 * 0.0254 = 96.012 dpi, and 118 per centimetre is 118 * 2.54 = 299.72.
    // A missing unit or a zero gives 96. A complete Exif resolution beats the 72 of the JPEG
    // header; its fraction lies at 34 = 8 + 2 + 2 * 12, right behind two entries. A unit alone, a
    // denominator of 0 or a directory that claims 200 entries falls back to 72.
    const std::pair<testOctets, float> cases[] = {
        {png(3780, 1), 96.012f},
        {png(3780, 0), 96},
        {png(0, 1), 96},
        {testJpeg{gray, {}, 2, 118}.bytes(), 299.72f},
        {testJpeg{gray, {}, 1, 0}.bytes(), 96},
        {testJpeg{gray, {{1, exif({kX, 1, 34, kUnit, 1, kCentimetre, 118, 1}, 2)}}, 1, 72}.bytes(), 299.72f},
        {testJpeg{gray, {{1, exif({kUnit, 1, kCentimetre}, 1)}}, 1, 72}.bytes(), 72},
        {testJpeg{gray, {{1, exif({kX, 1, 22, 300, 0}, 1)}}, 1, 72}.bytes(), 72},
        {testJpeg{gray, {{1, exif({kX, 1, 0xFFFFFFFC}, 200)}}, 1, 72}.bytes(), 72},
        {testTiff{.raster = gray, .photometric = 1, .resolution = 300, .resolutionUnit = 3}.bytes(), 762},
        {testTiff{.raster = gray, .photometric = 1, .resolution = 300, .resolutionUnit = 1}.bytes(), 300},
        {testTiff{.raster = gray, .photometric = 1, .resolution = 0, .resolutionUnit = 3}.bytes(), 96},
    };
    for (const auto& row : cases) {
        cmnPoint_t dpi;
        ASSERT_TRUE(open(row.first).getResolution(dpi)) << job.log.text();
        EXPECT_NEAR(dpi.x, row.second, 0.001) << "case " << &row - cases;
    }
    cmnPoint_t dpi;
    const testJpeg unequal{.raster = gray, .densityUnit = 1, .density = 300, .densityY = 600};
    ASSERT_TRUE(open(unequal.bytes()).getResolution(dpi));
    EXPECT_EQ(dpi, (cmnPoint_t{300, 600}));
}

TEST_F(Codec, EmbeddedProfile) {
    const testRaster rgb = testRaster::noise(8, 8, 3, 8);
    // An ICC profile starts with its own length, so the 4 bytes of head and the 19996 of tail make
    // up the 20000 it states.
    const testOctets head = testBigEndian({20000}), tail(19996, 7), profile = head + tail;
    const auto chunk = [](uint8_t number, uint8_t total, const testOctets& data) {
        // In JPEG the profile travels in APP2 segments, each with a zero-terminated signature, its
        // number counted from 1, and the total.
        return std::pair{2, text("ICC_PROFILE") + testOctets{0, number, total} + data};
    };
    const auto png = [&](const testOctets& data) {
        return testPng{rgb, {}, {{"iCCP", testOctets{'p', 0, 0} + testDeflate(data)}}}.bytes();
    };
    // What follows the stated length is dropped, even a megabyte of it. JPEG chunks are joined by
    // number, not by position; a missing or repeated number means no profile at all.
    const std::pair<testOctets, testOctets> cases[] = {
        {png(profile), profile},
        {png(profile + testOctets(1 << 20)), profile},
        {testJpeg{rgb, {chunk(2, 2, tail), chunk(1, 2, head)}}.bytes(), profile},
        {testJpeg{rgb, {chunk(1, 3, head), chunk(3, 3, tail)}}.bytes(), {}},
        {testJpeg{rgb, {chunk(1, 2, head), chunk(1, 2, tail)}}.bytes(), {}},
        {testTiff{.raster = rgb, .profile = profile}.bytes(), profile},
        {testWmp{.raster = rgb, .profile = profile}.bytes(), profile},
    };
    for (const auto& [file, expected] : cases) {
        xpsImage& image = open(file);
        std::span<const uint8_t> found;
        EXPECT_EQ(image.getEmbeddedProfile(found), !expected.empty());
        EXPECT_TRUE(std::ranges::equal(found, expected));
        // A profile that cannot be used must not keep the picture from decoding.
        EXPECT_FALSE(decode(image).empty()) << job.log.text();
    }
}

TEST_F(Codec, MalformedFilesFailWithTheirEventEveryTime) {
    const testRaster rgb = testRaster::noise(40, 40, 3, 8), rgba = testRaster::noise(40, 40, 4, 8);
    const testOctets png = testPng{rgb}.bytes(), wmp = testWmp{rgb}.bytes();
    // The three bytes are the end of the pixel format GUID's common part, and the byte after them
    // selects the format.
    const size_t wmpFormatAt = offsetOf(wmp, {0x76, 0x8D, 0xC9}) + 3;
    // In a PNG file the type of the first chunk is at 12, the width at 16, the height at 20, the
    // colour type at 25, and the second chunk starts at 33. Keeping 20 bytes thus cuts the header
    // just before the height. For HD Photo, format 0x08 is a known one with a single channel,
    // which contradicts the three channels in the bitstream, while 0x03 matches no format.
    const struct {
        opcPartType_t type;
        testOctets file;
        const char* event;
    } cases[] = {
        {Png, patched(png, 12, text("IEND")), "queryInfo: /i: Invalid PNG - missing IHDR chunk"},
        {Png, cut(png, png.size() - 20), "Failed to read pixel dims"},
        {Png, patched(png, 25, {5}), "Unknown PNG color type: 5."},
        {Png, patched(png, 25, {3}), "Paletted with no PLTE chunk"},
        {Png, patched(png, 16, testBigEndian({0})), "Invalid image size: [0 x 40]"},
        {Png, patched(png, 16, testBigEndian({0xFFFFFFFF})), "Invalid image size: [-1 x 40]"},
        {Png, patched(png, 16, testBigEndian({65536, 65536})), "Invalid image size: [65536 x 65536]"},
        {Png, patched(png, 16, testBigEndian({600000000, 1})), "Invalid image size: [600000000 x 1]"},
        {Png, patched(png, 33, testBigEndian({0xFFFFFFFC}) + text("iCCP")), "Failed to inflate profile"},
        {Png, testPng{rgb, {}, {{"iCCP", text("name")}}}.bytes(), "Failed to inflate profile"},
        {Png, cut(png, 900), "pnglibErr: PngLibErr: Read Error"},
        {Jpeg, text("not a JPEG file"), "jerror_exit: /i: JPEG Fatal error - Not a JPEG file"},
        {Jpeg, testJpeg{.raster = rgba, .ycck = true}.bytes(), "Unknown jpeg format; cs=5 comps=4"},
        {Tiff, text("II*"), "Unable to create tiff image object."},
        {Tiff, testTiff{rgb, 8}.bytes(), "invalid PhotometricInterpretation field (8) with 3 components."},
        {Tiff, testTiff{testRaster::noise(8, 8, 1, 8), 2}.bytes(), "field (2) with 1 components."},
        {Tiff, testTiff{rgb, 1, 1, 3, {2, 0}}.bytes(), "more than 1 extra sample: 2."},
        {Tiff, testTiff{.raster = rgb, .planar = true}.bytes(), "separate planes"},
        {HdPhoto, cut(wmp, wmp.size() - 30), "Failed to query the image properties"},
        {HdPhoto, cut(wmp, 100), "decode: /i: Failed to decode image"},
        {HdPhoto, cut(testWmp{rgba, 0x0F, Alpha::Planar}.bytes(), 100), "Failed to decode image"},
        {HdPhoto, patched(wmp, wmpFormatAt, {0x08}), "Failed to decode image"},
        {HdPhoto, patched(wmp, wmpFormatAt, {0x03}), "Failed to find matching format"},
    };
    for (const auto& [type, file, event] : cases) {
        // A log for each case, made before the image is opened, so that an event from an earlier
        // case cannot satisfy this one.
        const testErrorLog log;
        xpsImage& image = open(file, type);
        EXPECT_TRUE(decode(image).empty()) << event;
        EXPECT_THAT(log.text(), HasSubstr(event));
        // The same image is asked again, since a failed attempt must not leave state behind that
        // makes the next one seem to succeed.
        EXPECT_TRUE(decode(image).empty()) << event;
    }
}

TEST_F(Codec, HarmlessDamageStillDecodes) {
    const testRaster rgb = testRaster::noise(64, 64, 3, 8);
    // The IEND chunk takes 12 bytes, so 16 also removes the checksum of the chunk before it, but
    // no pixel data.
    EXPECT_EQ(decode(open(cut(testPng{rgb}.bytes(), 16))), rgb.bytes());

    const testOctets jpeg = testJpeg{.raster = rgb, .restartRows = 1}.bytes();
    const testOctets whole = decode(open(jpeg));
    // The lost rows cannot match, so just the size is compared.
    EXPECT_EQ(decode(open(cut(jpeg, 1000))).size(), whole.size());
    // Renumbers the first restart marker from 0 to 4. No data is lost, and the decoder has to find
    // its place again without shifting or dropping rows.
    const testOctets resynced = decode(open(patched(jpeg, offsetOf(jpeg, {0xFF, 0xD0}), {0xFF, 0xD4})));
    EXPECT_EQ(resynced, whole);
    EXPECT_EQ(job.log.text(), "");
}

TEST_F(Codec, FailedReadsAndWrongBuffersFail) {
    const testRaster rgb = testRaster::noise(300, 300, 3, 8);
    for (const testOctets& file :
         {testPng{rgb}.bytes(), testJpeg{rgb}.bytes(), testTiff{rgb}.bytes(), testWmp{rgb}.bytes()}) {
        const auto stream = std::make_shared<MeteredStream>(file);
        xpsImage& image = open(stream);
        testOctets pixels(300 * 900);
        // One byte too few in the buffer, and then a window that ends one row below the image.
        EXPECT_FALSE(image.decode({0, 0, 300, 300}, {pixels.data(), pixels.size() - 1, 900}));
        EXPECT_FALSE(image.decode({0, 290, 300, 301}, {pixels.data(), pixels.size(), 900}));
        // Counted from what has been read so far, so that the next decode gets under way and then
        // runs out.
        stream->limit = stream->total + file.size() / 2;
        EXPECT_TRUE(decode(image).empty());
    }
}

TEST_F(Codec, WrittenFilesReadBack) {
    const struct {
        xpsImageFormatFlags flags;
        int channels, depth;
    } layouts[] = {{XPS_IMGFMT_GRAY, 1, 8},
                   {XPS_IMGFMT_GRAY | XPS_IMGFMT_ALPHA, 2, 16},
                   {XPS_IMGFMT_RGB, 3, 16},
                   {XPS_IMGFMT_RGB | XPS_IMGFMT_ALPHA, 4, 8}};
    for (const opcPartType_t type : {Png, Tiff}) {
        const auto written = [&](const testRaster& r, xpsImageFormatFlags flags, const testOctets& alpha = {}) {
            const auto depth = uint32_t(r.depth), channels = uint32_t(r.channels);
            xpsImage& image = open(std::make_shared<cmnStreamVector>(), type);
            const bool encoded =
                image.encode({{r.width, r.height}, {300, 150}, {flags, channels, channels * depth, depth}},
                             {r.bytes().data(), ptrdiff_t(r.rowBytes())}, {alpha.data(), 1});
            if (encoded) {
                // PNG stores whole pixels per metre: 150 dpi is 5905.5, which either way of
                // rounding leaves about 0.013 off.
                EXPECT_NEAR(image.info()->resolution.y, 150, 0.03);
            }
            // Decodes through the image that has just been encoded, so it must read the new
            // contents of its stream.
            return encoded ? decode(image) : testOctets{};
        };
        for (const auto& [flags, channels, depth] : layouts) {
            const testRaster raster = testRaster::noise(13, 5, channels, depth);
            EXPECT_EQ(written(raster, flags), raster.bytes()) << job.log.text();
        }
        const testRaster two{2, 1, 1, 8, {5, 6}};
        const xpsImageFormatFlags keyed = XPS_IMGFMT_GRAY | XPS_IMGFMT_ALPHA | XPS_IMGFMT_KEYED;
        // The separate alpha plane is woven in behind each grey sample. As a binary plane, 0x40
        // has the bits 0 and 1 for the two pixels, which become 0 and 255.
        EXPECT_EQ(written(two, keyed, {9, 8}), (testOctets{5, 9, 6, 8}));
        EXPECT_EQ(written(two, keyed | XPS_IMGFMT_KEYED_BINARY, {0x40}), (testOctets{5, 0, 6, 255}));
        // PNG and TIFF differ here: TIFF refuses both this order and, further down, one-bit pixels
        // with alpha, which shows as an empty result.
        EXPECT_EQ(written(testRaster::rgb(1, 1, {0x010203}), XPS_IMGFMT_BGR),
                  type == Png ? testOctets({3, 2, 1}) : testOctets());
        EXPECT_EQ(written({2, 1, 1, 1, {1, 0}}, XPS_IMGFMT_BILEVEL | XPS_IMGFMT_ALPHA),
                  type == Png ? testOctets{0x80} : testOctets());
        EXPECT_EQ(written(two, XPS_IMGFMT_RGB | XPS_IMGFMT_INDEXED), testOctets());
        EXPECT_THAT(job.log.text(), HasSubstr("encode: Unsupported encoding format. Flags: 9"));

        const testRaster big = testRaster::noise(40, 40, 1, 8);
        // 1600 samples of noise do not fit into 900 bytes, so the encoder runs out of room and has
        // to report it.
        xpsImage& tooSmall =
            open(std::make_shared<cmnStreamMem>(testOctets(900), kOpcReadRandom | cmnStreamAccess::Write), type);
        EXPECT_FALSE(tooSmall.encode({{40, 40}, {96, 96}, {XPS_IMGFMT_GRAY, 1, 8, 8}}, {big.bytes().data(), 40}));
    }
}

}  // namespace
