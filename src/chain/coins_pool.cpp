/*
 * Serves small requests from a free list of their exact size, else from the newest chunk; a
 * released block holds the list's link in its own memory.
 */
#include "chain/coins_pool.h"

void* CoinsPoolResource::Allocate(size_t bytes)
{
    const size_t units = UnitsFor(bytes);
    if (units * UNIT > LARGEST_BLOCK) return ::operator new(bytes);
    if (FreeBlock* block = m_free[units]) {
        m_free[units] = block->next;
        return block;
    }
    if (static_cast<size_t>(m_end - m_position) < units * UNIT) {
        // The rest is smaller than the request, so at most 17 units, and fits one of the lists.
        if (m_position != m_end) PushFree(m_position, (m_end - m_position) / UNIT);
        AddChunk();
    }
    void* block = m_position;
    m_position += units * UNIT;
    return block;
}

void CoinsPoolResource::Release(void* block, size_t bytes)
{
    // The size alone tells a heap block from a pooled one.
    const size_t units = UnitsFor(bytes);
    if (units * UNIT > LARGEST_BLOCK) {
        ::operator delete(block);
    } else {
        PushFree(block, units);
    }
}

void CoinsPoolResource::AddChunk()
{
    m_chunks.push_back(std::make_unique_for_overwrite<std::byte[]>(CHUNK_BYTES));
    m_position = m_chunks.back().get();
    m_end = m_position + CHUNK_BYTES;
}

void CoinsPoolResource::PushFree(void* block, size_t units)
{
    m_free[units] = new (block) FreeBlock{m_free[units]};
}
