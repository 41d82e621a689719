// Transactions that peers send, or do not have.
#include "net/peers/peer_manager_impl.h"

#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/connections/peer_connection.h"
#include "net/relay/transaction_downloads.h"
#include "system/fast_random.h"
#include "system/scheduler.h"
#include "util/checks.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"
#include "validation/transaction_acceptance.h"

#include <ranges>

namespace {

using namespace std::chrono_literals;

// No peer was ever asked for more transactions at a time.
constexpr size_t MAX_NOTFOUND_ITEMS = 5'016;
// Blocks may be barred for a while. Who announces them and never has one only takes a place.
constexpr std::chrono::minutes MAX_REFUSAL_TIME{10};

constexpr std::chrono::milliseconds BROADCAST_INTERVAL = 10min;
// In milliseconds so that the random extra is drawn in milliseconds too: count() gives 300,000
// here, where minutes would give 5 and only whole-minute steps.
constexpr std::chrono::milliseconds BROADCAST_INTERVAL_SPREAD = 5min;

} // namespace

void PeerManagerImpl::HandleTx(CNode& node, Peer& peer, DataStream& payload)
{
    if (RejectsIncomingTxs(node)) {
        node.Disconnect("transaction sent in violation of protocol");
        return;
    }
    // Without a current chain nothing can be said about it.
    if (m_chainman.IsInitialBlockDownload()) return;

    TransactionRef tx;
    payload >> WithParams(WITH_WITNESS, tx);
    MarkTxKnown(peer, peer.m_wtxid_announce ? tx->GetWitnessHash() : tx->GetHash());

    // Keep this order, cs_main before the download lock. Both are still held when EvaluatePackage
    // runs, which insists on cs_main and passes its results on to the tracker.
    const UniqueLock main_lock{cs_main};
    const UniqueLock download_lock{m_tx_download_lock};
    const auto [should_validate, package] = m_tx_download->ReceivedTx(peer.m_id, tx);
    if (!should_validate) {
        if (node.HasPermission(NetPermissionFlags::ForceRelay)) RelayAgain(peer.m_id, *tx);
        if (package) EvaluatePackage(*package);
        return;
    }

    const MempoolAcceptResult result = m_chainman.SubmitTransaction(tx);
    if (result.m_result_type == MempoolAcceptResult::ResultType::ACCEPTED) {
        ProcessValidTx(peer.m_id, tx, result.m_replaced_txs);
        node.m_last_tx_time = SteadySecondsNow();
        node.m_brought_news = true;
    } else if (result.m_tx_state.IsInvalid()) {
        const std::optional<PackageToValidate> next =
            ProcessInvalidTx(peer.m_id, tx, result.m_tx_state, /*first_time_failure=*/true);
        if (next) EvaluatePackage(*next);
    }
}

void PeerManagerImpl::RelayAgain(NodeId peer_id, const CTransaction& tx)
{
    const std::string txid = tx.GetHash().ToString();
    const std::string wtxid = tx.GetWitnessHash().ToString();
    if (!m_mempool.exists(GenTxid::Txid(tx.GetHash()))) {
        LOG_INFO("Not relaying non-mempool transaction %s (wtxid=%s) from forcerelay peer=%d\n", txid, wtxid,
                 peer_id);
        return;
    }
    LOG_INFO("Force relaying tx %s (wtxid=%s) from peer=%d\n", txid, wtxid, peer_id);
    AnnounceTransaction(tx.GetHash(), tx.GetWitnessHash());
}

void PeerManagerImpl::EvaluatePackage(const PackageToValidate& package)
{
    // ProcessPackage works on the active chainstate, so the caller must already hold cs_main, as
    // HandleTx does.
    FATAL_CHECK(cs_main.IsHeld());
    const PackageMempoolAcceptResult result =
        ProcessPackage(m_chainman.GetActiveChainstate(), m_mempool, package.m_txns, /*test_accept=*/false,
                       /*client_max_feerate=*/std::nullopt);
    LOG_DEBUG(LogCategory::TXPACKAGES, "package evaluation for %s: %s\n", package.ToString(),
              result.m_state.IsValid() ? "package accepted" : "package rejected");
    HandlePackageOutcome(package, result);
}

