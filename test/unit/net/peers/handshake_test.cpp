/*
 * Checks the exchange of version and verack messages: what the node sends to which protocol
 * version, in what order, and what it does with messages that come too early, twice or malformed.
 * AddPeer gives a peer that has not spoken yet and Introduce sends its version, while ConnectPeer
 * is for tests that start behind the handshake. HeardTypes takes the node's messages out, so each
 * check covers only what came since the one before.
 */
#include "test/unit/net/captured_log.h"
#include "test/unit/net/peers/test_peer.h"
#include "util/hex.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

using HandshakeTest = PeerManagerTest;

TEST_F(HandshakeTest, PeersHearOnlyWhatTheirVersionKnows)
{
    struct Case {
        int32_t version;
        std::vector<std::string> answers;
        bool is_refused;
    };
    // The versions stand on both sides of a change: 70'012 still gets the alert and 70'013 does
    // not, and wtxidrelay and sendaddrv2 start between 70'015 and 70'016. A refused peer does not
    // even get our version.
    const Case cases[]{
        {31'799, {}, true},
        {70'012, {"version", "verack", "alert"}, false},
        {70'013, {"version", "verack"}, false},
        {70'015, {"version", "verack"}, false},
        {70'016, {"version", "wtxidrelay", "sendaddrv2", "verack"}, false},
        {70'018, {"version", "wtxidrelay", "sendaddrv2", "verack"}, false},
    };
    for (const Case& expected : cases) {
        TestPeer& peer = AddPeer({});
        peer.Introduce({.version = expected.version});
        EXPECT_EQ(peer.HeardTypes(), expected.answers) << expected.version;
        EXPECT_EQ(peer.IsDisconnected(), expected.is_refused) << expected.version;
    }
}

TEST_F(HandshakeTest, TheFinalAlertHasItsLengthAndText)
{
    TestPeer& peer = AddPeer({});
    peer.Introduce({.version = 70'012});
    std::optional<DataStream> alert = peer.HeardPayload("alert");
    ASSERT_TRUE(alert);
    EXPECT_EQ(alert->size(), 168u);
    // Only the beginning is compared; the rest is covered by the length alone.
    EXPECT_THAT(BytesToHex(*alert),
                testing::StartsWith("60010000000000000000000000ffffff7f00000000ffffff7ffeffff7f"
                                    "01ffffff7f00000000ffffff7f00ffffff7f002f555247454e54"));
}

TEST_F(HandshakeTest, AVersionMessageMayEndBehindTheAddress)
{
    TestPeer& peer = AddPeer({});
    const CService nobody;
    // The fields behind this address are left out and take defaults: the peer relays transactions,
    // and its height is -1. The time of -5 counts as 0, so the clock offset is 0 - now and not -5
    // - now.
    peer.Say(NetMsgType::VERSION, int32_t{70'012}, uint64_t{1}, int64_t{-5}, uint64_t{0},
             WithParams(ADDR_ENCODING_V1, nobody));
    EXPECT_EQ(peer.Node().m_version, 70'012);
    EXPECT_TRUE(peer.Node().m_relays_txs);
    EXPECT_EQ(StatsOf(peer).starting_height, -1);
    EXPECT_EQ(StatsOf(peer).clock_offset.count(), -GetMockableTimeSeconds());
}

TEST_F(HandshakeTest, MessagesOutOfTurnChangeNothing)
{
    const CapturedLog log;
    TestPeer& peer = AddPeer({});
    // This ping comes before the version and the next one before the verack, so neither gets a
    // pong. The second version message is ignored too, and the height stays 5 instead of becoming
    // 6.
    peer.Say(NetMsgType::PING, uint64_t{1});
    peer.Introduce({.start_height = 5});
    peer.Introduce({.start_height = 6});
    peer.Say(NetMsgType::PING, uint64_t{1});
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("version", "wtxidrelay", "sendaddrv2", "verack"));
    EXPECT_EQ(StatsOf(peer).starting_height, 5);
    peer.Say(NetMsgType::VERACK);
    // Drops what the node sends once the handshake is over, so that the check below sees only
    // answers to the last two messages.
    peer.Heard();
    peer.Say(NetMsgType::VERACK);
    peer.Say("nonsense");
    EXPECT_THAT(peer.HeardTypes(), IsEmpty());
    EXPECT_FALSE(peer.IsDisconnected());
    for (const char* line :
         {"non-version message before version handshake. Message \"ping\" from peer=",
          "redundant version message from peer=", "Unsupported message \"ping\" prior to verack from peer=",
          "ignoring redundant verack message from peer=", "Unknown command \"nonsense\" from peer="}) {
        EXPECT_THAT(log.Text(), HasSubstr(line));
    }
}

TEST_F(HandshakeTest, FeaturesAreAgreedOnBeforeTheEndOfTheHandshake)
{
    for (const std::string_view type : {NetMsgType::WTXIDRELAY, NetMsgType::SENDADDRV2}) {
        TestPeer& peer = AddPeer({});
        peer.Introduce({});
        peer.Say(type);
        EXPECT_FALSE(peer.IsDisconnected());
        peer.Say(NetMsgType::VERACK);
        peer.Say(type);
        EXPECT_TRUE(peer.IsDisconnected()) << type;
    }
}

TEST_F(HandshakeTest, OutboundPeersHearOfUsFirstAndMustOfferServices)
{
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    TestPeer& peer = AddPeer(outbound);
    // The peer speaks before we have sent our version, so its message waits in the queue. The two
    // passes send our version just once, and only then does Process get to the waiting message and
    // answer it.
    peer.Introduce({});
    EXPECT_THAT(peer.HeardTypes(), IsEmpty());
    peer.Pass();
    peer.Pass();
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("version"));
    while (peer.Process()) continue;
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("wtxidrelay", "sendaddrv2", "verack", "getaddr"));

    TestPeer& useless = AddPeer(outbound);
    useless.Pass();
    // NODE_WITNESS is missing, and for an outbound peer that is reason enough to leave.
    useless.Introduce({.services = NODE_NETWORK});
    EXPECT_TRUE(useless.IsDisconnected());
}

TEST_F(HandshakeTest, AMalformedMessageIsDroppedAndThePeerStays)
{
    const CapturedLog log;
    TestPeer& peer = ConnectPeer();
    // The byte promises five items, but none follow, so reading the first one throws. The ping
    // below shows that the peer's later messages are still handled.
    peer.Say(NetMsgType::INV, uint8_t{5});
    EXPECT_FALSE(peer.IsDisconnected());
    EXPECT_THAT(log.Text(),
                HasSubstr("ProcessMessages(inv, 1 bytes): Exception 'DataStream::read(): end of data"));
    peer.Say(NetMsgType::PING, uint64_t{9});
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("pong"));
}
