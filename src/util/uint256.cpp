/*
 * Turns fixed-width values into hexadecimal text and back, reversing the bytes, as texts begin
 * with the most significant one. SetHexLenient does the reading; the two parsers check or pad the
 * text before they call it.
 */
#include "util/uint256.h"

#include "util/checks.h"
#include "util/hex.h"
#include "util/number_parsing.h"

#include <algorithm>

template <unsigned BITS>
FixedBlob<BITS>::FixedBlob(std::span<const unsigned char> vch)
{
    FATAL_CHECK(vch.size() == WIDTH);
    std::copy(vch.begin(), vch.end(), begin());
}

template <unsigned BITS>
std::string FixedBlob<BITS>::GetHex() const
{
    std::array<unsigned char, WIDTH> reversed;
    std::reverse_copy(begin(), end(), reversed.begin());
    return BytesToHex(reversed);
}

template <unsigned BITS>
void FixedBlob<BITS>::SetHexLenient(std::string_view text)
{
    SetNull();
    text = TrimWhitespace(text);
    if (text.starts_with("0x")) text.remove_prefix(2);
    const auto stop = std::find_if(text.begin(), text.end(), [](char c) { return HexDigitValue(c) < 0; });
    const size_t digits = stop - text.begin();
    for (size_t i = 0; i < std::min(digits, 2 * WIDTH); ++i) {
        // Goes from the last digit to the first, two digits to a byte: "1f" puts 15 into byte 0,
        // then adds 1 << 4, giving 0x1f. Of too many digits the leading ones are dropped.
        m_bytes[i / 2] |= HexDigitValue(text[digits - 1 - i]) << (i % 2 * 4);
    }
}

template class FixedBlob<160>;
template class FixedBlob<256>;

std::optional<uint256> ParseUint256Hex(std::string_view text)
{
    if (text.size() != 2 * uint256::WIDTH || !IsHexString(text)) return std::nullopt;
    uint256 value;
    value.SetHexLenient(text);
    return value;
}

std::optional<uint256> ParseUint256UserHex(std::string_view text)
{
    if (text.starts_with("0x")) text.remove_prefix(2);
    if (text.size() > 2 * uint256::WIDTH) return std::nullopt;
    // Padded to full length, so that the strict parser does the checking; an empty text gives
    // zero.
    return ParseUint256Hex(std::string(2 * uint256::WIDTH - text.size(), '0').append(text));
}
