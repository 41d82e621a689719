#include "qt/wallet/wallet_view.h"

#include "node/node_interface.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/transaction_table_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/address_book_page.h"
#include "qt/wallet/create_wallet_dialog.h"
#include "qt/wallet/overview_page.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/receive_coins_dialog.h"
#include "qt/wallet/send_coins_dialog.h"
#include "qt/wallet/sign_verify_message_dialog.h"
#include "qt/wallet/transaction_list_page.h"
#include "qt/wallet/vault_setup_dialog.h"
#include "system/files.h"

#include <QApplication>
#include <QDateTime>
#include <QMessageBox>
#include <QProgressDialog>

#include <fcntl.h>
#include <stdio.h>

#include <cerrno>
#include <chrono>
#include <memory>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr std::size_t MAX_SINGLE_ANNOUNCEMENTS = 5;

template <typename Page>
Page* NewPage(WalletView* view, const PlatformStyle* platform_style)
{
    auto* page = new Page(platform_style, view);
    page->setWindowFlags(Qt::Widget); // dialogs are windows otherwise
    view->addWidget(page);
    return page;
}

// Gives the file its name, unless something has that name already.
bool RenameKeeping(const std::filesystem::path& source, const std::filesystem::path& destination)
{
    if (::renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, destination.c_str(), RENAME_NOREPLACE) == 0) {
        SyncDirectoryEntry(destination.parent_path());
        return true;
    }
    // Some network file systems cannot promise it.
    std::error_code error;
    return errno == EINVAL && !std::filesystem::exists(destination, error) && !error &&
           RenameReplacing(source, destination);
}

// Nobody finds half a backup, and no file is lost to it.
bool BackUpInto(interfaces::Wallet& wallet, const std::filesystem::path& file)
{
    std::filesystem::path unfinished = file;
    unfinished += ".incomplete";
    RemovePath(unfinished);
    if (wallet.backupWallet(GUIUtil::PathToText(unfinished).toStdString()) &&
        RenameKeeping(unfinished, file)) {
        return true;
    }
    RemovePath(unfinished);
    return false;
}

} // namespace

WalletView::WalletView(WalletModel* wallet_model, const PlatformStyle* platform_style, QWidget* parent)
    : QStackedWidget(parent), m_wallet_model{wallet_model}, m_platform_style{platform_style},
      m_overview_page{NewPage<OverviewPage>(this, platform_style)},
      m_transaction_list_page{NewPage<TransactionListPage>(this, platform_style)},
      m_receive_page{NewPage<ReceiveCoinsDialog>(this, platform_style)}, m_send_page{NewPage<SendCoinsDialog>(
                                                                             this, platform_style)}
{
    m_overview_page->setClientModel(&wallet_model->clientModel());
    m_send_page->setClientModel(&wallet_model->clientModel());
    m_overview_page->setModel(wallet_model);
    m_transaction_list_page->setModel(wallet_model);
    m_receive_page->setModel(wallet_model);
    m_send_page->setModel(wallet_model);
    connectPages();

    connect(wallet_model, &WalletModel::encryptionStatusChanged, this, &WalletView::encryptionStatusChanged);
    connect(wallet_model, &WalletModel::rescanProgress, this, &WalletView::showRescan);
    connect(wallet_model->transactionTable(), &TransactionTableModel::transactionArrived, this,
            &WalletView::noticePayment);
    m_payment_timer.setSingleShot(true);
    m_payment_timer.setInterval(1s);
    connect(&m_payment_timer, &QTimer::timeout, this, &WalletView::announcePayments);
    m_vault_setup_timer.setInterval(100ms);
    connect(&m_vault_setup_timer, &QTimer::timeout, this, &WalletView::openPendingVaultSetup);
}

void WalletView::connectPages()
{
    connect(m_overview_page, &OverviewPage::outOfSyncWarningClicked, this,
            &WalletView::outOfSyncWarningClicked);
    connect(m_overview_page, &OverviewPage::transactionClicked, this, [this](const QModelIndex& index) {
        m_transaction_list_page->focusTransaction(index);
        Q_EMIT transactionClicked();
    });
    connect(m_send_page, &SendCoinsDialog::coinsSent, this, [this](const uint256& txid) {
        m_transaction_list_page->focusTransaction(txid);
        // Once another wallet is in front, the window would show that one's list.
        if (!m_wallet_model->options()->maskValues() && !isHidden()) {
            Q_EMIT coinsSent();
        } else {
            GUIUtil::ShowNotice(this, QMessageBox::Information, tr("Send"),
                                (tr("The payment was sent.") + '\n' + noteOfWallet(*this)).trimmed());
        }
    });
    // The window may answer with an event loop of its own, in which the page may go.
    connect(m_send_page, &SendCoinsDialog::message, this, &WalletView::message, Qt::QueuedConnection);
    connect(m_transaction_list_page, &TransactionListPage::message, this, &WalletView::message,
            Qt::QueuedConnection);
}

