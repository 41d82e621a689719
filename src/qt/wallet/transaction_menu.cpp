// What people can do with one transaction of the list.
#include "codec/json_encoding.h"
#include "interfaces/ui_signals.h"
#include "qt/models/address_table_model.h"
#include "qt/models/options_model.h"
#include "qt/models/transaction_table_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/edit_address_dialog.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/transaction_list_page.h"
#include "qt/wallet/wallet_view.h"

#include <QDesktopServices>
#include <QMenu>
#include <QPointer>
#include <QTableView>
#include <QUrl>

#include <optional>

using Model = TransactionTableModel;

namespace {

bool IsWebAddress(const QUrl& url)
{
    return url.isValid() && !url.host().isEmpty() && (url.scheme() == "https" || url.scheme() == "http");
}

// The actions are gone when the menu has closed.
void EnableLater(const QPointer<QAction>& action, bool enabled)
{
    if (action) action->setEnabled(enabled);
}

} // namespace

void TransactionListPage::ShowMenu(const QPoint& point)
{
    const QModelIndex row = m_view->indexAt(point);
    if (!row.isValid()) return;
    const QString txid_text = row.data(Model::TxidRole).toString();
    const auto txid = ParseUint256Hex(txid_text.toStdString());
    if (!txid) return;
    const Payment payment{*txid, txid_text, row.data(Model::AddressRole).toString()};

    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    AddCopyActions(menu, row, payment);
    menu->addAction(tr("&Show transaction details"), this,
                    [this, place = QPersistentModelIndex{row}] { OpenDetails(place); });
    menu->addSeparator();
    const QPointer<QAction> increase =
        menu->addAction(tr("Increase transaction &fee"), this, [=, this] { IncreaseFee(payment.txid); });
    const QPointer<QAction> give_up =
        menu->addAction(tr("A&bandon transaction"), this, [=, this] { GiveUp(payment.txid); });
    menu->addAction(tr("&Edit address label"), this, [=, this] { EditLabel(payment.address); })
        ->setEnabled(!payment.address.isEmpty());
    AddBrowserActions(menu, payment);

    increase->setEnabled(false);
    give_up->setEnabled(false);
    const auto can = std::make_shared<std::pair<bool, bool>>();
    m_wallet_model->run(
        menu,
        [can, txid = payment.txid](interfaces::Wallet& wallet) {
            *can = {wallet.canBumpTransaction(txid), wallet.canAbandonTransaction(txid)};
        },
        [=](const QString&) {
            EnableLater(increase, can->first);
            EnableLater(give_up, can->second);
        });
    GUIUtil::ShowPopupMenu(menu, m_view->viewport()->mapToGlobal(point));
}

void TransactionListPage::AddCopyActions(QMenu* menu, const QModelIndex& row, const Payment& payment)
{
    using GUIUtil::AddCopyAction;
    AddCopyAction(menu, tr("&Copy address"), payment.address);
    AddCopyAction(menu, tr("Copy &label"), row.data(Model::LabelRole).toString());
    AddCopyAction(menu, tr("Copy &amount"),
                  QuorvaneUnits::FormatAmount(m_wallet_model->options()->displayUnit(),
                                              row.data(Model::AmountRole).toLongLong(),
                                              /*plus=*/false, QuorvaneUnits::GroupNever));
    AddCopyAction(menu, tr("Copy transaction &ID"), payment.txid_text);
    menu->addAction(tr("Copy &raw transaction"), this, [=, this] { CopyRawTransaction(payment.txid); });
}

void TransactionListPage::AddBrowserActions(QMenu* menu, const Payment& payment)
{
    for (QString address : m_wallet_model->options()->thirdPartyTxUrls().split('|', Qt::SkipEmptyParts)) {
        const QUrl url{address.trimmed().replace("%s", payment.txid_text), QUrl::StrictMode};
        if (!IsWebAddress(url)) continue;
        menu->addAction(tr("Show in %1").arg(url.host()), menu, [url] { QDesktopServices::openUrl(url); });
    }
}

