/*
 * Keeps recent transactions up to a fixed capacity: Add() appends until the list is full and then
 * overwrites in a circle, and All() copies it under the lock.
 */
#include "net/relay/extra_transactions.h"

namespace {

// 100,000 bytes behind the transaction, and the transaction itself.
constexpr size_t MAX_USAGE = 100'192;

} // namespace

void ExtraTransactions::Add(const TransactionRef& tx)
{
    if (m_capacity == 0 || TransactionMemoryUsage(*tx) >= MAX_USAGE) return;
    const UniqueLock lock{m_mutex};
    if (m_transactions.size() < m_capacity) {
        m_transactions.push_back(tx);
        return;
    }
    m_transactions[m_oldest] = tx;
    // With a capacity of 3 the overwritten places are 0, 1, 2 and then 0 again.
    m_oldest = (m_oldest + 1) % m_capacity;
}

std::vector<TransactionRef> ExtraTransactions::All() const
{
    const UniqueLock lock{m_mutex};
    return m_transactions;
}
