/*
 * Decides which announced transactions to download from which peer, and learns from the answers
 * and from the mempool's verdicts. An announcement goes through AddTxAnnouncement into
 * m_txrequest, with the earliest time at which it may be asked for. GetRequestsToSend later takes
 * out what is due for one peer, and ReceivedTx or ReceivedNotFound ends the request. The verdict
 * comes back through MempoolAcceptedTx or MempoolRejectedTx, which between them update the
 * filters, the orphanage and the tracker. Missing parents of an orphan are recorded as
 * announcements of its senders and take the same path. Announcements count only between
 * ConnectedPeer and DisconnectedPeer.
 */
#include "net/relay/transaction_downloads_impl.h"

#include "logging/logger.h"
#include "mempool/mempool.h"
#include "util/checks.h"
#include "util/steady_time.h"

#include <algorithm>

namespace {

using std::chrono::microseconds;
using std::chrono::seconds;

// For peers without relay permissions.
constexpr size_t MAX_PEER_ANNOUNCEMENTS = 5000;
// Not a hard limit: from this many on, RequestDelay adds OVERLOADED_PEER_DELAY to new
// announcements.
constexpr size_t MAX_PEER_REQUESTS_IN_FLIGHT = 100;
// Others get their chance first.
constexpr seconds NON_PREFERRED_DELAY{2};
constexpr seconds TXID_ANNOUNCEMENT_DELAY{2};
constexpr seconds OVERLOADED_PEER_DELAY{2};
// Longer than the three delays above together (6 seconds), so a late peer comes after all others
// that announce at the same moment.
constexpr seconds LATE_PEER_DELAY{10};
constexpr seconds TX_REQUEST_TIMEOUT{60};
// For peers that are not preferred. A hundred of them may have announced what only one will send.
constexpr seconds SHORT_REQUEST_TIMEOUT{10};
// Compared with "greater than", so it takes a 21st such minute before SendsNothing says yes.
constexpr int MAX_FRUITLESS_MINUTES = 20;
// More have to wait until other peers had their turn.
constexpr size_t MAX_REQUESTS_AT_ONCE = 1000;
// All parents of an orphan are looked up for each peer that announces it, which may do so 50,000 times in a
// message. Orphans that spend P2QR coins have fewer inputs; one of thousands would keep everybody waiting.
constexpr size_t MAX_INPUTS_FOR_MORE_ANNOUNCERS = 20;
// A false hit makes a transaction that was never seen count as known, and it isn't downloaded
// until the filter is cleared or has moved on.
constexpr double FALSE_POSITIVE_RATE = 0.000001;

// Several inputs may spend outputs of one parent: inputs that spend A:0, B:1 and A:2 give just A
// and B. The sorting is needed because std::unique removes only neighbours, so the order of the
// inputs is lost.
std::vector<uint256> GetUniqueParents(const CTransaction& tx)
{
    std::vector<uint256> parents;
    parents.reserve(tx.vin.size());
    for (const CTxIn& input : tx.vin) parents.push_back(input.prevout.hash);
    std::sort(parents.begin(), parents.end());
    parents.erase(std::unique(parents.begin(), parents.end()), parents.end());
    return parents;
}

const char* KindOf(const GenTxid& gtxid) { return gtxid.IsWtxid() ? "wtx" : "tx"; }

} // namespace

void RecentIds::Insert(const uint256& id)
{
    if (!m_filter) m_filter.emplace(m_count, FALSE_POSITIVE_RATE);
    m_filter->Insert(id);
}

void RecentIds::Clear()
{
    // Empties the filter but keeps it allocated for the next ids.
    if (m_filter) m_filter->Reset();
}

// What was refused on the old tip may be valid on the new one, so it may be downloaded again.
// Confirmed transactions stay known.
void TxDownloadManagerImpl::ActiveTipChange()
{
    m_recent_rejects.Clear();
    m_recent_rejects_reconsiderable.Clear();
}

