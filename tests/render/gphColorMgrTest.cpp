/*
 * Drives gphColorMgr through an output module that notes registrations, conversions and solid
 * textures in a string, so a cache hit shows as silence and a miss as an entry. The fixture builds
 * the manager at the first call of manager(), which lets a test change the job settings
 * beforehand. take() returns the notes and empties them, so each expectation covers just the calls
 * since the one before. The last test reads profile headers and needs no manager.
 */
#include "render/color/gphColorMgr.h"

#include <gmock/gmock.h>

#include "common/cmnByteView.h"
#include "render/color/xpsProfile.h"
#include "render/gphOut.h"
#include "support/package/testOpenPackage.h"
#include "testPixels.h"

using testing::ElementsAre;

namespace {

// Converts by re-encoding, and writes down what it is asked.
struct Out : gphOut {
    using gphOut::answers_;
    using gphOut::media_;

    Out() { setDevice({300, 300}); }
    void setDevice(gphSampling_t resolution) {
        media_.composite1 = media_.planes1 = gphFormat_t::init(kGphFormatRgb, resolution);
        media_.composite1.id = kGphFormatComposite1;
        media_.planes1.id = kGphFormatPlanes1;
        media_.composite2 = media_.composite1;
        media_.planes2 = media_.planes1;
    }

    bool profileAdd(xpsProfile& profile) override {
        calls += cmnFormat("+%u ", profile.id());
        return accepts || fail(gphOutError::Cms);
    }
    void profileRemove(xpsProfile& profile) override { calls += cmnFormat("-%u ", profile.id()); }
    bool profileCompatible(xpsProfile&) override { return accepts; }
    // Keeps the source before anything can fail, so a test can see in which encoding it arrived.
    // The destination is written even on a refusal.
    bool colorConvert(gphProfileId, const cmnColor_t& source, gphProfileId, cmnColor_t& destination,
                      gphHints&) override {
        calls += "color ";
        lastSource = source;
        source.convert(destination);
        return accepts || fail(gphOutError::Conversion);
    }
    bool imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints&) override {
        calls += "image ";
        return gphBitmap::convert(source, destination);
    }
    // Each solid texture claims 100 units of memory whatever its format, which makes evictions
    // from the cache countable. The note gives the first colour byte and the hints.
    gphTextureRef textureColor(const cmnColor_t& color, gphHints& hints, const gphFormat_t& format) override {
        struct Texture : gphTexture {
            explicit Texture(const gphFormat_t& format) : gphTexture(format, 1, 1) { memSize_ = 100; }
        };
        calls += cmnFormat("texture%u/%u ", color.u8[0], hints);
        return std::make_shared<Texture>(format);
    }
    // Leaves no note, so an empty record after an image texture means that imageConvert() was not
    // called.
    gphTextureRef textureImage(const gphBitmap& image, gphHints& hints, const gphFormat_t& format) override {
        return std::make_shared<gphTextureStaticImage>(format, image, hints);
    }

    std::string take() { return std::exchange(calls, {}); }
    std::string calls;
    cmnColor_t lastSource;
    bool accepts = true;
};

struct gphColorMgrTest : testing::Test {
    gphColorMgr& manager() { return colorMgr ? *colorMgr : colorMgr.emplace(job.settings, out, memMgr); }

    std::unique_ptr<xpsProfile> profile(gphProfileId id = 0, std::vector<uint8_t> bytes = {}) {
        auto part =
            std::make_unique<xpsProfile>(u"/p.icc", std::make_shared<cmnStreamMem>(std::move(bytes)), job.package);
        part->idSet(id);
        return part;
    }

    // Converts from profile id 7, registered or not, since the output module ignores the ids. The
    // flags of the result tell the manager which encoding is wanted.
    cmnColor_t convert(uint8_t red, cmnColorFlags flags = cmnColorFlag::U8, gphHints hints = 0,
                       gphProfileId destination = kGphProfileSrgb) {
        cmnColor_t result{.count = 3, .flags = flags};
        EXPECT_TRUE(manager().convertColor(7, cmnColor_t::rgb8(red, 2, 3), destination, result, hints));
        return result;
    }

    void texture(uint8_t red, gphHints hints = 0) {
        EXPECT_TRUE(
            manager().textureRef({kGphProfileSrgb, cmnColor_t::rgb8(red, 0, 0)}, manager().formats().planes1, hints));
    }

    // Members are destroyed in reverse order, so colorMgr has to stay last: it is built from the
    // three above it.
    testOpenPackage job;
    Out out;
    gphMemMgr memMgr{1 << 20};
    std::optional<gphColorMgr> colorMgr;
};

}  // namespace

