// Network addresses of every kind, with and without a port.
#pragma once

#include "serialize/serialize.h"
#include "util/format.h"

#include <array>
#include <bit>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <ios>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <netinet/in.h>
#include <sys/socket.h>

// The numbers are stored in network groups and give addresses their order.
enum Network : uint32_t {
    NET_UNROUTABLE = 0, // a classification only, never the network of a stored address
    NET_IPV4,
    NET_IPV6,
    NET_ONION,
    NET_I2P,
    NET_CJDNS,
    NET_INTERNAL, // names such as DNS seeds that stand in the address tables, never a peer
    NET_MAX,
};

constexpr size_t ADDR_IPV4_SIZE = 4;
constexpr size_t ADDR_IPV6_SIZE = 16;
constexpr size_t ADDR_TORV3_SIZE = 32;
constexpr size_t ADDR_I2P_SIZE = 32;
constexpr size_t ADDR_CJDNS_SIZE = 16;
constexpr size_t ADDR_INTERNAL_SIZE = 10;

// How many bytes an address of the network has.
size_t NetworkAddressSize(Network network);

// V1 is the old 16-byte form, which knows IP and internal addresses only; V2 is the form of BIP155.
enum class AddrEncoding { V1, V2 };

// Tells a stream how the addresses in it are written.
struct AddrEncodingParams {
    AddrEncoding encoding;
};

inline constexpr AddrEncodingParams ADDR_ENCODING_V1{AddrEncoding::V1};
inline constexpr AddrEncodingParams ADDR_ENCODING_V2{AddrEncoding::V2};

// An address without a port; by default "::", which is not valid.
class CNetAddr
{
public:
    CNetAddr() = default;
    explicit CNetAddr(const in_addr& address);
    // Recognises the forms that SetFromLegacyIPv6() does.
    explicit CNetAddr(const in6_addr& address, uint32_t scope_id = 0);

    // Takes over everything but the scope id.
    void SetIP(const CNetAddr& other);
    // Stands for a name in the address tables; false for an empty name.
    bool SetInternal(std::string_view name);
    // Reads a Tor v3 ".onion" or a ".b32.i2p" name; any other text changes nothing and gives false.
    bool SetFromOnionOrI2PName(std::string_view name);
    // Reads the 16-byte form, in which IPv4 and internal addresses have prefixes of their own. A retired
    // onion address becomes the invalid "::".
    void SetFromLegacyIPv6(std::span<const unsigned char, ADDR_IPV6_SIZE> bytes);
    // Clears the bits of an IPv4 or IPv6 address that the mask does not have.
    void MaskBytes(std::span<const unsigned char, ADDR_IPV6_SIZE> mask);
    // Turns an IPv6 address of fc00::/8 into the CJDNS address of the same bytes; leaves others alone.
    void ConvertToCJDNS();

    bool IsIPv4() const { return m_network == NET_IPV4; }
    bool IsIPv6() const { return m_network == NET_IPV6; }
    bool IsOnion() const { return m_network == NET_ONION; }
    bool IsI2P() const { return m_network == NET_I2P; }
    bool IsCJDNS() const { return m_network == NET_CJDNS; }
    bool IsInternal() const { return m_network == NET_INTERNAL; }

    bool IsPrivateIPv4() const;        // RFC 1918
    bool IsBenchmarkingIPv4() const;   // RFC 2544
    bool IsLinkLocalIPv4() const;      // RFC 3927
    bool IsSharedAddressSpace() const; // RFC 6598
    bool IsDocumentationIPv4() const;  // RFC 5737
    bool IsDocumentationIPv6() const;  // RFC 3849
    bool Is6to4() const;               // RFC 3964
    bool IsNat64WellKnown() const;     // RFC 6052
    bool IsTeredo() const;             // RFC 4380
    bool IsLinkLocalIPv6() const;      // RFC 4862
    bool IsUniqueLocalIPv6() const;    // RFC 4193
    bool IsIPv4TranslatedIPv6() const; // RFC 6145
    bool IsOrchid() const;             // RFC 4843
    bool IsOrchidV2() const;           // RFC 7343
    bool IsInPrefix2001_470() const;   // a tunnel broker that gives each customer a /36 or less
    bool IsLocal() const;              // loopback, and 0.0.0.0/8
    bool IsBindAny() const;            // the wildcard address

    bool IsValid() const;
    bool IsRoutable() const;
    // The network that must be reachable to connect to this address; NET_UNROUTABLE when none leads there.
    Network GetNetwork() const;
    // As GetNetwork(), but an IPv6 address that carries an IPv4 one counts as IPv4.
    Network GetNetworkClass() const;
    bool IsAddrV1Compatible() const;
    bool HasEmbeddedIPv4() const;
    // The first byte of the carried address is the most significant. Only after HasEmbeddedIPv4().
    uint32_t GetEmbeddedIPv4() const;
    // How well a peer at that address can reach this one of ours: 0 (not at all) to 6 (same overlay network).
    int ReachabilityScoreFrom(const CNetAddr& peer) const;

    bool ToInAddr(in_addr* address) const;
    bool ToIn6Addr(in6_addr* address) const;
    // The address as it is stored, in network order.
    std::span<const unsigned char> StoredBytes() const
    {
        return {m_bytes.data(), NetworkAddressSize(m_network)};
    }
    // The zone of an IPv6 address that came from the system; 0 for none.
    uint32_t ScopeId() const { return m_scope_id; }
    // The 16-byte form where the address has one, else the bytes as stored.
    std::vector<unsigned char> GetAddrBytes() const;
    // All zero for addresses that have no such form.
    std::array<unsigned char, ADDR_IPV6_SIZE> ToLegacyIPv6Bytes() const;
    std::string ToAddrString() const;

