/*
 * Checks what the overview, the payment list and the models behind them make of a wallet's
 * payments and balances. Tests put payments into the wallet with AddPayment, open it and wait for
 * IsLoaded, since the history is read after the model exists. Later changes are announced through
 * the wallet's callbacks or the models' own methods, and the tests then look at rows, labels or
 * signals. The wallet holds one transaction status for all its payments, so changing it affects
 * whichever payment is read next.
 */
#include "test/support/wallet_pages.h"

#include "address/address_text.h"
#include "qt/models/transaction_description.h"
#include "qt/models/transaction_table_model.h"
#include "qt/wallet/overview_page.h"
#include "qt/wallet/transaction_list_page.h"
#include "util/clock.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QPushButton>
#include <QTableView>

#include <algorithm>
#include <optional>
#include <set>
#include <utility>
#include <vector>

namespace {

class PaymentsTest : public WalletPagesTest
{
protected:
    PaymentsTest() { wallet.transaction_status.depth_in_main_chain = 10; }

    // Received `days_ago`, from nowhere.
    uint256 AddPayment(CAmount amount, int days_ago)
    {
        QuorvaneP2QRDestination destination;
        // A different byte gives each payment its own address and so its own transaction id, even
        // when amounts are equal. It repeats after 256 payments; the largest test here adds 50.
        destination.program.data()[0] = static_cast<unsigned char>(wallet.transactions.size() + 1);
        CMutableTransaction transaction;
        transaction.vin.resize(1);
        transaction.vout.emplace_back(amount, ScriptForDestination(destination));
        interfaces::WalletTxRecord record;
        record.tx = std::make_shared<const wallet::TxOutline>(CTransaction{std::move(transaction)});
        // These lists run parallel to the inputs and outputs, with one entry for the single input
        // and one for the single output. A test that changes the number of outputs has to resize
        // them too.
        record.txin_is_mine = {wallet::ISMINE_NO};
        record.txin_amount = {0};
        record.txout_is_mine = {wallet::ISMINE_SPENDABLE};
        record.txout_is_change = {false};
        record.txout_is_locked = {false};
        record.txout_address = {destination};
        record.txout_address_is_mine = {wallet::ISMINE_SPENDABLE};
        record.credit = amount;
        // A day counts as 86,400 seconds, so 800 days are 69,120,000, which still fits an int.
        record.time = QDateTime::currentSecsSinceEpoch() - days_ago * 86'400;
        wallet.transactions.push_back(record);
        return record.tx->GetHash();
    }
    bool IsLoaded() const { return model->transactionTable()->isLoaded(); }
};

} // namespace

