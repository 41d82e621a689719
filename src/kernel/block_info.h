#pragma once

#include "util/uint256.h"

#include <cstdint>

class CBlock;
class CBlockIndex;

namespace interfaces {

// A block as wallets and indexes are told of it. Refers to the block tree and to the block.
struct BlockInfo {
    const uint256& hash;
    const uint256* prev_hash{nullptr}; // null for the genesis block
    int32_t height{-1};
    // Where the block's data stands.
    int32_t block_file{0};
    uint32_t block_offset{0};
    const CBlock* data{nullptr}; // null when nobody needs it
    uint32_t max_time{0};        // the latest time in the chain up to the block
};

} // namespace interfaces

using IndexBlockInfo = interfaces::BlockInfo;

// Takes cs_main. Without an entry it describes no block: height -1 and a hash of zeros.
interfaces::BlockInfo BuildBlockInfo(const CBlockIndex* entry, const CBlock* block = nullptr);
