// What the main window shows of the node, and what the node has to say.
#include "qt/main_window.h"

#include "common/handler.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "node/node_interface.h"
#include "qt/modal_overlay.h"
#include "qt/models/options_model.h"
#include "qt/rpc_console.h"
#include "qt/support/notificator.h"
#include "qt/support/slot_exceptions.h"
#include "qt/support/small_widgets.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/unit_selector.h"
#include "qt/wallet/wallet_frame.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/translation.h"
#include "util/version.h"

#include <QAction>
#include <QComboBox>
#include <QCursor>
#include <QDateTime>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QMessageBox>
#include <QProgressDialog>
#include <QStatusBar>
#include <QSystemTrayIcon>

namespace {

// Frames are numbered from 0, so the last one showBehind() asks for is spinner-035.
constexpr int SPINNER_FRAMES = 36;
// Fine steps, so that small gains move the bar in a sync that takes days; the value still fits
// into the int that QProgressBar takes.
constexpr int PROGRESS_BAR_MAXIMUM = 1'000'000'000;
// A tip of this age means that the node is behind.
constexpr qint64 MAX_TIP_AGE_SECONDS = 90 * 60;

// message() casts the style bits under this mask straight to QMessageBox::StandardButtons, so the
// button flags of a style must have the same values as Qt's.
constexpr uint32_t BUTTON_BITS = 0x07FD4400;

QString ConnectionsIcon(int count)
{
    // Divides by three and rounds up: 0 connections give 0 bars, 1 to 3 give one, 4 to 6 two, 7 to
    // 9 three, and 10 or more stay at four.
    const int bars = count < 0 ? 4 : std::min((count + 2) / 3, 4);
    return QString(":/icons/connect_%1").arg(bars);
}

// Negative for a date ahead of our clock. setNumBlocks() then takes the tip for a fresh one.
qint64 AgeInSeconds(const QDateTime& date) { return GetMockableTimeSeconds() - date.toSecsSinceEpoch(); }

// Empty when so few headers are missing that they will come by themselves.
QString HeaderShareText(int height, const QDateTime& date)
{
    // Estimates the missing headers from the age of the last one, one for each full target
    // spacing. With 900 headers here and 100 missing, the share is 100 / 1000 * 900, shown as
    // 90.0.
    const qint64 missing = AgeInSeconds(date) / GetChainParams().consensus.targetSpacing;
    if (missing <= MAX_HEADERS_BEHIND) return {};
    return QString::number(100.0 / (height + missing) * height, 'f', 1);
}

// The tag makes Qt treat a tool tip as rich text and keeps it from wrapping long lines; a <br>
// inside still breaks. Text that comes from elsewhere must therefore be escaped before it gets
// here.
QString NoBreak(const QString& text) { return "<nobr>" + text + "</nobr>"; }

} // namespace

// Ties the window to the node's model, or lets go of it when client_model is null. The pointer is
// stored first because the calls below, such as setNetworkActive() and setNumBlocks(), read
// m_client_model and stop early without it.
void QuorvaneGUI::attachClientModel(ClientModel* client_model,
                                    const interfaces::BlockAndHeaderTipInfo* tip_info)
{
    m_client_model = client_model;
    if (!client_model) {
        // Nothing can be started any more.
        m_tray_menu->clear();
        // The console and the wallet frame hold the model too, so they have to drop it here as
        // well.
        m_rpc_console->setClientModel(nullptr);
        if (walletFrame) walletFrame->setClientModel(nullptr);
        removeAllWalletViews();
        m_menu_bar->clear();
        return;
    }
    // The tip may be left out only when detaching. From here on it supplies the first figures.
    FATAL_CHECK(tip_info);
    createTrayIconMenu();
    // Draws the connection icon and also fills m_network_menu, which would be empty at the first
    // click without this call.
    setNetworkActive(m_node.getNetworkActive());
    connect(m_connections_control, &GUIUtil::ClickableLabel::clicked, this,
            [this] { GUIUtil::ShowPopupMenu(m_network_menu, QCursor::pos()); });
    connect(client_model, &ClientModel::numConnectionsChanged, this, &QuorvaneGUI::setNumConnections);
    connect(client_model, &ClientModel::networkActiveChanged, this, &QuorvaneGUI::setNetworkActive);

    // The overlay and the status bar get their starting values by direct calls, since the signals
    // report only later changes. Without them the window would show nothing of the sync until the
    // next block or header came in.
    m_modal_overlay->setBestHeader(tip_info->header_height,
                                   QDateTime::fromSecsSinceEpoch(tip_info->header_time), /*presync=*/false);
    setNumBlocks(tip_info->block_height, QDateTime::fromSecsSinceEpoch(tip_info->block_time),
                 tip_info->verification_progress, SyncType::BlockSync, SyncState::INITIAL_DOWNLOAD);
    connect(client_model, &ClientModel::numBlocksChanged, this, &QuorvaneGUI::setNumBlocks);
    // A lambda, because message() takes five parameters and the signal carries three; Qt does not
    // fill in default arguments for a slot.
    connect(client_model, &ClientModel::message, this,
            [this](const QString& title, const QString& text, unsigned int style) {
                message(title, text, style);
            });
    connect(client_model, &ClientModel::showProgress, this, &QuorvaneGUI::showProgress);

    m_rpc_console->setClientModel(client_model, tip_info->block_height, tip_info->block_time,
                                  tip_info->verification_progress);
    refreshProxyIndicator();
    if (walletFrame) walletFrame->setClientModel(client_model);
    // The options may be null, and the unit control is told so too. What follows needs them.
    m_unit_display_control->setOptionsModel(options());
    if (!options()) return;
    // There may be no tray icon at all. If there is one, the signal tells of changes only, so the
    // stored choice is applied by hand.
    if (m_tray_icon) {
        connect(options(), &OptionsModel::showTrayIconChanged, m_tray_icon, &QSystemTrayIcon::setVisible);
        m_tray_icon->setVisible(options()->showTrayIcon());
    }
    // privacyModeActive() reads this check mark and not the option, so the stored value has to be
    // carried over.
    m_mask_values_action->setChecked(options()->maskValues());
}

