/*
 * Finds the blocks that touch given scripts by means of compact block filters, and hands out the
 * filter of a single block. A scan fixes a height range, expands descriptors to scripts and
 * matches filters in chunks; on request a hit is confirmed against the block and its undo data,
 * because a filter can match by chance. The global slot handles the start, status and abort
 * actions, and progress is kept in atomics that a status call can read during the scan. The code
 * here holds cs_main for block index lookups, not while it reads filters or blocks.
 */
#include "chain/active_chain.h"
#include "filters/block_filter.h"
#include "index/block_filter_registry.h"
#include "kernel/cs_main.h"
#include "node/node_context.h"
#include "rpc/block_descriptions.h"
#include "rpc/block_json.h"
#include "rpc/blockchain.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "rpc/scan_slot.h"
#include "script/signing/provider.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <string>
#include <vector>

using Result = RPCResult::Type;

namespace {

// Global because status and abort arrive as separate requests, which have no access to the running
// FilterScan.
ScanSlot g_filter_scan;
// The start height until the first chunk is done, then the end of the latest finished chunk. Run
// writes it and ReportFilterScan reads it.
std::atomic<int> g_filter_scan_height{0};

// A scan can be aborted between chunks, and a missing filter costs the rest of its chunk.
constexpr int FILTERS_PER_CHUNK = 100;

// Tells two failures apart: a name that is no filter type is the caller's mistake, while a known
// type without an index depends on how the node is set up.
const BlockFilterIndex& RequireFilterIndex(const std::string& type_name)
{
    const std::optional<BlockFilterType> type = FilterTypeFromName(type_name);
    if (!type) throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Unknown filtertype");
    if (const BlockFilterIndex* const index = FindBlockFilterIndex(*type)) return *index;
    throw JSONRPCErrorObject(RPC_MISC_ERROR, "Index is not enabled for filtertype " + type_name);
}

// Collects the raw bytes of the scripts, the form in which filters are matched. A script that
// comes from several descriptors is in the set once.
FilterElementSet ExpandScanObjects(const UniValue& scan_objects, const RPCServer& server)
{
    FilterElementSet needles;
    for (const UniValue& scan_object : scan_objects.get_array()) {
        // The expansion needs a place for keys, but the scan has no use for them, so the provider
        // is dropped with its descriptor.
        FlatSigningProvider provider;
        // A ranged descriptor can stand for a great many scripts, so the expansion also gets a way
        // to notice an abort.
        for (const CScript& script :
             EvalDescriptorStringOrObjectValue(scan_object, provider, server, /*expand_private=*/false,
                                               [] { return g_filter_scan.IsAborted(); })) {
            needles.emplace(script.begin(), script.end());
        }
    }
    return needles;
}

bool Touches(const CScript& script, const FilterElementSet& needles)
{
    return needles.contains({script.begin(), script.end()});
}

// Whether the block really pays to or spends from one of the scripts.
bool BlockTouchesScripts(const node::BlockManager& blockman, const CBlockIndex& entry,
                         const FilterElementSet& needles)
{
    // Both are needed: an output carries its script in the block, but an input just names the
    // output it spends, whose script is in the undo data.
    const CBlock block = ReadBlockForRPC(blockman, entry);
    const CBlockUndo undo = ReadUndoForRPC(blockman, entry);
    const auto pays = [&](const TransactionRef& tx) {
        return std::any_of(tx->vout.begin(), tx->vout.end(),
                           [&](const CTxOut& output) { return Touches(output.scriptPubKey, needles); });
    };
    const auto spends = [&](const CTxUndo& tx) {
        return std::any_of(tx.spent_coins.begin(), tx.spent_coins.end(),
                           [&](const UnspentCoin& coin) { return Touches(coin.out.scriptPubKey, needles); });
    };
    // The spent coins are searched just when no output matched.
    return std::any_of(block.vtx.begin(), block.vtx.end(), pays) ||
           std::any_of(undo.transactions.begin(), undo.transactions.end(), spends);
}

// Both ends belong to the scan. ReadHeightRange makes sure that neither is null and that the start
// is not above the stop.
struct HeightRange {
    const CBlockIndex* start;
    const CBlockIndex* stop;
};

// Null heights stand for the ends of the active chain. Takes cs_main.
HeightRange ReadHeightRange(const UniValue& start_height, const UniValue& stop_height,
                            const ChainstateManager& chainman)
{
    // Both ends are read under one lock, so they come from the same state of the chain.
    const UniqueLock lock{cs_main};
    const CBlockIndexChain& chain = chainman.ActiveChain();
    HeightRange range{chain.Genesis(), chain.Tip()};
    if (!start_height.IsNull()) {
        range.start = chain[start_height.get_int<int>()];
        if (!range.start) throw JSONRPCErrorObject(RPC_MISC_ERROR, "Invalid start_height");
    }
    if (!stop_height.IsNull()) {
        range.stop = chain[stop_height.get_int<int>()];
        // Equal heights are accepted and scan one block, while 150 to 100 is refused. An omitted
        // stop needs no such test, as the tip cannot lie below a start found in the same chain.
        if (!range.stop || range.stop->nHeight < range.start->nHeight) {
            throw JSONRPCErrorObject(RPC_MISC_ERROR, "Invalid stop_height");
        }
    }
    // The defaults are null just for a chain without blocks, and Run reads through both pointers.
    NONFATAL_CHECK(range.start);
    NONFATAL_CHECK(range.stop);
    return range;
}

// One run of a scan over filters.
class FilterScan
{
public:
    // Keeps references to the index and the node, which must outlive the object, and owns the set
    // of scripts.
    FilterScan(const BlockFilterIndex& index, const node::NodeContext& node, FilterElementSet needles,
               bool confirm_matches)
        : m_index{index}, m_node{node}, m_needles{std::move(needles)}, m_confirm_matches{confirm_matches}
    {
    }

