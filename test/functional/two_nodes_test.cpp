/*
 * Starts real nodes that reach each other as peers and checks that they end on the same chain. One
 * node mines or is handed blocks through submitblock, another is started with its address, and
 * WaitForTip holds the test until the expected tip has arrived. The cases are a split,
 * merged-mined blocks and large blocks, the last two over both the old and the encrypted
 * transport.
 */
#include "test/functional/node_blocks.h"
#include "test/functional/node_process.h"
#include "test/functional/raw_peer.h"
#include "test/support/regtest_blocks.h"
#include "test/support/regtest_chain.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(TwoNodes, ShorterSideOfASplitFollowsTheLongerOne)
{
    const NodeProcess first;
    const std::string common = first.Mine(2);
    NodeProcess second{{"-addnode=" + first.PeerAddress()}};
    second.WaitForTip(common);

    // Started again without the peer's address, the second node mines alone and the chains part
    // after block 2.
    second.Stop();
    second.Start({});
    const std::string short_side = second.Mine(2, OTHER_ADDRESS);
    const std::string long_side = first.Mine(3);

    second.Stop();
    second.Start({"-addnode=" + first.PeerAddress()});
    second.WaitForTip(long_side);
    // The two common blocks and the three of the longer side.
    EXPECT_EQ(second.Height(), 5);
    // The given-up block is still known, but -1 says that it is not in the active chain.
    EXPECT_EQ(second.Call("getblockheader", short_side)["confirmations"].get_int<int>(), -1);
    // Both sides hear of the next block, whoever finds it.
    first.WaitForTip(second.Mine(1));
}

TEST(TwoNodes, MergedMinedChainIsSyncedOverBothTransports)
{
    NodeProcess miner;
    miner.Mine(148);
    const CBlock early = MakeMergedMinedBlock(BlockAt(miner, 148), 149);
    // On top of block 148 a merged-mined header is refused. One block later, from height 150 on,
    // the same kind is accepted.
    EXPECT_THROW(miner.Call("submitheader", HexOf(early.GetBlockHeader())), RpcError);
    miner.Mine(1);
    CBlock block = BlockAt(miner, 149);
    // Ten blocks, 150 to 159, each built on the one before. The last stays in the variable for the
    // comparison below.
    for (int height = 150; height < 160; ++height) {
        block = MakeMergedMinedBlock(block, height);
        EXPECT_EQ(miner.Call("submitblock", HexOf(block)).Write(), "null");
    }
    const std::string tip = miner.Mine(5); // the chain's own work goes on counting

    for (const std::string transport : {"v1", "v2"}) {
        const NodeProcess fresh{
            {"-connect=" + miner.PeerAddress(), transport == "v1" ? "-nov2transport" : "-v2transport"}};
        fresh.WaitForTip(tip);
        EXPECT_EQ(fresh.Call("getpeerinfo")[0]["transport_protocol_type"].get_str(), transport);
        EXPECT_EQ(HexOf(BlockAt(fresh, 159)), HexOf(block));
    }
    miner.Stop();
    // Now the node has to read the merged-mined blocks back from its own disk.
    miner.Start({"-reindex"});
    miner.WaitForTip(tip);
}

TEST(TwoNodes, LargeBlocksAreSyncedOneAfterTheOther)
{
    constexpr int BLOCKS = 10;
    const NodeProcess miner;
    miner.Mine(100 + BLOCKS);
    for (int i = 1; i <= BLOCKS; ++i) {
        // Far more than a peer may have waiting to be sent: 51,000 outputs.
        std::vector<TransactionRef> transactions;
        TransactionRef funding = BlockAt(miner, i).vtx[0];
        // Seventeen transactions of 3,000 outputs each, where each spends the first output of the
        // one before.
        while (transactions.size() < 17) {
            CMutableTransaction tx = RegtestChain::Spend(*funding, 10'000);
            tx.vout.resize(3'000, {1, tx.vout[0].scriptPubKey});
            // The 2,999 added outputs of 1 are taken from the first, so the sum stays the same.
            tx.vout[0].nValue -= 2'999;
            transactions.push_back(funding = MakeTransactionRef(tx));
        }
        const int height = 100 + BLOCKS + i;
        const CBlock block = MakeRegtestBlock(BlockAt(miner, height - 1), height, transactions);
        EXPECT_EQ(miner.Call("submitblock", HexOf(block)).Write(), "null");
    }
    for (const char* transport : {"-nov2transport", "-v2transport"}) {
        const NodeProcess fresh{{"-connect=" + miner.PeerAddress(), transport}};
        fresh.WaitForTip(miner.BestBlock());
    }
}

TEST(RawPeer, PingIsAnswered)
{
    const NodeProcess node;
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    peer.Sync();
}

} // namespace
