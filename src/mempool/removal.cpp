/*
 * Takes entries out of the mempool and keeps the totals and links of those that stay correct. The
 * removal methods choose entries and pass them to RemoveSet, which first makes the relatives
 * forget them and only then erases them. Transactions of a block go one by one and leave their
 * descendants behind; otherwise the set handed over contains the descendants as well. TrimToSize
 * also raises a minimum fee rate, RemoveForBlock allows it to fall again, and GetRollingMinFee
 * works out the decay when somebody asks.
 */
#include "chain/active_chain.h"
#include "consensus/p2qr_weight.h"
#include "kernel/cs_main.h"
#include "kernel/validation_signals.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "mempool/version3_rules.h"
#include "util/checks.h"
#include "util/steady_time.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <iterator>

namespace {

// The emptier the mempool, the faster the minimum fee falls.
constexpr std::chrono::seconds ROLLING_FEE_HALF_LIFE{std::chrono::hours{12}};
// The comparison is strict: 10 seconds after the last update nothing changes, after 11 the rate
// decays for all 11, because the time of the update is moved only together with the rate.
constexpr int64_t SECONDS_BETWEEN_DECAYS = 10;

} // namespace

void CTxMemPool::removeUnchecked(const CTxMemPoolEntry& entry, MemPoolRemovalReason reason)
{
    // Taken for every reason, so the sequence also advances for block transactions, which are not
    // announced here.
    const uint64_t sequence = GetAndIncrementSequence();
    // Transactions of a block are announced with the block.
    if (reason != MemPoolRemovalReason::BLOCK && m_opts.signals) {
        m_opts.signals->TransactionRemovedFromMempool(entry.GetSharedTx(), reason, sequence);
    }
    for (const CTxIn& input : entry.GetTx().vin) mapNextTx.erase(input.prevout);
    RemoveUnbroadcastTx(entry.GetTxid(), /*unchecked=*/true);
    RemoveFromRandomizedList(entry);

    m_total_tx_size -= entry.GetTxSize();
    m_total_fee -= entry.GetFee();
    m_inner_usage -= InnerUsageOf(entry);
    // Erased after everything that reads the entry, since this destroys it.
    mapTx.erase(mapTx.iterator_to(entry));
    ++m_updates;
}

// The last transaction takes the place of the removed one.
void CTxMemPool::RemoveFromRandomizedList(const CTxMemPoolEntry& entry)
{
    // If the entry is itself the last one, this lookup finds it only because it is still in mapTx.
    // So this has to run before the entry is erased there.
    const CTxMemPoolEntry* last = GetEntry(txns_randomized.back().tx->GetHash());
    FATAL_CHECK(last);
    last->m_randomized_position = entry.m_randomized_position;
    txns_randomized[entry.m_randomized_position] = std::move(txns_randomized.back());
    txns_randomized.pop_back();
    // With a capacity of 100 the storage is given back at 49 transactions, not at 50.
    if (!txns_randomized.empty() && txns_randomized.size() < txns_randomized.capacity() / 2) {
        txns_randomized.shrink_to_fit();
    }
}

// Makes the relatives of entries that are about to leave forget them. Descendants stay behind only where a
// block took their ancestors; everybody else leaves with all descendants.
void CTxMemPool::UpdateForRemoveFromMempool(const EntrySet& entries, bool update_descendants)
{
    if (update_descendants) {
        for (const CTxMemPoolEntry* entry : entries) {
            for (const CTxMemPoolEntry* descendant : WithDescendants({entry})) {
                // WithDescendants returns the starting entry too, and that one is leaving.
                if (descendant == entry) continue;
                Modify(*descendant, [&](CTxMemPoolEntry& changed) {
                    changed.AdjustAncestorState(-entry->GetTxSize(), -entry->GetModifiedFee(), -1,
                                                -entry->GetSigOpCost());
                });
            }
        }
    }
    // Ancestors outside the set must stop counting the entry. Those inside it are adjusted as
    // well, which does not matter as they leave too.
    for (const CTxMemPoolEntry* entry : entries)
        AdjustAncestorsOf(*entry, CollectAncestors(*entry), /*add=*/false);
    // Last: the walks above need these links.
    for (const CTxMemPoolEntry* entry : entries) {
        for (const CTxMemPoolEntry* child : entry->m_children)
            UpdateParentLink(*child, *entry, /*add=*/false);
    }
}

// Without update_descendants the set must contain every descendant of its entries; one left behind
// would go on counting ancestors that are gone. Erasing waits for the whole update, because the
// walks there follow pointers between the entries.
void CTxMemPool::RemoveSet(const EntrySet& entries, bool update_descendants, MemPoolRemovalReason reason)
{
    UpdateForRemoveFromMempool(entries, update_descendants);
    for (const CTxMemPoolEntry* entry : entries) removeUnchecked(*entry, reason);
}

