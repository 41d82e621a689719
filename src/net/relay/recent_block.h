// The newest block, kept at hand: many peers ask for it, or for parts of it, as soon as they hear of it.
#pragma once

#include "primitives/block.h"
#include "primitives/transaction.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <map>
#include <memory>

// Any thread may use it. Everything is null until there is a block.
class RecentBlock
{
public:
    void Set(const uint256& hash, const std::shared_ptr<const CBlock>& block);

    std::shared_ptr<const CBlock> Get() const;
    // Null for any other block.
    std::shared_ptr<const CBlock> Find(const uint256& hash) const;
    // By txid or by wtxid.
    TransactionRef FindTransaction(const uint256& id) const;

private:
    mutable Mutex m_mutex;
    uint256 m_hash GUARDED_BY(m_mutex);
    std::shared_ptr<const CBlock> m_block GUARDED_BY(m_mutex);
    std::map<uint256, TransactionRef> m_transactions GUARDED_BY(m_mutex);
};
