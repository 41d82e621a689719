/*
 * Feeds known, unknown and empty message types with generated payloads to the node, before a
 * handshake and after one, and checks that its chain stays as it was.
 */
#include "test/unit/net/peers/test_peer.h"

using MessageLoopTest = PeerManagerTest;

// Whatever bytes a message has, the node drops it, answers it or leaves the peer.
TEST_F(MessageLoopTest, NoPayloadEndsTheProcess)
{
    chain.MineBlocks(3);
    FastRandomGenerator random{/*deterministic=*/true};
    std::vector<std::string> types{"alert", ""};
    for (const std::string_view type : KnownMessageTypes()) types.emplace_back(type);
    for (const std::string& type : types) {
        for (const size_t size : {0, 1, 9, 33, 37, 80, 200, 5'000}) {
            for (const unsigned char mask : {0x00, 0x03, 0xff}) {
                std::vector<unsigned char> payload(size);
                random.FillBytes(payload);
                // Mask 0x00 gives zeros, 0x03 gives bytes of 0 to 3, so that one-byte lengths stay
                // small, and 0xff keeps the random bytes.
                for (unsigned char& byte : payload) byte &= mask;
                // Has sent no version, so the message comes before any handshake.
                TestPeer newcomer{*manager, {}};
                newcomer.Say(type, std::span<const unsigned char>{payload});
                TestPeer peer{*manager, {.offered_services = NODE_NETWORK | NODE_BLOOM}};
                peer.Connect();
                peer.Say(type, std::span<const unsigned char>{payload});
                peer.Pass();
            }
        }
    }
    EXPECT_EQ(chain.Tip()->nHeight, 3);
}
