/*
 * Runs one or two nodes per test and checks how they connect, what they serve, and what they keep
 * on disk between runs. The tests look from outside, through RPC answers, files in the network
 * directory, the errors of a failed start, or a raw peer that speaks the protocol itself. Tests
 * about restarts use the same NodeProcess again, so the second start finds the directory of the
 * first.
 */
#include "test/functional/node_process.h"
#include "test/functional/raw_peer.h"
#include "util/uint256.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

namespace {

// The only peer, once the handshake with it is done.
UniValue AwaitPeer(const NodeProcess& node)
{
    while (true) {
        const UniValue peers = node.Call("getpeerinfo");
        // The version stays 0 until the peer's version message is read, so a listed peer alone is
        // not enough.
        if (peers.size() == 1 && peers[0]["version"].get_int<int>() != 0) return peers[0];
        std::this_thread::yield();
    }
}

TEST(PeerConnections, NodesEncryptUnlessOneOfThemCannot)
{
    for (const bool encrypted : {true, false}) {
        const NodeProcess listener{{encrypted ? "-v2transport=1" : "-v2transport=0"}};
        const NodeProcess caller;
        caller.Call("addnode", listener.PeerAddress(), "onetry");
        const UniValue listener_view = AwaitPeer(listener);
        const UniValue caller_view = AwaitPeer(caller);
        EXPECT_EQ(caller_view["transport_protocol_type"].get_str(), encrypted ? "v2" : "v1");
        // An encrypted session has an id of 32 bytes, shown as 64 hex digits; a plain connection
        // shows an empty string.
        EXPECT_EQ(caller_view["session_id"].get_str().size(), encrypted ? 64u : 0u);
        EXPECT_EQ(caller_view["session_id"], listener_view["session_id"]);
    }
}

TEST(PeerConnections, ANodeAddedTwiceIsReportedOnce)
{
    const std::string nobody = "127.0.0.1:1";
    const NodeProcess node{{"-addnode=" + nobody, "-addnode=" + nobody}};
    EXPECT_EQ(node.Call("getaddednodeinfo", nobody).size(), 1);
}

TEST(PeerConnections, BlockFiltersAreServedOnRequest)
{
    const NodeProcess node{{"-blockfilterindex=1", "-peerblockfilters=1"}};
    const uint256 tip = ParseUint256Hex(node.Mine(3)).value();
    while (!node.Call("getindexinfo")["basic block filter index"]["synced"].get_bool()) continue;
    node.Call("syncwithvalidationinterfacequeue"); // from then on the index hears of blocks later
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    peer.SendFields("getcfheaders", uint8_t{0}, uint32_t{1}, tip);
    RawPeer::Message answer = peer.ReceiveType("cfheaders");
    // Skips the filter type, the stop hash and the previous filter header; the filter hashes
    // follow, one for each of the blocks 1 to 3.
    answer.payload.ignore(1 + 32 + 32);
    std::vector<uint256> hashes;
    answer.payload >> hashes;
    EXPECT_EQ(hashes.size(), 3u);
}

TEST(PeerConnections, AnchorsLastFromACleanStopToTheNextStart)
{
    NodeProcess node;
    const auto anchors = node.NetworkDirectory() / "anchors.dat";
    node.Stop();
    // The file is written even though the node had no peers to remember.
    EXPECT_EQ(std::filesystem::file_size(anchors), 37u);
    node.Start();
    EXPECT_FALSE(std::filesystem::exists(anchors));
    node.Kill();
    EXPECT_FALSE(std::filesystem::exists(anchors));
}

TEST(PeerConnections, ATakenPortEndsTheStart)
{
    const NodeProcess node;
    const TemporaryDirectory directory;
    const ProcessEnd second = RunDaemon(
        {"-regtest", "-datadir=" + directory.Path().string(), "-server=0", "-bind=" + node.PeerAddress()});
    EXPECT_EQ(second.status, 1);
    EXPECT_EQ(second.errors, "Error: Unable to bind to " + node.PeerAddress() +
                                 " on this computer. Quorvane Core is probably already running.\n"
                                 "Error: Failed to listen on any port. Use -listen=0 if you want this.\n");
}

TEST(PeerConnections, BansSurviveARestart)
{
    NodeProcess node;
    // The 1000 counts seconds from now, but banned_until is a point in time. Equal values after
    // the restart show that it was stored and not counted anew.
    node.Call("setban", "1.2.3.4/24", "add", 1000);
    const UniValue bans = node.Call("listbanned");
    EXPECT_EQ(bans[0]["address"].get_str(), "1.2.3.0/24");
    node.Stop();
    node.Start();
    EXPECT_EQ(node.Call("listbanned")[0]["banned_until"], bans[0]["banned_until"]);
}

} // namespace
