/*
 * Runs the node's connection manager and peer manager against several scripted remote peers over
 * loopback sockets, and checks both what the remotes hear and what the node records about them.
 * The fixture prepares the options, a test may still change them, and then the test starts the
 * connection manager, connects its peers and completes their handshakes. The node answers from its
 * own threads, so a test awaits a message or a pong before it looks at any state. The ids 0 and 1
 * in the checks follow the order of connecting, so that order is part of each such test.
 */
#include "net/relay/compact_blocks.h"
#include "test/support/loopback.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/connections/remote_peer.h"
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

#include <thread>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// What concerns several peers at once, over real connections and with the threads that serve them.
class ConnectedPeersTest : public PeerManagerTest
{
protected:
    // Fills the options but does not start anything. Start takes them as its argument, so a test
    // that needs another limit has to set it before that call.
    ConnectedPeersTest()
    {
        options.m_msgproc = manager.get();
        options.m_local_services = NODE_NETWORK | NODE_WITNESS;
        options.m_max_automatic_connections = 20;
        options.m_send_buffer_max = 1'000'000;
        options.m_receive_flood_size = 5'000'000;
        options.m_binds = {LoopbackService(port)};
        options.m_use_addrman_outgoing = false;
        options.m_data_directory = chain.directory.Path();
        options.m_ask_dns_seeds = false;
        chain.Mine(); // ends the initial download
    }
    // This body runs before the listeners here and the manager in the base are destroyed. The
    // threads call into the manager through m_msgproc, so they must have been told to leave and
    // been joined by then.
    ~ConnectedPeersTest() override
    {
        connman.Interrupt();
        connman.Stop();
    }

    // An inbound peer, as the node sees it. It has the node's VERACK but has not sent its own, so
    // FetchBlock still calls it "not fully connected" until CompleteHandshake.
    RemotePeer Connect()
    {
        RemotePeer peer{RemotePeer::ConnectTo(port), std::make_unique<V1Transport>(99)};
        Introduce(peer);
        return peer;
    }
    // A peer that the node has chosen.
    RemotePeer ConnectFromNode(uint32_t host = INADDR_LOOPBACK)
    {
        // The listener has to outlive this call, and a std::list keeps earlier elements in place
        // when a further one is added.
        const LocalListener& listener = m_listeners.emplace_back(host);
        connman.OpenNetworkConnection(CAddress{listener.Service(), NODE_NETWORK}, false, {}, nullptr,
                                      ConnectionType::OUTBOUND_FULL_RELAY, /*use_v2transport=*/false);
        RemotePeer peer{m_listeners.back().Accept(), std::make_unique<V1Transport>(99)};
        Introduce(peer);
        return peer;
    }
    // Waiting for the VERACK also skips whatever the node sends ahead of it, such as its own
    // VERSION. The same steps therefore serve inbound and outbound connections.
    static void Introduce(RemotePeer& peer)
    {
        const CService nobody;
        const auto services = uint64_t{NODE_NETWORK | NODE_WITNESS};
        peer.Send(MakeNetMessage(NetMsgType::VERSION, PROTOCOL_VERSION, services, int64_t{0}, uint64_t{0},
                                 WithParams(ADDR_ENCODING_V1, nobody), uint64_t{0},
                                 WithParams(ADDR_ENCODING_V1, nobody), uint64_t{7}, std::string{}, int32_t{0},
                                 true));
        AwaitPayload(peer, NetMsgType::VERACK);
    }
    // From here on the node has dealt with all that the peer sent before.
    static void CompleteHandshake(RemotePeer& peer, bool high_bandwidth = false)
    {
        // The preference goes ahead of the VERACK, so the node knows it by the time it regards the
        // peer as connected.
        peer.Send(MakeNetMessage(NetMsgType::SENDCMPCT, high_bandwidth, COMPACT_BLOCK_ENCODING));
        peer.Send(MakeNetMessage(NetMsgType::VERACK));
        Settle(peer);
    }
    // The node handles the messages of one peer in order, so the pong proves that the earlier ones
    // were processed. Whatever the peer hears before the pong is dropped, so a message that a test
    // wants must be awaited before settling.
    static void Settle(RemotePeer& peer)
    {
        peer.Send(MakeNetMessage(NetMsgType::PING, uint64_t{1}));
        AwaitPayload(peer, NetMsgType::PONG);
    }
    // Messages of other types are consumed and lost, so awaits must follow the order of sending.
    // If no more messages come, the test is marked as failed and the stream is empty, and reading
    // a value from it then throws.
    static DataStream AwaitPayload(RemotePeer& peer, std::string_view type)
    {
        while (std::optional<CNetMessage> message = peer.Await()) {
            if (message->m_type == type) return std::move(message->m_payload);
        }
        ADD_FAILURE() << "no " << type;
        return {};
    }
    // Takes the next unread SENDCMPCT, so repeated calls walk through the node's changes of mind.
    // The version that follows the flag is left unread.
    static bool AwaitHighBandwidth(RemotePeer& peer)
    {
        bool high_bandwidth;
        AwaitPayload(peer, NetMsgType::SENDCMPCT) >> high_bandwidth;
        return high_bandwidth;
    }
    std::vector<int32_t> HeightsInFlight(NodeId id) const
    {
        CNodeStateStats stats;
        EXPECT_TRUE(manager->FillPeerStats(id, stats));
        return stats.heights_in_flight;
    }
    // The clock stays, or peers would seem silent for too long.
    std::shared_ptr<const CBlock> NextBlock() { return chain.MakeBlock(*chain.Tip()); }

