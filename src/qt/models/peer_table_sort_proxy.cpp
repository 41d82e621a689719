#include "qt/models/peer_table_sort_proxy.h"

#include "qt/models/peer_table_model.h"

#include <chrono>

namespace {

bool IsMeasured(std::chrono::microseconds ping)
{
    return ping.count() != 0 && ping != std::chrono::microseconds::max();
}

} // namespace

PeerTableSortProxy::PeerTableSortProxy(QObject* parent) : QSortFilterProxyModel(parent) {}

bool PeerTableSortProxy::lessThan(const QModelIndex& left, const QModelIndex& right) const
{
    const auto peer_of = [](const QModelIndex& index) -> const CNodeStats& {
        return index.data(PeerTableModel::StatsRole).value<const interfaces::PeerStatistics*>()->connection;
    };
    const CNodeStats& a = peer_of(left);
    const CNodeStats& b = peer_of(right);
    switch (left.column()) {
    case PeerTableModel::Age: return a.m_connected > b.m_connected;
    case PeerTableModel::Direction: return a.m_inbound > b.m_inbound;
    case PeerTableModel::Address: return a.m_addr_name < b.m_addr_name;
    case PeerTableModel::Type: return a.m_conn_type < b.m_conn_type;
    case PeerTableModel::Network: return a.m_network < b.m_network;
    case PeerTableModel::Ping:
        // A peer without a measurement comes last in both orders.
        if (IsMeasured(a.m_min_ping_time) != IsMeasured(b.m_min_ping_time)) {
            return IsMeasured(a.m_min_ping_time) == (sortOrder() == Qt::AscendingOrder);
        }
        return a.m_min_ping_time < b.m_min_ping_time;
    case PeerTableModel::Sent: return a.m_send_bytes < b.m_send_bytes;
    case PeerTableModel::Received: return a.m_recv_bytes < b.m_recv_bytes;
    case PeerTableModel::UserAgent: return a.m_clean_subver < b.m_clean_subver;
    default: return a.m_id < b.m_id;
    }
}
