#include "qt/support/platform_style.h"

#include <QAbstractButton>
#include <QApplication>
#include <QPalette>

std::unique_ptr<const PlatformStyle> PlatformStyle::Create(const QString& platform)
{
    if (platform != "windows" && platform != "macosx" && platform != "other") return nullptr;
    return std::unique_ptr<const PlatformStyle>{new PlatformStyle{platform}};
}

QColor PlatformStyle::singleColor() const { return QApplication::palette().color(QPalette::WindowText); }

QIcon PlatformStyle::TintedIcon(const QString& file) const { return QIcon{file}; }

void PlatformStyle::KeepTinted(QAbstractButton*) const {}
