// Whom this node refuses: subnets that the operator banned, and addresses that misbehaved.
#pragma once

#include "filters/rolling_bloom_filter.h"
#include "net/addrman/ban_entry.h"
#include "net/network_address.h"
#include "net/subnet.h"
#include "util/locks.h"

#include <chrono>
#include <cstdint>
#include <filesystem>

class ClientUISignals;

inline constexpr std::chrono::seconds DEFAULT_MISBEHAVING_BANTIME{86'400}; // -bantime

// Bans last for a time and are kept in a file, which every change rewrites. One that cannot be read is kept
// beside the new one. Discouragement is forgotten at the end of the process, or when many others have come;
// it may hit an address that did nothing, about one in a million.
//
// Any thread may call everything.
class BanMan
{
public:
    // The file is the base path with ".json" appended.
    BanMan(const std::filesystem::path& base_path, ClientUISignals* ui,
           std::chrono::seconds default_ban_time);
    ~BanMan();

    // For `offset` seconds from now, or until that moment since 1970; without one, for the default time. A
    // ban that lasts longer stays.
    void Ban(const CNetAddr& address, int64_t offset = 0, bool absolute = false);
    void Ban(const CSubNet& subnet, int64_t offset = 0, bool absolute = false);
    // False when exactly this was not banned.
    bool Unban(const CNetAddr& address);
    bool Unban(const CSubNet& subnet);
    void ClearBanned();
    // Whether a banned subnet contains the address.
    bool IsBanned(const CNetAddr& address) const;
    // Whether exactly this subnet is banned.
    bool IsBanned(const CSubNet& subnet) const;
    void GetBanned(BanMap& bans);

    void Discourage(const CNetAddr& address);
    bool IsDiscouraged(const CNetAddr& address) const;

    // Writes the file if anything has changed. False while it does not hold all bans.
    bool DumpBanlist();

private:
    void LoadBanlist();
    // False when it stands in the way of a new one.
    bool KeepUnreadableFile() const;
    // Drops what has expired and tells whether there was any.
    bool SweepBanned() REQUIRES(m_banned_mutex);
    void NotifyBannedListChanged() const;
    bool Read(BanMap& bans) const;
    bool Write(const BanMap& bans) const;

    mutable Mutex m_banned_mutex;
    BanMap m_banned GUARDED_BY(m_banned_mutex);
    bool m_is_dirty GUARDED_BY(m_banned_mutex){false}; // differs from the file
    RollingBloomFilter m_discouraged GUARDED_BY(m_banned_mutex){50'000, 0.000'001};

    Mutex m_dump_mutex; // one writer at a time; taken before the other
    ClientUISignals* const m_ui;
    const std::filesystem::path m_legacy_file;
    const std::filesystem::path m_ban_file;
    const std::chrono::seconds m_default_ban_time;
};
