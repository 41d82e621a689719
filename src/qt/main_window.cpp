#include "qt/main_window.h"

#include "common/handler.h"
#include "node/node_interface.h"
#include "qt/help_message_dialog.h"
#include "qt/modal_overlay.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/open_uri_dialog.h"
#include "qt/options_dialog.h"
#include "qt/rpc_console.h"
#include "qt/support/network_style.h"
#include "qt/support/notificator.h"
#include "qt/support/platform_style.h"
#include "qt/support/small_widgets.h"
#include "qt/support/window_helpers.h"
#include "qt/unit_selector.h"
#include "qt/wallet/wallet_frame.h"
#include "util/checks.h"

#include <QAction>
#include <QActionGroup>
#include <QApplication>
#include <QComboBox>
#include <QDragEnterEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QMimeData>
#include <QScreen>
#include <QSettings>
#include <QShortcut>
#include <QStatusBar>
#include <QStyle>
#include <QSystemTrayIcon>
#include <QTimer>
#include <QToolBar>
#include <QUrl>
#include <QWindow>

#include <functional>
#include <initializer_list>
#include <utility>
#include <vector>

namespace {

const char* const PROGRAM_NAME = "Quorvane Core";
const char* const GEOMETRY_KEY = "MainWindowGeometry";

const char* const OLD_STYLE_PROGRESS_BAR =
    "QProgressBar { background-color: #e8e8e8; border: 1px solid grey; border-radius: 7px; padding: 1px; "
    "text-align: center; } QProgressBar::chunk { background: QLinearGradient(x1: 0, y1: 0, x2: 1, y2: 0, "
    "stop: 0 #FF8000, stop: 1 orange); border-radius: 7px; margin: 0px; }";

void ShowMinimizedActiveWindow()
{
    if (QWidget* window = QApplication::activeWindow()) window->showMinimized();
}

bool CanBeMinimized(const QWindow* window)
{
    return window && (window->flags() & Qt::Dialog) != Qt::Dialog &&
           !(window->windowStates() & Qt::WindowMinimized);
}

// An entry of the tray menu that stands for an action of the window.
QAction* AddTrayEntry(QMenu* menu, QAction* action)
{
    QAction* entry = menu->addAction(action->text());
    QObject::connect(entry, &QAction::triggered, action, &QAction::trigger);
    return entry;
}

} // namespace

QuorvaneGUI::QuorvaneGUI(interfaces::Node& node, const PlatformStyle* platformStyle,
                         const NetworkStyle* networkStyle, QWidget* parent)
    : QMainWindow(parent), m_node{node}, m_platform_style{platformStyle}, m_network_style{networkStyle},
      m_enable_wallet{WalletModel::isWalletEnabled()}, m_tray_menu{std::make_unique<QMenu>()},
      m_network_menu{new QMenu(this)}
{
    restoreWindowPlace();
    setContextMenuPolicy(Qt::PreventContextMenu);
    QApplication::setWindowIcon(m_network_style->icon());
    setWindowIcon(m_network_style->icon());
    refreshWindowTitle();

    createContent();
    setAcceptDrops(true);
    createActions();
    createMenuBar();
    createToolBars();
    if (QSystemTrayIcon::isSystemTrayAvailable()) createTrayIcon();
    m_notificator = new Notificator(QApplication::applicationName(), m_tray_icon, this);
    createStatusBar();

    installEventFilter(this);
    enableWalletActions(false);
    connectNodeMessages();
    GUIUtil::AddCloseWindowShortcut(this);
}

QuorvaneGUI::~QuorvaneGUI()
{
    disconnectNodeMessages();
    QSettings{}.setValue(GEOMETRY_KEY, saveGeometry());
    if (m_tray_icon) m_tray_icon->hide();
    delete m_rpc_console;
}

void QuorvaneGUI::restoreWindowPlace()
{
    resize(850, 550);
    if (restoreGeometry(QSettings{}.value(GEOMETRY_KEY).toByteArray())) return;
    move(QApplication::primaryScreen()->availableGeometry().center() - frameGeometry().center());
}

