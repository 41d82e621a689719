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
    for (const std::string_view text : {"1 1"sv, "0"sv, "O"sv, "I"sv, "l"sv, "\x80"sv, "1\0"sv, "\0"sv}) {
        EXPECT_FALSE(Base58Decode(text, bytes, 10)) << text;
        EXPECT_EQ(bytes, Bytes{0});
    }
}

TEST(Base58, TheLimitCountsEveryByte)
{
    Bytes bytes;
    EXPECT_FALSE(Base58Decode("1", bytes, 0));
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
    EXPECT_TRUE(Base58CheckDecode(text, decoded, std::numeric_limits<int>::max()));
    EXPECT_EQ(decoded, payload);
    EXPECT_FALSE(Base58CheckDecode(text, decoded, 20));
    EXPECT_TRUE(decoded.empty());

    std::string changed = text;
    changed[5] = '2';
    for (const std::string& wrong : {changed, Base58Encode(Bytes{1, 2, 3}), std::string{}}) {
        decoded = {7};
        EXPECT_FALSE(Base58CheckDecode(wrong, decoded, 100));
        EXPECT_TRUE(decoded.empty());
    }
}

} // namespace
