#pragma once

#include "chain/coins.h"
#include "primitives/salted_hashers.h"
#include "primitives/transaction.h"

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <unordered_set>

class CTxMemPool;

// The height of coins that are not in a block yet.
inline constexpr uint32_t MEMPOOL_COIN_HEIGHT = 0x7FFFFFFF;

// Shows the outputs of unconfirmed transactions as coins, also when another one spends them already.
//
// Only LookupCoin sees them: put a CCoinsViewCache on top. Each look-up locks the mempool.
class CCoinsViewMemPool : public CCoinsViewBacked
{
public:
    CCoinsViewMemPool(CCoinsView* base, const CTxMemPool& mempool);

    std::optional<UnspentCoin> LookupCoin(const COutPoint& outpoint) const override;

    // Shows a transaction's outputs although it is not in the mempool.
    void AddPackageTransaction(const CTransaction& tx);
    // Forgets these outputs, and which coins did not come from the base.
    void ClearTemporaryCoins();
    const std::unordered_set<COutPoint, OutpointSipHasher>& NonBaseOutpoints() const
    {
        return m_non_base_outpoints;
    }

private:
    std::unordered_map<COutPoint, UnspentCoin, OutpointSipHasher> m_temporary_coins;
    mutable std::unordered_set<COutPoint, OutpointSipHasher> m_non_base_outpoints;
    const CTxMemPool& m_mempool;
};