QString WalletView::nameAmongOthers(const QWidget& widget)
{
    const QWidget* view = &widget;
    while (view && !qobject_cast<const WalletView*>(view)) view = view->parentWidget();
    if (!view || view->window()->findChildren<WalletView*>().size() < 2) return {};
    return GUIUtil::WithoutControls(static_cast<const WalletView*>(view)->m_wallet_model->displayName());
}

QString WalletView::noteOfWallet(const QWidget& widget)
{
    const QString name = nameAmongOthers(widget);
    return name.isEmpty() ? name : tr("Wallet: %1").arg(name);
}

// ---- Pages and windows ----

void WalletView::showOutOfSyncWarning(bool show) { m_overview_page->showOutOfSyncWarning(show); }

bool WalletView::handlePaymentRequest(const SendCoinsRecipient& recipient)
{
    m_send_page->handlePaymentRequest(recipient);
    return true;
}

void WalletView::gotoOverviewPage() { setCurrentWidget(m_overview_page); }
void WalletView::gotoHistoryPage() { setCurrentWidget(m_transaction_list_page); }
void WalletView::gotoReceiveCoinsPage() { setCurrentWidget(m_receive_page); }

void WalletView::gotoSendCoinsPage(QString addr)
{
    setCurrentWidget(m_send_page);
    if (!addr.isEmpty()) m_send_page->setAddress(addr);
}

SignVerifyMessageDialog* WalletView::newMessageDialog()
{
    auto* dialog = new SignVerifyMessageDialog(m_platform_style, this);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setModel(m_wallet_model);
    return dialog;
}

void WalletView::gotoSignMessageTab(QString addr)
{
    SignVerifyMessageDialog* const dialog = newMessageDialog();
    dialog->showTab_SM(true);
    if (!addr.isEmpty()) dialog->setAddress_SM(addr);
}

void WalletView::gotoVerifyMessageTab(QString addr)
{
    SignVerifyMessageDialog* const dialog = newMessageDialog();
    dialog->showTab_VM(true);
    if (!addr.isEmpty()) dialog->setAddress_VM(addr);
}

void WalletView::usedSendingAddresses() { openAddressBook(AddressBookPage::SendingTab); }
void WalletView::usedReceivingAddresses() { openAddressBook(AddressBookPage::ReceivingTab); }

void WalletView::openAddressBook(int tab)
{
    auto* page = new AddressBookPage(m_platform_style, AddressBookPage::ForEditing,
                                     static_cast<AddressBookPage::Tabs>(tab), this);
    page->setAttribute(Qt::WA_DeleteOnClose);
    page->setModel(m_wallet_model->addressTable());
    page->show();
}

void WalletView::setPrivacy(bool privacy)
{
    m_overview_page->setPrivacy(privacy);
    m_send_page->setPrivacy(privacy);
    m_wallet_model->options()->setValue(OptionsModel::MaskValues, privacy);
}

void WalletView::showEvent(QShowEvent* event)
{
    QStackedWidget::showEvent(event);
    if (std::exchange(m_was_seen, true)) return;
    if (VaultSetupDialog::isPending(m_wallet_model->walletName())) m_vault_setup_timer.start();
}

void WalletView::openPendingVaultSetup()
{
    // The creation of the wallet ends with a notice, which comes first.
    if (!isVisible() || QApplication::activeModalWidget() || window()->findChild<CreateWalletDialog*>())
        return;
    m_vault_setup_timer.stop();
    auto* dialog = new VaultSetupDialog(m_wallet_model, m_platform_style, this);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->show();
}

// ---- Passphrase and backup ----

void WalletView::encryptWallet()
{
    auto* dialog = new AskPassphraseDialog(AskPassphraseDialog::Encrypt, this);
    dialog->setModel(m_wallet_model);
    GUIUtil::ShowModalDialogDeleteOnClose(dialog);
}

void WalletView::changePassphrase()
{
    auto* dialog = new AskPassphraseDialog(AskPassphraseDialog::ChangePass, this);
    dialog->setModel(m_wallet_model);
    GUIUtil::ShowModalDialogDeleteOnClose(dialog);
}

