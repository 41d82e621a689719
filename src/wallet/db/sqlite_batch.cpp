/*
 * Reads, writes and deletes the records of a SQLite wallet through prepared statements, and groups
 * writes into transactions on the one connection that all batches of a database share. A write
 * outside a transaction takes the write gate for its single statement, while TxnBegin takes it and
 * keeps it until the transaction is committed, aborted or found lost. Each write binds its values
 * and then goes through ExecStatement, whereas reads and cursors run without the gate. Close
 * aborts a transaction that is still open, and replaces the whole connection when that fails.
 */
#include "logging/logger.h"
#include "util/checks.h"
#include "wallet/db/sqlite.h"

#include <sqlite3.h>

#include <stdexcept>
#include <string_view>

namespace wallet {
namespace {

// Throws std::runtime_error.
SQLiteStatement Prepare(const SQLiteDatabase& database, const std::string& sql, const char* failure)
{
    sqlite3_stmt* statement = nullptr;
    const int result = sqlite3_prepare_v2(database.m_db, sql.c_str(), -1, &statement, nullptr);
    if (result != SQLITE_OK) {
        // SQLite leaves the pointer null on failure, so there is nothing to finalize before the
        // throw.
        throw std::runtime_error{tinyformat::formatString("%s: %s\n", failure, sqlite3_errstr(result))};
    }
    return SQLiteStatement{statement};
}

// Values bound with SQLITE_STATIC point into the caller's buffers, so they are cleared before
// those go away. Without the reset SQLite would refuse to bind the values of the next use.
void Recycle(sqlite3_stmt& statement)
{
    sqlite3_clear_bindings(&statement);
    sqlite3_reset(&statement);
}

// The bytes are used in place until the statement is recycled, or copied.
bool BindBlobToStatement(sqlite3_stmt& statement, int index, std::span<const unsigned char> bytes,
                         const char* description, bool copy = false)
{
    // A null pointer would bind NULL instead of the empty blob.
    const void* data = bytes.data() ? static_cast<const void*>(bytes.data()) : "";
    const int result =
        sqlite3_bind_blob64(&statement, index, data, bytes.size(), copy ? SQLITE_TRANSIENT : SQLITE_STATIC);
    if (result == SQLITE_OK) return true;
    LOG_INFO("Unable to bind %s to statement: %s\n", description, sqlite3_errstr(result));
    // When the second of two values fails, the first is already bound. Callers just return false,
    // so it is dropped here.
    Recycle(statement);
    return false;
}

void CopyColumn(sqlite3_stmt& statement, int column, DataStream& stream)
{
    // The pointer holds only until the statement is stepped, reset or finalized, so callers copy
    // before they recycle. An empty blob comes as a null pointer with size 0.
    const auto* data = static_cast<const unsigned char*>(sqlite3_column_blob(&statement, column));
    const auto size = static_cast<size_t>(sqlite3_column_bytes(&statement, column));
    stream.clear();
    stream.write({data, size});
}

// The shortest byte string above all that begin with the prefix; empty when there is none.
std::vector<unsigned char> EndOfPrefix(std::span<const unsigned char> prefix)
{
    // A trailing ff cannot be raised, so it is dropped and the last byte left is raised instead:
    // 12 ff becomes 13, which is above 12 ff 07 and all else that begins with 12 ff. From ff ff
    // nothing is left.
    std::vector<unsigned char> end(prefix.begin(), prefix.end());
    while (!end.empty() && end.back() == 0xff) end.pop_back();
    if (!end.empty()) ++end.back();
    return end;
}

// A statement about the records of a prefix, ready to run; null when a bound cannot be set. Bounds on the key
// let SQLite use its index.
SQLiteStatement PrepareForPrefix(const SQLiteDatabase& database, const std::string& action,
                                 std::span<const unsigned char> prefix, const char* order,
                                 const char* failure)
{
    // Without an end the lower bound is enough: every key from ff ff upwards begins with ff ff,
    // and an empty prefix takes in all keys.
    const std::vector<unsigned char> end = EndOfPrefix(prefix);
    const std::string range = end.empty() ? " WHERE key >= ?" : " WHERE key >= ? AND key < ?";
    SQLiteStatement statement = Prepare(database, action + range + order, failure);
    // Both bounds are copied because the end is local to this function, and a cursor steps the
    // statement long after it has returned.
    if (!BindBlobToStatement(*statement, 1, prefix, "prefix_start", /*copy=*/true)) return nullptr;
    if (!end.empty() && !BindBlobToStatement(*statement, 2, end, "prefix_end", /*copy=*/true)) return nullptr;
    return statement;
}

// Each record that is written gets a row after all others. None when the table cannot be read.
std::optional<int64_t> LastRow(sqlite3* db)
{
    sqlite3_stmt* prepared = nullptr;
    sqlite3_prepare_v2(db, "SELECT max(rowid) FROM main", -1, &prepared, nullptr);
    const SQLiteStatement statement{prepared};
    // After a failed prepare the pointer is null, and sqlite3_step answers that with an error
    // code, so this case gives none as well.
    if (sqlite3_step(prepared) != SQLITE_ROW) return std::nullopt;
    // In an empty table the maximum is NULL, which is read as 0.
    return sqlite3_column_int64(prepared, 0);
}

} // namespace

void StatementDeleter::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

int SQliteExecHandler::Exec(SQLiteDatabase& database, const std::string& sql)
{
    return sqlite3_exec(database.m_db, sql.c_str(), nullptr, nullptr, nullptr);
}

CursorStatus SQLiteCursor::Next(DataStream& key, DataStream& value)
{
    const int result = sqlite3_step(m_stmt.get());
    // Callers must stop here: one more step would make SQLite run the query again from its first
    // row.
    if (result == SQLITE_DONE) return CursorStatus::Finished;
    if (result != SQLITE_ROW) {
        LOG_INFO("%s: Unable to execute cursor step: %s\n", __func__, sqlite3_errstr(result));
        return CursorStatus::Failed;
    }
    CopyColumn(*m_stmt, 0, key);
    CopyColumn(*m_stmt, 1, value);
    return CursorStatus::Found;
}

SQLiteBatch::SQLiteBatch(SQLiteDatabase& database)
    : m_database{database}, m_exec_handler{std::make_unique<SQliteExecHandler>()}
{
    FATAL_CHECK(database.m_db);
    const auto prepare = [&](const char* sql) {
        return Prepare(database, sql, "SQLiteDatabase: Failed to setup SQL statements");
    };
    // If one of these throws, the destructor of the batch does not run, but the members already
    // set still finalize their statements.
    m_read_stmt = prepare("SELECT value FROM main WHERE key = ?");
    m_insert_stmt = prepare("INSERT INTO main VALUES(?, ?)");
    m_overwrite_stmt = prepare("INSERT or REPLACE into main values(?, ?)");
    m_erase_stmt = prepare("DELETE FROM main WHERE key = ?");
}

SQLiteBatch::~SQLiteBatch()
{
    // An exception that left the destructor would end the program, so a failed reopening is only
    // logged.
    try {
        Close();
    } catch (const std::runtime_error& error) {
        LOG_INFO("SQLiteBatch: Failed to reset the db connection: %s\n", error.what());
    }
}

// The four statements are set and finalized together, so the read statement speaks for all of
// them.
bool SQLiteBatch::IsOpen() const { return m_database.m_db && m_read_stmt; }

bool SQLiteBatch::ReadKey(DataStream&& key, DataStream& value)
{
    if (!IsOpen() || !BindBlobToStatement(*m_read_stmt, 1, key, "key")) return false;
    const int result = sqlite3_step(m_read_stmt.get());
    if (result == SQLITE_ROW) {
        CopyColumn(*m_read_stmt, 0, value);
    } else if (result != SQLITE_DONE) {
        LOG_INFO("%s: Unable to execute statement: %s\n", __func__, sqlite3_errstr(result));
    }
    Recycle(*m_read_stmt);
    // False stands for a missing key as well as for a failed read; only the failure is logged, and
    // in both cases the value is left as it was.
    return result == SQLITE_ROW;
}

bool SQLiteBatch::KeyExists(DataStream&& key)
{
    if (!IsOpen() || !BindBlobToStatement(*m_read_stmt, 1, key, "key")) return false;
    const int result = sqlite3_step(m_read_stmt.get());
    Recycle(*m_read_stmt);
    return result == SQLITE_ROW;
}

bool SQLiteBatch::WriteKey(DataStream&& key, DataStream&& value, bool overwrite)
{
    if (!IsOpen()) return false;
    // With a key that is unique in the table, INSERT fails on one that is already there, while
    // INSERT or REPLACE removes the old row and adds a new one.
    sqlite3_stmt& statement = overwrite ? *m_overwrite_stmt : *m_insert_stmt;
    return BindBlobToStatement(statement, 1, key, "key") &&
           BindBlobToStatement(statement, 2, value, "value") && ExecStatement(statement, __func__);
}

bool SQLiteBatch::DeleteKey(DataStream&& key)
{
    // Deleting a key that does not exist succeeds, since the statement still runs to SQLITE_DONE.
    return IsOpen() && BindBlobToStatement(*m_erase_stmt, 1, key, "key") &&
           ExecStatement(*m_erase_stmt, __func__);
}

bool SQLiteBatch::DeletePrefix(std::span<const unsigned char> prefix)
{
    if (!IsOpen()) return false;
    try {
        const auto statement = PrepareForPrefix(m_database, "DELETE FROM main", prefix, "",
                                                "SQLiteDatabase: Failed to setup SQL statements");
        return statement && ExecStatement(*statement, __func__);
    } catch (const std::runtime_error& error) {
        LOG_INFO("%s", error.what());
        return false;
    }
}

bool SQLiteBatch::ExecStatement(sqlite3_stmt& statement, const char* operation)
{
    SemaphoreGrant gate;
    // Inside a transaction the batch already holds the gate, which has a single place, so taking
    // it again would block forever.
    if (!m_in_txn) gate = SemaphoreGrant{m_database.m_write_gate};
    // If SQLite has ended the transaction unnoticed, the statement would run on its own and be
    // committed at once, apart from the writes it belongs with.
    NoticeLostTxn();
    // Inside a transaction the file is not checked again, because TxnBegin has done so and has
    // held the gate since.
    if (m_txn_lost || (!m_in_txn && !m_database.IsFileInPlace())) {
        Recycle(statement);
        return false;
    }

    const int result = sqlite3_step(&statement);
    Recycle(statement);
    // Inside a transaction this waits for EndTxn.
    if (!m_in_txn) m_database.NoteFileVersion(/*is_written=*/result == SQLITE_DONE);
    if (result == SQLITE_DONE) return true;
    LOG_INFO("%s: Unable to execute statement: %s\n", operation, sqlite3_errstr(result));
    // The failure itself may have made SQLite roll back, and then the gate should not stay shut
    // until the next call.
    NoticeLostTxn();
    return false;
}

std::unique_ptr<DatabaseCursor> SQLiteBatch::GetNewCursor()
{
    if (!IsOpen()) return nullptr;
    return std::make_unique<SQLiteCursor>(Prepare(m_database, "SELECT key, value FROM main",
                                                  "GetNewCursor: Failed to setup cursor SQL statement"));
}

std::unique_ptr<DatabaseCursor> SQLiteBatch::GetNewCursorForPrefix(std::span<const unsigned char> prefix)
{
    if (!IsOpen()) return nullptr;
    SQLiteStatement statement =
        PrepareForPrefix(m_database, "SELECT key, value FROM main", prefix, " ORDER BY key",
                         "SQLiteDatabase: Failed to setup cursor SQL statement");
    if (!statement) return nullptr;
    return std::make_unique<SQLiteCursor>(std::move(statement));
}

bool SQLiteBatch::TxnBegin()
{
    // A lost transaction still counts as open here, so it must be aborted before a new one can
    // begin.
    if (!IsOpen() || m_in_txn) return false;
    // From here on each way out that fails must release the gate, or all later writers would wait
    // forever.
    m_database.m_write_gate.Acquire();
    FATAL_CHECK(!m_database.HasActiveTxn());
    if (!m_database.IsFileInPlace()) {
        m_database.m_write_gate.Release();
        return false;
    }
    if (m_exec_handler->Exec(m_database, "BEGIN TRANSACTION") != SQLITE_OK) {
        LOG_INFO("SQLiteBatch: Failed to begin the transaction\n");
        m_database.m_write_gate.Release();
        return false;
    }
    m_in_txn = true;
    // Kept for IsCommittedAfterAll, which compares it with the last row after a failed commit.
    m_last_row_before_txn = LastRow(m_database.m_db);
    return true;
}

bool SQLiteBatch::TxnCommit()
{
    if (!IsOpen() || !m_in_txn) return false;
    NoticeLostTxn();
    return !m_txn_lost && EndTxn("COMMIT TRANSACTION", "SQLiteBatch: Failed to commit the transaction\n");
}

bool SQLiteBatch::IsCommittedAfterAll()
{
    // While the transaction is still open, nothing has been committed.
    if (m_database.HasActiveTxn() || !m_last_row_before_txn) return false;
    const std::optional<int64_t> last_row = LastRow(m_database.m_db);
    // If the last row was 41 and the transaction added a record, a commit leaves 42 and a rollback
    // 41. An unchanged number proves nothing, so the commit counts as failed.
    if (!last_row || last_row == m_last_row_before_txn) return false;
    // The next commit that succeeds brings this one to the disk, too. Here is one that changes nothing.
    return sqlite3_exec(m_database.m_db, "PRAGMA user_version = 0", nullptr, nullptr, nullptr) == SQLITE_OK;
}

bool SQLiteBatch::TxnAbort()
{
    if (!IsOpen() || !m_in_txn) return false;
    NoticeLostTxn();
    if (!m_txn_lost && EndTxn("ROLLBACK TRANSACTION", "SQLiteBatch: Failed to abort the transaction\n")) {
        return true;
    }
    // EndTxn may have found the transaction lost just now. SQLite has then rolled it back already,
    // so the abort has reached its aim, and only the flags remain to be cleared: NoticeLostTxn has
    // released the gate.
    if (!m_txn_lost) return false;
    m_in_txn = m_txn_lost = false;
    return true;
}

bool SQLiteBatch::EndTxn(const char* sql, const char* failure)
{
    const bool is_done = m_exec_handler->Exec(m_database, sql) == SQLITE_OK;
    if (!is_done && !IsCommittedAfterAll()) {
        LOG_INFO("%s", failure);
        // If the transaction is still open after the failure, the batch keeps it together with the
        // gate, and the caller can try again or abort.
        NoticeLostTxn();
        return false;
    }
    m_in_txn = false;
    // A commit that was only found to hold afterwards is noted as not written, and so is a
    // rollback. This comes before the release, so that the next writer compares the file with the
    // new version.
    m_database.NoteFileVersion(is_done && std::string_view{sql}.starts_with("COMMIT"));
    m_database.m_write_gate.Release();
    return true;
}

void SQLiteBatch::NoticeLostTxn()
{
    // HasActiveTxn speaks for the whole connection, but no other batch can begin a transaction
    // while this one holds the gate. The check of m_txn_lost keeps the gate from being released
    // twice.
    if (!m_in_txn || m_txn_lost || m_database.HasActiveTxn()) return;
    m_txn_lost = true;
    m_database.NoteFileVersion(/*is_written=*/false);
    m_database.m_write_gate.Release();
}

void SQLiteBatch::Close()
{
    bool reconnect = false;
    if (m_in_txn) {
        // This has to come before the statements are finalized, since TxnAbort refuses to work on
        // a closed batch.
        reconnect = !TxnAbort();
        if (reconnect) {
            LOG_INFO(
                "SQLiteBatch: Batch closed and failed to abort transaction, resetting db connection..\n");
        } else {
            LOG_INFO(
                "SQLiteBatch: Batch closed unexpectedly without the transaction being explicitly committed "
                "or aborted\n");
        }
    }
    // SQLite does not fully close a connection that still has statements, so they go before the
    // database is closed. On a second call they are null, which sqlite3_finalize accepts.
    FinalizeStatements();
    if (!reconnect) return;

    // While the connection lives the write gate stays shut: a later write would join the transaction that
    // nobody can end.
    m_in_txn = false;
    // Closing the connection makes SQLite roll back the transaction that could not be aborted.
    m_database.Close();
    try {
        m_database.Open();
    } catch (const std::runtime_error&) {
        // The gate is released on this path too, so that waiting writers do not hang.
        m_database.Close();
        m_database.m_write_gate.Release();
        throw;
    }
    m_database.m_write_gate.Release();
}

void SQLiteBatch::FinalizeStatements()
{
    const auto finalize = [](SQLiteStatement& statement, const char* name) {
        // The pointer is released first, so that the deleter does not finalize the statement
        // again. The result repeats the error of the statement's last run, if that failed; the
        // statement is gone either way.
        const int result = sqlite3_finalize(statement.release());
        if (result != SQLITE_OK) {
            LOG_INFO("SQLiteBatch: Batch closed but could not finalize %s statement: %s\n", name,
                     sqlite3_errstr(result));
        }
    };
    finalize(m_read_stmt, "read");
    finalize(m_insert_stmt, "insert");
    finalize(m_overwrite_stmt, "overwrite");
    finalize(m_erase_stmt, "delete");
}

} // namespace wallet
