#include "qt/wallet/passphrase_dialog.h"

#include "qt/forms/ui_passphrase_dialog.h"

AskPassphraseDialog::AskPassphraseDialog(Mode mode, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_AskPassphraseDialog>()}, m_mode{mode}
{
    m_form->setupUi(this);
}

AskPassphraseDialog::~AskPassphraseDialog() = default;

void AskPassphraseDialog::setModel(WalletModel*) {}

SecureText AskPassphraseDialog::takePassphrase() { return {}; }

void AskPassphraseDialog::UnlockThen(WalletModel*, QWidget*,
                                     std::function<void(WalletModel::UnlockHold hold)>)
{
}

void AskPassphraseDialog::accept() { QDialog::accept(); }

void AskPassphraseDialog::reject() { QDialog::reject(); }

bool AskPassphraseDialog::eventFilter(QObject*, QEvent*) { return false; }
