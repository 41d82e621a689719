/*
 * Walks the family links between mempool entries to gather ancestors, descendants and whole
 * clusters, and compares families with the configured limits. WithRelatives does the plain walks
 * in both directions; marks left in the entries under the current epoch keep it from taking one
 * twice. The limit checks work on an ordered set of staged entries instead, because the order
 * decides which error is reported. UpdateTransactionsFromBlock changes the mempool: it links
 * listed entries with their spenders, corrects the totals on both sides, then drops what has too
 * many or too large ancestors. Walks share the marks, so each ends before the next begins.
 */
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "util/checks.h"
#include "util/translation.h"

#include <algorithm>

namespace {

// Larger families cost more time than anybody should be able to cause.
constexpr size_t MAX_CLUSTER_COUNT = 500;

template <typename... Args>
bilingual_str LimitError(tinyformat::FormatLiteral<sizeof...(Args)> format, const Args&... args)
{
    return UntranslatedString(tinyformat::formatString(format, args...));
}

// Both callers count the parents before they walk any further, one for a single transaction and
// one for a package, and report the failure in the same words.
bilingual_str TooManyParents(int64_t limit)
{
    return LimitError("too many unconfirmed parents [limit: %u]", limit);
}

} // namespace

// Looks at direct inputs only. An input whose transaction is not in the mempool adds nothing, and
// a parent that is spent from twice is in the set once.
EntrySet CTxMemPool::FindParents(const CTransaction& tx) const
{
    EntrySet parents;
    for (const CTxIn& input : tx.vin) {
        if (const CTxMemPoolEntry* parent = GetEntry(input.prevout.hash)) parents.insert(parent);
    }
    return parents;
}

// The list is result and queue at once: relatives are appended while the index moves on, and the
// walk is over when the index reaches the end. The starting entries are part of the result, and
// duplicates among them are dropped.
EntrySet CTxMemPool::WithRelatives(const EntryList& entries, Relatives relatives) const
{
    const EpochGuardScope epoch{m_epoch};
    EntryList found;
    for (const CTxMemPoolEntry* entry : entries) {
        if (!m_epoch.Visited(entry->m_mark)) found.push_back(entry);
    }
    // An index, because push_back may move the storage of the list and would invalidate iterators.
    for (size_t i = 0; i < found.size(); ++i) {
        for (const CTxMemPoolEntry* relative : (found[i]->*relatives)()) {
            if (!m_epoch.Visited(relative->m_mark)) found.push_back(relative);
        }
    }
    return EntrySet(found.begin(), found.end());
}

EntrySet CTxMemPool::WithAncestors(const EntryList& entries) const
{
    return WithRelatives(entries, &CTxMemPoolEntry::GetMemPoolParentsConst);
}

EntrySet CTxMemPool::WithDescendants(const EntryList& entries) const
{
    return WithRelatives(entries, &CTxMemPoolEntry::GetMemPoolChildrenConst);
}

// Starts from the parents, so the entry itself is not in the result, unlike with WithAncestors.
EntrySet CTxMemPool::CollectAncestors(const CTxMemPoolEntry& entry) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    return WithAncestors({entry.m_parents.begin(), entry.m_parents.end()});
}

// The set must already hold the descendants of whatever is in it. The early return relies on that,
// and merging a whole family at a time keeps it true for the next call with the same set.
void CTxMemPool::CollectDescendants(const CTxMemPoolEntry& entry, EntrySet& descendants) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    if (descendants.contains(&entry)) return;
    descendants.merge(WithDescendants({&entry}));
}

util::Outcome<EntrySet> CTxMemPool::CollectAncestorsWithinLimits(const CTxMemPoolEntry& entry,
                                                                 const MemPoolLimits& limits) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    EntrySet parents{FindParents(entry.GetTx())};
    // The entry counts itself: with a limit of 25, 24 parents pass and 25 do not.
    if (!parents.empty() && parents.size() + 1 > static_cast<uint64_t>(limits.ancestor_count)) {
        return TooManyParents(limits.ancestor_count);
    }
    return CheckAncestorDescendantLimits(entry.GetTxSize(), 1, std::move(parents), limits);
}

