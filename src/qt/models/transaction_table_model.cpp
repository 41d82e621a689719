#include "qt/models/transaction_table_model.h"

class TransactionTableModel::Rows
{
};

TransactionTableModel::TransactionTableModel(WalletModel* wallet_model, const PlatformStyle* platform_style)
    : m_wallet_model{wallet_model}, m_platform_style{platform_style}
{
}

TransactionTableModel::~TransactionTableModel() = default;

bool TransactionTableModel::isLoaded() const { return false; }

void TransactionTableModel::prepareDetails(const QModelIndex&, QObject*, std::function<void()>) {}

int TransactionTableModel::rowCount(const QModelIndex&) const { return 0; }

int TransactionTableModel::columnCount(const QModelIndex&) const { return 0; }

QVariant TransactionTableModel::data(const QModelIndex&, int) const { return {}; }

QVariant TransactionTableModel::headerData(int, Qt::Orientation, int) const { return {}; }

void TransactionTableModel::transactionChanged(const uint256&, wallet::ChangeType) {}

TransactionFilterProxy::TransactionFilterProxy(QObject* parent) : QSortFilterProxyModel(parent) {}

void TransactionFilterProxy::setDateRange(const std::optional<QDateTime>&, const std::optional<QDateTime>&) {}

void TransactionFilterProxy::setSearchText(const QString&) {}

void TransactionFilterProxy::setTypes(quint32) {}

void TransactionFilterProxy::setMinimumAmount(const CAmount&) {}

void TransactionFilterProxy::setWatchOnly(TransactionFilterProxy::WatchOnly) {}

void TransactionFilterProxy::setShowInactive(bool) {}

void TransactionFilterProxy::setRowLimit(int) {}

int TransactionFilterProxy::rowCount(const QModelIndex& parent) const
{
    return QSortFilterProxyModel::rowCount(parent);
}

bool TransactionFilterProxy::filterAcceptsRow(int, const QModelIndex&) const { return false; }

bool TransactionFilterProxy::lessThan(const QModelIndex&, const QModelIndex&) const { return false; }
