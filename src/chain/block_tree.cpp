/*
 * Holds the known headers as a tree and keeps up to date what follows from it: chain sums, failure
 * marks, the best header and the candidates for the tip. A header enters through AddHeader and its
 * data through AddData. A block whose ancestors all have their transactions goes on to Link;
 * another waits under its parent in m_waiting until that is linked. Entries made by FindOrCreate
 * get their derived values from Connect. Entries point at each other and at their own keys, so
 * their addresses must stay the same.
 */
#include "chain/block_tree.h"

#include "logging/logger.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/version.h"

#include <algorithm>
#include <limits>

namespace {

bool HasFailed(const CBlockIndex& entry) { return entry.nStatus & BLOCK_FAILED_MASK; }

// Unlike RaiseValidityLevel, this can also lower the level, and it works on failed entries.
void SetValidity(CBlockIndex& entry, BlockStatus level)
{
    entry.nStatus = (entry.nStatus & ~BLOCK_VALID_MASK) | level;
}

// Keeps the one with more work.
void Consider(auto*& best, auto& entry)
{
    // With equal work the earlier choice stays, so the order of calls matters.
    if (!best || best->nChainWork < entry.nChainWork) best = &entry;
}

// A block that was connected to the coins of a snapshot counts as unconnected once that is given up. True
// when the entry has changed.
bool ForgetLostConnection(CBlockIndex& entry)
{
    const CBlockIndex& parent = *entry.pprev;
    const auto is_connected = [](const CBlockIndex& one) {
        return (one.nStatus & BLOCK_VALID_MASK) > BLOCK_VALID_TRANSACTIONS;
    };
    // Works upwards through a branch if parents come first: when 101 loses its level because 100
    // is unconnected, 102 then finds 101 unconnected and follows. Children of the first block are
    // left alone, whatever its level.
    if (!parent.pprev || is_connected(parent) || !is_connected(entry)) return false;
    SetValidity(entry, BLOCK_VALID_TRANSACTIONS);
    return true;
}

// A block whose data is gone before that of its ancestors came counts as never received.
void ForgetTransactions(CBlockIndex& entry)
{
    entry.nTx = 0;
    SetValidity(entry, BLOCK_VALID_TREE);
}

} // namespace

bool BlockIndexWorkOrder::operator()(const CBlockIndex* a, const CBlockIndex* b) const
{
    // The best block sorts last: the one with more work, then with the lower sequence id. The
    // address only makes the order total, so that two different entries are never equal.
    if (a->nChainWork != b->nChainWork) return a->nChainWork < b->nChainWork;
    if (a->nSequenceId != b->nSequenceId) return a->nSequenceId > b->nSequenceId;
    return std::greater<const CBlockIndex*>{}(a, b);
}

size_t BlockHashHasher::operator()(const uint256& hash) const noexcept
{
    // A block hash is already well mixed, so eight of its bytes serve as they are.
    return ReadLittleEndian64(hash.data());
}

BlockTree::BlockTree(const RecursiveMutex& lock, SubsidyFunction subsidy_of)
    : m_lock{lock}, m_subsidy_of{std::move(subsidy_of)}
{
}

CBlockIndex* BlockTree::Find(const uint256& hash)
{
    FATAL_CHECK(m_lock.IsHeld());
    const auto found = m_entries.find(hash);
    return found == m_entries.end() ? nullptr : &found->second;
}

const CBlockIndex* BlockTree::Find(const uint256& hash) const
{
    FATAL_CHECK(m_lock.IsHeld());
    const auto found = m_entries.find(hash);
    return found == m_entries.end() ? nullptr : &found->second;
}

CBlockIndex& BlockTree::AddHeader(const CBlockHeader& header)
{
    FATAL_CHECK(m_lock.IsHeld());
    // A header that is already known leaves its entry untouched, with its data and marks.
    const auto [found, created] = m_entries.try_emplace(header.GetHash(), header);
    CBlockIndex& entry = found->second;
    if (!created) return entry;

    entry.phashBlock = &found->first;
    // With an unknown parent the entry stays at height 0 like a first block, so parents must be
    // added before their children.
    entry.pprev = Find(header.hashPrevBlock);
    if (entry.pprev) {
        entry.nHeight = entry.pprev->nHeight + 1;
        entry.SetSkipPointer();
    }
    AccumulateChain(entry);
    // Comes before the failure mark, because RaiseValidityLevel refuses failed entries.
    entry.RaiseValidityLevel(BLOCK_VALID_TREE);
    if (entry.pprev && HasFailed(*entry.pprev)) {
        entry.nStatus |= BLOCK_FAILED_ANCESTOR;
        Consider(m_most_work_failed, entry);
    } else {
        Consider(m_best_header, entry);
    }
    MarkDirty(entry);
    return entry;
}

