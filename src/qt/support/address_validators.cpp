#include "qt/support/address_validators.h"

QValidator::State QuorvaneAddressEntryValidator::validate(QString&, int&) const { return Acceptable; }

QValidator::State QuorvaneAddressCheckValidator::validate(QString&, int&) const { return Acceptable; }
