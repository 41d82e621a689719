#include "qt/models/ban_table_model.h"

BanTableModel::BanTableModel(interfaces::Node& node, QObject* parent)
    : QAbstractTableModel(parent), m_node{node}
{
}

CSubNet BanTableModel::subnetAt(const QModelIndex&) const { return {}; }

int BanTableModel::rowCount(const QModelIndex&) const { return 0; }

int BanTableModel::columnCount(const QModelIndex&) const { return 0; }

QVariant BanTableModel::data(const QModelIndex&, int) const { return {}; }

QVariant BanTableModel::headerData(int, Qt::Orientation, int) const { return {}; }

void BanTableModel::sort(int, Qt::SortOrder) {}

void BanTableModel::refresh() {}
