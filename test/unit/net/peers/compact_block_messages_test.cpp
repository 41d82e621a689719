/*
 * Checks the exchange of blocks in their short form, in which a peer sends a header with short
 * transaction IDs and the node fills in what it has. If something is missing, the node asks with
 * getblocktxn and gets blocktxn, or it falls back to the whole block. Most tests take a block from
 * NextBlock, let peers Announce it and look at what the node asks them for, which shows who gets
 * one of the few places for a block. Others ask the node for transactions of stored blocks, or
 * send headers whose proofs are padded.
 */
#include "consensus/proof_of_work.h"
#include "net/relay/compact_blocks.h"
#include "primitives/auxpow.h"
#include "test/support/merged_mining.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/peers/test_peer.h"

#include <gmock/gmock.h>

#include <filesystem>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class CompactBlockMessagesTest : public PeerManagerWithCoinsTest
{
protected:
    // A block with one transaction, which is not in the mempool yet.
    std::shared_ptr<CBlock> NextBlock()
    {
        const auto tx = MakeTransactionRef(RegtestChain::Spend(*coins[0], 10'000));
        std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip(), {tx});
        // The node's clock follows the block, so that the block is neither old nor in the future.
        SetMockTime(block->GetBlockTime());
        return block;
    }
    static void Announce(TestPeer& peer, const CBlock& block)
    {
        // The nonce is fixed, so the same block gets the same short IDs each time.
        peer.Say(NetMsgType::CMPCTBLOCK, CBlockHeaderAndShortTxIDs{block, 1});
    }
    bool IsTip(const CBlock& block) const { return chain.Tip()->GetBlockHash() == block.GetHash(); }
};

using ProofPaddingTest = PeerManagerTest;

} // namespace

TEST_F(CompactBlockMessagesTest, ABlockWhoseTransactionsAreHereNeedsNothingElse)
{
    const std::shared_ptr<CBlock> block = NextBlock();
    // The coinbase comes with the announcement, so with this one in the mempool the block is
    // complete.
    Submit(CMutableTransaction{*block->vtx[1]});
    TestPeer& peer = ConnectPeer();
    Announce(peer, *block);
    EXPECT_TRUE(IsTip(*block));
    EXPECT_THAT(peer.HeardTypes(), IsEmpty());
}

TEST_F(CompactBlockMessagesTest, MissingTransactionsAreAskedFor)
{
    const std::shared_ptr<CBlock> block = NextBlock();
    TestPeer& peer = ConnectPeer();
    Announce(peer, *block);
    BlockTxnRequest request;
    *peer.HeardPayload(NetMsgType::GETBLOCKTXN) >> request;
    EXPECT_EQ(request.block_hash, block->GetHash());
    // Position 0 is the coinbase, which was sent along.
    EXPECT_THAT(request.positions, ElementsAre(1));

    // Others do not get a say, unless we chose them for that.
    TestPeer& other = ConnectPeer();
    Announce(other, *block);
    EXPECT_THAT(other.HeardTypes(), IsEmpty());

    EXPECT_FALSE(IsTip(*block));
    // The transactions stand in the order of the positions that were asked for.
    peer.Say(NetMsgType::BLOCKTXN, BlockTxns{block->GetHash(), {block->vtx[1]}});
    EXPECT_TRUE(IsTip(*block));
}

TEST_F(CompactBlockMessagesTest, SilentPeersTakeNoPlaceOfThoseWhoSendTheBlock)
{
    const std::shared_ptr<CBlock> block = NextBlock();
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    const std::vector<CBlockHeader> headers{*block};
    for (int i = 0; i < 3; ++i) {
        TestPeer& silent = ConnectPeer(outbound, {});
        silent.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
        // The first peer is asked at once. Each later one has to wait until the request before it
        // is more than 30 seconds old.
        if (i > 0) Wait(31s);
        silent.Pass();
        ASSERT_EQ(silent.HeardItems(NetMsgType::GETDATA).size(), 1U);
    }
    TestPeer& peer = ConnectPeer();
    // Marks the peer as one that we chose to send us short forms unasked. Its announcement is
    // followed up although three others owe the block.
    peer.Node().m_bip152_highbandwidth_to = true;
    Announce(peer, *block);
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("getblocktxn"));
}

