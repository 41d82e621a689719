/*
 * Sends HTTP requests to the JSON-RPC server of a real node and checks status, body and log. The
 * tests cover the two dialects, credentials, the whitelist, what may be logged, and calls that
 * wait. Most requests go through Post or Request, which add the node's cookie when no credentials
 * are given; a test that must do without it, or hang up early, talks to the port directly. Each
 * test has a node of its own.
 */
#include "system/files.h"
#include "test/functional/node_process.h"
#include "util/base64.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

// Without "jsonrpc":"2.0", an error shows in the HTTP status, such as 404 or 500, and the reply
// has both result and error. With it, an error comes with status 200, and a request without an id
// is a notification that gets 204 and no body. A batch gives 200 even when one of its calls fails,
// and each member is answered in its own dialect.
TEST(JsonRpc, RepliesDependOnTheDialect)
{
    const NodeProcess node;
    const struct {
        const char* request;
        int status;
        const char* reply;
    } cases[]{
        {R"({"method":"getblockcount"})", 200, R"({"result":0,"error":null})"},
        {R"({"jsonrpc":"2.0","method":"getblockcount"})", 204, ""},
        {R"({"method":"nosuch","id":1})", 404,
         R"({"result":null,"error":{"code":-32601,"message":"Method not found"},"id":1})"},
        {R"({"jsonrpc":"2.0","method":"nosuch","id":1})", 200,
         R"({"jsonrpc":"2.0","error":{"code":-32601,"message":"Method not found"},"id":1})"},
        {R"({"method":"getblockhash","params":["x"],"id":1})", 500,
         R"({"result":null,"error":{"code":-3,"message":"Wrong type passed:\n{\n    \"Position 1 (height)\": )"
         R"(\"JSON value of type string is not of expected type number\"\n}"},"id":1})"},
        {R"([{"method":"getblockcount","id":"a"},{"jsonrpc":"2.0","method":"nosuch","id":"b"}])", 200,
         R"([{"result":0,"error":null,"id":"a"},)"
         R"({"jsonrpc":"2.0","error":{"code":-32601,"message":"Method not found"},"id":"b"}])"},
    };
    for (const auto& [request, status, reply] : cases) {
        const HttpReply answer = node.Post(request);
        EXPECT_EQ(answer.status, status) << request;
        // A reply ends with a newline, but where none is expected the body must be entirely empty.
        EXPECT_EQ(answer.body, *reply ? std::string{reply} + "\n" : "") << request;
    }
}

TEST(JsonRpc, OnlyKnownUsersMayCall)
{
    const NodeProcess node;
    const HttpReply get = node.Request({"GET", "/", "", ""});
    EXPECT_EQ(get.status, 405);
    EXPECT_EQ(get.body, "JSONRPC server handles only POST requests");

    // Bypasses the node's Request, which would fill empty credentials with the cookie.
    const HttpReply nobody = SendHttpRequest(node.RpcPort(), {"POST", "/", "", "{}"});
    EXPECT_EQ(nobody.status, 401);
    EXPECT_EQ(nobody.headers.at("www-authenticate"), "Basic realm=\"jsonrpc\"");

    // A wrong password is answered late, which slows down guessing, so the time is taken around
    // the whole exchange.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(node.Request({"POST", "/", "__cookie__:guess", "{}"}).status, 401);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 250ms);
}

// Whoever forgets the method's name sends the passphrase in its place.
TEST(JsonRpc, WhatIsNoMethodStaysOutOfTheLog)
{
    const NodeProcess node{
        {"-debug=rpc", "-rpcwhitelist=__cookie__:getblockcount", "-rpcwhitelistdefault=0"}};
    node.Post(R"({"method":"open sesame"})");
    // The same user's permitted call must show up in the log. Without that, the missing passphrase
    // would prove nothing, as the logging might be off.
    node.Post(R"([{"method":"getblockcount"}])");
    EXPECT_EQ(node.Log().find("sesame"), std::string::npos);
    EXPECT_NE(node.Log().find("method=getblockcount user=__cookie__"), std::string::npos);
}