// Fills what an entry carries on from its ancestors.
void BlockTree::AccumulateChain(CBlockIndex& entry) const
{
    const CBlockIndex* parent = entry.pprev;
    // Only the parent's sums are read, so they must be final before those of its children are
    // made.
    entry.nChainWork = (parent ? parent->nChainWork : arith_uint256{}) + GetBlockWork(entry);
    entry.nMaxAncestorTime = parent ? std::max(parent->nMaxAncestorTime, entry.nTime) : entry.nTime;
    // The first block adds nothing to the issued amount; the sum starts with its child.
    entry.m_chain_issued = parent ? parent->m_chain_issued + m_subsidy_of(entry) : 0;
}

void BlockTree::AddData(CBlockIndex& entry, uint32_t tx_count, const FlatFilePos& position)
{
    FATAL_CHECK(m_lock.IsHeld());
    entry.nTx = tx_count;
    entry.nFile = position.nFile;
    entry.nBlockFilePos = position.nPos;
    entry.nUndoFilePos = 0;
    entry.nStatus |= BLOCK_HAVE_DATA;
    // A block that was connected before keeps its higher level when its data comes in again.
    if ((entry.nStatus & BLOCK_VALID_MASK) < BLOCK_VALID_TRANSACTIONS) {
        SetValidity(entry, BLOCK_VALID_TRANSACTIONS);
    }
    MarkDirty(entry);

    // A parent has a count only once the transactions of its whole chain are accounted for, so
    // this one test covers all ancestors.
    if (!entry.pprev || entry.pprev->HaveNumChainTxs()) {
        Link(entry);
    } else {
        Await(*entry.pprev, entry);
    }
}

void BlockTree::CountTransactions(CBlockIndex& entry)
{
    const uint64_t tx_count = entry.nTx + (entry.pprev ? entry.pprev->m_chain_tx_count : 0);
    // A count of 0 means there is none yet. If an existing one differs, that is only logged and
    // the new sum replaces it.
    if (entry.HaveNumChainTxs() && entry.m_chain_tx_count != tx_count) {
        LOG_WARNING(
            "Internal bug detected: block %d has unexpected m_chain_tx_count %i that should be %i (%s "
            "%s). Please report this issue here: %s\n",
            entry.nHeight, entry.m_chain_tx_count, tx_count, PRODUCT_NAME, FullVersionString(),
            QUORVANE_ISSUE_ADDRESS);
    }
    entry.m_chain_tx_count = tx_count;
}

// Makes a block a candidate for the tip, and with it all those that only waited for its transactions.
void BlockTree::Link(CBlockIndex& first)
{
    // The list grows while it is walked, hence the index instead of iterators. Parents come before
    // their children, so each count can build on a finished one. If 101 arrives after 102 and 103,
    // linking 101 adds 102, and that adds 103.
    std::vector<CBlockIndex*> blocks{&first};
    // In the order of their arrival: of two blocks with equal work the first one counts.
    for (size_t next = 0; next < blocks.size(); ++next) {
        CBlockIndex& entry = *blocks[next];
        // The base has its count from the snapshot, and its place as the tip of a chain, now or once.
        if (&entry == m_snapshot_base) {
            ChangePlace(entry, entry.nSequenceId);
        } else {
            CountTransactions(entry);
            ChangePlace(entry, m_next_sequence_id++);
        }
        const auto [begin, end] = m_waiting.equal_range(&entry);
        for (auto child = begin; child != end; ++child) blocks.push_back(child->second);
        // The children are in the list now; left here, they would be linked a second time.
        m_waiting.erase(begin, end);
    }
}

void BlockTree::Await(const CBlockIndex& parent, CBlockIndex& entry)
{
    // Data for one block can come in twice while its parent is still missing. A second record
    // would have Link handle it twice, and would outlast RemoveData, which erases one.
    const auto [begin, end] = m_waiting.equal_range(&parent);
    if (std::none_of(begin, end, [&](const auto& waiting) { return waiting.second == &entry; })) {
        m_waiting.emplace(&parent, &entry);
    }
}