void QuorvaneGUI::createContent()
{
    m_rpc_console = new RPCConsole(m_node, m_platform_style, nullptr);
    m_help_dialog = new HelpMessageDialog(this, /*about=*/false);
    if (m_enable_wallet) {
        walletFrame = new WalletFrame(m_platform_style, this);
        connect(walletFrame, &WalletFrame::createWalletButtonClicked, this, &QuorvaneGUI::createWallet);
        connect(walletFrame, &WalletFrame::message, this,
                [this](const QString& title, const QString& text, unsigned int style) {
                    message(title, text, style);
                });
        connect(walletFrame, &WalletFrame::currentWalletSet, this, &QuorvaneGUI::updateWalletStatus);
        setCentralWidget(walletFrame);
    } else {
        setCentralWidget(m_rpc_console);
        Q_EMIT consoleShown(m_rpc_console);
    }
    m_modal_overlay = new ModalOverlay(m_enable_wallet, centralWidget());
}

void QuorvaneGUI::createStatusBar()
{
    statusBar()->setSizeGripEnabled(false);

    auto* indicators = new QFrame;
    indicators->setContentsMargins(0, 0, 0, 0);
    indicators->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    auto* layout = new QHBoxLayout(indicators);
    layout->setContentsMargins(3, 0, 3, 0);
    layout->setSpacing(3);
    m_unit_display_control = new UnitDisplayStatusBarControl(m_platform_style);
    m_encryption_icon = new GUIUtil::ThemedLabel(m_platform_style);
    m_hd_status_icon = new GUIUtil::ThemedLabel(m_platform_style);
    m_proxy_icon = new GUIUtil::ClickableLabel(m_platform_style);
    m_connections_control = new GUIUtil::ClickableLabel(m_platform_style);
    m_blocks_icon = new GUIUtil::ClickableLabel(m_platform_style);
    if (m_enable_wallet) {
        layout->addStretch();
        layout->addWidget(m_unit_display_control);
        layout->addStretch();
        layout->addWidget(m_encryption_icon);
        layout->addWidget(m_hd_status_icon);
    }
    for (QWidget* indicator : {m_proxy_icon, m_connections_control, m_blocks_icon}) {
        layout->addWidget(indicator);
        layout->addStretch();
    }
    for (QWidget* hidden : {m_encryption_icon, m_hd_status_icon}) hidden->hide();

    m_progress_label = new QLabel;
    m_progress_label->hide();
    m_progress_bar = new GUIUtil::ClickableProgressBar;
    m_progress_bar->setAlignment(Qt::AlignCenter);
    m_progress_bar->hide();
    const QString style = QApplication::style()->metaObject()->className();
    if (style == "QWindowsStyle" || style == "QWindowsXPStyle") {
        m_progress_bar->setStyleSheet(OLD_STYLE_PROGRESS_BAR);
    }
    statusBar()->addWidget(m_progress_label);
    statusBar()->addWidget(m_progress_bar);
    statusBar()->addPermanentWidget(indicators);

    connect(m_proxy_icon, &GUIUtil::ClickableLabel::clicked, this,
            [this] { openOptionsAtTab(OptionsDialog::TAB_NETWORK); });
    connect(m_blocks_icon, &GUIUtil::ClickableLabel::clicked, this, &QuorvaneGUI::showModalOverlay);
    connect(m_progress_bar, &GUIUtil::ClickableProgressBar::clicked, this, &QuorvaneGUI::showModalOverlay);
}

// ---- Actions and menus ----

void QuorvaneGUI::createActions()
{
    createPageActions();
    createProgramActions();
    createWalletActions();
    if (walletFrame) connectWalletActions();
}

QAction* QuorvaneGUI::newAction(const QString& text, const QString& status_tip)
{
    auto* action = new QAction(text, this);
    action->setStatusTip(status_tip);
    return action;
}

