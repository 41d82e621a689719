#include "stored_wallet.h"

namespace wallet {

class WalletEncryption : public StoredWallet
{
protected:
    WalletEncryption() { wallet->SetupDescriptorScriptPubKeyMans(); }

    // Whether the wallet can make the private key of the address.
    bool CanSignFor(const TxDestination& address)
    {
        std::string signature;
        return wallet->SignMessageText("text", std::get<PKHash>(address), signature) ==
               MessageSigningResult::Ok;
    }
};

TEST_F(WalletEncryption, KeepsKeysAndSeedsFromWhoeverReadsTheFile)
{
    const TxDestination address = NewAddress(OutputType::LEGACY);
    const uint256 program = wallet->GetNewP2QRDestination("")->program;
    SecureBytes seed;
    ASSERT_TRUE(wallet->GetP2QRSeed(program, seed));
    ASSERT_TRUE(FileHolds(seed));
    int events = 0;
    const boost::signals2::scoped_connection connection =
        wallet->NotifyLockStateChanged.connect([&](CWallet*) { ++events; });

    EXPECT_FALSE(wallet->LockKeys());
    ASSERT_TRUE(wallet->EncryptWithPassphrase("secret"));
    EXPECT_GT(events, 0);
    EXPECT_FALSE(wallet->EncryptWithPassphrase("other"));
    EXPECT_FALSE(FileHolds(seed));
    for (int restarts = 0; restarts < 2; ++restarts) {
        EXPECT_TRUE(wallet->IsKeysLocked());
        EXPECT_FALSE(CanSignFor(address));
        EXPECT_FALSE(wallet->UnlockWithPassphrase("wrong"));
        ASSERT_TRUE(wallet->UnlockWithPassphrase("secret"));
        EXPECT_TRUE(CanSignFor(address));
        SecureBytes decrypted;
        EXPECT_TRUE(wallet->GetP2QRSeed(program, decrypted));
        EXPECT_EQ(decrypted, seed);
        if (restarts == 0) Reload();
    }
}

TEST_F(WalletEncryption, NewAddressesComeFromASeedThatWasNeverPlain)
{
    const auto seeds = [this] {
        const UniqueLock lock{wallet->m_wallet_mutex};
        return wallet->GetActiveHDPubKeys();
    };
    const auto before = seeds();
    ASSERT_EQ(before.size(), 1);
    const TxDestination address = NewAddress();
    ASSERT_TRUE(wallet->EncryptWithPassphrase("secret"));
    ASSERT_EQ(seeds().size(), 1);
    EXPECT_NE(seeds(), before);
    EXPECT_TRUE(IsMine(address));
    EXPECT_TRUE(IsMine(NewAddress()));
}

TEST_F(WalletEncryption, StaysPlainWhenTheMasterKeyIsNotStored)
{
    const uint256 program = wallet->GetNewP2QRDestination("")->program;
    store->refuse_begin = true;
    EXPECT_FALSE(wallet->EncryptWithPassphrase("secret"));
    store->refuse_begin = false;
    store->FailWrite(1);
    EXPECT_FALSE(wallet->EncryptWithPassphrase("secret"));
    EXPECT_FALSE(wallet->HasMasterKeys());
    Reload();
    SecureBytes seed;
    EXPECT_TRUE(wallet->GetP2QRSeed(program, seed));
}

// From a damaged file.
TEST_F(WalletEncryption, KeysWithoutTheirMasterKeyAreNotEncryptedAgain)
{
    ASSERT_TRUE(wallet->EncryptWithPassphrase("secret"));
    ASSERT_TRUE(WalletBatch{wallet->Database()}.EraseMasterKeyRecord(1));
    Reload();
    EXPECT_FALSE(wallet->HasMasterKeys());
    EXPECT_FALSE(wallet->EncryptWithPassphrase("other"));
}

TEST_F(WalletEncryption, AnOldPassphraseHoldsUntilTheNewOneIsStored)
{
    ASSERT_TRUE(wallet->EncryptWithPassphrase("old"));
    EXPECT_FALSE(wallet->ChangePassphrase("wrong", "new"));
    store->FailWrite(1);
    EXPECT_FALSE(wallet->ChangePassphrase("old", "new"));
    EXPECT_TRUE(wallet->IsKeysLocked());
    EXPECT_TRUE(wallet->UnlockWithPassphrase("old"));

    ASSERT_TRUE(wallet->ChangePassphrase("old", "new"));
    EXPECT_FALSE(wallet->IsKeysLocked());
    Reload();
    EXPECT_FALSE(wallet->UnlockWithPassphrase("old"));
    EXPECT_TRUE(wallet->UnlockWithPassphrase("new"));
}

} // namespace wallet
