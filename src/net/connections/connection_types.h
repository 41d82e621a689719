// What peers are known by, and why and how this node is connected to them.
#pragma once

#include <cstdint>
#include <string>

// Given out in rising order from 0 on, and never twice.
using NodeId = int64_t;

enum class ConnectionType : uint32_t {
    INBOUND,
    OUTBOUND_FULL_RELAY, // blocks, transactions and addresses
    MANUAL,              // asked for by the operator
    FEELER,              // short, to see whether an address is alive
    BLOCK_RELAY_ONLY,
    ADDR_FETCH, // short, to learn addresses
};

enum class TransportProtocolType : uint8_t {
    DETECTING, // not known yet
    V1,
    V2, // encrypted
};

// The names that logs and reports show.
std::string ConnectionTypeName(ConnectionType type);
std::string TransportTypeName(TransportProtocolType type);

// Opened by this node to follow the chain.
bool IsOutboundOrBlockRelay(ConnectionType type);
// Counted when the node looks for networks on which it has too few peers.
bool IsManualOrFullOutbound(ConnectionType type);
// Peers of these types are left when they lack the services that this node wants.
bool ExpectsServices(ConnectionType type);