void QuorvaneGUI::createPageActions()
{
    m_tab_group = new QActionGroup(this);
    connect(m_modal_overlay, &ModalOverlay::triggered, m_tab_group, &QActionGroup::setEnabled);
    const auto make = [this](const QString& text, const QString& tip, int key,
                             const std::function<void()>& show_page) {
        QAction* action = newAction(text, tip);
        action->setToolTip(tip);
        action->setCheckable(true);
        action->setShortcut(QKeySequence(Qt::ALT + key));
        m_tab_group->addAction(action);
        connect(action, &QAction::triggered, this, [this, show_page] {
            showNormalIfMinimized();
            show_page();
        });
        return action;
    };
    m_overview_action = make(tr("&Overview"), tr("Show general overview of wallet"), Qt::Key_1,
                             [this] { gotoOverviewPage(); });
    m_send_action =
        make(tr("&Send"), tr("Send coins to a Quorvane address"), Qt::Key_2, [this] { gotoSendCoinsPage(); });
    m_receive_action = make(tr("&Receive"), tr("Request payments (generates QR codes and quorvane: URIs)"),
                            Qt::Key_3, [this] { gotoReceiveCoinsPage(); });
    m_history_action =
        make(tr("&Transactions"), tr("Browse transaction history"), Qt::Key_4, [this] { gotoHistoryPage(); });
    refreshPageIcons();
}

void QuorvaneGUI::refreshPageIcons()
{
    m_overview_action->setIcon(m_platform_style->TintedIcon(":/icons/overview"));
    m_send_action->setIcon(m_platform_style->TintedIcon(":/icons/send"));
    m_receive_action->setIcon(m_platform_style->TintedIcon(":/icons/receiving_addresses"));
    m_history_action->setIcon(m_platform_style->TintedIcon(":/icons/history"));
}

void QuorvaneGUI::createProgramActions()
{
    m_quit_action = newAction(tr("E&xit"), tr("Quit application"));
    m_quit_action->setShortcut(QKeySequence(tr("Ctrl+Q")));
    m_quit_action->setMenuRole(QAction::QuitRole);
    m_about_action =
        newAction(tr("&About %1").arg(PROGRAM_NAME), tr("Show information about %1").arg(PROGRAM_NAME));
    m_about_action->setMenuRole(QAction::AboutRole);
    m_about_qt_action = newAction(tr("About &Qt"), tr("Show information about Qt"));
    m_about_qt_action->setMenuRole(QAction::AboutQtRole);
    m_options_action =
        newAction(tr("&Options…"), tr("Modify configuration options for %1").arg(PROGRAM_NAME));
    m_options_action->setMenuRole(QAction::PreferencesRole);
    m_node_window_action = newAction(tr("Node window"), tr("Open node debugging and diagnostic console"));
    m_node_window_action->setObjectName("openRPCConsoleAction");
    m_help_message_action =
        newAction(tr("&Command-line options"),
                  tr("Show the %1 help message to get a list with possible Quorvane command-line options")
                      .arg(PROGRAM_NAME));
    m_help_message_action->setMenuRole(QAction::NoRole);
    // Until the window is seen.
    for (QAction* action : {m_about_action, m_options_action, m_node_window_action}) {
        action->setEnabled(false);
    }

    connect(m_quit_action, &QAction::triggered, this, &QuorvaneGUI::quitRequested);
    connect(m_about_action, &QAction::triggered, this, &QuorvaneGUI::aboutClicked);
    connect(m_about_qt_action, &QAction::triggered, qApp, QApplication::aboutQt);
    connect(m_options_action, &QAction::triggered, this, &QuorvaneGUI::optionsClicked);
    connect(m_help_message_action, &QAction::triggered, this, &QuorvaneGUI::showHelpMessageClicked);
    connect(m_node_window_action, &QAction::triggered, this, &QuorvaneGUI::showDebugWindow);
    connect(m_quit_action, &QAction::triggered, m_rpc_console, &QWidget::hide);
    connect(new QShortcut(QKeySequence(Qt::CTRL + Qt::SHIFT + Qt::Key_C), this), &QShortcut::activated, this,
            &QuorvaneGUI::showDebugWindowActivateConsole);
    connect(new QShortcut(QKeySequence(Qt::CTRL + Qt::SHIFT + Qt::Key_D), this), &QShortcut::activated, this,
            &QuorvaneGUI::showDebugWindow);
}

