#pragma once

#include "kernel/mempool_events.h"
#include "mempool/mempool_entry.h"
#include "mempool/mempool_options.h"
#include "mempool/traversal_epoch.h"
#include "policy/fee_rate.h"
#include "policy/feerate_diagram.h"
#include "policy/packages.h"
#include "primitives/amount.h"
#include "primitives/salted_hashers.h"
#include "primitives/transaction.h"
#include "primitives/transaction_id.h"
#include "util/locks.h"
#include "util/outcome.h"
#include "util/uint256.h"

#include <boost/multi_index/hashed_index.hpp>
#include <boost/multi_index/identity.hpp>
#include <boost/multi_index/mem_fun.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index/tag.hpp>
#include <boost/multi_index_container.hpp>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

class CBlockIndexChain;
class CCoinsViewCache;

struct EntryTimeOrder {
    bool operator()(const CTxMemPoolEntry& a, const CTxMemPoolEntry& b) const
    {
        return a.GetTime() < b.GetTime();
    }
};

struct ByWtxid {
};
struct ByDescendantScore {
};
struct ByEntryTime {
};
struct ByAncestorScore {
};

// The entries by txid, and in four other ways.
using MempoolEntryMap = boost::multi_index_container<
    CTxMemPoolEntry,
    boost::multi_index::indexed_by<
        boost::multi_index::hashed_unique<
            boost::multi_index::const_mem_fun<CTxMemPoolEntry, const uint256&, &CTxMemPoolEntry::GetTxid>,
            TxidSipHasher>,
        boost::multi_index::hashed_unique<
            boost::multi_index::tag<ByWtxid>,
            boost::multi_index::const_mem_fun<CTxMemPoolEntry, const uint256&, &CTxMemPoolEntry::GetWtxid>,
            TxidSipHasher>,
        boost::multi_index::ordered_non_unique<boost::multi_index::tag<ByDescendantScore>,
                                               boost::multi_index::identity<CTxMemPoolEntry>,
                                               DescendantScoreOrder>,
        boost::multi_index::ordered_non_unique<boost::multi_index::tag<ByEntryTime>,
                                               boost::multi_index::identity<CTxMemPoolEntry>, EntryTimeOrder>,
        boost::multi_index::ordered_non_unique<boost::multi_index::tag<ByAncestorScore>,
                                               boost::multi_index::identity<CTxMemPoolEntry>,
                                               AncestorScoreOrder>>>;

// What others may know of a transaction in the mempool; without a transaction when there is none.
struct MempoolTxInfo {
    TransactionRef tx;
    int64_t time{0}; // steady, in seconds
    CAmount fee{0};
    int32_t virtual_size{0};
    CAmount fee_delta{0}; // what the operator added to the fee
};

// With its witness id beside it: whoever searches all of them has everything in a row.
struct ListedTransaction {
    uint256 wtxid;
    TransactionRef tx;
};

struct PrioritisedTxInfo {
    bool in_mempool;
    CAmount delta;
    std::optional<CAmount> modified_fee; // only in the mempool
    uint256 txid;
};

// The unconfirmed transactions that validation has accepted, and what connects them.
//
// Operations lock `cs_mempool` themselves where a comment says so; all others need it held. Whoever changes
// the mempool holds cs_main too, and takes it first. Pointers to entries are good until the entry leaves.
class CTxMemPool
{
public:
    class PendingChanges;

    // When the options allow too little memory, `error` says so; the mempool works all the same.
    CTxMemPool(MemPoolOptions options, bilingual_str& error);
    CTxMemPool(const CTxMemPool&) = delete;
    CTxMemPool& operator=(const CTxMemPool&) = delete;

    mutable RecursiveMutex cs_mempool;
    const MemPoolOptions m_opts;

    // Look-ups. Those down to the next heading lock.

    bool exists(const GenTxid& id) const;
    uint32_t size() const;
    // Null when there is none.
    TransactionRef get(const uint256& txid) const;
    MempoolTxInfo EntryInfo(const GenTxid& id) const;
    // Nothing of a transaction that entered at this sequence number or later.
    MempoolTxInfo InfoForRelay(const GenTxid& id, uint64_t last_sequence) const;
    // Parents before their children.
    std::vector<MempoolTxInfo> AllEntryInfo() const;
    bool IsOutpointSpent(const COutPoint& outpoint) const;
    // All zero for an absent transaction. The descendants are those of the root ancestor that has the most.
    void GetAncestryCounts(const uint256& txid, size_t& ancestors, size_t& descendants,
                           size_t* ancestor_size = nullptr, CAmount* ancestor_fees = nullptr) const;
    // Whether the first transaction should be announced before the second.
    bool DepthAndScoreBefore(const uint256& a, const uint256& b, bool by_wtxid) const;

