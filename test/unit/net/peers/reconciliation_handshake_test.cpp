/*
 * Checks when the node offers transaction reconciliation in the handshake, and when it leaves a
 * peer for sending sendtxrcncl.
 */
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class ReconciliationHandshakeTest : public PeerManagerTest
{
protected:
    ReconciliationHandshakeTest() : PeerManagerTest{{.reconcile_txs = true, .deterministic_rng = true}} {}

    // Stops before the verack, while sendtxrcncl may still come.
    TestPeer& AddIntroduced()
    {
        TestPeer& peer = AddPeer({});
        peer.Introduce({});
        return peer;
    }
    static bool IsAccepted(TestPeer& peer, uint32_t version = 1)
    {
        peer.Say(NetMsgType::SENDTXRCNCL, version, uint64_t{2});
        return !peer.IsDisconnected();
    }
};

} // namespace

TEST_F(ReconciliationHandshakeTest, IsOfferedToThoseWhoRelayTransactions)
{
    EXPECT_THAT(AddIntroduced().HeardTypes(),
                ElementsAre("version", "wtxidrelay", "sendaddrv2", "sendtxrcncl", "verack"));
    TestPeer& silent = AddPeer({});
    silent.Introduce({.relays_txs = false});
    EXPECT_THAT(silent.HeardTypes(), ElementsAre("version", "wtxidrelay", "sendaddrv2", "verack"));
    // Was not offered reconciliation, so asking for it ends the connection.
    EXPECT_FALSE(IsAccepted(silent));
}

TEST_F(ReconciliationHandshakeTest, IsTakenOnceAndBeforeTheEndOfTheHandshake)
{
    TestPeer& peer = AddIntroduced();
    EXPECT_TRUE(IsAccepted(peer));
    // A second one on the same connection is one too many.
    EXPECT_FALSE(IsAccepted(peer));
    EXPECT_FALSE(IsAccepted(AddIntroduced(), /*version=*/0));
    TestPeer& late = AddIntroduced();
    // After the verack, the same message that was accepted above ends the connection.
    late.Say(NetMsgType::VERACK);
    EXPECT_FALSE(IsAccepted(late));
}
