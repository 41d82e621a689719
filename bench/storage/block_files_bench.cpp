#include "crypto/sha256.h"
#include "kernel/notifications.h"
#include "storage/block_manager.h"
#include "storage/coins_database.h"
#include "system/process.h"
#include "test/support/temporary_directory.h"
#include "util/interrupts.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int SPENDS = 4'000;
constexpr size_t SIGNATURE_SCRIPT_BYTES = 7'225;

// A block full of quantum-safe payments, about 29 MB.
CBlock FullBlock(const CBlockHeader& header)
{
    CBlock block{header};
    for (int i = 0; i < SPENDS; ++i) {
        CMutableTransaction tx;
        tx.vin.emplace_back(COutPoint{header.hashMerkleRoot, uint32_t(i)},
                            CScript(SIGNATURE_SCRIPT_BYTES, OP_1));
        tx.vout.emplace_back(i, CScript(34, OP_1));
        tx.vout.emplace_back(i, CScript(34, OP_1));
        block.vtx.push_back(MakeTransactionRef(tx));
    }
    return block;
}

void StoreAndReadFullBlock(benchmark::State& state)
{
    PrepareProcessEnvironment();
    SelectSha256Implementation();
    const TemporaryDirectory directory;
    const std::unique_ptr<const ChainParams> params = MakeRegTestParams({});
    const ShutdownSignal interrupt;
    kernel::Notifications notifications;
    node::BlockManager manager{
        interrupt,
        {.chain_params = *params,
         .blocks_dir = directory.Path(),
         .notifications = notifications,
         .database = {.directory = "index", .cache_size = 1 << 20, .in_memory = true}}};
    const CBlock block = FullBlock(params->genesis);
    const FlatFilePos position = manager.WriteBlock(block, 0);
    CBlock read;
    for (auto _ : state) {
        if (state.range(0) == 0) {
            manager.WriteBlock(block, 0);
        } else if (!manager.ReadBlock(read, position)) {
            state.SkipWithError("unreadable");
        }
    }
    state.SetBytesProcessed(state.iterations() * ComputeSerializedSize(block, WITH_WITNESS));
}
BENCHMARK(StoreAndReadFullBlock)
    ->ArgName("read")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(20);

void FlushCoins(benchmark::State& state)
{
    const TemporaryDirectory directory;
    CCoinsViewDB database{{.directory = directory.Path(), .cache_size = 8 << 20, .use_obfuscation = true},
                          {}};
    uint256 txid;
    for (auto _ : state) {
        CCoinsViewCache cache{&database};
        for (int i = 0; i < state.range(0); ++i) {
            ++*reinterpret_cast<uint32_t*>(txid.data() + 8);
            cache.InsertCoin({txid, 0}, {CTxOut{i, CScript(34, OP_1)}, 1, false}, true);
        }
        cache.SetBestBlock(txid);
        cache.FlushToBase();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(FlushCoins)->Arg(100'000)->Unit(benchmark::kMillisecond);

} // namespace
