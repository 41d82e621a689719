#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "consensus/limits.h"
#include "kernel/deployment_names.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "node/mining_interface.h"
#include "node/node_context.h"
#include "rpc/block_waits.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/help_text.h"
#include "rpc/mining.h"
#include "rpc/node_access.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"
#include "util/version.h"
#include "validation/chainstate_manager.h"

#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

// How long a template serves while the mempool goes on changing.
constexpr int64_t TEMPLATE_LIFE_SECONDS = 5;
constexpr int64_t SIZE_LIMIT = MAX_BLOCK_WEIGHT / WITNESS_SCALE_FACTOR;

// The last template, as far as replies need it.
struct CachedTemplate {
    const node::NodeContext* node{nullptr};
    uint256 previous_hash; // null when there is no template
    uint32_t mempool_updates{0};
    int64_t build_time{0};
    CBlockHeader header{};
    CAmount coinbase_value{0};
    UniValue transactions{};
};

// Taken before cs_main.
Mutex g_template_mutex;
CachedTemplate g_template GUARDED_BY(g_template_mutex);

bool IsSegwitNext(const CBlockIndex& previous, const Consensus::ConsensusParams& params)
{
    return DeploymentActiveAfter(&previous, params, Consensus::BuriedDeployment::SEGWIT);
}

UniValue TransactionsToJSON(interfaces::BlockTemplate& block_template, const CBlock& block, bool segwit)
{
    const std::vector<CAmount> fees = block_template.txFees();
    const std::vector<int64_t> sigop_costs = block_template.txSigopsCosts();
    std::map<uint256, size_t> positions;
    std::vector<UniValue> transactions;
    transactions.reserve(block.vtx.size());
    for (size_t i = 1; i < block.vtx.size(); ++i) {
        const CTransaction& tx = *block.vtx[i];
        positions[tx.GetHash()] = i;
        UniValue depends = UniValue::Array();
        for (const CTxIn& input : tx.vin) {
            const auto found = positions.find(input.prevout.hash);
            if (found != positions.end()) depends.Append(found->second);
        }
        int64_t nTxSigOps = sigop_costs.at(i);
        if (!segwit) {
            NONFATAL_CHECK(nTxSigOps % WITNESS_SCALE_FACTOR == 0);
            nTxSigOps /= WITNESS_SCALE_FACTOR;
        }
        UniValue entry = UniValue::Object();
        entry.Add("data", TransactionToHex(tx));
        entry.Add("txid", tx.GetHash().ToString());
        entry.Add("hash", tx.GetWitnessHash().ToString());
        entry.Add("depends", std::move(depends));
        entry.Add("fee", fees.at(i));
        entry.Add("sigops", nTxSigOps);
        entry.Add("weight", TransactionWeight(tx));
        transactions.push_back(std::move(entry));
    }
    return transactions;
}

// The cached template while it is good, else a new one.
CachedTemplate GetTemplate(const node::NodeContext& node)
{
    ChainstateManager& chainman = RequireChainman(node);
    interfaces::Mining& miner = RequireMining(node);
    const uint32_t updates = RequireMemPool(node).UpdateCounter();

    const UniqueLock lock{g_template_mutex};
    const int64_t now = GetMockableTimeSeconds();
    const int64_t age = now - g_template.build_time; // below zero when the clock was set back
    const bool current = g_template.node == &node &&
                         g_template.previous_hash == NONFATAL_CHECK(miner.getTip())->hash && age >= 0 &&
                         (g_template.mempool_updates == updates || age <= TEMPLATE_LIFE_SECONDS);
    if (current) return g_template;

    g_template = {}; // in case that this fails
    const std::unique_ptr<interfaces::BlockTemplate> block_template = miner.createNewBlock();
    NONFATAL_CHECK(block_template);
    const CBlock block = block_template->block();
    const CBlockIndex& previous = *NONFATAL_CHECK(FindBlock(chainman, block.hashPrevBlock));
    g_template = {
        .node = &node,
        .previous_hash = block.hashPrevBlock,
        .mempool_updates = updates,
        .build_time = now,
        .header = block,
        .coinbase_value = block.vtx[0]->vout[0].nValue,
        .transactions =
            TransactionsToJSON(*block_template, block, IsSegwitNext(previous, chainman.GetConsensus())),
    };
    return g_template;
}

