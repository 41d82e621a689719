/*
 * Follows the book kept of blocks asked from peers: who was asked for what, since when the next
 * block is awaited and whether a peer is stalling. A request ends with Remove, or its block is
 * settled while the peer still owes an answer. The fixture holds cs_main throughout and sets a
 * mock clock, from which the requests take their times.
 */
#include "net/relay/block_requests.h"

#include "kernel/cs_main.h"
#include "util/clock.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>

using namespace std::chrono_literals;
using testing::ElementsAre;

class BlockRequestsTest : public testing::Test
{
protected:
    BlockRequestsTest()
    {
        SetMockTime(START);
        // The blocks differ in the first byte of their hash. They only point to the hashes, so the
        // array has to stay in place as long as they are used.
        for (size_t i = 0; i < hashes.size(); ++i) {
            *hashes[i].begin() = static_cast<unsigned char>(i);
            blocks[i].phashBlock = &hashes[i];
        }
    }
    // Gives the real clock back to later tests.
    ~BlockRequestsTest() override { SetMockTime(0s); }

    static constexpr std::chrono::seconds START{1'700'000'000};

    // Declared first so that it is released last, after the requests are gone.
    const UniqueLock<RecursiveMutex> lock{cs_main};
    std::array<uint256, 3> hashes;
    std::array<CBlockIndex, 3> blocks;
    BlockRequests requests;
};

TEST_F(BlockRequestsTest, EachPeerIsAskedOnceForABlock)
{
    BlockRequest& request = requests.Add(7, blocks[0]);
    requests.Add(3, blocks[0]);
    requests.Add(3, blocks[1]);
    // Asking the same peer again gives back the existing entry, which has not moved despite the
    // additions in between.
    EXPECT_EQ(&requests.Add(7, blocks[0]), &request);
    EXPECT_EQ(requests.Find(hashes[0], 7), &request);
    EXPECT_EQ(requests.Find(hashes[1], 7), nullptr);
    // The order is that of asking, not of the peers' numbers.
    EXPECT_THAT(requests.PeersAskedFor(hashes[0]), ElementsAre(7, 3));
    EXPECT_EQ(requests.FirstAskedFor(hashes[0]), 7);
    EXPECT_EQ(requests.FirstAskedFor(hashes[2]), std::nullopt);
    EXPECT_EQ(requests.Count(), 3u);

    requests.Remove(hashes[0], 7);
    EXPECT_THAT(requests.PeersAskedFor(hashes[0]), ElementsAre(3));
    // Peer 7 had no other request, so its record goes with the last one.
    EXPECT_EQ(requests.Of(7), nullptr);
    EXPECT_EQ(requests.PeerCount(), 1);
    requests.Add(7, blocks[0]);
    // Without a peer, the block is removed for everyone; peer 3 keeps its request for the other
    // block.
    requests.Remove(hashes[0]);
    EXPECT_FALSE(requests.Contains(hashes[0]));
    EXPECT_EQ(requests.CountOf(3), 1u);
    requests.ForgetPeer(3);
    EXPECT_EQ(requests.Count(), 0u);
}

TEST_F(BlockRequestsTest, TheTimeOfEachBlockBeginsWhenItIsNext)
{
    for (const CBlockIndex& block : blocks) requests.Add(1, block);
    SetMockTime(START + 10s);
    // Block 1 is not the next one due, so the time for block 0 runs on. When block 0 goes, block 2
    // is next and its time starts now.
    requests.Remove(hashes[1]);
    EXPECT_EQ(requests.Of(1)->first_since, START);
    requests.Remove(hashes[0]);
    EXPECT_EQ(requests.Of(1)->first_since, START + 10s);
}

TEST_F(BlockRequestsTest, APeerStallsUntilItSendsABlock)
{
    for (const CBlockIndex& block : blocks) requests.Add(1, block);
    EXPECT_TRUE(requests.NoteStalling(1, START));
    // A peer already stalling keeps its first time, and false says that nothing new was noted.
    EXPECT_FALSE(requests.NoteStalling(1, START + 1s));
    EXPECT_EQ(requests.Of(1)->stalling_since, START);
    // Any block from the peer ends the stalling, even the last of the three.
    requests.Remove(hashes[2]);
    EXPECT_EQ(requests.Of(1)->stalling_since, 0s);
}

// A request cannot be taken back: until the peer has answered, it has something to do.
TEST_F(BlockRequestsTest, WhoWasAskedForABlockStillSendsIt)
{
    requests.Add(1, blocks[0]);
    requests.Add(1, blocks[1]);
    requests.Add(2, blocks[0]).as_compact_block = true;
    requests.NoteStalling(1, START);
    // The block is no longer wanted, so it leaves Count, but both peers are still busy with it and
    // keep it in CountOf. Peer 1 has sent nothing, so it goes on stalling.
    requests.Settle(hashes[0]);
    EXPECT_FALSE(requests.Contains(hashes[0]));
    EXPECT_EQ(requests.Count(), 1u);
    EXPECT_EQ(requests.CountOf(1), 2u);
    EXPECT_EQ(requests.CountOf(2), 1u);
    EXPECT_EQ(requests.Of(1)->stalling_since, START);
    // Now the answer of peer 1 itself is in, which frees its place and ends the stalling.
    requests.Remove(hashes[0], 1);
    EXPECT_EQ(requests.CountOf(1), 1u);
    EXPECT_EQ(requests.Of(1)->stalling_since, 0s);
}

TEST_F(BlockRequestsTest, WhoRefusedABlockThatOthersSentOwesNothing)
{
    requests.Add(1, blocks[0]);
    requests.Add(2, blocks[0]);
    // The refusal may come before the block is settled, as here, or after it, as for peer 2 below.
    // Either way the peer has answered.
    requests.NoteRefusal(hashes[0], 1);
    requests.Settle(hashes[0]);
    EXPECT_EQ(requests.CountOf(1), 0u);
    requests.NoteRefusal(hashes[0], 2);
    EXPECT_EQ(requests.CountOf(2), 0u);
}
