/*
 * Overwrites each coin in the caller's map with what a view of the mempool over the active chain's
 * coins finds; both locks are held throughout, so the answers belong to one state.
 */
#include "node/coin_lookup.h"

#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "mempool/mempool_coins.h"
#include "validation/chainstate_manager.h"

void node::LookupCoins(ChainstateManager& chainman, const CTxMemPool& mempool,
                       std::map<COutPoint, UnspentCoin>& coins)
{
    const UniqueLock lock{cs_main};
    const UniqueLock mempool_lock{mempool.cs_mempool};
    const CCoinsViewMemPool view{&chainman.GetActiveChainstate().CoinsTip(), mempool};
    for (auto& [outpoint, coin] : coins) coin = view.LookupCoin(outpoint).value_or(UnspentCoin{});
}