TEST_F(gphColorMgrTest, AProfileIsRegisteredOnceAndTakesItselfOut) {
    auto srgb = profile(kGphProfileSrgb), other = profile(), refused = profile();
    EXPECT_EQ(manager().addProfile(nullptr), kGphProfileSrgb);
    for (int twice = 0; twice < 2; ++twice) {
        EXPECT_EQ(manager().addProfile(srgb.get()), kGphProfileSrgb);
        EXPECT_TRUE(manager().setProfileRgb(*other));
    }
    // Destroying a registered profile has to reach the manager, which tells the output module and
    // clears its RGB profile; otherwise profileRgb() would return a dangling pointer.
    other.reset();
    EXPECT_EQ(manager().profileRgb(), nullptr);
    EXPECT_EQ(out.take(), "+1 +7 -7 ");

    out.accepts = false;
    EXPECT_EQ(manager().addProfile(refused.get()), kGphProfileNone);
    EXPECT_EQ(job.log.text(),
              "gphColorMgr::addProfile: Failed to register profile with output module; uri: /p.icc, err: 9\n");
    colorMgr.reset();  // before its profiles
}

TEST_F(gphColorMgrTest, ADeviceProfileBorrowsItsIdAndEmptiesTheCaches) {
    const auto device = profile();
    manager().addProfile(device.get());
    convert(1);
    // The first call registers the profile under 5 and drops the cached colour, so the same
    // conversion runs anew. The second call adds nothing, and the repeated conversion is a hit.
    manager().setProfileDev(device.get());
    manager().setProfileDev(device.get());
    convert(1);
    convert(1);
    EXPECT_EQ(out.take(), "+7 color +5 color ");

    manager().setProfileDev(device.get(), true);
    EXPECT_EQ(device->id(), kGphProfileDevice1);
    manager().setProfileDev(nullptr);
    EXPECT_EQ(out.take(), "-5 ");
    EXPECT_EQ(device->id(), 7u);
}

TEST_F(gphColorMgrTest, TheColourCacheKnowsEncodingOrderHintsAndAge) {
    job.settings.settings().colorNodes = 3;
    // The type hint does not separate entries, and reversed order is made from the stored colour,
    // so the second request is a hit. Another sample encoding, the INFO_BW hint or another
    // destination each cost a conversion.
    convert(1, cmnColorFlag::U8, VNO_HINT_TYPE_TEXT);
    EXPECT_EQ(convert(1, cmnColorFlag::U8 | cmnColorFlag::Reversed).u8[2], 1);
    EXPECT_EQ(out.take(), "color ");
    EXPECT_EQ(convert(1, cmnColorFlag::U16).u16[0], 257);
    convert(1, cmnColorFlag::U8, VNO_HINT_TYPE_TEXT | VNO_HINT_INFO_BW);
    EXPECT_EQ(out.take(), "color color ");
    convert(1, cmnColorFlag::U16, 0, 8);
    EXPECT_EQ(out.take(), "color ");

    // Three entries fit: now the 16-bit colour, the INFO_BW one and the one for destination 8.
    // This hit renews the first of them, so 2 and 3 push out the other two and it is found once
    // more. The plain 8-bit colour already went when the fourth entry came.
    convert(1, cmnColorFlag::U16);
    convert(2);
    convert(3);
    convert(1, cmnColorFlag::U16);
    EXPECT_EQ(out.take(), "color color ");
    convert(1);
    EXPECT_EQ(out.take(), "color ");
}

TEST_F(gphColorMgrTest, AFloatScRgbColourKeepsItsRangeOnTheWay) {
    const cmnColor_t bright{.f32 = {1.5f, 0, 0}, .count = 3, .flags = cmnColorFlag::Float};
    cmnColor_t result = cmnColor_t::rgb8(0, 0, 0);
    gphHints hints = 0;
    out.accepts = false;
    EXPECT_FALSE(manager().convertColor(kGphProfileScRgb, bright, kGphProfileSrgb, result, hints));
    // 16-bit scRGB has 0 at 4096 and 1 at 12288, so 1.5 travels as 1.5 * 8192 + 4096 = 16384.
    // Eight bits would have cut it to 1.
    EXPECT_EQ(out.lastSource.u16[0], 16384);
    EXPECT_EQ(job.log.text(), "gphColorCache::convertColor: Failed to convert colors; sid: 2, did: 1, err: 13\n");
}

TEST_F(gphColorMgrTest, TheTextureCacheKeepsWithinItsPoolAndFollowsTheDevice) {
    job.settings.settings().texturePool = 250;
    manager().pageSetup();
    // At 100 each, two textures fit in 250. The second 1 is a hit and leaves 2 as the oldest, so 3
    // pushes out 2, and the last 2 has to be made again.
    for (const uint8_t red : {1, 2, 1, 3, 1, 2}) {
        texture(red);
    }
    // Unlike the colour cache, this one keeps textures apart by their type hint.
    texture(2, VNO_HINT_TYPE_TEXT);
    EXPECT_EQ(out.take(), "texture1/0 texture2/0 texture3/0 texture2/0 texture2/1 ");

    // Setting up a page for an unchanged device keeps the textures; another resolution or another
    // value1 drops them.
    manager().pageSetup();
    texture(2);
    EXPECT_EQ(out.take(), "");
    out.setDevice({600, 600});
    manager().pageSetup();
    texture(2);
    out.media_.value1 = 9;
    manager().pageSetup();
    texture(2);
    EXPECT_EQ(out.take(), "texture2/0 texture2/0 ");
}

