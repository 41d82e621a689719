#pragma once

#include "util/checks.h"

#include <algorithm>
#include <array>
#include <ostream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>

// printf-style texts from arguments of any type with a stream output. The conversion letter only shapes how
// an argument looks; its type decides what is printed.
namespace tinyformat {

// A format text that does not fit its arguments.
class format_error : public std::runtime_error
{
public:
    explicit format_error(const std::string& message) : std::runtime_error{message} {}
};

// Whether a format text is well formed and uses exactly `count` arguments.
constexpr bool FormatFitsArguments(const char* format, int count);

// Marks a format text that is known only when the program runs. Points at the caller's text.
struct RuntimeFormat {
    const char* text;
    explicit RuntimeFormat(const char* format) : text{format} {}
    explicit RuntimeFormat(const std::string& format) : text{format.c_str()} {}
};

// A format literal, counted against its arguments when the program is compiled.
template <int ArgumentCount>
struct FormatLiteral {
    const char* text;
    consteval FormatLiteral(const char* format) : text{format}
    {
        if (!FormatFitsArguments(format, ArgumentCount)) throw "the format does not fit its arguments";
    }
    FormatLiteral(RuntimeFormat format) : text{format.text} {}
};

// One argument without its type; built on the caller's stack, it points at the caller's object.
struct ErasedArg {
    const void* m_value;
    void (*m_formatImpl)(std::ostream& out, const char* begin, const char* end, int truncation,
                         const void* value);
    int (*m_toIntImpl)(const void* value);

    template <typename T>
    static ErasedArg Of(const T& value);
};

// Writes the formatted text to the stream, whose own settings survive. Throws format_error; what was written
// until then stays in the stream.
void formatArgList(std::ostream& out, const char* format, const ErasedArg* args, int count);

std::string FormatErased(const char* format, const ErasedArg* args, int count);

template <typename... Args>
std::string formatString(FormatLiteral<sizeof...(Args)> format, const Args&... args)
{
    if constexpr (sizeof...(Args) == 0) {
        return FormatErased(format.text, nullptr, 0);
    } else {
        const ErasedArg erased[]{ErasedArg::Of(args)...};
        return FormatErased(format.text, erased, sizeof...(Args));
    }
}

// Writes at most `count` characters of the value's default text, unpadded.
template <typename T>
void formatClipped(std::ostream& out, const T& value, int count)
{
    std::ostringstream clipped;
    clipped << value;
    const std::string_view text{clipped.view()};
    out.write(text.data(), std::min<std::streamsize>(count, std::ssize(text)));
}

template <typename T>
inline constexpr bool IS_CHARACTER{std::is_same_v<T, char> || std::is_same_v<T, signed char> ||
                                   std::is_same_v<T, unsigned char>};

// Writes one argument under the stream state of its conversion specification, which ends before `end`.
template <typename T>
void formatArgValue(std::ostream& out, const char* /*begin*/, const char* end, int truncation,
                    const void* erased)
{
    const T& value = *static_cast<const T*>(erased);
    const char conversion = end[-1];
    if constexpr (IS_CHARACTER<T>) {
        if (std::string_view{"diouxX"}.find(conversion) != std::string_view::npos) {
            out << static_cast<int>(value);
        } else {
            out << static_cast<char>(value);
        }
        return;
    } else {
        if constexpr (std::is_convertible_v<const T&, char>) {
            if (conversion == 'c') {
                out << static_cast<char>(value);
                return;
            }
        }
        if constexpr (std::is_convertible_v<const T&, const void*>) {
            if (conversion == 'p') {
                out << static_cast<const void*>(value);
                return;
            }
        }
        if constexpr (std::is_convertible_v<const T&, const char*>) {
            const char* text = value;
            if (truncation >= 0) {
                if (text) out.write(text, std::find(text, text + truncation, '\0') - text);
            } else {
                out << text;
            }
        } else {
            if (truncation >= 0) {
                formatClipped(out, value, truncation);
            } else {
                out << value;
            }
        }
    }
}

// The argument as a width or precision given by "*".
template <typename T>
int argToInt(const void* erased)
{
    if constexpr (std::is_convertible_v<const T&, int>) {
        return static_cast<int>(*static_cast<const T*>(erased));
    } else {
        throw format_error{
            "tinyformat: Cannot convert from argument type to integer for use as variable width or "
            "precision"};
    }
}

template <typename T>
ErasedArg ErasedArg::Of(const T& value)
{
    return {&value, &formatArgValue<T>, &argToInt<T>};
}

// Follows a format text as formatArgList does, for the compiler.
class FormatChecker
{
public:
    constexpr FormatChecker(const char* format, int count) : m_cursor{format}, m_count{count} {}

    constexpr bool Fits()
    {
        while (*m_cursor) {
            if (*m_cursor++ != '%') continue;
            if (*m_cursor == '%') {
                ++m_cursor;
            } else if (!ReadSpecification()) {
                return false;
            }
        }
        return m_positional || m_used == m_count;
    }

private:
    static constexpr bool IsDigit(char c) { return c >= '0' && c <= '9'; }
    static constexpr bool IsOneOf(char c, std::string_view set) { return set.find(c) != set.npos; }

    constexpr int ReadNumber()
    {
        int number = 0;
        while (IsDigit(*m_cursor)) number = std::min(number * 10 + (*m_cursor++ - '0'), 1'000'000);
        return number;
    }

    // "N$" at the cursor.
    constexpr bool ReadPosition()
    {
        const int position = ReadNumber();
        return *m_cursor++ == '$' && position >= 1 && position <= m_count;
    }

    constexpr bool ReadWidthOrPrecision()
    {
        if (*m_cursor != '*') {
            ReadNumber();
            return true;
        }
        ++m_cursor;
        if (m_positional) return ReadPosition();
        return ++m_used <= m_count;
    }

    constexpr bool ReadSpecification()
    {
        const char* start = m_cursor;
        const int leading = ReadNumber();
        bool has_width = false;
        if (start != m_cursor && *m_cursor == '$') {
            m_cursor = start;
            m_positional = true;
            if (!ReadPosition()) return false;
        } else if (m_positional) {
            return false;
        } else {
            has_width = leading != 0;
        }
        if (!has_width) {
            while (*m_cursor && IsOneOf(*m_cursor, "#0- +")) ++m_cursor;
            if (!ReadWidthOrPrecision()) return false;
        }
        if (*m_cursor == '.') {
            ++m_cursor;
            if (!ReadWidthOrPrecision()) return false;
        }
        while (*m_cursor && IsOneOf(*m_cursor, "hlLjzt")) ++m_cursor;
        if (*m_cursor == '\0' || *m_cursor == 'n') return false;
        ++m_cursor;
        return m_positional || ++m_used <= m_count;
    }

    const char* m_cursor;
    int m_count;
    int m_used{0};
    bool m_positional{false};
};

constexpr bool FormatFitsArguments(const char* format, int count)
{
    return FormatChecker{format, count}.Fits();
}

} // namespace tinyformat
