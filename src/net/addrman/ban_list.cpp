/*
 * Keeps the banned subnets in a map that is mirrored to a JSON file, and discouraged addresses in
 * a filter that is not saved. A change is made under m_banned_mutex and marks the map dirty;
 * DumpBanlist then copies the map under that lock and writes the copy without it, so that queries
 * need not wait for the disk. Expired bans are swept out on loading, dumping and listing, and the
 * queries ignore them until then.
 */
#include "net/addrman/ban_list.h"

#include "common/settings_file.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "system/files.h"
#include "util/clock.h"
#include "util/paths.h"
#include "util/stopwatch.h"

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <string>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr const char* BANNED_NETS = "banned_nets";

// Appends to the whole name and replaces no extension: "x.json" with ".tmp" becomes "x.json.tmp".
fs::path WithSuffix(fs::path path, const char* suffix) { return path += suffix; }

// A ban without a foreseeable end stays one.
int64_t AddSaturated(int64_t time, int64_t offset)
{
    // At the time 1'700'000'000, an offset of 9'223'372'036'854'775'807 would wrap to a negative
    // sum, a ban long over.
    int64_t sum;
    return __builtin_add_overflow(time, offset, &sum) ? std::numeric_limits<int64_t>::max() : sum;
}

} // namespace

BanMan::BanMan(const fs::path& base_path, ClientUISignals* ui, std::chrono::seconds default_ban_time)
    : m_ui{ui}, m_legacy_file{WithSuffix(base_path, ".dat")}, m_ban_file{WithSuffix(base_path, ".json")},
      m_default_ban_time{default_ban_time}
{
    // Loading sets the dirty flag when it swept something out or a new file is due, and the dump
    // then writes at once.
    LoadBanlist();
    DumpBanlist();
}

// Saves what is still unwritten, such as the removals by GetBanned or a change whose dump failed.
BanMan::~BanMan() { DumpBanlist(); }

// ---- The file ----

void BanMan::LoadBanlist()
{
    if (m_ui) m_ui->InitMessage(Tr("Loading banlist…").Translated());
    const UniqueLock lock{m_banned_mutex};
    const Stopwatch stopwatch;
    if (Read(m_banned)) {
        SweepBanned();
        LOG_DEBUG(LogCategory::NET, "Loaded %d banned node addresses/subnets  %dms\n", m_banned.size(),
                  stopwatch.Milliseconds());
    } else {
        LOG_INFO("Recreating the banlist database\n");
        // Read may have added the entries that came before a faulty one.
        m_banned.clear();
        m_is_dirty = KeepUnreadableFile();
    }
}

bool BanMan::KeepUnreadableFile() const
{
    std::error_code error;
    if (!fs::exists(m_ban_file, error)) return !error;
    const fs::path kept{WithSuffix(m_ban_file, ".unreadable")};
    // False leaves m_is_dirty clear, so the dump that follows in the constructor does not write
    // over the file.
    if (!RenameReplacing(m_ban_file, kept)) return false;
    LOG_WARNING("The old banlist is kept as %s\n", PathToUtf8String(kept));
    return true;
}

bool BanMan::Read(BanMap& bans) const
{
    if (fs::exists(m_legacy_file)) {
        LOG_INFO("banlist.dat ignored because only older versions can read it. Remove %s to silence this "
                 "warning.\n",
                 QuotedPathText(m_legacy_file));
    }
    if (!fs::exists(m_ban_file)) return false;

    common::SettingsMap values;
    std::vector<std::string> errors;
    if (!common::ReadJsonSettingsFile(m_ban_file, values, errors)) {
        for (const std::string& error : errors) {
            LOG_INFO("Cannot load banlist %s: %s\n", PathToUtf8String(m_ban_file), error);
        }
        return false;
    }
    try {
        BanMapFromJson(values[BANNED_NETS], bans);
        return true;
    } catch (const std::runtime_error& e) {
        LOG_INFO("Cannot parse banlist %s: %s\n", PathToUtf8String(m_ban_file), e.what());
        return false;
    }
}

bool BanMan::Write(const BanMap& bans) const
{
    // The old list stays until the new one is complete.
    const fs::path unfinished{WithSuffix(m_ban_file, ".tmp")};
    std::vector<std::string> errors;
    if (common::WriteJsonSettingsFile(unfinished, {{BANNED_NETS, BanMapToJson(bans)}}, errors)) {
        if (RenameReplacing(unfinished, m_ban_file)) return true;
        errors.push_back("Cannot replace " + PathToUtf8String(m_ban_file));
    }
    for (const std::string& error : errors) LOG_ERROR("%s\n", error);
    std::error_code ignored;
    fs::remove(unfinished, ignored);
    return false;
}

