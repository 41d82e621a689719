#pragma once

#include "util/format.h"

#include <ostream>
#include <string>
#include <type_traits>

// A text for the user: English for logs and programs beside the user's language.
struct bilingual_str {
    std::string untranslated;
    std::string translated;

    bilingual_str& operator+=(const bilingual_str& other);
    bool operator==(const bilingual_str&) const = default;
};

// Gives a literal in the user's language.
using TranslationFunction = std::string (*)(const char* literal);

// Set once by a program with translations, before it starts other threads; null in all others.
extern TranslationFunction g_translation_function;

// A literal marked for translation; made by Tr().
struct TranslatableText {
    const char* literal;
    const TranslationFunction* translator;

    std::string Translated() const;
    operator std::string() const { return Translated(); }
};

consteval TranslatableText Tr(const char* literal) { return {literal, &g_translation_function}; }

std::ostream& operator<<(std::ostream& out, const TranslatableText& text);

// For texts that are never translated: both forms are the same.
bilingual_str UntranslatedString(const std::string& text);
bilingual_str TranslatedLiteralToBilingual(const TranslatableText& text);

bilingual_str operator+(const TranslatableText& left, const bilingual_str& right);
bilingual_str operator+(const bilingual_str& left, const TranslatableText& right);
bilingual_str operator+(bilingual_str left, const bilingual_str& right);

namespace tinyformat {

// A translatable format literal, counted against its arguments when the program is compiled.
template <int ArgumentCount>
struct TranslatableFormat {
    const char* format;
    TranslatableText text;
    consteval TranslatableFormat(TranslatableText translatable)
        : format{translatable.literal}, text{translatable}
    {
        if (!FormatFitsArguments(format, ArgumentCount)) throw "the format does not fit its arguments";
    }
};

template <typename T>
const auto& UntranslatedArgument(const T& argument)
{
    if constexpr (std::is_same_v<T, bilingual_str>) {
        return argument.untranslated;
    } else {
        return argument;
    }
}

template <typename T>
const auto& TranslatedArgument(const T& argument)
{
    if constexpr (std::is_same_v<T, bilingual_str>) {
        return argument.translated;
    } else {
        return argument;
    }
}

// Formats a text in both languages: formatBilingual(Tr("Cannot open %s."), path). Arguments may be bilingual.
template <typename... Args>
bilingual_str formatBilingual(TranslatableFormat<sizeof...(Args)> format, const Args&... args)
{
    std::string untranslated{formatString(RuntimeFormat{format.format}, UntranslatedArgument(args)...)};
    const std::string translated_format{format.text.Translated()};
    return {std::move(untranslated),
            formatString(RuntimeFormat{translated_format}, TranslatedArgument(args)...)};
}

} // namespace tinyformat
