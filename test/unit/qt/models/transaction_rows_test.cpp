/*
 * Checks how a wallet transaction becomes table rows and how these age. Record() builds the input,
 * MakeTransactionRows() turns it and a status into rows with type, amount and state, and
 * UpdateDepth() then moves a row to a new chain height without the record. MayHaveTurned() tells
 * when that is not enough because a time lock may have opened or closed. The heights are small, so
 * that the depth can be followed by hand: tip minus block height plus one.
 */
#include "qt/models/transaction_rows.h"

#include "kernel/chain_selection.h"

#include <gtest/gtest.h>

namespace {

using Model = TransactionTableModel;
using wallet::ISMINE_NO;
using wallet::ISMINE_SPENDABLE;

struct Output {
    CAmount amount;
    bool own;
    bool change;
};

// A transaction that spends own coins of `debit`, and those of others with `foreign_input`.
interfaces::WalletTxRecord Record(CAmount debit, bool foreign_input, const std::vector<Output>& outputs)
{
    CMutableTransaction transaction;
    interfaces::WalletTxRecord record;
    record.debit = debit;
    // Inputs are described by parallel vectors whose size also sets that of vin. Without a debit
    // there is no own input, and a foreign one counts as zero since its amount does not concern
    // the wallet.
    if (debit > 0) {
        record.txin_is_mine.push_back(ISMINE_SPENDABLE);
        record.txin_amount.push_back(debit);
    }
    if (foreign_input) {
        record.txin_is_mine.push_back(ISMINE_NO);
        record.txin_amount.push_back(0);
    }
    transaction.vin.resize(record.txin_is_mine.size());
    for (const Output& output : outputs) {
        // The vectors for outputs run parallel to vout, so each output adds one entry to all of
        // them. Tests later overwrite single entries by index.
        transaction.vout.emplace_back(output.amount, CScript{});
        record.txout_is_mine.push_back(output.own ? ISMINE_SPENDABLE : ISMINE_NO);
        record.txout_is_change.push_back(output.change);
        record.txout_is_locked.push_back(false);
        record.txout_address.emplace_back();
    }
    record.tx = std::make_shared<const wallet::TxOutline>(CTransaction{std::move(transaction)});
    return record;
}

class TransactionRows : public testing::Test
{
protected:
    TransactionRows() { SelectChainParams(ChainType::REGTEST); }
};

TEST_F(TransactionRows, AddUpToWhatAPaymentChangesInTheWallet)
{
    struct Case {
        const char* name;
        interfaces::WalletTxRecord record;
        std::vector<Model::RowType> types;
        std::vector<CAmount> amounts;
    };
    // The amounts must add up to own outputs minus debit. Paying 20 from 100 with 79 change leaves
    // a fee of 1, so the row shows -21. With two strangers the first row bears the fee and the
    // second shows 0. Once others put in coins too, the shares cannot be told apart, and one row
    // gives the net sum: 4 - 10 = -6.
    const Case cases[]{
        {"received twice",
         Record(0, true, {{5, true, false}, {7, false, false}, {2, true, false}}),
         {Model::Received, Model::Received},
         {5, 2}},
        {"paid to a stranger",
         Record(100, false, {{20, false, false}, {79, true, true}}),
         {Model::Sent},
         {-21}},
        {"paid to two strangers",
         Record(100, false, {{20, false, false}, {79, true, true}, {0, false, false}}),
         {Model::Sent, Model::Sent},
         {-21, 0}},
        {"moved", Record(100, false, {{60, true, false}, {39, true, true}}), {Model::ToSelf}, {-1}},
        {"with others", Record(10, true, {{4, true, false}, {30, false, false}}), {Model::Other}, {-6}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        std::vector<Model::RowType> types;
        std::vector<CAmount> amounts;
        for (const TransactionRow& row : MakeTransactionRows(test.record, {})) {
            types.push_back(row.type);
            amounts.push_back(row.amount);
        }
        EXPECT_EQ(types, test.types);
        EXPECT_EQ(amounts, test.amounts);
    }
}

TEST_F(TransactionRows, APaymentWhoseFeeWasRaisedCountsOnce)
{
    interfaces::WalletTxRecord record = Record(100, false, {{20, false, false}, {79, true, true}});
    record.value_map["replaced_by_txid"] = "aa";
    interfaces::WalletTxStatus status;
    EXPECT_EQ(MakeTransactionRows(record, status).at(0).state, Model::Conflicted);
    // Being in a block outweighs the replacement mark, so the row counts again.
    status.depth_in_main_chain = 1; // a miner has taken the first one
    EXPECT_EQ(MakeTransactionRows(record, status).at(0).state, Model::Confirming);

    record = Record(0, true, {{20, true, false}}); // and with the receiver
    // The receiver has no such mark and learns of the replacement from the rival in the mempool.
    // The status is reset first, as its depth of 1 would win.
    status = {};
    status.has_rival_in_mempool = true;
    EXPECT_EQ(MakeTransactionRows(record, status).at(0).state, Model::Conflicted);
}

TEST_F(TransactionRows, MoneyThatNeedsOthersIsNoneOfTheWallets)
{
    // 20 from the wallet's 100 go to a vault.
    interfaces::WalletTxRecord record = Record(100, false, {{20, true, false}, {79, true, true}});
    // The output is watched but not spendable, so it counts as paid away: -21 with the fee, and a
    // separate watch-only row of 20. Together they give -1, the fee.
    record.txout_is_mine[0] = wallet::ISMINE_WATCHED;
    auto rows = MakeTransactionRows(record, {});
    ASSERT_EQ(rows.size(), 2);
    EXPECT_EQ(rows[0].type, Model::Sent);
    EXPECT_EQ(rows[0].amount, -21);
    EXPECT_FALSE(rows[0].watch_only);
    EXPECT_EQ(rows[1].type, Model::Received);
    EXPECT_EQ(rows[1].amount, 20);
    EXPECT_TRUE(rows[1].watch_only);

    // The vault pays a stranger.
    record = Record(100, false, {{20, false, false}, {79, true, true}});
    // With input and change both watched, the same payment is a single watch-only row, and the
    // change gets no row of its own.
    record.txin_is_mine[0] = record.txout_is_mine[1] = wallet::ISMINE_WATCHED;
    rows = MakeTransactionRows(record, {});
    ASSERT_EQ(rows.size(), 1);
    EXPECT_EQ(rows[0].amount, -21);
    EXPECT_TRUE(rows[0].watch_only);
}

TEST_F(TransactionRows, LockedMoneyIsNotAtHandYet)
{
    const QuorvaneP2QRTimeLockDestination address{
        {}, {.lock_type = P2QRTimeLockDescriptor::LOCK_HEIGHT, .lock_value = 50}};
    interfaces::WalletTxRecord record = Record(0, true, {{5, true, false}});
    record.txout_address[0] = address;
    record.txout_is_locked[0] = true;
    interfaces::WalletTxStatus status;
    // Being unconfirmed comes before being locked.
    EXPECT_EQ(MakeTransactionRows(record, status).at(0).state, Model::Unconfirmed);
    // Block 10 at depth 8 means that the tip is at 17.
    status.block_height = 10;
    status.depth_in_main_chain = 8;
    TransactionRow row = MakeTransactionRows(record, status).at(0);
    EXPECT_EQ(row.state, Model::Immature);
    // Returns true because the depth grew to 39, although the state stays. The lock is not counted
    // in blocks_to_maturity, which remains 0.
    EXPECT_TRUE(UpdateDepth(row, 48));
    EXPECT_EQ(row.state, Model::Immature);
    EXPECT_EQ(row.blocks_to_maturity, 0);
    // Lock height 50 opens for the next block once the tip is at 49. At 48 the recorded locked
    // state still holds, so there is nothing to look up.
    EXPECT_FALSE(MayHaveTurned(row, 48));
    EXPECT_TRUE(MayHaveTurned(row, 49));

    record.txout_is_locked[0] = false;
    // For a row recorded as open the answers are reversed: 49 agrees with it, 48 does not.
    row = MakeTransactionRows(record, status).at(0);
    EXPECT_FALSE(MayHaveTurned(row, 49));
    EXPECT_TRUE(MayHaveTurned(row, 48)); // a reorganisation has closed it again
}

TEST_F(TransactionRows, OfOneSecondThePaymentIsNewerThanTheBlocks)
{
    const auto row = [](int second, int depth) {
        TransactionRow row;
        row.date = QDateTime::fromSecsSinceEpoch(second);
        row.depth = depth;
        return row;
    };
    // The date comes first: the row of second 1 is oldest despite depth 0. Within second 2 the
    // deeper row is older.
    const TransactionRow from_old_to_new[]{row(1, 0), row(2, 2), row(2, 1), row(2, 0)};
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(IsLess(from_old_to_new[i], from_old_to_new[i + 1], Model::Date)) << i;
        // The reverse is checked as well, since sorting needs a strict order in which two rows are
        // not both less than each other.
        EXPECT_FALSE(IsLess(from_old_to_new[i + 1], from_old_to_new[i], Model::Date)) << i;
    }
}

TEST_F(TransactionRows, GrowSafeWithTheChain)
{
    interfaces::WalletTxStatus status;
    status.block_height = 10;
    status.depth_in_main_chain = 1;
    TransactionRow row = MakeTransactionRows(Record(0, true, {{5, true, false}}), status).at(0);
    EXPECT_EQ(row.state, Model::Confirming);
    // Tip 10 is the height the row was made at, so nothing changes. Tip 14 gives depth 5, a change
    // but still confirming, and tip 15 gives depth 6, which is enough.
    EXPECT_FALSE(UpdateDepth(row, 10));
    EXPECT_TRUE(UpdateDepth(row, 14));
    EXPECT_EQ(row.state, Model::Confirming);
    EXPECT_TRUE(UpdateDepth(row, 15));
    EXPECT_EQ(row.state, Model::Confirmed);

    status.is_coinbase = true;
    // 100 blocks are missing at tip 10. Tip 108 adds 98 and leaves 2, and tip 110 leaves none.
    status.blocks_to_maturity = 100;
    interfaces::WalletTxRecord reward = Record(0, true, {{5, true, false}});
    reward.is_coinbase = true;
    row = MakeTransactionRows(reward, status).at(0);
    EXPECT_EQ(row.state, Model::Immature);
    UpdateDepth(row, 108);
    EXPECT_EQ(row.blocks_to_maturity, 2);
    UpdateDepth(row, 110);
    EXPECT_EQ(row.state, Model::Confirmed);
    // A tip that falls back by one makes the reward immature again, so the count must follow the
    // height in both directions.
    UpdateDepth(row, 109);
    EXPECT_EQ(row.state, Model::Immature);
    EXPECT_EQ(row.blocks_to_maturity, 1);
}

} // namespace
