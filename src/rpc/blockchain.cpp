#include "rpc/blockchain.h"

#include "chain/active_chain.h"
#include "common/chain_type.h"
#include "interfaces/node_warnings.h"
#include "kernel/cs_main.h"
#include "kernel/deployment_names.h"
#include "node/node_context.h"
#include "rpc/block_descriptions.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/node_access.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <array>
#include <string>
#include <unordered_set>
#include <vector>

using Result = RPCResult::Type;

namespace {

std::string BitsHex(uint32_t bits) { return tinyformat::formatString("%08x", bits); }

int32_t BestHeaderHeight(const ChainstateManager& chainman)
{
    return chainman.m_tree.BestHeader() ? chainman.m_tree.BestHeader()->nHeight : -1;
}

void AddPruningState(const node::BlockManager& blockman, const CBlockIndexChain& chain, UniValue& result)
{
    result.Add("pruned", blockman.IsPruneMode());
    if (!blockman.IsPruneMode()) return;
    const std::optional<int> prune_height = node::GetPruneHeight(blockman, chain);
    result.Add("pruneheight", prune_height ? *prune_height + 1 : 0);
    const bool automatic = blockman.PruneTarget() != node::MANUAL_PRUNE_TARGET;
    result.Add("automatic_pruning", automatic);
    if (automatic) result.Add("prune_target_size", blockman.PruneTarget());
}

// With cs_main held.
UniValue DescribeBlockchain(ChainstateManager& chainman)
{
    const CBlockIndexChain& chain = chainman.ActiveChain();
    const CBlockIndex& tip = *NONFATAL_CHECK(chain.Tip());
    const ChainParams& params = chainman.GetParams();

    UniValue result = UniValue::Object();
    result.Add("chain", ChainTypeName(params.chainType));
    result.Add("blocks", tip.nHeight);
    result.Add("headers", BestHeaderHeight(chainman));
    result.Add("bestblockhash", tip.GetBlockHash().GetHex());
    result.Add("bits", BitsHex(tip.nBits));
    result.Add("difficulty", DifficultyFromBits(tip.nBits));
    result.Add("target", GetTarget(tip, params.consensus.powTargetLimit).GetHex());
    result.Add("time", tip.GetBlockTime());
    result.Add("mediantime", tip.MedianTimePast());
    result.Add("verificationprogress", chainman.GuessVerificationProgress(&tip));
    result.Add("initialblockdownload", chainman.IsInitialBlockDownload());
    result.Add("chainwork", tip.nChainWork.GetHex());
    result.Add("size_on_disk", chainman.m_blockman.TotalBlockFileBytes());
    AddPruningState(chainman.m_blockman, chain, result);
    if (params.chainType == ChainType::SIGNET) {
        result.Add("signet_challenge", BytesToHex(params.consensus.signet_challenge));
    }
    return result;
}

// Buried deployments in the order in which they are reported.
constexpr std::array REPORTED_DEPLOYMENTS{
    Consensus::BuriedDeployment::BIP34, Consensus::BuriedDeployment::BIP16,
    Consensus::BuriedDeployment::BIP66, Consensus::BuriedDeployment::BIP65,
    Consensus::BuriedDeployment::CSV,   Consensus::BuriedDeployment::SEGWIT,
};

UniValue DescribeDeployments(const CBlockIndex& block, const Consensus::ConsensusParams& params)
{
    UniValue deployments = UniValue::Object();
    for (const Consensus::BuriedDeployment deployment : REPORTED_DEPLOYMENTS) {
        const int32_t height = Consensus::BuriedDeploymentHeight(params, deployment);
        if (height == Consensus::ConsensusParams::NEVER) continue;
        UniValue entry = UniValue::Object();
        entry.Add("type", "buried");
        entry.Add("active", DeploymentActiveAfter(&block, params, deployment));
        entry.Add("height", height);
        deployments.Add(BuriedDeploymentName(deployment), std::move(entry));
    }
    return deployments;
}

// The last block of every branch, the highest first. With cs_main held.
std::vector<const CBlockIndex*> ListChainTips(const ChainstateManager& chainman)
{
    const CBlockIndexChain& chain = chainman.ActiveChain();
    std::vector<const CBlockIndex*> tips;
    std::unordered_set<const CBlockIndex*> parents;
    for (const auto& [hash, block] : chainman.m_tree.Entries()) {
        if (chain.Contains(block)) continue;
        tips.push_back(&block);
        parents.insert(block.pprev);
    }
    std::erase_if(tips, [&](const CBlockIndex* block) { return parents.contains(block); });
    if (chain.Tip()) tips.push_back(chain.Tip());
    std::sort(tips.begin(), tips.end(), [](const CBlockIndex* a, const CBlockIndex* b) {
        return a->nHeight != b->nHeight ? a->nHeight > b->nHeight : std::less{}(a, b);
    });
    return tips;
}

const char* TipStatus(const CBlockIndex& tip, const CBlockIndexChain& active_chain)
{
    if (active_chain.Contains(tip)) return "active";
    if (tip.nStatus & BLOCK_FAILED_MASK) return "invalid";
    if (!tip.HaveNumChainTxs()) return "headers-only";
    if (tip.IsValid(BLOCK_VALID_SCRIPTS)) return "valid-fork";
    if (tip.IsValid(BLOCK_VALID_TREE)) return "valid-headers";
    return "unknown";
}

// Empty without a tip. With cs_main held.
UniValue DescribeChainstate(const ChainstateManager& chainman, const Chainstate& chainstate, bool validated)
{
    UniValue data = UniValue::Object();
    const CBlockIndex* const tip = chainstate.m_chain.Tip();
    if (!tip) return data;
    data.Add("blocks", tip->nHeight);
    data.Add("bestblockhash", tip->GetBlockHash().GetHex());
    data.Add("bits", BitsHex(tip->nBits));
    data.Add("target", GetTarget(*tip, chainman.GetConsensus().powTargetLimit).GetHex());
    data.Add("difficulty", DifficultyFromBits(tip->nBits));
    data.Add("verificationprogress", chainman.GuessVerificationProgress(tip));
    data.Add("coins_db_cache_bytes", chainstate.m_coinsdb_cache_bytes);
    data.Add("coins_tip_cache_bytes", chainstate.m_coinstip_cache_bytes);
    if (chainstate.m_from_snapshot_blockhash) {
        data.Add("snapshot_blockhash", chainstate.m_from_snapshot_blockhash->GetHex());
    }
    data.Add("validated", validated);
    return data;
}

} // namespace

