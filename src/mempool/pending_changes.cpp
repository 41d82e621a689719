/*
 * Stages a replacement or package outside the mempool, so that it can be judged before anything
 * changes. StageAddition builds entries in a separate container, CalculateAncestors and
 * CalculateChunks examine them against the current mempool, and Commit removes the replaced
 * entries and moves the staged ones in. Without a Commit, the mempool's entries stay as they were.
 * The sets and lists here hold pointers to entries, so they rely on entries keeping their
 * addresses.
 */
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <functional>

CTxMemPool::PendingChanges::PendingChanges(CTxMemPool& mempool) : m_mempool{mempool}
{
    const UniqueLock lock{m_mempool.cs_mempool};
    // A mempool can have one such object at a time. The flag stays up until the destructor runs,
    // also after a Commit.
    FATAL_CHECK(!m_mempool.m_pending_changes_exist);
    m_mempool.m_pending_changes_exist = true;
}

CTxMemPool::PendingChanges::~PendingChanges()
{
    const UniqueLock lock{m_mempool.cs_mempool};
    m_mempool.m_pending_changes_exist = false;
}

const CTxMemPoolEntry& CTxMemPool::PendingChanges::StageAddition(const MempoolCandidate& candidate)
{
    const UniqueLock lock{m_mempool.cs_mempool};
    // The arrival number is used up even if the entry is never committed.
    const auto [position, inserted] = m_staged.emplace(candidate, m_mempool.m_arrivals++);
    FATAL_CHECK(inserted);
    CAmount delta = 0;
    m_mempool.ApplyDelta(candidate.tx->GetHash(), delta);
    // Goes through modify because the new fee changes the scores, by which the container may have
    // to place the entry anew.
    if (delta != 0) m_staged.modify(position, [&](CTxMemPoolEntry& entry) { entry.SetFeeDelta(delta); });
    m_additions.push_back(&*position);
    return *position;
}

util::Outcome<EntrySet> CTxMemPool::PendingChanges::CalculateAncestors(const CTxMemPoolEntry& entry,
                                                                       const MemPoolLimits& limits)
{
    // The entry alone is the key, so a hit returns the earlier set whatever the limits are now.
    // Failures are not kept, and asking again with wider limits calculates afresh.
    if (const auto known = m_ancestors.find(&entry); known != m_ancestors.end()) return known->second;
    const UniqueLock lock{m_mempool.cs_mempool};
    auto ancestors = m_mempool.CollectAncestorsWithinLimits(entry, limits);
    if (ancestors) m_ancestors.emplace(&entry, *ancestors);
    return ancestors;
}

void CTxMemPool::PendingChanges::Commit()
{
    FATAL_CHECK(cs_main.IsHeld());
    const UniqueLock lock{m_mempool.cs_mempool};
    m_mempool.ApplyPendingChanges(*this);
    // The removals point to entries that have just left the mempool, so these pointers must not
    // outlive the commit.
    m_additions.clear();
    m_ancestors.clear();
    m_removals.clear();
}

void CTxMemPool::ApplyPendingChanges(PendingChanges& changes)
{
    std::vector<TransactionRef> replaced;
    // Shares ownership of the transactions before RemoveSet drops their entries, as
    // RemoveUnpaidParents needs them at the end.
    for (const CTxMemPoolEntry* entry : changes.m_removals) replaced.push_back(entry->GetSharedTx());
    RemoveSet(changes.m_removals, /*update_descendants=*/false, MemPoolRemovalReason::REPLACED);
    for (const CTxMemPoolEntry* entry : changes.m_additions) {
        // Later members of a package may have parents in it, which entered only just now.
        const bool is_first = entry == changes.m_additions.front();
        // The results are dereferenced at once, so NoLimits is passed to keep a limit from
        // refusing them. The first entry can reuse a set cached before the commit.
        const EntrySet ancestors{is_first ? *changes.CalculateAncestors(*entry, MemPoolLimits::NoLimits())
                                          : *CollectAncestorsWithinLimits(*entry, MemPoolLimits::NoLimits())};
        // Moves the node itself, as entries cannot be copied. The pointer in m_additions therefore
        // stays valid for addNewTransaction.
        const auto moved = mapTx.insert(changes.m_staged.extract(changes.m_staged.iterator_to(*entry)));
        FATAL_CHECK(moved.inserted);
        addNewTransaction(*entry, ancestors);
    }
    RemoveUnpaidParents(replaced);
}

