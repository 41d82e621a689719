/*
 * Tests the page that makes payment requests and the window that shows one. The fixture's wallet
 * hands out a different address at each call and counts them, and OpenPage puts the page on top of
 * that wallet. Results arrive later than the click that asks for them, so the tests wait for a
 * row, a dialog or a notice before they look at anything else.
 */
#include "test/support/wallet_pages.h"

#include "address/address_text.h"
#include "qt/models/address_table_model.h"
#include "qt/models/payment_request_table_model.h"
#include "qt/support/payment_uri.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/receive_coins_dialog.h"
#include "qt/wallet/receive_request_dialog.h"

#include <QClipboard>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPushButton>
#include <QTableView>

namespace {

class ReceiveCoinsTest : public WalletPagesTest
{
protected:
    ReceiveCoinsTest()
    {
        // Counts first and then uses the count as the first byte of the program, so the addresses
        // start with 1, 2, 3 and differ from each other. The count is one byte and would repeat
        // after 256 addresses.
        wallet.new_destination = [this](OutputType) {
            QuorvaneP2QRDestination destination;
            destination.program.data()[0] = ++addresses_made;
            return util::Outcome<TxDestination>{destination};
        };
    }

    // Opens the wallet and then the page. What the page should find from the start, such as a
    // locked wallet, has to be set before this is called.
    void OpenPage()
    {
        OpenWallet();
        page = std::make_unique<ReceiveCoinsDialog>(style.get(), nullptr);
        page->setModel(model.get());
        page->show();
        // The model reports NoKeys until the wallet's real state has arrived. Without this wait a
        // test could press the button while the page still takes the wallet for one without keys.
        EXPECT_TRUE(WaitUntil([this] { return model->encryptionStatus() != WalletModel::NoKeys; }));
    }
    template <typename Widget>
    Widget* Find(const char* name) const
    {
        return page->findChild<Widget*>(name);
    }
    int Requests() const { return model->requestTable()->rowCount(); }

    std::unique_ptr<ReceiveCoinsDialog> page;
    unsigned char addresses_made{0};
};

} // namespace

TEST_F(ReceiveCoinsTest, EachRequestHasAnAddressOfItsOwn)
{
    OpenPage();
    for (int i = 1; i <= 3; ++i) {
        Find<QLineEdit>("reqLabel")->setText(QString("payer %1").arg(i));
        Find<QPushButton>("receiveButton")->click();
        // The row appears only after the address was made and the request stored, so the entry may
        // not be read earlier. The newest request stands at index 0.
        ASSERT_TRUE(WaitUntil([&] { return Requests() == i; }));
        const QString address = model->requestTable()->entryAt(0).recipient.address;
        EXPECT_EQ(model->addressTable()->labelFor(address), QString("payer %1").arg(i));
        EXPECT_EQ(Find<QLineEdit>("reqLabel")->text(), "");
    }
    EXPECT_EQ(addresses_made, 3);
    EXPECT_EQ(page->findChildren<ReceiveRequestDialog*>().size(), 3);
    auto* view = Find<QTableView>("recentRequestsView");
    // The newest request is selected for the user, and it alone, although two others were made
    // before.
    ASSERT_EQ(view->selectionModel()->selectedRows().size(), 1);
    EXPECT_EQ(view->selectionModel()->selectedRows(1).front().data(), "payer 3");
}

TEST_F(ReceiveCoinsTest, RequestsWithoutAnAmountComeLastInBothOrders)
{
    OpenPage();
    // An amount of 0 stands for none given. Sorted up the list must read 1, 2, none, and sorted
    // down 2, 1, none; simply reversing the order would bring the request without an amount to the
    // top.
    for (const CAmount amount : {2, 0, 1}) {
        SendCoinsRecipient recipient;
        recipient.amount = amount;
        model->requestTable()->addRequest(recipient, page.get(), [](const auto&...) {});
    }
    ASSERT_TRUE(WaitUntil([this] { return Requests() == 3; }));
    auto* view = Find<QTableView>("recentRequestsView");
    for (const Qt::SortOrder order : {Qt::AscendingOrder, Qt::DescendingOrder}) {
        view->sortByColumn(PaymentRequestTableModel::Requested, order);
        EXPECT_EQ(view->model()->index(2, PaymentRequestTableModel::Requested).data(), "(not given)");
    }
}