void CTxMemPool::RemoveWithDescendants(const CTransaction& tx, MemPoolRemovalReason reason)
{
    FATAL_CHECK(cs_main.IsHeld() && cs_mempool.IsHeld());
    EntryList entries;
    if (const CTxMemPoolEntry* entry = GetEntry(tx.GetHash())) {
        entries.push_back(entry);
    } else {
        // The transaction may be unknown here while others that spend its outputs are not, and
        // those have to go.
        for (uint32_t i = 0; i < tx.vout.size(); ++i) {
            const auto spend = mapNextTx.find({tx.GetHash(), i});
            if (spend != mapNextTx.end()) entries.push_back(spend->second);
        }
    }
    // A spender of two outputs is in the list twice; the walk drops the repetition.
    RemoveSet(WithDescendants(entries), /*update_descendants=*/false, reason);
}

// Removes what spends the same outputs as a transaction that is in a block now, and returns it.
std::vector<TransactionRef> CTxMemPool::RemoveConflicts(const CTransaction& tx)
{
    std::vector<TransactionRef> conflicts;
    for (const CTxIn& input : tx.vin) {
        const auto spend = mapNextTx.find(input.prevout);
        // A transaction is no conflict of itself. A conflict that shares several inputs is
        // returned once, since its removal also clears its other inputs from mapNextTx.
        if (spend == mapNextTx.end() || spend->second->GetTxid() == tx.GetHash()) continue;
        // Holds the transaction itself, because the entry is destroyed before the last use below.
        const TransactionRef conflict{spend->second->GetSharedTx()};
        ClearFeeDelta(conflict->GetHash());
        RemoveWithDescendants(*conflict, MemPoolRemovalReason::CONFLICT);
        conflicts.push_back(conflict);
    }
    return conflicts;
}

// In version 3 a child may pay for its parent. Without the child no miner takes the parent, and what spends
// the same coins for a good fee could not replace it.
void CTxMemPool::RemoveUnpaidParents(const std::vector<TransactionRef>& children)
{
    for (const TransactionRef& child : children) {
        if (child->version != TRUC_VERSION) continue;
        for (const CTxIn& input : child->vin) {
            const CTxMemPoolEntry* parent = GetEntry(input.prevout.hash);
            // The count includes the parent, so more than 1 means that another child is still
            // there.
            if (!parent || parent->GetCountWithDescendants() > 1) continue;
            const uint32_t fee_size = FeeFilterSize(parent->GetTx(), parent->GetTxSize());
            if (parent->GetModifiedFee() >= m_opts.min_relay_feerate.FeeFor(fee_size)) continue;
            // This parent has no descendants, so the set is complete as it stands.
            RemoveSet(EntrySet{parent}, /*update_descendants=*/false, MemPoolRemovalReason::SIZELIMIT);
        }
    }
}

void CTxMemPool::RemoveForBlock(std::span<const TransactionRef> transactions, uint32_t height)
{
    FATAL_CHECK(cs_main.IsHeld() && cs_mempool.IsHeld());
    std::vector<RemovedMempoolTransactionInfo> removed;
    // With no entries and no fee deltas there is nothing to look up, but the signal and the fee
    // state below are still due.
    if (mapTx.empty() && m_fee_deltas.empty()) transactions = {};
    removed.reserve(transactions.size());
    std::vector<TransactionRef> conflicts;
    for (const TransactionRef& tx : transactions) {
        if (const CTxMemPoolEntry* entry = GetEntry(tx->GetHash())) {
            // Copied before RemoveSet destroys the entry.
            removed.push_back(
                {entry->GetSharedTx(), entry->GetFee(), entry->GetP2QRAdjustedSize(), entry->GetHeight()});
            RemoveSet(EntrySet{entry}, /*update_descendants=*/true, MemPoolRemovalReason::BLOCK);
        }
        std::ranges::move(RemoveConflicts(*tx), std::back_inserter(conflicts));
        ClearFeeDelta(tx->GetHash());
    }
    // Waits for the end of the block, so that parents which the block contains are gone already
    // and do not leave for the wrong reason.
    RemoveUnpaidParents(conflicts);
    if (m_opts.signals) m_opts.signals->MempoolTransactionsRemovedForBlock(removed, height);
    // From here on the minimum fee rate may decay, and the time is counted from this block.
    m_last_rolling_fee_update = SteadySecondsNow().count();
    m_block_since_last_bump = true;
}

void CTxMemPool::RemoveForReorg(const CBlockIndexChain& chain,
                                const std::function<bool(const CTxMemPoolEntry&)>& must_go)
{
    FATAL_CHECK(cs_main.IsHeld() && cs_mempool.IsHeld());
    EntryList entries;
    // Only collects, because erasing would disturb the iteration over mapTx.
    for (const CTxMemPoolEntry& entry : mapTx) {
        if (must_go(entry)) entries.push_back(&entry);
    }
    RemoveSet(WithDescendants(entries), /*update_descendants=*/false, MemPoolRemovalReason::REORG);
    // Whatever must_go lets stay needs lock points that are valid on the given chain, or the check
    // fails.
    FATAL_CHECK(std::all_of(mapTx.begin(), mapTx.end(), [&](const CTxMemPoolEntry& entry) {
        return TestLockPointValidity(chain, entry.GetLockPoints());
    }));
}

