/*
 * Locks, unlocks and lists the coins of a wallet through lockunspent, listlockunspent and
 * listunspent. Coins come from Fund or Pay, are named to the methods as JSON made by Output, and
 * the results are read back through the list methods, after Reload where a lock must outlive the
 * wallet's loading. A second fixture covers a coin that is watched without knowledge of its
 * script.
 */
#include "test/unit/wallet/rpc/wallet_method_test.h"

#include "address/address_text.h"

namespace wallet {
namespace {

class CoinReports : public WalletMethodTest
{
protected:
    static std::string Output(const COutPoint& coin)
    {
        return R"({"txid":)" + Quoted(coin.hash) + R"(,"vout":)" + std::to_string(coin.n) + "}";
    }
    // The script must be of a kind that has an address, since the result of the extraction is not
    // looked at.
    std::string Address(const CScript& script)
    {
        TxDestination destination;
        DestinationFromScript(script, destination);
        return DestinationToAddress(destination);
    }
};

TEST_F(CoinReports, LocksChangeTogetherOrNotAtAll)
{
    const COutPoint first = Fund(1);
    const COutPoint second = Fund(2);
    const std::string both = "[" + Output(first) + "," + Output(second) + "]";
    EXPECT_EQ(CallText(lockunspent(), "[false,[" + Output(first) + "]]"), "true");
    // One coin of the pair is locked and the other is free, so locking fails at the first and
    // unlocking at the second. Neither call may change the coin that did fit, which is why just
    // the first is still locked afterwards.
    EXPECT_EQ(CallError(lockunspent(), "[false," + both + "]"),
              "-8 Invalid parameter, output already locked");
    EXPECT_EQ(CallError(lockunspent(), "[true," + both + "]"),
              "-8 Invalid parameter, expected locked output");
    EXPECT_EQ(CallText(listlockunspent()), "[" + Output(first) + "]");
    EXPECT_EQ(Call(listunspent()).size(), 1u);

    // The lock becomes one for ever, and goes as a whole.
    EXPECT_EQ(CallText(lockunspent(), "[false," + both + ",true]"), "true");
    ASSERT_TRUE(Reload());
    EXPECT_EQ(Call(listlockunspent()).size(), 2u);
    // An empty list names no coins and unlocks none, whereas leaving the list out unlocks them
    // all. The second Reload shows that the stored locks went too.
    EXPECT_EQ(CallText(lockunspent(), "[true,[]]"), "true");
    EXPECT_EQ(Call(listlockunspent()).size(), 2u);
    EXPECT_EQ(CallText(lockunspent(), "[true]"), "true");
    ASSERT_TRUE(Reload());
    EXPECT_EQ(CallText(listlockunspent()), "[]");
}

TEST_F(CoinReports, OnlyCoinsThatExistCanBeLocked)
{
    const COutPoint coin = Fund(1);
    // The transaction has a single output, so index 1 is the first one out of bounds.
    const TransactionRef spend = Pay({coin}, {{1, foreign}});
    chain.Connect({spend});
    const std::pair<COutPoint, std::string> cases[]{
        {ForeignCoin(), "unknown transaction"},
        {{spend->GetHash(), 1}, "vout index out of bounds"},
        {coin, "expected unspent output"},
    };
    // The reasons differ by how far the lookup gets: no such transaction, no such output, and an
    // output that exists but is spent.
    for (const auto& [outpoint, why] : cases) {
        EXPECT_EQ(CallError(lockunspent(), "[false,[" + Output(outpoint) + "]]"),
                  "-8 Invalid parameter, " + why);
    }
}

TEST_F(CoinReports, UnspentCoinsAreListedWithWhatIsKnownOfThem)
{
    const CScript savings = NewScript("savings");
    const CScript change = NewChangeScript();
    const TransactionRef tx = Pay({}, {{1, savings}, {2, change}});
    chain.Connect({tx});
    // This coin is unconfirmed and comes from outside. The default minimum of one confirmation
    // hides it, a minimum of 0 shows it as the third, and a false fourth argument, which refuses
    // unsafe coins, takes it out again.
    chain.AddToMempool(Pay({}, {{4, NewScript()}}));

    EXPECT_EQ(Call(listunspent()).size(), 2u);
    EXPECT_EQ(Call(listunspent(), "[0]").size(), 3u);
    EXPECT_EQ(Call(listunspent(), "[0,9999999,[],false]").size(), 2u);
    // Of the confirmed coins of 1 and 2, just the change reaches the minimum, which is inclusive.
    EXPECT_EQ(Call(listunspent(), R"([1,9999999,[],true,{"minimumAmount":2}])").size(), 1u);

    const std::string only_savings = R"([1,9999999,[")" + Address(savings) + R"("]])";
    const UniValue coins = Call(listunspent(), only_savings);
    ASSERT_EQ(coins.size(), 1u);
    const UniValue& coin = coins[size_t{0}];
    EXPECT_EQ(coin["label"].get_str(), "savings");
    EXPECT_EQ(coin["amount"].get_number_text(), "1.00000000");
    EXPECT_EQ(coin["parent_descs"].size(), 1u);
    EXPECT_TRUE(coin["desc"].get_str().starts_with("wpkh("));
    EXPECT_TRUE(coin["spendable"].get_bool());

    const std::string address = Address(savings);
    EXPECT_EQ(CallError(listunspent(), R"([1,9,[")" + address + R"(",")" + address + R"("]])"),
              "-8 Invalid parameter, duplicated address: " + address);
    // A misspelled option is refused, as ignoring it would silently widen the list.
    EXPECT_EQ(CallError(listunspent(), R"([1,9,[],true,{"minimum":1}])"), "-3 Unexpected key minimum");
}

class LegacyCoinReports : public WalletMethodTest
{
protected:
    // Passes 0 in place of the base class's default, for a wallet that takes bare scripts through
    // ImportScriptsWithLabel.
    LegacyCoinReports() : WalletMethodTest{0} {}
};

TEST_F(LegacyCoinReports, AWatchedCoinIsListedThoughNobodyKnowsItsScript)
{
    // A script hash does not reveal the script behind it. The wallet can recognise the coin but
    // neither build nor sign an input for it, so it is listed as not solvable and not spendable.
    const CScript watched = ScriptForDestination(ScriptHash{Blob160{}});
    ASSERT_TRUE(wallet->ImportScriptsWithLabel("", {watched}, /*have_solving_data=*/false,
                                               /*apply_label=*/true, /*timestamp=*/1));
    chain.Connect({Pay({}, {{3, watched}})});
    const UniValue coins = Call(listunspent());
    ASSERT_EQ(coins.size(), 1u);
    EXPECT_FALSE(coins[size_t{0}]["solvable"].get_bool());
    EXPECT_FALSE(coins[size_t{0}]["spendable"].get_bool());
}

} // namespace
} // namespace wallet
