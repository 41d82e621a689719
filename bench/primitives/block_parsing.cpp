/*
 * Measures reading, writing and sizing a block of nearly 32 MB, and hashing its bytes as a
 * yardstick. All four benchmarks work on the same serialized block, which is made once and then
 * shared. Reading and hashing start from those bytes, while writing and sizing first parse them
 * into a block outside the timed loop.
 */
#include "crypto/sha256.h"
#include "primitives/block.h"
#include "serialize/streams.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

constexpr size_t BLOCK_BYTES = 32'000'000;
// A signature and a public key, each with its push.
constexpr size_t SPEND_SCRIPT_BYTES = 7'225;

std::vector<unsigned char> FullBlock()
{
    CBlock block;
    size_t size = 0;
    // The last transaction is added while size is below 32,000,000 - 14,450 = 31,985,550. The
    // margin of two scripts has room for that transaction, about 7,360 bytes, and for the header
    // and the transaction count, which size leaves out.
    while (size < BLOCK_BYTES - 2 * SPEND_SCRIPT_BYTES) {
        CMutableTransaction spend;
        // The running number gives each transaction another coin to spend, so that no two are
        // equal.
        spend.vin.emplace_back(COutPoint{uint256{}, static_cast<uint32_t>(block.vtx.size())},
                               CScript(SPEND_SCRIPT_BYTES));
        spend.vout.assign(2, CTxOut{1, CScript(34)});
        block.vtx.push_back(MakeTransactionRef(std::move(spend)));
        // Asks the stored transaction, because spend has been moved from.
        size += block.vtx.back()->TotalSerializedSize();
    }
    std::vector<unsigned char> bytes;
    ByteVectorWriter{bytes, 0} << WithParams(WITH_WITNESS, block);
    return bytes;
}

const std::vector<unsigned char>& BlockBytes()
{
    // Built by the first call; later calls return the same bytes, so callers must not count on the
    // first being cheap.
    static const std::vector<unsigned char> bytes = FullBlock();
    return bytes;
}

// Includes the hashes of all transactions.
void ReadBlock(benchmark::State& state)
{
    SelectSha256Implementation();
    for (auto _ : state) {
        CBlock block;
        SpanReader{BlockBytes()} >> WithParams(WITH_WITNESS, block);
        benchmark::DoNotOptimize(block.vtx.data());
    }
    state.SetBytesProcessed(state.iterations() * BlockBytes().size());
}
BENCHMARK(ReadBlock)->Unit(benchmark::kMillisecond);

void WriteBlock(benchmark::State& state)
{
    CBlock block;
    SpanReader{BlockBytes()} >> WithParams(WITH_WITNESS, block);
    DataStream stream;
    // With room for the whole block from the start, the timed writes need not enlarge the stream.
    stream.reserve(BlockBytes().size());
    for (auto _ : state) {
        stream.clear();
        stream << WithParams(WITH_WITNESS, block);
        benchmark::DoNotOptimize(stream.data());
    }
    state.SetBytesProcessed(state.iterations() * BlockBytes().size());
}
BENCHMARK(WriteBlock)->Unit(benchmark::kMillisecond);

void SizeOfBlock(benchmark::State& state)
{
    CBlock block;
    SpanReader{BlockBytes()} >> WithParams(WITH_WITNESS, block);
    for (auto _ : state) benchmark::DoNotOptimize(ComputeSerializedSize(block, WITH_WITNESS));
}
BENCHMARK(SizeOfBlock)->Unit(benchmark::kMicrosecond);

// What hashing alone allows the reader.
void HashBlockBytes(benchmark::State& state)
{
    SelectSha256Implementation();
    for (auto _ : state) {
        unsigned char digest[Sha256Hasher::OUTPUT_SIZE];
        Sha256Hasher{}.Write(BlockBytes().data(), BlockBytes().size()).Finalize(digest);
        benchmark::DoNotOptimize(digest);
    }
    state.SetBytesProcessed(state.iterations() * BlockBytes().size());
}
BENCHMARK(HashBlockBytes)->Unit(benchmark::kMillisecond);

} // namespace
