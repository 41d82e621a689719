#pragma once

#include "crypto/chacha20_rounds.h"

#include <cstdint>

// ChaCha20 for several blocks side by side: a vector holds one word of every block. `Lanes` offers its vector
// type Words, the BLOCK_NUMBERS that its lanes stand for, and Rotate<BITS>(words). Everything is local to the
// including file, which is compiled for a newer processor.

#define CHACHA20_INLINE [[gnu::always_inline]] inline

namespace {

// The state before the rounds, which is added to the state behind them as well.
template <typename Lanes, typename Words>
CHACHA20_INLINE void AddInitialState(Words (&state)[16], const uint32_t* words, uint32_t first_block = 0)
{
    for (int i = 0; i < 4; ++i) state[i] += CHACHA20_CONSTANTS[i];
    for (int i = 0; i < 12; ++i) state[4 + i] += words[i];
    const Words block_numbers = Lanes::BLOCK_NUMBERS + first_block;
    state[12] += block_numbers;
    // A comparison gives all ones, which is -1: blocks behind the end of the counter carry into the nonce.
    state[13] -= reinterpret_cast<Words>(words[8] + block_numbers < block_numbers);
}

} // namespace
