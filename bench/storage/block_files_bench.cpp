/*
 * Measures two kinds of storage: writing or reading one full block through the block manager, and
 * flushing a cache of new coins into the coins database. Both work in a temporary directory that
 * is declared first and so outlives what uses it. The coins benchmark reports only the time of the
 * flush, and afterwards writes a plain file of comparable size to the same directory for
 * comparison.
 */
#include "crypto/sha256.h"
#include "kernel/notifications.h"
#include "storage/block_manager.h"
#include "storage/coins_database.h"
#include "system/process.h"
#include "test/support/temporary_directory.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/interrupts.h"
#include "util/paths.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <random>

namespace {

constexpr int SPENDS = 4'000;
constexpr size_t SIGNATURE_SCRIPT_BYTES = 7'225;
// Key, amount, height and script.
constexpr size_t COIN_RECORD_BYTES = 34 + 4 + 1 + 35;

// A block full of quantum-safe payments, about 29 MB.
CBlock FullBlock(const CBlockHeader& header)
{
    // Takes the header as it is; its merkle root also serves as the transaction hash that all
    // inputs name, with i to tell them apart.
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
    // Holds on to the objects above, which must therefore be declared before it. The index stays
    // in memory, so the block files are what reaches the disk.
    node::BlockManager manager{
        interrupt,
        {.chain_params = *params,
         .blocks_dir = directory.Path(),
         .notifications = notifications,
         .database = {.directory = "index", .cache_size = 1 << 20, .in_memory = true}}};
    const CBlock block = FullBlock(params->genesis);
    // Written before the loop so that the reading case has a position to read from; the writing
    // case does not use it.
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
// The argument picks the case: 0 writes, 1 reads. At about 29 MB a block, the fixed 20 iterations
// keep the writing case to roughly 600 MB.
BENCHMARK(StoreAndReadFullBlock)
    ->ArgName("read")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(20);

double SecondsToWriteFile(const std::filesystem::path& path, size_t bytes)
{
    const std::vector<unsigned char> data(1 << 20, 0x5a);
    const auto start = std::chrono::steady_clock::now();
    AutoFile file{OpenFileAtPath(path, "wb")};
    // Writes whole pieces of 1 MiB, so the size is rounded up: 100,000 coins of 74 bytes are
    // 7,400,000 bytes and take 8 pieces, 8,388,608 bytes.
    for (size_t written = 0; written < bytes; written += data.size()) file.write(data);
    // Without the sync the time could end while data is still in the system's cache.
    FATAL_CHECK(file.SyncToDisk());
    return std::chrono::duration<double>{std::chrono::steady_clock::now() - start}.count();
}

// "of_disk" compares with one file of the database's size.
void FlushCoins(benchmark::State& state)
{
    const TemporaryDirectory directory;
    CCoinsViewDB database{
        {.directory = directory.Path() / "coins", .cache_size = 8 << 20, .use_obfuscation = true}, {}};
    // Default seed, so every run produces the same txids.
    std::mt19937_64 random;
    uint256 txid;
    double total = 0;
    for (auto _ : state) {
        CCoinsViewCache cache{&database};
        for (int i = 0; i < state.range(0); ++i) {
            // Four numbers of 8 bytes fill the 32 bytes of the txid, so the coins' keys are spread
            // evenly over the database.
            for (int part = 0; part < 4; ++part) WriteBigEndian64(txid.data() + 8 * part, random());
            cache.InsertCoin({txid, 0}, {CTxOut{i, CScript(34, OP_1)}, 1, false}, true);
        }
        // A flush stores the best block together with the coins; the last txid serves as its hash.
        cache.SetBestBlock(txid);
        const auto start = std::chrono::steady_clock::now();
        cache.FlushToBase();
        const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
        // Leaves out filling the cache, which happens in the same iteration.
        state.SetIterationTime(elapsed.count());
        total += elapsed.count();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    // Seconds for the file divided by seconds for the flushes: 2 s against 4 s gives 0.5. For
    // 8,000,000 coins the file has 592,000,000 bytes.
    state.counters["of_disk"] = SecondsToWriteFile(directory.Path() / "file",
                                                   state.iterations() * state.range(0) * COIN_RECORD_BYTES) /
                                total;
}
BENCHMARK(FlushCoins)
    ->Arg(100'000)
    ->Arg(8'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime()
    ->Iterations(1);

} // namespace
