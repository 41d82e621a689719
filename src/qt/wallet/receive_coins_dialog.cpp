/*
 * Runs the page where a user asks for a payment: it turns the form fields into a new receiving
 * address, stores the request and keeps a sortable list of earlier ones. Creation passes through
 * callbacks, from unlocking the wallet to getting an address, storing the request and opening its
 * window. The list goes through a sorting proxy, so rows are mapped between proxy and source
 * before an entry is read or selected. The page stays disabled until setModel gives it a wallet,
 * on which the other steps rely.
 */
#include "qt/wallet/receive_coins_dialog.h"

#include "qt/forms/ui_receive_coins_dialog.h"
#include "qt/models/address_table_model.h"
#include "qt/models/options_model.h"
#include "qt/models/payment_request_table_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/payment_uri.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/list_views.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/receive_request_dialog.h"

#include <QMenu>
#include <QShortcut>
#include <QSortFilterProxyModel>

#include <optional>
#include <utility>
#include <vector>

namespace {

constexpr auto REQUEST_HEADER_KEY = "RequestListHeader";
// Caps the windows one click can open: with 25 rows selected, the first 10 are shown.
constexpr int MAX_SHOWN_REQUESTS = 10;

class RequestSorter : public QSortFilterProxyModel
{
public:
    using QSortFilterProxyModel::QSortFilterProxyModel;

protected:
    // Only the Requested column gets special treatment; other columns, and pairs where both or
    // neither have an amount, use the base comparison.
    bool lessThan(const QModelIndex& left, const QModelIndex& right) const override
    {
        if (left.column() == PaymentRequestTableModel::Requested) {
            // A request without an amount comes last in both orders.
            const auto has_amount = [this](const QModelIndex& index) {
                // Reads the sort role, so SetUpList must set ValueRole for this to see a number. A
                // value that does not convert counts as 0, thus as no amount.
                return index.data(sortRole()).toLongLong() != 0;
            };
            if (has_amount(left) != has_amount(right)) {
                // The proxy swaps the arguments for a descending sort, so the answer must flip
                // with the order. With amounts 5 and 0, 5 counts as less when ascending and as
                // greater when descending, which puts it first both times.
                return has_amount(left) == (sortOrder() == Qt::AscendingOrder);
            }
        }
        return QSortFilterProxyModel::lessThan(left, right);
    }
};

// Goes through the button's click(), which does nothing while the button is disabled, so a key
// cannot act without a selection.
void AddViewShortcut(QWidget* view, int key, QAbstractButton* button)
{
    auto* shortcut = new QShortcut(key, view);
    // Restricts the key to the moments when the view itself has focus. With a wider context,
    // Return or Delete typed in a form field could reach the list.
    shortcut->setContext(Qt::WidgetShortcut);
    QObject::connect(shortcut, &QShortcut::activated, button, &QAbstractButton::click);
}

} // namespace

ReceiveCoinsDialog::ReceiveCoinsDialog(const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_ReceiveCoinsDialog>()},
      m_platform_style{platform_style}, m_proxy{new RequestSorter(this)}
{
    m_form->setupUi(this);
    setWindowTitle(tr("Receive")); // of its notices
    for (QAbstractButton* button : {m_form->receiveButton, m_form->clearButton, m_form->showRequestButton,
                                    m_form->removeRequestButton}) {
        m_platform_style->KeepTinted(button);
    }
    // The item data holds the address form that on_receiveButton_clicked casts back to the enum.
    // The tooltips go by position, and clear() returns to position 0, so the order of the items
    // matters.
    QComboBox* type = m_form->addressType;
    type->addItem(tr("P2QR address"), AddressTableModel::P2QR);
    type->setItemData(0, tr("The usual kind, safe against quantum computers."), Qt::ToolTipRole);
    type->addItem(tr("P2SH address, for services that do not know P2QR"), AddressTableModel::WrappedP2QR);
    type->setItemData(1, tr("Older services and mining pools can pay it."), Qt::ToolTipRole);
    GUIUtil::LeaveWheelToPage(type);
    m_form->reqAmount->setAllowEmpty(true);
    connect(m_form->clearButton, &QAbstractButton::clicked, this, &ReceiveCoinsDialog::clear);
    setEnabled(false);
}

// Defined here because deleting the form needs the complete Ui_ReceiveCoinsDialog type.
ReceiveCoinsDialog::~ReceiveCoinsDialog() = default;