// ---- Network ----

void QuorvaneGUI::setNumConnections(int) { refreshNetworkIndicator(); }

// Asks the model and the node for the present state instead of trusting a signal's argument. That
// is why setNumConnections() can ignore its count, and why both signals can share this method.
void QuorvaneGUI::refreshNetworkIndicator()
{
    if (!m_client_model) return;
    const int count = m_client_model->connectionCount(ConnectionDirection::Both);
    QString icon = ConnectionsIcon(count);
    QString line = tr("%n active connection(s) to Quorvane network.", "", count);
    // A network that is switched off wins over the count, since some connections may still be open
    // at that moment.
    if (!m_node.getNetworkActive()) {
        icon = ":/icons/network_disabled";
        line = tr("Network activity disabled.");
    }
    m_connections_control->setToolTip(NoBreak(line + "<br>" + tr("Click for more actions.")));
    m_connections_control->SetThemedPixmap(icon, STATUS_ICON_SIZE, STATUS_ICON_SIZE);
}

// The argument decides only what the menu offers; the icon follows what the node itself reports.
void QuorvaneGUI::setNetworkActive(bool network_active)
{
    refreshNetworkIndicator();
    // Built anew at each change, because the last entry holds the state it was made for.
    m_network_menu->clear();
    m_network_menu->addAction(tr("Show Peers tab"), this, [this] {
        m_rpc_console->setTabFocus(RPCConsole::PEERS);
        showDebugWindow();
    });
    // Label and effect come from the same captured flag, so the entry does what it says even if
    // the state has changed since. The menu is brought up to date when networkActiveChanged comes
    // back.
    m_network_menu->addAction(network_active ? tr("Disable network activity") : tr("Enable network activity"),
                              this, [this, network_active] { m_node.setNetworkActive(!network_active); });
}

// Needs m_client_model, which is not tested here. Once the icon has a pixmap, later calls only
// show or hide it.
void QuorvaneGUI::refreshProxyIndicator()
{
    QString address;
    const bool has_proxy = m_client_model->proxyAddress(address);
    m_proxy_icon->setVisible(has_proxy);
    if (!has_proxy || GUIUtil::LabelHasPixmap(m_proxy_icon)) return;
    m_proxy_icon->SetThemedPixmap(":/icons/proxy", STATUS_ICON_SIZE, STATUS_ICON_SIZE);
    // The tool tip is rich text, so the address is escaped to keep its characters from being read
    // as markup.
    m_proxy_icon->setToolTip(tr("Proxy is <b>enabled</b>: %1").arg(GUIUtil::EscapeHtml(address)));
}

// ---- Synchronisation ----

