/*
 * Checks halftoning with threshold screens against a slow model that works out one sample at a
 * time. A test serializes screens into a set, loads it through the fixture and asks for the
 * texture of an image or of a plain colour. Texture memory comes from the two callbacks below,
 * which find their TextureMemory through the context pointer given to the texture call. Settings
 * such as maxLevel and flags must be in config before load, which passes config on.
 */
#include <gtest/gtest.h>
#include <xpsfilter/vnoConstants.h>
#include <xpsfilter/vnx.h>

#include <algorithm>
#include <list>
#include <random>

#include "common/cmnMath.h"
#include "support/basic/testFolders.h"
#include "support/bilevel/testBilevel.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The helper context of these tests.
struct TextureMemory {
    std::list<Bytes> blocks;
    size_t limit = SIZE_MAX;
};

}  // namespace

// Returns null once the context holds limit blocks, which lets a test make a chosen allocation
// fail. The 0xCD fill keeps unwritten texture bytes from passing as zero levels.
void* VnxTextureAlloc(void* context, uint32_t size) {
    auto& memory = *static_cast<TextureMemory*>(context);
    return memory.blocks.size() < memory.limit ? memory.blocks.emplace_back(size, 0xCD).data() : nullptr;
}

// A block is recognised by the address of its bytes, so an address that is not in the list removes
// nothing.
void VnxTextureFree(void* context, void* block) {
    static_cast<TextureMemory*>(context)->blocks.remove_if([&](const Bytes& bytes) { return bytes.data() == block; });
}

namespace {

class VnxHalftone : public testing::Test {
protected:
    ~VnxHalftone() override { VnxHalftoneDestroy(halftone); }

    // Overwrites the plane count and the bits of the planes in use and leaves the rest of config
    // alone, so maxLevel and flags persist from one load to the next.
    int32_t load(const VnxDataSource_t& source, const std::vector<VnxHalftoneChannel_t>& channels) {
        config.planeCount = uint32_t(channels.size());
        for (size_t i = 0; i < channels.size(); ++i) {
            config.planes[i].bitsPerSample = uint8_t(channels[i].bitsPerSample);
        }
        return VnxHalftoneLoad(halftone, &source, &config, config.planeCount, channels.data());
    }

    int32_t load(const Bytes& set, const std::vector<VnxHalftoneChannel_t>& channels) {
        return load(VnxDataSource_t{VNX_SOURCE_MEMORY, set.data(), uint32_t(set.size())}, channels);
    }

