/*
 * Reports chain, mempool and deployment state and serves block filters and their headers over
 * REST. Chain and deployment information come from running the matching RPC methods on a request
 * built here, while the mempool replies call the JSON builders directly. The filter handlers find
 * the index for the named type, let it catch up with the chain and then look up the blocks;
 * whether it caught up decides how a missing filter is explained. A helper that returns nothing
 * has already answered, so its caller must return without replying again.
 */
#include "chain/block_index.h"
#include "filters/block_filter.h"
#include "index/block_filter_index.h"
#include "index/block_filter_registry.h"
#include "kernel/cs_main.h"
#include "rest/chain_run.h"
#include "rest/endpoints.h"
#include "rest/rest_server.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/method_description.h"
#include "rpc/mempool_methods.h"
#include "serialize/streams.h"
#include "util/hex.h"
#include "util/text.h"
#include "util/uint256.h"
#include "validation/chainstate_manager.h"

#include <exception>
#include <optional>

namespace {

// Both texts start with a space because they are appended to "Filter not found.".
constexpr const char* STILL_INDEXING = " Block filters are still in the process of being indexed.";
constexpr const char* INDEX_CORRUPT = " This error is unexpected and indicates index corruption.";

// Nothing after refusing the request.
std::optional<bool> ReadSwitch(HTTPRequest& request, const char* name, const char* default_text)
{
    std::string text;
    try {
        // Reading the query can throw, and the catch turns that into a 400 reply. The default goes
        // through the same comparisons as the client's text, so callers must pass "true" or
        // "false".
        text = request.QueryParameter(name).value_or(default_text);
    } catch (const std::exception& error) {
        RESTError(request, 400, error.what());
        return std::nullopt;
    }
    // The match is exact: "True" and "1" are refused.
    if (text == "true") return true;
    if (text == "false") return false;
    RESTError(request, 400,
              "The \"" + std::string{name} + "\" query parameter must be either \"true\" or \"false\".");
    return std::nullopt;
}

bool ReplyMempoolContents(HTTPRequest& request, const CTxMemPool& mempool)
{
    const std::optional<bool> verbose = ReadSwitch(request, "verbose", "true");
    if (!verbose) return false;
    const std::optional<bool> sequence = ReadSwitch(request, "mempool_sequence", "false");
    if (!sequence) return false;
    // Since verbose defaults to true, a request with just mempool_sequence=true is refused; the
    // client must send verbose=false as well.
    if (*verbose && *sequence) {
        return RESTError(
            request, 400,
            "Verbose results cannot contain mempool sequence values. (hint: set \"verbose=false\")");
    }
    return RESTReplyJson(request, MempoolToJSON(mempool, *verbose, *sequence));
}

JSONRPCRequest MethodRequest(const std::any& context)
{
    JSONRPCRequest request;
    request.context = context;
    // Must be an array even when there are no parameters, because the deployment handler appends
    // the block hash to it.
    request.params = UniValue::Array();
    return request;
}

// Null after refusing the request.
const BlockFilterIndex* FindFilterIndex(HTTPRequest& request, const std::string& type_name)
{
    // An unknown name and a known type whose index is not running are told apart, so the client
    // can see whether to change the request or the node's settings.
    const std::optional<BlockFilterType> type = FilterTypeFromName(type_name);
    if (!type) {
        RESTError(request, 400, "Unknown filtertype " + type_name);
        return nullptr;
    }
    const BlockFilterIndex* const index = FindBlockFilterIndex(*type);
    // The null index falls through to the return, which tells the caller that the request has been
    // refused.
    if (!index) RESTError(request, 400, "Index is not enabled for filtertype " + type_name);
    return index;
}

// Nothing after refusing the request.
std::optional<std::vector<uint256>> ReadFilterHeaders(HTTPRequest& request, const BlockFilterIndex& index,
                                                      const std::vector<const CBlockIndex*>& blocks)
{
    // Asked before the lookups. If it were asked afterwards, the index could catch up in between,
    // and a header missing through mere delay would be reported as corruption.
    const bool is_ready = index.BlockUntilSyncedToCurrentChain();
    std::vector<uint256> headers;
    headers.reserve(blocks.size());
    for (const CBlockIndex* block : blocks) {
        const std::optional<uint256> header = index.FindFilterHeader(*block);
        if (!header) {
            RESTError(request, 404,
                      std::string{"Filter not found."} + (is_ready ? INDEX_CORRUPT : STILL_INDEXING));
            // The whole run is given up, because clients match headers to blocks by position and a
            // gap would shift the later ones.
            return std::nullopt;
        }
        headers.push_back(*header);
    }
    return headers;
}

} // namespace

