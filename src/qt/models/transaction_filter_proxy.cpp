#include "qt/models/transaction_table_model.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

namespace {

using Model = TransactionTableModel;

// By which values the rows of a column are ordered.
int SortRole(int column)
{
    switch (column) {
    case Model::State: return Model::DepthRole;
    case Model::WatchOnly: return Model::WatchOnlyRole;
    case Model::Date: return Model::DateRole;
    case Model::Type: return Model::TypeRole;
    default: return Model::AmountRole;
    }
}

} // namespace

// Whatever the filters change, the rows are chosen anew with invalidate(): invalidateFilter() would tell the
// views of each gap in a long list.
TransactionFilterProxy::TransactionFilterProxy(QObject* parent) : QSortFilterProxyModel(parent)
{
    setDynamicSortFilter(true);
}

void TransactionFilterProxy::setSourceModel(QAbstractItemModel* model)
{
    // Before the proxy itself hears of a change, and sorts again.
    const auto forget_labels = [this] { m_label_keys.clear(); };
    connect(model, &QAbstractItemModel::dataChanged, this,
            [this](const QModelIndex& first, const QModelIndex& last) {
                if (m_label_keys.empty()) return;
                for (int row = first.row(); row <= last.row(); ++row) m_label_keys.at(row).reset();
            });
    connect(model, &QAbstractItemModel::rowsInserted, this, forget_labels);
    connect(model, &QAbstractItemModel::rowsRemoved, this, forget_labels);
    connect(model, &QAbstractItemModel::modelReset, this, forget_labels);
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
    return std::min(QSortFilterProxyModel::rowCount(parent), m_row_limit);
}

bool TransactionFilterProxy::filterAcceptsRow(int source_row, const QModelIndex& source_parent) const
{
    const QModelIndex row = sourceModel()->index(source_row, 0, source_parent);
    const int state = row.data(Model::StatusRole).toInt();
    if (!m_show_inactive && (state == Model::Abandoned || state == Model::Conflicted)) return false;
    if (!(m_types & (1u << row.data(Model::TypeRole).toInt()))) return false;
    if (m_watch_only != WatchOnly::Any &&
        row.data(Model::WatchOnlyRole).toBool() != (m_watch_only == WatchOnly::Yes)) {
        return false;
    }
    const QDateTime date = row.data(Model::DateRole).toDateTime();
    if ((m_from && date < *m_from) || (m_to && date >= *m_to)) return false;
    if (std::abs(row.data(Model::AmountRole).toLongLong()) < m_minimum_amount) return false;
    if (m_search_text.isEmpty()) return true;
    const auto matches = [&](int role) {
        return row.data(role).toString().contains(m_search_text, Qt::CaseInsensitive);
    };
    return matches(Model::LabelRole) || matches(Model::AddressRole) ||
           (m_can_be_txid && matches(Model::TxidRole));
}

const QCollatorSortKey& TransactionFilterProxy::labelKey(const QModelIndex& index) const
{
    if (m_label_keys.empty()) m_label_keys.resize(sourceModel()->rowCount());
    std::optional<QCollatorSortKey>& key = m_label_keys.at(index.row());
    if (!key) key = m_collator.sortKey(index.data().toString());
    return *key;
}

bool TransactionFilterProxy::lessThan(const QModelIndex& left, const QModelIndex& right) const
{
    if (left.column() == Model::Label) return labelKey(left) < labelKey(right);
    const int role = SortRole(left.column());
    const QVariant first = left.data(role);
    const QVariant second = right.data(role);
    if (role != Model::DateRole) return first.toLongLong() < second.toLongLong();
    const QDateTime first_date = first.toDateTime();
    const QDateTime second_date = second.toDateTime();
    if (first_date != second_date) return first_date < second_date;
    // Of one second: what lies deeper came earlier.
    return left.data(Model::DepthRole).toInt() > right.data(Model::DepthRole).toInt();
}
