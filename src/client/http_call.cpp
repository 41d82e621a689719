/*
 * Carries a JSON-RPC call to the server over HTTP with libevent and returns the parsed reply.
 * CallRPCServer checks the arguments and repeats CallOnce as long as waiting is allowed; CallOnce
 * gathers endpoint, credentials, body and path, and Send tries the host's addresses through
 * Exchange. The libevent callbacks report through one HttpReply, which CheckReply then turns into
 * an exception or lets pass. The type of exception steers the repetition: only CConnectionFailed
 * may lead to another attempt, so it must not be thrown once the server may have received the
 * call.
 */
#include "client/http_call.h"

#include "client/request_handlers.h"
#include "common/args.h"
#include "common/base_params.h"
#include "rpc/protocol/auth_cookie.h"
#include "rpc/protocol/error_codes.h"
#include "util/base64.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/number_parsing.h"
#include "util/text.h"
#include "util/utf8.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/event.h>
#include <event2/http.h>
#include <netdb.h>
#include <sys/socket.h>

namespace {

constexpr int64_t DEFAULT_CLIENT_TIMEOUT = 900;
// Five years stand for "no timeout", which the HTTP library does not offer.
constexpr int64_t ENDLESS_TIMEOUT = 5 * 31'556'952;
constexpr int HTTP_UNAUTHORIZED = 401;

// The callbacks write into this through a plain pointer, so the object must stay in place until
// the connection is gone.
struct HttpReply {
    // 0 when no response arrived.
    int status{0};
    // The HTTP library's reason, or -1.
    int error{-1};
    // From then on the server may have the call, whatever becomes of the answer.
    bool was_connected{false};
    std::string body;
};

struct Endpoint {
    // The host as the user gave it, kept for the Host header and the messages; the numeric address
    // to connect to is passed separately.
    std::string host;
    uint16_t port;
};

struct Credentials {
    std::string user_and_password;
    // Does not stop the request, which then goes out with empty credentials. It only selects the
    // message if the server refuses them.
    bool cookie_missing{false};
    // Lets CallOnce see whether reading the credentials again has brought anything new.
    bool operator==(const Credentials&) const = default;
};

// Makes a deleter out of a C function. The function is part of the type, so the pointers below
// need no extra argument when they are created.
template <auto Free>
struct Freer {
    template <typename T>
    void operator()(T* object) const
    {
        Free(object);
    }
};
using EventBase = std::unique_ptr<event_base, Freer<event_base_free>>;
using Connection = std::unique_ptr<evhttp_connection, Freer<evhttp_connection_free>>;
using Request = std::unique_ptr<evhttp_request, Freer<evhttp_request_free>>;

std::string_view RequestErrorText(int error)
{
    switch (error) {
    case EVREQ_HTTP_TIMEOUT: return "timeout reached";
    case EVREQ_HTTP_EOF: return "EOF reached";
    case EVREQ_HTTP_INVALID_HEADER: return "error while reading header, or invalid header";
    case EVREQ_HTTP_BUFFER_ERROR: return "error encountered while reading or writing";
    case EVREQ_HTTP_REQUEST_CANCEL: return "request was canceled";
    case EVREQ_HTTP_DATA_TOO_LONG: return "response body is larger than allowed";
    default: return "unknown";
    }
}

void OnRequestDone(evhttp_request* request, void* context)
{
    HttpReply& reply = *static_cast<HttpReply*>(context);
    // OnRequestError has stored the reason separately, if there was one.
    if (!request) { // the connection failed
        reply.status = 0;
        return;
    }
    reply.status = evhttp_request_get_response_code(request);
    evbuffer* buffer = evhttp_request_get_input_buffer(request);
    if (!buffer) return;
    const size_t size = evbuffer_get_length(buffer);
    // The data may lie in several pieces; -1 asks for all of it as one block. For an empty buffer
    // the result is null and the body stays empty, which CheckReply reports.
    if (const unsigned char* data = evbuffer_pullup(buffer, -1)) {
        reply.body.assign(reinterpret_cast<const char*>(data), size);
    }
    evbuffer_drain(buffer, size);
}

void OnRequestError(evhttp_request_error error, void* context)
{
    static_cast<HttpReply*>(context)->error = error;
}

Endpoint ChooseEndpoint()
{
    const ArgsManager& args = g_process_args;
    // The port is settled in three steps, each overriding the last: the chain's default, a port
    // within -rpcconnect, then -rpcport. With -rpcconnect=node:9000 and -rpcport=9001 the client
    // uses 9001 and prints a warning.
    Endpoint endpoint{"", GetChainBaseParams().rpcPort};
    const std::string connect{args.OptionString("-rpcconnect", "127.0.0.1")};
    // 0 stands for "no port given" in the tests below.
    uint16_t connect_port = 0;
    if (!SplitHostAndPort(connect, connect_port, endpoint.host)) {
        throw std::runtime_error{"Invalid port provided in -rpcconnect: " + connect};
    }
    if (connect_port != 0) endpoint.port = connect_port;

    if (const auto option = args.OptionString("-rpcport")) {
        const auto port = ParseIntegral<uint16_t>(*option);
        // Text that is no number, a number above 65535 and 0 are all refused here, before anything
        // is sent.
        if (!port || *port == 0) {
            throw std::runtime_error{"Invalid port provided in -rpcport: " + *option};
        }
        endpoint.port = *port;
        if (connect_port != 0) {
            std::cerr << tinyformat::formatString(
                "Warning: Port specified in both -rpcconnect and -rpcport. Using -rpcport %u\n",
                endpoint.port);
        }
    }
    return endpoint;
}

Credentials FindCredentials()
{
    const ArgsManager& args = g_process_args;
    const std::string password{args.OptionString("-rpcpassword", "")};
    // A password takes precedence and the cookie is then not even read. The user name may be
    // empty.
    if (!password.empty()) return {args.OptionString("-rpcuser", "") + ":" + password};
    Credentials credentials;
    // Read afresh on each call, so that a repeated attempt picks up the cookie of a server that
    // has started in the meantime.
    credentials.cookie_missing = !ReadAuthCookie(&credentials.user_and_password);
    return credentials;
}

std::string RequestPath(const std::optional<std::string>& wallet)
{
    if (!wallet) return "/";
    // The library allocates the text, hence the release with free. Encoding keeps a name within
    // one path segment: "a b/c" becomes "a%20b%2Fc".
    const std::unique_ptr<char, Freer<std::free>> encoded{
        evhttp_uriencode(wallet->data(), static_cast<ev_ssize_t>(wallet->size()), false)};
    if (!encoded) throw CConnectionFailed{"uri-encode failed"};
    return std::string{"/wallet/"} + encoded.get();
}

void AddHeaders(evhttp_request& request, const std::string& host, const std::string& user_and_password)
{
    evkeyvalq* output_headers = evhttp_request_get_output_headers(&request);
    FATAL_CHECK(output_headers);
    const auto add = [output_headers](const char* name, const std::string& value) {
        evhttp_add_header(output_headers, name, value.c_str());
    };
    // The name and not the numeric address, so a server or proxy that goes by host name still
    // recognises it.
    add("Host", host);
    // Exchange opens a new connection for each request, so there is nothing to keep open.
    add("Connection", "close");
    add("Content-Type", "application/json");
    const auto* bytes = reinterpret_cast<const unsigned char*>(user_and_password.data());
    add("Authorization", "Basic " + Base64Encode({bytes, user_and_password.size()}));
}

void AddBody(evhttp_request& request, const std::string& body)
{
    evbuffer* output_buffer = evhttp_request_get_output_buffer(&request);
    FATAL_CHECK(output_buffer);
    evbuffer_add(output_buffer, body.data(), body.size());
}

// As numbers, in the order in which they are to be tried.
std::vector<std::string> LookUpAddresses(const std::string& host)
{
    addrinfo hints{};
    // Without a socket type the system may list the same address once for each type.
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    // A name that cannot be resolved gives an empty list. Send then returns an untouched reply,
    // which CheckReply reports as a failed connection, and so -rpcwait covers this case too.
    if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return {};
    const std::unique_ptr<addrinfo, Freer<freeaddrinfo>> first{found};
    std::vector<std::string> addresses;
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
        char text[NI_MAXHOST];
        // NI_NUMERICHOST asks for digits and prevents a reverse lookup. An entry that cannot be
        // written that way is skipped.
        if (getnameinfo(entry->ai_addr, entry->ai_addrlen, text, sizeof(text), nullptr, 0, NI_NUMERICHOST) ==
            0) {
            addresses.emplace_back(text);
        }
    }
    return addresses;
}

