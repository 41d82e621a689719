/*
 * Chooses, sorts and limits the rows of the transaction table for a view. The setters store a
 * condition and call invalidate(), after which filterAcceptsRow() tests the source rows again and
 * lessThan() orders them. Sorting by label uses collation keys that are made on first use and kept
 * by source row, so changes in the source must clear them before the next sort.
 */
#include "qt/models/transaction_rows.h"
#include "util/checks.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

using Model = TransactionTableModel;

// Whatever the filters change, the rows are chosen anew with invalidate(): invalidateFilter() would tell the
// views of each gap in a long list.
TransactionFilterProxy::TransactionFilterProxy(QObject* parent) : QSortFilterProxyModel(parent)
{
    // Changes in the source are then filtered and sorted in without a call from outside.
    setDynamicSortFilter(true);
}

void TransactionFilterProxy::setSourceModel(QAbstractItemModel* model)
{
    m_table = qobject_cast<TransactionTableModel*>(model);
    FATAL_CHECK(m_table);
    // Before the proxy itself hears of a change, and sorts again.
    const auto forget_labels = [this] { m_label_keys.clear(); };
    // Qt calls slots in the order of connection, so these connections must stay above the base
    // class's setSourceModel(). Changed rows lose just their own keys.
    connect(m_table, &QAbstractItemModel::dataChanged, this,
            [this](const QModelIndex& first, const QModelIndex& last) {
                if (m_label_keys.empty()) return;
                for (int row = first.row(); row <= last.row(); ++row) m_label_keys.at(row).reset();
            });
    // Added or removed rows shift the row numbers by which the keys are stored, so the whole cache
    // goes.
    connect(m_table, &QAbstractItemModel::rowsInserted, this, forget_labels);
    connect(m_table, &QAbstractItemModel::rowsRemoved, this, forget_labels);
    connect(m_table, &QAbstractItemModel::modelReset, this, forget_labels);
    QSortFilterProxyModel::setSourceModel(model);
}

void TransactionFilterProxy::setDateRange(const std::optional<QDateTime>& from,
                                          const std::optional<QDateTime>& to)
{
    m_from = from;
    m_to = to;
    invalidate();
}

void TransactionFilterProxy::setSearchText(const QString& text)
{
    if (text == m_search_text) return;
    m_search_text = text;
    // A text with a letter beyond f cannot be part of a transaction ID, which spares that search.
    // The unsigned type matters: isxdigit() is undefined for negative values.
    m_can_be_txid = std::ranges::all_of(text.toStdString(),
                                        [](unsigned char letter) { return std::isxdigit(letter) != 0; });
    invalidate();
}

void TransactionFilterProxy::setTypes(quint32 mask)
{
    m_types = mask;
    invalidate();
}

void TransactionFilterProxy::setMinimumAmount(const CAmount& minimum)
{
    if (minimum == m_minimum_amount) return;
    m_minimum_amount = minimum;
    invalidate();
}

void TransactionFilterProxy::setWatchOnly(TransactionFilterProxy::WatchOnly wanted)
{
    m_watch_only = wanted;
    invalidate();
}

void TransactionFilterProxy::setShowInactive(bool show)
{
    m_show_inactive = show;
    invalidate();
}

void TransactionFilterProxy::setRowLimit(int limit)
{
    m_row_limit = limit;
    invalidate();
}

int TransactionFilterProxy::rowCount(const QModelIndex& parent) const
{
    // Cuts the list after sorting: with 500 matches and a limit of 10, the first 10 in the current
    // order are seen.
    return std::min(QSortFilterProxyModel::rowCount(parent), m_row_limit);
}

bool TransactionFilterProxy::filterAcceptsRow(int source_row, const QModelIndex&) const
{
    const TransactionRow& row = m_table->rowAt(source_row);
    if (!m_show_inactive && (row.state == Model::Abandoned || row.state == Model::Conflicted)) return false;
    // Each type has one bit: type 3 passes if the mask contains 8.
    if (!(m_types & (1u << row.type))) return false;
    if (m_watch_only != WatchOnly::Any && row.watch_only != (m_watch_only == WatchOnly::Yes)) return false;
    // The start belongs to the range, the end does not, so adjoining ranges share no row.
    if ((m_from && row.date < *m_from) || (m_to && row.date >= *m_to)) return false;
    // Money sent is negative, so the size is compared: -5 passes a minimum of 5.
    if (std::abs(row.amount) < m_minimum_amount) return false;
    if (m_search_text.isEmpty()) return true;
    // The text search comes last, as it fetches and compares strings where the tests above compare
    // plain values.
    const auto matches = [&](int role) {
        return m_table->index(source_row, 0)
            .data(role)
            .toString()
            .contains(m_search_text, Qt::CaseInsensitive);
    };
    return matches(Model::LabelRole) || matches(Model::AddressRole) ||
           (m_can_be_txid && matches(Model::TxidRole));
}

// Takes an index of the source, not of the proxy. The reference holds until the cache is next
// cleared.
const QCollatorSortKey& TransactionFilterProxy::labelKey(const QModelIndex& index) const
{
    if (m_label_keys.empty()) m_label_keys.resize(m_table->rowCount());
    std::optional<QCollatorSortKey>& key = m_label_keys.at(index.row());
    if (!key) key = m_collator.sortKey(index.data().toString());
    return *key;
}

bool TransactionFilterProxy::lessThan(const QModelIndex& left, const QModelIndex& right) const
{
    // Labels follow the rules of the collator. The other columns are compared by the values in
    // their rows.
    if (left.column() == Model::Label) return labelKey(left) < labelKey(right);
    return IsLess(m_table->rowAt(left.row()), m_table->rowAt(right.row()), left.column());
}