TEST_F(CompactBlockMessagesTest, WhoHoldsTransactionsBackLeavesAPlaceForAPeerOfOurChoice)
{
    const std::shared_ptr<CBlock> block = NextBlock();
    const TestPeer::Settings outbound{.type = ConnectionType::OUTBOUND_FULL_RELAY};
    Announce(ConnectPeer(outbound, {}), *block);
    // None of them ever sends what is missing. After the first peer and two strangers, there is
    // still a place for one more that we connected to ourselves.
    for (const bool is_inbound : {true, true, false}) {
        TestPeer& peer = is_inbound ? ConnectPeer() : ConnectPeer(outbound, {});
        peer.Node().m_bip152_highbandwidth_to = true;
        Announce(peer, *block);
        EXPECT_THAT(peer.HeardTypes(), ElementsAre("getblocktxn"));
    }
}

// A miner's only honest neighbour may have heard of the block from a hundred others first.
TEST_F(CompactBlockMessagesTest, StrangersDoNotHoldAShortFormBackForLong)
{
    const std::shared_ptr<CBlock> block = NextBlock();
    const std::vector<CBlockHeader> headers{*block};
    // This peer never said that it knows the short form, so it is asked for the full one.
    ConnectPeer().Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers)); // owes the whole block
    for (int i = 0; i < 4; ++i) {
        TestPeer& stranger = ConnectPeer();
        stranger.Say(NetMsgType::SENDCMPCT, false, COMPACT_BLOCK_ENCODING);
        stranger.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
        // A new stranger is asked after four seconds, not after the half minute that it takes for
        // a whole block.
        Wait(4s);
        stranger.Pass();
        EXPECT_THAT(stranger.HeardItems(NetMsgType::GETDATA),
                    ElementsAre(CInv{MSG_CMPCTBLOCK, block->GetHash()}));
        // The first and third stranger send nothing at all. The second and fourth send the short
        // form but not the missing transaction. Neither way keeps the next one from being asked.
        if (i % 2 == 0) continue;
        Announce(stranger, *block); // and keeps what is missing
        EXPECT_THAT(stranger.HeardTypes(), ElementsAre("getblocktxn"));
    }
}

TEST_F(CompactBlockMessagesTest, MuchOfABlockComesFromOnePeerAtATime)
{
    std::vector<TransactionRef> txs{coins[0]};
    // A chain of 21 payments, each spending the one before. The coin at the front is on the chain
    // already, so the block starts with the second entry. None of them is in the mempool, so all
    // 21 are missing.
    for (int i = 0; i < 21; ++i) txs.push_back(MakeTransactionRef(RegtestChain::Spend(*txs.back(), 0)));
    const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip(), {txs.begin() + 1, txs.end()});
    SetMockTime(block->GetBlockTime());
    const std::vector<CBlockHeader> headers{*block};
    ConnectPeer().Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers)); // owes the whole block
    using enum ConnectionType;
    // Each helper is asked for the short form, but not each for the 21 transactions that it lacks.
    // After four seconds, a stranger is not asked for so much while another peer owes the block. A
    // peer of our choice is, and after 31 seconds a stranger is too.
    for (const auto& [time, type, is_asked] :
         {std::tuple{4s, INBOUND, false},
          {4s, OUTBOUND_FULL_RELAY, true}, // strangers may pretend to send it
          {31s, INBOUND, true}}) {
        TestPeer& helper = ConnectPeer({.type = type}, {});
        helper.Say(NetMsgType::SENDCMPCT, false, COMPACT_BLOCK_ENCODING);
        helper.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
        Wait(time);
        helper.Pass();
        // Also takes this request out of the messages, before the answer to the short form is
        // looked at.
        EXPECT_EQ(helper.HeardItems(NetMsgType::GETDATA).size(), 1U);
        Announce(helper, *block);
        EXPECT_EQ(helper.HeardTypesAmong({"getblocktxn"}).size(), is_asked ? 1U : 0U);
    }
}

TEST_F(CompactBlockMessagesTest, WhoWasAskedForAShortFormStillHasToSendIt)
{
    const std::shared_ptr<CBlock> block = NextBlock();
    const std::vector<CBlockHeader> headers{*block};
    TestPeer& slow = ConnectPeer();
    slow.Say(NetMsgType::SENDCMPCT, false, COMPACT_BLOCK_ENCODING);
    slow.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
    EXPECT_THAT(slow.HeardItems(NetMsgType::GETDATA), ElementsAre(CInv{MSG_CMPCTBLOCK, block->GetHash()}));
    ConnectPeer().Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *block));
    ASSERT_TRUE(IsTip(*block));
    // The block has come from somebody else, but the request to this peer stays open until it
    // answers.
    EXPECT_EQ(StatsOf(slow).heights_in_flight.size(), 1U);
    Announce(slow, *block);
    // The answer closes the request, although the block is the tip by now.
    EXPECT_EQ(StatsOf(slow).heights_in_flight.size(), 0U);
}

