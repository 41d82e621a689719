#include "qt/main_window.h"

#include "common/handler.h"
#include "node/node_interface.h"
#include "qt/models/wallet_model.h"
#include "qt/rpc_console.h"

#include <QMenu>

QuorvaneGUI::QuorvaneGUI(interfaces::Node& node, const PlatformStyle* platformStyle,
                         const NetworkStyle* networkStyle, QWidget* parent)
    : QMainWindow(parent), m_node{node}, m_platform_style{platformStyle}, m_network_style{networkStyle},
      m_enable_wallet{WalletModel::isWalletEnabled()}
{
    m_rpc_console = new RPCConsole(node, platformStyle, this);
    setCentralWidget(m_rpc_console);
    resize(850, 550);
}

QuorvaneGUI::~QuorvaneGUI() = default;

void QuorvaneGUI::attachClientModel(ClientModel* client_model, const interfaces::BlockAndHeaderTipInfo*)
{
    m_client_model = client_model;
    m_rpc_console->setClientModel(client_model);
}

void QuorvaneGUI::attachWalletController(WalletController*, bool) {}

void QuorvaneGUI::connectNodeMessages() {}

void QuorvaneGUI::disconnectNodeMessages() {}

void QuorvaneGUI::setNumConnections(int) {}

void QuorvaneGUI::setNetworkActive(bool) {}

void QuorvaneGUI::setNumBlocks(int, const QDateTime&, double, SyncType, SyncState) {}

void QuorvaneGUI::message(const QString&, QString, unsigned int, bool*, const QString&) {}

void QuorvaneGUI::incomingTransaction(const QString&, QuorvaneUnit, const CAmount&, const QString&,
                                      const QString&, const QString&, const QString&)
{
}

void QuorvaneGUI::showProgress(const QString&, int) {}

void QuorvaneGUI::showModalOverlay() {}

void QuorvaneGUI::detectShutdown()
{
    if (m_node.shutdownRequested()) Q_EMIT quitRequested();
}

void QuorvaneGUI::createWallet() {}

void QuorvaneGUI::setCurrentWallet(WalletModel*) {}

void QuorvaneGUI::setCurrentWalletBySelectorIndex(int) {}

void QuorvaneGUI::updateWalletStatus() {}

bool QuorvaneGUI::handlePaymentRequest(const SendCoinsRecipient&) { return false; }

void QuorvaneGUI::enableHistoryAction(bool) {}

void QuorvaneGUI::gotoOverviewPage() {}

void QuorvaneGUI::gotoHistoryPage() {}

void QuorvaneGUI::gotoReceiveCoinsPage() {}

void QuorvaneGUI::gotoSendCoinsPage(QString) {}

void QuorvaneGUI::gotoSignMessageTab(QString) {}

void QuorvaneGUI::gotoVerifyMessageTab(QString) {}

void QuorvaneGUI::gotoLoadPSBT(bool) {}

void QuorvaneGUI::openClicked() {}

void QuorvaneGUI::optionsClicked() {}

void QuorvaneGUI::aboutClicked() {}

void QuorvaneGUI::showDebugWindow() {}

void QuorvaneGUI::showDebugWindowActivateConsole() {}

void QuorvaneGUI::showHelpMessageClicked() {}

void QuorvaneGUI::showNormalIfMinimized(bool) {}

void QuorvaneGUI::toggleHidden() {}

void QuorvaneGUI::changeEvent(QEvent*) {}

void QuorvaneGUI::closeEvent(QCloseEvent*) { Q_EMIT quitRequested(); }

void QuorvaneGUI::showEvent(QShowEvent*) {}

void QuorvaneGUI::dragEnterEvent(QDragEnterEvent*) {}

void QuorvaneGUI::dropEvent(QDropEvent*) {}

bool QuorvaneGUI::eventFilter(QObject*, QEvent*) { return false; }

void QuorvaneGUI::createActions() {}

void QuorvaneGUI::createMenuBar() {}

void QuorvaneGUI::createToolBars() {}

void QuorvaneGUI::createTrayIcon() {}

void QuorvaneGUI::createTrayIconMenu() {}

void QuorvaneGUI::refreshWindowTitle() {}

void QuorvaneGUI::openOptionsAtTab(int) {}

void QuorvaneGUI::refreshNetworkIndicator() {}

void QuorvaneGUI::refreshProxyIndicator() {}

void QuorvaneGUI::addWalletView(WalletModel*) {}

void QuorvaneGUI::removeWalletView(WalletModel*) {}

void QuorvaneGUI::removeAllWalletViews() {}

void QuorvaneGUI::enableWalletActions(bool) {}

bool QuorvaneGUI::privacyModeActive() const { return false; }

void QuorvaneGUI::showEncryptionStatus(int) {}

void QuorvaneGUI::showHdStatus(bool, int) {}

bool postMessageToWindow(QuorvaneGUI*, const bilingual_str&, const std::string&, unsigned int)
{
    return false;
}
