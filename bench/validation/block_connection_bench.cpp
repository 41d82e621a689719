#include "bench/support/chain_files.h"
#include "consensus/p2qr_sighash.h"
#include "consensus/p2qr_spend.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "system/process.h"
#include "test/support/regtest_chain.h"
#include "test/support/stored_chain.h"
#include "util/checks.h"
#include "util/clock.h"
#include "validation/block_import.h"
#include "validation/transaction_acceptance.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>
#include <memory>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

// A regtest chain with a block, stored but not connected, that spends 4,000 outputs of one ML-DSA-87 key.
struct FullBlock {
    FullBlock()
    {
        const TransactionRef coinbase = chain.Mine()->vtx[0];
        chain.MineBlocks(100);
        const std::vector<TransactionRef> fundings = owner.Fund(coinbase);
        chain.Mine(fundings);
        spends = owner.SpendAll(fundings);
    }

    void StoreBlock()
    {
        block = chain.MakeBlock(*chain.Tip(), spends);
        SetMockTime(block->GetBlockTime());
        const UniqueLock lock{cs_main};
        BlockValidationState state;
        FATAL_CHECK(chain.chainman->AcceptBlock(block, state, &entry, true, nullptr, nullptr, true));
    }

    // Connects the block to coins that are thrown away.
    Clock::duration Connect()
    {
        const UniqueLock lock{cs_main};
        Chainstate& chainstate = chain.ActiveChainstate();
        CCoinsViewCache view{&chainstate.CoinsTip()};
        BlockValidationState state;
        const auto start = Clock::now();
        FATAL_CHECK(chainstate.ConnectBlock(*block, state, entry, view));
        return Clock::now() - start;
    }

    // How long all cores take for the signatures alone.
    Clock::duration Verify() const
    {
        const std::vector<CTxOut> spent{owner.Coin()};
        std::atomic<size_t> next{0};
        const auto verify = [&] {
            for (size_t i; (i = next++) < spends.size();) {
                std::string error;
                FATAL_CHECK(VerifyP2QRSpend(*spends[i], 0, spent[0], spent,
                                            BuildSighashMidstate(*spends[i], spent), error, true));
            }
        };
        const auto start = Clock::now();
        {
            std::vector<std::jthread> threads;
            for (int i = 0; i < HardwareThreadCount(); ++i) threads.emplace_back(verify);
        }
        return Clock::now() - start;
    }

    bilingual_str mempool_error;
    CTxMemPool mempool{{}, mempool_error};
    RegtestChain chain{[this] {
        RegtestChainOptions options = AllCores();
        options.mempool = &mempool;
        return options;
    }()};
    const KeyOwner owner;
    std::vector<TransactionRef> spends;
    std::shared_ptr<const CBlock> block;
    CBlockIndex* entry{nullptr};
};

// "share" says how much of all cores' verification rate is reached; 0.85 is wanted. Both are measured in
// turns, so that other programs slow them down alike.
void ConnectUnseenSpends(benchmark::State& state)
{
    FullBlock full;
    full.StoreBlock();
    Clock::duration connecting{}, verifying{};
    for (auto _ : state) {
        verifying += full.Verify();
        const Clock::duration elapsed = full.Connect();
        connecting += elapsed;
        state.SetIterationTime(std::chrono::duration<double>{elapsed}.count());
    }
    state.counters["share"] = std::chrono::duration<double>{verifying} / connecting;
}
BENCHMARK(ConnectUnseenSpends)->Unit(benchmark::kMillisecond)->UseManualTime()->MinTime(3);

// Nothing is verified again.
void ConnectSpendsFromTheMempool(benchmark::State& state)
{
    FullBlock full;
    {
        const UniqueLock lock{cs_main};
        for (const TransactionRef& tx : full.spends) {
            const MempoolAcceptResult result =
                AcceptToMemoryPool(full.chain.ActiveChainstate(), tx, GetMockableTimeSeconds(), false, false);
            if (result.m_result_type != MempoolAcceptResult::ResultType::ACCEPTED) {
                state.SkipWithError(result.m_tx_state.ToString().c_str());
                return;
            }
        }
    }
    full.StoreBlock();
    for (auto _ : state) full.Connect();
}
BENCHMARK(ConnectSpendsFromTheMempool)->Unit(benchmark::kMillisecond)->UseRealTime();

double ProcessorSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

// Takes cs_main again and again, as calls and messages do. Gives the longest wait when it is told to stop.
class ImpatientThread
{
public:
    double LongestWaitInSeconds()
    {
        m_thread.request_stop();
        m_thread.join();
        return std::chrono::duration<double>{m_longest}.count();
    }

private:
    void Run(const std::stop_token& stop)
    {
        while (!stop.stop_requested()) {
            const auto start = Clock::now();
            {
                const UniqueLock lock{cs_main};
            }
            m_longest = std::max(m_longest, Clock::now() - start);
            std::this_thread::sleep_for(std::chrono::milliseconds{5});
        }
    }

    Clock::duration m_longest{};
    std::jthread m_thread{[this](const std::stop_token& stop) { Run(stop); }};
};

// "of_limit" is the share of the time that all cores take for the signatures alone, "busy" how much of all
// cores was used. "wait" is how many seconds a call may have to wait meanwhile; a single block is the limit.
void ReindexFullBlocks(benchmark::State& state)
{
    constexpr int FULL_BLOCKS = 12;
    PrepareProcessEnvironment();
    const std::chrono::duration<double> limit = FULL_BLOCKS * FullBlock{}.Verify();
    const TemporaryDirectory directory;
    const std::vector files{directory.Path() / "blocks.dat"};
    WriteFullBlocks(files[0], FULL_BLOCKS);
    StoredChain chain{directory.Path() / "node"};
    chain.script_check_threads = HardwareThreadCount() - 1;
    chain.check_block_index = 0;
    chain.Open();
    ImportBlocks(*chain.chainman, files);

    double busy = 0, of_limit = 0, wait = 0;
    for (auto _ : state) {
        chain.Close();
        ImpatientThread other;
        const double processor_start = ProcessorSeconds();
        const auto start = Clock::now();
        chain.Open(StoredChain::Rebuild::EVERYTHING);
        const std::chrono::duration<double> elapsed = Clock::now() - start;
        wait = std::max(wait, other.LongestWaitInSeconds());
        busy =
            std::max(busy, (ProcessorSeconds() - processor_start) / elapsed.count() / HardwareThreadCount());
        of_limit = std::max(of_limit, limit / elapsed);
        state.SetIterationTime(elapsed.count());
        FATAL_CHECK(chain.Height() == 99 + 3 * FULL_BLOCKS);
    }
    state.counters["busy"] = busy;
    state.counters["wait"] = wait;
    state.counters["of_limit"] = of_limit;
}
BENCHMARK(ReindexFullBlocks)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(3);

} // namespace
