// The SQLite files that this process has open as wallets.
//
// SQLite locks them with fcntl, and Linux drops such locks when the process closes any descriptor of the
// file. So whoever reads a wallet file past SQLite goes through ReadUnlessOpen().
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <utility>

namespace wallet {

// Device and inode.
using FileIdentity = std::pair<uint64_t, uint64_t>;

// Has a file count as open for as long as it lives. Made before SQLite takes its lock.
class OpenFileEntry
{
public:
    explicit OpenFileEntry(const std::filesystem::path& file);
    ~OpenFileEntry();
    OpenFileEntry(const OpenFileEntry&) = delete;
    OpenFileEntry& operator=(const OpenFileEntry&) = delete;

private:
    std::optional<FileIdentity> m_identity;
};

// Runs `read`, during which no wallet begins to use any file. False, with nothing done, for an open wallet.
bool ReadUnlessOpen(const std::filesystem::path& file, const std::function<void()>& read);

} // namespace wallet
