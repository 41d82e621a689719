#pragma once

#include "crypto/keccak.h"

#include <cstddef>
#include <cstdint>

// Keccak-f[1600] written once for a single state and for several side by side. A Lane is uint64_t, or a
// vector with the same lane of every state, and `Ops` offers Xor(a, b), Xor3(a, b, c), Chi(a, b, c) = a ^ (~b
// & c), Rotate<BITS>(a) and Constant(value) for it. Everything is local to the including file, which may be
// compiled for a newer processor.

namespace {

#define KECCAK_INLINE [[gnu::always_inline]] inline

// One round from `a` into `b`.
template <typename Ops, typename Lane>
KECCAK_INLINE void KeccakRound(const Lane (&a)[25], Lane (&b)[25], uint64_t round_constant)
{
    const Lane c0 = Ops::Xor3(a[0], a[5], Ops::Xor3(a[10], a[15], a[20]));
    const Lane c1 = Ops::Xor3(a[1], a[6], Ops::Xor3(a[11], a[16], a[21]));
    const Lane c2 = Ops::Xor3(a[2], a[7], Ops::Xor3(a[12], a[17], a[22]));
    const Lane c3 = Ops::Xor3(a[3], a[8], Ops::Xor3(a[13], a[18], a[23]));
    const Lane c4 = Ops::Xor3(a[4], a[9], Ops::Xor3(a[14], a[19], a[24]));

    const Lane d0 = Ops::Xor(c4, Ops::template Rotate<1>(c1));
    const Lane d1 = Ops::Xor(c0, Ops::template Rotate<1>(c2));
    const Lane d2 = Ops::Xor(c1, Ops::template Rotate<1>(c3));
    const Lane d3 = Ops::Xor(c2, Ops::template Rotate<1>(c4));
    const Lane d4 = Ops::Xor(c3, Ops::template Rotate<1>(c0));

    // Takes one row of the permuted state through chi.
    const auto row = [&b](size_t y, Lane e0, Lane e1, Lane e2, Lane e3, Lane e4)
        __attribute__((always_inline))
    {
        b[y + 0] = Ops::Chi(e0, e1, e2);
        b[y + 1] = Ops::Chi(e1, e2, e3);
        b[y + 2] = Ops::Chi(e2, e3, e4);
        b[y + 3] = Ops::Chi(e3, e4, e0);
        b[y + 4] = Ops::Chi(e4, e0, e1);
    };
    row(0, Ops::Xor(a[0], d0), Ops::template Rotate<44>(Ops::Xor(a[6], d1)),
        Ops::template Rotate<43>(Ops::Xor(a[12], d2)), Ops::template Rotate<21>(Ops::Xor(a[18], d3)),
        Ops::template Rotate<14>(Ops::Xor(a[24], d4)));
    b[0] = Ops::Xor(b[0], Ops::Constant(round_constant));
    row(5, Ops::template Rotate<28>(Ops::Xor(a[3], d3)), Ops::template Rotate<20>(Ops::Xor(a[9], d4)),
        Ops::template Rotate<3>(Ops::Xor(a[10], d0)), Ops::template Rotate<45>(Ops::Xor(a[16], d1)),
        Ops::template Rotate<61>(Ops::Xor(a[22], d2)));
    row(10, Ops::template Rotate<1>(Ops::Xor(a[1], d1)), Ops::template Rotate<6>(Ops::Xor(a[7], d2)),
        Ops::template Rotate<25>(Ops::Xor(a[13], d3)), Ops::template Rotate<8>(Ops::Xor(a[19], d4)),
        Ops::template Rotate<18>(Ops::Xor(a[20], d0)));
    row(15, Ops::template Rotate<27>(Ops::Xor(a[4], d4)), Ops::template Rotate<36>(Ops::Xor(a[5], d0)),
        Ops::template Rotate<10>(Ops::Xor(a[11], d1)), Ops::template Rotate<15>(Ops::Xor(a[17], d2)),
        Ops::template Rotate<56>(Ops::Xor(a[23], d3)));
    row(20, Ops::template Rotate<62>(Ops::Xor(a[2], d2)), Ops::template Rotate<55>(Ops::Xor(a[8], d3)),
        Ops::template Rotate<39>(Ops::Xor(a[14], d4)), Ops::template Rotate<41>(Ops::Xor(a[15], d0)),
        Ops::template Rotate<2>(Ops::Xor(a[21], d1)));
}

template <typename Ops, typename Lane>
KECCAK_INLINE void KeccakPermute(Lane (&state)[25])
{
    Lane other[25];
    for (size_t round = 0; round < 24; round += 2) {
        KeccakRound<Ops>(state, other, KECCAK_ROUND_CONSTANTS[round]);
        KeccakRound<Ops>(other, state, KECCAK_ROUND_CONSTANTS[round + 1]);
    }
}

} // namespace