void PeerManagerImpl::HandleNotFound(CNode& node, Peer& peer, DataStream& payload)
{
    std::vector<CInv> items;
    payload >> items;
    // An oversized list is emptied, so it neither counts as a refusal nor reports any transaction.
    if (items.size() > MAX_NOTFOUND_ITEMS) items.clear();
    std::vector<uint256> tx_hashes;
    bool refuses_block = false;
    for (const CInv& item : items) {
        if (item.IsGenTxMsg()) {
            tx_hashes.push_back(item.hash);
        } else {
            // Whatever is not a transaction is taken as a refused block. cs_main is held for one
            // item at a time and is released before the download lock is taken below.
            const UniqueLock lock{cs_main};
            m_block_requests.NoteRefusal(item.hash, peer.m_id);
            // Zero means that no refusal is being timed, so a later one does not restart the
            // clock.
            if (peer.m_refuses_since == 0us) peer.m_refuses_since = SteadyNow();
            refuses_block = true;
        }
    }
    // The peer goes only when a new refusal arrives more than ten minutes after the noted start:
    // with the start at minute 0, one at minute 9 is tolerated and one at minute 11 ends the
    // connection.
    if (refuses_block && node.IsOutboundOrBlockRelay() &&
        SteadyNow() > peer.m_refuses_since + MAX_REFUSAL_TIME) {
        node.Disconnect("peer refuses all blocks");
        return;
    }
    const UniqueLock lock{m_tx_download_lock};
    m_tx_download->ReceivedNotFound(peer.m_id, tx_hashes);
}

void PeerManagerImpl::AnnounceTransaction(const uint256& txid, const uint256& wtxid)
{
    AnnouncementQueue::Place place;
    {
        // The entry pointer is good only under the mempool lock, so what the queues need is copied
        // into one shared place. The lock is released before any peer's inventory lock is taken.
        const UniqueLock lock{m_mempool.cs_mempool};
        const CTxMemPoolEntry* const entry = m_mempool.GetEntry(txid);
        if (!entry) return;
        place = std::make_shared<DepthAndScore>(*entry);
    }
    // Known inventory is kept by these names and not by the raw ids. MarkTxKnown has to use the
    // same mapping, or Contains would miss what it inserted.
    const uint256 txid_name = m_lost_transactions.NameOf(txid);
    const uint256 wtxid_name = m_lost_transactions.NameOf(wtxid);
    for (const PeerRef& peer : AllPeers()) {
        TxRelayState* tx_relay = TxRelayOf(*peer);
        if (!tx_relay) continue;
        const UniqueLock lock{tx_relay->m_inventory_lock};
        // Nothing is announced before the first round: the peer could ask for anything that is in it.
        if (tx_relay->m_next_inventory_time == 0us) continue;
        const uint256& name = peer->m_wtxid_announce ? wtxid_name : txid_name;
        if (!tx_relay->m_known_inventory.Contains(name)) tx_relay->m_inventory_queue.Add(place);
    }
}

void PeerManagerImpl::MarkTxKnown(const Peer& peer, const uint256& id) const
{
    TxRelayState* tx_relay = TxRelayOf(peer);
    if (!tx_relay) return;
    const UniqueLock lock{tx_relay->m_inventory_lock};
    tx_relay->m_known_inventory.Insert(m_lost_transactions.NameOf(id));
}

void PeerManagerImpl::NoteLostTransaction(const CTransaction& tx)
{
    m_lost_transactions.Note(tx.GetHash());
    // Without a witness both ids are equal, so one note covers them.
    if (tx.HasWitness()) m_lost_transactions.Note(tx.GetWitnessHash());
}

// ---- Verdicts of the mempool ----

void PeerManagerImpl::ProcessValidTx(NodeId peer_id, const TransactionRef& tx,
                                     const std::list<TransactionRef>& replaced)
{
    m_tx_download->MempoolAcceptedTx(tx);
    LOG_DEBUG(LogCategory::MEMPOOL,
              "AcceptToMemoryPool: peer=%d: accepted %s (wtxid=%s) (poolsz %u txn, %u kB)\n", peer_id,
              tx->GetHash().ToString(), tx->GetWitnessHash().ToString(), m_mempool.size(),
              m_mempool.DynamicMemoryUsage() / 1000);
    AnnounceTransaction(tx->GetHash(), tx->GetWitnessHash());
    // What was replaced is no longer in the mempool but is kept in the extra store, like some of
    // the rejected transactions below.
    for (const TransactionRef& old : replaced) m_extra_transactions.Add(old);
}

