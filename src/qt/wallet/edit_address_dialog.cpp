#include "qt/wallet/edit_address_dialog.h"

#include "qt/forms/ui_edit_address_dialog.h"

EditAddressDialog::EditAddressDialog(Mode mode, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_EditAddressDialog>()}, m_mode{mode}
{
    m_form->setupUi(this);
}

EditAddressDialog::~EditAddressDialog() = default;

void EditAddressDialog::setModel(AddressTableModel*) {}

void EditAddressDialog::loadRow(const QString&) {}

void EditAddressDialog::setAddress(const QString&) {}

void EditAddressDialog::accept() { QDialog::accept(); }
