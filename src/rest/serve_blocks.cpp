/*
 * Serves blocks, single transactions, runs of headers and the block hash at a height over REST. A
 * handler splits the format off the path, checks the remaining text, finds the chain objects
 * through the context and replies in the format asked. cs_main is held here for short index
 * lookups and released before block data is read or a reply is sent, so a block may vanish from
 * disk in between and a failed read must still be answered. Helpers that come back empty have
 * already refused the request, and their callers just return false.
 */
#include "chain/active_chain.h"
#include "codec/json_encoding.h"
#include "kernel/cs_main.h"
#include "node/node_context.h"
#include "node/transaction_broadcast.h"
#include "rest/chain_run.h"
#include "rest/endpoints.h"
#include "rest/rest_server.h"
#include "rpc/block_json.h"
#include "serialize/streams.h"
#include "storage/block_manager.h"
#include "storage/stored_block.h"
#include "util/number_parsing.h"
#include "util/text.h"
#include "util/uint256.h"
#include "validation/chainstate_manager.h"

#include <optional>

namespace {

// Where a stored block is, and the tip when it was looked up.
struct BlockLocation {
    // Read under the same hold of cs_main as entry, so the JSON reply relates the block to a tip
    // of the same moment.
    const CBlockIndex* tip;
    const CBlockIndex* entry;
    // Copied out so that the file can be read without cs_main; if the data is gone by then, the
    // read fails and the handler answers 404.
    FlatFilePos position;
};

// Nothing after refusing the request.
std::optional<BlockLocation> LocateBlock(ChainstateManager& chainman, HTTPRequest& request,
                                         const std::string& hash_text, const uint256& hash)
{
    // Points at a string literal, so it stays valid after the locked scope ends and the refusal
    // can be sent without holding cs_main.
    const char* problem;
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* const entry = chainman.m_tree.Find(hash);
        // The & binds tighter than &&, so the flag is tested on a non-null entry. An entry can be
        // in the tree with its header known but no block data stored.
        if (entry && entry->nStatus & BLOCK_HAVE_DATA) {
            return BlockLocation{chainman.ActiveTip(), entry, entry->DataFilePos()};
        }
        // The null test has to come first because the pruning test dereferences entry. A known
        // header whose data was neither stored nor pruned ends up with the last text.
        problem = !entry                                          ? " not found"
                  : chainman.m_blockman.IsBlockDataPruned(*entry) ? " not available (pruned data)"
                                                                  : " not available (not fully downloaded)";
    }
    RESTError(request, 404, hash_text + problem);
    return std::nullopt;
}

// Binary and Hex send the stored bytes without parsing the block, so verbosity affects the JSON
// reply alone.
bool RESTHandleBlock(const std::any& context, HTTPRequest& request, const std::string& remainder,
                     TxVerbosity verbosity)
{
    std::string hash_text;
    const RESTDataFormat format = ParseRESTDataFormat(hash_text, remainder);
    const std::optional<uint256> hash = ParseUint256Hex(hash_text);
    if (!hash) return RESTError(request, 400, "Invalid hash: " + hash_text);
    ChainstateManager* const chainman = GetChainman(context, request);
    if (!chainman) return false;
    const std::optional<BlockLocation> location = LocateBlock(*chainman, request, hash_text, *hash);
    if (!location) return false;

    const node::BlockManager& blockman = chainman->m_blockman;
    // Used when the index promised the data but reading it from disk fails.
    const std::string not_found = hash_text + " not found";
    // JSON needs the opened block together with its index entry and tip, so it is handled apart
    // from the raw bytes. An undefined format takes the raw path and is refused after the read,
    // which means a missing block gives 404 first.
    if (format == RESTDataFormat::Json) {
        const auto block = StoredBlock::Open(blockman, location->position, *hash);
        if (!block) return RESTError(request, 404, not_found);
        return RESTReplyJson(request,
                             BlockContentsToJSON(blockman, block, *location->tip, *location->entry, verbosity,
                                                 chainman->GetConsensus().powTargetLimit));
    }
    std::vector<unsigned char> bytes;
    if (!blockman.ReadRawBlock(bytes, location->position)) return RESTError(request, 404, not_found);
    // Json has returned above and cannot arrive here. Binary may give the buffer away, since
    // nothing reads it afterwards.
    switch (format) {
    case RESTDataFormat::Binary: return RESTReplyBinary(request, std::move(bytes));
    case RESTDataFormat::Hex: return RESTReplyHex(request, bytes);
    case RESTDataFormat::Json:
    case RESTDataFormat::Undefined: break;
    }
    return RESTUnknownFormat(request);
}

