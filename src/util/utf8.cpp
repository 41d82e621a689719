/*
 * Measures the UTF-8 character at the start of a text by looking up its first byte in a table of
 * forms. IsValidUtf8 takes off one character after another until the text is empty or a piece does
 * not fit; an empty text is valid.
 */
#include "util/utf8.h"

std::size_t Utf8CharacterSize(std::string_view text)
{
    // The second byte says whether the character has a shorter form, is half of a pair, or does not exist.
    struct Form {
        unsigned char first;
        unsigned char last;
        std::size_t size;
        unsigned char second_first{0x80};
        unsigned char second_last{0xbf};
    };
    static constexpr Form FORMS[]{
        {0x00, 0x7f, 1},
        {0xc2, 0xdf, 2},
        {0xe0, 0xe0, 3, 0xa0},
        {0xe1, 0xec, 3},
        {0xed, 0xed, 3, 0x80, 0x9f},
        {0xee, 0xef, 3},
        {0xf0, 0xf0, 4, 0x90},
        {0xf1, 0xf3, 4},
        {0xf4, 0xf4, 4, 0x80, 0x8f},
    };
    const auto is_between = [&](std::size_t position, unsigned char first, unsigned char last) {
        const auto byte = static_cast<unsigned char>(text[position]);
        return byte >= first && byte <= last;
    };
    for (const Form& form : FORMS) {
        // The ranges of first bytes do not overlap, so a character that is cut short fits no later
        // row either and gives 0.
        if (text.size() < form.size || !is_between(0, form.first, form.last)) continue;
        // The first byte has settled the row, so a wrong second byte is final: e0 80 80 fails
        // here, because after e0 the second byte must be at least a0.
        if (form.size > 1 && !is_between(1, form.second_first, form.second_last)) return 0;
        for (std::size_t i = 2; i < form.size; ++i) {
            if (!is_between(i, 0x80, 0xbf)) return 0;
        }
        return form.size;
    }
    return 0;
}

bool IsValidUtf8(std::string_view text)
{
    while (!text.empty()) {
        const std::size_t size = Utf8CharacterSize(text);
        if (size == 0) return false;
        text.remove_prefix(size);
    }
    return true;
}
