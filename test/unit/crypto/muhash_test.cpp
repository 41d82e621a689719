/*
 * Checks a hash of multisets that is kept as products modulo the prime 2^3072 - 1103717, together
 * with the numbers beneath it. The tests of the set compare digests with fixed ones, and with each
 * other where different series of inserts, removals and joins have to end in the same set. The
 * tests of BigNum3072 take their operands from FromTop, close to the upper end of the range, where
 * reduction by the prime matters.
 */
#include "crypto/muhash.h"
#include "util/byte_order.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

std::span<const unsigned char> SpanOf(std::string_view text)
{
    return {reinterpret_cast<const unsigned char*>(text.data()), text.size()};
}

// Takes the set by value, so that the caller can go on with its own, whatever Finalize does to
// this one.
std::string Digest(MultisetHash3072 set)
{
    unsigned char digest[32];
    set.Finalize(digest);
    return BytesToHex(digest);
}

// A number just below 2^3072: its lowest limb counts down from the top.
BigNum3072 FromTop(uint64_t distance)
{
    std::array<unsigned char, BigNum3072::BYTE_SIZE> bytes;
    bytes.fill(0xff);
    // The other limbs are full, so the number is 2^3072 - distance: FromTop(1) has all bits set.
    // The distance must not be 0, which would clear the lowest limb instead.
    WriteLittleEndian64(bytes.data(), 0 - distance);
    return BigNum3072{bytes};
}

// 2^3072 minus this is the prime, so FromTop(PRIME_DISTANCE) is the prime itself.
constexpr uint64_t PRIME_DISTANCE = 1103717;

TEST(MultisetHash3072Test, GivesTheDigestsOfAnIndependentModel)
{
    EXPECT_EQ(Digest({}), "c85525462fdcf30a2c18d6f4b92923000974355c2477f59594d2c205a1d25add");
    EXPECT_EQ(Digest(MultisetHash3072{SpanOf("a")}),
              "5b7c80c9e37893d9e391c6f91a7df883e4946e566012b40fd890323fef5b6fc8");
    MultisetHash3072 set;
    // "c" was not inserted before; its removal is a division, which needs no earlier insert.
    set.Insert(SpanOf("a")).Insert(SpanOf("b")).Remove(SpanOf("c"));
    EXPECT_EQ(Digest(set), "5d8b54174598a2e955c938ac6c828b3c99f8733b2d07d221257e6a96d7867d69");
    // A second "a" has to change the digest, as repeated elements count.
    set.Insert(SpanOf("a"));
    EXPECT_EQ(Digest(set), "fa020325060b6f09acf64ae500cfc94cd2073291e503dd4df6fcb7226e8b3aba");
}

TEST(MultisetHash3072Test, OrderAndRoadDoNotMatter)
{
    MultisetHash3072 forward, backward;
    forward.Insert(SpanOf("a")).Insert(SpanOf("b"));
    backward.Insert(SpanOf("b")).Insert(SpanOf("x"));
    unsigned char unused[32];
    // Finalize in the middle must not stop the set from going on; the "x" is then cancelled by its
    // removal.
    backward.Finalize(unused);
    backward.Remove(SpanOf("x")).Insert(SpanOf("a"));
    EXPECT_EQ(Digest(forward), Digest(backward));

    MultisetHash3072 joined{SpanOf("a")};
    joined *= MultisetHash3072{SpanOf("b")};
    EXPECT_EQ(Digest(joined), Digest(forward));
    // Both operands are the same object, so the division must not overwrite what it still has to
    // read.
    joined /= joined;
    EXPECT_EQ(Digest(joined), Digest({}));
}

struct ByteStream {
    std::vector<unsigned char> bytes;
    void write(std::span<const unsigned char> data) { bytes.insert(bytes.end(), data.begin(), data.end()); }
    void read(std::span<unsigned char> data)
    {
        // Takes the bytes from the front and drops them, so reads follow the order of the writes.
        // The stream has to hold at least as many as are asked for.
        std::copy_n(bytes.begin(), data.size(), data.begin());
        bytes.erase(bytes.begin(), bytes.begin() + data.size());
    }
};

TEST(MultisetHash3072Test, AStoredStateGoesOn)
{
    MultisetHash3072 set, restored;
    set.Insert(SpanOf("a")).Remove(SpanOf("b"));
    ByteStream stream;
    set.Serialize(stream);
    // Two numbers of 3072 bits, 384 bytes each.
    EXPECT_EQ(stream.bytes.size(), 768u);
    restored.Unserialize(stream);
    EXPECT_EQ(Digest(restored), Digest(set));
}

TEST(BigNum3072Test, KnowsAndRemovesAnOverflow)
{
    // The prime minus one is the greatest reduced number; from the prime upwards a number counts
    // as overflowing.
    EXPECT_FALSE(FromTop(PRIME_DISTANCE + 1).IsOverflow());
    EXPECT_TRUE(FromTop(PRIME_DISTANCE).IsOverflow());
    EXPECT_TRUE(FromTop(1).IsOverflow());
    BigNum3072 prime = FromTop(PRIME_DISTANCE);
    prime.FullReduce();
    EXPECT_EQ(prime.ToBytes(), (std::array<unsigned char, BigNum3072::BYTE_SIZE>{}));
}

TEST(BigNum3072Test, AnInverseTimesItsNumberIsOne)
{
    // The second number is the prime minus one, that is -1, which is its own inverse since (-1) *
    // (-1) = 1.
    const BigNum3072 one, minus_one = FromTop(PRIME_DISTANCE + 1);
    EXPECT_EQ(one.Inverse().ToBytes(), one.ToBytes());
    EXPECT_EQ(minus_one.Inverse().ToBytes(), minus_one.ToBytes());

    // Modulo the prime this is about -2^60. Each squaring doubles the number of bits, so after six
    // rounds the values fill the whole width.
    BigNum3072 number = FromTop(uint64_t{1} << 60);
    for (int i = 0; i < 20; ++i) {
        number.Multiply(number);
        BigNum3072 quotient = number;
        quotient.Divide(number);
        ASSERT_EQ(quotient.ToBytes(), one.ToBytes()) << i;
    }
}

// Operands that stand unreduced, at the very top: (2^3072 - 1)^2 is (1103716)^2 modulo the prime.
TEST(BigNum3072Test, MultipliesUnreducedNumbers)
{
    BigNum3072 top = FromTop(1);
    top.Multiply(FromTop(1));
    std::array<unsigned char, BigNum3072::BYTE_SIZE> expected{};
    // The product is about 1.2 * 10^12 and fits into the lowest limb, so the other bytes stay
    // zero.
    WriteLittleEndian64(expected.data(), (PRIME_DISTANCE - 1) * (PRIME_DISTANCE - 1));
    EXPECT_EQ(top.ToBytes(), expected);
}

} // namespace
