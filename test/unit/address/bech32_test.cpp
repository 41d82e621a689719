/*
 * Checks the Bech32 and Bech32m codec, the search for wrong characters, and the regrouping of bits
 * between bytes and five-bit symbols. Valid texts go through Bech32Decode, back through
 * Bech32Encode, and must give Bech32LocateErrors nothing to report. Faulty texts must decode to
 * Encoding::NONE and yield a message with the indexes, counted from 0, of the characters to blame.
 */
#include "address/bech32.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<unsigned char>;
using Located = std::pair<std::string, std::vector<int>>;

TEST(Bech32, ThePublishedTextsDecodeAndComeBack)
{
    const std::vector<std::pair<std::string, Encoding>> cases{
        {"A12UEL5L", Encoding::BECH32},
        {"an83characterlonghumanreadablepartthatcontainsthenumber1andtheexcludedcharactersbio1tt5tgs",
         Encoding::BECH32},
        {"abcdef1qpzry9x8gf2tvdw0s3jn54khce6mua7lmqqqxw", Encoding::BECH32},
        {"split1checkupstagehandshakeupstreamerranterredcaperred2y9e3w", Encoding::BECH32},
        {"?1ezyfcl", Encoding::BECH32},
        {"A1LQFN3A", Encoding::BECH32M},
        {"abcdef1l7aum6echk45nj3s0wdvt2fg8x9yrzpqzd3ryx", Encoding::BECH32M},
        {"split1checkupstagehandshakeupstreamerranterredcaperredlc445v", Encoding::BECH32M},
        {"?1v759aa", Encoding::BECH32M},
    };
    for (const auto& [text, encoding] : cases) {
        const Bech32DecodeResult decoded = Bech32Decode(text);
        ASSERT_EQ(decoded.encoding, encoding) << text;
        std::string lower = text;
        // The encoder writes lower case, so an upper-case text can only come back in its
        // lower-case form. In ASCII the two cases lie 32 apart.
        for (char& character : lower)
            character = character >= 'A' && character <= 'Z' ? character + 32 : character;
        EXPECT_EQ(Bech32Encode(encoding, decoded.hrp, decoded.data), lower);
        // A valid text gives an empty message and no places.
        EXPECT_EQ(Bech32LocateErrors(text), Located{});
    }
}

TEST(Bech32, FaultsAreExplained)
{
    // Length is checked against 90 characters: 88 + 3 makes 91, and index 90 is the first one too
    // many. In "a12UEL5L" the first letter sets the case, so the capitals at 3, 4, 5 and 7 are at
    // fault, but not the digit at 6. "li1dgmt3" has five characters after its separator, too few
    // for the six of a checksum. The escapes \x7f and \x80 stand in literals of their own because
    // a following '1' would be read as one more hex digit.
    const std::vector<std::pair<std::string, Located>> cases{
        {std::string(88, 'a') + "1aa", {"Bech32 string too long", {90}}},
        {"a12UEL5L", {"Invalid character or mixed case", {3, 4, 5, 7}}},
        {"\x7f"
         "1g6xzxy",
         {"Invalid character or mixed case", {0}}},
        {"\x80"
         "1g6xzxy",
         {"Invalid character or mixed case", {0}}},
        {"pzry9x0s0muk", {"Missing separator", {}}},
        {"1pzry9x0s0muk", {"Invalid separator position", {0}}},
        {"li1dgmt3", {"Invalid separator position", {2}}},
        {"x1b4n0q5v", {"Invalid Base 32 character", {2}}},
        {"A1G7SGD8", {"Invalid checksum", {}}},
        // One and two wrong characters.
        {"abcdef1qpzry9x8gf2tvdw0s3jn54khce6mua7lmqqqxq", {"Invalid Bech32 checksum", {44}}},
        {"abcdef1qqzry9x8gf2tvdw0s3jn54khce6mua7lmqqqxq", {"Invalid Bech32 checksum", {8, 44}}},
        {"abcdef1l7aum6echk45nj3s0wdvt2fg8x9yrqpqzd3ryx", {"Invalid Bech32m checksum", {36}}},
        {"abcdef1l7aum6echk45qj3s0wdvt2fg8x9yrqpqzd3ryx", {"Invalid Bech32m checksum", {19, 36}}},
    };
    for (const auto& [text, expected] : cases) {
        EXPECT_EQ(Bech32Decode(text).encoding, Encoding::NONE) << text;
        EXPECT_EQ(Bech32LocateErrors(text), expected) << text;
    }
    // Not one place for each character of whatever somebody sends.
    EXPECT_EQ(Bech32LocateErrors(std::string(1'000, 'a')).second.size(), 90U);
}

TEST(Bech32, TheLastOneSeparates)
{
    // The readable part may itself contain a '1'. The data alphabet has none, so the last '1' in
    // the text is the separator.
    const std::string text = Bech32Encode(Encoding::BECH32M, "a1b", {});
    const Bech32DecodeResult decoded = Bech32Decode(text);
    EXPECT_EQ(decoded.encoding, Encoding::BECH32M);
    EXPECT_EQ(decoded.hrp, "a1b");
    EXPECT_TRUE(decoded.data.empty());
    // The text has 3 + 1 + 6 = 10 characters, and the limit given here is 9.
    EXPECT_EQ(Bech32Decode(text, text.size() - 1).encoding, Encoding::NONE);
}

TEST(Bech32, RegroupingRefusesLeftOverBits)
{
    Bytes symbols;
    // The 16 bits 11111111 00000001 are cut into 11111, 11100, 00000 and 1, and the last group is
    // filled up with four zeros to 10000, which is 16. The way back drops these four bits, but
    // only if they are zero.
    EXPECT_TRUE(RegroupBits(8, 5, true, Bytes{0xff, 0x01}, symbols));
    EXPECT_EQ(symbols, (Bytes{31, 28, 0, 16}));
    Bytes bytes;
    EXPECT_TRUE(RegroupBits(5, 8, false, symbols, bytes));
    EXPECT_EQ(bytes, (Bytes{0xff, 0x01}));
    EXPECT_FALSE(RegroupBits(5, 8, false, Bytes{31, 28, 0, 17}, bytes)); // a bit that is not zero
    EXPECT_FALSE(RegroupBits(5, 8, false, Bytes{0, 0, 0}, bytes));       // seven bits over
}

} // namespace
