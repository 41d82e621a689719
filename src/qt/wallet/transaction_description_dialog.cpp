/*
 * Shows the details of one payment in its own window: the constructor copies the transaction id
 * and the HTML out of the model index, which is not needed afterwards.
 */
#include "qt/wallet/transaction_description_dialog.h"

#include "qt/forms/ui_transaction_description_dialog.h"
#include "qt/models/transaction_table_model.h"

#include <QModelIndex>

TransactionDescDialog::TransactionDescDialog(const QModelIndex& index, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_TransactionDescDialog>()}
{
    m_form->setupUi(this);
    setWindowTitle(tr("Details for %1").arg(index.data(TransactionTableModel::TxidRole).toString()));
    m_form->detailText->setHtml(index.data(TransactionTableModel::DetailsRole).toString());
}

TransactionDescDialog::~TransactionDescDialog() = default;
