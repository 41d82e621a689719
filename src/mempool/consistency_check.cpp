/*
 * Recomputes the mempool's links, spent-output index and totals from its transactions and stops on
 * any difference from the stored values. check() walks the entries in sorted order, has each one's
 * links and ancestor totals checked, and replays its spends on a scratch coin view. The replay
 * needs parents ahead of their children.
 */
#include "chain/coins.h"
#include "consensus/transaction_inputs.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "mempool/mempool_coins.h"
#include "system/fast_random.h"
#include "util/checks.h"

void CTxMemPool::check(CCoinsViewCache& coins_tip, int32_t spend_height, int32_t zeip3_activation_height,
                       int64_t spend_median_time_past) const
{
    FATAL_CHECK(cs_main.IsHeld());
    // A ratio of 0 turns the check off, 1 runs it on each call, and 1000 on about one call in
    // 1000.
    if (m_opts.check_ratio == 0 || FastRandomGenerator{}.UniformBelow(m_opts.check_ratio) != 0) return;

    // Taken after cs_main, which the caller must already hold.
    const UniqueLock lock{cs_mempool};
    LOG_DEBUG(LogCategory::MEMPOOL, "Checking mempool with %u transactions and %u inputs\n", mapTx.size(),
              mapNextTx.size());
    // Every transaction is spent and confirmed here in its turn.
    CCoinsViewCache coins{&coins_tip};
    uint64_t total_size = 0, inner_usage = 0;
    CAmount total_fee = 0;
    for (const CTxMemPoolEntry* entry : GetSortedEntries()) {
        total_size += entry->GetTxSize();
        total_fee += entry->GetFee();
        inner_usage += InnerUsageOf(*entry);
        CheckLinks(*entry);
        CheckAncestorTotals(*entry);

        const CTransaction& tx = entry->GetTx();
        FATAL_CHECK(!tx.IsCoinBase());
        for (const CTxIn& input : tx.vin) FATAL_CHECK(coins.HaveCoin(input.prevout));
        TxValidationState state;
        CAmount fee;
        FATAL_CHECK(Consensus::CheckTxInputs(tx, state, coins, spend_height, fee, zeip3_activation_height,
                                             spend_median_time_past));
        // Removing the inputs makes a second spender of the same coin fail HaveCoin(); adding the
        // outputs lets later children find theirs. The changes stay in this local view, as nothing
        // flushes it to coins_tip.
        for (const CTxIn& input : tx.vin) coins.RemoveCoin(input.prevout);
        AddTransactionCoins(coins, tx, MEMPOOL_COIN_HEIGHT);
    }
    // CheckLinks() goes from inputs to the index; this goes the other way and finds records whose
    // spender is no longer an entry.
    for (const auto& [outpoint, spender] : mapNextTx) {
        FATAL_CHECK(GetEntry(spender->GetTxid()) == spender);
    }
    FATAL_CHECK(total_size == m_total_tx_size);
    FATAL_CHECK(total_fee == m_total_fee);
    FATAL_CHECK(inner_usage == m_inner_usage);
}

// Links and spent outputs tell the same.
void CTxMemPool::CheckLinks(const CTxMemPoolEntry& entry) const
{
    for (const CTxIn& input : entry.GetTx().vin) {
        if (const CTxMemPoolEntry* parent = GetEntry(input.prevout.hash)) {
            const auto& outputs = parent->GetTx().vout;
            FATAL_CHECK(input.prevout.n < outputs.size() && !outputs[input.prevout.n].IsNull());
        }
        const auto spend = mapNextTx.find(input.prevout);
        FATAL_CHECK(spend != mapNextTx.end() && spend->second == &entry);
    }
    FATAL_CHECK(FindParents(entry.GetTx()) == entry.m_parents);

    EntrySet children;
    int64_t size_with_children = entry.GetTxSize();
    for (uint32_t i = 0; i < entry.GetTx().vout.size(); ++i) {
        const auto spend = mapNextTx.find({entry.GetTxid(), i});
        if (spend == mapNextTx.end()) continue;
        // A child that spends two outputs counts once: a 200-byte entry with one such child of 300
        // gives 500, not 800.
        if (children.insert(spend->second).second) size_with_children += spend->second->GetTxSize();
    }
    FATAL_CHECK(children == entry.m_children);
    // Only direct children were summed, and there may be further descendants, so the stored size
    // may be larger.
    FATAL_CHECK(entry.GetSizeWithDescendants() >= size_with_children);
}

void CTxMemPool::CheckAncestorTotals(const CTxMemPoolEntry& entry) const
{
    int64_t size = entry.GetTxSize();
    int64_t sigop_cost = entry.GetSigOpCost();
    FeeSum fees = entry.GetModifiedFee();
    const EntrySet ancestors{CollectAncestors(entry)};
    for (const CTxMemPoolEntry* ancestor : ancestors) {
        // An ancestor's own ancestors all belong to this entry as well, together with the ancestor
        // itself, so its count must be strictly smaller.
        FATAL_CHECK(ancestor->GetCountWithAncestors() < entry.GetCountWithAncestors());
        size += ancestor->GetTxSize();
        sigop_cost += ancestor->GetSigOpCost();
        fees += ancestor->GetModifiedFee();
    }
    // The set leaves out the entry itself, but the stored count includes it.
    FATAL_CHECK(entry.GetCountWithAncestors() == static_cast<int64_t>(ancestors.size()) + 1);
    FATAL_CHECK(entry.GetSizeWithAncestors() == size);
    FATAL_CHECK(entry.GetSigOpCostWithAncestors() == sigop_cost);
    FATAL_CHECK(entry.m_fees_with_ancestors == fees);
}
