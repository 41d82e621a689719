#include "rpc/node_access.h"

#include "chain/block_index.h"
#include "consensus/proof_of_work.h"
#include "kernel/cs_main.h"
#include "node/block_template.h"
#include "node/node_context.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/protocol/request.h"
#include "util/interrupts.h"
#include "validation/chainstate_manager.h"

namespace {

template <typename Pointer>
auto& Require(const Pointer& part, RPCErrorCode code, const char* message)
{
    if (!part) throw JSONRPCErrorObject(code, message);
    return *part;
}

constexpr const char* NO_PEERS = "Error: Peer-to-peer functionality missing or disabled";

} // namespace

node::NodeContext* FindNodeContext(const std::any& context)
{
    const auto* holder = std::any_cast<node::NodeContext*>(&context);
    return holder ? *holder : nullptr;
}

node::NodeContext& EnsureAnyNodeContext(const std::any& context)
{
    return Require(FindNodeContext(context), RPC_INTERNAL_ERROR, "Node context not found");
}

ArgsManager& RequireArgsman(const node::NodeContext& node)
{
    return Require(node.args, RPC_INTERNAL_ERROR, "Node args not found");
}

CTxMemPool& RequireMemPool(const node::NodeContext& node)
{
    return Require(node.mempool, RPC_CLIENT_MEMPOOL_DISABLED, "Mempool disabled or instance not found");
}

BanMan& RequireBanman(const node::NodeContext& node)
{
    return Require(node.ban_manager, RPC_DATABASE_ERROR, "Error: Ban database not loaded");
}

ChainstateManager& RequireChainman(const node::NodeContext& node)
{
    return Require(node.chainman, RPC_INTERNAL_ERROR, "Node chainman not found");
}

CBlockPolicyEstimator& RequireFeeEstimator(const node::NodeContext& node)
{
    return Require(node.fee_estimator, RPC_INTERNAL_ERROR, "Fee estimation disabled");
}

CConnman& RequireConnman(const node::NodeContext& node)
{
    return Require(node.connection_manager, RPC_CLIENT_P2P_DISABLED, NO_PEERS);
}

interfaces::MergedMiner& RequireMergedMiner(const node::NodeContext& node)
{
    return Require(node.merged_miner, RPC_INTERNAL_ERROR, "Node miner not found");
}

interfaces::Mining& RequireMining(const node::NodeContext& node)
{
    return Require(node.mining, RPC_INTERNAL_ERROR, "Node miner not found");
}

PeerManager& RequirePeerman(const node::NodeContext& node)
{
    return Require(node.peerman, RPC_CLIENT_P2P_DISABLED, NO_PEERS);
}

AddrMan& RequireAddrman(const node::NodeContext& node)
{
    return Require(node.address_manager, RPC_CLIENT_P2P_DISABLED,
                   "Error: Address manager functionality missing or disabled");
}

ArgsManager& RequireAnyArgsman(const std::any& context)
{
    return RequireArgsman(EnsureAnyNodeContext(context));
}

CTxMemPool& RequireAnyMemPool(const std::any& context)
{
    return RequireMemPool(EnsureAnyNodeContext(context));
}

BanMan& RequireAnyBanman(const std::any& context) { return RequireBanman(EnsureAnyNodeContext(context)); }

ChainstateManager& RequireAnyChainman(const std::any& context)
{
    return RequireChainman(EnsureAnyNodeContext(context));
}

CBlockPolicyEstimator& RequireAnyFeeEstimator(const std::any& context)
{
    return RequireFeeEstimator(EnsureAnyNodeContext(context));
}

AddrMan& RequireAnyAddrman(const std::any& context) { return RequireAddrman(EnsureAnyNodeContext(context)); }

bool IsNodeStopping(const node::NodeContext& node)
{
    return !node.rpc_server->IsRunning() || (node.shutdown_signal && node.shutdown_signal->IsSet());
}

const CBlockIndex* FindBlock(const ChainstateManager& chainman, const uint256& hash)
{
    const UniqueLock lock{cs_main};
    return chainman.m_tree.Find(hash);
}

void FlushCoins(Chainstate& chainstate)
{
    if (chainstate.ForceFlushStateToDisk()) return;
    throw JSONRPCErrorObject(RPC_DATABASE_ERROR, "Unable to write the UTXO set to disk");
}

void PrepareNextBlockIndex(const CBlockIndex& tip, const Consensus::ConsensusParams& params,
                           CBlockIndex& next)
{
    CBlockHeader header;
    header.hashPrevBlock = tip.GetBlockHash();
    UpdateBlockTime(header, params, tip);
    header.nBits = ComputeNextWork(&tip, &header, params);

    next.pprev = const_cast<CBlockIndex*>(&tip);
    next.nTime = header.nTime;
    next.nBits = header.nBits;
    next.nNonce = 0;
    next.nHeight = tip.nHeight + 1;
}
