/*
 * Walks the same marks twice without resetting them: a new guard makes them all unvisited again.
 */
#include "mempool/traversal_epoch.h"

#include <gtest/gtest.h>

namespace {

TEST(TraversalEpoch, EachWalkVisitsEveryElementOnce)
{
    TraversalEpoch epoch;
    TraversalMark marks[2];
    for (int walk = 0; walk < 2; ++walk) {
        const EpochGuardScope scope{epoch};
        for (TraversalMark& mark : marks) {
            EXPECT_FALSE(epoch.Visited(mark));
            EXPECT_TRUE(epoch.Visited(mark));
        }
        // A second guard on a guarded epoch aborts.
        EXPECT_DEATH(EpochGuardScope{epoch}, "!m_epoch\\.m_guarded");
    }
    // Outside a guard, asking about a mark aborts too.
    EXPECT_DEATH(epoch.Visited(marks[0]), "m_guarded");
}

} // namespace
