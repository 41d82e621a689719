#include "qt/support/value_combo_box.h"

#include <QMetaType>

namespace {

// Qt tells two variants of one enumeration apart by their place in memory.
bool AreSame(const QVariant& left, const QVariant& right)
{
    const bool enumeration = QMetaType::typeFlags(left.userType()) & QMetaType::IsEnumeration;
    if (!enumeration || left.userType() != right.userType()) return left == right;
    return left.toInt() == right.toInt();
}

} // namespace

QValueComboBox::QValueComboBox(QWidget* parent) : QComboBox(parent)
{
    connect(this, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &QValueComboBox::handleSelectionChanged);
}

QVariant QValueComboBox::value() const { return itemData(currentIndex(), m_role); }

void QValueComboBox::setValue(const QVariant& value)
{
    for (int i = 0; i < count(); ++i) {
        if (AreSame(itemData(i, m_role), value)) return setCurrentIndex(i);
    }
}

void QValueComboBox::handleSelectionChanged(int) { Q_EMIT valueChanged(); }