// The library writes a request into the buffer once it is connected.
void OnOutput(evbuffer*, const evbuffer_cb_info*, void* reply)
{
    static_cast<HttpReply*>(reply)->was_connected = true;
}

HttpReply Exchange(const std::string& address, const Endpoint& endpoint, const std::string& user_and_password,
                   const std::string& body, const std::string& path)
{
    // Declared first and so destroyed last: the callbacks hold its address and may still run while
    // the connection is being freed. In the same way the event base outlives the connection that
    // uses it.
    HttpReply reply;
    const EventBase base{event_base_new()};
    if (!base) throw std::runtime_error{"cannot create event_base"};
    const Connection connection{
        evhttp_connection_base_new(base.get(), nullptr, address.c_str(), endpoint.port)};
    if (!connection) throw std::runtime_error{"create connection failed"};
    // Hooked up before the request is made, so that no written byte goes unnoticed.
    evbuffer_add_cb(bufferevent_get_output(evhttp_connection_get_bufferevent(connection.get())), &OnOutput,
                    &reply);
    const int64_t timeout = g_process_args.OptionInt("-rpcclienttimeout", DEFAULT_CLIENT_TIMEOUT);
    // Zero and negative numbers become the longest limit, and larger numbers are cut down to it.
    const timeval limit{timeout > 0 ? std::min(timeout, ENDLESS_TIMEOUT) : ENDLESS_TIMEOUT, 0};
    evhttp_connection_set_timeout_tv(connection.get(), &limit);

    // Held by the smart pointer while headers and body are added, so an exception there does not
    // leak it.
    Request request{evhttp_request_new(OnRequestDone, &reply)};
    if (!request) throw std::runtime_error{"create http request failed"};
    evhttp_request_set_error_cb(request.get(), OnRequestError);
    AddHeaders(*request, endpoint.host, user_and_password);
    AddBody(*request, body);
    // The connection owns the request from here on, whatever the result.
    if (evhttp_make_request(connection.get(), request.release(), EVHTTP_REQ_POST, path.c_str()) != 0) {
        throw CConnectionFailed{"send http request failed"};
    }
    // Blocks until no event is left, that is until the answer has come, the connection has failed
    // or the time is up. Only then is the reply complete.
    event_base_dispatch(base.get());
    return reply;
}

