/*
 * Tests the handle through which a user interface works with the wallet, mainly where an answer
 * could mislead or keep the caller waiting. Each test prepares the wallet directly, makes a handle
 * for it and compares what the handle says with the wallet's own state. Covered are a wallet that
 * knows no block yet, the balance offered for spending, locking during a search, and failed
 * changes of the passphrase.
 */
#include "wallet/interface/wallet_handle.h"

#include "script/p2qr_scripts.h"
#include "test/unit/wallet/test_wallet.h"
#include "wallet/spend/coin_control.h"

namespace wallet {
namespace {

class WalletHandleTest : public WalletTest
{
protected:
    std::unique_ptr<interfaces::Wallet> NewHandle()
    {
        // The context is a member, so it outlives the handles that the tests keep as local
        // variables.
        m_context.chain = &chain;
        return NewWalletHandle(m_context, wallet);
    }

private:
    WalletContext m_context;
};

TEST_F(WalletHandleTest, AnswersBeforeTheWalletKnowsABlock)
{
    const uint256 txid = Fund(3).hash;
    wallet->DetachFromChain();
    // The new wallet starts from a copy of the stored records. They are loaded, but it is not
    // attached to the chain, so it has the transaction without knowing any block.
    wallet = std::make_shared<CWallet>(&chain, "test", std::make_unique<MemoryDatabase>(store));
    WalletBatch batch{wallet->Database()};
    EXPECT_EQ(LoadWalletRecords(*wallet, batch), WalletLoadStatus::OK);

    const std::unique_ptr<interfaces::Wallet> handle = NewHandle();
    interfaces::WalletTxStatus status;
    int height;
    int64_t time;
    EXPECT_FALSE(handle->tryGetTxStatus(txid, status, height, time));
    interfaces::BalanceSummary balances;
    uint256 block;
    EXPECT_FALSE(handle->tryGetBalances(balances, block));
    std::vector<std::pair<std::string, std::string>> order_form;
    bool in_mempool;
    // Unlike the two attempts above, this still finds the transaction and reports height -1 for
    // it.
    EXPECT_TRUE(handle->getWalletTxDetails(txid, status, order_form, in_mempool, height).tx);
    EXPECT_EQ(height, -1);
}

TEST_F(WalletHandleTest, CoinsThatCostMoreThanTheyBringAreNotAvailable)
{
    const uint256 key = wallet->GetNewP2QRDestination("")->program;
    const CScript own = GetScriptForP2QR(key);
    const CScript vault = GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {key, uint256{}}, ""));
    const auto receive = [&](const CScript& receiver, CAmount amount) {
        // The shared transaction cannot be changed, so a copy gets the amount before it goes into
        // a block.
        CMutableTransaction tx{*Pay({}, {{0, receiver}})};
        tx.vout[0].nValue = amount;
        chain.Connect({MakeTransactionRef(std::move(tx))});
    };
    const std::unique_ptr<interfaces::Wallet> handle = NewHandle();

    receive(own, 600);
    // The coin of 600 is worth less than the fee for spending it, so the balance stays at zero.
    EXPECT_EQ(handle->getAvailableBalance(CoinControlSettings{}), 0);
    receive(vault, 7 * COIN);
    EXPECT_EQ(handle->getAvailableBalance(CoinControlSettings{}), 7 * COIN);
    // Those of the wallet itself come first.
    receive(own, 5 * COIN);
    // The answer is 5 and not 12: the vault's 7 are offered only while the wallet has nothing
    // worthwhile of its own.
    EXPECT_EQ(handle->getAvailableBalance(CoinControlSettings{}), 5 * COIN);
}

// The window does one thing after the other: it would stand still for hours.
TEST_F(WalletHandleTest, NobodyWaitsForASearchThatNeedsTheKeys)
{
    const SecureText passphrase = MakeSecureText("old");
    ASSERT_TRUE(wallet->EncryptWithPassphrase(passphrase));
    const std::unique_ptr<interfaces::Wallet> handle = NewHandle();
    ASSERT_TRUE(handle->unlock(passphrase));
    {
        RescanReserver search{*wallet};
        ASSERT_TRUE(search.tryReserve(/*with_passphrase=*/true));
        // The call returns at once and the handle already reports a locked wallet, but the keys
        // stay open for the search. The real lock follows when the reserver goes at the end of the
        // block.
        EXPECT_TRUE(handle->lock());
        EXPECT_TRUE(handle->isLocked());
        EXPECT_FALSE(wallet->IsKeysLocked());
        // A new passphrase is refused while the search holds the keys.
        EXPECT_THROW(handle->updatePassphrase(passphrase, MakeSecureText("new")), std::runtime_error);
    }
    EXPECT_TRUE(wallet->IsKeysLocked());
    EXPECT_TRUE(handle->unlock(passphrase));
    EXPECT_FALSE(handle->isLocked());
}

TEST_F(WalletHandleTest, AFullDiskIsNoWrongPassphrase)
{
    const SecureText passphrase = MakeSecureText("old");
    ASSERT_TRUE(wallet->EncryptWithPassphrase(passphrase));
    const std::unique_ptr<interfaces::Wallet> handle = NewHandle();
    EXPECT_FALSE(handle->updatePassphrase(MakeSecureText("wrong"), MakeSecureText("new")));
    store->FailWrite(1);
    // Only a wrong passphrase gives false. A failed write throws, so the user is not told to type
    // it again, and the old passphrase stays in force.
    EXPECT_THROW(handle->updatePassphrase(passphrase, MakeSecureText("new")), std::runtime_error);
    EXPECT_TRUE(handle->isLocked());
    EXPECT_TRUE(handle->unlock(passphrase));
}

} // namespace
} // namespace wallet
