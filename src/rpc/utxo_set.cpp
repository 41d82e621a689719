/*
 * Answers two RPC queries about unspent outputs: gettxoutsetinfo sums up the whole set, gettxout
 * looks up a single output. For the sums, SummarizeUtxoSet flushes the coins, settles on a block
 * and then picks either the coin statistics index or a scan of the coins database. The resulting
 * record becomes JSON, and an indexed one is also compared with the record of its parent block to
 * show what the block itself changed. The single lookup runs under cs_main from start to end and
 * can lay the mempool over the chain tip.
 */
#include "chain/active_chain.h"
#include "codec/json_encoding.h"
#include "index/coin_statistics_index.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "mempool/mempool_coins.h"
#include "node/node_context.h"
#include "rpc/blockchain.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "storage/coin_statistics.h"
#include "util/checks.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"

#include <optional>
#include <string>
#include <vector>

using Result = RPCResult::Type;

namespace {

// Matches are exact and case-sensitive. Any other text throws, so later code can rely on one of
// the three kinds.
UtxoSetHashKind ParseUtxoHashKind(const std::string& text)
{
    if (text == "hash_serialized_3") return UtxoSetHashKind::SERIALIZED;
    if (text == "muhash") return UtxoSetHashKind::MUHASH;
    if (text == "none") return UtxoSetHashKind::NONE;
    throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                             tinyformat::formatString("'%s' is not a valid hash_type", text));
}

// The block that the caller names; only the index can look at any but the best one.
const CBlockIndex& ReadStatsTarget(const UniValue& hash_or_height, UtxoSetHashKind kind, bool use_index,
                                   ChainstateManager& chainman)
{
    // The first failing condition decides the message. Without an index, a call that also sets
    // use_index to false is told that coinstatsindex is required.
    const char* problem = nullptr;
    if (!g_coin_statistics_index) {
        problem = "Querying specific block heights requires coinstatsindex";
    } else if (kind == UtxoSetHashKind::SERIALIZED) {
        problem = "hash_serialized_3 hash type cannot be queried for a specific block";
    } else if (!use_index) {
        problem = "Cannot set use_index to false when querying for a specific block";
    }
    // Thrown before the argument is parsed, so a malformed hash is reported only when the query
    // could be served at all.
    if (problem) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, problem);
    return ParseHashOrHeight(hash_or_height, chainman);
}

// An index that lags behind is good enough if it has reached the target's height. With the index
// at 700, a target at 650 passes and one at 701 throws. Only heights are compared here; a record
// that cannot be found still ends in the error of GetUTXOStats.
void RequireIndexedBlock(const CoinStatsIndex& index, const CBlockIndex& target)
{
    if (index.BlockUntilSyncedToCurrentChain()) return;
    const int height = index.Summarize().best_block_height;
    if (height >= target.nHeight) return;
    throw JSONRPCErrorObject(
        RPC_INTERNAL_ERROR,
        tinyformat::formatString(
            "Unable to get data because coinstatsindex is still syncing. Current height: %d", height));
}

// From the index, or of the coins as they are now.
CoinStatsRecord GetUTXOStats(UtxoSetHashKind kind, bool from_index, const CBlockIndex& target,
                             const CCoinsViewDB& coins, const node::NodeContext& node)
{
    // The index is asked for the target and ignores kind and coins; the scan uses those and
    // ignores the target. The global index is dereferenced unchecked, so from_index may be true
    // only when it is set, as SummarizeUtxoSet makes sure.
    std::optional<CoinStatsRecord> stats =
        from_index ? g_coin_statistics_index->FindStats(target)
                   : ComputeUTXOStats(kind, coins, node.chainman->m_blockman, node.rpc_interruption_point);
    // Both sources signal failure with an empty optional, so one check covers them.
    if (!stats) throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "Unable to read UTXO set");
    return std::move(*stats);
}

// What the block itself did, from the sums up to it and up to its parent.
UniValue DescribeBlockAmounts(const CoinStatsRecord& stats, const CoinStatsRecord& parent)
{
    // Takes a pointer to a member so that the same field is read from both records. The fields are
    // running sums: 1000 up to this block and 950 up to its parent give 50 for the block alone.
    const auto difference = [&](CAmount CoinStatsRecord::*sum) {
        return AmountToUniv(stats.*sum - parent.*sum);
    };
    // Built before the outer object because it is moved into it at the end.
    UniValue unspendables = UniValue::Object();
    unspendables.Add("genesis_block", difference(&CoinStatsRecord::total_unspendables_genesis_block));
    unspendables.Add("bip30", difference(&CoinStatsRecord::total_unspendables_bip30));
    unspendables.Add("scripts", difference(&CoinStatsRecord::total_unspendables_scripts));
    unspendables.Add("unclaimed_rewards", difference(&CoinStatsRecord::total_unspendables_unclaimed_rewards));

    UniValue info = UniValue::Object();
    info.Add("prevout_spent", difference(&CoinStatsRecord::total_prevout_spent_amount));
    info.Add("coinbase", difference(&CoinStatsRecord::total_coinbase_amount));
    info.Add("new_outputs_ex_coinbase", difference(&CoinStatsRecord::total_new_outputs_ex_coinbase_amount));
    info.Add("unspendable", difference(&CoinStatsRecord::total_unspendable_amount));
    info.Add("unspendables", std::move(unspendables));
    return info;
}