void QuorvaneGUI::setNumBlocks(int count, const QDateTime& blockDate, double nVerificationProgress,
                               SyncType synctype, SyncState)
{
    // The overlay is fed before the model is tested, so its figures are kept even when the status
    // bar has nothing to go by.
    if (synctype == SyncType::BlockSync) {
        m_modal_overlay->updateTip(count, blockDate, nVerificationProgress);
    } else {
        m_modal_overlay->setBestHeader(count, blockDate, synctype == SyncType::HeaderPresync);
    }
    if (!m_client_model) return;
    // A temporary message in a QStatusBar covers the ordinary widgets, which would hide the
    // progress label and bar.
    statusBar()->clearMessage();
    // False means that the label has said all there is to say, as for headers from the network,
    // whose date says nothing about how far the blocks are.
    if (!describeSyncSource(count, blockDate, synctype)) return;

    const qint64 age = AgeInSeconds(blockDate);
    const QString processed = tr("Processed %n block(s) of transaction history.", "", count);
    // The limit itself counts as behind: a tip 5399 seconds old is up to date, one of 5400 is not.
    if (age < MAX_TIP_AGE_SECONDS) {
        showUpToDate(processed);
    } else {
        showBehind(count, nVerificationProgress, age, processed);
    }
}

// Sets the progress label according to where the data comes from, and returns whether
// setNumBlocks() should go on to the age of the tip and the progress bar. Blocks go on from each
// of the three sources, headers only when they are read from disk.
bool QuorvaneGUI::describeSyncSource(int count, const QDateTime& date, SyncType synctype)
{
    const bool is_block = synctype == SyncType::BlockSync;
    switch (m_client_model->blockSource()) {
    case BlockSourceKind::FromNetwork:
        if (synctype == SyncType::HeaderPresync) {
            // Uses the height and date passed in, while showHeaderProgress() asks the model for
            // its header tip. With few headers missing the label keeps its old text.
            const QString share = HeaderShareText(count, date);
            if (!share.isEmpty()) m_progress_label->setText(tr("Pre-syncing Headers (%1%)…").arg(share));
            return false;
        }
        // While many headers are missing, their share is shown even if a block has just arrived.
        // For a header the second text is empty, which leaves the label alone once the headers are
        // nearly complete.
        showHeaderProgress(is_block ? tr("Synchronizing with network…") : QString());
        return is_block;
    case BlockSourceKind::FromDisk:
        m_progress_label->setText(is_block ? tr("Processing blocks on disk…")
                                           : tr("Indexing blocks on disk…"));
        return true;
    case BlockSourceKind::NoSource:
        // A header without a source changes nothing; the label and the rest stay as they are.
        if (is_block) m_progress_label->setText(tr("Connecting to peers…"));
        return is_block;
    }
    return false;
}

void QuorvaneGUI::showHeaderProgress(const QString& text_when_done)
{
    const QString share = HeaderShareText(m_client_model->headerTipHeight(),
                                          QDateTime::fromSecsSinceEpoch(m_client_model->headerTipTime()));
    if (!share.isEmpty()) {
        m_progress_label->setText(tr("Syncing Headers (%1%)…").arg(share));
    } else if (!text_when_done.isEmpty()) {
        m_progress_label->setText(text_when_done);
    }
}

void QuorvaneGUI::showUpToDate(const QString& processed)
{
    showSyncState(":/icons/synced", tr("Up to date") + ".<br>" + processed);
    if (walletFrame) {
        walletFrame->showOutOfSyncWarning(false);
        // Passing user_requested sets the overlay's m_closed_by_user even if it is already hidden.
        // If the node falls behind again later, the overlay does not come up by itself; the user
        // has to ask for it.
        m_modal_overlay->showHide(/*hide=*/true, /*user_requested=*/true);
    }
    m_progress_label->hide();
    // showModalOverlay() takes a visible bar as the sign that the node is behind, so hiding it
    // also stops clicks from opening the overlay.
    m_progress_bar->hide();
}

