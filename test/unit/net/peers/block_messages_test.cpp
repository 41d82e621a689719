/*
 * Checks how the node answers requests for headers and blocks, and what it does with those that
 * peers send. A test builds a chain, connects peers, lets them say something and then looks at the
 * messages they heard, at the tip or at whether they were disconnected. Messages that were heard
 * once are gone, so each look covers what came since the last one. The fixtures set small limits
 * for headers, which short chains can exceed, and the helpers for merged mining make headers with
 * proofs as large as a test needs.
 */
#include "consensus/proof_of_work.h"
#include "primitives/auxpow.h"
#include "test/support/merged_mining.h"
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The size of a header that carries no proof of another chain.
constexpr uint32_t HEADER_BYTES = 80;

class BlockMessagesTest : public PeerManagerTest
{
protected:
    // With a limit of five headers, a chain of seven blocks is enough to exceed it.
    explicit BlockMessagesTest(PeerManager::Options options = {.deterministic_rng = true,
                                                               .max_headers_result = 5})
        : PeerManagerTest{options}
    {
    }

    static CBlockLocator LocatorOf(const uint256& hash) { return {{hash}}; }
    uint256 GenesisHash() const { return chain.params->genesis.GetHash(); }

    // The number of headers in the answer, or none when there is no answer.
    std::optional<uint64_t> AskForHeaders(TestPeer& peer, const CBlockLocator& locator, const uint256& stop)
    {
        peer.Say(NetMsgType::GETHEADERS, locator, stop);
        std::optional<DataStream> payload = peer.HeardPayload(NetMsgType::HEADERS);
        // Silence and an empty list are different answers: the first gives none, the second gives
        // 0.
        if (!payload) return std::nullopt;
        const uint64_t count = ReadCompactSize(*payload);
        // In the message, each header is followed by one byte for its number of transactions,
        // which is zero. Three headers take 3 * 81 = 243 bytes. This holds as long as none of them
        // carries a proof.
        EXPECT_EQ(payload->size(), count * (HEADER_BYTES + 1));
        return count;
    }
};

// With so many bytes in the coinbase of the other chain.
std::shared_ptr<CBlock> MakeMergedMinedBlock(RegtestChain& chain, const CBlockIndex& parent,
                                             size_t padding = 0)
{
    const Consensus::ConsensusParams& params = chain.params->consensus;
    std::shared_ptr<CBlock> block = chain.MakeBlock(parent);
    // The shift binds first: the chain ID fills the bits from 16 upwards, and 4 stays in the lower
    // ones. It has to be set before the proof is attached, because the proof is for the block's
    // hash, which covers the version.
    block->nVersion = 4 | params.auxpowChainId << 16;
    CPureHeader& proof = AttachProof(*block);
    // A finished transaction cannot be changed, so a copy gets the padding and takes its place.
    // Even without padding, an output is added.
    CMutableTransaction coinbase{*block->auxpow->parentCoinbase};
    coinbase.vout.emplace_back(0, CScript{}.AppendPushData(std::vector<unsigned char>(padding)));
    block->auxpow->parentCoinbase = MakeTransactionRef(std::move(coinbase));
    // The coinbase is the one transaction of the other block, so its hash is the Merkle root. It
    // has changed with the padding, and the nonce can be sought only after the root is right. The
    // hash of the other header is measured against the target of our own block.
    proof.hashMerkleRoot = block->auxpow->parentCoinbase->GetHash();
    while (!CheckProofOfWorkHash(proof.GetHash(), block->nBits, params)) ++proof.nNonce;
    return block;
}

