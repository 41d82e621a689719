#pragma once

#include "qt/support/units.h"

#include <QString>

class AddressTableModel;
struct PaymentDraft;

// All that people need to know before they say yes to a payment, as markup.
QString PaymentQuestion(const PaymentDraft& draft, const AddressTableModel& addresses, QuorvaneUnit unit);
