#pragma once

#include "primitives/block.h"
#include "primitives/script.h"
#include "util/locks.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string_view>

struct JSONRPCRequest;
namespace node {
struct NodeContext;
} // namespace node

// The blocks that merged miners work on, kept until they come back with a proof or the tip changes.
//
// Any thread may call it. What a caller got wrong, and a node that cannot mine, are thrown as errors.
class AuxpowMiningState
{
public:
    // The one of this process.
    static AuxpowMiningState& Get();

    // Gives the block to mine for this payout script: the one that was given before, while it is good.
    UniValue CreateAuxBlock(const JSONRPCRequest& request, const CScript& payout_script);
    // False when validation refuses the block with its proof.
    bool SubmitAuxBlock(const JSONRPCRequest& request, std::string_view hash, std::string_view auxpow_hex);

private:
    using BlockRef = std::shared_ptr<const CBlock>;

    // With the lock held.
    BlockRef GetCurrentBlock(const node::NodeContext& node, const CScript& payout_script);
    BlockRef LookupSavedBlock(std::string_view hash) const;

    // Taken before cs_main; guards everything below.
    Mutex m_mutex;
    std::map<uint256, BlockRef> m_blocks_by_hash;
    std::map<ScriptId, BlockRef> m_current_blocks;
    // As they were when a block was last built, for whatever script.
    uint256 m_tip;
    uint32_t m_mempool_updates{0};
    int64_t m_build_time{0};
};