    // Returns what was found even after an abort or a gap in the index; "completed" tells the
    // caller whether the whole range was covered. The list of blocks is moved into the result, so
    // an object is good for one run.
    UniValue Run(const HeightRange& range)
    {
        const int start_height = range.start->nHeight;
        const int total = range.stop->nHeight - start_height;
        g_filter_scan_height = start_height;
        // Keeps this value if the scan stops before its first chunk, so that "to_height" has
        // something to report.
        const CBlockIndex* last_scanned = range.start;
        bool completed = true;
        for (int next_height = start_height; next_height <= range.stop->nHeight;) {
            // Gives a stopping server the chance to end the scan between chunks. An abort by the
            // user is handled separately below, and still returns a result.
            m_node.rpc_interruption_point();
            const CBlockIndex* const chunk_end =
                g_filter_scan.IsAborted() ? nullptr : FindChunkEnd(next_height, *range.stop);
            // An abort and a chain that has become too short end the scan alike, with the blocks
            // found so far.
            if (!chunk_end) {
                completed = false;
                break;
            }
            // A chunk with missing filters does not end the scan: later chunks are still searched
            // and "to_height" moves on, but "completed" stays false.
            if (!ScanChunk(next_height, *chunk_end)) completed = false;
            last_scanned = chunk_end;
            next_height = chunk_end->nHeight + 1;
            // Goes by the end of the chunk: from height 0 to 399, the first chunk ends at 99 and
            // gives 100.0 / 399 * 99, cut to 24. A range of one block has a total of 0, which
            // cannot be divided by, hence the fixed 100.
            g_filter_scan.m_percent =
                total > 0 ? static_cast<int>(100.0 / total * (chunk_end->nHeight - start_height)) : 100;
            g_filter_scan_height = chunk_end->nHeight;
        }
        UniValue result = UniValue::Object();
        result.Add("from_height", start_height);
        result.Add("to_height", last_scanned->nHeight);
        result.Add("relevant_blocks", std::move(m_relevant_blocks));
        result.Add("completed", completed);
        return result;
    }

private:
    // Null when the chain has become too short meanwhile.
    const CBlockIndex* FindChunkEnd(int start_height, const CBlockIndex& stop) const
    {
        // Less one because the start counts too: a chunk that starts at 0 ends at 99, and the next
        // one starts at 100.
        const int end_height = start_height + FILTERS_PER_CHUNK - 1;
        // The last chunk ends at the entry chosen when the scan began, whatever is left of the
        // hundred.
        if (end_height >= stop.nHeight) return &stop;
        // Looked up afresh for the chunk, because the active chain can change while the scan runs.
        const UniqueLock lock{cs_main};
        return m_node.chainman->ActiveChain()[end_height];
    }

