/*
 * Manages the Berkeley DB environment that the wallets of one directory share, with its lock, log
 * and cache. AcquireBerkeleyEnvironment hands out one object per directory path, which lives as
 * long as someone owns it. Open locks the directory, lets the library recover from the log under a
 * confinement, and only then marks the environment as initialized. Flush detaches the files that
 * no batch uses; on a shutdown with all of them detached, Close ends the environment and RemoveLog
 * deletes the log. The databases register themselves in m_databases, which is used under
 * g_bdb_mutex.
 */
#include "wallet/db/bdb_environment.h"

#include "logging/logger.h"
#include "system/directory_locks.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/paths.h"
#include "util/stopwatch.h"
#include "wallet/db/bdb.h"
#include "wallet/db/bdb_confinement.h"
#include "wallet/db/file_gate.h"

#include <db_cxx.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include <sys/stat.h>

namespace fs = std::filesystem;

namespace wallet {
namespace {

constexpr const char* LOCK_FILE_NAME = ".walletlock";
constexpr const char* LOG_DIRECTORY_NAME = "database";
constexpr uint32_t MEBIBYTE = 1024 * 1024;

// By directory. Guarded by g_bdb_mutex.
std::map<std::string, std::weak_ptr<BerkeleyEnvironment>>& Environments()
{
    // Never destroyed, so that an environment that goes away while the program exits can still
    // take itself out.
    static auto& environments = *new std::map<std::string, std::weak_ptr<BerkeleyEnvironment>>;
    return environments;
}

// "log." and ten digits.
bool IsLogFileName(const std::string& name)
{
    // For example log.0000000001: 4 + 10 = 14 characters.
    return name.size() == 14 && name.starts_with("log.") &&
           std::all_of(name.begin() + 4, name.end(), [](char c) { return c >= '0' && c <= '9'; });
}

// The library stores pages with whatever the unused part of their memory held before.
void* AllocateCleared(size_t size) { return std::calloc(1, size); }

} // namespace

// Recursive, because functions that hold it call others that lock it again, as Flush does through
// Close and CloseDatabase.
RecursiveMutex g_bdb_mutex;

std::shared_ptr<BerkeleyEnvironment> AcquireBerkeleyEnvironment(const fs::path& directory, bool shared_memory)
{
    const UniqueLock lock{g_bdb_mutex};
    // Set once for the process, before the first environment is made here.
    static const int allocator_set = db_env_set_func_malloc(AllocateCleared);
    FATAL_CHECK(allocator_set == 0);
    // The map does not keep an environment alive. A directory not seen before gets an empty entry,
    // whose lock() gives null just like that of an environment that is gone. For one that still
    // lives, shared_memory has no effect.
    std::weak_ptr<BerkeleyEnvironment>& known = Environments()[PathToUtf8String(directory)];
    std::shared_ptr<BerkeleyEnvironment> environment = known.lock();
    if (!environment) {
        environment = std::make_shared<BerkeleyEnvironment>(directory, shared_memory);
        known = environment;
    }
    return environment;
}

bool BerkeleyVersionFits(int major, int minor)
{
    // With headers of 4.8, a library of 4.8 or 4.9 fits, while 4.7 and 5.0 do not.
    return major == DB_VERSION_MAJOR && minor >= DB_VERSION_MINOR;
}

bool BerkeleyDatabaseSanityCheck()
{
    int major = 0;
    int minor = 0;
    DbEnv::version(&major, &minor, nullptr);
    if (BerkeleyVersionFits(major, minor)) return true;
    LOG_INFO("BerkeleyDB database version conflict: header version is %d.%d, library version is %d.%d\n",
             DB_VERSION_MAJOR, DB_VERSION_MINOR, major, minor);
    return false;
}

std::string BerkeleyLibraryVersion() { return DbEnv::version(nullptr, nullptr, nullptr); }

BerkeleyEnvironment::BerkeleyEnvironment(const fs::path& directory, bool shared_memory)
    : m_env_directory{PathToUtf8String(directory)}, m_shared_memory{shared_memory}
{
    ResetHandle();
}

BerkeleyEnvironment::~BerkeleyEnvironment()
{
    const UniqueLock lock{g_bdb_mutex};
    Environments().erase(m_env_directory);
    Close();
}

void BerkeleyEnvironment::ResetHandle()
{
    // A DbEnv cannot be opened again after its close, whether that succeeded or not, so each round
    // gets a new one. Its cache is empty, and whether it will be mixed depends on the databases
    // registered now.
    m_dbenv = std::make_unique<DbEnv>(DB_CXX_NO_EXCEPTIONS);
    m_initialized = false;
    m_cache_is_mixed = m_databases.size() > 1;
}

fs::path BerkeleyEnvironment::Directory() const { return PathFromUtf8String(m_env_directory); }

bool BerkeleyEnvironment::Open(bilingual_str& error)
{
    if (m_initialized) return true;
    const fs::path directory = Directory();
    const fs::path log_directory = directory / LOG_DIRECTORY_NAME;
    const auto open_failure = [&] {
        return tinyformat::formatBilingual(Tr("Error initializing wallet database environment %s!"),
                                           QuotedPathText(directory));
    };
    // Looked at before anything in the directory is created or changed.
    if (const std::string problem = BerkeleyFolderProblem(directory, log_directory); !problem.empty()) {
        error = UntranslatedString(problem);
        return false;
    }
    try {
        CreateDirectoriesIfMissing(directory);
        // Has to be held before the steps below: removing the memory file and running recovery
        // would ruin an environment that another process is using.
        if (LockDirectory(directory, LOCK_FILE_NAME) != DirectoryLockResult::Success) {
            LOG_INFO("Cannot obtain a lock on wallet directory %s. Another instance may be using it.\n",
                     m_env_directory);
            error = open_failure();
            return false;
        }
        CreateDirectoriesIfMissing(log_directory);
        // What a dead program has left of its memory; the library would read it.
        fs::remove(directory / "__db.001");
    } catch (const fs::filesystem_error& failure) {
        error = UntranslatedString(FilesystemErrorText(failure));
        return false;
    }

    // The log directory and the sizes have to be set before the environment is opened.
    Configure(log_directory, directory / "db.log");
    // DB_RECOVER repeats the log at every start, so changes that had not reached the files before
    // a crash are restored. DB_PRIVATE keeps the library's memory within this process.
    const uint32_t flags = DB_CREATE | DB_INIT_LOCK | DB_INIT_LOG | DB_INIT_MPOOL | DB_INIT_TXN | DB_THREAD |
                           DB_RECOVER | (m_shared_memory ? 0 : DB_PRIVATE);
    const BerkeleyConfinement confinement{directory, log_directory};
    const int result = m_dbenv->open(m_env_directory.c_str(), flags, S_IRUSR | S_IWUSR);
    // A refusal counts as failure even if the library reports success, since the log was then not
    // repeated in full.
    if (result == 0 && confinement.RefusedPath().empty()) {
        m_initialized = true;
        return true;
    }

    LOG_INFO("BerkeleyEnvironment::Open: Error %d opening database environment: %s\n", result,
             DbEnv::strerror(result));
    // Needed after a failed open as well: it closes the error file and leaves a fresh handle, with
    // which a later Open can try again.
    if (const int close_result = CloseHandle(); close_result != 0) {
        LOG_INFO("BerkeleyEnvironment::Open: Error %d closing failed database environment: %s\n",
                 close_result, DbEnv::strerror(close_result));
    }
    error = open_failure();
    if (!confinement.RefusedPath().empty()) {
        error += UntranslatedString(
            tinyformat::formatString(" Its log would change %s, which is no part of this wallet.",
                                     QuotedPathText(PathFromUtf8String(confinement.RefusedPath()))));
    } else if (result == DB_RUNRECOVERY) {
        error +=
            UntranslatedString(" ") +
            Tr("This error could occur if this wallet was not shutdown cleanly and was last loaded using a "
               "build with a newer version of Berkeley DB. If so, please use the software that last loaded "
               "this wallet");
    }
    return false;
}

void BerkeleyEnvironment::Configure(const fs::path& log_directory, const fs::path& error_file)
{
    LOG_INFO("BerkeleyEnvironment::Open: LogDir=%s ErrorFile=%s\n", PathToUtf8String(log_directory),
             PathToUtf8String(error_file));
    m_dbenv->set_lg_dir(PathToUtf8String(log_directory).c_str());
    m_dbenv->set_cachesize(0, MEBIBYTE, 1);
    // 1048576 / 16 = 65536 bytes of log buffer, well below the size of a log file, as the library
    // requires.
    m_dbenv->set_lg_bsize(MEBIBYTE / 16);
    m_dbenv->set_lg_max(MEBIBYTE);
    m_dbenv->set_lk_max_locks(40'000);
    m_dbenv->set_lk_max_objects(40'000);
    m_dbenv->set_errfile(OpenFileAtPath(error_file, "a"));
    m_dbenv->set_flags(DB_AUTO_COMMIT, 1);
    // A commit hands the log to the system without waiting for the disk, so a power failure may
    // lose the latest ones. DB_TXN_SYNC overrides this for a single transaction.
    m_dbenv->set_flags(DB_TXN_WRITE_NOSYNC, 1);
    m_dbenv->log_set_config(DB_LOG_AUTO_REMOVE, 1);
}

int BerkeleyEnvironment::CloseHandle()
{
    std::FILE* error_file = nullptr;
    // Asked for before the close, after which the handle must not be used. The file itself is
    // closed last, as the library may still write messages to it while closing.
    m_dbenv->get_errfile(&error_file);
    const int result = m_dbenv->close(0);
    if (error_file) std::fclose(error_file);
    ResetHandle();
    return result;
}

void BerkeleyEnvironment::Close()
{
    if (!m_initialized) return;
    for (const auto& [file_name, database] : m_databases) {
        FATAL_CHECK(database.get().m_refcount <= 0);
        // Closes only the Db handle, which has to happen before the environment is closed. The
        // entry stays in the map, so the loop remains valid and the database can be opened again.
        CloseDatabase(file_name);
    }
    if (const int result = CloseHandle(); result != 0) {
        LOG_INFO("BerkeleyEnvironment::Close: Error %d closing database environment: %s\n", result,
                 DbEnv::strerror(result));
    }
    // Its region files; the handle serves only once.
    DbEnv{DB_CXX_NO_EXCEPTIONS}.remove(m_env_directory.c_str(), 0);
    // Last, so that another process cannot start here while the library's files are being removed.
    ReleaseDirectoryLock(Directory(), LOCK_FILE_NAME);
}

void BerkeleyEnvironment::CloseDatabase(const fs::path& file_name)
{
    const UniqueLock lock{g_bdb_mutex};
    const auto it = m_databases.find(file_name);
    FATAL_CHECK(it != m_databases.end());
    it->second.get().CloseHandle();
}

int BerkeleyEnvironment::CheckpointAndResetLsn(const fs::path& file_name)
{
    const std::string name = PathToUtf8String(file_name);
    LOG_DEBUG(LogCategory::WALLETDB, "BerkeleyEnvironment::Flush: %s checkpoint\n", name);
    // Brings all changes from the log into the files. Only then may lsn_reset clear the log
    // positions in the file's pages, after which the file can be used with another log or none.
    // The file must be closed; if it does not exist, the checkpoint alone is enough and 0 is
    // returned.
    const int result = m_dbenv->txn_checkpoint(0, 0, 0);
    std::error_code ignored;
    if (result != 0 || !fs::exists(Directory() / file_name, ignored)) return result;
    LOG_DEBUG(LogCategory::WALLETDB, "BerkeleyEnvironment::Flush: %s detach\n", name);
    return m_dbenv->lsn_reset(name.c_str(), 0);
}

DbTxn* BerkeleyEnvironment::BeginTxn(uint32_t flags)
{
    DbTxn* transaction = nullptr;
    return m_dbenv->txn_begin(nullptr, &transaction, flags) == 0 ? transaction : nullptr;
}

// Example with three databases whose counts are -1, 0 and 2: the first is passed over as detached,
// the second is detached and becomes -1, and the third is left alone. The result is false, and
// even with shutdown the environment stays open. An environment that was not started has nothing
// to flush and gives true.
bool BerkeleyEnvironment::Flush(bool shutdown)
{
    const Stopwatch stopwatch;
    const char* const shutdown_text = shutdown ? "true" : "false";
    const UniqueLock lock{g_bdb_mutex};
    LOG_DEBUG(LogCategory::WALLETDB, "BerkeleyEnvironment::Flush: [%s] Flush(%s)%s\n", m_env_directory,
              shutdown_text, m_initialized ? "" : " database not started");
    if (!m_initialized) return true;

    bool all_complete = true;
    for (const auto& [file_name, database] : m_databases) {
        std::atomic<int32_t>& use_count = database.get().m_refcount;
        if (use_count < 0) continue;
        const std::string name = PathToUtf8String(file_name);
        LOG_DEBUG(LogCategory::WALLETDB, "BerkeleyEnvironment::Flush: Flushing %s (refcount = %d)...\n", name,
                  use_count.load());
        if (use_count == 0 && database.get().DetachFromLog()) {
            LOG_DEBUG(LogCategory::WALLETDB, "BerkeleyEnvironment::Flush: %s closed\n", name);
        } else {
            all_complete = false;
        }
    }
    LOG_DEBUG(LogCategory::WALLETDB, "BerkeleyEnvironment::Flush: Flush(%s)%s took %15dms\n", shutdown_text,
              "", stopwatch.Milliseconds());
    // While a file still needs the log, the log stays.
    if (!shutdown || !all_complete) return all_complete;
    Close();
    return RemoveLog();
}

// In an unnamed wallet's case the log lies in the directory of all wallets, where one called "database" may
// live.
bool BerkeleyEnvironment::RemoveLog()
{
    const fs::path log_directory = Directory() / LOG_DIRECTORY_NAME;
    std::error_code error;
    // Collected first, because removing files while the directory is being read may upset the
    // iteration.
    std::vector<fs::path> log_files;
    for (fs::directory_iterator entry{log_directory, error}; !error && entry != fs::directory_iterator{};
         entry.increment(error)) {
        // The status of the entry itself, so a link with a fitting name is left alone.
        if (fs::is_regular_file(entry->symlink_status(error)) && IsLogFileName(entry->path().filename())) {
            log_files.push_back(entry->path());
        }
    }
    bool removed = !error;
    // The removal stands before the &&, so that the remaining files are tried after one has
    // failed.
    for (const fs::path& file : log_files) removed = fs::remove(file, error) && removed;
    // Fails when there is more in it.
    fs::remove(log_directory, error);
    return removed;
}

// Waits until no batch uses any database here, then shuts the environment down and starts it anew.
// The result tells only whether the log was removed. A failed Open is not reported, but leaves the
// environment uninitialized, so the next batch tries again and logs the error.
bool BerkeleyEnvironment::ReloadEnvironment()
{
    UniqueLock lock{g_bdb_mutex};
    m_db_idle.wait(lock, [this]() REQUIRES(g_bdb_mutex) {
        return std::ranges::all_of(m_databases,
                                   [](const auto& entry) { return entry.second.get().m_refcount <= 0; });
    });
    const bool log_is_gone = Flush(/*shutdown=*/true);
    bilingual_str ignored;
    Open(ignored);
    return log_is_gone;
}

} // namespace wallet