TEST_F(gphColorMgrTest, BlendFormatsFollowTheProfileAndTheTags) {
    const auto srgb = profile(kGphProfileSrgb), scRgb = profile(kGphProfileScRgb), icc = profile();
    manager().addProfile(srgb.get());
    manager().addProfile(scRgb.get());
    const gphPageFormats_t& formats = manager().formats();
    const auto setUp = [&](xpsProfile* blend) {
        manager().setProfileBlend(blend);
        manager().pageSetup();
        return std::array{formats.blendAlpha.id, formats.blendAlpha.colorSpace, formats.alphaOnly.id,
                          formats.blendAlphaTag.planeCount};
    };
    EXPECT_THAT(setUp(nullptr), ElementsAre(5, 1, 14, 2));
    EXPECT_THAT(setUp(scRgb.get()), ElementsAre(7, 2, 15, 2));
    EXPECT_THAT(setUp(icc.get()), ElementsAre(101, 7, 14, 2));
    EXPECT_THAT(setUp(icc.get()), ElementsAre(101, 7, 14, 2));
    // The option adds a third plane to blendAlphaTag, and the scRGB profile then gives the same
    // ids as no blend profile at all.
    out.answers_.options = VNO_OPTION_TAG24;
    EXPECT_THAT(setUp(scRgb.get()), ElementsAre(5, 1, 14, 3));
    EXPECT_EQ(formats.composite1Tag.id, kGphFormatComposite1Tag);
}

TEST_F(gphColorMgrTest, AnImageIsConvertedOnlyWhenItsLayoutDiffers) {
    manager().pageSetup();
    gphBitmapFeral image(gphFormat_t::init(kGphFormatBgr), {5, 6, 6, 7});
    std::ranges::copy(std::array<uint8_t, 3>{1, 2, 3}, image.plane(0).data);
    gphHints hints = VNO_HINT_TYPE_IMAGE;

    // The texture points at the image's own bytes, so the image must outlive it. The alpha plane
    // that the image lacks is supplied as a uniform one.
    gphTextureRef texture = manager().textureImage(image, manager().formats().blendAlpha, hints);
    EXPECT_EQ(texture->plane(0).data, image.plane(0).data);
    EXPECT_TRUE(texture->plane(1).isInked());
    EXPECT_EQ(out.take(), "");

    texture = manager().textureImage(image, manager().formats().planes1, hints);
    // The purge comes before the pixels are read: a texture that is still held has to stay
    // readable.
    memMgr.purgeAll();
    EXPECT_EQ(texture->bounds(), image.bounds());
    EXPECT_THAT(testPixels(*texture), ElementsAre(0x010203));
}

TEST_F(gphColorMgrTest, APaletteTakesTheLayoutOfItsFirstEntry) {
    gphPalette source(2, kGphProfileSrgb), target(2, kGphProfileSrgb);
    source.entries = {cmnColor_t::rgb8(1, 2, 3), cmnColor_t::rgb8(4, 5, 6, 0.5f)};
    // Only this entry states the wanted layout. The second one takes it over: reversed order puts
    // 6 first, and 16 bits make it 6 * 257.
    target.entries[0] = {.count = 3, .flags = cmnColorFlag::U16 | cmnColorFlag::Reversed};
    gphHints hints = 0;
    ASSERT_TRUE(manager().convertPalette(source, target, hints));
    EXPECT_EQ(target.entries[1].u16[0], 6 * 257);
    EXPECT_EQ(target.entries[1].alpha, 0.5f);
}

TEST_F(gphColorMgrTest, AProfileReadsItsColourSpaceFromAHeaderThatFits) {
    const struct {
        const char (&space)[5];
        // A header counts only if the data holds all its 128 bytes and the declared size, so 201
        // declared for 200 bytes, or 100 bytes in all, gives 0 for both answers. The first digit
        // of an nCLR space is hexadecimal: CCLR has 12 channels, while G is no such digit and
        // yields signature 0 with 3 channels.
        size_t size, declared;
        uint32_t signature, channels;
    } cases[] = {
        {"CMYK", 200, 200, cmnTag("CMYK"), 4},
        {"RGB ", 200, 200, cmnTag("RGB "), 3},
        {"CCLR", 200, 200, cmnTag("CCLR"), 12},
        {"GCLR", 200, 200, 0, 3},
        {"CMYK", 200, 201, 0, 0},
        {"CMYK", 100, 100, 0, 0},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> bytes(c.size);
        // The size is big-endian in bytes 0 to 3, so a value below 256 needs only the last of
        // them.
        bytes[3] = uint8_t(c.declared);
        std::copy_n(c.space, 4, &bytes[16]);
        const auto part = profile(0, bytes);
        // Both start at 1 so that a 0 must have been written by the getters, which succeed even
        // when the header does not fit.
        uint32_t signature = 1, channels = 1;
        EXPECT_TRUE(part->getColorSpace(signature) && part->getChannels(channels));
        EXPECT_EQ(std::pair(signature, channels), std::pair(c.signature, c.channels)) << &c - cases;
        EXPECT_EQ(part->bytes(), bytes);
    }
}
