#include "qt/wallet/sign_verify_message_dialog.h"

#include "qt/forms/ui_sign_verify_message_dialog.h"

SignVerifyMessageDialog::SignVerifyMessageDialog(const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_SignVerifyMessageDialog>()}, m_platform_style{
                                                                                   platform_style}
{
    m_form->setupUi(this);
}

SignVerifyMessageDialog::~SignVerifyMessageDialog() = default;

void SignVerifyMessageDialog::setModel(WalletModel*) {}

void SignVerifyMessageDialog::setAddress_SM(const QString&) {}

void SignVerifyMessageDialog::setAddress_VM(const QString&) {}

void SignVerifyMessageDialog::showTab_SM(bool) {}

void SignVerifyMessageDialog::showTab_VM(bool) {}

void SignVerifyMessageDialog::on_addressBookButton_SM_clicked() {}

void SignVerifyMessageDialog::on_pasteButton_SM_clicked() {}

void SignVerifyMessageDialog::on_signMessageButton_SM_clicked() {}

void SignVerifyMessageDialog::on_copySignatureButton_SM_clicked() {}

void SignVerifyMessageDialog::on_clearButton_SM_clicked() {}

void SignVerifyMessageDialog::on_addressBookButton_VM_clicked() {}

void SignVerifyMessageDialog::on_verifyMessageButton_VM_clicked() {}

void SignVerifyMessageDialog::on_clearButton_VM_clicked() {}
