#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

static_assert(std::numeric_limits<double>::is_iec559);

// The bit pattern of a double, in which files keep it. Every NaN becomes the same positive quiet one.
inline uint64_t PackDouble(double value)
{
    return std::isnan(value) ? 0x7FF8000000000000 : std::bit_cast<uint64_t>(value);
}

inline double UnpackDouble(uint64_t bits)
{
    const double value = std::bit_cast<double>(bits);
    return std::isnan(value) ? std::bit_cast<double>(uint64_t{0x7FF8000000000000}) : value;
}
