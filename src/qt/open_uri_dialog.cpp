#include "qt/open_uri_dialog.h"

#include "qt/forms/ui_open_uri_dialog.h"

OpenURIDialog::OpenURIDialog(const PlatformStyle*, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_OpenURIDialog>()}
{
    m_form->setupUi(this);
}

OpenURIDialog::~OpenURIDialog() = default;

QString OpenURIDialog::uri() const { return {}; }

void OpenURIDialog::accept() { QDialog::accept(); }
