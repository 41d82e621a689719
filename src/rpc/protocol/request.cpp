#include "rpc/protocol/request.h"

#include <stdexcept>
#include <utility>

namespace {

UniValue InvalidRequest(const char* message) { return JSONRPCErrorObject(RPC_INVALID_REQUEST, message); }

JSONRPCDialect DialectOf(const UniValue& version)
{
    if (version.IsNull()) return JSONRPCDialect::Legacy;
    if (!version.IsString()) throw InvalidRequest("jsonrpc field must be a string");
    if (version.get_str() == "1.0") return JSONRPCDialect::Legacy;
    if (version.get_str() == "2.0") return JSONRPCDialect::V2;
    throw InvalidRequest("JSON-RPC version not supported");
}

} // namespace

void JSONRPCRequest::parse(UniValue request)
{
    if (!request.IsObject()) throw InvalidRequest("Invalid Request object");

    id.reset();
    if (UniValue* given_id = request.Find("id")) id = std::move(*given_id);
    dialect = JSONRPCDialect::Legacy;
    dialect = DialectOf(request["jsonrpc"]);

    const UniValue& given_method = request["method"];
    if (given_method.IsNull()) throw InvalidRequest("Missing method");
    if (!given_method.IsString()) throw InvalidRequest("Method must be a string");
    method = given_method.get_str();

    UniValue* given_params = request.Find("params");
    if (!given_params || given_params->IsNull()) {
        params = UniValue::Array();
    } else if (given_params->IsArray() || given_params->IsObject()) {
        params = std::move(*given_params);
    } else {
        throw InvalidRequest("Params must be an array or object");
    }
}

UniValue JSONRPCErrorObject(int code, std::string message)
{
    UniValue error = UniValue::Object();
    error.Add("code", code);
    error.Add("message", std::move(message));
    return error;
}

UniValue BuildJSONRPCReply(UniValue result, UniValue error, const std::optional<UniValue>& id,
                           JSONRPCDialect dialect)
{
    const bool legacy = dialect == JSONRPCDialect::Legacy;
    UniValue reply = UniValue::Object();
    if (!legacy) reply.Add("jsonrpc", "2.0");
    if (error.IsNull()) {
        reply.Add("result", std::move(result));
        if (legacy) reply.Add("error", UniValue{});
    } else {
        if (legacy) reply.Add("result", UniValue{});
        reply.Add("error", std::move(error));
    }
    if (id) reply.Add("id", *id);
    return reply;
}

UniValue BuildJSONRPCRequestObject(std::string_view method, UniValue params, UniValue id)
{
    UniValue request = UniValue::Object();
    request.Add("method", method);
    request.Add("params", std::move(params));
    request.Add("id", std::move(id));
    request.Add("jsonrpc", "2.0");
    return request;
}

std::vector<UniValue> ProcessJSONRPCBatchReply(UniValue reply)
{
    if (!reply.IsArray()) throw std::runtime_error{"Batch must be an array"};
    std::vector<UniValue> replies(reply.size());
    for (UniValue& member : reply.get_array()) {
        if (!member.IsObject()) throw std::runtime_error{"Batch member must be an object"};
        const int id = member["id"].get_int<int>();
        if (id < 0 || static_cast<size_t>(id) >= replies.size()) {
            throw std::runtime_error{"Batch member id is larger than batch size"};
        }
        replies[id] = std::move(member);
    }
    return replies;
}
