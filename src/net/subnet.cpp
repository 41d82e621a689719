/*
 * Builds a range as a network address plus a netmask and tests addresses against it. The
 * constructors return early on unusable arguments, which leaves the subnet invalid; the two that
 * take a prefix length or netmask end in SetMasked(). Networks other than IPv4 and IPv6 have no
 * ranges and match by equality.
 */
#include "net/subnet.h"

#include "util/text.h"

#include <algorithm>
#include <bit>
#include <span>

namespace {

bool HasRanges(const CNetAddr& address) { return address.IsIPv4() || address.IsIPv6(); }

// Whether the mask is a row of ones followed by zeros only.
bool IsContiguous(std::span<const unsigned char> mask)
{
    bool ended = false;
    for (const unsigned char byte : mask) {
        if (ended && byte != 0) return false;
        if (std::countl_one(byte) != std::popcount(byte)) return false;
        ended = byte != 0xFF;
    }
    return true;
}

} // namespace

CSubNet::CSubNet(const CNetAddr& address) : m_valid{!address.IsInternal()}
{
    if (!m_valid) return;
    if (HasRanges(address)) std::fill_n(m_netmask.begin(), address.StoredBytes().size(), 0xFF);
    m_network = address;
}

CSubNet::CSubNet(const CNetAddr& address, uint8_t prefix_length)
{
    if (!HasRanges(address) || prefix_length > address.StoredBytes().size() * 8) return;
    for (size_t i = 0; prefix_length > 0; ++i) {
        const int bits = std::min<int>(prefix_length, 8);
        // A prefix length of 20 gives 0xFF, 0xFF and 0xF0; the remaining bytes stay zero.
        m_netmask[i] = static_cast<unsigned char>(0xFF << (8 - bits));
        prefix_length -= bits;
    }
    SetMasked(address);
}

CSubNet::CSubNet(const CNetAddr& address, const CNetAddr& netmask)
{
    const auto mask = netmask.StoredBytes();
    const bool same_network = address.IsIPv4() ? netmask.IsIPv4() : address.IsIPv6() && netmask.IsIPv6();
    if (!same_network || !IsContiguous(mask)) return;
    std::copy(mask.begin(), mask.end(), m_netmask.begin());
    SetMasked(address);
}

void CSubNet::SetMasked(const CNetAddr& address)
{
    m_network = address;
    // The stored address is masked because Match() compares it with a masked one.
    m_network.MaskBytes(m_netmask);
    m_valid = true;
}

bool CSubNet::Match(const CNetAddr& address) const
{
    if (!m_valid || !address.IsValid()) return false;
    if (!HasRanges(m_network)) return address == m_network;
    CNetAddr masked{address};
    masked.MaskBytes(m_netmask);
    return masked == m_network;
}

std::string CSubNet::ToString() const
{
    std::string text{m_network.ToAddrString()};
    if (!HasRanges(m_network)) return text;
    int prefix_length = 0;
    // Counting leading ones per byte is enough because the mask is contiguous.
    for (const unsigned char byte : m_netmask) prefix_length += std::countl_one(byte);
    return text + '/' + ToStringClassic(prefix_length);
}
