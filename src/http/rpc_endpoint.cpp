/*
 * Answers JSON-RPC calls that come as HTTP POST requests. The endpoint shares one door between the
 * server's authorizer and its two handlers, which own it together. A request passes the check of
 * its method, its password and its JSON, then the user's rights, before the RPC server runs the
 * call. Refusals travel up to Answer as exceptions: ForbiddenCall becomes a bare 403, while a
 * UniValue or a standard exception becomes a JSON error. The endpoint also lends the RPC server
 * timers that fire on the HTTP event thread.
 */
#include "http/rpc_endpoint.h"

#include "http/http_server.h"
#include "http/loop_event.h"
#include "logging/logger.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/protocol/request.h"
#include "util/base64.h"
#include "util/number_parsing.h"
#include "json/univalue.h"

#include <chrono>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace {

constexpr const char* CHALLENGE = "Basic realm=\"jsonrpc\"";
// Slows down whoever guesses passwords.
constexpr std::chrono::milliseconds WRONG_PASSWORD_DELAY{250};
// A batch waits for its last reply. A short one can ask for more than the computer's memory: a full block
// takes 180 MB as JSON.
constexpr size_t MAX_BATCH_REPLY_BYTES = 256 << 20;

// A call of a method that the user may not use.
struct ForbiddenCall {
};

// Returns false so that Answer can refuse in one statement.
bool Challenge(HTTPRequest& request)
{
    request.AddReplyHeader("WWW-Authenticate", CHALLENGE);
    request.WriteReply(401);
    return false;
}

void WriteJson(HTTPRequest& request, int status, std::string text)
{
    text += '\n';
    request.AddReplyHeader("Content-Type", "application/json");
    request.WriteReply(status, std::move(text));
}

// The error must have an integer "code". Invalid requests give 400, unknown methods 404 and the
// rest, such as parse errors, 500. Id and dialect are those the call had when it failed, so a body
// that is no JSON is answered with their defaults.
void WriteJSONErrorReply(HTTPRequest& request, UniValue error, const JSONRPCRequest& call)
{
    const int code = error["code"].get_int<int>();
    const int status = code == RPC_INVALID_REQUEST ? 400 : code == RPC_METHOD_NOT_FOUND ? 404 : 500;
    WriteJson(request, status, BuildJSONRPCReply({}, std::move(error), call.id, call.dialect).Write());
}

// Answers requests. Those that wait when the endpoint ends keep it alive.
class RPCDoor
{
public:
    RPCDoor(RPCServer& rpc, RPCUsers users, std::any context)
        : m_rpc{rpc}, m_users{std::move(users)}, m_context{std::move(context)}
    {
    }

    // Sets the user's name even when the password is wrong.
    bool IsAuthorized(std::string_view header, std::string& user) const;
    // True when the request was not refused.
    bool Answer(HTTPRequest& request) const;

private:
    // These give the reply's text, or nothing where all calls are notifications.
    std::optional<std::string> RunBody(std::optional<UniValue> body, JSONRPCRequest& call) const;
    std::optional<std::string> RunSingleCall(UniValue body, JSONRPCRequest& call) const;
    std::optional<std::string> RunBatch(UniValue body, const JSONRPCRequest& template_call) const;
    UniValue RunBatchElement(UniValue element, JSONRPCRequest& call, bool has_room) const;
    void ParseCall(UniValue body, JSONRPCRequest& call) const;
    void RequireAllowed(const std::string& user, const std::string& method) const;

    RPCServer& m_rpc;
    const RPCUsers m_users;
    const std::any m_context;
};

bool RPCDoor::IsAuthorized(std::string_view header, std::string& user) const
{
    constexpr std::string_view SCHEME = "Basic ";
    // The scheme's case counts: "basic " is refused.
    if (!header.starts_with(SCHEME)) return false;
    const auto decoded = Base64Decode(TrimWhitespace(header.substr(SCHEME.size())));
    if (!decoded) return false;
    const std::string_view credentials{reinterpret_cast<const char*>(decoded->data()), decoded->size()};
    // The first colon ends the name: "u:a:b" is user "u" with password "a:b". Without a colon the
    // name stays as the caller had it.
    if (const size_t colon = credentials.find(':'); colon != credentials.npos) {
        user = credentials.substr(0, colon);
    }
    return m_users.CheckCredentials(credentials);
}

// Throws a type that RunBatchElement does not catch, so it refuses the whole request and not one
// call.
void RPCDoor::RequireAllowed(const std::string& user, const std::string& method) const
{
    if (m_users.MayCallMethod(user, method)) return;
    LOG_INFO("RPC User %s not allowed to call method %s\n", user, m_rpc.Commands().loggableName(method));
    throw ForbiddenCall{};
}

// Fills the caller's object, so that after a failure the error reply can use what was read until
// then.
void RPCDoor::ParseCall(UniValue body, JSONRPCRequest& call) const
{
    call.parse(std::move(body));
    if (!ShouldLogCategory(LogCategory::RPC, LogLevel::Debug)) return;
    LOG_DEBUG(LogCategory::RPC, "ThreadRPCServer method=%s user=%s%s\n",
              m_rpc.Commands().loggableName(call.method), call.auth_user,
              g_log_ip_addresses ? " peeraddr=" + call.peer_addr : "");
}

