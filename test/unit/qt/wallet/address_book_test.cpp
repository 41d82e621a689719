/*
 * Drives the address book page and the dialog for its entries against a wallet that the fixture
 * fills. The constructor puts in three foreign addresses and one of the wallet's own, opens the
 * wallet and waits until the table model has four rows, so a test starts from known labels.
 * Changes to the table show up later, which is why tests wait for the list after making one.
 */
#include "test/support/wallet_pages.h"

#include "qt/models/address_table_model.h"
#include "qt/support/validated_line_edit.h"
#include "qt/wallet/address_book_page.h"
#include "qt/wallet/edit_address_dialog.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QScrollBar>
#include <QTableView>

#include <string>

namespace {

class AddressBookTest : public WalletPagesTest
{
protected:
    AddressBookTest()
    {
        // The labels go in unsorted, so the order "Alice bus cab" seen later cannot come from the
        // order of insertion.
        Add(1, "cab", wallet::ISMINE_NO);
        Add(2, "bus", wallet::ISMINE_NO);
        Add(3, "Alice", wallet::ISMINE_NO);
        Add(4, "mine", wallet::ISMINE_SPENDABLE);
        OpenWallet();
        EXPECT_TRUE(WaitUntil([this] { return table().rowCount() == 4; }));
    }

    void Add(unsigned char number, const std::string& label, wallet::IsMineResult is_mine)
    {
        const TxDestination destination = Destination(number);
        // The destination is the key, so a number used twice replaces its earlier entry.
        wallet.address_book[destination] = {destination, is_mine, wallet::AddressPurpose::SEND, label};
    }

    AddressTableModel& table() const { return *model->addressTable(); }

    static std::string Labels(const AddressBookPage& page)
    {
        const QAbstractItemModel* rows = page.findChild<QTableView*>()->model();
        std::string labels;
        for (int row = 0; row < rows->rowCount(); ++row) {
            labels += rows->index(row, 0).data().toString().toStdString() + ' ';
        }
        return labels;
    }

    // Types an entry into a dialog and gives what it says in the end; empty once it has closed.
    std::string Submit(EditAddressDialog& dialog, const QString& label, const QString& address)
    {
        dialog.show();
        dialog.findChild<QLineEdit*>("labelEdit")->setText(label);
        dialog.setAddress(address);
        dialog.accept();
        // The outcome may come after accept() has returned; the status is read once the dialog is
        // enabled again.
        EXPECT_TRUE(WaitUntil([&] { return dialog.isEnabled(); }));
        for (const QLabel* text : dialog.findChildren<QLabel*>()) {
            // The status label is told from the others by having no object name.
            if (text->objectName().isEmpty()) return text->text().toStdString();
        }
        return "no status";
    }
};

} // namespace

TEST_F(AddressBookTest, ListsItsKindSortedAndSearched)
{
    AddressBookPage page{style.get(), AddressBookPage::ForEditing, AddressBookPage::SendingTab, nullptr};
    page.setModel(&table());
    EXPECT_EQ(Labels(page), "Alice bus cab ");
    auto* view = page.findChild<QTableView*>();
    // Row 2 is "cab". When "boat" arrives above it the row moves to 3, and the selection has to
    // move along instead of staying on the number.
    view->selectRow(2);
    table().storeLabel(&page, Address(9), "boat", [](const QString&) {});
    EXPECT_TRUE(WaitUntil([&] { return Labels(page) == "Alice boat bus cab "; }));
    EXPECT_EQ(view->selectionModel()->selectedRows().front().data().toString(), "cab");

    auto* search = page.findChild<QLineEdit*>("searchLineEdit");
    search->setText("AB");
    // Other rows are not ruled out, because the search looks at addresses too and one of them may
    // contain these letters.
    EXPECT_NE(Labels(page).find("cab"), std::string::npos);
    search->setText(Address(2).toUpper());
    EXPECT_EQ(Labels(page), "bus ");

    AddressBookPage own{style.get(), AddressBookPage::ForEditing, AddressBookPage::ReceivingTab, nullptr};
    own.setModel(&table());
    EXPECT_EQ(Labels(own), "mine ");
    // This page is never shown, so isVisible() would be false for whatever button; isHidden()
    // tells whether it was hidden itself.
    EXPECT_TRUE(own.findChild<QPushButton*>("deleteAddress")->isHidden());
}

