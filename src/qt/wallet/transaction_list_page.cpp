/*
 * Shows the wallet's payments in a table that can be filtered, searched, opened row by row and
 * exported. The wallet's transaction table feeds m_proxy, which holds the filters, and the view
 * and the export both read from the proxy. The filter widgets act through ApplyDates, ApplyTexts
 * and two small handlers, each of which ends by refreshing the hint over an empty list. Row
 * numbers in SelectRows belong to the unfiltered table, while those from the view belong to the
 * proxy, so they are mapped at each crossing. The page stays disabled until setModel supplies a
 * wallet.
 */
#include "qt/wallet/transaction_list_page.h"

#include "qt/models/options_model.h"
#include "qt/models/transaction_table_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/support/units.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/list_views.h"
#include "qt/wallet/transaction_description_dialog.h"
#include "util/clock.h"

#include <QComboBox>
#include <QDateEdit>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QIdentityProxyModel>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QShortcut>
#include <QTableView>

#include <chrono>
#include <limits>

using namespace std::chrono_literals;
using Model = TransactionTableModel;

namespace {

constexpr auto TRANSACTION_HEADER_KEY = "TransactionListHeader";

// The order has to match the entries that MakeFilters adds, because ApplyDates casts the chosen
// position to this type. All stays first, since ResetFilters selects position 0.
enum class Dates { All, Today, ThisWeek, ThisMonth, LastMonth, ThisYear, Range };

// Both days belong to it; without one there is no limit.
struct Days {
    QDate first;
    QDate last;
};

// The current day in local time, read from the clock that tests can set.
QDate Today() { return QDateTime::fromSecsSinceEpoch(GetMockableTimeSeconds()).date(); }

// Periods that reach up to now have no last day. All has no limits, and Range also ends in the
// default because ApplyDates reads its two days from the edit fields.
Days DaysOf(Dates dates, const QDate& today)
{
    const QDate month{today.year(), today.month(), 1};
    switch (dates) {
    case Dates::Today: return {today, {}};
    case Dates::ThisWeek: {
        // Qt counts days from Monday = 1 to Sunday = 7. On a Wednesday with weeks starting on
        // Sunday this gives (3 - 7 + 7) % 7 = 3 days back. Without the added 7 the result would be
        // -4 and the week would start in the future.
        const int days_into_week = (today.dayOfWeek() - QLocale::system().firstDayOfWeek() + 7) % 7;
        return {today.addDays(-days_into_week), {}};
    }
    case Dates::ThisMonth: return {month, {}};
    // On any day of March 2024, month is 1 March, so this gives 1 to 29 February. In January it
    // reaches back into December of the year before.
    case Dates::LastMonth: return {month.addMonths(-1), month.addDays(-1)};
    case Dates::ThisYear: return {QDate{today.year(), 1, 1}, {}};
    default: return {};
    }
}

// The list with amounts as plain numbers in the display unit, which other programs can read.
class ExportedList : public QIdentityProxyModel
{
public:
    explicit ExportedList(QuorvaneUnit unit) : m_unit{unit} {}

    QVariant data(const QModelIndex& index, int role) const override
    {
        const QVariant value = QIdentityProxyModel::data(index, role);
        // Only the amount role is rewritten. Other roles pass through, so dates, labels and ids
        // are exported as the list gives them.
        if (role != Model::AmountRole) return value;
        return QuorvaneUnits::FormatAmount(m_unit, value.toLongLong(), /*plus=*/false,
                                           QuorvaneUnits::GroupNever);
    }

private:
    // Fixed for the life of the list, so all amounts in one export are in the same unit.
    const QuorvaneUnit m_unit;
};

} // namespace

TransactionListPage::TransactionListPage(const PlatformStyle* platform_style, QWidget* parent)
    : QWidget(parent), m_platform_style{platform_style}, m_proxy{new TransactionFilterProxy(this)},
      m_view{new QTableView(this)}, m_hint{AddHint(m_view)}, m_export_button{
                                                                 new QPushButton(tr("Export"), this)}
{
    m_export_button->setIcon(QIcon{":/icons/export"});
    m_export_button->setToolTip(tr("Save the payments that are shown to a file"));
    m_platform_style->KeepTinted(m_export_button);
    connect(m_export_button, &QAbstractButton::clicked, this, &TransactionListPage::Export);

    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(m_export_button);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(MakeFilters());
    layout->addWidget(MakeDateRange());
    layout->addWidget(m_view);
    layout->addLayout(buttons);

    // Connected only now, when the choosers are filled: the first item added to an empty combo box
    // changes its index and would already run a handler.
    ConnectFilters();
    // A disabled page takes no clicks or keys, which keeps users away from Export and OpenDetails
    // while there is no wallet model for them to use.
    setEnabled(false);
}

