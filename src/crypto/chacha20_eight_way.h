#pragma once

#include <cstddef>
#include <cstdint>

// Encrypts eight blocks of 64 bytes at once, needing AVX2. Without `in` the keystream itself is written. The
// state words are the key, the counter and the nonce; advancing the counter is left to the caller.
void ChaCha20EightWayAvx2(const uint32_t* words, const unsigned char* in, unsigned char* out);
