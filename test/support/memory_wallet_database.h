/*
 * Keeps wallet records in a map instead of a file, with switches that make chosen operations fail.
 * A MemoryDatabase hands out batches that work on its shared store. Outside a transaction a batch
 * changes the store at once; inside, it works on a private copy that a commit moves back and an
 * abort drops. `in_transaction` lets the batches of one store notice each other: a write during
 * another batch's transaction is a fatal error.
 */
#pragma once

#include "util/checks.h"
#include "wallet/db/database.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace wallet {

// What a database in memory holds, and when it is to fail. Outlives the databases that share it, so that a
// test can close a wallet and load it again.
struct MemoryStore {
    using Bytes = std::vector<unsigned char>;

    // Sorted bytewise, which is also the order in which cursors return the records.
    std::map<Bytes, Bytes> records;
    bool in_transaction{false};
    int writes{0};
    int commits{0};
    // The write or deletion with this number fails, counted from 1 by `writes`.
    int failing_write{-1};
    bool refuse_begin{false};
    bool refuse_commit{false};
    bool refuse_batches{false};

    // Lets the n-th write from now on fail.
    void FailWrite(int number) { failing_write = writes + number; }
};

class MemoryCursor final : public DatabaseCursor
{
public:
    // Holds copies, so writes made after the cursor was opened do not show and cannot disturb it.
    explicit MemoryCursor(std::vector<std::pair<MemoryStore::Bytes, MemoryStore::Bytes>> records)
        : m_records{std::move(records)}
    {
    }

    CursorStatus Next(DataStream& key, DataStream& value) override
    {
        if (m_position == m_records.size()) return CursorStatus::Finished;
        const auto& [stored_key, stored_value] = m_records[m_position++];
        key.write(stored_key);
        value.write(stored_value);
        return CursorStatus::Found;
    }

private:
    std::vector<std::pair<MemoryStore::Bytes, MemoryStore::Bytes>> m_records;
    size_t m_position{0};
};

// A write that would wait for another batch's transaction, for ever on this one thread, ends the test.
class MemoryBatch final : public DatabaseBatch
{
public:
    explicit MemoryBatch(MemoryStore& store) : m_store{store} {}
    // A transaction that is still open here is aborted, not committed.
    ~MemoryBatch() override { MemoryBatch::Close(); }

    bool ReadKey(DataStream&& key, DataStream& value) override
    {
        const auto found = Records().find(Take(key));
        if (found == Records().end()) return false;
        value.clear();
        value.write(found->second);
        return true;
    }
    bool WriteKey(DataStream&& key, DataStream&& value, bool overwrite) override
    {
        // Counted before the check for an existing key, so a refused duplicate uses up a number
        // too.
        if (!CountWrite()) return false;
        auto key_bytes = Take(key);
        if (!overwrite && Records().contains(key_bytes)) return false;
        Records()[std::move(key_bytes)] = Take(value);
        return true;
    }
    bool DeleteKey(DataStream&& key) override
    {
        if (!CountWrite()) return false;
        // Deleting a missing key succeeds as well.
        Records().erase(Take(key));
        return true;
    }
    bool KeyExists(DataStream&& key) override { return Records().contains(Take(key)); }
    bool DeletePrefix(std::span<const unsigned char> prefix) override
    {
        // Counts as one write, however many records go.
        if (!CountWrite()) return false;
        std::erase_if(Records(), [&](const auto& record) { return BeginsWith(record.first, prefix); });
        return true;
    }

    std::unique_ptr<DatabaseCursor> GetNewCursor() override { return GetNewCursorForPrefix({}); }
    std::unique_ptr<DatabaseCursor> GetNewCursorForPrefix(std::span<const unsigned char> prefix) override
    {
        std::vector<std::pair<MemoryStore::Bytes, MemoryStore::Bytes>> found;
        std::copy_if(Records().begin(), Records().end(), std::back_inserter(found),
                     [&](const auto& record) { return BeginsWith(record.first, prefix); });
        return std::make_unique<MemoryCursor>(std::move(found));
    }