void ReceiveCoinsDialog::setModel(WalletModel* wallet_model)
{
    // A null model leaves the page disabled and skips the rest of the setup.
    m_wallet_model = wallet_model;
    setEnabled(wallet_model);
    if (!wallet_model) return;
    const OptionsModel* options = wallet_model->options();
    // Sets the present unit first, since the signal connected next reports only later changes.
    m_form->reqAmount->setDisplayUnit(options->displayUnit());
    connect(options, &OptionsModel::displayUnitChanged, m_form->reqAmount,
            &QuorvaneAmountField::setDisplayUnit);
    if (wallet_model->wallet().privateKeysDisabled()) {
        m_form->receiveButton->setEnabled(false);
        m_form->receiveButton->setToolTip(tr("This wallet cannot make addresses of its own."));
    }
    SetUpList();
}

// Needs m_wallet_model to be set. The source model comes before the header work, because the
// header has no sections to size without columns.
void ReceiveCoinsDialog::SetUpList()
{
    QTableView* view = m_form->recentRequestsView;
    // Sorts by the underlying value instead of the displayed text; RequestSorter reads the same
    // role.
    m_proxy->setSortRole(PaymentRequestTableModel::ValueRole);
    m_proxy->setSortLocaleAware(true);
    m_proxy->setSourceModel(m_wallet_model->requestTable());
    view->setModel(m_proxy);
    QHeaderView* header = view->horizontalHeader();
    // The starting width is applied only when SetUpTable returns false. It is measured from a
    // sample text, so it follows the font.
    if (!SetUpTable(view, REQUEST_HEADER_KEY, PaymentRequestTableModel::Date)) {
        header->resizeSection(PaymentRequestTableModel::Requested,
                              view->fontMetrics().horizontalAdvance("Requested (100.00000000)"));
    }
    FitDateColumn(view, PaymentRequestTableModel::Date);
    header->setSectionResizeMode(PaymentRequestTableModel::Label, QHeaderView::Stretch);
    header->setSectionResizeMode(PaymentRequestTableModel::Message, QHeaderView::Stretch);

    // Has to come after view->setModel(), which gives the view a new selection model; a connection
    // to an earlier one would miss the changes.
    connect(view->selectionModel(), &QItemSelectionModel::selectionChanged, this, [this, view] {
        const bool selected = view->selectionModel()->hasSelection();
        m_form->showRequestButton->setEnabled(selected);
        m_form->removeRequestButton->setEnabled(selected);
    });
    connect(view, &QWidget::customContextMenuRequested, this, &ReceiveCoinsDialog::ShowMenu);
    AddViewShortcut(view, Qt::Key_Return, m_form->showRequestButton);
    // Qt reports the keypad key as Key_Enter and the main one as Key_Return, so both are bound.
    AddViewShortcut(view, Qt::Key_Enter, m_form->showRequestButton);
    AddViewShortcut(view, Qt::Key_Delete, m_form->removeRequestButton);
}

// ---- A new request ----

void ReceiveCoinsDialog::clear()
{
    m_form->reqLabel->clear();
    m_form->reqAmount->clear();
    m_form->reqMessage->clear();
    m_form->addressType->setCurrentIndex(0);
}

// Disabling the button while an address is being made keeps a second click from starting another.
void ReceiveCoinsDialog::SetCreating(bool creating)
{
    m_form->receiveButton->setEnabled(!creating);
    m_form->receiveButton->setText(creating ? tr("Creating…") : tr("&Create new receiving address"));
}

void ReceiveCoinsDialog::on_receiveButton_clicked()
{
    // An invalid amount stops here, before any unlocking starts.
    if (!m_wallet_model || !m_form->reqAmount->validate()) return;
    AskPassphraseDialog::UnlockThen(m_wallet_model, this, [this](WalletModel::UnlockHold hold) {
        SetCreating(true);
        // Shared and optional so that the callback can destroy the hold with reset() as soon as
        // the answer arrives, instead of when the last copy of the callback goes away.
        const auto held = std::make_shared<std::optional<WalletModel::UnlockHold>>(std::move(hold));
        const auto form =
            static_cast<AddressTableModel::AddressForm>(m_form->addressType->currentData().toInt());
        m_wallet_model->addressTable()->newReceivingAddress(
            this, m_form->reqLabel->text().trimmed(), form,
            [=, this, amount = m_form->reqAmount->value(), message = m_form->reqMessage->text().trimmed()](
                SendCoinsRecipient recipient, const QString& failure) {
                // The hold is released and the button restored before the failure check, so both
                // outcomes get them. On failure the fields keep their text, because only Store()
                // clears them.
                held->reset();
                SetCreating(false);
                if (!failure.isEmpty()) {
                    GUIUtil::ShowNotice(this, QMessageBox::Critical, windowTitle(), failure);
                    return;
                }
                recipient.amount = amount;
                recipient.message = message;
                Store(recipient);
            });
    });
}

