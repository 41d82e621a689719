#include "qt/models/peer_table_sort_proxy.h"

PeerTableSortProxy::PeerTableSortProxy(QObject* parent) : QSortFilterProxyModel(parent) {}

bool PeerTableSortProxy::lessThan(const QModelIndex&, const QModelIndex&) const { return false; }