    bool TxnBegin() override
    {
        // A second begin on the same batch just gives false, whereas another batch's open
        // transaction is fatal below.
        if (m_changed || m_store.refuse_begin) return false;
        FATAL_CHECK(!m_store.in_transaction);
        m_store.in_transaction = true;
        // A full copy: reads by this batch see its own changes, while other batches still see the
        // store as it was.
        m_changed = m_store.records;
        return true;
    }
    bool TxnCommit() override
    {
        if (!m_changed) return false;
        const bool stored = !m_store.refuse_commit;
        if (stored) {
            m_store.records = std::move(*m_changed);
            ++m_store.commits;
        }
        // Runs after a refused commit too: the changes are lost, and the store is free for a new
        // transaction.
        End();
        return stored;
    }
    bool TxnAbort() override
    {
        if (!m_changed) return false;
        End();
        return true;
    }
    bool HasActiveTxn() override { return m_changed.has_value(); }

    void Flush() override {}
    void Close() override { TxnAbort(); }

private:
    static MemoryStore::Bytes Take(const DataStream& stream) { return {stream.begin(), stream.end()}; }
    static bool BeginsWith(const MemoryStore::Bytes& key, std::span<const unsigned char> prefix)
    {
        // The size check keeps std::equal within the key. An empty prefix matches every key.
        return key.size() >= prefix.size() && std::equal(prefix.begin(), prefix.end(), key.begin());
    }

    bool CountWrite()
    {
        FATAL_CHECK(m_changed || !m_store.in_transaction);
        // The counter goes up first. After 5 writes, FailWrite(2) sets 7: the next write passes as
        // 6, the one after it fails as 7, and 8 passes again. The initial -1 matches no count.
        return ++m_store.writes != m_store.failing_write;
    }
    void End()
    {
        m_changed.reset();
        m_store.in_transaction = false;
    }
    std::map<MemoryStore::Bytes, MemoryStore::Bytes>& Records()
    {
        return m_changed ? *m_changed : m_store.records;
    }

    MemoryStore& m_store;
    // What the open transaction will store.
    std::optional<std::map<MemoryStore::Bytes, MemoryStore::Bytes>> m_changed;
};

class MemoryDatabase : public WalletDatabase
{
public:
    explicit MemoryDatabase(std::shared_ptr<MemoryStore> store = std::make_shared<MemoryStore>())
        : m_store{std::move(store)}
    {
    }

    void Open() override {}
    void Close() override {}
    std::unique_ptr<DatabaseBatch> NewBatch(bool /*flush_on_close*/ = true) override
    {
        if (m_store->refuse_batches) throw std::runtime_error{"no batch"};
        // The batch keeps a plain reference, so the store must outlive it.
        return std::make_unique<MemoryBatch>(*m_store);
    }
    bool Rewrite(std::span<const unsigned char> skipped_prefix = {}) override
    {
        // An empty prefix must not reach DeletePrefix(), which would erase everything. Any other
        // prefix counts as a write and can fail like one.
        return skipped_prefix.empty() || MemoryBatch{*m_store}.DeletePrefix(skipped_prefix);
    }
    bool Backup(const std::string& /*destination*/) override { return false; }
    void Flush() override {}
    bool PeriodicFlush() override { return false; }
    bool ReloadEnvironment() override { return true; }
    void AcquireRef() override { ++m_refcount; }
    void ReleaseRef() override { --m_refcount; }
    void CountUpdate() override { ++m_update_count; }
    std::string FilePathText() const override { return "memory"; }
    std::string FormatName() const override { return "sqlite"; }

    MemoryStore& Store() { return *m_store; }

private:
    std::shared_ptr<MemoryStore> m_store;
};

} // namespace wallet