void BlockTree::RemoveData(CBlockIndex& entry)
{
    FATAL_CHECK(m_lock.IsHeld());
    entry.nStatus &= ~BLOCK_HAVE_MASK;
    entry.nFile = 0;
    entry.nBlockFilePos = 0;
    entry.nUndoFilePos = 0;
    // When the chain count is known, nTx stays, so the sums of the descendants still hold without
    // the data on disk.
    if (!entry.HaveNumChainTxs()) ForgetTransactions(entry);
    MarkDirty(entry);

    // A block without data must not become a candidate when its parent's transactions arrive.
    const auto [begin, end] = m_waiting.equal_range(entry.pprev);
    const auto waiting = std::find_if(begin, end, [&](const auto& one) { return one.second == &entry; });
    if (waiting != end) m_waiting.erase(waiting);
}

void BlockTree::StartFromSnapshot(CBlockIndex& base, uint64_t chain_tx_count)
{
    FATAL_CHECK(m_lock.IsHeld());
    // Must be set before Link, which would otherwise replace the given count by a sum over
    // ancestors that may lack their transactions.
    m_snapshot_base = &base;
    base.m_chain_tx_count = chain_tx_count;
    Link(base); // newer blocks may have been stored before
    for (TipCandidates* candidates : m_followed) candidates->ChooseAnew();
}

void BlockTree::MarkFailed(CBlockIndex& entry)
{
    FATAL_CHECK(m_lock.IsHeld());
    entry.nStatus |= BLOCK_FAILED_VALID;
    MarkDirty(entry);
    // The entry is already marked and thus passed over, and GetAncestor gives null for lower
    // blocks, so only descendants get this mark.
    for (auto& [hash, other] : m_entries) {
        if (!HasFailed(other) && other.GetAncestor(entry.nHeight) == &entry) {
            other.nStatus |= BLOCK_FAILED_ANCESTOR;
            MarkDirty(other);
        }
    }
    ReviewFailures();
}

void BlockTree::ClearFailure(CBlockIndex& entry)
{
    FATAL_CHECK(m_lock.IsHeld());
    // Parents come first, so that the test of the parent's mark below sees whether it has just
    // been cleared.
    for (CBlockIndex* other : ListByHeight()) {
        if (!HasFailed(*other)) continue;
        // Ancestors are cleared along with the descendants, as the entry could not be valid on a
        // failed parent.
        const bool is_meant =
            other->GetAncestor(entry.nHeight) == &entry || entry.GetAncestor(other->nHeight) == other;
        // A block on a side branch keeps its mark if it failed by itself. If it was only marked
        // for an ancestor that is now cleared, it is cleared too: clearing 101 also clears 100,
        // and with it a sibling of 101 that merely inherited the failure.
        const bool failed_itself = !is_meant && (other->nStatus & BLOCK_FAILED_VALID);
        if (failed_itself || (other->pprev && HasFailed(*other->pprev))) continue;
        other->nStatus &= ~BLOCK_FAILED_MASK;
        MarkDirty(*other);
    }
    ReviewFailures();
}

// Finds anew what depends on the marks.
void BlockTree::ReviewFailures()
{
    // Consider only ever moves to more work, so a failed best header must go first to let one with
    // less work take its place.
    if (m_best_header && HasFailed(*m_best_header)) m_best_header = nullptr;
    m_most_work_failed = nullptr;
    for (TipCandidates* candidates : m_followed) {
        candidates->ChooseAnew();
        CBlockIndex* tip = candidates->m_chain.Tip();
        if (tip && !HasFailed(*tip)) Consider(m_best_header, *tip); // wins against others of equal work
    }
    // A full pass is needed, since after a change of marks the next best entry can be on any
    // branch.
    for (auto& [hash, entry] : m_entries) {
        if (HasFailed(entry)) {
            Consider(m_most_work_failed, entry);
        } else {
            Consider(m_best_header, entry);
        }
    }
}

void BlockTree::Prefer(CBlockIndex& entry)
{
    FATAL_CHECK(m_lock.IsHeld());
    // Starting from 0 makes the new id negative: with ids 4 and 7 among blocks of equal work the
    // entry gets -1, and another block preferred after it gets -2.
    int32_t lowest_id = 0;
    for (const auto& [hash, other] : m_entries) {
        if (other.nChainWork == entry.nChainWork) lowest_id = std::min(lowest_id, other.nSequenceId);
    }
    // Keeps the subtraction from overflowing; at the smallest number the id stays there.
    ChangePlace(entry, std::max(lowest_id, std::numeric_limits<int32_t>::min() + 1) - 1);
    for (TipCandidates* candidates : m_followed) candidates->DropWorseThanTip();
}

