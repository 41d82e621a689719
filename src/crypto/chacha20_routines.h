#pragma once

#include <cstdint>

// Encrypts as many blocks of 64 bytes at once as its name says, without `in` writing the keystream itself.
// The input may be the output. The state words are the key, the counter and the nonce; advancing the counter
// is left to the caller.
using ChaCha20Routine = void(const uint32_t* words, const unsigned char* in, unsigned char* out);

// Each of these needs the processor feature in its name.
ChaCha20Routine ChaCha20EightWayAvx2;
ChaCha20Routine ChaCha20ThirtyTwoWayAvx512;