bool RESTHandleChainInfo(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    // Path text ahead of the format suffix has no effect on this reply.
    std::string ignored;
    if (ParseRESTDataFormat(ignored, remainder) != RESTDataFormat::Json) return RESTJsonOnly(request);
    return RESTReplyJson(request, getblockchaininfo().HandleRequest(MethodRequest(context)));
}

bool RESTHandleMempool(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    std::string param;
    const RESTDataFormat format = ParseRESTDataFormat(param, remainder);
    // The name is checked before the mempool and the format, so a wrong name gets the URI message
    // whatever its suffix.
    if (param != "contents" && param != "info") {
        return RESTError(request, 400, "Invalid URI format. Expected /rest/mempool/<info|contents>.json");
    }
    const CTxMemPool* const mempool = GetMempool(context, request);
    if (!mempool) return false;
    if (format != RESTDataFormat::Json) return RESTJsonOnly(request);
    if (param == "contents") return ReplyMempoolContents(request, *mempool);
    return RESTReplyJson(request, MempoolInfoToJSON(*mempool));
}

bool RESTHandleDeploymentInfo(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    std::string hash_text;
    if (ParseRESTDataFormat(hash_text, remainder) != RESTDataFormat::Json) return RESTJsonOnly(request);
    JSONRPCRequest method_request = MethodRequest(context);
    // Without a hash the method runs with no arguments and chooses the block itself.
    if (!hash_text.empty()) {
        const std::optional<uint256> hash = ParseUint256Hex(hash_text);
        if (!hash) return RESTError(request, 400, "Invalid hash: " + hash_text);
        ChainstateManager* const chainman = GetChainman(context, request);
        if (!chainman) return false;
        // Looking the block up first gives an unknown hash a plain 400 reply before the RPC method
        // runs. cs_main is released again before that method is called.
        const bool is_known = [&] {
            const UniqueLock lock{cs_main};
            return chainman->m_tree.Find(*hash) != nullptr;
        }();
        if (!is_known) return RESTError(request, 400, "Block not found");
        // The parameter is the text as the client sent it; the parsed hash served for the check
        // alone.
        method_request.params.Append(hash_text);
    }
    return RESTReplyJson(request, getdeploymentinfo().HandleRequest(method_request));
}

