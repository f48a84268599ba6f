/*
 * Tests how text is built and read back, and how errors are reported. Formatting, appending floats
 * and parsing numbers are checked by exact result, the parsers also by how many characters they
 * consume. The error log tests share throwNumber, which raises one formatted error, and rely on a
 * testErrorLog being active while it lives, so the scope of each log object is part of the test.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "common/cmnNumber.h"
#include "support/basic/testErrorLog.h"

namespace {

TEST(cmnFormat, TakesEachArgumentsRealType) {
    // Too large for 32 bits, so printing it whole through %u as well as %ll shows that the
    // argument's type sets the width, not the specifier.
    const uint64_t big = 5'000'000'000;
    EXPECT_EQ(cmnFormat("ofs: %ll, err: %d", big, -1), "ofs: 5000000000, err: -1");
    EXPECT_EQ(cmnFormat("sz: %t, err: %u", size_t(56), big), "sz: 56, err: 5000000000");
    EXPECT_EQ(cmnFormat("%s %ls %lc%c %i%%", u"wé", "narrow", u'€', 'x', 5), "wé narrow €x 5%");
    EXPECT_EQ(cmnFormat("0x%X %08X %04d|%-3u|%3s", int32_t(0x80004005), 0xABu, -7, 1, "a"),
              "0x80004005 000000AB -007|1  |  a");
    EXPECT_EQ(cmnFormat("%.4f %g %.4g %f", 1.5f, 3e9, 0.123456, 2.0), "1.5000 3e+09 0.1235 2.000000");
    EXPECT_EQ(cmnFormatW(u"/%s_%u.%s", u"Pagé", 2, "fpage"), u"/Pagé_2.fpage");
    // A null string prints as (null), the second %s has no argument and prints nothing, and the
    // lone % at the end is dropped.
    EXPECT_EQ(cmnFormat("%s and %s%", static_cast<const char*>(nullptr)), "(null) and ");
}

TEST(cmnString, AppendFloat) {
    const std::pair<float, const char*> cases[] = {
        {0, "0"},         {100, "100"},    {-2.25f, "-2.25"},
        {0.1f, "0.1"},    {1.05f, "1.05"}, {0.9999999f, "1"},
        {5e-7f, "5e-07"}, {3e9f, "3e+09"}, {-2147483648.0f, "-2147483648"},
        {NAN, "nan"},
    };
    for (const auto& [value, expected] : cases) {
        cmnString text;
        cmnAppendFloat(text, value);
        EXPECT_EQ(palToUtf8(text), expected);
    }
}

TEST(cmnNumber, IntegersHave32Bits) {
    const struct {
        cmnStringView text;
        int base;
        uint32_t asUnsigned;
        int32_t asSigned;
        // Counts the characters consumed, with leading space and sign: " +12px" gives 4. "0x"
        // gives 1, since only its zero is a number, and octal "0178" stops before the 8 with 017 =
        // 15.
        size_t length;
    } cases[] = {
        {u" +12px", 10, 12, 12, 4},
        {u"-1", 10, UINT32_MAX, -1, 2},
        {u"4294967294", 10, UINT32_MAX - 1, INT32_MAX, 10},
        {u"-99999999999999999999999", 10, UINT32_MAX, INT32_MIN, 24},
        {u"0x1F", 0, 31, 31, 4},
        {u"0x", 16, 0, 0, 1},
        {u"0178", 0, 15, 15, 3},
        {u" -", 10, 0, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(palToUtf8(c.text));
        EXPECT_EQ(cmnParseU32(c.text, c.base).value, c.asUnsigned);
        EXPECT_EQ(cmnParseI32(c.text, c.base).value, c.asSigned);
        EXPECT_EQ(cmnParseI32(c.text, c.base).length, c.length);
    }
}

TEST(cmnNumber, RealsAreDecimalOnly) {
    const struct {
        cmnStringView text;
        double value;
        size_t length;
    } cases[] = {
        {u" -1.5e+2,", -150, 8},   {u".5.5", 0.5, 2},    {u"1e", 1, 1},
        {u"0x10", 0, 1},           {u"inf", 0, 0},       {u"+-1", 0, 0},
        {u"-1e400", -INFINITY, 6}, {u"1000e-400", 0, 9}, {u"0.001e400", INFINITY, 9},
    };
    // Exponent and digits are judged together: 1000e-400 is 1e-397 and underflows to 0, while
    // 0.001e400 is 1e397 and becomes infinite. Both are still consumed whole.
    for (const auto& c : cases) {
        EXPECT_EQ(cmnParseDouble(c.text).value, c.value) << palToUtf8(c.text);
        EXPECT_EQ(cmnParseDouble(c.text).length, c.length) << palToUtf8(c.text);
    }
}

void throwNumber(int number) { cmnErrorLog::Throw(cmnErrorCategory::Zip, cmnErrorCode::Io, "a::b", "no. %d", number); }

TEST(cmnErrorLog, KeepsTheFirstEventsAndThrowsForAll) {
    testErrorLog log;
    for (int i = 0; i < 20; ++i) {
        EXPECT_THAT([&] { throwNumber(i); },
                    testing::ThrowsMessage<cmnException>(testing::StrEq(cmnFormat("a::b: no. %d", i))));
    }
    // Events 0 to 15 are kept and 16 to 19 dropped, yet the dropped ones must still throw with
    // their own text.
    ASSERT_EQ(log.events().size(), 16u);
    EXPECT_EQ(log.events().back().message, "no. 15");
}

TEST(cmnErrorLog, RecordsACaughtExceptionOnce) {
    testErrorLog log;
    try {
        throwNumber(1);
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Filter, "c::d", exception);
    }
    // This exception never went through Throw, so it is recorded here; the one caught above was
    // logged when thrown and adds no second line.
    cmnErrorLog::RecordCaught(cmnErrorCategory::Filter, "c::d", cmnException("e::f", "bad"));
    EXPECT_EQ(log.text(), "a::b: no. 1\nc::d: Exception - e::f: bad\n");
}

TEST(cmnErrorLog, ADeadLogIsNeverReached) {
    auto outer = std::make_unique<testErrorLog>();
    { const testErrorLog inner; }
    EXPECT_EQ(cmnErrorLog::Active(), outer.get());
    {
        const testErrorLog inner;
        // Ends the logs out of nesting order. When inner goes too, it must not make the destroyed
        // outer log active again.
        outer.reset();
    }
    EXPECT_THAT([] { throwNumber(1); },
                testing::ThrowsMessage<cmnException>(testing::EndsWith("No active log to add event to")));
}

}  // namespace
