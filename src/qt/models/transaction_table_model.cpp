/*
 * Holds the wallet's history as table rows for Qt views and keeps them current. load() reads
 * everything through the wallet model's worker; after that, transactionChanged() collects ids, a
 * short timer fires readNews(), and applyNews() merges what was read. New tips take a cheaper path
 * through updateDepths(), which recounts in place and queues a new reading only for rows whose
 * time lock may have turned. Work on the worker fills shared results, and only the callbacks put
 * them into the table. The reading flag keeps load() and readNews() from overlapping.
 */
#include "qt/models/transaction_table_model.h"

#include "qt/models/address_table_model.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/transaction_description.h"
#include "qt/models/transaction_rows.h"
#include "qt/models/wallet_model.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/support/units.h"
#include "qt/support/window_helpers.h"

#include <QTimer>

#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

// Counts State, WatchOnly, Date, Type, Label and Amount. The dataChanged signals for whole rows
// end at COLUMN_COUNT - 1, so a new column has to be counted here to be redrawn.
constexpr int COLUMN_COUNT = 6;

// Empty when the wallet gives no transaction for this id; applyNews() then takes its rows off the
// list.
std::vector<TransactionRow> ReadRows(interfaces::Wallet& wallet, const uint256& txid)
{
    interfaces::WalletTxStatus status;
    std::vector<std::pair<std::string, std::string>> order_form;
    bool in_mempool = false;
    int height = 0;
    const interfaces::WalletTxRecord record =
        wallet.getWalletTxDetails(txid, status, order_form, in_mempool, height);
    return record.tx ? MakeTransactionRows(record, status) : std::vector<TransactionRow>{};
}

std::vector<TransactionRow> ReadHistory(interfaces::Wallet& wallet)
{
    std::vector<TransactionRow> rows;
    for (const interfaces::WalletTxRecord& record : wallet.getWalletTxs()) {
        interfaces::WalletTxStatus status;
        int height = 0;
        int64_t block_time = 0;
        const uint256& txid = record.tx->GetHash();
        // When the status cannot be had this way, the fuller query for the single transaction
        // steps in, so that it is not missing from the history.
        auto made = wallet.tryGetTxStatus(txid, status, height, block_time)
                        ? MakeTransactionRows(record, status)
                        : ReadRows(wallet, txid);
        std::ranges::move(made, std::back_inserter(rows));
    }
    // So that those who show it have less to sort.
    std::ranges::stable_sort(rows, [](const TransactionRow& first, const TransactionRow& second) {
        // Rows of one transaction tie on date and depth, and the stable sort leaves them in the
        // order in which they were made. applyNews() relies on that when it pairs old rows with
        // new ones.
        return IsLess(first, second, TransactionTableModel::Date);
    });
    return rows;
}

// Depends on the order of the RowState values: a new state has to be placed on the right side of
// Confirming.
bool CountsAsMoney(const TransactionRow& row) { return row.state >= TransactionTableModel::Confirming; }

QString TypeText(TransactionTableModel::RowType type)
{
    switch (type) {
    case TransactionTableModel::Received: return TransactionTableModel::tr("Received");
    case TransactionTableModel::Sent: return TransactionTableModel::tr("Sent");
    case TransactionTableModel::ToSelf: return TransactionTableModel::tr("To yourself");
    case TransactionTableModel::Mined: return TransactionTableModel::tr("Mined");
    case TransactionTableModel::Other: return TransactionTableModel::tr("Mixed");
    }
    return {};
}

