#include "wallet/db/sqlite.h"

#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "system/files.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/locks.h"
#include "util/paths.h"
#include "wallet/db/file_gate.h"

#include <sqlite3.h>

#include <stdexcept>

using tinyformat::formatBilingual;
using tinyformat::formatString;

namespace wallet {
namespace {

constexpr int32_t WALLET_SCHEMA_VERSION = 0;
constexpr const char* CREATE_TABLE = "CREATE TABLE main(key BLOB PRIMARY KEY NOT NULL, value BLOB NOT NULL)";

Mutex g_sqlite_setup_mutex;
// Databases that use the library.
int g_sqlite_open_count GUARDED_BY(g_sqlite_setup_mutex) = 0;

// The message start in the byte order in which SQLite stores the number.
uint32_t ApplicationId() { return ReadBigEndian32(GetChainParams().messageStart.data()); }

void ErrorLogCallback(void* context, int code, const char* message)
{
    FATAL_CHECK(context == nullptr);
    LOG_INFO("SQLite Error. Code: %d. Message: %s\n", code, message);
}

// Statements that write are shown without their values, which may be keys.
int TraceSqlCallback(unsigned event, void* context, void* statement_pointer, void* /*unused*/)
{
    if (event != SQLITE_TRACE_STMT) return 0;
    auto* statement = static_cast<sqlite3_stmt*>(statement_pointer);
    char* expanded = sqlite3_stmt_readonly(statement) ? sqlite3_expanded_sql(statement) : nullptr;
    LOG_TRACE(LogCategory::WALLETDB, "[%s] SQLite Statement: %s\n",
              static_cast<SQLiteDatabase*>(context)->FilePathText(),
              expanded ? expanded : sqlite3_sql(statement));
    sqlite3_free(expanded);
    return 0;
}

void ThrowUnlessOk(int result, const char* failure)
{
    if (result == SQLITE_OK) return;
    throw std::runtime_error{formatString("SQLiteDatabase: %s: %s\n", failure, sqlite3_errstr(result))};
}

int Execute(sqlite3* db, const std::string& sql)
{
    return sqlite3_exec(db, sql.c_str(), nullptr, nullptr, nullptr);
}

void ApplyPragma(sqlite3* db, const std::string& key, const std::string& value, const char* failure)
{
    ThrowUnlessOk(Execute(db, "PRAGMA " + key + " = " + value), failure);
}

std::optional<int32_t> QueryPragmaValue(sqlite3* db, const std::string& key, const char* description,
                                        bilingual_str& error)
{
    sqlite3_stmt* prepared = nullptr;
    int result = sqlite3_prepare_v2(db, ("PRAGMA " + key).c_str(), -1, &prepared, nullptr);
    const SQLiteStatement statement{prepared};
    if (result != SQLITE_OK) {
        error =
            UntranslatedString(formatString("SQLiteDatabase: Failed to prepare the statement to fetch %s: %s",
                                            description, sqlite3_errstr(result)));
        return std::nullopt;
    }
    result = sqlite3_step(prepared);
    if (result != SQLITE_ROW) {
        error = UntranslatedString(
            formatString("SQLiteDatabase: Failed to fetch %s: %s", description, sqlite3_errstr(result)));
        return std::nullopt;
    }
    return sqlite3_column_int(prepared, 0);
}

// False for an empty file. Throws when there is anything else: computed columns, further indexes and the like
// would change or drop what the wallet writes.
bool HasWalletTable(sqlite3* db)
{
    sqlite3_stmt* prepared = nullptr;
    const int prepare_result =
        sqlite3_prepare_v2(db,
                           "SELECT count(*), total(CASE type WHEN 'table' THEN name = 'main' AND sql = ?1"
                           " ELSE name = 'sqlite_autoindex_main_1' AND sql IS NULL END) FROM sqlite_master",
                           -1, &prepared, nullptr);
    const SQLiteStatement statement{prepared};
    ThrowUnlessOk(prepare_result, "Failed to prepare statement to check the tables");
    ThrowUnlessOk(sqlite3_bind_text(prepared, 1, CREATE_TABLE, -1, SQLITE_STATIC),
                  "Failed to check the tables");
    const int result = sqlite3_step(prepared);
    if (result != SQLITE_ROW) ThrowUnlessOk(result, "Failed to execute statement to check the tables");
    const int entries = sqlite3_column_int(prepared, 0);
    // The table and the index of its key.
    if (entries == 2 && sqlite3_column_int(prepared, 1) == entries) return true;
    if (entries == 0) return false;
    throw std::runtime_error{"SQLiteDatabase: The file is not opened because it holds other tables or rules "
                             "than those of a wallet\n"};
}

// Empty when all is well.
bilingual_str CheckIntegrity(sqlite3* db)
{
    sqlite3_stmt* prepared = nullptr;
    const int prepare_result = sqlite3_prepare_v2(db, "PRAGMA integrity_check", -1, &prepared, nullptr);
    const SQLiteStatement statement{prepared};
    if (prepare_result != SQLITE_OK) {
        return formatBilingual(Tr("SQLiteDatabase: Failed to prepare statement to verify database: %s"),
                               sqlite3_errstr(prepare_result));
    }

    bilingual_str problems;
    while (true) {
        const int result = sqlite3_step(prepared);
        if (result == SQLITE_DONE) return problems;
        if (result != SQLITE_ROW) {
            return formatBilingual(Tr("SQLiteDatabase: Failed to execute statement to verify database: %s"),
                                   sqlite3_errstr(result));
        }
        const auto* report = reinterpret_cast<const char*>(sqlite3_column_text(prepared, 0));
        if (!report) {
            return formatBilingual(Tr("SQLiteDatabase: Failed to read database verification error: %s"),
                                   sqlite3_errstr(result));
        }
        if (std::string_view{report} == "ok") continue;
        if (problems.untranslated.empty()) {
            problems = Tr("Failed to verify database") + UntranslatedString("\n");
        }
        problems += UntranslatedString(formatString("%s\n", report));
    }
}

// False for whatever is no database, and for one that somebody uses.
bool CanBeReplaced(const std::filesystem::path& file)
{
    if (!SqliteJournalProblem(file).empty()) return false;
    sqlite3* db = nullptr;
    const int opened = sqlite3_open(PathToUtf8String(file).c_str(), &db);
    const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> closer{db, &sqlite3_close};
    return opened == SQLITE_OK && Execute(db, "PRAGMA schema_version") == SQLITE_OK;
}

void RemoveSideFiles(const std::filesystem::path& file)
{
    std::error_code ignored;
    for (const char* suffix : {"-journal", "-wal", "-shm"})
        std::filesystem::remove(file.string() + suffix, ignored);
}

void RemoveWithSideFiles(const std::filesystem::path& file)
{
    std::error_code ignored;
    std::filesystem::remove(file, ignored);
    RemoveSideFiles(file);
}

void SetUpLibrary()
{
    ThrowUnlessOk(sqlite3_config(SQLITE_CONFIG_LOG, ErrorLogCallback, nullptr), "Failed to setup error log");
    ThrowUnlessOk(sqlite3_config(SQLITE_CONFIG_SERIALIZED), "Failed to configure serialized threading mode");
}

void AcquireLibrary(const std::string& directory)
{
    const UniqueLock lock{g_sqlite_setup_mutex};
    LOG_INFO("Using SQLite Version %s\n", SQLiteLibraryVersion());
    LOG_INFO("Using wallet %s\n", directory);
    if (g_sqlite_open_count == 0) SetUpLibrary();
    ThrowUnlessOk(sqlite3_initialize(), "Failed to initialize SQLite");
    ++g_sqlite_open_count;
}

void ReleaseLibrary()
{
    const UniqueLock lock{g_sqlite_setup_mutex};
    if (--g_sqlite_open_count > 0) return;
    const int result = sqlite3_shutdown();
    if (result != SQLITE_OK) {
        LOG_INFO("SQLiteDatabase: Failed to shutdown SQLite: %s\n", sqlite3_errstr(result));
    }
}

} // namespace

std::string SQLiteLibraryVersion() { return sqlite3_libversion(); }

SQLiteDatabase::SQLiteDatabase(const std::filesystem::path& directory, const std::filesystem::path& data_file,
                               const WalletDatabaseOptions& options)
    : m_directory{PathToUtf8String(directory)}, m_data_file{PathToUtf8String(data_file)},
      m_unsafe_sync{options.unsafe_sync}, m_first_records{options.first_records}
{
    AcquireLibrary(m_directory);
    try {
        Open();
    } catch (const std::runtime_error&) {
        Cleanup();
        throw;
    }
}

void SQLiteDatabase::Open()
{
    if (!m_db) Connect();
    if (sqlite3_db_readonly(m_db, "main") != 0) {
        throw std::runtime_error{
            "SQLiteDatabase: Database opened in readonly mode but read-write permissions "
            "are needed"};
    }

    // In this mode the lock that the first exclusive transaction takes is kept until the file is closed.
    ApplyPragma(m_db, "locking_mode", "exclusive", "Unable to change database locking mode to exclusive");
    const int begun = Execute(m_db, "BEGIN EXCLUSIVE TRANSACTION");
    // The low byte says what the others say more exactly.
    if (const int kind = begun & 0xff; kind == SQLITE_BUSY || kind == SQLITE_LOCKED) {
        throw std::runtime_error{"SQLiteDatabase: Unable to obtain an exclusive lock on the database, is it "
                                 "being used by another instance of Quorvane Core?\n"};
    }
    ThrowUnlessOk(begun, "Failed to begin to use the database");
    ThrowUnlessOk(Execute(m_db, "COMMIT"), "Unable to end exclusive lock transaction");

    // Another program may have had it keep the last records in a second file, which no copy would have.
    ApplyPragma(m_db, "journal_mode", "delete", "Failed to set the journal mode");
    ApplyPragma(m_db, "fullfsync", "true", "Failed to enable fullfsync");
    // In KiB, taken as needed. Records are read in another order than they were written: a large wallet would
    // have most pages read from the file again and again.
    ApplyPragma(m_db, "cache_size", "-65536", "Failed to set the size of the page cache");
    if (m_unsafe_sync) {
        LOG_INFO("WARNING SQLite is configured to not wait for data to be flushed to disk. Data loss and "
                 "corruption may occur.\n");
        ApplyPragma(m_db, "synchronous", "OFF", "Failed to set synchronous mode to OFF");
    }
    CreateTableIfMissing();
    NoteFileVersion(/*is_written=*/true);
}

void SQLiteDatabase::Connect()
{
    const std::filesystem::path directory = PathFromUtf8String(m_directory);
    if (CreateDirectoriesIfMissing(directory)) SyncDirectoryEntry(directory.parent_path());

    const std::string problem = SqliteJournalProblem(PathFromUtf8String(m_data_file));
    if (!problem.empty()) throw std::runtime_error{problem};
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_FULLMUTEX;
    ThrowUnlessOk(sqlite3_open_v2(m_data_file.c_str(), &m_db, flags, nullptr), "Failed to open database");
    m_open_file.emplace(PathFromUtf8String(m_data_file));
    ThrowUnlessOk(sqlite3_extended_result_codes(m_db, 1), "Failed to enable extended result codes");
    // A file from elsewhere may bring triggers that copy keys away or change what is written.
    for (const int feature :
         {SQLITE_DBCONFIG_ENABLE_TRIGGER, SQLITE_DBCONFIG_ENABLE_VIEW, SQLITE_DBCONFIG_TRUSTED_SCHEMA}) {
        ThrowUnlessOk(sqlite3_db_config(m_db, feature, 0, nullptr), "Failed to disable triggers");
    }

    if (!ShouldLogCategory(LogCategory::WALLETDB, LogLevel::Trace)) return;
    if (sqlite3_trace_v2(m_db, SQLITE_TRACE_STMT, TraceSqlCallback, this) != SQLITE_OK) {
        LOG_INFO("Failed to enable SQL tracing for %s\n", FilePathText());
    }
}

void SQLiteDatabase::CreateTableIfMissing()
{
    if (HasWalletTable(m_db)) return;

    // All or nothing: a table without its header values is a file that no later start accepts.
    ThrowUnlessOk(Execute(m_db, "BEGIN TRANSACTION"), "Failed to create new database");
    try {
        ThrowUnlessOk(Execute(m_db, CREATE_TABLE), "Failed to create new database");
        ApplyPragma(m_db, "application_id", formatString("%d", static_cast<int32_t>(ApplicationId())),
                    "Failed to set the application id");
        ApplyPragma(m_db, "user_version", formatString("%d", WALLET_SCHEMA_VERSION),
                    "Failed to set the wallet schema version");
        WriteFirstRecords();
        ThrowUnlessOk(Execute(m_db, "COMMIT TRANSACTION"), "Failed to create new database");
    } catch (const std::runtime_error&) {
        Execute(m_db, "ROLLBACK TRANSACTION");
        throw;
    }
}

void SQLiteDatabase::WriteFirstRecords()
{
    SQLiteBatch batch{*this};
    for (const auto& [key, value] : m_first_records) {
        if (batch.WriteKey(DataStream{key}, DataStream{value}, /*overwrite=*/false)) continue;
        throw std::runtime_error{"SQLiteDatabase: Failed to create new database\n"};
    }
}

bool SQLiteDatabase::Verify(bilingual_str& error)
{
    FATAL_CHECK(m_db);
    const auto application_id = QueryPragmaValue(m_db, "application_id", "the application id", error);
    if (!application_id) return false;
    const auto found_id = static_cast<uint32_t>(*application_id);
    if (found_id != ApplicationId()) {
        error = formatBilingual(Tr("SQLiteDatabase: Unexpected application id. Expected %u, got %u"),
                                ApplicationId(), found_id);
        return false;
    }

    const auto version = QueryPragmaValue(m_db, "user_version", "sqlite wallet schema version", error);
    if (!version) return false;
    if (*version != WALLET_SCHEMA_VERSION) {
        error = formatBilingual(Tr("SQLiteDatabase: Unknown sqlite wallet schema version %d. Only version %d "
                                   "is supported"),
                                *version, WALLET_SCHEMA_VERSION);
        return false;
    }

    error = CheckIntegrity(m_db);
    return error.untranslated.empty();
}

std::optional<SQLiteDatabase::FileVersion> SQLiteDatabase::ReadFileVersion() const
{
    constexpr int OFFSET = 24;
    sqlite3_mutex* const mutex = sqlite3_db_mutex(m_db);
    sqlite3_mutex_enter(mutex);
    sqlite3_file* file = nullptr;
    sqlite3_file_control(m_db, "main", SQLITE_FCNTL_FILE_POINTER, &file);
    FileVersion version;
    int result = SQLITE_IOERR;
    if (file && file->pMethods) {
        result = file->pMethods->xRead(file, version.data(), version.size(), OFFSET);
    }
    sqlite3_mutex_leave(mutex);
    // Whoever writes a file over it empties it first. What is missing is read as zeros.
    return result == SQLITE_OK || result == SQLITE_IOERR_SHORT_READ ? std::optional{version} : std::nullopt;
}

void SQLiteDatabase::NoteFileVersion(bool is_written)
{
    m_file_version = is_written ? ReadFileVersion() : std::nullopt;
}

bool SQLiteDatabase::IsFileInPlace() const
{
    int has_moved = 0;
    sqlite3_file_control(m_db, "main", SQLITE_FCNTL_HAS_MOVED, &has_moved);
    const std::optional<FileVersion> version = ReadFileVersion();
    if (has_moved == 0 && (!version || !m_file_version || *version == *m_file_version)) return true;
    // The last keys may be in the cache alone. They must not give way to what is read from now on, by a
    // backup above all.
    Execute(m_db, "PRAGMA cache_size = -2000000000");
    LOG_ERROR(
        "%s was moved, deleted, replaced or overwritten while its wallet was open. Nothing more is stored "
        "there. Back up the wallet before you close it, or keys may be lost.\n",
        FilePathText());
    return false;
}

void SQLiteDatabase::KeepCopy()
{
    std::filesystem::path copy = PathFromUtf8String(m_data_file);
    std::error_code ignored;
    // What was deleted stays so, and the keys of a stick that is gone come to no other disk.
    if (!std::filesystem::exists(copy, ignored)) return;
    int64_t time = GetMockableTimeSeconds();
    do {
        // The window offers such names when a backup is to be restored.
        copy.replace_filename(formatString("wallet_%d.dat", time++));
    } while (std::filesystem::exists(copy, ignored));
    if (!CopyTo(copy)) return RemoveWithSideFiles(copy);
    SyncDirectoryEntry(copy.parent_path());
    LOG_ERROR("What was in memory of the wallet is kept in %s\n", PathToUtf8String(copy));
}

void SQLiteDatabase::Close()
{
    if (m_db && !IsFileInPlace()) KeepCopy();
    ThrowUnlessOk(sqlite3_close(m_db), "Failed to close database");
    m_db = nullptr;
    m_open_file.reset();
}

void SQLiteDatabase::Cleanup() noexcept
{
    try {
        Close();
    } catch (const std::runtime_error& error) {
        LOG_INFO("%s", error.what());
    }
    ReleaseLibrary();
}

std::unique_ptr<DatabaseBatch> SQLiteDatabase::NewBatch(bool /*flush_on_close*/)
{
    return std::make_unique<SQLiteBatch>(*this);
}

bool SQLiteDatabase::Rewrite(std::span<const unsigned char> /*skipped_prefix*/)
{
    const SemaphoreGrant gate{m_write_gate};
    if (!m_db || !IsFileInPlace()) return false;
    // The journal outlives its transaction in an exclusively locked file, old pages and all: empty it.
    const bool journal_emptied = Execute(m_db, "PRAGMA journal_size_limit = 0") == SQLITE_OK;
    const bool rewritten = Execute(m_db, "VACUUM") == SQLITE_OK;
    Execute(m_db, "PRAGMA journal_size_limit = -1");
    NoteFileVersion(rewritten);
    return journal_emptied && rewritten;
}

bool SQLiteDatabase::Backup(const std::string& destination)
{
    // SQLite gives an empty name, and some relative ones, a meaning of their own.
    if (destination.empty()) return false;
    std::error_code error;
    std::filesystem::path path = std::filesystem::absolute(PathFromUtf8String(destination), error);
    // It would leave a journal beside a device, and wait for a pipe.
    if (error || std::filesystem::is_other(path, error)) return false;
    if (std::filesystem::exists(path, error)) {
        path = std::filesystem::canonical(path, error); // a link stays one
        if (error || !CanBeReplaced(path)) return false;
    }

    const SemaphoreGrant gate{m_write_gate};
    if (!m_db) return false;
    IsFileInPlace();
    // The previous backup stays until the new one is whole, even if the program or the disk dies meanwhile.
    std::filesystem::path unfinished = path;
    unfinished += ".part";
    RemoveWithSideFiles(unfinished);
    if (CopyTo(unfinished)) {
        // What an unfinished backup has left there would be written back into this one.
        RemoveSideFiles(path);
        if (RenameReplacing(unfinished, path)) return true;
    }
    RemoveWithSideFiles(unfinished);
    return false;
}

bool SQLiteDatabase::CopyTo(const std::filesystem::path& path)
{
    std::FILE* const file = CreatePrivateFile(path);
    if (!file || std::fclose(file) != 0) return false;
    sqlite3* copy = nullptr;
    const int opened = sqlite3_open(PathToUtf8String(path).c_str(), &copy);
    const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> closer{copy, &sqlite3_close};
    if (opened != SQLITE_OK) return false;
    sqlite3_backup* backup = sqlite3_backup_init(copy, "main", m_db, "main");
    if (!backup) {
        LOG_INFO("Backup: Unable to begin backup: %s\n", sqlite3_errmsg(copy));
        return false;
    }
    const int result = sqlite3_backup_step(backup, -1);
    if (result != SQLITE_DONE) LOG_INFO("Backup: Unable to backup: %s\n", sqlite3_errstr(result));
    return sqlite3_backup_finish(backup) == SQLITE_OK && result == SQLITE_DONE;
}

void SQLiteDatabase::AcquireRef() { FATAL_CHECK(!"SQLite databases do not count their batches"); }
void SQLiteDatabase::ReleaseRef() { FATAL_CHECK(!"SQLite databases do not count their batches"); }

bool SQLiteDatabase::HasActiveTxn() const { return m_db && sqlite3_get_autocommit(m_db) == 0; }

namespace {

// The file gets its name when it is whole. Throws std::runtime_error.
void MakeDataFile(const std::filesystem::path& data_file, const WalletDatabaseOptions& options)
{
    std::filesystem::path unfinished = data_file;
    unfinished += NEW_FILE_SUFFIX;
    RemoveWithSideFiles(unfinished);
    SQLiteDatabase{data_file.parent_path(), unfinished, options}.Close();
    // Another program may have made a wallet there meanwhile.
    if (RenameUnlessTaken(unfinished, data_file)) return;
    throw std::runtime_error{"SQLiteDatabase: Failed to create new database\n"};
}

} // namespace

std::unique_ptr<SQLiteDatabase> OpenSQLiteDatabase(const std::filesystem::path& wallet_path,
                                                   const WalletDatabaseOptions& options,
                                                   WalletDatabaseStatus& status, bilingual_str& error)
{
    try {
        const std::filesystem::path data_file = SqliteDataFilePath(wallet_path);
        if (!options.first_records.empty() && (options.must_create || !std::filesystem::exists(data_file))) {
            MakeDataFile(data_file, options);
        }
        auto database = std::make_unique<SQLiteDatabase>(data_file.parent_path(), data_file, options);
        if (options.verify_on_open && !database->Verify(error)) {
            status = WalletDatabaseStatus::VerifyFailed;
            return nullptr;
        }
        status = WalletDatabaseStatus::Success;
        return database;
    } catch (const std::runtime_error& failure) {
        status = WalletDatabaseStatus::LoadFailed;
        error = UntranslatedString(failure.what());
        return nullptr;
    }
}

} // namespace wallet
