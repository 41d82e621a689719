#include "wallet/interface/wallet_handle.h"

#include "test/unit/wallet/test_wallet.h"
#include "wallet/spend/coin_control.h"

namespace wallet {
namespace {

class WalletHandleTest : public WalletTest
{
};

TEST_F(WalletHandleTest, AnswersBeforeTheWalletKnowsABlock)
{
    const uint256 txid = Fund(3).hash;
    wallet->DetachFromChain();
    wallet = std::make_shared<CWallet>(&chain, "test", std::make_unique<MemoryDatabase>(store));
    WalletBatch batch{wallet->Database()};
    EXPECT_EQ(LoadWalletRecords(*wallet, batch), WalletLoadStatus::OK);

    WalletContext context;
    context.chain = &chain;
    const std::unique_ptr<interfaces::Wallet> handle = NewWalletHandle(context, wallet);
    interfaces::WalletTxStatus status;
    int height;
    int64_t time;
    EXPECT_FALSE(handle->tryGetTxStatus(txid, status, height, time));
    interfaces::BalanceSummary balances;
    uint256 block;
    EXPECT_FALSE(handle->tryGetBalances(balances, block));
    std::vector<std::pair<std::string, std::string>> order_form;
    bool in_mempool;
    EXPECT_TRUE(handle->getWalletTxDetails(txid, status, order_form, in_mempool, height).tx);
    EXPECT_EQ(height, -1);
}

TEST_F(WalletHandleTest, CoinsThatCostMoreThanTheyBringAreNotAvailable)
{
    const CScript own = ScriptForDestination(*wallet->GetNewP2QRDestination(""));
    CMutableTransaction tx{*Pay({}, {{5, own}, {0, own}})};
    tx.vout[1].nValue = 600;
    chain.Connect({MakeTransactionRef(std::move(tx))});
    WalletContext context;
    context.chain = &chain;
    EXPECT_EQ(NewWalletHandle(context, wallet)->getAvailableBalance(CoinControlSettings{}), 5 * COIN);
}

// The window does one thing after the other: it would stand still for hours.
TEST_F(WalletHandleTest, NobodyWaitsForASearchThatNeedsTheKeys)
{
    const SecureText passphrase = MakeSecureText("old");
    ASSERT_TRUE(wallet->EncryptWithPassphrase(passphrase));
    WalletContext context;
    context.chain = &chain;
    const std::unique_ptr<interfaces::Wallet> handle = NewWalletHandle(context, wallet);
    ASSERT_TRUE(handle->unlock(passphrase));
    {
        RescanReserver search{*wallet};
        ASSERT_TRUE(search.tryReserve(/*with_passphrase=*/true));
        EXPECT_TRUE(handle->lock());
        EXPECT_TRUE(handle->isLocked());
        EXPECT_FALSE(wallet->IsKeysLocked());
        EXPECT_THROW(handle->updatePassphrase(passphrase, MakeSecureText("new")), std::runtime_error);
    }
    EXPECT_TRUE(wallet->IsKeysLocked());
    EXPECT_TRUE(handle->unlock(passphrase));
    EXPECT_FALSE(handle->isLocked());
}

} // namespace
} // namespace wallet
