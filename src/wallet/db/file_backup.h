#pragma once

#include <filesystem>

namespace wallet {

// Copies a wallet's data file that nobody writes; into a directory under the given name. Replaces an existing
// file, but never the source itself or a wallet that is open.
// SQLite wallets in use copy themselves: SQLiteDatabase::Backup.
bool BackUpDataFile(const std::filesystem::path& source, std::filesystem::path destination,
                    const std::filesystem::path& name_in_directory);

// True when everything in the file has reached the disk.
bool SyncDataFile(const std::filesystem::path& file);

} // namespace wallet
