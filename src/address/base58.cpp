#include "address/base58.h"

#include "serialize/hash.h"
#include "util/cleanse.h"
#include "util/uint256.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>

namespace {

constexpr std::string_view ALPHABET{"123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz"};
constexpr std::string_view WHITE_SPACE{" \t\n\v\f\r"};
constexpr size_t CHECKSUM_SIZE = 4;

constexpr std::array<int8_t, 256> DIGITS = [] {
    std::array<int8_t, 256> digits{};
    digits.fill(-1);
    for (size_t value = 0; value < ALPHABET.size(); ++value)
        digits[static_cast<unsigned char>(ALPHABET[value])] = static_cast<int8_t>(value);
    return digits;
}();

// A big-endian number in a base of up to 256, and how many of its digits are in use.
class BigNumber
{
public:
    BigNumber(int base, size_t capacity) : m_base{base}, m_digits(capacity) {}
    // The number may be a private key.
    ~BigNumber() { CleanseMemory(m_digits.data(), m_digits.size()); }
    BigNumber(const BigNumber&) = delete;
    BigNumber& operator=(const BigNumber&) = delete;

    void MultiplyAdd(int factor, int addend)
    {
        int carry = addend;
        size_t visited = 0;
        for (auto digit = m_digits.rbegin(); digit != m_digits.rend() && (carry != 0 || visited < m_used);
             ++digit, ++visited) {
            carry += factor * *digit;
            *digit = static_cast<unsigned char>(carry % m_base);
            carry /= m_base;
        }
        m_used = visited;
    }

    std::span<const unsigned char> Digits() const { return std::span{m_digits}.last(m_used); }

private:
    int m_base;
    std::vector<unsigned char> m_digits;
    size_t m_used{0};
};

std::array<unsigned char, CHECKSUM_SIZE> Checksum(std::span<const unsigned char> payload)
{
    const uint256 hash = DoubleSha256(payload);
    std::array<unsigned char, CHECKSUM_SIZE> checksum;
    std::copy_n(hash.begin(), CHECKSUM_SIZE, checksum.begin());
    return checksum;
}

} // namespace

std::string Base58Encode(std::span<const unsigned char> bytes)
{
    const auto first = std::find_if(bytes.begin(), bytes.end(), [](unsigned char byte) { return byte != 0; });
    const size_t zeros = first - bytes.begin();
    const std::span rest = bytes.subspan(zeros);

    BigNumber number{58, rest.size() * 138 / 100 + 1};
    for (const unsigned char byte : rest) number.MultiplyAdd(256, byte);
    std::string text(zeros, ALPHABET[0]);
    for (const unsigned char digit : number.Digits()) text += ALPHABET[digit];
    return text;
}

bool Base58Decode(std::string_view text, std::vector<unsigned char>& bytes, int max_length)
{
    const size_t limit = std::max(max_length, 0);
    const size_t start = text.find_first_not_of(WHITE_SPACE);
    text.remove_prefix(std::min(start, text.size()));
    text = text.substr(0, text.find_last_not_of(WHITE_SPACE) + 1);

    const size_t zeros = std::min(text.find_first_not_of(ALPHABET[0]), text.size());
    if (zeros > limit) return false;
    text.remove_prefix(zeros);

    BigNumber number{256, text.size() * 733 / 1000 + 1};
    for (const char character : text) {
        const int digit = DIGITS[static_cast<unsigned char>(character)];
        if (digit < 0) return false;
        number.MultiplyAdd(58, digit);
        if (number.Digits().size() + zeros > limit) return false;
    }
    bytes.assign(zeros, 0);
    bytes.insert(bytes.end(), number.Digits().begin(), number.Digits().end());
    return true;
}

std::string Base58CheckEncode(std::span<const unsigned char> payload)
{
    const auto checksum = Checksum(payload);
    std::vector<unsigned char> bytes;
    bytes.reserve(payload.size() + CHECKSUM_SIZE);
    bytes.insert(bytes.end(), payload.begin(), payload.end());
    bytes.insert(bytes.end(), checksum.begin(), checksum.end());
    const std::string text = Base58Encode(bytes);
    CleanseMemory(bytes.data(), bytes.size());
    return text;
}

bool Base58CheckDecode(std::string_view text, std::vector<unsigned char>& payload, int max_length)
{
    if (text.find('\0') != std::string_view::npos) return false;
    const int limit =
        std::min<int>(max_length, std::numeric_limits<int>::max() - CHECKSUM_SIZE) + CHECKSUM_SIZE;
    if (!Base58Decode(text, payload, limit) || payload.size() < CHECKSUM_SIZE) {
        payload.clear();
        return false;
    }
    const std::span content = std::span{payload}.first(payload.size() - CHECKSUM_SIZE);
    const auto checksum = Checksum(content);
    if (!std::equal(checksum.begin(), checksum.end(), payload.end() - CHECKSUM_SIZE)) {
        payload.clear();
        return false;
    }
    payload.resize(content.size());
    return true;
}
