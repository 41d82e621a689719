/*
 * Asks the peer manager for transactions and blocks with GETDATA and checks which messages come
 * back, in which form and in which turn. The tests drive the processing themselves: Say is used
 * where the answer alone matters, while Queue with Process lets a test look between two turns.
 * HeardTypes reports what came since the last look, so its calls divide the answers into steps.
 * The chain, the pool and the spendable coins come from the base fixture.
 */
#include "address/destination.h"
#include "filters/bloom_filter.h"
#include "test/unit/net/peers/test_peer.h"
#include "util/clock.h"

#include <gmock/gmock.h>

#include <filesystem>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class DataServingTest : public PeerManagerWithCoinsTest
{
protected:
    // A bare braced list has no type that a template could deduce, so it is turned into a vector
    // here.
    static std::vector<CInv> Items(std::initializer_list<CInv> items) { return items; }

    // Depth 0 is the tip itself. The depth may not exceed the height of the tip, as there is no
    // ancestor to refer to beyond the first block.
    const CBlockIndex& BlockBelowTip(int depth) const
    {
        return *chain.Tip()->GetAncestor(chain.Tip()->nHeight - depth);
    }
};

// A stream holds std::byte, while a serialised message holds unsigned char, so the two compare
// only after this copy.
std::vector<unsigned char> BytesOf(const DataStream& stream) { return {stream.begin(), stream.end()}; }

} // namespace