void TxDownloadManagerImpl::BlockConnected(const CBlock& block)
{
    m_orphanage.EraseForBlock(block);
    for (const TransactionRef& tx : block.vtx) {
        // Both ids are kept, since peers announce by either and orphans name their parents by
        // txid. Without a witness the two are equal and one entry is enough.
        m_recent_confirmed_transactions.Insert(tx->GetHash());
        if (tx->HasWitness()) m_recent_confirmed_transactions.Insert(tx->GetWitnessHash());
        ForgetTx(*tx);
    }
}

void TxDownloadManagerImpl::ConnectedPeer(NodeId peer, const TxDownloadConnectionInfo& info)
{
    // A second call for the same peer changes nothing, neither its stored info nor the count.
    // DisconnectedPeer takes one off for each one added here, so the count must not run ahead.
    if (m_peer_info.emplace(peer, PeerInfo{info}).second && info.m_wtxid_relay) ++m_num_wtxid_peers;
}

void TxDownloadManagerImpl::DisconnectedPeer(NodeId peer)
{
    m_orphanage.EraseForPeer(peer);
    m_txrequest.DisconnectedPeer(peer);
    const auto it = m_peer_info.find(peer);
    if (it == m_peer_info.end()) return;
    if (it->second.m_wtxid_relay) --m_num_wtxid_peers;
    m_peer_info.erase(it);
}

bool TxDownloadManagerImpl::AlreadyHaveTx(const GenTxid& gtxid, bool include_reconsiderable) const
{
    const uint256& hash = gtxid.GetHash();
    // The orphanage and the filters see the bare hash; only the mempool is told which kind of id
    // it is.
    return m_orphanage.HasOrphan(hash) ||
           (include_reconsiderable && m_recent_rejects_reconsiderable.Contains(hash)) ||
           m_recent_confirmed_transactions.Contains(hash) || m_recent_rejects.Contains(hash) ||
           m_opts.m_mempool.exists(gtxid);
}

// True means that nothing has to be downloaded for this announcement. False doesn't prove that it
// was recorded: unknown peers and those with too many announcements get it too.
bool TxDownloadManagerImpl::AddTxAnnouncement(NodeId peer, const GenTxid& gtxid, microseconds now)
{
    if (gtxid.IsWtxid()) {
        // The orphan itself is here already, but this peer is one more that can be asked for its
        // parents.
        if (const TransactionRef orphan = m_orphanage.FindOrphan(gtxid.GetHash())) {
            OfferOrphanResolution(*orphan, peer, now);
            return true;
        }
    }
    if (AlreadyHaveTx(gtxid, /*include_reconsiderable=*/true)) return true;

    const auto it = m_peer_info.find(peer);
    if (it == m_peer_info.end()) return false;
    const PeerInfo& info = it->second;
    // Count includes answered and expired announcements as long as the tracker keeps them, so
    // these use up the allowance too.
    if (!info.m_relay_permissions && m_txrequest.Count(peer) >= MAX_PEER_ANNOUNCEMENTS) return false;
    m_txrequest.RecordAnnouncement(peer, gtxid, info.m_preferred,
                                   now + RequestDelay(peer, info, /*by_txid=*/!gtxid.IsWtxid()));
    return false;
}

// The delays add up. A late peer that is neither preferred nor permitted, with 100 requests in
// flight, waits 2 + 2 + 2 + 10 = 16 seconds for a txid while some peer relays by witness id.
microseconds TxDownloadManagerImpl::RequestDelay(NodeId peer, const PeerInfo& info, bool by_txid) const
{
    microseconds delay{0};
    if (!info.m_preferred) delay += NON_PREFERRED_DELAY;
    if (by_txid && m_num_wtxid_peers > 0) delay += TXID_ANNOUNCEMENT_DELAY;
    if (!info.m_relay_permissions && m_txrequest.CountRequested(peer) >= MAX_PEER_REQUESTS_IN_FLIGHT) {
        delay += OVERLOADED_PEER_DELAY;
    }
    if (!info.m_relay_permissions && info.m_is_late) delay += LATE_PEER_DELAY;
    return delay;
}

