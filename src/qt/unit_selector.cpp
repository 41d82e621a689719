/*
 * Shows the unit of amounts as a label in the status bar and offers the others in a menu when it
 * is clicked. The menu only tells the options model; the label changes when the model reports the
 * new unit, so a change made elsewhere shows up in the same way. Until setOptionsModel has been
 * given a model, clicks do nothing.
 */
#include "qt/unit_selector.h"

#include "qt/models/options_model.h"
#include "qt/support/platform_style.h"
#include "qt/support/window_helpers.h"

#include <QAction>
#include <QEvent>
#include <QFontMetrics>
#include <QMenu>
#include <QMouseEvent>

#include <algorithm>

namespace {

QString TextColour(const PlatformStyle& style)
{
    return QString("QLabel { color : %1 }").arg(style.singleColor().name());
}

} // namespace

UnitDisplayStatusBarControl::UnitDisplayStatusBarControl(const PlatformStyle* platform_style)
    : m_menu{new QMenu(this)}, m_platform_style{platform_style}
{
    int width = 0;
    for (const QuorvaneUnit unit : QuorvaneUnits::AvailableUnits()) {
        const QString name = QuorvaneUnits::LongName(unit);
        // The unit travels with the action as its data, and onMenuSelection passes it to the model
        // unchanged.
        m_menu->addAction(name)->setData(QVariant::fromValue(unit));
        width = std::max(width, GUIUtil::TextWidth(QFontMetrics{font()}, name));
    }
    connect(m_menu, &QMenu::triggered, this, &UnitDisplayStatusBarControl::onMenuSelection);

    setToolTip(tr("Unit to show amounts in. Click to select another unit."));
    // Wide enough for all of them, so that the status bar stands still.
    setMinimumSize(width, 0);
    setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    setStyleSheet(TextColour(*m_platform_style));
}

void UnitDisplayStatusBarControl::setOptionsModel(OptionsModel* options_model)
{
    // A null model is ignored, and the one set before stays.
    if (!options_model) return;
    m_options_model = options_model;
    connect(options_model, &OptionsModel::displayUnitChanged, this,
            &UnitDisplayStatusBarControl::updateDisplayUnit);
    // The signal tells only of later changes, so the present unit is fetched once here.
    updateDisplayUnit(options_model->displayUnit());
}

void UnitDisplayStatusBarControl::updateDisplayUnit(QuorvaneUnit newUnits)
{
    setText(QuorvaneUnits::LongName(newUnits));
}

void UnitDisplayStatusBarControl::mousePressEvent(QMouseEvent* event)
{
    if (m_options_model) m_menu->exec(event->globalPos());
}

void UnitDisplayStatusBarControl::onMenuSelection(QAction* action)
{
    if (action && m_options_model) m_options_model->setDisplayUnit(action->data());
}

void UnitDisplayStatusBarControl::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::PaletteChange) {
        const QString colour = TextColour(*m_platform_style);
        // A new style sheet can itself lead to a change of palette. Comparing first ends that
        // circle.
        if (colour != styleSheet()) setStyleSheet(colour);
    }
    QLabel::changeEvent(event);
}
