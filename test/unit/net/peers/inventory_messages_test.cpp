/*
 * Checks what the node does with lists of inventory items: how long they may be, how their
 * handling is spread over several calls, and which requests follow from them. Queue with single
 * Process calls shows the work piece by piece, where Say is enough for short messages. Transaction
 * requests and some disconnections wait for a sending pass, so Pass comes before those checks.
 */
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

uint256 HashOf(unsigned char byte)
{
    uint256 hash;
    // One byte tells these hashes apart; none belongs to a block or transaction that the node has.
    hash.data()[0] = byte;
    return hash;
}

} // namespace

using InventoryMessagesTest = PeerManagerTest;

TEST_F(InventoryMessagesTest, ListsMayHaveFiftyThousandItems)
{
    // Items of this type lead to no lookups or requests, so only the length of the list decides:
    // 50,000 are accepted, one more ends the connection.
    constexpr uint32_t UNKNOWN_TYPE = 9;
    for (const std::string_view type : {NetMsgType::INV, NetMsgType::GETDATA}) {
        TestPeer& peer = ConnectPeer();
        std::vector<CInv> items(50'000, {UNKNOWN_TYPE, {}});
        peer.Queue(type, items);
        peer.Process();
        peer.Pass();
        EXPECT_FALSE(peer.IsDisconnected()) << type;

        TestPeer& greedy = ConnectPeer();
        items.emplace_back();
        greedy.Queue(type, items);
        greedy.Process();
        greedy.Pass();
        EXPECT_TRUE(greedy.IsDisconnected()) << type;
    }
}

TEST_F(InventoryMessagesTest, LongListsLeaveTimeForOtherPeers)
{
    TestPeer& peer = ConnectPeer();
    Wait(121s); // the first request for headers is no longer waited for
    std::vector<CInv> items(49'999, {MSG_WTX, HashOf(1)});
    // The block stands last, so its getheaders shows when the end of the list is reached. It is
    // not there after the first call, and the pong must come after it, as a peer's messages are
    // handled in order.
    items.emplace_back(MSG_BLOCK, HashOf(2));
    peer.Queue(NetMsgType::INV, items);
    peer.Queue(NetMsgType::PING, uint64_t{1});
    EXPECT_TRUE(peer.Process());
    EXPECT_THAT(peer.HeardTypes(), IsEmpty());
    while (peer.Process()) continue;
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("getheaders", "pong"));

    // Only unknown transactions remain, and each must be reported as not found. The first call
    // answers just a part, and both parts together give 49,999.
    items.pop_back();
    peer.Queue(NetMsgType::GETDATA, items);
    EXPECT_TRUE(peer.Process());
    const size_t answered = peer.HeardItems(NetMsgType::NOTFOUND).size();
    EXPECT_LT(answered, items.size());
    while (peer.Process()) continue;
    EXPECT_EQ(answered + peer.HeardItems(NetMsgType::NOTFOUND).size(), items.size());
}

TEST_F(InventoryMessagesTest, TransactionsGoByTheIdThatWasAgreedOn)
{
    const std::vector<CInv> items{{MSG_TX, HashOf(1)}, {MSG_WTX, HashOf(2)}};
    TestPeer& new_peer = ConnectPeer();
    new_peer.Say(NetMsgType::INV, items);
    // Leaves time for the delay that a transaction request may have. Each peer has announced both
    // kinds of id, but only the kind agreed on in its handshake is followed up.
    Wait(10s);
    new_peer.Pass();
    EXPECT_THAT(new_peer.HeardItems(NetMsgType::GETDATA), ElementsAre(CInv{MSG_WTX, HashOf(2)}));

    TestPeer& old_peer = AddPeer({});
    old_peer.Connect({}, /*wtxid_relay=*/false);
    old_peer.Say(NetMsgType::INV, items);
    Wait(10s);
    old_peer.Pass();
    EXPECT_THAT(old_peer.HeardItems(NetMsgType::GETDATA), ElementsAre(CInv{MSG_WITNESS_TX, HashOf(1)}));
}

TEST_F(InventoryMessagesTest, PeersThatRelayOnlyBlocksMayNotAnnounceTransactions)
{
    TestPeer& peer = ConnectPeer({.type = ConnectionType::BLOCK_RELAY_ONLY}, {});
    peer.Say(NetMsgType::INV, std::vector<CInv>{{MSG_WTX, HashOf(1)}});
    EXPECT_TRUE(peer.IsDisconnected());
}

TEST_F(InventoryMessagesTest, AnUnknownBlockMakesUsAskForHeadersOnce)
{
    TestPeer& peer = ConnectPeer();
    Wait(121s); // the first request for headers is no longer waited for
    // Two unknown blocks in one message lead to a single request. While that is unanswered, a
    // further block brings no other.
    peer.Say(NetMsgType::INV, std::vector<CInv>{{MSG_BLOCK, HashOf(1)}, {MSG_BLOCK, HashOf(2)}});
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("getheaders"));
    peer.Say(NetMsgType::INV, std::vector<CInv>{{MSG_BLOCK, HashOf(3)}});
    EXPECT_THAT(peer.HeardTypes(), IsEmpty());
}

TEST_F(InventoryMessagesTest, TheMempoolIsShownWithBloomFiltersOrByPermission)
{
    struct Case {
        TestPeer::Settings settings;
        bool is_left;
    };
    // Only the connection is checked, not whether the mempool is shown: NoBan, for one, is enough
    // to stay connected.
    const Case cases[]{
        {{}, true},
        {{.permissions = NetPermissionFlags::NoBan}, false},
        {{.permissions = NetPermissionFlags::Mempool}, false},
        {{.permissions = NetPermissionFlags::BloomFilter}, false},
        {{.offered_services = NODE_BLOOM}, false},
    };
    for (const Case& expected : cases) {
        TestPeer& peer = ConnectPeer(expected.settings, {});
        peer.Say(NetMsgType::MEMPOOL);
        EXPECT_EQ(peer.IsDisconnected(), expected.is_left) << &expected - cases;
    }
}
