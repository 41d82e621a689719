#include "qt/models/payment_request_table_model.h"

PaymentRequestTableModel::PaymentRequestTableModel(WalletModel* wallet_model) : m_wallet_model{wallet_model}
{
}

const PaymentRequestEntry& PaymentRequestTableModel::entryAt(int row) const { return m_entries.at(row); }

void PaymentRequestTableModel::addRequest(
    const SendCoinsRecipient&, QObject*,
    std::function<void(const PaymentRequestEntry& entry, const QString& failure)>)
{
}

void PaymentRequestTableModel::removeRequests(const std::vector<qint64>&, QObject*,
                                              std::function<void(const QString& failure)>)
{
}

int PaymentRequestTableModel::rowCount(const QModelIndex&) const { return 0; }

int PaymentRequestTableModel::columnCount(const QModelIndex&) const { return 0; }

QVariant PaymentRequestTableModel::data(const QModelIndex&, int) const { return {}; }

QVariant PaymentRequestTableModel::headerData(int, Qt::Orientation, int) const { return {}; }