TEST_F(PaymentsTest, TheOverviewShowsBalancesAndTheNewestFivePayments)
{
    wallet.balances = {.trusted = 1'234 * COIN, .immature = COIN / 10};
    // The payment of i coins is i days old, so the newest is the smallest. The five rows shown are
    // those of 1 to 5 coins, and row 0 holds 1 coin.
    for (int i = 1; i <= 7; ++i) AddPayment(i * COIN, i);
    OpenWallet();
    OverviewPage page{style.get(), nullptr};
    const auto text = [&](const char* name) { return page.findChild<QLabel*>(name)->text(); };
    page.setModel(model.get());
    page.show();
    // Before the balances arrive the label stays empty, instead of showing a zero that might be
    // taken for the truth.
    EXPECT_EQ(text("labelBalance"), "");
    ASSERT_TRUE(WaitUntil([&] { return IsLoaded() && !text("labelTotal").isEmpty(); }));
    // The total is 1,234 plus the immature 0.1. U+2009 is the thin space between groups of digits.
    EXPECT_EQ(text("labelTotal").remove(QChar{0x2009}).trimmed(), "1234.10000000 ZEMT");
    EXPECT_TRUE(page.findChild<QLabel*>("labelImmature")->isVisible());
    EXPECT_FALSE(page.findChild<QLabel*>("labelWatchTotal")->isVisible());

    auto* list = page.findChild<QListView*>("listTransactions");
    ASSERT_EQ(list->model()->rowCount(), 5);
    EXPECT_EQ(list->model()->index(0, 0).data(TransactionTableModel::AmountRole).toLongLong(), COIN);
    // The list must be tall enough for its five rows, so that none needs scrolling.
    EXPECT_GE(list->height(), 5 * list->sizeHintForRow(0));
}

TEST_F(PaymentsTest, ASinglePaymentStandsRightBelowItsHeading)
{
    AddPayment(COIN, 0);
    OpenWallet();
    OverviewPage page{style.get(), nullptr};
    page.setModel(model.get());
    page.resize(850, 600);
    page.show();
    const auto* list = page.findChild<QListView*>("listTransactions");
    ASSERT_TRUE(WaitUntil([&] { return list->isVisible(); }));
    // Lets pending layout work finish, as the positions measured below may still change until
    // then.
    QCoreApplication::processEvents();
    EXPECT_LT(list->geometry().top() - page.findChild<QLabel*>("label_4")->geometry().bottom(), 30);
}

TEST_F(PaymentsTest, ThereAreNoPaymentsOnlyWhenTheHistoryWasRead)
{
    OpenWallet();
    OverviewPage page{style.get(), nullptr};
    page.setModel(model.get());
    page.show();
    // The list needs a name because the iterator found below points into it; in a temporary it
    // would dangle.
    const auto labels = page.findChildren<QLabel*>();
    const auto note =
        std::ranges::find_if(labels, [](const QLabel* label) { return label->text() == "No payments yet."; });
    ASSERT_NE(note, labels.end());
    // The history is not read yet at this point, and "No payments yet." would claim something
    // nobody knows.
    EXPECT_FALSE((*note)->isVisible());
    EXPECT_TRUE(WaitUntil([&] { return (*note)->isVisible(); }));
}

// The wallet was asked when it knew fewer blocks than the window does now.
TEST_F(PaymentsTest, ConfirmationsCountFromTheNewestBlock)
{
    // The window knows block 11 from the start, while the wallet answers as of block 10 with a
    // depth of 1.
    client.setFirstTips({.block_height = 11});
    wallet.transaction_status.depth_in_main_chain = 1;
    wallet.transaction_status.block_height = 10;
    const uint256 txid = AddPayment(COIN, 0);
    OpenWallet();
    ASSERT_TRUE(WaitUntil([&] { return IsLoaded(); }));
    const auto depth = [&] {
        return model->transactionTable()->index(0, 0).data(TransactionTableModel::DepthRole).toInt();
    };
    // The wallet's depth of 1 is raised by the blocks it had not seen: 1 + (11 - 10) = 2. With an
    // answer from block 9 it becomes 1 + (11 - 9) = 3.
    EXPECT_EQ(depth(), 2);
    wallet.transaction_status.block_height = 9; // after a reorganisation
    // The row keeps what was read before, so the model has to be told to ask for this payment
    // again.
    model->transactionTable()->transactionChanged(txid, wallet::ChangeType::UPDATED);
    EXPECT_TRUE(WaitUntil([&] { return depth() == 3; }));
}

TEST_F(PaymentsTest, MaskedFiguresTellNothing)
{
    wallet.balances.trusted = 5 * COIN;
    AddPayment(5 * COIN, 0);
    OpenWallet();
    OverviewPage page{style.get(), nullptr};
    page.setModel(model.get());
    page.show();
    page.setPrivacy(true);
    // A set keeps equal texts once. If the mask differed for the smallest unit and for 12,345,678
    // coins, even in length alone, it would hold more than one.
    std::set<QString> masks;
    for (const CAmount amount : {CAmount{1}, 5 * COIN, 12'345'678 * COIN}) {
        model->balanceChanged({.trusted = amount});
        page.setBalance({.trusted = amount});
        masks.insert(page.findChild<QLabel*>("labelBalance")->text());
    }
    EXPECT_EQ(masks.size(), 1u);
    ASSERT_TRUE(WaitUntil([&] { return IsLoaded(); }));
    // Checked after loading, because an empty list might be hidden for that reason and prove
    // nothing about privacy.
    EXPECT_FALSE(page.findChild<QListView*>()->isVisible());
    EXPECT_TRUE(page.findChild<QLabel*>("labelAlerts")->isVisible());
}

TEST_F(PaymentsTest, FiltersWorkTogetherAndAPaymentIsFoundBehindThem)
{
    const uint256 newest = AddPayment(COIN, 0);
    AddPayment(30 * COIN, 0);
    // At 800 days this payment lies before the current year on whatever date the test runs.
    AddPayment(40 * COIN, 800);
    OpenWallet();
    TransactionListPage page{style.get(), nullptr};
    page.setModel(model.get());
    page.show();
    const auto can_export = [&] {
        return std::ranges::any_of(page.findChildren<QPushButton*>(), [](const QPushButton* button) {
            return button->text() == "Export" && button->isEnabled();
        });
    };
    EXPECT_FALSE(can_export()); // not before all payments are there
    ASSERT_TRUE(WaitUntil([&] { return IsLoaded(); }));
    EXPECT_TRUE(can_export());
    auto* view = page.findChild<QTableView*>();
    const auto rows = [&] { return view->model()->rowCount(); };
    EXPECT_EQ(rows(), 3);

    QLineEdit* minimum = nullptr;
    for (auto* edit : page.findChildren<QLineEdit*>()) {
        // The field has no name to search for here, so its placeholder text identifies it.
        if (edit->placeholderText() == "Min amount") minimum = edit;
    }
    ASSERT_TRUE(minimum);
    // The comma is read as a decimal point: 1.5 drops the payment of 1 coin and keeps those of 30
    // and 40.
    minimum->setText("1,5");
    EXPECT_TRUE(WaitUntil([&] { return rows() == 2; }));
    for (auto* chooser : page.findChildren<QComboBox*>()) {
        // findText gives -1 for a box without this entry, so only the date chooser is changed.
        // Together with the minimum this leaves the payment of 30 coins.
        if (const int year = chooser->findText("This year"); year >= 0) chooser->setCurrentIndex(year);
    }
    EXPECT_EQ(rows(), 1);

    page.focusTransaction(newest);
    // Both filters hid something, and the minimum hid the very payment looked for. Focusing it
    // clears them, so all three rows are back and the right one is selected.
    EXPECT_EQ(rows(), 3);
    ASSERT_EQ(view->selectionModel()->selectedRows().size(), 1);
    EXPECT_EQ(
        view->selectionModel()->selectedRows().front().data(TransactionTableModel::AmountRole).toLongLong(),
        COIN);
}

TEST_F(PaymentsTest, ARaisedFeeMayLeaveChangeWhereThereWasNone)
{
    wallet.dear.vout.resize(1);
    // A copy with one output. Resizing wallet.dear later does not touch it, so the second draft
    // compares one output with two.
    wallet.cheap = MakeTransactionRef(CMutableTransaction{wallet.dear});
    OpenWallet();
    const auto has_new_change = [this] {
        // Empty means that no answer has come yet, which a plain bool could not tell from "no new
        // change".
        std::optional<bool> answer;
        model->draftFeeIncrease(model.get(), wallet.cheap->GetHash(),
                                [&](const FeeIncrease& increase) { answer = increase.has_new_change; });
        EXPECT_TRUE(WaitUntil([&] { return answer.has_value(); }));
        return answer == true;
    };
    EXPECT_FALSE(has_new_change());
    wallet.dear.vout.resize(2);
    EXPECT_TRUE(has_new_change());
}

TEST_F(PaymentsTest, TodayIsAnotherDayTomorrow)
{
    AddPayment(COIN, 0);
    OpenWallet();
    TransactionListPage page{style.get(), nullptr};
    page.setModel(model.get());
    ASSERT_TRUE(WaitUntil([&] { return IsLoaded(); }));
    for (auto* chooser : page.findChildren<QComboBox*>()) {
        if (const int today = chooser->findText("Today"); today >= 0) chooser->setCurrentIndex(today);
    }
    const auto* payments = page.findChild<QTableView*>()->model();
    EXPECT_EQ(payments->rowCount(), 1);
    // The payment keeps its time while the clock moves on by a day. The rows have to be filtered
    // again for "Today" to mean the new day, and tipChanged() brings that about.
    SetMockTime(QDateTime::currentSecsSinceEpoch() + 86'400);
    model->tipChanged();
    EXPECT_EQ(payments->rowCount(), 0);
    // The mocked time is global and would carry over into other tests. The checks above use
    // EXPECT, which goes on after a failure, so this line is still reached.
    SetMockTime(0);
}

TEST_F(PaymentsTest, WhatChangesTogetherChangesTheListOnce)
{
    std::vector<uint256> txids;
    for (int i = 0; i < 50; ++i) txids.push_back(AddPayment(COIN, i));
    OpenWallet();
    const TransactionTableModel& table = *model->transactionTable();
    ASSERT_TRUE(WaitUntil([&] { return IsLoaded(); }));
    int changes = 0;
    // Counts signals, not rows: fifty rows changed one by one would give fifty, while a single
    // range gives one.
    QObject::connect(&table, &QAbstractItemModel::dataChanged, [&] { ++changes; });
    QObject::connect(&table, &QAbstractItemModel::rowsRemoved, [&] { ++changes; });
    QObject::connect(&table, &QAbstractItemModel::rowsInserted, [&] { ++changes; });
    const auto tell = [&] {
        // Announces the payments one at a time, as fifty separate calls. Gathering them is left to
        // the model.
        for (const uint256& txid : txids) wallet.on_transaction(txid, wallet::ChangeType::UPDATED);
    };

    wallet.transaction_status.is_abandoned = true;
    tell();
    EXPECT_TRUE(WaitUntil([&] { return changes > 0; }));
    for (int row = 0; row < 50; ++row) {
        EXPECT_EQ(table.index(row, 0).data(TransactionTableModel::StatusRole),
                  TransactionTableModel::Abandoned);
    }
    // Takes the payments out of the wallet but keeps them for later. An update for a payment the
    // wallet no longer has must remove its row, and one for a payment that is back must add it
    // again.
    const auto transactions = std::exchange(wallet.transactions, {});
    tell();
    EXPECT_TRUE(WaitUntil([&] { return table.rowCount() == 0; }));
    wallet.transactions = transactions;
    tell();
    EXPECT_TRUE(WaitUntil([&] { return table.rowCount() == 50; }));
    // One signal for each round: fifty rows changed, fifty removed, fifty inserted.
    EXPECT_EQ(changes, 3);
}

TEST_F(PaymentsTest, DetailsOfAHugePaymentCanBeShown)
{
    constexpr size_t OUTPUTS = 20'000;
    AddPayment(COIN, 0);
    interfaces::WalletTxRecord& record = wallet.transactions.front();
    CMutableTransaction transaction;
    transaction.vin = record.tx->vin;
    transaction.vout.resize(OUTPUTS, record.tx->vout.front());
    // The new transaction has another id than the one AddPayment returned, so the id is asked from
    // the record below.
    record.tx = std::make_shared<const wallet::TxOutline>(CTransaction{std::move(transaction)});
    record.txout_is_mine.resize(OUTPUTS, wallet::ISMINE_SPENDABLE);
    record.txout_is_change.resize(OUTPUTS);
    record.txout_address.resize(OUTPUTS, record.txout_address.front());
    record.txout_wrapped_address.resize(OUTPUTS);
    const QString details = DescribeTransaction(wallet, record.tx->GetHash(), /*output_index=*/0,
                                                QuorvaneUnit::QUORV, /*watch_only=*/false);
    // For 20,000 outputs this limit allows fewer than 50 characters each. The text must stay
    // within it and still give the total.
    EXPECT_LT(details.size(), 1'000'000);
    EXPECT_TRUE(details.contains("Total credit"));
}

TEST_F(PaymentsTest, LabelsStayInOrderWhenTheyChange)
{
    for (int i = 0; i < 3; ++i) AddPayment(COIN, 0);
    const auto name = [&](size_t payment, const char* label) {
        const TxDestination& destination = wallet.transactions[payment].txout_address[0];
        // Labels belong to addresses, and each payment has its own, so one call names one payment.
        wallet.on_address_book(destination, label, /*is_mine=*/true, wallet::AddressPurpose::RECEIVE,
                               wallet::ChangeType::NEW);
    };
    OpenWallet();
    TransactionFilterProxy proxy{nullptr};
    proxy.setSourceModel(model->transactionTable());
    // Sorted once, while the table is still empty. From here on the proxy itself has to keep the
    // order when labels arrive or change.
    proxy.sort(TransactionTableModel::Label);
    ASSERT_TRUE(WaitUntil([&] { return IsLoaded(); }));
    const auto labels = [&] {
        std::string text;
        for (int row = 0; row < proxy.rowCount(); ++row) {
            text += proxy.index(row, TransactionTableModel::Label).data().toString().toStdString() + ' ';
        }
        return text;
    };
    name(0, "b");
    name(1, "d");
    name(2, "a");
    EXPECT_TRUE(WaitUntil([&] { return labels() == "a b d "; })) << labels();
    name(2, "c");
    // The third payment was first as "a" and has to move between the other two as "c", without
    // another call of sort().
    EXPECT_TRUE(WaitUntil([&] { return labels() == "b c d "; })) << labels();
}