void WalletView::backupWallet()
{
    const QString title = tr("Backup Wallet");
    const QPointer<WalletView> still_there{this};
    // So that a backup after each payment is little work, and the newest one is found.
    const QString suggested = m_wallet_model->displayName().replace('/', '_') +
                              QDateTime::currentDateTime().toString(" yyyy-MM-dd hhmm");
    const QString name = GUIUtil::AskNewFileName(this, title, suggested, tr("Wallet Data") + " (*.dat)");
    if (name.isEmpty() || !still_there) return;

    // Whatever the file dialog was told: it may be another wallet's only backup, or a wallet in use.
    const std::filesystem::path file = GUIUtil::TextToPath(name);
    std::error_code error;
    if (std::filesystem::exists(std::filesystem::symlink_status(file, error))) {
        GUIUtil::ShowNotice(this, QMessageBox::Critical, title,
                            tr("%1 exists already. Please choose another name.").arg(name));
        return;
    }
    const auto is_saved = std::make_shared<bool>(false);
    m_wallet_model->run(
        this, [=](interfaces::Wallet& wallet) { *is_saved = BackUpInto(wallet, file); },
        [=, this](const QString&) {
            if (!*is_saved) {
                GUIUtil::ShowNotice(this, QMessageBox::Critical, title,
                                    tr("The wallet could not be saved to %1. That disk may be full or "
                                       "protected, or the wallet's own disk may be full.")
                                        .arg(name));
                return;
            }
            GUIUtil::ShowNotice(this, QMessageBox::Information, title,
                                tr("The wallet was saved to %1. Keep the file in a safe place, away from "
                                   "this computer. Back up again after you make an address, before anybody "
                                   "pays there, and after each payment that you make: this backup does not "
                                   "have their keys.")
                                    .arg(name));
        });
}

// ---- News of the wallet ----

void WalletView::noticePayment(const QModelIndex& index)
{
    if (m_is_rescanning || !m_wallet_model->transactionTable()->isLoaded() ||
        m_wallet_model->options()->maskValues() || m_wallet_model->node().isInitialBlockDownload()) {
        return;
    }
    if (m_new_payments.size() > MAX_SINGLE_ANNOUNCEMENTS) {
        m_new_payments.emplace_back(); // only their number is told
        return;
    }
    const auto text = [&](int role) { return index.data(role).toString(); };
    QString type = index.siblingAtColumn(TransactionTableModel::Type).data().toString();
    if (index.data(TransactionTableModel::WatchOnlyRole).toBool()) type += " (" + tr("watch-only") + ")";
    // Nobody shall hand over goods for coins that are locked for a hundred years.
    const QString lock_note = WalletModel::lockNote(text(TransactionTableModel::AddressRole));
    if (!lock_note.isEmpty()) type += ". " + lock_note;
    m_new_payments.push_back({GUIUtil::DateTimeText(index.data(TransactionTableModel::DateRole).toDateTime()),
                              index.data(TransactionTableModel::AmountRole).toLongLong(), type,
                              text(TransactionTableModel::AddressRole),
                              text(TransactionTableModel::LabelRole)});
    if (!m_payment_timer.isActive()) m_payment_timer.start();
}

void WalletView::announcePayments()
{
    const std::vector<Payment> payments = std::exchange(m_new_payments, {});
    if (payments.size() > MAX_SINGLE_ANNOUNCEMENTS) {
        Q_EMIT message(m_wallet_model->displayName(),
                       tr("%n new payments", nullptr, static_cast<int>(payments.size())), /*style=*/0);
        return;
    }
    const QuorvaneUnit unit = m_wallet_model->options()->displayUnit();
    for (const Payment& payment : payments) {
        Q_EMIT incomingTransaction(payment.date, unit, payment.amount, payment.type, payment.address,
                                   payment.label, m_wallet_model->displayName());
    }
}

void WalletView::showRescan(const QString& title, int percent)
{
    m_is_rescanning = percent < 100;
    if (!m_is_rescanning) {
        delete m_rescan_dialog;
        return;
    }
    if (percent == 0 && !m_rescan_dialog) {
        m_rescan_dialog = new QProgressDialog(title, tr("Stop"), 0, 100, this);
        m_rescan_dialog->setWindowTitle(m_wallet_model->displayName());
        connect(m_rescan_dialog, &QProgressDialog::canceled, this,
                [this] { m_wallet_model->wallet().abortRescan(); });
        m_rescan_dialog->setMinimumDuration(500);
    }
    if (m_rescan_dialog) m_rescan_dialog->setValue(percent);
}
