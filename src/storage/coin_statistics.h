#pragma once

#include "chain/coins.h"
#include "primitives/amount.h"
#include "serialize/streams.h"
#include "util/uint256.h"

#include <cstdint>
#include <functional>
#include <optional>

class CCoinsViewDB;
class CScript;
class MultisetHash3072;
namespace node {
class BlockManager;
} // namespace node

enum class UtxoSetHashKind {
    SERIALIZED, // "hash_serialized_3"
    MUHASH,     // "muhash"
    NONE,
};

// Where every issued amount went: sums from the genesis block on.
struct IssuedCoinTotals {
    CAmount total_subsidy{0};
    CAmount total_unspendable_amount{0}; // the last four together
    CAmount total_prevout_spent_amount{0};
    CAmount total_new_outputs_ex_coinbase_amount{0};
    CAmount total_coinbase_amount{0};
    CAmount total_unspendables_genesis_block{0};
    CAmount total_unspendables_bip30{0};
    CAmount total_unspendables_scripts{0};
    CAmount total_unspendables_unclaimed_rewards{0};

    bool operator==(const IssuedCoinTotals&) const = default;
};

// Figures of a whole coins set, as of one block.
struct CoinStatsRecord : IssuedCoinTotals {
    CoinStatsRecord(int block_height, const uint256& hash) : height{block_height}, block_hash{hash} {}

    int height;
    uint256 block_hash;
    uint64_t transactions{0}; // with at least one unspent output
    uint64_t outputs{0};
    uint64_t bogo_size{0};
    uint256 set_hash{};
    uint64_t disk_size{0};
    std::optional<CAmount> total_amount{0}; // none once the sum overflowed
    uint64_t coin_count{0};
    bool from_index{false}; // only the index knows the totals of what was issued
};

// None when a record cannot be read. The interruption callback may throw to end the walk; several threads
// call it. Called without cs_main, when the coins cache has been flushed.
std::optional<CoinStatsRecord> ComputeUTXOStats(UtxoSetHashKind kind, const CCoinsViewDB& coins,
                                                const node::BlockManager& blockman,
                                                const std::function<void()>& interruption = {});
// The same from a cursor that was made under cs_main; without the size on disk.
std::optional<CoinStatsRecord> ComputeUTXOStats(UtxoSetHashKind kind, CCoinsViewCursor& cursor,
                                                const node::BlockManager& blockman,
                                                const std::function<void()>& interruption = {});

// A size of the coin that no database format changes.
uint64_t CoinBogoSize(const CScript& script);

// Appends the bytes by which a coin enters the hash of its set.
void SerializeCoinForHash(DataStream& stream, const COutPoint& outpoint, const UnspentCoin& coin);
void MuHashInsertCoin(MultisetHash3072& muhash, const COutPoint& outpoint, const UnspentCoin& coin);
void MuHashRemoveCoin(MultisetHash3072& muhash, const COutPoint& outpoint, const UnspentCoin& coin);
