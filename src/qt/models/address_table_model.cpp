#include "qt/models/address_table_model.h"

AddressTableModel::AddressTableModel(WalletModel* wallet_model) : m_wallet_model{wallet_model} {}

QString AddressTableModel::labelFor(const QString&) const { return {}; }

bool AddressTableModel::knows(const QString&) const { return false; }

void AddressTableModel::newReceivingAddress(
    QObject*, const QString&, AddressForm,
    std::function<void(const SendCoinsRecipient& recipient, const QString& failure)>)
{
}

void AddressTableModel::storeLabel(QObject*, const QString&, const QString&,
                                   std::function<void(const QString& failure)>)
{
}

void AddressTableModel::removeSendingAddress(QObject*, const QString&,
                                             std::function<void(const QString& failure)>)
{
}

int AddressTableModel::rowCount(const QModelIndex&) const { return 0; }

int AddressTableModel::columnCount(const QModelIndex&) const { return 0; }

QVariant AddressTableModel::data(const QModelIndex&, int) const { return {}; }

QVariant AddressTableModel::headerData(int, Qt::Orientation, int) const { return {}; }

void AddressTableModel::entryChanged(const TxDestination&, const QString&, bool, wallet::AddressPurpose,
                                     wallet::ChangeType)
{
}
