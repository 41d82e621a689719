// Rights that the operator grants to peers, by the address they connect to or come from.
#pragma once

#include "net/network_address.h"
#include "net/subnet.h"
#include "util/translation.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Some rights imply others and hold their bits.
enum class NetPermissionFlags : uint32_t {
    None = 0,
    BloomFilter = 1 << 1,
    Relay = 1 << 3,
    ForceRelay = (1 << 2) | Relay,
    Download = 1 << 6,
    NoBan = (1 << 4) | Download,
    Mempool = 1 << 5,
    Addr = 1 << 7,
    All = BloomFilter | ForceRelay | Relay | NoBan | Mempool | Download | Addr,
    // The option named no rights, so the peer gets the usual ones.
    Implicit = uint32_t{1} << 31,
};

constexpr NetPermissionFlags operator|(NetPermissionFlags a, NetPermissionFlags b)
{
    return static_cast<NetPermissionFlags>(static_cast<uint32_t>(a) | static_cast<uint32_t>(b));
}

// A line of help for each right.
inline constexpr std::array<std::string_view, 7> NetPermissionsDoc{
    "bloomfilter (allow requesting BIP37 filtered blocks and transactions)",
    "noban (do not ban for misbehavior; implies download)",
    "forcerelay (relay transactions that are already in the mempool; implies relay)",
    "relay (relay even in -blocksonly mode, and unlimited transaction announcements)",
    "mempool (allow requesting BIP35 mempool contents)",
    "download (allow getheaders during IBD, no disconnect after maxuploadtarget limit)",
    "addr (responses to GETADDR avoid hitting the cache and contain random records with the most up-to-date "
    "info)",
};

enum class ConnectionDirection : uint8_t {
    None = 0,
    In = 1,
    Out = 2,
    Both = In | Out,
};

constexpr ConnectionDirection operator|(ConnectionDirection a, ConnectionDirection b)
{
    return static_cast<ConnectionDirection>(static_cast<uint8_t>(a) | static_cast<uint8_t>(b));
}
constexpr ConnectionDirection& operator|=(ConnectionDirection& a, ConnectionDirection b) { return a = a | b; }
// Whether the two have a direction in common.
constexpr bool operator&(ConnectionDirection a, ConnectionDirection b)
{
    return (static_cast<uint8_t>(a) & static_cast<uint8_t>(b)) != 0;
}

class NetPermissions
{
public:
    // True only when every bit of `flag` is there.
    static constexpr bool HasFlag(NetPermissionFlags flags, NetPermissionFlags flag)
    {
        return (static_cast<uint32_t>(flags) & static_cast<uint32_t>(flag)) == static_cast<uint32_t>(flag);
    }
    static constexpr void AddFlag(NetPermissionFlags& flags, NetPermissionFlags flag)
    {
        flags = flags | flag;
    }
    static constexpr void ClearFlag(NetPermissionFlags& flags, NetPermissionFlags flag)
    {
        flags = static_cast<NetPermissionFlags>(static_cast<uint32_t>(flags) & ~static_cast<uint32_t>(flag));
    }
    static std::vector<std::string> ToNames(NetPermissionFlags flags);

    NetPermissionFlags m_flags{NetPermissionFlags::None};
};

// A value of -whitebind: whoever connects to the address has the rights.
class WhitebindPermissions : public NetPermissions
{
public:
    // On failure `entry` stays as it was and `error` says what is wrong.
    static bool Parse(const std::string& text, WhitebindPermissions& entry, bilingual_str& error);

    CService m_service;
};

// A value of -whitelist: whoever has an address in the subnet has the rights.
class WhitelistPermissions : public NetPermissions
{
public:
    // As above. `direction` tells for which connections the entry holds.
    static bool Parse(const std::string& text, WhitelistPermissions& entry, ConnectionDirection& direction,
                      bilingual_str& error);

    CSubNet m_subnet;
};
