/*
 * Turns seeds into ML-DSA-87 keys, signs messages and verifies signatures, leaving the heavy
 * arithmetic to `Steps`. A signature is the commitment's hash, then the answers z, then the hints.
 * Sign() repeats Commit(), HashCommitment() and Respond() with fresh masks until the bounds hold;
 * Respond() reads the challenge back from the hash just written into the signature. Verify()
 * rebuilds the high parts from z, the public key and the hints and compares the hashes, so both
 * sides must pack and hash in the same way.
 */
#pragma once

#include "crypto/mldsa87_challenge.h"
#include "crypto/mldsa87_coefficients.h"
#include "crypto/mldsa87_implementation.h"
#include "crypto/mldsa87_poly.h"
#include "util/cleanse.h"

#include <cstring>

// Key generation, signing and verification, written once. `Steps` offers the costly parts:
// - ExpandMatrix(matrix, seed) and ExpandMatrixAndHashKey(matrix, public_key, key_hash);
// - ExpandMasks(masks, seed, first_nonce);
// - Transform(a) and InverseTransform(a), in place;
// - Multiply(product, a, b) and MultiplyRow(sum, row, vector), whose results carry the factor 2^-32 that
//   InverseTransform takes back.
// Everything is local to the including file, which may be compiled for a newer processor.

namespace {

constexpr size_t SEED_SIZE = 32, HASH_SIZE = 64;
// 60 terms of 1 or -1 times coefficients of at most 2: a product of challenge and secret stays
// within 120.
constexpr int32_t CHALLENGE_BOUND = static_cast<int32_t>(MLDSA_CHALLENGE_WEIGHT) * MLDSA_ETA;
constexpr int32_t MOST_HINTS = 75;
// Half of 2^13. The low part of a key coefficient runs from -4095 to 4096.
constexpr int32_t T0_TOP = 1 << 12;

// The fields of keys and signatures, in their order.
constexpr size_t T1_SIZE = CODED_SIZE<10>, T0_SIZE = CODED_SIZE<13>, SECRET_SIZE = CODED_SIZE<3>;
constexpr size_t Z_SIZE = CODED_SIZE<20>, W1_SIZE = CODED_SIZE<4>;
constexpr size_t PUBLIC_KEY_SIZE = SEED_SIZE + MLDSA_ROWS * T1_SIZE;

// A value on the stack that is wiped when it goes.
template <typename Value>
struct Wiped : Value {
    ~Wiped() { CleanseMemory(this, sizeof(*this)); }
};

// Bytes as a class, since `Wiped` derives from its value and cannot derive from an array.
template <size_t SIZE>
struct ByteArray {
    unsigned char byte[SIZE];
};

// The first three fields are copied as one run of 128 bytes when packing, so their order is part
// of the key's format.
struct SecretKeyFields {
    ByteArray<SEED_SIZE> matrix_seed;
    ByteArray<SEED_SIZE> signing_seed;
    ByteArray<HASH_SIZE> key_hash;
    ColumnVector s1;
    RowVector s2;
    RowVector t0;
};

inline void PackSecretKey(unsigned char* out, const SecretKeyFields& key)
{
    std::memcpy(out, &key, 2 * SEED_SIZE + HASH_SIZE);
    out += 2 * SEED_SIZE + HASH_SIZE;
    for (const Polynomial& a : key.s1.at) PackBelow<3, MLDSA_ETA>(out, a), out += SECRET_SIZE;
    for (const Polynomial& a : key.s2.at) PackBelow<3, MLDSA_ETA>(out, a), out += SECRET_SIZE;
    for (const Polynomial& a : key.t0.at) PackBelow<13, T0_TOP>(out, a), out += T0_SIZE;
}

inline void UnpackSecretKey(SecretKeyFields& key, const unsigned char* in)
{
    std::memcpy(&key, in, 2 * SEED_SIZE + HASH_SIZE);
    in += 2 * SEED_SIZE + HASH_SIZE;
    for (Polynomial& a : key.s1.at) UnpackBelow<3, MLDSA_ETA>(a, in), in += SECRET_SIZE;
    for (Polynomial& a : key.s2.at) UnpackBelow<3, MLDSA_ETA>(a, in), in += SECRET_SIZE;
    for (Polynomial& a : key.t0.at) UnpackBelow<13, T0_TOP>(a, in), in += T0_SIZE;
}

// The positions of the hints row by row, then for every row how many there are up to its end.
inline void PackHints(unsigned char* out, const RowVector& hints)
{
    // Unused places must be 0, or UnpackHints() refuses them. Hints at 3 and 7 in row 0 and at 5
    // in row 2 give the positions 3, 7, 5 and the ends 2, 2, 3, then 3 again for the other rows.
    // More than 75 hints would run into the ends, so the caller counts first.
    std::memset(out, 0, MOST_HINTS + MLDSA_ROWS);
    size_t count = 0;
    for (size_t row = 0; row < MLDSA_ROWS; ++row) {
        for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) {
            if (hints.at[row].coefficient[i] != 0) out[count++] = static_cast<unsigned char>(i);
        }
        out[MOST_HINTS + row] = static_cast<unsigned char>(count);
    }
}

