/*
 * Checks public keys: which encodings are accepted, how signatures are parsed and verified, and
 * how x-only and extended keys behave. Most tests start from the secret 1, whose public key is the
 * generator point, so expected bytes can be written down from its known coordinates. Signatures
 * are made by that key, taken apart into R and S, and put together again in unusual encodings to
 * see which ones still parse and verify. Parsing, validity and verification are separate questions
 * here, and several tests exist to keep them apart.
 */
#include "keys/public_key.h"

#include "keys/private_key.h"
#include "serialize/streams.h"
#include "util/hex.h"

#include <gtest/gtest.h>

namespace {

// The generator point, which is the key of the secret 1.
constexpr std::string_view GENERATOR_X{"79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"};
constexpr std::string_view GENERATOR_Y{"483ada7726a3c4655da4fbfc0e1108a8fd17b448a68554199c47d08ffb10d4b8"};

// With y left out this gives a 33-byte key, with y a 65-byte one, and with an empty header just
// the 32 bytes of x.
std::vector<unsigned char> Bytes(std::string_view header, std::string_view x, std::string_view y = {})
{
    return ParseHexBytes(std::string{header} + std::string{x} + std::string{y});
}

class PublicKey : public testing::Test
{
protected:
    // Runs after all members are built, so the context already exists when the key is set.
    PublicKey() { m_key.Set(Bytes("", std::string(63, '0') + "1"), true); }