// Nothing after refusing the request: the proof of a merged-mined block is on disk only.
std::optional<std::vector<unsigned char>> SerializeHeaders(const node::BlockManager& blockman,
                                                           HTTPRequest& request,
                                                           const std::vector<const CBlockIndex*>& blocks)
{
    // Headers are joined in the order of blocks, with no count or separator between them.
    std::vector<unsigned char> bytes;
    ByteVectorWriter writer{bytes, 0};
    for (const CBlockIndex* block : blocks) {
        const std::optional<CBlockHeader> header = blockman.BuildHeader(*block);
        if (header) {
            writer << *header;
            continue;
        }
        // The lambda confines cs_main to the pruning test; the refusal below is sent after the
        // lock is released.
        const bool is_pruned = [&] {
            const UniqueLock lock{cs_main};
            return blockman.IsBlockDataPruned(*block);
        }();
        RESTError(request, 404,
                  block->GetBlockHash().GetHex() +
                      (is_pruned ? " not available (pruned data)" : " not found"));
        // One header that cannot be built drops those already written, so a client does not get a
        // run with a gap in it.
        return std::nullopt;
    }
    return bytes;
}

} // namespace

bool RESTHandleTx(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    std::string id_text;
    const RESTDataFormat format = ParseRESTDataFormat(id_text, remainder);
    const std::optional<uint256> txid = ParseUint256Hex(id_text);
    if (!txid) return RESTError(request, 400, "Invalid hash: " + id_text);
    const node::NodeContext* const node = GetNodeContext(context, request);
    if (!node) return false;
    const ChainstateManager* const chainman = GetChainman(context, request);
    if (!chainman) return false;

    // Handed to FindTransaction to receive the hash of the containing block. It is rechecked below
    // before the JSON reply uses it.
    uint256 block_hash;
    const TransactionRef tx = node::FindTransaction(/*block=*/nullptr, node->mempool.get(), *txid, block_hash,
                                                    chainman->m_blockman);
    if (!tx) return RESTError(request, 404, id_text + " not found");
    {
        // A block that has left the chain confirms nothing.
        const UniqueLock lock{cs_main};
        // A hash with no entry in the tree, as for a transaction that is in no block, is treated
        // like that of a block off the active chain.
        const CBlockIndex* const block = chainman->m_tree.Find(block_hash);
        if (!block || !chainman->ActiveChain().Contains(*block)) block_hash.SetNull();
    }

    switch (format) {
    case RESTDataFormat::Binary:
    case RESTDataFormat::Hex: {
        std::vector<unsigned char> bytes;
        // WITH_WITNESS makes the serialization include the witness data. Hex and Binary share
        // these bytes and say nothing about the block.
        ByteVectorWriter{bytes, 0} << WithParams(WITH_WITNESS, *tx);
        return format == RESTDataFormat::Hex ? RESTReplyHex(request, bytes)
                                             : RESTReplyBinary(request, std::move(bytes));
    }
    case RESTDataFormat::Json: {
        UniValue object = UniValue::Object();
        TxToUniv(*tx, block_hash, object);
        return RESTReplyJson(request, object);
    }
    case RESTDataFormat::Undefined: break;
    }
    return RESTUnknownFormat(request);
}