CBlockIndex& RequireBlockIndex(ChainstateManager& chainman, const uint256& hash)
{
    if (CBlockIndex* const block = chainman.m_tree.Find(hash)) return *block;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Block not found");
}

const CBlockIndex& ParseHashOrHeight(const UniValue& value, ChainstateManager& chainman)
{
    const UniqueLock lock{cs_main};
    if (!value.IsNumber()) return RequireBlockIndex(chainman, ParseHashValue(value, "hash_or_height"));

    const CBlockIndexChain& chain = chainman.ActiveChain();
    const int height = value.get_int<int>();
    if (height < 0) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 tinyformat::formatString("Target block height %d is negative", height));
    }
    if (height > chain.Height()) {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            tinyformat::formatString("Target block height %d after current tip %d", height, chain.Height()));
    }
    return *chain[height];
}

double DifficultyFromBits(uint32_t bits)
{
    const uint32_t mantissa = bits & 0xFFFFFF;
    if (mantissa == 0) return 0.0;
    double difficulty = 65535.0 / mantissa;
    int exponent = static_cast<int>(bits >> 24);
    for (; exponent < 29; ++exponent) difficulty *= 256.0;
    for (; exponent > 29; --exponent) difficulty /= 256.0;
    return difficulty;
}

RPCHelpMan getblockchaininfo()
{
    return {
        "getblockchaininfo",
        "\nReturns an object containing various state info regarding blockchain processing.\n",
        {},
        RPCResult{
            Result::OBJ,
            "",
            "",
            {
                {Result::STR, "chain", "current network name (main, signet, regtest, testnet5)"},
                {Result::NUM, "blocks",
                 "the height of the most-work fully-validated chain. The genesis block has height 0"},
                {Result::NUM, "headers", "the current number of headers we have validated"},
                {Result::STR_HEX, "bestblockhash", "the hash of the currently best block"},
                {Result::STR_HEX, "bits", "nBits: compact representation of the block difficulty target"},
                {Result::STR_HEX, "target", "The difficulty target"},
                {Result::NUM, "difficulty", "the current difficulty"},
                {Result::TIMESTAMP, "time", std::string{"The block time expressed in "} + UNIX_EPOCH_TIME},
                {Result::TIMESTAMP, "mediantime",
                 std::string{"The median block time expressed in "} + UNIX_EPOCH_TIME},
                {Result::NUM, "verificationprogress", "estimate of verification progress [0..1]"},
                {Result::BOOL, "initialblockdownload",
                 "(debug information) estimate of whether this node is in Initial Block Download mode"},
                {Result::STR_HEX, "chainwork", "total amount of work in active chain, in hexadecimal"},
                {Result::NUM, "size_on_disk", "the estimated size of the block and undo files on disk"},
                {Result::BOOL, "pruned", "if the blocks are subject to pruning"},
                {Result::NUM, "pruneheight", /*is_optional=*/true,
                 "height of the last block pruned, plus one (only present if pruning is enabled)"},
                {Result::BOOL, "automatic_pruning", /*is_optional=*/true,
                 "whether automatic pruning is enabled (only present if pruning is enabled)"},
                {Result::NUM, "prune_target_size", /*is_optional=*/true,
                 "the target size used by pruning (only present if automatic pruning is enabled)"},
                {Result::STR_HEX, "signet_challenge", /*is_optional=*/true,
                 "the block challenge (aka. block script), in hexadecimal (only present if the current "
                 "network is a signet)"},
                // One of the two.
                {Result::STR, "warnings", "any network and blockchain warnings (DEPRECATED)", {}, true},
                {Result::ARR,
                 "warnings",
                 "any network and blockchain warnings (run with `-deprecatedrpc=warnings` to return the "
                 "latest warning as a single string)",
                 {{Result::STR, "", "warning"}},
                 true},
            }},
        BothExamples("getblockchaininfo"),
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const UniqueLock lock{cs_main};
            UniValue result = DescribeBlockchain(chainman);
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            result.Add("warnings", WarningsForRPC(*NONFATAL_CHECK(node.warnings.get()),
                                                  DeprecatedRPCAllowed("warnings")));
            return result;
        },
    };
}

