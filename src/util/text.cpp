/*
 * Changes and takes apart short texts: case, characters to drop, line breaks, and a host with its
 * port. The case helpers for a single character know ASCII only; the public functions of the same
 * names are built on them, and so are CapitalizeFirst and the test for letters by which
 * SanitizeText decides. No function here keeps anything between calls.
 */
#include "util/text.h"

#include "util/checks.h"
#include "util/number_parsing.h"

#include <array>
#include <regex>

namespace {

// One row for each SafeCharRule, in the order of its enumerators, since SanitizeText uses the
// number of the rule as the index.
constexpr std::array<std::string_view, 4> SAFE_PUNCTUATION{
    " .,;-_/:?@()",
    " .,;-_?@",
    ".-_",
    "!*'();:@&=+$,/?#[]-_.~%",
};

constexpr char LowercaseAscii(char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; }
constexpr char UppercaseAscii(char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; }

constexpr bool IsLetterOrDigit(char c)
{
    return IsDecimalDigit(c) || (LowercaseAscii(c) >= 'a' && LowercaseAscii(c) <= 'z');
}

} // namespace

void ReplaceAllMatches(std::string& text, const std::string& search, const std::string& substitute)
{
    // An empty expression matches between all characters and would put the substitute there.
    if (!search.empty()) text = std::regex_replace(text, std::regex{search}, substitute);
}

std::string LowercaseAscii(std::string_view text)
{
    std::string result{text};
    for (char& c : result) c = LowercaseAscii(c);
    return result;
}

std::string UppercaseAscii(std::string_view text)
{
    std::string result{text};
    for (char& c : result) c = UppercaseAscii(c);
    return result;
}

std::string CapitalizeFirst(std::string text)
{
    if (!text.empty()) text[0] = UppercaseAscii(text[0]);
    return text;
}

std::string SanitizeText(std::string_view text, SafeCharRule rule)
{
    const std::string_view punctuation{SAFE_PUNCTUATION.at(static_cast<std::size_t>(rule))};
    std::string result;
    std::copy_if(text.begin(), text.end(), std::back_inserter(result),
                 [&](char c) { return IsLetterOrDigit(c) || punctuation.find(c) != punctuation.npos; });
    return result;
}

std::string WrapParagraph(std::string_view text, std::size_t width, std::size_t indent)
{
    FATAL_CHECK(width >= indent);
    constexpr std::string_view BREAKS{" \n"};
    std::string result;
    std::size_t position = 0;
    std::size_t indented = 0;
    while (position < text.size()) {
        const std::size_t line_end = std::min(text.find('\n', position), text.size());
        const std::size_t room = width - indented;
        if (line_end - position <= room) {
            result += text.substr(position, line_end + 1 - position);
            position = line_end + 1;
            indented = 0;
            continue;
        }
        // The place just after the room is searched too, since a blank there ends a line of
        // exactly full width. With width 10 and indent 2, "hello big world" breaks at index 9 and
        // becomes "hello big" and, after two blanks, "world".
        std::size_t end = text.find_last_of(BREAKS, position + room);
        if (end == text.npos || end < position) {
            // A word that is longer than the line stays whole.
            end = text.find_first_of(BREAKS, position);
            if (end == text.npos) return result.append(text.substr(position));
        }
        result.append(text.substr(position, end - position)).push_back('\n');
        indented = text[end] == '\n' ? 0 : indent;
        result.append(indented, ' ');
        position = end + 1;
    }
    return result;
}

bool SplitHostAndPort(std::string_view text, uint16_t& port, std::string& host)
{
    bool valid = true;
    const std::size_t colon = text.rfind(':');
    if (colon != text.npos) {
        const bool bracketed = colon > 0 && text.front() == '[' && text[colon - 1] == ']';
        // A text without brackets and with more than one colon, such as "::1", is an IPv6 address
        // without a port and stays whole.
        const bool only_colon = colon == 0 || text.rfind(':', colon - 1) == text.npos;
        if (bracketed || only_colon) {
            uint16_t number;
            valid = ParseDecimalU16(text.substr(colon + 1), &number);
            if (valid) {
                text = text.substr(0, colon);
                port = number;
                // Port 0 parses, so it is cut off the host and stored, but the result is false.
                valid = number != 0;
            }
        }
    }
    if (text.starts_with('[') && text.ends_with(']')) text = text.substr(1, text.size() - 2);
    host = text;
    return valid;
}
