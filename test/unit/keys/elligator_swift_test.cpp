/*
 * Checks the 64-byte ElligatorSwift encoding of public keys and the secrets agreed with it. Fixed
 * vectors pin decoding and the shared secret, while random keys test that encoding and decoding
 * undo each other and that two sides agree. Encoding needs a private key and entropy; decoding
 * needs only the bytes.
 */
#include "keys/elligator_swift.h"

#include "keys/private_key.h"
#include "util/hex.h"

#include <gtest/gtest.h>

namespace {

// Keeps a signing context alive for the length of each test.
class EllSwift : public testing::Test
{
    SigningContext m_context;
};

// The first two are BIP324's own; the others were computed by a program that follows it word by word.
TEST_F(EllSwift, DecodingFollowsItsDefinition)
{
    // An encoding is two numbers of 32 bytes, u and then t, or 128 hex digits. Here each half that
    // is all zeros takes 64 of them. The expected key is compressed: 02 or 03 for an even or odd
    // y, then x.
    const std::string zeros(64, '0');
    // Used with two different values of t, which must give different keys.
    const std::string u{"27a136e5b394fb36bb2d420f0f88080b10a3d6b2aa05e11ab2715945795e8229"};
    const std::vector<std::pair<std::string, std::string>> cases{
        {zeros + zeros, "02edd1fd3e327ce90cc7a3542614289aee9682003e9cf7dcc9cf2ca9743be5aa0c"},
        {zeros + "01d3475bf7655b0fb2d852921035b2ef607f49069b97454e6795251062741771",
         "03b5da00b73cd6560520e7c364086e7cd23a34bf60d0e707be9fc34d4cd5fdfa2c"},
        // Each of the three candidates for x in turn.
        {"ae97ba94d0eda82f8f6d05584ef8aa38922766581e27a1c08a6a63ec24ede6a4"
         "18f135d25f557203301850c5a38fd547923a736994e3bf911a61dbe22e44158b",
         "032d4544cd9a65eeb5457592b5d4be399ff91a9b9a2e11b07152516110bc6de150"},
        {"0cb1e29c658cda1495e60af593bd04cf0fd630f1f29d0da9953f48f1a09f76b5"
         "6b4cb2424a23d5962217beaddbc496cb8e81973e0becd7b03898d190f9ebdacc",
         "02b996933bb9413f6b9ef30639ebba20515d4794267775fcffd4dfab5d61835904"},
        {"8d116ece1738f7d93d9c172411e20b8f6b0d549b6f03675a1600a35a099950d8"
         "a170b33839263059f28c105d1fb17c2390c192cfd3ac94af0f21ddb66cad4a26",
         "021eb2ead1ffba422de6ed27c30cc927f3f85defadf1ad1805021068847a6dd543"},
        // t = 0, and u^3 + t^2 + 7 = 0.
        {u + zeros, "023e5886fda15cf0e2631f5440e59f980a21eee02af660e0c6eda75dee5303b1f4"},
        {u + "d7619471f90793bd99b2f5fe5b2793713f17b4ad0129b32fc5a95e6cc7533abb",
         "0343b2551880a92349752771ddbc80792eed2d533fffaf41297b621e926e4ae4a8"},
    };
    for (const auto& [ellswift, pubkey] : cases)
        EXPECT_EQ(BytesToHex(PubKeyBytes(EllSwiftKey{ParseHexBytes(ellswift)}.ToPubKey())), pubkey);
}

TEST_F(EllSwift, AnEncodingStandsForItsKey)
{
    // One key has many encodings and the entropy picks among them, so many random pairs are tried.
    // The same key with the same entropy must give the same encoding again.
    for (int round = 0; round < 100; ++round) {
        const CKey key = CKey::GenerateRandom(true);
        // A random private key serves here as a source of 32 random bytes.
        const uint256 entropy{CKey::GenerateRandom(true)};
        const EllSwiftKey ellswift = key.MakeEllSwiftKey(entropy);
        ASSERT_EQ(ellswift.ToPubKey(), key.ComputePubKey());
        ASSERT_EQ(ellswift, key.MakeEllSwiftKey(entropy));
    }
}

TEST_F(EllSwift, TheSharedSecretIsThePublishedOne)
{
    CKey key;
    key.Set(ParseHexBytes("61062ea5071d800bbfd59e2e8b53d47d194b095ae5a4df04936b49772ef0d4d7"), true);
    const EllSwiftKey ours{ParseHexBytes("ec0adff257bbfe500c188c80b4fdd640f6b45a482bbc15fc7cef5931deff0aa1"
                                         "86f6eb9bba7b85dc4dcc28b28722de1e3d9108b985e2967045668f66098e475b")};
    const EllSwiftKey theirs{
        ParseHexBytes("a4a94dfce69b4a2a0a099313d10f9f7e7d649d60501c9e1d274c300e0d89aafa"
                      "ffffffffffffffffffffffffffffffffffffffffffffffffffffffff8faf88d5")};
    // The arguments are the other side's encoding, our own, and whether we are the initiator.
    EXPECT_EQ(BytesToHex(key.ComputeEllSwiftSharedSecret(theirs, ours, true)),
              "c6992a117f5edbea70c3f511d32d26b9798be4b81a62eaee1a5acaa8459a3592");
}

TEST_F(EllSwift, BothSidesFindTheSameSecret)
{
    const CKey first = CKey::GenerateRandom(true);
    const CKey second = CKey::GenerateRandom(true);
    const EllSwiftKey first_public = first.MakeEllSwiftKey(uint256{first});
    const EllSwiftKey second_public = second.MakeEllSwiftKey(uint256{second});
    const SecureBytes secret = first.ComputeEllSwiftSharedSecret(second_public, first_public, true);
    // The secret covers both encodings as well as the shared point, with the initiator's first.
    // The second side therefore passes false to arrive at the same order.
    EXPECT_EQ(secret, second.ComputeEllSwiftSharedSecret(first_public, second_public, false));
    // If both claim to be the initiator, they hash the encodings in opposite orders and the
    // secrets differ.
    EXPECT_NE(secret, second.ComputeEllSwiftSharedSecret(first_public, second_public, true));
}

} // namespace
