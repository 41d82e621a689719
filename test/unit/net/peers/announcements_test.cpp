/*
 * Tests what a node announces to its peers, in which form, in what order and when. For blocks, the
 * peer's requests and the headers it is known to have decide between an inv, headers and a compact
 * block. For transactions, submitted payments wait in a queue for each peer, and each Pass lets
 * the manager send a batch, which the test reads with HeardItems. Block events arrive through a
 * queue of signals, so the block tests drain it before they let the peer pass.
 */
#include "net/name_lookup.h"
#include "net/relay/announcement_queue.h"
#include "net/relay/compact_blocks.h"
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <memory>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

using BlockAnnouncementsTest = PeerManagerTest;

TEST_F(BlockAnnouncementsTest, TakeTheFormThatThePeerAskedFor)
{
    struct Case {
        bool wants_headers;
        bool wants_compact_blocks;
        int new_blocks;
        std::string type;
        uint64_t count; // of headers or items
    };
    // Up to 8 headers are sent, and with 9 new blocks the node falls back to one inv for the tip.
    // A compact block is sent only for a single new block. A count of 0 means that the number is
    // not checked.
    const Case cases[]{
        {false, false, 1, "inv", 1},   {true, false, 1, "headers", 1},    {true, false, 8, "headers", 8},
        {true, false, 9, "inv", 1},    {false, true, 1, "cmpctblock", 0}, {false, true, 2, "inv", 1},
        {true, true, 2, "headers", 2},
    };
    for (const Case& expected : cases) {
        TestPeer& peer = ConnectPeer();
        // Naming our tip shows that the peer has it, so headers of later blocks connect to
        // something it knows.
        peer.Say(NetMsgType::INV, std::vector<CInv>{{MSG_BLOCK, chain.Tip()->GetBlockHash()}});
        if (expected.wants_headers) peer.Say(NetMsgType::SENDHEADERS);
        if (expected.wants_compact_blocks) peer.Say(NetMsgType::SENDCMPCT, true, COMPACT_BLOCK_ENCODING);
        chain.MineBlocks(expected.new_blocks);
        chain.signals.SyncWithValidationInterfaceQueue();
        peer.Pass();

        std::vector<CNetMessage> heard = peer.Heard();
        // A new connection brings other messages too, and only those that can announce a block
        // count here.
        std::erase_if(heard, [](const CNetMessage& message) {
            return message.m_type != "inv" && message.m_type != "headers" && message.m_type != "cmpctblock";
        });
        ASSERT_EQ(heard.size(), 1u) << &expected - cases;
        EXPECT_EQ(heard[0].m_type, expected.type) << &expected - cases;
        if (expected.count != 0) {
            EXPECT_EQ(ReadCompactSize(heard[0].m_payload), expected.count);
        }
    }
}

TEST_F(BlockAnnouncementsTest, HeadersMustConnectToWhatThePeerHas)
{
    chain.MineBlocks(2);
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::SENDHEADERS);
    const std::shared_ptr<const CBlock> block = chain.Mine();
    chain.signals.SyncWithValidationInterfaceQueue();
    peer.Pass();
    // Nothing tells the node that this peer has the block before, so headers might not connect. It
    // gets an inv although it asked for headers.
    EXPECT_THAT(peer.HeardItems(NetMsgType::INV), ElementsAre(CInv{MSG_BLOCK, block->GetHash()}));

    // A peer that has the block is told nothing.
    const std::shared_ptr<const CBlock> next = chain.Mine();
    chain.signals.SyncWithValidationInterfaceQueue();
    peer.Say(NetMsgType::INV, std::vector<CInv>{{MSG_BLOCK, next->GetHash()}});
    peer.Pass();
    EXPECT_THAT(peer.HeardTypesAmong({"inv", "headers"}), IsEmpty());
}

