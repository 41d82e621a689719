// The main window's wallets: which are open, which one is shown, and how new ones come in.
#include "qt/main_window.h"

#include "common/handler.h"
#include "qt/models/wallet_model.h"
#include "qt/rpc_console.h"
#include "qt/support/desktop_files.h"
#include "qt/support/slot_exceptions.h"
#include "qt/support/small_widgets.h"
#include "qt/support/text_formatters.h"
#include "qt/unit_selector.h"
#include "qt/wallet/create_wallet_dialog.h"
#include "qt/wallet/wallet_activities.h"
#include "qt/wallet/wallet_controller.h"
#include "qt/wallet/wallet_frame.h"
#include "qt/wallet/wallet_view.h"
#include "util/checks.h"

#include <QAction>
#include <QComboBox>
#include <QInputDialog>
#include <QMenu>

namespace {

// Menus take "&" for the mark of a shortcut.
QString MenuText(const std::string& wallet_name)
{
    // "R&D" becomes "R&&D", which the menu shows as "R&D". This text is for display only; the
    // actions keep the name as it is.
    return GUIUtil::WalletDisplayName(wallet_name).replace("&", "&&");
}

void MarkEmptyMenu(QMenu* menu)
{
    // Call it after filling the menu. The entry is disabled and serves only to say why there is
    // nothing to choose.
    if (menu->isEmpty()) menu->addAction(QuorvaneGUI::tr("No wallets available"))->setEnabled(false);
}

} // namespace

void QuorvaneGUI::attachWalletController(WalletController* wallet_controller, bool start_minimized)
{
    // One controller at a time: a second may come only after the first has been destroyed, which
    // sets the pointer back to null.
    FATAL_CHECK(!m_wallet_controller);
    FATAL_CHECK(wallet_controller);
    m_wallet_controller = wallet_controller;
    m_open_wallet_action->setMenu(m_open_wallet_menu);
    m_migrate_wallet_action->setMenu(m_migrate_wallet_menu);
    // These four need a controller but no open wallet. The others wait for enableWalletActions(),
    // when the first wallet arrives.
    for (QAction* action :
         {m_create_wallet_action, m_open_wallet_action, m_restore_wallet_action, m_migrate_wallet_action}) {
        action->setEnabled(true);
    }

    // Exceptions must not travel through Qt's signal delivery, and building a wallet view may
    // throw, so this slot is wrapped.
    GUIUtil::ConnectExceptionSafe(wallet_controller, &WalletController::walletAdded, this,
                                  &QuorvaneGUI::addWalletView);
    connect(wallet_controller, &WalletController::walletRemoved, this, &QuorvaneGUI::removeWalletView);
    // Other methods test m_wallet_controller before use, which works only if the pointer does not
    // outlive the object.
    connect(wallet_controller, &QObject::destroyed, this, [this] { m_wallet_controller = nullptr; });

    // Loading starts last, so that the wallets it brings find walletAdded already connected to
    // addWalletView().
    auto* activity = new LoadWalletsActivity(wallet_controller, this);
    activity->load(start_minimized);
}

// ---- The open wallets ----

