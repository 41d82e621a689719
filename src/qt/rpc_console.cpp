#include "qt/rpc_console.h"

#include "qt/console_commands.h"
#include "qt/forms/ui_rpc_console.h"

RPCConsole::RPCConsole(interfaces::Node& node, const PlatformStyle* platform_style, QWidget* parent)
    : QWidget(parent), m_node{node}, m_form{std::make_unique<Ui_RPCConsole>()}, m_platform_style{
                                                                                    platform_style}
{
    m_form->setupUi(this);
}

RPCConsole::~RPCConsole() = default;

void RPCConsole::setClientModel(ClientModel*, int, int64_t, double) {}

void RPCConsole::addWallet(WalletModel*) {}

void RPCConsole::removeWallet(WalletModel*) {}

QString RPCConsole::tabTitle(TabType) const { return {}; }

QKeySequence RPCConsole::tabShortcut(TabType) const { return {}; }

void RPCConsole::setTabFocus(RPCConsole::TabType) {}

void RPCConsole::setCurrentWallet(WalletModel*) {}

void RPCConsole::clear() {}

void RPCConsole::fontBigger() {}

void RPCConsole::fontSmaller() {}

void RPCConsole::showPeersTableContextMenu(const QPoint&) {}

void RPCConsole::showBanTableContextMenu(const QPoint&) {}

void RPCConsole::updateDetailWidget() {}

void RPCConsole::clearSelectedNode() {}

void RPCConsole::disconnectSelectedNode() {}

void RPCConsole::banSelectedNode(int) {}

void RPCConsole::unbanSelectedNode() {}

void RPCConsole::showOrHideBanTableIfRequired() {}

void RPCConsole::showEvent(QShowEvent*) {}

void RPCConsole::hideEvent(QHideEvent*) {}

bool RPCConsole::eventFilter(QObject*, QEvent*) { return false; }

void RPCConsole::on_lineEdit_returnPressed() {}

void RPCConsole::on_tabWidget_currentChanged(int) {}

void RPCConsole::on_openDebugLogfileButton_clicked() {}

void RPCConsole::on_sldGraphRange_valueChanged(int) {}