    // Look-ups that need the lock.

    // Null when there is none.
    const CTxMemPoolEntry* GetEntry(const uint256& txid) const;
    const CTxMemPoolEntry* GetEntry(const GenTxid& id) const;
    // Skips transactions that are not there.
    EntrySet FindEntrySet(const std::set<uint256>& txids) const;
    // Empty when one of the transactions is not there.
    std::vector<const CTxMemPoolEntry*> FindEntryList(std::span<const uint256> txids) const;
    // Null when the output is not spent here.
    const CTransaction* FindSpender(const COutPoint& outpoint) const;
    bool SpendsNoMempoolOutputs(const CTransaction& tx) const;
    // Parents before their children.
    std::vector<const CTxMemPoolEntry*> GetSortedEntries() const;
    const MempoolEntryMap& Entries() const { return mapTx; }
    // Every transaction, in no particular order.
    const std::vector<ListedTransaction>& RandomizedTransactions() const { return txns_randomized; }
    uint64_t TotalTxSize() const REQUIRES(cs_mempool) { return m_total_tx_size; }
    CAmount TotalFee() const REQUIRES(cs_mempool) { return m_total_fee; }

    // Counters.

    // Changes whenever a new block template may be worth its while. No lock needed.
    uint32_t UpdateCounter() const { return m_updates; }
    void BumpUpdateCounter(uint32_t count) { m_updates += count; }
    // Numbers what enters and leaves, for those who must know what came first.
    uint64_t GetSequence() const REQUIRES(cs_mempool) { return m_sequence; }
    uint64_t GetAndIncrementSequence() REQUIRES(cs_mempool) { return m_sequence++; }
    // Locks.
    size_t DynamicMemoryUsage() const;

    // What the operator adds to fees, also for transactions that are not there yet.

    // Locks.
    void PrioritiseTransaction(const uint256& txid, CAmount delta);
    void ApplyDelta(const uint256& txid, CAmount& fee) const;
    void ClearFeeDelta(const uint256& txid) REQUIRES(cs_mempool) { m_fee_deltas.erase(txid); }
    // Locks.
    std::vector<PrioritisedTxInfo> ListFeeDeltas() const;

    // Announced until a peer asks for them: payments of this node, or of undone blocks. All lock.

    // Does nothing for a transaction that is not in the mempool.
    void AddUnbroadcastTx(const uint256& txid);
    // `unchecked` tells that the transaction is gone before anybody asked for it.
    void RemoveUnbroadcastTx(const uint256& txid, bool unchecked = false);
    std::set<uint256> GetUnbroadcastTxs() const;
    size_t CountUnbroadcastTxs() const;
    bool IsUnbroadcast(const uint256& txid) const;

    // Whether the mempool file has had its chance, so that it may be replaced. Both lock.
    void MarkLoadAttempted(bool attempted);
    bool WasLoadAttempted() const;

    // Relatives. [relatives.cpp]

    // The ancestors of a transaction that is about to enter, found by its inputs, or the limit that it would
    // break.
    util::Outcome<EntrySet> CollectAncestorsWithinLimits(const CTxMemPoolEntry& entry,
                                                         const MemPoolLimits& limits) const;
    // The ancestors of an entry that is in the mempool.
    EntrySet CollectAncestors(const CTxMemPoolEntry& entry) const;
    // Adds the entry and all its descendants; those of an entry in the set are taken to be there.
    void CollectDescendants(const CTxMemPoolEntry& entry, EntrySet& descendants) const;
    // Whether a package may enter, judged like one large transaction.
    util::Outcome<void> CheckPackageAncestorLimits(const Package& package, int64_t total_virtual_size) const;
    // The given transactions and everything connected to them; empty when one is absent or when there are
    // more than 500.
    std::vector<const CTxMemPoolEntry*> CollectClusters(std::span<const uint256> txids) const;
    // Links transactions of disconnected blocks, given in the order in which they were added again, to the
    // children that were here before them. Drops what then has too many ancestors.
    void UpdateTransactionsFromBlock(std::span<const uint256> txids);

    // Removal; needs cs_main too. [removal.cpp]

