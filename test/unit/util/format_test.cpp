/*
 * Checks tinyformat with expected texts for its flags, widths and precisions, for how the type of
 * an argument shapes the output, and for the errors of formats that don't fit. formatString
 * returns the finished text; ErrorOf catches what it throws, so that an error can be compared as
 * text. FormatFitsArguments answers the question of fit at compile time, and the last test writes
 * into a stream of its own to see that its settings survive.
 */
#include "util/format.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <iomanip>
#include <string>

using tinyformat::format_error;
using tinyformat::formatString;
using tinyformat::RuntimeFormat;

namespace {

enum PlainNumber { SEVEN = 7 };
enum class NamedRole { BACKGROUND };
std::ostream& operator<<(std::ostream& out, NamedRole) { return out << "background"; }

// Returns the message of the format_error. The format is a parameter and so no constant, hence
// RuntimeFormat; the prefix keeps a successful result from passing for an expected message.
template <typename... Args>
std::string ErrorOf(const char* format, const Args&... args)
{
    try {
        return "no error: " + formatString(RuntimeFormat{format}, args...);
    } catch (const format_error& error) {
        return error.what();
    }
}

TEST(Format, PositionsWidthsAndFlags)
{
    EXPECT_EQ(formatString("100%%"), "100%");
    EXPECT_EQ(formatString("%2$s %1$s", "a", "b"), "b a");
    EXPECT_EQ(formatString("%2$s", "a", "b"), "b");
    EXPECT_EQ(formatString("%s %1$s", "a"), "a a");
    EXPECT_EQ(formatString("%*d", 5, 42), "   42");
    // A negative width from an argument means left alignment in the width without its sign. A
    // negative precision, as below, counts as none, which gives six decimals.
    EXPECT_EQ(formatString("%*d|", -5, 42), "42   |");
    EXPECT_EQ(formatString("%1$*2$d", 42, 6), "    42");
    EXPECT_EQ(formatString("%*.*f", 8, 2, 3.14159), "    3.14");
    EXPECT_EQ(formatString("%.*f", -1, 3.14159), "3.141590");
    EXPECT_EQ(formatString("%05d", -42), "-0042");
    EXPECT_EQ(formatString("%-05d|", 42), "42   |");
    EXPECT_EQ(formatString("%0-5d|", 42), "42   |");
    // After the width a minus is no flag any more: it ends the spec as its conversion character,
    // and the d is plain text.
    EXPECT_EQ(formatString("%5-d", 5), "    5d");
    EXPECT_EQ(formatString("%.3d %+.3d %5.3d", 7, 5, 7), "007 +005     7");
    EXPECT_EQ(formatString("% .3d", 5), " 05");
    EXPECT_EQ(formatString("%+d % d % d %+ d % +d", 5, 5, -5, 5, 5), "+5  5 -5 +5 +5");
    // The space flag turns plus signs into spaces, the one in the exponent too, and at the end of
    // the next test even one inside a text.
    EXPECT_EQ(formatString("% e", 100000.0), " 1.000000e 05");
    EXPECT_EQ(formatString("%x %X %#x %o %#o", 255, 255, 255, 8, 8), "ff FF 0xff 10 010");
    EXPECT_EQ(formatString("%lld %zu %hhd %Lf %q", 1, 2u, 3, 0.5, 5), "1 2 3 0.500000 5");
}

TEST(Format, ArgumentsPrintByTheirType)
{
    const std::string text{"abcdef"};
    EXPECT_EQ(formatString("%s %d %.1s %6s", true, true, true, false), "true 1 1  false");
    EXPECT_EQ(formatString("%c %c %3c", 65, 321, 'A'), "A A   A");
    EXPECT_EQ(formatString("%s %d %x %u %.0s", 'A', 'A', static_cast<char>(-1),
                           static_cast<unsigned char>(200), 'A'),
              "A 65 ffffffff 200 A");
    EXPECT_EQ(formatString("%d", static_cast<int8_t>(-3)), "-3");
    // The sign comes from the type of the argument, not from the letter: an int of -1 stays -1
    // under %u.
    EXPECT_EQ(formatString("%u %x", -1, -1), "-1 ffffffff");
    EXPECT_EQ(formatString("%.3s %5.3s %-8s| %.10s", text, "abcdef", text, "abc"), "abc abc abcdef  | abc");
    EXPECT_EQ(formatString("%.2s %.3s %.2f", 12345, 3.14159, 3.14159), "12 3.1 3.14");
    EXPECT_EQ(formatString("%p", static_cast<const int*>(nullptr)), "0");
    EXPECT_EQ(formatString("%p", "literal").substr(0, 2), "0x");
    EXPECT_EQ(formatString("a%sb", static_cast<const char*>(nullptr)), "a");
    EXPECT_EQ(formatString("a%.3sb", static_cast<const char*>(nullptr)), "ab");
    EXPECT_EQ(formatString("%d %s", SEVEN, std::atomic<int>{8}), "7 8");
    EXPECT_EQ(formatString("%d", NamedRole::BACKGROUND), "background");
    EXPECT_EQ(formatString("%s", std::quoted(std::string{"a\"b&c"}, '"', '&')), "\"a&\"b&&c\"");
    EXPECT_EQ(formatString("%*d %*d", 5.9, 1, true, 7), "    1 7");
    EXPECT_EQ(formatString("% s", "a+b"), "a b");
}

TEST(Format, AnUnfitTextIsAnError)
{
    const std::string few{"tinyformat: Not enough conversion specifiers in format string"};
    const std::string many{"tinyformat: Too many conversion specifiers in format string"};
    const std::string mixed{"tinyformat: Non-positional argument used after a positional one"};
    const std::string range{"tinyformat: Positional argument out of range"};
    const std::string cut{"tinyformat: Conversion spec incorrectly terminated by end of string"};
    EXPECT_EQ(ErrorOf("x", 1), few);
    EXPECT_EQ(ErrorOf("%d"), many);
    // The star takes the 5 as the width, so nothing is left for the d.
    EXPECT_EQ(ErrorOf("%*d", 5), many);
    EXPECT_EQ(ErrorOf("%*d"), "tinyformat: Not enough arguments to read variable width or precision");
    EXPECT_EQ(ErrorOf("%1$s %s", 1), mixed);
    EXPECT_EQ(ErrorOf("%1$*d", 1), mixed);
    // No digits before the second dollar sign read as position 0, and positions start at 1.
    EXPECT_EQ(ErrorOf("%1$*$d", 1), range);
    EXPECT_EQ(ErrorOf("%0$s", 1), range);
    EXPECT_EQ(ErrorOf("%99999999999$s", 1), range);
    for (const char* format : {"abc%", "%5", "%-", "%.3", "%l"}) EXPECT_EQ(ErrorOf(format, 1), cut) << format;
    EXPECT_EQ(ErrorOf("%n", 1), "tinyformat: %n conversion spec not supported");
    EXPECT_EQ(
        ErrorOf("%*d", "x", 1),
        "tinyformat: Cannot convert from argument type to integer for use as variable width or precision");
}

TEST(Format, TheCompilerCountsArguments)
{
    using tinyformat::FormatFitsArguments;
    // %d, the star and the f take one argument each and %% takes none, which makes three.
    static_assert(FormatFitsArguments("%d%% %-5.*f", 3));
    static_assert(FormatFitsArguments("%2$*1$s", 3));
    static_assert(!FormatFitsArguments("%d", 0));
    static_assert(!FormatFitsArguments("%d", 2));
    static_assert(!FormatFitsArguments("%3$s", 2));
    static_assert(!FormatFitsArguments("%1$s %s", 1));
    static_assert(!FormatFitsArguments("100%", 0));
}

TEST(Format, TheStreamKeepsItsSettings)
{
    std::ostringstream out;
    // These settings must hold again after the call: the 5 comes out decimal and filled with
    // zeros, while 255 still prints in hex with stars.
    out << std::hex << std::setfill('*') << std::setprecision(3);
    const int value = 5;
    const tinyformat::ErasedArg arg{tinyformat::ErasedArg::Of(value)};
    tinyformat::formatArgList(out, "%08.2f", &arg, 1);
    out << std::setw(4) << 255;
    EXPECT_EQ(out.str(), "00000005**ff");
}

} // namespace
