#include "rpc/mining.h"

#include "common/chain_type.h"
#include "interfaces/node_warnings.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "node/block_template.h"
#include "node/node_context.h"
#include "policy/standardness.h"
#include "rpc/blockchain.h"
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
#include <optional>
#include <utility>

namespace {

using Type = RPCResult::Type;

constexpr int DEFAULT_HASH_RATE_BLOCKS = 120;

// Over the last `count` blocks up to a height; -1 stands for those since the last retarget, and for the tip.
double EstimateNetworkHashRate(const ChainstateManager& chainman, int count, int height)
{
    const UniqueLock lock{cs_main};
    const CBlockIndexChain& chain = chainman.ActiveChain();
    if (height < -1 || height > chain.Height()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Block does not exist at specified height");
    }
    if (count < -1 || count == 0) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid nblocks. Must be a positive number or -1.");
    }
    const CBlockIndex* const last = height == -1 ? chain.Tip() : chain[height];
    if (!last || last->nHeight == 0) return 0;
    if (count == -1) count = last->nHeight % chainman.GetConsensus().RetargetInterval() + 1;

    const CBlockIndex* first = last;
    int64_t earliest = last->GetBlockTime();
    int64_t latest = earliest;
    for (int i = std::min(count, last->nHeight); i > 0; --i) {
        first = first->pprev;
        earliest = std::min(earliest, first->GetBlockTime());
        latest = std::max(latest, first->GetBlockTime());
    }
    if (earliest == latest) return 0;
    return (last->nChainWork - first->nChainWork).ToDouble() / static_cast<double>(latest - earliest);
}

RPCHelpMan getnetworkhashps()
{
    return {
        "getnetworkhashps",
        "\nEstimates how many hashes per second the network computed to find the last blocks, or those up "
        "to a given height.\n",
        {
            {"nblocks", RPCArg::Type::NUM, RPCArg::Default{DEFAULT_HASH_RATE_BLOCKS},
             "The number of previous blocks to calculate estimate from, or -1 for blocks since last "
             "difficulty change."},
            {"height", RPCArg::Type::NUM, RPCArg::Default{-1},
             "To estimate at the time of the given height."},
        },
        RPCResult{Type::NUM, "", "Hashes per second estimated"},
        BothExamples("getnetworkhashps"),
        [](const RPCCall& call) -> UniValue {
            return EstimateNetworkHashRate(RequireAnyChainman(call.request.context),
                                           call.ArgOrDefault<int>("nblocks"),
                                           call.ArgOrDefault<int>("height"));
        },
    };
}

void AddDifficulty(const CBlockIndex& block, const ChainstateManager& chainman, UniValue& result)
{
    result.Add("bits", tinyformat::formatString("%08x", block.nBits));
    result.Add("difficulty", DifficultyFromBits(block.nBits));
    result.Add("target", GetTarget(block, chainman.GetConsensus().powTargetLimit).ToString());
}

UniValue DescribeMining(const node::NodeContext& node)
{
    const ChainstateManager& chainman = RequireChainman(node);
    const CTxMemPool& mempool = RequireMemPool(node);
    const ChainParams& params = chainman.GetParams();
    const UniqueLock lock{cs_main};
    const CBlockIndex& tip = *NONFATAL_CHECK(chainman.ActiveTip());

    UniValue result = UniValue::Object();
    result.Add("blocks", tip.nHeight);
    if (const std::optional<LastTemplateStatistics> last = GetLastTemplateStatistics()) {
        result.Add("currentblockweight", last->block_weight);
        result.Add("currentblocktx", last->transaction_count);
    }
    AddDifficulty(tip, chainman, result);
    result.Add("networkhashps", EstimateNetworkHashRate(chainman, DEFAULT_HASH_RATE_BLOCKS, -1));
    result.Add("pooledtx", mempool.size());
    result.Add("chain", ChainTypeName(params.chainType));

    CBlockIndex next_block;
    PrepareNextBlockIndex(tip, params.consensus, next_block);
    UniValue next = UniValue::Object();
    next.Add("height", next_block.nHeight);
    AddDifficulty(next_block, chainman, next);
    result.Add("next", std::move(next));

    if (params.consensus.signetBlocks) {
        result.Add("signet_challenge", BytesToHex(params.consensus.signet_challenge));
    }
    result.Add("warnings", WarningsForRPC(*NONFATAL_CHECK(node.warnings), DeprecatedRPCAllowed("warnings")));
    return result;
}