// Writes the fields that both sources provide; SummarizeUtxoSet appends those that need the index.
// The hash appears under a key named after its kind, and with NONE there is no hash key. Keys
// added here must also be listed in DescribeStats.
UniValue StatsToJSON(const CoinStatsRecord& stats, UtxoSetHashKind kind)
{
    UniValue result = UniValue::Object();
    result.Add("height", stats.height);
    result.Add("bestblock", stats.block_hash.GetHex());
    result.Add("txouts", stats.outputs);
    result.Add("bogosize", stats.bogo_size);
    if (kind == UtxoSetHashKind::SERIALIZED) result.Add("hash_serialized_3", stats.set_hash.GetHex());
    if (kind == UtxoSetHashKind::MUHASH) result.Add("muhash", stats.set_hash.GetHex());
    // The record's own flag decides, not the caller's use_index, since a scan may have been used
    // although the index was wanted.
    if (!stats.from_index) {
        result.Add("transactions", stats.transactions);
        result.Add("disk_size", stats.disk_size);
    }
    // The total is optional in the record. The check stops an empty one before it is dereferenced.
    result.Add("total_amount", AmountToUniv(*NONFATAL_CHECK(stats.total_amount)));
    return result;
}

// Describes the result for the help text. Keys and nesting have to follow StatsToJSON,
// DescribeBlockAmounts and the additions in SummarizeUtxoSet. Entries are marked optional when
// they depend on the hash kind or on the source of the statistics.
std::vector<RPCResult> DescribeStats()
{
    // Shortens the amounts that are present whenever their enclosing object is. It has no
    // parameter for the optional flag, which is why total_unspendable_amount is written out in
    // full.
    const auto amount = [](const char* key, const char* description) {
        return RPCResult{Result::AMOUNT, key, description};
    };
    return {
        {Result::NUM, "height", "The block height (index) of the returned statistics"},
        {Result::STR_HEX, "bestblock", "The hash of the block at which these statistics are calculated"},
        {Result::NUM, "txouts", "The number of unspent transaction outputs"},
        {Result::NUM, "bogosize", "Database-independent, meaningless metric indicating the UTXO set size"},
        {Result::STR_HEX, "hash_serialized_3", /*is_optional=*/true,
         "The serialized hash (only present if 'hash_serialized_3' hash_type is chosen)"},
        {Result::STR_HEX, "muhash", /*is_optional=*/true,
         "The serialized hash (only present if 'muhash' hash_type is chosen)"},
        {Result::NUM, "transactions", /*is_optional=*/true,
         "The number of transactions with unspent outputs (not available when coinstatsindex is used)"},
        {Result::NUM, "disk_size", /*is_optional=*/true,
         "The estimated size of the chainstate on disk (not available when coinstatsindex is used)"},
        amount("total_amount", "The total amount of coins in the UTXO set"),
        {Result::AMOUNT, "total_unspendable_amount", /*is_optional=*/true,
         "The total amount of coins permanently excluded from the UTXO set (only available if "
         "coinstatsindex is used)"},
        {Result::OBJ,
         "block_info",
         /*is_optional=*/true,
         "Info on amounts in the block at this block height (only available if coinstatsindex is used)",
         {
             amount("prevout_spent", "Total amount of all prevouts spent in this block"),
             amount("coinbase", "Coinbase subsidy amount of this block"),
             amount("new_outputs_ex_coinbase", "Total amount of new outputs created by this block"),
             amount("unspendable", "Total amount of unspendable outputs created in this block"),
             {Result::OBJ,
              "unspendables",
              "Detailed view of the unspendable categories",
              {
                  amount("genesis_block", "The unspendable amount of the Genesis block subsidy"),
                  amount("bip30", "Transactions overridden by duplicates (no longer possible with BIP30)"),
                  amount("scripts", "Amounts sent to scripts that are unspendable (for example OP_RETURN "
                                    "outputs)"),
                  amount("unclaimed_rewards", "Fee rewards that miners did not claim in their coinbase "
                                              "transaction"),
              }},
         }},
    };
}