    // False when the index does not have all the filters.
    bool ScanChunk(int start_height, const CBlockIndex& end)
    {
        const std::optional<std::vector<BlockFilter>> filters = m_index.FindFilterRange(start_height, end);
        if (!filters) return false;
        for (const BlockFilter& filter : *filters) {
            // A filter without a match rules its block out for good. The costly confirmation
            // therefore runs just for hits.
            if (!filter.CodedSet().MatchAny(m_needles)) continue;
            if (m_confirm_matches && !IsTrueMatch(filter.BlockHash())) continue;
            m_relevant_blocks.Append(filter.BlockHash().GetHex());
        }
        return true;
    }

    // Gets from the block hash in the filter to the entry, and from there to the data on disk. The
    // inner scope limits the lock to the lookup, so that reading the block does not hold up the
    // rest of the node.
    bool IsTrueMatch(const uint256& block_hash) const
    {
        const node::BlockManager& blockman = m_node.chainman->m_blockman;
        const CBlockIndex* block;
        {
            const UniqueLock lock{cs_main};
            // The index made its filter from a block that the node knew, so a missing entry is an
            // internal error and no reason to drop the match.
            block = NONFATAL_CHECK(blockman.m_tree.Find(block_hash));
        }
        return BlockTouchesScripts(blockman, *block, m_needles);
    }

    const BlockFilterIndex& m_index;
    const node::NodeContext& m_node;
    // Used for matching the filters and again for confirming a hit.
    const FilterElementSet m_needles;
    const bool m_confirm_matches;
    UniValue m_relevant_blocks{UniValue::Array()};
};

// The filter type, the option and the heights are checked before the descriptors are expanded, so
// a simple mistake in them fails early.
UniValue ScanFilters(const RPCCall& call)
{
    const BlockFilterIndex& index = RequireFilterIndex(call.ArgOrDefault<std::string>("filtertype"));
    // Left out, the option reads as null, which counts as false.
    const UniValue& confirm_matches = call["options"]["filter_false_positives"];
    const bool confirm = !confirm_matches.IsNull() && confirm_matches.get_bool();
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    const HeightRange range =
        ReadHeightRange(call["start_height"], call["stop_height"], RequireChainman(node));
    // The index hears of a new block after the chain.
    index.BlockUntilSyncedToCurrentChain();
    return FilterScan{index, node, ExpandScanObjects(call["scanobjects"], *node.rpc_server), confirm}.Run(
        range);
}

// Loads two atomics one after the other without a lock, so it does not hold up the scan. The pair
// is meant as a rough indication, since a chunk may end between the loads.
UniValue ReportFilterScan()
{
    UniValue report = UniValue::Object();
    report.Add("progress", g_filter_scan.m_percent.load());
    report.Add("current_height", g_filter_scan_height.load());
    return report;
}

// The first and last results come from shared helpers. The two between them repeat the field names
// that FilterScan::Run and ReportFilterScan write, and have to change with them.
std::vector<RPCResult> DescribeScanResults()
{
    return {
        ScanIdleResult(),
        {"When action=='start'; only returns after scan completes",
         Result::OBJ,
         "",
         "",
         {
             {Result::NUM, "from_height", "The height we started the scan from"},
             {Result::NUM, "to_height", "The height we ended the scan at"},
             {Result::ARR,
              "relevant_blocks",
              "Blocks that may have matched a scanobject.",
              {{Result::STR_HEX, "blockhash", "A relevant blockhash"}}},
             {Result::BOOL, "completed",
              "true if the scan was not aborted and the index had all the filters"},
         }},
        {"when action=='status' and a scan is currently in progress",
         Result::OBJ,
         "",
         "",
         {
             {Result::NUM, "progress", "Approximate percent complete"},
             {Result::NUM, "current_height", "Height of the block currently being scanned"},
         }},
        ScanAbortResult(),
    };
}

// Why a filter is missing.
UniValue DescribeMissingFilter(bool was_connected, bool index_ready)
{
    const std::string problem = "Filter not found.";
    // Tested first because a block that was not connected lacks a filter however far the index has
    // come. For a connected block the state of the index decides: one that has caught up ought to
    // have the filter, one still at work may just need time.
    if (!was_connected) {
        return JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                  problem + " Block was not connected to active chain.");
    }
    if (index_ready) {
        return JSONRPCErrorObject(RPC_INTERNAL_ERROR,
                                  problem + " This error is unexpected and indicates index corruption.");
    }
    return JSONRPCErrorObject(RPC_MISC_ERROR,
                              problem + " Block filters are still in the process of being indexed.");
}

} // namespace

