#include "qt/wallet/create_wallet_dialog.h"

#include "qt/forms/ui_create_wallet_dialog.h"

CreateWalletDialog::CreateWalletDialog(QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_CreateWalletDialog>()}
{
    m_form->setupUi(this);
}

CreateWalletDialog::~CreateWalletDialog() = default;

QString CreateWalletDialog::walletName() const { return {}; }

bool CreateWalletDialog::wantsPassphrase() const { return false; }

bool CreateWalletDialog::disablesPrivateKeys() const { return false; }

bool CreateWalletDialog::isBlank() const { return false; }

bool CreateWalletDialog::isVault() const { return false; }
