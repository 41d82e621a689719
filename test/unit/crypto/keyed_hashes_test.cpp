/*
 * Checks HMAC, HKDF and SipHash against fixed outputs, and against themselves where two ways of
 * passing the same input have to agree. Small helpers turn text and counting ranges into the byte
 * vectors and strings that the interfaces take, and MacOf runs a whole MAC in two writes. Death
 * tests hold the two preconditions that end the process: the longest info for HKDF, and words
 * written to SipHash only at a multiple of 8 bytes.
 */
#include "crypto/hkdf.h"
#include "crypto/hmac.h"
#include "crypto/siphash.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

namespace {

// The braces choose the constructor from two iterators, as iterators do not convert to single
// bytes.
std::vector<unsigned char> BytesOf(std::string_view text) { return {text.begin(), text.end()}; }

// The bytes from `first` up to, but without, `end`.
std::vector<unsigned char> Range(int first, int end)
{
    // The bounds are ints so that `end` can be 0x100: Range(0xb0, 0x100) gives 80 bytes, the last
    // of them 0xff.
    std::vector<unsigned char> bytes(end - first);
    std::iota(bytes.begin(), bytes.end(), static_cast<unsigned char>(first));
    return bytes;
}

// Built from iterators and not from a C string, because zeros have to survive: the salt Range(0,
// 13) begins with one.
std::string Text(const std::vector<unsigned char>& bytes) { return {bytes.begin(), bytes.end()}; }

// Writes the first `split` bytes and then the rest; with the default of 0 the first write is
// empty. `split` must not exceed the size of the message, or the unsigned subtraction wraps
// around.
template <typename Hmac>
std::string MacOf(const std::vector<unsigned char>& key, std::string_view message, size_t split = 0)
{
    const std::vector<unsigned char> data = BytesOf(message);
    unsigned char mac[Hmac::OUTPUT_SIZE];
    Hmac(key.data(), key.size())
        .Write(data.data(), split)
        .Write(data.data() + split, data.size() - split)
        .Finalize(mac);
    return BytesToHex(mac);
}

TEST(HmacTest, ReproducesThePublishedVectors)
{
    // The keys of 20 and 4 bytes are shorter than a block, while 131 bytes exceed the blocks of
    // both hashes, 64 and 128, so that the key is hashed first.
    const struct {
        std::vector<unsigned char> key;
        std::string_view message;
        std::string_view mac256;
        std::string_view mac512;
    } cases[] = {
        {std::vector<unsigned char>(20, 0x0b), "Hi There",
         "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7",
         "87aa7cdea5ef619d4ff0b4241a1d6cb02379f4e2ce4ec2787ad0b30545e17cde"
         "daa833b7d6b8a702038b274eaea3f4e4be9d914eeb61f1702e696c203a126854"},
        {BytesOf("Jefe"), "what do ya want for nothing?",
         "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843",
         "164b7a7bfcf819e2e395fbe73b56e0a387bd64222e831fd610270cd7ea250554"
         "9758bf75c05a994a6d034f65f8f0e6fdcaeab1a34d4a6b4b636e070a38bce737"},
        {std::vector<unsigned char>(131, 0xaa), "Test Using Larger Than Block-Size Key - Hash Key First",
         "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54",
         "80b24263c7c1a3ebb71493c1dd7be8b49b46d1f41b4aeec1121b013783f8f352"
         "6b56d037e05f2598bd0fd2215d6a1e5295e64f73f63f0aec8b915a985d786598"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(MacOf<HmacSha256>(test.key, test.message), test.mac256);
        EXPECT_EQ(MacOf<HmacSha512>(test.key, test.message), test.mac512);
        // The split at 5 has to fit the shortest message: "Hi There" is written as "Hi Th" and
        // "ere".
        EXPECT_EQ(MacOf<HmacSha512>(test.key, test.message, 5), test.mac512);
    }
}

// Zeros at the end of a key change nothing as long as it fits into a block; one byte more and the key is
// hashed.
TEST(HmacTest, AKeyOfOneBlockIsUsedAsItIs)
{
    // The keys share the first byte and differ only in the number of zeros behind it. A length of
    // 0 is not allowed, as bytes[0] is written.
    const auto key = [](size_t length) {
        std::vector<unsigned char> bytes(length);
        bytes[0] = 1;
        return bytes;
    };
    EXPECT_EQ(MacOf<HmacSha256>(key(64), "m"), MacOf<HmacSha256>(key(1), "m"));
    EXPECT_NE(MacOf<HmacSha256>(key(65), "m"), MacOf<HmacSha256>(key(1), "m"));
    EXPECT_EQ(MacOf<HmacSha512>(key(128), "m"), MacOf<HmacSha512>(key(1), "m"));
    EXPECT_NE(MacOf<HmacSha512>(key(129), "m"), MacOf<HmacSha512>(key(1), "m"));
}

TEST(HkdfTest, ReproducesTheFirstBlockOfThePublishedVectors)
{
    // Expand32 gives 32 bytes, one output of SHA-256, so each row holds only the start of a longer
    // published output. The last row covers an empty salt and an empty info.
    const struct {
        std::vector<unsigned char> key_material, salt, info;
        std::string_view output;
    } cases[] = {
        {std::vector<unsigned char>(22, 0x0b), Range(0, 13), Range(0xf0, 0xfa),
         "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf"},
        {Range(0, 0x50), Range(0x60, 0xb0), Range(0xb0, 0x100),
         "b11e398dc80327a1c8e7f78c596a49344f012eda2d4efad8a050cc4c19afa97c"},
        {std::vector<unsigned char>(22, 0x0b),
         {},
         {},
         "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d"},
    };
    for (const auto& test : cases) {
        const HkdfSha256L32 hkdf{test.key_material.data(), test.key_material.size(), Text(test.salt)};
        unsigned char output[32];
        hkdf.Expand32(Text(test.info), output);
        EXPECT_EQ(BytesToHex(output), test.output);
    }
}

TEST(HkdfTest, AnInfoOfMoreThan128BytesEndsTheProcess)
{
    // Without key material the pointer may be null, as its length is 0. The limit is tried from
    // both sides: 128 bytes must pass in this process, while 129 end the child process that
    // EXPECT_DEATH starts.
    const HkdfSha256L32 hkdf{nullptr, 0, "salt"};
    unsigned char output[32];
    hkdf.Expand32(std::string(128, 'i'), output);
    EXPECT_DEATH(hkdf.Expand32(std::string(129, 'i'), output), "info.size\\(\\) <= 128");
}

// The key bytes 00 to 0f.
constexpr uint64_t K0 = 0x0706050403020100, K1 = 0x0f0e0d0c0b0a0908;

// The bytes 00 to 1f.
uint256 CountingHash()
{
    uint256 hash;
    std::iota(hash.begin(), hash.end(), static_cast<unsigned char>(0));
    return hash;
}

TEST(SipHashTest, ReproducesThePublishedVectors)
{
    EXPECT_EQ(SipHasher(K0, K1).Finalize(), 0x726fdb47dd0e0e31);
    // 15 bytes are one whole word and seven bytes left over, which only Finalize can take in.
    EXPECT_EQ(SipHasher(K0, K1).Write(Range(0, 15)).Finalize(), 0xa129ca6149be45e5);
    EXPECT_EQ(SipHash256Extra(K0, K1, CountingHash(), 0xffffffff), 0x9c1bb9da6890425a);
}

TEST(SipHashTest, EveryWayOfWritingGivesTheSameHash)
{
    // 256 bytes are exactly 32 words, so WriteWord alone can cover them.
    const std::vector<unsigned char> bytes = Range(0, 256);
    const std::span all{bytes};
    SipHasher by_words{K0, K1};
    // SipHash reads its input as little-endian words, so the words have to be read in that order
    // to equal the bytes.
    for (size_t i = 0; i < 32; ++i) by_words.WriteWord(ReadLittleEndian64(bytes.data() + 8 * i));
    SipHasher in_pieces{K0, K1};
    // The result is dropped on purpose: Finalize in the middle must leave the hasher able to go
    // on. The next piece then begins inside a word, at byte 3.
    in_pieces.Write(all.first(3)).Finalize();
    in_pieces.Write(all.subspan(3));
    const uint64_t expected = SipHasher(K0, K1).Write(all).Finalize();
    EXPECT_EQ(by_words.Finalize(), expected);
    EXPECT_EQ(in_pieces.Finalize(), expected);
    // Both hashers go on after Finalize. A word is allowed here since both stand at 256 bytes, a
    // multiple of 8.
    EXPECT_EQ(by_words.WriteWord(7).Finalize(), in_pieces.WriteWord(7).Finalize());

    const uint256 hash = CountingHash();
    // The little-endian bytes of 0x04030201, the extra value used below.
    const unsigned char extra[4] = {1, 2, 3, 4};
    EXPECT_EQ(SipHash256(K0, K1, hash), SipHasher(K0, K1).Write(all.first(32)).Finalize());
    EXPECT_EQ(SipHash256Extra(K0, K1, hash, 0x04030201),
              SipHasher(K0, K1).Write(all.first(32)).Write(extra).Finalize());
}

TEST(SipHashTest, AWordAfterAPartOfOneEndsTheProcess)
{
    SipHasher hasher{K0, K1};
    // Three bytes leave a count of 3, and 3 % 8 is not 0, so the next whole word breaks the
    // condition.
    hasher.Write(Range(0, 3));
    EXPECT_DEATH(hasher.WriteWord(0), "count % 8 == 0");
}

} // namespace
