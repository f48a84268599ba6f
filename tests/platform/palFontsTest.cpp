/*
 * Builds a font catalogue from a folder of good and damaged files, then checks that a font wrapped
 * by palFontEmbed comes back whole from palFontUnwrap, whose header checks are tried on hand-made
 * bytes.
 */
#include "platform/palFonts.h"

#include <gtest/gtest.h>

#include "common/cmnOwnership.h"
#include "platform/palHost.h"
#include "support/basic/testFolders.h"

namespace {

TEST(palFonts, ListsAFamilyFromTheHostsFoldersAndHandsOutItsFiles) {
    const auto face = [](const std::string& style) {
        return testText(testReadFile("/usr/share/fonts/truetype/liberation/LiberationSerif-" + style + ".ttf"));
    };
    const testFolder folder;
    folder.write("a/b/1.ttf", face("BoldItalic"));
    folder.write("2", face("Regular"));
    // The first 400 bytes of a font; like the empty file, it must be passed over without spoiling
    // the rest of the list.
    folder.write("cut.ttf", face("Bold").substr(0, 400));
    folder.write("empty.ttf", "");
    const char* const folders[] = {"/no/such/folder", folder.path().c_str(), nullptr};
    palHostSet({.fontFolders = folders});
    // Runs on a failed ASSERT too, so later tests do not see these folders.
    const cmnScopeExit restore([] { palHostSet({}); });

    palFontCatalog catalog;
    EXPECT_TRUE(catalog.faces(u"Liberation Sans").empty());
    const auto faces = catalog.faces(u"LIBERATION serif");
    ASSERT_EQ(faces.size(), 2u);
    EXPECT_EQ(std::tuple(faces[0]->weight, faces[0]->italic, faces[1]->weight, faces[1]->italic),
              std::tuple(400, false, 700, true));
    // Compared inside EXPECT_TRUE so that a failure does not print two whole fonts.
    EXPECT_TRUE(testText(palFontUnwrap(palFontEmbed(*faces[0]))) == face("Regular"));
}

TEST(palFonts, UnwrappingChecksTheHeader) {
    const auto unwrapped = [](uint8_t eotSize, uint8_t fontSize, uint8_t highFlags) {
        return testText(
            palFontUnwrap({eotSize, 0, 0, 0, fontSize, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, highFlags, 'a', 'b', 'c', 'd'}));
    };
    // The font is the last fontSize bytes before eotSize: 19 - 2 = 17, so bytes 17 and 18, "bc".
    // The flag in the next call XORs them with 0x50, turning 'c' (0x63) into '3' (0x33).
    EXPECT_EQ(unwrapped(19, 2, 0), "bc");
    EXPECT_EQ(unwrapped(20, 2, 0x10), "34");
    EXPECT_EQ(unwrapped(20, 21, 0), "");
    EXPECT_EQ(unwrapped(21, 2, 0), "");
}

}  // namespace
