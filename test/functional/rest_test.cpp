/*
 * Queries a node's REST interface over HTTP and checks statuses and bodies, with hashes from RPC
 * as the expected values. Each test starts its own node with -rest, without which the interface is
 * off.
 */
#include "system/files.h"
#include "test/functional/node_process.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace {

HttpReply Get(const NodeProcess& node, const std::string& path)
{
    return SendHttpRequest(node.RpcPort(), {"GET", "/rest/" + path, "", ""});
}

TEST(Rest, EveryFormatTellsTheSame)
{
    const NodeProcess node{{"-rest"}};
    const std::string hash = node.Call("getblockhash", 0).get_str();
    EXPECT_EQ(Get(node, "blockhashbyheight/0.hex").body, hash + "\n");
    EXPECT_EQ(Get(node, "blockhashbyheight/0.json").body, "{\"blockhash\":\"" + hash + "\"}\n");

    const HttpReply unknown = Get(node, "chaininfo.bin");
    EXPECT_EQ(unknown.status, 404);
    EXPECT_EQ(unknown.headers.at("content-type"), "text/plain");
    EXPECT_EQ(unknown.body, "output format not found (available: json)\r\n");
}

TEST(Rest, UnreadableFileFailsOneRequestAndNotTheNode)
{
    const NodeProcess node{{"-rest"}};
    const std::string hash = node.Mine(2);
    // The JSON form needs the undo data, for instance for fees, while the hex form is just the
    // block as stored. Emptying this file therefore breaks the first and not the second.
    std::filesystem::resize_file(node.NetworkDirectory() / "blocks" / "rev00000.dat", 0);
    EXPECT_EQ(Get(node, "block/" + hash + ".json").status, 500);
    EXPECT_EQ(Get(node, "block/" + hash + ".hex").status, 200);
}

TEST(Rest, CoinsOfUpTo15OutpointsAreLookedUp)
{
    const NodeProcess node{{"-rest"}};
    const auto status_for = [&](char count) {
        // One count byte, then 36 zero bytes per outpoint (32 of hash, 4 of index): 541 bytes for
        // 15. No such coins exist, which is no error.
        std::string body{count};
        body.append(36 * count, '\0');
        return SendHttpRequest(node.RpcPort(), {"POST", "/rest/getutxos.bin", "", body}).status;
    };
    EXPECT_EQ(status_for(1), 200);
    EXPECT_EQ(status_for(15), 200);
    EXPECT_EQ(status_for(16), 400);
}

} // namespace
