/*
 * Compares a JSON-RPC call through the node's HTTP and RPC layers with the same exchange on a bare
 * libevent server. Each server listens on its own loopback port, starts on first use and then
 * serves the later runs. Every benchmark thread opens one connection and sends the same request
 * again and again, waiting for the full answer each time. Both servers must give the same body,
 * because the client recognises the end of a reply by it.
 */
#include "http/http_server.h"
#include "http/rpc_endpoint.h"
#include "rpc/framework/rpc_server.h"
#include "util/base64.h"
#include "util/checks.h"
#include "util/interrupts.h"

#include <benchmark/benchmark.h>
#include <event2/buffer.h>
#include <event2/event.h>
#include <event2/http.h>
#include <event2/thread.h>

#include <array>
#include <memory>
#include <string>
#include <thread>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr uint16_t RPC_PORT = 19'871;
constexpr uint16_t BARE_PORT = 19'872;
constexpr std::string_view CREDENTIALS = "user:password";
constexpr std::string_view CALL = R"({"jsonrpc":"2.0","id":1,"method":"getblockcount","params":[]})";
// Must equal the RPC server's output byte for byte, with the order of the fields and the final
// newline. The number is the one that getblockcount below returns; if they differ, the client
// waits for an end that never comes.
constexpr std::string_view ANSWER = "{\"jsonrpc\":\"2.0\",\"result\":123456,\"id\":1}\n";

RPCHelpMan getblockcount()
{
    return {"getblockcount",
            "\nA number.\n",
            {},
            RPCResult{RPCResult::Type::NUM, "", "The number"},
            RPCExampleText{""},
            [](const RPCCall&) { return UniValue{123'456}; }};
}

// JSON-RPC as the node serves it.
class RpcServer
{
public:
    // The command is registered before the RPC server starts, and the endpoint is in place before
    // the HTTP server begins to serve, so no request can arrive ahead of its handler.
    RpcServer()
    {
        m_rpc.EditCommands().appendCommand("getblockcount", &m_command);
        FATAL_CHECK(m_server.Listen());
        m_rpc.Start();
        m_rpc.FinishWarmup();
        m_endpoint = HTTPRPCEndpoint::Create(m_server, m_rpc, {.user = "user", .password = "password"}, {});
        FATAL_CHECK(m_endpoint);
        m_server.Start();
    }

private:
    // Members are destroyed in reverse order. The command is declared ahead of m_rpc, which is
    // given its address, and the endpoint comes last, so it goes before the two servers it was
    // created with.
    const CRPCCommand m_command{"blockchain", getblockcount};
    RPCServer m_rpc;
    const ShutdownSignal m_interrupt;
    HTTPServer m_server{{.endpoints = {{"127.0.0.1", RPC_PORT}}}, m_interrupt};
    std::unique_ptr<HTTPRPCEndpoint> m_endpoint;
};

// The least that the library can do: the same answer to every request, on the thread that reads it.
void StartBareServer()
{
    // Has to precede event_base_new, since libevent sets up locking only for bases created
    // afterwards.
    evthread_use_pthreads();
    event_base* const base = event_base_new();
    evhttp* const server = evhttp_new(base);
    FATAL_CHECK(evhttp_bind_socket(server, "127.0.0.1", BARE_PORT) == 0);
    evhttp_set_gencb(
        server,
        [](evhttp_request* request, void*) {
            // evbuffer_add copies the bytes into the reply.
            evbuffer_add(evhttp_request_get_output_buffer(request), ANSWER.data(), ANSWER.size());
            evhttp_send_reply(request, 200, nullptr, nullptr);
        },
        nullptr);
    // The detached thread runs the loop until the process ends, so the base and the server are
    // never freed.
    std::thread{[base] { event_base_dispatch(base); }}.detach();
}

// One connection that stays open.
class Client
{
public:
    explicit Client(uint16_t port) : m_socket{socket(AF_INET, SOCK_STREAM, 0)}
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        FATAL_CHECK(connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof(address)) == 0);
        const std::span credentials{reinterpret_cast<const unsigned char*>(CREDENTIALS.data()),
                                    CREDENTIALS.size()};
        // Built once, so a call does not pay for the encoding. HTTP/1.1 keeps the connection open
        // without a further header.
        m_request = "POST / HTTP/1.1\r\nHost: 127.0.0.1\r\nAuthorization: Basic " +
                    Base64Encode(credentials) + "\r\nContent-Length: " + std::to_string(CALL.size()) +
                    "\r\n\r\n" + std::string{CALL};
    }
    ~Client() { close(m_socket); }

    bool Call()
    {
        // A partial send counts as a failure; the request is small enough to go out in one piece.
        if (send(m_socket, m_request.data(), m_request.size(), 0) != static_cast<ssize_t>(m_request.size())) {
            return false;
        }
        size_t filled = 0;
        // A reply may arrive in several pieces, so reading goes on until the bytes so far end with
        // the expected body. That leaves nothing behind for the next call to misread.
        while (!std::string_view{m_reply.data(), filled}.ends_with(ANSWER)) {
            const ssize_t received = recv(m_socket, &m_reply[filled], m_reply.size() - filled, 0);
            // 0 means a closed connection and -1 an error. A full buffer also ends here, as recv
            // is then asked for 0 bytes.
            if (received <= 0) return false;
            filled += received;
        }
        return true;
    }

private:
    const int m_socket;
    std::string m_request;
    std::array<char, 1'000> m_reply;
};

void CallOverAndOver(benchmark::State& state, uint16_t port)
{
    Client client{port};
    for (auto _ : state) {
        if (!client.Call()) {
            state.SkipWithError("no answer");
            break;
        }
    }
    state.SetItemsProcessed(state.iterations());
}

void JsonRpcCall(benchmark::State& state)
{
    // A static local is constructed once, even when eight threads arrive together: the others wait
    // for the first. This happens before the timed loop.
    static const RpcServer server;
    CallOverAndOver(state, RPC_PORT);
}
void BareLibraryCall(benchmark::State& state)
{
    // The comma operator starts the server and then yields true, so the static's initialisation
    // runs it exactly once.
    static const bool started = (StartBareServer(), true);
    benchmark::DoNotOptimize(started);
    CallOverAndOver(state, BARE_PORT);
}
// Calls of several clients at once, and of one.
BENCHMARK(JsonRpcCall)->Threads(8)->Threads(1)->UseRealTime();
BENCHMARK(BareLibraryCall)->Threads(8)->Threads(1)->UseRealTime();

} // namespace
