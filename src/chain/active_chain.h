#pragma once

#include "chain/block_index.h"
#include "primitives/block.h"
#include "util/uint256.h"

#include <cstdint>
#include <vector>

// One branch of the block tree, by height. Used under cs_main.
class CBlockIndexChain
{
public:
    // These give null where the chain has no such block.
    CBlockIndex* Genesis() const { return (*this)[0]; }
    CBlockIndex* Tip() const { return (*this)[Height()]; }
    CBlockIndex* operator[](int32_t height) const
    {
        return height < 0 || height > Height() ? nullptr : m_entries[height];
    }
    CBlockIndex* Next(const CBlockIndex& block) const
    {
        return Contains(block) ? (*this)[block.nHeight + 1] : nullptr;
    }

    // -1 for an empty chain.
    int32_t Height() const { return static_cast<int32_t>(m_entries.size()) - 1; }
    bool Contains(const CBlockIndex& block) const { return (*this)[block.nHeight] == &block; }

    void SetTip(CBlockIndex& block);
    CBlockLocator GetTipLocator() const;
    // The last block that this chain shares with the given one's; null for null.
    const CBlockIndex* FindFork(const CBlockIndex* block) const;
    // The first block from this height on that has, itself or in an ancestor, at least this time.
    CBlockIndex* FirstBlockAtOrAfter(int64_t time, int32_t height) const;

private:
    std::vector<CBlockIndex*> m_entries;
};

// Twelve hashes in a row and then ever fewer, down to the genesis block; none for null.
std::vector<uint256> BuildLocatorHashes(const CBlockIndex* block);
CBlockLocator MakeBlockLocator(const CBlockIndex* block);

// From when on a transaction's relative lock times let it into a block.
struct LockPoints {
    int32_t height = 0;
    int64_t time = 0;
    // The highest block with an input that the two values depend on; null when there is none.
    const CBlockIndex* max_input_block = nullptr;
};

// Whether the lock points still hold on this chain.
bool TestLockPointValidity(const CBlockIndexChain& chain, const LockPoints& lock_points);