void TxDownloadManagerImpl::OfferOrphanResolution(const CTransaction& orphan, NodeId peer, microseconds now)
{
    const uint256& wtxid = orphan.GetWitnessHash();
    if (orphan.vin.size() > MAX_INPUTS_FOR_MORE_ANNOUNCERS || m_orphanage.HasOrphanFromPeer(wtxid, peer)) {
        return;
    }
    const std::vector<uint256> parents = MissingParents(GetUniqueParents(orphan));
    // The parents may have come in since the orphan was stored. Then there is nothing to ask for,
    // and the peer isn't added as an announcer.
    if (!parents.empty() && MaybeAddOrphanResolutionCandidate(parents, wtxid, peer, now)) {
        m_orphanage.AddAnnouncer(wtxid, peer);
    }
}

std::vector<uint256> TxDownloadManagerImpl::MissingParents(std::vector<uint256> parents) const
{
    // Reconsiderable rejects still count as missing. A parent that failed alone has to be
    // downloaded again to be tried together with this child.
    std::erase_if(parents, [&](const uint256& txid) {
        return AlreadyHaveTx(GenTxid::Txid(txid), /*include_reconsiderable=*/false);
    });
    return parents;
}

bool TxDownloadManagerImpl::MaybeAddOrphanResolutionCandidate(std::span<const uint256> parents,
                                                              const uint256& orphan_wtxid, NodeId peer,
                                                              microseconds now)
{
    const auto it = m_peer_info.find(peer);
    if (it == m_peer_info.end() || m_orphanage.HasOrphanFromPeer(orphan_wtxid, peer)) return false;
    const PeerInfo& info = it->second;
    // All parents are recorded or none. With 4,998 announcements two more parents fit, while three
    // would make 5,001 and are refused. An empty list passes, so StoreOrphan can keep an orphan
    // whose parents are all known.
    if (!info.m_relay_permissions && m_txrequest.Count(peer) + parents.size() > MAX_PEER_ANNOUNCEMENTS) {
        return false;
    }
    // Inputs name their parents by txid, so the delay for txids applies whatever the peer itself
    // relays by.
    const microseconds request_time = now + RequestDelay(peer, info, /*by_txid=*/true);
    for (const uint256& txid : parents) {
        m_txrequest.RecordAnnouncement(peer, GenTxid::Txid(txid), info.m_preferred, request_time);
    }
    LOG_DEBUG(LogCategory::TXPACKAGES, "added peer=%d as a candidate for resolving orphan %s\n", peer,
              orphan_wtxid.ToString());
    return true;
}

std::vector<GenTxid> TxDownloadManagerImpl::GetRequestsToSend(NodeId peer, microseconds now)
{
    std::vector<std::pair<NodeId, GenTxid>> expired;
    // Time moves on for the whole tracker, so the expired requests may belong to other peers than
    // this one.
    std::vector<GenTxid> requests = m_txrequest.SelectRequestable(peer, now, &expired);
    for (const auto& [late_peer, gtxid] : expired) {
        LOG_DEBUG(LogCategory::NET, "timeout of inflight %s %s from peer=%d\n", KindOf(gtxid),
                  gtxid.GetHash().ToString(), late_peer);
        // Only peers in m_peer_info get announcements recorded, and both are removed on
        // disconnection, so at() finds the entry. The flag slows down later announcements, not
        // those already recorded.
        m_peer_info.at(late_peer).m_is_late = true;
    }
    // The rest stays selected in the tracker and is returned again by the next call. Of 2,500 due
    // requests, the oldest 1,000 go out first.
    if (requests.size() > MAX_REQUESTS_AT_ONCE)
        requests.erase(requests.begin() + MAX_REQUESTS_AT_ONCE, requests.end());
    if (requests.empty()) return requests;
    PeerInfo& info = m_peer_info.at(peer);
    const bool has_time = info.m_preferred || info.m_relay_permissions;
    const microseconds expiry = now + (has_time ? TX_REQUEST_TIMEOUT : SHORT_REQUEST_TIMEOUT);
    std::erase_if(requests, [&](const GenTxid& gtxid) {
        const uint256& hash = gtxid.GetHash();
        // The transaction may have arrived in another way while the announcement waited. Its hash
        // is then dropped for all peers, not just for this one.
        if (AlreadyHaveTx(gtxid, /*include_reconsiderable=*/false)) {
            m_txrequest.ForgetHash(hash);
            return true;
        }
        LOG_DEBUG(LogCategory::NET, "Requesting %s %s peer=%d\n", KindOf(gtxid), hash.ToString(), peer);
        // Without this the tracker would offer the same request again on the next call, and no
        // timeout would run.
        m_txrequest.MarkRequested(peer, hash, expiry);
        return false;
    });
    // However many requests go out, a minute counts once. With requests at 100, 130 and 160
    // seconds, the first and the last are counted.
    if (!requests.empty() && now - info.m_last_fruitless >= std::chrono::minutes{1}) {
        info.m_last_fruitless = now;
        ++info.m_fruitless_minutes;
    }
    return requests;
}

