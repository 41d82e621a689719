#include "net/connections/eviction.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <set>

namespace {

using namespace std::chrono_literals;
using Candidates = std::vector<NodeEvictionCandidate>;

// Peers of distinct groups that nothing else distinguishes; a higher id came later.
Candidates MakeCandidates(int count, const std::function<void(NodeEvictionCandidate&)>& change = {})
{
    Candidates candidates;
    for (int id = 0; id < count; ++id) {
        candidates.push_back({.m_node_id = id,
                              .m_connected_time = std::chrono::seconds{1000 + id},
                              .m_min_ping = std::chrono::microseconds{1000},
                              .m_last_block_time = 0s,
                              .m_last_tx_time = 0s,
                              .m_has_wanted_services = false,
                              .m_relays_txs = true,
                              .m_bloom_filter_loaded = false,
                              .m_keyed_net_group = static_cast<uint64_t>(id),
                              .m_prefer_evict = false,
                              .m_is_local = false,
                              .m_network = NET_IPV4,
                              .m_noban = false,
                              .m_conn_type = ConnectionType::INBOUND});
        if (change) change(candidates.back());
    }
    return candidates;
}

// The ids of those that stay unprotected.
std::set<NodeId> AfterRatio(Candidates candidates)
{
    ProtectEvictionCandidatesByRatio(candidates);
    std::set<NodeId> ids;
    for (const auto& candidate : candidates) ids.insert(candidate.m_node_id);
    return ids;
}

TEST(EvictionTest, SomePeersAreNeverEvicted)
{
    EXPECT_EQ(SelectNodeToEvict({}), std::nullopt);
    EXPECT_EQ(SelectNodeToEvict(MakeCandidates(100, [](auto& peer) { peer.m_noban = true; })), std::nullopt);
    EXPECT_EQ(
        SelectNodeToEvict(MakeCandidates(100, [](auto& peer) { peer.m_conn_type = ConnectionType::MANUAL; })),
        std::nullopt);
    // Four each by group, transactions and blocks, eight by ping.
    EXPECT_EQ(SelectNodeToEvict(MakeCandidates(20)), std::nullopt);
    EXPECT_NE(SelectNodeToEvict(MakeCandidates(21)), std::nullopt);
}

TEST(EvictionTest, WhatHelpsTheNodeProtectsAPeer)
{
    const std::function<void(NodeEvictionCandidate&)> merits[]{
        [](auto& peer) { peer.m_min_ping = std::chrono::microseconds{1}; },
        [](auto& peer) { peer.m_last_tx_time = 5s; },
        [](auto& peer) { peer.m_last_block_time = 5s; },
        [](auto& peer) {
            peer.m_relays_txs = false;
            peer.m_has_wanted_services = true;
        },
    };
    for (const auto& merit : merits) {
        // All of one group but for the peers with merit: these would be the first to go by their number.
        const auto evicted = SelectNodeToEvict(MakeCandidates(100, [&](auto& peer) {
            const bool has_merit = peer.m_node_id >= 96;
            peer.m_keyed_net_group = has_merit ? 1 : 1000 + peer.m_node_id;
            if (has_merit) merit(peer);
        }));
        ASSERT_TRUE(evicted);
        EXPECT_LT(*evicted, 96);
    }
}

TEST(EvictionTest, TheYoungestOfTheLargestGroupGoes)
{
    // Three groups beside single peers; two are of the largest size.
    const auto group_of = [](NodeId id) -> uint64_t {
        if (id >= 80 && id < 86) return 1;
        if (id >= 90 && id < 96) return 2;
        if (id >= 96) return 3;
        return 1000 + id;
    };
    const auto peers = [&](NodeId preferred) {
        return MakeCandidates(100, [&, preferred](auto& peer) {
            peer.m_keyed_net_group = group_of(peer.m_node_id);
            peer.m_prefer_evict = peer.m_node_id == preferred;
            // Others take the places that are given by ping and time.
            if (peer.m_node_id < 30) {
                peer.m_min_ping = std::chrono::microseconds{1};
                peer.m_last_tx_time = peer.m_last_block_time = 5s;
            }
        });
    };
    EXPECT_EQ(SelectNodeToEvict(peers(-1)), 95);
    EXPECT_EQ(SelectNodeToEvict(peers(99)), 99);
}

TEST(EvictionTest, HalfIsProtectedByUptimeAndRareNetworks)
{
    EXPECT_EQ(AfterRatio(MakeCandidates(7)), (std::set<NodeId>{3, 4, 5, 6}));
    // A quarter goes to rare networks, even if their peers are the youngest.
    EXPECT_EQ(AfterRatio(MakeCandidates(8,
                                        [](auto& peer) {
                                            if (peer.m_node_id >= 5) peer.m_network = NET_ONION;
                                            if (peer.m_node_id == 7) peer.m_network = NET_I2P;
                                        })),
              (std::set<NodeId>{2, 3, 4, 6}));
    EXPECT_EQ(AfterRatio(MakeCandidates(8, [](auto& peer) { peer.m_is_local = peer.m_node_id >= 4; })),
              (std::set<NodeId>{2, 3, 6, 7}));
}

} // namespace
