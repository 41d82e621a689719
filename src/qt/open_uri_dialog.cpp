/*
 * Asks for a payment URI, typed or pasted from the clipboard, and closes as accepted only when it
 * can be parsed.
 */
#include "qt/open_uri_dialog.h"

#include "qt/forms/ui_open_uri_dialog.h"
#include "qt/support/payment_uri.h"
#include "qt/support/platform_style.h"

#include <QClipboard>
#include <QGuiApplication>

OpenURIDialog::OpenURIDialog(const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_OpenURIDialog>()}
{
    m_form->setupUi(this);
    platform_style->KeepTinted(m_form->pasteButton);
    connect(m_form->pasteButton, &QAbstractButton::clicked, this,
            [this] { m_form->uriEdit->setText(QGuiApplication::clipboard()->text().trimmed()); });
}

OpenURIDialog::~OpenURIDialog() = default;

QString OpenURIDialog::uri() const { return m_form->uriEdit->text(); }

void OpenURIDialog::accept()
{
    if (GUIUtil::ParsePaymentURI(uri(), nullptr)) {
        QDialog::accept();
    } else {
        // The base accept() is not called here, so the dialog stays open with the field marked and
        // the text can be corrected.
        m_form->uriEdit->setValid(false);
    }
}