std::optional<PackageToValidate> PeerManagerImpl::ProcessInvalidTx(NodeId peer_id, const TransactionRef& tx,
                                                                   const TxValidationState& state,
                                                                   bool first_time_failure)
{
    LOG_DEBUG(LogCategory::MEMPOOLREJ, "%s (wtxid=%s) from peer=%d was not accepted: %s\n",
              tx->GetHash().ToString(), tx->GetWitnessHash().ToString(), peer_id, state.ToString());
    RejectedTxOutcome outcome = m_tx_download->MempoolRejectedTx(tx, state, peer_id, first_time_failure);
    if (outcome.m_add_extra_compact_tx) m_extra_transactions.Add(tx);
    // The sender may have gone in the meantime. Then only the peer's part is skipped, and the
    // package is still returned.
    if (const PeerRef peer = GetPeerRef(peer_id)) {
        // Whoever sends a child is taken to know its parents as well.
        for (const uint256& parent : outcome.m_unique_parents) MarkTxKnown(*peer, parent);
        // Only a breach of consensus is held against the peer. Failing for another reason, such as
        // a low fee, is not.
        if (state.GetResult() == TxValidationResult::TX_CONSENSUS) Misbehaving(*peer, "");
    }
    // A member is not moved implicitly on return, so without std::move the package would be
    // copied.
    return std::move(outcome.m_package);
}

void PeerManagerImpl::HandlePackageOutcome(const PackageToValidate& package,
                                           const PackageMempoolAcceptResult& result)
{
    if (result.m_state.IsInvalid()) m_tx_download->MempoolRejectedPackage(package.m_txns);
    // Senders are matched to transactions by index, so lists of different length cannot be used.
    if (package.m_txns.size() != package.m_senders.size()) return;
    // The child first: what becomes of it does not depend on what is remembered of its parent.
    for (size_t i = package.m_txns.size(); i-- > 0;) {
        // For a parent and a child i runs 1, 0; an empty package ends the loop at once.
        const TransactionRef& tx = package.m_txns[i];
        const auto found = result.m_tx_results.find(tx->GetWitnessHash());
        if (found == result.m_tx_results.end()) continue;
        const MempoolAcceptResult& tx_result = found->second;
        switch (tx_result.m_result_type) {
        case MempoolAcceptResult::ResultType::ACCEPTED:
            ProcessValidTx(package.m_senders[i], tx, tx_result.m_replaced_txs);
            break;
        case MempoolAcceptResult::ResultType::REJECTED:
        case MempoolAcceptResult::ResultType::OTHER_WITNESS_IN_MEMPOOL:
            // The package that may come back is ignored, so one evaluation never starts another
            // from here.
            ProcessInvalidTx(package.m_senders[i], tx, tx_result.m_tx_state, /*first_time_failure=*/false);
            break;
        case MempoolAcceptResult::ResultType::MEMPOOL_ENTRY: break;
        }
    }
}

// ---- Transactions that nobody has fetched yet ----

void PeerManagerImpl::ScheduleInitialBroadcast(CScheduler& scheduler)
{
    // Between 0 and 299,999 ms, so the next round comes after ten to just under fifteen minutes.
    const std::chrono::milliseconds extra{
        FastRandomGenerator{}.UniformBelow(BROADCAST_INTERVAL_SPREAD.count())};
    // The task refers to this object and to the scheduler without owning them, so both must
    // outlive it.
    scheduler.scheduleAt([this, &scheduler] { ReattemptInitialBroadcast(scheduler); },
                         std::chrono::steady_clock::now() + BROADCAST_INTERVAL + extra);
}

void PeerManagerImpl::ReattemptInitialBroadcast(CScheduler& scheduler)
{
    for (const uint256& txid : m_mempool.GetUnbroadcastTxs()) {
        // The transaction can leave the mempool between the two calls. Then its id is dropped from
        // the list instead of being tried again each round.
        if (const TransactionRef tx = m_mempool.get(txid)) {
            AnnounceTransaction(txid, tx->GetWitnessHash());
        } else {
            m_mempool.RemoveUnbroadcastTx(txid, /*unchecked=*/true);
        }
    }
    // Set up only after the work is done, so a round never overlaps the one it schedules, and each
    // draws a delay of its own.
    ScheduleInitialBroadcast(scheduler);
}
