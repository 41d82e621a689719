#pragma once

#include "qt/support/units.h"

#include <QAbstractItemDelegate>

// Draws a row of the transaction table in two lines: when and how much, from or to whom.
class RecentPaymentDelegate : public QAbstractItemDelegate
{
    Q_OBJECT

public:
    using QAbstractItemDelegate::QAbstractItemDelegate;

    void setUnit(QuorvaneUnit unit) { m_unit = unit; }

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
    QString AmountText(const QModelIndex& index) const;
    // With a word on money that the wallet cannot spend alone.
    static QString DateText(const QModelIndex& index);

    QuorvaneUnit m_unit{QuorvaneUnit::QUORV};
};