std::optional<std::string> RPCDoor::RunSingleCall(UniValue body, JSONRPCRequest& call) const
{
    ParseCall(std::move(body), call);
    RequireAllowed(call.auth_user, call.method);
    // In V2 a failed call is a normal reply with status 200. Otherwise the error leaves as an
    // exception, and Answer picks an HTTP error status for it. Failures in the two steps above are
    // thrown in both dialects.
    const UniValue reply = m_rpc.Answer(call, /*catch_errors=*/call.dialect == JSONRPCDialect::V2);
    // The call has run by now; a notification only gets no text, which Answer turns into 204.
    if (call.IsNotification()) return std::nullopt;
    return reply.Write();
}

// Turns an error into the reply of this one element, so that the elements after it still run.
UniValue RPCDoor::RunBatchElement(UniValue element, JSONRPCRequest& call, bool has_room) const
{
    try {
        ParseCall(std::move(element), call);
        m_rpc.ThrowIfInterrupted();
        // This comes after the parsing, which tells whether the call is a notification and which
        // id the error needs. Notifications add nothing to the reply, so they run even without
        // room.
        if (!has_room && !call.IsNotification()) {
            throw JSONRPCErrorObject(RPC_OUT_OF_MEMORY,
                                     "Not done: the replies before are too large for one batch");
        }
        return m_rpc.Answer(call, /*catch_errors=*/true);
    } catch (UniValue& error) {
        return BuildJSONRPCReply({}, std::move(error), call.id, call.dialect);
    } catch (const std::exception& error) {
        return BuildJSONRPCReply({}, JSONRPCErrorObject(RPC_PARSE_ERROR, error.what()), call.id,
                                 call.dialect);
    }
}

std::optional<std::string> RPCDoor::RunBatch(UniValue body, const JSONRPCRequest& template_call) const
{
    // All of them or none.
    if (m_users.HasMethodWhitelist(template_call.auth_user)) {
        // Checks the whole batch before its first call runs: a forbidden method in last place must
        // not leave the others done. For the same reason an element that is no object, or whose
        // method is no string, fails the batch here.
        for (const UniValue& element : body.get_array()) {
            if (!element.IsObject()) throw JSONRPCErrorObject(RPC_INVALID_REQUEST, "Invalid Request object");
            RequireAllowed(template_call.auth_user, element["method"].get_str());
        }
    }
    // As text each reply takes a fraction of the memory.
    std::string replies;
    for (UniValue& element : body.get_array()) {
        // A fresh copy for each element, so that the id and dialect of one do not show up in the
        // reply to the next.
        JSONRPCRequest call = template_call;
        // The size is compared before the call, so the limit can be passed once: with 255 MiB
        // gathered a call still runs, and if it adds 10 MiB, those after it are refused.
        const UniValue reply =
            RunBatchElement(std::move(element), call, replies.size() < MAX_BATCH_REPLY_BYTES);
        if (call.IsNotification()) continue;
        replies += replies.empty() ? '[' : ',';
        reply.WriteTo(replies);
    }
    // Moving the elements out leaves the array's length as it was, so the body is empty only if
    // the client sent "[]". A batch of nothing but notifications gets no text.
    if (replies.empty()) return body.empty() ? std::optional<std::string>{"[]"} : std::nullopt;
    replies += ']';
    return replies;
}

// Parse errors come before the check of rights, so a user without any methods still gets a parse
// error for a broken body. Valid JSON that is neither object nor array, such as 5, fails at the
// end.
std::optional<std::string> RPCDoor::RunBody(std::optional<UniValue> body, JSONRPCRequest& call) const
{
    if (!body) throw JSONRPCErrorObject(RPC_PARSE_ERROR, "Parse error");
    if (!m_users.MayCallMethods(call.auth_user)) {
        LOG_INFO("RPC User %s not allowed to call any methods\n", call.auth_user);
        throw ForbiddenCall{};
    }
    if (body->IsObject()) return RunSingleCall(std::move(*body), call);
    if (body->IsArray()) return RunBatch(std::move(*body), call);
    throw JSONRPCErrorObject(RPC_PARSE_ERROR, "Top-level object parse error");
}

