/*
 * Checks private keys from three sides: which byte strings count as a secret, what the signing
 * calls produce, and whether keys survive DER and extended-key encoding. Where a standard
 * publishes vectors, results are compared with fixed hex. Elsewhere a random key is made and one
 * operation is checked against another, such as signing against verification under the public key.
 * The tests share a message hash and a context that lives as long as the test.
 */
#include "keys/private_key.h"

#include "util/hex.h"

#include <gtest/gtest.h>

namespace {

// In BIP32, child numbers with the top bit set are hardened: deriving them takes the private
// parent, so a public parent cannot follow.
constexpr uint32_t FIRST_HARDENED = 0x80000000;

CKey KeyFromHex(std::string_view hex, bool compressed = true)
{
    // No result is handed on when the bytes are refused. The key is then simply invalid, which is
    // what callers check.
    CKey key;
    key.Set(ParseHexBytes(hex), compressed);
    return key;
}

std::string Hex(const CKey& key) { return BytesToHex(std::span{key.data(), key.size()}); }

class PrivateKey : public testing::Test
{
protected:
    SigningContext m_context;
    const uint256 m_hash{"00112233445566778899aabbccddeeff00112233445566778899aabbccddeeff"};
};

TEST_F(PrivateKey, OnlyNumbersBelowTheGroupOrderAreSecrets)
{
    // The valid range runs from 1 to n - 1, where n is the group order ending in 4141. Both ends
    // are accepted; n itself and 0 are not.
    EXPECT_TRUE(KeyFromHex(std::string(63, '0') + "1").IsValid());
    EXPECT_TRUE(KeyFromHex("fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364140").IsValid());
    EXPECT_FALSE(KeyFromHex("fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141").IsValid());
    EXPECT_FALSE(KeyFromHex(std::string(64, '0')).IsValid());
    // The value 1 would be in range, but a raw secret must be 32 bytes long.
    EXPECT_FALSE(KeyFromHex("01").IsValid());
}

TEST_F(PrivateKey, SignaturesAreRepeatableAndShort)
{
    for (int round = 0; round < 20; ++round) {
        const CKey key = CKey::GenerateRandom(true);
        std::vector<unsigned char> signature;
        std::vector<unsigned char> again;
        ASSERT_TRUE(key.SignEcdsa(m_hash, signature));
        ASSERT_TRUE(key.SignEcdsa(m_hash, again));
        EXPECT_EQ(signature, again);
        // 70 bytes are 2 for the sequence header and 2 + 32 for each of R and S. A number with its
        // top bit set needs an extra zero byte in front, which happens to about half of all R
        // values by chance, so twenty rounds would hardly pass unless the signer avoids it.
        EXPECT_LE(signature.size(), 70U);
        // Byte 3 is the length of R, after the sequence tag, the total length and the integer tag.
        EXPECT_LE(signature[3], 32);
    }
    const CKey key = CKey::GenerateRandom(true);
    std::vector<unsigned char> plain;
    std::vector<unsigned char> varied;
    ASSERT_TRUE(key.SignEcdsa(m_hash, plain, false));
    // The last argument alone differs, so it must reach the nonce for the signature to change.
    ASSERT_TRUE(key.SignEcdsa(m_hash, varied, false, 5));
    EXPECT_NE(plain, varied);
    EXPECT_FALSE(CKey{}.SignEcdsa(m_hash, plain));
    EXPECT_FALSE(CKey{}.SignCompactRecoverable(m_hash, plain));
}

TEST_F(PrivateKey, SchnorrSignaturesMatchThePublishedVector)
{
    const CKey key = KeyFromHex("b7e151628aed2a6abf7158809cf4f3c762e7160f38b4da56a784d9045190cfef");
    const uint256 message{ParseHexBytes("243f6a8885a308d313198a2e03707344a4093822299f31d0082efa98ec4e6c89")};
    const uint256 auxiliary{ParseHexBytes(std::string(63, '0') + "1")};
    std::vector<unsigned char> signature(64);
    // The auxiliary value feeds into the nonce, so the vector is matched only when the same value
    // is passed. The null root means that the key signs as it is, without a tweak.
    ASSERT_TRUE(key.SignSchnorrTaproot(message, signature, nullptr, auxiliary));
    EXPECT_EQ(BytesToHex(signature), "6896bd60eeae296db48a229ff71dfe071bde413e6d43f917dc8dcf8c78de3341"
                                     "8906d11ac976abccb20b091292bff4ea897efcb639ea871cfa95f6de339e4b0a");
    EXPECT_FALSE(CKey{}.SignSchnorrTaproot(message, signature, nullptr, auxiliary));
}

TEST_F(PrivateKey, TaprootSignaturesVerifyUnderTheOutputKey)
{
    const CKey key = CKey::GenerateRandom(true);
    const XOnlyKey internal{key.ComputePubKey()};
    const uint256 no_scripts;
    const uint256 root{"1111111111111111111111111111111111111111111111111111111111111111"};
    std::vector<unsigned char> signature(64);

    ASSERT_TRUE(key.SignSchnorrTaproot(m_hash, signature, nullptr, {}));
    EXPECT_TRUE(internal.VerifySchnorr(m_hash, signature));
    // For signing, a null root means no tweak, and an empty root means the tweak of an output
    // without scripts. TaprootTweak differs: there null stands for no scripts, so the next line
    // passes nullptr and not &no_scripts.
    ASSERT_TRUE(key.SignSchnorrTaproot(m_hash, signature, &no_scripts, {}));
    EXPECT_TRUE(internal.TaprootTweak(nullptr)->first.VerifySchnorr(m_hash, signature));
    ASSERT_TRUE(key.SignSchnorrTaproot(m_hash, signature, &root, {}));
    EXPECT_TRUE(internal.TaprootTweak(&root)->first.VerifySchnorr(m_hash, signature));
}

TEST_F(PrivateKey, OnlyItsOwnPublicKeyMatches)
{
    const CKey key = CKey::GenerateRandom(true);
    CKey uncompressed;
    uncompressed.Set(std::span{key.data(), key.size()}, false);
    EXPECT_TRUE(key.CheckPubKeyMatch(key.ComputePubKey()));
    // The secret is the same, but this key's public form has 65 bytes and not 33, and the match
    // covers the form.
    EXPECT_FALSE(uncompressed.CheckPubKeyMatch(key.ComputePubKey()));
    EXPECT_FALSE(key.CheckPubKeyMatch(CKey::GenerateRandom(true).ComputePubKey()));
    EXPECT_TRUE(KeySanityCheck());
}

TEST_F(PrivateKey, TheDerFormComesBack)
{
    for (const bool compressed : {true, false}) {
        const CKey key = CKey::GenerateRandom(compressed);
        const SecureBytes der = key.ExportDer();
        ASSERT_EQ(der.size(), compressed ? CKey::COMPRESSED_SIZE : CKey::SIZE);
        // After the sequence tag, 81 d3 announces 211 bytes, with the 3 header bytes 214 in all;
        // 82 0113 announces 275, with 4 header bytes 279.
        EXPECT_EQ(BytesToHex(std::span{der}.first(4)), compressed ? "3081d302" : "30820113");
        const std::vector<unsigned char> pubkey = PubKeyBytes(key.ComputePubKey());
        // The public key ends the encoding, so it is compared with the tail.
        EXPECT_TRUE(std::equal(pubkey.begin(), pubkey.end(), der.end() - pubkey.size()));
        CKey loaded;
        ASSERT_TRUE(loaded.LoadDer(der, key.ComputePubKey()));
        EXPECT_EQ(loaded, key);
        // The secret is readable, but loading also demands that it belongs to the given public
        // key.
        EXPECT_FALSE(loaded.LoadDer(der, CKey::GenerateRandom(compressed).ComputePubKey()));
    }
}

TEST_F(PrivateKey, DerReadingLooksOnlyAtTheSecret)
{
    const CPubKey pubkey = KeyFromHex(std::string(63, '0') + "1").ComputePubKey();
    // Each case is a sequence header, the version 02 01 01, then tag 04 with a length and the
    // secret. Unlike a raw key, the secret may be shorter than 32 bytes: the single byte 01 loads
    // as the number 1. Bytes beyond the announced length are ignored, as the ffff case shows.
    const std::vector<std::pair<std::string, bool>> cases{
        {"3081060201010401"
         "01",
         true},
        {"308200060201010401"
         "01"
         "ffff",
         true},
        {"30060201010401"
         "01",
         false}, // short length
        {"3083000006"
         "0201010401"
         "01",
         false}, // three length bytes
        {"3081ff0201010401"
         "01",
         false}, // longer than what is there
        {"3081060201020401"
         "01",
         false}, // version 2
        {"3081060201010402"
         "01",
         false}, // secret cut off
        {"3081060201010401"
         "00",
         false}, // no secret
    };
    for (const auto& [der, accepted] : cases) {
        CKey key;
        EXPECT_EQ(key.LoadDer(ParseHexBytes(der), pubkey), accepted) << der;
        // A refused encoding must leave the key invalid too, not half loaded.
        EXPECT_EQ(key.IsValid(), accepted) << der;
    }
}

TEST_F(PrivateKey, DerivationFollowsThePublishedTree)
{
    ExtKey master;
    master.InitFromSeed(ParseHexBytes("000102030405060708090a0b0c0d0e0f"));
    EXPECT_EQ(Hex(master.key), "e8fbcd77ff32d8be5dffe7cd951518340cae3a9a6acdbe9eeb7ee4f283f8348e");
    EXPECT_EQ(BytesToHex(master.chain_code),
              "873dff81c02f525623fd1fe5167eac3a55a049de3d314bb42ee227ffed37d508");

    ExtKey hardened;
    ASSERT_TRUE(master.DeriveChild(hardened, FIRST_HARDENED));
    EXPECT_EQ(Hex(hardened.key), "edb2e14f9ee77d26dd93b4ecede8d16ed408ce149b6cd80b0715a2d911a0afea");
    EXPECT_EQ(BytesToHex(hardened.chain_code),
              "47fdacbd0f1097043b78c63c20c34ef4ed9a111d980047ad16282c7ae6236141");

    ExtKey normal;
    ASSERT_TRUE(hardened.DeriveChild(normal, 1));
    EXPECT_EQ(Hex(normal.key), "3c6cb8d0f6a264c91ea8b5030fadaa8e538b020f0a387421a12de9319dc93368");
    ExtPubKey normal_public;
    // Child 1 isn't hardened, so it can be reached from the public parent alone, and both routes
    // must meet in the same key.
    ASSERT_TRUE(hardened.ToExtPubKey().DeriveChild(normal_public, 1));
    EXPECT_EQ(normal_public, normal.ToExtPubKey());
    EXPECT_EQ(normal_public.depth, 2);
}

TEST_F(PrivateKey, ExtendedKeysThatMakeNoSenseAreInvalid)
{
    ExtKey master;
    master.InitFromSeed(ParseHexBytes("00"));
    std::array<unsigned char, ExtKey::ENCODED_SIZE> encoded;
    master.Encode(encoded);
    ExtKey read;
    read.Decode(encoded);
    EXPECT_EQ(read, master);
    // Byte 0 is the depth, 1 to 4 the parent's fingerprint, 5 to 8 the child number, 9 to 40 the
    // chain code, and 41 the zero in front of the secret. At depth 0 the fingerprint and the child
    // number must be zero; byte 41 must be zero at any depth.
    for (const size_t position : {1, 8, 41}) {
        auto changed = encoded;
        changed[position] = 1;
        read.Decode(changed);
        EXPECT_FALSE(read.key.IsValid()) << position;
    }

    ExtKey untouched = master;
    // Depth is stored in one byte, so a child of depth 256 cannot be expressed and derivation
    // refuses. The copy was taken while the depth was still 0.
    master.depth = 255;
    EXPECT_FALSE(master.DeriveChild(untouched, 0));
    EXPECT_EQ(untouched.depth, 0);
}

} // namespace
