#pragma once

#include "chain/coins.h"
#include "util/uint256.h"

#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

// The unspent coins of one transaction, by output index.
struct TxCoins {
    uint256 txid;
    std::vector<std::pair<uint32_t, UnspentCoin>> outputs;
};

// Hands over the coins from the cursor on, one transaction after the other. The interruption callback runs
// for every coin and may throw to end the walk. False, with the rest left out, when a record is unreadable.
bool WalkTxCoins(CCoinsViewCursor& cursor, const std::function<void(const TxCoins&)>& visit,
                 const std::function<void()>& interruption = {});