// The lowest txid goes first: where several limits break, this decides which one is reported.
util::Outcome<EntrySet> CTxMemPool::CheckAncestorDescendantLimits(int64_t entry_size, uint64_t entry_count,
                                                                  EntrySet staged,
                                                                  const MemPoolLimits& limits) const
{
    // An entry is either staged or in the ancestors, never in both, so the two sizes can be added
    // without counting it twice. With nothing staged no limit is compared at all, which is why
    // CheckPackageAncestorLimits compares the package's own totals first.
    EntrySet ancestors;
    int64_t total_size = entry_size;
    while (!staged.empty()) {
        const CTxMemPoolEntry& ancestor = **staged.begin();
        staged.erase(staged.begin());
        ancestors.insert(&ancestor);
        total_size += ancestor.GetTxSize();

        // The ancestor's total includes its own size. With a total of 100000 and a limit of
        // 101000, an entry of 1000 passes and one of 1001 does not.
        if (ancestor.GetSizeWithDescendants() + entry_size > limits.descendant_size_vbytes) {
            return LimitError("exceeds descendant size limit for tx %s [limit: %u]",
                              ancestor.GetTxid().ToString(), limits.descendant_size_vbytes);
        }
        if (ancestor.GetCountWithDescendants() + entry_count >
            static_cast<uint64_t>(limits.descendant_count)) {
            return LimitError("too many descendants for tx %s [limit: %u]", ancestor.GetTxid().ToString(),
                              limits.descendant_count);
        }
        if (total_size > limits.ancestor_size_vbytes) {
            return LimitError("exceeds ancestor size limit [limit: %u]", limits.ancestor_size_vbytes);
        }
        for (const CTxMemPoolEntry* parent : ancestor.m_parents) {
            if (!ancestors.contains(parent)) staged.insert(parent);
            // Checked while staging, so that a wide family ends the walk early. The check runs
            // only where an ancestor has parents; callers therefore have to compare the number of
            // entries staged at the start themselves.
            if (staged.size() + ancestors.size() + entry_count >
                static_cast<uint64_t>(limits.ancestor_count)) {
                return LimitError("too many unconfirmed ancestors [limit: %u]", limits.ancestor_count);
            }
        }
    }
    return ancestors;
}

// Treats the package as one entry with the summed size and count, so every ancestor found is
// charged with the whole package.
util::Outcome<void> CTxMemPool::CheckPackageAncestorLimits(const Package& package,
                                                           int64_t total_virtual_size) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    const MemPoolLimits& limits = m_opts.limits;
    const uint64_t count = package.size();
    if (count > static_cast<uint64_t>(limits.ancestor_count)) {
        return LimitError("package count %u exceeds ancestor count limit [limit: %u]", count,
                          limits.ancestor_count);
    }
    if (count > static_cast<uint64_t>(limits.descendant_count)) {
        return LimitError("package count %u exceeds descendant count limit [limit: %u]", count,
                          limits.descendant_count);
    }
    if (total_virtual_size > limits.ancestor_size_vbytes) {
        return LimitError("package size %u exceeds ancestor size limit [limit: %u]", total_virtual_size,
                          limits.ancestor_size_vbytes);
    }
    if (total_virtual_size > limits.descendant_size_vbytes) {
        return LimitError("package size %u exceeds descendant size limit [limit: %u]", total_virtual_size,
                          limits.descendant_size_vbytes);
    }

    EntrySet parents;
    for (const TransactionRef& tx : package) parents.merge(FindParents(*tx));
    if (!parents.empty() && parents.size() + count > static_cast<uint64_t>(limits.ancestor_count)) {
        return TooManyParents(limits.ancestor_count);
    }
    const auto ancestors =
        CheckAncestorDescendantLimits(total_virtual_size, count, std::move(parents), limits);
    // Not every member need descend from every ancestor found, so this check can be stricter than
    // the real families require. The added word admits that.
    if (!ancestors) return UntranslatedString("possibly " + OutcomeErrorText(ancestors).untranslated);
    return {};
}

uint64_t CTxMemPool::MaxRootDescendantCount(const CTxMemPoolEntry& entry) const
{
    // Only ancestors without parents in the mempool are compared. The walk includes the entry, so
    // one without parents reports its own count.
    int64_t greatest = 0;
    for (const CTxMemPoolEntry* ancestor : WithAncestors({&entry})) {
        if (ancestor->m_parents.empty()) greatest = std::max(greatest, ancestor->GetCountWithDescendants());
    }
    return greatest;
}

std::vector<const CTxMemPoolEntry*> CTxMemPool::CollectClusters(std::span<const uint256> txids) const
{
    FATAL_CHECK(cs_mempool.IsHeld());
    EntryList cluster{FindEntryList(txids)};
    const EpochGuardScope epoch{m_epoch};
    // The starting entries are marked first; otherwise the link back from a relative would append
    // them again.
    for (const CTxMemPoolEntry* entry : cluster) m_epoch.Visited(entry->m_mark);
    for (size_t i = 0; i < cluster.size(); ++i) {
        // 500 entries pass, 501 give an empty list. Callers cannot tell this from a search that
        // had no entries to start from.
        if (cluster.size() > MAX_CLUSTER_COUNT) return {};
        for (const EntrySet* relatives : {&cluster[i]->m_parents, &cluster[i]->m_children}) {
            for (const CTxMemPoolEntry* relative : *relatives) {
                if (!m_epoch.Visited(relative->m_mark)) cluster.push_back(relative);
            }
        }
    }
    return cluster;
}

