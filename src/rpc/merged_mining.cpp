#include "rpc/merged_mining.h"

#include "chain/block_index.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "node/block_template.h"
#include "node/mining_interface.h"
#include "node/node_context.h"
#include "rpc/mining.h"
#include "rpc/node_access.h"
#include "rpc/protocol/request.h"
#include "serialize/streams.h"
#include "util/arith_uint256.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/hex.h"
#include "validation/chainstate_manager.h"

#include <stdexcept>
#include <utility>

namespace {

// How long a block serves while the mempool goes on changing.
constexpr int64_t BLOCK_LIFE_SECONDS = 60;
// Enough for a parent coinbase that pays a thousand miners. A proof that no longer fits costs the whole
// block.
constexpr uint64_t RESERVED_PROOF_BYTES = 50'000;

void CheckMiningReady(const node::NodeContext& node)
{
    const CConnman& connman = RequireConnman(node);
    const ChainstateManager& chainman = RequireChainman(node);
    const Consensus::ConsensusParams& params = chainman.GetConsensus();
    if (!params.noRetargeting) {
        if (connman.GetNodeCount(ConnectionDirection::Both) == 0) {
            throw JSONRPCErrorObject(RPC_CLIENT_NOT_CONNECTED, "Quorvane is not connected!");
        }
        if (chainman.IsInitialBlockDownload()) {
            throw JSONRPCErrorObject(RPC_CLIENT_IN_INITIAL_DOWNLOAD,
                                     "Quorvane is downloading blocks..." + std::string{STANDSTILL_HINT});
        }
    }
    const UniqueLock lock{cs_main};
    if (params.auxpowStartHeight > chainman.ActiveChain().Height() + 1) {
        throw std::runtime_error{"mining auxblock method is not yet available"};
    }
}

uint256 TargetOf(uint32_t bits)
{
    bool negative, overflow;
    arith_uint256 target;
    target.DecodeCompact(bits, &negative, &overflow);
    if (negative || overflow || target == 0) throw std::runtime_error{"invalid difficulty bits in block"};
    return FromArith256(target);
}

// The version's low half, marked as merge-mined on our chain.
int32_t MergedVersion(int32_t version, int32_t chain_id)
{
    return version % 0x10000 | CPureHeader::VERSION_AUXPOW | chain_id * 0x10000;
}

} // namespace

UniValue AuxpowMiningState::createAuxBlock(const CScript& payout_script)
{
    const UniqueLock lock{m_building_mutex};
    CheckMiningReady(m_node);
    const BlockRef block = GetCurrentBlock(payout_script);
    const uint256 target = TargetOf(block->nBits);
    const CBlockIndex& parent = *NONFATAL_CHECK(FindBlock(RequireChainman(m_node), block->hashPrevBlock));

    UniValue result = UniValue::Object();
    result.Add("hash", block->GetHash().ToString());
    result.Add("chainid", block->GetAuxpowChainId());
    result.Add("previousblockhash", block->hashPrevBlock.ToString());
    result.Add("coinbasevalue", block->vtx[0]->vout[0].nValue);
    result.Add("bits", tinyformat::formatString("%08x", block->nBits));
    result.Add("height", parent.nHeight + 1);
    result.Add("_target", BytesToHex(target));
    return result;
}

AuxpowMiningState::BlockRef AuxpowMiningState::GetCurrentBlock(const CScript& payout_script)
{
    interfaces::Mining& miner = RequireMining(m_node);
    const uint32_t updates = RequireMemPool(m_node).UpdateCounter();
    const uint256 tip = NONFATAL_CHECK(miner.getTip())->hash;
    const int64_t now = GetMockableTimeSeconds();
    const int64_t age = now - m_build_time; // below zero when the clock was set back
    const ScriptId script_id{payout_script};

    // Its tip comes back when a block is invalidated: nobody would take that one again.
    const auto is_spent = [&](const CBlock& block) {
        return FindBlock(RequireChainman(m_node), block.GetHash());
    };
    const auto current = m_current_blocks.find(script_id);
    if (current != m_current_blocks.end() && m_tip == tip && !is_spent(*current->second) && age >= 0 &&
        (m_mempool_updates == updates || age <= BLOCK_LIFE_SECONDS)) {
        return current->second;
    }

    const auto forget_blocks_before = [this](const uint256& new_tip) REQUIRES(m_building_mutex) {
        if (m_tip == new_tip) return;
        const UniqueLock lock{m_blocks_mutex};
        m_blocks_by_hash.clear();
        m_current_blocks.clear();
        m_tip = new_tip;
    };
    forget_blocks_before(tip);
    const auto block_template = miner.createNewBlock(
        {.reserved_proof_size = RESERVED_PROOF_BYTES, .coinbase_output_script = payout_script});
    if (!block_template) throw JSONRPCErrorObject(RPC_OUT_OF_MEMORY, "out of memory");
    const auto block = std::make_shared<CBlock>(block_template->block());
    RecomputeBlockMerkleRoot(*block);
    block->nVersion = MergedVersion(block->nVersion, RequireChainman(m_node).GetConsensus().auxpowChainId);
    while (is_spent(*block)) ++block->nTime;

    forget_blocks_before(block->hashPrevBlock); // the tip may have changed once more
    m_mempool_updates = updates;
    m_build_time = now;
    m_current_blocks[script_id] = block;
    const UniqueLock lock{m_blocks_mutex};
    m_blocks_by_hash[block->GetHash()] = block;
    return block;
}

AuxpowMiningState::BlockRef AuxpowMiningState::LookupSavedBlock(std::string_view hash_text) const
{
    const std::optional<uint256> hash = ParseUint256Hex(hash_text);
    if (!hash) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "invalid block hash hex");
    const UniqueLock lock{m_blocks_mutex};
    const auto found = m_blocks_by_hash.find(*hash);
    if (found == m_blocks_by_hash.end()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "block hash unknown");
    }
    return found->second;
}

bool AuxpowMiningState::submitAuxBlock(const std::string& hash, const std::string& auxpow_hex)
{
    CheckMiningReady(m_node);
    const auto block = std::make_shared<CBlock>(*LookupSavedBlock(hash));
    DataStream bytes{ParseHexBytes(auxpow_hex)};
    auto auxpow = std::make_unique<CAuxPow>();
    bytes >> *auxpow;
    block->AttachAuxPow(std::move(auxpow));
    return RequireChainman(m_node).ProcessNewBlock(block, /*force_processing=*/true, /*min_pow_checked=*/true,
                                                   /*new_block=*/nullptr);
}
