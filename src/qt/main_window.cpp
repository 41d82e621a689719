/*
 * Builds the main window and answers what happens to it. The constructor makes the content first,
 * then the actions, the menus and the status bar, because each step uses pointers that earlier
 * ones have set. The page methods tick a tab where there is one and pass the request on to
 * walletFrame, which is made only when wallets are enabled. What depends on settings goes through
 * options(), which gives null as long as there is no client model. The event handlers turn
 * closing, minimizing and dropping into hiding, showing or signals.
 */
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
#include "util/version.h"

#include <QAction>
#include <QApplication>
#include <QDragEnterEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QMimeData>
#include <QScreen>
#include <QSettings>
#include <QStatusBar>
#include <QStyle>
#include <QSystemTrayIcon>
#include <QTimer>
#include <QUrl>

#include <initializer_list>

namespace {

// Written by the destructor and read by restoreWindowPlace; with another key the saved place is no
// longer found.
const char* const GEOMETRY_KEY = "MainWindowGeometry";
constexpr int TITLE_BAR_ROOM = 40; // nobody knows its height before it is there

const char* const OLD_STYLE_PROGRESS_BAR =
    "QProgressBar { background-color: #e8e8e8; border: 1px solid grey; border-radius: 7px; padding: 1px; "
    "text-align: center; } QProgressBar::chunk { background: QLinearGradient(x1: 0, y1: 0, x2: 1, y2: 0, "
    "stop: 0 #FF8000, stop: 1 orange); border-radius: 7px; margin: 0px; }";

} // namespace

QuorvaneGUI::QuorvaneGUI(interfaces::Node& node, const PlatformStyle* platformStyle,
                         const NetworkStyle* networkStyle, QWidget* parent)
    : QMainWindow(parent), m_node{node}, m_platform_style{platformStyle}, m_network_style{networkStyle},
      m_enable_wallet{WalletModel::isWalletEnabled()}, m_tray_menu{std::make_unique<QMenu>()},
      m_network_menu{new QMenu(this)}
{
    // Title and place need nothing but the members initialized above, so they can come before the
    // content.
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
    // Comes after createTrayIcon because it is handed m_tray_icon.
    m_notificator = new Notificator(QApplication::applicationName(), m_tray_icon, this);
    createStatusBar();

    // The window filters its own events, which is how eventFilter gets to see status tips sent to
    // it.
    installEventFilter(this);
    enableWalletActions(false);
    connectNodeMessages();
    GUIUtil::AddCloseWindowShortcut(this);
}

QuorvaneGUI::~QuorvaneGUI()
{
    disconnectNodeMessages();
    QSettings{}.setValue(GEOMETRY_KEY, saveGeometry());
    // The icon is a child object and so outlives the members, m_tray_menu among them. Hidden here,
    // it is not on display while its menu is already gone.
    if (m_tray_icon) m_tray_icon->hide();
    // Made without a parent, so nobody else deletes it. Without wallets it became the central
    // widget and has one, but a deleted child takes itself out of its parent and is not deleted
    // twice.
    delete m_rpc_console;
}

void QuorvaneGUI::restoreWindowPlace()
{
    resize(QSize{850, 550} * (logicalDpiY() / 96.0)); // grows with the texts
    // On the first start the setting is an empty array, restoreGeometry returns false and the
    // default size below is used.
    if (restoreGeometry(QSettings{}.value(GEOMETRY_KEY).toByteArray())) return;
    const QRect screen = QApplication::primaryScreen()->availableGeometry();
    // Takes the smaller value in each direction: 1275x825 on a free area of 1280x720 becomes
    // 1275x680.
    resize(size().boundedTo(screen.size() - QSize{0, TITLE_BAR_ROOM}));
    // For a window still at the origin its own center is half its size, so the difference is the
    // top left corner wanted. With 850x550 on 1920x1080 that is (959, 539) - (424, 274) = (535,
    // 265).
    move(screen.center() - frameGeometry().center());
}