    // Members are initialised in the order of declaration, so the claimed port must stand before
    // the number that is read from it.
    const ClaimedPort claimed_port;
    const uint16_t port = claimed_port.Number();
    CConnman::Options options;

private:
    std::list<LocalListener> m_listeners;
};

} // namespace

// Three places exist for such peers. Peers 0, 1 and 2 fill them, and the block from peer 3 pushes
// out peer 0, which hears a second SENDCMPCT, now with false.
TEST_F(ConnectedPeersTest, TheLastThreePeersWithANewBlockAnnounceTheNextAtOnce)
{
    ASSERT_TRUE(connman.Start(chain.scheduler, options));
    std::list<RemotePeer> remotes;
    for (int i = 0; i < 4; ++i) {
        RemotePeer& peer = remotes.emplace_back(Connect());
        CompleteHandshake(peer);
        // NextBlock builds on the current tip, so the peers have to deliver one after the other,
        // each extending the block of the one before.
        peer.Send(MakeNetMessage(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *NextBlock())));
        EXPECT_TRUE(AwaitHighBandwidth(peer));
    }
    EXPECT_FALSE(AwaitHighBandwidth(remotes.front()));
    std::vector<CNodeStats> stats;
    connman.GetNodeStats(stats);
    ASSERT_EQ(stats.size(), 4u);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(stats[i].m_bip152_highbandwidth_to, i > 0);
}

TEST_F(ConnectedPeersTest, WhoAsksForItHearsOfABlockBeforeItIsValidated)
{
    ASSERT_TRUE(connman.Start(chain.scheduler, options));
    RemotePeer peer = Connect();
    CompleteHandshake(peer, /*high_bandwidth=*/true);
    const std::vector<CBlockHeader> headers{*chain.Mine()};
    // A compact block is pushed to a peer that is known to have the parent. This header tells the
    // node so, and settling makes sure that it was taken in before the next block is mined.
    peer.Send(MakeHeadersMessage(headers));
    Settle(peer);

    const std::shared_ptr<const CBlock> block = chain.Mine();
    CBlockHeaderAndShortTxIDs compact_block;
    AwaitPayload(peer, NetMsgType::CMPCTBLOCK) >> compact_block;
    EXPECT_EQ(compact_block.header.GetHash(), block->GetHash());
}

