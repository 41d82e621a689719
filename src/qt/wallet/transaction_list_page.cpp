#include "qt/wallet/transaction_list_page.h"

#include "qt/models/transaction_table_model.h"

#include <QTableView>

TransactionListPage::TransactionListPage(const PlatformStyle* platform_style, QWidget* parent)
    : QWidget(parent), m_platform_style{platform_style}, m_table{new QTableView(this)},
      m_proxy{new TransactionFilterProxy(this)}
{
}

void TransactionListPage::setModel(WalletModel*) {}

void TransactionListPage::focusTransaction(const QModelIndex&) {}

void TransactionListPage::focusTransaction(const uint256&) {}
