// What the Berkeley DB wallets of one directory share: cache, locks, transactions and log.
#pragma once

#include "util/locks.h"
#include "util/translation.h"

#include <array>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>

class DbEnv;
class DbTxn;

namespace wallet {

class BerkeleyDatabase;

// For all environments, what they know of their databases, and the handles and use counts of those.
extern RecursiveMutex g_bdb_mutex;

using BerkeleyFileId = std::array<uint8_t, 20>;

class BerkeleyEnvironment
{
public:
    BerkeleyEnvironment(const std::filesystem::path& directory, bool shared_memory);
    ~BerkeleyEnvironment();

    // Locks the directory against other processes, and repeats what the log holds after a crash. False with
    // an error.
    bool Open(bilingual_str& error) REQUIRES(g_bdb_mutex);
    // No database is in use by then. It can be opened again.
    void Close() REQUIRES(g_bdb_mutex);
    // Makes the files of all unused databases complete without the log. At shutdown, once that is so for
    // every database, closes the environment and removes its log. False when a file still needs the log.
    bool Flush(bool shutdown);
    // Waits until no database is in use, and closes and opens everything. The caller does not hold
    // g_bdb_mutex. False when the log had to stay.
    bool ReloadEnvironment();

    // By name of the data file.
    void CloseDatabase(const std::filesystem::path& file_name);
    // Makes a closed file complete without the log. The library's error, if not 0, leaves it depending on the
    // log.
    int CheckpointAndResetLsn(const std::filesystem::path& file_name);
    // Null when the library refuses.
    DbTxn* BeginTxn(uint32_t flags);

    std::filesystem::path Directory() const;
    DbEnv& Handle() { return *m_dbenv; }

    std::map<std::filesystem::path, std::reference_wrapper<BerkeleyDatabase>>
        m_databases GUARDED_BY(g_bdb_mutex);
    std::map<std::string, BerkeleyFileId> m_fileid_by_name GUARDED_BY(g_bdb_mutex);
    // The cache has held pages of several files.
    bool m_cache_is_mixed GUARDED_BY(g_bdb_mutex){false};
    // Notified when a batch goes away. Waits on g_bdb_mutex.
    std::condition_variable_any m_db_idle;

private:
    void ResetHandle() REQUIRES(g_bdb_mutex);
    void Configure(const std::filesystem::path& log_directory, const std::filesystem::path& error_file);
    // Gives the library's result, and leaves a fresh handle.
    int CloseHandle() REQUIRES(g_bdb_mutex);
    bool RemoveLog();

    const std::string m_env_directory;
    const bool m_shared_memory;
    bool m_initialized{false};
    std::unique_ptr<DbEnv> m_dbenv;
};

// The environment of the directory, made when there is none. Whoever lets go of it holds g_bdb_mutex.
std::shared_ptr<BerkeleyEnvironment> AcquireBerkeleyEnvironment(const std::filesystem::path& directory,
                                                                bool shared_memory);

// Whether the library is of the version that the program was built for, or a later minor one.
bool BerkeleyDatabaseSanityCheck();
bool BerkeleyVersionFits(int major, int minor);
std::string BerkeleyLibraryVersion();

} // namespace wallet
