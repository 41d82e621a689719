#include "qt/support/qt_report.h"

void LogQtInfo() {}