bool TxDownloadManagerImpl::SendsNothing(NodeId peer) const
{
    const auto it = m_peer_info.find(peer);
    return it != m_peer_info.end() && it->second.m_fruitless_minutes > MAX_FRUITLESS_MINUTES;
}

void TxDownloadManagerImpl::ReceivedNotFound(NodeId peer, std::span<const uint256> hashes)
{
    // Each hash passes on to the best other peer that is ready, if there is one.
    for (const uint256& hash : hashes) m_txrequest.MarkResponded(peer, hash);
    // That is an answer. Strangers can have all peers asked for what was replaced, or confirmed long ago.
    const auto info = m_peer_info.find(peer);
    if (info != m_peer_info.end() && !hashes.empty()) info->second.m_fruitless_minutes = 0;
}

// Drops the announcements of all peers under both ids, since some may have announced the txid and
// others the witness id.
void TxDownloadManagerImpl::ForgetTx(const CTransaction& tx)
{
    m_txrequest.ForgetHash(tx.GetHash());
    m_txrequest.ForgetHash(tx.GetWitnessHash());
}

// The first value says whether to validate the transaction by itself. If not, the second may hold
// a package of it and a child to validate instead.
std::pair<bool, std::optional<PackageToValidate>> TxDownloadManagerImpl::ReceivedTx(NodeId peer,
                                                                                    const TransactionRef& tx)
{
    const uint256& txid = tx->GetHash();
    const uint256& wtxid = tx->GetWitnessHash();
    const auto info = m_peer_info.find(peer);
    const size_t requested = m_txrequest.CountRequested(peer);
    m_txrequest.MarkResponded(peer, txid);
    if (tx->HasWitness()) m_txrequest.MarkResponded(peer, wtxid);
    if (info != m_peer_info.end()) {
        // The count falls only if a request to this peer was still open. A transaction sent
        // unasked, or after its timeout, doesn't clear the flag.
        if (m_txrequest.CountRequested(peer) < requested) info->second.m_is_late = false;
        info->second.m_fruitless_minutes = 0;
    }

    // Asks for the witness id, because a copy with the same txid but another witness may have a
    // different fate.
    if (AlreadyHaveTx(GenTxid::Wtxid(wtxid), /*include_reconsiderable=*/false)) return {false, std::nullopt};
    // A transaction that failed alone but could be saved isn't tried alone again; it needs a
    // child.
    if (!m_recent_rejects_reconsiderable.Contains(wtxid)) return {true, std::nullopt};
    LOG_DEBUG(LogCategory::TXPACKAGES,
              "found tx %s (wtxid=%s) in reconsiderable rejects, looking for child in orphanage\n",
              txid.ToString(), wtxid.ToString());
    return {false, FindChildPackage(tx, peer)};
}

