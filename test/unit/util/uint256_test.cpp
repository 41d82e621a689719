/*
 * Checks how 256-bit numbers are read from hexadecimal text and shown again, by a lenient parser,
 * a strict one and one for text that users type. The bytes are kept lowest first, so the last two
 * digits of a text make byte 0.
 */
#include "util/uint256.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace {

uint256 WithByte(size_t position, unsigned char value)
{
    uint256 result;
    result.data()[position] = value;
    return result;
}

TEST(Uint256, LenientParserReadsTheNumberThatTheTextBeginsWith)
{
    uint256 abc = WithByte(0, 0xBC);
    abc.data()[1] = 0x0A;
    // Digits count from the right: "abc" gives 0xBC and then 0x0A. The last text has 66 digits, of
    // which the leading "ff" no longer fits and drops out.
    const struct {
        std::string text;
        uint256 value;
    } cases[] = {
        {"  0x1a \n", WithByte(0, 0x1A)},
        {"abc", abc},
        {"", {}},
        {"0x", {}},
        {"   ", {}},
        {"zz12", {}},
        {"12zz34", WithByte(0, 0x12)},
        {"0X12", {}},
        {"x5", {}},
        {"ff" + std::string(62, '0') + "07", WithByte(0, 7)},
    };
    for (const auto& [text, expected] : cases) {
        // A value that is not zero shows that old bytes are cleared even when the text has no
        // digits.
        uint256 value = WithByte(5, 1);
        value.SetHexLenient(text);
        EXPECT_EQ(value, expected) << '"' << text << '"';
    }
}

TEST(Uint256, StrictParserTakesExactlyAllDigits)
{
    const std::string digits = "00112233445566778899aabbccddeeffFFEEDDCCBBAA99887766554433221100";
    const auto value = ParseUint256Hex(digits);
    ASSERT_TRUE(value);
    EXPECT_EQ(value->data()[0], 0x00);
    EXPECT_EQ(value->data()[1], 0x11);
    EXPECT_EQ(value->GetHex(), "00112233445566778899aabbccddeeffffeeddccbbaa99887766554433221100");

    for (const std::string& text :
         {digits.substr(1), digits + "0", "0x" + digits.substr(2), " " + digits.substr(1)}) {
        EXPECT_FALSE(ParseUint256Hex(text)) << text;
    }
}

TEST(Uint256, UserTextMayBeShortAndHaveAPrefix)
{
    EXPECT_EQ(ParseUint256UserHex("0x1f"), WithByte(0, 0x1F));
    EXPECT_EQ(ParseUint256UserHex("0x"), uint256{});
    // The prefix does not count towards the 64 digits that are allowed.
    EXPECT_EQ(ParseUint256UserHex("0x" + std::string(64, '0')), uint256{});
    for (const std::string& text : {std::string(65, '0'), std::string{"0X1f"}, std::string{" 1f"}}) {
        EXPECT_FALSE(ParseUint256UserHex(text)) << text;
    }
}

TEST(Uint256, TextsShowTheNumberAndOrderFollowsTheBytes)
{
    Blob160 blob;
    blob.data()[19] = 0xAB;
    EXPECT_EQ(blob.GetHex(), "ab" + std::string(38, '0'));

    constexpr uint256 one{"0000000000000000000000000000000000000000000000000000000000000001"};
    EXPECT_EQ(one, WithByte(0, 1));
    // Comparison begins at byte 0, where 1 beats 0, although byte 31 weighs more in the number.
    EXPECT_GT(one, WithByte(31, 1));
}

} // namespace
