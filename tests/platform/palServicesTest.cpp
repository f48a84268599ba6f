/*
 * Checks the small services the driver rests on, mostly with tables of inputs and expected
 * answers: text conversion, settings looked up for a printer and a user, resources, logging,
 * rounding, events and library loading. The host settings and the trace level outlive a single
 * call, so the log test depends on the order of its lines.
 */
#include <gtest/gtest.h>

#include "platform/drvEnvironment.h"
#include "platform/palHost.h"
#include "platform/palLibrary.h"
#include "platform/palLog.h"
#include "platform/palResource.h"
#include "platform/palSystem.h"
#include "platform/palText.h"
#include "platform/palThread.h"
#include "support/basic/testFolders.h"

namespace {

TEST(palText, Base64FollowsRfc4648) {
    const std::u16string_view vectors[] = {u"", u"Zg==", u"Zm8=", u"Zm9v", u"Zm9vYg==", u"Zm9vYmE=", u"Zm9vYmFy"};
    // The index is also the number of input bytes: entry 4 encodes "foob" as Zm9vYg==.
    for (size_t length = 0; length < std::size(vectors); ++length) {
        const std::vector<uint8_t> bytes = testBytes(std::string_view("foobar").substr(0, length));
        EXPECT_EQ(palBase64Encode(bytes), vectors[length]);
        EXPECT_EQ(palBase64Decode(vectors[length]), bytes);
    }
    EXPECT_EQ(testText(palBase64Decode(u" Zm9\r\nvYg= =\n")), "foob");
    // One character carries six bits, too few for a byte.
    EXPECT_TRUE(palBase64Decode(u"Z==").empty());
}

TEST(palText, MalformedTextIsTolerated) {
    // A stray continuation byte, a byte that UTF-8 never uses and a sequence cut short are
    // dropped. The literal is split because "\xFFb" would read the b as another hex digit.
    EXPECT_EQ(palToUtf16("a\x80\xFF"
                         "b\xE2\x82"),
              u"ab");
    EXPECT_EQ(palToUtf8(std::u16string{0xD800, u'a', 0xDC00, 0xD800}), "\uFFFDa\uFFFD\uFFFD");
}

TEST(drvEnvironment, FileLocate) {
    const struct {
        const char16_t *printerValue, *userValue;
        const char16_t* expected;
    } cases[] = {
        {nullptr, nullptr, u"/drv/my.cfg.xml.bak"},
        {u"/etc/mine.xml", nullptr, u"/etc/mine.xml"},
        {u"OTHER.xml", nullptr, u"C:\\drv\\other.XML"},
        {u"unknown.xml", nullptr, u"/drv/my.cfg.xml.bak"},
        {u"/etc/mine.xml", u"/home/u.xml", u"/etc/mine.xml"},
        {nullptr, u"..\\u.xml", u"/drv/my.cfg.xml.bak"},
        {u"/etc/mine.xml", u"other.xml", u"C:\\drv\\other.XML"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        palPrinter printer{.dependentFiles = {u"C:\\drv\\other.XML", u"/drv/my.cfg.xml.bak", u"/drv/CFG.XML"}};
        palToken token{.registry = {{u"Software\\Driver", {}}}};
        // The printer's EPD value names the key in the user's registry, again without regard to
        // case.
        printer.data.setString(u"EPD", u"software\\driver");
        if (c.printerValue) {
            printer.data.setString(u"CFGCONFIG", c.printerValue);
        }
        if (c.userValue) {
            token.registry[0].second.setString(u"cfgConfig", c.userValue);
        }
        EXPECT_EQ(drvFileLocate(&printer, &token, u"cfgConfig", u"CFG.XML"), c.expected);
    }
    const palPrinter bare;
    EXPECT_FALSE(drvFileLocate(&bare, nullptr, u"Ocm", u"O.DLL"));
    EXPECT_FALSE(drvFileLocate(nullptr, nullptr, u"Ocm", u"O.DLL"));
}

TEST(drvEnvironment, AnEmptyKeyNameIsAbsentAndTextsNeedNoTerminator) {
    palPrinter printer;
    palToken token{.registry = {{u"", {}}}};
    token.registry[0].second.setU32(u"Memory", 1);
    // An empty EPD must not match the registry key whose name is empty, so Memory comes from the
    // printer, 2, and not from the user, 1.
    printer.data.set(u"EPD", {});
    printer.data.setU32(u"Memory", 2);
    // Five bytes make two UTF-16 characters; the odd last byte is dropped.
    printer.data.set(u"Name", std::vector<uint8_t>{'a', 0, 'b', 0, 'c'});
    EXPECT_EQ(drvU32Get(&printer, &token, u"Memory"), 2u);
    EXPECT_EQ(drvStringGet(&printer, &token, u"Name"), u"ab");
    EXPECT_FALSE(drvU32Get(&printer, &token, u"Name"));
}

TEST(palResource, FindsByNameQuotedNameAndNumber) {
    // The quotes in the table are not part of the name when it is looked up, and the empty entry
    // ends the table. The sizes 1 and 2 tell which entry was found.
    const VnxResource_t table[] = {{"Screens", "\"Fine\"", "a", 1}, {"Screens", VNX_RESOURCE_ID(7), "bb", 2}, {}};
    std::span<const uint8_t> bytes;
    ASSERT_EQ(palResourceLoad(table, u"SCREENS", u"fine", bytes), kPalOk);
    EXPECT_EQ(bytes.size(), 1u);
    ASSERT_EQ(palResourceLoadA(table, "Screens", VNX_RESOURCE_ID(7), bytes), kPalOk);
    EXPECT_EQ(bytes.size(), 2u);
    EXPECT_EQ(palResourceLoadA(table, "Screens", VNX_RESOURCE_ID(8), bytes), kPalResourceNotFound);
    EXPECT_EQ(palResourceLoadA(kPalThisModule, "Screens", "fine", bytes), kPalResourceNotFound);
}

TEST(palLog, PathAndTraceLevel) {
    palHostSet({.outputDir = "D:\\logs\\"});
    EXPECT_EQ(palLog("ignored", "xps.txt").path(), "D:\\logs\\xps.txt");
    palHostSet({});
    palLog log(nullptr, "xps.txt");
    EXPECT_EQ(log.path(), "C:\\Temp//xps.txt");

    // Without a log in scope the level 9 is not kept, so the next call still reports 0 as the
    // level before it. With the scope in place, 3 is remembered.
    EXPECT_EQ(palLogTraceLevelSet(9), 0u);
    const palLog::Scope scope(log);
    EXPECT_EQ(palLogTraceLevelSet(3), 0u);
    EXPECT_EQ(palLogTraceLevelSet(4), 3u);
}

TEST(palSystem, MulDivRoundsHalvesAwayFromZero) {
    // 5 / 2 is 2.5 and becomes 3; with -2 it becomes -3. The product is formed in more than 32
    // bits, and -1 reports a result that does not fit or a division by zero.
    EXPECT_EQ(palMulDiv(5, 1, 2), 3);
    EXPECT_EQ(palMulDiv(5, 1, -2), -3);
    EXPECT_EQ(palMulDiv(INT32_MAX, 1000, 1000), INT32_MAX);
    EXPECT_EQ(palMulDiv(INT32_MAX, 2, 1), -1);
    EXPECT_EQ(palMulDiv(1, 1, 0), -1);
}

TEST(palEvent, OnlyAnAutomaticEventClearsItself) {
    for (const auto reset : {palEvent::Reset::Manual, palEvent::Reset::Automatic}) {
        palEvent event(reset, false);
        const palThread setter([&] { event.set(); });
        event.wait();
        // A wait of no length tells whether the event is still set after wait() has returned.
        EXPECT_EQ(event.waitFor({}), reset == palEvent::Reset::Manual);
    }
}

TEST(palLibrary, SaysWhyItCouldNotLoad) {
    palLibrary library;
    EXPECT_EQ(library.load(u"/nowhere/module.so"), kPalModuleNotFound);
    EXPECT_NE(library.errorText().find("module.so"), std::string::npos);
    // malloc exists in the program itself, so a lookup that ignored the failed load would find it.
    EXPECT_EQ(library.entry<void()>("malloc"), nullptr);
}

}  // namespace
