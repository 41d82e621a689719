/*
 * Checks the sync of headers in two phases. In the first, headers are counted for their work and
 * leave just a few bits behind as commitments; once the work suffices, the same chain is asked for
 * again, compared with the bits and released. A test passes messages to ProcessNextHeaders, whose
 * flag says whether the message was full, and follows GetState and the locator for the next
 * request. Proofs of merged mining draw on a ProofMemory that can run out, in which case headers
 * have to be fetched once more.
 */
#include "kernel/chain_params.h"
#include "net/relay/headers_presync.h"
#include "primitives/auxpow.h"
#include "util/clock.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <span>

using State = HeadersSyncState::State;

// Headers without proof of work on top of the genesis block of regtest.
class HeadersPresyncTest : public testing::Test
{
protected:
    // start is built from params, which is therefore declared before it.
    HeadersPresyncTest() : start{params->genesis}
    {
        // The length of a chain is limited by the time since its start. This puts the clock far
        // enough ahead for the long chains below.
        SetMockTime(start.nTime + 10'000'000);
        start_hash = params->genesis.GetHash();
        start.phashBlock = &start_hash;
        start.nChainWork = GetBlockWork(start);
    }
    ~HeadersPresyncTest() override { SetMockTime(0); }

    // Links the headers by their hashes, beginning after start. Another nonce gives a different
    // chain with the same work.
    std::vector<CBlockHeader> MakeChain(int length, uint32_t nonce = 0, int32_t version = 1) const
    {
        std::vector<CBlockHeader> chain;
        uint256 previous{start_hash};
        for (int i = 0; i < length; ++i) {
            CBlockHeader header{};
            header.nVersion = version;
            header.hashPrevBlock = previous;
            header.nTime = start.nTime + i;
            header.nBits = start.nBits;
            header.nNonce = nonce;
            previous = header.GetHash();
            chain.push_back(header);
        }
        return chain;
    }
    // A chain of so many headers has just enough work.
    HeadersSyncState Sync(int needed_headers)
    {
        // The headers have the same nBits as start, so each adds the work of start once. The one
        // on top is for start itself.
        return {0, params->consensus, start, start.nChainWork * (needed_headers + 1), proof_memory};
    }
    // Gives the header a proof of about so many bytes.
    static void Prove(CBlockHeader& header, size_t bytes)
    {
        CMutableTransaction coinbase;
        coinbase.vin.resize(1);
        // The script of the parent's coinbase makes up the size.
        coinbase.vin[0].scriptSig.resize(bytes);
        header.auxpow = std::make_shared<CAuxPow>();
        header.auxpow->parentCoinbase = MakeTransactionRef(coinbase);
    }
    static std::vector<uint256> HashesOf(const std::vector<CBlockHeader>& headers)
    {
        std::vector<uint256> hashes;
        for (const CBlockHeader& header : headers) hashes.push_back(header.GetHash());
        return hashes;
    }

    const std::unique_ptr<const ChainParams> params{MakeRegTestParams({})};
    ProofMemory proof_memory;
    uint256 start_hash;
    CBlockIndex start;
};

