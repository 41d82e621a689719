/*
 * Tests how a wallet keeps track of its key managers: when a new one becomes usable, which one
 * answers for a script, and how a legacy wallet differs from one with descriptors. The fixture
 * supplies a stand-alone set of wallet keys and holds its mutex throughout. New managers are tied
 * to the database transaction that stores them, so the tests look at the registry before and after
 * it ends.
 */
#include "wallet/key_manager_registry.h"

#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "test/support/fake_wallet_keys.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace wallet {
namespace {

class WalletKeys : public testing::Test
{
protected:
    WalletKeys() { SelectChainParams(ChainType::REGTEST); }

    SigningContext m_signing;
    FakeWalletKeys keys;
    // Declared after the keys, so it is released before the mutex inside them is destroyed.
    const UniqueLock<RecursiveMutex> lock{keys.m_wallet_mutex};
};

TEST_F(WalletKeys, AManagerHandsOutAddressesOnceItIsStored)
{
    ExtKey master_key;
    master_key.InitFromSeed(CKey::GenerateRandom());
    // The aborted round comes first and has to leave nothing behind, or the count of one manager
    // after the second round would be wrong.
    for (const bool stored : {false, true}) {
        WalletBatch batch{keys.Database()};
        ASSERT_TRUE(batch.TxnBegin());
        const uint256 id =
            keys.SetupDescriptorScriptPubKeyMan(batch, master_key, OutputType::BECH32, /*internal=*/false)
                .ManagerId();
        // The manager can be found by its id at once, but gives no addresses before the commit:
        // they would be lost with an aborted transaction.
        EXPECT_TRUE(keys.KeyManagerById(id));
        EXPECT_FALSE(keys.CanHandOutAddresses(/*internal=*/false));
        EXPECT_TRUE(stored ? batch.TxnCommit() : batch.TxnAbort());
        EXPECT_EQ(keys.CanHandOutAddresses(/*internal=*/false), stored);
        EXPECT_EQ(keys.AllKeyManagers().size(), stored ? 1 : 0);
        EXPECT_EQ(keys.KnownScriptCount() > 0, stored);
    }
}

TEST_F(WalletKeys, AScriptBelongsToWhoeverMadeIt)
{
    keys.SetupDescriptorScriptPubKeyMans();
    ScriptPubKeyMan* manager = keys.ActiveKeyManagerFor(OutputType::BECH32, /*internal=*/false);
    WalletBatch batch{keys.Database()};
    const CScript script = ScriptForDestination(*manager->GetNewDestination(OutputType::BECH32));
    const CScript p2qr_script = ScriptForDestination(*keys.GetOrCreateP2QRKeyManager().NewDestination(batch));
    EXPECT_EQ(keys.KeyManagersForScript(script), KeyManagers{manager});
    EXPECT_EQ(keys.KeyManagersForScript(p2qr_script), KeyManagers{keys.P2QRKeyManager()});
    for (const CScript& own : {script, p2qr_script}) EXPECT_EQ(keys.IsMine(own), ISMINE_SPENDABLE);
    EXPECT_TRUE(keys.GetP2QRSpendInfo(p2qr_script));
    // Only scripts of the P2QR manager have this information; that a script belongs to the wallet
    // is not enough.
    EXPECT_FALSE(keys.GetP2QRSpendInfo(script));
    EXPECT_EQ(keys.IsMineDestination(PKHash{Blob160{}}), ISMINE_NO);
}

TEST_F(WalletKeys, ALegacyWalletHasOneManagerForAll)
{
    // A wallet with descriptors refuses to make a legacy manager and returns null.
    EXPECT_EQ(keys.GetOrCreateLegacyKeyManager(), nullptr);
    FakeWalletKeys old_keys{/*flags=*/0};
    LegacyScriptPubKeyMan* legacy = old_keys.GetOrCreateLegacyKeyManager();
    ASSERT_NE(legacy, nullptr);
    EXPECT_EQ(old_keys.GetOrCreateLegacyKeyManager(), legacy);
    for (const bool internal : {false, true}) {
        EXPECT_EQ(old_keys.ActiveKeyManagerFor(OutputType::BECH32, internal), legacy);
        // The one legacy manager serves both sides, but not BECH32M. Loading it as the active
        // manager for that type therefore has to throw.
        EXPECT_EQ(old_keys.ActiveKeyManagerFor(OutputType::BECH32M, internal), nullptr);
    }
    EXPECT_THROW(old_keys.LoadActiveScriptPubKeyMan(legacy->ManagerId(), OutputType::BECH32M, false),
                 std::runtime_error);
}

} // namespace
} // namespace wallet
