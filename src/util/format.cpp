/*
 * Walks a format text once, copying literal runs to the stream and turning each conversion
 * specification into stream flags, width, precision and fill, after which the type-erased argument
 * prints itself. The reading methods share one cursor, the argument index and the positional flag,
 * so they have to run in the order of the printf grammar: position, flags, width, precision,
 * length letters, conversion letter. A specification starts from reset settings, because most
 * settings stay on a stream until changed. The caller's settings are saved before the run and put
 * back after it.
 */
#include "util/format.h"

#include <cstring>
#include <limits>

namespace tinyformat {
namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// One pass over a format text. The arguments write themselves; this class sets the stream up for each of
// them.
class Engine
{
public:
    Engine(std::ostream& out, const char* format, const ErasedArg* args, int count)
        : m_out{out}, m_cursor{format}, m_args{args}, m_count{count}
    {
    }

    void Run()
    {
        while (true) {
            WriteLiteral();
            if (*m_cursor == '\0') break;
            const char* begin = m_cursor;
            applyConversionSpec();
            // Checked only after the specification is read, because a "*" takes an argument too:
            // "%*d" with one argument uses it up as the width and leaves none to print.
            if (m_index >= m_count)
                throw format_error{"tinyformat: Too many conversion specifiers in format string"};
            WriteArgument(begin);
            if (!m_positional) ++m_index;
        }
        // With positions an argument may be used twice or not at all, so only sequential texts are
        // held to the exact count.
        if (!m_positional && m_index < m_count) {
            throw format_error{"tinyformat: Not enough conversion specifiers in format string"};
        }
    }

private:
    // Ends at a conversion specification or at the end of the text.
    void WriteLiteral()
    {
        while (true) {
            const char* end = m_cursor + std::strcspn(m_cursor, "%");
            m_out.write(m_cursor, end - m_cursor);
            m_cursor = end;
            // end[1] is read only when end[0] is a "%", so it is at worst the terminator.
            if (end[0] != '%' || end[1] != '%') return;
            // The second "%" starts the next run.
            m_out.put('%');
            m_cursor += 2;
        }
    }

    void WriteArgument(const char* begin)
    {
        const ErasedArg& arg = m_args[m_index];
        FATAL_CHECK(arg.m_value && arg.m_formatImpl);
        if (!m_space_for_plus) {
            arg.m_formatImpl(m_out, begin, m_cursor, m_truncation, arg.m_value);
            return;
        }
        // Streams have no setting for a blank in place of the plus, so the value is printed with a
        // plus into a scratch stream and the sign is replaced there: 42 under "% d" gives " 42".
        // copyfmt() carries width, fill and precision over.
        std::ostringstream signed_text;
        signed_text.copyfmt(m_out);
        signed_text.setf(std::ios_base::showpos);
        arg.m_formatImpl(signed_text, begin, m_cursor, m_truncation, arg.m_value);
        std::string text{std::move(signed_text).str()};
        std::replace(text.begin(), text.end(), '+', ' ');
        m_out << text;
    }

    void applyConversionSpec()
    {
        ResetStream();
        ++m_cursor;
        // A width found here, as in "%5d", means that flags can no longer follow, so both steps
        // below are skipped.
        bool has_width = ReadPositionOrWidth();
        bool has_plus = false;
        if (!has_width) {
            has_plus = ReadFlags();
            has_width = ReadWidth();
        }
        const bool has_precision = ReadPrecision();
        while (*m_cursor && std::strchr("hlLjzt", *m_cursor)) ++m_cursor;
        const bool is_integer = ApplyConversionCharacter(has_precision);
        // Streams ignore the precision of integers, so a minimum of digits is built from width and
        // zero fill: 42 under "%.4d" gives "0042", and "%+.4d" widens to 5 for the sign, giving
        // "+0042". A stream has a single width, so an explicit one takes precedence.
        if (is_integer && has_precision && !has_width) {
            m_out.width(m_out.precision() + (has_plus ? 1 : 0));
            m_out.setf(std::ios_base::internal, std::ios_base::adjustfield);
            m_out.fill('0');
        }
    }

