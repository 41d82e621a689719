/*
 * Plays the wallet's part for key managers, with public fields in place of wallet logic. Calls
 * from a manager change those fields, where the test can read them, and records go to a
 * MemoryStore. Passing in the same store again lets a later object see what an earlier one wrote.
 */
#pragma once

#include "test/support/memory_wallet_database.h"
#include "wallet/keys/key_manager.h"
#include "wallet/records/wallet_features.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <utility>

namespace wallet {

// What key managers see of a wallet. Its state is for the test to set.
class FakeWalletStorage final : public WalletStorage
{
public:
    explicit FakeWalletStorage(std::shared_ptr<MemoryStore> store = std::make_shared<MemoryStore>())
        : m_database{std::move(store)}
    {
    }

    std::string DisplayName() const override { return "[test]"; }
    WalletDatabase& Database() const override { return m_database; }
    // One shared bit is enough: a mask of two flags gives true when either is set.
    bool IsWalletFlagSet(uint64_t mask) const override { return (flags & mask) != 0; }
    void ClearBlankFlag(WalletBatch& /*batch*/) override { flags &= ~WALLET_FLAG_BLANK_WALLET; }
    bool CanSupportFeature(int feature) const override { return version >= feature; }
    void RaiseMinVersion(int new_version, WalletBatch* /*batch*/) override
    {
        // The version never goes down: with 5 in place, a call with 3 leaves 5.
        version = std::max(version, new_version);
    }
    bool WithMasterKey(const std::function<bool(const SecureBytes& master_key)>& function) const override
    {
        // Calls the function even while locked, then with an empty key.
        return function(master_key);
    }
    bool HasMasterKeys() const override { return encrypted; }
    bool IsKeysLocked() const override { return encrypted && master_key.empty(); }
    void OnKeyPoolTopUp(const ScriptSet& new_scripts, ScriptPubKeyMan& /*manager*/) override
    {
        scripts.insert(new_scripts.begin(), new_scripts.end());
    }

    MemoryStore& Store() const { return m_database.Store(); }

    uint64_t flags{WALLET_FLAG_DESCRIPTORS};
    int version{LATEST_WALLET_VERSION};
    bool encrypted{false};
    // Empty while an encrypted wallet is locked.
    SecureBytes master_key;
    ScriptSet scripts;

private:
    // Mutable because the const Database() hands out a reference that allows changes.
    mutable MemoryDatabase m_database;
};

} // namespace wallet
