/*
 * Cuts views without copying, so the results live as long as the text beneath them; a prefix or
 * call that does not match leaves the text unchanged.
 */
#include "script/miniscript/text_span.h"

#include <iterator>

bool ConsumePrefix(std::string_view prefix, std::string_view& text)
{
    if (!text.starts_with(prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

bool ConsumeCall(std::string_view name, std::string_view& text)
{
    // The 2 is for the brackets: for the name "pk", "pk()" gives an empty text and "pk(" fails.
    if (text.size() < name.size() + 2 || !text.starts_with(name) || text[name.size()] != '(' ||
        text.back() != ')')
        return false;
    text = text.substr(name.size() + 1, text.size() - name.size() - 2);
    return true;
}

std::string_view TakeArgument(std::string_view& text)
{
    size_t depth = 0;
    size_t length = 0;
    for (; length < text.size(); ++length) {
        const char character = text[length];
        const bool closes = character == ')' || character == '}';
        // Tested before the depth goes down, which therefore stays at zero or above: "a(b,c),d"
        // yields "a(b,c)" and leaves ",d".
        if (depth == 0 && (closes || character == ',')) break;
        if (character == '(' || character == '{') ++depth;
        if (closes) --depth;
    }
    const std::string_view argument = text.substr(0, length);
    text.remove_prefix(length);
    return argument;
}

int FindArgumentEnd(std::string_view text, char end)
{
    const char stops[]{end, ')'};
    const size_t position = text.find_first_of({stops, std::size(stops)});
    return position == text.npos || text[position] != end ? -1 : static_cast<int>(position);
}
