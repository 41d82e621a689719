/*
 * Tests how a node takes in, limits and passes on the addresses that peers tell it. Test peers say
 * messages to the peer manager, and the tests then look at the counters, the address manager or
 * what another peer heard. Time is mocked, so Wait moves the clock that refills allowances and
 * fires the timers for sending.
 */
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class AddressMessagesTest : public PeerManagerTest
{
protected:
    static CAddress AddressNumber(uint32_t number, std::chrono::seconds age = 1h)
    {
        // 8.0.0.0 and up, in network order.
        return {CService{in_addr{htonl(0x08000000 + number * 0x10001)}, 8'333}, NODE_NETWORK,
                std::chrono::seconds{GetMockableTimeSeconds()} - age};
    }
    static void Tell(TestPeer& peer, size_t count)
    {
        std::vector<CAddress> addresses;
        for (size_t i = 0; i < count; ++i) addresses.push_back(AddressNumber(i));
        peer.Say(NetMsgType::ADDRV2, WithParams(ADDRESS_V2_NETWORK, addresses));
    }
};

} // namespace

TEST_F(AddressMessagesTest, APeerMayTellOneAddressInTenSeconds)
{
    TestPeer& peer = ConnectPeer();
    // 90 seconds earn 9 addresses at one in ten seconds. With the one at the start that makes 10,
    // so half of the 20 are dropped.
    Wait(90s);
    Tell(peer, 20);
    EXPECT_EQ(StatsOf(peer).addrs_processed, 10u); // one was free
    EXPECT_EQ(StatsOf(peer).addrs_rate_limited, 10u);

    TestPeer& trusted = ConnectPeer({.permissions = NetPermissionFlags::Addr}, {});
    Tell(trusted, 20);
    EXPECT_EQ(StatsOf(trusted).addrs_processed, 20u);

    // We asked this one.
    TestPeer& outbound = ConnectPeer({.type = ConnectionType::OUTBOUND_FULL_RELAY}, {});
    Tell(outbound, 1'000);
    EXPECT_EQ(StatsOf(outbound).addrs_processed, 1'000u);
}

TEST_F(AddressMessagesTest, AListThatIsTooLongIsPunishedAndForgotten)
{
    TestPeer& peer = ConnectPeer({.permissions = NetPermissionFlags::Addr}, {});
    // One more than the 1,000 a message may carry, so none of its addresses is kept, not even the
    // first thousand.
    Tell(peer, 1'001);
    peer.Pass();
    EXPECT_TRUE(peer.IsDisconnected());
    EXPECT_EQ(addrman.Size(), 0u);
}

TEST_F(AddressMessagesTest, UnlikelyTimesBecomeFiveDaysAgo)
{
    TestPeer& peer = ConnectPeer();
    const std::chrono::seconds now{GetMockableTimeSeconds()};
    // An age equal to the present time makes the stamp zero, the start of the epoch. It is
    // replaced by five days ago, and two more hours are taken off because the address comes from
    // another peer.
    peer.Say(NetMsgType::ADDR, WithParams(ADDRESS_V1_NETWORK, std::vector<CAddress>{AddressNumber(1, now)}));
    const auto entries = addrman.GetEntries(/*from_tried=*/false);
    ASSERT_EQ(entries.size(), 1u);
    constexpr std::chrono::seconds HEARSAY{2h};
    EXPECT_EQ(entries[0].first.nLastSeen, now - 5 * 24h - HEARSAY);
}

TEST_F(AddressMessagesTest, BannedAddressesAreNotKept)
{
    bans.Ban(AddressNumber(1));
    TestPeer& peer = ConnectPeer({.permissions = NetPermissionFlags::Addr}, {});
    Tell(peer, 3);
    EXPECT_EQ(addrman.Size(), 2u);
}

TEST_F(AddressMessagesTest, AddressesAreToldOnceAndToInboundPeers)
{
    for (int i = 0; i < 200; ++i) addrman.Add({AddressNumber(i)}, AddressNumber(i));
    // The address manager may turn some of the 200 away when they collide, so the expected share
    // is taken from its real size.
    const size_t known = addrman.Size();
    TestPeer& peer = ConnectPeer();
    // Asks for addresses, lets enough time pass for the sending timer and counts what came. No
    // message counts as 0.
    const auto told = [](TestPeer& to) {
        to.Say(NetMsgType::GETADDR);
        Wait(600s);
        to.Pass();
        std::optional<DataStream> payload = to.HeardPayload(NetMsgType::ADDR);
        return payload ? ReadCompactSize(*payload) : 0;
    };
    EXPECT_EQ(told(peer), known * 23 / 100);
    EXPECT_EQ(told(peer), 0u);
    EXPECT_EQ(told(ConnectPeer({.type = ConnectionType::OUTBOUND_FULL_RELAY}, {})), 0u);
}

TEST_F(AddressMessagesTest, FreshAddressesArePassedOn)
{
    TestPeer& listener = ConnectPeer();
    listener.Say(NetMsgType::GETADDR); // it takes part in the exchange now
    TestPeer& teller = ConnectPeer();
    // The two ages lie on either side of ten minutes, the limit for passing an address on. The
    // older comes first, so that nothing has been sent yet when the fresh one arrives.
    for (const auto& [age, is_passed_on] : {std::pair{11min, false}, {9min, true}}) {
        Wait(10s);
        teller.Say(NetMsgType::ADDR,
                   WithParams(ADDRESS_V1_NETWORK, std::vector<CAddress>{AddressNumber(7, age)}));
        Wait(600s);
        listener.Pass();
        EXPECT_EQ(listener.HeardPayload(NetMsgType::ADDR).has_value(), is_passed_on);
    }
}