QString StatePicture(const TransactionRow& row)
{
    switch (row.state) {
    case TransactionTableModel::Abandoned: return ":/icons/transaction_abandoned";
    case TransactionTableModel::Conflicted: return ":/icons/transaction_conflicted";
    case TransactionTableModel::Immature:
        // Immature has two causes. Blocks still to wait mean a mined reward; with none left, it is
        // a closed time lock. A row that is both changes from the first picture to the second as
        // blocks arrive.
        return row.blocks_to_maturity > 0 ? ":/icons/transaction_mined" : ":/icons/lock_closed";
    case TransactionTableModel::Unconfirmed: return ":/icons/transaction_0";
    case TransactionTableModel::Confirming: return ":/icons/transaction_confirming";
    case TransactionTableModel::Confirmed: return ":/icons/synced";
    }
    return {};
}

QString StateText(const TransactionRow& row)
{
    switch (row.state) {
    case TransactionTableModel::Abandoned: return TransactionTableModel::tr("Given up");
    case TransactionTableModel::Conflicted:
        return TransactionTableModel::tr("Replaced by another transaction");
    case TransactionTableModel::Immature:
        // Told apart as in StatePicture(): with no blocks to wait, the cause is a time lock, and
        // the address itself says when that ends.
        if (row.blocks_to_maturity == 0) return WalletModel::lockNote(row.address);
        return TransactionTableModel::tr("Mined; can be spent in %n block(s)", nullptr,
                                         row.blocks_to_maturity);
    case TransactionTableModel::Unconfirmed: return TransactionTableModel::tr("Not in a block yet");
    case TransactionTableModel::Confirming:
        // The 6 is part of the translated text, so it must be kept equal to SAFE_DEPTH by hand.
        return TransactionTableModel::tr("%1 of 6 confirmations").arg(row.depth);
    case TransactionTableModel::Confirmed:
        return TransactionTableModel::tr("%n confirmation(s)", nullptr, row.depth);
    }
    return {};
}

} // namespace

class TransactionTableModel::Rows
{
public:
    // The position in here is the row number that views know, so the length may change only
    // between Qt's begin and end calls.
    std::vector<TransactionRow> rows;
    // Set by the first load() that succeeds; until then readNews() loads the whole history instead
    // of single transactions.
    bool loaded{false};
    // Set while load() or readNews() waits for the worker, so that two answers cannot cross.
    bool reading{false};
    // Whose news are still to be read.
    std::set<uint256> changed;
    QTimer timer;
    QString details; // what prepareDetails() has made last
};

TransactionTableModel::TransactionTableModel(WalletModel* wallet_model, const PlatformStyle* platform_style)
    : QAbstractTableModel(wallet_model), m_wallet_model{wallet_model},
      m_platform_style{platform_style}, m_rows{std::make_unique<Rows>()}
{
    m_rows->timer.setSingleShot(true);
    m_rows->timer.setInterval(200ms);
    connect(&m_rows->timer, &QTimer::timeout, this, &TransactionTableModel::readNews);
    connect(wallet_model, &WalletModel::tipChanged, this, &TransactionTableModel::updateDepths);
    connect(wallet_model->options(), &OptionsModel::displayUnitChanged, this, [this] {
        // The unit stands in the column's title as well as in the amounts, so both have to be
        // drawn again.
        Q_EMIT headerDataChanged(Qt::Horizontal, Amount, Amount);
        signalColumn(Amount);
    });
    AddressTableModel* const addresses = wallet_model->addressTable();
    // One address may belong to many rows here, and its row number in the address table says
    // nothing about theirs. So the whole column is announced.
    connect(addresses, &QAbstractItemModel::dataChanged, this, [this] { signalColumn(Label); });
    connect(addresses, &QAbstractItemModel::rowsInserted, this, [this] { signalColumn(Label); });
    connect(addresses, &QAbstractItemModel::rowsRemoved, this, [this] { signalColumn(Label); });
    connect(addresses, &QAbstractItemModel::modelReset, this, [this] { signalColumn(Label); });
    load();
}

// Has to stand below the definition of Rows, because the unique_ptr needs the complete type to
// delete it.
TransactionTableModel::~TransactionTableModel() = default;

// at() throws for a row that does not exist instead of reading past the end.
const TransactionRow& TransactionTableModel::rowAt(int row) const { return m_rows->rows.at(row); }

