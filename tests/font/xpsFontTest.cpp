/*
 * Checks font parts whose first 32 bytes are combined by XOR with a key taken from the part name,
 * and the matching of fonts to device fonts. The helpers below produce the same data in plain and
 * in stored form, and the tests compare what xpsFont and xpsFontObfStream make of either. Because
 * the key comes from the name, writing a part under a new name has to change its bytes. The tests
 * at the end digest plain fonts under settings that name device fonts, and once under settings
 * without any.
 */
#include "font/xpsFont.h"

#include <gmock/gmock.h>

#include <numeric>

#include "font/xpsFontObfuscation.h"
#include "support/basic/testFolders.h"
#include "support/package/testOpenPackage.h"
#include "support/text/testTextPage.h"

namespace {

using testing::HasSubstr;
using enum opcPartType_t;

// A name whose bytes are 0x00, 0x11 ... 0xFF.
constexpr const char* kName = "/Fonts/00112233-4455-6677-8899-AABBCCDDEEFF.odttf";

// A hundred bytes, all different, so that a shifted read shows and a long tail remains beyond the
// 32 changed bytes.
testData plainData() {
    testData data(100);
    std::iota(data.begin(), data.end(), 7);
    return data;
}

testData obfuscatedData() {
    testData data = plainData();
    for (size_t i = 0; i < 32; ++i) {
        // The key runs backwards through the name and repeats after 16 bytes: byte 0 gets 0xFF,
        // byte 15 gets 0x00 and byte 16 gets 0xFF again. XOR undoes itself, so the same step
        // serves both directions.
        data[i] ^= uint8_t(0x11 * (15 - i % 16));
    }
    return data;
}

TEST(xpsFont, TakesTheKeyFromAnySpellingOfTheGuid) {
    // Hyphens, upper case and the extension are all optional. The dot in the folder a.b must not
    // be taken for the start of an extension.
    for (const char* name :
         {kName, "/00112233445566778899aabbccddeeff.odttf", "/a.b/00112233445566778899aAbBcCdDeEfF"}) {
        testOpenPackage open(testPackage().part(name, obfuscatedData()));
        EXPECT_EQ(xpsFont(palToUtf16(name), ObfuscatedFont, open.package).readAll(), plainData()) << name;
    }
}

TEST(xpsFont, RefusesBadNamesAndTypes) {
    // One digit too few, one too many, hyphens in the wrong place, and no digits at all.
    for (const char16_t* name : {u"/00112233445566778899aabbccddeef.odttf", u"/00112233445566778899aabbccddeeff0.odttf",
                                 u"/00--112233445566778899aabbccddeeff.odttf", u"/font.odttf"}) {
        testOpenPackage open;
        EXPECT_THROW(xpsFont(name, ObfuscatedFont, open.package), cmnException);
        EXPECT_THAT(open.log.text(), HasSubstr("Invalid part name for obfuscated font"));
    }
    testOpenPackage open;
    EXPECT_THROW(xpsFont(u"/a.png", Png, open.package), cmnException);
    // The constructor that is handed a stream does not take this type, even under a valid name.
    EXPECT_THROW(xpsFont(palToUtf16(kName), std::make_shared<cmnStreamMem>(plainData()), ObfuscatedFont, open.package),
                 cmnException);
    EXPECT_EQ(open.log.text(),
              "xpsFont::xpsFont: Unhandled type; type: 14\nxpsFont::xpsFont: Unhandled type; type: 13\n");
}

TEST(xpsFont, ReadsTheSameInBlocksOfAnySizeAndFromAnyPlace) {
    testOpenPackage open(testPackage().part(kName, obfuscatedData()));
    xpsFont font(palToUtf16(kName), ObfuscatedFont, open.package);
    const testData plain = plainData();
    // Blocks of 5 and 20 bytes straddle the 16 bytes of the key and the limit at 32; one of 50
    // crosses both in a single read.
    for (const size_t block : {1, 5, 20, 50}) {
        const cmnStreamRef stream = font.getStream(kOpcReadRandom);
        // The starts go forwards and backwards on one stream, so the place in the key must follow
        // the position and not the number of bytes read.
        for (const size_t start : {0, 30, 17, 32}) {
            ASSERT_TRUE(stream->seekTo(start));
            testData data(plain.size() - start);
            for (size_t at = 0; at < data.size(); at += block) {
                ASSERT_TRUE(stream->readExact(&data[at], std::min(block, data.size() - at)));
            }
            EXPECT_EQ(data, testData(plain.begin() + ptrdiff_t(start), plain.end())) << block << " from " << start;
        }
    }
}

TEST(xpsFontObfStream, ObfuscatesWhatIsWrittenAndPeeksPlainBytes) {
    const auto stored = std::make_shared<cmnStreamVector>();
    xpsFontObfStream stream(stored, cmnStreamAccess::Read | cmnStreamAccess::Write,
                            *xpsFontKey::FromName(palToUtf16(kName)));
    const testData plain = plainData();
    // The second write begins at byte 20, inside the key's second round, and runs over the limit
    // at 32.
    ASSERT_TRUE(stream.writeAll(plain.data(), 20) && stream.writeAll(&plain[20], 80));
    EXPECT_EQ(stored->bytes(), obfuscatedData());

    testData seen(8);
    size_t got = 0;
    // Bytes 28 to 35 lie on both sides of the limit. Peeking must decode them and leave the
    // position at 28.
    ASSERT_TRUE(stream.seekTo(28) && stream.peek(seen.data(), seen.size(), got));
    EXPECT_EQ(seen, testData(&plain[28], &plain[36]));
    EXPECT_EQ(stream.tell(), 28u);
}

TEST(xpsFont, IsObfuscatedAnewUnderItsNewName) {
    const auto copy = std::make_shared<cmnStreamVector>();
    cmnString newName;
    {
        testOpenPackage source(testPackage().part(kName, obfuscatedData()).part("/" + std::string(32, '1'), "short"));
        testOpenPackage target(copy, opcZipMode::Write);
        xpsFont font(palToUtf16(kName), ObfuscatedFont, source.package);
        // The new name has to be set before writing, since the key for the output is taken from
        // it.
        font.nameSet(newName = font.nameMake(1));
        ASSERT_TRUE(font.write(target.package)) << target.log.text();

        // This part holds 5 bytes, fewer than the 32 that the key covers, so writing reports
        // failure instead of throwing.
        EXPECT_FALSE(xpsFont(u"/" + cmnString(32, u'1'), ObfuscatedFont, source.package).write(target.package));
        EXPECT_THAT(target.log.text(), HasSubstr("Failed to read initial 32bytes"));
        // The archive must be closed before its bytes are read back below, or the package would be
        // incomplete.
        ASSERT_TRUE(target.archive.close());
    }
    testOpenPackage open(std::make_shared<cmnStreamMem>(copy->bytes()), opcZipMode::Read);
    // The same font under another key must not match the old stored bytes, yet it decodes to the
    // same plain data.
    EXPECT_NE(testReadPart(open.archive, newName), testText(obfuscatedData()));
    EXPECT_EQ(xpsFont(newName, ObfuscatedFont, open.package).readAll(), plainData());
}

// Offers the same font by two routes, by full name and by description, each with its own result,
// so a test can tell which one matched.
struct DeviceSettings : cfgBase {
    DeviceSettings() {
        fileFonts_.add(u"Block Regular", u"ByName");
        deviceFonts_.push_back({.deviceId = u"ByDescription", .faceName = u"Block", .characterSet = u"utf-16"});
    }
};

TEST(xpsFont, MatchesADeviceFontByItsOneNameOrElseByItsDescription) {
    // Digests a font with the given names and returns the device font it found, or an empty
    // string.
    const auto match = [](std::vector<cmnString> fullNames, const char16_t* family,
                          cfgBackendKind backend = cfgBackendKind::Xps) {
        // Name 1 is the family and name 4 the full name, which may be there several times or not
        // at all.
        std::vector<testName> names{{3, 1, 1033, 1, family}};
        for (const cmnString& name : fullNames) {
            names.push_back({3, 1, 1033, 4, name});
        }
        testSfnt sfnt = testBlockFont();
        sfnt.tables["name"] = testNames(names);
        // All zero, so the font is neither bold nor italic.
        sfnt.tables["OS/2"] = testData(78);

        testOpenPackage open(testPackage().part("/f.ttf", sfnt.build()));
        DeviceSettings settings;
        settings.backendKindSet(backend);
        // A second package over the same archive, because the settings have to be the ones made
        // here.
        opcPackage package(open.archive, settings, open.cache, open.namespaces, open.log, open.progress);
        xpsFont font(u"/f.ttf", Font, package);
        EXPECT_TRUE(font.digest()) << open.log.text();
        EXPECT_EQ(font.hasFlag(opcPartFlags::DeviceFontMatched), font.deviceFont() != nullptr);
        return font.deviceFont() ? palToUtf8(*font.deviceFont()) : "";
    };
    EXPECT_EQ(match({u"Block Regular"}, u"Block"), "ByName");
    // Two full names are not one name, even if they are equal, so the description decides.
    EXPECT_EQ(match({u"Block Regular", u"Block Regular"}, u"Block"), "ByDescription");
    EXPECT_EQ(match({u"Other"}, u"Block"), "ByDescription");
    EXPECT_EQ(match({u"Other"}, u"Other"), "");
    // Without a full name there is no match, although the family alone would fit the description.
    EXPECT_EQ(match({}, u"Block"), "");
    // The image backend matches no device font, even where the name fits.
    EXPECT_EQ(match({u"Block Regular"}, u"Block", cfgBackendKind::Image), "");
}

TEST(xpsFont, IsNotOpenedWithoutDeviceFonts) {
    testOpenPackage open;
    // The part does not exist, so success shows that the font is not read when there is nothing to
    // match it with.
    EXPECT_TRUE(xpsFont(u"/missing.ttf", Font, open.package).digest());
}

}  // namespace
