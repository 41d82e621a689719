#include "consensus/p2qr_sighash.h"
#include "consensus/p2qr_spend.h"
#include "crypto/mldsa87.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "script/p2qr_scripts.h"
#include "system/process.h"
#include "test/support/regtest_chain.h"
#include "test/support/stored_chain.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/paths.h"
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

constexpr int SPENDS = 4'000;
constexpr CAmount COIN_VALUE = 1'000'000;
constexpr CAmount FEE = 10'000;

// Moves coins that lie on one ML-DSA-87 key.
class KeyOwner
{
public:
    KeyOwner()
    {
        MLDSA87KeyGenFromSeed(std::vector<unsigned char>(MLDSA87_SEED_SIZE, 1), m_public_key, m_secret_key);
    }

    CTxOut Coin() const { return {COIN_VALUE, GetScriptForP2QR(ComputeP2QRProgram(m_public_key))}; }

    // Makes as many coins as one block will spend.
    TransactionRef Fund(const CTransaction& coinbase) const
    {
        CMutableTransaction funding = RegtestChain::Spend(coinbase, 0);
        funding.vout.assign(SPENDS, Coin());
        return MakeTransactionRef(std::move(funding));
    }

    std::vector<TransactionRef> SpendAll(const CTransaction& funding) const
    {
        std::vector<TransactionRef> spends;
        for (uint32_t i = 0; i < SPENDS; ++i) spends.push_back(Spend(funding, i));
        return spends;
    }

private:
    TransactionRef Spend(const CTransaction& funding, uint32_t output) const
    {
        CMutableTransaction tx = RegtestChain::Spend(funding, FEE, output);
        tx.vin[0].scriptSig = {};
        const std::vector<CTxOut> spent{funding.vout[output]};
        const CTransaction unsigned_tx{tx};
        std::vector<unsigned char> signature;
        MLDSA87Sign(m_secret_key,
                    SignatureHash(unsigned_tx, 0, spent[0], spent, BuildSighashMidstate(unsigned_tx, spent)),
                    signature);
        tx.vin[0].scriptSig = ScriptFromParts(signature, m_public_key);
        return MakeTransactionRef(std::move(tx));
    }

    std::vector<unsigned char> m_public_key, m_secret_key;
};

RegtestChainOptions AllCores()
{
    return {.script_check_threads = HardwareThreadCount() - 1, .check_block_index = 0};
}

// A regtest chain with a block, stored but not connected, that spends 4,000 outputs of one ML-DSA-87 key.
struct FullBlock {
    FullBlock()
    {
        const TransactionRef coinbase = chain.Mine()->vtx[0];
        chain.MineBlocks(100);
        spends = owner.SpendAll(*chain.Mine({owner.Fund(*coinbase)})->vtx[1]);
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

// Writes a chain that ends in full blocks into a file for the import.
void WriteFullBlocks(const std::filesystem::path& path, int count)
{
    RegtestChain chain{AllCores()};
    const KeyOwner owner;
    AutoFile file{OpenFileAtPath(path, "wb")};
    const auto mine = [&](const std::vector<TransactionRef>& transactions) {
        const std::shared_ptr<const CBlock> block = chain.Mine(transactions);
        file << chain.params->messageStart << static_cast<uint32_t>(GetSerializedSize(*block, WITH_WITNESS))
             << WithParams(WITH_WITNESS, *block);
        return block;
    };
    std::vector<TransactionRef> coinbases, fundings;
    for (int i = 0; i < count + 99; ++i) coinbases.push_back(mine({})->vtx[0]);
    for (int i = 0; i < count; ++i) fundings.push_back(mine({owner.Fund(*coinbases[i])})->vtx[1]);
    for (const TransactionRef& funding : fundings) mine(owner.SpendAll(*funding));
}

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

// "busy" says how much of all cores was used. Only a machine without other work shows what is possible.
// "wait" is how many seconds a call may have to wait meanwhile; a single block is the limit.
void ReindexFullBlocks(benchmark::State& state)
{
    constexpr int FULL_BLOCKS = 12;
    PrepareProcessEnvironment();
    const TemporaryDirectory directory;
    const std::vector files{directory.Path() / "blocks.dat"};
    WriteFullBlocks(files[0], FULL_BLOCKS);
    StoredChain chain{directory.Path() / "node"};
    chain.script_check_threads = HardwareThreadCount() - 1;
    chain.check_block_index = 0;
    chain.Open();
    ImportBlocks(*chain.chainman, files);

    double busy = 0, wait = 0;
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
        state.SetIterationTime(elapsed.count());
        FATAL_CHECK(chain.Height() == 99 + 3 * FULL_BLOCKS);
    }
    state.counters["busy"] = busy;
    state.counters["wait"] = wait;
}
BENCHMARK(ReindexFullBlocks)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(3);

} // namespace
