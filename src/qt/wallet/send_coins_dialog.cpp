#include "qt/wallet/send_coins_dialog.h"

#include "qt/forms/ui_send_coins_dialog.h"

SendCoinsDialog::SendCoinsDialog(const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_SendCoinsDialog>()}, m_platform_style{platform_style}
{
    m_form->setupUi(this);
}

SendCoinsDialog::~SendCoinsDialog() = default;

void SendCoinsDialog::setClientModel(ClientModel*) {}

void SendCoinsDialog::setModel(WalletModel*) {}

void SendCoinsDialog::setAddress(const QString&) {}

void SendCoinsDialog::handlePaymentRequest(const SendCoinsRecipient&) {}

void SendCoinsDialog::clear() {}

SendCoinsEntry* SendCoinsDialog::addEntry() { return {}; }

void SendCoinsDialog::updateCoinControlState() {}