void QuorvaneGUI::createWalletActions()
{
    m_encrypt_action =
        newAction(tr("&Encrypt Wallet…"), tr("Encrypt the private keys that belong to your wallet"));
    m_encrypt_action->setCheckable(true);
    m_backup_action = newAction(tr("&Backup Wallet…"), tr("Backup wallet to another location"));
    m_change_passphrase_action =
        newAction(tr("&Change Passphrase…"), tr("Change the passphrase used for wallet encryption"));
    m_sign_action = newAction(tr("Sign &message…"),
                              tr("Sign messages with your Quorvane addresses to prove you own them"));
    m_verify_action =
        newAction(tr("&Verify message…"),
                  tr("Verify messages to ensure they were signed with specified Quorvane addresses"));
    m_load_psbt_file_action =
        newAction(tr("&Load PSBT from file…"), tr("Load Partially Signed Quorvane Transaction"));
    m_load_psbt_clipboard_action = newAction(tr("Load PSBT from &clipboard…"),
                                             tr("Load Partially Signed Quorvane Transaction from clipboard"));
    m_sending_addresses_action =
        newAction(tr("&Sending addresses"), tr("Show the list of used sending addresses and labels"));
    m_receiving_addresses_action =
        newAction(tr("&Receiving addresses"), tr("Show the list of used receiving addresses and labels"));
    m_open_uri_action = newAction(tr("Open &URI…"), tr("Open a quorvane: URI"));
    m_mask_values_action = newAction(tr("&Mask values"), tr("Mask the values in the Overview tab"));
    m_mask_values_action->setShortcut(QKeySequence(Qt::CTRL + Qt::SHIFT + Qt::Key_M));
    m_mask_values_action->setCheckable(true);

    m_open_wallet_action = newAction(tr("Open Wallet"), tr("Open a wallet"));
    m_open_wallet_menu = new QMenu(this);
    m_migrate_wallet_action = newAction(tr("Migrate Wallet"), tr("Migrate a wallet"));
    m_migrate_wallet_menu = new QMenu(this);
    m_create_wallet_action = newAction(tr("Create Wallet…"), tr("Create a new wallet"));
    m_restore_wallet_action = newAction(tr("Restore Wallet…"), tr("Restore a wallet from a backup file"));
    m_close_wallet_action = newAction(tr("Close Wallet…"), tr("Close wallet"));
    m_close_all_wallets_action = newAction(tr("Close All Wallets…"), tr("Close all wallets"));
    // Until there is a controller to do it.
    for (QAction* action :
         {m_open_wallet_action, m_migrate_wallet_action, m_create_wallet_action, m_restore_wallet_action}) {
        action->setEnabled(false);
    }
}

void QuorvaneGUI::connectWalletActions()
{
    connect(m_encrypt_action, &QAction::triggered, walletFrame, &WalletFrame::encryptWallet);
    connect(m_backup_action, &QAction::triggered, walletFrame, &WalletFrame::backupWallet);
    connect(m_change_passphrase_action, &QAction::triggered, walletFrame, &WalletFrame::changePassphrase);
    connect(m_sign_action, &QAction::triggered, this, [this] {
        showNormalIfMinimized();
        gotoSignMessageTab();
    });
    connect(m_verify_action, &QAction::triggered, this, [this] {
        showNormalIfMinimized();
        gotoVerifyMessageTab();
    });
    connect(m_load_psbt_file_action, &QAction::triggered, this, [this] { gotoLoadPSBT(false); });
    connect(m_load_psbt_clipboard_action, &QAction::triggered, this, [this] { gotoLoadPSBT(true); });
    connect(m_sending_addresses_action, &QAction::triggered, walletFrame, &WalletFrame::usedSendingAddresses);
    connect(m_receiving_addresses_action, &QAction::triggered, walletFrame,
            &WalletFrame::usedReceivingAddresses);
    connect(m_open_uri_action, &QAction::triggered, this, &QuorvaneGUI::openClicked);
    connect(m_open_wallet_menu, &QMenu::aboutToShow, this, &QuorvaneGUI::fillOpenWalletMenu);
    connect(m_restore_wallet_action, &QAction::triggered, this, &QuorvaneGUI::restoreWallet);
    connect(m_close_wallet_action, &QAction::triggered, this, &QuorvaneGUI::closeCurrentWallet);
    connect(m_create_wallet_action, &QAction::triggered, this, &QuorvaneGUI::createWallet);
    connect(m_close_all_wallets_action, &QAction::triggered, this, &QuorvaneGUI::closeAllWallets);
    connect(m_migrate_wallet_menu, &QMenu::aboutToShow, this, &QuorvaneGUI::fillMigrateWalletMenu);
    connect(m_mask_values_action, &QAction::toggled, this, &QuorvaneGUI::setPrivacy);
    connect(m_mask_values_action, &QAction::toggled, this, &QuorvaneGUI::enableHistoryAction);
}

