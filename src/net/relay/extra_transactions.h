// Transactions outside the mempool that a compact block may need: replaced and refused ones.
#pragma once

#include "primitives/transaction.h"
#include "util/locks.h"

#include <cstddef>
#include <vector>

// Any thread may use it.
class ExtraTransactions
{
public:
    // With a capacity of 0 it stays empty.
    explicit ExtraTransactions(size_t capacity) : m_capacity{capacity} {}

    // Takes the place of the oldest once all places are taken. Large ones are left out.
    void Add(const TransactionRef& tx);
    // In no order.
    std::vector<TransactionRef> All() const;

private:
    const size_t m_capacity;
    mutable Mutex m_mutex;
    std::vector<TransactionRef> m_transactions GUARDED_BY(m_mutex);
    size_t m_oldest GUARDED_BY(m_mutex){0}; // once it is full
};
