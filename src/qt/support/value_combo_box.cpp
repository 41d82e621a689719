/*
 * Gives a combo box a value: the data of its current item under m_role. Any change of the current
 * item, by user or code, is passed on as valueChanged.
 */
#include "qt/support/value_combo_box.h"

#include "qt/support/variants.h"

QValueComboBox::QValueComboBox(QWidget* parent) : QComboBox(parent)
{
    connect(this, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &QValueComboBox::handleSelectionChanged);
}

QVariant QValueComboBox::value() const { return itemData(currentIndex(), m_role); }

void QValueComboBox::setValue(const QVariant& value)
{
    for (int i = 0; i < count(); ++i) {
        // Of equal values the first wins; without a match the current item stays.
        if (AreSameValues(itemData(i, m_role), value)) return setCurrentIndex(i);
    }
}

void QValueComboBox::handleSelectionChanged(int) { Q_EMIT valueChanged(); }
