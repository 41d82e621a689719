/*
 * Measures adding one transaction to a filled mempool and removing it again, with either no or 24
 * unconfirmed ancestors. Each round leaves the pool as it found it, so that the rounds stay
 * comparable.
 */
#include "mempool/mempool.h"

#include "kernel/cs_main.h"
#include "util/translation.h"

#include <benchmark/benchmark.h>

namespace {

TransactionRef MakeTx(const std::vector<COutPoint>& inputs)
{
    CMutableTransaction tx;
    for (const COutPoint& input : inputs) tx.vin.emplace_back(input);
    tx.vout.resize(2, {1'000, CScript{} << OP_1});
    return MakeTransactionRef(tx);
}

// What the mempool itself does for a transaction with so many unconfirmed ancestors, among 50,000 others:
// look for conflicts, check the limits, insert it and remove it.
void AcceptTransaction(benchmark::State& state)
{
    bilingual_str error;
    CTxMemPool mempool{{}, error};
    // Both locks are held for the whole benchmark, so taking them is not part of the figure.
    const UniqueLock main_lock{cs_main};
    const UniqueLock lock{mempool.cs_mempool};
    const auto add = [&](const TransactionRef& tx) {
        for (const CTxIn& input : tx->vin) benchmark::DoNotOptimize(mempool.FindSpender(input.prevout));
        CTxMemPool::PendingChanges changes{mempool};
        const CTxMemPoolEntry& entry = changes.StageAddition({.tx = tx, .fee = 1'000, .time = 1});
        // Over the limits, the function returns before Commit and reports false.
        if (!changes.CalculateAncestors(entry, mempool.m_opts.limits)) return false;
        changes.Commit();
        return true;
    };
    // The outpoints differ in their index, so these transactions neither conflict nor depend on
    // each other.
    for (uint32_t i = 0; i < 50'000; ++i) add(MakeTx({{uint256{}, i}}));
    TransactionRef last{MakeTx({{uint256{}, 50'000}})};
    // Each step adds last and replaces it with a spend of its first output. With 24, the pool gets
    // a chain of 24 and last, not yet added, is the 25th.
    for (int64_t i = 0; i < state.range(0); ++i) {
        if (!add(last)) state.SkipWithError("over the limits");
        last = MakeTx({{last->GetHash(), 0}});
    }
    for (auto _ : state) {
        if (!add(last)) state.SkipWithError("over the limits");
        mempool.RemoveWithDescendants(*last, MemPoolRemovalReason::REORG);
    }
}
BENCHMARK(AcceptTransaction)->Arg(0)->Arg(24)->Unit(benchmark::kMicrosecond);

} // namespace
