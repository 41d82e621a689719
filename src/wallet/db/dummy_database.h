// A wallet database that accepts everything and keeps nothing, for loading records without storing any.
#pragma once

#include "wallet/db/database.h"

#include <memory>
#include <span>
#include <string>

namespace wallet {

class DummyCursor final : public DatabaseCursor
{
public:
    // Fails at the first step and leaves key and value alone, so a scan ends as failed and not as
    // one over an empty database.
    CursorStatus Next(DataStream& /*key*/, DataStream& /*value*/) override { return CursorStatus::Failed; }
};

// Reads succeed and leave the value as it is.
class DummyBatch final : public DatabaseBatch
{
public:
    bool ReadKey(DataStream&& /*key*/, DataStream& /*value*/) override { return true; }
    // Succeeds without overwrite too, although KeyExists() reports the key as present.
    bool WriteKey(DataStream&& /*key*/, DataStream&& /*value*/, bool /*overwrite*/) override { return true; }
    bool DeleteKey(DataStream&& /*key*/) override { return true; }
    // True even for a key that was just deleted, so a search for an unused key by this test would
    // find none.
    bool KeyExists(DataStream&& /*key*/) override { return true; }
    bool DeletePrefix(std::span<const unsigned char> /*prefix*/) override { return true; }

    std::unique_ptr<DatabaseCursor> GetNewCursor() override { return std::make_unique<DummyCursor>(); }
    std::unique_ptr<DatabaseCursor> GetNewCursorForPrefix(std::span<const unsigned char> /*prefix*/) override
    {
        return GetNewCursor();
    }

    bool TxnBegin() override { return true; }
    bool TxnCommit() override { return true; }
    bool TxnAbort() override { return true; }
    // Stays false after a successful TxnBegin(), since no transaction is tracked.
    bool HasActiveTxn() override { return false; }

    void Flush() override {}
    void Close() override {}
};

// Its batches hold no reference to it and share nothing, so a record written through one cannot be
// read through another.
class DummyDatabase final : public WalletDatabase
{
public:
    void Open() override {}
    void Close() override {}
    std::unique_ptr<DatabaseBatch> NewBatch(bool /*flush_on_close*/ = true) override
    {
        return std::make_unique<DummyBatch>();
    }

    bool Rewrite(std::span<const unsigned char> /*skipped_prefix*/ = {}) override { return true; }
    // Reports success without making a file; the result is no proof that a backup exists.
    bool Backup(const std::string& /*destination*/) override { return true; }
    void Flush() override {}
    bool PeriodicFlush() override { return true; }
    bool ReloadEnvironment() override { return true; }

    void AcquireRef() override {}
    void ReleaseRef() override {}
    // The update count is the one thing that changes in this database.
    void CountUpdate() override { ++m_update_count; }

    std::string FilePathText() const override { return "dummy"; }
    std::string FormatName() const override { return "dummy"; }
};

} // namespace wallet
