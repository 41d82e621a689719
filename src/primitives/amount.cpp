#include "primitives/amount.h"

#include "util/format.h"
#include "util/number_parsing.h"

#include <algorithm>
#include <cstddef>
#include <limits>

CAmount AddSaturating(CAmount a, CAmount b)
{
    constexpr CAmount GREATEST = std::numeric_limits<CAmount>::max();
    return static_cast<CAmount>(std::clamp<__int128>(static_cast<__int128>(a) + b, -GREATEST, GREATEST));
}

std::optional<CAmount> ParseCoinAmount(std::string_view text)
{
    constexpr size_t LARGEST_WHOLE_DIGITS = 10;

    text = TrimWhitespace(text);
    if (text.empty()) return std::nullopt;
    const size_t point = text.find('.');
    const std::string_view whole = text.substr(0, point);
    const std::string_view decimals = point == text.npos ? std::string_view{} : text.substr(point + 1);
    if (whole.size() > LARGEST_WHOLE_DIGITS) return std::nullopt;

    CAmount amount = 0;
    for (const char digit : whole) {
        if (!IsDecimalDigit(digit)) return std::nullopt;
        amount = amount * 10 + (digit - '0') * COIN;
    }
    CAmount weight = COIN;
    for (const char digit : decimals) {
        weight /= 10;
        if (!IsDecimalDigit(digit) || weight == 0) return std::nullopt;
        amount += (digit - '0') * weight;
    }
    if (!MoneyRange(amount)) return std::nullopt;
    return amount;
}

std::string FormatCoinAmount(CAmount amount)
{
    CAmount coins = amount / COIN;
    CAmount quarks = amount % COIN;
    if (amount < 0) {
        coins = -coins;
        quarks = -quarks;
    }
    std::string text = tinyformat::formatString("%d.%08d", coins, quarks);
    while (text.back() == '0' && IsDecimalDigit(text[text.size() - 3])) text.pop_back();
    return amount < 0 ? "-" + text : text;
}
