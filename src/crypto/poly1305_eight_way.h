#pragma once

#include <cstddef>
#include <cstdint>

// Takes blocks of 16 bytes into the sum `h` under the key `r`, needing AVX-512 with IFMA. `blocks` is a
// multiple of eight and not zero. Numbers are in limbs of 44, 44 and 42 bits; those of `h` may hold three
// bits more.
void Poly1305EightWayAvx512(uint64_t (&h)[3], const uint64_t (&r)[3], const unsigned char* data,
                            size_t blocks);