RPCHelpMan getdeploymentinfo()
{
    return {
        "getdeploymentinfo",
        "\nReturns an object containing various state info regarding deployments of consensus changes.\n",
        {
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::DefaultText{"hash of current chain tip"},
             "The block hash at which to query deployment state"},
        },
        ObjectResult({
            {Result::STR_HEX, "hash", "requested block hash (or tip)"},
            {Result::NUM, "height", "requested block height (or tip)"},
            {Result::OBJ_MAP,
             "deployments",
             "",
             {{Result::OBJ, "xxxx", "name of the deployment", DeploymentResultDescription()}}},
        }),
        BothExamples("getdeploymentinfo"),
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const UniqueLock lock{cs_main};
            const UniValue& hash = call["blockhash"];
            const CBlockIndex& block = hash.IsNull()
                                           ? *NONFATAL_CHECK(chainman.ActiveTip())
                                           : RequireBlockIndex(chainman, ParseHashValue(hash, "blockhash"));
            UniValue result = UniValue::Object();
            result.Add("hash", block.GetBlockHash().GetHex());
            result.Add("height", block.nHeight);
            result.Add("deployments", DescribeDeployments(block, chainman.GetConsensus()));
            return result;
        },
    };
}

RPCHelpMan getblockcount()
{
    return {
        "getblockcount",
        "\nReturns the height of the most-work fully-validated chain.\nThe genesis block has height 0.\n",
        {},
        RPCResult{Result::NUM, "", "The current block count"},
        BothExamples("getblockcount"),
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const UniqueLock lock{cs_main};
            return chainman.ActiveChain().Height();
        },
    };
}

RPCHelpMan getbestblockhash()
{
    return {
        "getbestblockhash",
        "\nReturns the hash of the best (tip) block in the most-work fully-validated chain.\n",
        {},
        RPCResult{Result::STR_HEX, "", "the block hash, hex-encoded"},
        BothExamples("getbestblockhash"),
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const UniqueLock lock{cs_main};
            return NONFATAL_CHECK(chainman.ActiveTip())->GetBlockHash().GetHex();
        },
    };
}

RPCHelpMan getdifficulty()
{
    return {
        "getdifficulty",
        "\nReturns the proof-of-work difficulty as a multiple of the minimum difficulty.\n",
        {},
        RPCResult{Result::NUM, "", "the proof-of-work difficulty as a multiple of the minimum difficulty."},
        BothExamples("getdifficulty"),
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const UniqueLock lock{cs_main};
            return DifficultyFromBits(NONFATAL_CHECK(chainman.ActiveTip())->nBits);
        },
    };
}