bool TransactionTableModel::isLoaded() const { return m_rows->loaded; }

void TransactionTableModel::load()
{
    m_rows->reading = true;
    // Shared by the work and the callback, so it lives until both are done with it.
    const auto history = std::make_shared<std::vector<TransactionRow>>();
    m_wallet_model->run(
        this, [history](interfaces::Wallet& wallet) { *history = ReadHistory(wallet); },
        [this, history](const QString& failure) {
            m_rows->reading = false;
            if (!failure.isEmpty()) {
                qWarning("The wallet's history could not be read: %s", qUtf8Printable(failure));
                // As loaded stays false, the next news tries the whole history again.
                return;
            }
            // A tip may have come during the reading, and updateDepths() reached only the rows
            // that were in the table then.
            countFromNewestBlock(*history);
            beginResetModel();
            m_rows->rows = std::move(*history);
            m_rows->loaded = true;
            endResetModel();
            Q_EMIT loaded();
            // What changed during the reading may or may not be in this history, so it is read
            // once more; rows that turn out equal cause no signal.
            if (!m_rows->changed.empty()) m_rows->timer.start();
        });
}

void TransactionTableModel::transactionChanged(const uint256& txid, wallet::ChangeType)
{
    m_rows->changed.insert(txid);
    // A running timer is left alone: starting it anew would let a steady stream of changes put off
    // the reading for ever.
    if (!m_rows->timer.isActive()) m_rows->timer.start();
}

void TransactionTableModel::readNews()
{
    if (m_rows->reading) return; // whoever reads starts the timer again
    // The collected ids stay in the set; load() starts the timer for them once the history is in.
    if (!m_rows->loaded) return load();
    m_rows->reading = true;
    using News = std::map<uint256, std::vector<TransactionRow>>;
    const auto news = std::make_shared<News>();
    m_wallet_model->run(
        this,
        [news, changed = std::exchange(m_rows->changed, {})](interfaces::Wallet& wallet) {
            // These ids have already left the model's set. One that changes again meanwhile goes
            // into the emptied set and gets another reading.
            for (const uint256& txid : changed) (*news)[txid] = ReadRows(wallet, txid);
        },
        [this, news](const QString&) {
            m_rows->reading = false;
            applyNews(*news);
            if (!m_rows->changed.empty()) m_rows->timer.start();
        });
}

void TransactionTableModel::countFromNewestBlock(std::vector<TransactionRow>& rows) const
{
    const int tip_height = m_wallet_model->clientModel().blockCount();
    for (TransactionRow& row : rows) UpdateDepth(row, tip_height);
}

// Strangers can make payments of thousands of outputs, and whoever shows the list may sort it again at each
// signal: all rows that change or arrive are told together.
void TransactionTableModel::applyNews(std::map<uint256, std::vector<TransactionRow>>& news)
{
    // The present rows of each changed transaction, in ascending order, found in one pass over the
    // table.
    std::map<uint256, std::vector<int>> known;
    for (int row = 0; row < rowCount(); ++row) {
        const uint256& txid = m_rows->rows[row].txid;
        if (news.contains(txid)) known[txid].push_back(row);
    }
    std::vector<int> changed;
    std::vector<int> outdated;
    std::vector<TransactionRow> added;
    std::vector<TransactionRow> arrived;
    for (auto& [txid, rows] : news) {
        // Gives an empty list for a transaction that the table does not have yet, which later
        // decides between arrived and added.
        const std::vector<int>& positions = known[txid];
        countFromNewestBlock(rows);
        size_t next = 0;
        // Pairs old and new rows by position. With 3 old rows and 2 new ones, the first two are
        // replaced where they differ and the third is outdated. With 2 old and 3 new, the third
        // new one is left over for added.
        for (const int position : positions) {
            if (next == rows.size()) {
                outdated.push_back(position);
            } else if (TransactionRow& row = m_rows->rows[position]; row == rows[next]) {
                ++next;
            } else {
                row = std::move(rows[next++]);
                changed.push_back(position);
            }
        }
        std::move(rows.begin() + next, rows.end(), std::back_inserter(positions.empty() ? arrived : added));
    }
    if (!changed.empty()) {
        // One signal spans from the first to the last changed row, even if rows between them are
        // the same. It has to go out before the removal, which shifts these positions.
        const auto [first, last] = std::ranges::minmax(changed);
        Q_EMIT dataChanged(index(first, 0), index(last, COLUMN_COUNT - 1));
    }
    removeOutdated(std::move(outdated));
    // Further rows of known transactions go in first, so that new transactions form the tail. Of
    // 10 rows, with 1 outdated, 1 added and 2 arrived, this is 9 + 1 = 10, and rows 10 and 11 are
    // announced as arrived.
    const int first_arrived = rowCount() + static_cast<int>(added.size());
    std::ranges::move(arrived, std::back_inserter(added));
    append(std::move(added));
    for (int row = first_arrived; row < rowCount(); ++row) Q_EMIT transactionArrived(index(row, 0));
}