void TransactionListPage::CopyRawTransaction(const uint256& txid)
{
    const auto transaction = std::make_shared<TransactionRef>();
    m_wallet_model->run(
        this, [=](interfaces::Wallet& wallet) { *transaction = wallet.getTx(txid); },
        [=](const QString&) {
            if (*transaction) {
                GUIUtil::SetClipboardText(QString::fromStdString(TransactionToHex(**transaction)));
            }
        });
}

void TransactionListPage::EditLabel(const QString& address)
{
    AddressTableModel* addresses = m_wallet_model->addressTable();
    const QModelIndexList known = addresses->match(addresses->index(0, AddressTableModel::Address),
                                                   Qt::EditRole, address, 1, Qt::MatchExactly);
    auto mode = EditAddressDialog::NewSendingAddress;
    if (!known.isEmpty()) {
        mode = known.front().data(AddressTableModel::KindRole) == AddressTableModel::Receiving
                   ? EditAddressDialog::EditReceivingAddress
                   : EditAddressDialog::EditSendingAddress;
    }
    auto* dialog = new EditAddressDialog(mode, this);
    dialog->setModel(addresses);
    if (known.isEmpty()) {
        dialog->setAddress(address);
    } else {
        dialog->loadRow(address);
    }
    GUIUtil::ShowModalDialogDeleteOnClose(dialog);
}

// ---- Payments that wait too long ----

void TransactionListPage::IncreaseFee(const uint256& txid)
{
    const QString title = tr("Increase transaction fee");
    const auto show_failure = [=, this](const QString& failure) {
        GUIUtil::ShowNotice(this, QMessageBox::Critical, title,
                            tr("The fee could not be increased.") + '\n' + failure);
    };
    const auto send = [=, this](const FeeIncrease& increase) {
        m_wallet_model->sendFeeIncrease(
            this, increase,
            [=, this](const QString& failure, const QString& notice, const uint256& new_txid) {
                if (!failure.isEmpty()) return show_failure(failure);
                focusTransaction(new_txid);
                if (!notice.isEmpty()) Q_EMIT message(title, notice, MessageBoxStyle::WARNING);
            });
    };
    const auto ask = [=, this](const FeeIncrease& increase) {
        if (!increase.failure.isEmpty()) return show_failure(increase.failure);
        const auto amount = [unit = m_wallet_model->options()->displayUnit()](CAmount value) {
            return QuorvaneUnits::FormatAmountHtmlWithUnit(unit, value);
        };
        const QString question =
            tr("Current fee: %1<br>Increase: %2<br><b>New fee: %3</b>")
                .arg(amount(increase.old_fee), amount(increase.new_fee - increase.old_fee),
                     amount(increase.new_fee)) +
            "<p>" + tr("The payment stays the same. The new transaction takes the place of the old one.") +
            "</p>" + (increase.has_new_change ? "<p>" + WalletModel::changeAdvice() + "</p>" : QString()) +
            "<p>" + GUIUtil::EscapeHtml(WalletView::noteOfWallet(*this)) + "</p>";
        GUIUtil::AskToConfirm(this, title, question, tr("Increase Fee"), [=] { send(increase); });
    };
    AskPassphraseDialog::UnlockThen(m_wallet_model, this, [=, this](WalletModel::UnlockHold hold) {
        const auto held = std::make_shared<std::optional<WalletModel::UnlockHold>>(std::move(hold));
        m_wallet_model->draftFeeIncrease(this, txid, [=](const FeeIncrease& increase) {
            held->reset();
            ask(increase);
        });
    });
}

void TransactionListPage::GiveUp(const uint256& txid)
{
    const QString title = tr("Abandon transaction");
    const auto give_up = [=, this] {
        const auto is_given_up = std::make_shared<bool>(false);
        m_wallet_model->run(
            this, [=](interfaces::Wallet& wallet) { *is_given_up = wallet.abandonTransaction(txid); },
            [=, this](const QString& failure) {
                if (*is_given_up) return;
                GUIUtil::ShowNotice(this, QMessageBox::Critical, title,
                                    (tr("The payment could not be given up.") + '\n' + failure).trimmed());
            });
    };
    GUIUtil::AskToConfirm(this, title,
                          tr("Give up this payment? Its coins become free again. Only do this when it has no "
                             "chance any more: should it have reached others, it may still be paid."),
                          tr("Give Up"), give_up);
}
