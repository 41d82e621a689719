/*
 * Checks the helpers that turn bytes into hex, base64 and base32 text and back, those that read
 * and write integers in a given byte order, and the wiping of memory. The text tests go both ways:
 * what an encoder writes must decode to the same bytes, and malformed text must be refused.
 * BytesToHex also serves the last two tests, to show a buffer as text.
 */
#include "util/base64.h"
#include "util/byte_order.h"
#include "util/cleanse.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <numeric>

namespace {

using Bytes = std::vector<unsigned char>;

Bytes BytesOf(std::string_view text) { return {text.begin(), text.end()}; }

TEST(Hex, EveryByteComesBack)
{
    Bytes all(256);
    std::iota(all.begin(), all.end(), 0);
    const std::string text{BytesToHex(all)};
    // Two digits stand for a byte, so byte 0xab begins at position 342 and its text is followed by
    // that of 0xac.
    EXPECT_EQ(text.substr(2 * 0xab, 4), "abac");
    EXPECT_EQ(ParseHexBytes(text), all);
}

TEST(Hex, OnlyWholeBytesAreTaken)
{
    EXPECT_EQ(TryParseHexBytes(" 00 fF\n"), (Bytes{0x00, 0xff}));
    EXPECT_EQ(TryParseHexBytes("  "), Bytes{});
    for (const char* text : {"0 0", "abc", "zz", "0x00", "\xff\xff"}) {
        // TryParseHexBytes answers bad text with nullopt but blanks with an empty value, while
        // ParseHexBytes answers bad text with no bytes.
        EXPECT_EQ(TryParseHexBytes(text), std::nullopt) << text;
        EXPECT_EQ(ParseHexBytes(text), Bytes{}) << text;
        EXPECT_FALSE(IsHexString(text)) << text;
    }
    EXPECT_TRUE(IsHexString("00fF"));
    EXPECT_FALSE(IsHexString(""));
    EXPECT_FALSE(IsHexString(" 00"));
    EXPECT_EQ(HexDigitValue('\xff'), -1);
    EXPECT_EQ(HexDigitValue('\0'), -1);
}

TEST(Base64, TheVectorsOfTheStandardHoldBothWays)
{
    const struct {
        std::string_view plain;
        std::string_view base64;
        std::string_view base32;
    } vectors[]{
        {"", "", ""},
        {"f", "Zg==", "my======"},
        {"fo", "Zm8=", "mzxq===="},
        {"foo", "Zm9v", "mzxw6==="},
        {"foob", "Zm9vYg==", "mzxw6yq="},
        {"fooba", "Zm9vYmE=", "mzxw6ytb"},
        {"foobar", "Zm9vYmFy", "mzxw6ytboi======"},
    };
    for (const auto& [plain, base64, base32] : vectors) {
        const Bytes bytes{BytesOf(plain)};
        EXPECT_EQ(Base64Encode(bytes), base64);
        EXPECT_EQ(Base64Decode(base64), bytes);
        EXPECT_EQ(Base32Encode(plain), base32);
        EXPECT_EQ(Base32Decode(base32), bytes);
    }
    EXPECT_EQ(Base32Encode("f", false), "my");
    EXPECT_EQ(Base32Decode("MZXW6YQ="), BytesOf("foob"));
}

TEST(Base64, EachByteStringHasOneText)
{
    // In Zh== the last digit is 33, whose low four bits belong to no byte. They must be zero, as
    // in Zg== with 32, or two texts would stand for one byte.
    for (const char* text : {"Zg=", "Zh==", "Zg==Zg==", "Zg==\n", "====", "Zm9-", "Z==="}) {
        EXPECT_EQ(Base64Decode(text), std::nullopt) << text;
    }
    for (const char* text : {"my", "mz======", "mzxw6y==", "m=======", "mzxw6yt1", "========"}) {
        EXPECT_EQ(Base32Decode(text), std::nullopt) << text;
    }
}

TEST(ByteOrder, HighAndLowBytesStandWhereTheNameSays)
{
    unsigned char bytes[9]{};
    // The pointer is one past the start, so the first byte has to stay zero.
    WriteBigEndian64(bytes + 1, 0x0102030405060708);
    EXPECT_EQ(BytesToHex(bytes), "000102030405060708");
    EXPECT_EQ(ReadLittleEndian32(bytes + 1), 0x04030201u);
    EXPECT_EQ(ReadBigEndian32(bytes + 1), 0x01020304u);
    WriteBigEndian16(bytes, 0x1234);
    WriteLittleEndian16(bytes + 2, 0x1234);
    EXPECT_EQ(BytesToHex(std::span{bytes}.first(4)), "12343412");
}

TEST(Cleanse, OnlyTheRangeIsWiped)
{
    unsigned char bytes[]{1, 2, 3, 4};
    CleanseMemory(bytes + 1, 2);
    CleanseMemory(nullptr, 0);
    EXPECT_EQ(BytesToHex(bytes), "01000004");
}

} // namespace
