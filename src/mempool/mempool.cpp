/*
 * Holds the look-ups of the mempool, the fee deltas of the operator, the set of unbroadcast
 * transactions, and the linking of new entries. The entries live in mapTx; mapNextTx and the links
 * between relatives point into it, and txns_randomized lists the same transactions, so they must
 * change together. Each entry carries totals over its ancestors and descendants, which
 * addNewTransaction() and PrioritiseTransaction() pass on to relatives through Modify(), so that
 * the orders of mapTx stay right. The mutex is recursive: functions that lock may be called by a
 * thread that holds it, while the others rely on it being held.
 */
#include "mempool/mempool.h"

#include "logging/logger.h"
#include "util/allocation_size.h"
#include "util/checks.h"
#include "util/steady_time.h"
#include "util/translation.h"

#include <algorithm>

namespace {

constexpr int32_t MAX_CHECK_RATIO = 1'000'000;

// What an element counts for, whatever it really takes.
constexpr size_t ENTRY_USAGE = 416;
constexpr size_t SPEND_USAGE = 64;
constexpr size_t FEE_DELTA_USAGE = 96;

// Done before m_opts is set, because that member is const and cannot be corrected later.
MemPoolOptions WithClampedRatio(MemPoolOptions options)
{
    options.check_ratio = std::clamp(options.check_ratio, 0, MAX_CHECK_RATIO);
    return options;
}

// Null gives an info without a transaction, so callers can pass on the result of a look-up
// unchecked. The delta is derived as modified fee less base fee.
MempoolTxInfo MakeTxInfo(const CTxMemPoolEntry* entry)
{
    if (!entry) return {};
    return {entry->GetSharedTx(), entry->GetTime(), entry->GetFee(), entry->GetTxSize(),
            AddSaturating(entry->GetModifiedFee(), -entry->GetFee())};
}

} // namespace

CTxMemPool::CTxMemPool(MemPoolOptions options, bilingual_str& error)
    : m_opts{WithClampedRatio(options)}, m_last_rolling_fee_update{SteadySecondsNow().count()}
{
    const int64_t smallest = SmallestMempoolMegabytes(m_opts.limits);
    // Megabytes are decimal here: when 5 is the smallest, 5,000,000 bytes pass and 4,999,999 set
    // the error. Construction goes on either way, and the caller has to look at the error.
    if (m_opts.max_size_bytes < smallest * 1'000'000) {
        error = tinyformat::formatBilingual(Tr("-maxmempool must be at least %d MB"), smallest);
    }
}

// Look-ups.

bool CTxMemPool::exists(const GenTxid& id) const
{
    const UniqueLock lock{cs_mempool};
    return GetEntry(id) != nullptr;
}

uint32_t CTxMemPool::size() const
{
    const UniqueLock lock{cs_mempool};
    return static_cast<uint32_t>(mapTx.size());
}

TransactionRef CTxMemPool::get(const uint256& txid) const
{
    const UniqueLock lock{cs_mempool};
    const CTxMemPoolEntry* entry = GetEntry(txid);
    return entry ? entry->GetSharedTx() : nullptr;
}

MempoolTxInfo CTxMemPool::EntryInfo(const GenTxid& id) const
{
    const UniqueLock lock{cs_mempool};
    return MakeTxInfo(GetEntry(id));
}

MempoolTxInfo CTxMemPool::InfoForRelay(const GenTxid& id, uint64_t last_sequence) const
{
    const UniqueLock lock{cs_mempool};
    const CTxMemPoolEntry* entry = GetEntry(id);
    // An entry with exactly this sequence number is already too new. The caller cannot tell a
    // transaction that is too new from one that is absent.
    return MakeTxInfo(entry && entry->GetSequence() < last_sequence ? entry : nullptr);
}

std::vector<MempoolTxInfo> CTxMemPool::AllEntryInfo() const
{
    const UniqueLock lock{cs_mempool};
    // A transaction that came back with a disconnected block arrived after its children.
    std::vector<std::pair<uint64_t, const CTxMemPoolEntry*>> entries;
    std::vector<uint64_t> turns(mapTx.size()); // by position
    entries.reserve(mapTx.size());
    for (const CTxMemPoolEntry* entry : GetSortedEntries()) {
        // A child never gets an earlier turn than its parents. With a parent that arrived as 9 and
        // a child as 3, the child gets turn 9 as well. The sorted entries have parents first, so
        // the turn of each parent is known by the time its child needs it.
        uint64_t turn = entry->GetArrival();
        for (const CTxMemPoolEntry* parent : entry->GetMemPoolParentsConst()) {
            turn = std::max(turn, turns[parent->GetRandomizedPosition()]);
        }
        turns[entry->GetRandomizedPosition()] = turn;
        entries.emplace_back(turn, entry);
    }
    // Must be stable: parent and child can share a turn, and then only the order from
    // GetSortedEntries() keeps the parent in front.
    std::ranges::stable_sort(entries, {}, &std::pair<uint64_t, const CTxMemPoolEntry*>::first);

    std::vector<MempoolTxInfo> infos;
    infos.reserve(entries.size());
    for (const auto& [turn, entry] : entries) infos.push_back(MakeTxInfo(entry));
    return infos;
}

