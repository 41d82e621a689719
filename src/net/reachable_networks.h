// The networks that this node connects to, and whose addresses it advertises.
#pragma once

#include "net/network_address.h"

#include <atomic>

// May be used from any thread. At first every network is reachable.
class ReachableNetworks
{
public:
    void Add(Network network);
    void Remove(Network network);
    void RemoveAll();

    bool Contains(Network network) const;
    bool Contains(const CNetAddr& address) const { return Contains(address.GetNetwork()); }

private:
    static constexpr uint32_t Bit(Network network) { return uint32_t{1} << network; }

    std::atomic<uint32_t> m_networks{Bit(NET_MAX) - 1};
};

extern ReachableNetworks g_reachable_networks;