TEST_F(DataServingTest, ATransactionIsServedOnceItWasAnnounced)
{
    TestPeer& peer = ConnectPeer();
    const TransactionRef tx = Submit(RegtestChain::Spend(*coins[0], 10'000));
    const std::vector<CInv> items = Items({{MSG_WTX, tx->GetWitnessHash()}});
    // The transaction is in the pool but was not announced to this peer yet, so the node does not
    // admit to having it.
    peer.Say(NetMsgType::GETDATA, items);
    EXPECT_EQ(peer.HeardItems(NetMsgType::NOTFOUND), items);

    // Announcements go out after a random delay of a few seconds on average, and a minute leaves
    // ample room for it.
    Wait(60s);
    peer.Pass();
    EXPECT_EQ(peer.HeardItems(NetMsgType::INV), items);
    peer.Say(NetMsgType::GETDATA, items);
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("tx"));

    // Who wants no transactions gets no answer at all.
    TestPeer& indifferent = ConnectPeer({}, {.relays_txs = false});
    indifferent.Say(NetMsgType::GETDATA, items);
    EXPECT_THAT(indifferent.HeardTypes(), IsEmpty());
}

TEST_F(DataServingTest, TheItemTypeDecidesOnWitnesses)
{
    CMutableTransaction draft = RegtestChain::Spend(*coins[0], 10'000);
    // The transaction id does not cover the witness, so both forms share one id and HasWitness
    // tells them apart.
    draft.vin[0].scriptWitness.stack = {{1}};
    const TransactionRef tx = MakeTransactionRef(draft);
    {
        const UniqueLock lock{cs_main};
        CTxMemPool::PendingChanges changes{mempool}; // acceptance would refuse it
        changes.StageAddition({.tx = tx, .fee = 10'000, .time = GetMockableTimeSeconds()});
        changes.Commit();
    }

    TestPeer& peer = ConnectPeer();
    // The answer is read in the format that allows witnesses, so a missing one was left out by the
    // node and not by the reader.
    const auto fetched_with_witness = [&](uint32_t type, const uint256& id) {
        peer.Say(NetMsgType::GETDATA, Items({{type, id}}));
        TransactionRef answer;
        *peer.HeardPayload(NetMsgType::TX) >> WithParams(WITH_WITNESS, answer);
        EXPECT_EQ(answer->GetHash(), tx->GetHash());
        return answer->HasWitness();
    };
    EXPECT_FALSE(fetched_with_witness(MSG_TX, tx->GetHash()));
    EXPECT_TRUE(fetched_with_witness(MSG_WITNESS_TX, tx->GetHash()));
    EXPECT_TRUE(fetched_with_witness(MSG_WTX, tx->GetWitnessHash()));
}

TEST_F(DataServingTest, OneBlockIsServedAtATime)
{
    std::vector<CInv> items;
    for (int i = 0; i < 3; ++i) {
        // These are in the pool before the peer connects and are served without an announcement,
        // unlike a transaction that arrives later.
        items.emplace_back(MSG_WTX, Submit(RegtestChain::Spend(*coins[i], 10'000))->GetWitnessHash());
    }
    items.emplace_back(MSG_WITNESS_BLOCK, BlockBelowTip(1).GetBlockHash());
    items.emplace_back(6, uint256{}); // of no known type
    items.emplace_back(MSG_WITNESS_BLOCK, BlockBelowTip(2).GetBlockHash());

    TestPeer& peer = ConnectPeer();
    peer.Queue(NetMsgType::GETDATA, items);
    peer.Queue(NetMsgType::PING, uint64_t{1});
    // The first turn serves the leading transactions and one block. The second uses up the item of
    // unknown type without a word, and the last block and the ping are left for the turns after
    // it.
    EXPECT_TRUE(peer.Process());
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("tx", "tx", "tx", "block"));
    EXPECT_TRUE(peer.Process());
    EXPECT_THAT(peer.HeardTypes(), IsEmpty());
    while (peer.Process()) continue;
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("block", "pong"));
}

TEST_F(DataServingTest, WhoAsksForABlockThatWasBarredMeanwhileNeedNotWait)
{
    TestPeer& peer = ConnectPeer();
    // The hash is taken first, because after InvalidateBlock the tip is the parent.
    const std::vector<CInv> items = Items({{MSG_WITNESS_BLOCK, chain.Tip()->GetBlockHash()}});
    BlockValidationState state;
    ASSERT_TRUE(chain.ActiveChainstate().InvalidateBlock(state, chain.Tip()));
    peer.Say(NetMsgType::GETDATA, items);
    EXPECT_EQ(peer.HeardItems(NetMsgType::NOTFOUND), items);
}

// Or whoever brings a payment for each block that it takes would have the node's time for nothing.
TEST_F(DataServingTest, AnAnswerTakesATurnOfItsOwn)
{
    TestPeer& peer = ConnectPeer();
    const CInv block{MSG_WITNESS_BLOCK, BlockBelowTip(1).GetBlockHash()};
    peer.Queue(NetMsgType::GETDATA, Items({block, block}));
    peer.Queue(NetMsgType::PING, uint64_t{1});
    // The first turn sends one block and the second the other. Process still returns true after
    // that, because the ping was not handled in the same turn as the last block and gets the
    // third.
    EXPECT_TRUE(peer.Process());
    EXPECT_TRUE(peer.Process());
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("block", "block"));
    peer.Process();
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("pong"));
}

TEST_F(DataServingTest, BlocksComeInTheFormThatWasAskedFor)
{
    // Without NODE_BLOOM on offer the node would drop a peer that sends FILTERLOAD.
    TestPeer& peer = ConnectPeer({.offered_services = NODE_NETWORK | NODE_BLOOM}, {});
    const auto answers = [&](uint32_t type, int depth) {
        peer.Say(NetMsgType::GETDATA, Items({{type, BlockBelowTip(depth).GetBlockHash()}}));
        return peer.HeardTypes();
    };
    EXPECT_THAT(answers(MSG_CMPCTBLOCK, 0), ElementsAre("cmpctblock"));
    // Five blocks below the tip is the deepest that still comes in compact form. At six the whole
    // block is sent instead.
    EXPECT_THAT(answers(MSG_CMPCTBLOCK, 5), ElementsAre("cmpctblock"));
    EXPECT_THAT(answers(MSG_CMPCTBLOCK, 6), ElementsAre("block"));
    EXPECT_THAT(answers(MSG_MERKLEBLOCK, 1), IsEmpty());

    CBlock block;
    ASSERT_TRUE(chain.chainman->m_blockman.ReadBlock(block, BlockBelowTip(1)));
    BloomFilter filter{10, 0.000'001, 0, BloomFilter::UPDATE_NONE};
    const uint256& coinbase_id = block.vtx[0]->GetHash();
    // The filter matches the id of the coinbase, so that transaction follows the merkle block.
    filter.Insert({coinbase_id.data(), coinbase_id.size()});
    peer.Say(NetMsgType::FILTERLOAD, filter);
    EXPECT_THAT(answers(MSG_MERKLEBLOCK, 1), ElementsAre("merkleblock", "tx"));

    // Both item types are held to the same expectation, the block as serialised with witnesses,
    // byte for byte.
    const CSerializedNetMsg whole = MakeNetMessage(NetMsgType::BLOCK, WithParams(WITH_WITNESS, block));
    for (const uint32_t type : {MSG_BLOCK, MSG_WITNESS_BLOCK}) {
        peer.Say(NetMsgType::GETDATA, Items({{type, block.GetHash()}}));
        EXPECT_EQ(BytesOf(*peer.HeardPayload(NetMsgType::BLOCK)), whole.m_payload) << type;
    }
}

TEST_F(DataServingTest, NoBlockIsReadForAPeerWithoutAFilter)
{
    TestPeer& peer = ConnectPeer();
    // With the file moved away, an attempt to read the block would fail and cost the peer its
    // connection. Staying connected thus shows that the missing filter was noticed before any
    // reading.
    std::filesystem::rename(chain.directory.Path() / "blocks/blk00000.dat", chain.directory.Path() / "away");
    peer.Say(NetMsgType::GETDATA, Items({{MSG_MERKLEBLOCK, BlockBelowTip(1).GetBlockHash()}}));
    EXPECT_FALSE(peer.IsDisconnected());
}
