#pragma once

#include <cstdint>

// The ChaCha20 block function written once for one block and for several side by side. `Ops` offers
// Rotate<BITS>(word) for its word type, which adds and xors like uint32_t. Everything is local to the
// including file, which may be compiled for a newer processor.

namespace {

// "expand 32-byte k".
constexpr uint32_t CHACHA20_CONSTANTS[4] = {0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};

template <typename Ops, typename Word>
[[gnu::always_inline]] inline void ChaCha20QuarterRound(Word& a, Word& b, Word& c, Word& d)
{
    a += b;
    d = Ops::template Rotate<16>(d ^ a);
    c += d;
    b = Ops::template Rotate<12>(b ^ c);
    a += b;
    d = Ops::template Rotate<8>(d ^ a);
    c += d;
    b = Ops::template Rotate<7>(b ^ c);
}

template <typename Ops, typename... States>
[[gnu::always_inline]] inline void ChaCha20QuarterRounds(int a, int b, int c, int d, States&... states)
{
    (ChaCha20QuarterRound<Ops>(states[a], states[b], states[c], states[d]), ...);
}

// Several states go through the rounds in step, so that one works while another waits for a result.
template <typename Ops, typename... States>
[[gnu::always_inline]] inline void ChaCha20Rounds(States&... states)
{
    for (int double_round = 0; double_round < 10; ++double_round) {
        ChaCha20QuarterRounds<Ops>(0, 4, 8, 12, states...);
        ChaCha20QuarterRounds<Ops>(1, 5, 9, 13, states...);
        ChaCha20QuarterRounds<Ops>(2, 6, 10, 14, states...);
        ChaCha20QuarterRounds<Ops>(3, 7, 11, 15, states...);
        ChaCha20QuarterRounds<Ops>(0, 5, 10, 15, states...);
        ChaCha20QuarterRounds<Ops>(1, 6, 11, 12, states...);
        ChaCha20QuarterRounds<Ops>(2, 7, 8, 13, states...);
        ChaCha20QuarterRounds<Ops>(3, 4, 9, 14, states...);
    }
}

} // namespace
