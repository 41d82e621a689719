/*
 * Walks the unspent coins and gathers counts, the sum of amounts and a hash of the set. One
 * ComputeUTXOStats splits the database among several cursors, lets a PartOfSet gather the figures
 * of each, and joins them; the other walks a given cursor in the calling thread. SetHasher hides
 * the kind of hash from both. The exported MuHash functions use the same coin bytes, so a set hash
 * can also be kept up to date coin by coin.
 */
#include "storage/coin_statistics.h"

#include "chain/coin_groups.h"
#include "crypto/muhash.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "serialize/hash.h"
#include "storage/block_manager.h"
#include "storage/coins_database.h"
#include "system/process.h"
#include "util/checks.h"

#include <future>
#include <memory>
#include <variant>
#include <vector>

namespace {

// What a coin costs on average beside its script: txid, index, height, amount and script length.
constexpr uint64_t COIN_OVERHEAD_BYTES = 32 + 4 + 4 + 8 + 2;

// The one byte layout behind both kinds of hash; a change here changes every set hash.
void SerializeForHash(ByteSink auto& sink, const COutPoint& outpoint, const UnspentCoin& coin)
{
    sink << outpoint << coin.HeightCode() << coin.out;
}

// For NONE the variant stays at monostate: Add and Join do nothing and Finish returns a default
// uint256.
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

    // Takes in what another one hashed. Only a multiset can be hashed in parts.
    void Join(const SetHasher& part)
    {
        // For SERIALIZED this does nothing, so such a set must be walked as a single part.
        auto* muhash = std::get_if<MultisetHash3072>(&m_state);
        // The product does not depend on the order of coins or parts. std::get throws if the other
        // part uses another kind of hash.
        if (muhash) *muhash *= std::get<MultisetHash3072>(part.m_state);
    }

    // Call it once, after the last Add and Join.
    uint256 Finish()
    {
        uint256 result;
        if (auto* writer = std::get_if<HashingWriter>(&m_state)) return writer->DoubleSha256();
        if (auto* muhash = std::get_if<MultisetHash3072>(&m_state)) muhash->Finalize(result.data());
        return result;
    }

private:
    std::variant<std::monostate, HashingWriter, MultisetHash3072> m_state;
};

// The figures of the coins that one cursor walks.
class PartOfSet
{
public:
    PartOfSet(UtxoSetHashKind kind, const CoinStatsRecord& block) : m_stats{block}, m_hasher{kind} {}

    // False when a record cannot be read.
    bool Walk(CCoinsViewCursor& cursor, const std::function<void()>& interruption)
    {
        const auto visit = [this](const TxCoins& coins) {
            ++m_stats.transactions;
            for (const auto& [index, coin] : coins.outputs) {
                ++m_stats.coin_count;
                AddAmount(coin.out.nValue);
                m_stats.bogo_size += CoinBogoSize(coin.out.scriptPubKey);
                m_hasher.Add({coins.txid, index}, coin);
            }
        };
        if (WalkTxCoins(cursor, visit, interruption)) return true;
        LOG_ERROR("ComputeUTXOStats: unable to read value\n");
        return false;
    }

    void Join(const PartOfSet& other)
    {
        // Adding these up counts no transaction twice, because the database cursors divide the set
        // by the first byte of the txid and so keep a transaction's outputs in one part.
        m_stats.transactions += other.m_stats.transactions;
        m_stats.coin_count += other.m_stats.coin_count;
        m_stats.bogo_size += other.m_stats.bogo_size;
        AddAmount(other.m_stats.total_amount);
        m_hasher.Join(other.m_hasher);
    }

    CoinStatsRecord Finish()
    {
        m_stats.outputs = m_stats.coin_count;
        m_stats.set_hash = m_hasher.Finish();
        return m_stats;
    }

private:
    // Once none, the sum stays none: the largest CAmount plus 1 resets it, and adding 5 later
    // changes nothing. The two empty tests come first because the addition dereferences both
    // values.
    void AddAmount(std::optional<CAmount> amount)
    {
        std::optional<CAmount>& sum = m_stats.total_amount;
        if (!sum || !amount || __builtin_add_overflow(*sum, *amount, &*sum)) sum.reset();
    }

    CoinStatsRecord m_stats;
    SetHasher m_hasher;
};

// Takes cs_main itself. The block must be in the index, or the check fails.
CoinStatsRecord MakeRecord(const uint256& block_hash, const node::BlockManager& blockman)
{
    const UniqueLock lock{cs_main};
    const CBlockIndex* pindex = blockman.m_tree.Find(block_hash);
    FATAL_CHECK(pindex);
    return {pindex->nHeight, pindex->GetBlockHash()};
}

} // namespace

// The fixed part is 50 bytes, so a coin with a 25-byte script counts as 75.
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

// Undoes an insertion only if outpoint, height code and output are the same as when the coin was
// added.
void MuHashRemoveCoin(MultisetHash3072& muhash, const COutPoint& outpoint, const UnspentCoin& coin)
{
    DataStream stream;
    SerializeCoinForHash(stream, outpoint, coin);
    muhash.Remove({stream.data(), stream.size()});
}

std::optional<CoinStatsRecord> ComputeUTXOStats(UtxoSetHashKind kind, const CCoinsViewDB& coins,
                                                const node::BlockManager& blockman,
                                                const std::function<void()>& interruption)
{
    std::vector<std::unique_ptr<CCoinsViewCursor>> cursors;
    {
        // They must not be made while a write is half done.
        const UniqueLock lock{cs_main};
        // The serialized hash depends on the order of the coins, so it gets one cursor over all
        // keys. At least one cursor is needed, as front() is used below.
        cursors = coins.PartCursors(kind == UtxoSetHashKind::SERIALIZED ? 1 : HardwareThreadCount());
    }
    const CoinStatsRecord block = MakeRecord(cursors.front()->GetBestBlock(), blockman);
    // Sized once and never grown, because the walks hold references to its elements.
    std::vector<PartOfSet> parts(cursors.size(), {kind, block});
    std::vector<std::future<bool>> walks;
    for (size_t i = 0; i < parts.size(); ++i) {
        // The index is copied, as the loop changes it while walks run. The futures are declared
        // after the parts and cursors, so on an early return or exception their destructors wait
        // for running walks before that data goes.
        walks.push_back(std::async([&, i] { return parts[i].Walk(*cursors[i], interruption); }));
    }
    for (std::future<bool>& walk : walks) {
        // get() also rethrows what the interruption callback threw in a walk.
        if (!walk.get()) return std::nullopt;
    }
    PartOfSet& whole = parts.front();
    for (size_t i = 1; i < parts.size(); ++i) whole.Join(parts[i]);
    CoinStatsRecord stats = whole.Finish();
    stats.disk_size = coins.EstimateDiskSize();
    return stats;
}

std::optional<CoinStatsRecord> ComputeUTXOStats(UtxoSetHashKind kind, CCoinsViewCursor& cursor,
                                                const node::BlockManager& blockman,
                                                const std::function<void()>& interruption)
{
    PartOfSet whole{kind, MakeRecord(cursor.GetBestBlock(), blockman)};
    if (!whole.Walk(cursor, interruption)) return std::nullopt;
    return whole.Finish();
}
