/*
 * Checks how the node answers requests for compact block filters, filter headers and checkpoints,
 * and which requests cost a peer its connection. The fixture mines a chain, builds a filter index
 * over it and waits until that has caught up; the tests then compare the answers with what the
 * index itself returns. Peers from ConnectLightClient are offered NODE_COMPACT_FILTERS, without
 * which such a request ends the connection.
 */
#include "index/block_filter_registry.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

#include <thread>

using testing::HasSubstr;

namespace {

constexpr uint8_t BASIC = 0;

class FilterRequestsTest : public PeerManagerTest
{
protected:
    // One above 2,000, so that there are two checkpoints, and the limits of 1,000 filters and
    // 2,000 hashes can both be exceeded by one.
    static constexpr int HEIGHT = 2001;

    FilterRequestsTest()
    {
        chain.MineBlocks(HEIGHT);
        CreateBlockFilterIndex({*chain.chainman, chain.signals, {}}, BlockFilterType::BASIC,
                               {.in_memory = true});
        // Lets the callbacks that mining has queued run out before the index starts; its sync
        // thread then works through the finished chain.
        chain.signals.SyncWithValidationInterfaceQueue();
        index = FindBlockFilterIndex(BlockFilterType::BASIC);
        FATAL_CHECK(index->Initialize());
        index->StartBackgroundSync();
        while (!index->Summarize().synced) std::this_thread::yield();
    }
    ~FilterRequestsTest() override
    {
        // The sync thread must have ended before its index is destroyed. The registry owns the
        // index, so the pointer is invalid after the last call.
        index->Interrupt();
        index->StopSync();
        DestroyAllBlockFilterIndexes();
    }

    TestPeer& ConnectLightClient()
    {
        return ConnectPeer({.offered_services = NODE_NETWORK | NODE_WITNESS | NODE_COMPACT_FILTERS}, {});
    }
    // The height must lie between 0 and the tip's, as GetAncestor returns null for others.
    const CBlockIndex& At(int height) const { return *chain.Tip()->GetAncestor(height); }

    BlockFilterIndex* index;
};

} // namespace

TEST_F(FilterRequestsTest, RangesOfFiltersAndHashesAreServed)
{
    TestPeer& peer = ConnectLightClient();
    peer.Say(NetMsgType::GETCFILTERS, BASIC, uint32_t{10}, At(12).GetBlockHash());
    std::vector<CNetMessage> answers = peer.Heard();
    ASSERT_EQ(answers.size(), 3u);
    for (int i = 0; i < 3; ++i) {
        uint8_t type;
        uint256 hash;
        std::vector<unsigned char> bytes;
        answers[i].m_payload >> type >> hash >> bytes;
        EXPECT_EQ(hash, At(10 + i).GetBlockHash());
        EXPECT_EQ(bytes, index->FindFilter(At(10 + i))->EncodedBytes());
    }

    // The answer carries the filter header before the range. From 0 there is none, so it is null;
    // from 11 it is that of block 10, followed by 13 - 11 = 2 hashes, for blocks 11 and 12.
    for (const uint32_t start : {0u, 11u}) {
        peer.Say(NetMsgType::GETCFHEADERS, BASIC, start, At(12).GetBlockHash());
        std::optional<DataStream> answer = peer.HeardPayload(NetMsgType::CFHEADERS);
        ASSERT_TRUE(answer);
        uint8_t type;
        uint256 stop;
        uint256 header;
        std::vector<uint256> hashes;
        *answer >> type >> stop >> header >> hashes;
        EXPECT_EQ(stop, At(12).GetBlockHash());
        ASSERT_EQ(hashes.size(), 13 - start);
        EXPECT_EQ(header.IsNull(), start == 0);
        // The hashes lead from this header to that of the last block.
        for (const uint256& hash : hashes) {
            HashingWriter hasher;
            hasher << hash << header;
            header = hasher.DoubleSha256();
        }
        EXPECT_EQ(header, index->FindFilterHeader(At(12)));
    }
}