    void RemoveWithDescendants(const CTransaction& tx, MemPoolRemovalReason reason);
    void RemoveForBlock(std::span<const TransactionRef> transactions, uint32_t height);
    // Removes every entry for which the function says so, with its descendants.
    void RemoveForReorg(const CBlockIndexChain& chain,
                        const std::function<bool(const CTxMemPoolEntry&)>& must_go);
    // Gives the number of transactions that entered before `time`, in seconds, and are gone now.
    int ExpireOlderThan(int64_t time);
    // Evicts the cheapest transactions until the mempool takes no more than the limit. Adds to
    // `unused_outpoints` what no transaction here spends any more, if it is not null.
    void TrimToSize(int64_t size_limit, std::vector<COutPoint>* unused_outpoints = nullptr);
    // What a transaction must pay now, after evictions. Locks; does not need cs_main.
    CFeeRatePerKvB GetRollingMinFee(int64_t size_limit) const;

    // Stops the process when the mempool contradicts itself or the coins; runs on one call in so many, as
    // the options say. Locks; needs cs_main. [consistency_check.cpp]
    void check(CCoinsViewCache& coins_tip, int32_t spend_height, int32_t zeip3_activation_height,
               int64_t spend_median_time_past) const;

private:
    using EntryList = std::vector<const CTxMemPoolEntry*>;
    using Relatives = const EntrySet& (CTxMemPoolEntry::*)() const;

    // What a link between two entries counts for, whatever it really takes.
    static constexpr size_t LINK_USAGE{64};
    static size_t InnerUsageOf(const CTxMemPoolEntry& entry)
    {
        return entry.m_memory_usage + LINK_USAGE * (entry.m_parents.size() + entry.m_children.size());
    }

    // The only way to change what the orders of entries depend on.
    template <typename Change>
    void Modify(const CTxMemPoolEntry& entry, const Change& change) REQUIRES(cs_mempool)
    {
        mapTx.modify(mapTx.iterator_to(entry), change);
    }

    // mempool.cpp
    void addNewTransaction(const CTxMemPoolEntry& entry, const EntrySet& ancestors) REQUIRES(cs_mempool);
    void UpdateChildLink(const CTxMemPoolEntry& entry, const CTxMemPoolEntry& child, bool add)
        REQUIRES(cs_mempool);
    void UpdateParentLink(const CTxMemPoolEntry& entry, const CTxMemPoolEntry& parent, bool add)
        REQUIRES(cs_mempool);
    void UpdateLink(EntrySet& links, const CTxMemPoolEntry& relative, bool add) REQUIRES(cs_mempool);
    void AdjustAncestorsOf(const CTxMemPoolEntry& entry, const EntrySet& ancestors, bool add)
        REQUIRES(cs_mempool);
    void AddAncestorTotals(const CTxMemPoolEntry& entry, const EntrySet& ancestors) REQUIRES(cs_mempool);

    // relatives.cpp
    util::Outcome<EntrySet> CheckAncestorDescendantLimits(int64_t entry_size, uint64_t entry_count,
                                                          EntrySet staged_parents,
                                                          const MemPoolLimits& limits) const
        REQUIRES(cs_mempool);
    EntrySet FindParents(const CTransaction& tx) const REQUIRES(cs_mempool);
    // The entries and all their ancestors, or all their descendants.
    EntrySet WithRelatives(const EntryList& entries, Relatives relatives) const REQUIRES(cs_mempool);
    EntrySet WithAncestors(const EntryList& entries) const REQUIRES(cs_mempool);
    EntrySet WithDescendants(const EntryList& entries) const REQUIRES(cs_mempool);
    uint64_t MaxRootDescendantCount(const CTxMemPoolEntry& entry) const REQUIRES(cs_mempool);
    using DescendantCache = std::unordered_map<const CTxMemPoolEntry*, EntryList>;
    EntryList CollectWithCache(const CTxMemPoolEntry& entry, const DescendantCache& cache) const
        REQUIRES(cs_mempool);
    void RelinkDescendants(const CTxMemPoolEntry& entry, DescendantCache& cache,
                           const std::set<uint256>& exclude, std::set<uint256>& to_drop) REQUIRES(cs_mempool);

