#include "qt/options_dialog.h"

#include "qt/forms/ui_options_dialog.h"

OptionsDialog::OptionsDialog(QWidget* parent, bool)
    : QDialog(parent), m_form{std::make_unique<Ui_OptionsDialog>()}
{
    m_form->setupUi(this);
}

OptionsDialog::~OptionsDialog() = default;

void OptionsDialog::setCurrentTab(OptionsDialog::Tab) {}

void OptionsDialog::setClientModel(ClientModel*) {}

void OptionsDialog::setModel(OptionsModel*) {}

void OptionsDialog::on_okButton_clicked() {}

void OptionsDialog::on_cancelButton_clicked() {}

void OptionsDialog::on_resetButton_clicked() {}

void OptionsDialog::on_openQuorvaneConfButton_clicked() {}

void OptionsDialog::on_showTrayIcon_stateChanged(int) {}
