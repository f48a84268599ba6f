/*
 * Checks number parsing at exact values and at the limits of the types, and the step count derived
 * from a granularity and a resolution. The parsers take the text by reference and move it past
 * what they read, so the tests also check what is left for the caller.
 */
#include <gtest/gtest.h>

#include "xaml/markup/xamlAttribute.h"
#include "xaml/passes/xamlStOptimize.h"

TEST(xamlNumber, FloatsAndWhatTheyLeave) {
    const struct {
        cmnStringView text;
        float value;
        cmnStringView rest = u"";
    } cases[] = {
        {u"+3", 3},
        {u"-.5", -0.5f},
        {u"00000000000012", 12},
        {u"1.", 1, u"."},
        {u"1.5.25", 1.5f, u".25"},
        {u"2e", 2, u"e"},
        {u"1e9", 1e9f},
        {u"1E10", 1e10f},
        {u"25e-1", 25 * (1 / 10.0f)},
        {u"1e-4000000000", 0},
        {u"7.1234567891,", 7 + 123456789 / 1e9f, u","},
        {u"0.0000000001", 1e-10f},
        {u"4294967296", 4294967296.0f},
        {u"0x10", 0, u"x10"},
        {u"1e39", FLT_MAX},
        {u"-1e400", -FLT_MAX},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(cmnNarrow(c.text));
        cmnStringView text = c.text;
        // The value starts at -1 so that an expected 0 must have been written.
        float value = -1;
        ASSERT_TRUE(xamlAttribute_t::_ParseFloat(text, value));
        EXPECT_EQ(value, c.value);
        EXPECT_EQ(text, c.rest);
    }
    for (cmnStringView text : {u"", u".", u"-", u"+-1", u"e5", u"inf", u"-inf", u"nan", u"1e400"}) {
        float value;
        EXPECT_FALSE(xamlAttribute_t::_ParseFloat(text, value)) << cmnNarrow(text);
    }
}

TEST(xamlNumber, IntegersKeepToTheirRange) {
    const auto parse = [](cmnStringView text) {
        int32_t value;
        return xamlAttribute_t::_ParseInt(text, value) ? std::optional(value) : std::nullopt;
    };
    EXPECT_EQ(parse(u"-2147483648"), INT32_MIN);
    EXPECT_EQ(parse(u"+0002147483647"), INT32_MAX);
    EXPECT_EQ(parse(u"2147483648"), std::nullopt);
    // This is 2 to the power of 64 plus 1, which a 64-bit sum would wrap to 1.
    EXPECT_EQ(parse(u"18446744073709551617"), std::nullopt);
}

TEST(xamlNumber, BoxCornersAreExactSums) {
    const auto parse = [](cmnStringView text) {
        cmnRectF_t box;
        bool negative = true;
        EXPECT_TRUE(xamlAttribute_t::_ParseBox(text, box, negative) && !negative && text.empty());
        return box;
    };
    // Added as floats, these edges would miss those of the neighbouring box.
    ASSERT_NE(0.1f + 0.6f, 0.7f);
    // The text gives x, y, width and height, while the result holds edges: 0.1 + 0.6 must round
    // once, to 0.7.
    EXPECT_EQ(parse(u"0.1 , 1e2,0.6,25e-1"), (cmnRectF_t{0.1f, 100, 0.7f, 102.5f}));
    EXPECT_EQ(parse(u"0.0,-1.5,2,1"), (cmnRectF_t{0, -1.5f, 2, -0.5f}));
    // The sum of 6e38 exceeds the float range and is held at the largest float.
    EXPECT_EQ(parse(u"3e38,0,3e38,1").right, FLT_MAX);
    EXPECT_FLOAT_EQ(parse(u"4000000000.000000001e8,0,0.000000001,1").right, 4e17f);
}

TEST(xamlNumber, GranularitySteps) {
    const uint32_t cases[][3] = {{0, 600, 1}, {5, 0, 1}, {50, 600, 30}, {51, 600, 36}, {96, 600, 360}, {999, 50, 96}};
    // Zero for the granularity or the resolution gives one step.
    for (const auto& [granularity, dpi, steps] : cases) {
        EXPECT_EQ(xamlStepsForGranularity(granularity, dpi), steps) << granularity;
    }
}
