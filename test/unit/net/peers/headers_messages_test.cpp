/*
 * Checks what the node does with block headers: which it refuses, when it asks for more, which
 * blocks it fetches because of them, and how a long chain must show its work before it is stored.
 * OtherChain and NextHeaders make headers that the node has not seen, Say sends them, and
 * AskedFrom takes out the getheaders that may follow. Many punishments and repeated requests are
 * carried out only in a sending pass, so Pass must come before those checks. Two derived fixtures
 * lower the message limits to keep chains short.
 */
#include "consensus/proof_of_work.h"
#include "net/relay/compact_blocks.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/peers/test_peer.h"
#include "util/format.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::HasSubstr;
using tinyformat::formatString;

namespace {

class HeadersMessagesTest : public PeerManagerTest
{
protected:
    using PeerManagerTest::PeerManagerTest;

    // Headers that this node does not know, from the genesis block on.
    static std::vector<CBlockHeader> OtherChain(int length)
    {
        RegtestChain other{{.check_block_index = 0}};
        other.MakeBlock(*other.Tip()); // makes all that follow differ from the first blocks of every chain
        std::vector<CBlockHeader> headers;
        for (int i = 0; i < length; ++i) headers.push_back(*other.Mine());
        return headers;
    }
    // Headers on top of our chain.
    std::vector<CBlockHeader> NextHeaders(int count)
    {
        std::vector<CBlockHeader> headers;
        // A copy of the tip's entry stands in for the parent of each new block, so our chain stays
        // as it is. Its hash is read through a pointer to the local variable, which therefore has
        // to outlive the loop. Only hash and time move on; the height stays the tip's, which a
        // header does not show.
        CBlockIndex last{*chain.Tip()};
        uint256 hash = chain.Tip()->GetBlockHash();
        for (int i = 0; i < count; ++i) {
            last.phashBlock = &hash;
            const CBlockHeader header = *chain.MakeBlock(last);
            hash = header.GetHash();
            last.nTime = header.nTime;
            headers.push_back(header);
        }
        return headers;
    }
    static void Say(TestPeer& peer, const std::vector<CBlockHeader>& headers)
    {
        peer.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
    }
    // Where the node wants to go on from; none when it does not ask.
    static std::optional<uint256> AskedFrom(TestPeer& peer)
    {
        // Takes the request out, so a second call reports only a newer one. The first hash of a
        // locator is the newest block it names.
        std::optional<DataStream> request = peer.HeardPayload(NetMsgType::GETHEADERS);
        if (!request) return std::nullopt;
        CBlockLocator locator;
        *request >> locator;
        return locator.vHave.at(0);
    }
};

} // namespace

TEST_F(HeadersMessagesTest, HeadersMustProveTheirWorkAndFollowEachOther)
{
    const std::vector<CBlockHeader> headers = OtherChain(3);
    CBlockHeader unsolved = headers[0];
    // About half of all hashes meet the regtest target, so a few steps find a nonce that fails.
    while (CheckProofOfWorkHash(unsolved.GetHash(), unsolved.nBits, chain.params->consensus))
        ++unsolved.nNonce;
    const struct {
        std::vector<CBlockHeader> headers;
        std::string reason;
    } cases[]{
        {{unsolved}, "header with invalid proof of work"},
        {{headers[0], headers[2]}, "non-continuous headers sequence"},
        {{headers[1], headers[0]}, "non-continuous headers sequence"},
    };
    for (const auto& test : cases) {
        const CapturedLog log;
        TestPeer& peer = ConnectPeer();
        Say(peer, test.headers);
        EXPECT_THAT(log.Text(),
                    HasSubstr(formatString("Misbehaving: peer=%d: %s\n", peer.Node().m_id, test.reason)));
        // The message only marks the peer as misbehaving; the sending pass disconnects it.
        peer.Pass();
        EXPECT_TRUE(peer.IsDisconnected());
    }
}

