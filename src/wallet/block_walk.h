#pragma once

#include "primitives/block.h"
#include "util/uint256.h"

#include <memory>
#include <optional>

namespace interfaces {
class Chain;
} // namespace interfaces

namespace wallet {

class CWallet;

struct WalkedBlock {
    uint256 hash;
    int height;
    // None when the block's filter tells that it holds nothing for the wallet. Without transactions when the
    // block could not be read.
    std::optional<CBlock> block;
};

// Goes through the active chain, from a block to a height or the tip. On one thread.
class BlockWalk
{
public:
    virtual ~BlockWalk() = default;
    // None at the end, and when the last block has left the active chain.
    virtual std::optional<WalkedBlock> Next() = 0;
    // Whether that needs no waiting for the disk.
    virtual bool IsNextReady() = 0;
};

// Reads ahead on a thread of its own.
std::unique_ptr<BlockWalk> WalkAllBlocks(interfaces::Chain& chain, const uint256& start_block,
                                         int start_height, std::optional<int> stop_height);
// Reads what the block filters say may concern the wallet, whose scripts must all be known to it as such.
std::unique_ptr<BlockWalk> WalkMatchingBlocks(const CWallet& wallet, const uint256& start_block,
                                              int start_height, std::optional<int> stop_height);

} // namespace wallet