// A chain of headers with large proofs.
std::vector<CBlockHeader> MakeLargeHeaders(RegtestChain& chain, const CBlockIndex& parent, size_t count)
{
    // A copy of the index entry plays the parent of each next header, so the node need not know
    // any of them. Its hash and time move on with every round, while the other fields, the height
    // among them, remain those of the parent.
    CBlockIndex last{parent};
    uint256 hash = last.GetBlockHash();
    std::vector<CBlockHeader> headers;
    while (headers.size() < count) {
        // The entry holds a pointer, not the hash itself. It points to the local variable, which
        // gets a new value at the end of each round, so the entry must not outlive this function.
        last.phashBlock = &hash;
        // This keeps the header part of the block, together with its proof.
        headers.push_back(*MakeMergedMinedBlock(chain, last, /*padding=*/950'000));
        last.nTime = headers.back().nTime;
        hash = headers.back().GetHash();
    }
    return headers;
}

// Room for three headers, and none for a fourth.
class HeadersByteLimitTest : public BlockMessagesTest
{
protected:
    // The limits count 80 bytes for a header, without the byte that follows it in the message. The
    // number of headers is not set here, so the limit of five from the base class does not apply.
    explicit HeadersByteLimitTest(uint32_t max_headers_bytes = 3 * HEADER_BYTES)
        : BlockMessagesTest{{.deterministic_rng = true,
                             .max_headers_bytes = max_headers_bytes,
                             .headers_bytes_soft_limit = 3 * HEADER_BYTES}}
    {
    }
};

// A disk that finds one header in the time that there is before others are heard.
class SlowHeadersTest : public BlockMessagesTest
{
protected:
    // A turn of zero milliseconds is over after one header, so an answer with all three blocks
    // needs several turns.
    SlowHeadersTest()
        : BlockMessagesTest{{.deterministic_rng = true, .headers_turn = std::chrono::milliseconds{0}}}
    {
        chain.MineBlocks(3);
    }
};

} // namespace

TEST_F(SlowHeadersTest, OthersAreHeardWhileHeadersAreRead)
{
    TestPeer& first = ConnectPeer();
    TestPeer& second = ConnectPeer();
    TestPeer& chosen = ConnectPeer({.type = ConnectionType::OUTBOUND_FULL_RELAY}, {});
    const CBlockLocator locator = LocatorOf(GenesisHash());
    first.Queue(NetMsgType::GETHEADERS, locator, uint256{});
    // Process takes one step and tells whether there is more to do. One header of three has been
    // read, so there is.
    EXPECT_TRUE(first.Process());
    // Headers are kept for one stranger at a time, but a single one is found at once.
    second.Say(NetMsgType::GETHEADERS, LocatorOf(chain.Tip()->pprev->GetBlockHash()), uint256{});
    // The locator names the parent of the tip, which leaves one header to send.
    EXPECT_THAT(second.HeardTypes(), ElementsAre("headers"));
    second.Say(NetMsgType::GETHEADERS, locator, uint256{});
    // The first peer's answer is unfinished, so this longer one has to wait.
    EXPECT_THAT(second.HeardTypes(), IsEmpty());
    // A peer that we chose does not wait behind strangers.
    EXPECT_EQ(AskForHeaders(chosen, locator, {}), 3u);
    EXPECT_THAT(first.HeardTypes(), IsEmpty());

    first.Say(NetMsgType::PING, uint64_t{1});
    // The answers keep the order of the requests: the ping is answered after the headers that were
    // asked for before it.
    EXPECT_THAT(first.HeardTypes(), ElementsAre("headers", "pong"));
    second.Say(NetMsgType::PING, uint64_t{1});
    // The first answer is complete, which makes room for this one.
    EXPECT_THAT(second.HeardTypes(), ElementsAre("headers", "pong"));
}

TEST_F(SlowHeadersTest, WhoAsksAgainAndAgainLeavesOthersTheirTurn)
{
    TestPeer& greedy = ConnectPeer();
    TestPeer& other = ConnectPeer();
    const CBlockLocator locator = LocatorOf(GenesisHash());
    for (int i = 0; i < 2; ++i) greedy.Queue(NetMsgType::GETHEADERS, locator, uint256{});
    other.Queue(NetMsgType::GETHEADERS, locator, uint256{});
    size_t answers = 0;
    // Both peers take steps in turn until the other one has its answer. HeardTypes empties the
    // list, so no answer is counted twice. If the second request of the greedy peer went first,
    // the count would be 2.
    do {
        greedy.Process();
        answers += greedy.HeardTypes().size();
        other.Process();
    } while (other.HeardTypes().empty());
    EXPECT_EQ(answers, 1U);
}

TEST_F(BlockMessagesTest, HeadersFollowTheForkUpToTheStopOrTheLimit)
{
    chain.MineBlocks(7);
    const auto hash_at = [&](int height) {
        const UniqueLock lock{cs_main};
        return chain.chainman->ActiveChain()[height]->GetBlockHash();
    };
    const uint256 unknown = *ParseUint256Hex(std::string(64, 'a'));
    TestPeer& peer = ConnectPeer();
    // Blocks 1 to 5, cut off by the limit.
    EXPECT_EQ(AskForHeaders(peer, LocatorOf(GenesisHash()), {}), 5u);
    // Blocks 5 to 7, up to the tip.
    EXPECT_EQ(AskForHeaders(peer, LocatorOf(hash_at(4)), {}), 3u);
    // Blocks 5 and 6: the stop is part of the answer.
    EXPECT_EQ(AskForHeaders(peer, LocatorOf(hash_at(4)), hash_at(6)), 2u);
    // When no hash of the locator is known, the answer starts after genesis.
    EXPECT_EQ(AskForHeaders(peer, LocatorOf(unknown), hash_at(1)), 1u);
    // Who is at the tip already gets an empty list and not silence.
    EXPECT_EQ(AskForHeaders(peer, LocatorOf(hash_at(7)), {}), 0u);
    // Without a locator, the stop is the one header that is asked for.
    EXPECT_EQ(AskForHeaders(peer, {}, hash_at(3)), 1u);
    EXPECT_EQ(AskForHeaders(peer, {}, unknown), std::nullopt);
}

TEST_F(BlockMessagesTest, NobodyWaitsForHeadersOfANodeThatImportsBlocks)
{
    chain.Mine();
    TestPeer& peer = ConnectPeer();
    chain.chainman->m_blockman.m_importing = true;
    // There is a block to show, but the answer is empty. It comes at once, so the peer does not
    // have to wait for a timeout.
    EXPECT_EQ(AskForHeaders(peer, LocatorOf(GenesisHash()), {}), 0u);
}

TEST_F(BlockMessagesTest, BlocksThatWereNeverOnTheChainAreNotShown)
{
    chain.Mine();
    // It has the same parent as the tip and came later, so it is stored without becoming part of
    // the chain.
    const std::shared_ptr<CBlock> rival = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(rival));
    TestPeer& peer = ConnectPeer();
    EXPECT_EQ(AskForHeaders(peer, {}, rival->GetHash()), std::nullopt);
    // Both get the same reply, so a peer cannot find out that the node has the rival.
    for (const uint256& hash : {rival->GetHash(), uint256{}}) { // like one that is not there
        peer.Say(NetMsgType::GETDATA, std::vector<CInv>{{MSG_WITNESS_BLOCK, hash}});
        EXPECT_THAT(peer.HeardTypes(), testing::ElementsAre("notfound"));
    }
}

