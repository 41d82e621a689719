/*
 * Runs WalletEncryption on a fresh store in memory, so that a test can inspect the records and
 * count the changes of the lock state.
 */
#pragma once

#include "test/support/memory_wallet_database.h"
#include "wallet/encryption.h"

#include <memory>

namespace wallet {

// The keys of a wallet, without the wallet.
class FakeWalletKeys final : public WalletEncryption
{
public:
    explicit FakeWalletKeys(uint64_t flags = WALLET_FLAG_DESCRIPTORS)
        : WalletEncryption{"test", std::make_unique<MemoryDatabase>(std::make_shared<MemoryStore>())}
    {
        InitWalletFlags(flags);
        LoadMinVersion(LATEST_WALLET_VERSION);
    }

    // The cast holds because the constructor gives the base class a MemoryDatabase.
    MemoryStore& Store() const { return static_cast<MemoryDatabase&>(Database()).Store(); }

    int lock_events{0};

private:
    int64_t NewKeyPoolSize() const override { return 3; }
    void OnLockStateChanged() override { ++lock_events; }
};

} // namespace wallet