// False for any encoding but the one that PackHints() would write.
inline bool UnpackHints(RowVector& hints, const unsigned char* in)
{
    std::memset(&hints, 0, sizeof(hints));
    size_t position = 0;
    for (size_t row = 0; row < MLDSA_ROWS; ++row) {
        const size_t end = in[MOST_HINTS + row];
        // An end may not fall or pass 75, which also keeps the reads below within the positions.
        if (end < position || end > MOST_HINTS) return false;
        for (size_t first = position; position < end; ++position) {
            // Positions rise strictly within a row, which rules out duplicates and a second order.
            // A new row may start lower again.
            if (position > first && in[position] <= in[position - 1]) return false;
            hints.at[row].coefficient[in[position]] = 1;
        }
    }
    for (; position < MOST_HINTS; ++position) {
        if (in[position] != 0) return false;
    }
    return true;
}

// The hash that ties a commitment to the message: message_hash, then the high parts.
inline void HashCommitment(unsigned char* out, const unsigned char* message_hash, const RowVector& high)
{
    unsigned char packed[MLDSA_ROWS * W1_SIZE];
    for (size_t row = 0; row < MLDSA_ROWS; ++row) {
        const int32_t* const part = high.at[row].coefficient;
        for (size_t i = 0; i < W1_SIZE; ++i) {
            // A high part is one of 16 values, so two share a byte, the even one in the low half.
            packed[row * W1_SIZE + i] = static_cast<unsigned char>(part[2 * i] | part[2 * i + 1] << 4);
        }
    }
    MLDSAHash(out, MLDSA_COMMITMENT_SIZE, {message_hash, HASH_SIZE}, {packed, sizeof(packed)});
}

template <typename Steps>
class MLDSAScheme
{
public:
    static void GenerateKeys(unsigned char* public_key, unsigned char* secret_key, const unsigned char* seed)
    {
        struct Seeds {
            unsigned char matrix[SEED_SIZE], secrets[HASH_SIZE], signing[SEED_SIZE];
        };
        Wiped<Seeds> seeds;
        const unsigned char dimensions[2] = {MLDSA_ROWS, MLDSA_COLUMNS};
        // One hash fills all three seeds in the order of the struct, 32 + 64 + 32 bytes. The
        // struct holds only bytes, so no padding comes between.
        MLDSAHash(seeds.matrix, sizeof(Seeds), {seed, SEED_SIZE}, {dimensions, sizeof(dimensions)});

        Wiped<SecretKeyFields> key;
        std::memcpy(key.matrix_seed.byte, seeds.matrix, SEED_SIZE);
        std::memcpy(key.signing_seed.byte, seeds.signing, SEED_SIZE);
        for (size_t i = 0; i < MLDSA_COLUMNS; ++i) SampleSecret(key.s1.at[i], seeds.secrets, i);
        // The nonces go on from s1: 0 to 6 there, 7 to 14 here, so no two polynomials share a
        // stream.
        for (size_t i = 0; i < MLDSA_ROWS; ++i) SampleSecret(key.s2.at[i], seeds.secrets, MLDSA_COLUMNS + i);

        Matrix matrix;
        Steps::ExpandMatrix(matrix, seeds.matrix);
        // The copy is transformed, as the secret key stores s1 untransformed.
        Wiped<ColumnVector> s1{key.s1};
        TransformAll(s1.at);
        std::memcpy(public_key, seeds.matrix, SEED_SIZE);
        for (size_t row = 0; row < MLDSA_ROWS; ++row) {
            Wiped<Polynomial> t;
            Steps::MultiplyRow(t, matrix.row[row], s1);
            Steps::InverseTransform(t);
            AddReduced(t, key.s2.at[row]);
            // From 0 up to the prime, t1 is at most (8380416 + 4095) >> 13 = 1023 and fits its 10
            // bits.
            ForEach(t, AddPrimeIfNegative);
            Polynomial t1 = t;
            ForEach(t1, [](int32_t a) { return (a + T0_TOP - 1) >> 13; });
            // For 4096 the high part is 0 and 4096 stays; for 4097 it is 1 and -4095 stays.
            Combine(t, t1, [](int32_t a, int32_t high) { return a - high * (2 * T0_TOP); });
            key.t0.at[row] = t;
            Pack<10>(public_key + SEED_SIZE + row * T1_SIZE, t1, [](int32_t a) { return a; });
        }
        MLDSAHash(key.key_hash.byte, HASH_SIZE, {public_key, PUBLIC_KEY_SIZE});
        PackSecretKey(secret_key, key);
    }