std::optional<PackageToValidate> TxDownloadManagerImpl::FindChildPackage(const TransactionRef& parent,
                                                                         NodeId peer) const
{
    // Takes the first child from this peer that isn't ruled out. Package hashes that failed are
    // skipped, so the same pair isn't validated over and over.
    for (const TransactionRef& child : m_orphanage.ChildrenAnnouncedBy(*parent, peer)) {
        const std::array<TransactionRef, 2> package{parent, child};
        if (m_recent_rejects_reconsiderable.Contains(ComputePackageHash(package))) continue;
        if (m_recent_rejects.Contains(child->GetHash())) continue;
        return PackageToValidate{parent, child, peer, peer};
    }
    return std::nullopt;
}

void TxDownloadManagerImpl::MempoolAcceptedTx(const TransactionRef& tx)
{
    ForgetTx(*tx);
    // Orphans that spend this transaction can now be looked at again. It may have been an orphan
    // itself, hence the erasure below.
    m_orphanage.AddChildrenToWorkSet(*tx, m_opts.m_rng);
    m_orphanage.EraseTx(tx->GetWitnessHash());
}

RejectedTxOutcome TxDownloadManagerImpl::MempoolRejectedTx(const TransactionRef& tx,
                                                           const TxValidationState& state, NodeId peer,
                                                           bool first_time)
{
    const TxValidationResult reason = state.GetResult();
    if (reason == TxValidationResult::TX_INPUTS_MISSING) {
        // An orphan that was looked at too early stays one.
        return first_time ? HandleMissingInputs(tx, peer) : RejectedTxOutcome{};
    }
    // Comes after the return for missing inputs: an orphan has not been judged yet and must not
    // land in a filter here.
    RememberRejection(*tx, reason);

    const std::string txid = tx->GetHash().ToString();
    const std::string wtxid = tx->GetWitnessHash().ToString();
    if (m_orphanage.EraseTx(tx->GetWitnessHash()) > 0) {
        LOG_DEBUG(LogCategory::TXPACKAGES, "   removed orphan tx %s (wtxid=%s)\n", txid, wtxid);
    }
    // Only a first failure that a child could mend goes on to the search for a package.
    if (!first_time || reason != TxValidationResult::TX_RECONSIDERABLE) {
        return {.m_add_extra_compact_tx = first_time && reason != TxValidationResult::TX_WITNESS_MISSING};
    }
    LOG_DEBUG(LogCategory::TXPACKAGES,
              "tx %s (wtxid=%s) failed but reconsiderable, looking for child in orphanage\n", txid, wtxid);
    return {.m_add_extra_compact_tx = true, .m_package = FindChildPackage(tx, peer)};
}

void TxDownloadManagerImpl::RememberRejection(const CTransaction& tx, TxValidationResult reason)
{
    // A peer may have taken the witness away: neither id says anything about the real transaction.
    if (reason == TxValidationResult::TX_WITNESS_MISSING) return;

    // The separate filter keeps such transactions available to packages, while AddTxAnnouncement
    // still ignores new announcements of them. As a rule only the witness id is recorded, so that
    // a copy with a valid witness can still be fetched.
    const bool reconsiderable = reason == TxValidationResult::TX_RECONSIDERABLE;
    (reconsiderable ? m_recent_rejects_reconsiderable : m_recent_rejects).Insert(tx.GetWitnessHash());
    m_txrequest.ForgetHash(tx.GetWitnessHash());
    // Here the fault lies in the outputs that it spends, so no other witness helps.
    if (reason == TxValidationResult::TX_INPUTS_NOT_STANDARD && tx.HasWitness()) {
        m_recent_rejects.Insert(tx.GetHash());
        m_txrequest.ForgetHash(tx.GetHash());
    }
}