    void ResetStream()
    {
        // Nothing may carry over from the previous specification or from the caller's stream. 6 is
        // the default precision of printf.
        m_space_for_plus = false;
        m_truncation = -1;
        m_out.width(0);
        m_out.precision(6);
        m_out.fill(' ');
        m_out.unsetf(std::ios_base::adjustfield | std::ios_base::basefield | std::ios_base::floatfield |
                     std::ios_base::showbase | std::ios_base::boolalpha | std::ios_base::showpoint |
                     std::ios_base::showpos | std::ios_base::uppercase);
    }

    // Gives 0 when no digit is at the cursor, and the largest int for numbers that do not fit.
    int ReadNumber()
    {
        constexpr int MAXIMUM = std::numeric_limits<int>::max();
        int number = 0;
        for (; IsDigit(*m_cursor); ++m_cursor) {
            const int digit = *m_cursor - '0';
            // Tested before multiplying, since signed overflow is undefined. At 214748364 a
            // further 7 still fits, as (MAXIMUM - 7) / 10 is 214748364; a further 8 lowers that
            // bound to 214748363 and the result stays at MAXIMUM.
            number = number > (MAXIMUM - digit) / 10 ? MAXIMUM : number * 10 + digit;
        }
        return number;
    }

    void CheckPosition(int position) const
    {
        // Positions count from 1, m_index from 0.
        if (position < 1 || position > m_count)
            throw format_error{"tinyformat: Positional argument out of range"};
    }

    // Digits right after the "%" are a position, a width or the flag "0". True for a width.
    bool ReadPositionOrWidth()
    {
        const char first = *m_cursor;
        // "%2$s" picks the second argument, "%08d" sets zero fill and width 8, and "%0d" sets the
        // fill alone and returns false, so that further flags are read.
        if (IsDigit(first)) {
            const int number = ReadNumber();
            if (*m_cursor == '$') {
                CheckPosition(number);
                ++m_cursor;
                m_index = number - 1;
                m_positional = true;
                return false;
            }
            if (!m_positional) {
                if (first == '0') FillWithZeros();
                if (number != 0) m_out.width(number);
                return number != 0;
            }
        }
        // Once a position was used, later specifications need one too; a number without "$" also
        // ends up here.
        if (m_positional)
            throw format_error{"tinyformat: Non-positional argument used after a positional one"};
        return false;
    }

    void FillWithZeros()
    {
        // Internal adjustment puts the zeros between sign and digits: -5 in width 4 gives "-005".
        m_out.fill('0');
        m_out.setf(std::ios_base::internal, std::ios_base::adjustfield);
    }

    void AdjustLeft()
    {
        // Takes back the zero fill of an earlier "0" flag, as zeros after a number would change
        // its value.
        m_out.fill(' ');
        m_out.setf(std::ios_base::left, std::ios_base::adjustfield);
    }

    // True when "+" was among them.
    bool ReadFlags()
    {
        bool has_plus = false;
        for (;; ++m_cursor) {
            switch (*m_cursor) {
            case '#': m_out.setf(std::ios_base::showbase | std::ios_base::showpoint); break;
            case '0':
                // "-" wins over "0" in either order: here when it came first, through AdjustLeft()
                // when it comes later.
                if (!(m_out.flags() & std::ios_base::left)) FillWithZeros();
                break;
            case '-': AdjustLeft(); break;
            case ' ':
                // In the same way "+" wins over the blank in either order.
                if (!(m_out.flags() & std::ios_base::showpos)) m_space_for_plus = true;
                break;
            case '+':
                m_out.setf(std::ios_base::showpos);
                m_space_for_plus = false;
                has_plus = true;
                break;
            default: return has_plus;
            }
        }
    }

    bool ReadWidth()
    {
        int width = 0;
        if (!readWidthOrPrecision(width)) return false;
        // Only a "*" argument can be negative; -8 means left-adjusted in width 8. The smallest int
        // has no positive counterpart, so the largest stands in for it.
        if (width < 0) {
            AdjustLeft();
            width = width == std::numeric_limits<int>::min() ? std::numeric_limits<int>::max() : -width;
        }
        m_out.width(width);
        return true;
    }

