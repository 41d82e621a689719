/*
 * Compares what each entry of the tree stores with what follows from its ancestors, and ends the
 * process at the first contradiction. The walk goes over the entries by height: a block's own
 * flags are joined with those its parent passed on, then held against its place, status,
 * transaction counts, candidacy and waiting list. The joined flags are kept per entry for the
 * children, so a parent must come before them. The caller must hold the tree's lock throughout.
 */
#include "chain/block_tree.h"
#include "util/checks.h"

#include <algorithm>

namespace {

// What is true of a block when it is true of any block from the genesis block to it.
enum PathFlags : uint8_t {
    PATH_INVALID = 1,
    PATH_MISSING = 2,         // without data
    PATH_NEVER_PROCESSED = 4, // its transactions were never known
    PATH_NOT_TREE_VALID = 8,
    PATH_NOT_TRANSACTIONS_VALID = 16,
    PATH_NOT_CHAIN_VALID = 32,
    PATH_NOT_SCRIPTS_VALID = 64,
};
// Below a snapshot's base nothing has to be there yet: it starts these anew.
constexpr uint8_t PATH_FLAGS_BEYOND_SNAPSHOT = PATH_INVALID | PATH_NOT_TREE_VALID;

constexpr uint32_t VALID_CHAIN = 4;

// Validity levels are ordered, so a low one sets several flags at once: a block that stops at
// BLOCK_VALID_TRANSACTIONS gets both PATH_NOT_CHAIN_VALID and PATH_NOT_SCRIPTS_VALID.
uint8_t OwnPathFlags(const CBlockIndex& entry)
{
    uint8_t flags = 0;
    if (entry.nStatus & BLOCK_FAILED_VALID) flags |= PATH_INVALID;
    if (!(entry.nStatus & BLOCK_HAVE_DATA)) flags |= PATH_MISSING;
    if (entry.nTx == 0) flags |= PATH_NEVER_PROCESSED;
    // A block without a parent takes no validity flags, so its stored level is never held against
    // its descendants.
    if (!entry.pprev) return flags;
    const uint32_t validity = entry.nStatus & BLOCK_VALID_MASK;
    if (validity < BLOCK_VALID_TREE) flags |= PATH_NOT_TREE_VALID;
    if (validity < BLOCK_VALID_TRANSACTIONS) flags |= PATH_NOT_TRANSACTIONS_VALID;
    if (validity < VALID_CHAIN) flags |= PATH_NOT_CHAIN_VALID;
    if (validity < BLOCK_VALID_SCRIPTS) flags |= PATH_NOT_SCRIPTS_VALID;
    return flags;
}

} // namespace

// Checks one block after the other, parents first.
class BlockTreeCheck
{
public:
    BlockTreeCheck(const BlockTree& tree, bool have_pruned)
        : m_tree{tree}, m_have_pruned{have_pruned}, m_snapshot_base{tree.m_snapshot_base}
    {
        m_path_flags.reserve(tree.m_entries.size());
    }

    void CheckBlock(const CBlockIndex* entry);

private:
    void CheckPlace(const CBlockIndex* entry) const;
    void CheckStatus(const CBlockIndex* entry, uint8_t path) const;
    void CheckTransactionCounts(const CBlockIndex* entry, uint8_t path) const;
    void CheckCandidacy(const CBlockIndex* entry, uint8_t path) const;
    void CheckWaitingList(const CBlockIndex* entry, uint8_t path) const;
    // True for the base and its ancestors. On a side branch the base's ancestor at that height is
    // another block.
    bool LeadsToSnapshot(const CBlockIndex* entry) const
    {
        return m_snapshot_base && m_snapshot_base->GetAncestor(entry->nHeight) == entry;
    }

    const BlockTree& m_tree;
    const bool m_have_pruned;
    const CBlockIndex* const m_snapshot_base;
    std::unordered_map<const CBlockIndex*, uint8_t> m_path_flags;
};

void BlockTreeCheck::CheckBlock(const CBlockIndex* entry)
{
    uint8_t path = OwnPathFlags(*entry);
    if (entry->pprev) {
        const auto parent = m_path_flags.find(entry->pprev);
        // Without the parent's flags the result would be wrong for this block and for its whole
        // branch.
        FATAL_CHECK(parent != m_path_flags.end());
        // A base whose flags are 6 (without data, never processed) passes on 6 & 9 = 0, so its
        // children start afresh; a failed one still passes on 1. The base itself keeps its full
        // flags.
        path |=
            entry->pprev == m_snapshot_base ? parent->second & PATH_FLAGS_BEYOND_SNAPSHOT : parent->second;
    }
    m_path_flags.emplace(entry, path);

    CheckPlace(entry);
    CheckStatus(entry, path);
    CheckTransactionCounts(entry, path);
    CheckCandidacy(entry, path);
    CheckWaitingList(entry, path);
}

void BlockTreeCheck::CheckPlace(const CBlockIndex* entry) const
{
    if (!entry->pprev) {
        // Each followed chain that has begun must start at this very block, which also rules out a
        // second root.
        for (const TipCandidates* candidates : m_tree.m_followed) {
            const CBlockIndex* const genesis = candidates->m_chain.Genesis();
            FATAL_CHECK(!genesis || entry == genesis);
        }
    }
    FATAL_CHECK(entry->nHeight == (entry->pprev ? entry->pprev->nHeight + 1 : 0));
    FATAL_CHECK(entry->pprev == nullptr || entry->nChainWork >= entry->pprev->nChainWork);
    // Blocks at heights 0 and 1 may lack a skip pointer. Above them it must lead strictly
    // downwards, or a search for an ancestor might not end.
    FATAL_CHECK(entry->nHeight < 2 || (entry->pskip && entry->pskip->nHeight < entry->nHeight));
}