void QuorvaneGUI::showBehind(int count, double progress, qint64 age, const QString& processed)
{
    const QString behind = GUIUtil::FormatNiceTimeOffset(age);
    m_progress_label->show();
    m_progress_bar->setFormat(tr("%1 behind").arg(behind));
    m_progress_bar->setMaximum(PROGRESS_BAR_MAXIMUM);
    // Adding 0.5 makes the cast round to the nearest step instead of down. A progress of 0.25
    // becomes 250,000,000.
    m_progress_bar->setValue(static_cast<int>(progress * PROGRESS_BAR_MAXIMUM + 0.5));
    m_progress_bar->show();

    QString icon;
    // The spinner moves one frame for each change of height, so it stands still when nothing
    // arrives. With the height unchanged the icon stays empty, and showSyncState() then keeps the
    // picture that is there.
    if (count != m_prev_blocks || !GUIUtil::LabelHasPixmap(m_blocks_icon)) {
        icon = QString(":/animation/spinner-%1").arg(m_spinner_frame, 3, 10, QChar('0'));
        m_spinner_frame = (m_spinner_frame + 1) % SPINNER_FRAMES;
    }
    m_prev_blocks = count;
    showSyncState(icon, tr("Catching up…") + "<br>" + processed + "<br>" +
                            tr("Last received block was generated %1 ago.").arg(behind) + "<br>" +
                            tr("Transactions after this will not yet be visible."));
    // Without wallets there is no warning to show, and the overlay opens only on request.
    if (walletFrame) {
        walletFrame->showOutOfSyncWarning(true);
        m_modal_overlay->showHide();
    }
}

// An empty icon means "leave the picture", while the tool tip is renewed each time on all three
// widgets.
void QuorvaneGUI::showSyncState(const QString& icon, const QString& tool_tip)
{
    if (!icon.isEmpty()) m_blocks_icon->SetThemedPixmap(icon, STATUS_ICON_SIZE, STATUS_ICON_SIZE);
    for (QWidget* widget : std::initializer_list<QWidget*>{m_blocks_icon, m_progress_label, m_progress_bar}) {
        widget->setToolTip(NoBreak(tool_tip));
    }
}

void QuorvaneGUI::showModalOverlay()
{
    // With the node up to date and the overlay closed, a click does nothing. An open overlay can
    // always be closed, even after the bar has gone.
    if (m_progress_bar->isVisible() || m_modal_overlay->isLayerVisible()) m_modal_overlay->toggleVisibility();
}

void QuorvaneGUI::showProgress(const QString& title, int nProgress)
{
    // 0 opens the dialog, 100 closes it, and values in between move it. Callers must start with 0
    // and finish with 100.
    if (nProgress == 0) {
        // Closes a dialog left from an earlier run that never reached 100, before its pointer is
        // overwritten. With none open this call returns at the next branch.
        showProgress(title, 100);
        // The null QString leaves out the cancel button, since nothing here could act on it.
        m_progress_dialog = new QProgressDialog(title, QString(), 0, 100);
        GUIUtil::PrepareProgressDialog(m_progress_dialog);
        m_progress_dialog->setWindowModality(Qt::ApplicationModal);
        // Closing is left to the branch for 100, which also clears the pointer.
        m_progress_dialog->setAutoClose(false);
        m_progress_dialog->setValue(0);
    } else if (!m_progress_dialog) {
        // Progress without a start, or after the end, has no dialog to go to.
        return;
    } else if (nProgress == 100) {
        m_progress_dialog->close();
        // Deleted from the event loop and not at once, as the dialog may still be handling an
        // event further up the stack.
        m_progress_dialog->deleteLater();
        m_progress_dialog = nullptr;
    } else {
        // A modal QProgressDialog may process events inside setValue(), and those can lead back
        // here. Do not touch m_progress_dialog after this call.
        m_progress_dialog->setValue(nProgress);
    }
}

// ---- Messages ----

void QuorvaneGUI::message(const QString& title, QString message, unsigned int style, bool* ret,
                          const QString& detailed_message)
{
    QString type = title;
    // The style is compared as a whole, not bit by bit, so one more flag would lose the prefix.
    // postMessageToWindow() therefore takes SECURE out first.
    if (title.isEmpty() && style == MessageBoxStyle::ERROR) {
        type = tr("Error");
        message = tr("Error: %1").arg(message);
    } else if (title.isEmpty() && style == MessageBoxStyle::WARNING) {
        type = tr("Warning");
        message = tr("Warning: %1").arg(message);
    } else if (title.isEmpty() && style == 0) {
        type = tr("Information");
    }
    const QString box_title = type.isEmpty() ? PRODUCT_NAME : PRODUCT_NAME + (" - " + type);

    auto icon = QMessageBox::Information;
    auto notice = Notificator::Information;
    // The error bit is tested first and wins if both are set.
    if (style & MessageBoxStyle::ERROR_ICON) {
        icon = QMessageBox::Critical;
        notice = Notificator::Critical;
    } else if (style & MessageBoxStyle::WARNING_ICON) {
        icon = QMessageBox::Warning;
        notice = Notificator::Warning;
    }
    // Messages that are not modal go out as a notification and leave *ret untouched, so the caller
    // has to give it a value beforehand.
    if (!(style & MessageBoxStyle::MODAL)) {
        m_notificator->notify(notice, box_title, message);
        return;
    }
    // A shutdown waits for nobody.
    if (m_node.shutdownRequested()) return;

    showNormalIfMinimized();
    const auto buttons = static_cast<QMessageBox::StandardButtons>(static_cast<int>(style & BUTTON_BITS));
    // A style without buttons gets Ok, so the box can be answered.
    QMessageBox box{icon, box_title, message, buttons ? buttons : QMessageBox::Ok, this};
    // The text may come from the node, so tags in it are shown as they are and not interpreted.
    box.setTextFormat(Qt::PlainText);
    box.setDetailedText(detailed_message);
    const int answer = box.exec();
    // Any other button counts as no, so a question has to offer Ok to be answered with yes.
    if (ret) *ret = answer == QMessageBox::Ok;
}

