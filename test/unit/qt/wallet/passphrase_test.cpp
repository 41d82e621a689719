/*
 * Checks how the wallet is unlocked for an operation and how its passphrase is changed. The
 * fixture opens a locked wallet with the passphrase "right"; tests type into the dialog's fields,
 * accept it and answer the message boxes that follow. The wallet does its work later, so results
 * are awaited, and FinishWork lets pending work end before a test claims that nothing more
 * happened.
 */
#include "test/support/wallet_pages.h"

#include "qt/wallet/passphrase_dialog.h"

#include <QLineEdit>

#include <optional>

namespace {

class Passphrases : public WalletPagesTest
{
protected:
    Passphrases()
    {
        wallet.passphrase = "right";
        wallet.locked = true;
        OpenWallet();
    }

    // Gives null if no dialog shows up in time, so callers check the result before they use it.
    AskPassphraseDialog* WaitForDialog() const
    {
        AskPassphraseDialog* dialog = nullptr;
        WaitUntil([&] {
            dialog = qobject_cast<AskPassphraseDialog*>(QApplication::activeModalWidget());
            return dialog != nullptr;
        });
        return dialog;
    }

    void FinishWork() const
    {
        bool done = false;
        // The job itself does nothing. Its callback tells that the model has got this far with its
        // work.
        model->run(
            model.get(), [](interfaces::Wallet&) {}, [&](const QString&) { done = true; });
        EXPECT_TRUE(WaitUntil([&] { return done; }));
    }

    static void Type(QDialog& dialog, const char* field, const QString& text)
    {
        dialog.findChild<QLineEdit*>(field)->setText(text);
    }
};

} // namespace

TEST_F(Passphrases, UnlockForOneOperationAlone)
{
    QWidget page;
    int runs = 0;
    std::optional<WalletModel::UnlockHold> kept;
    const auto operation = [&](const WalletModel::UnlockHold& hold) {
        ++runs;
        EXPECT_FALSE(wallet.locked);
        // The copy keeps the wallet open after the operation has returned, until the test lets it
        // go.
        kept = hold;
    };
    AskPassphraseDialog::UnlockThen(model.get(), &page, operation);
    AskPassphraseDialog::UnlockThen(model.get(), &page, operation); // a double click

    AskPassphraseDialog* dialog = WaitForDialog();
    ASSERT_TRUE(dialog);
    Type(*dialog, "passEdit1", "wrong");
    dialog->accept();
    EXPECT_EQ(PressInNextBox("OK"), "This passphrase is not right.");
    EXPECT_EQ(dialog->findChild<QLineEdit*>("passEdit1")->text(), "");
    // A wrong passphrase empties the field but keeps the dialog and the waiting operation, so the
    // right one can be typed next.
    EXPECT_EQ(runs, 0);

    Type(*dialog, "passEdit1", "right");
    dialog->accept();
    dialog->reject(); // not while the wallet works
    ASSERT_TRUE(WaitUntil([&] { return runs > 0; }));
    EXPECT_FALSE(wallet.locked);
    // This was the last hold, so the wallet locks again. A single run, despite two requests, shows
    // that the second did not queue up.
    kept.reset();
    EXPECT_TRUE(WaitUntil([&] { return wallet.locked.load(); }));
    EXPECT_EQ(runs, 1);

    wallet.locked = false; // by somebody else, who wants it so
    AskPassphraseDialog::UnlockThen(model.get(), &page, operation);
    // No dialog is answered here: an open wallet needs no passphrase. Letting go of this hold must
    // not lock what it did not unlock.
    ASSERT_TRUE(WaitUntil([&] { return runs == 2; }));
    kept.reset();
    FinishWork();
    EXPECT_FALSE(wallet.locked);
}

