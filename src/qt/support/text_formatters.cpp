#include "qt/support/text_formatters.h"

namespace GUIUtil {

QString DateTimeText(const QDateTime&) { return {}; }

QString DateTimeTextFromSeconds(int64_t) { return {}; }

QString NetworkToText(Network) { return {}; }

QString ConnectionTypeToText(ConnectionType, bool) { return {}; }

QString FormatServiceFlags(uint64_t) { return {}; }

QString FormatDurationShort(std::chrono::seconds) { return {}; }

QString FormatDurationParts(std::chrono::seconds) { return {}; }

QString FormatNiceTimeOffset(int64_t) { return {}; }

QString FormatPingTime(std::chrono::microseconds) { return {}; }

QString FormatTimeOffset(std::chrono::seconds) { return {}; }

QString FormatBytes(uint64_t) { return {}; }

QString EscapeHtml(const QString&, bool) { return {}; }

QString EscapeHtml(const std::string&, bool) { return {}; }

QString LinkifyText(const QString&, const QString&) { return {}; }

QString WalletDisplayName(const QString&) { return {}; }

QString WalletDisplayName(const std::string&) { return {}; }

} // namespace GUIUtil
