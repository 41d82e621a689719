// Wallets in Berkeley DB files, the older format.
#pragma once

#include "wallet/db/bdb_environment.h"
#include "wallet/db/database.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

class Db;
class Dbc;
class DbTxn;

namespace wallet {

bool BeginsWith(std::span<const unsigned char> key, std::span<const unsigned char> prefix);

struct CursorCloser {
    void operator()(Dbc* cursor) const;
};
using BerkeleyCursorHandle = std::unique_ptr<Dbc, CursorCloser>;

class BerkeleyCursor final : public DatabaseCursor
{
public:
    BerkeleyCursor(BerkeleyCursorHandle handle, std::span<const unsigned char> prefix)
        : m_dbc{std::move(handle)}, m_prefix(prefix.begin(), prefix.end())
    {
    }

    CursorStatus Next(DataStream& key, DataStream& value) override;

private:
    BerkeleyCursorHandle m_dbc;
    const std::vector<unsigned char> m_prefix;
    bool m_at_start{true};
};

// A batch of a database that cannot be opened is closed from the start: it fails at everything, and the log
// says why.
class BerkeleyBatch final : public DatabaseBatch
{
public:
    BerkeleyBatch(BerkeleyDatabase& database, bool read_only, bool flush_on_close);
    ~BerkeleyBatch() override;

    bool ReadKey(DataStream&& key, DataStream& value) override;
    bool WriteKey(DataStream&& key, DataStream&& value, bool overwrite) override;
    bool DeleteKey(DataStream&& key) override;
    bool KeyExists(DataStream&& key) override;
    bool DeletePrefix(std::span<const unsigned char> prefix) override;

    // Both throw std::runtime_error when the library refuses.
    std::unique_ptr<DatabaseCursor> GetNewCursor() override { return GetNewCursorForPrefix({}); }
    std::unique_ptr<DatabaseCursor> GetNewCursorForPrefix(std::span<const unsigned char> prefix) override;

    bool TxnBegin() override;
    bool TxnCommit() override;
    bool TxnAbort() override;
    bool HasActiveTxn() override { return m_txn != nullptr; }

    // Brings what was written to the disk.
    void Flush() override;
    void Close() override;

private:
    BerkeleyCursorHandle OpenCursor();
    // Of a call that writes; anything but a missing or an existing key spoils the transaction.
    bool IsSuccess(int result);

    BerkeleyDatabase& m_database;
    const bool m_read_only;
    const bool m_flush_on_close;
    // The database's own; null once the batch is closed.
    Db* m_db_handle{nullptr};
    DbTxn* m_txn{nullptr};
    bool m_txn_failed{false};
};

class BerkeleyDatabase final : public WalletDatabase
{
public:
    // The caller holds g_bdb_mutex, and the environment has no database of this file.
    BerkeleyDatabase(std::shared_ptr<BerkeleyEnvironment> environment, const std::filesystem::path& file_name,
                     const WalletDatabaseOptions& options);
    ~BerkeleyDatabase() override;

    bool Verify(bilingual_str& error);

    void Open() override;
    void Close() override { m_env->Flush(/*shutdown=*/true); }
    std::unique_ptr<DatabaseBatch> NewBatch(bool flush_on_close = true) override;

    bool Rewrite(std::span<const unsigned char> skipped_prefix = {}) override;
    bool Backup(const std::string& destination) override;
    void Flush() override { m_env->Flush(/*shutdown=*/false); }
    bool PeriodicFlush() override;
    bool ReloadEnvironment() override { return m_env->ReloadEnvironment(); }

    void AcquireRef() override;
    void ReleaseRef() override;
    void CountUpdate() override { ++m_update_count; }

    std::string FilePathText() const override;
    std::string FormatName() const override { return "bdb"; }

    // For the environment, the batches and the database itself.
    void CloseHandle();
    // Closes the file, so that it is complete without the log. False when it still needs the log.
    bool DetachFromLog() REQUIRES(g_bdb_mutex);
    BerkeleyEnvironment& Environment() { return *m_env; }
    Db* Handle() { return m_db.get(); }
    int64_t MaxLogMegabytes() const { return m_max_log_mb; }

private:
    std::filesystem::path DataFile() const { return m_env->Directory() / m_data_file_name; }
    void WaitUntilUnused(UniqueLock<RecursiveMutex>& lock);
    void CheckFileId(Db& db) REQUIRES(g_bdb_mutex);
    bool MakeDataFile();
    bool WriteCopy(const std::filesystem::path& copy, std::span<const unsigned char> skipped_prefix);

    // m_refcount is above 0 while batches use the database, 0 when its file may need the log, and -1 when it
    // does not.
    std::shared_ptr<BerkeleyEnvironment> m_env;
    const std::filesystem::path m_data_file_name;
    const int64_t m_max_log_mb;
    const bool m_swap_byte_order;
    const std::vector<std::pair<DataStream, DataStream>> m_first_records;
    std::unique_ptr<Db> m_db;
};

// Outside of any environment: nothing of the file gets into a log, and no recovery touches it. True when it
// has reached the disk; false may leave a part of it.
bool WriteNewBerkeleyFile(const std::filesystem::path& path, bool swap_byte_order,
                          const std::function<bool(Db& db)>& write);

// Null on failure, with status and error set.
std::unique_ptr<BerkeleyDatabase> OpenBerkeleyDatabase(const std::filesystem::path& wallet_path,
                                                       const WalletDatabaseOptions& options,
                                                       WalletDatabaseStatus& status, bilingual_str& error);

} // namespace wallet