bool RESTHandleBlockFilter(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    std::string param;
    const RESTDataFormat format = ParseRESTDataFormat(param, remainder);
    const std::vector<std::string> path = SplitText(param, '/');
    if (path.size() != 2) {
        return RESTError(request, 400,
                         "Invalid URI format. Expected /rest/blockfilter/<filtertype>/<blockhash>");
    }
    const std::optional<uint256> hash = ParseUint256Hex(path[1]);
    if (!hash) return RESTError(request, 400, "Invalid hash: " + path[1]);
    const BlockFilterIndex* const index = FindFilterIndex(request, path[0]);
    if (!index) return false;
    ChainstateManager* const chainman = GetChainman(context, request);
    if (!chainman) return false;
    // A second result of the lambda below, read under the same hold of cs_main as the entry.
    bool was_connected = false;
    const CBlockIndex* const block = [&] {
        const UniqueLock lock{cs_main};
        const CBlockIndex* const entry = chainman->m_tree.Find(*hash);
        // This validity level is reached when a block's scripts have been checked on connecting
        // it, so a block later reorganised out of the chain still counts as connected.
        was_connected = entry && entry->IsValid(BLOCK_VALID_SCRIPTS);
        return entry;
    }();
    if (!block) return RESTError(request, 404, path[1] + " not found");

    // Called after cs_main has been released, since waiting for the index while holding it could
    // block the work being waited for. As with the headers, it must precede the lookup.
    const bool is_ready = index->BlockUntilSyncedToCurrentChain();
    const std::optional<BlockFilter> filter = index->FindFilter(*block);
    if (!filter) {
        // The connection test comes first: a block that was never connected has no filter even in
        // an index that is up to date, and would otherwise be reported as corruption.
        const char* const reason = !was_connected ? " Block was not connected to active chain."
                                   : is_ready     ? INDEX_CORRUPT
                                                  : STILL_INDEXING;
        return RESTError(request, 404, std::string{"Filter not found."} + reason);
    }

    switch (format) {
    case RESTDataFormat::Binary:
    case RESTDataFormat::Hex: {
        std::vector<unsigned char> bytes;
        // Binary and Hex carry the serialized filter object, whereas the JSON reply gives its
        // encoded bytes alone.
        ByteVectorWriter{bytes, 0} << *filter;
        return format == RESTDataFormat::Hex ? RESTReplyHex(request, bytes)
                                             : RESTReplyBinary(request, std::move(bytes));
    }
    case RESTDataFormat::Json: {
        UniValue object = UniValue::Object();
        object.Add("filter", BytesToHex(filter->EncodedBytes()));
        return RESTReplyJson(request, object);
    }
    case RESTDataFormat::Undefined: break;
    }
    return RESTUnknownFormat(request);
}

// "TYPE/HASH" with the count in the query, or "TYPE/COUNT/HASH".
bool RESTHandleBlockFilterHeaders(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    std::string param;
    const RESTDataFormat format = ParseRESTDataFormat(param, remainder);
    // "TYPE/5/HASH" gives three parts with the count in the middle; "TYPE/HASH" gives two, and the
    // count is then read from the query. The type is first and the hash last in both.
    const std::vector<std::string> path = SplitText(param, '/');
    if (path.size() != 2 && path.size() != 3) {
        return RESTError(request, 400,
                         "Invalid URI format. Expected "
                         "/rest/blockfilterheaders/<filtertype>/<blockhash>.<ext>?count=<count>");
    }
    const size_t count = ReadRunLength(request, path.size() == 3 ? &path[1] : nullptr);
    // A zero count means that the request has already been refused.
    if (count == 0) return false;
    const std::optional<uint256> hash = ParseUint256Hex(path.back());
    if (!hash) return RESTError(request, 400, "Invalid hash: " + path.back());
    const BlockFilterIndex* const index = FindFilterIndex(request, path[0]);
    if (!index) return false;
    ChainstateManager* const chainman = GetChainman(context, request);
    if (!chainman) return false;
    // The temporary run lives until the call ends, which is long enough because the headers are
    // returned by value. Its tip is not needed here.
    const auto headers = ReadFilterHeaders(request, *index, CollectChainRun(*chainman, *hash, count).blocks);
    if (!headers) return false;

    switch (format) {
    case RESTDataFormat::Binary:
    case RESTDataFormat::Hex: {
        std::vector<unsigned char> bytes;
        // Headers follow one another with no count, so three of them make 96 bytes and a client
        // divides the length by 32.
        for (const uint256& header : *headers) bytes.insert(bytes.end(), header.begin(), header.end());
        return format == RESTDataFormat::Hex ? RESTReplyHex(request, bytes)
                                             : RESTReplyBinary(request, std::move(bytes));
    }
    case RESTDataFormat::Json: {
        UniValue list = UniValue::Array();
        for (const uint256& header : *headers) list.Append(header.GetHex());
        return RESTReplyJson(request, list);
    }
    case RESTDataFormat::Undefined: break;
    }
    return RESTUnknownFormat(request);
}
