// What can be chosen in the main window: its actions, menus and tool bar, and the menu in the tray.
#include "qt/main_window.h"

#include "common/handler.h"
#include "node/node_interface.h"
#include "qt/modal_overlay.h"
#include "qt/rpc_console.h"
#include "qt/support/network_style.h"
#include "qt/support/platform_style.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/wallet_frame.h"
#include "util/checks.h"
#include "util/version.h"

#include <QAction>
#include <QActionGroup>
#include <QApplication>
#include <QComboBox>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QShortcut>
#include <QSystemTrayIcon>
#include <QToolBar>
#include <QWindow>

#include <functional>
#include <initializer_list>
#include <utility>
#include <vector>

namespace {

void ShowMinimizedActiveWindow()
{
    // Acts on whichever window is active, which may be the console instead of the main window.
    // There is none while another program has the focus.
    if (QWidget* window = QApplication::activeWindow()) window->showMinimized();
}

bool CanBeMinimized(const QWindow* window)
{
    // Qt::Dialog consists of two bits, 2 for the dialog and 1 that it shares with an ordinary
    // window. A plain window gives 1 after the mask, which is not zero but is not 3 either, so the
    // whole value has to be compared. A null window, as when the focus leaves the program, gives
    // false.
    return window && (window->flags() & Qt::Dialog) != Qt::Dialog &&
           !(window->windowStates() & Qt::WindowMinimized);
}

// An entry of the tray menu that stands for an action of the window.
QAction* AddTrayEntry(QMenu* menu, QAction* action)
{
    // Only the text is copied, and only once: a later change of the action's text does not show up
    // in the tray. Having an entry of its own lets the tray disable it without touching the action
    // in the window.
    QAction* entry = menu->addAction(action->text());
    // Goes through the action, so all that is connected to it runs as if it had been chosen in the
    // window, and a disabled action does nothing.
    QObject::connect(entry, &QAction::triggered, action, &QAction::trigger);
    return entry;
}

} // namespace

void QuorvaneGUI::createActions()
{
    // Needs m_modal_overlay, and the program actions need m_rpc_console, so createContent must
    // have run. The wallet actions are made even without a wallet frame, which keeps their
    // pointers valid, but then they are connected to nothing.
    createPageActions();
    createProgramActions();
    createWalletActions();
    if (walletFrame) connectWalletActions();
}

QAction* QuorvaneGUI::newAction(const QString& text, const QString& status_tip)
{
    // The window is the parent and deletes the action; callers keep plain pointers.
    auto* action = new QAction(text, this);
    action->setStatusTip(status_tip);
    return action;
}