void QuorvaneGUI::addWalletView(WalletModel* wallet_model)
{
    if (!walletFrame || !m_wallet_controller) return;
    auto* view = new WalletView(wallet_model, m_platform_style, walletFrame);
    // If the frame refuses the view, it is deleted before the console, the selector or any signal
    // knows of the wallet, so there is nothing to undo.
    if (!walletFrame->addView(view)) {
        delete view;
        return;
    }
    m_rpc_console->addWallet(wallet_model);
    // The new wallet is not in the selector yet: a count of 0 means it is the first, and 1 that it
    // is the second, when there is something to select for the first time.
    if (m_wallet_combo->count() == 0) {
        enableWalletActions(true);
    } else if (m_wallet_combo->count() == 1) {
        showWalletSelector(true);
    }

    connect(view, &WalletView::outOfSyncWarningClicked, this, &QuorvaneGUI::showModalOverlay);
    connect(view, &WalletView::transactionClicked, this, &QuorvaneGUI::gotoHistoryPage);
    connect(view, &WalletView::coinsSent, this, &QuorvaneGUI::gotoHistoryPage);
    connect(view, &WalletView::message, this,
            [this](const QString& title, const QString& text, unsigned int style) {
                message(title, text, style);
            });
    connect(view, &WalletView::encryptionStatusChanged, this, &QuorvaneGUI::updateWalletStatus);
    connect(view, &WalletView::incomingTransaction, this, &QuorvaneGUI::incomingTransaction);
    connect(this, &QuorvaneGUI::setPrivacy, view, &WalletView::setPrivacy);
    // The setPrivacy signal reports only later changes, so the new view is told the present state
    // directly.
    const bool privacy = privacyModeActive();
    view->setPrivacy(privacy);
    // enableWalletActions() turns the history on without regard to privacy, so it is looked at
    // again here.
    enableHistoryAction(privacy);

    // Comes last because a QComboBox selects the first item it gets and signals the change at
    // once. By then the view is in the frame and fully connected.
    m_wallet_combo->addItem(wallet_model->displayName(), QVariant::fromValue(wallet_model));
}

void QuorvaneGUI::removeWalletView(WalletModel* wallet_model)
{
    if (!walletFrame) return;
    // These icons describe a wallet that may be the one leaving. updateWalletStatus() brings them
    // back for the wallet shown next.
    m_hd_status_icon->hide();
    m_encryption_icon->hide();
    // A wallet that is not in the selector gives -1, which removeItem() ignores.
    m_wallet_combo->removeItem(m_wallet_combo->findData(QVariant::fromValue(wallet_model)));
    // Counted after the removal, unlike in addWalletView(): 1 means that a single wallet is left
    // and the selector is no longer needed.
    if (m_wallet_combo->count() == 0) {
        enableWalletActions(false);
        m_overview_action->setChecked(true);
    } else if (m_wallet_combo->count() == 1) {
        showWalletSelector(false);
    }
    m_rpc_console->removeWallet(wallet_model);
    walletFrame->removeWallet(wallet_model);
    refreshWindowTitle();
}

// Used by attachClientModel() when the node's model goes away. The actions are disabled first, so
// none of them can reach for a view that is gone.
void QuorvaneGUI::removeAllWalletViews()
{
    if (!walletFrame) return;
    enableWalletActions(false);
    walletFrame->removeAllWallets();
}

void QuorvaneGUI::showWalletSelector(bool show)
{
    // Both parts go together: shown when the second wallet comes, hidden when only one remains.
    m_wallet_combo_label_action->setVisible(show);
    m_wallet_combo_action->setVisible(show);
}

void QuorvaneGUI::setCurrentWallet(WalletModel* wallet_model)
{
    if (!walletFrame || !m_wallet_controller) return;
    // The frame is switched before the selector. Setting an index that is already current emits
    // nothing, so a change that starts in the selector does not go round in circles.
    walletFrame->setCurrentWallet(wallet_model);
    const int index = m_wallet_combo->findData(QVariant::fromValue(wallet_model));
    // -1 means that the selector does not list this wallet; its present choice is then left alone.
    if (index != -1) m_wallet_combo->setCurrentIndex(index);
    refreshWindowTitle();
}

void QuorvaneGUI::setCurrentWalletBySelectorIndex(int index)
{
    // An emptied selector reports index -1, whose data is invalid and gives a null pointer, so
    // nothing is switched.
    auto* wallet_model = m_wallet_combo->itemData(index).value<WalletModel*>();
    if (wallet_model) setCurrentWallet(wallet_model);
}

