/*
 * Measures RPC methods that go through all coins of a node, and the JSON text of a full block. For
 * the coins, a regtest node gets 200,000 of them put straight into its coins cache, and the
 * methods are then called through their handlers as a client's request would. The MuHash benchmark
 * also times the bare multiplications, to show how much of the call they make up. The block
 * benchmark needs no such node: it writes one block to a file and renders it again and again.
 */
#include "common/args.h"
#include "crypto/muhash.h"
#include "crypto/sha256.h"
#include "kernel/chain_selection.h"
#include "node/node_context.h"
#include "rpc/block_json.h"
#include "rpc/blockchain_methods.h"
#include "storage/stored_block.h"
#include "system/process.h"
#include "test/support/regtest_chain.h"

#include <benchmark/benchmark.h>

#include <array>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr int COINS = 200'000;
constexpr int PAYMENTS = 4'000;

// A node whose chain is short and whose coins are many, two for each transaction.
class RichNode
{
public:
    RichNode()
    {
        SelectSha256Implementation();
        SelectChainParams(ChainType::REGTEST);
        // Two owners now point to one object, which the destructor has to undo.
        node.chainman.reset(m_chain.chainman.get()); // lent
        node.args = &g_process_args;
        const UniqueLock lock{cs_main};
        CCoinsViewCache& tip = m_chain.ActiveChainstate().CoinsTip();
        for (int i = 0; i < COINS; ++i) {
            CMutableTransaction tx;
            // Numbers 2k and 2k + 1 share a lock time and so a transaction hash: 7 becomes output
            // 1 of the transaction with lock time 3. The hash is all that is used of tx.
            tx.nLockTime = i / 2;
            CScript script = AnyoneCanSpendScript();
            // Varies the script with the low byte of i, so 300 gives 44 and scripts repeat after
            // 256 coins. The script must have at least six bytes.
            script[5] = static_cast<unsigned char>(i);
            tip.InsertCoin({tx.GetHash(), static_cast<uint32_t>(i % 2)}, {CTxOut{i, script}, 0, false}, true);
        }
    }
    // Lets go without deleting, because m_chain still owns the object and deletes it.
    ~RichNode() { node.chainman.release(); }

    UniValue Call(const RPCHelpMan& method, const std::string& params)
    {
        // The params must be a JSON array as text, such as "[]"; value() throws if it cannot be
        // parsed.
        return method.HandleRequest({.params = UniValue::Parse(params).value(), .context = &node});
    }

    node::NodeContext node;

private:
    RegtestChain m_chain;
};

void WalkAllCoins(benchmark::State& state, RPCHelpMan (*method)(), const std::string& params)
{
    RichNode node;
    for (auto _ : state) benchmark::DoNotOptimize(node.Call(method(), params));
    state.SetItemsProcessed(state.iterations() * COINS);
}
BENCHMARK_CAPTURE(WalkAllCoins, hash, gettxoutsetinfo, "[]")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(WalkAllCoins, count, gettxoutsetinfo, R"(["none"])")->Unit(benchmark::kMillisecond);
// The script 51 is a single byte and those of the coins have at least six, so none of these coins
// matches.
BENCHMARK_CAPTURE(WalkAllCoins, scan, scantxoutset, R"x(["start",["raw(51)"]])x")
    ->Unit(benchmark::kMillisecond);

// As many products as there are coins, on all cores, and nothing else.
void MultiplyForEachCoin()
{
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < HardwareThreadCount(); ++thread) {
        threads.emplace_back([] {
            MultisetHash3072 product;
            // Each thread multiplies into a product of its own, so they share nothing. The
            // division rounds down: 16 threads take 12,500 coins each, 12 threads take 16,666 each
            // and leave out eight. The threads are joined when the vector goes out of scope, so
            // the function returns after the last one is done.
            const std::array<unsigned char, 80> coin{};
            for (int i = 0; i < COINS / HardwareThreadCount(); ++i) product.Insert(coin);
        });
    }
}

// "of_limit" says how close this comes to the products alone, which are measured in turns with it.
void MuHashOfAllCoins(benchmark::State& state)
{
    RichNode node;
    std::chrono::duration<double> time{0}, limit{0};
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        node.Call(gettxoutsetinfo(), R"(["muhash"])");
        const auto middle = std::chrono::steady_clock::now();
        MultiplyForEachCoin();
        const auto end = std::chrono::steady_clock::now();
        time += middle - start;
        limit += end - middle;
        // Reports the RPC call alone; without manual time the products would count as well.
        state.SetIterationTime(std::chrono::duration<double>{middle - start}.count());
    }
    // Both are sums over all iterations. If the products took 90 ms and the calls 100 ms, this is
    // 0.9; the nearer to 1, the less the call spends on anything else.
    state.counters["of_limit"] = limit / time;
    state.SetItemsProcessed(state.iterations() * COINS);
}
BENCHMARK(MuHashOfAllCoins)->Unit(benchmark::kMillisecond)->UseManualTime();

// A block of payments with two outputs each, as "getblock" shows it at verbosity 2.
void BlockWithTransactions(benchmark::State& state)
{
    SelectChainParams(ChainType::REGTEST);
    RegtestChain chain;
    std::vector<TransactionRef> payments;
    for (int i = 0; i < PAYMENTS; ++i) {
        CMutableTransaction tx;
        tx.vin.emplace_back(COutPoint{chain.params->genesis.GetHash(), static_cast<uint32_t>(i)},
                            AnyoneCanSpendInput());
        tx.vout.assign(2, {i, AnyoneCanSpendScript()});
        payments.push_back(MakeTransactionRef(tx));
    }
    const CBlockIndex& tip = *chain.Tip();
    const std::shared_ptr<const CBlock> block = chain.MakeBlock(tip, payments);
    const node::BlockManager& blockman = chain.chainman->m_blockman;
    const FlatFilePos position = chain.chainman->m_blockman.WriteBlock(*block, /*height=*/1);
    std::string text;
    for (auto _ : state) {
        // Emptied but not freed, so later iterations can write into the same memory.
        text.clear();
        // The stored block is opened anew each time, so the time includes getting it from its
        // file.
        BlockContentsToJSON(blockman, StoredBlock::Open(blockman, position, block->GetHash()), tip, tip,
                            TxVerbosity::SHOW_DETAILS, chain.params->consensus.powTargetLimit)
            .WriteTo(text);
    }
    state.SetItemsProcessed(state.iterations() * PAYMENTS);
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(BlockWithTransactions)->Unit(benchmark::kMillisecond);

} // namespace
