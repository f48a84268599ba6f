/*
 * Checks how a profile keeps its tag directory and data consistent, and how curve and table tags
 * turn into stages. Profiles are built with putTag, written to bytes, sometimes patched at a fixed
 * offset, and read back. The offsets follow the ICC layout: a 128-byte header, a 4-byte tag count,
 * 12 bytes per entry, then data padded to multiples of four.
 */
#include "color/core/icc/cmmTagStages.h"
#include "support/basic/testFolders.h"
#include "support/color/testColor.h"

namespace {

using testing::ElementsAre;
using enum cmmStatus_t;

cmmProfile profileOf(const std::vector<uint8_t>& bytes) {
    cmmMemStream stream(bytes);
    return cmmProfile::read(stream);
}

std::vector<uint8_t> patched(std::vector<uint8_t> bytes, size_t offset, uint32_t word) {
    cmmMemStream::writable(std::span(bytes).subspan(offset)).write<uint32_t>(word);
    return bytes;
}

TEST(cmmProfile, TagsAreAddedSharedReplacedAndRemoved) {
    cmmProfile profile;
    profile.putTag(cmnTag("one "), testBytes("first"));
    // The data starts behind one directory entry: 128 + 4 + 12 = 144. Its 5 bytes are padded to 8,
    // hence the size of 152 below, which the 9999 in the new header must not override.
    EXPECT_THAT(profile.tags(), ElementsAre(cmmTagEntry_t{cmnTag("one "), 5, 144}));
    profile.setHeader({.size = 9999, .colorSpace = kCmmRgb, .date = {2001, 2, 3}});
    EXPECT_EQ(profile.header().size, 152u);

    // The twin entry points at the data of the first tag. Each new entry moves all data by 12
    // bytes, so shared offsets must move along, and removing "one " must leave the bytes its twin
    // still uses.
    profile.setTagEntry({cmnTag("twin"), 5, 144});
    profile.putTag(cmnTag("two "), testBytes("second"));
    profile.putTag(cmnTag("end "), testBytes("last"));
    profile.putTag(cmnTag("one "), {});
    profile.putTag(cmnTag("two "), testBytes("2"));
    profile.putTag(cmnTag("none"), {});

    const cmmProfile copy = profileOf(testWritten(profile));
    EXPECT_EQ(copy.header(), profile.header());
    // Three entries remain, with data of 5, 1 and 4 bytes padded to 8, 4 and 4.
    EXPECT_EQ(copy.header().size, 132u + 3 * 12 + 8 + 4 + 4);
    EXPECT_EQ(testText(copy.tagData(cmnTag("twin"))), "first");
    EXPECT_EQ(testText(copy.tagData(cmnTag("two "))), "2");
    EXPECT_EQ(testText(copy.tagData(cmnTag("end "))), "last");
}

TEST(cmmProfile, TheIdentifierLeavesOutWhatMayChange) {
    cmmProfile profile;
    profile.setHeader({.colorSpace = kCmmRgb, .flags = 1, .intent = cmmIntent_t::Saturation});
    profile.putTag(cmnTag("one "), testBytes("first"));
    std::vector<uint8_t> bytes = testWritten(profile);
    // These are the flags, the rendering intent and the identifier itself, which count as zero in
    // the digest. Flags and intent are set above so that including them would change the result.
    for (const auto& [offset, size] : {std::pair(44, 4), std::pair(64, 4), std::pair(84, 16)}) {
        std::fill_n(bytes.begin() + offset, size, uint8_t(0));
    }
    cmmMd5Stream expected;
    expected.writeBytes(bytes);
    profile.updateId();
    EXPECT_EQ(profile.header().id, expected.digest());
    EXPECT_EQ(profile.header().intent, cmmIntent_t::Saturation);
}

TEST(cmmProfile, LyingSizesAreRefusedAndAnOverhangingTagIsFilledWithZeros) {
    cmmProfile profile;
    profile.putTag(cmnTag("data"), testBytes("abcd"));
    const std::vector<uint8_t> bytes = testWritten(profile);
    // The one entry lies at 132, with its offset at 136 and its size at 140; the data fills 144 to
    // 148, the end of the profile.
    const auto tagAfter = [&](size_t offset, uint32_t word) {
        return profileOf(patched(bytes, offset, word)).tagData(cmnTag("data"));
    };
    EXPECT_THAT(tagAfter(140, 6), ElementsAre('a', 'b', 'c', 'd', 0, 0));
    // In 32 bits this offset plus the size 4 would wrap around to 2 and seem to lie inside the
    // profile.
    EXPECT_THAT(tagAfter(136, 0xfffffffe), ElementsAre(0, 0, 0, 0));
    EXPECT_EQ(testStatusOf([&] { tagAfter(140, 0xfffffff0); }), ReadPastEnd);
    EXPECT_EQ(testStatusOf([&] { tagAfter(0, 149); }), ReadPastEnd);
    // A total of 140 ends in the middle of the only entry, which runs to 144.
    EXPECT_EQ(testStatusOf([&] { tagAfter(0, 140); }), ReadPastEnd);
    // This count times 12 is 2^32 + 8, which 32-bit arithmetic would take for a mere 8 bytes.
    EXPECT_EQ(testStatusOf([&] { tagAfter(128, 0x15555556); }), ReadPastEnd);
    EXPECT_EQ(testStatusOf([&] { tagAfter(36, 0); }), NotAProfile);
}

TEST(cmmTagStages, CurveElementsFollowIcc) {
    const auto parametric = [](unsigned type, std::vector<double> parameters) {
        return cmmTagParametric(type, parameters);
    };
    const struct {
        cmmTag_t tag;
        float x, y;
        // False where the curve is flat: (2x - 1)^2 is held at 0 below x = 0.5, so no inverse can
        // find the input again.
        bool invertible = true;
    } kCases[] = {
        {cmmTagCurve({}), 0.3f, 0.3f},
        {cmmTagCurve(std::array<uint16_t, 1>{0x0200}), 0.5f, 0.25f},
        {cmmTagCurve(std::array<uint16_t, 3>{0, 13107, 65535}), 0.75f, 0.6f},
        {parametric(0, {3}), 0.5f, 0.125f},
        {parametric(1, {2, 2, -1}), 0.75f, 0.25f},
        {parametric(1, {2, 2, -1}), 0.25f, 0, false},
        {parametric(2, {2, 2, -1, 0.125}), 0.75f, 0.375f},
        {parametric(2, {2, 2, -1, 0.125}), 0.25f, 0.125f, false},
        {parametric(3, {2, 1, 0, 0.25, 0.25}), 0.125f, 0.03125f},
        {parametric(4, {2, 0.5, 0, 0.125, 0.5, 0.25, 0.25}), 1, 0.5f},
        {parametric(4, {2, 0.5, 0, 0.125, 0.5, 0.25, 0.25}), 0.25f, 0.28125f},
    };
    for (const auto& c : kCases) {
        const auto value = [&](cmmDirection_t direction, float input) {
            cmmMemStream stream(c.tag);
            return cmmCurveTagRead(stream, direction).value(0, 255 * input) / 255;
        };
        EXPECT_NEAR(value(cmmDirection_t::Forward, c.x), c.y, 1e-5) << &c - kCases;
        EXPECT_TRUE(!c.invertible || std::abs(value(cmmDirection_t::Inverse, c.y) - c.x) < 1e-5) << &c - kCases;
    }
}

TEST(cmmTagStages, ATableWithoutGridReplicatesItsInputAndLegacyLabIsRescaled) {
    cmmBufferStream tag;
    cmmLutTagHeaderWrite(tag, cmnTag("mft2"), 1, 3, 0);
    // After the two curve lengths come the input curve and three output curves of two entries.
    // Legacy 16-bit Lab has 0xff00 as its full scale, so that becomes 255, 0x8000 becomes 128, and
    // the single gray input feeds all three curves.
    tag.write<uint16_t>(2, 2, 0, 65535, 0, 0xff00, 0x8000, 0x8000, 0x8000, 0);
    cmmProfile profile;
    profile.setHeader({.colorSpace = kCmmGray, .pcs = kCmmLab});
    profile.putTag(cmnTag("A2B0"), tag.take());
    cmmSequence stages = cmmLutTagRead(profile, cmnTag("A2B0"), cmmDirection_t::Forward);
    EXPECT_THAT(testEvaluate(stages, {255}), testNear({255, 128, 0}, 1e-3f));
}

}  // namespace