void BlockTree::ChangePlace(CBlockIndex& entry, int32_t sequence_id)
{
    // The id is part of BlockIndexWorkOrder, so the entry is taken out under its old id and
    // offered again under the new one. Changing it in place would break the order of a set sorted
    // that way.
    for (TipCandidates* candidates : m_followed) candidates->m_entries.erase(&entry);
    entry.nSequenceId = sequence_id;
    for (TipCandidates* candidates : m_followed) candidates->Offer(entry);
}

CBlockIndex* BlockTree::FindOrCreate(const uint256& hash)
{
    // A null hash stands for the missing parent of the first block. For others, a new entry holds
    // nothing but the pointer to its key, so a child can refer to a parent whose fields are filled
    // later.
    if (hash.IsNull()) return nullptr;
    const auto [found, created] = m_entries.try_emplace(hash);
    if (created) found->second.phashBlock = &found->first;
    return &found->second;
}

std::vector<CBlockIndex*> BlockTree::ListByHeight()
{
    std::vector<CBlockIndex*> entries;
    entries.reserve(m_entries.size());
    for (auto& [hash, entry] : m_entries) entries.push_back(&entry);
    std::ranges::sort(entries, BlockIndexHeightOrder{});
    return entries;
}

bool BlockTree::Connect(CBlockIndex* snapshot_base, uint64_t snapshot_tx_count)
{
    FATAL_CHECK(m_lock.IsHeld());
    m_waiting.clear(); // a second load finds them again
    m_snapshot_base = snapshot_base;
    if (snapshot_base) snapshot_base->m_chain_tx_count = snapshot_tx_count;

    int previous_height = -1;
    // Going up by height, each step can rely on the parent's sums, count, level, marks and skip
    // pointer from this same pass.
    for (CBlockIndex* entry : ListByHeight()) {
        // The lowest entry may have any height, but after it no height may be left out. Several
        // entries of one height are branches and pass.
        if (previous_height >= 0 && entry->nHeight > previous_height + 1) {
            LOG_ERROR("LoadBlockIndex: block index is non-contiguous, index of height %d missing\n",
                      previous_height + 1);
            return false;
        }
        previous_height = entry->nHeight;
        AccumulateChain(*entry);
        if (entry->nTx > 0) CountStoredTransactions(*entry);
        if (!entry->pprev) continue;
        // The child of the base is spared, as it may be connected to the snapshot's coins while
        // the base itself never was.
        if (entry->pprev != m_snapshot_base && ForgetLostConnection(*entry)) MarkDirty(*entry);
        // Marks the descendants in the same pass, since the parent's mark is settled by now.
        if (!HasFailed(*entry) && HasFailed(*entry->pprev)) {
            entry->nStatus |= BLOCK_FAILED_ANCESTOR;
            MarkDirty(*entry);
        }
        entry->SetSkipPointer();
    }
    // Runs last, because it compares work and reads marks that the loop has just set.
    ReviewFailures();
    return true;
}

void BlockTree::CountStoredTransactions(CBlockIndex& entry)
{
    const bool has_data = entry.nStatus & BLOCK_HAVE_DATA;
    const bool all_came = !entry.pprev || entry.pprev->HaveNumChainTxs();
    // Rebuilds the waiting list that Connect has emptied; the base can wait here too.
    if (!all_came && has_data) Await(*entry.pprev, entry);
    if (&entry == m_snapshot_base) return; // it has its count from the snapshot
    // An old count would make CountTransactions compare against it, and would make an incomplete
    // chain look complete to the children.
    entry.m_chain_tx_count = 0;
    if (all_came) {
        CountTransactions(entry);
    } else if (!has_data) {
        // With neither data nor complete ancestors, nothing is left to link later, so the block
        // has to be received again.
        ForgetTransactions(entry);
    }
}

std::vector<const CBlockIndex*> BlockTree::ListUnwritten() const
{
    std::vector<const CBlockIndex*> entries{m_dirty.begin(), m_dirty.end()};
    // Failed entries at or above m_forgivable on its branch are left out of the list, but they
    // stay in m_dirty and show up once they no longer fit this test.
    std::erase_if(entries, [this](const CBlockIndex* entry) {
        return m_forgivable && HasFailed(*entry) && entry->GetAncestor(m_forgivable->nHeight) == m_forgivable;
    });
    return entries;
}

void BlockTree::MarkWritten(const std::vector<const CBlockIndex*>& entries)
{
    // Only what was handed over is dropped, so entries left out of the list remain due. An entry
    // changed between the listing and this call would lose its mark.
    for (const CBlockIndex* entry : entries) m_dirty.erase(entry);
}
