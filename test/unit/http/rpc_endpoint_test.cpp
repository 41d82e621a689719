/*
 * Sends JSON-RPC calls over HTTP to an endpoint with a handful of test commands, and checks
 * status, body and what was really executed. The fixture ties together the command table, the
 * users and the HTTP server; g_calls counts the runs of echo, so a test can tell a refused call
 * from one that ran. Two users take part: one without a list of allowed methods and one limited to
 * echo. Other tests deal with large or unfinished requests, and with how long a wrong password
 * delays its sender.
 */
#include "http/rpc_endpoint.h"

#include "rpc/framework/rpc_server.h"
#include "test/unit/http/http_server_fixture.h"

#include <array>
#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <future>
#include <memory>
#include <vector>

#include <gtest/gtest.h>

namespace {

// Atomic because the commands run on the worker threads while the test reads the count.
std::atomic<int> g_calls{0};

// Gives its parameters back, or fails without any.
RPCHelpMan echo()
{
    return {"echo",
            "",
            {{"value", RPCArg::Type::NUM, RPCArg::Presence::OPTIONAL_NO_DEFAULT, ""}},
            RPCResult{RPCResult::Type::UNCHECKED, "", ""},
            RPCExampleText{""},
            [](const RPCCall& call) -> UniValue {
                // Counted before the check, so a call that fails for lack of parameters counts as
                // well.
                ++g_calls;
                if (call.request.params.empty()) throw JSONRPCErrorObject(RPC_MISC_ERROR, "nothing to say");
                return call.request.params;
            }};
}

// Tells who asked, and where.
RPCHelpMan whoami()
{
    return {"whoami",
            "",
            {},
            RPCResult{RPCResult::Type::UNCHECKED, "", ""},
            RPCExampleText{""},
            [](const RPCCall& call) -> UniValue { return call.request.auth_user + " " + call.request.uri; }};
}

// Set by the fixture to its own server. The command below is a plain function and has no other way
// to reach it.
RPCServer* g_interrupted{nullptr};

// As when the node stops meanwhile.
RPCHelpMan interrupt()
{
    return {"interrupt",
            "",
            {},
            RPCResult{RPCResult::Type::UNCHECKED, "", ""},
            RPCExampleText{""},
            [](const RPCCall&) -> UniValue {
                // The interruption happens inside a call, so the calls after it in the same batch
                // meet a server that is stopping.
                g_interrupted->Interrupt();
                return "done";
            }};
}

constexpr size_t LARGE = 60 << 20;

RPCHelpMan large()
{
    return {"large",
            "",
            {},
            RPCResult{RPCResult::Type::UNCHECKED, "", ""},
            RPCExampleText{""},
            [](const RPCCall&) -> UniValue { return std::string(LARGE, 'x'); }};
}

// Offers a running endpoint to each test. The options and the RPC server outlast a Stop, so a test
// can change the users and start again, which creates a new endpoint from them.
class RpcEndpoint : public testing::Test
{
protected:
    // The password contains a colon itself, so the credentials must be split at the first one
    // only.
    static constexpr const char* USER = "alice:in wonder:land";
    static constexpr const char* LIMITED = "monitor:secret";

    RpcEndpoint()
    {
        for (const CRPCCommand& command : m_commands)
            rpc.EditCommands().appendCommand(command.name, &command);
        rpc.FinishWarmup();
        Start();
        g_calls = 0;
        g_interrupted = &rpc;
    }

    void Start()
    {
        // The endpoint is created after the server listens and before it serves, so no request can
        // arrive without a handler.
        server.Start([this] { m_endpoint = HTTPRPCEndpoint::Create(*server, rpc, users, {}); });
        EXPECT_TRUE(m_endpoint);
    }
    void Stop()
    {
        // The endpoint was made for this HTTP server and must go before Stop replaces it.
        m_endpoint.reset();
        server.Stop();
    }

