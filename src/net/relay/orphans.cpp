/*
 * Stores orphans in one map by witness id and keeps further views of it in step: a list for random
 * draws, an index from spent outputs to their spenders, and usage and work sets by peer. AddTx()
 * fills the map, list, index and usage; EraseTx() undoes them, and expiry, eviction and the
 * clean-ups for blocks and peers go through it. AddChildrenToWorkSet() finds children through the
 * index and queues their ids, which TakeFromWorkSet() later hands out. The list and the index hold
 * map iterators, so they must let go of an entry before the map erases it.
 */
#include "net/relay/orphans.h"

#include "consensus/limits.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/steady_time.h"

#include <algorithm>
#include <iterator>

namespace {

uint32_t OrphanWeight(const CTransaction& tx) { return static_cast<uint32_t>(TransactionWeight(tx)); }

} // namespace

bool TxOrphanage::AddTx(const TransactionRef& tx, NodeId peer)
{
    const uint256& txid = tx->GetHash();
    const uint256& wtxid = tx->GetWitnessHash();
    if (HasOrphan(wtxid)) {
        AddAnnouncer(wtxid, peer);
        return false;
    }
    const uint32_t weight = OrphanWeight(*tx);
    if (weight > MAX_ORDINARY_TX_WEIGHT) {
        LOG_DEBUG(LogCategory::TXPACKAGES, "ignoring large orphan tx (size: %u, txid: %s, wtxid: %s)\n",
                  weight, txid.ToString(), wtxid.ToString());
        return false;
    }

    // The list's size before the push is the position the new entry will get, so the two steps
    // belong together. HasOrphan() above has ruled out a duplicate, so the insertion must succeed.
    const auto ret = m_orphans_by_wtxid.emplace(
        wtxid, OrphanEntry{{tx, {peer}, SteadySecondsNow() + ORPHAN_EXPIRY}, m_orphan_list.size()});
    FATAL_CHECK(ret.second);
    m_orphan_list.push_back(ret.first);
    for (const CTxIn& input : tx->vin) m_spenders_of[input.prevout].insert(ret.first);
    // The total counts an orphan once, while its announcers are each charged the full weight: one
    // of weight 400 from two peers adds 400 to the total and 400 to either peer.
    m_usage_total += weight;
    m_peer_states[peer].m_usage += weight;
    LOG_DEBUG(LogCategory::TXPACKAGES, "stored orphan tx %s (wtxid=%s), weight: %u (mapsz %u outsz %u)\n",
              txid.ToString(), wtxid.ToString(), weight, m_orphans_by_wtxid.size(), m_spenders_of.size());
    return true;
}

bool TxOrphanage::AddAnnouncer(const uint256& wtxid, NodeId peer)
{
    const auto it = m_orphans_by_wtxid.find(wtxid);
    if (it == m_orphans_by_wtxid.end() || !it->second.info.announcers.insert(peer).second) return false;
    m_peer_states[peer].m_usage += OrphanWeight(*it->second.info.tx);
    LOG_DEBUG(LogCategory::TXPACKAGES, "added peer=%d as announcer of orphan tx %s\n", peer,
              wtxid.ToString());
    return true;
}

int TxOrphanage::EraseTx(const uint256& wtxid)
{
    const auto it = m_orphans_by_wtxid.find(wtxid);
    if (it == m_orphans_by_wtxid.end()) return 0;
    const OrphanInfo& info = it->second.info;

    // The sets of spenders order their iterators by the key these point to, so this needs the
    // entry to be still in the map.
    RemoveFromSpenders(it);
    const uint32_t weight = OrphanWeight(*info.tx);
    m_usage_total -= weight;
    for (const NodeId peer : info.announcers) {
        const auto state = m_peer_states.find(peer);
        if (state != m_peer_states.end()) state->second.m_usage -= weight;
    }
    RemoveFromList(it);

    // The entry was stored ORPHAN_EXPIRY before its expiry: with an expiry of 5000 and a clock at
    // 4100, it stayed 4100 + 1200 - 5000 = 300 seconds.
    const std::chrono::seconds time_spent = SteadySecondsNow() + ORPHAN_EXPIRY - info.expiry;
    LOG_DEBUG(LogCategory::TXPACKAGES, "   removed orphan tx %s (wtxid=%s) after %ds\n",
              info.tx->GetHash().ToString(), wtxid.ToString(), time_spent.count());
    // The id may belong to the entry itself.
    m_orphans_by_wtxid.erase(it);
    return 1;
}

