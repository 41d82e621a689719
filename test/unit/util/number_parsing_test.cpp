/*
 * Checks how text becomes numbers in strict, lenient, scaled and unit-bearing forms. The strict
 * parsers refuse text that isn't wholly a number in range, by nullopt or by false, and a false
 * leaves the caller's variable untouched. ParseLenientInteger has no way to refuse and answers
 * with what it could read.
 */
#include "util/number_parsing.h"

#include <gtest/gtest.h>

#include <climits>

namespace {

TEST(NumberParsing, StrictIntegersAreDigitsWithinRange)
{
    EXPECT_EQ(ParseIntegral<uint8_t>("255"), 255);
    // Leading zeros do not count towards the range.
    EXPECT_EQ(ParseIntegral<uint8_t>("0000255"), 255);
    EXPECT_EQ(ParseIntegral<int64_t>("-9223372036854775808"), INT64_MIN);
    EXPECT_EQ(ParseIntegral<int64_t>("-0"), 0);
    for (const char* text : {"256", "", "+1", "-1", " 1", "1 ", "1a"}) {
        EXPECT_EQ(ParseIntegral<uint8_t>(text), std::nullopt) << text;
    }
    for (const char* text : {"9223372036854775808", "-", "--1"}) {
        EXPECT_EQ(ParseIntegral<int64_t>(text), std::nullopt) << text;
    }
}

TEST(NumberParsing, DecimalsTakeOnePlus)
{
    uint32_t value = 9;
    for (const char* text : {"+-7", "++7", "+", "-7", "4294967296"}) {
        EXPECT_FALSE(ParseDecimalU32(text, &value)) << text;
        EXPECT_EQ(value, 9u);
    }
    EXPECT_TRUE(ParseDecimalU32("+7", &value));
    EXPECT_EQ(value, 7u);
    // Without a place for the result the text is only checked.
    EXPECT_TRUE(ParseDecimalI32("-2147483648", nullptr));
    EXPECT_FALSE(ParseDecimalI32("2147483648", nullptr));
}

TEST(NumberParsing, LenientIntegersAlwaysGiveANumber)
{
    // Blanks before the number are passed over and reading stops at the first character that
    // doesn't belong to it. Beyond the range the nearest limit is given, and without digits 0.
    const struct {
        const char* text;
        int32_t value;
    } cases[]{{"  12abc ", 12},
              {"+5", 5},
              {"+-5", 0},
              {"abc", 0},
              {"99999999999", INT32_MAX},
              {"-99999999999x", INT32_MIN},
              {"", 0},
              {"-", 0},
              {"- 5", 0}};
    for (const auto& [text, value] : cases) EXPECT_EQ(ParseLenientInteger<int32_t>(text), value) << text;
}

TEST(NumberParsing, ScaledDecimalsAreExact)
{
    // With eight decimals 1 becomes 100,000,000. A ninth decimal is taken if it is zero:
    // 0.000000010 gives 1, while 0.000000001 is refused below.
    const struct {
        const char* text;
        int64_t value;
    } cases[]{{"1", 100'000'000},
              {"0.00000001", 1},
              {"1e-8", 1},
              {"0.000000010", 1},
              {"-0", 0},
              {"-1.5", -150'000'000},
              {"1E+2", 10'000'000'000},
              {"0.10", 10'000'000},
              {"9999999999.99999999", 999'999'999'999'999'999}};
    for (const auto& [text, expected] : cases) {
        int64_t value = -9;
        EXPECT_TRUE(ParseScaledDecimal(text, 8, &value)) << text;
        EXPECT_EQ(value, expected) << text;
    }
    // The scaled value must stay below 10^18: 1e10 would be 10^10 times 10^8, exactly that limit.
    for (const char* text : {"", "-", "0.000000001", "01", "1.", ".5", "+1", "1e", "1e+", " 1", "1 ", "1e10",
                             "10000000000", "10000000000.00000001", "1e9999999999999999999999"}) {
        int64_t value = -9;
        EXPECT_FALSE(ParseScaledDecimal(text, 8, &value)) << text;
        EXPECT_EQ(value, -9);
    }
}

TEST(NumberParsing, SizesHaveUnits)
{
    EXPECT_EQ(ParseSizeWithUnit("1k", 1), 1'000u);
    EXPECT_EQ(ParseSizeWithUnit("1K", 1), 1'024u);
    EXPECT_EQ(ParseSizeWithUnit("16T", 1), 17'592'186'044'416u);
    // The second argument multiplies a number that has no unit of its own.
    EXPECT_EQ(ParseSizeWithUnit("5", 1 << 20), 5u << 20);
    EXPECT_EQ(ParseSizeWithUnit("18446744073709551615", 1), UINT64_MAX);
    // 16777216T is 2^24 times 2^40, one more than 64 bits can hold.
    for (const char* text : {"", "M", "1b", "5 M", "+5M", "16777216T"}) {
        EXPECT_EQ(ParseSizeWithUnit(text, 1), std::nullopt) << text;
    }
}

} // namespace
