#include "qt/wallet/psbt_operations_dialog.h"

#include "qt/forms/ui_psbt_operations_dialog.h"

PSBTOperationsDialog::PSBTOperationsDialog(QWidget* parent, WalletModel* wallet_model,
                                           ClientModel* client_model)
    : QDialog(parent), m_form{std::make_unique<Ui_PSBTOperationsDialog>()}, m_wallet_model{wallet_model},
      m_client_model{client_model}
{
    m_form->setupUi(this);
}

PSBTOperationsDialog::~PSBTOperationsDialog() = default;

void PSBTOperationsDialog::openWithPsbt(Psbt) {}

void PSBTOperationsDialog::openWithVaultPayment(const QString&) {}

bool PSBTOperationsDialog::openWithContent(const QByteArray&) { return false; }

void PSBTOperationsDialog::signTransaction() {}

void PSBTOperationsDialog::broadcastTransaction() {}

void PSBTOperationsDialog::copyToClipboard() {}

void PSBTOperationsDialog::saveTransaction() {}

void PSBTOperationsDialog::reject() { QDialog::reject(); }
