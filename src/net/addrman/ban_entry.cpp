/*
 * Turns a map of bans into a JSON array and back. The subnet is the key of the map and no part of
 * a CBanEntry, so ToJson leaves it out and BanMapToJson adds it as text. Reading checks version
 * and subnet first, then builds the entry from the same object.
 */
#include "net/addrman/ban_entry.h"

#include "logging/logger.h"
#include "net/name_lookup.h"

#include <string>

CBanEntry::CBanEntry(const UniValue& json)
    : m_version{json["version"].get_int<int32_t>()}, m_created{json["ban_created"].get_int<int64_t>()},
      m_banned_until{json["banned_until"].get_int<int64_t>()}
{
}

UniValue CBanEntry::ToJson() const
{
    UniValue json{UniValue::Object()};
    json.Add("version", m_version);
    json.Add("ban_created", m_created);
    json.Add("banned_until", m_banned_until);
    return json;
}

UniValue BanMapToJson(const BanMap& bans)
{
    UniValue list{UniValue::Array()};
    for (const auto& [subnet, ban] : bans) {
        UniValue json{ban.ToJson()};
        json.Add("address", subnet.ToString());
        list.Append(std::move(json));
    }
    return list;
}

void BanMapFromJson(const UniValue& json, BanMap& bans)
{
    for (const UniValue& element : json.get_array()) {
        // Read before anything else: an entry of another version may lack the other members, and
        // reading those would throw and end the whole list.
        const auto version = element["version"].get_int<int32_t>();
        if (version != CBanEntry::CURRENT_VERSION) {
            LOG_INFO("Dropping entry with unknown version (%s) from ban list\n", version);
            continue;
        }
        const std::string& address = element["address"].get_str();
        const CSubNet subnet{LookupSubNet(address)};
        if (!subnet.IsValid()) {
            LOG_INFO("Dropping entry with unparseable address or subnet (%s) from ban list\n", address);
            continue;
        }
        bans.insert_or_assign(subnet, CBanEntry{element});
    }
}