// None for an output that is unknown or spent. With cs_main held.
std::optional<UnspentCoin> FindCoin(const COutPoint& outpoint, CCoinsViewCache& coins_tip,
                                    const CTxMemPool* mempool)
{
    // A null mempool means that only the chain tip's coins count, so an output spent by a mempool
    // transaction is still found.
    if (!mempool) return coins_tip.LookupCoin(outpoint);
    // Taken after cs_main, and held over both the spent check and the lookup so that the mempool
    // cannot change between them.
    const UniqueLock lock{mempool->cs_mempool};
    // Has to come before the lookup: the chain tip still holds a coin whose spending transaction
    // is only in the mempool.
    if (mempool->IsOutpointSpent(outpoint)) return std::nullopt;
    // The combined view is a temporary that lives just for this lookup; the coin is returned by
    // value.
    return CCoinsViewMemPool{&coins_tip, *mempool}.LookupCoin(outpoint);
}

// Expects best_block to be the tip that the coin was looked up against, otherwise the
// confirmations do not fit the coin.
UniValue CoinToJSON(const UnspentCoin& coin, const CBlockIndex& best_block)
{
    UniValue script = UniValue::Object();
    ScriptPubKeyToJson(coin.out.scriptPubKey, script, /*include_hex=*/true, /*include_address=*/true);

    UniValue result = UniValue::Object();
    result.Add("bestblock", best_block.GetBlockHash().GetHex());
    // Coins created in the mempool carry a marker instead of a block height, so no difference may
    // be computed from it; they report 0 confirmations.
    const bool confirmed = coin.nHeight != MEMPOOL_COIN_HEIGHT;
    // The coin's own block counts as one: created at height 100, it has 1 confirmation with the
    // tip at 100 and 6 with the tip at 105. The cast keeps the subtraction signed.
    result.Add("confirmations", confirmed ? best_block.nHeight - static_cast<int>(coin.nHeight) + 1 : 0);
    result.Add("value", AmountToUniv(coin.out.nValue));
    result.Add("scriptPubKey", std::move(script));
    result.Add("coinbase", coin.IsFromCoinbase());
    return result;
}

// Handler of gettxoutsetinfo. The order matters: arguments first, then the flush, then the choice
// of block, then the choice of source, which depends on all of them.
UniValue SummarizeUtxoSet(const RPCCall& call)
{
    const UtxoSetHashKind kind = ParseUtxoHashKind(call.ArgOrDefault<std::string>("hash_type"));
    const bool use_index = call.ArgOrDefault<bool>("use_index");
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    ChainstateManager& chainman = RequireChainman(node);
    Chainstate& chainstate = chainman.GetActiveChainstate();
    // The scan reads the database view, so coins that are still only in memory must be written out
    // first.
    FlushCoins(chainstate);
    // Both are set in the locked block below and used after it, so that cs_main is not held by
    // this function during a long scan.
    const CCoinsViewDB* coins;
    const CBlockIndex* target;
    {
        const UniqueLock lock{cs_main};
        coins = &chainstate.CoinsDB();
        // The default is the database's own best block, not the tip in memory, so it belongs to
        // the coins that a scan would read. A hash missing from the block tree fails the check.
        target = NONFATAL_CHECK(chainman.m_tree.Find(coins->GetBestBlock()));
    }
    const UniValue& hash_or_height = call["hash_or_height"];
    // Null means that the argument was left out. ReadStatsTarget throws unless the index exists,
    // is wanted and supports the kind, so after an explicit block from_index is true, and a scan
    // of the current coins is never passed off as an older block.
    if (!hash_or_height.IsNull()) {
        target = &ReadStatsTarget(hash_or_height, kind, use_index, chainman);
    }
    // The index does not serve the serialized hash. The defaults, hash_serialized_3 with use_index
    // true, therefore lead to a scan, while muhash uses the index if there is one. A missing index
    // is no error here, just a scan.
    const bool from_index = use_index && g_coin_statistics_index && kind != UtxoSetHashKind::SERIALIZED;
    if (from_index) RequireIndexedBlock(*g_coin_statistics_index, *target);

    const CoinStatsRecord stats = GetUTXOStats(kind, from_index, *target, *coins, node);
    UniValue result = StatsToJSON(stats, kind);
    // A scan yields no running sums to compare with a parent, so its answer is complete at this
    // point.
    if (!stats.from_index) return result;
    result.Add("total_unspendable_amount", AmountToUniv(stats.total_unspendable_amount));
    // The parent lies one below the target, so the height check made for the target covers it too.
    // The genesis block has no parent; a blank record takes its place in the subtraction.
    const CoinStatsRecord parent =
        target->pprev ? GetUTXOStats(kind, from_index, *target->pprev, *coins, node) : CoinStatsRecord{0, {}};
    result.Add("block_info", DescribeBlockAmounts(stats, parent));
    return result;
}

} // namespace