void ReceiveCoinsDialog::Store(const SendCoinsRecipient& recipient)
{
    clear();
    // The address exists by now, so its window opens even if adding the request fails; a failure
    // only adds a warning and skips the selection.
    m_wallet_model->requestTable()->addRequest(
        recipient, this, [=, this](const PaymentRequestEntry&, const QString& failure) {
            Show(recipient);
            if (!failure.isEmpty()) {
                GUIUtil::ShowNotice(this, QMessageBox::Warning, windowTitle(),
                                    tr("The address works, but the request could not be added to the list."));
                return;
            }
            // The new request is taken from source row 0, but the current sorting may place it
            // elsewhere. If the proxy has it at row 4, row 4 is what must be selected.
            const QModelIndex newest = m_proxy->mapFromSource(m_wallet_model->requestTable()->index(0, 0));
            m_form->recentRequestsView->selectRow(newest.row());
            m_form->recentRequestsView->scrollTo(newest);
        });
}

void ReceiveCoinsDialog::Show(const SendCoinsRecipient& recipient)
{
    auto* dialog = new ReceiveRequestDialog(this);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    // The model goes in before the info, because setInfo needs it to format the amount and hides
    // that row without it.
    dialog->setModel(m_wallet_model);
    dialog->setInfo(recipient);
    dialog->show();
}

// ---- The list ----

QList<PaymentRequestEntry> ReceiveCoinsDialog::SelectedRequests() const
{
    QList<PaymentRequestEntry> requests;
    for (const QModelIndex& row : GUIUtil::SelectedRows(m_form->recentRequestsView, 0)) {
        // View rows are proxy rows, while entryAt expects source rows. Without the mapping, a
        // sorted list would yield the wrong requests.
        requests << m_wallet_model->requestTable()->entryAt(m_proxy->mapToSource(row).row());
    }
    return requests;
}

void ReceiveCoinsDialog::on_showRequestButton_clicked()
{
    for (const PaymentRequestEntry& request : SelectedRequests().mid(0, MAX_SHOWN_REQUESTS)) {
        Show(request.recipient);
    }
}

// The clicked index is ignored; the selection decides what opens.
void ReceiveCoinsDialog::on_recentRequestsView_doubleClicked(const QModelIndex&)
{
    on_showRequestButton_clicked();
}

void ReceiveCoinsDialog::on_removeRequestButton_clicked()
{
    // Collects ids before asking, since row numbers could shift while the question is open. The
    // callback holds its own copy of them.
    std::vector<qint64> ids;
    for (const PaymentRequestEntry& request : SelectedRequests()) ids.push_back(request.id);
    if (ids.empty()) return;
    const auto remove = [=, this] {
        m_wallet_model->requestTable()->removeRequests(ids, this, [this](const QString& failure) {
            if (!failure.isEmpty()) GUIUtil::ShowNotice(this, QMessageBox::Critical, windowTitle(), failure);
        });
    };
    GUIUtil::AskToConfirm(this, tr("Remove"),
                          tr("Remove %n request(s) from the list? The addresses keep working, and payments "
                             "to them still arrive.",
                             nullptr, static_cast<int>(ids.size())),
                          tr("Remove"), remove);
}

void ReceiveCoinsDialog::ShowMenu(const QPoint& point)
{
    // Works on the row under the pointer, not on the selection. Empty space gives an invalid
    // index, which stays invalid through the mapping, and no menu appears.
    const QModelIndex row = m_proxy->mapToSource(m_form->recentRequestsView->indexAt(point));
    if (!row.isValid()) return;
    const SendCoinsRecipient recipient = m_wallet_model->requestTable()->entryAt(row.row()).recipient;
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const QuorvaneUnit unit = m_wallet_model->options()->displayUnit();
    // An amount of 0 means none was asked for and becomes an empty string. Otherwise the number is
    // written without digit grouping.
    const QString amount = recipient.amount
                               ? QuorvaneUnits::FormatAmount(unit, recipient.amount,
                                                             /*plus=*/false, QuorvaneUnits::GroupNever)
                               : QString();
    using GUIUtil::AddCopyAction;
    AddCopyAction(menu, tr("Copy &URI"), GUIUtil::FormatPaymentURI(recipient));
    AddCopyAction(menu, tr("&Copy address"), recipient.address);
    AddCopyAction(menu, tr("Copy &label"), recipient.label);
    AddCopyAction(menu, tr("Copy &message"), recipient.message);
    AddCopyAction(menu, tr("Copy &amount"), amount);
    // The point is in viewport coordinates, which leave out the header, so it is mapped from the
    // viewport and not from the view.
    GUIUtil::ShowPopupMenu(menu, m_form->recentRequestsView->viewport()->mapToGlobal(point));
}
