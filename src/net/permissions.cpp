/*
 * Turns the text of -whitebind and -whitelist into rights plus an address or subnet, and turns
 * rights back into names. Both parsers share ParsePermissionFlags, which splits off what stands
 * before the "@" and reads it word by word into a PermissionPrefix; each then resolves the rest in
 * its own way. The step that fails fills in the error text, and the later steps do not run.
 */
#include "net/permissions.h"

#include "common/messages.h"
#include "net/name_lookup.h"
#include "util/text.h"

#include <optional>

using tinyformat::formatBilingual;

namespace {

struct PermissionName {
    std::string_view name;
    NetPermissionFlags flag;
};

// In the order in which they are listed.
constexpr PermissionName PERMISSION_NAMES[]{
    {"bloomfilter", NetPermissionFlags::BloomFilter},
    {"noban", NetPermissionFlags::NoBan},
    {"forcerelay", NetPermissionFlags::ForceRelay},
    {"relay", NetPermissionFlags::Relay},
    {"mempool", NetPermissionFlags::Mempool},
    {"download", NetPermissionFlags::Download},
    {"addr", NetPermissionFlags::Addr},
};

std::optional<NetPermissionFlags> FlagOfName(std::string_view name)
{
    // This word and the short form below are understood only here. They are not in the table, so
    // ToNames never lists them.
    if (name == "all") return NetPermissionFlags::All;
    if (name == "bloom") return NetPermissionFlags::BloomFilter;
    for (const PermissionName& known : PERMISSION_NAMES) {
        if (name == known.name) return known.flag;
    }
    return std::nullopt;
}

// What stands before the "@" of an option's value, and the rest.
struct PermissionPrefix {
    NetPermissionFlags flags{NetPermissionFlags::None};
    // None means that no direction word was read yet; ParsePermissionFlags depends on telling that
    // from an explicit "in".
    ConnectionDirection direction{ConnectionDirection::None};
    std::string rest;
};

// Adds one word of the prefix.
bool ReadPermissionWord(const std::string& word, bool only_incoming, PermissionPrefix& prefix,
                        bilingual_str& error)
{
    // Tolerates empty words, as in "relay,,noban@".
    if (word.empty()) return true;
    if (const auto flag = FlagOfName(word)) {
        NetPermissions::AddFlag(prefix.flags, *flag);
    } else if (word == "in") {
        prefix.direction |= ConnectionDirection::In;
    } else if (word != "out") {
        error = formatBilingual(Tr("Invalid P2P permission: '%s'"), word);
        return false;
    } else if (only_incoming) {
        error = TranslatedLiteralToBilingual(
            Tr("whitebind may only be used for incoming connections (\"out\" was passed)"));
        return false;
    } else {
        prefix.direction |= ConnectionDirection::Out;
    }
    return true;
}

std::optional<PermissionPrefix> ParsePermissionFlags(const std::string& text, bool only_incoming,
                                                     bilingual_str& error)
{
    const size_t separator = text.find('@');
    if (separator == text.npos) {
        // Without "@" the peer gets the Implicit bit. That differs from a bare "@" in front, which
        // passes with no rights at all.
        return PermissionPrefix{NetPermissionFlags::Implicit, ConnectionDirection::In, text};
    }
    PermissionPrefix prefix;
    prefix.rest = text.substr(separator + 1);
    for (const std::string& word : SplitText(std::string_view{text}.substr(0, separator), ',')) {
        if (!ReadPermissionWord(word, only_incoming, prefix, error)) return std::nullopt;
    }
    // A named direction needs a right beside it: "noban@" means incoming, "noban,out@" means
    // outgoing, and "out@" alone is refused.
    if (prefix.direction == ConnectionDirection::None) {
        prefix.direction = ConnectionDirection::In;
    } else if (prefix.flags == NetPermissionFlags::None) {
        error = formatBilingual(Tr("Only direction was set, no permissions: '%s'"), text);
        return std::nullopt;
    }
    return prefix;
}

} // namespace

std::vector<std::string> NetPermissions::ToNames(NetPermissionFlags flags)
{
    std::vector<std::string> names;
    for (const auto& [name, flag] : PERMISSION_NAMES) {
        // All bits of a right must be there, so ForceRelay yields "forcerelay" and "relay", while
        // Relay alone yields just "relay".
        if (HasFlag(flags, flag)) names.emplace_back(name);
    }
    return names;
}

bool WhitebindPermissions::Parse(const std::string& text, WhitebindPermissions& entry, bilingual_str& error)
{
    const auto prefix = ParsePermissionFlags(text, /*only_incoming=*/true, error);
    if (!prefix) return false;
    // No name is resolved, only a numeric address passes. Port 0 stands in for a missing port, and
    // the check below refuses it, also when it was written out.
    const auto service = LookupService(prefix->rest, 0, /*allow_lookup=*/false);
    if (!service) {
        error = common::UnresolvableAddressError("whitebind", prefix->rest);
        return false;
    }
    if (service->GetPort() == 0) {
        error = formatBilingual(Tr("Need to specify a port with -whitebind: '%s'"), prefix->rest);
        return false;
    }
    entry.m_flags = prefix->flags;
    entry.m_service = *service;
    error = {};
    return true;
}

bool WhitelistPermissions::Parse(const std::string& text, WhitelistPermissions& entry,
                                 ConnectionDirection& direction, bilingual_str& error)
{
    const auto prefix = ParsePermissionFlags(text, /*only_incoming=*/false, error);
    if (!prefix) return false;
    // Set before the subnet is checked, so it can change even when the call fails; `entry` cannot.
    direction = prefix->direction;
    const CSubNet subnet{LookupSubNet(prefix->rest)};
    if (!subnet.IsValid()) {
        error = formatBilingual(Tr("Invalid netmask specified in -whitelist: '%s'"), prefix->rest);
        return false;
    }
    entry.m_flags = prefix->flags;
    entry.m_subnet = subnet;
    error = {};
    return true;
}
