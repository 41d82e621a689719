#pragma once

#include "chain/block_index.h"
#include "primitives/block.h"

#include <cstddef>
#include <functional>
#include <map>
#include <memory>

// Received blocks that came before their parents were connected, so that they need not be read back from the
// disk. Only the next few are kept.
//
// Used with cs_main held.
class EarlyBlocks
{
public:
    void Add(const CBlockIndex& entry, std::shared_ptr<const CBlock> block);
    bool Contains(const CBlockIndex& entry) const { return m_blocks.contains(&entry); }
    // A block whose parent is this one; null when there is none.
    std::shared_ptr<const CBlock> FindChild(const CBlockIndex& parent) const;
    // Null when it is not there. Lower blocks go as well: their time has passed.
    std::shared_ptr<const CBlock> Take(const CBlockIndex& entry);

private:
    struct ByHeight {
        bool operator()(const CBlockIndex* a, const CBlockIndex* b) const
        {
            return a->nHeight != b->nHeight ? a->nHeight < b->nHeight : std::less<>{}(a, b);
        }
    };
    struct EarlyBlock {
        std::shared_ptr<const CBlock> block;
        size_t memory;
    };
    using Position = std::map<const CBlockIndex*, EarlyBlock, ByHeight>::iterator;

    void Erase(Position position);

    std::map<const CBlockIndex*, EarlyBlock, ByHeight> m_blocks;
    size_t m_memory{0};
};