    // Status and body.
    std::string Ask(const std::string& body, const std::string& credentials = USER, const char* uri = "/")
    {
        const HttpReply reply = server.Post(uri, body, credentials);
        return std::to_string(reply.status) + " " + reply.body;
    }

    static constexpr const char* MONITOR_HASH =
        "56d5ebf061f0f1c98825debbe93830bec3df1390487b27ff4992007149775895";
    // The first user has a plain password, the second only a salt and a hash. With
    // whitelist_by_default off, a user without a list may call everything.
    RPCUsers::Options users{.user = "alice",
                            .password = "in wonder:land",
                            // HMAC-SHA256 of the password with the salt as its key.
                            .hashed_users = {"monitor:aabbccdd$" + std::string{MONITOR_HASH}},
                            .whitelists = {"monitor:echo"},
                            .whitelist_by_default = false};
    RPCServer rpc;
    LocalHttpServer server;

private:
    // The RPC server gets pointers to these entries, so they stay in a constant member and are not
    // moved.
    const std::array<CRPCCommand, 4> m_commands{CRPCCommand{"test", &echo}, CRPCCommand{"test", &whoami},
                                                CRPCCommand{"test", &interrupt}, CRPCCommand{"test", &large}};
    // Declared last and therefore destroyed first, before the server, the RPC server and the users
    // it was created with.
    std::unique_ptr<HTTPRPCEndpoint> m_endpoint;
};

} // namespace

// Many programs send a call once more when they are asked for a password, also when it carries a block.
TEST_F(RpcEndpoint, LargeCallsWithoutAPasswordAreToldSo)
{
    // Leading spaces are valid JSON, so the call stays correct while it grows to three million
    // bytes.
    const std::string call = std::string(3'000'000, ' ') + R"({"method": "echo", "params": [1]})";
    // The client gets its answer only if the server copes with the body as well, instead of
    // closing the connection on a sender who is still writing.
    EXPECT_EQ(server.Post("/", call).status, 401);
    EXPECT_EQ(server.Post("/", call, "alice:guess").status, 401);
    EXPECT_EQ(server.Post("/", call, USER).status, 200);
}

TEST_F(RpcEndpoint, WhatStrangersSendIsBounded)
{
    std::signal(SIGPIPE, SIG_IGN); // as every program of ours does
    const std::string part(100 << 20, ' ');
    const auto send = [&](LoopbackConnection& stranger) {
        // The announced length is one byte more than what is sent, so the request stays incomplete
        // and its 100 MiB have to be held.
        stranger.Send("POST / HTTP/1.1\r\nContent-Length: " + std::to_string(part.size() + 1) + "\r\n\r\n" +
                      part);
    };
    LoopbackConnection first{server.Port()};
    LoopbackConnection second{server.Port()};
    LoopbackConnection third{server.Port()};
    for (LoopbackConnection* stranger : {&first, &second, &third}) send(*stranger);
    // Together the three exceed what is kept for strangers, and the oldest has to go. The newest
    // can still send its last byte and is told that it needs a password.
    EXPECT_EQ(first.Receive(), ""); // closed
    third.Send(" ");
    EXPECT_TRUE(third.Receive().starts_with("HTTP/1.1 401 "));
}

TEST_F(RpcEndpoint, ABatchThatIsCutShortSaysWhatWasDone)
{
    // The first call keeps its result, and the second gets an error under its own id 7, so the
    // client knows which part was done. The first answer has no id because its call had none.
    EXPECT_EQ(Ask(R"([{"method":"interrupt"},{"method":"echo","params":[1],"id":7}])"),
              "200 [{\"result\":\"done\",\"error\":null},{\"result\":null,\"error\":{\"code\":-9,"
              "\"message\":\"Shutting down\"},\"id\":7}]\n");
    EXPECT_EQ(g_calls, 0);
}

