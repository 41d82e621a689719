/*
 * Small widgets and event filters that adjust single Qt behaviours. The widgets redraw an icon for
 * a new palette or turn key and mouse events into signals. The filters act on objects they are
 * installed on, and mostly pass events on; a filter that returns true ends the event there.
 * SurplusClickFilter alone keeps state between events, to tell a fresh click from the rest of an
 * earlier double click.
 */
#include "qt/support/small_widgets.h"

#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "util/checks.h"

#include <QEvent>
#include <QFocusEvent>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QStyleHints>
#include <QTextDocument>
#include <QWindow>

#include <utility>

namespace GUIUtil {

ThemedLabel::ThemedLabel(const PlatformStyle* platform_style, QWidget* parent)
    : QLabel(parent), m_platform_style{platform_style}
{
    // The style is used again at each palette change, so it has to outlive the label.
    FATAL_CHECK(m_platform_style);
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
    // The stored file name and size allow the icon to be tinted anew. A label without an image is
    // left alone.
    if (event->type() == QEvent::PaletteChange && !m_image_file.isEmpty()) RefreshPixmap();
    QLabel::changeEvent(event);
}

void ThemedLabel::RefreshPixmap()
{
    setPixmap(m_platform_style->TintedIcon(m_image_file).pixmap(m_pixmap_width, m_pixmap_height));
}

void ClickableLabel::mouseReleaseEvent(QMouseEvent* event) { Q_EMIT clicked(event->localPos().toPoint()); }

void ClickableProgressBar::mouseReleaseEvent(QMouseEvent* event)
{
    Q_EMIT clicked(event->localPos().toPoint());
}

bool ItemDelegate::eventFilter(QObject* object, QEvent* event)
{
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape) {
        // Sent before the base class handles the key, so receivers hear of it before the editor is
        // closed.
        Q_EMIT keyEscapePressed();
    }
    return QItemDelegate::eventFilter(object, event);
}

ToolTipToRichTextFilter::ToolTipToRichTextFilter(int size_threshold, QObject* parent)
    : QObject(parent), m_size_threshold{size_threshold}
{
}

bool ToolTipToRichTextFilter::eventFilter(QObject* object, QEvent* event)
{
    auto* widget = event->type() == QEvent::ToolTipChange ? qobject_cast<QWidget*>(object) : nullptr;
    if (!widget) return QObject::eventFilter(object, event);
    const QString text = widget->toolTip();
    // The limit itself still passes: with 100, a text of 101 characters is the first to be
    // changed. The test for "<qt" also ends the recursion, as setToolTip below sends another
    // ToolTipChange through this filter.
    if (text.size() <= m_size_threshold || text.startsWith("<qt") || Qt::mightBeRichText(text)) {
        return QObject::eventFilter(object, event);
    }
    widget->setToolTip("<qt>" + EscapeHtml(text, /*multi_line=*/true) + "</qt>");
    // The inner setToolTip has already announced the new text, so the outer event is dropped.
    return true;
}

LabelOutOfFocusEventFilter::LabelOutOfFocusEventFilter(QObject* parent) : QObject(parent) {}

bool LabelOutOfFocusEventFilter::eventFilter(QObject* object, QEvent* event)
{
    if (event->type() == QEvent::FocusOut &&
        static_cast<QFocusEvent*>(event)->reason() != Qt::PopupFocusReason) {
        if (auto* label = qobject_cast<QLabel*>(object)) {
            const Qt::TextInteractionFlags flags = label->textInteractionFlags();
            // Taking the flags away and giving them back clears the selected text.
            label->setTextInteractionFlags(Qt::NoTextInteraction);
            label->setTextInteractionFlags(flags);
        }
    }
    return QObject::eventFilter(object, event);
}

bool SurplusClickFilter::eventFilter(QObject* object, QEvent* event)
{
    // Widgets get theirs from the window, which is asked first.
    const auto* window = qobject_cast<QWindow*>(object);
    if (!window || window->type() == Qt::Popup) return false;
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
        m_drops_release = IsSurplus(*window, *static_cast<QMouseEvent*>(event));
        return m_drops_release;
    // The release of a dropped press is dropped too, but just once, so that no window sees a
    // release without its press.
    case QEvent::MouseButtonRelease: return std::exchange(m_drops_release, false);
    default: return false;
    }
}

bool SurplusClickFilter::IsSurplus(const QWindow& window, const QMouseEvent& press)
{
    // The time is stored even for a press that gets dropped, so a run of quick clicks stays
    // blocked until there is a pause.
    const unsigned long pause = press.timestamp() - std::exchange(m_last_click, press.timestamp());
    const bool is_modal = window.modality() != Qt::NonModal;
    // With an interval of 400 ms, a press at 1,000 may open a modal dialog; one at 1,150 that
    // lands in the dialog comes after 150 ms and is dropped. The same holds when a modal window
    // closes and the click hits the one behind it.
    if (&window != m_window && (is_modal || m_was_modal) &&
        pause < static_cast<unsigned long>(QGuiApplication::styleHints()->mouseDoubleClickInterval())) {
        return true;
    }
    // Set for accepted presses alone. The pointer is compared here and not followed.
    m_window = &window;
    m_was_modal = is_modal;
    return false;
}

} // namespace GUIUtil
