/*
 * Paints a transaction as an icon with two lines of text beside it and tells the view how much
 * room that takes. Both paint and sizeHint get their strings from AmountText and DateText, so the
 * measured width belongs to the text that is drawn. Date, amount and flags come from roles of the
 * given index, while icon, receiver and colour are read from sibling columns of the same row.
 */
#include "qt/wallet/recent_payment_delegate.h"

#include "qt/models/transaction_table_model.h"
#include "qt/support/text_formatters.h"

#include <QIcon>
#include <QPainter>

#include <algorithm>

namespace {

constexpr int ICON_SIZE = 32;
constexpr int MARGIN = 6;
constexpr int GAP = 16; // at least, between date and amount

} // namespace

QString RecentPaymentDelegate::AmountText(const QModelIndex& index) const
{
    const CAmount amount = index.data(TransactionTableModel::AmountRole).toLongLong();
    const QString text =
        QuorvaneUnits::FormatAmountWithUnit(m_unit, amount, /*plus=*/true, QuorvaneUnits::GroupAlways);
    // Square brackets mark an amount whose transaction is not confirmed yet.
    return index.data(TransactionTableModel::ConfirmedRole).toBool() ? text : "[" + text + "]";
}

QString RecentPaymentDelegate::DateText(const QModelIndex& index)
{
    const QString date = GUIUtil::DateTimeText(index.data(TransactionTableModel::DateRole).toDateTime());
    return index.data(TransactionTableModel::WatchOnlyRole).toBool() ? date + ", " + tr("watch-only") : date;
}

void RecentPaymentDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option,
                                  const QModelIndex& index) const
{
    painter->save();
    // Takes off the margin that sizeHint has added as 2 * MARGIN.
    const QRect row = option.rect.adjusted(0, MARGIN, 0, -MARGIN);
    const QIcon icon =
        index.siblingAtColumn(TransactionTableModel::State).data(Qt::DecorationRole).value<QIcon>();
    icon.paint(painter, QRect{row.left(), row.top() + (row.height() - ICON_SIZE) / 2, ICON_SIZE, ICON_SIZE});

    const QRect text = row.adjusted(ICON_SIZE + 8, 0, -2, 0);
    const QRect above{text.left(), text.top(), text.width(), text.height() / 2};
    // QRect::bottom() is top + height - 1, hence the + 1. Of an odd height of 41, the upper line
    // gets 20 and the lower 21.
    const QRect below{text.left(), above.bottom() + 1, text.width(), text.height() - above.height()};

    painter->setPen(option.palette.color(QPalette::Text));
    painter->drawText(above, Qt::AlignLeft | Qt::AlignVCenter, DateText(index));
    const QString receiver = index.siblingAtColumn(TransactionTableModel::Label).data().toString();
    // The beginning and the end of an address can be read.
    painter->drawText(below, Qt::AlignLeft | Qt::AlignVCenter,
                      option.fontMetrics.elidedText(receiver, Qt::ElideMiddle, below.width()));

    const QVariant color = index.siblingAtColumn(TransactionTableModel::Amount).data(Qt::ForegroundRole);
    // Without a colour from the model, the palette's text colour set above stays.
    if (color.isValid()) painter->setPen(color.value<QColor>());
    painter->drawText(above, Qt::AlignRight | Qt::AlignVCenter, AmountText(index));
    painter->restore();
}

QSize RecentPaymentDelegate::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const QFontMetrics& metrics = option.fontMetrics;
    // Adds up what paint uses from left to right. The receiver is not measured, as paint shortens
    // it to fit.
    const int width = ICON_SIZE + 8 + metrics.horizontalAdvance(DateText(index)) + GAP +
                      metrics.horizontalAdvance(AmountText(index)) + 2;
    // With a line spacing of 17 this is max(32, 36) + 12 = 48.
    return {width, std::max(ICON_SIZE, 2 * metrics.lineSpacing() + 2) + 2 * MARGIN};
}
