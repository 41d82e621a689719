/*
 * Measures what it costs to describe a mempool of 50,000 transactions as JSON, both as a list and
 * as a summary. Each benchmark fills its own mempool before the timed loop and then only reads it.
 * The list is also turned into text, whose length is reported as a counter.
 */
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "rpc/mempool_methods.h"
#include "test/support/regtest_chain.h"
#include "util/translation.h"

#include <benchmark/benchmark.h>

namespace {

// 50,000 transactions, 25 in a row.
void FillMempool(CTxMemPool& mempool)
{
    const UniqueLock lock{cs_main};
    TransactionRef last;
    for (uint32_t i = 0; i < 50'000; ++i) {
        CMutableTransaction tx;
        // Numbers 0, 25, 50 and so on spend a coin from outside the mempool; the others spend
        // output 0 of the one before, so last is never used while empty.
        tx.vin.emplace_back(i % 25 != 0 ? COutPoint{last->GetHash(), 0} : COutPoint{uint256{}, i},
                            AnyoneCanSpendInput());
        tx.vout.resize(2, {1'000, AnyoneCanSpendScript()});
        last = MakeTransactionRef(tx);
        // Each transaction is committed before the next is built, so a child finds its parent in
        // the mempool.
        CTxMemPool::PendingChanges changes{mempool};
        changes.StageAddition({.tx = last, .fee = 500, .time = 1});
        changes.Commit();
    }
}

// What getrawmempool does, with the text that goes to the client.
void ListMempool(benchmark::State& state, bool verbose)
{
    bilingual_str error;
    CTxMemPool mempool{{}, error};
    FillMempool(mempool);
    size_t bytes = 0;
    for (auto _ : state) bytes = MempoolToJSON(mempool, verbose).Write().size();
    state.counters["bytes"] = static_cast<double>(bytes);
}
BENCHMARK_CAPTURE(ListMempool, ids, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ListMempool, verbose, true)->Unit(benchmark::kMillisecond);

// What getmempoolinfo does; it costs the same whether peers know all transactions or none.
void DescribeMempool(benchmark::State& state, bool is_broadcast)
{
    bilingual_str error;
    CTxMemPool mempool{{}, error};
    FillMempool(mempool);
    if (!is_broadcast) {
        // Held for the marking alone: the scope ends before the timed calls.
        const UniqueLock lock{mempool.cs_mempool};
        for (const CTxMemPoolEntry* entry : mempool.GetSortedEntries())
            mempool.AddUnbroadcastTx(entry->GetTxid());
    }
    for (auto _ : state) benchmark::DoNotOptimize(MempoolInfoToJSON(mempool));
}
BENCHMARK_CAPTURE(DescribeMempool, broadcast, true);
BENCHMARK_CAPTURE(DescribeMempool, unbroadcast, false);

} // namespace