// Others bring the blocks, and it would keep its place for ever.
TEST_F(CompactBlockMessagesTest, WhoRefusesAllBlocksIsLeft)
{
    TestPeer& honest = ConnectPeer();
    TestPeer& peer = ConnectPeer({.type = ConnectionType::OUTBOUND_FULL_RELAY}, {});
    for (const bool is_last : {false, true}) {
        // This names a transaction, so it must not count as a refusal in either round.
        peer.Say(NetMsgType::NOTFOUND, std::vector<CInv>{{MSG_WTX, {}}}); // says nothing of blocks
        ASSERT_FALSE(peer.IsDisconnected());
        const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
        peer.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(std::vector<CBlockHeader>{*block}));
        const std::vector<CInv> items = peer.HeardItems(NetMsgType::GETDATA);
        ASSERT_EQ(items.size(), 1U);
        // Refuses exactly what was asked for. The first time this is forgiven. When it happens
        // again 601 seconds later, with no block from this peer in between, the connection ends.
        peer.Say(NetMsgType::NOTFOUND, items);
        EXPECT_EQ(peer.IsDisconnected(), is_last);
        // The chain has to grow, so that the next round has a new block to ask for.
        honest.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *block));
        ASSERT_TRUE(IsTip(*block));
        Wait(601s);
    }
}

TEST_F(CompactBlockMessagesTest, ABlockFarAheadIsOnlyAHeader)
{
    // A chain of its own, three blocks longer than the node's. The node gets the headers of all
    // but the last block, and then the short form of that one, whose parents it does not have.
    RegtestChain other;
    std::vector<std::shared_ptr<const CBlock>> blocks;
    while (other.Tip()->nHeight < chain.Tip()->nHeight + 3) blocks.push_back(other.Mine());
    TestPeer& peer = ConnectPeer();
    std::vector<CBlockHeader> headers;
    for (size_t i = 0; i + 1 < blocks.size(); ++i) headers.push_back(*blocks[i]);
    peer.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
    peer.Heard();
    Announce(peer, *blocks.back());
    EXPECT_THAT(peer.HeardTypesAmong({"getblocktxn"}), IsEmpty());
    const UniqueLock lock{cs_main};
    // The header in the short form was taken in, even though its transactions were not asked for.
    EXPECT_TRUE(chain.chainman->m_tree.Find(blocks.back()->GetHash()));
}

TEST_F(CompactBlockMessagesTest, ABlockOfTooManyTransactionsTravelsInFull)
{
    std::vector<TransactionRef> txs{MakeTransactionRef(RegtestChain::Spend(*coins[0], 0))};
    // The coinbase comes on top, so the block has one transaction more than the short form may
    // hold.
    while (txs.size() < MAX_COMPACT_BLOCK_TXS) {
        txs.push_back(MakeTransactionRef(RegtestChain::Spend(*txs.back(), 0)));
    }
    TestPeer& peer = ConnectPeer();
    // Tells the node that the peer has the tip, so that a header on top of it connects for the
    // peer.
    peer.Say(NetMsgType::INV, std::vector<CInv>{{MSG_BLOCK, chain.Tip()->GetBlockHash()}});
    peer.Say(NetMsgType::SENDHEADERS);
    // With true, the peer asks for new blocks in short form without an announcement. For this
    // block it gets the header instead.
    peer.Say(NetMsgType::SENDCMPCT, true, COMPACT_BLOCK_ENCODING);
    const uint256 hash = chain.Mine(txs)->GetHash();
    // News of a block travels through a queue. It has to be empty before the pass, or there may be
    // nothing to announce yet.
    chain.signals.SyncWithValidationInterfaceQueue();
    peer.Pass();
    EXPECT_THAT(peer.HeardTypesAmong({"cmpctblock", "headers", "inv"}), ElementsAre("headers"));
    // Even who asks for the short form gets the whole block.
    peer.Say(NetMsgType::GETDATA, std::vector<CInv>{{MSG_CMPCTBLOCK, hash}});
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("block"));
}

