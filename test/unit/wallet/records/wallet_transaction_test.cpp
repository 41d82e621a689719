/*
 * Checks how a wallet transaction is turned into bytes and back, and how its state is derived.
 * Hand-written hex is read into an object and, for the current form, written again to show that
 * nothing changes. The state tests go from the stored pair of block hash and index to a state and
 * back, then let a fake chain supply the height or withdraw the block. The last test compares
 * payments apart from their signatures.
 */
#include "wallet/records/wallet_transaction.h"

#include "test/support/fake_chain.h"
#include "util/hex.h"

#include <gtest/gtest.h>

using namespace wallet;

namespace {

const uint256 BLOCK{"00000000000000000000000000000000000000000000000000000000000000bb"};
// The hash with value one marks an abandoned transaction when paired with index -1; in a record
// its 01 byte comes first.
const uint256 ABANDONED{"0000000000000000000000000000000000000000000000000000000000000001"};
const std::string ZEROS(64, '0');
// A transaction without inputs and outputs, which reads as one without witnesses.
const std::string EMPTY_TX{"02000000"
                           "00"
                           "00"
                           "00000000"};

TransactionRef MakePayment(unsigned char signature, uint32_t spent_output = 0)
{
    CMutableTransaction tx;
    tx.vin.emplace_back(COutPoint{BLOCK, spent_output});
    // The value ends up only in the input script, so payments with different signatures still
    // spend and pay the same.
    tx.vin[0].scriptSig = CScript{} << static_cast<Opcode>(signature);
    tx.vout.emplace_back(CTxOut{5, CScript{}});
    return MakeTransactionRef(std::move(tx));
}

std::string Write(const CWalletTx& wtx)
{
    DataStream stream;
    wtx.Serialize(stream, *wtx.whole);
    return BytesToHex(stream);
}

void Read(const std::string& hex, CWalletTx& wtx)
{
    DataStream stream{ParseHexBytes(hex)};
    stream >> wtx;
    // Leftover bytes would mean that the reader skipped a field or misjudged a length.
    EXPECT_TRUE(stream.empty());
}

TEST(CWalletTx, AnAbandonedTransactionIsStoredByteForByte)
{
    CWalletTx wtx{MakeTransactionRef(CMutableTransaction{}), TxInactive{.abandoned = true}};
    wtx.order_position = 3;
    wtx.time_received = 1;
    // clang-format off
    const std::string hex = EMPTY_TX + "01" + std::string(62, '0') + "00" "ffffffff" "00"
                            "02" "0b66726f6d6163636f756e74" "00" "016e" "0133"
                            "00" "00000000" "01000000" "00" "00";
    // clang-format on
    EXPECT_EQ(Write(wtx), hex);

    CWalletTx read{nullptr, TxInMempool{}};
    // Reading into a used object must clear old map entries and cached amounts. The order position
    // is stored under n in the map, yet after reading it is found only in its own field.
    read.mapValue["left"] = "over";
    read.cached_change = 7;
    Read(hex, read);
    EXPECT_TRUE(read.IsAbandoned());
    EXPECT_EQ(read.order_position, 3);
    EXPECT_TRUE(read.mapValue.empty());
    EXPECT_FALSE(read.cached_change);
    EXPECT_EQ(Write(read), hex);
}

// What old programs stored beside the transaction is skipped, and numbers that are none do no harm.
TEST(CWalletTx, OldRecordsAreRead)
{
    // clang-format off
    const std::string previous = EMPTY_TX + ZEROS + "01" + ZEROS + "ffffffff";
    // The lone 01 counts the earlier transactions stored inside this record. They must be parsed
    // to find where the map begins, though their content is dropped.
    const std::string hex = EMPTY_TX + ZEROS + "01" + ZEROS + "00000000" "01" + previous +
                            "04" "016e" "0178"                       // n = x
                            "057370656e74" "0131"                    // spent = 1
                            "0974696d65736d617274" "0a34323934393637323938" // timesmart = 2^32 + 2
                            "02746f" "03426f62"                      // to = Bob
                            "01" "0161" "0162"
                            "01000000" "05000000" "02" "01";
    // clang-format on
    CWalletTx wtx{nullptr, TxInMempool{}};
    Read(hex, wtx);
    // The text x is not a number, so the position falls back to -1.
    EXPECT_EQ(wtx.order_position, -1);
    // The stored 4294967298 does not fit 32 bits and wraps to 2, which is then preferred to the
    // receive time 5.
    EXPECT_EQ(wtx.smart_time, 2U);
    EXPECT_EQ(wtx.EffectiveTime(), 2U);
    EXPECT_EQ(wtx.mapValue, (std::map<std::string, std::string>{{"to", "Bob"}}));
    EXPECT_EQ(wtx.vOrderForm, (std::vector<std::pair<std::string, std::string>>{{"a", "b"}}));
    EXPECT_EQ(wtx.time_received_is_tx_time, 1U);
    EXPECT_EQ(wtx.time_received, 5U);
    EXPECT_TRUE(wtx.from_me);
}

TEST(TxState, TwoNumbersStandForItInAFile)
{
    const struct {
        // A file holds no height, so confirmed and conflicted states come back with -1. Pairs with
        // no meaning, such as a block with index -2, stay as unrecognized and are written back
        // unchanged.
        uint256 hash;
        int32_t index;
        TxState state;
    } CASES[] = {
        {{}, 0, TxInactive{}},
        {{}, 5, TxUnrecognized{{}, 5}},
        {ABANDONED, -1, TxInactive{.abandoned = true}},
        {ABANDONED, 0, TxUnrecognized{ABANDONED, 0}},
        {BLOCK, 0, TxConfirmed{BLOCK, -1, 0}},
        {BLOCK, 7, TxConfirmed{BLOCK, -1, 7}},
        {BLOCK, -1, TxBlockConflicted{BLOCK, -1}},
        {BLOCK, -2, TxUnrecognized{BLOCK, -2}},
    };
    for (const auto& [hash, index, state] : CASES) {
        EXPECT_EQ(InterpretTxState(hash, index), state) << TxStateText(state);
        EXPECT_EQ(TxStateSerializedBlockHash(state), hash) << TxStateText(state);
        EXPECT_EQ(TxStateSerializedIndex(state), index) << TxStateText(state);
    }
    // The mempool state is stored just like an inactive one, so it does not survive a reload.
    EXPECT_TRUE(TxStateSerializedBlockHash(TxInMempool{}).IsNull());
    EXPECT_EQ(TxStateSerializedIndex(TxInMempool{}), 0);
    EXPECT_EQ(TxStateText(TxConfirmed{BLOCK, 5, 0}),
              "Confirmed (block=" + BLOCK.ToString() + ", height=5, index=0)");
}

TEST(CWalletTx, ItsStateFollowsTheBlock)
{
    FakeChain chain;
    const uint256 block = chain.Connect({}).data.GetHash();
    CWalletTx confirmed{MakePayment(1), TxConfirmed{block, -1, 2}};
    CWalletTx conflicted{MakePayment(1), TxBlockConflicted{block, -1}};
    // The chain does not know this block, so the transaction becomes inactive despite its height
    // of 4.
    CWalletTx unknown{MakePayment(1), TxConfirmed{BLOCK, 4, 2}};
    for (CWalletTx* wtx : {&confirmed, &conflicted, &unknown}) wtx->UpdateState(chain);
    EXPECT_EQ(confirmed.m_state, (TxState{TxConfirmed{block, 1, 2}}));
    EXPECT_EQ(conflicted.m_state, (TxState{TxBlockConflicted{block, 1}}));
    EXPECT_EQ(unknown.m_state, TxState{TxInactive{}});

    // Without its block, a transaction that was confirmed at height 1 falls back to inactive on
    // the next update.
    chain.DisconnectTip();
    confirmed.UpdateState(chain);
    EXPECT_EQ(confirmed.m_state, TxState{TxInactive{}});
}

TEST(CWalletTx, SignaturesMakeNoOtherPayment)
{
    const CWalletTx wtx{MakePayment(1), TxInactive{}};
    EXPECT_TRUE(wtx.IsEquivalentTo({MakePayment(2), TxInactive{}}));
    EXPECT_FALSE(wtx.IsEquivalentTo({MakePayment(1, /*spent_output=*/1), TxInactive{}}));
}

} // namespace