void TransactionTableModel::append(std::vector<TransactionRow> rows)
{
    // Qt wants the number of the last new row, and without rows that would lie before the first.
    if (rows.empty()) return;
    beginInsertRows({}, rowCount(), rowCount() + static_cast<int>(rows.size()) - 1);
    std::ranges::move(rows, std::back_inserter(m_rows->rows));
    endInsertRows();
}

void TransactionTableModel::removeOutdated(std::vector<int> outdated)
{
    // From the bottom up, so that erasing does not shift the positions still to come. Neighbours
    // go together: 7, 4, 3, 2 removes row 7 and then rows 2 to 4 at once.
    std::ranges::sort(outdated, std::ranges::greater{});
    for (auto next = outdated.begin(); next != outdated.end();) {
        const int last = *next;
        int first = last;
        while (++next != outdated.end() && *next == first - 1) --first;
        beginRemoveRows({}, first, last);
        m_rows->rows.erase(m_rows->rows.begin() + first, m_rows->rows.begin() + last + 1);
        endRemoveRows();
    }
}

void TransactionTableModel::updateDepths()
{
    const int tip_height = m_wallet_model->clientModel().blockCount();
    for (const TransactionRow& row : m_rows->rows) {
        // This only notes the id for the timer, so the rows do not change under the loop.
        if (MayHaveTurned(row, tip_height)) transactionChanged(row.txid, wallet::ChangeType::UPDATED);
    }
    int first_changed = -1;
    // Goes one step past the last row, where changed is false, to close a run that reaches the
    // end. If rows 3 to 5 change, their one signal goes out at row 6.
    for (int row = 0; row <= rowCount(); ++row) {
        const bool changed = row < rowCount() && UpdateDepth(m_rows->rows[row], tip_height);
        if (changed && first_changed < 0) first_changed = row;
        if (changed || first_changed < 0) continue;
        Q_EMIT dataChanged(index(first_changed, 0), index(row - 1, COLUMN_COUNT - 1));
        first_changed = -1;
    }
}

void TransactionTableModel::signalColumn(int column)
{
    // An empty table has no valid index to name in the signal.
    if (rowCount() > 0) Q_EMIT dataChanged(index(0, column), index(rowCount() - 1, column));
}

