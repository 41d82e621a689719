/*
 * Checks how the tracker picks the peer to ask among those that announced a transaction. The tests
 * use small integers as times and run the tracker's own consistency checks along the way.
 * Selecting only proposes: a request is in force once MarkRequested follows, and from then on the
 * hash isn't proposed to others until the request ends, for instance by expiry or disconnection.
 * The last test mixes all these events at random.
 */
#include "crypto/sha256.h"
#include "net/relay/transaction_requests.h"
#include "system/fast_random.h"

#include <gtest/gtest.h>

#include <array>
#include <map>

using std::chrono::microseconds;

namespace {

GenTxid Tx(unsigned char number)
{
    uint256 hash;
    hash.data()[0] = number;
    return GenTxid::Wtxid(hash);
}

using Requests = std::vector<GenTxid>;
using Expired = std::vector<std::pair<NodeId, GenTxid>>;

} // namespace

class TransactionRequestsTest : public testing::Test
{
protected:
    void Announce(NodeId peer, const GenTxid& tx, bool preferred = false, int time = 0)
    {
        tracker.RecordAnnouncement(peer, tx, preferred, microseconds{time});
    }
    // The consistency check must get the same time as the selection, since which announcements are
    // due depends on it.
    Requests Select(NodeId peer, int now, Expired* expired = nullptr)
    {
        Requests requests{tracker.SelectRequestable(peer, microseconds{now}, expired)};
        tracker.SanityCheck();
        tracker.CheckTimeConsistency(microseconds{now});
        return requests;
    }
    // The expiry is a point in time, not a duration.
    void Request(NodeId peer, const GenTxid& tx, int expiry)
    {
        tracker.MarkRequested(peer, tx.GetHash(), microseconds{expiry});
        tracker.SanityCheck();
    }

    TxRequestTracker tracker{/*deterministic=*/true};
};

TEST_F(TransactionRequestsTest, OnePeerIsAskedAtATimeAndPreferredOnesFirst)
{
    Announce(1, Tx(1));
    Announce(2, Tx(1), /*preferred=*/true, /*time=*/5);
    // At 4 the announcement of the preferred peer isn't due, so peer 1 is proposed. At 5 it is,
    // and peer 2 takes over, because peer 1 was never marked as requested.
    EXPECT_EQ(Select(2, 4), Requests{});
    EXPECT_EQ(Select(1, 4), Requests{Tx(1)});
    EXPECT_EQ(Select(1, 5), Requests{});
    EXPECT_EQ(Select(2, 5), Requests{Tx(1)});

    Request(2, Tx(1), 100);
    EXPECT_EQ(Select(1, 99), Requests{});
    Expired expired;
    // A request is over at its expiry, not after it: at 99 it still holds, at 100 it is reported
    // and peer 1 gets its turn.
    EXPECT_EQ(Select(1, 100, &expired), Requests{Tx(1)});
    EXPECT_EQ(expired, (Expired{{2, Tx(1)}}));

    // What a peer failed to deliver it can't announce again.
    Announce(2, Tx(1), /*preferred=*/true);
    EXPECT_EQ(Select(2, 101), Requests{});
    // The failed announcement stays on record while peer 1 is still a candidate, and so it blocks
    // the new one. It counts for the peer, but no longer as pending.
    EXPECT_EQ(tracker.Count(2), 1);
    EXPECT_EQ(tracker.CountPending(2), 0);
}

TEST_F(TransactionRequestsTest, RequestsComeInTheOrderOfAnnouncement)
{
    for (const unsigned char number : {3, 1, 2}) Announce(1, Tx(number));
    // A repeated announcement is ignored, so the transaction keeps its first place.
    Announce(1, Tx(3));
    EXPECT_EQ(Select(1, 0), (Requests{Tx(3), Tx(1), Tx(2)}));
}

TEST_F(TransactionRequestsTest, AHashIsForgottenWithItsLastHope)
{
    Announce(1, Tx(1));
    Announce(2, Tx(1));
    // Peer 1 is done with this hash without ever being asked. Its entry remains as long as peer 2
    // may still deliver, which is why the size stays 2.
    tracker.MarkResponded(1, Tx(1).GetHash());
    EXPECT_EQ(tracker.Size(), 2);
    EXPECT_EQ(Select(2, 0), Requests{Tx(1)});
    Request(2, Tx(1), 10);
    Expired expired;
    // The expiry removes the last candidate, and the finished entries of both peers go together.
    EXPECT_EQ(Select(1, 10, &expired), Requests{});
    EXPECT_EQ(expired.size(), 1);
    EXPECT_EQ(tracker.Size(), 0);
}