    SigningContext m_context;
    CKey m_key;
    const uint256 m_hash{"00112233445566778899aabbccddeeff00112233445566778899aabbccddeeff"};
};

// A DER signature taken apart: R and S without padding.
struct Numbers {
    std::vector<unsigned char> r;
    std::vector<unsigned char> s;
};

Numbers NumbersOf(const std::vector<unsigned char>& der)
{
    // Works only for the short form that SignEcdsa produces, with one length byte each and nothing
    // after S. With an R of 32 bytes, der[3] is 32 and the length of S stands at der[37], behind R
    // and the tag of S.
    const size_t r_size = der[3];
    const size_t s_size = der[5 + r_size];
    return {{der.begin() + 4, der.begin() + 4 + r_size}, {der.end() - s_size, der.end()}};
}

void Append(std::vector<unsigned char>& bytes, std::initializer_list<unsigned char> more)
{
    bytes.insert(bytes.end(), more);
}

TEST_F(PublicKey, TheFirstByteDecidesTheForm)
{
    struct Case {
        std::vector<unsigned char> bytes;
        bool valid;
        bool compressed;
        // Whether the bytes also name a point, which IsValid does not tell.
        bool on_curve;
    };
    // The header fixes the length: 02 goes with 33 bytes, 04, 06 and 07 with 65, and a mismatch is
    // invalid. Headers 06 and 07 also state whether y is even or odd. A wrong parity or an x
    // without a point still leaves the key valid, and only ParsesOnCurve turns it down.
    const std::vector<Case> cases{
        {Bytes("02", GENERATOR_X), true, true, true},
        {Bytes("04", GENERATOR_X, GENERATOR_Y), true, false, true},
        {Bytes("06", GENERATOR_X, GENERATOR_Y), true, false, true},
        {Bytes("07", GENERATOR_X, GENERATOR_Y), true, false, false}, // y is even
        {Bytes("04", GENERATOR_X), false, false, false},
        {Bytes("02", GENERATOR_X, GENERATOR_Y), false, false, false},
        {Bytes("05", GENERATOR_X, GENERATOR_Y), false, false, false},
        {Bytes("02", std::string(62, '0') + "05"), true, true, false}, // no point has x = 5
        {{}, false, false, false},
    };
    for (const Case& test : cases) {
        const CPubKey key{test.bytes};
        EXPECT_EQ(key.IsValid(), test.valid) << BytesToHex(test.bytes);
        EXPECT_EQ(key.IsCompressed(), test.compressed) << BytesToHex(test.bytes);
        EXPECT_EQ(key.ParsesOnCurve(), test.on_curve) << BytesToHex(test.bytes);
        // An invalid key keeps none of its input: its bytes come back empty.
        EXPECT_EQ(PubKeyBytes(key), test.valid ? test.bytes : std::vector<unsigned char>{});
    }
}

TEST_F(PublicKey, DecompressionGivesBothCoordinates)
{
    CPubKey key = m_key.ComputePubKey();
    // Changes the key in place and has to solve the curve equation for y, which is why it can
    // fail.
    ASSERT_TRUE(key.ToUncompressed());
    EXPECT_EQ(PubKeyBytes(key), Bytes("04", GENERATOR_X, GENERATOR_Y));
}

TEST_F(PublicKey, ReadingSkipsWhatIsTooLongForAKey)
{
    DataStream stream;
    // A key is streamed as a length and its bytes, so plain vectors can pose as keys. The first is
    // longer than the 65 bytes a key may have; the last has the length of a compressed key but the
    // header of an uncompressed one.
    stream << std::vector<unsigned char>(70, 2) << m_key.ComputePubKey() << std::vector<unsigned char>(33, 4);
    // Starts out valid, so the check after the first read proves that the old key was cleared.
    CPubKey key = m_key.ComputePubKey();
    stream >> key;
    EXPECT_FALSE(key.IsValid());
    // Comes out right only if all 70 bytes of the first entry were consumed.
    stream >> key;
    EXPECT_EQ(key, m_key.ComputePubKey());
    stream >> key;
    EXPECT_FALSE(key.IsValid());
    EXPECT_TRUE(stream.empty());
}

TEST_F(PublicKey, OldSignatureEncodingsStillVerify)
{
    std::vector<unsigned char> der;
    ASSERT_TRUE(m_key.SignEcdsa(m_hash, der));
    const Numbers numbers = NumbersOf(der);
    const CPubKey key = m_key.ComputePubKey();
    // Takes the sequence tag with its length bytes, the encoded length of R, and the number of
    // zeros to put before R. Nothing is computed for the caller: r_length must already count those
    // zeros. S is always encoded normally.
    const auto build = [&](std::initializer_list<unsigned char> start,
                           std::initializer_list<unsigned char> r_length, size_t r_zeros) {
        std::vector<unsigned char> signature{start};
        Append(signature, {0x02});
        Append(signature, r_length);
        signature.insert(signature.end(), r_zeros, 0);
        signature.insert(signature.end(), numbers.r.begin(), numbers.r.end());
        Append(signature, {0x02, static_cast<unsigned char>(numbers.s.size())});
        signature.insert(signature.end(), numbers.s.begin(), numbers.s.end());
        return signature;
    };
    const auto r_size = static_cast<unsigned char>(numbers.r.size());
    // Counts the five zeros that build puts in front, so an R of 32 bytes is announced as 37.
    const auto padded_size = static_cast<unsigned char>(numbers.r.size() + 5);

    struct Case {
        const char* name;
        std::vector<unsigned char> signature;
        bool parses;
        bool verifies;
    };
    std::vector<unsigned char> with_tail = der;
    Append(with_tail, {1, 2, 3});
    std::vector<unsigned char> cut = der;
    cut.pop_back();
    // The sequence length is skipped without being compared, whether it is 0 or three bytes of 9.
    // In R's length, 0x85 announces five bytes, which is fine as four are leading zeros; 0x84 with
    // a first byte of 1 leaves four that count and is refused. Cutting the last byte makes S run
    // past the end.
    const std::vector<Case> cases{
        {"as made", der, true, true},
        {"bytes behind it", with_tail, true, true},
        {"wrong sequence length", build({0x30, 0x00}, {r_size}, 0), true, true},
        {"long sequence length", build({0x30, 0x83, 9, 9, 9}, {r_size}, 0), true, true},
        {"padded R", build({0x30, 0x00}, {padded_size}, 5), true, true},
        {"long form of R's length", build({0x30, 0x00}, {0x85, 0, 0, 0, 0, r_size}, 0), true, true},
        {"four bytes of length", build({0x30, 0x00}, {0x84, 1, 0, 0, r_size}, 0), false, false},
        {"cut off", cut, false, false},
        {"no sequence", build({0x31, 0x00}, {r_size}, 0), false, false},
        {"nothing", {}, false, false},
    };
    for (const Case& test : cases) {
        secp256k1_ecdsa_signature parsed;
        EXPECT_EQ(ParseDerSignatureLax(parsed, test.signature), test.parses) << test.name;
        EXPECT_EQ(key.VerifyEcdsa(m_hash, test.signature), test.verifies) << test.name;
    }
}

TEST_F(PublicKey, NumbersOutOfRangeParseButNeverVerify)
{
    // R has 33 bytes without leading zeros here and 32 bytes of ff below, which is more than the
    // group order. Both are well formed, so a successful parse does not mean that the numbers are
    // in range.
    std::vector<unsigned char> too_long{0x30, 0, 0x02, 33};
    too_long.insert(too_long.end(), 33, 1);
    Append(too_long, {0x02, 1, 1});
    std::vector<unsigned char> above_order{0x30, 0, 0x02, 32};
    above_order.insert(above_order.end(), 32, 0xff);
    Append(above_order, {0x02, 1, 1});
    for (const auto& signature : {too_long, above_order}) {
        secp256k1_ecdsa_signature parsed;
        EXPECT_TRUE(ParseDerSignatureLax(parsed, signature));
        EXPECT_FALSE(m_key.ComputePubKey().VerifyEcdsa(m_hash, signature));
    }
}

TEST_F(PublicKey, HighSVerifiesButIsNotLow)
{
    std::vector<unsigned char> der;
    ASSERT_TRUE(m_key.SignEcdsa(m_hash, der));
    EXPECT_TRUE(CPubKey::HasLowS(der));

    // The other S is the group order minus this one.
    const std::vector<unsigned char> order =
        ParseHexBytes("fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141");
    Numbers numbers = NumbersOf(der);
    // S may come out shorter than 32 bytes, and the subtraction needs both numbers aligned. A low
    // S never takes more than 32, so the count cannot wrap.
    numbers.s.insert(numbers.s.begin(), 32 - numbers.s.size(), 0);
    // One byte longer than S, since a high S nearly always has its top bit set and would read as
    // negative in DER without a zero in front.
    std::vector<unsigned char> high(33, 0);
    int borrow = 0;
    for (int position = 31; position >= 0; --position) {
        // Subtracts from the last byte to the first. If the last byte of S is 0x50, then 0x41 -
        // 0x50 = -15 is stored as 0xf1, and the next byte gives up one more.
        const int difference = order[position] - numbers.s[position] - borrow;
        high[position + 1] = static_cast<unsigned char>(difference);
        borrow = difference < 0;
    }
    // The sequence length stays 0, which the lax parser does not mind.
    std::vector<unsigned char> signature{0x30, 0, 0x02, static_cast<unsigned char>(numbers.r.size())};
    signature.insert(signature.end(), numbers.r.begin(), numbers.r.end());
    Append(signature, {0x02, 33});
    signature.insert(signature.end(), high.begin(), high.end());

    // If R and S satisfy the equation, so do R and the order minus S. Verification accepts both;
    // refusing the high one is left to HasLowS.
    EXPECT_TRUE(m_key.ComputePubKey().VerifyEcdsa(m_hash, signature));
    EXPECT_FALSE(CPubKey::HasLowS(signature));
}

TEST_F(PublicKey, CompactSignaturesGiveTheirKeyBack)
{
    for (const bool compressed : {true, false}) {
        CKey key;
        key.Set(std::span{m_key.data(), m_key.size()}, compressed);
        std::vector<unsigned char> signature;
        ASSERT_TRUE(key.SignCompactRecoverable(m_hash, signature));
        // The first byte is 27 plus a recovery number from 0 to 3, plus 4 for a compressed key. So
        // 27 to 30 give 0 and 31 to 34 give 1: for 32, 5 / 4 is 1.
        EXPECT_EQ((signature[0] - 27) / 4, compressed ? 1 : 0);
        CPubKey recovered;
        ASSERT_TRUE(recovered.RecoverFromCompactSignature(m_hash, signature));
        EXPECT_EQ(recovered, key.ComputePubKey());
        // Leaves 64 of the 65 bytes, and the length must be exact.
        signature.pop_back();
        EXPECT_FALSE(recovered.RecoverFromCompactSignature(m_hash, signature));
    }
}

TEST_F(PublicKey, XOnlyKeysTweakAsTaprootWants)
{
    // The first vector of BIP341: an output without scripts.
    const XOnlyKey internal{
        ParseHexBytes("d6889cb081036e0faefa3a35157ad71086b123b2b144b649798b494c300a961d")};
    const auto tweaked = internal.TaprootTweak(nullptr);
    ASSERT_TRUE(tweaked);
    EXPECT_EQ(BytesToHex(std::span{tweaked->first.data(), 32}),
              "53a1f6e454df1aa2776a2814a721372d6258050de330b3c6d10ee8f4e0dda343");

    const uint256 zero_root;
    // A pointer to a zero root is not the same as null: the root is hashed into the tweak and
    // gives another output key.
    const auto with_root = internal.TaprootTweak(&zero_root);
    ASSERT_TRUE(with_root);
    EXPECT_NE(with_root->first, tweaked->first);
    EXPECT_TRUE(with_root->first.VerifyTaprootTweak(internal, zero_root, with_root->second));
    // The second member of the tweak is the parity of the output key's y, which an x-only key
    // cannot show, so the wrong parity must fail even when x fits.
    EXPECT_FALSE(with_root->first.VerifyTaprootTweak(internal, zero_root, !with_root->second));
    EXPECT_FALSE(tweaked->first.VerifyTaprootTweak(internal, zero_root, tweaked->second));
}

TEST_F(PublicKey, XOnlyKeysKnowBothFullKeys)
{
    const XOnlyKey x{m_key.ComputePubKey()};
    // Dropping the header byte loses the parity of y, so both candidates are returned, the even
    // one first.
    const std::vector<CKeyID> ids = x.GetKeyIDs();
    ASSERT_EQ(ids.size(), 2U);
    EXPECT_EQ(ids[0], CPubKey{Bytes("02", GENERATOR_X)}.ComputeKeyId());
    EXPECT_EQ(ids[1], CPubKey{Bytes("03", GENERATOR_X)}.ComputeKeyId());
    // HASH160 of the key of secret 1, as every explorer shows it.
    EXPECT_EQ(BytesToHex(ids[0]), "751e76e8199196d454941c45d1b3a323f1433bd6");
}

TEST_F(PublicKey, ExtendedKeysThatMakeNoSenseAreInvalid)
{
    ExtPubKey parent;
    parent.pubkey = m_key.ComputePubKey();
    parent.version = {1, 2, 3, 4};
    std::array<unsigned char, ExtPubKey::VERSIONED_SIZE> encoded;
    parent.EncodeWithVersion(encoded);
    ExtPubKey read;
    read.DecodeWithVersion(encoded);
    EXPECT_EQ(read, parent);

    struct Change {
        size_t position;
        unsigned char value;
    };
    // A parent's fingerprint or a child number without depth; an uncompressed header.
    for (const Change change : {Change{8, 1}, Change{12, 1}, Change{45, 4}}) {
        auto changed = encoded;
        changed[change.position] = change.value;
        read.DecodeWithVersion(changed);
        EXPECT_FALSE(read.pubkey.IsValid()) << change.position;
    }

    // The next depth would not fit into its single byte.
    parent.depth = 255;
    ExtPubKey child;
    EXPECT_FALSE(parent.DeriveChild(child, 0));
}

} // namespace