// Goes on to the host's next address only while nobody can have the call.
HttpReply Send(const Endpoint& endpoint, const Credentials& credentials, const std::string& body,
               const std::string& path)
{
    HttpReply reply;
    for (const std::string& address : LookUpAddresses(endpoint.host)) {
        reply = Exchange(address, endpoint, credentials.user_and_password, body, path);
        // Stops even if no answer came, because another address may lead to the same server and a
        // payment could then be made twice. If no address connects, the error of the last one is
        // reported.
        if (reply.was_connected) break;
    }
    return reply;
}

// Accepts the statuses that come with a JSON-RPC body.
void CheckReply(const HttpReply& reply, const Endpoint& endpoint, bool cookie_missing)
{
    if (reply.status == 0) {
        // An error of -1 means that the library gave no reason, so none is printed.
        const std::string reason{reply.error == -1
                                     ? ""
                                     : tinyformat::formatString(" (error code %d - \"%s\")", reply.error,
                                                                RequestErrorText(reply.error))};
        // Thrown as a plain runtime_error on purpose of control flow: CallRPCServer repeats only
        // on CConnectionFailed, and this call may already have taken effect.
        if (reply.was_connected) {
            throw std::runtime_error{tinyformat::formatString(
                "The answer of the server %s:%d was lost%s\n\nThe call may have been carried out. Make sure "
                "that it was not before you repeat it.",
                endpoint.host, endpoint.port, reason)};
        }
        throw CConnectionFailed{tinyformat::formatString(
            "Could not connect to the server %s:%d%s\n\nMake sure the quorvaned server is running and that "
            "you are connecting to the correct RPC port.\nUse \"quorvane-cli -help\" for more info.",
            endpoint.host, endpoint.port, reason)};
    }
    if (reply.status == HTTP_UNAUTHORIZED) {
        if (!cookie_missing) {
            throw std::runtime_error{"Authorization failed: Incorrect rpcuser or rpcpassword"};
        }
        throw std::runtime_error{tinyformat::formatString(
            "Could not locate RPC credentials. No authentication cookie could be found, and RPC password is "
            "not set.  See -rpcpassword and -stdinrpcpass.  Configuration file: (%s)",
            g_process_args.GetConfigFilePath().string())};
    }
    // Here the body is shown to the user as the message and not parsed as JSON.
    if (reply.status == HTTP_SERVUNAVAIL) {
        throw std::runtime_error{"Server response: " + reply.body};
    }
    // Statuses up to 400 pass, as do 404 and 500, since the server's JSON-RPC error is more
    // telling than the number. Others, such as 403, end here.
    if (reply.status > HTTP_BADREQUEST && reply.status != HTTP_NOTFOUND && reply.status != HTTP_INTERNAL) {
        throw std::runtime_error{tinyformat::formatString("server returned HTTP error %d", reply.status)};
    }
    if (reply.body.empty()) throw std::runtime_error{"no response from server"};
}