TEST_F(RpcEndpoint, ABatchIsAnsweredOnlyAsFarAsMemoryAllows)
{
    std::string batch = "[";
    for (int i = 0; i < 5; ++i) batch += R"({"method":"large"},)";
    // After five large replies come a notification, which has no id and produces no answer, and an
    // ordinary call. The ordinary one is refused with an error that takes little room; the
    // notification still runs.
    const std::string body = Ask(batch + R"({"jsonrpc":"2.0","method":"echo","params":[1]},)"
                                         R"({"method":"echo","params":[1],"id":7}])");
    EXPECT_LT(body.size(), 6 * LARGE);
    EXPECT_TRUE(body.ends_with(",{\"result\":null,\"error\":{\"code\":-7,\"message\":\"Not done: the replies "
                               "before are too large for one batch\"},\"id\":7}]\n"));
    EXPECT_EQ(g_calls, 1); // nobody would hear that the notification was refused
}

TEST_F(RpcEndpoint, KnownUsersGetTheirRepliesHoweverLargeAllAre)
{
    std::vector<std::future<HttpReply>> calls;
    for (int i = 0; i < 8; ++i) {
        calls.push_back(std::async(std::launch::async,
                                   [this] { return server.Post("/", R"({"method":"large"})", USER); }));
    }
    // Eight replies of 60 MiB make 480 MiB at once, and none is dropped for a known user. The JSON
    // around the text makes each body larger than LARGE.
    for (auto& call : calls) EXPECT_GT(call.get().body.size(), LARGE);
}

// Four workers would need 2.5 seconds if they waited themselves.
TEST_F(RpcEndpoint, WrongPasswordsKeepNoWorkerBusy)
{
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::future<HttpReply>> guesses;
    for (int i = 0; i < 40; ++i) {
        guesses.push_back(
            std::async(std::launch::async, [this] { return server.Post("/", "{}", "alice:guess"); }));
    }
    for (auto& guess : guesses) EXPECT_EQ(guess.get().status, 401);
    // Forty refusals of 250 ms each, spread over four workers, would take 2,500 ms. Staying below
    // that means the delays overlap.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds{2'500});
}

TEST_F(RpcEndpoint, OnlyKnownUsersGetIn)
{
    const HttpReply get = server.Get("/");
    EXPECT_EQ(get.status, 405);
    EXPECT_EQ(get.body, "JSONRPC server handles only POST requests");

    const auto start = std::chrono::steady_clock::now();
    const HttpReply anonymous = server.Post("/", "{}");
    EXPECT_EQ(anonymous.status, 401);
    EXPECT_EQ(anonymous.headers.at("www-authenticate"), "Basic realm=\"jsonrpc\"");
    // A part of the password, no colon at all, a wrong letter case, empty names, and a right
    // password under an unknown name must all fail.
    for (const char* wrong : {"alice:in wonder", "alice", "monitor:Secret", ":", "bob:in wonder:land"}) {
        EXPECT_EQ(server.Post("/", "{}", wrong).status, 401) << wrong;
    }
    // Five wrong passwords one after another take at least 250 ms each, 1,250 ms in all. The call
    // without credentials falls into the measured time but is not counted on.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds{5 * 250});
    // One scheme name is in lower case and the other is followed by a character that base64 does
    // not have. Both headers are sent raw to control their exact text.
    for (const char* header : {"basic YWxpY2U6aW4gd29uZGVyOmxhbmQ=", "Basic !"}) {
        LoopbackConnection connection{server.Port()};
        connection.Send("POST / HTTP/1.1\r\nAuthorization: " + std::string{header} + "\r\n\r\n");
        EXPECT_TRUE(connection.Receive().starts_with("HTTP/1.1 401 ")) << header;
    }
}

