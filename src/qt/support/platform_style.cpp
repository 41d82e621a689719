#include "qt/support/platform_style.h"

#include "qt/support/icon_colors.h"

#include <QAbstractButton>
#include <QApplication>
#include <QEvent>
#include <QObject>
#include <QPalette>

namespace {

// Their colours say something.
bool KeepsItsColors(const QString& file)
{
    return file == ":/icons/quorvane" || file == ":/icons/warning" || file == ":/icons/synced";
}

QIcon Tint(const QIcon& icon, const QColor& color)
{
    return RecolorIcon(icon, [&](const QColor&) { return color; });
}

class ButtonTint : public QObject
{
public:
    ButtonTint(const PlatformStyle& style, QAbstractButton& button)
        : QObject(&button), m_style{style}, m_button{button}, m_plain_icon{button.icon()}
    {
        Apply();
        button.installEventFilter(this);
    }

private:
    bool eventFilter(QObject* object, QEvent* event) override
    {
        if (event->type() == QEvent::PaletteChange) Apply();
        return QObject::eventFilter(object, event);
    }

    void Apply() { m_button.setIcon(Tint(m_plain_icon, m_style.singleColor())); }

    const PlatformStyle& m_style;
    QAbstractButton& m_button;
    const QIcon m_plain_icon;
};

} // namespace

std::unique_ptr<const PlatformStyle> PlatformStyle::Create(const QString& platform)
{
    if (platform != "windows" && platform != "macosx" && platform != "other") return nullptr;
    return std::unique_ptr<const PlatformStyle>{new PlatformStyle{platform}};
}

QColor PlatformStyle::singleColor() const { return QApplication::palette().color(QPalette::WindowText); }

QIcon PlatformStyle::TintedIcon(const QString& file) const
{
    const QIcon icon{file};
    return KeepsItsColors(file) ? icon : Tint(icon, singleColor());
}

void PlatformStyle::KeepTinted(QAbstractButton* button) const { new ButtonTint(*this, *button); }