    bool ReadPrecision()
    {
        if (*m_cursor != '.') return false;
        ++m_cursor;
        // Stays 0 when nothing follows the dot, so "%.f" prints no decimals.
        int precision = 0;
        readWidthOrPrecision(precision);
        // A negative precision from a "*" counts as none given, and the default stays.
        if (precision < 0) return false;
        m_out.precision(precision);
        return true;
    }

    // Leaves the value alone and returns false when neither a digit nor a "*" is at the cursor.
    bool readWidthOrPrecision(int& value)
    {
        if (IsDigit(*m_cursor)) {
            value = ReadNumber();
            return true;
        }
        if (*m_cursor != '*') return false;
        ++m_cursor;
        int index;
        // In a positional text the "*" names its own argument, as in "%1$*2$d", and m_index stays
        // on the one to print.
        if (m_positional) {
            const int position = ReadNumber();
            if (*m_cursor != '$') {
                throw format_error{"tinyformat: Non-positional argument used after a positional one"};
            }
            CheckPosition(position);
            ++m_cursor;
            index = position - 1;
        } else {
            if (m_index >= m_count) {
                throw format_error{"tinyformat: Not enough arguments to read variable width or precision"};
            }
            // Moves on to the next argument, so the width comes before its value: "%*d" takes 8
            // and 42 and prints 42 in width 8.
            index = m_index++;
        }
        FATAL_CHECK(m_args[index].m_value && m_args[index].m_toIntImpl);
        value = m_args[index].m_toIntImpl(m_args[index].m_value);
        return true;
    }

    // True for the letters of integers, whose precision is a minimum of digits.
    bool ApplyConversionCharacter(bool has_precision)
    {
        using std::ios_base;
        const char conversion = *m_cursor;
        // Has to come before strchr(), which also finds the terminator; the cursor would then step
        // past the end of the text.
        if (conversion == '\0') {
            throw format_error{"tinyformat: Conversion spec incorrectly terminated by end of string"};
        }
        ++m_cursor;
        if (std::strchr("XEFGA", conversion)) m_out.setf(ios_base::uppercase);
        switch (conversion) {
        case 'd':
        case 'i':
        case 'u': m_out.setf(ios_base::dec, ios_base::basefield); return true;
        case 'o': m_out.setf(ios_base::oct, ios_base::basefield); return true;
        case 'x':
        case 'X':
        case 'p': m_out.setf(ios_base::hex, ios_base::basefield); return true;
        case 'e':
        case 'E':
            m_out.setf(ios_base::scientific, ios_base::floatfield);
            m_out.setf(ios_base::dec, ios_base::basefield);
            return false;
        case 'f':
        case 'F': m_out.setf(ios_base::fixed, ios_base::floatfield); return false;
        case 'g':
        case 'G': m_out.setf(ios_base::dec, ios_base::basefield); return false;
        case 'a':
        // Both bits together select hexadecimal floating point.
        case 'A': m_out.setf(ios_base::fixed | ios_base::scientific, ios_base::floatfield); return false;
        case 's':
            m_out.setf(ios_base::boolalpha);
            // For text the precision is a maximum: "%.3s" cuts "abcdef" to "abc". Streams cannot
            // do that, so the limit is handed to the argument's own function.
            if (has_precision) m_truncation = static_cast<int>(m_out.precision());
            return false;
        case 'n': throw format_error{"tinyformat: %n conversion spec not supported"};
        default: return false;
        }
    }

    std::ostream& m_out;
    const char* m_cursor;
    const ErasedArg* m_args;
    int m_count;
    int m_index{0};
    // Set by the first "N$" and kept to the end of the text.
    bool m_positional{false};
    // Of the current specification.
    bool m_space_for_plus{false};
    // The most characters to print of the value, or -1 for no limit.
    int m_truncation{-1};
};

} // namespace

void formatArgList(std::ostream& out, const char* format, const ErasedArg* args, int count)
{
    const auto width = out.width();
    const auto precision = out.precision();
    const auto flags = out.flags();
    const auto fill = out.fill();
    Engine{out, format, args, count}.Run();
    out.width(width);
    out.precision(precision);
    out.flags(flags);
    out.fill(fill);
}

std::string FormatErased(const char* format, const ErasedArg* args, int count)
{
    std::ostringstream out;
    formatArgList(out, format, args, count);
    return std::move(out).str();
}

} // namespace tinyformat
