#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Text is a row of bytes here: cases and character classes are ASCII only, whatever the locale.

// The pieces between separators, n + 1 for n separators; `separators` is a set of characters. Pieces are
// copies by default; std::string_view and std::span<const char> point into `text`.
template <typename Piece = std::string>
std::vector<Piece> SplitText(std::string_view text, std::string_view separators)
{
    std::vector<Piece> pieces;
    std::size_t start = 0;
    while (true) {
        const std::size_t end = std::min(text.find_first_of(separators, start), text.size());
        pieces.emplace_back(text.data() + start, end - start);
        if (end == text.size()) return pieces;
        start = end + 1;
    }
}

template <typename Piece = std::string>
std::vector<Piece> SplitText(std::string_view text, char separator)
{
    return SplitText<Piece>(text, std::string_view{&separator, 1});
}

template <typename Texts>
std::string JoinTexts(const Texts& texts, std::string_view separator = ", ")
{
    std::string joined;
    bool first = true;
    for (const auto& text : texts) {
        if (!std::exchange(first, false)) joined += separator;
        joined += text;
    }
    return joined;
}

// `search` is an ECMAScript regular expression and `substitute` its replacement pattern: never feed either
// from outside.
void ReplaceAllMatches(std::string& text, const std::string& search, const std::string& substitute);

std::string LowercaseAscii(std::string_view text);
std::string UppercaseAscii(std::string_view text);
std::string CapitalizeFirst(std::string text);

// What SanitizeText lets through beside letters and digits.
enum class SafeCharRule {
    DEFAULT,
    USER_AGENT_COMMENT,
    FILE_NAME,
    URI,
};

// Drops every character that the rule does not allow.
std::string SanitizeText(std::string_view text, SafeCharRule rule = SafeCharRule::DEFAULT);

// Breaks lines at blanks; continuation lines start with `indent` blanks, which count as part of the width.
std::string WrapParagraph(std::string_view text, std::size_t width = 79, std::size_t indent = 0);

// Splits "host:port" and takes the brackets off an IPv6 host. `port` keeps its value when the text has none.
// False for a port that is no number from 1 to 65535.
bool SplitHostAndPort(std::string_view text, uint16_t& port, std::string& host);

// Decimal digits without grouping, whatever the locale.
template <typename Integer>
std::string ToStringClassic(Integer value)
{
    return std::to_string(value);
}

template <typename Bytes, typename Prefix>
bool StartsWithBytes(const Bytes& bytes, const Prefix& prefix)
{
    return bytes.size() >= prefix.size() && std::equal(prefix.begin(), prefix.end(), bytes.begin());
}
