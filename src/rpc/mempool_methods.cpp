#include "rpc/mempool_methods.h"

#include "codec/json_encoding.h"
#include "common/args.h"
#include "mempool/mempool.h"
#include "net/peers/peer_manager.h"
#include "net/relay/orphans.h"
#include "node/mempool_file.h"
#include "node/node_context.h"
#include "policy/transaction_size.h"
#include "primitives/amount.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "util/paths.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

RPCHelpMan getmempoolinfo()
{
    return {
        "getmempoolinfo",
        "Returns details on the active state of the TX memory pool.",
        {},
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::BOOL, "loaded", "True if the initial load attempt of the persisted mempool finished"},
                {Type::NUM, "size", "Current tx count"},
                {Type::NUM, "bytes",
                 "Sum of all virtual transaction sizes as defined in BIP 141. Differs from actual serialized "
                 "size because witness data is discounted"},
                {Type::NUM, "usage", "Total memory usage for the mempool"},
                {Type::AMOUNT, "total_fee",
                 "Total fees for the mempool in " + std::string{COIN_NAME} +
                     ", ignoring modified fees through prioritisetransaction"},
                {Type::NUM, "maxmempool", "Maximum memory usage for the mempool"},
                {Type::AMOUNT, "mempoolminfee",
                 "Minimum fee rate in " + std::string{COIN_NAME} +
                     "/kvB for tx to be accepted. Is the maximum of minrelaytxfee and minimum mempool fee"},
                {Type::AMOUNT, "minrelaytxfee", "Current minimum relay fee for transactions"},
                {Type::AMOUNT, "incrementalrelayfee",
                 "minimum fee rate increment for mempool limiting or replacement in " +
                     std::string{COIN_NAME} + "/kvB"},
                {Type::NUM, "unbroadcastcount",
                 "Current number of transactions that haven't passed initial broadcast yet"},
                {Type::BOOL, "fullrbf",
                 "True if the mempool accepts RBF without replaceability signaling inspection (DEPRECATED)"},
            }},
        BothExamples("getmempoolinfo"),
        [](const RPCCall& call) { return MempoolInfoToJSON(RequireAnyMemPool(call.request.context)); },
    };
}

RPCHelpMan savemempool()
{
    return {
        "savemempool",
        "\nDumps the mempool to disk. It will fail until the previous dump is fully loaded.\n",
        {},
        ObjectResult({{Type::STR, "filename", "the directory and file where the mempool was saved"}}),
        BothExamples("savemempool"),
        [](const RPCCall& call) {
            const CTxMemPool& mempool = RequireAnyMemPool(call.request.context);
            if (!mempool.WasLoadAttempted()) {
                throw JSONRPCErrorObject(RPC_MISC_ERROR, "The mempool was not loaded yet");
            }
            const std::filesystem::path path = node::MempoolDatPath(RequireAnyArgsman(call.request.context));
            if (!DumpMempool(mempool, path, OpenFileAtPath, /*skip_commit=*/false)) {
                throw JSONRPCErrorObject(RPC_MISC_ERROR, "Unable to dump mempool to disk");
            }
            UniValue result = UniValue::Object();
            result.Add("filename", PathToUtf8String(path));
            return result;
        },
    };
}

MempoolLoadOptions ReadLoadOptions(const UniValue& options)
{
    const auto chosen = [&options](const char* name, bool otherwise) {
        const UniValue& option = options[name];
        return option.IsNull() ? otherwise : option.get_bool();
    };
    return {
        .opener = OpenFileAtPath,
        .use_current_time = chosen("use_current_time", true),
        .apply_fee_delta_priority = chosen("apply_fee_delta_priority", false),
        .apply_unbroadcast_set = chosen("apply_unbroadcast_set", false),
    };
}

