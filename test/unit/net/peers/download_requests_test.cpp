/*
 * Checks how long the node waits for headers and blocks that it has requested from a peer, when it
 * requests them again, and when it leaves the peer. A scripted TestPeer announces headers of a
 * chain mined elsewhere, Pass lets the node send its requests, and HeardItems takes them out for
 * comparison. The clock is mocked, so deadlines pass without real waiting.
 */
#include "test/unit/net/captured_log.h"
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

class DownloadRequestsTest : public PeerManagerTest
{
protected:
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};

    // The handshake, without the first sending pass.
    TestPeer& AddIntroduced(const TestPeer::Settings& settings)
    {
        TestPeer& peer = AddPeer(settings);
        // An outbound peer must get our version message from this pass first, or its own would
        // stay unprocessed. The final Heard drops the handshake's messages, so that later checks
        // see only new ones.
        peer.Pass();
        peer.Introduce({});
        peer.Say(NetMsgType::VERACK);
        peer.Heard();
        return peer;
    }
    static bool AsksForHeaders(TestPeer& peer)
    {
        // Runs a sending pass itself, so the first call after AddIntroduced is also the first
        // chance for a request.
        peer.Pass();
        return !peer.HeardTypesAmong({"getheaders"}).empty();
    }

    // Blocks that this node does not have yet, the oldest first.
    std::vector<std::shared_ptr<const CBlock>> MineElsewhere(int count)
    {
        std::vector<std::shared_ptr<const CBlock>> blocks;
        RegtestChain other;
        for (int i = 0; i < count; ++i) blocks.push_back(other.Mine());
        return blocks;
    }
    static void SendHeaders(TestPeer& peer, std::span<const std::shared_ptr<const CBlock>> blocks)
    {
        std::vector<CBlockHeader> headers;
        for (const auto& block : blocks) headers.push_back(*block);
        peer.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
    }
};

} // namespace

TEST_F(DownloadRequestsTest, OldHeadersComeFromOnePeerWhichMustDeliver)
{
    const CapturedLog log;
    // A month makes our tip old. At one block in ten minutes that is 30 * 24 * 6 = 4,320 blocks,
    // hence a limit of 900 s + 4.32 s.
    Wait(30 * 24h);
    TestPeer& first = AddIntroduced(outbound);
    TestPeer& second = AddIntroduced(outbound);
    EXPECT_TRUE(AsksForHeaders(first));
    EXPECT_FALSE(AsksForHeaders(second));

    // A quarter of an hour, and a millisecond for each of the 4,320 blocks that may be missing.
    EXPECT_TRUE(IsLeftAfter(first, 904s));
    EXPECT_THAT(log.Text(), HasSubstr("Timeout downloading headers, disconnecting peer="));
}

TEST_F(DownloadRequestsTest, CurrentHeadersAreAskedForEverywhere)
{
    TestPeer& first = AddIntroduced(outbound);
    TestPeer& second = AddIntroduced({});
    EXPECT_TRUE(AsksForHeaders(first));
    EXPECT_TRUE(AsksForHeaders(second));
}

TEST_F(DownloadRequestsTest, SixteenBlocksAreUnderWayAndTheFirstMustComeInTime)
{
    const std::vector<std::shared_ptr<const CBlock>> blocks = MineElsewhere(20);
    SetMockTime(blocks.back()->GetBlockTime());
    TestPeer& peer = ConnectPeer(outbound, {});
    SendHeaders(peer, blocks);
    peer.Pass();
    const std::vector<CInv> requested = peer.HeardItems(NetMsgType::GETDATA);
    ASSERT_EQ(requested.size(), 16u);
    EXPECT_EQ(requested[0], (CInv{MSG_WITNESS_BLOCK, blocks[0]->GetHash()}));

    // One delivered block frees one of the 16 places, and the seventeenth, blocks[16], takes it.
    // The peer is then left over blocks[1], which does not come.
    peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *blocks[0]));
    peer.Pass();
    EXPECT_THAT(peer.HeardItems(NetMsgType::GETDATA),
                testing::ElementsAre(CInv{MSG_WITNESS_BLOCK, blocks[16]->GetHash()}));
    EXPECT_EQ(chain.Tip()->nHeight, 1);

    EXPECT_TRUE(IsLeftAfter(peer, 600s));
}

TEST_F(DownloadRequestsTest, ABlockThatThePeerDoesNotHaveYetIsAskedForAgain)
{
    const std::vector<std::shared_ptr<const CBlock>> blocks = MineElsewhere(1);
    SetMockTime(blocks.back()->GetBlockTime());
    TestPeer& peer = ConnectPeer(outbound, {});
    SendHeaders(peer, blocks);
    // Sixty rounds of ten seconds: nine seconds after a NOTFOUND nothing is sent, after ten the
    // block is requested again. A NOTFOUND does not restart the block's deadline, so at 601 s the
    // peer is left although it has answered each request.
    for (int time = 0; time < 600; time += 10) {
        peer.Pass();
        const std::vector<CInv> requested = peer.HeardItems(NetMsgType::GETDATA);
        ASSERT_EQ(requested.size(), 1) << time;
        peer.Say(NetMsgType::NOTFOUND, requested);
        Wait(9s);
        peer.Pass();
        EXPECT_THAT(peer.HeardItems(NetMsgType::GETDATA), IsEmpty());
        Wait(1s);
    }
    Wait(1s);
    peer.Pass();
    EXPECT_TRUE(peer.IsDisconnected()); // it should not have announced it
}

TEST_F(DownloadRequestsTest, ALargeBlockThatIsArrivingGetsMoreTime)
{
    const auto blocks = MineElsewhere(20);
    SetMockTime(blocks.back()->GetBlockTime());
    TestPeer& peer = ConnectPeer(outbound, {});
    TestPeer& other = ConnectPeer(outbound, {}); // has the last four blocks to send
    for (TestPeer* sender : {&peer, &other}) {
        SendHeaders(*sender, blocks);
        sender->Pass();
    }

    // This transport plays the sender, to deliver a message in part. MarkBytesSent moves it on
    // from the header to the payload; without that, the second peek would show the header again.
    // The zeros of the payload are not parsed as a block, since the message stays incomplete.
    V1Transport transport{0};
    CSerializedNetMsg message{.m_payload = std::vector<unsigned char>(2'000'000),
                              .m_type = std::string{NetMsgType::BLOCK}};
    ASSERT_TRUE(transport.SetMessageToSend(message));
    bool complete = false;
    for (int part = 0; part < 2; ++part) { // the header, and half of the rest
        std::span<const unsigned char> bytes = transport.PeekBytesToSend(false).bytes;
        if (part == 1) bytes = bytes.first(1'000'000);
        ASSERT_TRUE(peer.Node().AbsorbReceivedBytes(bytes, complete));
        transport.MarkBytesSent(bytes.size());
    }
    ASSERT_FALSE(complete);

    EXPECT_TRUE(IsLeftAfter(peer, 900s + 2 * 320s));
}
