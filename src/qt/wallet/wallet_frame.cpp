#include "qt/wallet/wallet_frame.h"

#include <QStackedWidget>

WalletFrame::WalletFrame(const PlatformStyle* platform_style, QWidget* parent)
    : QFrame(parent), m_platform_style{platform_style}, m_stack{new QStackedWidget(this)}
{
}

void WalletFrame::setClientModel(ClientModel*) {}

bool WalletFrame::addView(WalletView*) { return false; }

void WalletFrame::setCurrentWallet(WalletModel*) {}

void WalletFrame::removeWallet(WalletModel*) {}

void WalletFrame::removeAllWallets() {}

WalletModel* WalletFrame::currentWalletModel() const { return {}; }

WalletView* WalletFrame::currentWalletView() const { return {}; }

void WalletFrame::showOutOfSyncWarning(bool) {}

bool WalletFrame::handlePaymentRequest(const SendCoinsRecipient&) { return false; }

void WalletFrame::gotoOverviewPage() {}

void WalletFrame::gotoHistoryPage() {}

void WalletFrame::gotoReceiveCoinsPage() {}

void WalletFrame::gotoSendCoinsPage(QString) {}

void WalletFrame::gotoSignMessageTab(QString) {}

void WalletFrame::gotoVerifyMessageTab(QString) {}

void WalletFrame::encryptWallet() {}

void WalletFrame::backupWallet() {}

void WalletFrame::changePassphrase() {}

void WalletFrame::usedSendingAddresses() {}

void WalletFrame::usedReceivingAddresses() {}

void WalletFrame::gotoLoadPSBT(bool) {}
