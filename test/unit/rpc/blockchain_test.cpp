/*
 * Tests the methods that describe the chain as a whole: difficulty and targets, the summary,
 * deployments, branch tips, lookup by hash or height, and waiting for a tip. The first two tests
 * call the JSON helpers directly on hand-made values; the others go through the fixture's node,
 * whose tip is at height 119. One test lends the node another chain's manager and has to take it
 * back before that chain is destroyed. The last one needs a second thread, because its call blocks
 * until the shutdown wakes it.
 */
#include "rpc/blockchain.h"

#include "rpc/block_json.h"
#include "test/unit/rpc/rpc_node_fixture.h"

#include <future>

namespace {

using BlockchainMethods = RpcNodeTest;

} // namespace

TEST(Difficulty, EachStepOfTheExponentIsAFactorOf256)
{
    // The top byte of the bits is the exponent, and the target grows with it: one step down from
    // 0x1d makes blocks 256 times harder, one step up gives 1 / 256 = 0.00390625. A zero mantissa
    // gives 0 instead of a division by zero.
    const struct {
        uint32_t bits;
        double difficulty;
    } cases[]{{0x1d00ffff, 1.0}, {0x1c00ffff, 256.0}, {0x1e00ffff, 0.00390625}, {0x1d000000, 0.0}};
    for (const auto& [bits, difficulty] : cases) EXPECT_EQ(DifficultyFromBits(bits), difficulty) << bits;
    // The exponent 0x20 is three steps above 0x1d, so the result is 0xffff / 0x7fffff / 256^3.
    EXPECT_NEAR(DifficultyFromBits(0x207fffff), 4.6565e-10, 1e-14);
}

TEST(HeaderJson, TheTargetIsThatOfTheBlockItself)
{
    // The index entries keep a pointer to the hash, so it has to outlive them.
    const uint256 hash;
    CBlockIndex genesis;
    genesis.phashBlock = &hash;
    genesis.nBits = 0x1d00ffff;
    CBlockIndex tip;
    tip.phashBlock = &hash;
    tip.pprev = &genesis;
    tip.nHeight = 1;
    // Tip and genesis differ in their bits, so a mix-up of the two arguments would show in the
    // result.
    tip.nBits = 0x1c00ffff;
    const uint256 limit{"7fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"};
    const UniValue header = HeaderIndexToJSON(tip, genesis, limit);
    EXPECT_EQ(header["bits"], UniValue{"1d00ffff"});
    // The exponent 0x1d makes the target 29 bytes long: 00ffff and then 26 zero bytes, or 52 zero
    // digits.
    EXPECT_EQ(header["target"], UniValue{"00000000ffff0000000000000000000000000000000000000000000000000000"});
}

TEST_F(BlockchainMethods, TheChainIsSummarised)
{
    const UniValue info = Call("getblockchaininfo");
    EXPECT_EQ(info["chain"], UniValue{"regtest"});
    EXPECT_EQ(info["blocks"], UniValue{119});
    EXPECT_EQ(info["headers"], UniValue{119});
    EXPECT_EQ(info["bestblockhash"], Call("getbestblockhash"));
    EXPECT_EQ(info["bits"], UniValue{"207fffff"});
    // Compact bits hold three bytes of mantissa, so the digits after 7fffff are lost as zeros.
    EXPECT_EQ(info["target"], UniValue{"7fffff" + std::string(58, '0')});
    EXPECT_EQ(info["difficulty"], Call("getdifficulty"));
    EXPECT_EQ(info["pruned"], UniValue{false});
    EXPECT_FALSE(info.Find("pruneheight"));
    EXPECT_EQ(info["warnings"], UniValue::Array());
    EXPECT_EQ(Call("getblockcount"), UniValue{119});
}

TEST_F(BlockchainMethods, DeploymentsAreThoseOfTheNextBlock)
{
    RegtestChainOptions options;
    // CSV starts at height 3. A deployment set to NEVER is left out of the answer, so segwit does
    // not appear below.
    options.network.buriedHeights = {
        {Consensus::BuriedDeployment::CSV, 3},
        {Consensus::BuriedDeployment::SEGWIT, Consensus::ConsensusParams::NEVER}};
    RegtestChain other{options};
    other.MineBlocks(2);
    // The manager belongs to the other chain and the node just borrows it. release() drops the old
    // pointer without deleting what it points to.
    node.chainman.release();
    node.chainman.reset(other.chainman.get());
    // The answer for block 1 is about block 2, still below 3. The tip has height 2, so the call
    // without a hash is about block 3, where CSV is active.
    const UniValue before = Call("getdeploymentinfo", "[" + Call("getblockhash", "[1]").Write() + "]");
    EXPECT_EQ(before["height"], UniValue{1});
    EXPECT_EQ(before["deployments"].Write(), R"({"bip34":{"type":"buried","active":true,"height":1},)"
                                             R"("bip16":{"type":"buried","active":true,"height":0},)"
                                             R"("bip66":{"type":"buried","active":true,"height":1},)"
                                             R"("bip65":{"type":"buried","active":true,"height":1},)"
                                             R"("csv":{"type":"buried","active":false,"height":3}})");
    EXPECT_EQ(Call("getdeploymentinfo")["deployments"]["csv"]["active"], UniValue{true});
    EXPECT_EQ(ErrorOf("getdeploymentinfo", ArrayOf(std::string(64, '1'))), "-5 Block not found");
    // Without this both the node and the other chain would delete the same manager.
    node.chainman.release();
}

