#pragma once

#include "crypto/chacha20_rounds.h"

#include <cstdint>

// ChaCha20 for several blocks side by side: a vector holds one word of every block. `Lanes` offers its vector
// type Words, the BLOCK_NUMBERS that its lanes stand for, and Rotate<BITS>(words). Everything is local to the
// including file, which is compiled for a newer processor.

#define CHACHA20_INLINE [[gnu::always_inline]] inline

namespace {

template <typename Lanes, typename Words = typename Lanes::Words>
CHACHA20_INLINE void ChaCha20Keystream(const uint32_t* words, Words (&x)[16])
{
    Words initial[16];
    for (int i = 0; i < 4; ++i) initial[i] = Words{} + CHACHA20_CONSTANTS[i];
    for (int i = 0; i < 12; ++i) initial[4 + i] = Words{} + words[i];
    initial[12] += Lanes::BLOCK_NUMBERS;
    // A comparison gives all ones, which is -1: blocks behind the end of the counter carry into the nonce.
    initial[13] -= reinterpret_cast<Words>(initial[12] < Lanes::BLOCK_NUMBERS);

    for (int i = 0; i < 16; ++i) x[i] = initial[i];
    ChaCha20Rounds<Lanes>(x);
    for (int i = 0; i < 16; ++i) x[i] += initial[i];
}

} // namespace