TEST_F(FilterRequestsTest, FiltersGoOneAtATimeWhileThePeerTakesThem)
{
    TestPeer& peer = ConnectLightClient();
    // Queue leaves the message unprocessed, so that each Process can be watched. Two calls bring
    // one filter, a call during the pause brings none but reports work left, and the rest bring
    // the other two: 1 + 0 + 2 = 3.
    peer.Queue(NetMsgType::GETCFILTERS, BASIC, uint32_t{10}, At(12).GetBlockHash());
    EXPECT_TRUE(peer.Process());
    EXPECT_TRUE(peer.Process());
    EXPECT_EQ(peer.Heard().size(), 1u);
    peer.Node().m_pause_send = true;
    EXPECT_TRUE(peer.Process());
    EXPECT_EQ(peer.Heard().size(), 0u);
    peer.Node().m_pause_send = false;
    while (peer.Process()) continue;
    EXPECT_EQ(peer.Heard().size(), 2u);
}

TEST_F(FilterRequestsTest, FiltersThatAreNotAllThereAreNotSent)
{
    // The index stops before block 2002 is mined and so lacks its filter. The range holds 2001,
    // which is there, and 2002, which is not: the node sends neither and keeps the peer.
    index->Interrupt();
    index->StopSync();
    chain.MineBlocks(1);
    TestPeer& peer = ConnectLightClient();
    peer.Say(NetMsgType::GETCFILTERS, BASIC, uint32_t{HEIGHT}, chain.Tip()->GetBlockHash());
    EXPECT_TRUE(peer.Heard().empty());
    EXPECT_FALSE(peer.IsDisconnected());
}

TEST_F(FilterRequestsTest, EveryThousandthHeaderIsACheckpoint)
{
    TestPeer& peer = ConnectLightClient();
    for (const int stop : {999, 1000, 2001}) {
        peer.Say(NetMsgType::GETCFCHECKPT, BASIC, At(stop).GetBlockHash());
        std::optional<DataStream> answer = peer.HeardPayload(NetMsgType::CFCHECKPT);
        ASSERT_TRUE(answer);
        // Skips the filter type, one byte, and the stop hash, 32 bytes.
        answer->ignore(33);
        std::vector<uint256> headers;
        *answer >> headers;
        ASSERT_EQ(headers.size(), static_cast<size_t>(stop / 1000));
        for (size_t i = 0; i < headers.size(); ++i) {
            EXPECT_EQ(headers[i], index->FindFilterHeader(At(1000 * (i + 1))));
        }
    }
}

TEST_F(FilterRequestsTest, WhoAsksForTooMuchIsLeft)
{
    const CapturedLog log;
    const uint256 tip = chain.Tip()->GetBlockHash();
    // An empty reason marks a request that is served. Both ends of a range count: 1002 to 2001 are
    // 1,000 filters, 1001 to 2001 one too many. The log is shared by the cases, so each reason has
    // to be distinct, or an earlier line could satisfy a later check.
    const struct {
        std::string_view type;
        uint8_t filter_type;
        uint32_t start;
        uint256 stop;
        std::string reason;
    } cases[]{
        {NetMsgType::GETCFILTERS, BASIC, HEIGHT - 999, tip, ""},
        {NetMsgType::GETCFILTERS, BASIC, HEIGHT - 1000, tip, "too many cfilters/cfheaders: 1001 / 1000"},
        {NetMsgType::GETCFHEADERS, BASIC, HEIGHT - 1999, tip, ""},
        {NetMsgType::GETCFHEADERS, BASIC, HEIGHT - 2000, tip, "too many cfilters/cfheaders: 2001 / 2000"},
        {NetMsgType::GETCFHEADERS, BASIC, HEIGHT + 1, tip, "start height 2002 and stop height 2001"},
        {NetMsgType::GETCFHEADERS, 1, HEIGHT, tip, "unsupported block filter type: 1"},
        {NetMsgType::GETCFHEADERS, BASIC, HEIGHT, uint256{}, "requested invalid block hash"},
    };
    for (const auto& test : cases) {
        TestPeer& peer = ConnectLightClient();
        peer.Say(test.type, test.filter_type, test.start, test.stop);
        EXPECT_EQ(peer.IsDisconnected(), !test.reason.empty()) << test.reason;
        EXPECT_EQ(peer.Heard().empty(), !test.reason.empty());
        EXPECT_THAT(log.Text(), HasSubstr(test.reason));
    }
    // Nobody was told of filters.
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::GETCFCHECKPT, BASIC, tip);
    EXPECT_TRUE(peer.IsDisconnected());
}
