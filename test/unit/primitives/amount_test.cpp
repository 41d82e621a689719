/*
 * Pins how coin amounts are read from text and written back, with eight decimals to a coin.
 */
#include "primitives/amount.h"

#include <gtest/gtest.h>

#include <limits>
#include <string>

namespace {

TEST(Amount, ParsesWholeCoinsWithDecimals)
{
    const struct {
        std::string text;
        std::optional<CAmount> amount;
    } cases[] = {
        {"0.00000001", 1},
        {" 1.5\t", 150'000'000},
        {"5.", 500'000'000},
        {".5", 50'000'000},
        {"231000000", MAX_MONEY_AMOUNT},
        {"231000000.00000001", {}},
        {"0.000000001", {}},
        {"12345678901", {}},
        {"00000000001", {}},
        {"-1", {}},
        {"1,5", {}},
        {"1e3", {}},
        {"1 .5", {}},
        {"1.5.5", {}},
        {" ", {}},
        {std::string("1\0", 2), {}},
    };
    // Blanks are cut off at the ends only. Eleven digits are refused even when ten are leading
    // zeros, and the last row holds a zero byte that the explicit string length keeps.
    for (const auto& [text, amount] : cases) EXPECT_EQ(ParseCoinAmount(text), amount) << text;
}

TEST(Amount, ShowsAtLeastTwoDecimals)
{
    const struct {
        CAmount amount;
        std::string text;
    } cases[] = {
        {0, "0.00"},
        {100'000'000, "1.00"},
        {10'000'000, "0.10"},
        {100'000, "0.001"},
        {1, "0.00000001"},
        {-1, "-0.00000001"},
        {123'456'789, "1.23456789"},
        {std::numeric_limits<CAmount>::min(), "-92233720368.54775808"},
    };
    // Zeros at the end go until two decimals remain. The smallest amount has no positive
    // counterpart in 64 bits, so plain negation would overflow.
    for (const auto& [amount, text] : cases) EXPECT_EQ(FormatCoinAmount(amount), text);
}

} // namespace
