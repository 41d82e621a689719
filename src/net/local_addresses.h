// The addresses of this node, as far as it knows them, with the ports to advertise.
#pragma once

#include "net/network_address.h"

#include <atomic>
#include <cstdint>
#include <map>

// How sure the node is of an address. Being told of it once more adds to the score.
enum LocalAddressScore : int {
    LOCAL_INTERFACE = 1, // an address of the host
    LOCAL_BIND = 2,      // listened on by request
    LOCAL_MAPPED = 3,    // forwarded by the gateway
    LOCAL_MANUAL = 4,    // -externalip, and our own onion and I2P addresses
};

struct LocalServiceInfo {
    int score;
    uint16_t port;
};

extern std::atomic<bool> g_listen_enabled;   // -listen
extern std::atomic<bool> g_discover_enabled; // -discover: below LOCAL_MANUAL nothing is recorded without it
extern std::atomic<uint16_t> g_listen_port;  // the port to advertise

// All of these may be called from any thread. The port is no part of what identifies an address.

// False when the address is of no use to peers.
bool AddLocal(const CService& service, int score);
// With the port that this node listens on.
bool AddLocal(const CNetAddr& address, int score);
void RemoveLocal(const CService& service);
bool IsOurLocalAddress(const CService& service);
// A peer sees us at this address, which makes it one point surer. False when it is none of ours.
bool MarkLocalAddressSeen(const CService& service);
std::map<CNetAddr, LocalServiceInfo> CopyLocalAddresses();

// Adds the addresses of the host's interfaces, if discovery is on.
void Discover();
