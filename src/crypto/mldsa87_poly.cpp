/*
 * Draws the polynomials of ML-DSA-87 from SHAKE streams, so that the same seed with the same
 * position or nonce gives the same coefficients again. Matrix entries and secrets come by
 * rejection: a candidate out of range is dropped, and more is squeezed until 256 are filled. A
 * mask takes one squeeze of fixed size instead. The challenge is shuffled in place, and the list
 * of its nonzero places is kept up along the way.
 */
#include "crypto/mldsa87_poly.h"

#include "crypto/keccak.h"
#include "crypto/mldsa87_coefficients.h"
#include "util/byte_order.h"
#include "util/cleanse.h"

#include <algorithm>

namespace {

// Takes the three-byte candidates that lie below the prime.
size_t TakeCandidates(Polynomial& entry, size_t filled, std::span<const unsigned char> bytes)
{
    // Reads three bytes at a time, so the size must be a multiple of three; a SHAKE128 block of
    // 168 bytes holds 56 candidates.
    for (size_t i = 0; i < bytes.size() && filled < MLDSA_COEFFICIENTS; i += 3) {
        const int32_t candidate = (bytes[i] | bytes[i + 1] << 8 | bytes[i + 2] << 16) & 0x7fffff;
        if (candidate < MLDSA_PRIME) entry.coefficient[filled++] = candidate;
    }
    return filled;
}

// A stream for a seed of 64 bytes and a nonce of two.
Shake256 StreamFor(const unsigned char* seed, uint16_t nonce)
{
    unsigned char nonce_bytes[2];
    WriteLittleEndian16(nonce_bytes, nonce);
    Shake256 stream;
    stream.Absorb({seed, 64}).Absorb(nonce_bytes).Finalize();
    return stream;
}

} // namespace

void MLDSAHash(unsigned char* out, size_t out_size, ByteRun first, ByteRun second, ByteRun third)
{
    Shake256 sponge;
    for (const ByteRun& run : {first, second, third}) sponge.Absorb({run.data, run.size});
    sponge.Finalize().Squeeze({out, out_size});
    sponge.Wipe();
}

void SampleMatrixEntry(Polynomial& entry, const unsigned char* seed, size_t row, size_t column)
{
    // The column is absorbed before the row; swapped, the matrix would come out transposed.
    const unsigned char position[2] = {static_cast<unsigned char>(column), static_cast<unsigned char>(row)};
    Shake128 stream;
    stream.Absorb({seed, 32}).Absorb(position).Finalize();
    for (size_t filled = 0; filled < MLDSA_COEFFICIENTS;) {
        unsigned char block[SHAKE128_RATE];
        stream.Squeeze(block);
        filled = TakeCandidates(entry, filled, block);
    }
}

void SampleSecret(Polynomial& secret, const unsigned char* seed, uint16_t nonce)
{
    Shake256 stream = StreamFor(seed, nonce);
    unsigned char block[SHAKE256_RATE];
    for (size_t filled = 0; filled < MLDSA_COEFFICIENTS;) {
        stream.Squeeze(block);
        for (size_t i = 0; i < 2 * sizeof(block) && filled < MLDSA_COEFFICIENTS; ++i) {
            // The low nibble comes first. 14 gives 2 - 4 = -2 and 7 gives 2 - 2 = 0; 15 is
            // dropped, as it would make 2 likelier than the rest.
            const int32_t nibble = block[i / 2] >> (i % 2 * 4) & 15;
            // 205 / 1024 is a fifth, exactly enough for a nibble.
            if (nibble < 15) secret.coefficient[filled++] = MLDSA_ETA - (nibble - (205 * nibble >> 10) * 5);
        }
    }
    CleanseMemory(block, sizeof(block));
    stream.Wipe();
}

void SampleMask(Polynomial& mask, const unsigned char* seed, uint16_t nonce)
{
    Shake256 stream = StreamFor(seed, nonce);
    unsigned char bytes[CODED_SIZE<20>];
    stream.Squeeze(bytes);
    UnpackBelow<20, MLDSA_GAMMA1>(mask, bytes);
    CleanseMemory(bytes, sizeof(bytes));
    stream.Wipe();
}

void SampleChallenge(Challenge& challenge, const unsigned char* commitment)
{
    Shake256 stream;
    stream.Absorb({commitment, MLDSA_COMMITMENT_SIZE}).Finalize();
    unsigned char block[SHAKE256_RATE];
    stream.Squeeze(block);
    // The first eight bytes give the signs, of which 60 bits are used; places are read from byte 8
    // on.
    uint64_t signs = ReadLittleEndian64(block);
    size_t position = 8;

    int32_t* const coefficient = challenge.polynomial.coefficient;
    std::fill_n(coefficient, MLDSA_COEFFICIENTS, 0);
    for (size_t term = 0; term < MLDSA_CHALLENGE_WEIGHT; ++term) {
        // Runs from 196 to 255, so the last term can land anywhere.
        const size_t last = MLDSA_COEFFICIENTS - MLDSA_CHALLENGE_WEIGHT + term;
        size_t place;
        do {
            if (position == sizeof(block)) {
                stream.Squeeze(block);
                position = 0;
            }
            place = block[position++];
        } while (place > last);
        // What stood in the place moves to the last one, which is new then.
        challenge.place[term] = static_cast<unsigned char>(coefficient[place] != 0 ? last : place);
        // The copy must come before the new sign is written. When both places are the same, it
        // moves a 0 onto itself.
        coefficient[last] = coefficient[place];
        coefficient[place] = 1 - 2 * static_cast<int32_t>(signs & 1);
        signs >>= 1;
    }
}
