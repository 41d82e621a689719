/*
 * Drives the methods by which an operator changes or checks the chain: barring and restoring
 * blocks, preferring one of two equals, verifying, and pruning. Each test starts from the
 * fixture's chain with its tip at height 119. Pruning needs a node set up for it, so that test
 * lends the node the manager of a chain of its own.
 */
#include "test/unit/rpc/rpc_node_fixture.h"

namespace {

using ChainControl = RpcNodeTest;

} // namespace

TEST_F(ChainControl, ABarredBranchComesBackThroughAnyOfItsBlocks)
{
    const UniValue tip = Call("getbestblockhash");
    const UniValue barred = Call("getblockhash", "[100]");
    Call("invalidateblock", "[" + barred.Write() + "]");
    EXPECT_EQ(Call("getblockcount"), UniValue{99});
    // The mark was set on block 100, but naming its descendant at height 119 lifts it too, and the
    // whole branch is connected again.
    Call("reconsiderblock", "[" + tip.Write() + "]");
    EXPECT_EQ(Call("getbestblockhash"), tip);
    for (const char* method : {"invalidateblock", "reconsiderblock", "preciousblock"}) {
        EXPECT_EQ(ErrorOf(method, ArrayOf(std::string(64, '1'))), "-5 Block not found");
    }
}

TEST_F(ChainControl, APreciousBlockWinsAgainstItsEqual)
{
    const UniValue first = Call("getbestblockhash");
    // Both blocks have height 119 and equal work, so the one seen first stays the tip until the
    // other is named precious.
    const auto second = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(second));
    EXPECT_EQ(Call("getbestblockhash"), first);
    Call("preciousblock", ArrayOf(second->GetHash().GetHex()));
    EXPECT_EQ(Call("getbestblockhash"), UniValue{second->GetHash().GetHex()});
    Call("preciousblock", "[" + first.Write() + "]");
    EXPECT_EQ(Call("getbestblockhash"), first);
}

TEST_F(ChainControl, TheChainIsVerifiedAtEveryLevel)
{
    // A check level outside 0 to 4 is accepted rather than refused, and a count of 0 blocks stands
    // for the whole chain.
    for (const char* arguments : {"[]", "[9, 0]", "[-1]", "[4, 3]"}) {
        EXPECT_EQ(Call("verifychain", arguments), UniValue{true}) << arguments;
    }
    // Even level 0 reads blocks from disk, so a file cut to 100 bytes is noticed.
    std::filesystem::resize_file(chain.chainman->m_blockman.BlockFilePath(0), 100);
    EXPECT_EQ(Call("verifychain", "[0]"), UniValue{false});
}

TEST_F(ChainControl, AFullCacheDoesNotKeepTheChainFromBeingVerified)
{
    {
        const UniqueLock lock{cs_main};
        CCoinsViewCache& cache = chain.ActiveChainstate().CoinsTip();
        // Numbering starts at 1 because output 0 of this transaction is a real coin.
        for (uint32_t i = 1; i <= 10'000; ++i) {
            cache.EmplaceCoinUnchecked({coins[0]->GetHash(), i}, {{COIN, AnyoneCanSpendScript()}, 1, false});
        }
        // The limit is set after the filling, to just what the cache uses by then, which leaves no
        // room for more.
        chain.ActiveChainstate().m_coinstip_cache_bytes = cache.DynamicMemoryUsage();
    }
    EXPECT_EQ(Call("verifychain"), UniValue{true});
}

TEST_F(ChainControl, OnlyAPruningNodePrunes)
{
    // A height of -1 is bad as well, but the mode is checked first.
    EXPECT_EQ(ErrorOf("pruneblockchain", "[-1]"),
              "-1 Cannot prune blocks because node is not in prune mode.");
}

TEST_F(ChainControl, OldFilesGoWhenTheOperatorSaysSo)
{
    RegtestChainOptions options{.prune_target = node::MANUAL_PRUNE_TARGET};
    options.network.fastPrune = true;
    RegtestChain pruning{options};
    // The node borrows the other chain's manager, so the pointer is released here and again at the
    // end, not deleted.
    node.chainman.release();
    node.chainman.reset(pruning.chainman.get());
    EXPECT_EQ(ErrorOf("pruneblockchain", "[10]"), "-1 Blockchain is too short for pruning.");
    pruning.MineBlocks(150);
    // The newest 288 blocks are kept, and 150 is fewer, so nothing can go and the answer is -1.
    EXPECT_EQ(Call("pruneblockchain", "[100]"), UniValue{-1});
    pruning.MineBlocks(550);

    EXPECT_EQ(ErrorOf("pruneblockchain", "[-1]"), "-8 Negative block height.");
    EXPECT_EQ(ErrorOf("pruneblockchain", "[701]"),
              "-8 Blockchain is shorter than the attempted prune height.");
    // A number this large is read as a time, not a height, and no block is that late.
    EXPECT_EQ(ErrorOf("pruneblockchain", "[2000000000]"),
              "-8 Could not find block with at least the specified timestamp.");
    EXPECT_EQ(Call("getblockchaininfo")["pruneheight"], UniValue{0});

    const int last_pruned = Call("pruneblockchain", "[700]").get_int<int>();
    EXPECT_GT(last_pruned, 0);
    // Blocks go by whole files, so the last one pruned may lie below the bound of 700 - 288 = 412.
    EXPECT_LE(last_pruned, 700 - 288);
    EXPECT_EQ(Call("getblockchaininfo")["pruneheight"], UniValue{last_pruned + 1});
    EXPECT_EQ(Call("getblockchaininfo")["automatic_pruning"], UniValue{false});
    const UniValue pruned = Call("getblockhash", "[1]");
    EXPECT_EQ(ErrorOf("getblock", "[" + pruned.Write() + "]"), "-1 Block not available (pruned data)");
    // The block index outlives the pruned data, so the header and its transaction count can still
    // be shown.
    EXPECT_EQ(Call("getblockheader", "[" + pruned.Write() + "]")["nTx"], UniValue{1});
    node.chainman.release();
}