bool CTxMemPool::IsOutpointSpent(const COutPoint& outpoint) const
{
    const UniqueLock lock{cs_mempool};
    return mapNextTx.contains(outpoint);
}

void CTxMemPool::GetAncestryCounts(const uint256& txid, size_t& ancestors, size_t& descendants,
                                   size_t* ancestor_size, CAmount* ancestor_fees) const
{
    const UniqueLock lock{cs_mempool};
    const CTxMemPoolEntry* entry = GetEntry(txid);
    ancestors = entry ? entry->GetCountWithAncestors() : 0;
    // The count comes from the root ancestor, so it can be larger than the number of descendants
    // of this entry.
    descendants = entry ? MaxRootDescendantCount(*entry) : 0;
    if (ancestor_size) *ancestor_size = entry ? entry->GetSizeWithAncestors() : 0;
    if (ancestor_fees) *ancestor_fees = entry ? entry->GetModFeesWithAncestors() : 0;
}

bool CTxMemPool::DepthAndScoreBefore(const uint256& a, const uint256& b, bool by_wtxid) const
{
    const UniqueLock lock{cs_mempool};
    const auto find = [&](const uint256& hash) {
        return GetEntry(by_wtxid ? GenTxid::Wtxid(hash) : GenTxid::Txid(hash));
    };
    const CTxMemPoolEntry* entry_b = find(b);
    // Testing the second one first keeps the order strict. When both are absent neither comes
    // before the other, and when only the first is absent it goes ahead.
    if (!entry_b) return false;
    const CTxMemPoolEntry* entry_a = find(a);
    return !entry_a || DepthAndScoreOrder{}(*entry_a, *entry_b);
}

const CTxMemPoolEntry* CTxMemPool::GetEntry(const uint256& txid) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    const auto found = mapTx.find(txid);
    return found == mapTx.end() ? nullptr : &*found;
}

const CTxMemPoolEntry* CTxMemPool::GetEntry(const GenTxid& id) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    if (!id.IsWtxid()) return GetEntry(id.GetHash());
    const auto& entries = mapTx.get<ByWtxid>();
    const auto found = entries.find(id.GetHash());
    return found == entries.end() ? nullptr : &*found;
}

EntrySet CTxMemPool::FindEntrySet(const std::set<uint256>& txids) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    EntrySet entries;
    for (const uint256& txid : txids) {
        // The end is only a hint for the insertion; a wrong one costs time, but the order stays
        // right.
        if (const CTxMemPoolEntry* entry = GetEntry(txid)) entries.insert(entries.end(), entry);
    }
    return entries;
}

std::vector<const CTxMemPoolEntry*> CTxMemPool::FindEntryList(std::span<const uint256> txids) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    EntryList entries;
    entries.reserve(txids.size());
    for (const uint256& txid : txids) {
        const CTxMemPoolEntry* entry = GetEntry(txid);
        // All or nothing, so a caller never works on part of a list. An empty input gives the same
        // empty result. Otherwise the order is that of the input.
        if (!entry) return {};
        entries.push_back(entry);
    }
    return entries;
}

const CTransaction* CTxMemPool::FindSpender(const COutPoint& outpoint) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    const auto found = mapNextTx.find(outpoint);
    return found == mapNextTx.end() ? nullptr : &found->second->GetTx();
}

bool CTxMemPool::SpendsNoMempoolOutputs(const CTransaction& tx) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    // Looks only for the transaction that an input names, not for whether that transaction has
    // such an output.
    return std::none_of(tx.vin.begin(), tx.vin.end(),
                        [&](const CTxIn& input) { return GetEntry(input.prevout.hash) != nullptr; });
}

std::vector<const CTxMemPoolEntry*> CTxMemPool::GetSortedEntries() const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    EntryList entries;
    entries.reserve(mapTx.size());
    for (const CTxMemPoolEntry& entry : mapTx) entries.push_back(&entry);
    std::sort(entries.begin(), entries.end(), [](const CTxMemPoolEntry* a, const CTxMemPoolEntry* b) {
        return DepthAndScoreOrder{}(*a, *b);
    });
    return entries;
}