void BlockTreeCheck::CheckStatus(const CBlockIndex* entry, uint8_t path) const
{
    const bool has_data = entry->nStatus & BLOCK_HAVE_DATA;
    // Pruning takes the data but leaves nTx, so data still implies a count, but not the reverse.
    // Without pruning the two go together, for the block and for its whole path.
    if (m_have_pruned) {
        FATAL_CHECK(!has_data || entry->nTx > 0);
    } else {
        FATAL_CHECK(has_data == (entry->nTx > 0));
        FATAL_CHECK(!(path & PATH_MISSING) == !(path & PATH_NEVER_PROCESSED));
    }
    FATAL_CHECK(has_data || !(entry->nStatus & BLOCK_HAVE_UNDO));

    const uint32_t validity = entry->nStatus & BLOCK_VALID_MASK;
    FATAL_CHECK(!LeadsToSnapshot(entry) || validity >= BLOCK_VALID_TREE);
    FATAL_CHECK((validity >= BLOCK_VALID_TRANSACTIONS) == (entry->nTx > 0));
    FATAL_CHECK(!(path & PATH_NOT_TREE_VALID));
    // A block can reach this level only after all its ancestors, counted from the snapshot's base
    // where there is one. The same holds for scripts below.
    FATAL_CHECK(validity < VALID_CHAIN || !(path & PATH_NOT_CHAIN_VALID));
    FATAL_CHECK(validity < BLOCK_VALID_SCRIPTS || !(path & PATH_NOT_SCRIPTS_VALID));
    // A failure anywhere on the path must show in the entry's own status, and a mark there needs a
    // failed block on the path.
    FATAL_CHECK(!(path & PATH_INVALID) == !(entry->nStatus & BLOCK_FAILED_MASK));
}

void BlockTreeCheck::CheckTransactionCounts(const CBlockIndex* entry, uint8_t path) const
{
    const bool is_snapshot_base = entry == m_snapshot_base;
    const bool has_count = entry->HaveNumChainTxs();
    // A positive sequence id is allowed only once the transactions up to the block are counted.
    FATAL_CHECK(has_count || entry->nSequenceId <= 0);
    // The base has a count despite the gaps below it, because StartFromSnapshot is given one.
    FATAL_CHECK((!(path & PATH_NEVER_PROCESSED) || is_snapshot_base) == has_count);
    FATAL_CHECK((!(path & PATH_NOT_TRANSACTIONS_VALID) || is_snapshot_base) == has_count);

    if (!entry->pprev) {
        FATAL_CHECK(entry->m_chain_tx_count == entry->nTx);
    } else if (entry->pprev->HaveNumChainTxs() && entry->nTx > 0) {
        // With a parent count of 1000 and 5 transactions here, the count must be 1005.
        FATAL_CHECK(entry->m_chain_tx_count == entry->nTx + entry->pprev->m_chain_tx_count);
    } else {
        FATAL_CHECK(has_count == is_snapshot_base);
    }
}

void BlockTreeCheck::CheckCandidacy(const CBlockIndex* entry, uint8_t path) const
{
    for (const TipCandidates* candidates : m_tree.m_followed) {
        const CBlockIndex* tip = candidates->m_chain.Tip();
        if (!tip) continue;
        const bool is_candidate = candidates->m_entries.contains(entry);
        // Neither too little work nor a block that may not be a tip is tolerated in the set. When
        // neither applies but data is missing on the path, the block may be in it or not, unless
        // it is the tip or the base.
        if (BlockIndexWorkOrder{}(entry, candidates->Worst()) || !candidates->MayBeTip(*entry)) {
            FATAL_CHECK(!is_candidate);
        } else if (!(path & PATH_MISSING) || entry == tip ||
                   (entry == m_snapshot_base && !candidates->m_ends_at_snapshot)) {
            FATAL_CHECK(is_candidate);
        }
    }
}

void BlockTreeCheck::CheckWaitingList(const CBlockIndex* entry, uint8_t path) const
{
    // The list is keyed by parent, so only the siblings' entries have to be searched.
    const auto [begin, end] = m_tree.m_waiting.equal_range(entry->pprev);
    const bool is_waiting = std::any_of(begin, end, [&](const auto& pair) { return pair.second == entry; });

    const bool has_data = entry->nStatus & BLOCK_HAVE_DATA;
    if (!has_data || !(path & PATH_MISSING)) {
        FATAL_CHECK(!is_waiting);
        return;
    }
    // Some ancestor never had its transactions, so this block's data can only have come early.
    if (path & PATH_NEVER_PROCESSED) {
        FATAL_CHECK(is_waiting);
        return;
    }
    // An ancestor's data was here once.
    FATAL_CHECK(m_have_pruned);
    // A block good enough for the tip that is missing from the candidates must be waiting, or
    // nothing would bring it back when the pruned data comes again.
    for (const TipCandidates* candidates : m_tree.m_followed) {
        const CBlockIndex* tip = candidates->m_chain.Tip();
        if (tip && !BlockIndexWorkOrder{}(entry, tip) && candidates->MayBeTip(*entry) &&
            !candidates->m_entries.contains(entry)) {
            FATAL_CHECK(is_waiting);
        }
    }
}

void BlockTree::Check(bool have_pruned)
{
    FATAL_CHECK(m_lock.IsHeld());
    FATAL_CHECK(m_best_header);
    // The sets are filled lazily; one that is still due would seem to lack its candidates.
    for (TipCandidates* candidates : m_followed) candidates->FillIfDue();
    BlockTreeCheck check{*this, have_pruned};
    for (const CBlockIndex* entry : ListByHeight()) check.CheckBlock(entry);
}