// Expects parents before children in the list, since it is walked backwards. Listed transactions
// that are not in the mempool are skipped.
void CTxMemPool::UpdateTransactionsFromBlock(std::span<const uint256> txids)
{
    FATAL_CHECK(cs_main.IsHeld() && cs_mempool.IsHeld());
    const std::set<uint256> already_included(txids.begin(), txids.end());
    DescendantCache cache;
    std::set<uint256> to_drop;
    // Descendants before their ancestors, so that the cache helps.
    for (auto txid = txids.rbegin(); txid != txids.rend(); ++txid) {
        const CTxMemPoolEntry* entry = GetEntry(*txid);
        if (!entry) continue;
        for (uint32_t i = 0; i < entry->GetTx().vout.size(); ++i) {
            const auto spend = mapNextTx.find({*txid, i});
            // Spenders that are listed too are left alone here, and RelinkDescendants skips them
            // through the same set, so what listed entries count of each other stays as it is.
            if (spend == mapNextTx.end() || already_included.contains(spend->second->GetTxid())) continue;
            UpdateChildLink(*entry, *spend->second, /*add=*/true);
            UpdateParentLink(*spend->second, *entry, /*add=*/true);
        }
        RelinkDescendants(*entry, cache, already_included, to_drop);
    }
    // Only now: the cache holds pointers to entries.
    for (const uint256& txid : to_drop) {
        // An earlier round may have removed this one as a descendant, hence the new lookup. The
        // reference keeps the transaction alive while its entry is destroyed.
        if (const TransactionRef tx{get(txid)}) RemoveWithDescendants(*tx, MemPoolRemovalReason::SIZELIMIT);
    }
}

// The descendants of an entry, without walking again through those of cached ones.
CTxMemPool::EntryList CTxMemPool::CollectWithCache(const CTxMemPoolEntry& entry,
                                                   const DescendantCache& cache) const
{
    const EpochGuardScope epoch{m_epoch};
    EntryList descendants, to_walk;
    const auto meet = [&](const CTxMemPoolEntry* descendant, bool walk) REQUIRES(cs_mempool) {
        if (m_epoch.Visited(descendant->m_mark)) return;
        descendants.push_back(descendant);
        if (walk) to_walk.push_back(descendant);
    };
    for (const CTxMemPoolEntry* child : entry.m_children) meet(child, true);
    while (!to_walk.empty()) {
        const CTxMemPoolEntry& walked = *to_walk.back();
        to_walk.pop_back();
        for (const CTxMemPoolEntry* child : walked.m_children) {
            // Say T2 spends T1, T3 spends T2, and B, which is not listed, spends T3. For T1 the
            // walk meets T2, finds T3 cached and takes B from its list. T3 itself is not added,
            // which does no harm: cached entries are listed ones, and RelinkDescendants would skip
            // it.
            if (const auto cached = cache.find(child); cached == cache.end()) {
                meet(child, true);
            } else {
                for (const CTxMemPoolEntry* descendant : cached->second) meet(descendant, false);
            }
        }
    }
    return descendants;
}

// Makes an entry and the descendants that it did not know of count each other.
void CTxMemPool::RelinkDescendants(const CTxMemPoolEntry& entry, DescendantCache& cache,
                                   const std::set<uint256>& exclude, std::set<uint256>& to_drop)
{
    int64_t size = 0;
    FeeSum fees = 0;
    int64_t count = 0;
    for (const CTxMemPoolEntry* descendant : CollectWithCache(entry, cache)) {
        if (exclude.contains(descendant->GetTxid())) continue;
        size += descendant->GetTxSize();
        fees += descendant->GetModifiedFee();
        ++count;
        cache[&entry].push_back(descendant);
        Modify(*descendant, [&](CTxMemPoolEntry& changed) {
            changed.AdjustAncestorState(entry.GetTxSize(), entry.GetModifiedFee(), 1, entry.GetSigOpCost());
        });
        // Read after the change above, so the entry that was just added is included.
        if (descendant->GetCountWithAncestors() > m_opts.limits.ancestor_count ||
            descendant->GetSizeWithAncestors() > m_opts.limits.ancestor_size_vbytes) {
            to_drop.insert(descendant->GetTxid());
        }
    }
    // Without new descendants nothing is cached either, and a later walk simply goes through this
    // entry.
    if (count == 0) return;
    Modify(entry, [&](CTxMemPoolEntry& changed) { changed.AdjustDescendantState(size, fees, count); });
}
