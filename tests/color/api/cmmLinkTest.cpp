/*
 * Builds small colour profiles in memory whose results can be worked out by hand, links them and
 * compares what comes out with the formula. The helpers stack: element and table builders make tag
 * bytes, a bare profile takes them up, and through() links a list of profiles and evaluates one
 * colour. Worlds made from written bytes exercise the reading path as well. Colours are levels
 * with 255 as full scale, and an XYZ value of 1.0 is level 127.5. Tests on the built-in profiles
 * check properties instead, such as pure inks, neutral results or agreement between two chains.
 */
#include <random>

#include "color/core/icc/cmmTag.h"
#include "color/core/spaces/cmmKernels.h"
#include "color/core/stages/cmmClut.h"
#include "support/basic/testFolders.h"
#include "support/world/testWorld.h"

namespace {

using testing::ElementsAre;
using enum cmmStatus_t;
using enum cmmIntent_t;

// The analytic device: XYZ = kMatrix x RGB^2, whose white is D50.
constexpr cmmMatrix3_t kMatrix = {{{0.5, 0.3, 0.1642}, {0.25, 0.65, 0.1}, {0.0249, 0.1, 0.7}}};

// Scales the levels to 0..1, squares them and applies the matrix, so full luminance is 1.0 here
// and not 255. White adds up the rows: 0.5 + 0.3 + 0.1642 = 0.9642, then 1.0 and 0.8249.
cmmVector3_t deviceXyz(const testLevels& rgb) {
    return cmmMultiply(kMatrix, {std::pow(rgb[0] / 255, 2), std::pow(rgb[1] / 255, 2), std::pow(rgb[2] / 255, 2)});
}

// Takes the profile by value, so a test can derive variants from one profile without altering it.
// An empty tag removes the entry, which the missing-tag case relies on.
cmmProfile withTag(cmmProfile profile, cmmSignature_t signature, const cmmTag_t& tag) {
    profile.putTag(signature, tag);
    return profile;
}

template <class Change>
cmmProfile withHeader(cmmProfile profile, Change change) {
    cmmIccHeader_t header = profile.header();
    change(header);
    profile.setHeader(header);
    return profile;
}

cmmProfile bare(cmmSignature_t profileClass, cmmSignature_t space, cmmSignature_t pcs = kCmmXyz) {
    cmmProfile profile;
    profile.setHeader({.version = kCmmVersion2, .profileClass = profileClass, .colorSpace = space, .pcs = pcs});
    return profile;
}

cmmProfile matrixProfile(cmmSignature_t profileClass = kCmmDisplayClass) {
    cmmProfile profile = bare(profileClass, kCmmRgb);
    for (unsigned c = 0; c < 3; ++c) {
        // A colorant tag holds the XYZ of one primary, which is a column of kMatrix; transposing
        // makes it a row that can be indexed. Red is (0.5, 0.25, 0.0249).
        profile.putTag(kCmmColorantTags[c], cmmTagXyz(cmmTranspose(kMatrix)[c]));
        // A curve with a single entry is a gamma in 8.8 fixed point, so 0x200 is 2.0, the square
        // in deviceXyz().
        profile.putTag(kCmmRgbCurveTags[c], cmmTagCurve(std::array<uint16_t, 1>{0x200}));
    }
    return profile;
}

// Stores the device as a legacy table: squaring input curves, a grid with two points per axis,
// then output curves. Once the inputs are squared the device is linear, so interpolation between
// the eight corners adds no error of its own, only rounding.
template <class Sample>
cmmTag_t legacyTable() {
    constexpr double kFull = std::numeric_limits<Sample>::max();
    cmmBufferStream tag;
    cmmLutTagHeaderWrite(tag, sizeof(Sample) == 1 ? cmnTag("mft1") : cmnTag("mft2"), 3, 3, 2);
    // The 16-bit layout states the lengths of its input and output curves; the 8-bit layout has no
    // such fields because its curves have 256 entries by definition.
    if (sizeof(Sample) == 2) {
        tag.write<uint16_t>(256, 256);
    }
    for (unsigned i = 0; i < 3 * 256; ++i) {
        tag.write<Sample>(std::pow(i % 256 / 255.0, 2) * kFull + 0.5);
    }
    cmmGridForEach(std::vector(3, 2u), [&](cmmInput_t corner) {
        for (const double value : deviceXyz({corner.begin(), corner.end()})) {
            tag.write<Sample>(value * kFull + 0.5);
        }
    });
    // The output curves halve the value because XYZ 1.0 is stored at half of full scale: the last
    // 16-bit entry is 65535 / 2 + 0.5 = 32768.
    for (unsigned i = 0; i < 3 * 256; ++i) {
        tag.write<Sample>(i % 256 / 255.0 * kFull / 2 + 0.5);
    }
    return tag.take();
}

// The elements in stored order: B curves, matrix, M curves, grid, A curves.
cmmTag_t elementTable(cmmSignature_t type, const std::array<cmmTag_t, 5>& elements, uint8_t inputs = 3) {
    cmmBufferStream tag;
    tag.write<uint32_t>(type, 0);
    tag.write<uint8_t>(inputs, 3, 0, 0);
    // Offsets count from the start of the tag: 12 bytes of head and five 4-byte offsets make 32.
    // An absent element has offset 0 and takes up no space.
    size_t offset = 32;
    for (const cmmTag_t& element : elements) {
        tag.write<uint32_t>(element.empty() ? 0 : offset);
        offset += element.size();
    }
    std::ranges::for_each(elements, [&](const cmmTag_t& element) { tag.writeBytes(element); });
    return tag.take();
}

cmmTag_t threeCurves(const cmmTag_t& curve) {
    cmmBufferStream curves;
    for (int i = 0; i < 3; ++i) {
        curves.writeBytes(curve);
        // Pads each curve to a multiple of four bytes. The size is unsigned, so the negation wraps
        // and the remainder is the gap: 18 bytes get 2 zeros, 12 bytes get none.
        curves.writeZeros(-curve.size() % 4);
    }
    return curves.take();
}

cmmTag_t matrixElement(const cmmMatrix3_t& matrix, double offset) {
    cmmBufferStream element;
    for (unsigned i = 0; i < 12; ++i) {
        element.write<int32_t>(cmmFloatToFixed(i < 9 ? matrix[i / 3][i % 3] : offset));
    }
    return element.take();
}

// A grid of 2 x 2 x 2 points that turns each input upside down.
cmmTag_t invertingGrid() {
    cmmTag_t grid(20);
    // The head has sixteen bytes for the points per axis, of which three are used here, then the
    // bytes per sample at index 16 and three bytes of padding.
    grid[0] = grid[1] = grid[2] = 2;
    grid[16] = 1;
    cmmGridForEach(std::vector(3, 2u), [&](cmmInput_t corner) {
        std::ranges::transform(corner, std::back_inserter(grid), [](float level) { return uint8_t(255 - level); });
    });
    return grid;
}

// Every element has work to do, and their order matters.
cmmTag_t forwardElements() {
    // White traced in order of use: the A curves turn 1 into 0, the grid turns it back into 1, the
    // M curves square it, and the matrix gives Y = 0.5 + 0.25 = 0.75. The B curves, max(x - 0.25,
    // 0), leave 0.5, which is the stored form of 1.0.
    const cmmTag_t invert = threeCurves(cmmTagCurve(std::array<uint16_t, 3>{65535, 32768, 0}));
    return elementTable(cmnTag("mAB "), {threeCurves(cmmTagParametric(1, std::array{1.0, 1.0, -0.25})),
                                         matrixElement(cmmScaleColumns(kMatrix, {0.5, 0.5, 0.5}), 0.25),
                                         threeCurves(cmmTagParametric(0, std::array{2.0})), invertingGrid(), invert});
}

// Undoes forwardElements(): the B curves pass values on, the inverse matrix with doubled entries
// takes back the halving, and the power 0.5 takes back the square. The last two array elements
// stay empty, so grid and A curves are absent.
cmmTag_t inverseElements() {
    return elementTable(cmnTag("mBA "),
                        {threeCurves(cmmTagCurve({})), matrixElement(cmmScaleColumns(cmmInvert(kMatrix), {2, 2, 2}), 0),
                         threeCurves(cmmTagParametric(0, std::array{0.5}))});
}

cmmProfile tableProfile(const cmmTag_t& table, cmmSignature_t space = kCmmRgb) {
    return withTag(bare(kCmmInputClass, space), cmnTag("A2B0"), table);
}

cmmProfile twoWayTableProfile() { return withTag(tableProfile(forwardElements()), cmnTag("B2A0"), inverseElements()); }

const cmmProfile& xyzSpace() {
    static const cmmProfile kProfile = cmmSpaceProfileCreate(kCmmXyz);
    return kProfile;
}

testLevels through(const std::vector<cmmProfile>& profiles, const testLevels& color, cmmIntent_t intent = Perceptual,
                   cmmWorldFlags flags = {}) {
    cmmSequence chain = testChain(profiles, intent, flags);
    return testEvaluate(chain, color);
}

// Tolerances are in 16-bit steps. The 8-bit table is allowed 257, which is one step of an 8-bit
// sample: 65535 / 255.
TEST(cmmLink, OneDeviceInEveryStoredFormGivesItsFormula) {
    const std::vector<uint8_t> destination = testWritten(xyzSpace());
    const std::pair<cmmProfile, float> kForms[] = {{matrixProfile(), 12},
                                                   {tableProfile(legacyTable<uint16_t>()), 12},
                                                   {tableProfile(forwardElements()), 12},
                                                   {tableProfile(legacyTable<uint8_t>()), 257}};
    for (const auto& [profile, tolerance] : kForms) {
        const std::vector<uint8_t> source = testWritten(profile);
        const testWorld world(testMemory(source), testMemory(destination));
        for (const testLevels& rgb : {testLevels{255, 255, 255}, {0, 0, 0}, {200, 30, 90}, {13, 250, 140}}) {
            const auto [x, y, z] = deviceXyz(rgb);
            EXPECT_THAT(world.convert(rgb, 0, VNO_COLOR_16BIT),
                        testNear({float(x * 32767.5), float(y * 32767.5), float(z * 32767.5)}, tolerance))
                << &profile - &kForms[0].first;
        }
    }
}

// The device goes out through one profile and back through another form of itself, so the levels
// must return. The tables exist only as A2B0 and B2A0, so Saturation has to be served by them too.
TEST(cmmLink, DestinationsRunBackwards) {
    const cmmProfile space = twoWayTableProfile();
    for (const cmmProfile& destination :
         {matrixProfile(), space, withHeader(space, [](auto& header) { header.profileClass = kCmmSpaceClass; })}) {
        EXPECT_THAT(through({matrixProfile(), destination}, {200, 30, 90}, Saturation), testNear({200, 30, 90}, 0.05f));
    }
    // With an identity curve and a Lab connection space the gray level is the lightness itself:
    // 127.5 is L* 50, which sGray has at level 118.9.
    const cmmProfile labGray = withTag(bare(kCmmDisplayClass, kCmmGray, kCmmLab), cmnTag("kTRC"), cmmTagCurve({}));
    EXPECT_THAT(through({labGray, testBuiltIn("sGray.icm")}, {127.5f}), testNear({118.9f}, 0.05f));
    EXPECT_THAT(through({testBuiltIn("sGray.icm"), labGray}, {118.9f}), testNear({127.5f}, 0.05f));
}

TEST(cmmLink, MediaWhiteAndBlackPoint) {
    const auto onMedia = [](cmmSignature_t profileClass) {
        // The black point has a quarter of the luminance of D50. The device reaches that at level
        // 127.5, since 0.5 squared is 0.25.
        return withTag(withTag(matrixProfile(profileClass), cmnTag("wtpt"), cmmTagXyz({0.8, 0.8, 0.4})), cmnTag("bkpt"),
                       cmmTagXyz({0.9642 / 4, 0.25, 0.8249 / 4}));
    };
    const cmmProfile printer = onMedia(kCmmOutputClass);
    const testLevels white(3, 255), black(3, 0), half(3, 127.5f), d50(kCmmD50.begin(), kCmmD50.end());
    const cmmWorldFlags compensate = cmmWorldFlag::BlackPointCompensation;

    // Absolute intent scales white to the media white: 0.8 * 127.5 = 102 and 0.4 * 127.5 = 51.
    EXPECT_THAT(through({printer, xyzSpace()}, white, Absolute), testNear({102, 102, 51}, 0.01f));
    EXPECT_THAT(through({xyzSpace(), printer}, {102, 102, 51}, Absolute), testNear(white, 0.01f));
    // The same white tag in a display profile has no effect, and white stays D50.
    EXPECT_THAT(through({onMedia(kCmmDisplayClass), xyzSpace()}, white, Absolute), testNear(d50, 0.01f));
    EXPECT_THAT(through({printer, xyzSpace()}, half, Relative, compensate), testNear(black, 0.01f));
    // Compensation works in both directions: the source's zero black is lifted to the printer's
    // black point, level 127.5. Without the flag, as in the next line, it stays 0.
    EXPECT_THAT(through({matrixProfile(), printer}, black, Relative, compensate), testNear(half, 0.02f));
    EXPECT_THAT(through({matrixProfile(), printer}, black, Relative), testNear(black, 0.01f));
}

// Neither the version nor the table is enough alone: a matrix of version 4 and a table of version
// 2 both keep black at zero. The shift appears where just one side is a version 4 table, and
// cancels out when both are.
TEST(cmmLink, OnlyTheTablesOfVersion4HaveTheReferenceBlack) {
    const auto version4 = [](const cmmProfile& profile) {
        return withHeader(profile, [](auto& header) { header.version = 0x04200000; });
    };
    const cmmProfile matrix = matrixProfile();
    const cmmProfile table = version4(twoWayTableProfile());
    // Level 15.04 squares to a luminance of about 0.0035, the black of the version 4 perceptual
    // reference medium.
    const testLevels black(3, 0), referenceBlack(3, 15.04f);
    for (const cmmProfile& other : {matrix, version4(matrix), twoWayTableProfile()}) {
        EXPECT_THAT(through({matrix, other}, black), testNear(black, 0.01f));
        EXPECT_THAT(through({other, matrix}, referenceBlack), testNear(referenceBlack, 0.01f));
        // An intent outside the defined range must behave like Perceptual; Relative, checked at
        // the end, makes no shift.
        EXPECT_THAT(through({other, table}, black, cmmIntent_t{7}), testNear(referenceBlack, 0.03f));
        EXPECT_THAT(through({table, other, xyzSpace()}, referenceBlack), testNear(black, 0.01f));
    }
    EXPECT_THAT(through({table, table}, referenceBlack), testNear(referenceBlack, 0.01f));
    EXPECT_THAT(through({matrix, table}, black, Relative), testNear(black, 0.01f));
}

// The link works on RGB levels and the effect on Lab levels, both through the same inverting grid.
// Matrix profiles around the link must cancel out, so the colour is inverted exactly once: 200
// becomes 55.
TEST(cmmLink, LinksAndAbstractProfilesInAList) {
    const cmmTag_t invert = elementTable(cmnTag("mAB "), {{{}, {}, {}, invertingGrid()}});
    const cmmProfile link = withTag(bare(kCmmLinkClass, kCmmRgb, kCmmRgb), cmnTag("A2B0"), invert);
    const cmmProfile effect = withTag(bare(kCmmAbstractClass, kCmmLab, kCmmLab), cmnTag("A2B0"), invert);
    const cmmProfile rgb = matrixProfile();
    EXPECT_THAT(through({link, rgb}, {200, 30, 90}), testNear({55, 225, 165}, 0.01f));
    EXPECT_THAT(through({rgb, rgb, link}, {200, 30, 90}), testNear({55, 225, 165}, 0.01f));
    EXPECT_THAT(through({rgb, rgb, link, rgb, rgb}, {200, 30, 90}), testNear({55, 225, 165}, 0.01f));
    // White in Lab levels is (255, 128, 128), which the grid inverts to (0, 127, 127).
    EXPECT_THAT(through({rgb, effect, cmmSpaceProfileCreate(kCmmLab)}, {255, 255, 255}),
                testNear({0, 127, 127}, 0.01f));
}

TEST(cmmLink, ProfilesThatCannotServeAreRefused) {
    const cmmProfile rgb = matrixProfile();
    const cmmProfile lab = cmmSpaceProfileCreate(kCmmLab);
    cmmTag_t cutShort = legacyTable<uint16_t>();
    cutShort.pop_back();
    cmmTag_t emptyGrid = invertingGrid();
    emptyGrid[1] = 0;
    // Fifteen axes of 255 points would need about 2^120 nodes, far more than a 64-bit count can
    // hold, in a tag of 100 bytes.
    cmmTag_t hugeGrid(16, 255);
    hugeGrid.resize(100);
    // ICC defines function types 0 to 4, so type 5 is unknown. The 40 bytes leave ample room for
    // parameters, so length is not what is wrong.
    const cmmTag_t badFunction = cmmTagRaw(cmnTag("para"), std::array<uint8_t, 40>{0, 5});
    // Each case breaks one thing. A table of four inputs and three outputs needs a grid to change
    // the channel count. Equal red and green colorants matter only in a destination, where the
    // matrix has to be inverted.
    const struct {
        std::vector<cmmProfile> profiles;
        cmmStatus_t status;
    } kCases[] = {
        {{withTag(rgb, cmnTag("gXYZ"), {}), lab}, MissingTag},
        {{bare(kCmmOutputClass, kCmmCmyk), lab}, MissingTag},
        {{rgb, bare(kCmmOutputClass, kCmmCmyk)}, MissingTag},
        {{rgb, bare(kCmmAbstractClass, kCmmLab)}, MissingTag},
        {{bare(kCmmLinkClass, kCmmRgb, kCmmRgb)}, MissingTag},
        {{withTag(bare(kCmmLinkClass, kCmmRgb, kCmmCmy), cmnTag("A2B0"), forwardElements()), rgb, lab}, SpaceMismatch},
        {{withHeader(tableProfile(forwardElements()), [](auto& header) { header.pcs = kCmmCmy; }), lab}, SpaceMismatch},
        {{tableProfile(forwardElements(), kCmmCmyk), lab}, SpaceMismatch},
        {{tableProfile(elementTable(cmnTag("mAB "), {}, 4), kCmmCmyk), lab}, SpaceMismatch},
        {{tableProfile(cutShort), lab}, ReadPastEnd},
        {{tableProfile(cmmTagText("table")), lab}, BadLutType},
        {{tableProfile(elementTable(cmnTag("mAB "), {{{}, {}, {}, emptyGrid}})), lab}, BadLutType},
        {{tableProfile(elementTable(cmnTag("mAB "), {{{}, {}, {}, hugeGrid}}, 15), cmnTag("FCLR")), lab}, BadLutType},
        {{withTag(rgb, cmnTag("rTRC"), cmmTagText("curve")), lab}, BadCurveType},
        {{withTag(rgb, cmnTag("rTRC"), badFunction), lab}, BadCurveType},
        {{lab, withTag(rgb, cmnTag("rXYZ"), rgb.tagData(cmnTag("gXYZ")))}, SingularMatrix},
        {{withTag(matrixProfile(kCmmInputClass), cmnTag("wtpt"), cmmTagXyz({1, 0, 1})), lab}, SingularMatrix},
    };
    // Absolute intent is needed for the last case, because a media white with zero luminance comes
    // into play only there.
    for (const auto& c : kCases) {
        EXPECT_EQ(testStatusOf([&] { testChain(c.profiles, Absolute); }), c.status) << &c - kCases;
    }
}

TEST(cmmLink, DamagedProfilesEndInAWorldOrAnError) {
    // The generator keeps its default seed, so a failing round can be repeated.
    std::minstd_rand random;
    for (const std::vector<uint8_t>& whole : {testWritten(matrixProfile()), testWritten(twoWayTableProfile())}) {
        for (size_t size = 1; size < whole.size(); size += 7) {
            const std::vector<uint8_t> cut(whole.begin(), whole.begin() + size);
            EXPECT_EQ(testWorld(testMemory(cut), testMemory(whole)).result, VNX_ERR_CMMPROFILE);
        }
        for (int round = 0; round < 500; ++round) {
            std::vector<uint8_t> bytes = whole;
            for (int damage = 0; damage < 3; ++damage) {
                // One damaged byte in three becomes zero, which favours empty counts, sizes and
                // offsets over merely odd ones.
                bytes[random() % bytes.size()] = uint8_t(random() % 3 ? random() : 0);
            }
            const testWorld world(testMemory(bytes), testMemory(bytes), VNX_CMMINTENT_DEFAULT, 0x1000);
            EXPECT_THAT(world.result, testing::AnyOf(0, VNX_ERR_CMMPROFILE, VNX_ERR_CMMWORLD));
            // The conversion runs whether or not the world was created; what matters is that it
            // returns, so its result is not checked.
            world.convert({1, 128, 255});
        }
    }
}

TEST(cmmLink, PreserveKGivesNoColourToBlackAndNeutrals) {
    const cmmProfile press = testBuiltIn("swop.icm");
    const cmmWorldFlags all = cmmWorldFlag::PreserveK | cmmWorldFlag::PurePrimaries;
    for (const cmmWorldFlags flags : {cmmWorldFlags(cmmWorldFlag::PreserveK), all}) {
        EXPECT_THAT(through({press, press}, {0, 0, 0, 200}, Relative, flags), testNear({0, 0, 0, 200}, 1));
        EXPECT_THAT(through({matrixProfile(), press}, {150, 150, 150}, Relative, flags),
                    ElementsAre(0, 0, 0, testing::Gt(100)));
        // Exact equality: a colour with chromatic inks must take the same path as without the
        // flags.
        EXPECT_EQ(through({press, press}, {30, 200, 90, 10}, Relative, flags),
                  through({press, press}, {30, 200, 90, 10}, Relative));
    }
    const testWorld world(testResource("swop.icm"), testResource("swop.icm"), 0, VNX_CMMFLAG_PRESERVE_K | 0x2000);
    EXPECT_THAT(world.convert({0, 0, 0, 77}), ElementsAre(0, 0, 0, testing::Gt(70)));
}

// Both sources are dark neutrals, one mixed from three inks and one from black alone. The split in
// the result has to follow the source, while the Lab colour of the black one stays within one
// level.
TEST(cmmLink, KeepBlackKeepsTheColourAndTheSourcesShareOfBlack) {
    const cmmProfile press = testBuiltIn("swop.icm");
    const cmmProfile lab = cmmSpaceProfileCreate(kCmmLab);
    const testLevels colored = through({press, press}, {150, 130, 130, 0}, Relative, cmmWorldFlag::KeepBlack);
    const testLevels black = through({press, press}, {0, 0, 0, 150}, Relative, cmmWorldFlag::KeepBlack);
    EXPECT_LT(colored[3] + 30, black[3]);
    EXPECT_THAT(through({press, lab}, black, Relative), testNear(through({press, lab}, {0, 0, 0, 150}, Relative), 1));
}

TEST(cmmLink, PurePrimariesAndGamutWarning) {
    const cmmProfile press = testBuiltIn("swop.icm");
    const cmmProfile srgb = testBuiltIn("sRGB.icm");
    const cmmProfile gray = testBuiltIn("sGray.icm");
    const cmmWorldFlags pure = cmmWorldFlag::PurePrimaries;
    EXPECT_THAT(through({srgb, press}, {255, 255, 0}, Perceptual, pure), ElementsAre(0, 0, testing::Gt(200), 0));
    EXPECT_THAT(through({press, srgb}, {255, 0, 0, 0}, Perceptual, pure), ElementsAre(testing::Lt(9), 255, 255));
    // A gray source has no primaries to keep pure, so the flag must change nothing.
    EXPECT_EQ(through({gray, press}, {99}, Perceptual, pure), through({gray, press}, {99}));

    const cmmWorldFlags warn = cmmWorldFlag::GamutWarning;
    // Green lies outside the press gamut and is replaced by the warning colour. Taken back to
    // sRGB, that colour shows itself as a neutral with three equal channels.
    const testLevels warned = through({press, srgb}, through({srgb, press}, {0, 255, 0}, Relative, warn), Relative);
    EXPECT_THAT(warned, testNear(testLevels(3, warned[0]), 1));
    EXPECT_THAT(through({srgb, press}, {150, 120, 90}, Relative, warn),
                testNear(through({srgb, press}, {150, 120, 90}, Relative), 0.01f));
}

TEST(cmmWorld, ASavedWorldLoadsAgain) {
    const cmmProfile press = testBuiltIn("swop.icm");
    for (const char* name : {"sRGB.icm", "sGray.icm"}) {
        const cmmProfile source = testBuiltIn(name);
        cmmWorld_t world(std::array{&source, &press}, {}, {});
        std::vector<uint8_t> bytes(world.deviceLink().header().size);
        // One byte less than the link needs must be refused rather than cut short.
        EXPECT_EQ(cmmApiWorldSave(std::span(bytes).subspan(1), world), cmmResult_t::Transfer);
        ASSERT_EQ(cmmApiWorldSave(bytes, world), cmmResult_t::Success);
        const testFolder folder;
        ASSERT_EQ(cmmApiWorldSave(cmmPathCreate(folder.path("link")), world), cmmResult_t::Success);
        EXPECT_TRUE(testReadFile(folder.path("link")) == bytes);

        const testWorld direct(testResource(name), testResource("swop.icm"));
        const testWorld loaded(testMemory(bytes));
        for (unsigned i = 0; i < 256; ++i) {
            // The factors 7 and 31 are odd, so each channel runs through all 256 levels in a
            // different order. The resize then drops the channels a gray source does not have.
            testLevels color = {float(i), float(i * 7 % 256), float(i * 31 % 256)};
            color.resize(direct.world->inputChannels);
            ASSERT_THAT(loaded.convert(color), testNear(direct.convert(color), 1));
        }
    }
}

TEST(cmmWorld, DescribesItsProfilesAndKeepsItsChainOnRequest) {
    // Byte 8 is the top byte of the text length, so the tag claims about two billion characters.
    // Cutting it to 19 bytes also removes the closing zero, yet "Printer" must still be read.
    cmmTag_t overlong = cmmTagDescription("Printer");
    overlong[8] = 0x7f;
    overlong.resize(12 + 7);
    const cmmProfile first =
        withTag(withTag(matrixProfile(), cmnTag("desc"), cmmTagDescription("View")), cmnTag("dmnd"), {1, 2});
    const cmmProfile last =
        withTag(withTag(matrixProfile(), cmnTag("desc"), overlong), cmnTag("dmdd"), cmmTagDescription("M"));
    cmmWorld_t world(std::array{&first, &last}, {}, cmmWorldFlags::fromBits(0x1000));
    EXPECT_EQ(world.deviceLink().tagData(cmnTag("desc")), cmmTagDescription("View - Printer"));
    // A head of 12 bytes, 20 for each of two profiles, and four maker and model descriptions of 83
    // bytes when empty. "M" adds one, and the two-byte dmnd tag counts as empty.
    EXPECT_EQ(world.deviceLink().tagData(cmnTag("pseq")).size(), 12u + 2 * 20 + 4 * 83 + 1);

    testLevels color = {1.5f, 100, 200};
    const cmmArrayDesc_t<float> array{3, 1, color.data()};
    // Float colours need the chain, which a world keeps only with KeepChain; without it the call
    // fails.
    EXPECT_EQ(cmmApiWorldApplyFloat(world, array, array), cmmResult_t::Failure);
    cmmWorld_t kept(std::array{&first, &last}, {}, cmmWorldFlags::fromBits(0x1000) | cmmWorldFlag::KeepChain);
    EXPECT_EQ(cmmApiWorldApplyFloat(kept, array, {2, 1, color.data()}), cmmResult_t::Other);
    // Source and destination are the same array, so this also covers conversion in place. Both
    // profiles describe one device, so the fraction in 1.5 has to survive.
    EXPECT_EQ(cmmApiWorldApplyFloat(kept, array, array), cmmResult_t::Success);
    EXPECT_THAT(color, testNear({1.5f, 100, 200}, 0.01f));
}

}  // namespace