TEST_F(BlockchainMethods, EveryBranchHasOneTip)
{
    // The fork is taken at height 116 before the tip moves; after mining, the same steps back
    // would end at 117.
    const CBlockIndex& fork = *chain.Tip()->pprev->pprev->pprev;
    const auto connected_once = chain.Mine();
    const std::string invalid = connected_once->GetHash().GetHex();
    Call("invalidateblock", ArrayOf(invalid));

    const auto stored = chain.MakeBlock(fork);
    ASSERT_TRUE(chain.Process(stored));
    // Its parent is stored at height 117, so this header has height 118, two blocks past the fork.
    const auto header_only = chain.MakeBlock(*chain.Find(*stored));
    BlockValidationState state;
    ASSERT_TRUE(chain.chainman->ProcessNewBlockHeaders({{*header_only}}, true, state));

    const UniValue tips = Call("getchaintips");
    ASSERT_EQ(tips.size(), 3u);
    const auto describe = [](const UniValue& tip) {
        return tip["height"].Write() + " " + tip["branchlen"].Write() + " " + tip["status"].get_str();
    };
    // Tips come highest first. The barred block at height 120 is still listed, one block off the
    // active chain.
    EXPECT_EQ(describe(tips[0]), "120 1 invalid");
    EXPECT_EQ(describe(tips[1]), "119 0 active");
    EXPECT_EQ(describe(tips[2]), "118 2 headers-only");

    Call("reconsiderblock", ArrayOf(invalid));
    EXPECT_EQ(Call("getbestblockhash"), UniValue{invalid});
}

TEST_F(BlockchainMethods, OneChainstateIsValidated)
{
    const UniValue states = Call("getchainstates");
    EXPECT_EQ(states["headers"], UniValue{119});
    ASSERT_EQ(states["chainstates"].size(), 1u);
    EXPECT_EQ(states["chainstates"][size_t{0}]["validated"], UniValue{true});
    EXPECT_EQ(states["chainstates"][size_t{0}]["blocks"], UniValue{119});
}

TEST_F(BlockchainMethods, ABlockIsFoundByHashOrHeight)
{
    // The stale block shares height 119 with the tip, so a height has to mean the active chain,
    // while a hash also finds blocks beside it.
    const auto stale = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(stale));
    EXPECT_EQ(&ParseHashOrHeight(119, *chain.chainman), chain.Tip());
    EXPECT_EQ(&ParseHashOrHeight(stale->GetHash().GetHex(), *chain.chainman), chain.Find(*stale));
    EXPECT_EQ(ErrorOf("getblockstats", "[120]"), "-8 Target block height 120 after current tip 119");
    EXPECT_EQ(ErrorOf("getblockstats", "[-1]"), "-8 Target block height -1 is negative");
    EXPECT_EQ(ErrorOf("getblockstats", ArrayOf(std::string(64, '0'))), "-5 Block not found");
    EXPECT_EQ(ErrorOf("getblockstats", R"(["00"])"),
              "-8 hash_or_height must be of length 64 (not 2, for '00')");
}

TEST_F(BlockchainMethods, WaitsEndWithTheTip)
{
    const UniValue best = Call("getbestblockhash");
    // These two conditions already hold, so the calls return at once with the current tip.
    EXPECT_EQ(Call("waitforblock", "[" + best.Write() + "]")["height"], UniValue{119});
    EXPECT_EQ(Call("waitforblockheight", "[5]")["hash"], best);
    // A wait that runs out of time is no error: after one millisecond it returns the tip as it is.
    EXPECT_EQ(Call("waitforblockheight", "[500, 1]")["height"], UniValue{119});
    EXPECT_EQ(Call("waitfornewblock", "[1]")["hash"], best);
    EXPECT_EQ(ErrorOf("waitfornewblock", "[-1]"), "-1 Negative timeout");
    EXPECT_TRUE(Call("syncwithvalidationinterfacequeue").IsNull());
}

TEST_F(BlockchainMethods, AShutdownEndsEveryWait)
{
    // No timeout is given and height 500 is out of reach, so only the interrupt can end this call.
    std::future<UniValue> wait =
        std::async(std::launch::async, [this] { return Call("waitforblockheight", "[500]"); });
    chain.interrupt.Trigger();
    {
        // Taking the mutex for a moment closes a gap: a waiter that tested the interrupt before it
        // was set is asleep once the lock is obtained, so the notification reaches it. Without
        // this the wake-up could be lost and the test would hang.
        const UniqueLock lock{node.notifications->m_tip_block_mutex};
    }
    node.notifications->m_tip_block_cv.notify_all();
    EXPECT_EQ(wait.get()["height"], UniValue{119});
}
