#include "qt/models/transaction_description.h"

QString DescribeTransaction(interfaces::Wallet&, const uint256&, int, QuorvaneUnit) { return {}; }