void QuorvaneGUI::createPageActions()
{
    // A group is exclusive by default, so ticking one page unticks the one before.
    m_tab_group = new QActionGroup(this);
    // The overlay's bool goes straight into setEnabled, which switches the page actions together.
    connect(m_modal_overlay, &ModalOverlay::triggered, m_tab_group, &QActionGroup::setEnabled);
    const auto make = [this](const QString& text, const QString& tip, int key,
                             const std::function<void()>& show_page) {
        QAction* action = newAction(text, tip);
        action->setToolTip(tip);
        action->setCheckable(true);
        // The modifier and the key add up to one code, so Qt::Key_1 becomes Alt+1.
        action->setShortcut(QKeySequence(Qt::ALT + key));
        m_tab_group->addAction(action);
        // show_page is captured by value, since the parameter refers to a temporary that is gone
        // when make returns. The signal is triggered and not toggled, because the page methods
        // call setChecked themselves and would otherwise be called back by it.
        connect(action, &QAction::triggered, this, [this, show_page] {
            // The tray triggers these same actions, possibly while the window is hidden, so the
            // window comes up before the page is chosen.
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
    // Uses all the page actions, so it must come after the last of them is made.
    refreshPageIcons();
}

void QuorvaneGUI::refreshPageIcons()
{
    // Also called from changeEvent when the palette changes; each call replaces the icons with
    // newly tinted ones.
    m_overview_action->setIcon(m_platform_style->TintedIcon(":/icons/overview"));
    m_send_action->setIcon(m_platform_style->TintedIcon(":/icons/send"));
    m_receive_action->setIcon(m_platform_style->TintedIcon(":/icons/receiving_addresses"));
    m_history_action->setIcon(m_platform_style->TintedIcon(":/icons/history"));
}

void QuorvaneGUI::createProgramActions()
{
    m_quit_action = newAction(tr("E&xit"), tr("Quit application"));
    m_quit_action->setShortcut(QKeySequence(tr("Ctrl+Q")));
    // Roles matter on macOS, where Qt moves actions such as quit, about and preferences into the
    // application menu.
    m_quit_action->setMenuRole(QAction::QuitRole);
    m_about_action =
        newAction(tr("&About %1").arg(PRODUCT_NAME), tr("Show information about %1").arg(PRODUCT_NAME));
    m_about_action->setMenuRole(QAction::AboutRole);
    m_about_qt_action = newAction(tr("About &Qt"), tr("Show information about Qt"));
    m_about_qt_action->setMenuRole(QAction::AboutQtRole);
    m_options_action =
        newAction(tr("&Options…"), tr("Modify configuration options for %1").arg(PRODUCT_NAME));
    m_options_action->setMenuRole(QAction::PreferencesRole);
    m_node_window_action = newAction(tr("Node window"), tr("Open node debugging and diagnostic console"));
    // A fixed name, by which the action can be found whatever language its text is in.
    m_node_window_action->setObjectName("openRPCConsoleAction");
    m_help_message_action =
        newAction(tr("&Command-line options"),
                  tr("Show the %1 help message to get a list with possible Quorvane command-line options")
                      .arg(PRODUCT_NAME));
    // Without this Qt goes by the text on macOS, and the word "options" could make it take this
    // entry for the preferences.
    m_help_message_action->setMenuRole(QAction::NoRole);
    // Until the window is seen.
    for (QAction* action : {m_about_action, m_options_action, m_node_window_action}) {
        action->setEnabled(false);
    }

    // Connects one signal to another: the window only asks for the end and does not quit by
    // itself.
    connect(m_quit_action, &QAction::triggered, this, &QuorvaneGUI::quitRequested);
    connect(m_about_action, &QAction::triggered, this, &QuorvaneGUI::aboutClicked);
    connect(m_about_qt_action, &QAction::triggered, qApp, QApplication::aboutQt);
    connect(m_options_action, &QAction::triggered, this, &QuorvaneGUI::optionsClicked);
    connect(m_help_message_action, &QAction::triggered, this, &QuorvaneGUI::showHelpMessageClicked);
    connect(m_node_window_action, &QAction::triggered, this, &QuorvaneGUI::showDebugWindow);
    // The console may be a window of its own, so it is hidden as soon as the user chooses to quit.
    connect(m_quit_action, &QAction::triggered, m_rpc_console, &QWidget::hide);
    // These shortcuts belong to the window and not to a menu entry; this one also selects the
    // console tab, while the next leaves the tab as it is.
    connect(new QShortcut(QKeySequence(Qt::CTRL + Qt::SHIFT + Qt::Key_C), this), &QShortcut::activated, this,
            &QuorvaneGUI::showDebugWindowActivateConsole);
    connect(new QShortcut(QKeySequence(Qt::CTRL + Qt::SHIFT + Qt::Key_D), this), &QShortcut::activated, this,
            &QuorvaneGUI::showDebugWindow);
}

void QuorvaneGUI::createWalletActions()
{
    m_encrypt_action =
        newAction(tr("&Encrypt Wallet…"), tr("Encrypt the private keys that belong to your wallet"));
    // The tick tells whether the wallet is encrypted. A click would flip it, which
    // connectWalletActions takes back.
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
    // Stays empty here. Its entries are made when it is about to be shown, as with the menu for
    // migrating below.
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
    // The click ticks it, but only a wallet that is encrypted gets the tick.
    connect(m_encrypt_action, &QAction::triggered, this, [this] { m_encrypt_action->setChecked(false); });
    // Slots run in the order in which they were connected, so the tick is cleared before
    // encryptWallet starts, and one set during or after the encryption is not wiped out again.
    connect(m_encrypt_action, &QAction::triggered, walletFrame, &WalletFrame::encryptWallet);
    connect(m_backup_action, &QAction::triggered, walletFrame, &WalletFrame::backupWallet);
    connect(m_change_passphrase_action, &QAction::triggered, walletFrame, &WalletFrame::changePassphrase);
    // The window is brought up first, since the tray offers this action too. Verifying works the
    // same way.
    connect(m_sign_action, &QAction::triggered, this, [this] {
        showNormalIfMinimized();
        gotoSignMessageTab();
    });
    connect(m_verify_action, &QAction::triggered, this, [this] {
        showNormalIfMinimized();
        gotoVerifyMessageTab();
    });
    // A direct connection would pass on the checked state that triggered carries, and it would be
    // taken for from_clipboard. The lambdas give the value meant: false for a file, true for the
    // clipboard.
    connect(m_load_psbt_file_action, &QAction::triggered, this, [this] { gotoLoadPSBT(false); });
    connect(m_load_psbt_clipboard_action, &QAction::triggered, this, [this] { gotoLoadPSBT(true); });
    connect(m_sending_addresses_action, &QAction::triggered, walletFrame, &WalletFrame::usedSendingAddresses);
    connect(m_receiving_addresses_action, &QAction::triggered, walletFrame,
            &WalletFrame::usedReceivingAddresses);
    connect(m_open_uri_action, &QAction::triggered, this, &QuorvaneGUI::openClicked);
    // Filled anew whenever it opens, so the list fits the wallets at that moment.
    connect(m_open_wallet_menu, &QMenu::aboutToShow, this, &QuorvaneGUI::fillOpenWalletMenu);
    connect(m_restore_wallet_action, &QAction::triggered, this, &QuorvaneGUI::restoreWallet);
    connect(m_close_wallet_action, &QAction::triggered, this, &QuorvaneGUI::closeCurrentWallet);
    connect(m_create_wallet_action, &QAction::triggered, this, &QuorvaneGUI::createWallet);
    connect(m_close_all_wallets_action, &QAction::triggered, this, &QuorvaneGUI::closeAllWallets);
    connect(m_migrate_wallet_menu, &QMenu::aboutToShow, this, &QuorvaneGUI::fillMigrateWalletMenu);
    // Toggled also fires when the tick is set from code, so the masking follows the tick however
    // it changes. The masking is set before the history action is updated.
    connect(m_mask_values_action, &QAction::toggled, this, &QuorvaneGUI::setPrivacy);
    connect(m_mask_values_action, &QAction::toggled, this, &QuorvaneGUI::enableHistoryAction);
}

void QuorvaneGUI::createMenuBar()
{
    m_menu_bar = menuBar();
    // A null in the list stands for a separator. An action that has not been created yet would
    // therefore turn into a line without notice, so createActions must come first.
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
        // The null at the end separates these entries from the one added below for both modes.
        // Without wallets, File holds only the exit entry and Settings only the options.
        fill(file, {m_create_wallet_action, m_open_wallet_action, m_close_wallet_action,
                    m_close_all_wallets_action, m_migrate_wallet_action, nullptr, m_backup_action,
                    m_restore_wallet_action, nullptr, m_open_uri_action, m_sign_action, m_verify_action,
                    m_load_psbt_file_action, m_load_psbt_clipboard_action, nullptr});
        fill(settings,
             {m_encrypt_action, m_change_passphrase_action, nullptr, m_mask_values_action, nullptr});
    }
    file->addAction(m_quit_action);
    settings->addAction(m_options_action);
    // Menus stand in the order in which they are added, so this call puts Window between Settings
    // and Help.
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
    // The entry is the context of the connection, so the lambda is no longer called once the entry
    // is deleted. When no window of the program has the focus, the signal carries null and the
    // entry is disabled.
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
        // Title and shortcut are asked from the console, which must exist by now and keeps the two
        // in one place.
        QAction* action = menu->addAction(m_rpc_console->tabTitle(tab));
        action->setShortcut(m_rpc_console->tabShortcut(tab));
        // The tab is captured by value, since the loop variable is gone when the entry is chosen.
        connect(action, &QAction::triggered, this, [this, tab] {
            m_rpc_console->setTabFocus(tab);
            showDebugWindow();
        });
    }
}

void QuorvaneGUI::createToolBars()
{
    // Without a wallet frame there are no pages to switch, and neither the tool bar nor the wallet
    // selector is made.
    if (!walletFrame) return;
    m_tool_bar = addToolBar(tr("Tabs toolbar"));
    m_tool_bar->setMovable(false);
    m_tool_bar->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    m_tool_bar->addActions({m_overview_action, m_send_action, m_receive_action, m_history_action});
    // Ticks the first tab without running its action, so no page is requested and the window is
    // not brought up during construction.
    m_overview_action->setChecked(true);

    // Takes up all the free room and so pushes the wallet selector to the far end of the tool bar.
    auto* spacer = new QWidget;
    spacer->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    m_tool_bar->addWidget(spacer);

    m_wallet_combo = new QComboBox;
    m_wallet_combo->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    m_wallet_combo->setMinimumWidth(100); // a long name does not push it out of the tool bar
    GUIUtil::ShowTextsAsTyped(m_wallet_combo);
    GUIUtil::LeaveWheelToPage(m_wallet_combo);
    // The int form is named because some Qt releases have this signal with a text as well. It is
    // connected while the box is empty, so the first wallet added moves the index from -1 to 0 and
    // is reported as chosen.
    connect(m_wallet_combo, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &QuorvaneGUI::setCurrentWalletBySelectorIndex);
    m_wallet_combo_label = new QLabel(tr("Wallet:") + " ");
    m_wallet_combo_label->setBuddy(m_wallet_combo);
    // A widget in a tool bar is shown and hidden through the action that addWidget returns, so
    // both actions are kept.
    m_wallet_combo_label_action = m_tool_bar->addWidget(m_wallet_combo_label);
    m_wallet_combo_action = m_tool_bar->addWidget(m_wallet_combo);
    // Comes last, when the label, the box and their actions exist.
    showWalletSelector(false);
}

// ---- The tray ----

void QuorvaneGUI::createTrayIcon()
{
    // The constructor asks the same before calling; this holds any other caller to it.
    FATAL_CHECK(QSystemTrayIcon::isSystemTrayAvailable());
    m_tray_icon = new QSystemTrayIcon(m_network_style->icon(), this);
    m_tray_icon->setToolTip(tr("%1 client").arg(PRODUCT_NAME) + " " + m_network_style->titleSuffix());
}

void QuorvaneGUI::createTrayIconMenu()
{
    // There is no icon when the system had no tray at construction. Not called by the constructor:
    // the actions must exist, and it should run once, since a second run would add each entry and
    // connection again.
    if (!m_tray_icon) return;
    QMenu* menu = m_tray_menu.get();
    // Has no text yet; it gets one each time the menu opens.
    QAction* show_or_hide = menu->addAction(QString());
    connect(show_or_hide, &QAction::triggered, this, &QuorvaneGUI::toggleHidden);
    menu->addSeparator();

    // With the actions that they stand for.
    std::vector<std::pair<QAction*, QAction*>> entries;
    // Keeps each entry together with its action, so that opening the menu can copy the enabled
    // state from one to the other.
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
    // AddTrayEntry does not copy the role. back() is the options entry only as long as this line
    // directly follows its add.
    entries.back().first->setMenuRole(QAction::PreferencesRole);
    add(m_node_window_action);
    menu->addSeparator();
    add(m_quit_action);

    // The icon does not take ownership; the menu belongs to m_tray_menu.
    m_tray_icon->setContextMenu(menu);
    connect(m_tray_icon, &QSystemTrayIcon::activated, this, [this](QSystemTrayIcon::ActivationReason reason) {
        // Only a plain click toggles the window. Asking for the context menu, for one, comes with
        // another reason and is left alone.
        if (reason == QSystemTrayIcon::Trigger) toggleHidden();
    });
    // The list is captured by value because the local one ends with this method.
    connect(menu, &QMenu::aboutToShow, this, [this, show_or_hide, entries] {
        // Once the node has been asked to shut down, the menu keeps the state it had.
        if (m_node.shutdownRequested()) return;
        // The opposite of the test in showNormalIfMinimized, so the text matches what a click will
        // do: a window behind another one reads Show, and the click brings it forward.
        const bool can_show = isHidden() || isMinimized() || GUIUtil::IsWidgetObscured(this);
        show_or_hide->setText(can_show ? tr("S&how") : tr("&Hide"));
        // An open modal dialog has to be answered first, so the entries are disabled for as long
        // as it is there.
        const bool is_free = !QApplication::activeModalWidget();
        show_or_hide->setEnabled(is_free);
        // An action that is disabled in the window, such as the options before the first show, is
        // disabled here too.
        for (const auto& [entry, action] : entries) entry->setEnabled(is_free && action->isEnabled());
    });
}
