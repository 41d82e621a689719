/*
 * Tests the page that sends coins, from filling in rows up to the transaction that the wallet
 * commits. The fixture opens the page on a wallet with 50 coins whose create_transaction is a
 * small function; a test replaces it to force change, errors or certain inputs. A click on Send
 * leads to a draft, then to a question, and only the answer to that question commits anything.
 * Drafts and boxes come later than the click, so the tests wait for them, and they get rid of one
 * box before they look for the next.
 */
#include "test/support/wallet_pages.h"

#include "address/address_text.h"
#include "common/args.h"
#include "qt/models/address_table_model.h"
#include "qt/support/amount_field.h"
#include "qt/support/validated_line_edit.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/send_coins_dialog.h"
#include "qt/wallet/send_coins_entry.h"

#include <QApplication>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>

#include <atomic>
#include <string>

namespace {

// Numbers that differ give addresses that differ, since the number becomes the first byte of the
// program.
QString Address(unsigned char number)
{
    QuorvaneP2QRDestination destination;
    destination.program.data()[0] = number;
    return QString::fromStdString(DestinationToAddress(destination));
}

SendCoinsRecipient Recipient(unsigned char number, CAmount amount, const QString& label = {})
{
    SendCoinsRecipient recipient;
    recipient.address = Address(number);
    recipient.amount = amount;
    recipient.label = label;
    return recipient;
}

class SendCoinsTest : public WalletPagesTest
{
protected:
    // Prepares the wallet before it is opened and the page before it is shown, so each test starts
    // with a page that is ready. Tests may still exchange the wallet's functions afterwards,
    // because these are looked up when they are called.
    SendCoinsTest()
    {
        wallet.balances.trusted = 50 * COIN;
        // Makes a transaction with one output per recipient and no inputs, which is enough for the
        // page to show and commit. It also keeps the settings it was given and counts the call, so
        // a test can tell what was asked and whether anything was.
        wallet.create_transaction = [this](const std::vector<wallet::SpendRecipient>& recipients,
                                           const wallet::CoinControlSettings& settings, CAmount& fee) {
            CMutableTransaction transaction;
            for (const wallet::SpendRecipient& recipient : recipients) {
                transaction.vout.emplace_back(recipient.amount, ScriptForDestination(recipient.destination));
            }
            last_settings = settings;
            ++drafts;
            fee = 2'000;
            return util::Outcome<TransactionRef>{MakeTransactionRef(std::move(transaction))};
        };
        OpenWallet();
        page = std::make_unique<SendCoinsDialog>(style.get(), nullptr);
        page->setModel(model.get());
        page->setClientModel(&client);
        page->show();
        QObject::connect(page.get(), &SendCoinsDialog::coinsSent, [this](const uint256&) { ++times_sent; });
    }

    // Leaves out hidden rows, which findChildren returns for as long as they exist. It asks for
    // the row's own hidden flag, so the result does not depend on whether the page itself is on
    // the screen.
    std::vector<SendCoinsEntry*> Rows() const
    {
        std::vector<SendCoinsEntry*> rows;
        for (auto* row : page->findChildren<SendCoinsEntry*>()) {
            if (!row->isHidden()) rows.push_back(row);
        }
        return rows;
    }
    void ClickSend() { page->findChild<QPushButton*>("sendButton")->click(); }
    // The question or notice that comes next.
    QMessageBox* NextBox()
    {
        QMessageBox* box = nullptr;
        EXPECT_TRUE(WaitUntil([&] { return (box = page->findChild<QMessageBox*>()) != nullptr; }));
        return box;
    }
    // Compares without the '&' that marks a shortcut key. The text is a copy, so the button keeps
    // its own; without a match the result is null.
    static QAbstractButton* ButtonOf(const QMessageBox* box, const QString& text)
    {
        for (QAbstractButton* button : box->buttons()) {
            if (button->text().remove('&') == text) return button;
        }
        return nullptr;
    }

    std::unique_ptr<SendCoinsDialog> page;
    wallet::CoinControlSettings last_settings;
    std::atomic<int> drafts{0};
    int times_sent{0};
};

} // namespace