void TxOrphanage::RemoveFromSpenders(OrphanMap::iterator it)
{
    for (const CTxIn& input : it->second.info.tx->vin) {
        const auto spenders = m_spenders_of.find(input.prevout);
        if (spenders == m_spenders_of.end()) continue;
        spenders->second.erase(it);
        // Empty sets go, so that the index holds just the outputs that some orphan spends, and
        // EraseForBlock() can return at once when there are none.
        if (spenders->second.empty()) m_spenders_of.erase(spenders);
    }
}

// Fills the gap with the last entry and shortens the list, which takes constant time but changes
// the order. With entries A, B, C, removing A leaves C, B, and C's position becomes 0. The last
// entry is written onto itself and then popped.
void TxOrphanage::RemoveFromList(OrphanMap::iterator it)
{
    const size_t old_pos = it->second.list_position;
    FATAL_CHECK(m_orphan_list[old_pos] == it);
    const OrphanMap::iterator last = m_orphan_list.back();
    m_orphan_list[old_pos] = last;
    last->second.list_position = old_pos;
    m_orphan_list.pop_back();
}

void TxOrphanage::EraseForPeer(NodeId peer)
{
    // Dropping the state removes the peer's usage and work set in one go, so the loop has no
    // weights to subtract for it.
    m_peer_states.erase(peer);
    int erased = 0;
    for (auto it = m_orphans_by_wtxid.begin(); it != m_orphans_by_wtxid.end();) {
        // EraseTx() invalidates the iterator of the erased entry alone, so stepping on first keeps
        // the loop valid.
        const auto current = it++;
        std::set<NodeId>& announcers = current->second.info.announcers;
        if (announcers.erase(peer) > 0 && announcers.empty()) erased += EraseTx(current->first);
    }
    if (erased > 0) {
        LOG_DEBUG(LogCategory::TXPACKAGES, "Erased %d orphan transaction(s) from peer=%d\n", erased, peer);
    }
}

void TxOrphanage::EraseForBlock(const CBlock& block)
{
    if (m_spenders_of.empty()) return;
    // The ids are gathered first, because EraseTx() changes the sets that this loop walks. An
    // orphan that shares two inputs with the block is listed twice; the second EraseTx() finds
    // nothing and counts 0.
    std::vector<uint256> wtxids;
    for (const TransactionRef& tx : block.vtx) {
        for (const CTxIn& input : tx->vin) {
            const auto spenders = m_spenders_of.find(input.prevout);
            if (spenders == m_spenders_of.end()) continue;
            for (const OrphanMap::iterator orphan : spenders->second) wtxids.push_back(orphan->first);
        }
    }
    if (wtxids.empty()) return;
    int erased = 0;
    for (const uint256& wtxid : wtxids) erased += EraseTx(wtxid);
    LOG_DEBUG(LogCategory::TXPACKAGES, "Erased %d orphan transaction(s) included or conflicted by block\n",
              erased);
}

void TxOrphanage::LimitOrphans(uint32_t max_orphans, FastRandomGenerator& rng)
{
    const std::chrono::seconds now = SteadySecondsNow();
    if (m_next_expiry_sweep <= now) EraseExpired(now);

    uint32_t evicted = 0;
    for (; m_orphan_list.size() > max_orphans; ++evicted) {
        EraseTx(m_orphan_list[rng.UniformBelow(m_orphan_list.size())]->first);
    }
    if (evicted > 0) {
        LOG_DEBUG(LogCategory::TXPACKAGES, "orphanage overflow, removed %u tx\n", evicted);
    }
}

// The next sweep waits a little longer than the next expiry, so that it finds several.
void TxOrphanage::EraseExpired(std::chrono::seconds now)
{
    int erased = 0;
    // The cap covers orphans added after this sweep, which expire at now + 1200 or later: with
    // nothing left, the next sweep comes at now + 900 + 300. If the earliest expiry is now + 500,
    // it comes at now + 800.
    std::chrono::seconds earliest = now + ORPHAN_EXPIRY - ORPHAN_SWEEP_SLACK;
    for (auto it = m_orphans_by_wtxid.begin(); it != m_orphans_by_wtxid.end();) {
        const auto current = it++;
        const std::chrono::seconds expiry = current->second.info.expiry;
        if (expiry <= now) {
            erased += EraseTx(current->first);
        } else {
            earliest = std::min(earliest, expiry);
        }
    }
    m_next_expiry_sweep = earliest + ORPHAN_SWEEP_SLACK;
    if (erased > 0) {
        LOG_DEBUG(LogCategory::TXPACKAGES, "Erased %d orphan tx due to expiration\n", erased);
    }
}

