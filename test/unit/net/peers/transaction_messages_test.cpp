/*
 * Checks what the node does with transactions from peers: keeping orphans and fetching their
 * parents, taking a parent with the child that pays for it, asking one announcer after another,
 * and leaving peers that misbehave or never deliver. Say has the node judge a message at once,
 * while its requests and its punishments come with Pass. The clock is mocked, so request delays
 * and time limits run through Wait alone.
 */
#include "test/unit/net/peers/test_peer.h"

#include "net/relay/orphans.h"
#include "script/p2qr_scripts.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

using TransactionMessagesTest = PeerManagerWithCoinsTest;

TEST_F(TransactionMessagesTest, AnOrphanWaitsForItsParentWhichIsFetched)
{
    const TransactionRef parent = MakeTransactionRef(RegtestChain::Spend(*coins[0], 10'000));
    const TransactionRef child = MakeTransactionRef(RegtestChain::Spend(*parent, 10'000));
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::TX, WithParams(WITH_WITNESS, *child));
    EXPECT_EQ(manager->ListOrphans().size(), 1u);
    EXPECT_FALSE(IsPending(*child));

    Wait(5s);
    peer.Pass();
    // An input names its parent by txid, so the request does so too, not by witness hash.
    EXPECT_THAT(peer.HeardItems(NetMsgType::GETDATA), ElementsAre(CInv{MSG_WITNESS_TX, parent->GetHash()}));
    peer.Say(NetMsgType::TX, WithParams(WITH_WITNESS, *parent));
    EXPECT_TRUE(IsPending(*parent));
    // Taken within the same Say, which goes on while Process has work: the accepted parent frees
    // the orphan.
    EXPECT_TRUE(IsPending(*child));
    EXPECT_THAT(manager->ListOrphans(), IsEmpty());
}

TEST_F(TransactionMessagesTest, AChildPaysForItsParent)
{
    const auto spend = [](const CTransaction& funding, CAmount fee) {
        CMutableTransaction tx = RegtestChain::Spend(funding, fee);
        tx.version = 3; // others must pay for themselves
        return MakeTransactionRef(tx);
    };
    const TransactionRef parent = spend(*coins[0], 0);
    const TransactionRef child = spend(*parent, 100'000);
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::TX, WithParams(WITH_WITNESS, *parent));
    EXPECT_FALSE(IsPending(*parent));
    // Its parent is not in the mempool. When the parent comes again, both are weighed together and
    // the child's 100'000 pays for the two.
    peer.Say(NetMsgType::TX, WithParams(WITH_WITNESS, *child));
    peer.Say(NetMsgType::TX, WithParams(WITH_WITNESS, *parent));
    EXPECT_TRUE(IsPending(*parent));
    EXPECT_TRUE(IsPending(*child));
}

TEST_F(TransactionMessagesTest, AnInvalidTransactionIsPunishedAndAnUnwelcomeOneEndsTheConnection)
{
    CMutableTransaction invalid = RegtestChain::Spend(*coins[0], 10'000);
    invalid.vout[0].nValue = -1;
    TestPeer& liar = ConnectPeer();
    liar.Say(NetMsgType::TX, WithParams(WITH_WITNESS, CTransaction{invalid}));
    // Punishment waits for this turn, whereas the block relay peer below is left within Say.
    liar.Pass();
    EXPECT_TRUE(liar.IsDisconnected());

    const CTransaction valid{RegtestChain::Spend(*coins[0], 10'000)};
    TestPeer& block_relay = ConnectPeer({.type = ConnectionType::BLOCK_RELAY_ONLY}, {});
    block_relay.Say(NetMsgType::TX, WithParams(WITH_WITNESS, valid));
    EXPECT_TRUE(block_relay.IsDisconnected());
    EXPECT_FALSE(IsPending(valid));
}

TEST_F(TransactionMessagesTest, WhoSpendsALockedCoinTooEarlyMayMerelyBeABlockAhead)
{
    CMutableTransaction funding = RegtestChain::Spend(*coins[0], 10'000);
    // The fixture has mined 12 + 99 = 111 blocks, so a lock of 1'000 still holds.
    funding.vout[0].scriptPubKey = GetScriptForP2QRTimeLock({}, {.lock_value = 1'000});
    const CTransaction locked{funding};
    const CTransaction spend{RegtestChain::Spend(locked, 10'000)};
    TestPeer& peer = ConnectPeer();
    // In this order the spend finds its coin in the mempool and fails at the lock, instead of
    // waiting as an orphan.
    for (const CTransaction& tx : {locked, spend}) peer.Say(NetMsgType::TX, WithParams(WITH_WITNESS, tx));
    peer.Pass();
    EXPECT_TRUE(IsPending(locked));
    EXPECT_FALSE(IsPending(spend));
    EXPECT_FALSE(peer.IsDisconnected());
}

TEST_F(TransactionMessagesTest, WhatOnePeerLacksIsAskedOfTheNext)
{
    const CTransaction tx{RegtestChain::Spend(*coins[0], 10'000)};
    const std::vector<CInv> items{{MSG_WTX, tx.GetWitnessHash()}};
    TestPeer& first = ConnectPeer();
    TestPeer& second = ConnectPeer();
    for (TestPeer* const peer : {&first, &second}) peer->Say(NetMsgType::INV, items);
    Wait(10s);
    const auto ask_all = [&] {
        first.Pass();
        second.Pass();
        return std::pair{first.HeardItems(NetMsgType::GETDATA).size(),
                         second.HeardItems(NetMsgType::GETDATA).size()};
    };
    const auto asked = ask_all();
    ASSERT_EQ(asked.first + asked.second, 1u);
    (asked.first == 1 ? first : second).Say(NetMsgType::NOTFOUND, items);
    // The clock has not moved, so it is the NOTFOUND that hands the request on: (1, 0) becomes (0,
    // 1).
    EXPECT_EQ(ask_all(), std::pair(asked.second, asked.first));
}

// With such peers alone, our own payments would reach nobody.
TEST_F(TransactionMessagesTest, WhoNeverSendsWhatItAnnouncesIsLeft)
{
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    TestPeer& honest = ConnectPeer(outbound, {});
    TestPeer& silent = ConnectPeer(outbound, {});
    const CTransaction tx{RegtestChain::Spend(*coins[0], 10'000)};
    for (unsigned char minute = 0; minute < 22; ++minute) {
        ASSERT_FALSE(silent.IsDisconnected());
        // The first byte changes with the minute and the last with the peer, so no other peer
        // could be asked for the same id.
        uint256 id;
        for (TestPeer* const peer : {&honest, &silent}) {
            *id.data() = minute;
            *(id.end() - 1) = peer == &honest;
            peer->Say(NetMsgType::INV, std::vector<CInv>{{MSG_WTX, id}});
            peer->Pass();
        }
        // The same transaction each time, and not the one announced, is enough for honest to keep
        // its place.
        honest.Say(NetMsgType::TX, WithParams(WITH_WITNESS, tx));
        Wait(60s);
    }
    // The last check in the loop covers the passes up to minute 20; after this one, at minute 22,
    // the silent peer must be gone.
    silent.Pass();
    EXPECT_TRUE(silent.IsDisconnected());
    EXPECT_FALSE(honest.IsDisconnected());
}

// A stranger would otherwise end all connections that we have opened, at the same moment.
TEST_F(TransactionMessagesTest, WhoIsAskedForWhatNobodyHasKeepsItsPlace)
{
    TestPeer& stranger = ConnectPeer();
    TestPeer& honest = ConnectPeer({.type = ConnectionType::OUTBOUND_FULL_RELAY}, {});
    CMutableTransaction orphan = RegtestChain::Spend(*coins[0], 10'000);
    // Goes on to minute 23, past the 22 at which the silent peer above is gone. The new parent
    // hash makes each orphan a new one.
    for (unsigned char minute = 0; minute < 23; ++minute) {
        *orphan.vin[0].prevout.hash.data() = minute;
        const CTransaction tx{orphan};
        stranger.Say(NetMsgType::TX, WithParams(WITH_WITNESS, tx));
        // The orphan is known by now, so announcing it makes honest a source for the missing
        // parent.
        honest.Say(NetMsgType::INV, std::vector<CInv>{{MSG_WTX, tx.GetWitnessHash()}});
        Wait(60s);
        honest.Pass();
        ASSERT_FALSE(honest.IsDisconnected());
        const std::vector<CInv> parents = honest.HeardItems(NetMsgType::GETDATA);
        ASSERT_EQ(parents.size(), 1U);
        honest.Say(NetMsgType::NOTFOUND, parents);
    }
}