TEST_F(BlockMessagesTest, LongLocatorsEndTheConnection)
{
    for (const std::string_view type : {NetMsgType::GETHEADERS, NetMsgType::GETBLOCKS}) {
        // The connection ends within each round, so each type of message needs a new peer.
        TestPeer& peer = ConnectPeer();
        peer.Say(type, CBlockLocator{std::vector<uint256>(101)}, uint256{});
        EXPECT_FALSE(peer.IsDisconnected());
        peer.Say(type, CBlockLocator{std::vector<uint256>(102)}, uint256{});
        EXPECT_TRUE(peer.IsDisconnected());
    }
}

TEST_F(BlockMessagesTest, TooManyHeadersArePunished)
{
    TestPeer& peer = ConnectPeer();
    std::vector<CBlockHeader> headers;
    // One more than the five that the fixture allows.
    for (int i = 0; i < 6; ++i) {
        headers.push_back(*chain.MakeBlock(*chain.Tip()));
    }
    peer.Queue(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
    peer.Process();
    peer.Pass();
    EXPECT_TRUE(peer.IsDisconnected());
}

TEST_F(BlockMessagesTest, ANewBlockBecomesTheTipAndAChangedOneIsPunished)
{
    TestPeer& peer = ConnectPeer();
    const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
    SetMockTime(block->GetBlockTime());
    CBlock changed{*block};
    // The header stays as it is, and so does the block's hash, but two transactions no longer give
    // the Merkle root of one. The true block comes after this copy, so its hash must not be
    // remembered as invalid.
    changed.vtx.push_back(changed.vtx[0]);

    TestPeer& liar = ConnectPeer();
    liar.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, changed));
    liar.Pass();
    EXPECT_TRUE(liar.IsDisconnected());
    peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *block));
    peer.Pass();
    EXPECT_FALSE(peer.IsDisconnected());
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
}

