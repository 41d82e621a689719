#include "qt/support/small_widgets.h"

#include "qt/support/platform_style.h"

#include <QEvent>
#include <QMouseEvent>

namespace GUIUtil {

ThemedLabel::ThemedLabel(const PlatformStyle* platform_style, QWidget* parent)
    : QLabel(parent), m_platform_style{platform_style}
{
}

void ThemedLabel::SetThemedPixmap(const QString& image_file, int width, int height)
{
    m_image_file = image_file;
    m_pixmap_width = width;
    m_pixmap_height = height;
    RefreshPixmap();
}

void ThemedLabel::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::PaletteChange) RefreshPixmap();
    QLabel::changeEvent(event);
}

void ThemedLabel::RefreshPixmap()
{
    setPixmap(m_platform_style->TintedIcon(m_image_file).pixmap(m_pixmap_width, m_pixmap_height));
}

void ClickableLabel::mouseReleaseEvent(QMouseEvent* event) { Q_EMIT clicked(event->pos()); }

void ClickableProgressBar::mouseReleaseEvent(QMouseEvent* event) { Q_EMIT clicked(event->pos()); }

bool ItemDelegate::eventFilter(QObject*, QEvent*) { return false; }

ToolTipToRichTextFilter::ToolTipToRichTextFilter(int size_threshold, QObject* parent)
    : QObject(parent), m_size_threshold{size_threshold}
{
}

bool ToolTipToRichTextFilter::eventFilter(QObject*, QEvent*) { return false; }

LabelOutOfFocusEventFilter::LabelOutOfFocusEventFilter(QObject* parent) : QObject(parent) {}

bool LabelOutOfFocusEventFilter::eventFilter(QObject*, QEvent*) { return false; }

} // namespace GUIUtil