    // removal.cpp
    void RemoveSet(const EntrySet& entries, bool update_descendants, MemPoolRemovalReason reason)
        REQUIRES(cs_mempool);
    void UpdateForRemoveFromMempool(const EntrySet& entries, bool update_descendants) REQUIRES(cs_mempool);
    void removeUnchecked(const CTxMemPoolEntry& entry, MemPoolRemovalReason reason) REQUIRES(cs_mempool);
    void RemoveFromRandomizedList(const CTxMemPoolEntry& entry) REQUIRES(cs_mempool);
    std::vector<TransactionRef> RemoveConflicts(const CTransaction& tx) REQUIRES(cs_mempool);
    void RemoveUnpaidParents(const std::vector<TransactionRef>& children) REQUIRES(cs_mempool);
    void TrackRemovedFeeRate(CFeeRatePerKvB feerate) REQUIRES(cs_mempool);

    // pending_changes.cpp
    void ApplyPendingChanges(PendingChanges& changes) REQUIRES(cs_mempool);

    // consistency_check.cpp
    void CheckLinks(const CTxMemPoolEntry& entry) const REQUIRES(cs_mempool);
    void CheckAncestorTotals(const CTxMemPoolEntry& entry) const REQUIRES(cs_mempool);

    std::atomic<uint32_t> m_updates{0};

    MempoolEntryMap mapTx GUARDED_BY(cs_mempool);
    std::vector<ListedTransaction> txns_randomized GUARDED_BY(cs_mempool);
    // Who spends an output.
    std::unordered_map<COutPoint, const CTxMemPoolEntry*, OutpointSipHasher> mapNextTx GUARDED_BY(cs_mempool);
    std::map<uint256, CAmount> m_fee_deltas GUARDED_BY(cs_mempool);
    std::set<uint256> m_unbroadcast_txids GUARDED_BY(cs_mempool);

    uint64_t m_total_tx_size GUARDED_BY(cs_mempool){0}; // virtual bytes
    CAmount m_total_fee GUARDED_BY(cs_mempool){0};
    uint64_t m_inner_usage GUARDED_BY(cs_mempool){0}; // memory behind the entries
    uint64_t m_sequence GUARDED_BY(cs_mempool){1};
    uint64_t m_arrivals GUARDED_BY(cs_mempool){0};
    bool m_load_attempted GUARDED_BY(cs_mempool){false};
    bool m_pending_changes_exist GUARDED_BY(cs_mempool){false};
    mutable TraversalEpoch m_epoch GUARDED_BY(cs_mempool);

    // The rate of the last evictions, which falls once blocks come in.
    mutable double m_rolling_min_feerate GUARDED_BY(cs_mempool){0}; // quarks per 1,000 virtual bytes
    mutable int64_t m_last_rolling_fee_update GUARDED_BY(cs_mempool);
    bool m_block_since_last_bump GUARDED_BY(cs_mempool){false};
};

// A change to the mempool that is being judged: what would enter and what it would replace.
//
// At most one exists for a mempool. Destroying it leaves the mempool as it is. The operations that say so
// lock the mempool.
class CTxMemPool::PendingChanges
{
public:
    explicit PendingChanges(CTxMemPool& mempool);
    ~PendingChanges();
    PendingChanges(const PendingChanges&) = delete;
    PendingChanges& operator=(const PendingChanges&) = delete;

    // Parents before their children. The entry keeps its address when it enters the mempool. Locks.
    const CTxMemPoolEntry& StageAddition(const MempoolCandidate& candidate);
    void StageRemoval(const CTxMemPoolEntry& entry) { m_removals.insert(&entry); }

    // The ancestors in the mempool of a staged entry, or the limit that it would break. Locks.
    util::Outcome<EntrySet> CalculateAncestors(const CTxMemPoolEntry& entry, const MemPoolLimits& limits);

    // The feerate diagrams before and after the change, the best chunk first. An error when what is replaced
    // is not made of single transactions and pairs. Locks.
    struct Chunks {
        std::vector<FeeAndSize> before;
        std::vector<FeeAndSize> after;
    };
    util::Outcome<Chunks> CalculateChunks() const;

    // Makes the change and leaves this one empty. Locks; needs cs_main.
    void Commit();

    const std::vector<const CTxMemPoolEntry*>& Additions() const { return m_additions; }
    const EntrySet& Removals() const { return m_removals; }

private:
    friend class CTxMemPool;

    CTxMemPool& m_mempool;
    MempoolEntryMap m_staged;
    std::vector<const CTxMemPoolEntry*> m_additions;
    std::map<const CTxMemPoolEntry*, EntrySet> m_ancestors;
    EntrySet m_removals;
};

// Names the first of the entries that has more relatives than one parent or one child; nothing when there is
// none.
std::optional<std::string> CheckOneParentOneChildTopology(const EntrySet& entries);