    static void Sign(unsigned char* signature, ByteRun prefix, ByteRun message, const unsigned char* rnd,
                     const unsigned char* secret_key)
    {
        Wiped<SecretKeyFields> key;
        UnpackSecretKey(key, secret_key);
        unsigned char message_hash[HASH_SIZE];
        MLDSAHash(message_hash, HASH_SIZE, {key.key_hash.byte, HASH_SIZE}, prefix, message);
        Wiped<ByteArray<HASH_SIZE>> mask_seed;
        MLDSAHash(mask_seed.byte, HASH_SIZE, {key.signing_seed.byte, SEED_SIZE}, {rnd, SEED_SIZE},
                  {message_hash, HASH_SIZE});

        Matrix matrix;
        Steps::ExpandMatrix(matrix, key.matrix_seed.byte);
        Wiped<SigningSecrets> secrets;
        for (size_t i = 0; i < MLDSA_COLUMNS; ++i) LayOutSecret(secrets.s1[i], key.s1.at[i]);
        for (size_t i = 0; i < MLDSA_ROWS; ++i) LayOutSecret(secrets.s2[i], key.s2.at[i]);
        secrets.transformed_t0 = key.t0;
        TransformAll(secrets.transformed_t0.at);

        // A pass fails when its outcome would tell about the key. That it failed, and where, is no secret.
        RowVector high;
        uint16_t nonce = 0;
        do {
            Steps::ExpandMasks(secrets.masks, mask_seed.byte, nonce);
            // Each pass uses seven nonces; going on by seven keeps the next pass from repeating
            // the masks of the failed one.
            nonce += MLDSA_COLUMNS;
            Commit(high, secrets, matrix);
            // Lands in the first 64 bytes of the signature, where Respond() reads it as the
            // challenge's seed.
            HashCommitment(signature, message_hash, high);
        } while (!Respond(signature, secrets, high));
    }

    static bool Verify(const unsigned char* signature, ByteRun prefix, ByteRun message,
                       const unsigned char* public_key)
    {
        ColumnVector z;
        for (size_t i = 0; i < MLDSA_COLUMNS; ++i) {
            UnpackBelow<20, MLDSA_GAMMA1>(z.at[i], signature + MLDSA_COMMITMENT_SIZE + i * Z_SIZE);
            // The same limit as in Respond(), 524288 - 120 = 524168, checked before the costly
            // matrix is made.
            if (!IsWithin(z.at[i], MLDSA_GAMMA1 - CHALLENGE_BOUND)) return false;
        }
        RowVector hints;
        if (!UnpackHints(hints, signature + MLDSA_COMMITMENT_SIZE + MLDSA_COLUMNS * Z_SIZE)) return false;

        Matrix matrix;
        unsigned char key_hash[HASH_SIZE], message_hash[HASH_SIZE];
        Steps::ExpandMatrixAndHashKey(matrix, public_key, key_hash);
        MLDSAHash(message_hash, HASH_SIZE, {key_hash, HASH_SIZE}, prefix, message);

        Challenge challenge;
        SampleChallenge(challenge, signature);
        Steps::Transform(challenge.polynomial);
        TransformAll(z.at);
        RowVector high;
        for (size_t row = 0; row < MLDSA_ROWS; ++row) {
            Polynomial t1, product;
            // Back to the scale of t, at most 1023 << 13 = 8380416. The low part t0 is not in the
            // public key; the hints make up for it.
            Unpack<10>(t1, public_key + SEED_SIZE + row * T1_SIZE, [](int32_t a) { return a << 13; });
            Steps::Transform(t1);
            Steps::Multiply(product, challenge.polynomial, t1);
            Polynomial& w = high.at[row];
            Steps::MultiplyRow(w, matrix.row[row], z);
            // Both sides are transformed and carry the same factor 2^-32, so they can be
            // subtracted first and one inverse transform is enough.
            SubtractReduced(w, product);
            Steps::InverseTransform(w);
            ForEach(w, AddPrimeIfNegative);
            UseHints(w, hints.at[row]);
        }
        unsigned char commitment[MLDSA_COMMITMENT_SIZE];
        HashCommitment(commitment, message_hash, high);
        return std::memcmp(commitment, signature, MLDSA_COMMITMENT_SIZE) == 0;
    }

private:
    template <size_t SIZE>
    static void TransformAll(Polynomial (&all)[SIZE])
    {
        for (Polynomial& a : all) Steps::Transform(a);
    }