// They are read on other threads while they wait.
TEST_F(BlockMessagesTest, LargeBlocksWaitForTheirTurn)
{
    const auto make_block = [&](const CBlockIndex& parent) {
        const std::shared_ptr<CBlock> block = chain.MakeBlock(parent);
        CMutableTransaction coinbase{*block->vtx[0]};
        coinbase.vout.resize(3'000, {0, AnyoneCanSpendScript()});
        block->vtx[0] = MakeTransactionRef(std::move(coinbase));
        // The new outputs change the Merkle root, so the work has to be done again.
        chain.Solve(*block);
        return block;
    };
    const std::shared_ptr<CBlock> first = make_block(*chain.Tip());
    const std::shared_ptr<CBlock> rival = make_block(*chain.Tip());
    SetMockTime(first->GetBlockTime());
    std::vector<unsigned char> cut_off;
    ByteVectorWriter{cut_off, 0} << WithParams(WITH_WITNESS, *first);
    // The end of the block is missing, so the message cannot be read as a block. It is queued
    // before the complete one, and must neither hold that up nor cost the connection.
    cut_off.resize(69'000);

    TestPeer& peer = ConnectPeer();
    peer.Queue(NetMsgType::BLOCK, std::span{cut_off});
    peer.Queue(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *first));
    peer.Queue(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *rival));
    while (chain.Tip()->nHeight == 0 && peer.Process()) continue;
    EXPECT_EQ(chain.Tip()->GetBlockHash(), first->GetHash());
    EXPECT_FALSE(peer.IsDisconnected());
    // The last one is still being read when the connection ends.
}

// Of all valid ones, it needs the most memory for each byte of its message.
TEST_F(PeerManagerWithCoinsTest, ABlockOfTheSmallestTransactionsIsTaken)
{
    std::vector<TransactionRef> payments{MakeTransactionRef(chain.Spend(*coins[0], 0))};
    // Each payment spends the one before it, so they have to stand in this order in the block.
    while (payments.size() < 1'000) {
        payments.push_back(MakeTransactionRef(chain.Spend(*payments.back(), 0)));
    }
    const std::shared_ptr<const CBlock> block = chain.MakeBlock(*chain.Tip(), payments);
    SetMockTime(block->GetBlockTime());
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *block));
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
}

// A peer can keep them waiting, and they take many times the memory of their messages.
TEST_F(BlockMessagesTest, BlocksOfWorthlessTransactionsAreNotReadAhead)
{
    CMutableTransaction items;
    items.vin.emplace_back();
    // One transaction with 70,000 witness items, of which all but the first are empty. An item
    // takes one byte in the message, but a whole vector in memory.
    items.vin[0].scriptWitness.stack.resize(70'000);
    items.vin[0].scriptWitness.stack[0] = {1};
    const std::vector<TransactionRef> empty_ones(7'000, MakeTransactionRef(CMutableTransaction{}));
    for (const std::vector<TransactionRef>& transactions : {empty_ones, {MakeTransactionRef(items)}}) {
        CBlock block{*chain.MakeBlock(*chain.Tip())};
        block.vtx = transactions;
        CNetMessage message;
        message.m_type = NetMsgType::BLOCK;
        message.m_payload << WithParams(WITH_WITNESS, block);
        manager->MessageArrived(message);
        ASSERT_TRUE(message.m_block.valid());
        // The result is there, but holds no block: the attempt to read ahead was given up. get()
        // waits for the other thread.
        EXPECT_EQ(message.m_block.get(), nullptr);

        TestPeer& peer = ConnectPeer();
        // The same block now takes the usual way, where it is read when its turn comes, and it
        // costs the connection.
        peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, block));
        peer.Pass();
        EXPECT_TRUE(peer.IsDisconnected());
    }
}

