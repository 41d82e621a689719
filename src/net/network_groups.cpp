/*
 * Names the group of an address as a byte string and finds the autonomous system behind it.
 * GetGroup() asks GetMappedAS() first and turns to an address prefix when that gives 0, which is
 * also the answer without a map. The health check runs the same lookup over a list of addresses
 * and logs the counts.
 */
#include "net/network_groups.h"

#include "logging/logger.h"
#include "util/byte_order.h"

#include <array>
#include <set>
#include <span>

namespace {

// How many leading bits name the group of a routable address that carries no IPv4 one.
size_t GroupBits(const CNetAddr& address)
{
    if (address.IsInternal()) return ADDR_INTERNAL_SIZE * 8;
    // Onion and I2P addresses come from keys and say nothing of location, so 4 bits split each
    // network into 16 groups.
    if (address.IsOnion() || address.IsI2P()) return 4;
    if (address.IsCJDNS()) return 12; // the first 8 are the same for all
    return address.IsInPrefix2001_470() ? 36 : 32;
}

} // namespace

std::vector<unsigned char> NetGroupManager::GetGroup(const CNetAddr& address) const
{
    if (const uint32_t asn = GetMappedAS(address); asn != 0) {
        // One group for all addresses of a system, IPv4 and IPv6 alike.
        std::vector<unsigned char> group(1 + sizeof(asn));
        group[0] = NET_IPV6;
        WriteLittleEndian32(&group[1], asn);
        return group;
    }

    std::vector<unsigned char> group{static_cast<unsigned char>(address.GetNetworkClass())};
    // Unroutable addresses of one class share a key of one byte.
    if (!address.IsRoutable() && !address.IsInternal()) return group;
    if (address.HasEmbeddedIPv4()) {
        const uint32_t ipv4 = address.GetEmbeddedIPv4();
        // The upper two bytes make a /16: 0x01020304 adds 1 and 2.
        group.push_back(ipv4 >> 24);
        group.push_back(ipv4 >> 16 & 0xFF);
        return group;
    }
    const size_t bits = GroupBits(address);
    const std::span<const unsigned char> bytes{address.StoredBytes()};
    group.insert(group.end(), bytes.begin(), bytes.begin() + bits / 8);
    // GroupBits() gives multiples of 4, so a remainder is half a byte. For 36 bits, four bytes go
    // in whole and a fifth of 0x2A becomes 0x2F, whatever its lower half held.
    if (bits % 8 != 0) group.push_back(bytes[bits / 8] | 0x0F);
    return group;
}

uint32_t NetGroupManager::GetMappedAS(const CNetAddr& address) const
{
    if (m_asmap.empty()) return 0;
    const Network network = address.GetNetworkClass();
    if (network != NET_IPV4 && network != NET_IPV6) return 0;

    std::array<unsigned char, ADDR_IPV6_SIZE> lookup_key{address.ToLegacyIPv6Bytes()};
    if (address.HasEmbeddedIPv4()) {
        // The map is asked for ::ffff:a.b.c.d, so an IPv6 address that carries an IPv4 one gets
        // the system of the latter.
        lookup_key = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
        WriteBigEndian32(&lookup_key[12], address.GetEmbeddedIPv4());
    }
    return AsmapLookup(m_asmap, lookup_key);
}

void NetGroupManager::ASMapHealthCheck(const std::vector<CNetAddr>& addresses) const
{
    std::set<uint32_t> systems;
    size_t unmapped = 0;
    for (const CNetAddr& address : addresses) {
        if (const uint32_t asn = GetMappedAS(address); asn != 0) {
            systems.insert(asn);
        } else {
            ++unmapped;
        }
    }
    LOG_INFO("ASMap Health Check: %i clearnet peers are mapped to %i ASNs with %i peers being unmapped\n",
             addresses.size(), systems.size(), unmapped);
}
