#pragma once

#include "primitives/block.h"

#include <future>
#include <memory>

class CBlockIndex;
class ChainstateManager;

// Hands out the blocks that are to be connected, and reads the next one while the last is being connected.
//
// Used with cs_main held.
class BlockSource
{
public:
    // The block at hand was just received; it may be null.
    BlockSource(const ChainstateManager& chainman, std::shared_ptr<const CBlock> at_hand)
        : m_chainman{chainman}, m_at_hand{std::move(at_hand)}
    {
    }

    // Null when the block is neither at hand nor could be read.
    std::shared_ptr<const CBlock> Get(const CBlockIndex& entry);
    // Get will ask for this block next.
    void ReadAhead(const CBlockIndex& entry);

private:
    const ChainstateManager& m_chainman;
    const std::shared_ptr<const CBlock> m_at_hand;
    const CBlockIndex* m_next_entry{nullptr};
    std::future<std::shared_ptr<const CBlock>> m_next_block;
};
