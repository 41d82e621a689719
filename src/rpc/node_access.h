// How RPC methods reach the node. What is missing throws an error object.
#pragma once

#include <any>

class AddrMan;
class ArgsManager;
class BanMan;
class CBlockIndex;
class CBlockPolicyEstimator;
class CConnman;
class CTxMemPool;
class Chainstate;
class ChainstateManager;
class PeerManager;
class uint256;
namespace Consensus {
struct ConsensusParams;
} // namespace Consensus
namespace interfaces {
class MergedMiner;
class Mining;
} // namespace interfaces
namespace node {
struct NodeContext;
} // namespace node

// From the `context` of a request; null when there is none.
node::NodeContext* FindNodeContext(const std::any& context);
node::NodeContext& EnsureAnyNodeContext(const std::any& context);

ArgsManager& RequireArgsman(const node::NodeContext& node);
CTxMemPool& RequireMemPool(const node::NodeContext& node);
BanMan& RequireBanman(const node::NodeContext& node);
ChainstateManager& RequireChainman(const node::NodeContext& node);
CBlockPolicyEstimator& RequireFeeEstimator(const node::NodeContext& node);
CConnman& RequireConnman(const node::NodeContext& node);
interfaces::MergedMiner& RequireMergedMiner(const node::NodeContext& node);
interfaces::Mining& RequireMining(const node::NodeContext& node);
PeerManager& RequirePeerman(const node::NodeContext& node);
AddrMan& RequireAddrman(const node::NodeContext& node);

ArgsManager& RequireAnyArgsman(const std::any& context);
CTxMemPool& RequireAnyMemPool(const std::any& context);
BanMan& RequireAnyBanman(const std::any& context);
ChainstateManager& RequireAnyChainman(const std::any& context);
CBlockPolicyEstimator& RequireAnyFeeEstimator(const std::any& context);
AddrMan& RequireAnyAddrman(const std::any& context);

// Whether calls that wait should answer now: the server is interrupted only after the shutdown has begun.
bool IsNodeStopping(const node::NodeContext& node);

// Null when the block is not known. Takes cs_main.
const CBlockIndex* FindBlock(const ChainstateManager& chainman, const uint256& hash);

// Brings the coins set on the disk up to the tip, or throws.
void FlushCoins(Chainstate& chainstate);

// Makes `next` an entry for the block that would follow the tip now. It must be fresh.
void PrepareNextBlockIndex(const CBlockIndex& tip, const Consensus::ConsensusParams& params,
                           CBlockIndex& next);
