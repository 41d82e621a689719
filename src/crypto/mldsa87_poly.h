#pragma once

#include <cstddef>
#include <cstdint>

// Polynomials of ML-DSA-87 and the samplers that draw them from a SHAKE stream, one at a time.

constexpr size_t MLDSA_ROWS = 8;
constexpr size_t MLDSA_COLUMNS = 7;
constexpr size_t MLDSA_COEFFICIENTS = 256;
constexpr int32_t MLDSA_PRIME = 8380417;
constexpr int32_t MLDSA_GAMMA1 = 1 << 19;
constexpr int32_t MLDSA_GAMMA2 = (MLDSA_PRIME - 1) / 32;
constexpr int32_t MLDSA_ETA = 2;
constexpr size_t MLDSA_CHALLENGE_WEIGHT = 60;
constexpr size_t MLDSA_COMMITMENT_SIZE = 64;

struct alignas(64) Polynomial {
    int32_t coefficient[MLDSA_COEFFICIENTS];
};

// One polynomial for each column of the matrix, or for each row.
struct ColumnVector {
    Polynomial at[MLDSA_COLUMNS];
};
struct RowVector {
    Polynomial at[MLDSA_ROWS];
};
struct Matrix {
    ColumnVector row[MLDSA_ROWS];
};

// 60 coefficients of 1 or -1, in these places and in no order; all others are 0.
struct Challenge {
    Polynomial polynomial;
    unsigned char place[MLDSA_CHALLENGE_WEIGHT];
};

// A part of what is hashed.
struct ByteRun {
    const unsigned char* data;
    size_t size;
};

// SHAKE256 of up to three runs, one behind the other.
void MLDSAHash(unsigned char* out, size_t out_size, ByteRun first, ByteRun second = {}, ByteRun third = {});

// The entry of the matrix that belongs to (row, column) under a seed of 32 bytes.
void SampleMatrixEntry(Polynomial& entry, const unsigned char* seed, size_t row, size_t column);
// A secret polynomial with coefficients from -2 to 2; the seed has 64 bytes.
void SampleSecret(Polynomial& secret, const unsigned char* seed, uint16_t nonce);
// A mask with coefficients of 20 bits; the seed has 64 bytes.
void SampleMask(Polynomial& mask, const unsigned char* seed, uint16_t nonce);
void SampleChallenge(Challenge& challenge, const unsigned char* commitment);
