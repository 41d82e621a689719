#include "qt/support/traffic_graph.h"

#include <QTimer>

TrafficGraphWidget::TrafficGraphWidget(QWidget* parent) : QWidget(parent), m_timer{new QTimer(this)} {}

void TrafficGraphWidget::setSource(std::function<std::pair<quint64, quint64>()>) {}

void TrafficGraphWidget::setRange(std::chrono::minutes) {}

QSize TrafficGraphWidget::minimumSizeHint() const { return {200, 100}; }

void TrafficGraphWidget::clear() {}

void TrafficGraphWidget::paintEvent(QPaintEvent*) {}

void TrafficGraphWidget::TakeSample() {}
