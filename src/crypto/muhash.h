#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// A number modulo the prime 2^3072 - 1103717. Between operations it may stand unreduced, below 2^3072.
class BigNum3072
{
public:
    static constexpr size_t BYTE_SIZE = 384;
    static constexpr size_t LIMBS = 48;

    BigNum3072() { SetToOne(); }
    explicit BigNum3072(std::span<const unsigned char, BYTE_SIZE> bytes);
    std::array<unsigned char, BYTE_SIZE> ToBytes() const;

    void SetToOne();
    bool IsOverflow() const;
    // Subtracts the prime; only for a value that overflows.
    void FullReduce();
    void Multiply(const BigNum3072& a);
    // Fully reduced when it returns.
    void Divide(const BigNum3072& a);
    // Takes variable time. The value must be reduced.
    BigNum3072 Inverse() const;

private:
    // The least significant limb comes first.
    std::array<uint64_t, LIMBS> m_limbs;
};

// A hash of a multiset of byte strings, to which elements are added and removed in any order.
class MultisetHash3072
{
public:
    MultisetHash3072() = default;
    explicit MultisetHash3072(std::span<const unsigned char> data);

    MultisetHash3072& Insert(std::span<const unsigned char> data);
    MultisetHash3072& Remove(std::span<const unsigned char> data);
    MultisetHash3072& operator*=(const MultisetHash3072& other);
    MultisetHash3072& operator/=(const MultisetHash3072& other);
    // Writes 32 bytes; the object goes on representing the same set.
    void Finalize(unsigned char* out);

    template <typename Stream>
    void Serialize(Stream& stream) const
    {
        stream.write(std::span<const unsigned char>{m_numerator.ToBytes()});
        stream.write(std::span<const unsigned char>{m_denominator.ToBytes()});
    }

    template <typename Stream>
    void Unserialize(Stream& stream)
    {
        std::array<unsigned char, BigNum3072::BYTE_SIZE> bytes;
        stream.read(std::span<unsigned char>{bytes});
        m_numerator = BigNum3072{bytes};
        stream.read(std::span<unsigned char>{bytes});
        m_denominator = BigNum3072{bytes};
    }

private:
    BigNum3072 m_numerator;
    BigNum3072 m_denominator;
};
