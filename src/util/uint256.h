#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// An opaque value of fixed width, such as a hash.
//
// Byte 0 is the least significant one when the value is read as a number; texts show the number, so they
// begin with the last byte. Values order by their stored bytes from byte 0 on, which is not their numeric
// order.
template <unsigned BITS>
class FixedBlob
{
    static_assert(BITS % 8 == 0);

public:
    static constexpr size_t WIDTH = BITS / 8;

    constexpr FixedBlob() = default;
    // The span must hold exactly WIDTH bytes.
    explicit FixedBlob(std::span<const unsigned char> vch);

    constexpr bool IsNull() const
    {
        for (const unsigned char byte : m_bytes) {
            if (byte != 0) return false;
        }
        return true;
    }
    constexpr void SetNull() { m_bytes.fill(0); }

    std::string GetHex() const;
    std::string ToString() const { return GetHex(); }
    // Reads whatever number the text begins with, blanks and one "0x" skipped; zero when there is none.
    void SetHexLenient(std::string_view text);

    constexpr unsigned char* data() { return m_bytes.data(); }
    constexpr const unsigned char* data() const { return m_bytes.data(); }
    constexpr unsigned char* begin() { return data(); }
    constexpr const unsigned char* begin() const { return data(); }
    constexpr unsigned char* end() { return data() + WIDTH; }
    constexpr const unsigned char* end() const { return data() + WIDTH; }
    static constexpr size_t size() { return WIDTH; }

    friend bool operator==(const FixedBlob& a, const FixedBlob& b)
    {
        return std::memcmp(a.data(), b.data(), WIDTH) == 0;
    }
    friend std::strong_ordering operator<=>(const FixedBlob& a, const FixedBlob& b)
    {
        return std::memcmp(a.data(), b.data(), WIDTH) <=> 0;
    }

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        sink.write(std::span<const unsigned char>{m_bytes});
    }
    template <typename Source>
    void Unserialize(Source& source)
    {
        source.read(std::span<unsigned char>{m_bytes});
    }

private:
    std::array<unsigned char, WIDTH> m_bytes{};
};

extern template class FixedBlob<160>;
extern template class FixedBlob<256>;

class Blob160 : public FixedBlob<160>
{
public:
    using FixedBlob::FixedBlob;
};

class uint256 : public FixedBlob<256>
{
public:
    using FixedBlob::FixedBlob;
    constexpr uint256() = default;
    // A constant with all its 64 digits, in lower case.
    consteval explicit uint256(std::string_view hex)
    {
        if (hex.size() != 2 * WIDTH) throw "a constant needs every digit";
        for (size_t i = 0; i < WIDTH; ++i) {
            data()[WIDTH - 1 - i] =
                static_cast<unsigned char>(ConstantDigit(hex[2 * i]) << 4 | ConstantDigit(hex[2 * i + 1]));
        }
    }

private:
    static consteval unsigned ConstantDigit(char digit)
    {
        if (digit >= '0' && digit <= '9') return digit - '0';
        if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
        throw "a constant is written in lower-case hexadecimal digits";
    }
};

// Takes exactly 64 hexadecimal digits.
std::optional<uint256> ParseUint256Hex(std::string_view text);
// Takes what a user types: up to 64 hexadecimal digits, after "0x" or not; missing leading digits count as
// zero.
std::optional<uint256> ParseUint256UserHex(std::string_view text);