TEST_F(SendCoinsTest, SendsWhatWasConfirmedAndOnlyOnce)
{
    page->handlePaymentRequest(Recipient(1, 3 * COIN, "Bob <b>"));
    ClickSend();
    QMessageBox* question = NextBox();
    // Return presses the default button, so a hasty keystroke must end in Cancel and not in a
    // payment.
    EXPECT_EQ(question->defaultButton(), question->button(QMessageBox::Cancel));
    // The question is rich text. The label's tag has to arrive escaped, or "<b>" would change the
    // looks of the question instead of being read as part of the name.
    for (const QString& text : {">" + Address(1) + "<", QString{"(new address)"}, QString{"Bob &lt;b&gt;"}}) {
        EXPECT_TRUE(question->text().contains(text)) << text.toStdString();
    }
    // A link that arrives meanwhile gets a row of its own, which stays.
    page->handlePaymentRequest(Recipient(2, COIN));

    QAbstractButton* send = ButtonOf(question, "Send");
    send->click();
    send->click(); // was waiting while the window was busy
    EXPECT_TRUE(WaitUntil([this] { return times_sent > 0; }));
    // The answered box may still exist for a moment, so it is enough that none is visible.
    EXPECT_FALSE(page->findChild<QMessageBox*>() && NextBox()->isVisible());
    // Two clicks, one payment. It has the 3 coins that were confirmed, and not the row that came
    // in while the question was open.
    ASSERT_EQ(wallet.committed.size(), 1u);
    EXPECT_EQ(wallet.committed[0]->vout[0].nValue, 3 * COIN);
    ASSERT_EQ(Rows().size(), 1u);
    EXPECT_EQ(Rows()[0]->getValue().address, Address(2));
}

// Who pays once more because nothing happens has paid twice after the next start.
TEST_F(SendCoinsTest, TellsThatANodeWhichSendsNoPaymentsKeepsThisOne)
{
    QString notice;
    QObject::connect(page.get(), &SendCoinsDialog::message,
                     [&](const QString&, const QString& text) { notice = text; });
    // The payment is committed but does not reach the mempool, and the node is told not to
    // broadcast for the wallet. The user sees no sign of it on the network, hence the notice.
    wallet.transactions_are_in_mempool = false;
    g_process_args.ForceOption("-walletbroadcast", "0");
    Rows()[0]->setValue(Recipient(1, COIN));
    ClickSend();
    ButtonOf(NextBox(), "Send")->click();
    EXPECT_TRUE(WaitUntil([&] { return !notice.isEmpty(); }));
    // The arguments belong to the whole process, so the option has to go before another test runs.
    // The wait above uses EXPECT for that reason: an ASSERT would leave the test early and skip
    // this.
    g_process_args.WithSettings(
        [](common::SettingsLayers& layers) { layers.forced.erase("walletbroadcast"); });
    EXPECT_TRUE(notice.contains("do not pay again")) << notice.toStdString();
}

// Whoever pays from a vault to that vault has it all back.
TEST_F(SendCoinsTest, ChangeForAReceiverIsNotWhatHeIsPaid)
{
    wallet.change_position = 0;
    // Both outputs pay the same script: first 7 coins of change, then the payment of 3 coins less
    // the fee of 0.00002, which is 2.99998. Looking up the amount by script would find the 7, so
    // the page has to go by the position of the change. With the fee added, the total is 3 again.
    wallet.create_transaction = [](const auto& recipients, const auto&, CAmount& fee) {
        fee = 2'000;
        CMutableTransaction transaction;
        const CScript script = ScriptForDestination(recipients[0].destination);
        transaction.vout = {{7 * COIN, script}, {recipients[0].amount - fee, script}};
        return util::Outcome<TransactionRef>{MakeTransactionRef(std::move(transaction))};
    };
    Rows()[0]->setValue(Recipient(1, 3 * COIN));
    Rows()[0]->checkSubtractFeeFromAmount();
    ClickSend();
    const QString text = NextBox()->text();
    EXPECT_TRUE(text.contains("2.99998000 ZEMT")) << text.toStdString();
    EXPECT_TRUE(text.contains("3.00000000 ZEMT")) << text.toStdString();
}

TEST_F(SendCoinsTest, WhoseChangeGetsANewKeyIsToldToBackUp)
{
    wallet.change_position = 1;
    wallet.create_transaction = [](const auto& recipients, const auto&, CAmount&) {
        CMutableTransaction transaction;
        transaction.vout = {{recipients[0].amount, ScriptForDestination(recipients[0].destination)},
                            {7 * COIN, ScriptForDestination(Destination(2))}};
        return util::Outcome<TransactionRef>{MakeTransactionRef(std::move(transaction))};
    };
    Rows()[0]->setValue(Recipient(1, 3 * COIN));
    // Sends up to the question and reads it. The box is deleted unanswered, because the next call
    // would otherwise find this one again and read the old text.
    const auto is_told = [this] {
        ClickSend();
        QMessageBox* question = NextBox();
        const bool told = question->text().contains("Back up the wallet afterwards");
        delete question;
        return told;
    };
    EXPECT_TRUE(is_told());
    // An address that the address book knows is not a new key, so an existing backup covers it and
    // the advice can be left out.
    wallet.address_book[Destination(2)] = {}; // a vault's own address, for example
    EXPECT_FALSE(is_told());
}

