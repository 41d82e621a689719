/*
 * Follows transactions through the download manager, from announcement to request, receipt and the
 * verdict of validation. The tests play both the network and the validation: they announce ids in
 * the name of peers, ask what to request at a chosen time, and report acceptance or rejection
 * themselves. Since the time is an argument, delays are checked to the microsecond without
 * waiting. What the manager remembers is read from the result of AddTxAnnouncement.
 */
#include "net/relay/transaction_downloads.h"
#include "test/unit/mempool/mempool_fixture.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ostream>
#include <tuple>

using std::chrono::microseconds;
using std::chrono::seconds;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr NodeId STRANGER = 99; // never connected, so that its announcements change nothing

class TransactionDownloadsTest : public MempoolTest
{
protected:
    static constexpr microseconds START{seconds{NOW}};

    // By default a peer is preferred, has no relay permission and goes by witness ids, so its
    // first requests by witness id aren't delayed.
    void Connect(NodeId peer, TxDownloadConnectionInfo info = {true, false, true})
    {
        downloads.ConnectedPeer(peer, info);
    }
    // AddTxAnnouncement returns true if the id needn't be fetched, for instance because it was
    // confirmed or rejected before.
    bool IsKnown(const GenTxid& id) { return downloads.AddTxAnnouncement(STRANGER, id, START); }
    bool IsKnown(const uint256& txid) { return IsKnown(GenTxid::Txid(txid)); }

    // Reports a failed validation. Pass false for first_time if the transaction was validated
    // before, like an orphan that is tried again.
    RejectedTxOutcome Reject(const TransactionRef& tx, TxValidationResult reason, NodeId peer = 1,
                             bool first_time = true)
    {
        TxValidationState state;
        state.Invalid(reason);
        return downloads.MempoolRejectedTx(tx, state, peer, first_time);
    }
    // Without a witness both hashes of a transaction are equal, and a test couldn't tell which of
    // them is remembered.
    static TransactionRef WithWitness(const TransactionRef& tx)
    {
        CMutableTransaction changed{*tx};
        changed.vin[0].scriptWitness.stack = {{1}};
        return MakeTransactionRef(changed);
    }
    static uint256 Hash(uint32_t number)
    {
        uint256 hash;
        std::memcpy(hash.data(), &number, sizeof(number));
        return hash;
    }

    // Has to be declared before downloads, whose initializer uses it.
    FastRandomGenerator random{/*deterministic=*/true};
    TxDownloadManager downloads{{*mempool, random, /*m_max_orphan_txs=*/100, true}};
};