TEST_F(Passphrases, NothingRunsWithoutOne)
{
    QWidget page;
    bool cancelled = false;
    const auto operation = [](const WalletModel::UnlockHold&) { ADD_FAILURE(); };
    AskPassphraseDialog::UnlockThen(model.get(), &page, operation, [&] { cancelled = true; });
    ASSERT_TRUE(WaitForDialog());
    WaitForDialog()->reject();
    // Checked without waiting, so the callback has to run within reject().
    EXPECT_TRUE(cancelled);

    auto closing_page = std::make_unique<QWidget>();
    AskPassphraseDialog::UnlockThen(model.get(), closing_page.get(), operation);
    AskPassphraseDialog* dialog = WaitForDialog();
    ASSERT_TRUE(dialog);
    Type(*dialog, "passEdit1", "right");
    dialog->accept();
    // The page goes after the passphrase was accepted but before the answer is handled. The
    // operation must then not run, and the wallet must not stay open.
    closing_page.reset();
    FinishWork(); // it was unlocked for nobody
    EXPECT_TRUE(WaitUntil([&] { return wallet.locked.load(); }));
}

TEST_F(Passphrases, NewOnesAreTypedTwiceAndTakenAsTheyAre)
{
    // The spaces at both ends must survive, and the emoji takes two UTF-16 units in a QString but
    // four bytes in UTF-8, so a passphrase that was trimmed or cut would not match below.
    const QString passphrase = QString::fromUtf8(" é😀 ");
    AskPassphraseDialog dialog{AskPassphraseDialog::ChangePass, nullptr};
    dialog.setModel(model.get());
    dialog.show();
    Type(dialog, "passEdit1", "right");
    Type(dialog, "passEdit2", passphrase);
    Type(dialog, "passEdit3", "other");
    dialog.accept();
    EXPECT_EQ(PressInNextBox("OK"), "The two new passphrases are not the same.");
    // Only the repetition is typed again; the other two fields must have kept their texts.
    Type(dialog, "passEdit3", passphrase);
    dialog.accept();
    EXPECT_EQ(PressInNextBox("OK"),
              "The passphrase was changed. Backups made before still open with the old one, and only with "
              "that: make a new backup now.");
    EXPECT_EQ(wallet.passphrase, " é😀 ");
}

TEST_F(Passphrases, CopiedLinesOpenWhatATypedOneOpens)
{
    const char* const nobody_could_type = "This passphrase has a line break or another invisible character "
                                          "in it, which nobody could type later. "
                                          "Please choose another one.";
    AskPassphraseDialog dialog{AskPassphraseDialog::ChangePass, nullptr};
    dialog.setModel(model.get());
    dialog.show();
    for (const char* const text : {"\n", "two\nlines", "soft\u00adhyphen"}) {
        SCOPED_TRACE(text);
        Type(dialog, "passEdit1", "right");
        // Both new fields get the same text, so a refusal cannot come from a difference between
        // them.
        Type(dialog, "passEdit2", text);
        Type(dialog, "passEdit3", text);
        dialog.accept();
        EXPECT_EQ(PressInNextBox("OK"), nobody_could_type);
    }
    // A line end at the very end is taken off, even "\r\n", so the two new entries count as equal
    // and the old one still opens.
    Type(dialog, "passEdit1", "right\n");
    Type(dialog, "passEdit2", "correct horse\r\n");
    Type(dialog, "passEdit3", "correct horse");
    dialog.accept();
    PressInNextBox("OK");
    EXPECT_EQ(wallet.passphrase, "correct horse");

    std::vector<std::string> tried;
    const auto attempt = [&](const SecureText& text) {
        tried.emplace_back(text);
        return tried.back() == "old\n"; // from before line ends were taken off
    };
    EXPECT_TRUE(TryPassphrase("old\n", attempt));
    EXPECT_FALSE(TryPassphrase("new\n", attempt));
    // The text is tried as it is first, and without its line end only if that fails. "old\n"
    // succeeds at once, so "old" is never tried, while "new\n" fails and is followed by "new".
    EXPECT_EQ(tried, (std::vector<std::string>{"old\n", "new\n", "new"}));
}
