/*
 * Checks compact blocks from their encoding to the rebuilt block. CBlockHeaderAndShortTxIDs
 * carries the header, short ids and some whole transactions; PartiallyDownloadedBlock::InitData
 * matches the ids with the mempool and extra transactions, and FillBlock adds what the peer sent
 * for the remaining slots. The order is fixed: InitData once, then FillBlock until it succeeds.
 * The statuses tell a malformed message (INVALID) from a block that could not be put together
 * (FAILED).
 */
#include "common/chain_type.h"
#include "kernel/chain_selection.h"
#include "net/relay/compact_blocks.h"
#include "serialize/streams.h"
#include "test/support/merged_mining.h"
#include "test/support/regtest_blocks.h"
#include "test/support/regtest_chain.h"
#include "test/support/repeated_text.h"
#include "test/unit/mempool/mempool_fixture.h"
#include "test/unit/net/captured_log.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::HasSubstr;

namespace {

// What went wrong while the bytes were read.
template <typename Message>
std::string ReadError(const std::string& hex)
{
    // Parses the hex text as a Message and returns the text of the failure, or an empty one if
    // reading went well.
    const std::vector<unsigned char> bytes{ParseHexBytes(hex)};
    SpanReader reader{std::span{bytes}};
    Message message;
    try {
        reader >> message;
    } catch (const std::ios_base::failure& error) {
        return error.what();
    }
    return "";
}

} // namespace