// Bundles the arguments, result description, examples and handler. The argument names and defaults
// declared here are the ones that SummarizeUtxoSet reads through the call.
RPCHelpMan gettxoutsetinfo()
{
    const char* const method = "gettxoutsetinfo";
    // Single quotes on the outside for the shell, double quotes inside for the JSON string.
    const std::string hash = "'\"00000000c937983704a73af28acdec37b049d214adbda81d7e2a3dd146f6ed09\"'";
    // Drops the first and last character, the shell's single quotes, because the curl examples put
    // the value inside a JSON array. A text of 6 characters keeps the 4 from index 1 on.
    const std::string quoted_hash = hash.substr(1, hash.size() - 2);
    // The hash_or_height argument is declared numeric but skips the type check, because a block
    // hash arrives as a string.
    return {
        method,
        "\nReturns statistics about the unspent transaction output set.\n"
        "Note this call may take some time if you are not using coinstatsindex.\n",
        {
            {"hash_type", RPCArg::Type::STR, RPCArg::Default{"hash_serialized_3"},
             "Which UTXO set hash should be calculated. Options: 'hash_serialized_3' (the legacy algorithm), "
             "'muhash', 'none'."},
            {"hash_or_height", RPCArg::Type::NUM, RPCArg::DefaultText{"the current best block"},
             "The block hash or height of the target height (only available with coinstatsindex).",
             RPCArgSettings{.no_type_check = true, .type_words = {"", "string or numeric"}}},
            {"use_index", RPCArg::Type::BOOL, RPCArg::Default{true}, "Use coinstatsindex, if available."},
        },
        ObjectResult(DescribeStats()),
        RPCExampleText{FormatCliExample(method, "") + FormatCliExample(method, R"("none")") +
                       FormatCliExample(method, R"("none" 1000)") +
                       FormatCliExample(method, R"("none" )" + hash) +
                       FormatCliExample("-named gettxoutsetinfo", "hash_type='muhash' use_index='false'") +
                       FormatRpcCurlExample(method, "") + FormatRpcCurlExample(method, R"("none")") +
                       FormatRpcCurlExample(method, R"("none", 1000)") +
                       FormatRpcCurlExample(method, R"("none", )" + quoted_hash)},
        SummarizeUtxoSet,
    };
}

// Looks up one output; the handler is the lambda at the end. A missing or spent output is a normal
// null result and not an error.
RPCHelpMan gettxout()
{
    return {
        "gettxout",
        "\nReturns details about an unspent transaction output.\n",
        {
            {"txid", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The transaction id"},
            {"n", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "vout number"},
            {"include_mempool", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Whether to include the mempool. Note that an unspent output that is spent in the mempool won't "
             "appear."},
        },
        {
            RPCResult{"If the UTXO was not found", Result::NULL_VALUE, "", ""},
            RPCResult{"Otherwise",
                      Result::OBJ,
                      "",
                      "",
                      {
                          {Result::STR_HEX, "bestblock", "The hash of the block at the tip of the chain"},
                          {Result::NUM, "confirmations", "The number of confirmations"},
                          {Result::AMOUNT, "value", std::string{"The transaction value in "} + COIN_NAME},
                          {Result::OBJ, "scriptPubKey", "", ScriptPubKeyToJSON()},
                          {Result::BOOL, "coinbase", "Coinbase or not"},
                      }},
        },
        RPCExampleText{"\nGet unspent transactions\n" + FormatCliExample("listunspent", "") +
                       "\nView the details\n" + FormatCliExample("gettxout", "\"txid\" 1") +
                       "\nAs a JSON-RPC call\n" + FormatRpcCurlExample("gettxout", "\"txid\", 1")},
        [](const RPCCall& call) -> UniValue {
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            ChainstateManager& chainman = RequireChainman(node);
            // Held until the JSON is built, as FindCoin requires. It also keeps the coin and the
            // best block used for its confirmations in the same chain state.
            const UniqueLock lock{cs_main};
            const COutPoint outpoint{ParseHashValue(call["txid"], "txid"), call.ArgOrDefault<uint32_t>("n")};
            CCoinsViewCache& coins_tip = chainman.GetActiveChainstate().CoinsTip();
            // A mempool is demanded only if the caller wants it included; otherwise the null
            // pointer tells FindCoin to leave it out.
            const CTxMemPool* const mempool =
                call.ArgOrDefault<bool>("include_mempool") ? &RequireMemPool(node) : nullptr;
            const std::optional<UnspentCoin> coin = FindCoin(outpoint, coins_tip, mempool);
            // An empty UniValue is JSON null, the first of the two documented results.
            if (!coin) return {};
            return CoinToJSON(*coin, RequireBlockIndex(chainman, coins_tip.GetBestBlock()));
        },
    };
}