void TransactionTableModel::prepareDetails(const QModelIndex& index, QObject* receiver,
                                           std::function<void()> ready)
{
    // Without a row there is nothing to wait for, and ready() is not called.
    if (!index.isValid()) return;
    const TransactionRow& row = m_rows->rows.at(index.row());
    const QuorvaneUnit unit = m_wallet_model->options()->displayUnit();
    const auto text = std::make_shared<QString>();
    // The work takes copies of the row's fields, since the row may move or vanish before the
    // worker gets to it.
    m_wallet_model->run(
        receiver,
        [=, txid = row.txid, output = row.output_index,
         watch_only = row.watch_only](interfaces::Wallet& wallet) {
            *text = DescribeTransaction(wallet, txid, output, unit, watch_only);
        },
        [this, text, ready = std::move(ready)](const QString&) {
            // Only the last text is kept, and DetailsRole returns it for whatever valid index is
            // asked. So it should be fetched in ready(), before another request replaces it.
            m_rows->details = *text;
            ready();
        });
}

int TransactionTableModel::rowCount(const QModelIndex& parent) const
{
    // Rows of a table have no children, so a valid parent has none to count.
    return parent.isValid() ? 0 : static_cast<int>(m_rows->rows.size());
}

int TransactionTableModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : COLUMN_COUNT;
}

QString TransactionTableModel::textAt(int row_index, int column) const
{
    const TransactionRow& row = m_rows->rows.at(row_index);
    switch (column) {
    case Date: return GUIUtil::DateTimeText(row.date);
    case Type: return TypeText(row.type);
    // The label wins, then the address. Rows with neither, such as mixed ones whose address has
    // been left empty, get a placeholder.
    case Label: {
        const QString label = m_wallet_model->addressTable()->labelFor(row.address);
        if (!label.isEmpty()) return GUIUtil::WithoutControls(label);
        return row.address.isEmpty() ? tr("(no label)") : row.address;
    }
    case Amount: {
        const QString amount =
            QuorvaneUnits::FormatAmount(m_wallet_model->options()->displayUnit(), row.amount, /*plus=*/true);
        // Brackets mark an amount that CountsAsMoney() turns down.
        return CountsAsMoney(row) ? amount : "[" + amount + "]";
    }
    default: return {};
    }
}

QVariant TransactionTableModel::data(const QModelIndex& index, int role) const
{
    if (!index.isValid()) return {};
    const TransactionRow& row = m_rows->rows.at(index.row());
    switch (role) {
    // Columns before Date have no text; their pictures come through DecorationRole.
    case Qt::DisplayRole: return index.column() < Date ? QVariant{} : textAt(index.row(), index.column());
    case Qt::DecorationRole:
        if (index.column() == State) return m_platform_style->TintedIcon(StatePicture(row));
        if (index.column() == WatchOnly && row.watch_only) return m_platform_style->TintedIcon(":/icons/eye");
        return {};
    case Qt::ToolTipRole:
        if (index.column() == State) return StateText(row);
        // Qt would take a label with markup for markup, and open the files that it names.
        return "<qt>" + GUIUtil::EscapeHtml(textAt(index.row(), index.column())) + "</qt>";
    case Qt::TextAlignmentRole:
        return QVariant{(index.column() == Amount ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter};
    case Qt::ForegroundRole:
        return index.column() == Amount && row.amount < 0 ? QVariant{GUIUtil::ALARM_COLOR} : QVariant{};
    case TypeRole: return row.type;
    case DateRole: return row.date;
    case WatchOnlyRole: return row.watch_only;
    case AddressRole: return row.address;
    case LabelRole: return m_wallet_model->addressTable()->labelFor(row.address);
    // The bare number, independent of the unit and the brackets in the text.
    case AmountRole: return qlonglong{row.amount};
    case TxidRole: return QString::fromStdString(row.txid.ToString());
    case StatusRole: return row.state;
    case ConfirmedRole: return CountsAsMoney(row);
    case DetailsRole: return m_rows->details;
    case DepthRole: return row.depth;
    default: return {};
    }
}

QVariant TransactionTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole) return {};
    // State and WatchOnly go without a title.
    switch (section) {
    case Date: return tr("Date");
    case Type: return tr("Type");
    case Label: return tr("Label");
    case Amount: return QuorvaneUnits::AmountColumnTitle(m_wallet_model->options()->displayUnit());
    default: return {};
    }
}
