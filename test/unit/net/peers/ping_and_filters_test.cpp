/*
 * Checks how the node measures pings, when it leaves peers that do not answer them, and which
 * filter messages it accepts. Time is mocked, so delays pass through Wait alone and ping times
 * come out exact. Say makes the node take a message at once, while Pass gives it a turn to send,
 * in which pings go out and overdue or punished peers are disconnected.
 */
#include "filters/bloom_filter.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

class PingTest : public PeerManagerTest
{
protected:
    // A connected peer that has not answered its first ping, and the nonce.
    std::pair<TestPeer&, uint64_t> ConnectAndPing()
    {
        // Goes through the handshake by hand, because TestPeer::Connect would answer the first
        // ping.
        TestPeer& peer = AddPeer({});
        peer.Introduce({});
        peer.Say(NetMsgType::VERACK);
        peer.Pass();
        uint64_t nonce = 0;
        *peer.HeardPayload(NetMsgType::PING) >> nonce;
        EXPECT_NE(nonce, 0u);
        return {peer, nonce};
    }
    bool IsWaiting(TestPeer& peer)
    {
        // While the clock stands still an open ping has waited 0us, so a second must pass before
        // it shows. Calls therefore move the time for the rest of the test.
        Wait(1s);
        return StatsOf(peer).ping_wait > 0us;
    }
};

class FilterTest : public PeerManagerTest
{
protected:
    // Without NODE_BLOOM the node leaves whoever sends a filter message, and no limit would be
    // reached.
    const TestPeer::Settings with_filters{.offered_services = NODE_NETWORK | NODE_BLOOM};

    // Whether the peer is punished for the message.
    template <typename... Fields>
    bool IsPunished(TestPeer& peer, std::string_view type, const Fields&... fields)
    {
        peer.Say(type, fields...);
        // Punishment takes effect in the next Pass; a peer gone already was left for some other
        // reason.
        EXPECT_FALSE(peer.IsDisconnected());
        peer.Pass();
        return peer.IsDisconnected();
    }
    bool IsFilterPunished(size_t bytes, uint32_t hash_functions)
    {
        return IsPunished(ConnectPeer(with_filters, {}), NetMsgType::FILTERLOAD,
                          std::vector<unsigned char>(bytes), hash_functions, uint32_t{0}, uint8_t{0});
    }
};

} // namespace

TEST_F(PingTest, OnlyTheRightPongEndsAPing)
{
    const CapturedLog log;
    const auto [peer, nonce] = ConnectAndPing();
    peer.Say(NetMsgType::PONG, nonce + 1);
    EXPECT_TRUE(IsWaiting(peer));
    peer.Say(NetMsgType::PONG, nonce);
    EXPECT_FALSE(IsWaiting(peer));
    // The one second comes from the first IsWaiting, between the ping and its pong.
    EXPECT_EQ(peer.Node().m_last_ping_time.load(), 1s);
    // No ping is open now, so even the right nonce is unsolicited.
    peer.Say(NetMsgType::PONG, nonce);
    EXPECT_THAT(log.Text(), HasSubstr("Nonce mismatch, "));
    EXPECT_THAT(log.Text(), HasSubstr("Unsolicited pong without ping, 0 expected, "));
}

TEST_F(PingTest, BrokenPongsEndAPingToo)
{
    const CapturedLog log;
    const auto [short_peer, short_nonce] = ConnectAndPing();
    // One byte short of the 8-byte nonce.
    short_peer.Say(NetMsgType::PONG, std::array<unsigned char, 7>{});
    EXPECT_FALSE(IsWaiting(short_peer));
    EXPECT_THAT(log.Text(), HasSubstr(tinyformat::formatString(
                                "pong peer=%d: Short payload, %x expected, 0 received, 7 bytes",
                                short_peer.Node().m_id, short_nonce)));
    const auto [zero_peer, zero_nonce] = ConnectAndPing();
    zero_peer.Say(NetMsgType::PONG, uint64_t{0});
    EXPECT_FALSE(IsWaiting(zero_peer));
}