// Call this with a wallet only once per page, since each such call adds its connections anew.
void TransactionListPage::setModel(WalletModel* wallet_model)
{
    m_wallet_model = wallet_model;
    setEnabled(wallet_model);
    if (!wallet_model) return;
    // The proxy needs its source before SetUpTableView runs, because the header has no columns to
    // size or hide until then.
    m_proxy->setSourceModel(wallet_model->transactionTable());
    SetUpTableView();
    // The minimum is typed in the display unit, so the same digits mean another amount after a
    // change of unit and have to be parsed again.
    connect(wallet_model->options(), &OptionsModel::displayUnitChanged, this,
            &TransactionListPage::ApplyTexts);
    connect(wallet_model, &WalletModel::watchOnlyChanged, this, &TransactionListPage::ShowWatchOnly);
    connect(wallet_model, &WalletModel::balanceChanged, this,
            [this](const interfaces::BalanceSummary& balances) { ShowWatchOnly(balances.has_watch_only); });
    ShowWatchOnly(wallet_model->balances().has_watch_only);
    // People leave the program open for days.
    connect(wallet_model, &WalletModel::tipChanged, this, [this] {
        // A filter such as "Today" is turned into fixed times when it is applied. If it was chosen
        // on Monday, it would still start at Monday's midnight on Tuesday unless it was applied
        // again.
        if (m_filtered_on != Today()) ApplyDates();
    });
}

// ---- Filters ----

QHBoxLayout* TransactionListPage::MakeFilters()
{
    const auto make_chooser = [this](const QString& tool_tip) {
        auto* chooser = new QComboBox(this);
        chooser->setToolTip(tool_tip);
        return chooser;
    };
    using WatchOnly = TransactionFilterProxy::WatchOnly;
    // The first entry of each chooser is the one that filters nothing out, because ResetFilters
    // goes back to position 0.
    m_watch_only = make_chooser(tr("Coins that this wallet only watches"));
    m_watch_only->addItem(tr("All"), static_cast<int>(WatchOnly::Any));
    m_watch_only->addItem(tr("Watch-only"), static_cast<int>(WatchOnly::Yes));
    m_watch_only->addItem(tr("Spendable"), static_cast<int>(WatchOnly::No));

    m_date = make_chooser(tr("Date"));
    // The names stand in the order of Dates. A new period has to be added at the same position in
    // both.
    for (const QString& name : {tr("All"), tr("Today"), tr("This week"), tr("This month"), tr("Last month"),
                                tr("This year"), tr("Range…")}) {
        m_date->addItem(name, m_date->count());
    }

    m_type = make_chooser(tr("Type"));
    // All 32 bits are set, so this mask includes every type that the entries below can name.
    m_type->addItem(tr("All"), std::numeric_limits<quint32>::max());
    for (const auto& [name, type] : {std::pair{tr("Received"), Model::Received},
                                     {tr("Sent"), Model::Sent},
                                     {tr("To yourself"), Model::ToSelf},
                                     {tr("Mined"), Model::Mined},
                                     {tr("Other"), Model::Other}}) {
        // Each type is one bit of the mask: a type numbered 3 gives 1 << 3 = 8. The numbers
        // therefore have to stay below 32.
        m_type->addItem(name, 1u << type);
    }

    m_search = new QLineEdit(this);
    m_search->setPlaceholderText(tr("Enter address, label or transaction id to search"));
    m_search->setClearButtonEnabled(true);
    m_minimum = new QLineEdit(this);
    m_minimum->setPlaceholderText(tr("Min amount"));
    m_minimum->setFixedWidth(120);

    auto* filters = new QHBoxLayout;
    filters->addWidget(m_watch_only);
    filters->addWidget(m_date);
    filters->addWidget(m_type);
    filters->addWidget(m_search, 1);
    filters->addWidget(m_minimum);
    return filters;
}

