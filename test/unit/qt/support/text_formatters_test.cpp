/*
 * Compares formatter output with exact texts for times, dates, sizes, network names, wallet names
 * and markup. A small template runs a formatter over a table of inputs, and the remaining cases
 * are single comparisons. Many inputs sit right at or just below a limit, to fix where the unit
 * changes and that fractions are cut off, not rounded.
 */
#include "test/support/qt_test.h"

#include "qt/support/text_formatters.h"
#include "util/clock.h"

#include <limits>
#include <string>
#include <utility>

using namespace GUIUtil;
using namespace std::chrono_literals;

namespace {

// The input type has to be named by the caller, because it cannot be deduced from a nested braced
// list.
template <typename Input, typename Function>
void ExpectTexts(Function&& function, std::initializer_list<std::pair<Input, const char*>> cases)
{
    for (const auto& [input, text] : cases) EXPECT_EQ(function(input).toStdString(), text);
}

} // namespace

TEST(TextFormatters, ShortenTimes)
{
    constexpr std::chrono::seconds NOW{2'000'000'000};
    // The short form takes a moment and works out its age from the clock, so the clock is fixed
    // first.
    SetMockTime(NOW);
    // Shows the largest whole unit alone: 3,599 seconds is 59 minutes. A moment in the future
    // gives negative seconds.
    ExpectTexts<std::chrono::seconds>(
        [&](auto age) { return FormatDurationShort(NOW - age); },
        {{59s, "59 s"}, {60s, "1 m"}, {3'599s, "59 m"}, {86'399s, "23 h"}, {86'400s, "1 d"}, {-5s, "-5 s"}});
    SetMockTime(0);
    // Parts that are zero are left out, but zero itself still prints. 90,061 is one day, hour,
    // minute and second.
    ExpectTexts<std::chrono::seconds>(
        FormatDurationParts,
        {{90'061s, "1 d 1 h 1 m 1 s"}, {3'600s, "1 h"}, {0s, "0 s"}, {86'400s, "1 d"}, {59s, "59 s"}});
    // A unit takes over at two of its kind, so 7,199 seconds is still 119 minutes. In the last
    // case 15,778,476 seconds remain after one year, which is 26 whole weeks.
    ExpectTexts<int64_t>(FormatNiceTimeOffset, {{59, "59 second(s)"},
                                                {60, "1 minute(s)"},
                                                {7'199, "119 minute(s)"},
                                                {7'200, "2 hour(s)"},
                                                {172'800, "2 day(s)"},
                                                {1'209'600, "2 week(s)"},
                                                {31'556'952, "1 year(s) and 0 week(s)"},
                                                {47'335'428, "1 year(s) and 26 week(s)"}});
    // Zero and the largest value both stand for no measurement.
    ExpectTexts<std::chrono::microseconds>(
        FormatPingTime,
        {{0us, "N/A"}, {std::chrono::microseconds::max(), "N/A"}, {999us, "0 ms"}, {1'999us, "1 ms"}});
    EXPECT_EQ(FormatTimeOffset(-3s).toStdString(), "-3 s");
}

TEST(TextFormatters, WriteYearsInFull)
{
    // A two-digit year, usual in short date formats, would make 2105 look like 2005. The order of
    // the parts follows the locale, the time is in 24 hours throughout.
    const QDateTime end_of_lock{QDate{2105, 1, 31}, QTime{9, 5}};
    ExpectTexts<QLocale>([&](const QLocale& locale) { return DateTimeText(end_of_lock, locale); },
                         {{QLocale{"en_US"}, "1/31/2105 09:05"},
                          {QLocale{"de_DE"}, "31.01.2105 09:05"},
                          {QLocale{"sv_SE"}, "2105-01-31 09:05"},
                          {QLocale::c(), "31 Jan 2105 09:05"}});
}

TEST(TextFormatters, NameSizesPeersAndWallets)
{
    // Units grow by 1,000, not 1,024, and stop at GB, so five million million bytes stays 5000 GB.
    ExpectTexts<uint64_t>(FormatBytes, {{999, "999 B"},
                                        {1'000, "1 kB"},
                                        {999'999, "999 kB"},
                                        {1'000'000, "1 MB"},
                                        {5'000'000'000'000, "5000 GB"}});
    ExpectTexts<uint64_t>(FormatServiceFlags, {{0, "None"}, {1, "NETWORK"}});
    ExpectTexts<Network>(NetworkToText, {{NET_ONION, "Onion"}, {NET_INTERNAL, "Internal"}});
    // An inbound peer has no text without its direction, so an empty result is normal here.
    EXPECT_EQ(ConnectionTypeToText(ConnectionType::INBOUND, false), "");
    EXPECT_EQ(ConnectionTypeToText(ConnectionType::INBOUND, true), "Inbound");
    EXPECT_EQ(ConnectionTypeToText(ConnectionType::BLOCK_RELAY_ONLY, true), "Outbound Block Relay");
    EXPECT_EQ(WalletDisplayName(std::string{}), "[default wallet]");
    EXPECT_EQ(WalletDisplayName(std::string{"w1"}), "w1");
}

TEST(TextFormatters, MakeTextSafeForMarkup)
{
    // With the flag set, a break tag is added and the line feed stays behind it.
    EXPECT_EQ(EscapeHtml(QString{"a<b\nc"}, true), "a&lt;b<br>\nc");
    EXPECT_EQ(EscapeHtml(std::string{"a<b\nc"}), "a&lt;b\nc");
    // The line break turns into a space, while the mark that reverses text direction disappears;
    // the accented letter is kept.
    EXPECT_EQ(WithoutControls(QStringLiteral("Bob\n5 ZEMT\u202eé")), QStringLiteral("Bob 5 ZEMT é"));
    EXPECT_EQ(LinkifyText("at x.example!", "x.example"), "at <a href=\"x.example\">x.example</a>!");
}