TEST_F(HeadersMessagesTest, WhatDoesNotConnectIsAskedForOnceInTwoMinutes)
{
    const std::vector<CBlockHeader> headers = NextHeaders(2);
    TestPeer& peer = ConnectPeer();
    Say(peer, {}); // the answer to the request that opens a connection
    const uint256 tip = chain.Tip()->GetBlockHash();
    // The parent, headers[0], is unknown here, so the node asks from its own tip. The same header
    // brings no new request after 120 s, but does after 121 s. An empty answer ends the wait at
    // once.
    Say(peer, {headers[1]});
    EXPECT_EQ(AskedFrom(peer), tip);
    Wait(120s);
    Say(peer, {headers[1]});
    EXPECT_EQ(AskedFrom(peer), std::nullopt);
    Wait(1s);
    Say(peer, {headers[1]});
    EXPECT_EQ(AskedFrom(peer), tip);
    Say(peer, {}); // the peer has none, so we may ask again
    Say(peer, {headers[1]});
    EXPECT_EQ(AskedFrom(peer), tip);

    // Now we know what it spoke of.
    EXPECT_EQ(StatsOf(peer).sync_height, -1);
    // With the parent included the headers connect: two on top of the genesis block give height 2.
    Say(peer, headers);
    EXPECT_EQ(StatsOf(peer).sync_height, 2);
    peer.Pass();
    EXPECT_FALSE(peer.IsDisconnected());
}

