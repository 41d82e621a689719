/*
 * Turns a string into a QR picture shown in the label, and lets the user save or copy it. setQR
 * encodes the data, DrawCode paints the modules, and AddTextBelow adds a caption if one is given.
 * A refused setQR leaves a message, or nothing, in place of a picture. Saving, copying and the
 * menu each ask first whether the label holds a pixmap, so after a refusal they do nothing.
 */
#include "qt/support/qr_image.h"

#include "qt/support/desktop_files.h"
#include "qt/support/window_helpers.h"

#include <QByteArray>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QFontMetrics>
#include <QGuiApplication>
#include <QMenu>
#include <QPainter>
#include <QPointer>
#include <QSaveFile>

#include <algorithm>
#include <memory>

#include <qrencode.h>

namespace {

constexpr int MAX_DATA_LENGTH = 700;
constexpr int PICTURE_WIDTH = 300; // about
constexpr int BORDER = 4;          // modules

QImage DrawCode(const QRcode& code)
{
    const int modules = code.width + 2 * BORDER;
    // Rounds to the nearest whole number of pixels per module, which keeps the edges sharp. A code
    // 21 modules wide has 29 with its borders: (300 + 14) / 29 = 10, so the picture is 290 pixels
    // wide.
    const int scale = std::max(1, (PICTURE_WIDTH + modules / 2) / modules);
    QImage picture{modules * scale, modules * scale, QImage::Format_RGB32};
    // A new QImage has uninitialised pixels. The fill also makes the light border around the code.
    picture.fill(Qt::white);
    QPainter painter{&picture};
    for (int i = 0; i < code.width * code.width; ++i) {
        // The lowest bit tells dark from light; libqrencode uses the higher bits for other facts
        // about the module.
        if (!(code.data[i] & 1)) continue;
        painter.fillRect((i % code.width + BORDER) * scale, (i / code.width + BORDER) * scale, scale, scale,
                         Qt::black);
    }
    return picture;
}

// In one line where it fits, else in two.
QImage AddTextBelow(const QImage& code, const QString& text)
{
    const int width = code.width() - 8;
    QFont font = GUIUtil::MoneyFont(/*use_embedded=*/false);
    constexpr qreal SMALLEST = 5;
    constexpr qreal LARGEST = 10;
    QString lines = text;
    font.setPointSizeF(LARGEST);
    if (GUIUtil::TextWidth(QFontMetrics{font}, text) >= width) {
        // An odd length gives the first half the extra character, 35 becoming 18 and 17, so the
        // font is fitted to that half.
        const int half = (text.size() + 1) / 2;
        lines = text.left(half) + '\n' + text.mid(half);
        font.setPointSizeF(
            std::max(SMALLEST, GUIUtil::FitFontSize(width, text.left(half), font, SMALLEST, LARGEST)));
    }
    const int height = QFontMetrics{font}.lineSpacing() * (lines.count('\n') + 1) + 8;
    QImage picture{code.width(), code.height() + height, code.format()};
    picture.fill(Qt::white);
    QPainter painter{&picture};
    painter.drawImage(0, 0, code);
    painter.setPen(Qt::black);
    painter.setFont(font);
    painter.drawText(QRect{0, code.height(), code.width(), height}, Qt::AlignHCenter | Qt::AlignTop, lines);
    return picture;
}

} // namespace

QRImageWidget::QRImageWidget(QWidget* parent) : QLabel(parent) {}

bool QRImageWidget::setQR(const QString& data, const QString& text)
{
    // QLabel drops its pixmap when it gets a text, so an earlier code does not stay on show for
    // refused data.
    const auto refuse = [this](const QString& reason) {
        setWordWrap(true);
        setText(reason);
        return false;
    };
    if (data.isEmpty()) return refuse(QString());
    // Counts UTF-16 units, before the conversion to UTF-8. At most 3 bytes each make 2,100, below
    // the 2,953 that the largest code holds at level L.
    if (data.size() > MAX_DATA_LENGTH) {
        return refuse(tr("This link is too long for a picture. Try a shorter label or message."));
    }
    const QByteArray bytes = data.toUtf8();
    // Version 0 lets the library choose the smallest size that fits. A null result means failure.
    const std::unique_ptr<QRcode, decltype(&QRcode_free)> code{
        QRcode_encodeData(bytes.size(), reinterpret_cast<const unsigned char*>(bytes.constData()),
                          /*version=*/0, QR_ECLEVEL_L),
        &QRcode_free};
    if (!code) return refuse(tr("The picture could not be made."));
    const QImage picture = DrawCode(*code);
    setPixmap(QPixmap::fromImage(text.isEmpty() ? picture : AddTextBelow(picture, text)));
    return true;
}

QImage QRImageWidget::exportImage() const { return GUIUtil::LabelImage(this); }

void QRImageWidget::saveImage()
{
    if (!GUIUtil::LabelHasPixmap(this)) return;
    const QImage picture = exportImage();
    // Becomes null if the window is destroyed while the path is being asked for.
    const QPointer<QWidget> owner{window()};
    const QString path =
        GUIUtil::AskSaveFileName(owner, tr("Save Image"), QString(), tr("PNG Image") + " (*.png)");
    if (path.isEmpty()) return;
    QSaveFile file{path};
    // QSaveFile replaces the target only on commit, so a failed write leaves an existing file as
    // it was.
    if (file.open(QIODevice::WriteOnly) && picture.save(&file, "PNG") && file.commit()) return;
    GUIUtil::ShowNotice(owner, QMessageBox::Critical, tr("Save Image"),
                        tr("The picture could not be saved to %1.").arg(path));
}

void QRImageWidget::copyImage()
{
    if (GUIUtil::LabelHasPixmap(this)) QGuiApplication::clipboard()->setImage(exportImage());
}

void QRImageWidget::contextMenuEvent(QContextMenuEvent* event)
{
    if (!GUIUtil::LabelHasPixmap(this)) return;
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(tr("&Save Image…"), this, &QRImageWidget::saveImage);
    menu->addAction(tr("&Copy Image"), this, &QRImageWidget::copyImage);
    GUIUtil::ShowPopupMenu(menu, event->globalPos());
}
