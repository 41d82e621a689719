#pragma once

#include "util/locks.h"
#include "wallet/keys/key_manager.h"
#include "wallet/records/record_batch.h"
#include "wallet/records/wallet_features.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

namespace wallet {

// A wallet's file, with the flags and the version that say what is in it.
//
// An operation takes the wallet's mutex itself.
class FileBackedStorage : public WalletStorage
{
public:
    FileBackedStorage(std::string name, std::unique_ptr<WalletDatabase> database);

    // Guards the whole wallet, not only what stands here.
    mutable RecursiveMutex m_wallet_mutex;

    const std::string& GetName() const { return m_name; }
    std::string DisplayName() const override;
    WalletDatabase& Database() const override;
    void FlushDatabase();
    void CloseDatabase();

    bool IsWalletFlagSet(uint64_t flags) const override { return (m_wallet_flags & flags) != 0; }
    uint64_t WalletFlags() const { return m_wallet_flags; }
    bool IsLegacy() const { return !IsWalletFlagSet(WALLET_FLAG_DESCRIPTORS); }
    // Once, when the wallet is made.
    void InitWalletFlags(uint64_t flags);
    // False for flags that this program must know and does not.
    bool AcceptStoredFlags(uint64_t flags);
    // A failed write throws std::runtime_error.
    void SetWalletFlag(uint64_t flag);
    void SetWalletFlagWithDB(WalletBatch& batch, uint64_t flag);
    void UnsetWalletFlag(uint64_t flag);
    void UnsetWalletFlagWithDB(WalletBatch& batch, uint64_t flag);
    void ClearBlankFlag(WalletBatch& batch) override;

    int GetVersion() const;
    void LoadMinVersion(int version);
    bool CanSupportFeature(int feature) const override;
    void RaiseMinVersion(int version, WalletBatch* batch = nullptr) override;

private:
    const std::string m_name;
    const std::unique_ptr<WalletDatabase> m_database;
    std::atomic<uint64_t> m_wallet_flags{0};
    int m_wallet_version{OLDEST_WALLET_VERSION};
};

} // namespace wallet
