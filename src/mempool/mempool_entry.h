#pragma once

#include "chain/active_chain.h"
#include "mempool/traversal_epoch.h"
#include "primitives/amount.h"
#include "primitives/transaction.h"

#include <boost/container/flat_set.hpp>

#include <cstddef>
#include <cstdint>

class CTxMemPoolEntry;

struct EntryTxidOrder {
    bool operator()(const CTxMemPoolEntry* a, const CTxMemPoolEntry* b) const;
};

// Entries by txid, each once, in one flat array: insert a range at once rather than many entries one by one.
using EntrySet = boost::container::flat_set<const CTxMemPoolEntry*, EntryTxidOrder>;

// A transaction as validation hands it to the mempool.
struct MempoolCandidate {
    TransactionRef tx;
    CAmount fee{0};
    int64_t time{0};      // steady, in seconds
    uint32_t height{0};   // of the chain when it enters
    uint64_t sequence{0}; // the mempool's sequence number when it enters; 0 hides nothing from any peer
    bool spends_coinbase{false};
    int64_t sigop_cost{0};
    LockPoints lock_points{};
    int32_t p2qr_adjusted_weight{0}; // 0 when it is the plain weight
};

// Wide enough for the fees of any number of transactions, whatever the operator added to them.
using FeeSum = __int128;

// A fee and a size, compared with others by their rate without a division.
struct FeerateScore {
    double fee;
    double size;

    bool IsHigherThan(const FeerateScore& other) const { return fee * other.size > other.fee * size; }
    bool operator==(const FeerateScore&) const = default;
};

// The lower rate of the two, or the higher one; the first when they are equal.
inline FeerateScore LowerFeerate(const FeerateScore& own, const FeerateScore& with_relatives)
{
    return own.IsHigherThan(with_relatives) ? with_relatives : own;
}
inline FeerateScore HigherFeerate(const FeerateScore& own, const FeerateScore& with_relatives)
{
    return with_relatives.IsHigherThan(own) ? with_relatives : own;
}

// A transaction in the mempool, with running totals over its unconfirmed relatives.
//
// The mempool never moves an entry, so that references hold until it leaves. Sizes are virtual bytes. Totals
// and counts include the entry itself; their fees are modified fees.
class CTxMemPoolEntry
{
public:
    // Of entries that are equal otherwise, the later arrival is evicted first.
    CTxMemPoolEntry(const MempoolCandidate& candidate, uint64_t arrival);
    CTxMemPoolEntry(const CTxMemPoolEntry&) = delete;
    CTxMemPoolEntry& operator=(const CTxMemPoolEntry&) = delete;

    const CTransaction& GetTx() const { return *m_tx; }
    const TransactionRef& GetSharedTx() const { return m_tx; }
    const uint256& GetTxid() const { return m_tx->GetHash(); }
    const uint256& GetWtxid() const { return m_tx->GetWitnessHash(); }

    CAmount GetFee() const { return m_fee; }
    // With what the operator added to it.
    CAmount GetModifiedFee() const { return m_modified_fee; }
    int32_t GetTxSize() const { return m_virtual_size; }
    int32_t GetTxWeight() const { return m_weight; }
    int32_t GetP2QRAdjustedWeight() const { return m_p2qr_adjusted_weight; }
    // What wallets pay for.
    int32_t GetP2QRAdjustedSize() const;
    int64_t GetSigOpCost() const { return m_sigop_cost; }
    int64_t GetTime() const { return m_time; }
    uint32_t GetHeight() const { return m_height; }
    uint64_t GetSequence() const { return m_sequence; }
    uint64_t GetArrival() const { return m_arrival; }
    bool GetSpendsCoinbase() const { return m_spends_coinbase; }
    size_t DynamicMemoryUsage() const { return m_memory_usage; }
    // Of the transaction in the mempool's list of all.
    size_t GetRandomizedPosition() const { return m_randomized_position; }

    const LockPoints& GetLockPoints() const { return m_lock_points; }
    void UpdateLockPoints(const LockPoints& lock_points) const { m_lock_points = lock_points; }