int CTxMemPool::ExpireOlderThan(int64_t time)
{
    FATAL_CHECK(cs_main.IsHeld() && cs_mempool.IsHeld());
    EntryList entries;
    // This index is sorted by time, so the first entry that is young enough ends the search. With
    // a time of 1000, an entry of 990 goes and one of 1000 stays, unless it descends from the
    // first; then both go and 2 is returned.
    for (const CTxMemPoolEntry& entry : mapTx.get<ByEntryTime>()) {
        if (entry.GetTime() >= time) break;
        entries.push_back(&entry);
    }
    const EntrySet expired{WithDescendants(entries)};
    RemoveSet(expired, /*update_descendants=*/false, MemPoolRemovalReason::EXPIRY);
    return static_cast<int>(expired.size());
}

void CTxMemPool::TrimToSize(int64_t size_limit, std::vector<COutPoint>* unused_outpoints)
{
    FATAL_CHECK(cs_main.IsHeld() && cs_mempool.IsHeld());
    size_t removed_count = 0;
    CFeeRatePerKvB highest_removed;
    // Memory use is measured again after each family, so no more families go than needed.
    while (!mapTx.empty() && static_cast<int64_t>(DynamicMemoryUsage()) > size_limit) {
        const CTxMemPoolEntry& cheapest = *mapTx.get<ByDescendantScore>().begin();
        // What comes next must pay more than what was thrown out, and for its own way through the network.
        const CFeeRatePerKvB own{cheapest.GetModFeesWithDescendants(),
                                 static_cast<uint32_t>(cheapest.GetSizeWithDescendants())};
        // A family with fees of 1000 and a size of 500 has a rate of 2000; with an incremental
        // rate of 1000 the minimum becomes 3000.
        const CFeeRatePerKvB removed{own.FeePerKvB() + m_opts.incremental_relay_feerate.FeePerKvB()};
        TrackRemovedFeeRate(removed);
        highest_removed = std::max(highest_removed, removed);

        // The reference to the cheapest entry is dead once this set is removed, so its fee rate
        // was taken before.
        const EntrySet evicted{WithDescendants({&cheapest})};
        removed_count += evicted.size();
        std::vector<TransactionRef> transactions;
        if (unused_outpoints) {
            for (const CTxMemPoolEntry* entry : evicted) transactions.push_back(entry->GetSharedTx());
        }
        RemoveSet(evicted, /*update_descendants=*/false, MemPoolRemovalReason::SIZELIMIT);
        for (const TransactionRef& tx : transactions) {
            for (const CTxIn& input : tx->vin) {
                // Looked up after the removal, so outputs of transactions that were just evicted
                // are reported along with those of transactions that were not in the mempool
                // before.
                if (!GetEntry(input.prevout.hash)) unused_outpoints->push_back(input.prevout);
            }
        }
    }
    if (highest_removed > CFeeRatePerKvB{}) {
        LOG_DEBUG(LogCategory::MEMPOOL, "Removed %u txn, rolling minimum fee bumped to %s\n", removed_count,
                  highest_removed.ToString());
    }
}

void CTxMemPool::TrackRemovedFeeRate(CFeeRatePerKvB feerate)
{
    // The rate only rises here. A lower or equal one also leaves the flag alone, and a decay that
    // a block has started goes on.
    if (static_cast<double>(feerate.FeePerKvB()) <= m_rolling_min_feerate) return;
    m_rolling_min_feerate = static_cast<double>(feerate.FeePerKvB());
    m_block_since_last_bump = false;
}

CFeeRatePerKvB CTxMemPool::GetRollingMinFee(int64_t size_limit) const
{
    const UniqueLock lock{cs_mempool};
    // Until a block arrives after the last rise, the rate is returned as it is, without decay.
    if (!m_block_since_last_bump || m_rolling_min_feerate == 0) {
        return CFeeRatePerKvB{std::llround(m_rolling_min_feerate)};
    }
    const CFeeRatePerKvB incremental{m_opts.incremental_relay_feerate};
    const int64_t now = SteadySecondsNow().count();
    if (now > m_last_rolling_fee_update + SECONDS_BETWEEN_DECAYS) {
        const auto usage = static_cast<int64_t>(DynamicMemoryUsage());
        // With use below a quarter of the limit, 12 hours count as 4 half-lives, and a rate of
        // 16000 falls to 1000. Below half of the limit they count as 2, otherwise as 1.
        const int speed = usage < size_limit / 4 ? 4 : usage < size_limit / 2 ? 2 : 1;
        const double half_lives = static_cast<double>(now - m_last_rolling_fee_update) * speed /
                                  static_cast<double>(ROLLING_FEE_HALF_LIFE.count());
        m_rolling_min_feerate /= std::exp2(half_lives);
        m_last_rolling_fee_update = now;
        // Ends the decay, which would otherwise come near zero without reaching it. With an
        // incremental rate of 1000, a rate of 499 becomes 0, while 500 is kept and reported as
        // 1000.
        if (m_rolling_min_feerate < static_cast<double>(incremental.FeePerKvB()) * 0.5) {
            m_rolling_min_feerate = 0;
            return {};
        }
    }
    return std::max(CFeeRatePerKvB{std::llround(m_rolling_min_feerate)}, incremental);
}
