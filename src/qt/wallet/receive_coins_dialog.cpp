#include "qt/wallet/receive_coins_dialog.h"

#include "qt/forms/ui_receive_coins_dialog.h"

#include <QSortFilterProxyModel>

ReceiveCoinsDialog::ReceiveCoinsDialog(const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_ReceiveCoinsDialog>()},
      m_platform_style{platform_style}, m_proxy{new QSortFilterProxyModel(this)}
{
    m_form->setupUi(this);
}

ReceiveCoinsDialog::~ReceiveCoinsDialog() = default;

void ReceiveCoinsDialog::setModel(WalletModel*) {}

void ReceiveCoinsDialog::clear() {}

void ReceiveCoinsDialog::on_receiveButton_clicked() {}

void ReceiveCoinsDialog::on_showRequestButton_clicked() {}

void ReceiveCoinsDialog::on_removeRequestButton_clicked() {}

void ReceiveCoinsDialog::on_recentRequestsView_doubleClicked(const QModelIndex&) {}
