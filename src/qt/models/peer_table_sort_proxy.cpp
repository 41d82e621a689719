/*
 * Sorts the peer table by the peers' statistics, fetched through StatsRole, rather than by the
 * displayed text, with the order that the column names in PeerTableModel.
 */
#include "qt/models/peer_table_sort_proxy.h"

#include "qt/models/peer_table_model.h"

PeerTableSortProxy::PeerTableSortProxy(QObject* parent) : QSortFilterProxyModel(parent) {}

bool PeerTableSortProxy::lessThan(const QModelIndex& left, const QModelIndex& right) const
{
    const auto peer_of = [](const QModelIndex& index) -> const CNodeStats& {
        return index.data(PeerTableModel::StatsRole).value<const interfaces::PeerStatistics*>()->connection;
    };
    // The sort order is passed on because ByPing() needs it to keep unmeasured peers last.
    return PeerTableModel::orderOf(left.column())(peer_of(left), peer_of(right), sortOrder());
}
