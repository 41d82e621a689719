/*
 * Checks how wallet keys are encrypted, locked and opened, with fake keys whose store can refuse a
 * commit and which count lock events. A failed attempt must leave version and master keys
 * untouched, so that a later one can succeed.
 */
#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "test/support/fake_wallet_keys.h"

#include <gtest/gtest.h>

namespace wallet {
namespace {

class KeysUnderPassphrase : public testing::Test
{
protected:
    KeysUnderPassphrase()
    {
        SelectChainParams(ChainType::REGTEST);
        keys.SetupDescriptorScriptPubKeyMans();
    }

    SigningContext m_signing;
    FakeWalletKeys keys;
};

// As when a master key was given a second record.
TEST_F(KeysUnderPassphrase, AnyOfSeveralPassphrasesOpensTheKeys)
{
    EXPECT_FALSE(keys.LockKeys());
    ASSERT_TRUE(keys.EncryptWithPassphrase("first"));
    ASSERT_TRUE(keys.UnlockWithPassphrase("first"));
    // A copy, since ChangePassphrase replaces the entry. It still opens with "first"; id 1 is
    // taken, so it is accepted only under another id.
    const CMasterKey record = keys.MasterKeys().begin()->second;
    ASSERT_TRUE(keys.ChangePassphrase("first", "second"));
    EXPECT_FALSE(keys.LoadMasterKey(1, record));
    EXPECT_TRUE(keys.LoadMasterKey(7, record));
    for (const char* passphrase : {"first", "second"}) {
        EXPECT_TRUE(keys.LockKeys());
        EXPECT_TRUE(keys.IsKeysLocked());
        EXPECT_FALSE(keys.UnlockWithPassphrase("third"));
        // Read after the failed attempt, so exactly one event must come from the successful
        // unlock.
        const int events = keys.lock_events;
        EXPECT_TRUE(keys.UnlockWithPassphrase(passphrase));
        EXPECT_FALSE(keys.IsKeysLocked());
        EXPECT_EQ(keys.lock_events, events + 1);
    }
}

// The version is in the file's transaction, too.
TEST_F(KeysUnderPassphrase, AFailedEncryptionLeavesTheVersionAsItWas)
{
    keys.LoadMinVersion(OLDEST_WALLET_VERSION);
    keys.Store().refuse_commit = true;
    EXPECT_FALSE(keys.EncryptWithPassphrase("secret"));
    // Encryption raises the version to FEATURE_ENCRYPTION, and a refused commit has to take that
    // back in memory too.
    EXPECT_EQ(keys.GetVersion(), OLDEST_WALLET_VERSION);
    EXPECT_FALSE(keys.HasMasterKeys());
    keys.Store().refuse_commit = false;
    EXPECT_TRUE(keys.EncryptWithPassphrase("secret"));
    EXPECT_EQ(keys.GetVersion(), FEATURE_ENCRYPTION);
}

} // namespace
} // namespace wallet
