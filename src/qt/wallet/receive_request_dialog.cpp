#include "qt/wallet/receive_request_dialog.h"

#include "qt/forms/ui_receive_request_dialog.h"

ReceiveRequestDialog::ReceiveRequestDialog(QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_ReceiveRequestDialog>()}
{
    m_form->setupUi(this);
}

ReceiveRequestDialog::~ReceiveRequestDialog() = default;

void ReceiveRequestDialog::setModel(WalletModel*) {}

void ReceiveRequestDialog::setInfo(const SendCoinsRecipient&) {}

void ReceiveRequestDialog::on_btnCopyURI_clicked() {}

void ReceiveRequestDialog::on_btnCopyAddress_clicked() {}
