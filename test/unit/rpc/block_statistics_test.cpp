/*
 * Mines a block with known fees and compares each statistic with a figure worked out by hand, then
 * covers the edges: a block without payments, and windows of zero, too many or negative blocks.
 * The fixture's tip is at height 119, so the first block mined here has height 120.
 */
#include "test/unit/rpc/rpc_node_fixture.h"

namespace {

using BlockStatisticsMethods = RpcNodeTest;

} // namespace

// Every transaction spends and makes one output with a script of 23 bytes: 85 bytes, weight 340.
TEST_F(BlockStatisticsMethods, ABlockIsAddedUp)
{
    std::vector<TransactionRef> spends;
    for (const CAmount fee : {2'000, 9'000, 1'000}) {
        // The number of spends made so far picks the coin, so the three use coins 0, 1 and 2 and
        // do not conflict.
        spends.push_back(MakeTransactionRef(RegtestChain::Spend(*coins[spends.size()], fee)));
    }
    const auto block = chain.Mine(spends);
    const UniValue stats = Call("getblockstats", "[120]");
    // Fees, sizes and total_out leave the coinbase out, while txs and outs count it. So total_out
    // is 3 * 5,000,000,000 - 12,000, and four outputs made less three spent leave one. The fee
    // rates are 1,000 / 85, 2,000 / 85 and 9,000 / 85, cut to 11, 23 and 105. The percentiles walk
    // through these by weight: 10 and 25 percent of 1,020 fall in the first 340, 50 percent in the
    // second, 75 and 90 in the third.
    const struct {
        const char* name;
        const char* value;
    } cases[]{
        {"avgfee", "4000"},
        {"avgfeerate", "47"}, // 48,000 / 1,020
        {"avgtxsize", "85"},
        {"feerate_percentiles", "[11,11,23,105,105]"},
        {"ins", "3"},
        {"maxfee", "9000"},
        {"maxfeerate", "105"},
        {"medianfee", "2000"},
        {"mediantxsize", "85"},
        {"minfee", "1000"},
        {"minfeerate", "11"},
        {"mintxsize", "85"},
        {"outs", "4"},
        {"subsidy", "5000000000"},
        {"swtxs", "0"},
        {"total_out", "14999988000"},
        {"total_size", "255"},
        {"total_weight", "1020"},
        {"totalfee", "12000"},
        {"txs", "4"},
        {"utxo_increase", "1"},
        {"utxo_size_inc", "73"},
        {"utxo_increase_actual", "1"},
        {"utxo_size_inc_actual", "73"},
    };
    for (const auto& [name, value] : cases) {
        EXPECT_EQ(stats[name].Write(), value) << name;
        // What is left out for a single figure never changes it.
        const UniValue alone = Call("getblockstats", "[120," + ArrayOf(name) + "]");
        EXPECT_EQ(alone.Write(), "{\"" + std::string{name} + "\":" + value + "}");
    }
    // A name given twice is answered once, and the answer is ordered by name, not by request.
    EXPECT_EQ(Call("getblockstats", R"([120,["txs","ins","txs"]])").Write(), R"({"ins":3,"txs":4})");
    EXPECT_EQ(ErrorOf("getblockstats", R"([120,["fees"]])"), "-8 Invalid selected statistic 'fees'");
}

TEST_F(BlockStatisticsMethods, ABlockWithoutPaymentsHasZeros)
{
    const UniValue genesis = Call("getblockstats", "[0]");
    // With no payments there is nothing to divide by, so averages and minimums are 0. The genesis
    // output counts in utxo_increase but not in the actual figures, since it cannot be spent and
    // is not in the UTXO set.
    for (const char* name : {"avgfee", "minfee", "minfeerate", "mintxsize", "medianfee", "maxtxsize",
                             "utxo_increase_actual", "utxo_size_inc_actual"}) {
        EXPECT_EQ(genesis[name], UniValue{0}) << name;
    }
    EXPECT_EQ(genesis["utxo_increase"], UniValue{1});
    EXPECT_EQ(genesis["feerate_percentiles"].Write(), "[0,0,0,0,0]");
}

TEST_F(BlockStatisticsMethods, AWindowHasARate)
{
    const UniValue ten = Call("getchaintxstats", "[10]");
    // The count runs from genesis to the tip, one transaction in each of 120 blocks, whatever the
    // window.
    EXPECT_EQ(ten["txcount"], UniValue{120});
    EXPECT_EQ(ten["window_interval"], UniValue{6'000});
    EXPECT_EQ(ten["window_tx_count"], UniValue{10});
    EXPECT_DOUBLE_EQ(ten["txrate"].get_real(), 10 / 6'000.0);
    // The default is cut to the largest window allowed here, 119 - 1 = 118.
    EXPECT_EQ(Call("getchaintxstats")["window_block_count"], UniValue{118});
    const UniValue none = Call("getchaintxstats", "[0]");
    EXPECT_EQ(none["window_block_count"], UniValue{0});
    // A window of no blocks has no interval, so no rate could be worked out.
    EXPECT_FALSE(none.Find("window_interval"));

    const std::string bad_count = "-8 Invalid block count: should be between 0 and the block's height - 1";
    EXPECT_EQ(ErrorOf("getchaintxstats", "[119]"), bad_count);
    EXPECT_EQ(ErrorOf("getchaintxstats", "[-1]"), bad_count);
    const auto stale = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(stale));
    EXPECT_EQ(ErrorOf("getchaintxstats", "[1," + Quoted(stale->GetHash().GetHex()) + "]"),
              "-8 Block is not in main chain");
}