void TxOrphanage::AddChildrenToWorkSet(const CTransaction& tx, FastRandomGenerator& rng)
{
    for (uint32_t i = 0; i < tx.vout.size(); ++i) {
        const auto spenders = m_spenders_of.find(COutPoint{tx.GetHash(), i});
        if (spenders == m_spenders_of.end()) continue;
        for (const OrphanMap::iterator orphan : spenders->second) {
            const std::set<NodeId>& announcers = orphan->second.info.announcers;
            // EraseForPeer() erases an orphan together with its last announcer, so there is one to
            // draw.
            const NodeId peer = *std::next(announcers.begin(), rng.UniformBelow(announcers.size()));
            m_peer_states[peer].m_work_set.insert(orphan->first);
            LOG_DEBUG(LogCategory::TXPACKAGES, "added %s (wtxid=%s) to peer %d workset\n",
                      tx.GetHash().ToString(), tx.GetWitnessHash().ToString(), peer);
        }
    }
}

TransactionRef TxOrphanage::FindOrphan(const uint256& wtxid) const
{
    const auto it = m_orphans_by_wtxid.find(wtxid);
    return it == m_orphans_by_wtxid.end() ? nullptr : it->second.info.tx;
}

bool TxOrphanage::HasOrphanFromPeer(const uint256& wtxid, NodeId peer) const
{
    const auto it = m_orphans_by_wtxid.find(wtxid);
    return it != m_orphans_by_wtxid.end() && it->second.info.announcers.contains(peer);
}

TransactionRef TxOrphanage::TakeFromWorkSet(NodeId peer)
{
    const auto state = m_peer_states.find(peer);
    if (state == m_peer_states.end()) return nullptr;
    std::set<uint256>& work_set = state->second.m_work_set;
    while (!work_set.empty()) {
        // Copied, since the erasure destroys the element. The orphan itself stays stored until
        // EraseTx() is called for it; ids whose orphan has gone are skipped.
        const uint256 wtxid = *work_set.begin();
        work_set.erase(work_set.begin());
        if (TransactionRef tx = FindOrphan(wtxid)) return tx;
    }
    return nullptr;
}

bool TxOrphanage::HasPendingWork(NodeId peer) const
{
    const auto state = m_peer_states.find(peer);
    return state != m_peer_states.end() && !state->second.m_work_set.empty();
}

std::vector<TransactionRef> TxOrphanage::ChildrenAnnouncedBy(const CTransaction& parent, NodeId peer) const
{
    std::vector<OrphanMap::const_iterator> children;
    for (uint32_t i = 0; i < parent.vout.size(); ++i) {
        const auto spenders = m_spenders_of.find(COutPoint{parent.GetHash(), i});
        if (spenders == m_spenders_of.end()) continue;
        for (const OrphanMap::iterator orphan : spenders->second) {
            if (orphan->second.info.announcers.contains(peer)) children.push_back(orphan);
        }
    }
    // The newest first; those of one second by id, which also brings repetitions together.
    std::sort(children.begin(), children.end(), [](const auto& a, const auto& b) {
        // The lifetime is the same for all, so a later expiry means a later arrival.
        const std::chrono::seconds expiry_a = a->second.info.expiry;
        const std::chrono::seconds expiry_b = b->second.info.expiry;
        return expiry_a != expiry_b ? expiry_a > expiry_b : a->first < b->first;
    });
    children.erase(std::unique(children.begin(), children.end()), children.end());

    std::vector<TransactionRef> txs;
    txs.reserve(children.size());
    for (const auto& child : children) txs.push_back(child->second.info.tx);
    return txs;
}

std::vector<OrphanInfo> TxOrphanage::ListOrphans() const
{
    std::vector<OrphanInfo> list;
    list.reserve(Size());
    for (const auto& [wtxid, entry] : m_orphans_by_wtxid) list.push_back(entry.info);
    return list;
}

uint32_t TxOrphanage::UsageByPeer(NodeId peer) const
{
    const auto state = m_peer_states.find(peer);
    return state == m_peer_states.end() ? 0 : state->second.m_usage;
}
