/*
 * Tests the dialog that collects signer addresses and creates a vault from them. The fake wallet
 * hands out the dialog's own address through new_destination and takes the finished list in
 * create_vault. The tests wait for that address before they touch the list, since it arrives only
 * after the dialog is built. One test follows the checks and the proposed number of signatures,
 * the other a refused creation and its second try.
 */
#include "test/support/wallet_pages.h"

#include "qt/wallet/vault_setup_dialog.h"

#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSpinBox>

#include <algorithm>

namespace {

class VaultSetup : public WalletPagesTest
{
protected:
    // Whether the wallet has given its signer address.
    bool WaitForAddress(const VaultSetupDialog& dialog) const
    {
        return WaitUntil([&] { return !dialog.findChild<QLineEdit*>()->text().isEmpty(); });
    }
    // Compares the whole text and returns null if no button has it, so callers must name a button
    // that exists.
    static QPushButton* Button(const VaultSetupDialog& dialog, const QString& text)
    {
        const auto buttons = dialog.findChildren<QPushButton*>();
        const auto found = std::find_if(buttons.begin(), buttons.end(),
                                        [&](auto* button) { return button->text() == text; });
        return found == buttons.end() ? nullptr : *found;
    }
    // With an empty text this asks for an empty label, which is how the cases below express that
    // no problem is shown.
    static bool Shows(const VaultSetupDialog& dialog, const QString& text)
    {
        const auto labels = dialog.findChildren<QLabel*>();
        return std::any_of(labels.begin(), labels.end(), [&](auto* label) { return label->text() == text; });
    }
};

} // namespace

TEST_F(VaultSetup, KeepsItsSignerAddressAndChecksTheOthers)
{
    int made = 0;
    wallet.new_destination = [&](OutputType) -> util::Outcome<TxDestination> {
        ++made;
        return Destination(1);
    };
    OpenWallet();
    {
        // The inner scope destroys the first dialog, so the second cannot get the address from it.
        // As made stays 1, the address was kept elsewhere.
        VaultSetupDialog first{model.get(), style.get(), nullptr};
        EXPECT_TRUE(WaitForAddress(first));
    }
    VaultSetupDialog dialog{model.get(), style.get(), nullptr};
    ASSERT_TRUE(WaitForAddress(dialog));
    EXPECT_EQ(made, 1);

    const QString own = Address(1);
    const struct {
        QString signers;
        QString problem;
        int needed;
        bool can_create;
    } cases[]{
        {own, "", 1, false},
        {own + "\n\n " + Address(2) + " \n", "", 2, true},
        {own + "\n" + Address(2) + "\n" + Address(3) + "\n" + Address(4), "", 3, true},
        {Address(2) + "\n" + Address(3), "", 2, false},
        {own + "\n\nnonsense\n" + own, "Line 3 is not a signer address.", 2, false},
        {own + "\n" + Address(2) + "\n" + own.toUpper(), "Line 3 is there twice.", 2, false},
    };
    for (const auto& example : cases) {
        SCOPED_TRACE(example.signers.toStdString());
        dialog.findChild<QPlainTextEdit*>()->setPlainText(example.signers);
        EXPECT_TRUE(Shows(dialog, example.problem));
        EXPECT_EQ(dialog.findChild<QSpinBox*>()->value(), example.needed);
        EXPECT_EQ(Button(dialog, "Create Vault")->isEnabled(), example.can_create);
    }
    auto* const signers = dialog.findChild<QPlainTextEdit*>();
    auto* const needed = dialog.findChild<QSpinBox*>();
    needed->setValue(1); // from now on it is the user's
    // The added line would change a proposed number, but one set by hand stays.
    signers->appendPlainText(Address(5));
    EXPECT_EQ(needed->value(), 1);
    needed->setValue(4);
    signers->setPlainText(own); // to type the others anew
    // One signer cannot give four signatures, so the value drops to 1. The choice of 4 is
    // remembered and returns with the fourth signer.
    EXPECT_EQ(needed->value(), 1);
    signers->setPlainText(own + "\n" + Address(2) + "\n" + Address(3) + "\n" + Address(4));
    EXPECT_EQ(needed->value(), 4);
}

TEST_F(VaultSetup, ComesBackUntilTheVaultStands)
{
    wallet.new_destination = [](OutputType) -> util::Outcome<TxDestination> { return Destination(1); };
    bool can_create = false;
    wallet.create_vault =
        [&](uint32_t required,
            const std::vector<std::string>& signers) -> util::Outcome<interfaces::P2QRVaultInfo> {
        // The wallet's error is JSON text; the box must show its message part alone.
        if (!can_create) return bilingual_str{R"({"code":-4,"message":"No room."})", ""};
        EXPECT_EQ(required, 2U);
        EXPECT_EQ(signers.size(), 2U);
        interfaces::P2QRVaultInfo vault;
        vault.address = "the vault";
        return vault;
    };
    OpenWallet();
    VaultSetupDialog::setPending("test", true);
    // Marks are kept by wallet name, so success for "test" must leave this one alone.
    VaultSetupDialog::setPending("other", true);
    VaultSetupDialog dialog{model.get(), style.get(), nullptr};
    dialog.show();
    ASSERT_TRUE(WaitForAddress(dialog));
    // Appended after the wallet's own address, which makes the two signers that create_vault
    // expects.
    dialog.findChild<QPlainTextEdit*>()->appendPlainText(Address(2));

    Button(dialog, "Create Vault")->click();
    EXPECT_EQ(PressInNextBox("OK"), "No room.");
    // A refusal keeps the mark, and the same dialog can be used for the next try.
    EXPECT_TRUE(VaultSetupDialog::isPending("test"));
    can_create = true;
    Button(dialog, "Create Vault")->click();
    EXPECT_TRUE(WaitUntil([&] { return Shows(dialog, "the vault"); }));
    EXPECT_FALSE(VaultSetupDialog::isPending("test"));
    EXPECT_TRUE(VaultSetupDialog::isPending("other"));
}
