// Ranges of addresses, as bans and permissions name them.
#pragma once

#include "net/network_address.h"

#include <array>
#include <compare>
#include <cstdint>
#include <string>

// By default, and after arguments that make no range, a subnet is invalid and matches nothing.
class CSubNet
{
public:
    CSubNet() = default;
    // A single address.
    explicit CSubNet(const CNetAddr& address);
    CSubNet(const CNetAddr& address, uint8_t prefix_length);
    CSubNet(const CNetAddr& address, const CNetAddr& netmask);

    bool IsValid() const { return m_valid; }
    bool Match(const CNetAddr& address) const;
    std::string ToString() const;

    friend bool operator==(const CSubNet&, const CSubNet&) = default;
    // The order of the ban list: by first address, then by netmask.
    friend std::strong_ordering operator<=>(const CSubNet& a, const CSubNet& b)
    {
        if (a.m_network != b.m_network) return a.m_network <=> b.m_network;
        return a.m_netmask <=> b.m_netmask;
    }

private:
    void SetMasked(const CNetAddr& address);

    CNetAddr m_network;
    std::array<unsigned char, ADDR_IPV6_SIZE> m_netmask{}; // all zero for networks without ranges
    bool m_valid{false};
};