TEST_F(ReceiveCoinsTest, TheListIsSortedAsItWasLeft)
{
    OpenPage();
    const auto header_of = [](const ReceiveCoinsDialog& dialog) {
        return dialog.findChild<QTableView*>("recentRequestsView")->horizontalHeader();
    };
    header_of(*page)->setSortIndicator(PaymentRequestTableModel::Label, Qt::AscendingOrder);
    // Imitates the end of a click on the header. It goes to the viewport, because that is the
    // widget which receives the mouse in a scrolling view.
    QMouseEvent release{QEvent::MouseButtonRelease, QPointF{}, Qt::LeftButton, {}, {}};
    QCoreApplication::sendEvent(header_of(*page)->viewport(), &release);
    // Lets work that was posted in answer to the release run before the second page is set up.
    QCoreApplication::processEvents();

    ReceiveCoinsDialog next{style.get(), nullptr};
    next.setModel(model.get());
    EXPECT_EQ(header_of(next)->sortIndicatorSection(), PaymentRequestTableModel::Label);
}

TEST_F(ReceiveCoinsTest, ALockedWalletAsksAndCancelMakesNothing)
{
    // Set before OpenPage, so that the page learns of a locked wallet when it first asks.
    wallet.passphrase = "secret";
    wallet.locked = true;
    OpenPage();
    Find<QLineEdit>("reqLabel")->setText("Bob");
    Find<QPushButton>("receiveButton")->click();
    AskPassphraseDialog* question = nullptr;
    ASSERT_TRUE(WaitUntil([&] { return (question = page->findChild<AskPassphraseDialog*>()) != nullptr; }));
    question->reject();
    // Waits until the dialog is deleted, not just closed, so that the checks below see the state
    // after the cancellation was dealt with.
    EXPECT_TRUE(WaitUntil([&] { return !page->findChild<AskPassphraseDialog*>(); }));
    EXPECT_EQ(addresses_made, 0);
    EXPECT_EQ(Find<QLineEdit>("reqLabel")->text(), "Bob");
}

TEST_F(ReceiveCoinsTest, TheAddressIsShownEvenIfTheRequestCannotBeKept)
{
    OpenPage();
    // The wallet can still make an address but no longer store anything. The address may already
    // be in somebody's hands by then, so it has to be shown along with the notice.
    wallet.can_store = false;
    Find<QPushButton>("receiveButton")->click();
    QMessageBox* notice = nullptr;
    ASSERT_TRUE(WaitUntil([&] { return (notice = page->findChild<QMessageBox*>()) != nullptr; }));
    EXPECT_EQ(notice->text(), "The address works, but the request could not be added to the list.");
    EXPECT_TRUE(page->findChild<ReceiveRequestDialog*>());
}

TEST_F(ReceiveCoinsTest, ARequestIsShownAsTypedAndCopiedWhole)
{
    OpenWallet();
    SendCoinsRecipient info;
    info.address = QString::fromStdString(DestinationToAddress(QuorvaneP2QRDestination{}));
    // Holds characters that mean something elsewhere: tags in rich text, and %, & and # in a link.
    // The label must show them literally, and the copied link must escape them, or reading it back
    // would cut the text short.
    info.label = "<a href=\"x\">100% & more #1</a>";
    // 300 letters without a place to break. They must not stretch the window, which is what the
    // width limit below checks.
    info.message = QString(300, 'x');
    ReceiveRequestDialog dialog{nullptr};
    dialog.setModel(model.get());
    dialog.setInfo(info);
    dialog.show();
    const auto label = [&](const char* name) { return dialog.findChild<QLabel*>(name); };
    EXPECT_EQ(label("label_content")->text(), info.label);
    EXPECT_EQ(label("label_content")->textFormat(), Qt::PlainText);
    EXPECT_TRUE(label("p2qr_mining_address_content")->text().startsWith('2'));
    EXPECT_TRUE(label("amount_tag")->isHidden());
    EXPECT_LT(dialog.sizeHint().width(), 1'000);

    dialog.findChild<QPushButton*>("btnCopyURI")->click();
    // Reads the copied link into an empty recipient, so every field that matches was carried by
    // the link itself.
    SendCoinsRecipient read;
    ASSERT_TRUE(GUIUtil::ParsePaymentURI(QApplication::clipboard()->text(), &read));
    EXPECT_EQ(read.address, info.address);
    EXPECT_EQ(read.label, info.label);
    EXPECT_EQ(read.message, info.message);
}
