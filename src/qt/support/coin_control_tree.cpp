#include "qt/support/coin_control_tree.h"

#include <QKeyEvent>

CoinControlTreeWidget::CoinControlTreeWidget(QWidget* parent) : QTreeWidget(parent) {}

void CoinControlTreeWidget::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape) {
        event->ignore(); // the dialog takes it
        return;
    }
    if (event->key() != Qt::Key_Space) {
        QTreeWidget::keyPressEvent(event);
        return;
    }
    QTreeWidgetItem* item = currentItem();
    constexpr Qt::ItemFlags NEEDED = Qt::ItemIsEnabled | Qt::ItemIsUserCheckable;
    if (!item || (item->flags() & NEEDED) != NEEDED) return;
    item->setCheckState(0, item->checkState(0) == Qt::Checked ? Qt::Unchecked : Qt::Checked);
}
