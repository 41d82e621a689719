// Wallets in SQLite files: one table of keys and values.
#pragma once

#include "util/counting_semaphore.h"
#include "wallet/db/database.h"
#include "wallet/db/open_files.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

namespace wallet {

class SQLiteDatabase;

struct StatementDeleter {
    void operator()(sqlite3_stmt* statement) const;
};
using SQLiteStatement = std::unique_ptr<sqlite3_stmt, StatementDeleter>;

// Runs the statements that begin and end a transaction. Tests put another one in its place.
class SQliteExecHandler
{
public:
    virtual ~SQliteExecHandler() = default;
    // SQLite's result code.
    virtual int Exec(SQLiteDatabase& database, const std::string& sql);
};

class SQLiteCursor final : public DatabaseCursor
{
public:
    explicit SQLiteCursor(SQLiteStatement statement) : m_stmt{std::move(statement)} {}

    CursorStatus Next(DataStream& key, DataStream& value) override;

private:
    SQLiteStatement m_stmt;
};

class SQLiteBatch final : public DatabaseBatch
{
public:
    // Throws std::runtime_error.
    explicit SQLiteBatch(SQLiteDatabase& database);
    ~SQLiteBatch() override;

    bool ReadKey(DataStream&& key, DataStream& value) override;
    bool WriteKey(DataStream&& key, DataStream&& value, bool overwrite) override;
    bool DeleteKey(DataStream&& key) override;
    bool KeyExists(DataStream&& key) override;
    bool DeletePrefix(std::span<const unsigned char> prefix) override;

    // Both throw std::runtime_error when SQLite refuses.
    std::unique_ptr<DatabaseCursor> GetNewCursor() override;
    std::unique_ptr<DatabaseCursor> GetNewCursorForPrefix(std::span<const unsigned char> prefix) override;

    // SQLite may end a transaction by itself, as on a full disk. From then on writes and the commit fail,
    // until the batch has aborted it.
    bool TxnBegin() override;
    bool TxnCommit() override;
    bool TxnAbort() override;
    bool HasActiveTxn() override { return m_in_txn; }

    void Flush() override {}
    // The batch answers false from then on. Throws std::runtime_error when the database had to be reopened to
    // get rid of a transaction, and that failed.
    void Close() override;

    void SetExecHandler(std::unique_ptr<SQliteExecHandler> handler) { m_exec_handler = std::move(handler); }

private:
    bool IsOpen() const;
    // Steps a bound statement that writes, and gives it back ready for the next use.
    bool ExecStatement(sqlite3_stmt& statement, const char* operation);
    bool EndTxn(const char* sql, const char* failure);
    // Of a commit that SQLite calls failed. The file holds it all the same when only its last step, which
    // nothing can take back, was not confirmed by the disk.
    bool IsCommittedAfterAll();
    // Gives the write gate back when SQLite has ended the transaction.
    void NoticeLostTxn();
    void FinalizeStatements();

    SQLiteDatabase& m_database;
    std::unique_ptr<SQliteExecHandler> m_exec_handler;
    SQLiteStatement m_read_stmt;
    SQLiteStatement m_insert_stmt;
    SQLiteStatement m_overwrite_stmt;
    SQLiteStatement m_erase_stmt;
    // The write gate is held while the transaction is open and not lost.
    bool m_in_txn{false};
    bool m_txn_lost{false};
    std::optional<int64_t> m_last_row_before_txn;
};

// Locks its file against all other processes and connections while it is open.
class SQLiteDatabase final : public WalletDatabase
{
public:
    // Opens the file, or makes it. Throws std::runtime_error.
    SQLiteDatabase(const std::filesystem::path& directory, const std::filesystem::path& data_file,
                   const WalletDatabaseOptions& options);
    // All batches are gone by then.
    ~SQLiteDatabase() override { Cleanup(); }

    bool Verify(bilingual_str& error);

    void Open() override;
    void Close() override;
    std::unique_ptr<DatabaseBatch> NewBatch(bool flush_on_close = true) override;

    // Fails while a cursor is open.
    bool Rewrite(std::span<const unsigned char> skipped_prefix = {}) override;
    bool Backup(const std::string& destination) override;
    void Flush() override {}
    bool PeriodicFlush() override { return false; }
    bool ReloadEnvironment() override { return true; }

    void AcquireRef() override;
    void ReleaseRef() override;
    void CountUpdate() override { ++m_update_count; }

    std::string FilePathText() const override { return m_data_file; }
    std::string FormatName() const override { return "sqlite"; }

    // By any of its batches.
    bool HasActiveTxn() const;

    // Whether the file is still the one that was opened, as this program has left it. When somebody puts an
    // older copy there, the keys of new addresses would be lost with the end of the program. With the gate
    // held.
    bool IsFileInPlace() const;
    // After each write. One that failed may be taken back later, when SQLite comes to the file again.
    void NoteFileVersion(bool is_written);

    // Null while the database is closed.
    sqlite3* m_db{nullptr};
    // Held by a write, or by a whole transaction.
    CountingSemaphore m_write_gate{1};

private:
    // What SQLite's header says of the last change and of the size.
    using FileVersion = std::array<unsigned char, 16>;

    // None when the disk fails.
    std::optional<FileVersion> ReadFileVersion() const;
    void Connect();
    void CreateTableIfMissing();
    void WriteFirstRecords();
    bool CopyTo(const std::filesystem::path& path);
    // Beside a file that somebody has replaced: nothing else would have the wallet's last keys.
    void KeepCopy();
    void Cleanup() noexcept;

    const std::string m_directory;
    const std::string m_data_file;
    const bool m_unsafe_sync;
    const std::vector<std::pair<DataStream, DataStream>> m_first_records;
    std::optional<OpenFileEntry> m_open_file;
    std::optional<FileVersion> m_file_version;
};

// Null on failure, with status and error set.
std::unique_ptr<SQLiteDatabase> OpenSQLiteDatabase(const std::filesystem::path& wallet_path,
                                                   const WalletDatabaseOptions& options,
                                                   WalletDatabaseStatus& status, bilingual_str& error);

std::string SQLiteLibraryVersion();

} // namespace wallet