    // The scope id plays no part in equality and order.
    friend bool operator==(const CNetAddr& a, const CNetAddr& b)
    {
        return a.m_network == b.m_network && a.m_bytes == b.m_bytes;
    }
    friend std::strong_ordering operator<=>(const CNetAddr& a, const CNetAddr& b)
    {
        if (a.m_network != b.m_network) return a.m_network <=> b.m_network;
        return a.m_bytes <=> b.m_bytes;
    }

    // The stream says by an AddrEncodingParams which form it wants.
    template <typename Sink>
    void Serialize(Sink& sink) const;
    template <typename Source>
    void Unserialize(Source& source);

private:
    static constexpr size_t MAX_ADDRV2_SIZE = 512;

    // The network's number in BIP155. Internal addresses have none.
    uint8_t GetBIP155NetworkId() const;
    // False for an id that this node does not know; throws when the length does not suit a known one.
    bool SetNetworkFromBIP155Id(uint8_t id, uint64_t length);
    void Assign(Network network, std::span<const unsigned char> bytes);
    bool IsIPv6Within(std::initializer_list<unsigned char> prefix) const;
    bool SetFromOnionName(std::string_view name);
    bool SetFromI2PName(std::string_view name);
    // What stands as IPv6 in the second form may be an internal address, or one that has no place there.
    void ResolveIPv6OfV2();
    template <typename Sink>
    void SerializeV2(Sink& sink) const;
    template <typename Source>
    void UnserializeV2(Source& source);

    std::array<unsigned char, 32> m_bytes{}; // zero behind the address
    Network m_network{NET_IPV6};
    uint32_t m_scope_id{0};
};

// An address with a port.
class CService : public CNetAddr
{
public:
    CService() = default;
    CService(const CNetAddr& address, uint16_t port) : CNetAddr{address}, m_port{port} {}
    CService(const in_addr& address, uint16_t port) : CNetAddr{address}, m_port{port} {}
    CService(const in6_addr& address, uint16_t port) : CNetAddr{address}, m_port{port} {}
    explicit CService(const sockaddr_in& address);
    explicit CService(const sockaddr_in6& address);

    uint16_t GetPort() const { return m_port; }

    // AF_UNSPEC for networks without sockets of their own.
    sa_family_t SockAddrFamily() const;
    // `length` is the room at `address`, then what was used of it. False when the network has no such form or
    // the room is too small.
    bool GetSockAddr(sockaddr* address, socklen_t* length) const;
    // False, and nothing changed, unless family and length are those of an IPv4 or IPv6 address.
    bool SetSockAddr(const sockaddr* address, socklen_t length);

    // The byte string by which tables and filters know the service.
    std::vector<unsigned char> GetKey() const;
    std::string ToAddrPortString() const;

    friend bool operator==(const CService&, const CService&) = default;
    friend std::strong_ordering operator<=>(const CService&, const CService&) = default;

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        CNetAddr::Serialize(sink);
        sink << FieldAs<PortFormatter>(m_port);
    }
    template <typename Source>
    void Unserialize(Source& source)
    {
        CNetAddr::Unserialize(source);
        source >> FieldAs<PortFormatter>(m_port);
    }

private:
    using PortFormatter = CustomUintFormatter<2, std::endian::big>;

    uint16_t m_port{0};
};

template <typename Sink>
void CNetAddr::Serialize(Sink& sink) const
{
    if (ParamsOf<AddrEncodingParams>(sink).encoding == AddrEncoding::V2) {
        SerializeV2(sink);
    } else {
        sink.write(ToLegacyIPv6Bytes());
    }
}

template <typename Source>
void CNetAddr::Unserialize(Source& source)
{
    if (ParamsOf<AddrEncodingParams>(source).encoding == AddrEncoding::V2) {
        UnserializeV2(source);
    } else {
        std::array<unsigned char, ADDR_IPV6_SIZE> bytes;
        source.read(bytes);
        SetFromLegacyIPv6(bytes);
    }
}

template <typename Sink>
void CNetAddr::SerializeV2(Sink& sink) const
{
    if (IsInternal()) {
        CNetAddr as_ipv6;
        as_ipv6.Assign(NET_IPV6, ToLegacyIPv6Bytes());
        as_ipv6.SerializeV2(sink);
        return;
    }
    WriteInteger(sink, GetBIP155NetworkId());
    WriteCompactSize(sink, StoredBytes().size());
    sink.write(StoredBytes());
}

template <typename Source>
void CNetAddr::UnserializeV2(Source& source)
{
    const auto id = ReadInteger<uint8_t>(source);
    const uint64_t length = ReadCompactSize(source);
    if (length > MAX_ADDRV2_SIZE) {
        throw std::ios_base::failure(
            tinyformat::formatString("Address too long: %u > %u", length, MAX_ADDRV2_SIZE));
    }
    *this = CNetAddr{};
    if (!SetNetworkFromBIP155Id(id, length)) {
        source.ignore(length);
        return;
    }
    source.read(std::span{m_bytes}.first(length));
    if (IsIPv6()) ResolveIPv6OfV2();
}