void QuorvaneGUI::createMenuBar()
{
    m_menu_bar = menuBar();
    const auto fill = [](QMenu* menu, std::initializer_list<QAction*> actions) {
        for (QAction* action : actions) {
            if (action) {
                menu->addAction(action);
            } else {
                menu->addSeparator();
            }
        }
    };

    QMenu* file = m_menu_bar->addMenu(tr("&File"));
    QMenu* settings = m_menu_bar->addMenu(tr("&Settings"));
    if (walletFrame) {
        fill(file, {m_create_wallet_action, m_open_wallet_action, m_close_wallet_action,
                    m_close_all_wallets_action, m_migrate_wallet_action, nullptr, m_backup_action,
                    m_restore_wallet_action, nullptr, m_open_uri_action, m_sign_action, m_verify_action,
                    m_load_psbt_file_action, m_load_psbt_clipboard_action, nullptr});
        fill(settings,
             {m_encrypt_action, m_change_passphrase_action, nullptr, m_mask_values_action, nullptr});
    }
    file->addAction(m_quit_action);
    settings->addAction(m_options_action);
    createWindowMenu();
    fill(m_menu_bar->addMenu(tr("&Help")),
         {m_help_message_action, nullptr, m_about_action, m_about_qt_action});
}

void QuorvaneGUI::createWindowMenu()
{
    QMenu* menu = m_menu_bar->addMenu(tr("&Window"));
    QAction* minimize = menu->addAction(tr("&Minimize"));
    minimize->setShortcut(QKeySequence(tr("Ctrl+M")));
    connect(minimize, &QAction::triggered, this, ShowMinimizedActiveWindow);
    connect(qApp, &QGuiApplication::focusWindowChanged, minimize,
            [minimize](QWindow* window) { minimize->setEnabled(CanBeMinimized(window)); });
    if (walletFrame) {
        menu->addSeparator();
        menu->addAction(m_sending_addresses_action);
        menu->addAction(m_receiving_addresses_action);
    }
    menu->addSeparator();
    for (const RPCConsole::TabType tab :
         {RPCConsole::INFO, RPCConsole::CONSOLE, RPCConsole::GRAPH, RPCConsole::PEERS}) {
        QAction* action = menu->addAction(m_rpc_console->tabTitle(tab));
        action->setShortcut(m_rpc_console->tabShortcut(tab));
        connect(action, &QAction::triggered, this, [this, tab] {
            m_rpc_console->setTabFocus(tab);
            showDebugWindow();
        });
    }
}

void QuorvaneGUI::createToolBars()
{
    if (!walletFrame) return;
    m_tool_bar = addToolBar(tr("Tabs toolbar"));
    m_tool_bar->setMovable(false);
    m_tool_bar->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    m_tool_bar->addActions({m_overview_action, m_send_action, m_receive_action, m_history_action});
    m_overview_action->setChecked(true);

    auto* spacer = new QWidget;
    spacer->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    m_tool_bar->addWidget(spacer);

    m_wallet_combo = new QComboBox;
    m_wallet_combo->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    connect(m_wallet_combo, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &QuorvaneGUI::setCurrentWalletBySelectorIndex);
    m_wallet_combo_label = new QLabel(tr("Wallet:") + " ");
    m_wallet_combo_label->setBuddy(m_wallet_combo);
    m_wallet_combo_label_action = m_tool_bar->addWidget(m_wallet_combo_label);
    m_wallet_combo_action = m_tool_bar->addWidget(m_wallet_combo);
    showWalletSelector(false);
}

