#include "storage/coin_statistics.h"

#include "crypto/muhash.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "serialize/hash.h"
#include "storage/block_manager.h"
#include "util/checks.h"

#include <map>
#include <memory>
#include <variant>

namespace {

using TxOutputs = std::map<uint32_t, UnspentCoin>;

// What a coin costs on average beside its script: txid, index, height, amount and script length.
constexpr uint64_t COIN_OVERHEAD_BYTES = 32 + 4 + 4 + 8 + 2;

void SerializeForHash(ByteSink auto& sink, const COutPoint& outpoint, const UnspentCoin& coin)
{
    sink << outpoint << coin.HeightCode() << coin.out;
}

// Takes in the whole set, coin by coin.
class SetHasher
{
public:
    explicit SetHasher(UtxoSetHashKind kind)
    {
        if (kind == UtxoSetHashKind::SERIALIZED) m_state.emplace<HashingWriter>();
        if (kind == UtxoSetHashKind::MUHASH) m_state.emplace<MultisetHash3072>();
    }

    void Add(const COutPoint& outpoint, const UnspentCoin& coin)
    {
        if (auto* writer = std::get_if<HashingWriter>(&m_state)) SerializeForHash(*writer, outpoint, coin);
        if (auto* muhash = std::get_if<MultisetHash3072>(&m_state)) MuHashInsertCoin(*muhash, outpoint, coin);
    }

    uint256 Finish()
    {
        if (auto* writer = std::get_if<HashingWriter>(&m_state)) return writer->DoubleSha256();
        uint256 result;
        if (auto* muhash = std::get_if<MultisetHash3072>(&m_state)) muhash->Finalize(result.data());
        return result;
    }

private:
    std::variant<std::monostate, HashingWriter, MultisetHash3072> m_state;
};

void AccumulateTxStats(CoinStatsRecord& stats, const TxOutputs& outputs)
{
    FATAL_CHECK(!outputs.empty());
    ++stats.transactions;
    for (const auto& [index, coin] : outputs) {
        ++stats.outputs;
        CAmount sum;
        if (stats.total_amount && __builtin_add_overflow(*stats.total_amount, coin.out.nValue, &sum)) {
            stats.total_amount.reset();
        } else if (stats.total_amount) {
            stats.total_amount = sum;
        }
        stats.bogo_size += CoinBogoSize(coin.out.scriptPubKey);
    }
}

CoinStatsRecord MakeRecord(const CCoinsView& view, const node::BlockManager& blockman)
{
    const UniqueLock lock{cs_main};
    const CBlockIndex* pindex = blockman.LookupBlockIndex(view.GetBestBlock());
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
    CoinStatsRecord stats = MakeRecord(view, blockman);
    SetHasher hasher{kind};
    uint256 txid;
    TxOutputs outputs; // of one transaction: the database has them in the order of their key bytes
    const auto finish_transaction = [&] {
        AccumulateTxStats(stats, outputs);
        for (const auto& [index, coin] : outputs) hasher.Add({txid, index}, coin);
        outputs.clear();
    };

    const std::unique_ptr<CCoinsViewCursor> cursor = view.Cursor();
    FATAL_CHECK(cursor);
    for (; cursor->IsValid(); cursor->Next()) {
        if (interruption) interruption();
        COutPoint outpoint;
        UnspentCoin coin;
        if (!cursor->CurrentKey(outpoint) || !cursor->CurrentValue(coin)) {
            LOG_ERROR("%s: unable to read value\n", __func__);
            return std::nullopt;
        }
        if (!outputs.empty() && outpoint.hash != txid) finish_transaction();
        txid = outpoint.hash;
        outputs[outpoint.n] = std::move(coin);
        ++stats.coin_count;
    }
    if (!outputs.empty()) finish_transaction();

    stats.set_hash = hasher.Finish();
    stats.disk_size = view.EstimateDiskSize();
    return stats;
}
