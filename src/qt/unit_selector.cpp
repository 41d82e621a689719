#include "qt/unit_selector.h"

#include <QMenu>

UnitDisplayStatusBarControl::UnitDisplayStatusBarControl(const PlatformStyle* platform_style)
    : m_menu{new QMenu(this)}, m_platform_style{platform_style}
{
}

void UnitDisplayStatusBarControl::setOptionsModel(OptionsModel*) {}

void UnitDisplayStatusBarControl::mousePressEvent(QMouseEvent*) {}

void UnitDisplayStatusBarControl::changeEvent(QEvent*) {}

void UnitDisplayStatusBarControl::updateDisplayUnit(QuorvaneUnit) {}

void UnitDisplayStatusBarControl::onMenuSelection(QAction*) {}
