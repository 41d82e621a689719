// Which inbound peer has to go when a new one comes and all slots are taken.
#pragma once

#include "net/connections/connection_types.h"
#include "net/network_address.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

struct NodeEvictionCandidate {
    NodeId m_node_id;
    std::chrono::seconds m_connected_time;
    std::chrono::microseconds m_min_ping;
    std::chrono::seconds m_last_block_time;
    std::chrono::seconds m_last_tx_time;
    bool m_has_wanted_services;
    bool m_relays_txs;
    bool m_bloom_filter_loaded;
    uint64_t m_keyed_net_group;
    bool m_prefer_evict;
    bool m_is_local;
    Network m_network;
    bool m_noban;
    ConnectionType m_conn_type;
};

// Protects the peers that an attacker finds hard to imitate, and chooses the youngest one of the largest
// network group among the others. None when all are protected.
std::optional<NodeId> SelectNodeToEvict(std::vector<NodeEvictionCandidate>&& candidates);

// Takes out half of the candidates: up to a quarter of all by networks with few peers, the rest by uptime.
// What is left is ordered by uptime, the shortest first.
void ProtectEvictionCandidatesByRatio(std::vector<NodeEvictionCandidate>& candidates);