    int64_t GetCountWithAncestors() const { return m_count_with_ancestors; }
    int64_t GetSizeWithAncestors() const { return m_size_with_ancestors; }
    CAmount GetModFeesWithAncestors() const { return ToAmount(m_fees_with_ancestors); }
    int64_t GetSigOpCostWithAncestors() const { return m_sigop_cost_with_ancestors; }
    int64_t GetCountWithDescendants() const { return m_count_with_descendants; }
    int64_t GetSizeWithDescendants() const { return m_size_with_descendants; }
    CAmount GetModFeesWithDescendants() const { return ToAmount(m_fees_with_descendants); }

    const EntrySet& GetMemPoolParentsConst() const { return m_parents; }
    const EntrySet& GetMemPoolChildrenConst() const { return m_children; }

    // What a miner gains by taking the entry, which cannot come without its ancestors.
    const FeerateScore& AncestorScore() const { return m_ancestor_score; }
    // What the mempool loses by evicting it, which evicts its descendants too.
    const FeerateScore& DescendantScore() const { return m_descendant_score; }

    // These change places in the mempool's orders: only the mempool calls them.
    void AdjustDescendantState(int64_t size_delta, FeeSum fee_delta, int64_t count_delta);
    void AdjustAncestorState(int64_t size_delta, FeeSum fee_delta, int64_t count_delta, int64_t sigop_delta);
    // All that the operator adds to the fee. Returns by how much the modified fee changes.
    FeeSum SetFeeDelta(CAmount delta);

private:
    friend class CTxMemPool;

    static CAmount ToAmount(FeeSum fees);
    void UpdateScores();

    const TransactionRef m_tx;
    const CAmount m_fee;
    const int64_t m_sigop_cost;
    const int32_t m_weight;
    const int32_t m_virtual_size;
    const int32_t m_p2qr_adjusted_weight;
    const uint32_t m_height;
    const int64_t m_time;
    const uint64_t m_sequence;
    const uint64_t m_arrival;
    const size_t m_memory_usage;
    const bool m_spends_coinbase;

    CAmount m_modified_fee;
    int64_t m_count_with_descendants{1};
    int64_t m_size_with_descendants;
    FeeSum m_fees_with_descendants;
    int64_t m_count_with_ancestors{1};
    int64_t m_size_with_ancestors;
    FeeSum m_fees_with_ancestors;
    int64_t m_sigop_cost_with_ancestors;
    FeerateScore m_ancestor_score{};
    FeerateScore m_descendant_score{};

    // No order depends on what follows, so it changes in place.
    mutable EntrySet m_parents;
    mutable EntrySet m_children;
    mutable LockPoints m_lock_points;
    mutable size_t m_randomized_position{0}; // in the mempool's list of transactions
    mutable TraversalMark m_mark;
};

inline bool EntryTxidOrder::operator()(const CTxMemPoolEntry* a, const CTxMemPoolEntry* b) const
{
    return a->GetTxid() < b->GetTxid();
}

// The cheapest to lose first, with its descendants.
struct DescendantScoreOrder {
    bool operator()(const CTxMemPoolEntry& a, const CTxMemPoolEntry& b) const;
};
// The best to mine first, with its ancestors.
struct AncestorScoreOrder {
    bool operator()(const CTxMemPoolEntry& a, const CTxMemPoolEntry& b) const
    {
        return (*this)(a, a.AncestorScore(), b, b.AncestorScore());
    }
    // For entries whose scores have changed since.
    bool operator()(const CTxMemPoolEntry& a, const FeerateScore& score_a, const CTxMemPoolEntry& b,
                    const FeerateScore& score_b) const
    {
        if (score_a.IsHigherThan(score_b)) return true;
        if (score_b.IsHigherThan(score_a)) return false;
        return a.GetTxid() < b.GetTxid();
    }
};
// An entry's place in lists of the mempool: parents before their children, then the higher base fee rate
// first. A block that takes ancestors away moves what stays behind.
struct DepthAndScore {
    explicit DepthAndScore(const CTxMemPoolEntry& entry);
    bool operator<(const DepthAndScore& other) const;

    int64_t depth;
    FeerateScore score;
    uint256 txid;
};
struct DepthAndScoreOrder {
    bool operator()(const CTxMemPoolEntry& a, const CTxMemPoolEntry& b) const;
};
