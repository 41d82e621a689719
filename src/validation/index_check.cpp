/*
 * Verifies that the block index agrees with itself and with the chainstates, and stops the program
 * through FATAL_CHECK when it does not. CheckBlockIndex, which runs as often as check_block_index
 * asks, sorts all entries by height and feeds them to one BlockTreeCheck. For each block that
 * object joins the block's own flags with its parent's stored ones, so a single pass tells what
 * holds for the whole path from the genesis block. The separate checks then compare these path
 * flags with the block's status, counts, candidacy and place in the waiting list.
 */
#include "kernel/cs_main.h"
#include "system/fast_random.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <unordered_map>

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

uint8_t OwnPathFlags(const CBlockIndex& entry)
{
    uint8_t flags = 0;
    if (entry.nStatus & BLOCK_FAILED_VALID) flags |= PATH_INVALID;
    if (!(entry.nStatus & BLOCK_HAVE_DATA)) flags |= PATH_MISSING;
    if (entry.nTx == 0) flags |= PATH_NEVER_PROCESSED;
    // The genesis block leaves here, so the validity flags below never start from it.
    if (!entry.pprev) return flags;
    const uint32_t validity = entry.nStatus & BLOCK_VALID_MASK;
    // Validity is a level and not a set of bits, so a low level sets several flags. A block at
    // exactly BLOCK_VALID_TRANSACTIONS gets the chain and scripts flags but not the two before
    // them.
    if (validity < BLOCK_VALID_TREE) flags |= PATH_NOT_TREE_VALID;
    if (validity < BLOCK_VALID_TRANSACTIONS) flags |= PATH_NOT_TRANSACTIONS_VALID;
    if (validity < VALID_CHAIN) flags |= PATH_NOT_CHAIN_VALID;
    if (validity < BLOCK_VALID_SCRIPTS) flags |= PATH_NOT_SCRIPTS_VALID;
    return flags;
}

// Checks one block after the other, parents first.
class BlockTreeCheck
{
public:
    BlockTreeCheck(const ChainstateManager& chainman, std::vector<Chainstate*> chainstates)
        : m_chainman{chainman}, m_blockman{chainman.m_blockman}, m_chainstates{std::move(chainstates)},
          m_snapshot_base{chainman.GetSnapshotBaseBlock()}
    {
        m_path_flags.reserve(m_blockman.m_block_index.size());
    }

    void CheckBlock(CBlockIndex* entry);

private:
    void CheckPlace(const CBlockIndex* entry) const;
    void CheckStatus(CBlockIndex* entry, uint8_t path) const;
    void CheckTransactionCounts(CBlockIndex* entry, uint8_t path) const;
    void CheckCandidacy(CBlockIndex* entry, uint8_t path) const;
    void CheckWaitingList(CBlockIndex* entry, uint8_t path) const;
    // True for the base itself and its ancestors, false for side branches at the same heights and
    // for everything when there is no snapshot.
    bool LeadsToSnapshot(const CBlockIndex* entry) const
    {
        return m_snapshot_base && m_snapshot_base->GetAncestor(entry->nHeight) == entry;
    }
    // Whether the chainstate would follow the block.
    bool MayConnect(const Chainstate& chainstate, const CBlockIndex* entry) const
    {
        // The active chainstate may take any block. The other one is only held to the blocks on
        // the way to the snapshot's base.
        return &chainstate == &m_chainman.GetActiveChainstate() || LeadsToSnapshot(entry);
    }

    const ChainstateManager& m_chainman;
    const node::BlockManager& m_blockman;
    const std::vector<Chainstate*> m_chainstates;
    const CBlockIndex* const m_snapshot_base;
    // Keeps the joined flags of every block visited, for its children to inherit.
    std::unordered_map<const CBlockIndex*, uint8_t> m_path_flags;
};

