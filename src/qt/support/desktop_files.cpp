#include "qt/support/desktop_files.h"

namespace GUIUtil {

QString AskSaveFileName(QWidget*, const QString&, const QString&, const QString&, QString*) { return {}; }

QString AskOpenFileName(QWidget*, const QString&, const QString&, const QString&, QString*) { return {}; }

QString FilterFirstSuffix(const QString&) { return {}; }

QString PathToText(const std::filesystem::path&) { return {}; }

std::filesystem::path TextToPath(const QString&) { return {}; }

QString DefaultDataDirectoryText() { return {}; }

void OpenDebugLog() {}

bool OpenConfigFile() { return false; }

void SaveTable(QWidget*, const QString&, const QAbstractItemModel*, const std::vector<TableColumn>&) {}

} // namespace GUIUtil