RejectedTxOutcome TxDownloadManagerImpl::HandleMissingInputs(const TransactionRef& tx, NodeId peer)
{
    const uint256& txid = tx->GetHash();
    const uint256& wtxid = tx->GetWitnessHash();
    if (m_recent_rejects.Contains(wtxid)) return {.m_add_extra_compact_tx = true};

    std::vector<uint256> parents = GetUniqueParents(*tx);
    // Has to run before MissingParents, which drops rejected parents from the list as already
    // known.
    if (HasRejectedParents(parents)) {
        LOG_DEBUG(LogCategory::MEMPOOL, "not keeping orphan with rejected parents %s (wtxid=%s)\n",
                  txid.ToString(), wtxid.ToString());
        // The txid fixes the parents, so another witness can't help and both ids are rejected.
        m_recent_rejects.Insert(txid);
        m_recent_rejects.Insert(wtxid);
        ForgetTx(*tx);
        return {.m_add_extra_compact_tx = true};
    }

    parents = MissingParents(std::move(parents));
    // Must be read before StoreOrphan, which may add the orphan.
    const bool is_new = !m_orphanage.HasOrphan(wtxid);
    StoreOrphan(tx, parents, peer);
    return {.m_add_extra_compact_tx = is_new, .m_unique_parents = std::move(parents)};
}

// One parent that pays too little may still be saved by this child, but not two.
bool TxDownloadManagerImpl::HasRejectedParents(std::span<const uint256> parents) const
{
    bool has_reconsiderable_parent = false;
    for (const uint256& txid : parents) {
        if (m_recent_rejects.Contains(txid)) return true;
        // A parent that has made it into the mempool since no longer needs saving. Two
        // reconsiderable parents rule the orphan out, but if one of them is in the mempool it is
        // kept.
        if (!m_recent_rejects_reconsiderable.Contains(txid) || m_opts.m_mempool.exists(GenTxid::Txid(txid))) {
            continue;
        }
        if (has_reconsiderable_parent) return true;
        has_reconsiderable_parent = true;
    }
    return false;
}

// Whoever announced the orphan is asked for its parents.
void TxDownloadManagerImpl::StoreOrphan(const TransactionRef& tx, std::span<const uint256> missing_parents,
                                        NodeId peer)
{
    const uint256& wtxid = tx->GetWitnessHash();
    const microseconds now = SteadyNow();
    std::vector<NodeId> candidates{peer};
    // A peer that announced both ids is listed twice. Once the orphan is stored for it,
    // HasOrphanFromPeer turns the second entry away.
    m_txrequest.ListCandidatePeers(tx->GetHash(), candidates);
    if (tx->HasWitness()) m_txrequest.ListCandidatePeers(wtxid, candidates);
    for (const NodeId candidate : candidates) {
        if (MaybeAddOrphanResolutionCandidate(missing_parents, wtxid, candidate, now)) {
            m_orphanage.AddTx(tx, candidate);
        }
    }
    // Only now, because the announcements erased here are the ones that named the candidates.
    ForgetTx(*tx);
    m_orphanage.LimitOrphans(m_opts.m_max_orphan_txs, m_opts.m_rng);
}

void TxDownloadManagerImpl::MempoolRejectedPackage(const Package& package)
{
    // Blocks just this combination. Parent and child can still be tried with other partners, and
    // ActiveTipChange lifts the block.
    m_recent_rejects_reconsiderable.Insert(ComputePackageHash(package));
}

// Holds once all peers are gone. The filters aren't tied to peers and may still be filled.
void TxDownloadManagerImpl::CheckIsEmpty() const
{
    FATAL_CHECK(m_orphanage.TotalOrphanUsage() == 0);
    FATAL_CHECK(m_orphanage.Size() == 0);
    FATAL_CHECK(m_txrequest.Size() == 0);
    FATAL_CHECK(m_num_wtxid_peers == 0);
}

void TxDownloadManagerImpl::CheckIsEmptyForPeer(NodeId nodeid) const
{
    FATAL_CHECK(m_txrequest.Count(nodeid) == 0);
    FATAL_CHECK(m_orphanage.UsageByPeer(nodeid) == 0);
}