RPCHelpMan getchaintips()
{
    return {
        "getchaintips",
        "\nReturn information about all known tips in the block tree, including the main chain as well as "
        "orphaned branches.\n",
        {},
        RPCResult{
            Result::ARR,
            "",
            "",
            {{Result::OBJ,
              "",
              "",
              {
                  {Result::NUM, "height", "height of the chain tip"},
                  {Result::STR_HEX, "hash", "block hash of the tip"},
                  {Result::NUM, "branchlen",
                   "zero for main chain, otherwise length of branch connecting the tip to the main chain"},
                  {Result::STR, "status",
                   "status of the chain, \"active\" for the main chain\n"
                   "Possible values for status:\n"
                   "1.  \"invalid\"               This branch contains at least one invalid block\n"
                   "2.  \"headers-only\"          Not all blocks for this branch are available, but the "
                   "headers are valid\n"
                   "3.  \"valid-headers\"         All blocks are available for this branch, but they were "
                   "never fully validated\n"
                   "4.  \"valid-fork\"            This branch is not part of the active chain, but is fully "
                   "validated\n"
                   "5.  \"active\"                This is the tip of the active main chain, which is "
                   "certainly valid"},
              }}}},
        BothExamples("getchaintips"),
        [](const RPCCall& call) -> UniValue {
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const UniqueLock lock{cs_main};
            const CBlockIndexChain& chain = chainman.ActiveChain();
            UniValue result = UniValue::Array();
            for (const CBlockIndex* tip : ListChainTips(chainman)) {
                UniValue entry = UniValue::Object();
                entry.Add("height", tip->nHeight);
                entry.Add("hash", tip->GetBlockHash().GetHex());
                entry.Add("branchlen", tip->nHeight - chain.FindFork(tip)->nHeight);
                entry.Add("status", TipStatus(*tip, chain));
                result.Append(std::move(entry));
            }
            return result;
        },
    };
}

RPCHelpMan getchainstates()
{
    return {
        "getchainstates",
        "\nReturn information about chainstates.\n",
        {},
        ObjectResult({
            {Result::NUM, "headers", "the number of headers seen so far"},
            {Result::ARR,
             "chainstates",
             "list of the chainstates ordered by work, with the most-work (active) chainstate last",
             {{Result::OBJ, "", "", ChainstateResultDescription()}}},
        }),
        BothExamples("getchainstates"),
        [](const RPCCall& call) -> UniValue {
            const UniqueLock lock{cs_main};
            const ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const std::vector<Chainstate*> chainstates = chainman.GetAll();
            UniValue list = UniValue::Array();
            for (const Chainstate* chainstate : chainstates) {
                const bool validated = !chainstate->m_from_snapshot_blockhash || chainstates.size() == 1;
                list.Append(DescribeChainstate(chainman, *chainstate, validated));
            }
            UniValue result = UniValue::Object();
            result.Add("headers", BestHeaderHeight(chainman));
            result.Add("chainstates", std::move(list));
            return result;
        },
    };
}

void RegisterBlockchainMethods(RPCCommandTable& table)
{
    static const CRPCCommand COMMANDS[]{
        {"blockchain", &getblockchaininfo}, {"blockchain", &getchaintxstats},
        {"blockchain", &getblockstats},     {"blockchain", &getbestblockhash},
        {"blockchain", &getblockcount},     {"blockchain", &getblock},
        {"blockchain", &getblockfrompeer},  {"blockchain", &getblockhash},
        {"blockchain", &getblockheader},    {"blockchain", &getchaintips},
        {"blockchain", &getdifficulty},     {"blockchain", &getdeploymentinfo},
        {"blockchain", &gettxout},          {"blockchain", &gettxoutsetinfo},
        {"blockchain", &pruneblockchain},   {"blockchain", &verifychain},
        {"blockchain", &preciousblock},     {"blockchain", &scantxoutset},
        {"blockchain", &scanblocks},        {"blockchain", &getdescriptoractivity},
        {"blockchain", &getblockfilter},    {"blockchain", &dumptxoutset},
        {"blockchain", &loadtxoutset},      {"blockchain", &getchainstates},
        {"hidden", &invalidateblock},       {"hidden", &reconsiderblock},
        {"hidden", &waitfornewblock},       {"hidden", &waitforblock},
        {"hidden", &waitforblockheight},    {"hidden", &syncwithvalidationinterfacequeue},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
