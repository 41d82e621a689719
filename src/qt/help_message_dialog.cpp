#include "qt/help_message_dialog.h"

#include "qt/forms/ui_help_message_dialog.h"

HelpMessageDialog::HelpMessageDialog(QWidget* parent, bool about)
    : QDialog(parent), m_form{std::make_unique<Ui_HelpMessageDialog>()}, m_about{about}
{
    m_form->setupUi(this);
}

HelpMessageDialog::~HelpMessageDialog() = default;

void HelpMessageDialog::showOrPrint() {}

void HelpMessageDialog::showEvent(QShowEvent*) {}

void HelpMessageDialog::on_okButton_accepted() {}
