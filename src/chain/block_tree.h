#pragma once

#include "chain/active_chain.h"
#include "chain/block_index.h"
#include "chain/file_position.h"
#include "primitives/amount.h"
#include "primitives/block.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <unordered_map>
#include <vector>

class BlockTree;

// Orders candidate tips, the best last: less work first, then later received, then the higher address.
struct BlockIndexWorkOrder {
    using is_transparent = void;
    bool operator()(const CBlockIndex* a, const CBlockIndex* b) const;
};

struct BlockIndexHeightOrder {
    bool operator()(const CBlockIndex* a, const CBlockIndex* b) const { return a->nHeight < b->nHeight; }
};

// Block hashes are random enough to be their own hash.
struct BlockHashHasher {
    size_t operator()(const uint256& hash) const noexcept;
};

using BlockMap = std::unordered_map<uint256, CBlockIndex, BlockHashHasher>;

// The blocks that may become the tip of one chain: no worse than its tip, none failed, and the data of each
// and of all its ancestors came at some time. The tree keeps them up to date, under its lock.
class TipCandidates
{
public:
    // Both must outlive the candidates.
    TipCandidates(BlockTree& tree, const CBlockIndexChain& chain);
    ~TipCandidates();
    TipCandidates(const TipCandidates&) = delete;
    TipCandidates& operator=(const TipCandidates&) = delete;

    // Whether the chain only has to reach the base of the snapshot in use.
    void EndAtSnapshot(bool ends_there) { m_ends_at_snapshot = ends_there; }

    // Null without any. Blocks above one whose data was pruned drop out until that comes again.
    CBlockIndex* FindBest();
    // To be called when the chain has grown. The tip itself stays, to return to it if a switch fails.
    void DropWorseThanTip();
    // To be called when the chain was rewound: what had too little work may have enough now.
    void ChooseAnew();

private:
    friend class BlockTree;
    friend class BlockTreeCheck;

    const CBlockIndex* Worst() const;
    bool MayBeTip(const CBlockIndex& entry) const;
    void Offer(CBlockIndex& entry);
    void FillIfDue();
    void DropBranch(CBlockIndex& last, CBlockIndex& pruned);

    BlockTree& m_tree;
    const CBlockIndexChain& m_chain;
    bool m_ends_at_snapshot{false};
    bool m_is_due{true}; // to be filled when they are used, for the tip of that time
    // An entry must be taken out while its work or sequence id changes.
    std::set<CBlockIndex*, BlockIndexWorkOrder> m_entries;
};

// All known blocks, from their headers on: what has come of each, which failed, which is the best header, and
// which may become the tip of the chains that are followed.
//
// One lock guards the tree and its entries; the caller holds it. Entries never move, and stay as long as the
// tree.
class BlockTree
{
public:
    // Tells what a block may create, from its height and its ancestors.
    using SubsidyFunction = std::function<CAmount(const CBlockIndex&)>;

    BlockTree(const RecursiveMutex& lock, SubsidyFunction subsidy_of);
    BlockTree(const BlockTree&) = delete;
    BlockTree& operator=(const BlockTree&) = delete;

    // Null for an unknown block.
    CBlockIndex* Find(const uint256& hash);
    const CBlockIndex* Find(const uint256& hash) const;
    BlockMap& Entries() { return m_entries; }
    const BlockMap& Entries() const { return m_entries; }
    // The header with the most work that is not known to be invalid; null before the first one.
    const CBlockIndex* BestHeader() const { return m_best_header; }
    // Of the blocks that failed, or follow one that did.
    const CBlockIndex* MostWorkFailed() const { return m_most_work_failed; }

    // Growth.

    // A known entry stays as it is.
    CBlockIndex& AddHeader(const CBlockHeader& header);
    // The block is stored at the position. With it, those may become the tip that only waited for it.
    void AddData(CBlockIndex& entry, uint32_t tx_count, const FlatFilePos& position);
    // The block is stored no longer.
    void RemoveData(CBlockIndex& entry);
    // A chain goes on from the block as if it had all transactions up to it.
    void StartFromSnapshot(CBlockIndex& base, uint64_t chain_tx_count);

    // Failures and preferences.

    // Bars the block and all that follow it.
    void MarkFailed(CBlockIndex& entry);
    // Gives the block, its ancestors and its descendants another chance, and with the ancestors those of
    // their other branches that did not fail themselves.
    void ClearFailure(CBlockIndex& entry);
    // Lets the block win against all others of equal work.
    void Prefer(CBlockIndex& entry);

    // The disk.

    // For loading: the entry to be filled with what was stored of the block; null for the zero hash.
    CBlockIndex* FindOrCreate(const uint256& hash);
    // After loading: works out all that is not stored. The base is that of the snapshot in use, or null.
    // False when blocks are missing.
    bool Connect(CBlockIndex* snapshot_base, uint64_t snapshot_tx_count);
    // The entry is to be written.
    void MarkDirty(const CBlockIndex& entry) { m_dirty.insert(&entry); }
    // Whether the disk holds the entry as it stands.
    bool IsWritten(const CBlockIndex& entry) const { return !m_dirty.contains(&entry); }
    // While the entry or a descendant has failed, the disk holds it as it was before, so that a node that is
    // killed meanwhile forgets the failure; null ends that.
    void KeepFailuresOffDisk(const CBlockIndex* entry) { m_forgivable = entry; }
    bool HasFailuresForNow() const { return m_forgivable; }
    std::vector<const CBlockIndex*> ListUnwritten() const;
    void MarkWritten(const std::vector<const CBlockIndex*>& entries);

    // Ends the process when the tree contradicts itself. Unless blocks were pruned, all data must be there
    // that ever came. [block_tree_check.cpp]
    void Check(bool have_pruned);

private:
    friend class TipCandidates;
    friend class BlockTreeCheck;

    std::vector<CBlockIndex*> ListByHeight();
    void AccumulateChain(CBlockIndex& entry) const;
    void CountStoredTransactions(CBlockIndex& entry);
    void Link(CBlockIndex& first);
    void CountTransactions(CBlockIndex& entry);
    void Await(const CBlockIndex& parent, CBlockIndex& entry);
    void ReviewFailures();
    void ChangePlace(CBlockIndex& entry, int32_t sequence_id);

    const RecursiveMutex& m_lock;
    const SubsidyFunction m_subsidy_of;
    BlockMap m_entries;
    CBlockIndex* m_best_header{nullptr};
    const CBlockIndex* m_most_work_failed{nullptr};
    const CBlockIndex* m_snapshot_base{nullptr};
    std::vector<TipCandidates*> m_followed;
    // From a parent to children whose data came before that of all their ancestors.
    std::multimap<const CBlockIndex*, CBlockIndex*> m_waiting;
    // At equal work the lower id wins: the block received first, or a preferred one, whose id is negative.
    int32_t m_next_sequence_id{1};

    std::set<const CBlockIndex*> m_dirty;
    const CBlockIndex* m_forgivable{nullptr}; // its failure stays off the disk
};