// Brings a message from the node to the GUI thread, from whichever thread it was sent. A modal one
// waits for the user and returns the answer; others are queued and return false at once.
bool postMessageToWindow(QuorvaneGUI* window, const bilingual_str& message, const std::string& caption,
                         unsigned int style)
{
    const bool modal = style & MessageBoxStyle::MODAL;
    const QString text = QString::fromStdString(message.translated);
    QString original;
    // The original goes into the details of the box, and only if the translation differs from it.
    if (message.untranslated != message.translated) {
        original = QuorvaneGUI::tr("Original message:") + "\n" + QString::fromStdString(message.untranslated);
    }
    const auto show = [window, text, original, title = QString::fromStdString(caption),
                       style = style & ~MessageBoxStyle::SECURE](bool* answer) {
        window->message(title, text, style, answer, original);
    };

    // Stays false if message() returns without asking, as it does during a shutdown.
    bool answer = false;
    // The modal call captures by reference, which holds only because it is over before this
    // function returns. The queued one runs after the return, so it carries a copy of everything
    // and no pointer to the answer.
    const bool invoked = modal ? QMetaObject::invokeMethod(
                                     window, [&] { show(&answer); }, GUIUtil::GuiThreadConnectionType())
                               : QMetaObject::invokeMethod(
                                     window, [show] { show(nullptr); }, Qt::QueuedConnection);
    FATAL_CHECK(invoked);
    return answer;
}

// Both handlers keep a pointer to this window, so disconnectNodeMessages() must be called before
// the window goes away.
void QuorvaneGUI::connectNodeMessages()
{
    m_message_box_handler = m_node.handleMessageBox(
        [this](const bilingual_str& message, const std::string& caption, uint32_t style) {
            return postMessageToWindow(this, message, caption, style);
        });
    m_question_handler = m_node.handleQuestion(
        [this](const bilingual_str& message, const std::string&, const std::string& caption, uint32_t style) {
            return postMessageToWindow(this, message, caption, style);
        });
}

void QuorvaneGUI::disconnectNodeMessages()
{
    // Either handler may be null if connectNodeMessages() was never called.
    if (m_message_box_handler) m_message_box_handler->disconnect();
    if (m_question_handler) m_question_handler->disconnect();
}

void QuorvaneGUI::incomingTransaction(const QString& date, QuorvaneUnit unit, const CAmount& amount,
                                      const QString& type, const QString& address, const QString& label,
                                      const QString& walletName)
{
    QString text = tr("Date: %1\n").arg(date);
    text += tr("Amount: %1\n").arg(QuorvaneUnits::FormatAmountWithUnit(unit, amount, /*plus=*/true));
    // The name of the wallet is of use only when there is more than one to tell apart.
    if (m_wallet_combo && m_wallet_combo->count() > 1 && !walletName.isEmpty()) {
        text += tr("Wallet: %1\n").arg(walletName);
    }
    text += tr("Type: %1\n").arg(type);
    if (!label.isEmpty()) {
        // A label is preferred to the address, and its control characters are taken out so that it
        // cannot add lines of its own to the notice.
        text += tr("Label: %1\n").arg(GUIUtil::WithoutControls(label));
    } else if (!address.isEmpty()) {
        text += tr("Address: %1\n").arg(address);
    }
    // Style 0 is not modal, so this becomes a notification with the information icon. An amount of
    // zero counts as incoming.
    message(amount < 0 ? tr("Sent transaction") : tr("Incoming transaction"), text, /*style=*/0);
}

// Does nothing until the node has been asked to stop, so it can be called again and again.
void QuorvaneGUI::detectShutdown()
{
    if (!m_node.shutdownRequested()) return;
    m_rpc_console->hide();
    Q_EMIT quitRequested();
}
