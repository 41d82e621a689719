#include "qt/wallet/transaction_description_dialog.h"

#include "qt/forms/ui_transaction_description_dialog.h"

TransactionDescDialog::TransactionDescDialog(const QModelIndex&, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_TransactionDescDialog>()}
{
    m_form->setupUi(this);
}

TransactionDescDialog::~TransactionDescDialog() = default;
