#include "qt/wallet/send_coins_entry.h"

#include "qt/forms/ui_send_coins_entry.h"

SendCoinsEntry::SendCoinsEntry(const PlatformStyle* platform_style, QWidget* parent)
    : QWidget(parent), m_form{std::make_unique<Ui_SendCoinsEntry>()}, m_platform_style{platform_style}
{
    m_form->setupUi(this);
}

SendCoinsEntry::~SendCoinsEntry() = default;

void SendCoinsEntry::setModel(WalletModel*) {}

bool SendCoinsEntry::validate() { return false; }

SendCoinsRecipient SendCoinsEntry::getValue() const { return {}; }

void SendCoinsEntry::setValue(const SendCoinsRecipient&) {}

void SendCoinsEntry::setAddress(const QString&) {}

void SendCoinsEntry::setAmount(const CAmount&) {}

bool SendCoinsEntry::isClear() const { return false; }

QWidget* SendCoinsEntry::setupTabChain(QWidget*) { return {}; }

void SendCoinsEntry::setFocusToAddress() {}

void SendCoinsEntry::checkSubtractFeeFromAmount() {}

void SendCoinsEntry::clear() {}

void SendCoinsEntry::updateDisplayUnit() {}

void SendCoinsEntry::on_payTo_textChanged(const QString&) {}

void SendCoinsEntry::on_addressBookButton_clicked() {}

void SendCoinsEntry::on_pasteButton_clicked() {}