TEST(JsonRpc, PasswordsStayOutOfTheLog)
{
    const NodeProcess node{{"-debug"}};
    node.Request({"POST", "/", "alice:open sesame", R"({"method":"getblockcount"})"});
    // Shows that headers are logged at all, so that the next check means something.
    EXPECT_NE(node.Log().find("key: Authorization"), std::string::npos);
    // Basic authentication sends user and password in Base64, so this is the form in which they
    // could leak.
    EXPECT_EQ(node.Log().find("YWxpY2U6b3BlbiBzZXNhbWU="), std::string::npos); // alice:open sesame
}

TEST(JsonRpc, WhitelistHoldsForTheWholeBatch)
{
    // The password is "secret".
    const NodeProcess node{{"-rpcauth=monitor:18f9758c9c070f6a152d6d45da7f8d08$"
                            "ba476758940b329baf5479db53c52856e085adc875ac57646c72e494d6f1d815",
                            "-rpcwhitelist=monitor:getblockcount"}};
    const auto status_of = [&](const char* body) {
        return node.Request({"POST", "/", "monitor:secret", body}).status;
    };
    EXPECT_EQ(status_of(R"({"method":"getblockcount"})"), 200);
    EXPECT_EQ(status_of(R"({"method":"uptime"})"), 403);
    // One forbidden call refuses the whole batch, the permitted one included. The call after it
    // shows that the node still runs.
    EXPECT_EQ(status_of(R"([{"method":"getblockcount"},{"method":"stop"}])"), 403);
    EXPECT_EQ(status_of(R"({"method":"getblockcount"})"), 200);
}

TEST(JsonRpc, AWaitEndsWhenItsClientHasGone)
{
    const NodeProcess node;
    const std::string body = R"({"method":"waitfornewblock"})";
    const std::string cookie = ReadWholeFile(node.NetworkDirectory() / ".cookie").second;
    // The connection below sends plain bytes, so the header has to be built by hand.
    const std::string user = Base64Encode(std::vector<unsigned char>{cookie.begin(), cookie.end()});
    {
        // getrpcinfo counts itself among the active commands: two mean that the wait has begun,
        // and one that it is over. The client leaves the scope without reading a reply.
        LoopbackConnection impatient{node.RpcPort()};
        impatient.Send("POST / HTTP/1.1\r\nHost: x\r\nAuthorization: Basic " + user +
                       "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
        while (node.Call("getrpcinfo")["active_commands"].size() < 2) continue;
    }
    while (node.Call("getrpcinfo")["active_commands"].size() > 1) continue;
}

TEST(JsonRpc, WaitsKeepNobodyOutAndAreAnsweredAtTheEnd)
{
    // With a single thread for calls, ten waits that held on to it would leave none for
    // getrpcinfo.
    NodeProcess node{{"-rpcthreads=1"}};
    std::vector<std::future<HttpReply>> calls;
    // Nothing is mined here, so neither a new block nor height 9 ever comes, and only the shutdown
    // can end these calls.
    for (int i = 0; i < 10; ++i) {
        const char* const body =
            i % 2 ? R"({"method":"waitfornewblock"})" : R"({"method":"waitforblockheight","params":[9]})";
        // Post blocks until the reply, so each call needs a thread of its own. The body is
        // captured by value because it changes from one turn to the next.
        calls.push_back(std::async(std::launch::async, [&node, body] { return node.Post(body); }));
    }
    while (node.Call("getrpcinfo")["active_commands"].size() <= calls.size()) continue;
    // Eleven commands are active by now, the ten waits and getrpcinfo, so none of the waits can
    // arrive after the stop.
    EXPECT_EQ(node.Stop().status, 0);
    for (auto& call : calls) EXPECT_EQ(call.get().status, 200);
}

} // namespace