TEST_F(AddressBookTest, AnAddressIsSeenWholeHoweverLargeTheLetters)
{
    QFont large = QApplication::font();
    large.setPointSizeF(large.pointSizeF() * 1.5);
    QApplication::setFont(large);
    AddressBookPage page{style.get(), AddressBookPage::ForEditing, AddressBookPage::SendingTab, nullptr};
    page.setModel(&table());
    // Needed for the check below: in a page that is not shown, the scroll bar would count as
    // invisible at any width.
    page.show();
    EXPECT_FALSE(page.findChild<QTableView*>()->horizontalScrollBar()->isVisible());
}

TEST_F(AddressBookTest, ChoosingNeedsAnEntry)
{
    AddressBookPage page{style.get(), AddressBookPage::ForSelection, AddressBookPage::SendingTab, nullptr};
    page.setModel(&table());
    QString chosen;
    QObject::connect(&page, &AddressBookPage::addressChosen,
                     [&](const QString& address) { chosen = address; });
    auto* choose = page.findChild<QPushButton*>("closeButton");
    EXPECT_FALSE(choose->isEnabled());
    page.findChild<QTableView*>()->selectRow(0);
    EXPECT_TRUE(choose->isEnabled());
    choose->click();
    // Row 0 is "Alice", which the constructor added as number 3.
    EXPECT_EQ(chosen, Address(3));
    EXPECT_EQ(page.result(), QDialog::Accepted);
}

TEST_F(AddressBookTest, DeletesOnlyAfterAQuestion)
{
    AddressBookPage page{style.get(), AddressBookPage::ForEditing, AddressBookPage::SendingTab, nullptr};
    page.setModel(&table());
    page.show();
    // "Cancel" has to come first, as it leaves "Alice" in row 0 for the second round to delete.
    for (const auto& [answer, labels] :
         {std::pair{"Cancel", "Alice bus cab "}, std::pair{"Delete", "bus cab "}}) {
        page.findChild<QTableView*>()->selectRow(0);
        page.findChild<QPushButton*>("deleteAddress")->click();
        auto* box = page.findChild<QMessageBox*>();
        ASSERT_TRUE(box);
        for (QAbstractButton* button : box->buttons()) {
            // Button texts may hold a '&' that marks the shortcut key. text() returns a copy, so
            // the button keeps its own.
            if (button->text().remove('&') == answer) button->click();
        }
        // The box must be gone as well, or the next round could find this one instead of its own.
        EXPECT_TRUE(WaitUntil(
            [&, labels = labels] { return Labels(page) == labels && !page.findChild<QMessageBox*>(); }));
    }
}

TEST_F(AddressBookTest, RefusesAddressesThatAreKnownOrWrong)
{
    // One dialog takes all four entries: three refusals leave it open for the next, and the fourth
    // closes it.
    EditAddressDialog dialog{EditAddressDialog::NewSendingAddress, nullptr};
    dialog.setModel(&table());
    EXPECT_EQ(Submit(dialog, "x", "nonsense"), "This address is not valid.");
    EXPECT_FALSE(dialog.findChild<QValidatedLineEdit*>()->isValid());
    EXPECT_EQ(Submit(dialog, "x", Address(1).toUpper()), "This address is in the list already, as \"cab\".");
    EXPECT_EQ(Submit(dialog, "x", Address(4)), "This is one of your own addresses.");
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_EQ(Submit(dialog, "new", Address(7)), "");
    EXPECT_FALSE(dialog.isVisible());
    EXPECT_EQ(table().labelFor(Address(7)), "new");
}

TEST_F(AddressBookTest, AnotherAddressTakesTheLabelAndAFailureLosesNothing)
{
    EditAddressDialog dialog{EditAddressDialog::EditSendingAddress, nullptr};
    dialog.setModel(&table());
    dialog.loadRow(Address(1));
    // The first save fails, and the old address must still be known. The second goes through in
    // the same dialog, and only then does the new address take the old one's place.
    wallet.can_store = false;
    EXPECT_EQ(Submit(dialog, "cab", Address(8)), "The wallet could not save this. Is the disk full?");
    EXPECT_TRUE(table().knows(Address(1)));
    wallet.can_store = true;
    EXPECT_EQ(Submit(dialog, "cab", Address(8)), "");
    EXPECT_FALSE(table().knows(Address(1)));
    EXPECT_EQ(table().labelFor(Address(8)), "cab");
}
