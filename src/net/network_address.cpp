/*
 * Keeps an address as a network tag and a zero-padded byte array, and derives validity,
 * routability, text, socket structures and wire forms from them. The constructors and name parsers
 * store their bytes through Assign, which checks the size for the network. The range tests feed
 * IsValid and IsRoutable; GetNetwork builds on those, and the network class and reachability score
 * build on it in turn. CService adds a port and converts to and from sockaddr.
 */
#include "net/network_address.h"

#include "crypto/sha256.h"
#include "crypto/sha3.h"
#include "util/base64.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/text.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>

namespace {

using LegacyBytes = std::array<unsigned char, ADDR_IPV6_SIZE>;

// How the 16-byte form tells other networks from IPv6.
constexpr std::array<unsigned char, 12> IPV4_IN_IPV6_PREFIX{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
constexpr std::array<unsigned char, 6> RETIRED_ONION_PREFIX{0xFD, 0x87, 0xD8, 0x7E, 0xEB, 0x43};
// These 6 bytes and the ADDR_INTERNAL_SIZE bytes of an internal address together fill the 16-byte
// form.
constexpr std::array<unsigned char, 6> INTERNAL_PREFIX{0xFD, 0x6B, 0x88, 0xC0, 0x87, 0x24};

constexpr std::string_view ONION_SUFFIX{".onion"};
constexpr unsigned char ONION_VERSION = 3;
constexpr size_t ONION_CHECKSUM_SIZE = 2;

constexpr std::string_view I2P_SUFFIX{".b32.i2p"};
// The 32 bytes of an I2P address are 256 bits, which take 52 base32 characters without padding;
// the suffix adds 8.
constexpr size_t I2P_NAME_SIZE = 60;

constexpr unsigned char CJDNS_FIRST_BYTE = 0xFC;

// These ids are fixed by BIP155 and travel between nodes, so they must not be renumbered. Id 3 has
// no entry and is treated like any other unknown id.
constexpr uint8_t BIP155_IPV4 = 1;
constexpr uint8_t BIP155_IPV6 = 2;
constexpr uint8_t BIP155_TORV3 = 4;
constexpr uint8_t BIP155_I2P = 5;
constexpr uint8_t BIP155_CJDNS = 6;

struct BIP155Network {
    Network network;
    const char* name;
};

// The inverse of CNetAddr::GetBIP155NetworkId: a network added to one must be added to the other.
// The name is used in the error message for a wrong length.
std::optional<BIP155Network> FindBIP155Network(uint8_t id)
{
    switch (id) {
    case BIP155_IPV4: return BIP155Network{NET_IPV4, "IPv4"};
    case BIP155_IPV6: return BIP155Network{NET_IPV6, "IPv6"};
    case BIP155_TORV3: return BIP155Network{NET_ONION, "TORv3"};
    case BIP155_I2P: return BIP155Network{NET_I2P, "I2P"};
    case BIP155_CJDNS: return BIP155Network{NET_CJDNS, "CJDNS"};
    }
    return std::nullopt;
}

// The first two bytes of SHA3-256 over the tag, the key and the version byte, in this order. Both
// writing and parsing onion names depend on it.
std::array<unsigned char, ONION_CHECKSUM_SIZE> OnionChecksum(std::span<const unsigned char> key)
{
    constexpr std::string_view TAG{".onion checksum"};
    std::array<unsigned char, Sha3_256Hasher::OUTPUT_SIZE> digest;
    Sha3_256Hasher{}
        .Write(AsBytes(TAG.data(), TAG.size()))
        .Write(key)
        .Write(std::span{&ONION_VERSION, 1})
        .Finalize(digest);
    return {digest[0], digest[1]};
}

// Key, checksum and version make 32 + 2 + 1 = 35 bytes, or 280 bits, which is exactly 56 base32
// characters, so no padding appears before the suffix.
std::string OnionAddressText(std::span<const unsigned char> key)
{
    const auto checksum = OnionChecksum(key);
    std::vector<unsigned char> content{key.begin(), key.end()};
    content.insert(content.end(), checksum.begin(), checksum.end());
    content.push_back(ONION_VERSION);
    return Base32Encode(content).append(ONION_SUFFIX);
}

std::string IPv4AddressText(std::span<const unsigned char> bytes)
{
    return tinyformat::formatString("%u.%u.%u.%u", bytes[0], bytes[1], bytes[2], bytes[3]);
}

struct GroupRun {
    size_t start{0};
    size_t length{0};
};

// Finds the longest run of zero groups, and the first one among equals because the comparison is
// strict. For the groups 1,0,0,2,0,0,0,3 the run {1, 2} is replaced by {4, 3}. Without a zero
// group the length stays 0.
GroupRun LongestZeroRun(const std::array<uint16_t, 8>& groups)
{
    GroupRun longest;
    GroupRun current;
    for (size_t i = 0; i < groups.size(); ++i) {
        if (groups[i] != 0) {
            current = {i + 1, 0};
        } else if (++current.length > longest.length) {
            longest = current;
        }
    }
    return longest;
}

std::string IPv6AddressText(std::span<const unsigned char> bytes, uint32_t scope_id)
{
    std::array<uint16_t, 8> groups;
    for (size_t i = 0; i < groups.size(); ++i) groups[i] = ReadBigEndian16(&bytes[2 * i]);
    const GroupRun zeros{LongestZeroRun(groups)};

    std::string text;
    for (size_t i = 0; i < groups.size(); ++i) {
        // A single zero group is written as 0; only two or more are shortened. The groups
        // 1,0,0,2,0,0,0,3 give "1:0:0:2::3": at i = 4 the "::" is added, i moves to 6, and the
        // loop goes on with 7.
        if (zeros.length >= 2 && i == zeros.start) {
            text += "::";
            i += zeros.length - 1;
            continue;
        }
        // After "::" the separator is already there, and the first group needs none.
        if (!text.empty() && text.back() != ':') text += ':';
        // A 16-bit group has at most four hexadecimal digits, so to_chars cannot run out of room
        // here.
        char digits[4];
        text.append(digits, std::to_chars(digits, digits + sizeof(digits), groups[i], 16).ptr);
    }
    if (scope_id != 0) text += '%' + ToStringClassic(scope_id);
    return text;
}

// Columns and rows of the reachability table.
enum AddressKind { KIND_IPV4, KIND_IPV6, KIND_ONION, KIND_I2P, KIND_CJDNS, KIND_TEREDO, KIND_OTHER };

// Teredo has to be tested first, since GetNetwork would report such an address as plain IPv6.
AddressKind KindOf(const CNetAddr& address)
{
    if (address.IsTeredo()) return KIND_TEREDO;
    switch (address.GetNetwork()) {
    case NET_IPV4: return KIND_IPV4;
    case NET_IPV6: return KIND_IPV6;
    case NET_ONION: return KIND_ONION;
    case NET_I2P: return KIND_I2P;
    case NET_CJDNS: return KIND_CJDNS;
    default: return KIND_OTHER;
    }
}

constexpr int SCORE_UNREACHABLE = 0;
// Lies below the 5 of native IPv6 between IPv6 peers and also below the 4 that an IPv4 address of
// ours gets from them.
constexpr int SCORE_WEAK_IPV6 = 3;

// Indexed as [theirs][ours], in the order of AddressKind. There is a row for KIND_OTHER but no
// column, because an address of ours is scored only when it is routable. An onion peer gives our
// onion address 6 and our IPv4 address 4, so the onion address is preferred. All entries are above
// SCORE_UNREACHABLE.
constexpr int REACHABILITY_SCORES[KIND_OTHER + 1][KIND_OTHER]{
    // ours: IPv4, IPv6, onion, I2P, CJDNS, Teredo
    {4, 1, 1, 1, 1, 1}, // theirs: IPv4
    {4, 5, 1, 1, 1, 2}, // IPv6
    {4, 1, 6, 1, 1, 1}, // onion
    {1, 1, 1, 6, 1, 1}, // I2P
    {1, 1, 1, 1, 6, 1}, // CJDNS
    {4, 3, 1, 1, 1, 2}, // Teredo
    {4, 3, 6, 1, 1, 2}, // other
};

} // namespace

size_t NetworkAddressSize(Network network)
{
    switch (network) {
    case NET_IPV4: return ADDR_IPV4_SIZE;
    case NET_IPV6: return ADDR_IPV6_SIZE;
    case NET_ONION: return ADDR_TORV3_SIZE;
    case NET_I2P: return ADDR_I2P_SIZE;
    case NET_CJDNS: return ADDR_CJDNS_SIZE;
    case NET_INTERNAL: return ADDR_INTERNAL_SIZE;
    case NET_UNROUTABLE:
    case NET_MAX: break;
    }
    // The negated string literal is false, so this check fails whenever it is reached, and its
    // text tells why.
    FATAL_CHECK(!"an address is of one of the six networks");
    return 0;
}

CNetAddr::CNetAddr(const in_addr& address)
{
    // An in_addr already holds its bytes in network order, which is the order of m_bytes, so no
    // conversion is needed.
    Assign(NET_IPV4, {reinterpret_cast<const unsigned char*>(&address), sizeof(address)});
}

CNetAddr::CNetAddr(const in6_addr& address, uint32_t scope_id)
{
    // An IPv4-mapped address thereby becomes a NET_IPV4 address, and one with the internal prefix
    // becomes internal.
    SetFromLegacyIPv6(std::span<const unsigned char, ADDR_IPV6_SIZE>{address.s6_addr});
    m_scope_id = scope_id;
}

// The source must not be a view of m_bytes, which is cleared before the copy.
void CNetAddr::Assign(Network network, std::span<const unsigned char> bytes)
{
    FATAL_CHECK(bytes.size() == NetworkAddressSize(network));
    m_network = network;
    // Clears the bytes behind a short address too: IsBindAny compares the whole array, so
    // leftovers of a longer address would falsify it.
    m_bytes.fill(0);
    std::copy(bytes.begin(), bytes.end(), m_bytes.begin());
}

void CNetAddr::SetIP(const CNetAddr& other)
{
    m_network = other.m_network;
    m_bytes = other.m_bytes;
}

// The address is the start of the SHA-256 digest of the name, so the same name gives the same
// address each time. An empty name is refused and leaves the address as it was.
bool CNetAddr::SetInternal(std::string_view name)
{
    if (name.empty()) return false;
    std::array<unsigned char, Sha256Hasher::OUTPUT_SIZE> digest;
    Sha256Hasher{}
        .Write(reinterpret_cast<const unsigned char*>(name.data()), name.size())
        .Finalize(digest.data());
    Assign(NET_INTERNAL, std::span{digest}.first(ADDR_INTERNAL_SIZE));
    return true;
}

bool CNetAddr::SetFromOnionOrI2PName(std::string_view name)
{
    if (name.find('\0') != name.npos) return false;
    return SetFromOnionName(name) || SetFromI2PName(name);
}

// The suffix must be in lower case here, which is why ResolveHostAddresses lowers the name first.
// The address changes only after length, version and checksum have all matched.
bool CNetAddr::SetFromOnionName(std::string_view name)
{
    if (name.size() <= ONION_SUFFIX.size() || !name.ends_with(ONION_SUFFIX)) return false;
    name.remove_suffix(ONION_SUFFIX.size());
    const auto content = Base32Decode(name);
    if (!content || content->size() != ADDR_TORV3_SIZE + ONION_CHECKSUM_SIZE + 1) return false;
    if (content->back() != ONION_VERSION) return false;
    const std::span<const unsigned char> key{std::span{*content}.first(ADDR_TORV3_SIZE)};
    const auto checksum = OnionChecksum(key);
    if (!std::equal(checksum.begin(), checksum.end(), key.end())) return false;
    Assign(NET_ONION, key);
    return true;
}

bool CNetAddr::SetFromI2PName(std::string_view name)
{
    if (name.size() != I2P_NAME_SIZE) return false;
    const size_t address_size = I2P_NAME_SIZE - I2P_SUFFIX.size();
    if (LowercaseAscii(name.substr(address_size)) != I2P_SUFFIX) return false;
    // Base32 text comes in blocks of 8 characters. The name carries 52 without padding, so four
    // "=" fill it up to 56 for the decoder.
    const auto content = Base32Decode(std::string{name.substr(0, address_size)} + "====");
    if (!content || content->size() != ADDR_I2P_SIZE) return false;
    Assign(NET_I2P, *content);
    return true;
}

void CNetAddr::SetFromLegacyIPv6(std::span<const unsigned char, ADDR_IPV6_SIZE> bytes)
{
    if (StartsWithBytes(bytes, IPV4_IN_IPV6_PREFIX)) {
        Assign(NET_IPV4, bytes.subspan(IPV4_IN_IPV6_PREFIX.size()));
    } else if (StartsWithBytes(bytes, RETIRED_ONION_PREFIX)) {
        // All zeros is the unspecified IPv6 address, which IsValid rejects, so a retired onion
        // address is read without error but never used as valid.
        Assign(NET_IPV6, LegacyBytes{});
    } else if (StartsWithBytes(bytes, INTERNAL_PREFIX)) {
        Assign(NET_INTERNAL, bytes.subspan(INTERNAL_PREFIX.size()));
    } else {
        Assign(NET_IPV6, bytes);
    }
}

// Meant for 16 bytes that arrived tagged as IPv6. The internal prefix is still honoured, while
// embedded IPv4 and retired onion addresses become all zeros and hence invalid, unlike in
// SetFromLegacyIPv6, which accepts the IPv4 ones.
void CNetAddr::ResolveIPv6OfV2()
{
    if (StartsWithBytes(m_bytes, INTERNAL_PREFIX)) {
        SetFromLegacyIPv6(ToLegacyIPv6Bytes());
    } else if (StartsWithBytes(m_bytes, IPV4_IN_IPV6_PREFIX) ||
               StartsWithBytes(m_bytes, RETIRED_ONION_PREFIX)) {
        m_bytes.fill(0);
    }
}

void CNetAddr::MaskBytes(std::span<const unsigned char, ADDR_IPV6_SIZE> mask)
{
    for (size_t i = 0; i < mask.size(); ++i) m_bytes[i] &= mask[i];
}

// Only the tag changes, as both networks use the same 16 bytes. It matters for routing: as IPv6
// the address counts as unique local and is not routable, as CJDNS it is.
void CNetAddr::ConvertToCJDNS()
{
    if (IsIPv6() && m_bytes[0] == CJDNS_FIRST_BYTE) m_network = NET_CJDNS;
}

// Compares whole bytes only. A prefix whose length is no multiple of 8 needs an extra test of its
// last bits, as in IsOrchid.
bool CNetAddr::IsIPv6Within(std::initializer_list<unsigned char> prefix) const
{
    return IsIPv6() && StartsWithBytes(m_bytes, prefix);
}

bool CNetAddr::IsPrivateIPv4() const
{
    if (!IsIPv4()) return false;
    return m_bytes[0] == 10 || (m_bytes[0] == 172 && m_bytes[1] >= 16 && m_bytes[1] <= 31) ||
           (m_bytes[0] == 192 && m_bytes[1] == 168);
}

bool CNetAddr::IsBenchmarkingIPv4() const
{
    return IsIPv4() && m_bytes[0] == 198 && (m_bytes[1] == 18 || m_bytes[1] == 19);
}

bool CNetAddr::IsLinkLocalIPv4() const { return IsIPv4() && m_bytes[0] == 169 && m_bytes[1] == 254; }

bool CNetAddr::IsSharedAddressSpace() const
{
    // The range has a 10-bit prefix, so the second byte runs from 64 to 127.
    return IsIPv4() && m_bytes[0] == 100 && m_bytes[1] >= 64 && m_bytes[1] <= 127;
}

bool CNetAddr::IsDocumentationIPv4() const
{
    if (!IsIPv4()) return false;
    // Shifting out the last byte leaves the first three: 192, 0, 2 and any fourth byte give
    // 0xC00002.
    const uint32_t first_three = ReadBigEndian32(m_bytes.data()) >> 8;
    return first_three == 0xC00002 || first_three == 0xC63364 || first_three == 0xCB0071;
}

bool CNetAddr::IsDocumentationIPv6() const { return IsIPv6Within({0x20, 0x01, 0x0D, 0xB8}); }

bool CNetAddr::Is6to4() const { return IsIPv6Within({0x20, 0x02}); }

bool CNetAddr::IsNat64WellKnown() const
{
    return IsIPv6Within({0x00, 0x64, 0xFF, 0x9B, 0, 0, 0, 0, 0, 0, 0, 0});
}

// The two zero bytes are part of the prefix; without them the ORCHID and documentation ranges
// would match as well.
bool CNetAddr::IsTeredo() const { return IsIPv6Within({0x20, 0x01, 0x00, 0x00}); }

bool CNetAddr::IsLinkLocalIPv6() const { return IsIPv6Within({0xFE, 0x80, 0, 0, 0, 0, 0, 0}); }

// Clearing the lowest bit lets both 0xFC and 0xFD match with one comparison.
bool CNetAddr::IsUniqueLocalIPv6() const { return IsIPv6() && (m_bytes[0] & 0xFE) == 0xFC; }

bool CNetAddr::IsIPv4TranslatedIPv6() const
{
    return IsIPv6Within({0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0, 0});
}

// A 28-bit prefix: three whole bytes and the upper half of the fourth. IsOrchidV2 differs only in
// that half byte.
bool CNetAddr::IsOrchid() const { return IsIPv6Within({0x20, 0x01, 0x00}) && (m_bytes[3] & 0xF0) == 0x10; }

bool CNetAddr::IsOrchidV2() const { return IsIPv6Within({0x20, 0x01, 0x00}) && (m_bytes[3] & 0xF0) == 0x20; }

bool CNetAddr::IsInPrefix2001_470() const { return IsIPv6Within({0x20, 0x01, 0x04, 0x70}); }

bool CNetAddr::IsLocal() const
{
    if (IsIPv4()) return m_bytes[0] == 0 || m_bytes[0] == 127;
    return IsIPv6Within({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1});
}

bool CNetAddr::IsBindAny() const { return (IsIPv4() || IsIPv6()) && m_bytes == decltype(m_bytes){}; }

bool CNetAddr::IsValid() const
{
    switch (m_network) {
    case NET_IPV4: {
        const uint32_t address = ReadBigEndian32(m_bytes.data());
        return address != INADDR_ANY && address != INADDR_BROADCAST;
    }
    case NET_IPV6: return !IsBindAny() && !IsDocumentationIPv6();
    // The tag can come from a BIP155 id with arbitrary bytes behind it, so the first byte is
    // checked here.
    case NET_CJDNS: return m_bytes[0] == CJDNS_FIRST_BYTE;
    case NET_ONION:
    case NET_I2P: return true;
    // Internal addresses end up here and are invalid, hence not routable either.
    default: return false;
    }
}

bool CNetAddr::IsRoutable() const
{
    // The range tests apply to IPv4 and IPv6 only, so onion, I2P and CJDNS addresses are routable
    // as soon as they are valid.
    return IsValid() && !(IsPrivateIPv4() || IsBenchmarkingIPv4() || IsLinkLocalIPv4() ||
                          IsSharedAddressSpace() || IsDocumentationIPv4() || IsLinkLocalIPv6() ||
                          IsUniqueLocalIPv6() || IsOrchid() || IsOrchidV2() || IsLocal());
}

Network CNetAddr::GetNetwork() const
{
    // Has to come first, because an internal address is not routable and would otherwise be
    // reported as NET_UNROUTABLE.
    if (IsInternal()) return NET_INTERNAL;
    return IsRoutable() ? m_network : NET_UNROUTABLE;
}

// An IPv6 address that carries an IPv4 address counts as IPv4, so that tunnelled addresses are
// classed with the IPv4 network behind them.
Network CNetAddr::GetNetworkClass() const
{
    const Network network = GetNetwork();
    return network == NET_IPV6 && HasEmbeddedIPv4() ? NET_IPV4 : network;
}

bool CNetAddr::IsAddrV1Compatible() const { return IsIPv4() || IsIPv6() || IsInternal(); }

bool CNetAddr::HasEmbeddedIPv4() const
{
    return (IsIPv4() || IsIPv4TranslatedIPv6() || IsNat64WellKnown() || Is6to4() || IsTeredo()) &&
           IsRoutable();
}

// Call this only when HasEmbeddedIPv4 holds; for other addresses the check below fails. The result
// is in host order: 6to4 bytes 20 02 C0 00 02 04 give 0xC0000204.
uint32_t CNetAddr::GetEmbeddedIPv4() const
{
    if (IsIPv4()) return ReadBigEndian32(&m_bytes[0]);
    if (IsNat64WellKnown() || IsIPv4TranslatedIPv6()) return ReadBigEndian32(&m_bytes[12]);
    if (Is6to4()) return ReadBigEndian32(&m_bytes[2]);
    FATAL_CHECK(IsTeredo());
    // Teredo stores the client's IPv4 address with all bits inverted: 0x3FFFFDFB stands for
    // 0xC0000204.
    return ~ReadBigEndian32(&m_bytes[12]);
}

int CNetAddr::ReachabilityScoreFrom(const CNetAddr& peer) const
{
    // Also keeps the column index in range, since a routable address is never KIND_OTHER.
    if (!IsRoutable()) return SCORE_UNREACHABLE;
    const AddressKind ours = KindOf(*this);
    const AddressKind theirs = KindOf(peer);
    const bool is_tunnelled = Is6to4() || IsNat64WellKnown() || IsIPv4TranslatedIPv6();
    // Teredo is not among the tunnels above because it has its own row and column in the table.
    if (is_tunnelled && theirs == KIND_IPV6) return SCORE_WEAK_IPV6;
    return REACHABILITY_SCORES[theirs][ours];
}

bool CNetAddr::ToInAddr(in_addr* address) const
{
    if (!IsIPv4()) return false;
    std::memcpy(address, m_bytes.data(), ADDR_IPV4_SIZE);
    return true;
}

bool CNetAddr::ToIn6Addr(in6_addr* address) const
{
    if (!IsIPv6() && !IsCJDNS()) return false;
    std::memcpy(address, m_bytes.data(), ADDR_IPV6_SIZE);
    return true;
}

// IPv4, IPv6 and internal addresses come out in the 16-byte form, the others as their plain stored
// bytes, so the length depends on the network.
std::vector<unsigned char> CNetAddr::GetAddrBytes() const
{
    if (IsAddrV1Compatible()) {
        const LegacyBytes bytes{ToLegacyIPv6Bytes()};
        return {bytes.begin(), bytes.end()};
    }
    return {StoredBytes().begin(), StoredBytes().end()};
}

// The prefix and the stored bytes add up to 16: 12 + 4 for IPv4, 6 + 10 for internal, 0 + 16 for
// IPv6. An address that does not fit this form gives all zeros.
LegacyBytes CNetAddr::ToLegacyIPv6Bytes() const
{
    LegacyBytes bytes{};
    if (!IsAddrV1Compatible()) return bytes;
    auto position = bytes.begin();
    if (IsIPv4()) position = std::copy(IPV4_IN_IPV6_PREFIX.begin(), IPV4_IN_IPV6_PREFIX.end(), position);
    if (IsInternal()) position = std::copy(INTERNAL_PREFIX.begin(), INTERNAL_PREFIX.end(), position);
    std::copy(StoredBytes().begin(), StoredBytes().end(), position);
    return bytes;
}

std::string CNetAddr::ToAddrString() const
{
    switch (m_network) {
    case NET_IPV4: return IPv4AddressText(StoredBytes());
    case NET_IPV6: return IPv6AddressText(StoredBytes(), m_scope_id);
    case NET_CJDNS: return IPv6AddressText(StoredBytes(), 0);
    case NET_ONION: return OnionAddressText(StoredBytes());
    case NET_I2P: return Base32Encode(StoredBytes(), /*padding=*/false).append(I2P_SUFFIX);
    default: return Base32Encode(StoredBytes()) + ".internal";
    }
}

// Internal addresses have no id of their own, so the caller must handle them before asking.
uint8_t CNetAddr::GetBIP155NetworkId() const
{
    switch (m_network) {
    case NET_IPV4: return BIP155_IPV4;
    case NET_IPV6: return BIP155_IPV6;
    case NET_ONION: return BIP155_TORV3;
    case NET_I2P: return BIP155_I2P;
    case NET_CJDNS: return BIP155_CJDNS;
    default: break;
    }
    FATAL_CHECK(!"an internal address is written as IPv6");
    return 0;
}

// An unknown id gives false, which lets the caller pass over the address, whereas a known id with
// a wrong length throws. In both cases the address is unchanged. On success only the tag is set,
// and the caller still has to fill in the bytes.
bool CNetAddr::SetNetworkFromBIP155Id(uint8_t id, uint64_t length)
{
    const auto known = FindBIP155Network(id);
    if (!known) return false;
    const size_t expected_length = NetworkAddressSize(known->network);
    if (length != expected_length) {
        throw std::ios_base::failure(tinyformat::formatString(
            "BIP155 %s address with length %u (should be %u)", known->name, length, expected_length));
    }
    m_network = known->network;
    return true;
}

CService::CService(const sockaddr_in& address) : CNetAddr{address.sin_addr}, m_port{ntohs(address.sin_port)}
{
    FATAL_CHECK(address.sin_family == AF_INET);
}

CService::CService(const sockaddr_in6& address)
    : CNetAddr{address.sin6_addr, address.sin6_scope_id}, m_port{ntohs(address.sin6_port)}
{
    FATAL_CHECK(address.sin6_family == AF_INET6);
}

// AF_UNSPEC means that the address has no socket form, as with onion and I2P.
sa_family_t CService::SockAddrFamily() const
{
    if (IsIPv4()) return AF_INET;
    return IsIPv6() || IsCJDNS() ? AF_INET6 : AF_UNSPEC;
}

// On entry *length is the room at address, on success the size written. When the room is too small
// or the network has no socket form, neither is touched.
bool CService::GetSockAddr(sockaddr* address, socklen_t* length) const
{
    if (IsIPv4() && *length >= sizeof(sockaddr_in)) {
        sockaddr_in ipv4{};
        ipv4.sin_family = AF_INET;
        ipv4.sin_port = htons(m_port);
        ToInAddr(&ipv4.sin_addr);
        *length = sizeof(ipv4);
        std::memcpy(address, &ipv4, sizeof(ipv4));
        return true;
    }
    if ((IsIPv6() || IsCJDNS()) && *length >= sizeof(sockaddr_in6)) {
        sockaddr_in6 ipv6{};
        ipv6.sin6_family = AF_INET6;
        ipv6.sin6_port = htons(m_port);
        ipv6.sin6_scope_id = ScopeId();
        ToIn6Addr(&ipv6.sin6_addr);
        *length = sizeof(ipv6);
        std::memcpy(address, &ipv6, sizeof(ipv6));
        return true;
    }
    return false;
}

// The length must match the structure exactly, while GetSockAddr accepts a larger buffer. On false
// the service keeps its old value.
bool CService::SetSockAddr(const sockaddr* address, socklen_t length)
{
    if (address->sa_family == AF_INET && length == sizeof(sockaddr_in)) {
        sockaddr_in ipv4;
        std::memcpy(&ipv4, address, sizeof(ipv4));
        *this = CService{ipv4};
        return true;
    }
    if (address->sa_family == AF_INET6 && length == sizeof(sockaddr_in6)) {
        sockaddr_in6 ipv6;
        std::memcpy(&ipv6, address, sizeof(ipv6));
        *this = CService{ipv6};
        return true;
    }
    return false;
}

// The address bytes followed by the port, high byte first: port 8333 is 0x208D and adds 0x20,
// 0x8D. An IPv4 service thus has a key of 18 bytes.
std::vector<unsigned char> CService::GetKey() const
{
    std::vector<unsigned char> key{GetAddrBytes()};
    key.push_back(m_port >> 8);
    key.push_back(m_port & 0xFF);
    return key;
}

std::string CService::ToAddrPortString() const
{
    const std::string port{ToStringClassic(m_port)};
    // The brackets keep the colons of the address apart from the one before the port.
    if (IsIPv6() || IsCJDNS()) return '[' + ToAddrString() + "]:" + port;
    return ToAddrString() + ':' + port;
}