RPCHelpMan scanblocks()
{
    const char* const method = "scanblocks";
    const std::string descriptors = "[\"addr(2ND8PB9RrfCaAcjfjP1Y6nAgFd9zWHYX4DN)\"]";
    return {
        method,
        "\nReturn relevant blockhashes for given descriptors (requires blockfilterindex).\n"
        "This call may take several minutes. Make sure to use no RPC timeout (quorvane-cli "
        "-rpcclienttimeout=0)",
        {
            ScanActionArgument(),
            ScanObjectsArgument(),
            {"start_height", RPCArg::Type::NUM, RPCArg::Default{0}, "Height to start to scan from"},
            {"stop_height", RPCArg::Type::NUM, RPCArg::DefaultText{"chain tip"}, "Height to stop to scan"},
            {"filtertype", RPCArg::Type::STR, RPCArg::Default{FilterTypeName(BlockFilterType::BASIC)},
             "The type name of the filter"},
            {"options",
             RPCArg::Type::OBJ_NAMED_PARAMS,
             RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "",
             {
                 {"filter_false_positives", RPCArg::Type::BOOL, RPCArg::Default{false},
                  "Filter false positives (slower and may fail on pruned nodes). Otherwise they may occur at "
                  "a rate of 1/M"},
             }},
        },
        DescribeScanResults(),
        RPCExampleText{FormatCliExample(method, "start '" + descriptors + "' 300000") +
                       FormatCliExample(method, "start '" + descriptors + "' 100 150 basic") +
                       FormatCliExample(method, "status") +
                       FormatRpcCurlExample(method, "\"start\", " + descriptors + ", 300000") +
                       FormatRpcCurlExample(method, "\"start\", " + descriptors + ", 100, 150, \"basic\"") +
                       FormatRpcCurlExample(method, "\"status\"")},
        [](const RPCCall& call) -> UniValue {
            // The slot receives the scan and the report as functions, so a status or abort call
            // does not touch the arguments that a scan needs.
            return g_filter_scan.Handle(
                call.ArgOrDefault<std::string>("action"), [&] { return ScanFilters(call); },
                ReportFilterScan);
        },
    };
}

RPCHelpMan getblockfilter()
{
    const std::string hash = "\"00000000c937983704a73af28acdec37b049d214adbda81d7e2a3dd146f6ed09\"";
    return {
        "getblockfilter",
        "\nRetrieve a BIP 157 content filter for a particular block.\n",
        {
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The hash of the block"},
            {"filtertype", RPCArg::Type::STR, RPCArg::Default{FilterTypeName(BlockFilterType::BASIC)},
             "The type name of the filter"},
        },
        ObjectResult({
            {Result::STR_HEX, "filter", "the hex-encoded filter data"},
            {Result::STR_HEX, "header", "the hex-encoded filter header"},
        }),
        RPCExampleText{FormatCliExample("getblockfilter", hash + " \"basic\"") +
                       FormatRpcCurlExample("getblockfilter", hash + ", \"basic\"")},
        [](const RPCCall& call) -> UniValue {
            const uint256 hash = ParseHashValue(call["blockhash"], "blockhash");
            const BlockFilterIndex& index = RequireFilterIndex(call.ArgOrDefault<std::string>("filtertype"));
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const CBlockIndex* block;
            bool was_connected;
            {
                const UniqueLock lock{cs_main};
                block = &RequireBlockIndex(chainman, hash);
                // A block gets this level when it is connected, and keeps it if a reorganisation
                // later leaves it on a stale branch. Such a block can still have a filter, so
                // being in the active chain now would be the wrong test.
                was_connected = block->IsValid(BLOCK_VALID_SCRIPTS);
            }
            // Waits without cs_main, and before the lookups, so that a recent block is not
            // reported as missing too soon. The answer is kept because it decides which error fits
            // if the filter is absent.
            const bool index_ready = index.BlockUntilSyncedToCurrentChain();
            const std::optional<BlockFilter> filter = index.FindFilter(*block);
            const std::optional<uint256> header = index.FindFilterHeader(*block);
            // The result needs both parts, so a filter without its header counts as missing too.
            if (!filter || !header) throw DescribeMissingFilter(was_connected, index_ready);

            UniValue result = UniValue::Object();
            result.Add("filter", BytesToHex(filter->EncodedBytes()));
            result.Add("header", header->GetHex());
            return result;
        },
    };
}