// Differs from the handler below in JSON only; both give the same Binary and Hex replies for a
// block.
bool RESTHandleBlockWithTxDetails(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    return RESTHandleBlock(context, request, remainder, TxVerbosity::SHOW_DETAILS_WITH_PREVOUT);
}

bool RESTHandleBlockNoTxDetails(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    return RESTHandleBlock(context, request, remainder, TxVerbosity::SHOW_TXID);
}

// "HASH" with the count in the query, or "COUNT/HASH".
bool RESTHandleHeaders(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    std::string param;
    const RESTDataFormat format = ParseRESTDataFormat(param, remainder);
    // "5/HASH" splits into two parts and the count comes from the first; "HASH" gives one part,
    // and the null pointer below sends the reader to the query instead. The hash is the last part
    // in both cases.
    const std::vector<std::string> path = SplitText(param, '/');
    if (path.size() > 2) {
        return RESTError(request, 400,
                         "Invalid URI format. Expected /rest/headers/<hash>.<ext>?count=<count>");
    }
    const size_t count = ReadRunLength(request, path.size() == 2 ? &path.front() : nullptr);
    // Zero means that ReadRunLength has refused the request, so no second reply may be sent.
    if (count == 0) return false;
    const std::optional<uint256> hash = ParseUint256Hex(path.back());
    if (!hash) return RESTError(request, 400, "Invalid hash: " + path.back());
    ChainstateManager* const chainman = GetChainman(context, request);
    if (!chainman) return false;
    const ChainRun run = CollectChainRun(*chainman, *hash, count);

    switch (format) {
    case RESTDataFormat::Binary:
    case RESTDataFormat::Hex: {
        auto bytes = SerializeHeaders(chainman->m_blockman, request, run.blocks);
        if (!bytes) return false;
        return format == RESTDataFormat::Hex ? RESTReplyHex(request, *bytes)
                                             : RESTReplyBinary(request, std::move(*bytes));
    }
    case RESTDataFormat::Json: {
        UniValue headers = UniValue::Array();
        for (const CBlockIndex* block : run.blocks) {
            // The tip is dereferenced inside the loop only, so an empty run gives an empty array
            // without touching it.
            headers.Append(HeaderIndexToJSON(*run.tip, *block, chainman->GetConsensus().powTargetLimit));
        }
        return RESTReplyJson(request, headers);
    }
    case RESTDataFormat::Undefined: break;
    }
    return RESTUnknownFormat(request);
}

bool RESTHandleBlockHashByHeight(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    std::string height_text;
    const RESTDataFormat format = ParseRESTDataFormat(height_text, remainder);
    int32_t height = -1;
    // Zero is a valid height. Negative numbers are refused here, before they could be used to
    // index the chain.
    if (!ParseDecimalI32(height_text, &height) || height < 0) {
        return RESTError(request, 400, "Invalid height: " + SanitizeText(height_text));
    }
    ChainstateManager* const chainman = GetChainman(context, request);
    if (!chainman) return false;
    // A height above the tip gives null: with the tip at 100, asking for 101 ends in the 404
    // below.
    const CBlockIndex* const block = [&] {
        const UniqueLock lock{cs_main};
        return chainman->ActiveChain()[height];
    }();
    if (!block) return RESTError(request, 404, "Block height out of range");

    const uint256 hash = block->GetBlockHash();
    switch (format) {
    // The raw bytes are in internal order while GetHex prints them reversed, so the Hex text is
    // not a plain dump of the Binary reply.
    case RESTDataFormat::Binary: return RESTReplyBinary(request, {hash.begin(), hash.end()});
    case RESTDataFormat::Hex: return RESTReplyText(request, hash.GetHex() + "\n");
    case RESTDataFormat::Json: {
        UniValue object = UniValue::Object();
        object.Add("blockhash", hash.GetHex());
        return RESTReplyJson(request, object);
    }
    case RESTDataFormat::Undefined: break;
    }
    return RESTUnknownFormat(request);
}
