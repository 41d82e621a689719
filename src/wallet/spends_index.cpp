/*
 * Maps each spent outpoint to the ids of the transactions that spend it, so that rival spends of
 * one coin stand side by side. Each Add needs its own Remove: a transaction added twice leaves
 * entries behind after one Remove.
 */
#include "wallet/spends_index.h"

#include <algorithm>

namespace wallet {

void SpendsIndex::Add(const TxOutline& tx)
{
    // A coinbase's input spends no coin.
    if (tx.IsCoinBase()) return;
    for (const CTxIn& input : tx.vin) m_spenders.emplace(input.prevout, tx.GetHash());
}

void SpendsIndex::Remove(const TxOutline& tx)
{
    for (const CTxIn& input : tx.vin) {
        const auto [first, last] = m_spenders.equal_range(input.prevout);
        // Erases one entry, this transaction's own; rivals for the same coin stay.
        const auto own =
            std::find_if(first, last, [&](const auto& entry) { return entry.second == tx.GetHash(); });
        if (own != last) m_spenders.erase(own);
    }
}

std::vector<uint256> SpendsIndex::SpendersOf(const COutPoint& outpoint) const
{
    std::vector<uint256> spenders;
    const auto [first, last] = m_spenders.equal_range(outpoint);
    for (auto entry = first; entry != last; ++entry) spenders.push_back(entry->second);
    return spenders;
}

} // namespace wallet