TEST_F(TransactionRequestsTest, AnotherRequestTakesThePlaceOfTheFirst)
{
    Announce(1, Tx(1));
    Announce(2, Tx(1), false, /*time=*/1'000);
    EXPECT_EQ(Select(1, 0), Requests{Tx(1)});
    // A request is accepted for a peer that wasn't selected and whose announcement isn't due until
    // 1'000.
    Request(2, Tx(1), 50);
    EXPECT_EQ(Select(1, 1), Requests{});
    // This ends the request to peer 2 and uses up its announcement, so peer 2 is missing from the
    // candidates below.
    Request(1, Tx(1), 60);
    EXPECT_EQ(tracker.CountRequested(1), 1);
    EXPECT_EQ(tracker.CountRequested(2), 0);

    // The list is appended to, so the 9 stays in front.
    std::vector<NodeId> candidates{9};
    tracker.ListCandidatePeers(Tx(1).GetHash(), candidates);
    EXPECT_EQ(candidates, (std::vector<NodeId>{9, 1}));
}

TEST_F(TransactionRequestsTest, AClockThatGoesBackDelaysAgain)
{
    Announce(1, Tx(1), /*preferred=*/true, /*time=*/10);
    Announce(2, Tx(1), false, /*time=*/5);
    EXPECT_EQ(Select(1, 10), Requests{Tx(1)});
    // Back at 7 the announcement due at 10 has to wait again, though it was selected before, and
    // peer 2, due at 5, takes its place.
    EXPECT_EQ(Select(1, 7), Requests{});
    EXPECT_EQ(Select(2, 7), Requests{Tx(1)});
}

TEST_F(TransactionRequestsTest, ADisconnectedPeerHandsItsRequestsOn)
{
    Announce(1, Tx(1));
    Announce(2, Tx(1));
    Announce(1, Tx(2));
    Select(1, 0);
    Request(1, Tx(1), 1'000);
    // Tx(2) had no other announcer and vanishes. Tx(1) passes to peer 2 at once, long before the
    // request would expire at 1'000.
    tracker.DisconnectedPeer(1);
    EXPECT_EQ(tracker.Count(1), 0);
    EXPECT_EQ(tracker.Size(), 1);
    EXPECT_EQ(Select(2, 1), Requests{Tx(1)});
}

// Random events among few peers and hashes: the tracker never contradicts itself, and asks one peer at most.
TEST_F(TransactionRequestsTest, StaysConsistentWhateverHappens)
{
    FastRandomGenerator random{/*deterministic=*/true};
    int now = 1'000;
    for (int step = 0; step < 20'000; ++step) {
        const NodeId peer = static_cast<NodeId>(random.UniformBelow(6));
        const GenTxid tx{Tx(random.UniformBelow(8))};
        const int later = now + static_cast<int>(random.UniformBelow(20));
        switch (random.UniformBelow(16)) {
        case 0: tracker.ForgetHash(tx.GetHash()); break;
        case 1: tracker.DisconnectedPeer(peer); break;
        case 2:
        case 3: tracker.MarkResponded(peer, tx.GetHash()); break;
        case 4:
        case 5: Request(peer, tx, later + 1); break;
        // The clock may also go back, by up to 9.
        case 6: now -= random.UniformBelow(10); break;
        case 7:
        case 8:
        case 9: {
            now = later;
            std::map<uint256, int> asked;
            // Nothing is marked as requested between these selections, so the tracker alone has to
            // ensure that no hash is proposed to two peers.
            for (NodeId any = 0; any < 6; ++any) {
                for (const GenTxid& selected : Select(any, now)) ++asked[selected.GetHash()];
            }
            for (const auto& [hash, count] : asked) ASSERT_EQ(count, 1);
            break;
        }
        // Takes 6 of the 16 values, so that announcements keep up with the events that remove
        // them. The times run from 10 before now to 9 after it, which mixes due and delayed ones.
        default: Announce(peer, tx, random.RandBool(), later - 10);
        }
        tracker.SanityCheck();
    }
}
