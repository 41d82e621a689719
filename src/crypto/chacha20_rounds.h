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

template <typename Ops, typename Word>
[[gnu::always_inline]] inline void ChaCha20Rounds(Word (&x)[16])
{
    for (int double_round = 0; double_round < 10; ++double_round) {
        ChaCha20QuarterRound<Ops>(x[0], x[4], x[8], x[12]);
        ChaCha20QuarterRound<Ops>(x[1], x[5], x[9], x[13]);
        ChaCha20QuarterRound<Ops>(x[2], x[6], x[10], x[14]);
        ChaCha20QuarterRound<Ops>(x[3], x[7], x[11], x[15]);
        ChaCha20QuarterRound<Ops>(x[0], x[5], x[10], x[15]);
        ChaCha20QuarterRound<Ops>(x[1], x[6], x[11], x[12]);
        ChaCha20QuarterRound<Ops>(x[2], x[7], x[8], x[13]);
        ChaCha20QuarterRound<Ops>(x[3], x[4], x[9], x[14]);
    }
}

} // namespace
