#pragma once

#include "chain/coins.h"
#include "primitives/transaction.h"

#include <map>

namespace node {

struct NodeContext;

// Fills in the coin of each outpoint, as the best chain and the mempool know it; a spent one where there is
// none. Takes cs_main and the mempool's lock.
void LookupCoins(const NodeContext& node, std::map<COutPoint, UnspentCoin>& coins);

} // namespace node
