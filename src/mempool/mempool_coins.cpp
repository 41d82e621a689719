/*
 * Answers coin look-ups from three places in turn: outputs added for a package, then the mempool's
 * transactions, then the base view. Hits in the mempool and added outputs both land in one set of
 * outpoints, by which a caller tells these coins from the base's.
 */
#include "mempool/mempool_coins.h"

#include "mempool/mempool.h"

CCoinsViewMemPool::CCoinsViewMemPool(CCoinsView* base, const CTxMemPool& mempool)
    : CCoinsViewBacked{base}, m_mempool{mempool}
{
}

std::optional<UnspentCoin> CCoinsViewMemPool::LookupCoin(const COutPoint& outpoint) const
{
    const auto temporary = m_temporary_coins.find(outpoint);
    if (temporary != m_temporary_coins.end()) return temporary->second;

    const TransactionRef tx{m_mempool.get(outpoint.hash)};
    if (!tx) return m_base->LookupCoin(outpoint);
    // With two outputs, index 2 is no coin, and the base is not asked.
    if (outpoint.n >= tx->vout.size()) return std::nullopt;
    m_non_base_outpoints.insert(outpoint);
    return UnspentCoin{tx->vout[outpoint.n], MEMPOOL_COIN_HEIGHT, /*from_coinbase=*/false};
}

void CCoinsViewMemPool::AddPackageTransaction(const CTransaction& tx)
{
    for (uint32_t i = 0; i < tx.vout.size(); ++i) {
        const COutPoint outpoint{tx.GetHash(), i};
        m_temporary_coins.try_emplace(outpoint, tx.vout[i], MEMPOOL_COIN_HEIGHT, /*from_coinbase=*/false);
        m_non_base_outpoints.insert(outpoint);
    }
}

void CCoinsViewMemPool::ClearTemporaryCoins()
{
    m_temporary_coins.clear();
    m_non_base_outpoints.clear();
}
