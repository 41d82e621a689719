#include "qt/wallet/edit_address_dialog.h"

#include "qt/forms/ui_edit_address_dialog.h"
#include "qt/models/address_table_model.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"

#include <QLabel>

EditAddressDialog::EditAddressDialog(Mode mode, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_EditAddressDialog>()}, m_mode{mode}, m_status{
                                                                                           new QLabel(this)}
{
    m_form->setupUi(this);
    m_status->setTextFormat(Qt::PlainText);
    m_status->setWordWrap(true);
    GUIUtil::ShowInAlarmColor(m_status);
    m_form->verticalLayout->insertWidget(1, m_status);
    GUIUtil::SetupAddressWidget(m_form->addressEdit, this);
    switch (mode) {
    case NewSendingAddress: setWindowTitle(tr("New sending address")); break;
    case EditSendingAddress: setWindowTitle(tr("Edit sending address")); break;
    case EditReceivingAddress:
        setWindowTitle(tr("Edit receiving address"));
        m_form->addressEdit->setEnabled(false);
        setFocusProxy(m_form->labelEdit);
        break;
    }
}

EditAddressDialog::~EditAddressDialog() = default;

void EditAddressDialog::setModel(AddressTableModel* table) { m_table = table; }

void EditAddressDialog::loadRow(const QString& address)
{
    m_loaded_address = address;
    setAddress(address);
    m_form->labelEdit->setText(m_table->labelFor(address));
}

void EditAddressDialog::setAddress(const QString& address) { m_form->addressEdit->setText(address); }

void EditAddressDialog::accept()
{
    if (!m_table) return;
    const QString address = GUIUtil::UsualAddressForm(m_form->addressEdit->text());
    const QString label = m_form->labelEdit->text();
    if (address.isEmpty()) {
        m_form->addressEdit->setValid(false);
        m_status->setText(tr("This address is not valid."));
        return;
    }
    const bool is_other_address = address != m_loaded_address;
    if (!is_other_address && label == m_table->labelFor(address)) return QDialog::accept();
    if (is_other_address && m_table->knows(address)) {
        m_status->setText(DescribeKnown(address));
        return;
    }

    setEnabled(false);
    m_status->setText(tr("Saving…"));
    m_table->storeLabel(this, address, label, [=, this](const QString& failure) {
        if (!failure.isEmpty() || !is_other_address || m_loaded_address.isEmpty()) return Finish(failure);
        // Only now, so that a failure leaves both entries and never none.
        m_table->removeSendingAddress(this, m_loaded_address,
                                      [this](const QString& removal_failure) { Finish(removal_failure); });
    });
}

QString EditAddressDialog::DescribeKnown(const QString& address) const
{
    const QModelIndexList found = m_table->match(m_table->index(0, AddressTableModel::Address),
                                                 Qt::DisplayRole, address, 1, Qt::MatchExactly);
    if (!found.isEmpty() && found.front().data(AddressTableModel::KindRole) == AddressTableModel::Receiving) {
        return tr("This is one of your own addresses.");
    }
    return tr("This address is in the list already, as \"%1\".")
        .arg(GUIUtil::WithoutControls(m_table->labelFor(address)));
}

void EditAddressDialog::Finish(const QString& failure)
{
    setEnabled(true);
    m_status->setText(failure);
    if (failure.isEmpty()) QDialog::accept();
}
