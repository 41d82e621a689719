/*
 * Keeps a wallet's records in a Berkeley DB file that belongs to an environment shared by the
 * directory. OpenBerkeleyDatabase registers the object there, verifies the file if asked, and
 * opens the one Db handle that batches borrow. Batches raise the reference count; flushing,
 * rewriting and backing up close the handle only when the count is not above 0, then detach the
 * file from the log. Changes of the count, the handle and the environment's maps happen under
 * g_bdb_mutex. Rewritten copies, and new files with first records, are built outside the
 * environment and renamed into place once complete.
 */
#include "wallet/db/bdb.h"

#include "logging/logger.h"
#include "system/files.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/hex.h"
#include "util/paths.h"
#include "util/stopwatch.h"
#include "util/version.h"
#include "wallet/db/bdb_file_reader.h"
#include "wallet/db/file_backup.h"

#include <db_cxx.h>

#include <algorithm>
#include <stdexcept>

namespace fs = std::filesystem;
using tinyformat::formatString;

namespace wallet {
namespace {

// For Db::set_lorder.
constexpr int BIG_ENDIAN_PAGES = 4321;
// A length byte and the text.
constexpr std::string_view VERSION_KEY{"\x07version"};

std::span<const unsigned char> AsSpan(std::string_view text)
{
    return {reinterpret_cast<const unsigned char*>(text.data()), text.size()};
}

Dbt Describe(DataStream& stream) { return {stream.data(), static_cast<uint32_t>(stream.size())}; }

void LogLibraryError(const DbEnv* /*environment*/, const char* /*prefix*/, const char* message)
{
    LOG_INFO("BerkeleyDB: %s\n", message);
}

// Records of the wallet's file, for a copy. Written by the program that reads them, so says the copy.
bool CopyRecords(DatabaseCursor& cursor, Db& copy, std::span<const unsigned char> skipped_prefix)
{
    while (true) {
        DataStream key;
        DataStream value;
        const CursorStatus status = cursor.Next(key, value);
        if (status != CursorStatus::Found) return status == CursorStatus::Finished;
        // BeginsWith accepts an empty prefix for every key, so without the first test a rewrite
        // that skips nothing would copy nothing.
        if (!skipped_prefix.empty() && BeginsWith(key, skipped_prefix)) continue;
        if (BeginsWith(key, AsSpan(VERSION_KEY))) {
            std::array<unsigned char, 4> version;
            // Four bytes, lowest first: a version of 0x01020304 would be stored as 04 03 02 01.
            WriteLittleEndian32(version.data(), CLIENT_VERSION);
            value.clear();
            value.write(version);
        }
        Dbt key_bytes = Describe(key);
        Dbt value_bytes = Describe(value);
        if (copy.put(nullptr, &key_bytes, &value_bytes, DB_NOOVERWRITE) != 0) return false;
    }
}

} // namespace

BerkeleyDatabase::BerkeleyDatabase(std::shared_ptr<BerkeleyEnvironment> environment,
                                   const fs::path& file_name, const WalletDatabaseOptions& options)
    : m_env{std::move(environment)}, m_data_file_name{file_name}, m_max_log_mb{options.max_log_mb},
      m_swap_byte_order{options.required_format == WalletFileFormat::BerkeleySwapped},
      m_first_records{options.first_records}
{
    const bool inserted = m_env->m_databases.emplace(m_data_file_name, std::ref(*this)).second;
    FATAL_CHECK(inserted);
    // Set as soon as a second database joins, and kept when one leaves, since the shared cache may
    // still hold memory that had the other's pages. ResetHandle computes it anew.
    m_env->m_cache_is_mixed |= m_env->m_databases.size() > 1;
}

BerkeleyDatabase::~BerkeleyDatabase()
{
    const UniqueLock lock{g_bdb_mutex};
    CloseHandle();
    const size_t erased = m_env->m_databases.erase(m_data_file_name);
    FATAL_CHECK(erased == 1);
    // Without the remembered id, a later object for this file detaches it from the log again at
    // its first Open.
    m_env->m_fileid_by_name.erase(PathToUtf8String(m_data_file_name));
    // While the mutex is held, so that nobody meets an environment that is going away.
    m_env.reset();
}

std::string BerkeleyDatabase::FilePathText() const { return PathToUtf8String(DataFile()); }

void BerkeleyDatabase::Open()
{
    const UniqueLock lock{g_bdb_mutex};
    bilingual_str ignored;
    if (!m_env->Open(ignored)) {
        throw std::runtime_error{"BerkeleyDatabase: Failed to open database environment."};
    }
    const std::string name = PathToUtf8String(m_data_file_name);
    std::error_code error;
    // A remembered id means that the file was opened before, so it must exist. The test comes
    // before the early return below, because an open handle would go on writing to a file that is
    // no longer at this path.
    if (m_env->m_fileid_by_name.contains(name) && !fs::exists(DataFile(), error)) {
        throw std::runtime_error{
            formatString("BerkeleyDatabase: %s was moved or deleted while its wallet was "
                         "open, which can store nothing now",
                         FilePathText())};
    }
    if (m_db) return;

    if (!m_first_records.empty() && !fs::exists(DataFile(), error) && !MakeDataFile()) {
        throw std::runtime_error{formatString("BerkeleyDatabase: Can't create database %s", name)};
    }
    // A file that comes from a crash or another directory may refer to a log that is gone: the library would
    // read it, but refuse every write.
    if (!m_env->m_fileid_by_name.contains(name)) {
        // Has to precede db->open, as the library resets log positions only in a file that is not
        // open. A missing file gives 0, so a new wallet passes.
        if (const int result = m_env->CheckpointAndResetLsn(m_data_file_name); result != 0) {
            throw std::runtime_error{formatString(
                "BerkeleyDatabase: Can't open database %s (it cannot be detached from its log: %s)", name,
                DbEnv::strerror(result))};
        }
        // Whatever a crash has left there.
        std::error_code ignored;
        if (fs::exists(DataFile(), ignored)) ClearUnusedSpace(DataFile());
    }
    auto db = std::make_unique<Db>(&m_env->Handle(), 0);
    if (m_swap_byte_order) db->set_lorder(BIG_ENDIAN_PAGES);
    const int result = db->open(nullptr, name.c_str(), "main", DB_BTREE, DB_THREAD | DB_CREATE, 0);
    if (result != 0) {
        throw std::runtime_error{
            formatString("BerkeleyDatabase: Error %d, can't open database %s", result, name)};
    }
    // Before the handle is kept: when this throws, m_db stays null and no batch gets to use the
    // file.
    CheckFileId(*db);
    m_db = std::move(db);
}

// The library takes two files with one id for the same, and would mix their pages.
void BerkeleyDatabase::CheckFileId(Db& db)
{
    const std::string name = PathToUtf8String(m_data_file_name);
    BerkeleyFileId& file_id = m_env->m_fileid_by_name[name];
    const int result = db.get_mpf()->get_fileid(file_id.data());
    if (result != 0) {
        throw std::runtime_error{formatString(
            "BerkeleyDatabase: Can't open database %s (get_fileid failed with %d)", name, result)};
    }
    for (const auto& [other_name, other_id] : m_env->m_fileid_by_name) {
        // Example: a.dat was copied to b.dat with system tools, so both carry one id. With a.dat
        // open, b.dat finds that id under another name and is refused; its own entry is passed
        // over.
        if (other_name == name || other_id != file_id) continue;
        throw std::runtime_error{
            formatString("BerkeleyDatabase: Can't open database %s (duplicates fileid %s from %s)", name,
                         BytesToHex(file_id), other_name)};
    }
}

// Batches keep the bare pointer from Handle(), so this must not run while one of them is in use.
// The next Open makes a new handle.
void BerkeleyDatabase::CloseHandle()
{
    if (!m_db) return;
    m_db->close(0);
    m_db.reset();
}

// The handle is closed first because the log positions can be reset only in a closed file. The
// count becomes -1 last: after a failed checkpoint it stays as it was, and the next flush tries
// again. Callers make sure beforehand that no batch uses the database.
bool BerkeleyDatabase::DetachFromLog()
{
    CloseHandle();
    if (m_env->CheckpointAndResetLsn(m_data_file_name) != 0) return false;
    if (m_env->m_cache_is_mixed) ClearUnusedSpace(DataFile());
    m_refcount = -1;
    return true;
}

bool BerkeleyDatabase::Verify(bilingual_str& error)
{
    LOG_INFO("Using BerkeleyDB version %s\n", BerkeleyLibraryVersion());
    LOG_INFO("Using wallet %s\n", FilePathText());
    const UniqueLock lock{g_bdb_mutex};
    if (!m_env->Open(error)) return false;
    std::error_code ignored;
    if (!fs::exists(DataFile(), ignored)) return true;

    FATAL_CHECK(m_refcount == 0);
    // A handle of its own, because the library lets a handle serve for nothing else after verify,
    // whatever the result.
    Db db{&m_env->Handle(), 0};
    if (HasSoundTrees(DataFile()) &&
        db.verify(PathToUtf8String(m_data_file_name).c_str(), nullptr, nullptr, 0) == 0) {
        return true;
    }
    error =
        tinyformat::formatBilingual(Tr("%s corrupt. Try using the wallet tool quorvane-wallet to salvage or "
                                       "restoring a backup."),
                                    QuotedPathText(DataFile()));
    return false;
}

std::unique_ptr<DatabaseBatch> BerkeleyDatabase::NewBatch(bool flush_on_close)
{
    return std::make_unique<BerkeleyBatch>(*this, /*read_only=*/false, flush_on_close);
}

void BerkeleyDatabase::AcquireRef()
{
    const UniqueLock lock{g_bdb_mutex};
    // A detached database goes from -1 straight to 1, as max(-1, 0) + 1 = 1, while 2 becomes 3.
    // Adding 1 alone would leave the first batch at 0, which counts as unused.
    m_refcount = std::max(m_refcount.load(), 0) + 1;
}

// When the last batch goes, the count is 0 and not -1, which tells the next flush that the file
// may need the log. Waiters are woken after the mutex is free, since they need it to look at the
// count.
void BerkeleyDatabase::ReleaseRef()
{
    {
        const UniqueLock lock{g_bdb_mutex};
        --m_refcount;
    }
    m_env->m_db_idle.notify_all();
}

void BerkeleyDatabase::WaitUntilUnused(UniqueLock<RecursiveMutex>& lock)
{
    m_env->m_db_idle.wait(lock, [this] { return m_refcount <= 0; });
}

// Does not wait for others: when the mutex is taken, or a batch uses any database of the
// environment, it returns false and leaves the work to a later call. A file that is detached
// already (-1) gives false too.
bool BerkeleyDatabase::PeriodicFlush()
{
    const UniqueLock lock{g_bdb_mutex, /*try_only=*/true};
    if (!lock.owns_lock() || m_refcount < 0) return false;
    const bool in_use = std::ranges::any_of(
        m_env->m_databases, [](const auto& entry) { return entry.second.get().m_refcount > 0; });
    if (in_use) return false;

    const std::string name = PathToUtf8String(m_data_file_name);
    const Stopwatch stopwatch;
    LOG_DEBUG(LogCategory::WALLETDB, "Flushing %s\n", name);
    if (!DetachFromLog()) return false;
    LOG_DEBUG(LogCategory::WALLETDB, "Flushed %s %dms\n", name, stopwatch.Milliseconds());
    return true;
}

// Detaches twice. The first call brings the file itself up to date; WriteCopy then reads it
// through a batch, which reopens the handle and moves the count from -1 to 1 and back to 0; the
// second call closes that handle before the file is replaced. The mutex stays locked from there
// on, so no other thread's batch can write to the old file in between.
bool BerkeleyDatabase::Rewrite(std::span<const unsigned char> skipped_prefix)
{
    UniqueLock lock{g_bdb_mutex};
    WaitUntilUnused(lock);
    LOG_INFO("BerkeleyBatch::Rewrite: Rewriting %s...\n", PathToUtf8String(m_data_file_name));

    fs::path copy = DataFile();
    copy += ".rewrite";
    // The old file stays in its place until the new one is whole and needs no log.
    if (DetachFromLog() && WriteCopy(copy, skipped_prefix) && DetachFromLog() &&
        RenameReplacing(copy, DataFile())) {
        return true;
    }
    LOG_INFO("BerkeleyBatch::Rewrite: Failed to rewrite database file %s\n",
             PathToUtf8String(copy.filename()));
    std::error_code ignored;
    fs::remove(copy, ignored);
    return false;
}

bool WriteNewBerkeleyFile(const fs::path& path, bool swap_byte_order,
                          const std::function<bool(Db& db)>& write)
{
    std::error_code ignored;
    // The remains of an earlier attempt would otherwise be opened, and their records mixed with
    // the new ones.
    fs::remove(path, ignored);
    Db db{nullptr, DB_CXX_NO_EXCEPTIONS};
    db.set_errcall(LogLibraryError);
    if (swap_byte_order) db.set_lorder(BIG_ENDIAN_PAGES);
    if (db.open(nullptr, PathToUtf8String(path).c_str(), "main", DB_BTREE, DB_CREATE, 0) != 0) {
        LOG_INFO("BerkeleyDatabase: Can't create database file %s\n", PathToUtf8String(path.filename()));
        return false;
    }
    const bool written = write(db);
    // The close comes first so that it runs even when write has failed. It also brings the cached
    // pages to the file, which has to happen before the sync.
    return db.close(0) == 0 && written && SyncDataFile(path);
}

bool BerkeleyDatabase::MakeDataFile()
{
    fs::path unfinished = DataFile();
    unfinished += NEW_FILE_SUFFIX;
    const bool written = WriteNewBerkeleyFile(unfinished, m_swap_byte_order, [this](Db& db) {
        return std::ranges::all_of(m_first_records, [&db](const auto& record) {
            DataStream key = record.first;
            DataStream value = record.second;
            Dbt key_bytes = Describe(key);
            Dbt value_bytes = Describe(value);
            // Flag 0 replaces: if a key is listed twice, the later record wins.
            return db.put(nullptr, &key_bytes, &value_bytes, 0) == 0;
        });
    });
    if (written && RenameReplacing(unfinished, DataFile())) return true;
    std::error_code ignored;
    fs::remove(unfinished, ignored);
    return false;
}

bool BerkeleyDatabase::WriteCopy(const fs::path& copy, std::span<const unsigned char> skipped_prefix)
{
    // Outlives the cursor made in the callback, which is closed before the batch gives up its
    // reference. If the batch could not open the file there is no cursor, and the copy fails.
    BerkeleyBatch batch{*this, /*read_only=*/true, /*flush_on_close=*/true};
    return WriteNewBerkeleyFile(copy, m_swap_byte_order, [&](Db& db) {
        const auto cursor = batch.GetNewCursor();
        return cursor && CopyRecords(*cursor, db, skipped_prefix);
    });
}

bool BerkeleyDatabase::Backup(const std::string& destination)
{
    UniqueLock lock{g_bdb_mutex};
    WaitUntilUnused(lock);
    // Once detached, the file is complete by itself and can be copied alone. The mutex is held
    // during the copy, which keeps new batches out.
    return DetachFromLog() && BackUpDataFile(DataFile(), PathFromUtf8String(destination), m_data_file_name);
}

std::unique_ptr<BerkeleyDatabase> OpenBerkeleyDatabase(const fs::path& wallet_path,
                                                       const WalletDatabaseOptions& options,
                                                       WalletDatabaseStatus& status, bilingual_str& error)
{
    fs::path data_file = BerkeleyDataFilePath(wallet_path);
    // The log lies beside the file itself: through a link, a second log could be kept of the same file.
    std::error_code link_error;
    if (fs::is_symlink(data_file, link_error)) data_file = fs::weakly_canonical(data_file);
    std::unique_ptr<BerkeleyDatabase> database;
    {
        const UniqueLock lock{g_bdb_mutex};
        auto environment = AcquireBerkeleyEnvironment(data_file.parent_path(), options.shared_memory);
        // Looking up and registering share one lock. Otherwise two threads could both find the
        // name free, and the second would fail the constructor's FATAL_CHECK.
        if (environment->m_databases.contains(data_file.filename())) {
            error = UntranslatedString(
                formatString("Refusing to load database. Data file '%s' is already loaded.",
                             PathToUtf8String(environment->Directory() / data_file.filename())));
            status = WalletDatabaseStatus::AlreadyLoaded;
            return nullptr;
        }
        database = std::make_unique<BerkeleyDatabase>(std::move(environment), data_file.filename(), options);
    }
    // From here on a failure destroys the local object on return, which takes its name out of the
    // environment, so that the file can be loaded again.
    if (options.verify_on_open && !database->Verify(error)) {
        status = WalletDatabaseStatus::VerifyFailed;
        return nullptr;
    }
    // Here a failure still reaches the user; a batch could only be refused.
    try {
        database->Open();
    } catch (const std::runtime_error& failure) {
        error = UntranslatedString(failure.what());
        status = WalletDatabaseStatus::LoadFailed;
        // There was none before this call.
        std::error_code ignored;
        if (options.must_create) fs::remove(data_file, ignored);
        return nullptr;
    }
    status = WalletDatabaseStatus::Success;
    return database;
}

} // namespace wallet