struct Rules {
    UniValue enforced{UniValue::Array()};
    UniValue available{UniValue::Object()};
};

// What the next block must obey and may signal. Takes from the version the signals that the client does not
// know.
Rules CollectRules(ChainstateManager& chainman, const CBlockIndex& previous,
                   const std::set<std::string>& client_rules, int32_t& version)
{
    const Consensus::ConsensusParams& params = chainman.GetConsensus();
    Rules rules;
    rules.enforced.Append("csv");
    if (params.signetBlocks) rules.enforced.Append("!signet");
    for (size_t i = 0; i < Consensus::DEPLOYMENT_COUNT; ++i) {
        const auto position = static_cast<Consensus::DeploymentPosition>(i);
        const VersionBitsDeploymentName& deployment = VERSION_BITS_DEPLOYMENT_NAMES[i];
        const std::string name{deployment.name};
        const bool client_copes = deployment.miner_may_ignore || client_rules.contains(name);
        const uint32_t mask = VersionBitsCache::BitMask(params, position);
        switch (chainman.m_versionbits_cache.DeploymentState(&previous, params, position)) {
        case ThresholdState::DEFINED:
        case ThresholdState::FAILED: break;
        case ThresholdState::LOCKED_IN: version |= mask; [[fallthrough]];
        case ThresholdState::STARTED:
            rules.available.Add(name, params.deployments[i].bit);
            if (!client_copes) version &= ~mask;
            break;
        case ThresholdState::ACTIVE:
            rules.enforced.Append(name);
            if (client_copes) break;
            throw JSONRPCErrorObject(
                RPC_INVALID_PARAMETER,
                tinyformat::formatString("Support for '%s' rule requires explicit client support", name));
        }
    }
    return rules;
}

UniValue TextArray(std::initializer_list<const char*> texts)
{
    return std::vector<UniValue>(texts.begin(), texts.end());
}

// Pools cut a template to its limits: one that is too low costs them fees.
void AddLimits(bool segwit, UniValue& result)
{
    int64_t nSigOpLimit = MAX_BLOCK_SIGOPS_COST;
    if (!segwit) {
        NONFATAL_CHECK(nSigOpLimit % WITNESS_SCALE_FACTOR == 0);
        nSigOpLimit /= WITNESS_SCALE_FACTOR;
    }
    result.Add("sigoplimit", nSigOpLimit);
    result.Add("sizelimit", SIZE_LIMIT);
    if (segwit) result.Add("weightlimit", MAX_BLOCK_WEIGHT);
}

UniValue TemplateToJSON(CachedTemplate block_template, ChainstateManager& chainman,
                        const std::set<std::string>& client_rules)
{
    const Consensus::ConsensusParams& params = chainman.GetConsensus();
    const CBlockIndex& previous = *NONFATAL_CHECK(FindBlock(chainman, block_template.previous_hash));
    CBlockHeader& header = block_template.header;
    UpdateBlockTime(header, params, previous);
    Rules rules = CollectRules(chainman, previous, client_rules, header.nVersion);
    const std::string previous_hash = block_template.previous_hash.ToString();

    UniValue result = UniValue::Object();
    result.Add("capabilities", TextArray({"proposal"}));
    result.Add("version", header.nVersion);
    result.Add("rules", std::move(rules.enforced));
    result.Add("vbavailable", std::move(rules.available));
    result.Add("vbrequired", 0);
    result.Add("previousblockhash", previous_hash);
    result.Add("transactions", std::move(block_template.transactions));
    result.Add("coinbaseaux", UniValue::Object());
    result.Add("coinbasevalue", block_template.coinbase_value);
    result.Add("longpollid", previous_hash + std::to_string(block_template.mempool_updates));
    result.Add("target", GetTarget(CBlockIndex{header}, params.powTargetLimit).ToString());
    result.Add("mintime", GetMinimumBlockTime(previous, params.RetargetInterval()));
    result.Add("mutable", TextArray({"time", "transactions", "prevblock"}));
    result.Add("noncerange", "00000000ffffffff");
    AddLimits(IsSegwitNext(previous, params), result);
    result.Add("curtime", header.GetBlockTime());
    result.Add("bits", tinyformat::formatString("%08x", header.nBits));
    result.Add("height", previous.nHeight + 1);
    if (params.signetBlocks) result.Add("signet_challenge", BytesToHex(params.signet_challenge));
    return result;
}

