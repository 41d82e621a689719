// Reads Berkeley DB wallets without the library: all records at once, into memory.
#pragma once

#include "wallet/db/database.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>

namespace wallet {

inline constexpr uint32_t BTREE_MAGIC = 0x00053162; // of its files, at their byte 12

class BerkeleyRODatabase;

// Wiped when they go.
using BerkeleyRORecords = std::map<DataStream::Storage, DataStream::Storage, std::less<>>;

class BerkeleyROCursor final : public DatabaseCursor
{
public:
    BerkeleyROCursor(const BerkeleyRODatabase& database, std::span<const unsigned char> prefix);

    CursorStatus Next(DataStream& key, DataStream& value) override;

private:
    BerkeleyRORecords::const_iterator m_pos;
    BerkeleyRORecords::const_iterator m_end;
};

// Takes writes and forgets them; deletions and transactions fail.
class BerkeleyROBatch final : public DatabaseBatch
{
public:
    explicit BerkeleyROBatch(const BerkeleyRODatabase& database) : m_database{database} {}

    bool ReadKey(DataStream&& key, DataStream& value) override;
    bool WriteKey(DataStream&& /*key*/, DataStream&& /*value*/, bool /*overwrite*/) override { return true; }
    bool DeleteKey(DataStream&& /*key*/) override { return false; }
    bool KeyExists(DataStream&& key) override;
    bool DeletePrefix(std::span<const unsigned char> /*prefix*/) override { return false; }

    std::unique_ptr<DatabaseCursor> GetNewCursor() override { return GetNewCursorForPrefix({}); }
    std::unique_ptr<DatabaseCursor> GetNewCursorForPrefix(std::span<const unsigned char> prefix) override;

    bool TxnBegin() override { return false; }
    bool TxnCommit() override { return false; }
    bool TxnAbort() override { return false; }
    bool HasActiveTxn() override { return false; }

    void Flush() override {}
    void Close() override {}

private:
    const BerkeleyRODatabase& m_database;
};

class BerkeleyRODatabase final : public WalletDatabase
{
public:
    // Reads the file. Throws std::runtime_error when it is damaged, encrypted or not complete without its
    // log.
    explicit BerkeleyRODatabase(const std::filesystem::path& data_file);

    void Open() override;
    void Close() override {}
    std::unique_ptr<DatabaseBatch> NewBatch(bool flush_on_close = true) override;

    bool Rewrite(std::span<const unsigned char> /*skipped_prefix*/ = {}) override { return false; }
    bool Backup(const std::string& destination) override;
    void Flush() override {}
    bool PeriodicFlush() override { return false; }
    bool ReloadEnvironment() override { return false; }

    void AcquireRef() override {}
    void ReleaseRef() override {}
    void CountUpdate() override {}

    std::string FilePathText() const override;
    std::string FormatName() const override { return "bdb_ro"; }

    const BerkeleyRORecords& Entries() const { return m_entries; }

private:
    const std::filesystem::path m_data_path;
    BerkeleyRORecords m_entries;
};

// Whether the file holds only B-trees that reach each page once. In others the library's own check may run in
// circles until the stack ends. No other damage counts here.
bool HasSoundTrees(const std::filesystem::path& data_file);

// Gives what is left in a damaged file, page by page, however the pages hang together. Leaves out records of
// more than some pages, which no key has; the value is empty when it cannot be read. With `unlisted`, also
// whatever else lies in the pages: old records, and pairs that never were one. False when there is damage.
bool VisitRecordsOfDamagedFile(
    const std::filesystem::path& data_file, bool unlisted,
    const std::function<void(const DataStream::Storage& key, const DataStream::Storage& value)>& visit);

// Looks again at the pages of a damaged file that have one record of which `visit` says that it makes no
// sense, and gives it with each bit changed that leads to it: whoever finds one among them that fits has the
// record.
void VisitHiddenRecordsOfDamagedFile(
    const std::filesystem::path& data_file,
    const std::function<bool(const DataStream::Storage& key, const DataStream::Storage& value)>& visit);

// For records that can be told without the pages' order.
void VisitPagesOfDamagedFile(const std::filesystem::path& data_file,
                             const std::function<void(std::span<const unsigned char> page)>& visit);

// Zeroes what the pages of a file hold beside its records: the library fills them with what its cache held
// before, maybe of another file. The file is closed and complete without the log. A damaged one stays as it
// is.
void ClearUnusedSpace(const std::filesystem::path& data_file);

// Null on failure, with status and error set.
std::unique_ptr<BerkeleyRODatabase> OpenBerkeleyRODatabase(const std::filesystem::path& wallet_path,
                                                           const WalletDatabaseOptions& options,
                                                           WalletDatabaseStatus& status,
                                                           bilingual_str& error);

} // namespace wallet
