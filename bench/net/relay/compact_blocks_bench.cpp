#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "net/relay/compact_blocks.h"
#include "system/fast_random.h"
#include "util/translation.h"

#include <benchmark/benchmark.h>

namespace {

TransactionRef MakeTx(uint32_t number)
{
    CMutableTransaction tx;
    tx.vin.emplace_back(uint256{}, number);
    tx.vout.resize(2, {1'000, CScript{} << OP_1});
    return MakeTransactionRef(tx);
}

// Finds the 5,000 transactions of a block among 50,000 in the mempool, in which one is missing.
void FindTransactionsOfCompactBlock(benchmark::State& state)
{
    const UniqueLock lock{cs_main};
    constexpr uint32_t POOL_SIZE = 50'000;
    bilingual_str error;
    CTxMemPool mempool{{}, error};
    CBlock block;
    block.nBits = 1;
    block.vtx = {MakeTx(POOL_SIZE), MakeTx(POOL_SIZE + 1)};
    std::vector<TransactionRef> txs;
    for (uint32_t i = 0; i < POOL_SIZE; ++i) txs.push_back(MakeTx(i));
    // They lie about in memory as in a node that has been running for a while.
    FastRandomGenerator random{/*deterministic=*/true};
    Shuffle(txs.begin(), txs.end(), random);
    for (const TransactionRef& tx : txs) {
        CTxMemPool::PendingChanges changes{mempool};
        changes.StageAddition({.tx = tx, .fee = 1'000, .time = 1});
        changes.Commit();
        if (tx->vin[0].prevout.n % 10 == 0) block.vtx.push_back(tx);
    }
    const CBlockHeaderAndShortTxIDs compact_block{block, 1};
    for (auto _ : state) {
        PartiallyDownloadedBlock partial_block{mempool};
        if (partial_block.InitData(compact_block, {}) != ReadStatus::OK) state.SkipWithError("not usable");
        benchmark::DoNotOptimize(partial_block.HasTx(1));
    }
}
BENCHMARK(FindTransactionsOfCompactBlock)->Unit(benchmark::kMicrosecond);

} // namespace
