/*
 * Turns bytes into base-58 text and back, plainly or with a four-byte checksum behind the payload.
 * Both directions gather input digits into groups, feed them to a BigNumber that holds the value
 * in the other base, and then split its digits into characters or bytes. Leading zero bytes add
 * nothing to a number's value, so they are counted apart and stand as leading '1' characters. The
 * checked functions wrap the plain ones, and working buffers that may hold a private key are wiped
 * after use.
 */
#include "address/base58.h"

#include "serialize/hash.h"
#include "util/cleanse.h"
#include "util/number_parsing.h"
#include "util/uint256.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <utility>

namespace {

constexpr std::string_view ALPHABET{"123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz"};
constexpr size_t CHECKSUM_SIZE = 4;

// Indexed by any byte value, with -1 for characters outside the alphabet. Callers must cast to
// unsigned char first, since a negative char would index before the table.
constexpr std::array<int8_t, 256> DIGITS = [] {
    std::array<int8_t, 256> digits{};
    digits.fill(-1);
    for (size_t value = 0; value < ALPHABET.size(); ++value)
        digits[static_cast<unsigned char>(ALPHABET[value])] = static_cast<int8_t>(value);
    return digits;
}();

// Bytes are worked on in groups of 4, characters in groups of 5: either fits into 32 bits.
constexpr uint64_t BYTE_GROUP = uint64_t{1} << 32;
// 58^5 is 656356768 and below 2^32, while 58^6 would no longer fit.
constexpr uint64_t CHARACTER_GROUP = uint64_t{58} * 58 * 58 * 58 * 58;

// A big-endian number.
template <uint64_t BASE>
class BigNumber
{
public:
    // The capacity must suffice for the largest value to come, because MultiplyAdd drops a carry
    // that runs past the front. The vector never grows, so no unwiped copy is left behind.
    explicit BigNumber(size_t capacity) : m_digits(capacity) {}
    // The number may be a private key.
    ~BigNumber() { CleanseMemory(m_digits.data(), m_digits.size() * sizeof(uint32_t)); }
    BigNumber(const BigNumber&) = delete;
    BigNumber& operator=(const BigNumber&) = delete;

    // Replaces the number by number * factor + addend, from the last digit to the first. With the
    // two group sizes used here, one as factor and the other as BASE, the sum stays below 2^62.
    void MultiplyAdd(uint64_t factor, uint64_t addend)
    {
        uint64_t carry = addend;
        size_t visited = 0;
        // Runs over the digits in use and then on while a carry is left, which is how the number
        // gets longer.
        for (auto digit = m_digits.rbegin(); digit != m_digits.rend() && (carry != 0 || visited < m_used);
             ++digit, ++visited) {
            carry += factor * *digit;
            *digit = static_cast<uint32_t>(carry % BASE);
            carry /= BASE;
        }
        m_used = visited;
    }

    // Most significant digit first, and empty while the number is zero. The span points into this
    // object and must not outlive it.
    std::span<const uint32_t> Digits() const { return std::span{m_digits}.last(m_used); }

private:
    std::vector<uint32_t> m_digits;
    size_t m_used{0};
};

std::array<unsigned char, CHECKSUM_SIZE> Checksum(std::span<const unsigned char> payload)
{
    const uint256 hash = DoubleSha256(payload);
    std::array<unsigned char, CHECKSUM_SIZE> checksum;
    std::copy_n(hash.begin(), CHECKSUM_SIZE, checksum.begin());
    return checksum;
}

bool EndsWithChecksum(std::span<const unsigned char> bytes)
{
    if (bytes.size() < CHECKSUM_SIZE) return false;
    const auto checksum = Checksum(bytes.first(bytes.size() - CHECKSUM_SIZE));
    return std::equal(checksum.begin(), checksum.end(), bytes.end() - CHECKSUM_SIZE);
}

} // namespace

