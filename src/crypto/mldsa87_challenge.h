#pragma once

#include "crypto/mldsa87_poly.h"

#include <cstddef>
#include <cstdint>
#include <cstring>

// Products of the challenge with the small secrets. The challenge has 60 terms of x^n or -x^n, and the
// secrets' sums, at most 120, fit a byte, so shifted copies are added up: less work than going through the
// transform. Addresses depend on the challenge alone. Everything is local to the including file, which may be
// compiled for a newer processor.

namespace {

// A secret, its negative, and the secret again: every product with x^n or -x^n is a run of 256 in it.
struct ShiftedSecret {
    alignas(64) int8_t coefficient[3 * MLDSA_COEFFICIENTS];
};

inline void LayOutSecret(ShiftedSecret& out, const Polynomial& secret)
{
    for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) {
        const auto coefficient = static_cast<int8_t>(secret.coefficient[i]);
        out.coefficient[i] = coefficient;
        out.coefficient[i + MLDSA_COEFFICIENTS] = static_cast<int8_t>(-coefficient);
        out.coefficient[i + 2 * MLDSA_COEFFICIENTS] = coefficient;
    }
}

// Where the run of each term begins.
struct ChallengeRuns {
    uint16_t start[MLDSA_CHALLENGE_WEIGHT];
};

inline void FindRuns(ChallengeRuns& runs, const Challenge& challenge)
{
    for (size_t term = 0; term < MLDSA_CHALLENGE_WEIGHT; ++term) {
        const size_t place = challenge.place[term];
        const size_t copy = challenge.polynomial.coefficient[place] > 0 ? 2 : 1;
        runs.start[term] = static_cast<uint16_t>(copy * MLDSA_COEFFICIENTS - place);
    }
}

inline void MultiplyByChallenge(Polynomial& product, const ChallengeRuns& runs, const ShiftedSecret& secret)
{
    typedef int8_t Chunk __attribute__((vector_size(32)));
    constexpr size_t CHUNKS = MLDSA_COEFFICIENTS / sizeof(Chunk);
    Chunk sum[CHUNKS] = {};
    for (size_t term = 0; term < MLDSA_CHALLENGE_WEIGHT; ++term) {
        const int8_t* const run = secret.coefficient + runs.start[term];
        for (size_t i = 0; i < CHUNKS; ++i) {
            Chunk addend;
            std::memcpy(&addend, run + i * sizeof(Chunk), sizeof(Chunk));
            sum[i] += addend;
        }
    }
    int8_t plain[MLDSA_COEFFICIENTS];
    std::memcpy(plain, sum, sizeof(plain));
    for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) product.coefficient[i] = plain[i];
}

} // namespace
