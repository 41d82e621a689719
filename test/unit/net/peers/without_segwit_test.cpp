/*
 * Checks that compact blocks work where segwit never becomes active, both when the node sends them
 * and when it receives one. For sending, Mine makes the block, the validation queue tells the
 * manager of it, and a Pass brings it to the followers, who must be connected before.
 */
#include "net/relay/compact_blocks.h"
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

#include <filesystem>

using testing::ElementsAre;

namespace {

// As on the main network.
class WithoutSegwitTest : public PeerManagerWithCoinsTest
{
protected:
    WithoutSegwitTest()
        : PeerManagerWithCoinsTest{
              {.deploymentOverrides = {},
               .buriedHeights = {{Consensus::BuriedDeployment::SEGWIT, Consensus::ConsensusParams::NEVER}}}}
    {
    }

    // A peer that has our tip and wants new blocks at once.
    TestPeer& AddFollower()
    {
        TestPeer& peer = ConnectPeer();
        peer.Say(NetMsgType::SENDCMPCT, true, COMPACT_BLOCK_ENCODING);
        // A compact block is of use to those who have its parent, so the node must learn that this
        // peer has the tip.
        peer.Say(NetMsgType::INV, std::vector<CInv>{{MSG_BLOCK, chain.Tip()->GetBlockHash()}});
        return peer;
    }
};

} // namespace

TEST_F(WithoutSegwitTest, ANewBlockIsAnnouncedAndServedFromMemory)
{
    TestPeer& first = AddFollower();
    TestPeer& second = AddFollower();
    const auto tx = MakeTransactionRef(RegtestChain::Spend(*coins[0], 10'000));
    const uint256 hash = chain.Mine({tx})->GetHash();
    // The manager hears of the block through this queue. Once the file is removed, the answers
    // below can come from memory alone.
    chain.signals.SyncWithValidationInterfaceQueue();
    std::filesystem::remove(chain.directory.Path() / "blocks/blk00000.dat");

    // Short ids are keyed with a nonce chosen when the message is built, so equal ids show a
    // shared one.
    std::vector<CBlockHeaderAndShortTxIDs> announcements;
    for (TestPeer* const peer : {&first, &second}) {
        peer->Pass();
        *peer->HeardPayload(NetMsgType::CMPCTBLOCK) >> announcements.emplace_back();
        EXPECT_EQ(announcements.back().header.GetHash(), hash);
    }
    // Built once for all.
    EXPECT_EQ(announcements[0].short_ids, announcements[1].short_ids);

    // Index 0 is the coinbase, so 1 asks for tx.
    first.Say(NetMsgType::GETBLOCKTXN, BlockTxnRequest{hash, {1}});
    BlockTxns answer;
    *first.HeardPayload(NetMsgType::BLOCKTXN) >> answer;
    EXPECT_EQ(*answer.txs.at(0), *tx);
    for (const auto& [type, form] :
         {std::pair{MSG_CMPCTBLOCK, "cmpctblock"}, {MSG_BLOCK, "block"}, {MSG_WITNESS_BLOCK, "block"}}) {
        first.Say(NetMsgType::GETDATA, std::vector<CInv>{{type, hash}});
        EXPECT_THAT(first.HeardTypes(), ElementsAre(form));
    }
}

TEST_F(WithoutSegwitTest, ACompactBlockIsPutTogether)
{
    // Must be in the mempool, since the compact block names it by a short id and the peer sends
    // nothing further.
    const TransactionRef tx = Submit(RegtestChain::Spend(*coins[0], 10'000));
    const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip(), {tx});
    SetMockTime(block->GetBlockTime());
    ConnectPeer().Say(NetMsgType::CMPCTBLOCK, CBlockHeaderAndShortTxIDs{*block, 1});
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
}