QWidget* TransactionListPage::MakeDateRange()
{
    m_date_range = new QWidget(this);
    auto* layout = new QHBoxLayout(m_date_range);
    layout->setContentsMargins(0, 0, 0, 0);
    const QDate today = Today();
    const auto add = [&](const QString& name, const QDate& day) {
        // The day is given on construction, before the connection is made. ApplyDates reads both
        // m_from and m_to and must not run before both are set.
        auto* edit = new QDateEdit(day, m_date_range);
        edit->setCalendarPopup(true);
        edit->setMinimumWidth(110);
        connect(edit, &QDateEdit::dateChanged, this, &TransactionListPage::ApplyDates);
        layout->addWidget(new QLabel(name, m_date_range));
        layout->addWidget(edit);
        return edit;
    };
    // Both ends count, so on the 15th the range starts out as the 8th to the 15th, eight days.
    m_from = add(tr("from"), today.addDays(-7));
    m_to = add(tr("to"), today);
    layout->addStretch();
    m_date_range->hide();
    return m_date_range;
}

void TransactionListPage::ConnectFilters()
{
    const auto chosen = qOverload<int>(&QComboBox::currentIndexChanged);
    connect(m_watch_only, chosen, this, [this] {
        m_proxy->setWatchOnly(
            static_cast<TransactionFilterProxy::WatchOnly>(m_watch_only->currentData().toInt()));
        ShowHint();
    });
    connect(m_type, chosen, this, [this] {
        m_proxy->setTypes(m_type->currentData().toUInt());
        ShowHint();
    });
    connect(m_date, chosen, this, &TransactionListPage::ApplyDates);
    // Every change of text starts the timer afresh, so the list is filtered once, 300 ms after the
    // last keystroke, and not for each letter. Both text fields share the timer because ApplyTexts
    // applies both.
    m_typing_timer.setSingleShot(true);
    m_typing_timer.setInterval(300ms);
    connect(&m_typing_timer, &QTimer::timeout, this, &TransactionListPage::ApplyTexts);
    for (const QLineEdit* edit : {m_search, m_minimum}) {
        connect(edit, &QLineEdit::textChanged, &m_typing_timer, qOverload<>(&QTimer::start));
    }
}

void TransactionListPage::ApplyDates()
{
    // Remembered so that the tipChanged handler can tell when the day has changed.
    m_filtered_on = Today();
    const auto dates = static_cast<Dates>(m_date->currentIndex());
    m_date_range->setVisible(dates == Dates::Range);
    const Days days =
        dates == Dates::Range ? Days{m_from->date(), m_to->date()} : DaysOf(dates, m_filtered_on);
    std::optional<QDateTime> from;
    std::optional<QDateTime> to;
    // An invalid date stands for a missing limit and leaves the optional empty.
    if (days.first.isValid()) from = GUIUtil::DayStart(days.first);
    // The upper limit is the start of the following day, so that the whole last day lies before
    // it: for 29 February it is the start of 1 March. Adding a calendar day and not 24 hours keeps
    // this right when the clocks change.
    if (days.last.isValid()) to = GUIUtil::DayStart(days.last.addDays(1));
    m_proxy->setDateRange(from, to);
    ShowHint();
}

void TransactionListPage::ApplyTexts()
{
    // This also runs directly, from ResetFilters and on a change of unit. Stopping the timer
    // spares a second run for the same text.
    m_typing_timer.stop();
    CAmount minimum = 0;
    const QString typed = m_minimum->text().replace(',', '.'); // as amounts are typed elsewhere
    const bool is_amount = m_wallet_model && QuorvaneUnits::ParseAmount(
                                                 m_wallet_model->options()->displayUnit(), typed, &minimum);
    // Text that is no amount means no minimum, whatever the parser may have left in the variable.
    m_proxy->setMinimumAmount(is_amount ? minimum : 0);
    m_proxy->setSearchText(m_search->text().trimmed());
    ShowHint();
}

void TransactionListPage::ResetFilters()
{
    for (QComboBox* chooser : {m_watch_only, m_date, m_type}) chooser->setCurrentIndex(0);
    m_search->clear();
    m_minimum->clear();
    // Clearing the fields only starts the timer. SelectRows needs the hidden rows back as soon as
    // this returns, so the empty texts are applied at once.
    ApplyTexts();
}

