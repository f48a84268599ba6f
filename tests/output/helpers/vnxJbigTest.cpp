/*
 * Checks a JBIG encoder by decoding its output with a separate decoder and comparing the bits. An
 * image goes through begin, then bands of lines with optional flushes, then the end call, while
 * the Take callback collects the output in stream. One encoder codes several images in turn, and
 * begin empties stream for the next one. The last two tests pin down the header bytes and the
 * refusals.
 */
#include <gtest/gtest.h>
#include <xpsfilter/vnxJbig.h>

#include <memory>
#include <random>

#include "support/bilevel/testBilevel.h"

namespace {

// The encoder keeps a pointer to this object, so it must not be moved or copied elsewhere. The
// handle is declared last so that buffer and stream exist before it is created and outlive it.
struct Encoder {
    Encoder(uint32_t maxWidth, uint32_t flags, size_t bufferSize)
        : buffer(bufferSize), handle(VnxJBIGEncoderInit(maxWidth, flags, Take, this), VnxJBIGEncoderDeinit) {}

    // Copies the full bytes out before handing the same buffer back for reuse. The buffer size
    // therefore sets how often this is called.
    static void Take(void* context, uint8_t** bytes, uint32_t* size) {
        auto& self = *static_cast<Encoder*>(context);
        self.stream.insert(self.stream.end(), *bytes, *bytes + *size);
        *bytes = self.buffer.data();
        *size = uint32_t(self.buffer.size());
    }

    int32_t begin(VnxJBIGSize_t size, uint32_t linesPerStripe) {
        stream.clear();
        return VnxJBIGImageBegin(handle.get(), &size, linesPerStripe);
    }

    std::vector<uint8_t> buffer, stream;
    std::unique_ptr<VnxJBIGEncoder_t, decltype(&VnxJBIGEncoderDeinit)> handle;
};

// Stretches of white, repeated lines and noise of every density, which takes the coder through all of its states.
testBilevelImage_t mixedImage(uint32_t width, uint32_t height, std::mt19937& random) {
    testBilevelImage_t image{width, height};
    image.bits.resize(image.stride() * height);
    for (size_t y = 0; y < height; ++y) {
        const unsigned kind = random() % 8, rarity = 2u << y / 16 % 12;
        for (size_t x = 0; x < width && kind > 0; ++x) {
            const bool black = kind < 3 && y > 0 ? image.at(x, y - 1) : (random() % rarity == 0) != (kind == 3);
            image.bits[y * image.stride() + x / 8] |= uint8_t(black << (7 - x % 8));
        }
    }
    return image;
}

TEST(VnxJBIG, AnIndependentDecoderGetsTheImageBack) {
    std::mt19937 random(1);
    for (uint32_t flags = 0; flags < 4; ++flags) {
        Encoder encoder(3001, flags, flags % 2 ? 1 : 1000);
        for (const uint32_t width : {3001, 1, 7, 64, 65}) {
            SCOPED_TRACE(testing::Message() << "flags " << flags << ", width " << width);
            const testBilevelImage_t image = mixedImage(width, 400, random);
            std::vector<uint8_t> dirty = image.bits;
            // Puts noise into the padding bits, which the encoder has to ignore. Width 3001 leaves
            // 3001 % 8 = 1 used bit in the last byte, so the mask is 0x7F. Width 64 has no
            // padding, and the mask would hit real pixels.
            for (size_t y = 1; y <= image.height && width % 8; ++y) {
                dirty[y * image.stride() - 1] |= uint8_t(random() & 0xFF >> width % 8);
            }
            // Stripes of 100 divide the 400 lines evenly, while 37 leaves a last stripe of 30. The
            // random bands below cross stripe borders, and flushes must not alter the decoded
            // image.
            ASSERT_EQ(encoder.begin({width, image.height}, width == 64 ? 100 : 37), VNX_ERR_SUCCESS);
            for (uint32_t y = 0, count = 0; y < image.height; y += count) {
                count = std::min<uint32_t>(1 + random() % 50, image.height - y);
                ASSERT_EQ(VnxJBIGImageBandAdd(encoder.handle.get(), &dirty[y * image.stride()], count, image.stride()),
                          0);
                if (random() % 3 == 0) {
                    VnxJBIGImageFlush(encoder.handle.get());
                }
            }
            ASSERT_EQ(VnxJBIGImageEnd(encoder.handle.get()), VNX_ERR_SUCCESS);
            EXPECT_EQ(testJbigDecode(encoder.stream).bits, image.bits);
        }
    }
}

TEST(VnxJBIG, HeaderAndWhiteLines) {
    Encoder encoder(100, VNX_JBIGFLAG_DEFAULT, 64);
    encoder.begin({100, 50}, 16);
    // A null pointer stands for white lines, so no stride is needed.
    VnxJBIGImageBandAdd(encoder.handle.get(), nullptr, 50, 0);
    VnxJBIGImageEnd(encoder.handle.get());
    EXPECT_EQ(testJbigDecode(encoder.stream).bits, std::vector<uint8_t>(13 * 50));
    encoder.stream.resize(20);
    EXPECT_EQ(encoder.stream,
              (std::vector<uint8_t>{0, 0, 1, 0, 0, 0, 0, 100, 0, 0, 0, 50, 0, 0, 0, 16, 0, 0, 3, 0x48}));
}

TEST(VnxJBIG, RefusesWhatItCannotCode) {
    Encoder encoder(100, VNX_JBIGFLAG_DEFAULT, 0);
    EXPECT_EQ(encoder.begin({100, 5}, 0), VNX_ERR_INVALIDPARAM);
    EXPECT_EQ(encoder.begin({101, 5}, 5), VNX_ERR_INVALIDPARAM);
    EXPECT_EQ(VnxJBIGImageBandAdd(encoder.handle.get(), nullptr, 5, 0), VNX_ERR_INVALIDPARAM);
    // The arguments are valid this time, but the empty buffer has no room for what begin writes.
    EXPECT_EQ(encoder.begin({100, 5}, 5), VNX_ERR_WRITEFAILURE);
}

}  // namespace
