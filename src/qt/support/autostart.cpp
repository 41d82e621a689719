#include "qt/support/autostart.h"

namespace GUIUtil {

std::filesystem::path StartupShortcutFile() { return {}; }

bool StartsWithSystem() { return false; }

bool SetStartWithSystem(bool) { return false; }

} // namespace GUIUtil