// Says what would become of the block, solved, without storing it.
UniValue CheckProposal(const UniValue& request, ChainstateManager& chainman)
{
    const UniValue& data = request["data"];
    if (!data.IsString()) {
        throw JSONRPCErrorObject(RPC_TYPE_ERROR, "Missing data String key for proposal");
    }
    CBlock block;
    if (!DecodeBlockHex(block, data.get_str())) {
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "Block decode failed");
    }
    const UniqueLock lock{cs_main};
    if (const CBlockIndex* known = chainman.m_tree.Find(block.GetHash())) {
        if (known->nStatus & BLOCK_FAILED_MASK) return "duplicate-invalid";
        return known->IsValid(BLOCK_VALID_SCRIPTS) ? "duplicate" : "duplicate-inconclusive";
    }
    Chainstate& chainstate = chainman.GetActiveChainstate();
    CBlockIndex* const tip = chainstate.m_chain.Tip();
    if (block.hashPrevBlock != tip->GetBlockHash()) return "inconclusive-not-best-prevblk";
    BlockValidationState state;
    TestBlockValidity(state, chainstate, block, tip, /*check_pow=*/false, /*check_merkle_root=*/true);
    return BlockStateToJSON(state);
}

void RequireReadyNode(const node::NodeContext& node, interfaces::Mining& miner)
{
    if (miner.isTestNetwork()) return;
    if (RequireConnman(node).GetNodeCount(ConnectionDirection::Both) == 0) {
        throw JSONRPCErrorObject(RPC_CLIENT_NOT_CONNECTED, std::string{PRODUCT_NAME} + " is not connected!");
    }
    if (miner.inInitialBlockDownload()) {
        throw JSONRPCErrorObject(RPC_CLIENT_IN_INITIAL_DOWNLOAD,
                                 std::string{PRODUCT_NAME} + " is in initial sync and waiting for blocks..." +
                                     std::string{STANDSTILL_HINT});
    }
}

struct WatchedTemplate {
    uint256 tip;
    uint32_t mempool_updates;
};

WatchedTemplate ReadLongPollId(const UniValue& id, interfaces::Mining& miner)
{
    if (!id.IsString()) {
        const UniqueLock lock{g_template_mutex};
        return {NONFATAL_CHECK(miner.getTip())->hash, g_template.mempool_updates};
    }
    constexpr size_t HASH_DIGITS = 2 * uint256::WIDTH;
    const std::string_view text = id.get_str();
    WatchedTemplate watched{};
    watched.tip.SetHexLenient(text.substr(0, HASH_DIGITS));
    if (text.size() > HASH_DIGITS) {
        watched.mempool_updates = ParseLenientInteger<uint32_t>(text.substr(HASH_DIGITS));
    }
    return watched;
}

// Returns when the tip is another one or, after a minute, when the mempool has changed.
void WaitForChange(const WatchedTemplate& watched, const JSONRPCRequest& request,
                   const node::NodeContext& node)
{
    const CTxMemPool& mempool = RequireMemPool(node);
    const TipWait wait{request, node};
    std::chrono::seconds timeout{60};
    while (!wait.IsOver() && wait.AwaitChange(watched.tip, timeout).hash == watched.tip &&
           mempool.UpdateCounter() == watched.mempool_updates) {
        timeout = std::chrono::seconds{10};
    }
    if (IsNodeStopping(node)) throw JSONRPCErrorObject(RPC_CLIENT_NOT_CONNECTED, "Shutting down");
}

