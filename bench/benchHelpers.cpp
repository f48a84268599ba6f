/*
 * Times three helpers for output modules within this process: halftoning and error diffusion of
 * the same grey band, and JBIG coding of a page of text. Each benchmark makes its helper and its
 * input first and leaves only the repeated work to the timed function, so set-up does not count.
 * Statuses pass through require, which turns a failure into an exception, and throughput turns the
 * best of ten runs into a rate.
 */
#include "benchHelpers.h"

#include <xpsfilter/vnx.h>

#include <memory>
#include <random>
#include <stdexcept>

#include "benchJobs.h"
#include "benchRun.h"
#include "support/bilevel/testBilevel.h"

namespace {

// Packed rows are padded to whole bytes: (5100 + 7) / 8 = 638, which leaves 4 bits over.
constexpr uint32_t kWidth = 5100, kSheetRows = 6600, kBandRows = 800, kPackedStride = (kWidth + 7) / 8;
constexpr VnxHalftoneConfig_t kOneBit{.planeCount = 1, .planes = {{.bitsPerSample = 1}}};

void require(int32_t status) {
    if (status != VNX_ERR_SUCCESS) {
        throw std::runtime_error("a helper answered " + std::to_string(status));
    }
}

double throughput(uint32_t rows, const std::function<void()>& work) {
    return kWidth * double(rows) / 1e6 / benchBestTime(10, work);
}

struct GrayBand {
    GrayBand() {
        std::minstd_rand random;
        for (size_t i = 0; i < samples.size(); ++i) {
            // The ramp reaches 5099 * 244 / 5100 = 243 at the right edge and the grain adds up to
            // 11, so a sample is at most 254 and does not wrap.
            samples[i] = uint8_t(i % kWidth * 244 / kWidth + random() % 12);
        }
    }

    std::vector<uint8_t> samples = std::vector<uint8_t>(kWidth * kBandRows);
    // Must stay behind samples, whose address it takes. A copied GrayBand would still point into
    // the samples of the first.
    const VnoBand_t record{
        .planeCount = 1,
        .planes = {
            {.bitsPerSample = 8, .width = kWidth, .height = kBandRows, .stride = kWidth, .data = samples.data()}}};
};

std::vector<uint8_t> printedText() {
    const testFolder folder;
    benchSpool(benchText, 1).print(folder.path("page.ppm"));
    const std::vector<uint8_t> file = testReadFile(folder.path("page.ppm"));
    // The pixels are the last 3 * 5100 * 6600 = 100,980,000 bytes, so whatever precedes them is
    // the header and needs no parsing.
    const size_t header = file.size() - size_t(3) * kWidth * kSheetRows;
    std::vector<uint8_t> bits(kPackedStride * kSheetRows);
    for (size_t y = 0; y < kSheetRows; ++y) {
        for (size_t x = 0; x < kWidth; ++x) {
            // The first of a pixel's three samples decides, and 1 means dark. The leftmost pixel
            // has the top bit: x = 10 goes to byte 1, shifted by 5.
            bits[y * kPackedStride + x / 8] |= uint8_t((file.at(header + 3 * (y * kWidth + x)) < 128) << (7 - x % 8));
        }
    }
    return bits;
}

}  // namespace

double benchHalftone() {
    const std::vector<uint8_t> screens = testScreenSet({testOrderedDither(VNX_HTID_GRAY)});
    const VnxDataSource_t source{VNX_SOURCE_MEMORY, screens.data(), uint32_t(screens.size())};
    const VnxHalftoneChannel_t channel{VNX_HTID_GRAY, 1};
    const std::unique_ptr<VnxHalftone_t, decltype(&VnxHalftoneDestroy)> halftone(VnxHalftoneCreate(),
                                                                                 VnxHalftoneDestroy);
    require(VnxHalftoneLoad(halftone.get(), &source, &kOneBit, 1, &channel));
    const GrayBand band;
    return throughput(kBandRows, [&] {
        VnoTexture_t texture{};
        require(VnxHalftoneTextureImage(halftone.get(), nullptr, &band.record, &texture));
        // Freed within the run, so that ten runs do not pile up ten textures; the time includes
        // it.
        VnxTextureFree(nullptr, texture.planes[0].data);
    });
}

double benchErrorDiffusion() {
    const VnxErrDiffConfig_t config{kWidth, kOneBit};
    const std::unique_ptr<VnxErrDiff_t, decltype(&VnxErrDiffDestroy)> engine(
        VnxErrDiffCreate(VNX_ERRDIFF_BUILTIN, nullptr, &config), VnxErrDiffDestroy);
    const GrayBand band;
    std::vector<uint8_t> memory(kPackedStride * kBandRows);
    VnoBand_t dots{.planeCount = 1, .planes = {{.bitsPerSample = 1, .stride = kPackedStride, .data = memory.data()}}};
    return throughput(kBandRows, [&] { require(VnxErrDiffImage(engine.get(), &band.record, &dots)); });
}

double benchJbig() {
    const std::vector<uint8_t> page = printedText();
    std::vector<uint8_t> coded(64 << 10);
    // Drops the coded bytes by offering the same 64 KB again. It captures nothing, as a plain
    // function pointer requires, and so finds the buffer through its context.
    const VnxJBIGOutput_t discard = [](void* context, uint8_t** buffer, uint32_t* size) {
        auto& memory = *static_cast<std::vector<uint8_t>*>(context);
        *buffer = memory.data();
        *size = uint32_t(memory.size());
    };
    const std::unique_ptr<VnxJBIGEncoder_t, decltype(&VnxJBIGEncoderDeinit)> encoder(
        VnxJBIGEncoderInit(kWidth, VNX_JBIGFLAG_DEFAULT, discard, &coded), VnxJBIGEncoderDeinit);
    const VnxJBIGSize_t size{kWidth, kSheetRows};
    return throughput(kSheetRows, [&] {
        require(VnxJBIGImageBegin(encoder.get(), &size, 128));
        require(VnxJBIGImageBandAdd(encoder.get(), page.data(), kSheetRows, kPackedStride));
        require(VnxJBIGImageEnd(encoder.get()));
    });
}
