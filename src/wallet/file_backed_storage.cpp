/*
 * Holds a wallet's database and keeps its flags and version in memory and in the file. A change of
 * flags is written first and reaches memory only if that succeeds, while a raised version is set
 * in memory first. The wallet mutex is recursive, so these methods may call each other and be
 * called with it held.
 */
#include "wallet/file_backed_storage.h"

#include "util/checks.h"

#include <stdexcept>
#include <utility>

namespace wallet {

namespace {

// An unknown flag in the lower half does no harm; one in the upper half changes what the wallet is.
bool AreRequiredFlagsKnown(uint64_t flags) { return (flags & ~KNOWN_WALLET_FLAGS) >> 32 == 0; }

void RequireFlagsWritten(bool written, const char* operation)
{
    if (!written) throw std::runtime_error(std::string{operation} + ": writing wallet flags failed");
}

} // namespace

FileBackedStorage::FileBackedStorage(std::string name, std::unique_ptr<WalletDatabase> database)
    : m_name{std::move(name)}, m_database{std::move(database)}
{
}

std::string FileBackedStorage::DisplayName() const
{
    return "[" + (m_name.empty() ? std::string{"default wallet"} : m_name) + "]";
}

WalletDatabase& FileBackedStorage::Database() const
{
    FATAL_CHECK(m_database);
    return *m_database;
}

void FileBackedStorage::FlushDatabase() { Database().Flush(); }
void FileBackedStorage::CloseDatabase() { Database().Close(); }

void FileBackedStorage::InitWalletFlags(uint64_t flags)
{
    const UniqueLock lock{m_wallet_mutex};
    FATAL_CHECK(AreRequiredFlagsKnown(flags));
    FATAL_CHECK(m_wallet_flags == 0);
    RequireFlagsWritten(WalletBatch{Database()}.WriteFlagsRecord(flags), __func__);
    m_wallet_flags = flags;
}

bool FileBackedStorage::AcceptStoredFlags(uint64_t flags)
{
    // Memory takes the flags even when the result is false. An unknown flag at bit 40 leaves 256
    // after the shift by 32 and is refused; one at bit 5 is shifted out and passes.
    m_wallet_flags = flags;
    return AreRequiredFlagsKnown(flags);
}

void FileBackedStorage::SetWalletFlag(uint64_t flag)
{
    // First: who holds it may wait until no batch is open.
    const UniqueLock lock{m_wallet_mutex};
    WalletBatch batch{Database()};
    SetWalletFlagWithDB(batch, flag);
}

void FileBackedStorage::SetWalletFlagWithDB(WalletBatch& batch, uint64_t flag)
{
    const UniqueLock lock{m_wallet_mutex};
    // The record holds the whole set, not just the change: with 5 set, adding 2 writes 7.
    RequireFlagsWritten(batch.WriteFlagsRecord(m_wallet_flags | flag), __func__);
    m_wallet_flags |= flag;
}

void FileBackedStorage::UnsetWalletFlag(uint64_t flag)
{
    // First: who holds it may wait until no batch is open.
    const UniqueLock lock{m_wallet_mutex};
    WalletBatch batch{Database()};
    UnsetWalletFlagWithDB(batch, flag);
}

void FileBackedStorage::UnsetWalletFlagWithDB(WalletBatch& batch, uint64_t flag)
{
    const UniqueLock lock{m_wallet_mutex};
    RequireFlagsWritten(batch.WriteFlagsRecord(m_wallet_flags & ~flag), __func__);
    m_wallet_flags &= ~flag;
}

void FileBackedStorage::ClearBlankFlag(WalletBatch& batch)
{
    UnsetWalletFlagWithDB(batch, WALLET_FLAG_BLANK_WALLET);
}

int FileBackedStorage::GetVersion() const
{
    const UniqueLock lock{m_wallet_mutex};
    return m_wallet_version;
}

void FileBackedStorage::LoadMinVersion(int version)
{
    const UniqueLock lock{m_wallet_mutex};
    m_wallet_version = version;
}

bool FileBackedStorage::CanSupportFeature(int feature) const
{
    return IsWalletFeatureSupported(GetVersion(), feature);
}

void FileBackedStorage::RaiseMinVersion(int version, WalletBatch* batch)
{
    const UniqueLock lock{m_wallet_mutex};
    // The version never goes down here; LoadMinVersion can lower it, as EncryptAllKeys needs after
    // a failure.
    if (m_wallet_version >= version) return;
    WalletLogPrintf("Setting minversion to %d\n", version);
    m_wallet_version = version;
    // Up to this version, the change stays in memory and no record is written.
    if (version <= FEATURE_ENCRYPTION) return;
    // A caller within a transaction passes its batch, so that the version is stored or dropped
    // with the rest.
    if (batch) {
        batch->WriteMinVersionRecord(version);
    } else {
        WalletBatch{Database()}.WriteMinVersionRecord(version);
    }
}

} // namespace wallet
