#pragma once

#include "chain/coins.h"
#include "primitives/transaction.h"

#include <map>

class ChainstateManager;
class CTxMemPool;

namespace node {

// Fills in the coin of each outpoint, as the best chain and the mempool know it; a spent one where there is
// none. Takes cs_main and the mempool's lock.
void LookupCoins(ChainstateManager& chainman, const CTxMemPool& mempool,
                 std::map<COutPoint, UnspentCoin>& coins);

} // namespace node