namespace {

class TransactionAnnouncementsTest : public PeerManagerWithCoinsTest
{
protected:
    // Transactions are announced by witness hash, so the items carry MSG_WTX and not the txid.
    static std::vector<CInv> ItemsOf(std::span<const TransactionRef> txs)
    {
        std::vector<CInv> items;
        for (const TransactionRef& tx : txs) items.emplace_back(MSG_WTX, tx->GetWitnessHash());
        return items;
    }
    // Confirmed outputs that anyone can spend.
    TransactionRef MineParts(int count)
    {
        CMutableTransaction split = RegtestChain::Spend(*coins[0], 1'000'000);
        // The value has to be divided before the output is copied, or the copies would together
        // spend more than there is. What the division leaves over goes to the fee. The transaction
        // uses up coins[0], so a test that calls this must spend other coins.
        split.vout[0].nValue /= count;
        split.vout.resize(count, split.vout[0]);
        const TransactionRef parts = MakeTransactionRef(split);
        chain.Mine({parts});
        return parts;
    }
    // Announces to these peers without a delay.
    const TestPeer::Settings trusted{.permissions = NetPermissionFlags::NoBan | NetPermissionFlags::Mempool};
};

} // namespace

TEST_F(TransactionAnnouncementsTest, AHundredAtATimeTheBestPayingFirstAndParentsBeforeChildren)
{
    const TransactionRef parts = MineParts(101);
    TestPeer& peer = ConnectPeer(trusted, {});
    std::vector<TransactionRef> txs;
    // Fees rise from 10,000 to 110,000, and reversing the list gives the order expected on the
    // wire. The outputs are confirmed, so none of these payments depends on another.
    for (int i = 0; i < 101; ++i) txs.push_back(Submit(RegtestChain::Spend(*parts, 10'000 + i * 1'000, i)));
    std::ranges::reverse(txs);
    // This child pays far more than the rest but has an unconfirmed parent, so it comes last. Of
    // 102 items the second batch therefore holds the cheapest payment and then the child.
    txs.push_back(Submit(RegtestChain::Spend(*txs[0], 1'000'000)));

    peer.Pass();
    EXPECT_THAT(peer.HeardItems(NetMsgType::INV), ElementsAreArray(ItemsOf(std::span{txs}.first(100))));
    peer.Pass();
    EXPECT_THAT(peer.HeardItems(NetMsgType::INV), ElementsAreArray(ItemsOf(std::span{txs}.subspan(100))));
    peer.Pass();
    EXPECT_THAT(peer.HeardItems(NetMsgType::INV), IsEmpty());

    // The whole mempool is told on request, whatever the peer knows.
    peer.Say(NetMsgType::MEMPOOL);
    peer.Pass();
    EXPECT_EQ(peer.HeardItems(NetMsgType::INV).size(), txs.size());
}

