/*
 * Checks that both ends derive the same keys from their salts in either order, and that a peer
 * registers once, after it was pre-registered.
 */
#include "net/relay/reconciliation.h"

#include <gtest/gtest.h>

#include <utility>

TEST(ReconciliationTest, BothSidesComputeTheSameSalt)
{
    for (const auto& [salt, other_salt] : {std::pair{1, 2}, std::pair{2, 1}}) {
        const TxReconciliationState state{CombineReconciliationSalts(salt, other_salt)};
        EXPECT_EQ(state.m_k0, 0x5a63d27439e052a4);
        EXPECT_EQ(state.m_k1, 0xc8daf59f8d6921b9);
    }
}

TEST(ReconciliationTest, PeersRegisterOnceAndOnlyAfterAnOffer)
{
    TxReconciliationTracker tracker{1};
    EXPECT_EQ(tracker.RegisterPeer(7, true, 1, 5), RegisterResult::NOT_FOUND);

    tracker.PreRegisterPeer(7);
    // The violation doesn't use up the offer: the same peer still succeeds with 7 afterwards.
    EXPECT_EQ(tracker.RegisterPeer(7, true, 0, 5), RegisterResult::PROTOCOL_VIOLATION);
    EXPECT_FALSE(tracker.IsPeerRegistered(7));
    EXPECT_EQ(tracker.RegisterPeer(7, true, 7, 5), RegisterResult::SUCCESS);
    EXPECT_TRUE(tracker.IsPeerRegistered(7));
    EXPECT_EQ(tracker.RegisterPeer(7, true, 1, 5), RegisterResult::ALREADY_REGISTERED);

    // Forgetting takes the offer along with the registration, so another PreRegisterPeer would
    // have to come first.
    tracker.ForgetPeer(7);
    EXPECT_FALSE(tracker.IsPeerRegistered(7));
    EXPECT_EQ(tracker.RegisterPeer(7, true, 1, 5), RegisterResult::NOT_FOUND);
}