TEST_F(BlockMessagesTest, ALongListOfBlocksGoesOnOnceItsEndWasFetched)
{
    chain.MineBlocks(502);
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::GETBLOCKS, LocatorOf(GenesisHash()), uint256{});
    peer.Pass();
    const std::vector<CInv> announced = peer.HeardItems(NetMsgType::INV);
    ASSERT_EQ(announced.size(), 500u);

    // The list ended at block 500 of 502. Fetching that last block makes the node announce its
    // tip, from which the peer learns that there is more to ask for.
    const std::vector<CInv> end{{MSG_WITNESS_BLOCK, announced.back().hash}};
    peer.Say(NetMsgType::GETDATA, end);
    EXPECT_EQ(peer.HeardItems(NetMsgType::INV),
              (std::vector<CInv>{{MSG_BLOCK, chain.Tip()->GetBlockHash()}}));
    peer.Say(NetMsgType::GETDATA, end);
    // The announcement is made once, and the same request later brings the block alone.
    EXPECT_THAT(peer.HeardItems(NetMsgType::INV), IsEmpty());

    // A node that keeps recent blocks alone shows nobody which others it still has.
    const TestPeer::Settings limited{.offered_services = NODE_NETWORK_LIMITED};
    // Heights 212 and 211, which are 290 and 291 blocks below the tip. The list starts with block
    // 1, so height h is at h - 1.
    for (const auto& [height, is_served] : {std::pair{502 - 290, true}, {502 - 291, false}}) {
        TestPeer& asking = ConnectPeer(limited, {});
        asking.Say(NetMsgType::GETDATA, std::vector<CInv>{{MSG_BLOCK, announced[height - 1].hash}});
        EXPECT_EQ(asking.HeardTypes().size(), is_served ? 1u : 0u);
        EXPECT_EQ(asking.IsDisconnected(), !is_served);
    }
}

TEST_F(PeerManagerTest, WhoSendsASpoiltCopyIsPunishedAndNobodyElse)
{
    chain.MineBlocks(chain.params->consensus.auxpowStartHeight);
    // It stays beside the chain, so nobody has judged it when the copy comes.
    const std::shared_ptr<CBlock> rival = MakeMergedMinedBlock(chain, *chain.Tip()->pprev);
    SetMockTime(rival->GetBlockTime());
    TestPeer& honest = ConnectPeer();
    honest.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *rival));

    CBlock copy{*rival};
    // A copied block shares its proof with the original. Without a proof of its own, the next line
    // would spoil the rival as well.
    copy.auxpow = std::make_shared<CAuxPow>(*rival->auxpow);
    // The block's hash does not cover the proof, so the copy goes by the same hash as the honest
    // block.
    copy.auxpow->parentBlock.hashMerkleRoot = {};
    TestPeer& stranger = ConnectPeer();
    stranger.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, copy));
    for (TestPeer* peer : {&honest, &stranger}) peer->Pass();
    EXPECT_FALSE(honest.IsDisconnected());
    EXPECT_TRUE(stranger.IsDisconnected());
}

