#include "kernel/block_info.h"

#include "chain/block_index.h"
#include "kernel/cs_main.h"

interfaces::BlockInfo BuildBlockInfo(const CBlockIndex* entry, const CBlock* block)
{
    static constexpr uint256 NO_HASH;
    interfaces::BlockInfo info{.hash = entry ? *entry->phashBlock : NO_HASH};
    info.data = block;
    if (!entry) return info;
    if (entry->pprev) info.prev_hash = entry->pprev->phashBlock;
    info.height = entry->nHeight;
    info.max_time = entry->nMaxAncestorTime;
    const UniqueLock lock{cs_main};
    info.block_file = entry->nFile;
    info.block_offset = entry->nBlockFilePos;
    return info;
}
