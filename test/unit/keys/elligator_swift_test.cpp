#include "keys/elligator_swift.h"

#include "keys/private_key.h"
#include "util/hex.h"

#include <gtest/gtest.h>

namespace {

class EllSwift : public testing::Test
{
    SigningContext m_context;
};

TEST_F(EllSwift, DecodingFollowsThePublishedVectors)
{
    const std::string zeros(64, '0');
    const std::vector<std::pair<std::string, std::string>> cases{
        {zeros + zeros, "02edd1fd3e327ce90cc7a3542614289aee9682003e9cf7dcc9cf2ca9743be5aa0c"},
    };
    for (const auto& [ellswift, pubkey] : cases)
        EXPECT_EQ(BytesToHex(PubKeyBytes(EllSwiftKey{ParseHexBytes(ellswift)}.ToPubKey())), pubkey);
}

TEST_F(EllSwift, AnEncodingStandsForItsKey)
{
    for (int round = 0; round < 100; ++round) {
        const CKey key = CKey::GenerateRandom(true);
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
    EXPECT_EQ(secret, second.ComputeEllSwiftSharedSecret(first_public, second_public, false));
    EXPECT_NE(secret, second.ComputeEllSwiftSharedSecret(first_public, second_public, true));
}

} // namespace
