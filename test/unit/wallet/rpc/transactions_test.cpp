/*
 * Runs the wallet's transaction methods against a simulated chain and compares the JSON they
 * return. A test first shapes the chain or the mempool, then calls a method through the base
 * fixture, which parses the parameters and hands them over. Errors are thrown as UniValue, and
 * CallError turns them into the code and the message. The steps of a test share one wallet and
 * chain, so heights and confirmations depend on the blocks connected before.
 */
#include "test/unit/wallet/rpc/wallet_method_test.h"

namespace wallet {
namespace {

class TransactionMethods : public WalletMethodTest
{
protected:
    // The category and amount of each entry.
    static std::vector<std::string> Summary(const UniValue& entries)
    {
        // Amounts stay the text that the method wrote, so all decimals are compared, and so is the
        // order of the entries.
        std::vector<std::string> lines;
        for (const UniValue& entry : entries.get_array()) {
            lines.push_back(entry["category"].get_str() + " " + entry["amount"].get_number_text());
        }
        return lines;
    }
    using Lines = std::vector<std::string>;
};

TEST_F(TransactionMethods, MinedCoinsAreListedByAge)
{
    const CScript own = NewScript();
    // The first reward ends up with 101 confirmations and the last with 1. A reward needs 100
    // blocks on top of its own to mature, so just the oldest is "generate".
    for (int block = 0; block < 101; ++block) chain.Connect({Coinbase(own)});
    const UniValue list = Call(listtransactions(), R"(["*",200])");
    ASSERT_EQ(list.size(), 101u);
    EXPECT_EQ(list[size_t{0}]["category"].get_str(), "generate");
    EXPECT_EQ(list[size_t{0}]["confirmations"].get_int<int>(), 101);
    for (size_t index = 1; index < list.size(); ++index) {
        EXPECT_EQ(list[index]["category"].get_str(), "immature");
        EXPECT_TRUE(list[index]["walletconflicts"].empty());
    }
}

TEST_F(TransactionMethods, APaymentIsShownAsWhatItTakesAndWhomItReaches)
{
    const COutPoint coin = Fund(9);
    // The input of 9 less outputs of 2 + 1 + 5 leaves a fee of 1. The amount shown is -9 + 1 + 5 +
    // 1 = -2, because the fee is reported apart.
    const TransactionRef payment =
        Pay({coin}, {{2, foreign}, {1, NewScript("savings")}, {5, NewChangeScript()}});
    wallet->CommitTransaction(payment, {{"comment", "rent"}, {"to", "landlord"}}, {});
    chain.Connect({payment});

    const UniValue shown = Call(gettransaction(), "[" + Quoted(payment->GetHash()) + ",false,true]");
    EXPECT_EQ(shown["amount"].get_number_text(), "-2.00000000");
    EXPECT_EQ(shown["fee"].get_number_text(), "-1.00000000");
    EXPECT_EQ(shown["comment"].get_str(), "rent");
    EXPECT_EQ(shown["decoded"]["txid"].get_str(), payment->GetHash().ToString());
    // The output to the wallet's own "savings" address appears twice, as sent and as received. The
    // change of 5 is left out.
    EXPECT_EQ(Summary(shown["details"]),
              (Lines{"send -2.00000000", "send -1.00000000", "receive 1.00000000"}));

    // Block 1 holds the funded coin, so just the payment is newer. The last parameter asks for
    // change as well, which adds the 5 on both sides.
    const UniValue since =
        Call(listsinceblock(), "[" + Quoted(chain.getBlockHash(1)) + ",1,false,true,true]");
    EXPECT_EQ(Summary(since["transactions"]),
              (Lines{"send -2.00000000", "send -1.00000000", "send -5.00000000", "receive 1.00000000",
                     "receive 5.00000000"}));
    EXPECT_EQ(Summary(Call(listtransactions(), R"(["savings"])")), Lines{"receive 1.00000000"});
}

TEST_F(TransactionMethods, PagesAreCutFromTheNewestEnd)
{
    const CScript own = NewScript();
    chain.Connect({Pay({}, {{1, own}, {2, own}, {3, own}})});
    chain.Connect({Pay({}, {{4, own}})});
    chain.Connect({Pay({}, {{5, own}, {6, own}})});
    // From the newest end the entries run 5, 6, 4, 1, 2, 3. Skip and count are taken from that end
    // and the page is then reversed: a count of 3 with a skip of 1 passes over 5, takes 6, 4, 1
    // and returns 1, 4, 6. The largest int as count checks that adding the skip does no harm.
    const std::pair<const char*, Lines> cases[]{
        {R"(["*",0])", {}},
        {R"(["*",1])", {"receive 5.00000000"}},
        {R"(["*",3,1])", {"receive 1.00000000", "receive 4.00000000", "receive 6.00000000"}},
        {R"(["*",2147483647,4])", {"receive 3.00000000", "receive 2.00000000"}},
        {R"(["*",5,6])", {}},
    };
    for (const auto& [params, expected] : cases) {
        EXPECT_EQ(Summary(Call(listtransactions(), params)), expected) << params;
    }
    EXPECT_EQ(CallError(listtransactions(), R"(["*",-1])"), "-8 Negative count");
    EXPECT_EQ(CallError(listtransactions(), R"([""])"),
              "-8 Label argument must be a valid label name or \"*\".");
}

TEST_F(TransactionMethods, AfterAReorganisationTheLostBranchIsListedToo)
{
    const TransactionRef lost = Pay({}, {{1, NewScript()}});
    const uint256 stale = chain.Connect({lost}).data.GetHash();
    chain.DisconnectTip();
    chain.Connect({Pay({}, {{2, NewScript()}})});
    const UniValue since = Call(listsinceblock(), "[" + Quoted(stale) + "]");
    EXPECT_EQ(since["transactions"].size(), 2u); // the lost one waits for another block
    EXPECT_EQ(Summary(since["removed"]), Lines{"receive 1.00000000"});
    EXPECT_EQ(since["lastblock"].get_str(), chain.getBlockHash(1).ToString());
    // With the tip at height 1, the block with 9 confirmations would lie below the chain, so the
    // answer stops at block 0.
    EXPECT_EQ(Call(listsinceblock(), R"(["",9])")["lastblock"].get_str(), chain.getBlockHash(0).ToString());
    EXPECT_EQ(CallError(listsinceblock(), "[" + Quoted(ForeignCoin().hash) + "]"), "-5 Block not found");
}

TEST_F(TransactionMethods, RescansAreCheckedAndCanBeStopped)
{
    Mine(10);
    EXPECT_EQ(CallText(rescanblockchain()), R"({"start_height":0,"stop_height":10})");
    EXPECT_EQ(CallText(rescanblockchain(), "[3,3]"), R"({"start_height":3,"stop_height":3})");
    EXPECT_EQ(CallError(rescanblockchain(), "[11]"), "-8 Invalid start_height");
    EXPECT_EQ(CallError(rescanblockchain(), "[5,4]"), "-8 stop_height must be greater than start_height");
    EXPECT_EQ(CallText(abortrescan()), "false");

    RescanReserver reserver{*wallet};
    ASSERT_TRUE(reserver.tryReserve());
    // The reservation alone makes the wallet count as scanning. The first abort is accepted, the
    // second finds one already requested, and a new rescan is refused while the reserver lives.
    EXPECT_EQ(CallText(abortrescan()), "true");
    EXPECT_EQ(CallText(abortrescan()), "false");
    EXPECT_EQ(CallError(rescanblockchain(), "[]"),
              "-4 Wallet is currently rescanning. Abort existing rescan or wait.");
}

TEST_F(TransactionMethods, ARescanThatTheEndOfTheNodeCutsOffGoesOnAtTheNextStart)
{
    Mine(10);
    // This flush carries an empty locator, so the hash of block 4 read back below has to come from
    // the rescan that was cut off.
    wallet->stateFlushed(ChainstateRole::NORMAL, {});
    chain.is_stopping = true;
    EXPECT_EQ(CallError(rescanblockchain(), "[4]"), "-1 Rescan aborted.");
    CBlockLocator stored;
    WalletBatch{wallet->Database()}.ReadBestBlockRecord(stored);
    EXPECT_EQ(stored.vHave.at(0), chain.getBlockHash(4));
}

TEST_F(TransactionMethods, ARescanReadsNoPrunedBlockOfTheSameTime)
{
    const int64_t start = chain.Describe(chain.getBlockHash(0)).max_time;
    // Blocks 2 to 7 reach only start + 4,200, earlier than block 1. Time does not rise with height
    // here, so a starting block looked up by time could be a pruned one below 4.
    chain.Connect({}, start + 7'000); // by a clock that is ahead
    for (int height = 2; height < 8; ++height) chain.Connect({}, start + 600 * height);
    chain.first_stored_height = 4;
    chain.unreadable = chain.getBlockHash(3);
    const boost::signals2::scoped_connection pruning = wallet->NotifyRescanProgress.connect(
        [&](const std::string&, int) { EXPECT_TRUE(chain.kept_from.contains(4)); });
    EXPECT_EQ(CallText(rescanblockchain(), "[4]"), R"({"start_height":4,"stop_height":7})");
    chain.Connect({Pay({}, {{2, NewScript()}})}, start + 9'000);
    EXPECT_EQ(CallText(rescanblockchain(), "[4]"), R"({"start_height":4,"stop_height":8})");
}

TEST_F(TransactionMethods, OnlyWaitingPaymentsCanBeAbandoned)
{
    const COutPoint coin = Fund(1);
    const TransactionRef payment = Pay({coin}, {{1, foreign}});
    wallet->CommitTransaction(payment, {}, {});
    const std::string txid = "[" + Quoted(payment->GetHash()) + "]";
    EXPECT_EQ(CallError(abandontransaction(), txid), "-5 Transaction not eligible for abandonment");
    // A payment still in the mempool is refused. Once it has expired from there it can be
    // abandoned, and repeating the call is accepted.
    chain.RemoveFromMempool(payment, MemPoolRemovalReason::EXPIRY);
    EXPECT_EQ(CallText(abandontransaction(), txid), "null");
    EXPECT_EQ(CallText(abandontransaction(), txid), "null");
    EXPECT_EQ(CallError(abandontransaction(), "[" + Quoted(ForeignCoin().hash) + "]"),
              "-5 Invalid or non-wallet transaction id");
}

} // namespace
} // namespace wallet
