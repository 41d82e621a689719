#pragma once

#include "util/checks.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>

// A queue of bits that takes one bit of memory for each, in blocks of 4,096 bytes.
class BitDeque
{
public:
    size_t size() const { return m_blocks.size() * BLOCK_BITS - m_front_gap - m_back_gap; }
    bool empty() const { return size() == 0; }
    bool front() const
    {
        FATAL_CHECK(!empty());
        return (m_blocks.front()[m_front_gap / 64] >> m_front_gap % 64 & 1) != 0;
    }

    void push_back(bool bit)
    {
        if (m_back_gap == 0) {
            m_blocks.emplace_back();
            m_back_gap = BLOCK_BITS;
        }
        const size_t position = BLOCK_BITS - m_back_gap--;
        m_blocks.back()[position / 64] |= uint64_t{bit} << position % 64;
    }
    void pop_front()
    {
        FATAL_CHECK(!empty());
        if (++m_front_gap < BLOCK_BITS) return;
        m_blocks.pop_front();
        m_front_gap = 0;
    }
    // Gives the memory back.
    void clear() { *this = {}; }

private:
    static constexpr size_t BLOCK_BITS = 32'768;
    using Block = std::array<uint64_t, BLOCK_BITS / 64>;

    std::deque<Block> m_blocks;
    size_t m_front_gap{0}; // bits of the first block that are gone
    size_t m_back_gap{0};  // bits of the last block that are still to come
};
