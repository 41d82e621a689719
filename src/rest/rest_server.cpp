#include "rest/rest_server.h"

#include "node/node_context.h"
#include "rest/endpoints.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/node_access.h"
#include "util/build_info.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/source_path.h"

#include <string_view>

namespace {

struct RESTPathHandler {
    const char* prefix;
    RESTEndpoint* handler;
};

// The first fitting prefix counts.
constexpr RESTPathHandler ENDPOINTS[]{
    {"/rest/tx/", RESTHandleTx},
    {"/rest/block/notxdetails/", RESTHandleBlockNoTxDetails},
    {"/rest/block/", RESTHandleBlockWithTxDetails},
    {"/rest/blockfilter/", RESTHandleBlockFilter},
    {"/rest/blockfilterheaders/", RESTHandleBlockFilterHeaders},
    {"/rest/chaininfo", RESTHandleChainInfo},
    {"/rest/mempool/", RESTHandleMempool},
    {"/rest/headers/", RESTHandleHeaders},
    {"/rest/getutxos", RESTHandleGetUtxos},
    {"/rest/deploymentinfo/", RESTHandleDeploymentInfo},
    {"/rest/deploymentinfo", RESTHandleDeploymentInfo},
    {"/rest/blockhashbyheight/", RESTHandleBlockHashByHeight},
};

struct FormatName {
    RESTDataFormat format;
    std::string_view extension;
};

constexpr FormatName FORMATS[]{
    {RESTDataFormat::Undefined, ""},
    {RESTDataFormat::Binary, "bin"},
    {RESTDataFormat::Hex, "hex"},
    {RESTDataFormat::Json, "json"},
};

bool Reply(HTTPRequest& request, const char* type, auto body)
{
    request.AddReplyHeader("Content-Type", type);
    request.WriteReply(200, std::move(body));
    return true;
}

void ReportMissing(HTTPRequest& request, const char* what, const char* function, int line)
{
    RESTError(request, 500,
              tinyformat::formatString("%s:%d (%s)\nInternal bug detected: %s not found!\n"
                                       "You may report this issue here: %s\n",
                                       SourcePath(), line, function, what, QUORVANE_ISSUE_ADDRESS));
}

// Answers while the node starts.
bool RefuseDuringWarmup(const std::any& context, HTTPRequest& request)
{
    const node::NodeContext* const node = FindNodeContext(context);
    std::string status;
    if (!node || !node->rpc_server->IsWarmingUp(&status)) return false;
    RESTError(request, 503, "Service temporarily unavailable: " + status);
    return true;
}

} // namespace

void StartREST(HTTPServer& server, const std::any& context)
{
    for (const auto& [prefix, handler] : ENDPOINTS) {
        server.RegisterHandler(
            prefix, /*exact=*/false, [context, handler](HTTPRequest* request, const std::string& remainder) {
                return !RefuseDuringWarmup(context, *request) && handler(context, *request, remainder);
            });
    }
}

void StopREST(HTTPServer& server)
{
    for (const auto& [prefix, handler] : ENDPOINTS) server.UnregisterHandler(prefix, /*exact=*/false);
}

RESTDataFormat ParseRESTDataFormat(std::string& param, const std::string& remainder)
{
    param = remainder.substr(0, remainder.rfind('?'));
    const size_t dot = param.rfind('.');
    if (dot == param.npos) return RESTDataFormat::Undefined;
    for (const auto& [format, extension] : FORMATS) {
        if (std::string_view{param}.substr(dot + 1) != extension) continue;
        param.resize(dot);
        return format;
    }
    return RESTDataFormat::Undefined;
}

std::string AvailableRESTFormats()
{
    std::string formats;
    for (const auto& [format, extension] : FORMATS) {
        if (extension.empty()) continue;
        if (!formats.empty()) formats += ", ";
        formats += "." + std::string{extension};
    }
    return formats;
}

node::NodeContext* GetNodeContext(const std::any& context, HTTPRequest& request)
{
    node::NodeContext* const node = FindNodeContext(context);
    if (!node) ReportMissing(request, "Node context", __func__, __LINE__);
    return node;
}

ChainstateManager* GetChainman(const std::any& context, HTTPRequest& request)
{
    const node::NodeContext* const node = FindNodeContext(context);
    if (node && node->chainman) return node->chainman.get();
    ReportMissing(request, "Chainman disabled or instance", __func__, __LINE__);
    return nullptr;
}

CTxMemPool* GetMempool(const std::any& context, HTTPRequest& request)
{
    const node::NodeContext* const node = FindNodeContext(context);
    if (node && node->mempool) return node->mempool.get();
    RESTError(request, 404, "Mempool disabled or instance not found");
    return nullptr;
}

bool RESTError(HTTPRequest& request, int status, const std::string& message)
{
    request.AddReplyHeader("Content-Type", "text/plain");
    request.WriteReply(status, message + "\r\n");
    return false;
}

bool RESTUnknownFormat(HTTPRequest& request)
{
    return RESTError(request, 404, "output format not found (available: " + AvailableRESTFormats() + ")");
}

bool RESTJsonOnly(HTTPRequest& request)
{
    return RESTError(request, 404, "output format not found (available: json)");
}

bool RESTReplyBinary(HTTPRequest& request, std::vector<unsigned char> bytes)
{
    return Reply(request, "application/octet-stream", std::move(bytes));
}

bool RESTReplyText(HTTPRequest& request, std::string text)
{
    return Reply(request, "text/plain", std::move(text));
}

bool RESTReplyHex(HTTPRequest& request, const std::vector<unsigned char>& bytes)
{
    return RESTReplyText(request, BytesToHex(bytes) + "\n");
}

bool RESTReplyJson(HTTPRequest& request, const UniValue& value)
{
    std::string text;
    value.WriteTo(text);
    return Reply(request, "application/json", std::move(text += '\n'));
}