// Switches everything that needs an open wallet. It is a coarse switch: showEncryptionStatus() and
// enableHistoryAction() afterwards set some of these actions by the state of the wallet.
void QuorvaneGUI::enableWalletActions(bool enable)
{
    for (QAction* action : {m_overview_action, m_send_action, m_receive_action, m_history_action,
                            m_encrypt_action, m_backup_action, m_change_passphrase_action, m_sign_action,
                            m_verify_action, m_sending_addresses_action, m_receiving_addresses_action,
                            m_open_uri_action, m_close_wallet_action, m_close_all_wallets_action}) {
        action->setEnabled(enable);
    }
}

// ---- What the current wallet is like ----

void QuorvaneGUI::updateWalletStatus()
{
    FATAL_CHECK(walletFrame);
    // Any view may have sent the signal, but the icons always describe the one on show, so it is
    // asked for here. Without a current view they stay as they are.
    const WalletView* view = walletFrame->currentWalletView();
    if (!view) return;
    const WalletModel* wallet_model = view->getWalletModel();
    showEncryptionStatus(wallet_model->encryptionStatus());
    showHdStatus(wallet_model->wallet().privateKeysDisabled(), wallet_model->wallet().isHdEnabled());
}

void QuorvaneGUI::showEncryptionStatus(int status)
{
    // Relies on NoKeys being the first and Unlocked the last of the states in WalletModel. A value
    // outside that range changes nothing.
    if (status < WalletModel::NoKeys || status > WalletModel::Unlocked) return;
    const bool encrypted = status == WalletModel::Locked || status == WalletModel::Unlocked;
    m_encrypt_action->setChecked(encrypted);
    // Encryption is offered only for a wallet that has none yet. One without keys gets neither
    // this action nor the change of passphrase, and shows no lock.
    m_encrypt_action->setEnabled(status == WalletModel::Unencrypted);
    m_change_passphrase_action->setEnabled(encrypted);
    m_encryption_icon->setVisible(encrypted);
    if (status == WalletModel::Locked) {
        m_encryption_icon->SetThemedPixmap(":/icons/lock_closed", STATUS_ICON_SIZE, STATUS_ICON_SIZE);
        m_encryption_icon->setToolTip(tr("Wallet is <b>encrypted</b> and currently <b>locked</b>"));
    } else if (status == WalletModel::Unlocked) {
        m_encryption_icon->SetThemedPixmap(":/icons/lock_open", STATUS_ICON_SIZE, STATUS_ICON_SIZE);
        m_encryption_icon->setToolTip(tr("Wallet is <b>encrypted</b> and currently <b>unlocked</b>"));
    }
}

void QuorvaneGUI::showHdStatus(bool private_keys_disabled, int hd_enabled)
{
    QString icon = ":/icons/hd_disabled";
    QString text = tr("HD key generation is <b>disabled</b>");
    // Missing private keys are tested first and hide whatever hd_enabled says, as such a wallet
    // has no keys to generate.
    if (private_keys_disabled) {
        icon = ":/icons/eye";
        text = tr("Private key <b>disabled</b>");
    } else if (hd_enabled) {
        icon = ":/icons/hd_enabled";
        text = tr("HD key generation is <b>enabled</b>") + "<br>" +
               tr("P2QR addresses have keys of their own, which only later backups hold.");
    }
    m_hd_status_icon->SetThemedPixmap(icon, STATUS_ICON_SIZE, STATUS_ICON_SIZE);
    m_hd_status_icon->setToolTip(text);
    // Undoes the hide() in removeWalletView().
    m_hd_status_icon->show();
}

bool QuorvaneGUI::privacyModeActive() const
{
    FATAL_CHECK(m_mask_values_action);
    // The check mark is the one place where the mode is kept; attachClientModel() sets it from the
    // options.
    return m_mask_values_action->isChecked();
}

void QuorvaneGUI::enableHistoryAction(bool privacy)
{
    // Needs walletFrame, which addWalletView() has tested. Without a current wallet the action
    // keeps the state it has.
    if (!walletFrame->currentWalletModel()) return;
    m_history_action->setEnabled(!privacy);
    // Disabling the action does not leave its page, so someone looking at the history is taken to
    // the overview.
    if (privacy && m_history_action->isChecked()) gotoOverviewPage();
}