TEST_F(SendCoinsTest, ManyRecipientsStandBelowWhatTheyCost)
{
    for (unsigned char number = 1; number <= 30; ++number) {
        page->handlePaymentRequest(Recipient(number, COIN));
    }
    ClickSend();
    const QString text = NextBox()->text();
    // A missing text gives -1. The first check rules that out for the total, and the second fails
    // if the address is missing, so both are known to be there.
    EXPECT_GT(text.indexOf("Total"), 0);
    EXPECT_LT(text.indexOf("Total"), text.indexOf(Address(1)));
}

TEST_F(SendCoinsTest, ALabelWithoutBlanksLeavesTheAmountOnTheScreen)
{
    // 3,000 wide letters with nowhere to break a line. Laid out in one piece they would push the
    // amount off the screen.
    page->handlePaymentRequest(Recipient(1, 3 * COIN, QString{3'000, 'W'}));
    ClickSend();
    EXPECT_LT(NextBox()->sizeHint().width(), 1'000);
}

// As when a wallet is closed while people type.
TEST_F(SendCoinsTest, ARowGoesWithTheFocusInItsAddress)
{
    page->activateWindow();
    Rows()[0]->setFocusToAddress();
    // Focus arrives with the window's activation, which takes a while. Deleting the row earlier
    // would not test the case of a field that is being typed in.
    EXPECT_TRUE(WaitUntil([this] { return Rows()[0]->isAncestorOf(QApplication::focusWidget()); }));
    delete Rows()[0];
    EXPECT_EQ(QApplication::focusWidget(), nullptr);
}

TEST_F(SendCoinsTest, CancelAndFailuresKeepWhatWasTyped)
{
    Rows()[0]->setValue(Recipient(1, 3 * COIN));
    ClickSend();
    NextBox()->button(QMessageBox::Cancel)->click();
    // The cancelled question has to be gone before the next click, or NextBox would return it
    // instead of the error.
    EXPECT_TRUE(WaitUntil([this] { return !page->findChild<QMessageBox*>(); }));

    wallet.create_transaction = [](const auto&, const auto&, CAmount&) {
        return util::Outcome<TransactionRef>{UntranslatedString("Insufficient funds")};
    };
    ClickSend();
    // The failure came from the wallet, but the hint below it is chosen by the page from the
    // wallet's state. 3 of 50 coins are asked for here, so the balance alone does not explain the
    // failure. The steps below change that state and expect other hints.
    EXPECT_TRUE(NextBox()->text().startsWith("Insufficient funds\nThe fee comes on top"));
    EXPECT_TRUE(page->isEnabled());
    EXPECT_TRUE(wallet.committed.empty());
    EXPECT_EQ(Rows()[0]->getValue().amount, 3 * COIN);
    NextBox()->button(QMessageBox::Ok)->click();
    EXPECT_TRUE(WaitUntil([this] { return !page->findChild<QMessageBox*>(); }));

    // The balance would say otherwise.
    wallet.waiting = COIN;
    ClickSend();
    EXPECT_TRUE(NextBox()->text().startsWith("Insufficient funds\nOnly a part of the balance"));
    delete NextBox();
    // Two causes at once give two sentences, one after the other. The hint about the waiting part
    // does not appear with them, although that amount is still set.
    wallet.locked_coins = {COutPoint{}};
    wallet.private_keys_disabled = true;
    ClickSend();
    EXPECT_EQ(
        NextBox()->text(),
        "Insufficient funds\nSome coins are locked. To free them, switch on coin control in the options, "
        "use \"Inputs…\" and right-click them.\nThis wallet only watches its coins. Pay from the wallet "
        "that has their keys.");
}

// Its fee was raised in the console, say, while the question was open.
TEST_F(SendCoinsTest, NothingIsSentWhenThePaymentThatItsCoinComesFromWasReplaced)
{
    const COutPoint change{uint256{}, 0};
    wallet.coins = {{CNoDestination{}, {{change, interfaces::OwnedOutput{{5 * COIN, {}}, 0, 0, false}}}}};
    wallet.create_transaction = [&](const auto&, const auto&, CAmount&) {
        CMutableTransaction transaction;
        transaction.vin.emplace_back(change);
        transaction.vout.emplace_back(3 * COIN, CScript{});
        return util::Outcome<TransactionRef>{MakeTransactionRef(std::move(transaction))};
    };
    Rows()[0]->setValue(Recipient(1, 3 * COIN));
    ClickSend();
    QMessageBox* question = NextBox();
    // Changed while the question is open. The draft was fine when it was made, so the page has to
    // look at the coins again after Send is pressed and before it commits.
    wallet.transactions_are_in_mempool = false;
    ButtonOf(question, "Send")->click();
    // The question itself is a message box as well and may be found first, so the wait goes by the
    // text.
    EXPECT_TRUE(WaitUntil([this] {
        const auto* box = page->findChild<QMessageBox*>();
        return box && box->text().contains("Nothing was sent");
    }));
    EXPECT_TRUE(wallet.committed.empty());
}

TEST_F(SendCoinsTest, ReturnInAFieldDoesNotSend)
{
    Rows()[0]->setValue(Recipient(1, COIN));
    // In a QDialog, Return that a field does not use presses the default button, and a push button
    // may become the default by having had the focus. Every line edit on the page then gets the
    // key in turn.
    page->findChild<QPushButton*>("buttonChooseFee")->setFocus();
    for (auto* field : page->findChildren<QLineEdit*>()) {
        field->setFocus();
        QKeyEvent key{QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier, "\r"};
        QApplication::sendEvent(field, &key);
    }
    // What had been asked of the wallet would be done before this.
    bool is_done = false;
    // The callback comes after the wallet's work queued so far. The second round also covers work
    // that was added while the first was under way, so a draft that was started would be counted
    // by now.
    for (int i = 0; i < 2; ++i) {
        is_done = false;
        model->run(
            page.get(), [](interfaces::Wallet&) {}, [&](const QString&) { is_done = true; });
        EXPECT_TRUE(WaitUntil([&] { return is_done; }));
    }
    EXPECT_EQ(drafts, 0);
    EXPECT_TRUE(page->isVisible());
}

TEST_F(SendCoinsTest, TheWalletIsLockedWhileTheQuestionIsOpen)
{
    // Encrypting leaves the wallet in need of its passphrase, so Send asks for it before the
    // question appears.
    wallet.encryptWallet("secret");
    Rows()[0]->setValue(Recipient(1, COIN));
    ClickSend();
    AskPassphraseDialog* dialog = nullptr;
    ASSERT_TRUE(WaitUntil([&] { return (dialog = page->findChild<AskPassphraseDialog*>()) != nullptr; }));
    dialog->findChild<QLineEdit*>("passEdit1")->setText("secret");
    dialog->accept();
    QMessageBox* question = NextBox();
    // The passphrase is needed for the draft and not for the answer. The wallet has to lock itself
    // again while the user reads, and Send must still work without asking a second time.
    EXPECT_TRUE(WaitUntil([this] { return wallet.locked.load(); }));
    ButtonOf(question, "Send")->click();
    EXPECT_TRUE(WaitUntil([this] { return times_sent == 1; }));
}

TEST_F(SendCoinsTest, MarksWhatIsWrongUntilItIsEdited)
{
    Rows()[0]->setValue(Recipient(1, COIN));
    SendCoinsEntry* wrong = page->addEntry();
    auto* address = wrong->findChild<QValidatedLineEdit*>("payTo");
    auto* label = wrong->findChild<QLineEdit*>("addAsLabel");
    ClickSend();
    EXPECT_FALSE(address->isValid());
    // Moving the focus away and back is no edit, so the mark has to survive it. Only the new text
    // clears it.
    label->setFocus();
    address->setFocus();
    EXPECT_FALSE(address->isValid());
    // Addresses of this kind may be written in capitals. The field has to accept that, and the
    // check for duplicates must see through it.
    address->setText(Address(1).toUpper());
    EXPECT_TRUE(address->isValid());

    // It is the address of the first row, in capitals.
    wrong->setAmount(COIN);
    ClickSend();
    EXPECT_EQ(NextBox()->text(), "Two rows pay the same address. Please put their amounts together.");
}

TEST_F(SendCoinsTest, RefusesAddressesThatTheNetworkCannotPay)
{
    auto* address = Rows()[0]->findChild<QValidatedLineEdit*>("payTo");
    const QString hint = address->toolTip();
    // A well-formed address, but of a kind that cannot be paid here. The tooltip gives the reason
    // while the address is wrong, and its former text has to come back with a good one.
    address->setText(QString::fromStdString(DestinationToAddress(WitnessV0KeyHash{})));
    EXPECT_FALSE(address->isValid());
    EXPECT_TRUE(address->toolTip().contains("zdrtqr1"));
    address->setText(Address(1));
    EXPECT_TRUE(address->isValid());
    EXPECT_EQ(address->toolTip(), hint);
    // The address is good by now, so it is the tiny amount that makes the row invalid.
    Rows()[0]->setAmount(1);
    EXPECT_FALSE(Rows()[0]->validate());
}

TEST_F(SendCoinsTest, AStrangersAddressDoesNotKeepAFriendsName)
{
    model->addressTable()->storeLabel(page.get(), Address(1), "Alice", [](const QString&) {});
    // The label is stored in the background. Filling in the address before the table knows it
    // would find no name.
    EXPECT_TRUE(WaitUntil([this] { return model->addressTable()->knows(Address(1)); }));
    SendCoinsEntry* row = Rows()[0];
    row->setAddress(Address(1).toUpper());
    EXPECT_EQ(row->getValue().label, "Alice");
    // Alice was filled in by the page and goes with her address. Bob below was typed by the user,
    // so he stays even when the address is one that has another name.
    row->setAddress(Address(2));
    EXPECT_EQ(row->getValue().label, "");
    row->findChild<QLineEdit*>("addAsLabel")->setText("Bob");
    row->setAddress(Address(1));
    EXPECT_EQ(row->getValue().label, "Bob");
    // Nor does a link rename somebody.
    row->setValue(Recipient(1, COIN, "Carol"));
    EXPECT_EQ(row->getValue().label, "Alice");
}

TEST_F(SendCoinsTest, ChangeStaysInTheWallet)
{
    const auto own = ParseAddress(Address(7).toStdString());
    const auto shared = ParseAddress(Address(6).toStdString());
    // The two answers differ for the shared address: it counts as spendable but its output is not
    // the wallet's own. That difference marks a vault with other signers. The closures copy what
    // they use, since the wallet keeps them after the test's local variables are gone.
    wallet.own_output = [=](const CTxOut& output) {
        return output.scriptPubKey == ScriptForDestination(own);
    };
    wallet.is_spendable = [=](const TxDestination& destination) {
        return destination == own || destination == shared;
    };
    Rows()[0]->setValue(Recipient(1, COIN));
    page->findChild<QCheckBox*>("checkBoxCoinControlChange")->setChecked(true);
    auto* change = page->findChild<QValidatedLineEdit*>("lineEditCoinControlChange");
    const auto* note = page->findChild<QLabel*>("labelCoinControlChangeLabel");
    change->setText(Address(8));
    EXPECT_TRUE(WaitUntil([&] { return note->text() == "Not one of your addresses"; }));
    // Neither a stranger's address nor a shared vault may take the change, so both attempts must
    // end with a marked field and no question.
    ClickSend();
    EXPECT_FALSE(change->isValid());
    change->setText(Address(6));
    EXPECT_TRUE(WaitUntil([&] { return note->text() == "A vault with other signers"; }));
    ClickSend();
    EXPECT_FALSE(change->isValid());

    change->setText(Address(7));
    EXPECT_TRUE(WaitUntil([&] { return note->text() == "(no label)"; }));
    ClickSend();
    // The question follows the draft, so once it is there last_settings holds what the wallet was
    // given.
    NextBox();
    EXPECT_EQ(last_settings.m_change_dest, ParseAddress(Address(7).toStdString()));
}

TEST_F(SendCoinsTest, TheRestOfTheBalanceGoesToOneRow)
{
    Rows()[0]->setValue(Recipient(1, 20 * COIN));
    SendCoinsEntry* row = page->addEntry();
    // The other row already claims 20 of the 50 coins, which leaves 30 for this one. As nothing
    // remains for a fee on top, the row has to pay it out of its own amount.
    row->findChild<QPushButton*>("useAvailableBalanceButton")->click();
    EXPECT_TRUE(WaitUntil([&] { return row->getValue().amount == 30 * COIN; }));
    EXPECT_TRUE(row->getValue().subtract_fee);
}