size_t CTxMemPool::DynamicMemoryUsage() const
{
    const UniqueLock lock{cs_mempool};
    // Counted by its pointers alone, like an entry by a fixed size: limits mean the same everywhere.
    const size_t list_usage = AllocationUsage(txns_randomized.capacity() * sizeof(TransactionRef));
    // Needs no walk through the entries, since m_inner_usage is kept current as entries and links
    // change. A transaction with two inputs and no delta counts 416 + 2 * 64 = 544, plus its inner
    // usage and its share of the list.
    return ENTRY_USAGE * mapTx.size() + SPEND_USAGE * mapNextTx.size() +
           FEE_DELTA_USAGE * m_fee_deltas.size() + list_usage + m_inner_usage;
}

// What the operator adds to fees.

void CTxMemPool::PrioritiseTransaction(const uint256& txid, CAmount delta)
{
    const UniqueLock lock{cs_mempool};
    // Starts at 0 for a new txid. Deltas add up over calls and are kept for absent transactions
    // too, so that ApplyDelta() can find them later.
    CAmount& stored_delta = m_fee_deltas[txid];
    stored_delta = AddSaturating(stored_delta, delta);

    const CTxMemPoolEntry* entry = GetEntry(txid);
    if (entry) {
        FeeSum change = 0;
        // Relatives get the change that SetFeeDelta() reports and not the argument, because the
        // sum may have been capped. Sizes and counts stay as they are, hence the zeros.
        Modify(*entry, [&](CTxMemPoolEntry& changed) { change = changed.SetFeeDelta(stored_delta); });
        for (const CTxMemPoolEntry* ancestor : CollectAncestors(*entry)) {
            Modify(*ancestor, [&](CTxMemPoolEntry& changed) { changed.AdjustDescendantState(0, change, 0); });
        }
        for (const CTxMemPoolEntry* descendant : WithDescendants({entry})) {
            // WithDescendants() gives the entry itself too, and that one was dealt with above.
            if (descendant == entry) continue;
            Modify(*descendant,
                   [&](CTxMemPoolEntry& changed) { changed.AdjustAncestorState(0, change, 0, 0); });
        }
        ++m_updates;
    }

    const char* presence = entry ? "" : "not ";
    if (stored_delta == 0) {
        // Deltas of 1000 and -1000 cancel out and leave no element behind. The reference
        // stored_delta is dead from here on, so this branch must not read it again.
        m_fee_deltas.erase(txid);
        LOG_INFO("PrioritiseTransaction: %s (%sin mempool) delta cleared\n", txid.ToString(), presence);
    } else {
        LOG_INFO("PrioritiseTransaction: %s (%sin mempool) fee += %s, new delta=%s\n", txid.ToString(),
                 presence, FormatCoinAmount(delta), FormatCoinAmount(stored_delta));
    }
}

void CTxMemPool::ApplyDelta(const uint256& txid, CAmount& fee) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    const auto found = m_fee_deltas.find(txid);
    if (found != m_fee_deltas.end()) fee = AddSaturating(fee, found->second);
}

std::vector<PrioritisedTxInfo> CTxMemPool::ListFeeDeltas() const
{
    const UniqueLock lock{cs_mempool};
    std::vector<PrioritisedTxInfo> infos;
    infos.reserve(m_fee_deltas.size());
    for (const auto& [txid, delta] : m_fee_deltas) {
        const CTxMemPoolEntry* entry = GetEntry(txid);
        infos.push_back(
            {entry != nullptr, delta, entry ? std::optional{entry->GetModifiedFee()} : std::nullopt, txid});
    }
    return infos;
}

// Unbroadcast transactions, and the mempool file.

void CTxMemPool::AddUnbroadcastTx(const uint256& txid)
{
    const UniqueLock lock{cs_mempool};
    if (GetEntry(txid)) m_unbroadcast_txids.insert(txid);
}

void CTxMemPool::RemoveUnbroadcastTx(const uint256& txid, bool unchecked)
{
    const UniqueLock lock{cs_mempool};
    // Only a transaction that was really in the set is logged, so callers may call this for any
    // txid.
    if (m_unbroadcast_txids.erase(txid) == 0) return;
    LOG_DEBUG(LogCategory::MEMPOOL, "Removed %i from set of unbroadcast txns%s\n", txid.ToString(),
              unchecked ? " before confirmation that txn was sent out" : "");
}

std::set<uint256> CTxMemPool::GetUnbroadcastTxs() const
{
    const UniqueLock lock{cs_mempool};
    return m_unbroadcast_txids;
}