std::set<std::string> ReadClientRules(const UniValue& rules)
{
    std::set<std::string> names;
    if (!rules.IsArray()) return names;
    for (const UniValue& rule : rules.get_array()) names.insert(rule.get_str());
    return names;
}

UniValue AnswerTemplateRequest(const RPCCall& call)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    ChainstateManager& chainman = RequireChainman(node);
    interfaces::Mining& miner = RequireMining(node);
    NONFATAL_CHECK(miner.getTip());

    const UniValue& request = call["template_request"];
    const UniValue& mode = request["mode"];
    if (mode.IsString() && mode.get_str() == "proposal") return CheckProposal(request, chainman);
    if (!mode.IsNull() && !(mode.IsString() && mode.get_str() == "template")) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid mode");
    }
    RequireReadyNode(node, miner);
    const UniValue& long_poll_id = request["longpollid"];
    if (!long_poll_id.IsNull()) WaitForChange(ReadLongPollId(long_poll_id, miner), call.request, node);

    const std::set<std::string> client_rules = ReadClientRules(request["rules"]);
    if (chainman.GetConsensus().signetBlocks && !client_rules.contains("signet")) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "getblocktemplate must be called with the signet rule set (call with "
                                 "{\"rules\": [\"segwit\", \"signet\"]})");
    }
    return TemplateToJSON(GetTemplate(node), chainman, client_rules);
}

std::vector<RPCResult> TransactionDescription()
{
    return {
        {Type::STR_HEX, "data", "transaction data encoded in hexadecimal (byte-for-byte)"},
        {Type::STR_HEX, "txid", "transaction hash excluding witness data, shown in byte-reversed hex"},
        {Type::STR_HEX, "hash", "transaction hash including witness data, shown in byte-reversed hex"},
        {Type::ARR,
         "depends",
         "array of numbers",
         {{Type::NUM, "",
           "transactions before this one (by 1-based index in 'transactions' list) that must be present in "
           "the final block if this one is"}}},
        {Type::NUM, "fee",
         "difference in value between transaction inputs and outputs (in quarks); if key is not present, fee "
         "is unknown and clients MUST NOT assume there isn't one"},
        {Type::NUM, "sigops", "total SigOps cost, as counted for purposes of block limits"},
        {Type::NUM, "weight", "total transaction weight, as counted for purposes of block limits"},
    };
}

