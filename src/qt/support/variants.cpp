/*
 * Compares enumeration values of one type by their number and leaves other pairs to QVariant's own
 * operator==.
 */
#include "qt/support/variants.h"

#include <QMetaType>

bool AreSameValues(const QVariant& left, const QVariant& right)
{
    const bool enumeration = QMetaType::typeFlags(left.userType()) & QMetaType::IsEnumeration;
    if (!enumeration || left.userType() != right.userType()) return left == right;
    return left.toInt() == right.toInt();
}