// The compact form holds the coinbase in full, and every peer would get its copy at once.
TEST_F(CompactBlockMessagesTest, ABlockWithALargeCoinbaseTravelsInFull)
{
    const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
    CMutableTransaction coinbase{*block->vtx[0]};
    coinbase.vout.resize(70'000, CTxOut{0, AnyoneCanSpendScript()});
    block->vtx[0] = MakeTransactionRef(std::move(coinbase));
    // The coinbase has changed, and with it the Merkle root, so the work is done again.
    chain.Solve(*block);
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::INV, std::vector<CInv>{{MSG_BLOCK, chain.Tip()->GetBlockHash()}});
    peer.Say(NetMsgType::SENDCMPCT, true, COMPACT_BLOCK_ENCODING);
    ASSERT_TRUE(chain.Process(block));
    chain.signals.SyncWithValidationInterfaceQueue();
    peer.Pass();
    // Unlike in the test before, the peer did not ask for headers, so the block is announced by
    // its hash.
    EXPECT_THAT(peer.HeardTypesAmong({"cmpctblock", "headers", "inv"}), ElementsAre("inv"));
    peer.Say(NetMsgType::GETDATA, std::vector<CInv>{{MSG_CMPCTBLOCK, block->GetHash()}});
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("block"));
}

TEST_F(CompactBlockMessagesTest, WhatHasTooManyShortIdsIsAskedForInFull)
{
    const std::shared_ptr<CBlock> block = NextBlock();
    CBlockHeaderAndShortTxIDs compact_block{*block, 1};
    // Together with the ID of the block's own transaction, these are more than are allowed. The
    // header remains valid, which is why the whole block can be asked for by its hash.
    for (uint64_t id = 0; id < MAX_COMPACT_BLOCK_TXS; ++id) compact_block.short_ids.push_back(id);
    TestPeer& peer = ConnectPeer();
    peer.Say(NetMsgType::CMPCTBLOCK, compact_block);
    const std::vector<CInv> items = peer.HeardItems(NetMsgType::GETDATA);
    ASSERT_EQ(items.size(), 1U);
    EXPECT_EQ(items[0].hash, block->GetHash());
    peer.Pass();
    // A long list alone is no reason to end the connection.
    EXPECT_FALSE(peer.IsDisconnected());
}

// Until the rest comes, they would take many times the memory of their message.
TEST_F(CompactBlockMessagesTest, WorthlessTransactionsAreNotKept)
{
    CMutableTransaction items;
    items.vin.emplace_back();
    // A thousand empty items take one byte each in the message, but a whole vector each in memory.
    items.vin[0].scriptWitness.stack.resize(1'000);
    const std::shared_ptr<CBlock> block = NextBlock();
    TestPeer& peer = ConnectPeer();
    for (const auto& worthless : {MakeTransactionRef(items), MakeTransactionRef(CMutableTransaction{})}) {
        CBlockHeaderAndShortTxIDs compact_block{*block, 1};
        compact_block.prefilled_txs.push_back({0, worthless});
        peer.Say(NetMsgType::CMPCTBLOCK, compact_block);
        // The short form is dropped without a question or a request for the whole block. The peer
        // can still announce the block properly afterwards.
        EXPECT_THAT(peer.HeardTypes(), IsEmpty());
    }
    Announce(peer, *block);
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("getblocktxn"));
    peer.Say(NetMsgType::BLOCKTXN, BlockTxns{block->GetHash(), {MakeTransactionRef(items)}});
    // A worthless answer is dropped too, but the request stays open, so the right transaction can
    // still complete the block.
    EXPECT_THAT(peer.HeardTypes(), IsEmpty());
    peer.Say(NetMsgType::BLOCKTXN, BlockTxns{block->GetHash(), {block->vtx[1]}});
    EXPECT_TRUE(IsTip(*block));
}