bool QuorvaneGUI::handlePaymentRequest(const SendCoinsRecipient& recipient)
{
    // False if there are no wallets or the frame turns the request down. The window comes up only
    // for a request that was accepted.
    if (!walletFrame || !walletFrame->handlePaymentRequest(recipient)) return false;
    showNormalIfMinimized();
    gotoSendCoinsPage();
    return true;
}

// ---- Opening and closing ----

template <typename Activity>
Activity* QuorvaneGUI::newActivity(void (Activity::*ready)(WalletModel*))
{
    // Makes an activity whose result becomes the current wallet, in the window first and then in
    // the console. Both are connected before the caller starts the activity, so the signal cannot
    // be missed. m_wallet_controller must be set.
    auto* activity = new Activity(m_wallet_controller, this);
    connect(activity, ready, this, &QuorvaneGUI::setCurrentWallet);
    connect(activity, ready, m_rpc_console, &RPCConsole::setCurrentWallet);
    return activity;
}

void QuorvaneGUI::createWallet()
{
    if (m_wallet_controller) newActivity(&CreateWalletActivity::created)->create();
}

void QuorvaneGUI::fillOpenWalletMenu()
{
    // Filled from the wallet directory on each call, so the entries are only as fresh as the last
    // one. Open wallets are listed but cannot be chosen.
    m_open_wallet_menu->clear();
    for (const auto& [name, listed] : m_wallet_controller->listWalletDir()) {
        QAction* action = m_open_wallet_menu->addAction(MenuText(name));
        action->setEnabled(!listed.loaded);
        // The lambda keeps a copy of the name, because it runs long after the list of this loop is
        // gone.
        connect(action, &QAction::triggered, this,
                [this, name = name] { newActivity(&OpenWalletActivity::opened)->open(name); });
    }
    MarkEmptyMenu(m_open_wallet_menu);
}

void QuorvaneGUI::fillMigrateWalletMenu()
{
    m_migrate_wallet_menu->clear();
    for (const auto& [name, listed] : m_wallet_controller->listWalletDir()) {
        // Only wallets in the old format can be migrated. If there are none, the menu gets its
        // placeholder below.
        if (listed.format != "bdb") continue;
        connect(m_migrate_wallet_menu->addAction(MenuText(name)), &QAction::triggered, this,
                [this, name = name] { newActivity(&MigrateWalletActivity::migrated)->migrate(name); });
    }
    MarkEmptyMenu(m_migrate_wallet_menu);
}

void QuorvaneGUI::restoreWallet()
{
    const QString file =
        GUIUtil::AskOpenFileName(this, tr("Load Wallet Backup"), QString(), tr("Wallet Data") + " (*.dat)");
    // Empty when the user has closed the dialog without choosing.
    if (file.isEmpty()) return;
    QString name;
    QString question = tr("Wallet Name");
    // Asks until the name is good. From the second round on, the question carries a hint and the
    // field holds the last attempt, so it can be corrected instead of typed again.
    while (!CreateWalletDialog::isGoodName(name)) {
        bool accepted = false;
        // Trimmed before it is tested and used, so blanks at either end never become part of the
        // name.
        name = QInputDialog::getText(this, tr("Restore Wallet"), question, QLineEdit::Normal, name, &accepted)
                   .trimmed();
        // The dialogs run an event loop of their own.
        if (!accepted || !m_wallet_controller) return;
        question = tr("Wallet Name") + '\n' + CreateWalletDialog::nameHint();
    }
    newActivity(&RestoreWalletActivity::restored)->restore(GUIUtil::TextToPath(file), name.toStdString());
}

void QuorvaneGUI::closeCurrentWallet()
{
    // Needs both the controller and the frame. This only passes on the wish; the window drops the
    // view when walletRemoved arrives.
    m_wallet_controller->closeWallet(walletFrame->currentWalletModel(), this);
}

void QuorvaneGUI::closeAllWallets() { m_wallet_controller->closeAllWallets(this); }
