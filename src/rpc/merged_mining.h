#pragma once

#include "interfaces/chain_interface.h"
#include "primitives/block.h"
#include "primitives/script.h"
#include "util/locks.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace node {
struct NodeContext;
} // namespace node

// The blocks that merged miners work on, kept until they come back with a proof or the tip changes.
class AuxpowMiningState final : public interfaces::MergedMiner
{
public:
    explicit AuxpowMiningState(const node::NodeContext& node) : m_node{node} {}

    UniValue createAuxBlock(const CScript& payout_script) override;
    bool submitAuxBlock(const std::string& hash, const std::string& auxpow_hex) override;

private:
    using BlockRef = std::shared_ptr<const CBlock>;

    BlockRef GetCurrentBlock(const CScript& payout_script) REQUIRES(m_building_mutex);
    BlockRef LookupSavedBlock(std::string_view hash) const;

    const node::NodeContext& m_node;

    // A solved block does not wait for the templates of other miners. Held for a moment only.
    mutable Mutex m_blocks_mutex;
    std::map<uint256, BlockRef> m_blocks_by_hash GUARDED_BY(m_blocks_mutex);

    // Taken before cs_main and the one above.
    Mutex m_building_mutex;
    std::map<ScriptId, BlockRef> m_current_blocks GUARDED_BY(m_building_mutex);
    // As they were when a block was last built, for whatever script.
    uint256 m_tip GUARDED_BY(m_building_mutex);
    uint32_t m_mempool_updates GUARDED_BY(m_building_mutex){0};
    int64_t m_build_time GUARDED_BY(m_building_mutex){0};
};