void BlockTreeCheck::CheckBlock(CBlockIndex* entry)
{
    uint8_t path = OwnPathFlags(*entry);
    if (entry->pprev) {
        const auto parent = m_path_flags.find(entry->pprev);
        // Fails if a child comes before its parent, which is why CheckBlockIndex has to sort
        // first.
        FATAL_CHECK(parent != m_path_flags.end());
        // A base with flags 2 and 4 (6 together) passes on 6 & 9 = 0, so its child starts with its
        // own flags only. If the base is invalid too, 7 & 9 = 1 and the child stays invalid.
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
        FATAL_CHECK(entry->GetBlockHash() == m_chainman.GetConsensus().hashGenesisBlock);
        for (const Chainstate* chainstate : m_chainstates) {
            // A chainstate whose chain is still empty has no genesis block to compare.
            FATAL_CHECK(!chainstate->m_chain.Genesis() || entry == chainstate->m_chain.Genesis());
        }
    }
    FATAL_CHECK(entry->nHeight == (entry->pprev ? entry->pprev->nHeight + 1 : 0));
    FATAL_CHECK(entry->pprev == nullptr || entry->nChainWork >= entry->pprev->nChainWork);
    FATAL_CHECK(entry->nHeight < 2 || (entry->pskip && entry->pskip->nHeight < entry->nHeight));
}

void BlockTreeCheck::CheckStatus(CBlockIndex* entry, uint8_t path) const
{
    const bool has_data = entry->nStatus & BLOCK_HAVE_DATA;
    if (m_blockman.m_have_pruned) {
        // Pruning removes a block's data but keeps nTx, so only one direction holds: data implies
        // a count, not the reverse.
        FATAL_CHECK(!has_data || entry->nTx > 0);
    } else {
        FATAL_CHECK(has_data == (entry->nTx > 0));
        // The two flags are different bits, so each is turned into a bool before they are
        // compared.
        FATAL_CHECK(!(path & PATH_MISSING) == !(path & PATH_NEVER_PROCESSED));
    }
    FATAL_CHECK(has_data || !(entry->nStatus & BLOCK_HAVE_UNDO));

    const uint32_t validity = entry->nStatus & BLOCK_VALID_MASK;
    FATAL_CHECK(!LeadsToSnapshot(entry) || validity >= BLOCK_VALID_TREE);
    FATAL_CHECK((validity >= BLOCK_VALID_TRANSACTIONS) == (entry->nTx > 0));
    FATAL_CHECK(!(path & PATH_NOT_TREE_VALID));
    FATAL_CHECK(validity < VALID_CHAIN || !(path & PATH_NOT_CHAIN_VALID));
    FATAL_CHECK(validity < BLOCK_VALID_SCRIPTS || !(path & PATH_NOT_SCRIPTS_VALID));
    // A failure mark of any kind needs a block with BLOCK_FAILED_VALID on the path, be it this one
    // or an ancestor.
    FATAL_CHECK((path & PATH_INVALID) || !(entry->nStatus & BLOCK_FAILED_MASK));
}

void BlockTreeCheck::CheckTransactionCounts(CBlockIndex* entry, uint8_t path) const
{
    const bool is_snapshot_base = entry == m_snapshot_base;
    const bool has_count = entry->HaveNumChainTxs();
    FATAL_CHECK(has_count || entry->nSequenceId <= 0);
    // The total is known exactly when every block on the path had its transactions. A snapshot's
    // base is the exception: it has a total without its ancestors' blocks.
    FATAL_CHECK((!(path & PATH_NEVER_PROCESSED) || is_snapshot_base) == has_count);
    FATAL_CHECK((!(path & PATH_NOT_TRANSACTIONS_VALID) || is_snapshot_base) == has_count);

    if (!entry->pprev) {
        FATAL_CHECK(entry->m_chain_tx_count == entry->nTx);
    } else if (entry->pprev->HaveNumChainTxs() && entry->nTx > 0) {
        // A block with 25 transactions on a parent whose total is 1000 must have 1025.
        FATAL_CHECK(entry->m_chain_tx_count == entry->nTx + entry->pprev->m_chain_tx_count);
    } else {
        // With no total to build on, or no transactions of its own, only the snapshot's base may
        // have a total.
        FATAL_CHECK(has_count == is_snapshot_base);
    }
}