TEST_F(CompactBlockMessagesTest, TransactionsOfNewBlocksArePickedOut)
{
    TestPeer& peer = ConnectPeer();
    // Asks for one transaction of the block that lies so many blocks below the tip.
    const auto answers = [&](int depth, uint16_t position) {
        const uint256 hash = chain.Tip()->GetAncestor(chain.Tip()->nHeight - depth)->GetBlockHash();
        peer.Say(NetMsgType::GETBLOCKTXN, BlockTxnRequest{hash, {position}});
        return peer.HeardTypes();
    };
    EXPECT_THAT(answers(0, 0), ElementsAre("blocktxn"));
    EXPECT_THAT(answers(10, 0), ElementsAre("blocktxn"));
    // Transactions are picked out down to a depth of 10. From 11 on, the node sends the whole
    // block.
    EXPECT_THAT(answers(11, 0), ElementsAre("block"));

    const CBlockIndex& older = *chain.Tip()->pprev;
    CBlock stored;
    ASSERT_TRUE(chain.chainman->m_blockman.ReadBlock(stored, older));
    for (int i = 0; i < 2; ++i) { // the second time it has been looked through
        peer.Say(NetMsgType::GETBLOCKTXN, BlockTxnRequest{older.GetBlockHash(), {0}});
        BlockTxns picked;
        *peer.HeardPayload(NetMsgType::BLOCKTXN) >> picked;
        // The hash with the witness is compared, so a lost witness would show as well.
        EXPECT_EQ(picked.txs.at(0)->GetWitnessHash(), stored.vtx[0]->GetWitnessHash());
    }

    // The tip has nothing but its coinbase, so position 1 is past the end, which is punished.
    EXPECT_THAT(answers(0, 1), IsEmpty());
    peer.Pass();
    EXPECT_TRUE(peer.IsDisconnected());
}

// Its miner could hold it back, and have the mempool searched for it without an end.
TEST_F(CompactBlockMessagesTest, ABlockThatOthersAreAskedForIsTriedOnceForEachPeer)
{
    const std::shared_ptr<CBlock> block = NextBlock();
    std::vector<TestPeer*> peers;
    for (int i = 0; i < 5; ++i) peers.push_back(&ConnectPeer());
    // The transaction is not in the mempool yet, so no attempt can complete the block.
    for (int i = 0; i < 4; ++i) Announce(*peers[i], *block);
    Submit(CMutableTransaction{*block->vtx[1]});
    // Now the block could be completed, but this peer has had its attempt, and a second
    // announcement does not bring another.
    Announce(*peers[3], *block);
    EXPECT_FALSE(IsTip(*block));
    // The first announcement of this peer, so the mempool is searched again and the transaction is
    // found.
    Announce(*peers[4], *block);
    EXPECT_TRUE(IsTip(*block));
}

TEST_F(CompactBlockMessagesTest, AnUnreadableBlockCostsTheConnectionAndNothingElse)
{
    const CapturedLog log;
    TestPeer& peer = ConnectPeer();
    const auto ask = [&](const CBlockIndex& block) {
        peer.Say(NetMsgType::GETBLOCKTXN, BlockTxnRequest{block.GetBlockHash(), {0}});
        return peer.HeardTypes();
    };
    const CBlockIndex& read_before = *chain.Tip()->pprev;
    EXPECT_THAT(ask(read_before), ElementsAre("blocktxn"));
    std::filesystem::rename(chain.directory.Path() / "blocks/blk00000.dat", chain.directory.Path() / "away");
    // The file is gone from its place, but a block that was read before can still be answered for.
    EXPECT_THAT(ask(read_before), ElementsAre("blocktxn"));
    // This block was not asked for before, so it would have to be loaded from the missing file.
    ask(*read_before.pprev);
    EXPECT_TRUE(peer.IsDisconnected());
    EXPECT_THAT(log.Text(), HasSubstr("Cannot load block from disk, disconnecting peer="));
    // The failure is logged and ends one connection. It is not reported as an error that stops the
    // node.
    EXPECT_THAT(chain.notifications.fatal_errors, IsEmpty());
}

// A pruned file takes its space until it is closed.
TEST_F(CompactBlockMessagesTest, ANewBlockClosesTheFilesThatOthersWerePickedFrom)
{
    TestPeer& peer = ConnectPeer();
    const BlockTxnRequest request{chain.Tip()->pprev->GetBlockHash(), {0}};
    peer.Say(NetMsgType::GETBLOCKTXN, request);
    EXPECT_THAT(peer.HeardTypes(), ElementsAre("blocktxn"));
    peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *NextBlock()));
    // The same move as in the test before, where a block that was read earlier could still be
    // served. Here a new block came in between, so the file has to be opened again, which fails.
    std::filesystem::rename(chain.directory.Path() / "blocks/blk00000.dat", chain.directory.Path() / "away");
    peer.Say(NetMsgType::GETBLOCKTXN, request);
    EXPECT_TRUE(peer.IsDisconnected());
}

