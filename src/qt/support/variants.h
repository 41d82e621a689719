#pragma once

#include <QVariant>

// As operator==, which tells two variants of one enumeration apart by their place in memory.
bool AreSameValues(const QVariant& left, const QVariant& right);