TEST_F(TransactionAnnouncementsTest, AreNotHeldBackByManyTinyPayments)
{
    const TransactionRef parts = MineParts(101);
    TestPeer& peer = ConnectPeer(trusted, {});
    for (int i = 0; i < 100; ++i) Submit(RegtestChain::Spend(*parts, 10'000, i));
    CMutableTransaction larger = RegtestChain::Spend(*parts, 20'000, 100);
    // The fee is twice that of the others, but a hundred outputs make the transaction much larger,
    // so its fee per byte is lower. It still comes first, which shows that the total fee decides
    // and not the rate.
    larger.vout[0].nValue /= 100;
    larger.vout.resize(100, larger.vout[0]);
    const TransactionRef ordinary = Submit(larger);
    peer.Pass();
    EXPECT_EQ(peer.HeardItems(NetMsgType::INV).at(0), (CInv{MSG_WTX, ordinary->GetWitnessHash()}));
}

TEST_F(TransactionAnnouncementsTest, ComeInTheirTurnWhateverOthersPay)
{
    const TransactionRef parts = MineParts(202);
    TestPeer& peer = ConnectPeer(trusted, {});
    const TransactionRef cheap = Submit(RegtestChain::Spend(*parts, 1'000, 0));
    for (int i = 1; i < 202; ++i) Submit(RegtestChain::Spend(*parts, 10'000, i));
    peer.Pass();
    const std::vector<CInv> heard = peer.HeardItems(NetMsgType::INV);
    EXPECT_EQ(heard.size(), 100U);
    // The cheap payment would be last of 202 by fee, yet it goes out fourth because it has waited
    // longest. With 102 waiting, as in the first of these tests, the order went by fee alone.
    EXPECT_EQ(heard.at(3), (CInv{MSG_WTX, cheap->GetWitnessHash()}));
}

TEST_F(TransactionAnnouncementsTest, WaitInAQueueThatPutsOffTheCheapest)
{
    const TransactionRef parent = Submit(RegtestChain::Spend(*coins[0], 1'000));
    const TransactionRef dear = Submit(RegtestChain::Spend(*parent, 10'000));
    // The entries of the mempool are read directly below, so its lock is held to the end of the
    // test.
    const UniqueLock lock{mempool.cs_mempool};
    const DepthAndScore place{*mempool.GetEntry(dear->GetHash())};
    AnnouncementQueue queue;
    queue.Add(std::make_shared<const DepthAndScore>(place));
    DepthAndScore other{place};
    // No transaction has this empty id, so these entries fill the queue but are passed over when
    // something is taken from it.
    other.txid = {};
    other.depth = 1;
    for (int i = 0; i < 20'000; ++i) {
        // These fees stop at 9,998, so the entry that pays 10,000 outranks them all, while the
        // parent with 1,000 falls behind thousands of them.
        other.score.fee = i % 9'999;
        queue.Add(std::make_shared<const DepthAndScore>(other));
        if (i == 10'000)
            queue.Add(std::make_shared<const DepthAndScore>(*mempool.GetEntry(parent->GetHash())));
    }
    // 20,002 entries were added, so the queue does not grow with each one.
    EXPECT_EQ(queue.Size(), 10'002U);
    // The child leaves before its parent here, because the parent was too cheap to keep its place
    // while the queue was full.
    EXPECT_EQ(queue.TakeNext(mempool)->GetTxid(), dear->GetHash());
    EXPECT_EQ(queue.TakeNext(mempool)->GetTxid(), parent->GetHash()); // there is time for it again
    EXPECT_EQ(queue.TakeNext(mempool), nullptr);
}

TEST_F(TransactionAnnouncementsTest, KeepParentsBeforeChildrenWhenABlockTakesTheGrandparent)
{
    TestPeer& peer = ConnectPeer(trusted, {});
    const TransactionRef grandparent = Submit(RegtestChain::Spend(*coins[0], 10'000));
    const TransactionRef parent = Submit(RegtestChain::Spend(*grandparent, 10'000));
    // The block leaves the parent without unconfirmed ancestors, while it was queued with one. If
    // it kept its old depth it would tie with the child, and the child's tenfold fee would put it
    // first.
    chain.Mine({grandparent});
    const TransactionRef child = Submit(RegtestChain::Spend(*parent, 100'000));
    peer.Pass();
    std::vector<CInv> heard = peer.HeardItems(NetMsgType::INV);
    // The mined block is announced as well, and its item would upset the comparison.
    std::erase_if(heard, [](const CInv& item) { return item.type == MSG_BLOCK; });
    EXPECT_THAT(heard, ElementsAreArray(ItemsOf(std::vector{parent, child})));
}

// Who calls us at addresses of two networks must not learn that they belong to one node.
TEST_F(TransactionAnnouncementsTest, NothingTiesTheNetworksTogether)
{
    const CAddress onion{
        LookupNumericService("aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kead.onion:1"),
        NODE_NETWORK};
    const std::array peers{&ConnectPeer(), &ConnectPeer(), &ConnectPeer({.address = onion}, {})};
    const std::vector<CInv> tip{{MSG_CMPCTBLOCK, chain.Tip()->GetBlockHash()}};
    std::vector<uint64_t> numbers;
    for (TestPeer* peer : peers) {
        peer->Say(NetMsgType::GETDATA, tip);
        // A compact block starts with the header and a number chosen by the sender. The same
        // number on two networks would give away that one node answers on both.
        CBlockHeader header;
        *peer->HeardPayload(NetMsgType::CMPCTBLOCK) >> header >> numbers.emplace_back();
    }
    EXPECT_EQ(numbers[0], numbers[1]);
    EXPECT_NE(numbers[0], numbers[2]);

    // All callers of one network hear of a payment in the same second.
    bool heard_apart = false;
    // The delays are random, so the two networks may happen to hear in the same second. One
    // payment out of ten that is heard apart is enough.
    for (int i = 0; i < 10 && !heard_apart; ++i) {
        Submit(RegtestChain::Spend(*coins[i], 10'000));
        std::array<int, 3> waited{};
        // Zero would mean heard in the first second, so -1 marks the peers that have heard nothing
        // yet.
        for (size_t place = 0; place < peers.size(); ++place) waited[place] = -1;
        for (int second = 0; std::ranges::count(waited, -1) > 0; ++second) {
            ASSERT_LT(second, 100);
            for (size_t place = 0; place < peers.size(); ++place) {
                peers[place]->Pass();
                if (!peers[place]->HeardItems(NetMsgType::INV).empty()) waited[place] = second;
            }
            Wait(1s);
        }
        // This must hold for each payment, not just for one of them.
        EXPECT_EQ(waited[0], waited[1]);
        heard_apart = waited[0] != waited[2];
    }
    EXPECT_TRUE(heard_apart);
}

TEST_F(TransactionAnnouncementsTest, LeaveOutWhatThePeerKnowsOrFindsTooCheap)
{
    TestPeer& peer = ConnectPeer(trusted, {});
    const TransactionRef cheap = Submit(RegtestChain::Spend(*coins[0], 1'000));
    const TransactionRef known = Submit(RegtestChain::Spend(*coins[1], 100'000));
    const TransactionRef good = Submit(RegtestChain::Spend(*coins[2], 100'000));
    // The filter is a rate for a thousand virtual bytes, not a fee. A fee of 1,000 falls short of
    // it for anything larger than 10 bytes, while 100,000 meets it up to a size of 1,000.
    peer.Say(NetMsgType::FEEFILTER, int64_t{100'000});
    peer.Say(NetMsgType::INV, ItemsOf(std::span{&known, 1}));
    peer.Pass();
    EXPECT_THAT(peer.HeardItems(NetMsgType::INV), ElementsAreArray(ItemsOf(std::span{&good, 1})));
}

TEST_F(TransactionAnnouncementsTest, ComeAgainWhenPeersMayHaveLostThem)
{
    TestPeer& peer = ConnectPeer(trusted, {});
    const TransactionRef tx = Submit(RegtestChain::Spend(*coins[0], 100'000));
    // Asks for an announcement once all block events have been handled, and returns what the peer
    // heard of it, without the blocks. An empty result means that the manager held the payment to
    // be known to the peer.
    const auto announce = [&] {
        chain.signals.SyncWithValidationInterfaceQueue();
        manager->AnnounceTransaction(tx->GetHash(), tx->GetWitnessHash());
        peer.Pass();
        std::vector<CInv> heard = peer.HeardItems(NetMsgType::INV);
        std::erase_if(heard, [](const CInv& item) { return item.type == MSG_BLOCK; });
        return heard;
    };
    EXPECT_THAT(announce(), ElementsAreArray(ItemsOf(std::span{&tx, 1})));
    EXPECT_THAT(announce(), IsEmpty());

    // A block that never held it changes nothing: whoever spoke of his payments after each would be found
    // out.
    chain.Mine({});
    BlockValidationState state;
    ASSERT_TRUE(chain.ActiveChainstate().InvalidateBlock(state, chain.Tip()));
    EXPECT_THAT(announce(), IsEmpty());

    // Undoing a block that held the payment puts it back into the mempool, and it is announced
    // once more. The second round shows that this works again after each such block.
    for (int i = 0; i < 2; ++i) {
        chain.Mine({tx});
        ASSERT_TRUE(chain.ActiveChainstate().InvalidateBlock(state, chain.Tip()));
        EXPECT_THAT(announce(), ElementsAreArray(ItemsOf(std::span{&tx, 1})));
        EXPECT_THAT(announce(), IsEmpty());
    }
    // The manager has to hear of the removal to forget whom it told. It is registered just for
    // this step and taken off again before the payment is submitted anew.
    mempool_signals.RegisterValidationInterface(manager.get());
    {
        // The lock of the chain is taken before that of the mempool, the usual order, since the
        // opposite one could deadlock with other code.
        const UniqueLock main_lock{cs_main};
        const UniqueLock lock{mempool.cs_mempool};
        mempool.RemoveWithDescendants(*tx, MemPoolRemovalReason::SIZELIMIT);
    }
    mempool_signals.UnregisterValidationInterface(manager.get());
    // The copy has the same hashes as before, so it is announced only because the removal was
    // noted.
    Submit(CMutableTransaction{*tx});
    EXPECT_THAT(announce(), ElementsAreArray(ItemsOf(std::span{&tx, 1})));
}