// ---- The tray ----

void QuorvaneGUI::createTrayIcon()
{
    FATAL_CHECK(QSystemTrayIcon::isSystemTrayAvailable());
    m_tray_icon = new QSystemTrayIcon(m_network_style->icon(), this);
    m_tray_icon->setToolTip(tr("%1 client").arg(PROGRAM_NAME) + " " + m_network_style->titleSuffix());
}

void QuorvaneGUI::createTrayIconMenu()
{
    if (!m_tray_icon) return;
    QMenu* menu = m_tray_menu.get();
    QAction* show_or_hide = menu->addAction(QString());
    connect(show_or_hide, &QAction::triggered, this, &QuorvaneGUI::toggleHidden);
    menu->addSeparator();

    // With the actions that they stand for.
    std::vector<std::pair<QAction*, QAction*>> entries;
    const auto add = [&](QAction* action) { entries.emplace_back(AddTrayEntry(menu, action), action); };
    if (m_enable_wallet) {
        add(m_send_action);
        add(m_receive_action);
        menu->addSeparator();
        add(m_sign_action);
        add(m_verify_action);
        menu->addSeparator();
    }
    add(m_options_action);
    entries.back().first->setMenuRole(QAction::PreferencesRole);
    add(m_node_window_action);
    menu->addSeparator();
    add(m_quit_action);

    m_tray_icon->setContextMenu(menu);
    connect(m_tray_icon, &QSystemTrayIcon::activated, this, [this](QSystemTrayIcon::ActivationReason reason) {
        if (reason == QSystemTrayIcon::Trigger) toggleHidden();
    });
    connect(menu, &QMenu::aboutToShow, this, [this, show_or_hide, entries] {
        if (m_node.shutdownRequested()) return;
        const bool can_show = isHidden() || isMinimized() || GUIUtil::IsWidgetObscured(this);
        show_or_hide->setText(can_show ? tr("S&how") : tr("&Hide"));
        const bool is_free = !QApplication::activeModalWidget();
        show_or_hide->setEnabled(is_free);
        for (const auto& [entry, action] : entries) entry->setEnabled(is_free && action->isEnabled());
    });
}

// ---- Pages and windows ----

void QuorvaneGUI::refreshWindowTitle()
{
    QString title = PROGRAM_NAME;
    const WalletModel* wallet = walletFrame ? walletFrame->currentWalletModel() : nullptr;
    if (wallet && !wallet->walletName().isEmpty()) title += " - " + wallet->displayName();
    if (!m_network_style->titleSuffix().isEmpty()) title += " - " + m_network_style->titleSuffix();
    setWindowTitle(title);
}

void QuorvaneGUI::gotoOverviewPage()
{
    m_overview_action->setChecked(true);
    if (walletFrame) walletFrame->gotoOverviewPage();
}

void QuorvaneGUI::gotoHistoryPage()
{
    m_history_action->setChecked(true);
    if (walletFrame) walletFrame->gotoHistoryPage();
}

void QuorvaneGUI::gotoReceiveCoinsPage()
{
    m_receive_action->setChecked(true);
    if (walletFrame) walletFrame->gotoReceiveCoinsPage();
}

void QuorvaneGUI::gotoSendCoinsPage(QString addr)
{
    m_send_action->setChecked(true);
    if (walletFrame) walletFrame->gotoSendCoinsPage(addr);
}

void QuorvaneGUI::gotoSignMessageTab(QString addr)
{
    if (walletFrame) walletFrame->gotoSignMessageTab(addr);
}

void QuorvaneGUI::gotoVerifyMessageTab(QString addr)
{
    if (walletFrame) walletFrame->gotoVerifyMessageTab(addr);
}

void QuorvaneGUI::gotoLoadPSBT(bool from_clipboard)
{
    if (walletFrame) walletFrame->gotoLoadPSBT(from_clipboard);
}

