/*
 * Tests the frame that holds the wallet views and what a view does with backups, arriving payments
 * and sent coins. A test opens the fake wallet, gives the frame its client model and then adds a
 * view, in that order, since the frame refuses views before it knows the node. Events are set off
 * by hand through the table's signals or the wallet's callbacks, and the results are read from the
 * signals of view and frame or from message boxes. Many of these results come through the event
 * loop and have to be waited for.
 */
#include "test/support/wallet_pages.h"

#include "interfaces/ui_signals.h"
#include "qt/models/transaction_table_model.h"
#include "qt/support/desktop_files.h"
#include "qt/wallet/send_coins_dialog.h"
#include "qt/wallet/vault_setup_dialog.h"
#include "qt/wallet/wallet_frame.h"
#include "qt/wallet/wallet_view.h"

#include <QProgressDialog>
#include <QStandardItemModel>

#include <fstream>
#include <sstream>

namespace {

class WalletViewTest : public WalletPagesTest
{
protected:
    WalletView* AddView()
    {
        // The frame is the parent and so deletes the view.
        auto* view = new WalletView(model.get(), style.get(), &frame);
        EXPECT_TRUE(frame.addView(view));
        return view;
    }

    // A member of the derived class, so it is destroyed with its views before the base and the
    // model they use.
    WalletFrame frame{nullptr};
};

} // namespace

TEST_F(WalletViewTest, ABackupNeverReplacesAFile)
{
    OpenWallet();
    frame.setClientModel(&client);
    AddView();
    const TemporaryDirectory folder;
    const auto content = [](const std::filesystem::path& file) {
        std::stringstream text;
        text << std::ifstream{file}.rdbuf();
        return text.str();
    };

    // The choice is prepared first, because backupWallet() opens the file dialog; the message box
    // is answered afterwards. The chosen "new" becomes "new.dat".
    ChooseInNextFileDialog(folder.Path() / "new");
    frame.backupWallet();
    const std::string saved = (folder.Path() / "new.dat").string();
    EXPECT_TRUE(PressInNextBox("OK").starts_with("The wallet was saved to " + saved));
    EXPECT_EQ(content(saved), "test");

    std::ofstream{folder.Path() / "old.dat"} << "savings";
    // "old" itself does not exist, so a file dialog would have nothing to ask about. The check
    // must look at the name with its ending, "old.dat".
    ChooseInNextFileDialog(folder.Path() / "old");
    frame.backupWallet();
    EXPECT_TRUE(PressInNextBox("OK").ends_with("old.dat exists already. Please choose another name."));
    EXPECT_EQ(content(folder.Path() / "old.dat"), "savings");

    wallet.can_store = false; // and yet half a file is there
    ChooseInNextFileDialog(folder.Path() / "failed");
    frame.backupWallet();
    EXPECT_TRUE(PressInNextBox("OK").starts_with("The wallet could not be saved to "));
    const std::filesystem::directory_iterator files{folder.Path()};
    // The two files are new.dat and old.dat, so what the failed backup had written was removed.
    EXPECT_EQ(std::distance(begin(files), end(files)), 2);
}

TEST_F(WalletViewTest, ManyPaymentsAreOneMessage)
{
    OpenWallet();
    frame.setClientModel(&client);
    WalletView* const view = AddView();
    std::string news;
    QObject::connect(view, &WalletView::incomingTransaction, [&] { news += "payment,"; });
    QObject::connect(view, &WalletView::message,
                     [&](const QString&, const QString& text) { news += text.toStdString() + ','; });
    TransactionTableModel* const table = model->transactionTable();
    // Payments are sent only once the table has its first contents, so those cannot be mistaken
    // for news.
    ASSERT_TRUE(WaitUntil([&] { return table->isLoaded(); }));

    const auto arrive = [&](int count) {
        for (int i = 0; i < count; ++i) Q_EMIT table->transactionArrived(QModelIndex());
    };
    arrive(2);
    EXPECT_TRUE(WaitUntil([&] { return news == "payment,payment,"; }));
    options.setValue(OptionsModel::MaskValues, true);
    // Arrives while amounts are masked and must not be announced, neither now nor later.
    arrive(1);
    options.setValue(OptionsModel::MaskValues, false);
    wallet.on_rescan_progress("Rescanning…", 0);
    // The dialog shows that the view knows of the rescan; a payment sent earlier might still count
    // as an ordinary one.
    EXPECT_TRUE(WaitUntil([&] { return view->findChild<QProgressDialog*>(); }));
    arrive(1);
    wallet.on_rescan_progress("Rescanning…", 100);
    EXPECT_TRUE(WaitUntil([&] { return !view->findChild<QProgressDialog*>(); }));
    news.clear();
    arrive(6);
    EXPECT_TRUE(WaitUntil([&] { return !news.empty(); }));
    // Six arrivals make one message. A number of 7 or 8 would mean that the masked payment or the
    // one during the rescan had been held back and added.
    EXPECT_TRUE(news.starts_with("6 new payments")) << news;
}

