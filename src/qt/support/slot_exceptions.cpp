#include "qt/support/slot_exceptions.h"

namespace GUIUtil {

Qt::ConnectionType GuiThreadConnectionType() { return {}; }

void ReportSlotException(const QObject*, const QObject*) {}

void RunSlot(const QObject*, const QObject*, const std::function<void()>&) {}

} // namespace GUIUtil