size_t CTxMemPool::CountUnbroadcastTxs() const
{
    const UniqueLock lock{cs_mempool};
    return m_unbroadcast_txids.size();
}

bool CTxMemPool::IsUnbroadcast(const uint256& txid) const
{
    const UniqueLock lock{cs_mempool};
    return m_unbroadcast_txids.contains(txid);
}

void CTxMemPool::MarkLoadAttempted(bool attempted)
{
    const UniqueLock lock{cs_mempool};
    m_load_attempted = attempted;
}

bool CTxMemPool::WasLoadAttempted() const
{
    const UniqueLock lock{cs_mempool};
    return m_load_attempted;
}

// Insertion and links.

void CTxMemPool::addNewTransaction(const CTxMemPoolEntry& entry, const EntrySet& ancestors)
{
    // The entry must already be in mapTx, because its address is stored and Modify() looks up its
    // position from it. The ancestors must be complete and must not include the entry.
    m_inner_usage += entry.DynamicMemoryUsage();
    for (const CTxIn& input : entry.GetTx().vin) mapNextTx.try_emplace(input.prevout, &entry);
    // Comes before AdjustAncestorsOf(), which reads these parent links to enter the children on
    // the other side.
    for (const CTxMemPoolEntry* parent : FindParents(entry.GetTx()))
        UpdateParentLink(entry, *parent, /*add=*/true);
    AdjustAncestorsOf(entry, ancestors, /*add=*/true);
    AddAncestorTotals(entry, ancestors);

    ++m_updates;
    m_total_tx_size += entry.GetTxSize();
    // The base fee, without deltas, which is why PrioritiseTransaction() leaves this total alone.
    m_total_fee += entry.GetFee();
    // Taken before the push, so it is the index that the new element gets: 0 for the first one.
    entry.m_randomized_position = txns_randomized.size();
    txns_randomized.push_back({entry.GetWtxid(), entry.GetSharedTx()});
}

void CTxMemPool::UpdateLink(EntrySet& links, const CTxMemPoolEntry& relative, bool add)
{
    if (add) {
        // Usage changes only when the set does, so adding a link twice or erasing an absent one
        // cannot skew the sum. Each side counts separately: a parent and child linked both ways
        // count 2 * 64 = 128.
        if (links.insert(&relative).second) m_inner_usage += LINK_USAGE;
    } else {
        m_inner_usage -= LINK_USAGE * links.erase(&relative);
    }
}

void CTxMemPool::UpdateChildLink(const CTxMemPoolEntry& entry, const CTxMemPoolEntry& child, bool add)
{
    UpdateLink(entry.m_children, child, add);
}

void CTxMemPool::UpdateParentLink(const CTxMemPoolEntry& entry, const CTxMemPoolEntry& parent, bool add)
{
    UpdateLink(entry.m_parents, parent, add);
}

// Adds an entry to what its relatives above know of their descendants, or takes it out.
void CTxMemPool::AdjustAncestorsOf(const CTxMemPoolEntry& entry, const EntrySet& ancestors, bool add)
{
    // Only direct parents have a child link, but every ancestor has the entry in its totals. An
    // entry of 250 bytes with a modified fee of 1000 adds 250, 1000 and 1 to each, and taking it
    // out subtracts the same. The parent links of the entry must still be there, and they stay
    // untouched.
    for (const CTxMemPoolEntry* parent : entry.m_parents) UpdateChildLink(*parent, entry, add);
    const int sign = add ? 1 : -1;
    for (const CTxMemPoolEntry* ancestor : ancestors) {
        Modify(*ancestor, [&](CTxMemPoolEntry& changed) {
            changed.AdjustDescendantState(sign * entry.GetTxSize(), sign * entry.GetModifiedFee(), sign);
        });
    }
}

void CTxMemPool::AddAncestorTotals(const CTxMemPoolEntry& entry, const EntrySet& ancestors)
{
    if (ancestors.empty()) return;
    // Adds up what each ancestor has by itself, not its totals, which overlap. For a chain of A
    // with 100 bytes and B with 200, a child gets 300; with the totals, A would count twice and
    // give 400. One Modify() at the end moves the entry in the orders once.
    int64_t size = 0;
    FeeSum fees = 0;
    int64_t sigop_cost = 0;
    for (const CTxMemPoolEntry* ancestor : ancestors) {
        size += ancestor->GetTxSize();
        fees += ancestor->GetModifiedFee();
        sigop_cost += ancestor->GetSigOpCost();
    }
    Modify(entry, [&](CTxMemPoolEntry& changed) {
        changed.AdjustAncestorState(size, fees, static_cast<int64_t>(ancestors.size()), sigop_cost);
    });
}
