#pragma once

#include "chain/file_position.h"
#include "primitives/block.h"

#include <deque>
#include <future>
#include <memory>
#include <span>
#include <utility>

class CBlockIndex;
class ChainstateManager;

// Reads a block with all its checks that do not depend on its place in the chain. What they say is found out
// when the block is used: it remembers only that it passed. Throws when the bytes are no block.
std::shared_ptr<const CBlock> ReadCheckedBlock(const ChainstateManager& chainman,
                                               std::span<const unsigned char> bytes);

// The same for a stored block. Null when it cannot be read.
std::shared_ptr<const CBlock> ReadCheckedBlock(const ChainstateManager& chainman,
                                               const FlatFilePos& position);

// Hands out the blocks that are to be connected, and reads the next ones while one is being connected.
//
// Used with cs_main held.
class BlockSource
{
public:
    // The block at hand was just received, the next one will be used later; both may be null.
    BlockSource(ChainstateManager& chainman, std::shared_ptr<const CBlock> at_hand,
                std::shared_ptr<const CBlock> next)
        : m_chainman{chainman}, m_at_hand{std::move(at_hand)}, m_next{std::move(next)}
    {
    }

    // Null when the block is neither at hand nor could be read.
    std::shared_ptr<const CBlock> Get(const CBlockIndex& entry);
    // Get will ask for the blocks between these two, and for the target.
    void ReadAhead(const CBlockIndex& entry, const CBlockIndex& target);
    // The block after this one, if it is in memory by now.
    std::shared_ptr<const CBlock> Next(const CBlockIndex& entry) const;

private:
    struct BlockAhead {
        const CBlockIndex* entry;
        std::shared_future<std::shared_ptr<const CBlock>> block;
    };

    ChainstateManager& m_chainman;
    const std::shared_ptr<const CBlock> m_at_hand;
    const std::shared_ptr<const CBlock> m_next;
    std::deque<BlockAhead> m_ahead; // of one branch, the lowest first
};