TEST_F(ConnectedPeersTest, LargeTransactionsAreServedOnlyWhileThereIsMemory)
{
    std::vector<CInv> items;
    for (const size_t size : {1'000'000, 100}) {
        CMutableTransaction draft;
        // The spent output is made up from a block hash, with the size as its index, so the two
        // transactions do not conflict. Staging them in the pool directly avoids the checks that
        // would look for the coin.
        draft.vin.emplace_back(chain.Tip()->GetBlockHash(), size);
        draft.vin[0].scriptSig.resize(size);
        const TransactionRef tx = MakeTransactionRef(draft);
        items.emplace_back(MSG_WTX, tx->GetWitnessHash());
        const UniqueLock lock{cs_main};
        CTxMemPool::PendingChanges changes{mempool};
        changes.StageAddition({.tx = tx, .fee = 10'000, .time = GetMockableTimeSeconds()});
        changes.Commit();
    }
    options.m_large_message_budget = 0;
    ASSERT_TRUE(connman.Start(chain.scheduler, options));
    RemotePeer peer = Connect();
    CompleteHandshake(peer);
    peer.Send(MakeNetMessage(NetMsgType::GETDATA, items));
    TransactionRef served;
    // The refusal is sent after the request has been gone through, so the transaction must be
    // awaited first, although it was the second item asked for.
    AwaitPayload(peer, NetMsgType::TX) >> WithParams(WITH_WITNESS, served);
    EXPECT_EQ(served->GetWitnessHash(), items[1].hash);
    std::vector<CInv> refused;
    AwaitPayload(peer, NetMsgType::NOTFOUND) >> refused;
    EXPECT_THAT(refused, ElementsAre(items[0]));
}

TEST_F(ConnectedPeersTest, ABlockCanBeFetchedFromOnePeer)
{
    ASSERT_TRUE(connman.Start(chain.scheduler, options));
    const std::shared_ptr<const CBlock> block = NextBlock();
    BlockValidationState state;
    const CBlockIndex* index = nullptr;
    const std::vector<CBlockHeader> headers{*block};
    // With the header alone the node has an index entry to ask for, but no block data yet.
    ASSERT_TRUE(chain.chainman->ProcessNewBlockHeaders(headers, true, state, &index));

    EXPECT_EQ(manager->FetchBlock(0, *index), "Peer does not exist");
    RemotePeer first = Connect();
    // The second round shows that a refused call leaves nothing behind, or it would answer that
    // the block was already requested.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(manager->FetchBlock(0, *index), "Peer not fully connected");
        EXPECT_THAT(HeightsInFlight(0), IsEmpty());
    }
    CompleteHandshake(first);
    EXPECT_EQ(manager->FetchBlock(0, *index), std::nullopt);
    std::vector<CInv> items;
    AwaitPayload(first, NetMsgType::GETDATA) >> items;
    EXPECT_THAT(items, ElementsAre(CInv{MSG_WITNESS_BLOCK, block->GetHash()}));
    EXPECT_EQ(manager->FetchBlock(0, *index), "Already requested from this peer");
    // The fixture mined block 1, so this one has height 2.
    EXPECT_THAT(HeightsInFlight(0), ElementsAre(2));

    // Another one may be quicker.
    RemotePeer second = Connect();
    CompleteHandshake(second);
    // Asking peer 1 takes the request away from peer 0, whose list is empty afterwards.
    EXPECT_EQ(manager->FetchBlock(1, *index), std::nullopt);
    EXPECT_THAT(HeightsInFlight(0), IsEmpty());
    second.Send(MakeNetMessage(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *block)));
    Settle(second);
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
    EXPECT_THAT(HeightsInFlight(1), IsEmpty());
}