TEST(CompactBlockEncodingTest, PositionsAreSentAsDistances)
{
    DataStream stream;
    stream << BlockTxnRequest{{}, {0, 1, 5, 65'535}};
    // After the hash and the count, a position is sent as its distance from the one before, less
    // one: 5 after 1 gives 3, and 65,535 after 5 gives 65,529 = 0xfff9, which as a CompactSize is
    // fd f9 ff.
    EXPECT_EQ(BytesToHex(stream), Repeat("00", 32) + "04"
                                                     "00"
                                                     "00"
                                                     "03"
                                                     "fdf9ff");
    BlockTxnRequest request;
    stream >> request;
    EXPECT_EQ(request.positions, (std::vector<uint16_t>{0, 1, 5, 65'535}));

    // The first position is 65,535 and the next would be 65,536, too large for 16 bits.
    EXPECT_THAT(ReadError<BlockTxnRequest>(Repeat("00", 32) + "02fdffff00"),
                HasSubstr("differential value overflow"));
    // Positions must rise: a repeated one would need a distance of -1.
    EXPECT_THROW(stream << (BlockTxnRequest{{}, {5, 5}}), std::ios_base::failure);
}

TEST(CompactBlockEncodingTest, MalformedCompactBlocksAreRefused)
{
    // 80 bytes of header and 8 of nonce. The two zeros that follow below are the counts of short
    // ids and of prefilled transactions.
    const std::string header_and_nonce{Repeat("00", 88)};
    EXPECT_EQ(ReadError<CBlockHeaderAndShortTxIDs>(header_and_nonce + "0000"), "");
    // One prefilled transaction, whose position reads as 0x10000 = 65,536, one more than 16 bits
    // can hold.
    EXPECT_THAT(ReadError<CBlockHeaderAndShortTxIDs>(header_and_nonce + "0001fe00000100"),
                HasSubstr("CompactSize exceeds limit of type"));
}

TEST(CompactBlockEncodingTest, TheProofOfAMergedMinedBlockSaltsTheShortIds)
{
    CBlock block;
    block.vtx = {MakeTx({.inputs = {{}}})};
    block.nVersion = CPureHeader::VERSION_AUXPOW;
    AttachProof(block);
    const uint64_t short_id = CBlockHeaderAndShortTxIDs{block, 1}.ShortIdOf({});
    EXPECT_NE(short_id, (CBlockHeaderAndShortTxIDs{block, 2}.ShortIdOf({})));

    // The nonce of the compact block is 1 as before and only the proof differs, so the change of
    // the short id must come from the proof.
    ++block.auxpow->parentBlock.nNonce;
    EXPECT_NE(short_id, (CBlockHeaderAndShortTxIDs{block, 1}.ShortIdOf({})));

    // The receiver finds the same key.
    const CBlockHeaderAndShortTxIDs sent{block, 1};
    DataStream stream;
    stream << sent;
    CBlockHeaderAndShortTxIDs received;
    stream >> received;
    EXPECT_EQ(received.ShortIdOf({}), sent.ShortIdOf({}));
}

// A block with its coinbase and four transactions.
class CompactBlocksTest : public MempoolTest
{
protected:
    CompactBlocksTest()
    {
        // The parameters of the chain have to be chosen before a block is built on its genesis
        // block.
        SelectChainParams(ChainType::REGTEST);
        for (int i = 0; i < 4; ++i) txs.push_back(MakePayment());
        block = MakeRegtestBlock(GetChainParams().genesis, 1, txs);
    }

    // With an output that blocks may hold.
    TransactionRef MakePayment()
    {
        // A TransactionRef cannot be changed, so a copy is altered and wrapped anew.
        CMutableTransaction tx{*Make()};
        tx.vout[0].scriptPubKey = AnyoneCanSpendScript();
        return MakeTransactionRef(tx);
    }

    std::vector<TransactionRef> txs;
    CBlock block;
};

TEST_F(CompactBlocksTest, ABlockIsRebuiltFromMempoolExtrasAndThePeer)
{
    const CapturedLog log;
    Add(txs[0]);
    Add(txs[1]);
    PartiallyDownloadedBlock partial{*mempool};
    EXPECT_FALSE(partial.HasTx(0));
    // The second one is in both places, and counts once.
    const CBlockHeaderAndShortTxIDs compact{block, 7};
    // Slot 0 is the coinbase, which comes prefilled. txs[0] and txs[1] are found in the mempool,
    // txs[2] among the extras, and txs[3] is nowhere, which leaves slot 4 empty.
    ASSERT_EQ(partial.InitData(compact, std::vector<TransactionRef>{txs[1], txs[2]}), ReadStatus::OK);
    std::vector<bool> present;
    for (size_t i = 0; i < partial.TransactionCount(); ++i) present.push_back(partial.HasTx(i));
    EXPECT_EQ(present, (std::vector<bool>{true, true, true, true, false}));
    // InitData can be used only once for an object.
    EXPECT_EQ(partial.InitData(compact, {}), ReadStatus::INVALID);

    CBlock rebuilt;
    // One transaction is missing and none is given. That is refused, but the object stays usable
    // and the next call succeeds.
    EXPECT_EQ(partial.FillBlock(rebuilt, {}), ReadStatus::INVALID);
    ASSERT_EQ(partial.FillBlock(rebuilt, std::span{txs}.last(1)), ReadStatus::OK);
    EXPECT_EQ(rebuilt.GetHash(), block.GetHash());
    EXPECT_EQ(rebuilt.vtx, block.vtx);
    EXPECT_THAT(log.Text(), HasSubstr("with 1 txn prefilled, 3 txn from mempool (incl at least 1 from extra "
                                      "pool) and 1 txn requested"));
    // A successful FillBlock uses the object up, so the same call fails the second time.
    EXPECT_EQ(partial.FillBlock(rebuilt, std::span{txs}.last(1)), ReadStatus::INVALID);
}

TEST_F(CompactBlocksTest, WrongTransactionsAreNoticed)
{
    // Nothing is in the mempool here, so the four payments all have to be given. An empty check
    // leaves the object's own one in place.
    const auto fill_with = [&](const std::vector<TransactionRef>& missing, const auto& check) {
        PartiallyDownloadedBlock partial{*mempool};
        if (check) partial.m_check_block = check;
        EXPECT_EQ(partial.InitData(CBlockHeaderAndShortTxIDs{block, 7}, {}), ReadStatus::OK);
        CBlock rebuilt;
        return partial.FillBlock(rebuilt, missing);
    };
    const PartiallyDownloadedBlock::BlockCheck own_check;
    EXPECT_EQ(fill_with(txs, own_check), ReadStatus::OK);
    // The number is right but the last transaction is not of this block: FAILED. One too many,
    // below, is already INVALID.
    EXPECT_EQ(fill_with({txs[0], txs[1], txs[2], MakePayment()}, own_check), ReadStatus::FAILED);
    EXPECT_EQ(fill_with({txs[0], txs[1], txs[2], txs[3], MakePayment()}, own_check), ReadStatus::INVALID);
    const PartiallyDownloadedBlock::BlockCheck refuse{
        [](const CBlock&, BlockValidationState& state, const Consensus::ConsensusParams&, bool, bool) {
            return state.Invalid(BlockValidationResult::BLOCK_CONSENSUS);
        }};
    // The transactions are the right ones, so it is the replaced check alone that fails.
    EXPECT_EQ(fill_with(txs, refuse), ReadStatus::CHECK_BLOCK_FAILED);
}

TEST_F(CompactBlocksTest, TwoCandidatesForAShortIdLeaveItsSlotEmpty)
{
    // No two transactions with one short id are at hand, so two ids are made to meet in the list of the peer.
    CBlockHeaderAndShortTxIDs compact{block, 7};
    compact.short_ids[1] = compact.short_ids[0];
    EXPECT_EQ(PartiallyDownloadedBlock{*mempool}.InitData(compact, {}), ReadStatus::FAILED);
}

TEST_F(CompactBlocksTest, PrefilledTransactionsStandWhereTheirGapsSay)
{
    // Draws the slots after InitData, 'x' for filled and '-' for empty. With an empty mempool only
    // prefilled transactions can fill a slot, and the block has as many slots as short ids and
    // prefilled ones together.
    const auto init = [&](std::vector<PrefilledTx> prefilled, size_t short_ids) {
        CBlockHeaderAndShortTxIDs compact{block, 7};
        compact.prefilled_txs = std::move(prefilled);
        compact.short_ids.resize(short_ids);
        PartiallyDownloadedBlock partial{*mempool};
        const ReadStatus status = partial.InitData(compact, {});
        std::string slots;
        for (size_t i = 0; i < partial.TransactionCount(); ++i) slots += partial.HasTx(i) ? 'x' : '-';
        return status == ReadStatus::OK ? slots : "invalid";
    };
    const TransactionRef nothing{MakeTransactionRef(CMutableTransaction{})};
    // A position is the one before plus the gap plus one, so the gaps 0 and 0 mean slots 0 and 1.
    EXPECT_EQ(init({{0, txs[0]}, {0, txs[1]}}, 2), "xx--");
    // Slot 1, then 1 + 1 + 1 = 3, the last of four.
    EXPECT_EQ(init({{1, txs[0]}, {1, txs[1]}}, 2), "-x-x");
    // Here the second would be 1 + 2 + 1 = 4, beyond the last slot.
    EXPECT_EQ(init({{1, txs[0]}, {2, txs[1]}}, 2), "invalid");
    // A prefilled transaction without inputs and outputs is refused, and so is a block without any
    // transactions.
    EXPECT_EQ(init({{0, nothing}}, 1), "invalid");
    EXPECT_EQ(init({}, 0), "invalid");
}
