#include "consensus/p2qr_sighash.h"
#include "consensus/p2qr_spend.h"
#include "crypto/mldsa87.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "script/p2qr_scripts.h"
#include "system/process.h"
#include "test/support/regtest_chain.h"
#include "util/checks.h"
#include "util/clock.h"
#include "validation/transaction_acceptance.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

constexpr int SPENDS = 4'000;
constexpr CAmount COIN_VALUE = 1'000'000;
constexpr CAmount FEE = 10'000;

// A regtest chain with a block, stored but not connected, that spends 4,000 outputs of one ML-DSA-87 key.
struct FullBlock {
    FullBlock()
    {
        MLDSA87KeyGenFromSeed(std::vector<unsigned char>(MLDSA87_SEED_SIZE, 1), public_key, secret_key);
        const TransactionRef coinbase = chain.Mine()->vtx[0];
        chain.MineBlocks(100);
        CMutableTransaction funding = RegtestChain::Spend(*coinbase, 0);
        funding.vout.assign(SPENDS, spent_output());
        const TransactionRef funded = chain.Mine({MakeTransactionRef(funding)})->vtx[1];
        for (uint32_t i = 0; i < SPENDS; ++i) spends.push_back(SignedSpend(*funded, i));
    }

    CTxOut spent_output() const { return {COIN_VALUE, GetScriptForP2QR(ComputeP2QRProgram(public_key))}; }

    TransactionRef SignedSpend(const CTransaction& funding, uint32_t output) const
    {
        CMutableTransaction tx = RegtestChain::Spend(funding, FEE, output);
        tx.vin[0].scriptSig = {};
        const std::vector<CTxOut> spent{funding.vout[output]};
        const CTransaction unsigned_tx{tx};
        std::vector<unsigned char> signature;
        MLDSA87Sign(secret_key,
                    SignatureHash(unsigned_tx, 0, spent[0], spent, BuildSighashMidstate(unsigned_tx, spent)),
                    signature);
        tx.vin[0].scriptSig = ScriptFromParts(signature, public_key);
        return MakeTransactionRef(std::move(tx));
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

    // How long one core takes for the signatures alone.
    Clock::duration VerifyOnOneCore() const
    {
        const std::vector<CTxOut> spent{spent_output()};
        Clock::duration total{};
        for (const TransactionRef& tx : spends) {
            const P2QRSighashMidstate midstate = BuildSighashMidstate(*tx, spent);
            std::string error;
            const auto start = Clock::now();
            FATAL_CHECK(VerifyP2QRSpend(*tx, 0, spent[0], spent, midstate, error, true));
            total += Clock::now() - start;
        }
        return total;
    }

    bilingual_str mempool_error;
    CTxMemPool mempool{{}, mempool_error};
    RegtestChain chain{
        {.script_check_threads = HardwareThreadCount() - 1, .check_block_index = 0, .mempool = &mempool}};
    std::vector<unsigned char> public_key, secret_key;
    std::vector<TransactionRef> spends;
    std::shared_ptr<const CBlock> block;
    CBlockIndex* entry{nullptr};
};

// "share" says how much of all cores' verification rate the fastest run reached; 0.85 is wanted.
void ConnectUnseenSpends(benchmark::State& state)
{
    FullBlock full;
    full.StoreBlock();
    const auto ideal = full.VerifyOnOneCore() / HardwareThreadCount();
    Clock::duration fastest = Clock::duration::max();
    for (auto _ : state) fastest = std::min(fastest, full.Connect());
    state.counters["share"] = std::chrono::duration<double>{ideal} / fastest;
}
BENCHMARK(ConnectUnseenSpends)->Unit(benchmark::kMillisecond)->UseRealTime();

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

} // namespace
