// One ban, and how a list of them is written as JSON.
#pragma once

#include "net/subnet.h"
#include "json/univalue.h"

#include <cstdint>
#include <map>

class CBanEntry
{
public:
    static constexpr int32_t CURRENT_VERSION{1};

    CBanEntry() = default;
    CBanEntry(int64_t created, int64_t banned_until) : m_created{created}, m_banned_until{banned_until} {}
    // Throws when a member is missing or of the wrong type.
    explicit CBanEntry(const UniValue& json);

    UniValue ToJson() const;

    int32_t m_version{CURRENT_VERSION};
    int64_t m_created{0}; // seconds since 1970, as is the next
    int64_t m_banned_until{0};
};

using BanMap = std::map<CSubNet, CBanEntry>;

// An array of objects in the order of the map.
UniValue BanMapToJson(const BanMap& bans);

// Adds the entries to the map; of two for the same subnet the later holds. Entries of another version or with
// an address that cannot be read are logged and left out; anything else that is wrong throws, an argument
// that is no array included.
void BanMapFromJson(const UniValue& json, BanMap& bans);