util::Outcome<CTxMemPool::PendingChanges::Chunks> CTxMemPool::PendingChanges::CalculateChunks() const
{
    const UniqueLock lock{m_mempool.cs_mempool};
    // The steps below rely on this check: with at most one parent or one child per removal, a
    // cluster is a single transaction or a pair.
    if (auto error = CheckOneParentOneChildTopology(m_removals)) return UntranslatedString(*error);

    const auto chunk_of = [](const CTxMemPoolEntry& entry) {
        return FeeAndSize{entry.GetModifiedFee(), entry.GetTxSize()};
    };
    Chunks chunks;
    for (const CTxMemPoolEntry* entry : m_removals) {
        // A parent is counted with its child.
        if (entry->GetCountWithDescendants() > 1) continue;
        const FeeAndSize alone{chunk_of(*entry)};
        if (entry->GetCountWithAncestors() <= 1) {
            chunks.before.push_back(alone);
            continue;
        }
        const FeeAndSize pair{entry->GetModFeesWithAncestors(),
                              static_cast<int32_t>(entry->GetSizeWithAncestors())};
        // A child that pays a higher rate than the pair lifts its parent, and both form one chunk:
        // a parent of 100 for 100 bytes and a child of 500 for 100 make 600 for 200. With the fees
        // swapped, the child's rate of 1 is below the pair's 3, so the parent (500 for 100) and
        // the child become separate chunks.
        if (HasHigherFeerate(alone, pair)) {
            chunks.before.push_back(pair);
        } else {
            chunks.before.push_back(pair - alone);
            chunks.before.push_back(alone);
        }
    }

    // All additions count as one chunk, whatever their separate rates.
    FeeAndSize replacement;
    for (const CTxMemPoolEntry* entry : m_additions) replacement += chunk_of(*entry);
    chunks.after.push_back(replacement);
    for (const CTxMemPoolEntry* entry : m_removals) {
        const EntrySet& parents = entry->GetMemPoolParentsConst();
        // A parent that stays when its child is replaced was counted with that child before, so it
        // must appear on the other side too, now with its own fee alone.
        if (!parents.empty() && !m_removals.contains(*parents.begin())) {
            chunks.after.push_back(chunk_of(**parents.begin()));
        }
    }

    std::sort(chunks.before.begin(), chunks.before.end(), std::greater{});
    std::sort(chunks.after.begin(), chunks.after.end(), std::greater{});
    return chunks;
}

// Returns the first violation as text, or nothing when each entry has at most one relative, who in
// turn has no other. The stored counts include the entry itself, hence the subtraction of 1.
std::optional<std::string> CheckOneParentOneChildTopology(const EntrySet& entries)
{
    using tinyformat::formatString;
    for (const CTxMemPoolEntry* entry : entries) {
        const std::string txid{entry->GetTxid().ToString()};
        const int64_t ancestors = entry->GetCountWithAncestors() - 1;
        const int64_t descendants = entry->GetCountWithDescendants() - 1;
        if (ancestors > 1) return formatString("%s has %u ancestors, max 1 allowed", txid, ancestors);
        if (descendants > 1) return formatString("%s has %u descendants, max 1 allowed", txid, descendants);
        if (ancestors == 1 && descendants == 1) {
            return formatString("%s has both ancestor and descendant, exceeding cluster limit of 2", txid);
        }
        if (descendants == 1) {
            const CTxMemPoolEntry& child = **entry->GetMemPoolChildrenConst().begin();
            // The child counts itself and this parent, which makes 2; a count of 3 means that it
            // has another ancestor.
            if (child.GetCountWithAncestors() > 2) {
                return formatString("%s is not the only parent of child %s", txid,
                                    child.GetTxid().ToString());
            }
        }
        if (ancestors == 1) {
            const CTxMemPoolEntry& parent = **entry->GetMemPoolParentsConst().begin();
            // Likewise seen from the child: a parent with two children counts 3 and is refused,
            // even if the second child is not in the set.
            if (parent.GetCountWithDescendants() > 2) {
                return formatString("%s is not the only child of parent %s", txid,
                                    parent.GetTxid().ToString());
            }
        }
    }
    return std::nullopt;
}
