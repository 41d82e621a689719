/*
 * Checks two judgements of the node about its peers: which services it wants from them, and whose
 * address counts as recently seen. The first follows from the age of the best block, which the
 * test sets by hand. The second is read back from the address manager once the connection has been
 * finalized.
 */
#include "test/unit/net/peers/test_peer.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST_F(PeerManagerTest, PeersWithRecentBlocksDoWhileWeNeedNoOthers)
{
    constexpr ServiceFlags ALL = NODE_NETWORK | NODE_NETWORK_LIMITED | NODE_WITNESS;
    constexpr ServiceFlags RECENT = NODE_NETWORK_LIMITED | NODE_WITNESS;
    const std::chrono::seconds now{GetMockableTimeSeconds()};
    const std::chrono::seconds spacing{chain.params->consensus.targetSpacing};
    for (const bool is_recent : {true, false}) {
        // The limit is 144 block spacings. One second less and RECENT is enough; at exactly 144
        // the full NODE_NETWORK is wanted again.
        manager->StoreBestBlock(1, now - 144 * spacing + (is_recent ? 1s : 0s));
        EXPECT_EQ(manager->DesirableServiceFlags(RECENT), is_recent ? RECENT : NODE_NETWORK | NODE_WITNESS);
        EXPECT_EQ(manager->DesirableServiceFlags(NODE_NONE), NODE_NETWORK | NODE_WITNESS);
        EXPECT_EQ(manager->HasAllDesirableServiceFlags(RECENT), is_recent);
        EXPECT_TRUE(manager->HasAllDesirableServiceFlags(ALL));
        // Lacks NODE_WITNESS, which is wanted in both cases.
        EXPECT_FALSE(manager->HasAllDesirableServiceFlags(NODE_NETWORK_LIMITED));
    }
}

// Others may hear when an address was last seen.
TEST_F(PeerManagerTest, OnlyPeersThatWeShowAreSeenAlive)
{
    const struct {
        ConnectionType type;
        bool completes_handshake;
        bool is_seen;
    } cases[]{
        {ConnectionType::OUTBOUND_FULL_RELAY, true, true},
        {ConnectionType::OUTBOUND_FULL_RELAY, false, false},
        {ConnectionType::BLOCK_RELAY_ONLY, true, false},
        {ConnectionType::INBOUND, true, false},
    };
    for (const auto& test : cases) {
        // The index changes the address, so that no case finds the entry of another.
        const auto host = static_cast<uint32_t>(0x01010118 + (&test - cases));
        const std::chrono::seconds long_ago{GetMockableTimeSeconds() - 100'000};
        const CAddress address{CService{in_addr{host}, 1'000}, NODE_NETWORK | NODE_WITNESS, long_ago};
        ASSERT_TRUE(addrman.Add({address}, CNetAddr{in_addr{0x01010150}}));
        TestPeer& peer = AddPeer({.type = test.type, .address = address});
        if (test.completes_handshake) peer.Connect();
        // Destroys the peer, whose destructor calls FinalizeNode, before the address is looked up.
        peers.clear();
        const std::vector<CAddress> known = addrman.GetAddr(0, 0, std::nullopt, /*filtered=*/false);
        // Compared by address and port alone, since the time may have changed.
        const auto found = std::ranges::find(known, static_cast<const CService&>(address),
                                             [](const CAddress& a) -> const CService& { return a; });
        ASSERT_NE(found, known.end());
        EXPECT_EQ(found->nLastSeen > long_ago, test.is_seen);
    }
}
