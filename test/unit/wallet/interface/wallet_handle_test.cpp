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

} // namespace
} // namespace wallet