// Peers that do not cut it off are no worse for it, and their messages are as full as they made them.
TEST_F(ProofPaddingTest, HonestPeersMayPassOnPaddedHeaders)
{
    chain.MineBlocks(chain.params->consensus.auxpowStartHeight);
    const std::vector<unsigned char> large_item(4'200'000);
    const struct {
        std::vector<std::vector<unsigned char>> padding;
        bool is_full;
    } cases[]{{std::vector<std::vector<unsigned char>>(10'000), false}, {{large_item}, true}};
    for (const auto& test : cases) {
        CBlockHeader header{*chain.MakeBlock(*chain.Tip())};
        SetMockTime(header.GetBlockTime());
        header.nVersion = 4 | chain.params->consensus.auxpowChainId << 16;
        // Makes the second header one second later than the first. Both have the same parent, and
        // without this the node would know the second one already. It has to happen before the
        // proof is made for the header.
        header.nTime += test.is_full;
        CPureHeader& parent = AttachProof(header);
        while (!CheckProofOfWorkHash(parent.GetHash(), header.nBits, chain.params->consensus))
            ++parent.nNonce;
        CMutableTransaction coinbase{*header.auxpow->parentCoinbase};
        // The transaction's ID does not cover the witness, so the Merkle root and the work stay
        // valid when it is filled afterwards.
        coinbase.vin[0].scriptWitness.stack = test.padding;
        header.auxpow->parentCoinbase = MakeTransactionRef(std::move(coinbase));

        TestPeer& peer = ConnectPeer();
        peer.Heard();
        peer.Say(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(std::vector{header}));
        // A message counts as full by its size, and a full one is followed by a request for more
        // headers. One item of 4,200,000 bytes is enough for that, but 10,000 empty ones are not.
        EXPECT_EQ(peer.HeardPayload(NetMsgType::GETHEADERS).has_value(), test.is_full);
        peer.Pass();
        EXPECT_FALSE(peer.IsDisconnected());
        const UniqueLock lock{cs_main};
        EXPECT_TRUE(chain.chainman->m_tree.Find(header.GetHash()));
    }
}

// Nothing commits to the witness of the other chain's coinbase.
TEST_F(ProofPaddingTest, AHeaderIsPassedOnWithoutPadding)
{
    using Stack = std::vector<std::vector<unsigned char>>;
    const std::vector<unsigned char> honest(32, 7);
    const std::vector<unsigned char> padding(7'000'000);
    // The witness as it comes in, and what is left of it when the header is passed on. The item of
    // 32 bytes is kept if it stands first, and whatever follows it is cut off. If something else
    // stands first, nothing is kept.
    const struct {
        Stack sent, kept;
    } cases[]{
        {{honest}, {honest}},
        {{honest, padding}, {honest}},
        {{padding}, {}},
        {{padding, honest}, {}},
    };
    chain.MineBlocks(chain.params->consensus.auxpowStartHeight);
    for (const auto& test : cases) {
        const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
        block->nVersion = 4 | chain.params->consensus.auxpowChainId << 16;
        CPureHeader& parent = AttachProof(*block);
        while (!CheckProofOfWorkHash(parent.GetHash(), block->nBits, chain.params->consensus))
            ++parent.nNonce;
        // Can be used after the nonce was found and as often as needed, because the witness
        // changes neither the Merkle root nor the block's hash.
        const auto with_witness = [&](const Stack& stack) {
            CMutableTransaction coinbase{*block->auxpow->parentCoinbase};
            coinbase.vin[0].scriptWitness.stack = stack;
            block->auxpow->parentCoinbase = MakeTransactionRef(std::move(coinbase));
        };

        TestPeer& peer = ConnectPeer();
        with_witness(test.sent);
        SetMockTime(block->GetBlockTime());
        peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *block));
        // The padding does not make the block invalid. It becomes the tip, and the next case
        // builds on it.
        ASSERT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());

        // The node has its own copy by now, so the block can be turned into what is expected from
        // it.
        with_witness(test.kept);
        peer.Heard();
        // The locator names the parent of the block, so the answer consists of this one header.
        peer.Say(NetMsgType::GETHEADERS, CBlockLocator{{block->hashPrevBlock}}, uint256{});
        const std::optional<DataStream> headers = peer.HeardPayload(NetMsgType::HEADERS);
        ASSERT_TRUE(headers);
        const CSerializedNetMsg expected = MakeHeadersMessage({block->GetBlockHeader()});
        // Comparing the bytes finds any rest of the padding, and also a proof that was cut too
        // short.
        EXPECT_TRUE(std::ranges::equal(*headers, expected.m_payload));
    }
}