RPCHelpMan importmempool()
{
    constexpr const char* UNTRUSTED_METADATA =
        "\nWarning: Importing untrusted metadata may lead to unexpected issues and undesirable behavior.";
    return {
        "importmempool",
        "Import a mempool.dat file and attempt to add its contents to the mempool.\n"
        "Warning: Importing untrusted files is dangerous, especially if metadata from the file is taken "
        "over.",
        {
            {"filepath", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The mempool file"},
            {"options",
             RPCArg::Type::OBJ_NAMED_PARAMS,
             RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "",
             {
                 {"use_current_time", RPCArg::Type::BOOL, RPCArg::Default{true},
                  "Whether to use the current system time or use the entry time metadata from the mempool "
                  "file." +
                      std::string{UNTRUSTED_METADATA}},
                 {"apply_fee_delta_priority", RPCArg::Type::BOOL, RPCArg::Default{false},
                  "Whether to add the fee deltas of the mempool file to those that prioritisetransaction has "
                  "set."},
                 {"apply_unbroadcast_set", RPCArg::Type::BOOL, RPCArg::Default{false},
                  "Whether to apply the unbroadcast set metadata from the mempool file." +
                      std::string{UNTRUSTED_METADATA}},
             }},
        },
        ObjectResult({}),
        BothExamples("importmempool", "\"/path/to/mempool.dat\""),
        [](const RPCCall& call) {
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            CTxMemPool& mempool = RequireMemPool(node);
            ChainstateManager& chainman = RequireChainman(node);
            if (chainman.IsInitialBlockDownload()) {
                throw JSONRPCErrorObject(
                    RPC_CLIENT_IN_INITIAL_DOWNLOAD,
                    "Can only import the mempool after the block download and sync is done.");
            }
            if (!LoadMempool(mempool, PathFromUtf8String(call.ArgOrDefault<std::string>("filepath")),
                             chainman.GetActiveChainstate(), ReadLoadOptions(call["options"]))) {
                throw JSONRPCErrorObject(RPC_MISC_ERROR,
                                         "Unable to import mempool file, see debug.log for details.");
            }
            return UniValue::Object();
        },
    };
}

// Transactions that wait for their parents.

std::vector<RPCResult> OrphanDescription()
{
    return {
        {Type::STR_HEX, "txid", "The transaction hash in hex"},
        {Type::STR_HEX, "wtxid", "The transaction witness hash in hex"},
        {Type::NUM, "bytes", "The serialized transaction size in bytes"},
        {Type::NUM, "vsize",
         "The virtual transaction size as defined in BIP 141. This is different from actual serialized size "
         "for witness transactions as witness data is discounted."},
        {Type::NUM, "weight", "The transaction weight as defined in BIP 141."},
        {Type::TIMESTAMP, "entry",
         "The entry time into the orphanage expressed in " + std::string{UNIX_EPOCH_TIME}},
        {Type::TIMESTAMP, "expiration",
         "The orphan expiration time expressed in " + std::string{UNIX_EPOCH_TIME}},
        {Type::ARR, "from", "", {{Type::NUM, "peer_id", "Peer ID"}}},
    };
}

UniValue OrphanToJSON(const OrphanInfo& orphan)
{
    UniValue announcers = UniValue::Array();
    for (const NodeId peer : orphan.announcers) announcers.Append(peer);
    UniValue result = UniValue::Object();
    result.Add("txid", orphan.tx->GetHash().ToString());
    result.Add("wtxid", orphan.tx->GetWitnessHash().ToString());
    result.Add("bytes", orphan.tx->TotalSerializedSize());
    result.Add("vsize", GetTxVirtualSize(*orphan.tx, 0, 0));
    result.Add("weight", TransactionWeight(*orphan.tx));
    const std::chrono::seconds expiry = TimeOfDayAt(orphan.expiry);
    result.Add("entry", (expiry - TxOrphanage::ORPHAN_EXPIRY).count());
    result.Add("expiration", expiry.count());
    result.Add("from", std::move(announcers));
    return result;
}

RPCHelpMan getorphantxs()
{
    std::vector<RPCResult> with_hex = OrphanDescription();
    with_hex.push_back({Type::STR_HEX, "hex", "The serialized, hex-encoded transaction data"});
    return {
        "getorphantxs",
        "\nShows transactions in the tx orphanage.\n"
        "\nEXPERIMENTAL warning: this call may be changed in future releases.\n",
        {{"verbosity", RPCArg::Type::NUM, RPCArg::Default{0},
          "0 for an array of txids (may contain duplicates), 1 for an array of objects with tx details, and "
          "2 for details from (1) and tx hex"}},
        {
            RPCResult{"for verbose = 0",
                      Type::ARR,
                      "",
                      "",
                      {{Type::STR_HEX, "txid", "The transaction hash in hex"}}},
            RPCResult{"for verbose = 1", Type::ARR, "", "", {{Type::OBJ, "", "", OrphanDescription()}}},
            RPCResult{"for verbose = 2", Type::ARR, "", "", {{Type::OBJ, "", "", std::move(with_hex)}}},
        },
        BothExamples("getorphantxs", "2"),
        [](const RPCCall& call) {
            const int verbosity = ParseVerbosityValue(call["verbosity"], 0, /*allow_bool=*/false);
            if (verbosity < 0 || verbosity > 2) {
                throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                         "Invalid verbosity value " + std::to_string(verbosity));
            }
            UniValue result = UniValue::Array();
            for (const OrphanInfo& orphan :
                 RequirePeerman(EnsureAnyNodeContext(call.request.context)).ListOrphans()) {
                UniValue entry = verbosity == 0 ? orphan.tx->GetHash().ToString() : OrphanToJSON(orphan);
                if (verbosity == 2) entry.Add("hex", TransactionToHex(*orphan.tx));
                result.Append(std::move(entry));
            }
            return result;
        },
    };
}

} // namespace

UniValue MempoolInfoToJSON(const CTxMemPool& mempool)
{
    const UniqueLock lock{mempool.cs_mempool};
    const MemPoolOptions& options = mempool.m_opts;
    UniValue result = UniValue::Object();
    result.Add("loaded", mempool.WasLoadAttempted());
    result.Add("size", mempool.size());
    result.Add("bytes", mempool.TotalTxSize());
    result.Add("usage", mempool.DynamicMemoryUsage());
    result.Add("total_fee", AmountToUniv(mempool.TotalFee()));
    result.Add("maxmempool", options.max_size_bytes);
    result.Add("mempoolminfee", AmountToUniv(std::max(mempool.GetRollingMinFee(options.max_size_bytes),
                                                      options.min_relay_feerate)
                                                 .FeePerKvB()));
    result.Add("minrelaytxfee", AmountToUniv(options.min_relay_feerate.FeePerKvB()));
    result.Add("incrementalrelayfee", AmountToUniv(options.incremental_relay_feerate.FeePerKvB()));
    result.Add("unbroadcastcount", mempool.CountUnbroadcastTxs());
    result.Add("fullrbf", true);
    return result;
}

void RegisterMempoolRPCCommands(RPCCommandTable& table)
{
    static const CRPCCommand COMMANDS[]{
        {"rawtransactions", &sendrawtransaction},
        {"rawtransactions", &testmempoolaccept},
        {"blockchain", &getmempoolancestors},
        {"blockchain", &getmempooldescendants},
        {"blockchain", &getmempoolentry},
        {"blockchain", &gettxspendingprevout},
        {"blockchain", &getmempoolinfo},
        {"blockchain", &getrawmempool},
        {"blockchain", &importmempool},
        {"blockchain", &savemempool},
        {"hidden", &getorphantxs},
        {"rawtransactions", &submitpackage},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