void QuorvaneGUI::createContent()
{
    // No parent, so that it is a window of its own unless it becomes the central widget below.
    m_rpc_console = new RPCConsole(m_node, m_platform_style, nullptr);
    m_help_dialog = new HelpMessageDialog(this, /*about=*/false);
    if (m_enable_wallet) {
        walletFrame = new WalletFrame(this);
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
    // Needs the central widget, so it must follow both branches above.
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
    // These are made even without wallets, so that the pointers are valid in both modes; only
    // their place in the layout depends on the mode.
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
    if (!m_enable_wallet) {
        // Outside the layout nothing has given them a parent. They get one here so that they are
        // deleted with the frame. The list type is spelled out because the pointers differ in type
        // and it could not be deduced.
        for (QWidget* unused :
             std::initializer_list<QWidget*>{m_unit_display_control, m_encryption_icon, m_hd_status_icon}) {
            unused->setParent(indicators);
            unused->hide();
        }
    }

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
    // Permanent widgets stay in view, while a temporary message covers those added with addWidget.
    // That is why eventFilter holds status tips back.
    statusBar()->addPermanentWidget(indicators);

    connect(m_proxy_icon, &GUIUtil::ClickableLabel::clicked, this,
            [this] { openOptionsAtTab(OptionsDialog::TAB_NETWORK); });
    connect(m_blocks_icon, &GUIUtil::ClickableLabel::clicked, this, &QuorvaneGUI::showModalOverlay);
    connect(m_progress_bar, &GUIUtil::ClickableProgressBar::clicked, this, &QuorvaneGUI::showModalOverlay);
}

// ---- Pages and windows ----

void QuorvaneGUI::refreshWindowTitle()
{
    // Parts that are empty leave no dash behind: a wallet shown as "savings" without a suffix
    // gives the product name followed by " - savings".
    QString title = PRODUCT_NAME;
    const WalletModel* wallet = walletFrame ? walletFrame->currentWalletModel() : nullptr;
    if (wallet && !wallet->walletName().isEmpty()) title += " - " + wallet->displayName();
    if (!m_network_style->titleSuffix().isEmpty()) title += " - " + m_network_style->titleSuffix();
    setWindowTitle(title);
}

void QuorvaneGUI::gotoOverviewPage()
{
    // setChecked does not emit triggered, so the action that may have called this method is not
    // run again. The tab group unticks the other pages.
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
    // Signing and verifying have no tab of their own, so the ticked tab stays as it was.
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
    // Nothing is sent when the dialog is cancelled. A dropped URL takes the same way, through
    // receivedURI.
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
    // The tab is chosen first, so the window comes up with it already showing.
    m_rpc_console->setTabFocus(RPCConsole::CONSOLE);
    showDebugWindow();
}

void QuorvaneGUI::showHelpMessageClicked() { GUIUtil::BringWindowToFront(m_help_dialog); }

void QuorvaneGUI::showNormalIfMinimized(bool fToggleHidden)
{
    if (!m_client_model) return;
    // Hides only a window that the user can really see. One that is behind others is brought
    // forward instead, even when toggling.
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
    // The icons are tinted when they are made, so new colors need new icons.
    if (event->type() == QEvent::PaletteChange) refreshPageIcons();
    QMainWindow::changeEvent(event);
    if (event->type() != QEvent::WindowStateChange) return;
    // Without a tray icon nobody could get the window back.
    if (!options() || !options()->minimizeToTray() || !m_tray_icon || !m_tray_icon->isVisible()) return;
    const bool was_minimized = static_cast<QWindowStateChangeEvent*>(event)->oldState() & Qt::WindowMinimized;
    // Leaves out changes that have nothing to do with minimizing: from normal to maximized both
    // sides are false.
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
        // The window stays open. With minimizing to the tray switched on, the state change then
        // reaches changeEvent, which hides it.
        showMinimized();
        event->ignore();
    } else {
        // The console can be a separate window and would otherwise stay open by itself.
        m_rpc_console->close();
        Q_EMIT quitRequested();
    }
}

void QuorvaneGUI::showEvent(QShowEvent*)
{
    // Undoes the disabling in createProgramActions. It runs at each show, which does no harm.
    for (QAction* action : {m_node_window_action, m_about_action, m_options_action}) action->setEnabled(true);
}

void QuorvaneGUI::dragEnterEvent(QDragEnterEvent* event)
{
    // Without acceptance here Qt does not deliver the drop to dropEvent.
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
        // True stops the event, so the tip never becomes a temporary message that covers the
        // progress.
        return true;
    }
    return QMainWindow::eventFilter(object, event);
}