TEST_F(HeadersPresyncTest, ReleasesHeadersOnceTheyCameTwice)
{
    // 2,000 headers where 1,500 suffice, so the first message of 1,000 leaves the first phase
    // unfinished.
    std::vector<CBlockHeader> chain{MakeChain(2'000)};
    Prove(chain[700], 100);
    HeadersSyncState sync{Sync(1'500)};

    const std::span<const CBlockHeader> headers{chain};
    auto result = sync.ProcessNextHeaders(headers.first(1'000), true);
    EXPECT_TRUE(result.success && result.request_more && result.pow_validated_headers.empty());
    EXPECT_EQ(sync.GetPresyncHeight(), 1'000);
    EXPECT_EQ(sync.GetPresyncTime(), chain[999].nTime);
    EXPECT_EQ(sync.NextHeadersRequestLocator().vHave, (std::vector{chain[999].GetHash(), start_hash}));

    // With enough work even a message that is not full asks for more: from the start.
    result = sync.ProcessNextHeaders(headers.subspan(1'000), false);
    EXPECT_TRUE(result.success && result.request_more && result.pow_validated_headers.empty());
    EXPECT_EQ(sync.GetState(), State::REDOWNLOAD);
    EXPECT_EQ(sync.NextHeadersRequestLocator().vHave, (std::vector{start_hash, start_hash}));

    // The second phase begins. These headers match, but are held back until more of the chain
    // confirms them.
    result = sync.ProcessNextHeaders(headers.first(1'000), true);
    EXPECT_TRUE(result.success && result.request_more && result.pow_validated_headers.empty());
    result = sync.ProcessNextHeaders(headers.subspan(1'000), true);
    EXPECT_TRUE(result.success && !result.request_more);
    // With the needed work reached a second time nothing is held back any longer: the whole chain
    // comes at once, with the proof of header 700.
    EXPECT_EQ(HashesOf(result.pow_validated_headers), HashesOf(chain));
    EXPECT_EQ(result.pow_validated_headers[700].auxpow, chain[700].auxpow);
    EXPECT_EQ(sync.GetState(), State::FINAL);
    EXPECT_TRUE(sync.NextHeadersRequestLocator().IsNull());
    // A finished sync takes no more headers.
    EXPECT_FALSE(sync.ProcessNextHeaders(headers, true).success);
}

TEST_F(HeadersPresyncTest, KeepsBackWhatTooFewCommitmentsConfirm)
{
    const std::vector<CBlockHeader> chain{MakeChain(20'000)};
    HeadersSyncState sync{Sync(20'000)};
    ASSERT_TRUE(sync.ProcessNextHeaders(chain, true).request_more);

    const std::span<const CBlockHeader> headers{chain};
    // In the second phase 14,827 headers are held back. One more lets out exactly one, the oldest.
    EXPECT_TRUE(sync.ProcessNextHeaders(headers.first(14'827), true).pow_validated_headers.empty());
    auto result = sync.ProcessNextHeaders(headers.subspan(14'827, 1), true);
    ASSERT_EQ(result.pow_validated_headers.size(), 1);
    EXPECT_EQ(result.pow_validated_headers[0].GetHash(), chain[0].GetHash());

    // A peer that ends too early still has its good headers released.
    result = sync.ProcessNextHeaders(headers.subspan(14'828, 2), false);
    EXPECT_TRUE(result.success && !result.request_more);
    EXPECT_EQ(HashesOf(result.pow_validated_headers), (std::vector{chain[1].GetHash(), chain[2].GetHash()}));
    EXPECT_EQ(sync.GetState(), State::FINAL);
}

TEST_F(HeadersPresyncTest, AnotherChainTheSecondTimeIsNoticed)
{
    // 32 commitments: one chain in four thousand million has the same bits by chance.
    const int length = 624 * 32;
    HeadersSyncState sync{Sync(length + 1)};
    ASSERT_TRUE(sync.ProcessNextHeaders(MakeChain(length + 1), true).request_more);
    // The other chain differs in its nonces alone. It has one header fewer than the work requires,
    // so it cannot end the phase by its length before its bits are compared.
    EXPECT_FALSE(sync.ProcessNextHeaders(MakeChain(length, /*nonce=*/1), true).success);
    EXPECT_EQ(sync.GetState(), State::FINAL);
}

TEST_F(HeadersPresyncTest, BadMessagesEndTheFirstPhase)
{
    const std::vector<CBlockHeader> chain{MakeChain(10)};
    const std::span<const CBlockHeader> headers{chain};

    HeadersSyncState unconnected{Sync(100)};
    // The first header is left out, so the message does not connect to start.
    EXPECT_FALSE(unconnected.ProcessNextHeaders(headers.subspan(1), true).success);
    EXPECT_EQ(unconnected.GetState(), State::FINAL);

    HeadersSyncState too_short{Sync(100)};
    // A message that is not full means the peer has no more. Ten headers of the hundred needed end
    // the sync, but the peer did nothing wrong, so success stays true.
    const auto result = too_short.ProcessNextHeaders(headers, false);
    EXPECT_TRUE(result.success && !result.request_more);
    EXPECT_EQ(too_short.GetState(), State::FINAL);

    // Two hours ahead at six blocks a second: 69 commitments.
    SetMockTime(start.nTime);
    // 7,200 seconds times 6 are 43,200 headers, and 43,200 / 624 is 69 and a bit. So 69 periods
    // pass and the seventieth is refused. The high work target keeps the sync in its first phase.
    HeadersSyncState too_long{Sync(1'000'000)};
    const std::vector<CBlockHeader> long_chain{MakeChain(624 * 70)};
    EXPECT_TRUE(too_long.ProcessNextHeaders(std::span{long_chain}.first(624 * 69), true).success);
    EXPECT_FALSE(too_long.ProcessNextHeaders(std::span{long_chain}.subspan(624 * 69), true).success);
}

// Serves a chain with more proofs than there is room for, in messages of 2,000 headers.
class LargeProofsTest : public HeadersPresyncTest
{
protected:
    static constexpr int LENGTH = 18'500;

    LargeProofsTest()
    {
        for (CBlockHeader& header : chain) Prove(header, 100);
        // These replace the small proofs of 92 headers, from 100 to 18,300, and come to about 83
        // million bytes.
        for (int i = 100; i < LENGTH; i += 200) Prove(chain[i], 900'000);
    }
    // Where the chain goes on that the other side asks for.
    size_t AskedFrom(const HeadersSyncState& sync) const
    {
        // The locator starts with the last header the sync has, so the answer begins right after
        // it. The start of the chain is not in hashes and means position 0.
        const uint256 last_known{sync.NextHeadersRequestLocator().vHave.front()};
        if (last_known == start_hash) return 0;
        return std::ranges::find(hashes, last_known) - hashes.begin() + 1;
    }
    auto Answer(HeadersSyncState& sync) const
    {
        const size_t from = AskedFrom(sync);
        // The last message has 500 headers, from 18,000 on, and is marked as not full.
        const size_t count = std::min<size_t>(2'000, LENGTH - from);
        return sync.ProcessNextHeaders(std::span{chain}.subspan(from, count), count == 2'000);
    }

    std::vector<CBlockHeader> chain{MakeChain(LENGTH, 0, CPureHeader::VERSION_AUXPOW)};
    // Taken before the constructor adds the proofs. That is fine because the hash of a header does
    // not cover its proof.
    const std::vector<uint256> hashes{HashesOf(chain)};
};

TEST_F(LargeProofsTest, WhatFoundNoRoomIsAskedForAgain)
{
    // 18,200 headers are needed, so the work suffices only in the tenth and last message.
    HeadersSyncState sync{Sync(LENGTH - 300)};
    std::vector<CBlockHeader> released;
    bool goes_on = true;
    for (int messages = 0; goes_on; ++messages) {
        // One pass takes ten messages. The limit stops a sync that would ask for the same headers
        // forever.
        ASSERT_LT(messages, 50);
        const auto result = Answer(sync);
        ASSERT_TRUE(result.success);
        for (const CBlockHeader& header : result.pow_validated_headers) released.push_back(header);
        goes_on = result.request_more;
    }
    // Asking again must not release a header twice, skip one or change the order.
    EXPECT_EQ(HashesOf(released), hashes);
    // Nor may a header be released without its proof because there was no room for it.
    EXPECT_TRUE(std::ranges::all_of(released, [](const auto& header) { return header.auxpow != nullptr; }));
    EXPECT_TRUE(proof_memory.Take(ProofMemory::LIMIT)); // all of it was given back
}

TEST_F(LargeProofsTest, OthersInTheirPlaceAreNoticed)
{
    HeadersSyncState sync{Sync(LENGTH - 300)};
    size_t from = 0;
    do {
        from = AskedFrom(sync);
        ASSERT_TRUE(Answer(sync).request_more);
    } while (AskedFrom(sync) == 0 || AskedFrom(sync) > from);
    std::vector<CBlockHeader> others{MakeChain(2'000, /*nonce=*/1, CPureHeader::VERSION_AUXPOW)};
    // Headers of another chain in answer to the repeated request end the sync.
    EXPECT_FALSE(sync.ProcessNextHeaders(others, true).success);
    EXPECT_EQ(sync.GetState(), State::FINAL);
}
