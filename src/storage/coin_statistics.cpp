#include "storage/coin_statistics.h"

#include "chain/coin_groups.h"
#include "crypto/muhash.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "serialize/hash.h"
#include "storage/block_manager.h"
#include "system/process.h"
#include "util/checks.h"

#include <deque>
#include <future>
#include <memory>
#include <utility>
#include <variant>
#include <vector>

namespace {

// What a coin costs on average beside its script: txid, index, height, amount and script length.
constexpr uint64_t COIN_OVERHEAD_BYTES = 32 + 4 + 4 + 8 + 2;

void SerializeForHash(ByteSink auto& sink, const COutPoint& outpoint, const UnspentCoin& coin)
{
    sink << outpoint << coin.HeightCode() << coin.out;
}

// Hashes a multiset of coins on all cores: in any order their product is the same.
class ParallelMuHash
{
public:
    void Insert(const COutPoint& outpoint, const UnspentCoin& coin)
    {
        SerializeForHash(m_batch.bytes, outpoint, coin);
        m_batch.ends.push_back(m_batch.bytes.size());
        if (m_batch.ends.size() == BATCH_SIZE) StartBatch();
    }

    uint256 Finish()
    {
        StartBatch();
        while (!m_running.empty()) TakeOldestProduct();
        uint256 result;
        m_product.Finalize(result.data());
        return result;
    }

private:
    // Milliseconds of work, beside which starting a thread costs nothing.
    static constexpr size_t BATCH_SIZE = 4096;

    struct Batch {
        DataStream bytes;
        std::vector<size_t> ends; // of each coin's bytes
    };

    static MultisetHash3072 Multiply(const Batch& batch)
    {
        MultisetHash3072 product;
        size_t start = 0;
        for (const size_t end : batch.ends) {
            product.Insert({batch.bytes.data() + start, end - start});
            start = end;
        }
        return product;
    }

    void StartBatch()
    {
        if (m_running.size() == m_max_running) TakeOldestProduct();
        m_running.push_back(std::async(std::launch::async, Multiply, std::exchange(m_batch, {})));
    }

    void TakeOldestProduct()
    {
        m_product *= m_running.front().get();
        m_running.pop_front();
    }

    const size_t m_max_running = HardwareThreadCount();
    MultisetHash3072 m_product;
    Batch m_batch;
    std::deque<std::future<MultisetHash3072>> m_running;
};

// Takes in the whole set, coin by coin.
class SetHasher
{
public:
    explicit SetHasher(UtxoSetHashKind kind)
    {
        if (kind == UtxoSetHashKind::SERIALIZED) m_state.emplace<HashingWriter>();
        if (kind == UtxoSetHashKind::MUHASH) m_state.emplace<ParallelMuHash>();
    }

    void Add(const COutPoint& outpoint, const UnspentCoin& coin)
    {
        if (auto* writer = std::get_if<HashingWriter>(&m_state)) SerializeForHash(*writer, outpoint, coin);
        if (auto* muhash = std::get_if<ParallelMuHash>(&m_state)) muhash->Insert(outpoint, coin);
    }

    uint256 Finish()
    {
        if (auto* writer = std::get_if<HashingWriter>(&m_state)) return writer->DoubleSha256();
        if (auto* muhash = std::get_if<ParallelMuHash>(&m_state)) return muhash->Finish();
        return {};
    }

private:
    std::variant<std::monostate, HashingWriter, ParallelMuHash> m_state;
};

void AccumulateTxStats(CoinStatsRecord& stats, const TxCoins& coins)
{
    ++stats.transactions;
    stats.outputs += coins.outputs.size();
    stats.coin_count += coins.outputs.size();
    for (const auto& [index, coin] : coins.outputs) {
        CAmount sum;
        if (stats.total_amount && __builtin_add_overflow(*stats.total_amount, coin.out.nValue, &sum)) {
            stats.total_amount.reset();
        } else if (stats.total_amount) {
            stats.total_amount = sum;
        }
        stats.bogo_size += CoinBogoSize(coin.out.scriptPubKey);
    }
}

CoinStatsRecord MakeRecord(const uint256& block_hash, const node::BlockManager& blockman)
{
    const UniqueLock lock{cs_main};
    const CBlockIndex* pindex = blockman.m_tree.Find(block_hash);
    FATAL_CHECK(pindex);
    return {pindex->nHeight, pindex->GetBlockHash()};
}

} // namespace

uint64_t CoinBogoSize(const CScript& script) { return COIN_OVERHEAD_BYTES + script.size(); }

void SerializeCoinForHash(DataStream& stream, const COutPoint& outpoint, const UnspentCoin& coin)
{
    SerializeForHash(stream, outpoint, coin);
}

void MuHashInsertCoin(MultisetHash3072& muhash, const COutPoint& outpoint, const UnspentCoin& coin)
{
    DataStream stream;
    SerializeCoinForHash(stream, outpoint, coin);
    muhash.Insert({stream.data(), stream.size()});
}

void MuHashRemoveCoin(MultisetHash3072& muhash, const COutPoint& outpoint, const UnspentCoin& coin)
{
    DataStream stream;
    SerializeCoinForHash(stream, outpoint, coin);
    muhash.Remove({stream.data(), stream.size()});
}

std::optional<CoinStatsRecord> ComputeUTXOStats(UtxoSetHashKind kind, const CCoinsView& view,
                                                const node::BlockManager& blockman,
                                                const std::function<void()>& interruption)
{
    std::unique_ptr<CCoinsViewCursor> cursor;
    {
        // The cursor must not be made while a write is half done.
        const UniqueLock lock{cs_main};
        cursor = view.Cursor();
    }
    FATAL_CHECK(cursor);
    std::optional<CoinStatsRecord> stats = ComputeUTXOStats(kind, *cursor, blockman, interruption);
    if (stats) stats->disk_size = view.EstimateDiskSize();
    return stats;
}

std::optional<CoinStatsRecord> ComputeUTXOStats(UtxoSetHashKind kind, CCoinsViewCursor& cursor,
                                                const node::BlockManager& blockman,
                                                const std::function<void()>& interruption)
{
    CoinStatsRecord stats = MakeRecord(cursor.GetBestBlock(), blockman);
    SetHasher hasher{kind};
    const auto visit = [&](const TxCoins& coins) {
        AccumulateTxStats(stats, coins);
        for (const auto& [index, coin] : coins.outputs) hasher.Add({coins.txid, index}, coin);
    };
    if (!WalkTxCoins(cursor, visit, interruption)) {
        LOG_ERROR("%s: unable to read value\n", __func__);
        return std::nullopt;
    }
    stats.set_hash = hasher.Finish();
    return stats;
}