// For the bytes 00 61, one zero is set aside and 0x61 = 97 = 1 * 58 + 39 becomes the group
// "1112g". Dropping its three filler characters leaves "12g".
std::string Base58Encode(std::span<const unsigned char> bytes)
{
    const auto first = std::find_if(bytes.begin(), bytes.end(), [](unsigned char byte) { return byte != 0; });
    const size_t zeros = first - bytes.begin();
    const std::span rest = bytes.subspan(zeros);

    // A digit below 58^5 holds a little over 29 bits, so this rounds up to enough digits: 25 bytes
    // give 200 / 29 + 1 = 7.
    BigNumber<CHARACTER_GROUP> number{rest.size() * 8 / 29 + 1};
    uint64_t group = 0;
    for (size_t left = rest.size(); left > 0;) {
        group = group << 8 | rest[rest.size() - left];
        // Groups are aligned to the end, so only the first can be short: 25 bytes make one group
        // of 1 and six of 4. Multiplying by the full group size does no harm there, as the number
        // is still zero.
        if (--left % 4 != 0) continue;
        number.MultiplyAdd(BYTE_GROUP, group);
        group = 0;
    }

    std::string text(zeros, ALPHABET[0]);
    text.reserve(zeros + number.Digits().size() * 5);
    for (uint32_t digit : number.Digits()) {
        std::array<char, 5> characters;
        for (auto character = characters.rbegin(); character != characters.rend(); ++character) {
            *character = ALPHABET[digit % 58];
            digit /= 58;
        }
        text.append(characters.data(), characters.size());
    }
    // The first group may begin with zeros that are none of the bytes'.
    text.erase(zeros, std::min(text.find_first_not_of(ALPHABET[0], zeros), text.size()) - zeros);
    return text;
}

bool Base58Decode(std::string_view text, std::vector<unsigned char>& bytes, int max_length)
{
    const size_t limit = std::max(max_length, 0);
    text = TrimWhitespace(text);
    const size_t zeros = std::min(text.find_first_not_of(ALPHABET[0]), text.size());
    if (zeros > limit) return false;
    text.remove_prefix(zeros);

    // A character holds less than 6 bits, so 6 bits for each is enough room.
    BigNumber<BYTE_GROUP> number{text.size() * 6 / 32 + 1};
    uint64_t group = 0;
    for (size_t left = text.size(); left > 0;) {
        const int digit = DIGITS[static_cast<unsigned char>(text[text.size() - left])];
        if (digit < 0) return false;
        group = group * 58 + digit;
        if (--left % 5 != 0) continue;
        // The first remaining character is not '1', so the first group is not zero and Digits()
        // has at least one entry from here on. The subtraction below relies on that.
        number.MultiplyAdd(CHARACTER_GROUP, group);
        group = 0;
        // Long texts are given up early.
        if ((number.Digits().size() - 1) * 4 + zeros >= limit) return false;
    }

    std::vector<unsigned char> decoded(zeros);
    // Growing would leave copies behind that nobody wipes.
    decoded.reserve(zeros + number.Digits().size() * sizeof(uint32_t));
    for (const uint32_t digit : number.Digits()) {
        for (int shift = 24; shift >= 0; shift -= 8) {
            const auto byte = static_cast<unsigned char>(digit >> shift);
            // Skips the zero bytes at the top of the first digit only: 0x00000061 gives the single
            // byte 61.
            if (byte != 0 || decoded.size() > zeros) decoded.push_back(byte);
        }
    }
    // The early check counts just the digits after the first as full, so the exact size is still
    // to be tested.
    if (decoded.size() > limit) {
        CleanseMemory(decoded.data(), decoded.size());
        return false;
    }
    bytes = std::move(decoded);
    return true;
}

std::string Base58CheckEncode(std::span<const unsigned char> payload)
{
    const auto checksum = Checksum(payload);
    std::vector<unsigned char> bytes;
    // Reserving room for everything keeps the inserts from reallocating and leaving an unwiped
    // copy of the payload.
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
    // The limit counts the payload alone, so 21 allows 25 decoded bytes. Capping it before the
    // addition avoids an overflow near the largest int.
    const int limit =
        std::min<int>(max_length, std::numeric_limits<int>::max() - CHECKSUM_SIZE) + CHECKSUM_SIZE;
    if (!Base58Decode(text, payload, limit) || !EndsWithChecksum(payload)) {
        // A private key with a typing error is still nearly the key.
        CleanseMemory(payload.data(), payload.size());
        // Unlike Base58Decode, a failure here always empties the caller's vector, even of what it
        // held before the call.
        payload.clear();
        return false;
    }
    payload.erase(payload.end() - CHECKSUM_SIZE, payload.end());
    return true;
}
