/*
 * Checks which coins the wallet offers for spending and how it lists and groups them. Coins reach
 * the wallet through blocks or the mempool, and Values then collects them under the fixture's
 * `settings` and an optional query. The settings last for the whole test, so a changed limit
 * affects later calls until it is reset.
 */
#include "wallet/spend/available_coins.h"

#include "test/unit/wallet/spend/spending_wallet.h"

namespace wallet {
namespace {

class AvailableCoinsTest : public SpendingTest
{
protected:
    std::vector<CAmount> Values(const CoinQuery& query = {})
    {
        std::vector<CAmount> values;
        for (const COutput& coin : CollectAvailableCoins(*wallet, &settings, {}, query).Flatten()) {
            values.push_back(coin.txout.nValue);
        }
        // Sorted so that expectations do not depend on the order in which coins are collected.
        std::sort(values.begin(), values.end());
        return values;
    }
};

using Amounts = std::vector<CAmount>;

TEST_F(AvailableCoinsTest, FiltersPassOverWhatNobodyAskedFor)
{
    const COutPoint one = AddCoin(1'000), two = AddCoin(2'000);
    AddCoin(3'000);
    AddCoin(4'000, foreign);
    EXPECT_EQ(Values(), (Amounts{1'000, 2'000, 3'000}));
    EXPECT_EQ(Values({.min_value = 1'500, .max_value = 2'500}), Amounts{2'000});
    EXPECT_EQ(Values({.max_count = 1}).size(), 1);
    // The sum is reached only with 1,000 + 2,000 + 3,000, so the search cannot stop early.
    EXPECT_EQ(Values({.min_sum_value = 6'000}).size(), 3);
    // With one block for each AddCoin, the foreign one included, the own coins have 4, 3 and 2
    // confirmations. A minimum of 2 keeps them all, and 4 keeps just the oldest.
    settings.m_min_confirmations = 2;
    EXPECT_EQ(Values(), (Amounts{1'000, 2'000, 3'000}));
    settings.m_min_confirmations = 4;
    EXPECT_EQ(Values(), Amounts{1'000});
    settings.m_min_confirmations = 0;
    wallet->LockOutput(one);
    EXPECT_EQ(Values(), (Amounts{2'000, 3'000}));
    EXPECT_EQ(Values({.skip_locked = false}), (Amounts{1'000, 2'000, 3'000}));
    settings.SelectInput(two);
    EXPECT_EQ(Values(), Amounts{3'000});
}

TEST_F(AvailableCoinsTest, UnconfirmedCoinsOfOthersAreUnsafe)
{
    chain.AddToMempool(MakeCoin(1'000, NewP2QRScript()));
    EXPECT_EQ(Values(), Amounts{});
    settings.m_allow_unsafe = true;
    EXPECT_EQ(Values(), Amounts{1'000});
}

TEST_F(AvailableCoinsTest, ASearchOffersNoCoinThatABlockYetToBeReadSpends)
{
    const COutPoint spent = AddCoin(1'000);
    AddCoin(2'000);
    chain.AddToMempool(MakeCoin(3'000, NewP2QRScript()));
    settings.m_allow_unsafe = true;
    // The chain no longer has this coin, but the wallet has seen no transaction that spends it.
    // While a rescan is reserved, the chain's view has to decide.
    chain.coins.erase(spent);
    RescanReserver search{*wallet};
    ASSERT_TRUE(search.tryReserve());
    EXPECT_EQ(Values(), (Amounts{2'000, 3'000}));
}

TEST_F(AvailableCoinsTest, TimeLocksOpenForTheNextBlock)
{
    const CScript by_height = ScriptForDestination(*wallet->GetNewP2QRTimeLockDestination(false, 5, ""));
    AddCoin(1'000, by_height);
    // The coin is in block 1, so the tip is now 3 and the next block is 4, too early for a lock at
    // 5. One more block makes 5 the next height, and the coin opens.
    Mine(2);
    EXPECT_EQ(Values(), Amounts{});
    Mine(1);
    EXPECT_EQ(Values(), Amounts{1'000});

    const auto time = static_cast<uint64_t>(chain.Connect({}).max_time);
    // The lock is 1,200 past the last block's time. It is still closed after the coin's own block
    // and opens with the one after.
    AddCoin(2'000, ScriptForDestination(*wallet->GetNewP2QRTimeLockDestination(true, time + 1'200, "")));
    EXPECT_EQ(Values(), Amounts{1'000});
    Mine(1);
    EXPECT_EQ(Values(), (Amounts{1'000, 2'000}));
}

TEST_F(AvailableCoinsTest, CoinsOfAVaultThatNeedsOthersAreThereToChooseButNotSpendable)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    // This vault needs two signatures and the wallet has one key, so its coin is listed but not
    // spendable. The next vault needs one.
    AddCoin(1'000, GetScriptForP2QR(*wallet->AddP2QRMultisig(2, {own, uint256{}}, "")));
    AddCoin(2'000, GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {own, uint256{}}, "")));
    EXPECT_EQ(Values(), Amounts{2'000});
    const auto listed = CollectListableCoins(*wallet).Flatten();
    ASSERT_EQ(listed.size(), 2);
    for (const COutput& coin : listed) EXPECT_EQ(coin.spendable, coin.txout.nValue == 2'000);
    EXPECT_EQ(ListCoinsByDestination(*wallet).size(), 2);
}

TEST_F(AvailableCoinsTest, ChangeIsListedWithTheAddressItCameFrom)
{
    const CScript script = NewP2QRScript();
    AddCoin(COIN, script);
    Commit(*Send({To(payee, COIN / 2)}));
    const auto coins = ListCoinsByDestination(*wallet);
    ASSERT_EQ(coins.size(), 1);
    EXPECT_EQ(ScriptForDestination(coins.begin()->first), script);
    // The input of COIN less the payment of COIN / 2 and the fee of 19,460 is the change, which is
    // grouped under the address that was spent from.
    EXPECT_EQ(coins.begin()->second.at(0).txout.nValue, COIN / 2 - 19'460);
}

} // namespace
} // namespace wallet
