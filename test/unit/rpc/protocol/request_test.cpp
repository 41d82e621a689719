/*
 * Checks how a JSON-RPC request is parsed, how its reply is built, and how batch replies are
 * matched to their requests. Answer runs a request through both steps and returns the reply as
 * text. The version named in the request decides the form of the reply.
 */
#include "rpc/protocol/request.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

namespace {

// What the call fails with, or its reply to the result 7.
std::string Answer(const char* request)
{
    JSONRPCRequest call;
    UniValue error;
    try {
        // A refused request throws its error as a JSON value. What was read before that stays in
        // the call, so the reply can still carry the id and the right form.
        call.parse(UniValue::Parse(request).value());
    } catch (const UniValue& refused) {
        error = refused;
    }
    return BuildJSONRPCReply(7, error, call.id, call.dialect).Write();
}

} // namespace

TEST(JSONRPCRequest, EveryFormGetsItsReply)
{
    // Without an id the reply has none, while a null id is returned as null. The old form always
    // has result and error, the 2.0 form just one of them. An unknown version is answered in the
    // old form.
    const struct {
        const char* request;
        const char* reply;
    } cases[]{
        {R"({"method":"m"})", R"({"result":7,"error":null})"},
        {R"({"method":"m","id":null,"jsonrpc":"1.0"})", R"({"result":7,"error":null,"id":null})"},
        {R"({"method":"m","id":1,"jsonrpc":"2.0"})", R"({"jsonrpc":"2.0","result":7,"id":1})"},
        {R"([1])", R"({"result":null,"error":{"code":-32600,"message":"Invalid Request object"},"id":null})"},
        {R"({"method":"m","id":7,"jsonrpc":2})",
         R"({"result":null,"error":{"code":-32600,"message":"jsonrpc field must be a string"},"id":7})"},
        {R"({"method":"m","jsonrpc":"3.0"})",
         R"({"result":null,"error":{"code":-32600,"message":"JSON-RPC version not supported"}})"},
        {R"({"id":"a","jsonrpc":"2.0"})",
         R"({"jsonrpc":"2.0","error":{"code":-32600,"message":"Missing method"},"id":"a"})"},
        {R"({"method":5})", R"({"result":null,"error":{"code":-32600,"message":"Method must be a string"}})"},
        {R"({"method":"m","params":5})",
         R"({"result":null,"error":{"code":-32600,"message":"Params must be an array or object"}})"},
    };
    for (const auto& [request, reply] : cases) EXPECT_EQ(Answer(request), reply) << request;
}

TEST(JSONRPCRequest, OnlyTheNewFormHasNotifications)
{
    const auto is_notification = [](const char* request) {
        JSONRPCRequest call;
        call.parse(UniValue::Parse(request).value());
        // Null or missing params become an empty array, so methods need not tell them apart.
        EXPECT_TRUE(call.params.IsArray());
        return call.IsNotification();
    };
    EXPECT_TRUE(is_notification(R"({"jsonrpc":"2.0","method":"m","params":null})"));
    // A null id is still an id, so this request expects a reply.
    EXPECT_FALSE(is_notification(R"({"jsonrpc":"2.0","method":"m","id":null})"));
    EXPECT_FALSE(is_notification(R"({"method":"m"})"));
}

TEST(JSONRPCBatchReply, RepliesComeInTheOrderOfTheRequests)
{
    // The id is the index in the result, whose size is the number of replies. Of two replies with
    // id 2 the later stays, and index 1, which nobody answered, is null.
    const auto replies =
        ProcessJSONRPCBatchReply(UniValue::Parse(R"([{"id":2},{"id":0},{"id":2,"x":1}])").value());
    ASSERT_EQ(replies.size(), 3);
    EXPECT_EQ(replies[0].Write(), R"({"id":0})");
    EXPECT_TRUE(replies[1].IsNull());
    EXPECT_EQ(replies[2].Write(), R"({"id":2,"x":1})");

    // In a batch of one only id 0 fits, so 1 is out of range.
    for (const char* wrong : {"{}", "[1]", R"([{"id":1}])", R"([{"id":-1}])", R"([{"id":1.5}])", "[{}]"}) {
        EXPECT_THROW(ProcessJSONRPCBatchReply(UniValue::Parse(wrong).value()), std::runtime_error) << wrong;
    }
}
