/*
 * Turns times, sizes, network facts and names into text for the user. The functions keep no state
 * between calls and build on each other: the date from seconds uses DateTimeText, and the
 * std::string overloads convert and call the QString ones. Numbers are cut off, not rounded, to
 * whole units. EscapeHtml makes plain text fit for rich-text widgets, while the helpers near the
 * end make names and long words fit for display.
 */
#include "qt/support/text_formatters.h"

#include "net/message_types.h"
#include "util/checks.h"
#include "util/clock.h"

#include <QObject>
#include <QRegularExpression>
#include <QStringList>

#include <limits>

namespace GUIUtil {
namespace {

constexpr int64_t MINUTE{60};
constexpr int64_t HOUR{60 * MINUTE};
constexpr int64_t DAY{24 * HOUR};
constexpr int64_t WEEK{7 * DAY};
// 365.2425 days of 86,400 seconds.
constexpr int64_t YEAR{31'556'952}; // the average of the calendar

QString ConnectionKind(ConnectionType type)
{
    switch (type) {
    // Empty because the direction alone describes such a connection; without the direction,
    // ConnectionTypeToText returns an empty text for it.
    case ConnectionType::INBOUND: return {};
    case ConnectionType::OUTBOUND_FULL_RELAY: return QObject::tr("Full Relay");
    case ConnectionType::MANUAL: return QObject::tr("Manual");
    case ConnectionType::FEELER: return QObject::tr("Feeler");
    case ConnectionType::BLOCK_RELAY_ONLY: return QObject::tr("Block Relay");
    case ConnectionType::ADDR_FETCH: return QObject::tr("Address Fetch");
    }
    // A negated string literal is false, so reaching this line always fails the check and shows
    // the text.
    FATAL_CHECK(!"a connection type without a name");
    return {};
}

} // namespace

QString DateTimeText(const QDateTime& date, const QLocale& locale)
{
    QString format = locale.dateFormat(QLocale::ShortFormat);
    // Makes "M/d/yy" into "M/d/yyyy". Without the test, a format that has four already would end
    // up with eight.
    if (!format.contains("yyyy")) format.replace("yy", "yyyy");
    return locale.toString(date.date(), format) + ' ' + date.toString("hh:mm");
}

QString DateTimeTextFromSeconds(int64_t seconds_since_1970)
{
    return DateTimeText(QDateTime::fromSecsSinceEpoch(seconds_since_1970));
}

QString NetworkToText(Network network)
{
    switch (network) {
    case NET_UNROUTABLE: return QObject::tr("Unroutable");
    case NET_IPV4: return QObject::tr("IPv4", "network name");
    case NET_IPV6: return QObject::tr("IPv6", "network name");
    case NET_ONION: return QObject::tr("Onion", "network name");
    case NET_I2P: return QObject::tr("I2P", "network name");
    case NET_CJDNS: return QObject::tr("CJDNS", "network name");
    case NET_INTERNAL: return QStringLiteral("Internal");
    case NET_MAX: break;
    }
    FATAL_CHECK(!"a network without a name");
    return {};
}

QString ConnectionTypeToText(ConnectionType type, bool prepend_direction)
{
    QString direction;
    if (prepend_direction) {
        // The blank belongs to the outbound branch alone, where a kind follows: "Outbound Manual",
        // but "Inbound".
        direction = type == ConnectionType::INBOUND ? QObject::tr("Inbound") : QObject::tr("Outbound") + ' ';
    }
    return direction + ConnectionKind(type);
}

QString FormatServiceFlags(uint64_t flags)
{
    QStringList names;
    for (const std::string& name : ServiceFlagsToNames(static_cast<ServiceFlags>(flags))) {
        names.append(QString::fromStdString(name));
    }
    return names.isEmpty() ? QObject::tr("None") : names.join(", ");
}

QString FormatDurationShort(std::chrono::seconds since_1970)
{
    // The argument is a point in time, not a length. The largest unit that fits is shown alone, so
    // 5,400 seconds ago gives "1 h", and a time in the future gives negative seconds.
    const int64_t age = GetMockableTimeSeconds() - since_1970.count();
    if (age >= DAY) return QObject::tr("%1 d").arg(age / DAY);
    if (age >= HOUR) return QObject::tr("%1 h").arg(age / HOUR);
    if (age >= MINUTE) return QObject::tr("%1 m").arg(age / MINUTE);
    return QObject::tr("%1 s").arg(age);
}

QString FormatDurationParts(std::chrono::seconds duration)
{
    const int64_t all = duration.count();
    const int64_t seconds = all % MINUTE;
    QStringList parts;
    // Parts that are zero are left out: 90,061 gives "1 d 1 h 1 m 1 s" and 3,600 just "1 h".
    // Seconds appear for 0 as well, so the text is never empty.
    if (const int64_t days = all / DAY) parts.append(QObject::tr("%1 d").arg(days));
    if (const int64_t hours = all % DAY / HOUR) parts.append(QObject::tr("%1 h").arg(hours));
    if (const int64_t minutes = all % HOUR / MINUTE) parts.append(QObject::tr("%1 m").arg(minutes));
    if (seconds || parts.isEmpty()) parts.append(QObject::tr("%1 s").arg(seconds));
    return parts.join(' ');
}

QString FormatNiceTimeOffset(int64_t seconds)
{
    const auto weeks = [](int64_t span) { return QObject::tr("%n week(s)", "", span / WEEK); };
    if (seconds < MINUTE) return QObject::tr("%n second(s)", "", seconds);
    // From hours to weeks, a unit starts at two of its kind, which keeps more detail: 7,199
    // seconds are 119 minutes, and 7,200 are 2 hours.
    if (seconds < 2 * HOUR) return QObject::tr("%n minute(s)", "", seconds / MINUTE);
    if (seconds < 2 * DAY) return QObject::tr("%n hour(s)", "", seconds / HOUR);
    if (seconds < 2 * WEEK) return QObject::tr("%n day(s)", "", seconds / DAY);
    if (seconds < YEAR) return weeks(seconds);
    // 40,000,000 seconds are 1 year and a rest of 8,443,048, which makes 13 weeks. An exact year
    // still names 0 weeks.
    return QObject::tr("%1 and %2").arg(QObject::tr("%n year(s)", "", seconds / YEAR), weeks(seconds % YEAR));
}

QString FormatPingTime(std::chrono::microseconds ping_time)
{
    const int64_t time = ping_time.count();
    // Both ends of the range are shown as not available instead of as a time. A real ping below
    // 1,000 microseconds gives "0 ms".
    if (time == 0 || time == std::numeric_limits<int64_t>::max()) return QObject::tr("N/A");
    return QObject::tr("%1 ms").arg(static_cast<int32_t>(time / 1'000));
}

QString FormatTimeOffset(std::chrono::seconds offset) { return QObject::tr("%1 s").arg(offset.count()); }

QString FormatBytes(uint64_t bytes)
{
    // Decimal units, so 1,999 bytes are "1 kB". Nothing is larger than GB: 5 * 10^12 bytes give
    // "5000 GB".
    if (bytes < 1'000) return QObject::tr("%1 B").arg(bytes);
    if (bytes < 1'000'000) return QObject::tr("%1 kB").arg(bytes / 1'000);
    if (bytes < 1'000'000'000) return QObject::tr("%1 MB").arg(bytes / 1'000'000);
    return QObject::tr("%1 GB").arg(bytes / 1'000'000'000);
}

QString EscapeHtml(const QString& text, bool multi_line)
{
    QString escaped = text.toHtmlEscaped();
    // Has to come after the escaping, which would turn the added tags into visible text.
    if (multi_line) escaped.replace('\n', "<br>\n");
    return escaped;
}

QString EscapeHtml(const std::string& text, bool multi_line)
{
    return EscapeHtml(QString::fromStdString(text), multi_line);
}

QString LinkifyText(const QString& text, const QString& link)
{
    // Replaces every occurrence. The link must be written as it stands in the text: if that was
    // escaped, "&" has to be "&amp;" in the link too.
    return QString{text}.replace(link, "<a href=\"" + link + "\">" + link + "</a>");
}

QString WithoutControls(QString text)
{
    for (QChar& character : text) {
        const QChar::Category category = character.category();
        // Covers tabs, line breaks and the invisible marks that change the direction of writing.
        // Each becomes one blank, so the length stays the same.
        if (category == QChar::Other_Control || category == QChar::Other_Format ||
            category == QChar::Separator_Line || category == QChar::Separator_Paragraph) {
            character = ' ';
        }
    }
    return text;
}

QString BreakLongWords(const QString& text)
{
    // Needs a further character after the 40, so a word of exactly 40 stays whole, and one of 100
    // gets a zero-width space after 40 and after 80. The view can then wrap there without showing
    // a mark.
    static const QRegularExpression part_of_word{"(\\S{40})(?=\\S)"};
    return QString{text}.replace(part_of_word, QString{"\\1"} + QChar{0x200b});
}

QString WalletDisplayName(const QString& name)
{
    return name.isEmpty() ? '[' + QObject::tr("default wallet") + ']' : name;
}

QString WalletDisplayName(const std::string& name) { return WalletDisplayName(QString::fromStdString(name)); }

} // namespace GUIUtil