void QuorvaneGUI::openClicked()
{
    OpenURIDialog dialog{m_platform_style, this};
    if (dialog.exec()) Q_EMIT receivedURI(dialog.uri());
}

void QuorvaneGUI::optionsClicked() { openOptionsAtTab(OptionsDialog::TAB_MAIN); }

void QuorvaneGUI::openOptionsAtTab(int tab)
{
    if (!options()) return;
    auto* dialog = new OptionsDialog(this, m_enable_wallet);
    connect(dialog, &OptionsDialog::quitOnReset, this, &QuorvaneGUI::quitRequested);
    dialog->setCurrentTab(static_cast<OptionsDialog::Tab>(tab));
    dialog->setClientModel(m_client_model);
    dialog->setModel(options());
    GUIUtil::ShowModalDialogDeleteOnClose(dialog);
}

void QuorvaneGUI::aboutClicked()
{
    if (m_client_model) GUIUtil::ShowModalDialogDeleteOnClose(new HelpMessageDialog(this, /*about=*/true));
}

void QuorvaneGUI::showDebugWindow()
{
    GUIUtil::BringWindowToFront(m_rpc_console);
    Q_EMIT consoleShown(m_rpc_console);
}

void QuorvaneGUI::showDebugWindowActivateConsole()
{
    m_rpc_console->setTabFocus(RPCConsole::CONSOLE);
    showDebugWindow();
}

void QuorvaneGUI::showHelpMessageClicked() { GUIUtil::BringWindowToFront(m_help_dialog); }

void QuorvaneGUI::showNormalIfMinimized(bool fToggleHidden)
{
    if (!m_client_model) return;
    if (fToggleHidden && isVisible() && !isMinimized() && !GUIUtil::IsWidgetObscured(this)) {
        hide();
    } else {
        GUIUtil::BringWindowToFront(this);
    }
}

void QuorvaneGUI::toggleHidden() { showNormalIfMinimized(true); }

// ---- Events ----

OptionsModel* QuorvaneGUI::options() const { return m_client_model ? m_client_model->options() : nullptr; }

void QuorvaneGUI::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::PaletteChange) refreshPageIcons();
    QMainWindow::changeEvent(event);
    if (event->type() != QEvent::WindowStateChange) return;
    // Without a tray icon nobody could get the window back.
    if (!options() || !options()->minimizeToTray() || !m_tray_icon || !m_tray_icon->isVisible()) return;
    const bool was_minimized = static_cast<QWindowStateChangeEvent*>(event)->oldState() & Qt::WindowMinimized;
    if (was_minimized == isMinimized()) return;
    // Not before the window manager is done with this change.
    QTimer::singleShot(0, this, isMinimized() ? &QuorvaneGUI::hide : &QuorvaneGUI::show);
    event->ignore();
}

void QuorvaneGUI::closeEvent(QCloseEvent* event)
{
    if (!options()) {
        QMainWindow::closeEvent(event);
    } else if (options()->minimizeOnClose()) {
        showMinimized();
        event->ignore();
    } else {
        m_rpc_console->close();
        Q_EMIT quitRequested();
    }
}

void QuorvaneGUI::showEvent(QShowEvent*)
{
    for (QAction* action : {m_node_window_action, m_about_action, m_options_action}) action->setEnabled(true);
}

void QuorvaneGUI::dragEnterEvent(QDragEnterEvent* event)
{
    if (event->mimeData()->hasUrls()) event->acceptProposedAction();
}

void QuorvaneGUI::dropEvent(QDropEvent* event)
{
    for (const QUrl& url : event->mimeData()->urls()) Q_EMIT receivedURI(url.toString());
    event->acceptProposedAction();
}

bool QuorvaneGUI::eventFilter(QObject* object, QEvent* event)
{
    // The text about the synchronisation stands where status tips would come.
    if (event->type() == QEvent::StatusTip &&
        (m_progress_label->isVisible() || m_progress_bar->isVisible())) {
        return true;
    }
    return QMainWindow::eventFilter(object, event);
}
