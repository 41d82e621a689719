#include "qt/wallet/wallet_view.h"

WalletView::WalletView(WalletModel* wallet_model, const PlatformStyle* platform_style, QWidget* parent)
    : QStackedWidget(parent), m_wallet_model{wallet_model}, m_platform_style{platform_style},
      m_overview_page{nullptr}, m_transaction_list_page{nullptr}, m_receive_page{nullptr}, m_send_page{
                                                                                               nullptr}
{
}

void WalletView::showOutOfSyncWarning(bool) {}

bool WalletView::handlePaymentRequest(const SendCoinsRecipient&) { return false; }

void WalletView::gotoOverviewPage() {}

void WalletView::gotoHistoryPage() {}

void WalletView::gotoReceiveCoinsPage() {}

void WalletView::gotoSendCoinsPage(QString) {}

void WalletView::gotoSignMessageTab(QString) {}

void WalletView::gotoVerifyMessageTab(QString) {}

void WalletView::encryptWallet() {}

void WalletView::backupWallet() {}

void WalletView::changePassphrase() {}

void WalletView::usedSendingAddresses() {}

void WalletView::usedReceivingAddresses() {}

void WalletView::setPrivacy(bool) {}

void WalletView::showEvent(QShowEvent*) {}
