/*
 * Checks which addresses a peer is told, when, and how many it may send itself. Addresses go
 * through Queue, and TakeQueue hands them out once their time has come, without those the peer
 * already knows. Time is passed in as an argument and the random generator is deterministic, so no
 * test has to wait.
 */
#include "net/relay/address_relay.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

class AddressRelayTest : public testing::Test
{
protected:
    AddressRelayTest() { relay.Start(); }

    static CAddress AddressNumber(uint32_t number)
    {
        return {CService{in_addr{htonl(0x08000000 + number)}, 8'333}, NODE_NETWORK};
    }

    static constexpr std::chrono::seconds START{1'700'000'000};

    FastRandomGenerator random{/*deterministic=*/true};
    AddressRelay relay{START};
};

TEST_F(AddressRelayTest, ThePeerHearsOfAnAddressOnce)
{
    relay.Queue(AddressNumber(1), random);
    relay.Queue(AddressNumber(1), random);
    relay.Queue(AddressNumber(2), random);
    // Address 2 is already queued when the peer turns out to know it, and must still be held back.
    relay.NoteKnown(AddressNumber(2));
    EXPECT_THAT(relay.TakeQueue(START, random), ElementsAre(AddressNumber(1)));

    relay.Queue(AddressNumber(1), random);
    relay.Queue(AddressNumber(3), random);
    EXPECT_THAT(relay.TakeQueue(START, random), IsEmpty()); // too early
    // Address 3 stayed in the queue through the early call; address 1 was dropped because the peer
    // had been told.
    EXPECT_THAT(relay.TakeQueue(START + 1h, random), ElementsAre(AddressNumber(3)));

    EXPECT_TRUE(relay.IsTimeToAnnounceUs(START, random));
    EXPECT_FALSE(relay.IsTimeToAnnounceUs(START, random));
    EXPECT_TRUE(relay.IsTimeToAnnounceUs(START + 1000h, random));
    relay.Queue(AddressNumber(1), random);
    // After the second announcement address 1 goes out again, although the peer had it before.
    EXPECT_THAT(relay.TakeQueue(START + 1000h, random), ElementsAre(AddressNumber(1)));
}

TEST_F(AddressRelayTest, AFullQueueGrowsNoFurther)
{
    // One more than there is room for. The last must still get in, at the cost of another.
    for (uint32_t i = 0; i <= AddressRelay::MAX_QUEUED; ++i) relay.Queue(AddressNumber(i), random);
    const auto taken = relay.TakeQueue(START, random);
    EXPECT_EQ(taken.size(), AddressRelay::MAX_QUEUED);
    EXPECT_THAT(taken, testing::Contains(AddressNumber(AddressRelay::MAX_QUEUED)));
}

TEST_F(AddressRelayTest, TheAllowanceGrowsByOneInTenSeconds)
{
    const auto use_all = [&] {
        int count = 0;
        while (relay.UseAllowance()) ++count;
        return count;
    };
    EXPECT_EQ(use_all(), 1);
    relay.RefillAllowance(START + 55s);
    // 55 seconds are worth 5.5; only whole ones can be used.
    EXPECT_EQ(use_all(), 5);
    relay.RefillAllowance(START + 1000h);
    // 1000 hours would be worth 360,000, but refilling stops at 1,000.
    EXPECT_EQ(use_all(), 1'000);
    relay.RaiseAllowance(1'500);
    relay.RefillAllowance(START + 2000h);
    // A raised allowance may exceed that limit. Refilling then neither adds to it nor cuts it
    // back.
    EXPECT_EQ(use_all(), 1'500);
}