bool BanMan::DumpBanlist()
{
    // Held through the write: two threads would otherwise share one .tmp file, and an older copy
    // could replace a newer one.
    const UniqueLock dump_lock{m_dump_mutex};
    BanMap bans;
    bool any_expired = false;
    {
        const UniqueLock lock{m_banned_mutex};
        any_expired = SweepBanned();
        // An expired ban sets the flag, so this return never skips the notification below.
        if (!m_is_dirty) return true;
        bans = m_banned;
        // Cleared under the same lock as the copy. A ban that arrives during the write sets it
        // again and is left to the next dump.
        m_is_dirty = false;
    }
    if (any_expired) NotifyBannedListChanged();
    const Stopwatch stopwatch;
    if (!Write(bans)) {
        const UniqueLock lock{m_banned_mutex};
        m_is_dirty = true;
        return false;
    }
    LOG_DEBUG(LogCategory::NET, "Flushed %d banned node addresses/subnets to disk  %dms\n", bans.size(),
              stopwatch.Milliseconds());
    return true;
}

bool BanMan::SweepBanned()
{
    const int64_t now = GetMockableTimeSeconds();
    const size_t expired = std::erase_if(m_banned, [&](const auto& ban) {
        const auto& [subnet, entry] = ban;
        // A ban that ends at 500 is dropped from 501 on, though IsBanned ignores it from 500.
        if (subnet.IsValid() && entry.m_banned_until >= now) return false;
        LOG_DEBUG(LogCategory::NET, "Removed banned node address/subnet: %s\n", subnet.ToString());
        return true;
    });
    if (expired == 0) return false;
    m_is_dirty = true;
    return true;
}

void BanMan::NotifyBannedListChanged() const
{
    // Called with m_banned_mutex released, as a listener that asks for the list through GetBanned
    // takes that lock.
    if (m_ui) m_ui->BannedListChanged();
}

// ---- Bans ----

void BanMan::Ban(const CNetAddr& address, int64_t offset, bool absolute)
{
    Ban(CSubNet{address}, offset, absolute);
}

void BanMan::Ban(const CSubNet& subnet, int64_t offset, bool absolute)
{
    const int64_t now = GetMockableTimeSeconds();
    int64_t banned_until = offset;
    // This holds for absolute times too. At the time 1000, an offset of 60 ends at 1060, or at 60
    // when absolute; that is past, and the dump below sweeps it out again.
    if (offset <= 0) {
        banned_until = AddSaturated(now, m_default_ban_time.count());
    } else if (!absolute) {
        banned_until = AddSaturated(now, offset);
    }
    {
        const UniqueLock lock{m_banned_mutex};
        // A subnet without a ban gets an entry here that ends at 0, which any later end replaces.
        CBanEntry& entry = m_banned[subnet];
        if (entry.m_banned_until >= banned_until) return;
        entry = CBanEntry{now, banned_until};
        m_is_dirty = true;
    }
    NotifyBannedListChanged();
    DumpBanlist();
}

bool BanMan::Unban(const CNetAddr& address) { return Unban(CSubNet{address}); }

bool BanMan::Unban(const CSubNet& subnet)
{
    {
        const UniqueLock lock{m_banned_mutex};
        if (m_banned.erase(subnet) == 0) return false;
        m_is_dirty = true;
    }
    NotifyBannedListChanged();
    DumpBanlist();
    return true;
}

void BanMan::ClearBanned()
{
    {
        const UniqueLock lock{m_banned_mutex};
        m_banned.clear();
        // Set even if the map was empty, so the file is rewritten in any case.
        m_is_dirty = true;
    }
    DumpBanlist();
    NotifyBannedListChanged();
}

bool BanMan::IsBanned(const CNetAddr& address) const
{
    const int64_t now = GetMockableTimeSeconds();
    const UniqueLock lock{m_banned_mutex};
    // A lookup by key would find only an exact match, whereas subnets of several sizes can contain
    // the address, so the bans are tried one by one.
    return std::ranges::any_of(m_banned, [&](const auto& ban) {
        return now < ban.second.m_banned_until && ban.first.Match(address);
    });
}

bool BanMan::IsBanned(const CSubNet& subnet) const
{
    const int64_t now = GetMockableTimeSeconds();
    const UniqueLock lock{m_banned_mutex};
    const auto ban = m_banned.find(subnet);
    return ban != m_banned.end() && now < ban->second.m_banned_until;
}

void BanMan::GetBanned(BanMap& bans)
{
    bool any_expired = false;
    {
        const UniqueLock lock{m_banned_mutex};
        // The caller gets no expired bans. Nothing is written here; the flag waits for the next
        // dump.
        any_expired = SweepBanned();
        bans = m_banned;
    }
    if (any_expired) NotifyBannedListChanged();
}

// ---- Discouragement ----

void BanMan::Discourage(const CNetAddr& address)
{
    const UniqueLock lock{m_banned_mutex};
    m_discouraged.Insert(address.GetAddrBytes());
}

bool BanMan::IsDiscouraged(const CNetAddr& address) const
{
    const UniqueLock lock{m_banned_mutex};
    return m_discouraged.Contains(address.GetAddrBytes());
}