void TransactionListPage::ShowWatchOnly(bool has_watch_only)
{
    // The chooser goes back to "All" before it is hidden. Otherwise a filter that the user can no
    // longer see would go on hiding payments.
    if (!has_watch_only) m_watch_only->setCurrentIndex(0);
    m_watch_only->setVisible(has_watch_only);
    m_view->setColumnHidden(Model::WatchOnly, !has_watch_only);
}

// ---- Table ----

void TransactionListPage::SetUpTableView()
{
    m_view->setModel(m_proxy);
    const bool has_widths = SetUpTable(m_view, TRANSACTION_HEADER_KEY, Model::Date);
    QHeaderView* header = m_view->horizontalHeader();
    header->setMinimumSectionSize(26);
    // These two columns have a fixed width, and Label takes up the space that the others leave.
    for (const int column : {Model::State, Model::WatchOnly}) {
        header->setSectionResizeMode(column, QHeaderView::Fixed);
        header->resizeSection(column, 30);
    }
    header->setSectionResizeMode(Model::Label, QHeaderView::Stretch);
    FitDateColumn(m_view, Model::Date);
    // Default widths are set only if SetUpTable reports none, so they do not override existing
    // ones. They are measured on sample texts in the view's font and so grow with it.
    if (!has_widths) {
        const QFontMetrics metrics = m_view->fontMetrics();
        header->resizeSection(Model::Type, metrics.horizontalAdvance(tr("To yourself")) + 24);
        header->resizeSection(Model::Amount, metrics.horizontalAdvance("[+21 000 000.00000000]") + 16);
    }
    m_view->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(m_view, &QWidget::customContextMenuRequested, this, &TransactionListPage::ShowMenu);
    connect(m_view, &QAbstractItemView::doubleClicked, this, &TransactionListPage::OpenDetails);
    // Qt tells the main Enter key from the one on the number pad. The shortcuts work only while
    // the table itself has the focus, so Enter in the search field opens nothing.
    for (const int key : {Qt::Key_Return, Qt::Key_Enter}) {
        auto* shortcut = new QShortcut(key, m_view);
        shortcut->setContext(Qt::WidgetShortcut);
        connect(shortcut, &QShortcut::activated, this, [this] { OpenDetails(m_view->currentIndex()); });
    }

    const Model* table = m_wallet_model->transactionTable();
    // Nobody shall take the first payments for all of them.
    m_export_button->setEnabled(table->isLoaded());
    connect(table, &Model::loaded, m_export_button, [this] { m_export_button->setEnabled(true); });
    connect(table, &Model::loaded, this, [this] {
        if (!m_awaited_txid.isEmpty()) {
            SelectRows(0, m_wallet_model->transactionTable()->rowCount() - 1, m_awaited_txid);
        }
    });
    // The rows reported here are those of the unfiltered table, as SelectRows expects. The proxy
    // was connected to the table earlier, in setModel, and slots run in the order of connection,
    // so it already knows the new rows when SelectRows maps them.
    connect(table, &QAbstractItemModel::rowsInserted, this, [this](const QModelIndex&, int first, int last) {
        if (!m_awaited_txid.isEmpty()) SelectRows(first, last, m_awaited_txid);
    });
    for (const auto signal : {&QAbstractItemModel::rowsInserted, &QAbstractItemModel::rowsRemoved}) {
        connect(m_proxy, signal, this, &TransactionListPage::ShowHint);
    }
    connect(m_proxy, &QAbstractItemModel::modelReset, this, &TransactionListPage::ShowHint);
    ShowHint();
}

void TransactionListPage::ShowHint()
{
    if (!m_wallet_model) return;
    const Model* table = m_wallet_model->transactionTable();
    m_hint->setVisible(m_proxy->rowCount() == 0);
    if (!table->isLoaded()) {
        m_hint->setText(tr("Loading your payments…"));
    } else {
        // The count comes from the unfiltered table: if it has rows while the list is empty, the
        // filters are hiding them.
        m_hint->setText(table->rowCount() > 0 ? tr("Nothing found.") : tr("No payments yet."));
    }
}

void TransactionListPage::focusTransaction(const QModelIndex& index)
{
    if (!index.isValid()) return;
    // The index has to come from the transaction table, not from the proxy. Just this row is
    // selected, even if its transaction has more.
    SelectRows(index.row(), index.row(), index.data(Model::TxidRole).toString());
}

