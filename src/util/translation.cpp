/*
 * Builds texts that carry English and the user's language side by side, and joins them so that
 * both forms grow together. A marked literal is translated when it is used, not when it is marked,
 * because it holds the address of the function pointer.
 */
#include "util/translation.h"

#include <utility>

TranslationFunction g_translation_function{nullptr};

bilingual_str& bilingual_str::operator+=(const bilingual_str& other)
{
    untranslated += other.untranslated;
    translated += other.translated;
    return *this;
}

std::string TranslatableText::Translated() const
{
    // Stays English when the literal has no translator or the program has set no function.
    return translator && *translator ? (*translator)(literal) : literal;
}

std::ostream& operator<<(std::ostream& out, const TranslatableText& text) { return out << text.Translated(); }

bilingual_str UntranslatedString(const std::string& text) { return {text, text}; }

bilingual_str TranslatedLiteralToBilingual(const TranslatableText& text)
{
    return {text.literal, text.Translated()};
}

bilingual_str operator+(bilingual_str left, const bilingual_str& right)
{
    left += right;
    return left;
}

bilingual_str operator+(const TranslatableText& left, const bilingual_str& right)
{
    return TranslatedLiteralToBilingual(left) + right;
}

bilingual_str operator+(const bilingual_str& left, const TranslatableText& right)
{
    return left + TranslatedLiteralToBilingual(right);
}