TEST_F(HeadersMessagesTest, HeadersThatHaveComeGiveTimeForMore)
{
    const std::vector<CBlockHeader> headers = NextHeaders(2'000);
    Wait(30 * 24h);
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    TestPeer& peer = ConnectPeer(outbound, {});
    ConnectPeer(outbound, {}); // could take its place
    // These are 2,000 headers of 80 bytes, or 160,000 bytes, so the limit grows from about 904.3 s
    // to 907.5 s.
    Say(peer, headers);

    // To the quarter of an hour, and four seconds for as many thousand headers, come 3.2 for 160,000 bytes.
    EXPECT_TRUE(IsLeftAfter(peer, 907s));
}

TEST_F(HeadersMessagesTest, NewBlocksAreFetchedFromWhoAnnouncesThem)
{
    chain.Mine();
    const std::vector<CBlockHeader> headers = NextHeaders(18);
    Wait(1h); // or the last of them would come from too far in the future
    const auto first = [&](size_t count) { return std::vector(headers.begin(), headers.begin() + count); };
    // Of 17 announced blocks the first 16 are requested, as no more may be under way from one
    // peer. A single new block is requested in compact form, but only from a peer that has said it
    // knows that form.
    const struct {
        size_t count;
        bool knows_compact_blocks;
        std::vector<uint32_t> types;
    } cases[]{
        {18, true, {}}, // that may be another chain altogether
        {17, true, std::vector<uint32_t>(16, MSG_WITNESS_BLOCK)},
        {1, false, {MSG_WITNESS_BLOCK}},
        {1, true, {MSG_CMPCTBLOCK}},
    };
    for (const auto& test : cases) {
        // The cases announce the same blocks, and a block still under way from an earlier peer
        // would not be requested again. So each case needs a new peer, with the last one gone.
        TestPeer& peer = AddPeer({});
        peer.Introduce({});
        if (test.knows_compact_blocks) peer.Say(NetMsgType::SENDCMPCT, false, COMPACT_BLOCK_ENCODING);
        peer.Say(NetMsgType::VERACK);
        Say(peer, first(test.count));
        const std::vector<CInv> items = peer.HeardItems(NetMsgType::GETDATA);
        ASSERT_EQ(items.size(), test.types.size());
        for (size_t i = 0; i < items.size(); ++i) {
            EXPECT_EQ(items[i], (CInv{test.types[i], headers[i].GetHash()}));
        }
        EXPECT_EQ(StatsOf(peer).heights_in_flight.size(), items.size());
        peers.clear(); // and with the peer its requests
    }
}

TEST_F(HeadersMessagesTest, ABlockThatOthersHoldBackIsAskedForAgain)
{
    chain.Mine();
    const std::vector<CBlockHeader> headers = NextHeaders(1);
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    TestPeer& silent_stranger = ConnectPeer();
    TestPeer& stranger = ConnectPeer();
    TestPeer& silent = ConnectPeer(outbound, {});
    TestPeer& chosen = ConnectPeer(outbound, {});
    // The pass may itself send the request, so the order in which peers are tried below matters.
    const auto is_asked = [](TestPeer& peer) {
        peer.Pass();
        return !peer.HeardItems(NetMsgType::GETDATA).empty();
    };
    Say(silent_stranger, headers);
    EXPECT_FALSE(silent_stranger.HeardItems(NetMsgType::GETDATA).empty());
    for (TestPeer* peer : {&stranger, &silent, &chosen}) Say(*peer, headers);

    // Times count from the first request, made to silent_stranger at 0 s. At 3 s it is still too
    // early; at 4 s the outbound peer is asked, but not the stranger tried before it. The next
    // request needs more than 30 s from there: none at 34 s, one to chosen at 35 s.
    Wait(3s);
    EXPECT_FALSE(is_asked(silent));
    Wait(1s);
    EXPECT_FALSE(is_asked(stranger));
    EXPECT_TRUE(is_asked(silent));
    EXPECT_FALSE(is_asked(chosen));
    Wait(30s);
    EXPECT_FALSE(is_asked(chosen));
    Wait(1s);
    EXPECT_TRUE(is_asked(chosen));
    EXPECT_FALSE(is_asked(stranger));
}

TEST_F(HeadersMessagesTest, FourOutboundPeersWithOurTipAreProtected)
{
    const CapturedLog log;
    const CBlockHeader tip = *chain.Mine();
    for (int i = 0; i < 5; ++i) {
        // A peer that shows our own tip has a chain as good as ours. The first four such peers are
        // protected, the fifth is not.
        Say(ConnectPeer({.type = ConnectionType::OUTBOUND_FULL_RELAY}, {}), {tip});
        EXPECT_EQ(log.Text().find(formatString("Protecting outbound peer=%d from eviction",
                                               peers.back()->Node().m_id)) != std::string::npos,
                  i < 4);
    }
}

TEST_F(HeadersMessagesTest, HeadersRefusedForAFailedBlockAreAskedForOnceItIsReconsidered)
{
    const CBlockHeader failed = *chain.Mine();
    // Has to be made while the block that will fail is still the tip, since it builds on it.
    const std::shared_ptr<const CBlock> next = chain.MakeBlock(*chain.Tip());
    const uint256 genesis = chain.params->genesis.GetHash();
    CBlockIndex* const entry = chain.Tip();
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    TestPeer& syncing = ConnectPeer(outbound, {});
    TestPeer& announcing = ConnectPeer(outbound, {});
    for (TestPeer* peer : {&syncing, &announcing}) Say(*peer, {}); // answers what opens a connection

    BlockValidationState state;
    ASSERT_TRUE(chain.ActiveChainstate().InvalidateBlock(state, entry));
    // Both peers show the same two blocks, one by headers and one by a compact block. The node
    // refuses them without asking for more, yet has to remember that there was something to come
    // back to.
    Say(syncing, {failed, *next});
    announcing.Say(NetMsgType::CMPCTBLOCK, CBlockHeaderAndShortTxIDs{*next, 1});
    for (TestPeer* peer : {&syncing, &announcing}) {
        peer->Pass();
        EXPECT_EQ(AskedFrom(*peer), std::nullopt);
        EXPECT_FALSE(peer->IsDisconnected()); // it could not know
    }

    {
        const UniqueLock lock{cs_main};
        chain.chainman->m_tree.ClearFailure(*entry);
    }
    for (TestPeer* peer : {&syncing, &announcing}) {
        peer->Pass();
        // The request starts below the failed block, so the answer can bring both headers again,
        // and height 2 shows that they are now accepted. The next pass must not repeat the
        // request.
        EXPECT_EQ(AskedFrom(*peer), genesis);
        Say(*peer, {failed, *next});
        EXPECT_EQ(StatsOf(*peer).sync_height, 2);
        peer->Pass();
        EXPECT_EQ(AskedFrom(*peer), std::nullopt);
    }
}

TEST_F(HeadersMessagesTest, WhoeverFollowsABlockThatBrokeTheRulesIsLeft)
{
    const std::vector<CBlockHeader> headers = NextHeaders(2);
    // The first header must be in the block tree before it can be marked as failed. Below, one
    // peer shows it together with its child, the other the child alone; both are disconnected,
    // unlike the peers in the test above.
    Say(ConnectPeer(), {headers[0]});
    {
        const UniqueLock lock{cs_main};
        BlockTree& tree = chain.chainman->m_tree;
        tree.MarkFailed(*tree.Find(headers[0].GetHash()));
    }
    for (const auto& shown : {headers, {headers[1]}}) {
        TestPeer& peer = ConnectPeer({.type = ConnectionType::OUTBOUND_FULL_RELAY}, {});
        Say(peer, shown);
        peer.Pass();
        EXPECT_TRUE(peer.IsDisconnected());
    }
}

// A miner's clock may be fast, or ours slow: until the next block came, we would work on the old one.
TEST_F(HeadersMessagesTest, AHeaderThatCameTooEarlyIsAskedForWhenItsTimeHasCome)
{
    const std::shared_ptr<const CBlock> next = chain.MakeBlock(*chain.Tip());
    // A header may be up to two hours ahead of our clock. At this second it is exactly two hours
    // ahead and acceptable, one second earlier it is not.
    const int64_t valid_from = next->GetBlockTime() - 2 * 60 * 60;
    SetMockTime(valid_from - 10);
    TestPeer& peer = ConnectPeer();
    Say(peer, {}); // the answer to the request that opens a connection
    for (const bool as_compact_block : {false, true}) {
        SetMockTime(valid_from - 1);
        if (as_compact_block) {
            peer.Say(NetMsgType::CMPCTBLOCK, CBlockHeaderAndShortTxIDs{*next, 1});
        } else {
            Say(peer, {*next});
        }
        peer.Pass();
        EXPECT_EQ(AskedFrom(peer), std::nullopt);
        SetMockTime(valid_from);
        peer.Pass();
        EXPECT_EQ(AskedFrom(peer), next->hashPrevBlock);
        // Ends the wait for an answer. Otherwise the second round, just a second of mocked time
        // away, would send no request.
        Say(peer, {});
    }
    Say(peer, {*next});
    EXPECT_EQ(StatsOf(peer).sync_height, 1);
}

// ---- Messages that are full after three headers, or by their size ----

class ShortHeadersMessagesTest : public HeadersMessagesTest
{
protected:
    ShortHeadersMessagesTest() : HeadersMessagesTest{{.deterministic_rng = true, .max_headers_result = 3}} {}
};

TEST_F(ShortHeadersMessagesTest, AFullMessageLetsMoreBeExpected)
{
    chain.Mine();
    const std::vector<CBlockHeader> headers = NextHeaders(5);
    TestPeer& peer = ConnectPeer();
    // Three headers fill a message, so the node goes on from the last. The other two do not, and
    // it stops at height 1 + 5 = 6.
    Say(peer, {headers.begin(), headers.begin() + 3});
    EXPECT_EQ(AskedFrom(peer), headers[2].GetHash());
    Say(peer, {headers.begin() + 3, headers.end()});
    EXPECT_EQ(AskedFrom(peer), std::nullopt);
    EXPECT_EQ(StatsOf(peer).sync_height, 6);
}

TEST_F(ShortHeadersMessagesTest, AChainShowsItsWorkBeforeItIsStored)
{
    // With 150 blocks, a chain needs the work of seven to be of interest.
    chain.MineBlocks(150);
    // The genesis block counts towards the seven, so six of these headers are enough. The seventh
    // is for the end of the test, where it continues a stored chain.
    const std::vector<CBlockHeader> headers = OtherChain(7);
    const auto say = [&](TestPeer& peer, size_t from, size_t to) {
        Say(peer, {headers.begin() + from, headers.begin() + to});
    };
    const auto is_stored = [&](size_t i) {
        const UniqueLock lock{cs_main};
        return chain.chainman->m_tree.Find(headers[i].GetHash()) != nullptr;
    };
    {
        const CapturedLog log;
        TestPeer& peer = ConnectPeer();
        // A message that is not full promises no more headers, so a chain with too little work is
        // dropped at once.
        say(peer, 0, 2);
        EXPECT_THAT(log.Text(), HasSubstr("Ignoring low-work chain (height=2) from peer="));
        EXPECT_EQ(StatsOf(peer).presync_height, -1);
    }

    // A peer may give up.
    TestPeer& weary = ConnectPeer();
    // A full message may have a continuation, so the node only notes how far the chain has come.
    // The empty message below then ends this, and the height returns to -1.
    say(weary, 0, 3);
    EXPECT_EQ(AskedFrom(weary), headers[2].GetHash());
    EXPECT_EQ(StatsOf(weary).presync_height, 3);
    say(weary, 0, 0);
    EXPECT_EQ(StatsOf(weary).presync_height, -1);

    // Once the work is there, all is asked for again, and then stored.
    TestPeer& peer = ConnectPeer();
    say(peer, 0, 3);
    EXPECT_EQ(AskedFrom(peer), headers[2].GetHash());
    // Six headers reach the work, and the node starts again from the genesis block. In this second
    // round the first three are still held back; after six they are stored. That message was full
    // as well, so a request for more follows.
    say(peer, 3, 6);
    EXPECT_EQ(AskedFrom(peer), chain.params->genesis.GetHash());
    say(peer, 0, 3);
    EXPECT_EQ(AskedFrom(peer), headers[2].GetHash());
    EXPECT_FALSE(is_stored(0));
    say(peer, 3, 6);
    EXPECT_TRUE(is_stored(5));
    EXPECT_EQ(AskedFrom(peer), headers[5].GetHash());
    EXPECT_EQ(StatsOf(peer).presync_height, -1);
    // What continues a stored chain is judged with it.
    say(peer, 6, 7);
    EXPECT_TRUE(is_stored(6));
}

class HeadersBytesTest : public HeadersMessagesTest
{
protected:
    HeadersBytesTest()
        : HeadersMessagesTest{
              {.deterministic_rng = true, .max_headers_bytes = 240, .headers_bytes_soft_limit = 160}}
    {
    }
};

TEST_F(HeadersBytesTest, LimitsHoldForPeersThatKnowOfThem)
{
    chain.Mine();
    const std::vector<CBlockHeader> headers = NextHeaders(4);
    for (const int32_t version : {70'016, 70'017}) {
        const bool is_limited = version == 70'017;
        const CapturedLog log;
        // A header has 80 bytes. Under the limits one header (80) is below the soft limit of 160
        // and asks for nothing, two and three (160 and 240) count as full, and four (320) exceed
        // 240 and cost the connection. Version 70'016 is held to neither limit.
        for (const size_t count : {1, 2, 3, 4}) {
            TestPeer& peer = ConnectPeer({}, {.version = version});
            Say(peer, {headers.begin(), headers.begin() + count});
            EXPECT_EQ(AskedFrom(peer).has_value(), is_limited && (count == 2 || count == 3));
            peer.Pass();
            EXPECT_EQ(peer.IsDisconnected(), is_limited && count == 4);
        }
        EXPECT_EQ(log.Text().find("headers message size = 320") != std::string::npos, is_limited);
    }
}

TEST_F(HeadersBytesTest, AChainInMessagesThatAreFullByTheirSizeShowsItsWorkToo)
{
    chain.MineBlocks(150);
    const std::vector<CBlockHeader> headers = OtherChain(6);
    TestPeer& peer = ConnectPeer();
    // Two headers make 160 bytes, which is full by the soft limit, so the count of headers need
    // not be reached for the node to go on.
    for (const size_t end : {2, 4}) {
        Say(peer, {headers.begin() + end - 2, headers.begin() + end});
        EXPECT_EQ(AskedFrom(peer), headers[end - 1].GetHash());
        EXPECT_EQ(StatsOf(peer).presync_height, static_cast<int>(end));
    }
    Say(peer, {headers.begin() + 4, headers.end()});
    EXPECT_EQ(AskedFrom(peer), chain.params->genesis.GetHash());
}