UniValue CallOnce(BaseRequestHandler& handler, const std::string& method,
                  const std::vector<std::string>& args, const std::optional<std::string>& wallet)
{
    const Endpoint endpoint{ChooseEndpoint()};
    Credentials credentials{FindCredentials()};
    // Built once and used for both attempts below, so a repeated request is identical to the
    // first.
    const std::string body{handler.BuildRequest(method, args).Write() + "\n"};
    const std::string path{RequestPath(wallet)};
    HttpReply http_reply{Send(endpoint, credentials, body, path)};
    // A server that has just started refuses the cookie that was there before.
    if (http_reply.status == HTTP_UNAUTHORIZED) {
        // Puts the newly read credentials in place and keeps the old ones for comparison. A
        // refused call was not carried out, so it can be sent again; with equal credentials, such
        // as a fixed password, that would be pointless and the first reply stands.
        const Credentials refused{std::exchange(credentials, FindCredentials())};
        if (credentials != refused) http_reply = Send(endpoint, credentials, body, path);
    }
    CheckReply(http_reply, endpoint, credentials.cookie_missing);

    std::optional<UniValue> json{UniValue::Parse(http_reply.body)};
    if (!json) throw std::runtime_error{"couldn't parse reply from server"};
    UniValue reply{handler.InterpretReply(std::move(*json))};
    if (reply.empty()) throw std::runtime_error{"expected reply to have result, error and id properties"};
    return reply;
}

bool IsWarmingUp(const UniValue& reply)
{
    // Compares whole values, so a reply without an error is simply unequal and needs no test of
    // its own.
    return reply["error"]["code"] == UniValue{static_cast<int>(RPC_IN_WARMUP)};
}

} // namespace

UniValue CallRPCServer(BaseRequestHandler& handler, const std::string& method,
                       const std::vector<std::string>& args, const std::optional<std::string>& wallet)
{
    // Written as JSON, a passphrase would become another one.
    if (!std::ranges::all_of(args, IsValidUtf8)) {
        throw std::runtime_error{
            "An argument is no valid UTF-8 text. Does the terminal use another encoding?"};
    }
    using Clock = std::chrono::steady_clock;
    const bool wait = g_process_args.OptionBool("-rpcwait", false);
    const std::chrono::seconds timeout{g_process_args.OptionInt("-rpcwaittimeout", 0)};
    // A steady clock, so that setting the system time neither shortens nor prolongs the wait.
    const auto start = Clock::now();
    while (true) {
        try {
            UniValue reply{CallOnce(handler, method, args, wallet)};
            // Turns the server's answer into the same exception as a failed connection, so both
            // share the waiting below. Without -rpcwait the reply goes back to the caller as an
            // ordinary error.
            if (wait && IsWarmingUp(reply)) throw CConnectionFailed{"server in warmup"};
            return reply;
        } catch (const CConnectionFailed& failure) {
            // A limit of 0 or less means no end. Elapsed time is cut to whole seconds: with a
            // limit of 5, a failure after 4.9 seconds counts as 4 and leads to another attempt,
            // one after 5.0 does not. The limit is checked only between attempts and does not
            // interrupt a running one.
            const bool time_left = timeout.count() <= 0 ||
                                   std::chrono::floor<std::chrono::seconds>(Clock::now() - start) < timeout;
            if (!wait || !time_left) {
                throw CConnectionFailed{std::string{"timeout on transient error: "} + failure.what()};
            }
            SleepMicroseconds(std::chrono::seconds{1});
        }
    }
}
