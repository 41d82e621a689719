#include "qt/support/icon_colors.h"

#include <QImage>
#include <QPixmap>

QIcon RecolorIcon(const QIcon& icon, const std::function<QColor(const QColor& pixel)>& change)
{
    QIcon recolored;
    for (const QSize& size : icon.availableSizes()) {
        QImage image = icon.pixmap(size).toImage().convertToFormat(QImage::Format_ARGB32);
        for (int y = 0; y < image.height(); ++y) {
            auto* line = reinterpret_cast<QRgb*>(image.scanLine(y));
            for (int x = 0; x < image.width(); ++x) {
                QColor color = change(QColor{line[x]});
                color.setAlpha(qAlpha(line[x]));
                line[x] = color.rgba();
            }
        }
        recolored.addPixmap(QPixmap::fromImage(image));
    }
    return recolored;
}
