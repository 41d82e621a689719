/*
 * Checks Base58 in both directions against fixed pairs of hex and text, then the variant that
 * carries a checksum. The two decoders treat their output differently on failure: Base58Decode
 * leaves the old bytes when it meets a bad character, while Base58CheckDecode empties them. The
 * tests fill the output beforehand so that either behaviour shows.
 */
#include "address/base58.h"

#include "util/hex.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

using Bytes = std::vector<unsigned char>;

TEST(Base58, BytesAndTextsBelongTogether)
{
    const std::vector<std::pair<std::string, std::string>> cases{
        {"", ""},
        {"61", "2g"},
        {"626262", "a3gV"},
        {"516b6fcd0f", "ABnLTmg"},
        {"000000", "111"},
        {"0001", "12"},
        {"00010966776006953d5567439e5e39f86a0d273beed61967f6", "16UwLL9Risc3QfPqBUvKofHmBQ7wMtjvM"},
        {"0100000000", "7YXq9H"},
        {"ffffffffffffffffffffffffff", "NKioeUVktgzXLJ1B3t"},
        {"000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f202122232425262728292a2b2c2d2e2f303"
         "132333435363738393a3b3c3d3e3f404142434445464748494a4b4c4d4e4f505152",
         "1DQks7uxhJnakSEhWUgyY3nqPEGxMvnj8HDfX94WdCtrVi7vUxrx17JsuBFLaG6fwG2RErDM2rFtXbSfUi2EhesijguEKsRtBBc"
         "AaXDiRMCG9mA9"},
    };
    for (const auto& [hex, text] : cases) {
        EXPECT_EQ(Base58Encode(ParseHexBytes(hex)), text);
        Bytes decoded;
        ASSERT_TRUE(Base58Decode(text, decoded, 100)) << text;
        EXPECT_EQ(BytesToHex(decoded), hex);
    }
}

TEST(Base58, OnlyBlanksAroundTheTextAreForgiven)
{
    Bytes bytes{9};
    EXPECT_TRUE(Base58Decode(" \t\n1\v\f\r ", bytes, 1));
    EXPECT_EQ(bytes, Bytes{0});
    using namespace std::string_view_literals;
    // The sv suffix keeps the full length of each literal, so a zero byte in the text reaches the
    // decoder instead of ending the text.
    for (const std::string_view text : {"1 1"sv, "0"sv, "O"sv, "I"sv, "l"sv, "\x80"sv, "1\0"sv, "\0"sv}) {
        EXPECT_FALSE(Base58Decode(text, bytes, 10)) << text;
        EXPECT_EQ(bytes, Bytes{0});
    }
}

TEST(Base58, TheLimitCountsEveryByte)
{
    Bytes bytes;
    EXPECT_FALSE(Base58Decode("1", bytes, 0));
    // A leading '1' stands for a zero byte and counts like any other: "12" is 00 01 and needs a
    // limit of 2.
    EXPECT_FALSE(Base58Decode("12", bytes, 1));
    EXPECT_TRUE(Base58Decode("12", bytes, 2));
    EXPECT_FALSE(Base58Decode(std::string(1000, 'z'), bytes, 20));
}

TEST(Base58, TheChecksumGuardsThePayload)
{
    const Bytes payload = ParseHexBytes("00751e76e8199196d454941c45d1b3a323f1433bd6");
    const std::string text = Base58CheckEncode(payload);
    EXPECT_EQ(text, "1BgGZ9tcN4rm9KBzDn7KprQz87SZ26SAMH");
    Bytes decoded;
    // The greatest int as limit must not overflow when room for the checksum is added to it.
    EXPECT_TRUE(Base58CheckDecode(text, decoded, std::numeric_limits<int>::max()));
    EXPECT_EQ(decoded, payload);
    // The payload has 21 bytes, one more than this limit.
    EXPECT_FALSE(Base58CheckDecode(text, decoded, 20));
    EXPECT_TRUE(decoded.empty());

    std::string changed = text;
    // '9' becomes '2', which is also a Base58 character, so only the checksum can refuse the text.
    changed[5] = '2';
    // Three bytes cannot hold the four of a checksum, and the empty text holds none at all.
    for (const std::string& wrong : {changed, Base58Encode(Bytes{1, 2, 3}), std::string{}}) {
        decoded = {7};
        EXPECT_FALSE(Base58CheckDecode(wrong, decoded, 100));
        EXPECT_TRUE(decoded.empty());
    }
}

} // namespace
