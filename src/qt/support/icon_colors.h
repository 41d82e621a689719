// Icons in other colours.
#pragma once

#include <QColor>
#include <QIcon>

#include <functional>

// The same icon in every size that it has, with each pixel changed. Transparency stays as it is.
QIcon RecolorIcon(const QIcon& icon, const std::function<QColor(const QColor& pixel)>& change);
