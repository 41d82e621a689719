/*
 * Holds one block with its transactions under both ids, and replaces them under one lock, so that
 * readers find a hash, block and map that belong together.
 */
#include "net/relay/recent_block.h"

void RecentBlock::Set(const uint256& hash, const std::shared_ptr<const CBlock>& block)
{
    // Built before the lock is taken, so readers wait for the swap alone. Where txid and wtxid are
    // equal, the second emplace changes nothing.
    std::map<uint256, TransactionRef> transactions;
    for (const TransactionRef& tx : block->vtx) {
        transactions.emplace(tx->GetHash(), tx);
        transactions.emplace(tx->GetWitnessHash(), tx);
    }
    const UniqueLock lock{m_mutex};
    m_hash = hash;
    m_block = block;
    m_transactions.swap(transactions); // the old ones are freed without the lock
}

std::shared_ptr<const CBlock> RecentBlock::Get() const
{
    const UniqueLock lock{m_mutex};
    return m_block;
}

std::shared_ptr<const CBlock> RecentBlock::Find(const uint256& hash) const
{
    const UniqueLock lock{m_mutex};
    return m_hash == hash ? m_block : nullptr;
}

TransactionRef RecentBlock::FindTransaction(const uint256& id) const
{
    const UniqueLock lock{m_mutex};
    const auto found = m_transactions.find(id);
    return found == m_transactions.end() ? nullptr : found->second;
}
