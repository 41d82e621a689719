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
    case Model::Amount: return Model::AmountRole;
    default: return Qt::DisplayRole;
    }
}

} // namespace

// Whatever the filters change, the rows are chosen anew with invalidate(): invalidateFilter() would tell the
// views of each gap in a long list.
TransactionFilterProxy::TransactionFilterProxy(QObject* parent) : QSortFilterProxyModel(parent)
{
    setDynamicSortFilter(true);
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

bool TransactionFilterProxy::lessThan(const QModelIndex& left, const QModelIndex& right) const
{
    const int role = SortRole(left.column());
    const QVariant first = left.data(role);
    const QVariant second = right.data(role);
    switch (role) {
    case Model::DateRole: return first.toDateTime() < second.toDateTime();
    case Qt::DisplayRole: return first.toString().localeAwareCompare(second.toString()) < 0;
    default: return first.toLongLong() < second.toLongLong();
    }
}
