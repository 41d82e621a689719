/*
 * Runs five hashers through one set of typed tests, first against fixed pairs of message and
 * digest, then against themselves. Feed and Digest level out the differences between the hashers'
 * interfaces, DigestOf joins the two into a hash of one write, and a specialization of Vectors
 * brings the table for each type. The tests for split writes, reuse and copies take DigestOf as
 * their measure, so they mean something only while the fixed digests hold. A separate death test
 * covers the size check that Sha3_256Hasher makes at run time.
 */
#include "crypto/ripemd160.h"
#include "crypto/sha1.h"
#include "crypto/sha256.h"
#include "crypto/sha3.h"
#include "crypto/sha512.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <array>
#include <span>
#include <string>
#include <vector>

namespace {

// Chooses the form of Write at compile time: pointer and length where the hasher takes them,
// otherwise a span. As the type of the hasher is a template parameter, the branch not chosen is
// discarded and need not compile for it.
void Feed(auto& hasher, std::string_view text)
{
    const auto* const data = reinterpret_cast<const unsigned char*>(text.data());
    if constexpr (requires { hasher.Write(data, text.size()); }) {
        hasher.Write(data, text.size());
    } else {
        hasher.Write(std::span{data, text.size()});
    }
}

// Finalizes the caller's own hasher, not a copy, so a hasher that is to be used again has to be
// Reset first.
template <typename Hasher>
std::string Digest(Hasher& hasher)
{
    std::array<unsigned char, Hasher::OUTPUT_SIZE> digest;
    if constexpr (requires { hasher.Finalize(digest.data()); }) {
        hasher.Finalize(digest.data());
    } else {
        hasher.Finalize(digest);
    }
    return BytesToHex(digest);
}

template <typename Hasher>
std::string DigestOf(std::string_view text)
{
    Hasher hasher;
    Feed(hasher, text);
    return Digest(hasher);
}

struct Vector {
    std::string message;
    std::string digest;
};

// Declared without a definition, so that a type added to Hashers without a table of its own breaks
// the build instead of passing with no vectors.
template <typename Hasher>
std::vector<Vector> Vectors();

// 56 bytes: with the padding byte and a length field of 8 bytes they need 65, one more than a
// block of 64, so the padding spills into a second block.
const std::string LETTERS = "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq";
const std::string MILLION_A(1000000, 'a');

template <>
std::vector<Vector> Vectors<Sha256Hasher>()
{
    return {{"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
            {"abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
            {LETTERS, "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
            {MILLION_A, "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"}};
}

template <>
std::vector<Vector> Vectors<Sha512Hasher>()
{
    return {{"", "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce"
                 "47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a538327af927da3e"},
            {"abc", "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
                    "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"},
            {MILLION_A, "e718483d0ce769644e2e42c7bc15b4638e1f98b13b2044285632a803afa973eb"
                        "de0ff244877ea60a4cb0432ce577c31beb009c5c2c49aa2e4eadb217ad8cc09b"}};
}

template <>
std::vector<Vector> Vectors<Ripemd160Hasher>()
{
    return {{"", "9c1185a5c5e9fc54612808977ee8f548b2258d31"},
            {"abc", "8eb208f7e05d987a9b044a8e98c6b087f15a0bfc"},
            {LETTERS, "12a053384a9c0c88e405a06c27dcf49ada62eb2b"},
            {MILLION_A, "52783243c1697bdbe16d37f97f68f08325dc1528"}};
}

template <>
std::vector<Vector> Vectors<Sha1Hasher>()
{
    return {{"", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
            {"abc", "a9993e364706816aba3e25717850c26c9cd0d89d"},
            {LETTERS, "84983e441c3bd26ebaae4aa1f95129e5e54670f1"},
            {MILLION_A, "34aa973cd4c4daa4f61eeb2bdbad27316534016f"}};
}

template <>
std::vector<Vector> Vectors<Sha3_256Hasher>()
{
    // SHA3-256 takes in 136 bytes at a time, so 135 letters leave one byte, which has to hold both
    // the start and the end of the padding.
    return {{"", "a7ffc6f8bf1ed76651c14756a061d662f580ff4de43b49fa82d80a4b80f8434a"},
            {"abc", "3a985da74fe225b2045c172d6bd390bd855f086e3e9d525b46bfe24511431532"},
            {std::string(135, 'a'), "8094bb53c44cfb1e67b7c30447f9a1c33696d2463ecc1d9c92538913392843c9"},
            {MILLION_A, "5c8875ae474a3634ba4fd55ec85bffd661f32aca75c6d699d0cdcb6c115891c1"}};
}

template <typename Hasher>
class HasherTest : public testing::Test
{
};

using Hashers = testing::Types<Sha256Hasher, Sha512Hasher, Ripemd160Hasher, Sha1Hasher, Sha3_256Hasher>;
TYPED_TEST_SUITE(HasherTest, Hashers);

TYPED_TEST(HasherTest, ReproducesThePublishedVectors)
{
    for (const Vector& vector : Vectors<TypeParam>()) {
        // A failure shows the size of the message, since the message itself may be a million
        // letters.
        EXPECT_EQ(DigestOf<TypeParam>(vector.message), vector.digest) << vector.message.size();
    }
}

// Crosses every boundary of block, length field and buffer.
TYPED_TEST(HasherTest, SplitWritesAndReuseGiveTheDigestOfOneWrite)
{
    std::string message;
    // 300 bytes reach past two blocks even of 136 bytes. As 7 is odd, the byte pattern repeats
    // only after 256 bytes, so blocks that are lost or swapped change the digest.
    for (int i = 0; i < 300; ++i) message += static_cast<char>(i * 7);
    TypeParam reused;
    for (size_t length = 0; length <= message.size(); ++length) {
        const std::string_view text = std::string_view{message}.substr(0, length);
        const std::string expected = DigestOf<TypeParam>(text);
        // Single bytes fill the buffer slowly, 63 and 64 fall just short of a block and hit it,
        // and 129 is one more than a block of 128. A length of 130 in pieces of 63 is written as
        // 63, 63 and 4, as substr cuts the last piece short.
        for (const size_t piece : {1, 63, 64, 129}) {
            reused.Reset();
            for (size_t start = 0; start < length; start += piece) Feed(reused, text.substr(start, piece));
            // An empty write must change nothing; for length 0 it is the only write.
            Feed(reused, "");
            EXPECT_EQ(Digest(reused), expected) << length << " in pieces of " << piece;
        }
    }
}

TYPED_TEST(HasherTest, ACopyGoesOnIndependently)
{
    TypeParam original;
    Feed(original, "a");
    TypeParam copy = original;
    // The original goes on first, so a buffer shared by both would put its "x" into the copy's
    // message.
    Feed(original, "x");
    Feed(copy, "bc");
    EXPECT_EQ(Digest(copy), DigestOf<TypeParam>("abc"));
    EXPECT_EQ(Digest(original), DigestOf<TypeParam>("ax"));
}

TEST(Sha3Test, AnOutputOfTheWrongSizeEndsTheProcess)
{
    // 33 bytes give room for a span one too short and for one too long.
    unsigned char output[33];
    EXPECT_DEATH(Sha3_256Hasher().Finalize(std::span{output}.first(31)), "output.size\\(\\) == OUTPUT_SIZE");
    EXPECT_DEATH(Sha3_256Hasher().Finalize(output), "output.size\\(\\) == OUTPUT_SIZE");
}

} // namespace