// Each miner chooses how large his proofs are. All old peers at once could ask for two thousand of them.
TEST_F(PeerManagerTest, HeadersForAnOldPeerFitAMessage)
{
    chain.MineBlocks(chain.params->consensus.auxpowStartHeight);
    const uint256 fork = chain.Tip()->GetBlockHash();
    // The padding of 36 headers makes 32,400,000 bytes, and that of 35 makes 31,500,000. The size
    // of a message lies between them.
    for (int i = 0; i < 36; ++i) {
        ASSERT_TRUE(chain.Process(MakeMergedMinedBlock(chain, *chain.Tip(), /*padding=*/900'000)));
    }
    TestPeer& peer = ConnectPeer({}, {.version = HEADERS_BYTE_LIMIT_VERSION - 1});
    peer.Say(NetMsgType::GETHEADERS, CBlockLocator{{fork}}, uint256{});
    std::optional<DataStream> headers = peer.HeardPayload(NetMsgType::HEADERS);
    ASSERT_TRUE(headers);
    EXPECT_EQ(ReadCompactSize(*headers), 35u);
}

// The answer to another question would not go on from there, and end the synchronisation.
TEST_F(PeerManagerTest, WhoIsAskedForProofsAgainIsAskedForNoOtherHeaders)
{
    chain.MineBlocks(366);
    // This chain has enough work, but its proofs do not all find room.
    const std::vector<CBlockHeader> headers = MakeLargeHeaders(chain, *chain.Tip()->GetAncestor(150), 75);
    SetMockTime(chain.Tip()->GetBlockTime() + 48 * 60 * 60);
    ConnectPeer(); // as long as it is there, nobody else is asked for headers first
    TestPeer& peer = ConnectPeer();
    // The peer shows the same chain twice: first to prove its work, then again for the proofs that
    // were not kept. It sends 15 batches of 5, and the step of 5 has to divide the 75 headers.
    for (const bool is_second_time : {false, true}) {
        for (auto next = headers.begin(); next != headers.end(); next += 5) {
            // Before the very last batch the other peer goes, so from now on this one could be
            // asked for headers first. That would be a second request beside the one that goes on
            // with the proofs.
            if (is_second_time && next + 5 == headers.end()) peers.erase(peers.begin());
            // Leaves only what is said after the last batch to be counted at the end.
            peer.Heard();
            peer.Say(NetMsgType::HEADERS,
                     FieldAs<HeaderListFormatter>(std::vector<CBlockHeader>{next, next + 5}));
        }
    }
    peer.Pass();
    EXPECT_EQ(peer.HeardTypesAmong({"getheaders"}).size(), 1u);
}

TEST_F(BlockMessagesTest, WhoShowsALongChainHasTimeForIt)
{
    chain.MineBlocks(160);
    TestPeer& peer = ConnectPeer({.type = ConnectionType::OUTBOUND_FULL_RELAY}, {});
    // Five headers with 950,000 bytes of padding each are 4,750,000 bytes. At 50,000 bytes a
    // second, these take 95 seconds.
    const std::vector<CBlockHeader> headers = MakeLargeHeaders(chain, *chain.Tip()->GetAncestor(1), 5);
    peer.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));

    // Twenty minutes, and 95 seconds for 4,750,000 bytes.
    const auto is_asked_for_our_tip = [&] {
        peer.Pass();
        return !peer.HeardTypesAmong({"getheaders"}).empty();
    };
    peer.Heard(); // the request for what follows
    Wait(std::chrono::minutes{20} + std::chrono::seconds{95});
    EXPECT_FALSE(is_asked_for_our_tip());
    Wait(std::chrono::seconds{1});
    EXPECT_TRUE(is_asked_for_our_tip());
}

TEST_F(HeadersByteLimitTest, HoldsForPeersThatKnowOfIt)
{
    chain.MineBlocks(7);
    EXPECT_EQ(AskForHeaders(ConnectPeer(), LocatorOf(GenesisHash()), {}), 3u);
    // An older version gets all seven headers, 560 bytes, although both limits are 240.
    EXPECT_EQ(AskForHeaders(ConnectPeer({}, {.version = 70'016}), LocatorOf(GenesisHash()), {}), 7u);
}

namespace {

class OddHeadersByteLimitTest : public HeadersByteLimitTest
{
protected:
    // One byte less than three headers need: two take 160 bytes, and a third would make 240, which
    // is more than 239.
    OddHeadersByteLimitTest() : HeadersByteLimitTest{3 * HEADER_BYTES - 1} {}
};

} // namespace

TEST_F(OddHeadersByteLimitTest, AnswersEndBeforeTheHeaderThatExceedsIt)
{
    chain.MineBlocks(7);
    EXPECT_EQ(AskForHeaders(ConnectPeer(), LocatorOf(GenesisHash()), {}), 2u);
}