TEST_F(PingTest, PingsComeEveryTwoMinutesOrOnDemandAndMustBeAnswered)
{
    const auto [peer, nonce] = ConnectAndPing();
    peer.Say(NetMsgType::PONG, nonce);
    const auto pings_after = [&](std::chrono::seconds time) {
        Wait(time);
        peer.Pass();
        return peer.HeardTypesAmong({"ping"}).size();
    };
    EXPECT_EQ(pings_after(120s), 0u);
    EXPECT_EQ(pings_after(1s), 1u);
    // While a ping is open no further one falls due, however long it takes.
    EXPECT_EQ(pings_after(600s), 0u);
    // A ping on demand goes out even so, and the waiting starts anew: 1'200s later the ping before
    // it is 1'800s old, yet the peer is kept for one second more.
    manager->QueuePingsToAll();
    EXPECT_EQ(pings_after(0s), 1u);
    EXPECT_EQ(pings_after(1'200s), 0u);
    EXPECT_FALSE(peer.IsDisconnected());
    EXPECT_EQ(pings_after(1s), 0u);
    EXPECT_TRUE(peer.IsDisconnected());
}

TEST_F(PingTest, WhoSendsOrFetchesBlocksMayAnswerLater)
{
    const auto block = chain.Mine();
    for (const bool peer_sends : {true, false}) {
        const auto [peer, nonce] = ConnectAndPing();
        Wait(1'000s);
        if (peer_sends) {
            peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *block));
        } else {
            peer.Say(NetMsgType::GETDATA, std::vector<CInv>{{MSG_WITNESS_BLOCK, block->GetHash()}});
        }
        // The 1'200s count from the block message, not from the ping, which is 2'200s old when the
        // peer is still kept.
        EXPECT_TRUE(IsLeftAfter(peer, 1'200s)) << peer_sends;
    }
}

TEST_F(PingTest, OldPeersAreNotAnswered)
{
    for (const auto& [version, answers] : {std::pair{60'000, 0u}, {60'001, 1u}}) {
        TestPeer& peer = ConnectPeer({}, {.version = version});
        peer.Say(NetMsgType::PING, uint64_t{5});
        EXPECT_EQ(peer.HeardTypes().size(), answers) << version;
    }
}

TEST_F(FilterTest, LimitsAreKept)
{
    // Both limits are inclusive: 36'000 bytes with 50 functions pass, one more of either does not.
    EXPECT_FALSE(IsFilterPunished(36'000, 50));
    EXPECT_TRUE(IsFilterPunished(36'001, 50));
    EXPECT_TRUE(IsFilterPunished(36'000, 51));

    TestPeer& peer = ConnectPeer(with_filters, {});
    // FILTERADD needs a loaded filter, or the 520 bytes would be punished too.
    peer.Say(NetMsgType::FILTERLOAD, BloomFilter{10, 0.001, 0, BloomFilter::UPDATE_NONE});
    EXPECT_FALSE(IsPunished(peer, NetMsgType::FILTERADD, std::vector<unsigned char>(520)));
    EXPECT_TRUE(IsPunished(peer, NetMsgType::FILTERADD, std::vector<unsigned char>(521)));
    // Nothing can be added to no filter.
    EXPECT_TRUE(
        IsPunished(ConnectPeer(with_filters, {}), NetMsgType::FILTERADD, std::vector<unsigned char>(1)));
}

TEST_F(FilterTest, WhoWasNotOfferedFiltersIsLeftForUsingThem)
{
    for (const std::string_view type :
         {NetMsgType::FILTERLOAD, NetMsgType::FILTERADD, NetMsgType::FILTERCLEAR}) {
        TestPeer& peer = ConnectPeer();
        // The fields are left out, as the type alone ends the connection, and without a Pass.
        peer.Say(type);
        EXPECT_TRUE(peer.IsDisconnected()) << type;
    }
}

TEST_F(FilterTest, FeeFiltersMustBeAmounts)
{
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::FEEFILTER, int64_t{5'000});
    // A refused amount leaves the last good one in place. The second value is one above the
    // highest that is accepted.
    for (const int64_t refused : {int64_t{-1}, int64_t{23'100'000'000'000'001}}) {
        peer.Say(NetMsgType::FEEFILTER, refused);
        EXPECT_EQ(StatsOf(peer).fee_filter_received, 5'000);
    }
    peer.Say(NetMsgType::FEEFILTER, int64_t{23'100'000'000'000'000});
    EXPECT_EQ(StatsOf(peer).fee_filter_received, 23'100'000'000'000'000);
}