TEST_F(TransactionDownloadsTest, SomePeersAndIdsHaveToWait)
{
    // The delays add up, two seconds each: for a peer that isn't preferred, for a txid while there
    // are peers that go by witness ids, and for 100 requests in flight without relay permission.
    // The last case has all three, 2 + 2 + 2 = 6. The first has 100 in flight but the permission,
    // and the second stays one below, so both are asked at once.
    const struct {
        TxDownloadConnectionInfo info;
        bool by_txid;
        int in_flight;
        seconds delay;
    } cases[]{{{true, true, true}, false, 100, seconds{0}},
              {{true, false, true}, false, 99, seconds{0}},
              {{false, true, true}, false, 0, seconds{2}},
              {{false, false, false}, true, 0, seconds{4}},
              {{false, false, true}, true, 100, seconds{6}}};
    Connect(1'000); // goes by witness ids
    NodeId peer = 0;
    uint32_t count = 0;
    for (const auto& test : cases) {
        Connect(++peer, test.info);
        for (int i = 0; i < test.in_flight; ++i) {
            downloads.AddTxAnnouncement(peer, GenTxid::Wtxid(Hash(++count)), START);
        }
        // Late enough for the announcements above, which were made with nothing in flight and by
        // witness id. Fetching them here is what puts them in flight before the id under test is
        // announced.
        const microseconds now{START + seconds{2}};
        ASSERT_EQ(downloads.GetRequestsToSend(peer, now).size(), test.in_flight);

        const uint256 hash{Hash(++count)};
        const GenTxid id{test.by_txid ? GenTxid::Txid(hash) : GenTxid::Wtxid(hash)};
        downloads.AddTxAnnouncement(peer, id, now);
        if (test.delay > seconds{0}) {
            EXPECT_THAT(downloads.GetRequestsToSend(peer, now + test.delay - microseconds{1}), IsEmpty());
        }
        EXPECT_THAT(downloads.GetRequestsToSend(peer, now + test.delay), ElementsAre(id)) << peer;
    }
}

TEST_F(TransactionDownloadsTest, WhoLeavesARequestUnansweredIsAskedAfterOthers)
{
    microseconds now{START};
    uint32_t count = 0;
    // Checks both sides of the due time: nothing a microsecond early, exactly this id on time. It
    // moves now forward, so each call starts where the last one ended, and it leaves the id in
    // flight.
    const auto is_asked_after = [&](NodeId peer, const uint256& wtxid, seconds delay) {
        const GenTxid id{GenTxid::Wtxid(wtxid)};
        downloads.AddTxAnnouncement(peer, id, now);
        const bool is_early = !downloads.GetRequestsToSend(peer, now + delay - microseconds{1}).empty();
        now += delay;
        return !is_early && downloads.GetRequestsToSend(peer, now) == std::vector{id};
    };
    NodeId silent = 0;
    // A request to a preferred peer holds for 60 seconds before another peer is asked, one to any
    // other peer for 10.
    for (const auto& [is_preferred, delay, patience] :
         {std::tuple{true, seconds{0}, seconds{60}}, {false, seconds{2}, seconds{10}}}) {
        Connect(++silent, {is_preferred, false, true});
        const uint256 withheld{Hash(++count)};
        EXPECT_TRUE(is_asked_after(silent, withheld, delay));
        const NodeId other = silent + 100;
        Connect(other);
        // The other peer is preferred and would be asked at once, were the hash not still
        // requested from the silent one. It gets its turn in the moment that request expires.
        EXPECT_TRUE(is_asked_after(other, withheld, patience));

        // Until it sends what it is asked for.
        const TransactionRef tx{Make()};
        // A transaction nobody requested doesn't redeem the peer: its next request still comes ten
        // seconds later than usual, after 0 + 10 or 2 + 10.
        EXPECT_TRUE(downloads.ReceivedTx(silent, Make()).first);
        EXPECT_TRUE(is_asked_after(silent, tx->GetWitnessHash(), delay + seconds{10}));
        EXPECT_TRUE(downloads.ReceivedTx(silent, tx).first);
        EXPECT_TRUE(is_asked_after(silent, Hash(++count), delay));
    }
}

TEST_F(TransactionDownloadsTest, AnnouncementsAreLimitedWithoutPermission)
{
    Connect(1);
    Connect(2, {true, /*m_relay_permissions=*/true, true});
    // Makes 5'001 announcements for each peer, one more than peer 1 may have. The ids of the two
    // don't overlap, as peers that share a hash would compete for it.
    for (uint32_t i = 0; i <= 5'000; ++i) {
        // The result doesn't reveal that the last announcement was dropped, only the count of
        // requests below does.
        EXPECT_FALSE(downloads.AddTxAnnouncement(1, GenTxid::Wtxid(Hash(i)), START));
        downloads.AddTxAnnouncement(2, GenTxid::Wtxid(Hash(10'000 + i)), START);
    }
    const auto count_requests = [&](NodeId peer) {
        size_t count = 0;
        // What a call returns is in flight afterwards and not returned again, so the loop ends
        // once nothing is left.
        while (const size_t at_once = downloads.GetRequestsToSend(peer, START).size()) {
            EXPECT_LE(at_once, 1'000u);
            count += at_once;
        }
        return count;
    };
    EXPECT_EQ(count_requests(1), 5'000u);
    EXPECT_EQ(count_requests(2), 5'001u);
    downloads.DisconnectedPeer(1);
    downloads.DisconnectedPeer(2);
    downloads.CheckIsEmpty();
}

TEST_F(TransactionDownloadsTest, ConfirmedTransactionsAreNotFetched)
{
    Connect(1);
    const TransactionRef tx{WithWitness(Make())};
    downloads.AddTxAnnouncement(1, GenTxid::Wtxid(tx->GetWitnessHash()), START);
    CBlock block;
    block.vtx = {tx};
    // The announcement named the witness hash only, but the block makes both hashes known and
    // withdraws the pending announcement.
    downloads.BlockConnected(block);
    EXPECT_THAT(downloads.GetRequestsToSend(1, START), IsEmpty());
    downloads.CheckIsEmptyForPeer(1);
    EXPECT_TRUE(IsKnown(tx->GetHash()) && IsKnown(tx->GetWitnessHash()));
    // Transactions of a disconnected block may be needed again, so confirmed ones are no longer
    // held to be known.
    downloads.BlockDisconnected();
    EXPECT_FALSE(IsKnown(tx->GetHash()) || IsKnown(tx->GetWitnessHash()));
}

TEST_F(TransactionDownloadsTest, TheReasonOfARejectionDecidesWhatIsRemembered)
{
    using enum TxValidationResult;
    // The txid may be remembered only if no other witness could help, as with nonstandard inputs.
    // Otherwise a bad witness would keep out the good version with the same txid. A missing
    // witness says nothing about the complete transaction, so neither hash is remembered.
    const struct {
        TxValidationResult reason;
        bool knows_txid;
        bool knows_wtxid;
        bool is_kept_for_blocks;
    } cases[]{{TX_INPUTS_NOT_STANDARD, true, true, true},
              {TX_WITNESS_MISSING, false, false, false},
              {TX_RECONSIDERABLE, false, true, true},
              {TX_CONSENSUS, false, true, true}};
    for (const auto& test : cases) {
        const TransactionRef tx{WithWitness(Make())};
        const RejectedTxOutcome outcome{Reject(tx, test.reason)};
        EXPECT_EQ(outcome.m_add_extra_compact_tx, test.is_kept_for_blocks);
        EXPECT_FALSE(Reject(tx, test.reason, 1, /*first_time=*/false).m_add_extra_compact_tx);
        EXPECT_EQ(IsKnown(tx->GetHash()), test.knows_txid) << int(test.reason);
        EXPECT_EQ(IsKnown(tx->GetWitnessHash()), test.knows_wtxid) << int(test.reason);
        // The first part of the result tells whether to validate, which a remembered witness hash
        // spares.
        EXPECT_EQ(downloads.ReceivedTx(1, tx).first, !test.knows_wtxid);
    }
}

TEST_F(TransactionDownloadsTest, OrphansWaitWhileTheirParentsAreFetchedFromAllAnnouncers)
{
    Connect(1);
    Connect(2);
    const TransactionRef parent{Make()};
    const TransactionRef known_parent{Make()};
    Add(known_parent);
    const TransactionRef child{Make({.inputs = {OutputOf(parent), OutputOf(known_parent)}})};
    const GenTxid child_id{GenTxid::Wtxid(child->GetWitnessHash())};
    for (const NodeId peer : {1, 2}) downloads.AddTxAnnouncement(peer, child_id, START);

    // Peer 2 never sent the child, but its announcement is on record, so it becomes an announcer
    // of the orphan too. The parent in the mempool isn't missing and doesn't show up among the
    // parents to fetch.
    const RejectedTxOutcome outcome{Reject(child, TxValidationResult::TX_INPUTS_MISSING)};
    EXPECT_TRUE(outcome.m_add_extra_compact_tx);
    EXPECT_THAT(outcome.m_unique_parents, ElementsAre(parent->GetHash()));
    ASSERT_EQ(downloads.ListOrphans().size(), 1);
    EXPECT_THAT(downloads.ListOrphans()[0].announcers, ElementsAre(1, 2));
    // Whoever announces it later is a candidate as well.
    Connect(3);
    EXPECT_TRUE(downloads.AddTxAnnouncement(3, child_id, START));
    EXPECT_THAT(downloads.ListOrphans()[0].announcers, ElementsAre(1, 2, 3));

    const GenTxid parent_id{GenTxid::Txid(parent->GetHash())};
    int asked = 0;
    // An input names its parent by txid, and requests by txid wait two seconds here. So there is
    // nothing after one second, and after two a single peer is asked although all three are
    // candidates.
    for (const NodeId peer : {1, 2, 3}) {
        EXPECT_THAT(downloads.GetRequestsToSend(peer, START + seconds{1}), IsEmpty());
    }
    for (const NodeId peer : {1, 2, 3}) {
        for (const GenTxid& id : downloads.GetRequestsToSend(peer, START + seconds{2})) {
            EXPECT_EQ(id, parent_id);
            ++asked;
        }
    }
    EXPECT_EQ(asked, 1);

    EXPECT_TRUE(downloads.ReceivedTx(1, parent).first);
    downloads.MempoolAcceptedTx(parent);
    TransactionRef taken;
    // Accepting the parent gives the child to the work set of one of its announcers. Which one
    // isn't fixed, so all are tried.
    for (const NodeId peer : {1, 2, 3}) {
        if (downloads.HasPendingWork(peer)) taken = downloads.TakeFromWorkSet(peer);
    }
    EXPECT_EQ(taken, child);
    // Too early after all: nothing changes.
    Reject(child, TxValidationResult::TX_INPUTS_MISSING, 1, /*first_time=*/false);
    EXPECT_EQ(downloads.ListOrphans().size(), 1);
    downloads.MempoolAcceptedTx(child);
    EXPECT_THAT(downloads.ListOrphans(), IsEmpty());
}

TEST_F(TransactionDownloadsTest, NobodyHasThousandsOfParentsLookedUpByAnnouncingTheirChild)
{
    Connect(1);
    Connect(2);
    // With 20 missing parents an orphan still takes on another announcer, with 21 it doesn't. The
    // announcement is answered with true in both rounds, as the orphan itself is known.
    for (const uint32_t input_count : {20, 21}) {
        CMutableTransaction child{*Make()};
        child.vin.resize(input_count);
        // Keeps the parents of the rounds apart: 2'000 to 2'019, then 2'100 to 2'120.
        for (uint32_t i = 0; i < input_count; ++i) child.vin[i].prevout = {Hash(100 * input_count + i), 0};
        const TransactionRef tx{MakeTransactionRef(child)};
        Reject(tx, TxValidationResult::TX_INPUTS_MISSING);
        EXPECT_TRUE(downloads.AddTxAnnouncement(2, GenTxid::Wtxid(tx->GetWitnessHash()), START));
        ASSERT_EQ(downloads.ListOrphans().size(), 1);
        EXPECT_EQ(downloads.ListOrphans()[0].announcers.contains(2), input_count == 20);
        // Removes the orphan, so that the next round finds its own at index 0.
        downloads.MempoolAcceptedTx(tx);
    }
}

TEST_F(TransactionDownloadsTest, AChildMayPayForOneParentOnly)
{
    Connect(1);
    Connect(2);
    const TransactionRef parent{Make()};
    const TransactionRef other_parent{Make()};
    Reject(parent, TxValidationResult::TX_RECONSIDERABLE);
    Reject(other_parent, TxValidationResult::TX_RECONSIDERABLE);

    const TransactionRef child_of_both{Make({.inputs = {OutputOf(parent), OutputOf(other_parent)}})};
    // A child of two parents that were both rejected as reconsiderable is rejected itself instead
    // of waiting as an orphan, so there is nothing to fetch for it.
    EXPECT_THAT(Reject(child_of_both, TxValidationResult::TX_INPUTS_MISSING).m_unique_parents, IsEmpty());
    EXPECT_TRUE(IsKnown(child_of_both->GetHash()));
    EXPECT_THAT(downloads.ListOrphans(), IsEmpty());

    const TransactionRef child{Make({.inputs = {OutputOf(parent)}})};
    EXPECT_THAT(Reject(child, TxValidationResult::TX_INPUTS_MISSING).m_unique_parents,
                ElementsAre(parent->GetHash()));
    // Only the peer that announced the child is trusted with the pair.
    EXPECT_FALSE(downloads.ReceivedTx(2, parent).second.has_value());
    // The parent failed alone and isn't validated alone again. Together with its waiting child it
    // comes back as a package, parent first, with the sender of each.
    const auto [should_validate, package] = downloads.ReceivedTx(1, parent);
    EXPECT_FALSE(should_validate);
    ASSERT_TRUE(package.has_value());
    EXPECT_THAT(package->m_txns, ElementsAre(parent, child));
    EXPECT_THAT(package->m_senders, ElementsAre(1, 1));

    // The failed pair is remembered, so the same parent doesn't bring it up again until the tip
    // changes.
    downloads.MempoolRejectedPackage(package->m_txns);
    EXPECT_FALSE(downloads.ReceivedTx(1, parent).second.has_value());
    // The next block may have changed the fees.
    downloads.ActiveTipChange();
    EXPECT_TRUE(downloads.ReceivedTx(1, parent).first);
    // Here the rejection itself finds the waiting child and offers the package, without the parent
    // being received another time.
    EXPECT_TRUE(Reject(parent, TxValidationResult::TX_RECONSIDERABLE).m_package.has_value());
}