std::vector<RPCResult> TemplateDescription()
{
    return {
        {Type::ARR,
         "capabilities",
         "",
         {{Type::STR, "value", "A supported feature, for example 'proposal'"}}},
        {Type::NUM, "version", "The preferred block version"},
        {Type::ARR,
         "rules",
         "specific block rules that are to be enforced",
         {{Type::STR, "", "name of a rule the client must understand to some extent"}}},
        {Type::OBJ_MAP,
         "vbavailable",
         "set of pending, supported versionbit (BIP 9) softfork deployments",
         {{Type::NUM, "rulename", "identifies the bit number as indicating acceptance for the named rule"}}},
        {Type::NUM, "vbrequired", "bit mask of versionbits the server requires set in submissions"},
        {Type::STR, "previousblockhash", "The hash of current highest block"},
        {Type::ARR,
         "transactions",
         "contents of non-coinbase transactions that should be included in the next block",
         {{Type::OBJ, "", "", TransactionDescription()}}},
        {Type::OBJ_MAP,
         "coinbaseaux",
         "data that should be included in the coinbase's scriptSig content",
         {{Type::STR_HEX, "key", "values must be in the coinbase (keys may be ignored)"}}},
        {Type::NUM, "coinbasevalue",
         "maximum allowable input to coinbase transaction, including the generation award and transaction "
         "fees (in quarks)"},
        {Type::STR, "longpollid",
         "an id to include with a request to longpoll on an update to this template"},
        {Type::STR, "target", "The hash target"},
        {Type::TIMESTAMP, "mintime",
         "The minimum timestamp appropriate for the next block time, expressed in " +
             std::string{UNIX_EPOCH_TIME} + ". Adjusted for the proposed BIP94 timewarp rule."},
        {Type::ARR,
         "mutable",
         "list of ways the block template may be changed",
         {{Type::STR, "value",
           "A way the block template may be changed, e.g. 'time', 'transactions', "
           "'prevblock'"}}},
        {Type::STR_HEX, "noncerange", "A range of valid nonces"},
        {Type::NUM, "sigoplimit", "limit of sigops in blocks"},
        {Type::NUM, "sizelimit", "limit of block size"},
        {Type::NUM, "weightlimit", true, "limit of block weight"},
        {Type::TIMESTAMP, "curtime", "current timestamp in " + std::string{UNIX_EPOCH_TIME}},
        {Type::STR, "bits", "compressed target of next block"},
        {Type::NUM, "height", "The height of the next block"},
        {Type::STR_HEX, "signet_challenge", true, "Only on signet"},
        {Type::STR_HEX, "default_witness_commitment", true,
         "a valid witness commitment for the unmodified block template"},
    };
}

} // namespace

RPCHelpMan getblocktemplate()
{
    constexpr RPCArg::Presence OPTIONAL = RPCArg::Presence::OPTIONAL_NO_DEFAULT;
    return {
        "getblocktemplate",
        "\nIf the request parameters include a 'mode' key, that is used to explicitly select between the "
        "default 'template' request or a 'proposal'.\n"
        "It returns data needed to construct a block to work on.\n"
        "For full specification, see BIPs 22, 23, 9, and 145:\n"
        "    BIP 22: the request and its reply\n"
        "    BIP 23: long polling and proposals\n"
        "    BIP 9: what version bits change\n"
        "    BIP 145: what segregated witness changes\n",
        {{"template_request",
          RPCArg::Type::OBJ,
          OPTIONAL,
          "Format of the template",
          {
              {"mode", RPCArg::Type::STR, OPTIONAL,
               "This must be set to \"template\", \"proposal\" (see BIP 23), or omitted"},
              {"capabilities",
               RPCArg::Type::ARR,
               OPTIONAL,
               "A list of strings",
               {{"str", RPCArg::Type::STR, OPTIONAL,
                 "client side supported feature, 'longpoll', 'coinbasevalue', 'proposal', 'serverlist', "
                 "'workid'"}}},
              {"rules",
               RPCArg::Type::ARR,
               RPCArg::Presence::REQUIRED,
               "A list of strings",
               {
                   {"segwit", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
                    "(literal) indicates client side segwit support"},
                   {"str", RPCArg::Type::STR, OPTIONAL, "other client side supported softfork deployment"},
               }},
              {"longpollid", RPCArg::Type::STR, OPTIONAL,
               "delay processing request until the result would vary significantly from the \"longpollid\" "
               "of a prior template"},
              {"data", RPCArg::Type::STR_HEX, OPTIONAL,
               "proposed block data to check, encoded in hexadecimal; valid only for mode=\"proposal\""},
          }}},
        {
            RPCResult{"If the proposal was accepted with mode=='proposal'", Type::NULL_VALUE, "", ""},
            RPCResult{"If the proposal was not accepted with mode=='proposal'", Type::STR, "",
                      "According to BIP22"},
            RPCResult{"Otherwise", Type::OBJ, "", "", TemplateDescription()},
        },
        RPCExampleText{FormatCliExample("getblocktemplate", R"('{"rules": ["segwit"]}')") +
                       FormatRpcCurlExample("getblocktemplate", R"({"rules": ["segwit"]})")},
        AnswerTemplateRequest,
    };
}
