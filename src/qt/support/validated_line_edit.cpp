/*
 * A line edit that gets a red border when its text is not acceptable. The text is checked when it
 * is set by code, when the field is enabled and when it loses focus; gaining focus takes the mark
 * away. An empty text is never marked, though isAcceptable may still refuse it.
 */
#include "qt/support/validated_line_edit.h"

#include <QValidator>

QValidatedLineEdit::QValidatedLineEdit(QWidget* parent) : QLineEdit(parent)
{
    connect(this, &QLineEdit::textChanged, this, &QValidatedLineEdit::markValid);
}

void QValidatedLineEdit::setCheckValidator(const QValidator* validator) { m_check_validator = validator; }

void QValidatedLineEdit::setText(const QString& text)
{
    QLineEdit::setText(text);
    // Has to follow the base call, whose textChanged signal reaches markValid first.
    checkValidity();
}

void QValidatedLineEdit::setEnabled(bool enabled)
{
    if (enabled) {
        checkValidity();
    } else {
        // A disabled field shows no mark, and this path sends no validationDidChange.
        setValid(true);
    }
    QLineEdit::setEnabled(enabled);
}

void QValidatedLineEdit::setValid(bool valid)
{
    // Avoids setting the same style sheet again, which would make Qt restyle the widget.
    if (valid == m_valid) return;
    m_valid = valid;
    setStyleSheet(valid ? QString() : QStringLiteral("QValidatedLineEdit { border: 3px solid #FF8080}"));
}

bool QValidatedLineEdit::isAcceptable() const
{
    // A validator may alter the text and position it is given, so it works on copies.
    QString checked = text();
    int position = 0;
    return hasAcceptableInput() &&
           (!m_check_validator || m_check_validator->validate(checked, position) == QValidator::Acceptable);
}

void QValidatedLineEdit::checkValidity()
{
    setValid(text().isEmpty() || isAcceptable());
    // Sent after each check, even if the result is the same as before.
    Q_EMIT validationDidChange(this);
}

void QValidatedLineEdit::focusInEvent(QFocusEvent* event)
{
    setValid(true);
    QLineEdit::focusInEvent(event);
}

void QValidatedLineEdit::focusOutEvent(QFocusEvent* event)
{
    checkValidity();
    QLineEdit::focusOutEvent(event);
}
