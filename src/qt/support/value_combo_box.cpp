#include "qt/support/value_combo_box.h"

QValueComboBox::QValueComboBox(QWidget* parent) : QComboBox(parent) {}

QVariant QValueComboBox::value() const { return {}; }

void QValueComboBox::setValue(const QVariant&) {}

void QValueComboBox::handleSelectionChanged(int) {}