RPCHelpMan getmininginfo()
{
    return {
        "getmininginfo",
        "\nReturns a json object containing mining-related information.",
        {},
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::NUM, "blocks", "The current block"},
                {Type::NUM, "currentblockweight", true,
                 "The block weight (including reserved weight for block header, txs count and coinbase tx) "
                 "of "
                 "the last assembled block (only present if a block was ever assembled)"},
                {Type::NUM, "currentblocktx", true,
                 "The number of block transactions (excluding coinbase) of the last assembled block (only "
                 "present if a block was ever assembled)"},
                {Type::STR_HEX, "bits", "The current target in compact form"},
                {Type::NUM, "difficulty", "The current difficulty"},
                {Type::STR_HEX, "target", "The current target"},
                {Type::NUM, "networkhashps", "The network hashes per second"},
                {Type::NUM, "pooledtx", "The size of the mempool"},
                {Type::STR, "chain", "current network name (main, testnet5, signet, regtest)"},
                {Type::OBJ,
                 "next",
                 "The next block",
                 {
                     {Type::NUM, "height", "The next height"},
                     {Type::STR_HEX, "bits", "The next target nBits"},
                     {Type::NUM, "difficulty", "The next difficulty"},
                     {Type::STR_HEX, "target", "The next target"},
                 }},
                {Type::STR_HEX, "signet_challenge", true,
                 "The block challenge (aka. block script), in hexadecimal (only present if the current "
                 "network is a signet)"},
                {Type::ARR,
                 "warnings",
                 "any network and blockchain warnings (run with `-deprecatedrpc=warnings` to return the "
                 "latest warning as a single string)",
                 {{Type::STR, "", "warning"}},
                 /*no_type_check=*/true},
            }},
        BothExamples("getmininginfo"),
        [](const RPCCall& call) { return DescribeMining(EnsureAnyNodeContext(call.request.context)); },
    };
}

bool HasDust(const CTransaction& tx, const MemPoolOptions& options)
{
    return !GetDustOutputs(tx, options.relay.dust_relay_feerate).empty();
}

RPCHelpMan prioritisetransaction()
{
    return {
        "prioritisetransaction",
        "\nLets block assembly treat a transaction as if it paid a higher or lower fee.\n",
        {
            {"txid", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The transaction id."},
            {"dummy", RPCArg::Type::NUM, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "API-Compatibility for previous API. Must be zero or null.\n"
             "                  DEPRECATED. For forward compatibility use named arguments and omit this "
             "parameter."},
            {"fee_delta", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED,
             "The amount in quarks to add to the transaction's fee, or to subtract when it is negative. This "
             "is not a fee rate."},
        },
        RPCResult{Type::BOOL, "", "Returns true"},
        RPCExampleText{FormatCliExample("prioritisetransaction", "\"txid\" 0 10000") +
                       FormatRpcCurlExample("prioritisetransaction", "\"txid\", 0, 10000")},
        [](const RPCCall& call) -> UniValue {
            const uint256 txid = ParseHashValue(call["txid"], "txid");
            const UniValue& dummy = call["dummy"];
            const CAmount fee_delta = call.ArgOrDefault<CAmount>("fee_delta");
            if (!dummy.IsNull() && dummy.get_real() != 0) {
                throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                         "Priority is no longer supported, dummy argument to "
                                         "prioritisetransaction must be 0.");
            }
            CTxMemPool& mempool = RequireAnyMemPool(call.request.context);
            const TransactionRef tx = mempool.get(txid);
            if (tx && mempool.m_opts.require_standard && HasDust(*tx, mempool.m_opts)) {
                throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                         "Priority is not supported for transactions with dust outputs.");
            }
            mempool.PrioritiseTransaction(txid, fee_delta);
            return true;
        },
    };
}

RPCHelpMan getprioritisedtransactions()
{
    return {
        "getprioritisedtransactions",
        "Returns a map of all user-created (see prioritisetransaction) fee deltas by txid, and whether the "
        "tx is present in mempool.",
        {},
        RPCResult{Type::OBJ_MAP,
                  "",
                  "prioritisation keyed by txid",
                  {{Type::OBJ,
                    "<transactionid>",
                    "",
                    {
                        {Type::NUM, "fee_delta", "transaction fee delta in quarks"},
                        {Type::BOOL, "in_mempool", "whether this transaction is currently in mempool"},
                        {Type::NUM, "modified_fee", true,
                         "modified fee in quarks. Only returned if in_mempool=true"},
                    }}}},
        BothExamples("getprioritisedtransactions"),
        [](const RPCCall& call) {
            UniValue result = UniValue::Object();
            for (const PrioritisedTxInfo& info : RequireAnyMemPool(call.request.context).ListFeeDeltas()) {
                UniValue entry = UniValue::Object();
                entry.Add("fee_delta", info.delta);
                entry.Add("in_mempool", info.in_mempool);
                if (info.in_mempool) entry.Add("modified_fee", *info.modified_fee);
                result.Add(info.txid.ToString(), std::move(entry));
            }
            return result;
        },
    };
}

} // namespace

UniValue BlockStateToJSON(const BlockValidationState& state)
{
    if (state.IsValid()) return {};
    if (state.IsError()) throw JSONRPCErrorObject(RPC_VERIFY_ERROR, state.ToString());
    return state.GetRejectReason().empty() ? "rejected" : state.GetRejectReason();
}

void RegisterMiningRPCs(RPCCommandTable& table)
{
    static const CRPCCommand COMMANDS[]{
        {"mining", &getnetworkhashps},
        {"mining", &getmininginfo},
        {"mining", &prioritisetransaction},
        {"mining", &getprioritisedtransactions},
        {"mining", &getblocktemplate},
        {"mining", &submitblock},
        {"mining", &submitheader},
        {"mining", &createauxblock},
        {"mining", &submitauxblock},
        {"hidden", &generatetoaddress},
        {"hidden", &generatetodescriptor},
        {"hidden", &generateblock},
        {"hidden", &generate},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
