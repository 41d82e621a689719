#include "qt/support/amount_field.h"

QuorvaneAmountField::QuorvaneAmountField(QWidget* parent)
    : QWidget(parent), m_amount{nullptr}, m_unit{nullptr}
{
}

CAmount QuorvaneAmountField::value(bool*) const { return 0; }

void QuorvaneAmountField::setValue(const CAmount&) {}

void QuorvaneAmountField::clear() {}

void QuorvaneAmountField::setMinimumValue(const CAmount&) {}

void QuorvaneAmountField::setMaximumValue(const CAmount&) {}

void QuorvaneAmountField::setAllowEmpty(bool) {}

void QuorvaneAmountField::setSingleStep(const CAmount&) {}

void QuorvaneAmountField::setReadOnly(bool) {}

void QuorvaneAmountField::setEnabled(bool) {}

void QuorvaneAmountField::setDisplayUnit(QuorvaneUnit) {}

void QuorvaneAmountField::setValid(bool) {}

bool QuorvaneAmountField::validate() { return false; }

QWidget* QuorvaneAmountField::setupTabChain(QWidget*) { return {}; }

bool QuorvaneAmountField::eventFilter(QObject*, QEvent*) { return false; }
