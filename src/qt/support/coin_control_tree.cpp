#include "qt/support/coin_control_tree.h"

CoinControlTreeWidget::CoinControlTreeWidget(QWidget* parent) : QTreeWidget(parent) {}

void CoinControlTreeWidget::keyPressEvent(QKeyEvent*) {}
