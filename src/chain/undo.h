#pragma once

#include "chain/coin_compression.h"
#include "chain/coins.h"
#include "serialize/serialize.h"

#include <vector>

// What disconnecting a transaction needs: the coins that it spent, in the order of its inputs.
struct CTxUndo {
    std::vector<UnspentCoin> spent_coins;
};

// One record for each transaction of a block but the coinbase.
struct CBlockUndo {
    std::vector<CTxUndo> transactions;
};
