#include "qt/models/peer_table_model.h"

#include <QTimer>

PeerTableModel::PeerTableModel(interfaces::Node& node, QObject* parent)
    : QAbstractTableModel(parent), m_node{node}, m_timer{new QTimer(this)}
{
}

PeerTableModel::~PeerTableModel() = default;

int PeerTableModel::rowCount(const QModelIndex&) const { return 0; }

int PeerTableModel::columnCount(const QModelIndex&) const { return 0; }

QVariant PeerTableModel::data(const QModelIndex&, int) const { return {}; }

QVariant PeerTableModel::headerData(int, Qt::Orientation, int) const { return {}; }

void PeerTableModel::startAutoRefresh() {}

void PeerTableModel::stopAutoRefresh() {}

void PeerTableModel::refresh() {}