    // Everything on the way to a signature that nobody may see, in one place that is wiped once.
    struct SigningSecrets {
        ShiftedSecret s1[MLDSA_COLUMNS];
        ShiftedSecret s2[MLDSA_ROWS];
        RowVector transformed_t0;
        // Needed in both forms: untransformed for z, transformed for the product with the matrix.
        ColumnVector masks;
        ColumnVector transformed_masks;
        // Changes its meaning during a pass: first the low parts, then those less challenge times
        // s2, at last the hints.
        RowVector low;
        Polynomial product;
    };

    // Multiplies the masks by the matrix and splits the result into its high and low parts.
    static void Commit(RowVector& high, SigningSecrets& secrets, const Matrix& matrix)
    {
        secrets.transformed_masks = secrets.masks;
        TransformAll(secrets.transformed_masks.at);
        for (size_t row = 0; row < MLDSA_ROWS; ++row) {
            Polynomial& low = secrets.low.at[row];
            Steps::MultiplyRow(low, matrix.row[row], secrets.transformed_masks);
            Steps::InverseTransform(low);
            ForEach(low, AddPrimeIfNegative);
            SplitHighAndLow(high.at[row], low);
        }
    }

    // Completes the signature, which begins with the commitment's hash. False when the pass failed.
    static bool Respond(unsigned char* signature, SigningSecrets& secrets, const RowVector& high)
    {
        Challenge challenge;
        SampleChallenge(challenge, signature);
        ChallengeRuns runs;
        // Needs the plain challenge, so it comes before AddHints() transforms it in place.
        FindRuns(runs, challenge);
        Polynomial& product = secrets.product;

        // The low parts fail most often, so they are looked at first.
        for (size_t row = 0; row < MLDSA_ROWS; ++row) {
            MultiplyByChallenge(product, runs, secrets.s2[row]);
            Combine(secrets.low.at[row], product, [](int32_t a, int32_t b) { return a - b; });
            // The limit is 261888 - 120 = 261768. Within it, taking away challenge times s2 has
            // not changed the high parts that were hashed.
            if (!IsWithin(secrets.low.at[row], MLDSA_GAMMA2 - CHALLENGE_BOUND)) return false;
        }
        for (size_t i = 0; i < MLDSA_COLUMNS; ++i) {
            MultiplyByChallenge(product, runs, secrets.s1[i]);
            Combine(product, secrets.masks.at[i], [](int32_t a, int32_t b) { return a + b; });
            // Beyond the limit z would tell about s1, so it is checked before it is written.
            // Earlier columns may already stand in the signature when a pass fails; the next pass
            // writes over them.
            if (!IsWithin(product, MLDSA_GAMMA1 - CHALLENGE_BOUND)) return false;
            PackBelow<20, MLDSA_GAMMA1>(signature + MLDSA_COMMITMENT_SIZE + i * Z_SIZE, product);
        }
        return AddHints(signature + MLDSA_COMMITMENT_SIZE + MLDSA_COLUMNS * Z_SIZE, secrets, high, challenge);
    }

    static bool AddHints(unsigned char* out, SigningSecrets& secrets, const RowVector& high,
                         Challenge& challenge)
    {
        Polynomial& product = secrets.product;
        Steps::Transform(challenge.polynomial);
        int32_t count = 0;
        for (size_t row = 0; row < MLDSA_ROWS; ++row) {
            Polynomial& low = secrets.low.at[row];
            Steps::Multiply(product, challenge.polynomial, secrets.transformed_t0.at[row]);
            Steps::InverseTransform(product);
            ForEach(product, ReduceCoefficient);
            if (!IsWithin(product, MLDSA_GAMMA2)) return false;
            // Adds challenge times t0, the part that a verifier lacks; a hint marks where this
            // changes the high part.
            Combine(low, product, [](int32_t a, int32_t b) { return a + b; });
            count += MakeHints(low, high.at[row]);
        }
        // Checked before packing, as PackHints() has room for 75 positions.
        if (count > MOST_HINTS) return false;
        PackHints(out, secrets.low);
        return true;
    }
};

template <typename Steps>
constexpr MLDSAImplementation MLDSA_IMPLEMENTATION_OF = {
    MLDSAScheme<Steps>::GenerateKeys, MLDSAScheme<Steps>::Sign, MLDSAScheme<Steps>::Verify};

} // namespace
