#include "qt/support/qr_image.h"

QRImageWidget::QRImageWidget(QWidget* parent) : QLabel(parent) {}

bool QRImageWidget::setQR(const QString&, const QString&) { return false; }

QImage QRImageWidget::exportImage() const { return {}; }

void QRImageWidget::saveImage() {}

void QRImageWidget::copyImage() {}

void QRImageWidget::contextMenuEvent(QContextMenuEvent*) {}
