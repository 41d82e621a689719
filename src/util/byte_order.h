/*
 * Reads and writes integers of 16, 32 and 64 bits as raw bytes. The host is required to be
 * little-endian, so that order is a plain copy and big-endian access adds a byte swap.
 */
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

// Loads and stores of integers in a fixed byte order, at any address.

static_assert(std::endian::native == std::endian::little);

// Copying with memcpy avoids the alignment and aliasing trouble of a pointer cast. The source must
// hold sizeof(Integer) readable bytes.
template <typename Integer>
Integer LoadInteger(const unsigned char* source)
{
    Integer value;
    std::memcpy(&value, source, sizeof(value));
    return value;
}

inline uint16_t ReadLittleEndian16(const unsigned char* source) { return LoadInteger<uint16_t>(source); }
inline uint32_t ReadLittleEndian32(const unsigned char* source) { return LoadInteger<uint32_t>(source); }
inline uint64_t ReadLittleEndian64(const unsigned char* source) { return LoadInteger<uint64_t>(source); }

// The bytes 0x12 0x34 load as 0x3412, and the swap makes that 0x1234.
inline uint16_t ReadBigEndian16(const unsigned char* source)
{
    return __builtin_bswap16(LoadInteger<uint16_t>(source));
}
inline uint32_t ReadBigEndian32(const unsigned char* source)
{
    return __builtin_bswap32(LoadInteger<uint32_t>(source));
}
inline uint64_t ReadBigEndian64(const unsigned char* source)
{
    return __builtin_bswap64(LoadInteger<uint64_t>(source));
}

// The destination needs room for the full width of the value; no length is checked.
inline void WriteLittleEndian16(unsigned char* destination, uint16_t value)
{
    std::memcpy(destination, &value, 2);
}
inline void WriteLittleEndian32(unsigned char* destination, uint32_t value)
{
    std::memcpy(destination, &value, 4);
}
inline void WriteLittleEndian64(unsigned char* destination, uint64_t value)
{
    std::memcpy(destination, &value, 8);
}

// Swaps first, so that the little-endian store puts the highest byte at the lowest address.
inline void WriteBigEndian16(unsigned char* destination, uint16_t value)
{
    WriteLittleEndian16(destination, __builtin_bswap16(value));
}
inline void WriteBigEndian32(unsigned char* destination, uint32_t value)
{
    WriteLittleEndian32(destination, __builtin_bswap32(value));
}
inline void WriteBigEndian64(unsigned char* destination, uint64_t value)
{
    WriteLittleEndian64(destination, __builtin_bswap64(value));
}
