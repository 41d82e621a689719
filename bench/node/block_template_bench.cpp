/*
 * Measures how long it takes to choose a block's transactions from a large mempool. The mempool is
 * filled in one of three shapes before the timed loop; each iteration then runs a new selector
 * over it, with new totals and a new template. Mempool and coins are shared by all iterations, and
 * the number of transactions chosen last is reported as a counter.
 */
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "node/package_selection.h"
#include "system/fast_random.h"
#include "system/process.h"
#include "test/support/regtest_chain.h"
#include "test/unit/consensus/p2qr_example.h"
#include "util/translation.h"

#include <benchmark/benchmark.h>

namespace {

enum Kind {
    SINGLES,  // no transaction has unconfirmed parents
    FAMILIES, // most have some, up to 25 in a row
    P2QR,     // as SINGLES, with ML-DSA-87 signatures that nobody checks
};

// A mempool of 50,000 transactions.
class FullMempool
{
public:
    explicit FullMempool(Kind kind) : m_mempool{{}, m_error}
    {
        const UniqueLock lock{cs_main};
        // The fixed seed gives the same fees, from 500 to 5,499, in every run.
        FastRandomGenerator random{/*deterministic=*/true};
        TransactionRef last;
        for (int i = 0; i < 50'000; ++i) {
            // Rows begin at 0, 25, 50 and so on, and the 24 after each spend output 0 of the one
            // before. As 0 is no child, last is set before it is first used.
            const bool is_child = kind == FAMILIES && i % 25 != 0;
            CMutableTransaction tx;
            tx.vin.emplace_back(
                is_child ? COutPoint{last->GetHash(), 0} : COutPoint{uint256{}, static_cast<uint32_t>(i)},
                kind == P2QR ? ScriptFromParts(Bytes(MLDSA87_SIGNATURE_SIZE), Bytes(MLDSA87_PUBLIC_KEY_SIZE))
                             : AnyoneCanSpendInput());
            tx.vout.resize(2, {1'000, AnyoneCanSpendScript()});
            last = MakeTransactionRef(tx);
            if (kind == P2QR)
                m_coins.InsertCoin(tx.vin[0].prevout, UnspentCoin{{1'000, GetScriptForP2QR({})}, 1, false},
                                   false);
            // The 7,225 bytes of a P2QR input script weigh 4 * 7,225 = 28,900. Taking off 3 *
            // 7,225 = 21,675 leaves 7,225, so that each byte counts once.
            const int32_t weight = static_cast<int32_t>(TransactionWeight(*last));
            // Committed one at a time, so that a parent is in the mempool when its child is
            // staged.
            CTxMemPool::PendingChanges changes{m_mempool};
            changes.StageAddition({.tx = last,
                                   .fee = static_cast<CAmount>(500 + random.UniformBelow(5'000)),
                                   .time = 1,
                                   .p2qr_adjusted_weight = kind == P2QR ? weight - 3 * 7'225 : weight});
            changes.Commit();
        }
    }

    size_t Select()
    {
        const UniqueLock lock{cs_main};
        BlockTotals totals{.weight = 8'000, .raw_size = 1'000, .sigop_cost = 400};
        AssembledBlockTemplate block_template;
        PackageSelector{m_mempool, m_coins, {}, 100, 0}.addPackageTxs(totals, block_template);
        return totals.transaction_count;
    }

private:
    // Must stay above m_mempool, which receives it while being built; in the same way m_nothing
    // must stay above m_coins.
    bilingual_str m_error;
    CTxMemPool m_mempool;
    CCoinsView m_nothing;
    CCoinsViewCache m_coins{&m_nothing};
};

void SelectPackages(benchmark::State& state, Kind kind)
{
    PrepareProcessEnvironment(); // as the node does: memory that was freed stays at hand
    FullMempool mempool{kind};
    size_t count = 0;
    for (auto _ : state) count = mempool.Select();
    state.counters["transactions"] = static_cast<double>(count);
}
BENCHMARK_CAPTURE(SelectPackages, singles, SINGLES)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SelectPackages, families, FAMILIES)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SelectPackages, p2qr, P2QR)->Unit(benchmark::kMillisecond);

} // namespace