void TransactionListPage::focusTransaction(const uint256& txid)
{
    if (!m_wallet_model) return;
    const QString text = QString::fromStdString(txid.ToString());
    const int rows = m_wallet_model->transactionTable()->rowCount();
    // A payment that is not in the table yet is remembered, and the handlers for inserted rows and
    // for the end of loading look for it again. A new request replaces an older one.
    m_awaited_txid = SelectRows(0, rows - 1, text) ? QString() : text;
}

// Selects the rows from first to last that belong to the transaction and returns whether there
// were any. If not, the selection and the filters stay as they are. An empty table gives last =
// -1, and the loop does not run.
bool TransactionListPage::SelectRows(int first, int last, const QString& txid)
{
    const Model* table = m_wallet_model->transactionTable();
    QModelIndexList rows;
    for (int row = first; row <= last; ++row) {
        const QModelIndex index = table->index(row, 0);
        if (index.data(Model::TxidRole).toString() == txid) rows << index;
    }
    if (rows.isEmpty()) return false;
    // The argument txid may refer to this very member, as it does in the handlers set up in
    // SetUpTableView. From here on it can be empty and must not be used.
    m_awaited_txid.clear();
    const auto is_hidden = [this](const QModelIndex& row) { return !m_proxy->mapFromSource(row).isValid(); };
    // One hidden row is enough to drop all filters, since the whole transaction is to be seen. The
    // rows are table indexes, so they stay usable and are mapped afresh below.
    if (std::any_of(rows.begin(), rows.end(), is_hidden)) ResetFilters();

    QItemSelectionModel* selection = m_view->selectionModel();
    selection->clearSelection();
    for (const QModelIndex& row : rows) {
        selection->select(m_proxy->mapFromSource(row),
                          QItemSelectionModel::Select | QItemSelectionModel::Rows);
    }
    const QModelIndex first_row = m_proxy->mapFromSource(rows.front());
    // NoUpdate moves the current row without touching the selection just made. Enter then opens
    // the first of these rows.
    selection->setCurrentIndex(first_row, QItemSelectionModel::NoUpdate);
    m_view->scrollTo(first_row);
    return true;
}

void TransactionListPage::OpenDetails(const QModelIndex& index)
{
    if (!index.isValid()) return;
    // The index from the view is a proxy index. The details may arrive after rows have moved or
    // gone, so the table row is held by a persistent index, which follows it and turns invalid if
    // it is removed.
    const QPersistentModelIndex row{m_proxy->mapToSource(index)};
    m_wallet_model->transactionTable()->prepareDetails(row, this, [this, row] {
        if (!row.isValid()) return;
        auto* dialog = new TransactionDescDialog(row, this);
        dialog->setAttribute(Qt::WA_DeleteOnClose);
        dialog->show();
    });
}

void TransactionListPage::Export()
{
    const QuorvaneUnit unit = m_wallet_model->options()->displayUnit();
    ExportedList list{unit};
    // The export reads through the proxy, so the file holds just the rows that pass the filters,
    // in the order shown.
    list.setSourceModel(m_proxy);
    // Most values are read from column 0 by their role, whichever column shows them. Type is the
    // exception and takes the text displayed in its own column.
    std::vector<GUIUtil::TableColumn> columns{{tr("Confirmed"), 0, Model::ConfirmedRole, false}};
    if (!m_view->isColumnHidden(Model::WatchOnly)) {
        columns.push_back({tr("Watch-only"), 0, Model::WatchOnlyRole, false});
    }
    columns.push_back({tr("Date"), 0, Model::DateRole, false});
    columns.push_back({tr("Type"), Model::Type, Qt::DisplayRole, false});
    columns.push_back({tr("Label"), 0, Model::LabelRole, /*is_free_text=*/true});
    columns.push_back({tr("Address"), 0, Model::AddressRole, false});
    // The title names the same unit that ExportedList was given, so heading and numbers agree.
    columns.push_back({QuorvaneUnits::AmountColumnTitle(unit), 0, Model::AmountRole, false});
    columns.push_back({tr("ID"), 0, Model::TxidRole, false});
    GUIUtil::SaveTable(this, tr("Export"), &list, columns);
}
