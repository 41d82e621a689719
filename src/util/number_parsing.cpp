/*
 * Turns text into integers: plain decimals, JSON numbers scaled by a power of ten, and sizes with
 * a unit letter. Plain numbers and sizes end in ParseIntegral, which must use up the whole text.
 * Scaled numbers go through ScaledDecimalParser, whose readers eat the text from the front in a
 * fixed order and collect mantissa, zeros, fraction length and exponent, which Parse then joins.
 * Failure shows in the return value, and a caller's output is written only on success.
 */
#include "util/number_parsing.h"

namespace {

constexpr std::string_view WHITESPACE{" \t\n\v\f\r"};

template <typename Integer>
bool ParseDecimal(std::string_view text, Integer* value)
{
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        // Without this, "+-5" would pass for signed types, as ParseIntegral takes the minus that
        // is left.
        if (text.starts_with('-')) return false;
    }
    const std::optional<Integer> parsed{ParseIntegral<Integer>(text)};
    if (parsed && value) *value = *parsed;
    return parsed.has_value();
}

// Reads a JSON number as an integer times a power of ten.
class ScaledDecimalParser
{
public:
    explicit ScaledDecimalParser(std::string_view text) : m_text{text} {}

    // Good for one call per object, since the readers consume m_text and add to the fields. With 8
    // decimals "1.50" leaves mantissa 15, one pending zero and two fraction digits: the scale is 0
    // - 2 + 1 + 8 = 7, the result 150000000.
    std::optional<int64_t> Parse(int decimals)
    {
        const bool negative = Skip('-');
        if (!ReadWholePart() || !ReadFraction() || !ReadExponent() || !m_text.empty()) return std::nullopt;
        const int64_t scale = m_exponent - m_fraction_digits + m_pending_zeros + decimals;
        // The upper bound also keeps the loop short, however large the exponent in the text is.
        if (scale < 0 || scale > 17) return std::nullopt;
        for (int64_t step = 0; step < scale; ++step) {
            if (!MultiplyByTen()) return std::nullopt;
        }
        return negative ? -m_mantissa : m_mantissa;
    }

private:
    // Eighteen nines. It lies well inside int64_t, so neither the added digit nor the change of
    // sign can overflow.
    static constexpr int64_t UPPER_BOUND{999'999'999'999'999'999};

    bool Skip(char c)
    {
        if (!m_text.starts_with(c)) return false;
        m_text.remove_prefix(1);
        return true;
    }

    bool StartsWithDigit() const { return !m_text.empty() && IsDecimalDigit(m_text.front()); }

    char TakeDigit()
    {
        const char digit = m_text.front();
        m_text.remove_prefix(1);
        return digit;
    }

    bool MultiplyByTen()
    {
        // The largest mantissa that passes is seventeen nines; times ten plus a digit 9 that is
        // exactly UPPER_BOUND.
        if (m_mantissa > UPPER_BOUND / 10) return false;
        m_mantissa *= 10;
        return true;
    }

    // Zeros wait until a later digit needs them, so that those at the end cost no range.
    bool TakeMantissaDigit()
    {
        const char digit = TakeDigit();
        if (digit == '0') {
            ++m_pending_zeros;
            return true;
        }
        // One step for each waiting zero and one for the digit itself: in "1002" the 2 meets
        // mantissa 1 and two zeros, and three steps make 1000 before it is added.
        for (; m_pending_zeros >= 0; --m_pending_zeros) {
            if (!MultiplyByTen()) return false;
        }
        // The loop has left -1 here.
        m_pending_zeros = 0;
        m_mantissa += digit - '0';
        return true;
    }

    bool ReadWholePart()
    {
        // A leading zero stands alone, as JSON demands: "012" leaves "12" unread, and Parse fails
        // on the rest.
        if (Skip('0')) return true;
        if (!StartsWithDigit()) return false;
        while (StartsWithDigit()) {
            if (!TakeMantissaDigit()) return false;
        }
        return true;
    }

    bool ReadFraction()
    {
        if (!Skip('.')) return true;
        if (!StartsWithDigit()) return false;
        // Counts zeros too; those still pending at the end cancel out in Parse.
        for (; StartsWithDigit(); ++m_fraction_digits) {
            if (!TakeMantissaDigit()) return false;
        }
        return true;
    }

    bool ReadExponent()
    {
        if (!Skip('e') && !Skip('E')) return true;
        const bool negative = Skip('-');
        if (!negative) Skip('+');
        if (!StartsWithDigit()) return false;
        while (StartsWithDigit()) {
            // Stops before the exponent can overflow, while Parse can still add the other counts
            // to it.
            if (m_exponent > UPPER_BOUND / 10) return false;
            m_exponent = m_exponent * 10 + (TakeDigit() - '0');
        }
        if (negative) m_exponent = -m_exponent;
        return true;
    }

    std::string_view m_text;
    int64_t m_mantissa{0};
    // Zeros read since the last nonzero digit and not yet multiplied into m_mantissa.
    int64_t m_pending_zeros{0};
    int64_t m_fraction_digits{0};
    int64_t m_exponent{0};
};

// 0 stands for "no unit", which ParseSizeWithUnit takes as the sign to use its default.
constexpr uint64_t UnitMultiplier(char unit)
{
    switch (unit) {
    case 'k': return 1'000;
    case 'K': return 1ull << 10;
    case 'm': return 1'000'000;
    case 'M': return 1ull << 20;
    case 'g': return 1'000'000'000;
    case 'G': return 1ull << 30;
    case 't': return 1'000'000'000'000;
    case 'T': return 1ull << 40;
    default: return 0;
    }
}

} // namespace

std::string_view TrimWhitespace(std::string_view text)
{
    const std::size_t first = text.find_first_not_of(WHITESPACE);
    if (first == text.npos) return {};
    // The second search cannot fail once the first has found a character. The result points into
    // the caller's text.
    return text.substr(first, text.find_last_not_of(WHITESPACE) + 1 - first);
}

bool ParseDecimalI32(std::string_view text, int32_t* value) { return ParseDecimal(text, value); }
bool ParseDecimalI64(std::string_view text, int64_t* value) { return ParseDecimal(text, value); }
bool ParseDecimalU8(std::string_view text, uint8_t* value) { return ParseDecimal(text, value); }
bool ParseDecimalU16(std::string_view text, uint16_t* value) { return ParseDecimal(text, value); }
bool ParseDecimalU32(std::string_view text, uint32_t* value) { return ParseDecimal(text, value); }
bool ParseDecimalU64(std::string_view text, uint64_t* value) { return ParseDecimal(text, value); }

bool ParseScaledDecimal(std::string_view text, int decimals, int64_t* value)
{
    const std::optional<int64_t> parsed{ScaledDecimalParser{text}.Parse(decimals)};
    if (parsed && value) *value = *parsed;
    return parsed.has_value();
}

std::optional<uint64_t> ParseSizeWithUnit(std::string_view text, uint64_t default_multiplier)
{
    if (text.empty()) return std::nullopt;
    uint64_t multiplier = UnitMultiplier(text.back());
    if (multiplier != 0) {
        text.remove_suffix(1);
    } else {
        multiplier = default_multiplier;
    }
    const std::optional<uint64_t> number{ParseIntegral<uint64_t>(text)};
    uint64_t size;
    // "5M" gives 5 * 1048576 = 5242880. A lone "k" leaves an empty text, which ParseIntegral
    // refuses.
    if (!number || __builtin_mul_overflow(*number, multiplier, &size)) return std::nullopt;
    return size;
}
