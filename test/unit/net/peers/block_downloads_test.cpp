/*
 * Plays the peers of a node that downloads blocks, and checks which heights it asks each of them
 * for and whom it leaves. The blocks come from a chain mined apart from the node, so the node
 * starts at genesis and learns of them from the headers that ConnectWithHeaders sends. AskedFor
 * runs one pass and turns the requests into heights, and Deliver answers with the blocks of given
 * heights. Both look them up in what the constructor has filled, which no test changes.
 */
#include "test/unit/net/captured_log.h"
#include "test/unit/net/peers/test_peer.h"
#include "util/format.h"

#include <gmock/gmock.h>

#include <map>
#include <numeric>

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

class BlockDownloadsTest : public PeerManagerTest
{
protected:
    static constexpr int CHAIN_LENGTH = 1030;

    // Genesis is not stored, so the block of height h is blocks[h - 1].
    BlockDownloadsTest()
    {
        RegtestChain other{{.check_block_index = 0}};
        for (int i = 0; i < CHAIN_LENGTH; ++i) {
            blocks.push_back(other.Mine());
            heights[blocks.back()->GetHash()] = i + 1;
        }
    }

    TestPeer& ConnectWithHeaders(TestPeer::Settings settings, const TestPeer::Introduction& introduction,
                                 int count)
    {
        TestPeer& peer = ConnectPeer(std::move(settings), introduction);
        std::vector<CBlockHeader> headers;
        for (int i = 0; i < count; ++i) headers.push_back(*blocks[i]);
        peer.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
        // Drops what the node has answered so far, so that AskedFor sees the requests of later
        // passes alone.
        peer.Heard();
        return peer;
    }
    // The heights of the blocks that the node asks the peer for in the next pass.
    std::vector<int> AskedFor(TestPeer& peer)
    {
        peer.Pass();
        std::vector<int> asked;
        for (const CInv& item : peer.HeardItems(NetMsgType::GETDATA)) asked.push_back(heights.at(item.hash));
        return asked;
    }
    // Both ends are included: Range(1, 16) has 16 heights.
    static std::vector<int> Range(int first, int last)
    {
        std::vector<int> range(last - first + 1);
        std::iota(range.begin(), range.end(), first);
        return range;
    }
    void Deliver(TestPeer& peer, const std::vector<int>& wanted)
    {
        for (const int height : wanted) {
            peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *blocks[height - 1]));
        }
    }

    std::vector<std::shared_ptr<const CBlock>> blocks;
    std::map<uint256, int> heights;
};

} // namespace

TEST_F(BlockDownloadsTest, WhoKeepsTheWindowFromMovingIsLeft)
{
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    SetMockTime(blocks.back()->GetBlockTime());
    TestPeer& slow = ConnectWithHeaders(outbound, {}, CHAIN_LENGTH);
    TestPeer& quick = ConnectWithHeaders(outbound, {}, CHAIN_LENGTH);
    const CapturedLog log;
    EXPECT_EQ(AskedFor(slow), Range(1, 16));
    std::vector<int> delivered;
    // Blocks 1 to 16 are left to the slow peer, so this one gets the 1008 blocks from 17 to 1024.
    // Then the window of 1024 blocks above the tip is used up, and a pass asks for nothing.
    for (std::vector<int> asked = AskedFor(quick); !asked.empty(); asked = AskedFor(quick)) {
        delivered.insert(delivered.end(), asked.begin(), asked.end());
        Deliver(quick, asked);
    }
    EXPECT_EQ(delivered, Range(17, 1024));
    // Everything delivered rests on block 1, which is still missing.
    EXPECT_EQ(chain.Tip()->nHeight, 0);
    EXPECT_THAT(log.Text(), HasSubstr(tinyformat::formatString("Stall started peer=%d", slow.Node().m_id)));

    EXPECT_TRUE(IsLeftAfter(slow, 2s));
    EXPECT_THAT(log.Text(), HasSubstr("Increased stalling timeout temporarily to 4 seconds"));

    // Frees the 16 blocks that it owed, so that they can be asked for again. From here on, slow
    // must not be used.
    peers.erase(peers.begin()); // the slow one
    EXPECT_EQ(AskedFor(quick), Range(1, 16));
    Deliver(quick, Range(1, 16));
    EXPECT_EQ(chain.Tip()->nHeight, 1024);
    quick.Pass(); // moves the window
    EXPECT_EQ(AskedFor(quick), Range(1025, CHAIN_LENGTH));
    chain.signals.SyncWithValidationInterfaceQueue();
    EXPECT_THAT(log.Text(), HasSubstr("Decreased stalling timeout to 3 seconds"));
    EXPECT_THAT(log.Text(), HasSubstr("Decreased stalling timeout to 2 seconds"));
}

TEST_F(BlockDownloadsTest, WhoIsSlowDoesNotSetThePace)
{
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    SetMockTime(blocks.back()->GetBlockTime());
    TestPeer& slow = ConnectWithHeaders(outbound, {}, CHAIN_LENGTH);
    TestPeer& quick = ConnectWithHeaders(outbound, {}, CHAIN_LENGTH);
    TestPeer& idle = ConnectWithHeaders(outbound, {}, CHAIN_LENGTH);
    EXPECT_EQ(AskedFor(slow), Range(1, 16));
    for (std::vector<int> asked = AskedFor(quick); !asked.empty(); asked = AskedFor(quick)) {
        Deliver(quick, asked);
    }
    for (int height = 1; height <= 3; ++height) {
        Wait(1s);
        Deliver(slow, {height});
    }
    // The 13 blocks that slow still owes are asked for a second time.
    EXPECT_EQ(AskedFor(quick), Range(4, 16));
    EXPECT_EQ(AskedFor(idle), Range(1025, 1027)); // the window has moved by three blocks
    Deliver(quick, Range(4, 16));
    EXPECT_EQ(chain.Tip()->nHeight, 1024);

    // What it was asked for is still on its way. It gets no more to do than it has done.
    slow.Pass(); // moves the window
    // With the 13 that are late, these three make 16, as many as a peer is asked for at once.
    EXPECT_EQ(AskedFor(slow), Range(1028, 1030));
    for (int height = 4; height <= 16; ++height) {
        Wait(1s);
        Deliver(slow, {height});
        slow.Pass();
        EXPECT_FALSE(slow.IsDisconnected());
    }
    EXPECT_EQ(StatsOf(slow).heights_in_flight, Range(1028, 1030));
}

TEST_F(BlockDownloadsTest, APeerIsAskedForWhatItKeeps)
{
    Deliver(ConnectWithHeaders({}, {}, 1), {1}); // recent enough to end the initial download
    const struct {
        ServiceFlags services;
        std::vector<int> asked;
    } cases[]{
        {NODE_NETWORK | NODE_WITNESS, Range(2, 17)},
        {NODE_NETWORK_LIMITED | NODE_WITNESS, Range(15, 30)}, // the last 286 of 300
        {NODE_NETWORK, {}},                                   // no witnesses
        {NODE_WITNESS, {}},                                   // no blocks
    };
    // Of 300 headers, the last 286 begin at height 300 - 286 + 1 = 15, and the first 16 of them
    // are asked for.
    for (const auto& test : cases) {
        TestPeer& peer = ConnectWithHeaders({}, {.services = test.services}, 300);
        EXPECT_EQ(AskedFor(peer), test.asked);
        // Otherwise blocks 2 to 17 would still be under way from the first peer, and the second
        // would not be asked for 15 to 17.
        peers.pop_back();
    }
}
