#include "qt/support/validated_line_edit.h"

QValidatedLineEdit::QValidatedLineEdit(QWidget* parent) : QLineEdit(parent) {}

void QValidatedLineEdit::setCheckValidator(const QValidator*) {}

void QValidatedLineEdit::setText(const QString&) {}

void QValidatedLineEdit::setEnabled(bool) {}

void QValidatedLineEdit::setValid(bool) {}

void QValidatedLineEdit::checkValidity() {}

void QValidatedLineEdit::focusInEvent(QFocusEvent*) {}

void QValidatedLineEdit::focusOutEvent(QFocusEvent*) {}
