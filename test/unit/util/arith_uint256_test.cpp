#include "util/arith_uint256.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>

namespace {

const arith_uint256 MAXIMUM = ~arith_uint256{};

TEST(ArithUint256, ResultsAreCutToTheirWidth)
{
    const arith_uint256 top = arith_uint256{1} << 255;
    const arith_uint256 half = arith_uint256{1} << 128;
    EXPECT_EQ(MAXIMUM + 1, 0);
    EXPECT_EQ(arith_uint256{0} - 1, MAXIMUM);
    EXPECT_EQ(top * 2, 0);
    EXPECT_EQ(half * half, 0);
    EXPECT_EQ(arith_uint256{1} << 256, 0);
    EXPECT_EQ(top >> 255, 1);
    EXPECT_EQ(top >> 256, 0);

    arith_uint256 number = MAXIMUM;
    EXPECT_EQ(number++, MAXIMUM);
    EXPECT_EQ(number--, 0);
    EXPECT_EQ(number, MAXIMUM);
    number = 0;
    number ^= ~uint64_t{0};
    EXPECT_EQ(number, (arith_uint256{1} << 64) - 1);
}

TEST(ArithUint256, QuotientAndProductAgree)
{
    std::mt19937_64 random{7};
    const auto draw = [&](unsigned bits) {
        arith_uint256 number;
        for (int i = 0; i < 4; ++i) number = (number << 64) + random();
        return number >> (256 - bits);
    };
    for (unsigned bits = 1; bits <= 256; bits += 5) {
        const arith_uint256 number = draw(256);
        const arith_uint256 divisor = draw(bits) + (arith_uint256{1} << (bits - 1));
        if (divisor == 0) continue;
        const arith_uint256 quotient = number / divisor;
        const arith_uint256 rest = number - quotient * divisor;
        EXPECT_LT(rest, divisor) << bits;
        EXPECT_LE(quotient.BitLength() + divisor.BitLength(), 257U);
    }
    EXPECT_EQ(arith_uint256{7} / 2, 3);
    EXPECT_EQ(arith_uint256{5} / 7, 0);
    EXPECT_THROW(MAXIMUM / 0, uint_error);
}

TEST(ArithUint256, BitLengthTextAndDouble)
{
    EXPECT_EQ(arith_uint256{}.BitLength(), 0U);
    EXPECT_EQ(arith_uint256{1}.BitLength(), 1U);
    EXPECT_EQ((arith_uint256{1} << 32).BitLength(), 33U);
    EXPECT_EQ(MAXIMUM.BitLength(), 256U);
    EXPECT_EQ(arith_uint256{1}.GetHex(), std::string(63, '0') + "1");
    EXPECT_EQ((arith_uint256{3} << 200).ToDouble(), std::ldexp(3, 200));
    EXPECT_EQ(ToArith256(FromArith256(arith_uint256{0x123456789ABCDEF0} << 77)),
              arith_uint256{0x123456789ABCDEF0} << 77);
}

TEST(ArithUint256, CompactFormOfTargets)
{
    const struct {
        uint32_t compact;
        arith_uint256 value;
        bool negative;
        bool overflow;
        uint32_t encoded;
    } cases[] = {
        {0x1D00FFFF, arith_uint256{0xFFFF} << 208, false, false, 0x1D00FFFF},
        {0x04923456, arith_uint256{0x12345600}, true, false, 0x04123456},
        {0x04800000, 0, false, false, 0},
        {0x02008000, 0x80, false, false, 0x02008000},
        {0x01123456, 0x12, false, false, 0x01120000},
        {0x22000001, arith_uint256{1} << 248, false, false, 0x20010000},
        {0x23000001, 0, false, true, 0},
        {0x22000100, 0, false, true, 0},
        {0x21010000, 0, false, true, 0},
    };
    for (const auto& [compact, value, negative, overflow, encoded] : cases) {
        bool is_negative = !negative;
        bool is_overflow = !overflow;
        const arith_uint256 decoded = arith_uint256{}.DecodeCompact(compact, &is_negative, &is_overflow);
        EXPECT_EQ(decoded, value) << std::hex << compact;
        EXPECT_EQ(is_negative, negative) << std::hex << compact;
        EXPECT_EQ(is_overflow, overflow) << std::hex << compact;
        EXPECT_EQ(decoded.EncodeCompact(), encoded) << std::hex << compact;
    }
    EXPECT_EQ(arith_uint256{0x12345600}.EncodeCompact(true), 0x04923456U);
}

} // namespace
