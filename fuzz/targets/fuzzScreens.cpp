// Halftone screen sets, loaded and then used.

#include <xpsfilter/vnoConstants.h>
#include <xpsfilter/vnx.h>

#include <memory>

#include "fuzzTarget.h"
#include "support/bilevel/testBilevel.h"
#include "support/recorder/testRecorder.h"

namespace {

template <class Make>
bool textureMake(Make make) {
    // Cleared first, because after a success the loop also hands over the planes that make left
    // unset. After a failure nothing is freed here.
    VnoTexture_t texture{};
    if (make(texture) != VNX_ERR_SUCCESS) {
        return false;
    }
    for (const VnoPlane_t& plane : texture.planes) {
        VnxTextureFree(nullptr, plane.data);
    }
    return true;
}

// Needs at least one channel, since channels[0] gives the bit depth for the whole configuration.
bool screensUse(fuzzInput input, std::span<const VnxHalftoneChannel_t> channels) {
    constexpr uint32_t kWidth = 37, kHeight = 3;
    const auto count = uint32_t(channels.size());
    const std::unique_ptr<VnxHalftone_t, void (*)(VnxHalftone_t*)> owner(VnxHalftoneCreate(), VnxHalftoneDestroy);
    const VnxDataSource_t source{VNX_SOURCE_MEMORY, input.data(), uint32_t(input.size())};
    const VnxHalftoneConfig_t config = testRasterFormat(1, 0, 8 * count, count, uint8_t(channels[0].bitsPerSample));
    if (VnxHalftoneLoad(owner.get(), &source, &config, count, channels.data()) != VNX_ERR_SUCCESS) {
        return false;
    }
    fuzzBytes samples(kWidth * kHeight * count, 100);
    // The band starts at the input size minus 100, so 60 bytes give x = -40, and y = -1 puts its
    // first row above the origin. The screen is thus used at negative positions too.
    const VnoBand_t image{
        .x = int32_t(input.size()) - 100,
        .y = -1,
        .planeCount = 1,
        .planes = {{.width = kWidth, .height = kHeight, .stride = kWidth * count, .data = samples.data()}}};
    return textureMake(
               [&](VnoTexture_t& made) { return VnxHalftoneTextureImage(owner.get(), nullptr, &image, &made); }) &&
           textureMake([&](VnoTexture_t& made) {
               return VnxHalftoneTextureColor(owner.get(), nullptr, samples.data(), &made);
           });
}

bool run(fuzzInput input) {
    // A source of size 0 is one whose size the caller does not know.
    if (input.empty()) {
        return false;
    }
    bool used = false;
    for (const uint32_t bits : {1, 2, 3, 4}) {
        const VnxHalftoneChannel_t channels[] = {{VNX_HTID_GRAY, bits}, {VNX_HTID_CYAN, bits}, {VNX_HTID_BLACK, bits}};
        // The |= evaluates its right side even when used is already true, so both channel sets are
        // tried at all four depths: gray alone, then cyan with black.
        used |= screensUse(input, std::span(channels).first(1));
        used |= screensUse(input, std::span(channels).last(2));
    }
    return used;
}

fuzzSeeds seeds() {
    // The number of thresholds follows from the size and levels: the 2 by 1 gray screen with 3
    // levels has 2 * 1 * 3 = 6, and the 4-bit one has 1 * 1 * 15 = 15.
    return {testScreenSet({testOrderedDither(VNX_HTID_GRAY)}),
            testScreenSet({testOrderedDither(VNX_HTID_CYAN), {VNX_HTID_BLACK, 1, 3, 1, 1, {50, 100, 150}}}),
            testScreenSet({{VNX_HTID_GRAY, 2, 2, 1, 3, {20, 80, 140, 50, 110, 170}},
                           {VNX_HTID_GRAY, 4, 1, 1, 15, fuzzBytes(15, 99)}})};
}

}  // namespace

const fuzzTarget kFuzzScreens{"screens", run, seeds};
