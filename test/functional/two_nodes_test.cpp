#include "test/functional/node_process.h"
#include "test/functional/raw_peer.h"

#include <gtest/gtest.h>

namespace {

TEST(TwoNodes, ShorterSideOfASplitFollowsTheLongerOne)
{
    const NodeProcess first;
    const std::string common = first.Mine(2);
    NodeProcess second{{"-addnode=" + first.PeerAddress()}};
    second.WaitForTip(common);

    second.Stop();
    second.Start({});
    const std::string short_side = second.Mine(2, OTHER_ADDRESS);
    const std::string long_side = first.Mine(3);

    second.Stop();
    second.Start({"-addnode=" + first.PeerAddress()});
    second.WaitForTip(long_side);
    EXPECT_EQ(second.Height(), 5);
    EXPECT_EQ(second.Call("getblockheader", short_side)["confirmations"].get_int<int>(), -1);
    // Both sides hear of the next block, whoever finds it.
    first.WaitForTip(second.Mine(1));
}

TEST(RawPeer, PingIsAnswered)
{
    const NodeProcess node;
    RawPeer peer{node.PeerPort()};
    peer.Handshake();
    peer.Sync();
}

} // namespace