// It would have to share the line with each further copy.
TEST_F(ConnectedPeersTest, ALargePaymentOfANewBlockComesFromOnePeerAtATime)
{
    ASSERT_TRUE(connman.Start(chain.scheduler, options));
    // The block is never completed in this test, so it does not matter that the coinbase being
    // spent is too young.
    CMutableTransaction payment = RegtestChain::Spend(*chain.Mine()->vtx[0], 0);
    payment.vin[0].scriptSig.resize(1'000'000);
    const std::shared_ptr<const CBlock> block =
        chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(std::move(payment))});
    const auto announce = [&](RemotePeer& peer) {
        // The compact form carries the coinbase in full and the payment as a short id. The node
        // does not know the payment and must ask for it.
        peer.Send(MakeNetMessage(NetMsgType::CMPCTBLOCK, CBlockHeaderAndShortTxIDs{*block, 1}));
    };
    RemotePeer sender = ConnectFromNode();
    CompleteHandshake(sender);
    announce(sender);
    AwaitPayload(sender, NetMsgType::GETBLOCKTXN);
    sender.SendBeginning(MakeNetMessage(NetMsgType::BLOCKTXN, BlockTxns{block->GetHash(), {block->vtx[1]}}),
                         500'000);
    // Half of the payment, 500,000 bytes, is sent and the rest never follows. The loop waits until
    // more than 400,000 bytes are held, so that the answer is surely under way before the helper
    // appears.
    const auto is_arriving = [](const CNode& node) { return node.ReceiveMemoryUsage() > 400'000; };
    while (!connman.ForNode(0, is_arriving)) std::this_thread::yield();

    RemotePeer helper = Connect();
    CompleteHandshake(helper);
    helper.Send(MakeHeadersMessage(std::vector<CBlockHeader>{*block}));
    Settle(helper);
    Wait(4s);
    AwaitPayload(helper, NetMsgType::GETDATA);
    announce(helper);
    Settle(helper);
    EXPECT_THAT(HeightsInFlight(1), IsEmpty());
}

TEST_F(ConnectedPeersTest, OfTooManyOutboundPeersTheLeastUsefulGoes)
{
    options.m_max_automatic_connections = 1;
    ASSERT_TRUE(connman.Start(chain.scheduler, options));
    std::list<RemotePeer> remotes;
    for (const uint32_t host : {INADDR_LOOPBACK, INADDR_LOOPBACK + 1}) {
        CompleteHandshake(remotes.emplace_back(ConnectFromNode(host)));
    }
    ASSERT_EQ(connman.ExtraFullOutboundCount(), 1);
    // Peer 0 now has an announcement at 5 s and peer 1 still has none, which makes peer 1 the
    // least useful.
    manager->SetLastBlockAnnouncement(0, 5s);

    const CapturedLog log;
    // A peer must have been connected for more than 30 s before it may be evicted. At exactly 30 s
    // it is chosen but kept, and one second later it goes.
    Wait(30s);
    manager->CheckForStaleTipAndEvictPeers();
    EXPECT_THAT(log.Text(), HasSubstr("keeping outbound peer=1 chosen for eviction"));
    Wait(1s);
    manager->CheckForStaleTipAndEvictPeers();
    EXPECT_THAT(log.Text(), HasSubstr("disconnecting extra outbound peer=1 (last block announcement received "
                                      "at time 0)"));
    EXPECT_TRUE(remotes.back().AwaitClose());
    Settle(remotes.front());
}

TEST_F(ConnectedPeersTest, AStandingTipLetsAnotherPeerBeTried)
{
    options.m_use_addrman_outgoing = true;
    ASSERT_TRUE(connman.Start(chain.scheduler, options));
    // The manager hears of new blocks through this queue, so it is drained before the clock moves
    // on.
    chain.signals.SyncWithValidationInterfaceQueue();
    manager->CheckForStaleTipAndEvictPeers();
    EXPECT_FALSE(connman.GetTryNewOutboundPeer());
    // One second more than three block intervals of ten minutes, after which a tip counts as
    // stale.
    Wait(30min + 1s);
    manager->CheckForStaleTipAndEvictPeers();
    EXPECT_TRUE(connman.GetTryNewOutboundPeer());
    chain.Mine();
    chain.signals.SyncWithValidationInterfaceQueue();
    // The tip is checked at most every ten minutes, so the next check must be due. The new block
    // is then 601 s old, well below the 1,800 s limit, and the wish for another peer is withdrawn.
    Wait(10min + 1s);
    manager->CheckForStaleTipAndEvictPeers();
    EXPECT_FALSE(connman.GetTryNewOutboundPeer());
}