bool RPCDoor::Answer(HTTPRequest& request) const
{
    if (request.Method() != HTTPMethod::Post) {
        request.WriteReply(405, "JSONRPC server handles only POST requests");
        return false;
    }
    const auto [has_authorization, authorization] = request.FindHeader("authorization");
    if (!has_authorization) return Challenge(request);

    // Declared outside the try, because the error replies below need its id and dialect.
    JSONRPCRequest call;
    call.context = m_context;
    call.peer_addr = request.PeerService().ToAddrPortString();
    // Refers to the request, so it must not be called once Answer has returned.
    call.client_watch = [&request] { return request.IsAbandoned(); };
    if (!IsAuthorized(authorization, call.auth_user)) {
        LOG_INFO("ThreadRPCServer incorrect password attempt from %s\n", call.peer_addr);
        request.AddReplyHeader("WWW-Authenticate", CHALLENGE);
        request.WriteReplyLater(401, WRONG_PASSWORD_DELAY);
        return false;
    }

    try {
        // Parsed only after the password check, so strangers cost no JSON parsing.
        std::optional<UniValue> body = UniValue::Parse(request.TakeBody());
        call.uri = request.RequestUri();
        std::optional<std::string> reply = RunBody(std::move(body), call);
        if (reply) {
            WriteJson(request, 200, std::move(*reply));
        } else {
            request.WriteReply(204);
        }
        return true;
    } catch (const ForbiddenCall&) {
        request.WriteReply(403);
    } catch (UniValue& error) {
        WriteJSONErrorReply(request, std::move(error), call);
    } catch (const std::exception& error) {
        WriteJSONErrorReply(request, JSONRPCErrorObject(RPC_PARSE_ERROR, error.what()), call);
    }
    return false;
}

// Runs functions later on the server's event thread.
class HTTPRPCTimer : public RPCTimerBase
{
public:
    // The event is a member and not an allocation of its own, so it must not delete itself after
    // firing.
    HTTPRPCTimer(event_base* base, std::function<void()> function, std::chrono::milliseconds delay)
        : m_event{base, /*delete_after_firing=*/false, Guarded(std::move(function))}
    {
        m_event.Trigger(delay);
    }

private:
    // An exception must not reach the server's thread.
    static std::function<void()> Guarded(std::function<void()> function)
    {
        // RPC errors are thrown as UniValue, which is no std::exception, so each kind has its own
        // catch.
        return [function = std::move(function)] {
            try {
                function();
            } catch (const std::exception& error) {
                LOG_ERROR("RPC timer failed: %s\n", error.what());
            } catch (const UniValue& error) {
                LOG_ERROR("RPC timer failed: %s\n", error.Write());
            }
        };
    }

    // Ends with the timer, which cancels a call that is not yet due. The function may destroy its
    // own timer, since LoopEvent runs a copy of it.
    LoopEvent m_event;
};

class HTTPRPCTimerInterface : public RPCTimerInterface
{
public:
    explicit HTTPRPCTimerInterface(const HTTPServer& server) : m_server{server} {}
    const char* Name() override { return "HTTP"; }
    std::unique_ptr<RPCTimerBase> NewTimer(std::function<void()> function, int64_t milliseconds) override
    {
        // The event base is fetched for each timer and not in the constructor: the endpoint is
        // made before the server listens, and until then there is no loop.
        return std::make_unique<HTTPRPCTimer>(m_server.EventBase(), std::move(function),
                                              std::chrono::milliseconds{milliseconds});
    }

private:
    const HTTPServer& m_server;
};

} // namespace

std::unique_ptr<HTTPRPCEndpoint> HTTPRPCEndpoint::Create(HTTPServer& http, RPCServer& rpc,
                                                         const RPCUsers::Options& options,
                                                         const std::any& context)
{
    LOG_DEBUG(LogCategory::RPC, "Starting HTTP RPC server\n");
    // Users come first, so that a failure leaves no handler or authorizer behind in the servers.
    std::optional<RPCUsers> users = RPCUsers::Create(options);
    if (!users) return nullptr;
    return std::unique_ptr<HTTPRPCEndpoint>{new HTTPRPCEndpoint{http, rpc, std::move(*users), context}};
}

HTTPRPCEndpoint::HTTPRPCEndpoint(HTTPServer& http, RPCServer& rpc, RPCUsers users, const std::any& context)
    : m_http{http}, m_rpc{rpc}, m_timers{std::make_unique<HTTPRPCTimerInterface>(http)}
{
    const auto door = std::make_shared<const RPCDoor>(rpc, std::move(users), context);
    m_http.SetAuthorizer([door](std::string_view authorization) {
        std::string user;
        return door->IsAuthorized(authorization, user);
    });
    const auto handler = [door](HTTPRequest* request, const std::string&) { return door->Answer(*request); };
    // Must be exact: as a mere prefix "/" would match the path of other handlers too. Wallet URIs
    // carry more after the prefix, and the call gets the whole URI, so the remainder is not used.
    m_http.RegisterHandler("/", /*exact=*/true, handler);
    m_http.RegisterHandler("/wallet/", /*exact=*/false, handler);
    m_rpc.SetTimerInterface(m_timers.get());
}

HTTPRPCEndpoint::~HTTPRPCEndpoint()
{
    LOG_DEBUG(LogCategory::RPC, "Stopping HTTP RPC server\n");
    m_http.UnregisterHandler("/", /*exact=*/true);
    m_http.UnregisterHandler("/wallet/", /*exact=*/false);
    // The RPC server holds a bare pointer, which must be withdrawn before m_timers is destroyed.
    m_rpc.ClearTimerInterface(m_timers.get());
}

void HTTPRPCEndpoint::Interrupt() const { LOG_DEBUG(LogCategory::RPC, "Interrupting HTTP RPC server\n"); }