TEST_F(WalletViewTest, ALockedPaymentIsAnnouncedWithItsLock)
{
    OpenWallet();
    frame.setClientModel(&client);
    QString told;
    QObject::connect(AddView(), &WalletView::incomingTransaction,
                     [&](const QString&, QuorvaneUnit, const CAmount&, const QString& type) { told = type; });
    TransactionTableModel* const table = model->transactionTable();
    ASSERT_TRUE(WaitUntil([&] { return table->isLoaded(); }));

    // A model of one cell stands in for the table: the view reads the address from the index it is
    // given. It lives until the test ends, so the index is valid while the announcement is on its
    // way.
    QStandardItemModel payment{1, 1};
    const QuorvaneP2QRTimeLockDestination locked{uint256{}, {.lock_value = 500}};
    payment.setData(payment.index(0, 0), QString::fromStdString(DestinationToAddress(locked)),
                    TransactionTableModel::AddressRole);
    Q_EMIT table->transactionArrived(payment.index(0, 0));
    EXPECT_TRUE(WaitUntil([&] { return told.contains("These coins cannot be spent before block 500."); }));
}

TEST_F(WalletViewTest, APaymentIsNotSoughtInTheListOfAnotherWallet)
{
    OpenWallet();
    frame.setClientModel(&client);
    WalletView* const view = AddView();
    frame.show();
    int lists_shown = 0;
    QObject::connect(view, &WalletView::coinsSent, [&] { ++lists_shown; });
    auto* const send_page = view->findChild<SendCoinsDialog*>();
    // Calling the signal plays a finished payment without sending one.
    send_page->coinsSent(uint256{});
    EXPECT_EQ(lists_shown, 1);

    // The model belongs to the test and not to the frame. Its view has to be removed before the
    // end, or it would outlive the model it points to.
    WalletModel other{std::make_unique<FakeWallet>(), client, style.get(), nullptr};
    frame.addView(new WalletView(&other, style.get(), &frame));
    frame.setCurrentWallet(&other);
    send_page->coinsSent(uint256{});
    // The payment came from the wallet that is now in the background. The list in front must not
    // be opened for it; a box names the wallet instead.
    EXPECT_EQ(lists_shown, 1);
    EXPECT_EQ(PressInNextBox("OK"), "The payment was sent.\nWallet: test");
    frame.removeWallet(&other);
}

TEST_F(WalletViewTest, TheFrameShowsOneWalletOrSaysThatThereIsNone)
{
    std::string told;
    QObject::connect(&frame, &WalletFrame::message,
                     [&](const QString&, const QString& text) { told = text.toStdString(); });
    EXPECT_FALSE(frame.handlePaymentRequest({}));
    EXPECT_EQ(told, "Open or create a wallet first, then open the link again.");

    OpenWallet();
    VaultSetupDialog::setPending("test", true);
    // Has no parent, as the frame does not take over a view it refuses.
    auto refused = std::make_unique<WalletView>(model.get(), style.get(), nullptr);
    EXPECT_FALSE(frame.addView(refused.get())); // the node is not there yet
    frame.setClientModel(&client);
    const WalletView* const view = AddView();
    // The model already has a view in the frame, so a second one is turned down.
    EXPECT_FALSE(frame.addView(refused.get()));
    EXPECT_EQ(frame.currentWalletModel(), model.get());
    // The pending setup waits until the frame is visible; a dialog opened earlier would stand
    // alone on the screen.
    EXPECT_FALSE(view->findChild<VaultSetupDialog*>());
    frame.show();
    EXPECT_TRUE(WaitUntil([&] { return view->findChild<VaultSetupDialog*>(); }));
    // A page that is a window of its own would float outside the view.
    for (int page = 0; page < view->count(); ++page) EXPECT_FALSE(view->widget(page)->isWindow()) << page;

    frame.removeWallet(model.get());
    EXPECT_FALSE(frame.currentWalletModel());
    EXPECT_FALSE(frame.currentWalletView());
}