    VnxHalftone_t* halftone = VnxHalftoneCreate();
    VnxHalftoneConfig_t config{};
    TextureMemory memory;
    VnoTexture_t texture{};
};

// Gathers a sample bit by bit, highest bit first, so samples may straddle bytes: with 3 bits per
// sample, x = 2 takes bits 6 and 7 of the first byte and the top bit of the second.
unsigned levelAt(const VnoPlane_t& plane, size_t x, size_t y) {
    unsigned level = 0;
    for (size_t bit = x * plane.bitsPerSample; bit < (x + 1) * plane.bitsPerSample; ++bit) {
        level = level << 1 | (plane.data[y * plane.stride + bit / 8] >> (7 - bit % 8) & 1);
    }
    return level;
}

// With a threshold for each step between levels, the level is the number of thresholds from the
// first one not above the value to the end: {200, 90, 40} and 100 give 2. The order matters, as
// {40, 200, 90} gives 3. Otherwise the first threshold decides the rounding between two levels:
// with 4 levels the step is 85, and 100 becomes 2 for threshold 0 but 1 for threshold 255. The
// floor modulo keeps the screen repeating evenly at negative positions.
unsigned expectedLevel(const testScreen_t& screen, unsigned levels, int value, int x, int y) {
    const uint8_t* first =
        &screen.thresholds[(cmnFloorMod<int>(y, screen.height) * screen.width + cmnFloorMod<int>(x, screen.width)) *
                           screen.thresholdsPerPixel];
    const uint8_t* last = first + screen.thresholdsPerPixel;
    const double step = 255.0 / (levels - 1);
    return levels == screen.thresholdsPerPixel + 1u
               ? unsigned(last - std::find_if(first, last, [&](int t) { return t <= value; }))
               : unsigned((value + (255 - *first) * step / 256) / step);
}

TEST_F(VnxHalftone, ImagesAndColoursFollowTheSampleRule) {
    std::mt19937 random(1);
    const auto noise = [&](size_t size) {
        Bytes bytes(size);
        std::ranges::generate(bytes, [&] { return uint8_t(random()); });
        return bytes;
    };
    for (int round = 0; round < 60; ++round) {
        std::vector<testScreen_t> screens;
        std::vector<VnxHalftoneChannel_t> channels;
        std::vector<unsigned> levels;
        const uint16_t count = 1 + round % 5;
        for (uint16_t c = 0; c < count; ++c) {
            // A screen is stored either at the depth of its channel, with 2^bits - 1 thresholds
            // per pixel, or as a single threshold that has to serve all levels.
            const uint16_t bits = 1 + random() % 4, stored = random() % 2 ? bits : 1, perPixel = (1 << stored) - 1;
            const uint16_t width = 1 + random() % (round % 2 ? 12 : 150), height = 1 + random() % 5;
            screens.push_back({c, stored, width, height, perPixel, noise(width * height * perPixel)});
            channels.push_back({c, bits});
            // A maxLevel of 2 means levels 0 to 2, hence the 3 below, and 0 means the full range
            // of the bits. It is tried where a single threshold serves a deeper channel, so 2
            // always fits.
            config.planes[c].maxLevel = stored != bits && random() % 2 ? 2 : 0;
            levels.push_back(config.planes[c].maxLevel ? 3 : 1u << bits);
        }
        ASSERT_EQ(load(testScreenSet(screens), channels), VNX_ERR_SUCCESS);

        const uint32_t width = 1 + random() % 400, height = 6;
        Bytes samples = noise(width * height * count);
        const VnoBand_t image{
            .x = int(random() % 200) - 100,
            .y = int(random() % 20) - 10,
            .planeCount = 1,
            .planes = {{.width = width, .height = height, .stride = width * count, .data = samples.data()}}};
        ASSERT_EQ(VnxHalftoneTextureImage(halftone, &memory, &image, &texture), VNX_ERR_SUCCESS);
        // Zero is left out because it is blank on these planes and would yield no tile to compare,
        // leaving the modulo below without a usable width.
        const Bytes color(count, uint8_t(1 + random() % 255));
        VnoTexture_t solid;
        ASSERT_EQ(VnxHalftoneTextureColor(halftone, &memory, color.data(), &solid), VNX_ERR_SUCCESS);
        for (size_t i = 0; i < samples.size(); ++i) {
            const int c = int(i % count), x = int(i / count % width), y = int(i / count / width);
            ASSERT_EQ(levelAt(texture.planes[c], x, y),
                      expectedLevel(screens[c], levels[c], samples[i], image.x + x, image.y + y));
            // The tile of a plain colour is anchored at the origin and repeats in both directions,
            // so its expected levels use x and y without the image offset.
            const VnoPlane_t& tile = solid.planes[c];
            ASSERT_EQ(levelAt(tile, x % tile.width, y % tile.height),
                      expectedLevel(screens[c], levels[c], color[c], x, y));
        }
    }
}

TEST_F(VnxHalftone, BlankColoursTakeNoMemoryAndAFailureKeepsNone) {
    config.planes[1].flags = VNO_FORMAT_PLANE_WHITE_HI;
    ASSERT_EQ(load(testScreenSet({testOrderedDither(0)}), {{0, 1}, {0, 1}, {0, 2}}), VNX_ERR_SUCCESS);
    // Three inked planes need more than this one block, so the first call fails midway and must
    // give back what it took. The second succeeds within the same limit because two of its planes
    // are blank: 0 normally, 255 where VNO_FORMAT_PLANE_WHITE_HI is set.
    memory.limit = 1;
    EXPECT_EQ(VnxHalftoneTextureColor(halftone, &memory, Bytes{9, 9, 9}.data(), &texture), VNX_ERR_OUTOFMEMORY);
    EXPECT_TRUE(memory.blocks.empty());
    ASSERT_EQ(VnxHalftoneTextureColor(halftone, &memory, Bytes{0, 255, 9}.data(), &texture), VNX_ERR_SUCCESS);
    EXPECT_EQ(texture.planes[0].flags, VNO_PLANE_WHITENESS);
    EXPECT_EQ(texture.planes[1].flags, VNO_PLANE_WHITENESS);
    EXPECT_EQ(texture.planes[2].width, 24u);
}

TEST_F(VnxHalftone, BadSetsAreRefused) {
    const Bytes set = testScreenSet({testOrderedDither(0)});
    for (ptrdiff_t size = 1; size < std::ssize(set); ++size) {
        EXPECT_EQ(load(Bytes(set.begin(), set.begin() + size), {{0, 1}}), VNX_ERR_INVALIDFORMAT) << size;
    }
    EXPECT_EQ(load(testScreenSet({{0, 1, 0, 8, 1}}), {{0, 1}}), VNX_ERR_INVALIDFORMAT);
    // Two bits per sample call for three thresholds per pixel, or one to serve all levels; two fit
    // neither scheme.
    EXPECT_EQ(load(testScreenSet({{0, 2, 1, 1, 2, {1, 2}}}), {{0, 2}}), VNX_ERR_UNSUPPORTED);
    EXPECT_EQ(load(set, {{5, 1}}), VNX_ERR_UNSUPPORTED);
    EXPECT_EQ(load(set, {{1, 1}}), VNX_ERR_FILENOTFOUND);
    EXPECT_EQ(load(set, std::vector<VnxHalftoneChannel_t>(6, {0, 1})), VNX_ERR_INVALIDPARAM);
    // No load in this test has succeeded, so there are no screens to make a texture from.
    EXPECT_EQ(VnxHalftoneTextureColor(halftone, &memory, set.data(), &texture), VNX_ERR_INVALIDPARAM);
}

TEST_F(VnxHalftone, LoadsFromAFileOrTheModulesResources) {
    const testFolder folder;
    const Bytes set = testScreenSet({testOrderedDither(0)});
    const VnxResource_t resources[] = {{"Screens", "dither", set.data(), set.size()}, {}};
    EXPECT_EQ(load({VNX_SOURCE_RESOURCE, resources, 0, "Screens", "dither"}, {{0, 1}}), VNX_ERR_SUCCESS);
    EXPECT_EQ(load({VNX_SOURCE_RESOURCE, resources, 0, "Screens", "other"}, {{0, 1}}), VNX_ERR_READFAILURE);
    const std::string path = folder.write("screens", testText(set));
    EXPECT_EQ(load(VnxDataSource_t{VNX_SOURCE_FILE, path.c_str()}, {{0, 1}}), VNX_ERR_SUCCESS);
    EXPECT_EQ(load(VnxDataSource_t{VNX_SOURCE_FILE, (path + "s").c_str()}, {{0, 1}}), 2);
}

}  // namespace