TEST_F(RpcEndpoint, TheFormOfACallChoosesTheFormOfItsAnswer)
{
    // Without "jsonrpc" an answer has both result and error, and a failure shows in the HTTP
    // status, such as 404 for an unknown method. With "2.0" it has one of the two and the status
    // stays 200. A 2.0 call without an id gets 204 and no body, even when it fails. In a batch, an
    // element that is no object gets an error entry of its own.
    const struct {
        const char* body;
        const char* answer;
    } cases[]{
        {R"({"method":"echo","params":[7]})", "200 {\"result\":[7],\"error\":null}\n"},
        {R"({"method":"echo","params":[7],"id":null})", "200 {\"result\":[7],\"error\":null,\"id\":null}\n"},
        {R"({"jsonrpc":"2.0","method":"echo","params":[7],"id":"a"})",
         "200 {\"jsonrpc\":\"2.0\",\"result\":[7],\"id\":\"a\"}\n"},
        {R"({"jsonrpc":"2.0","method":"echo"})", "204 "},
        {R"({"method":"echo","id":1})",
         "500 {\"result\":null,\"error\":{\"code\":-1,\"message\":\"nothing to say\"},\"id\":1}\n"},
        {R"({"jsonrpc":"2.0","method":"echo","id":1})",
         "200 {\"jsonrpc\":\"2.0\",\"error\":{\"code\":-1,\"message\":\"nothing to say\"},\"id\":1}\n"},
        {R"({"method":"nosuch","id":1})",
         "404 {\"result\":null,\"error\":{\"code\":-32601,\"message\":\"Method not found\"},\"id\":1}\n"},
        {R"({"id":1})",
         "400 {\"result\":null,\"error\":{\"code\":-32600,\"message\":\"Missing method\"},\"id\":1}\n"},
        {R"({"method")",
         "500 {\"result\":null,\"error\":{\"code\":-32700,\"message\":\"Parse error\"},\"id\":null}\n"},
        {"5", "500 {\"result\":null,\"error\":{\"code\":-32700,\"message\":\"Top-level object parse "
              "error\"},\"id\":null}\n"},
        {"[]", "200 []\n"},
        {R"([{"jsonrpc":"2.0","method":"echo"},{"jsonrpc":"2.0","method":"nosuch"}])", "204 "},
        {R"([{"jsonrpc":"2.0","method":"echo"},{"method":"echo","params":[1],"id":7},5])",
         "200 [{\"result\":[1],\"error\":null,\"id\":7},{\"result\":null,\"error\":{\"code\":-32600,"
         "\"message\":\"Invalid Request object\"},\"id\":null}]\n"},
    };
    for (const auto& [body, answer] : cases) EXPECT_EQ(Ask(body), answer) << body;
    // The command sees the path as it was sent, with %20 undecoded and the query attached.
    EXPECT_EQ(Ask(R"({"method":"whoami"})", USER, "/wallet/my%20one?x"),
              "200 {\"result\":\"alice /wallet/my%20one?x\",\"error\":null}\n");
}

TEST_F(RpcEndpoint, ALimitedUserCallsWhatItsListNames)
{
    EXPECT_EQ(Ask(R"({"method":"echo","params":[1]})", LIMITED), "200 {\"result\":[1],\"error\":null}\n");
    // The permitted call above was counted, so the count starts anew for the refused ones.
    g_calls = 0;
    EXPECT_EQ(Ask(R"({"method":"whoami"})", LIMITED), "403 ");
    // The whole batch is looked at before its first call runs.
    EXPECT_EQ(Ask(R"([{"method":"echo"},{"method":"whoami"}])", LIMITED), "403 ");
    // The 5 names no method to hold against the list. For a limited user it makes the whole batch
    // fail, where others get one error entry.
    EXPECT_EQ(Ask(R"([5,{"method":"whoami"}])", LIMITED).substr(0, 3), "400");
    EXPECT_EQ(g_calls, 0);

    // Without a list of its own a user may call everything, or nothing.
    Stop();
    // Now a user without a list may call nothing, so the same user who was free before is refused.
    users.whitelist_by_default = true;
    Start();
    EXPECT_EQ(Ask(R"({"method":"echo","params":[1]})"), "403 ");
    // The body is parsed before permissions are looked at, so broken JSON is still reported as a
    // parse error and not as 403.
    EXPECT_EQ(Ask("{").substr(0, 3), "500");
}