// Every block that beats a chainstate's tip, or equals it, and can be connected is a candidate.
void BlockTreeCheck::CheckCandidacy(CBlockIndex* entry, uint8_t path) const
{
    for (const Chainstate* chainstate : m_chainstates) {
        const CBlockIndex* tip = chainstate->m_chain.Tip();
        if (!tip) continue;
        const bool is_candidate = chainstate->setBlockIndexCandidates.contains(entry);
        const bool is_known = !(path & PATH_NEVER_PROCESSED) || entry == m_snapshot_base;
        // The order puts the lesser block first, so true means that the entry loses against the
        // tip. Such blocks must have been removed from the candidates.
        if (node::BlockIndexWorkOrder{}(entry, tip) || !is_known) {
            FATAL_CHECK(!is_candidate);
            continue;
        }
        // The tip and the base that this chainstate was loaded from count as present even when
        // data is missing on their path.
        const bool has_data =
            !(path & PATH_MISSING) || entry == tip ||
            chainstate->m_from_snapshot_blockhash == std::optional<uint256>{entry->GetBlockHash()};
        // Only absence is an error here. A candidate that is invalid or lacks data is tolerated.
        if (!(path & PATH_INVALID) && has_data && MayConnect(*chainstate, entry)) FATAL_CHECK(is_candidate);
    }
}

void BlockTreeCheck::CheckWaitingList(CBlockIndex* entry, uint8_t path) const
{
    // The list is keyed by parent, and several children may wait for the same one.
    const auto [begin, end] = m_blockman.m_blocks_unlinked.equal_range(entry->pprev);
    const bool is_waiting = std::any_of(begin, end, [&](const auto& pair) { return pair.second == entry; });

    const bool has_data = entry->nStatus & BLOCK_HAVE_DATA;
    // Only a block that has its own data and lacks an ancestor's may wait.
    if (!has_data || !(path & PATH_MISSING)) {
        FATAL_CHECK(!is_waiting);
        return;
    }
    if (path & PATH_NEVER_PROCESSED) {
        FATAL_CHECK(is_waiting || (path & PATH_INVALID));
        return;
    }
    // An ancestor's data was here once.
    FATAL_CHECK(m_blockman.m_have_pruned);
    if (path & PATH_INVALID) return;
    for (const Chainstate* chainstate : m_chainstates) {
        const CBlockIndex* tip = chainstate->m_chain.Tip();
        // A block at least as good as the tip that is not a candidate must be waiting, or it would
        // be forgotten when the missing data comes back.
        if (tip && !node::BlockIndexWorkOrder{}(entry, tip) && MayConnect(*chainstate, entry) &&
            !chainstate->setBlockIndexCandidates.contains(entry)) {
            FATAL_CHECK(is_waiting);
        }
    }
}

} // namespace

bool ChainstateManager::ShouldCheckBlockIndex() const
{
    FATAL_CHECK(m_options.check_block_index);
    const int32_t interval = *m_options.check_block_index;
    // An interval of 1 checks every time, 100 about once in 100 calls, and 0 or less never.
    return interval > 0 && (interval == 1 || FastRandomGenerator{}.UniformBelow(interval) == 0);
}

void ChainstateManager::CheckBlockIndex()
{
    // Decided before locking, so a skipped check costs no wait for cs_main.
    if (!ShouldCheckBlockIndex()) return;
    const UniqueLock lock{cs_main};
    // A reindex knows no more than the genesis block before it connects the first one.
    if (ActiveChain().Height() < 0) {
        FATAL_CHECK(m_blockman.m_block_index.size() <= 1);
        return;
    }
    FATAL_CHECK(m_best_header);

    std::vector<Chainstate*> chainstates;
    for (Chainstate* chainstate : {m_ibd_chainstate.get(), m_snapshot_chainstate.get()}) {
        if (chainstate) chainstates.push_back(chainstate);
    }
    std::vector<CBlockIndex*> entries = m_blockman.ListAllBlockIndices();
    // Parents are lower than their children, so this order has each parent's flags stored before
    // they are needed.
    std::ranges::sort(entries, node::BlockIndexHeightOrder{});
    BlockTreeCheck check{*this, std::move(chainstates)};
    for (CBlockIndex* entry : entries) check.CheckBlock(entry);
}
