#pragma once

#include "crypto/keccak_lanes.h"
#include "crypto/mldsa87_scheme.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

// The costly parts of ML-DSA-87 written once for vectors of any width. `Lanes` offers
// - Words and Doubles: vectors of int32_t and int64_t; StreamWords: one word of several sponges;
// - MultiplyLow(a, b): the lower halves of all products;
// - MultiplyEven(a, b): the products of the even words;
// - OddToEven(a): the odd words in the even places;
// - JoinHighHalves(even, odd): the upper halves of both, in their old order;
// - StoreCandidates(out, bytes): stores the good ones among the next candidates of 3 bytes and returns how
// many;
// - Keccak: the operations of keccak_lanes.h on StreamWords.
// Everything is local to the including file.

namespace {

#define MLDSA_INLINE [[gnu::always_inline]] inline

// Calls body(0), body(1) and so on with constants, so that arrays of vectors can stay in registers.
template <size_t COUNT, typename Body>
MLDSA_INLINE void Unrolled(Body&& body)
{
    [&]<size_t... I>(std::index_sequence<I...>) __attribute__((always_inline))
    {
        (body(std::integral_constant<size_t, I>{}), ...);
    }
    (std::make_index_sequence<COUNT>{});
}

// Roots laid out so that a vector of them fits a vector of coefficients, for the layers whose halves are
// shorter than a vector. Beside each root stands its product with the prime's inverse, modulo 2^32.
struct LaneRoots {
    alignas(64) int32_t root[MLDSA_COEFFICIENTS / 2];
    alignas(64) int32_t scaled[MLDSA_COEFFICIENTS / 2];
};

constexpr int32_t ScaleRoot(int32_t root)
{
    return static_cast<int32_t>(static_cast<uint32_t>(root) * static_cast<uint32_t>(PRIME_INVERSE));
}

template <size_t HALF, bool INVERSE>
constexpr LaneRoots ComputeLaneRoots()
{
    LaneRoots roots{};
    for (size_t i = 0; i < MLDSA_COEFFICIENTS / 2; ++i) {
        const size_t block = i / HALF, first = MLDSA_COEFFICIENTS / 2 / HALF;
        roots.root[i] =
            INVERSE ? -TRANSFORM_ROOTS.root[2 * first - 1 - block] : TRANSFORM_ROOTS.root[first + block];
        roots.scaled[i] = ScaleRoot(roots.root[i]);
    }
    return roots;
}

template <size_t HALF, bool INVERSE>
constexpr LaneRoots LANE_ROOTS = ComputeLaneRoots<HALF, INVERSE>();

template <typename Lanes>
struct VectorSteps {
    using Words = typename Lanes::Words;
    using Doubles = typename Lanes::Doubles;
    using StreamWords = typename Lanes::StreamWords;

    static constexpr size_t WIDTH = sizeof(Words) / sizeof(int32_t);
    static constexpr size_t VECTORS = MLDSA_COEFFICIENTS / WIDTH;
    static constexpr size_t STREAMS = sizeof(StreamWords) / sizeof(uint64_t);

    // A factor of many products: its even and its odd words, and it times the prime's inverse.
    struct Factor {
        Words even, odd, scaled;
    };

    MLDSA_INLINE static Factor SameFactor(int32_t factor)
    {
        const Words all = Words{} + factor;
        return {all, all, Words{} + ScaleRoot(factor)};
    }

    MLDSA_INLINE static Factor LaneFactor(const LaneRoots& roots, size_t vector)
    {
        const Words all = reinterpret_cast<const Words*>(roots.root)[vector];
        return {all, Lanes::OddToEven(all), reinterpret_cast<const Words*>(roots.scaled)[vector]};
    }

    MLDSA_INLINE static Words MultiplyByFactor(Words a, const Factor& factor)
    {
        const Words prime = Words{} + MLDSA_PRIME, quotient = Lanes::MultiplyLow(a, factor.scaled);
        return Lanes::JoinHighHalves(Lanes::MultiplyEven(a, factor.even) -
                                         Lanes::MultiplyEven(quotient, prime),
                                     Lanes::MultiplyEven(Lanes::OddToEven(a), factor.odd) -
                                         Lanes::MultiplyEven(Lanes::OddToEven(quotient), prime));
    }

    // Montgomery reduction of the products, or sums of products, of the even and of the odd words.
    MLDSA_INLINE static Words ReduceProducts(Doubles even, Doubles odd)
    {
        const Words prime = Words{} + MLDSA_PRIME, inverse = Words{} + PRIME_INVERSE;
        const auto excess = [&](Doubles a) __attribute__((always_inline))
        {
            const Doubles quotient = Lanes::MultiplyEven(reinterpret_cast<Words>(a), inverse);
            return Lanes::MultiplyEven(reinterpret_cast<Words>(quotient), prime);
        };
        return Lanes::JoinHighHalves(even - excess(even), odd - excess(odd));
    }

    MLDSA_INLINE static void Butterfly(Words& a, Words& b, const Factor& factor)
    {
        const Words product = MultiplyByFactor(b, factor);
        b = a - product;
        a += product;
    }

    MLDSA_INLINE static void InverseButterfly(Words& a, Words& b, const Factor& factor)
    {
        const Words difference = a - b;
        a += b;
        b = MultiplyByFactor(difference, factor);
    }

    // One layer over COUNT vectors whose partners stand DISTANCE apart. `first` numbers the first block's
    // root.
    template <size_t COUNT, size_t DISTANCE>
    MLDSA_INLINE static void WideLayer(Words (&v)[COUNT], size_t first)
    {
        Unrolled<COUNT / 2>([&](auto i) __attribute__((always_inline)) {
            constexpr size_t block = i / DISTANCE, place = block * 2 * DISTANCE + i % DISTANCE;
            Butterfly(v[place], v[place + DISTANCE], SameFactor(TRANSFORM_ROOTS.root[first + block]));
        });
    }

    // The same backwards: `last` numbers the first block's root, from which the others count down.
    template <size_t COUNT, size_t DISTANCE>
    MLDSA_INLINE static void InverseWideLayer(Words (&v)[COUNT], size_t last)
    {
        Unrolled<COUNT / 2>([&](auto i) __attribute__((always_inline)) {
            constexpr size_t block = i / DISTANCE, place = block * 2 * DISTANCE + i % DISTANCE;
            InverseButterfly(v[place], v[place + DISTANCE], SameFactor(-TRANSFORM_ROOTS.root[last - block]));
        });
    }

    // Where a coefficient of a pair of vectors stands when a layer with this half sees the pair: the first
    // vector has all whose bit HALF is clear. WIDTH itself is the natural order.
    template <size_t HALF>
    static constexpr int PlaceOf(size_t coefficient)
    {
        const size_t lane = coefficient / (2 * HALF) * HALF + coefficient % HALF;
        return static_cast<int>((coefficient / HALF % 2) * WIDTH + lane);
    }

    template <size_t FROM, size_t TO, size_t VECTOR, size_t... I>
    MLDSA_INLINE static Words Rearranged(Words a, Words b, std::index_sequence<I...>)
    {
        // The coefficient that the lane is to hold, and where it stands now.
        constexpr auto source = [](size_t lane) {
            return PlaceOf<FROM>(lane / TO * 2 * TO + lane % TO + VECTOR * TO);
        };
        return __builtin_shufflevector(a, b, source(I)...);
    }

    template <size_t FROM, size_t TO>
    MLDSA_INLINE static void Rearrange(Words& a, Words& b)
    {
        const Words first = Rearranged<FROM, TO, 0>(a, b, std::make_index_sequence<WIDTH>());
        b = Rearranged<FROM, TO, 1>(a, b, std::make_index_sequence<WIDTH>());
        a = first;
    }

    // The layers that stay within a pair of vectors.
    template <size_t HALF = WIDTH / 2>
    MLDSA_INLINE static void NarrowLayers(Words& a, Words& b, size_t pair)
    {
        Rearrange<2 * HALF, HALF>(a, b);
        Butterfly(a, b, LaneFactor(LANE_ROOTS<HALF, false>, pair));
        if constexpr (HALF > 1) {
            NarrowLayers<HALF / 2>(a, b, pair);
        } else {
            Rearrange<1, WIDTH>(a, b);
        }
    }

    template <size_t HALF = 1>
    MLDSA_INLINE static void InverseNarrowLayers(Words& a, Words& b, size_t pair)
    {
        Rearrange<(HALF == 1 ? WIDTH : HALF / 2), HALF>(a, b);
        InverseButterfly(a, b, LaneFactor(LANE_ROOTS<HALF, true>, pair));
        if constexpr (HALF < WIDTH / 2) {
            InverseNarrowLayers<HALF * 2>(a, b, pair);
        } else {
            Rearrange<HALF, WIDTH>(a, b);
        }
    }

    // Three layers take eight vectors from all over the polynomial, the other five a run of 32 coefficients.
    static constexpr size_t STRIDE = VECTORS / 8, RUN = 32 / WIDTH;

    static void Transform(Polynomial& polynomial)
    {
        auto* const words = reinterpret_cast<Words*>(polynomial.coefficient);
        for (size_t start = 0; start < STRIDE; ++start) {
            Words v[8];
            Unrolled<8>([&](auto i) __attribute__((always_inline)) { v[i] = words[start + i * STRIDE]; });
            WideLayer<8, 4>(v, 1);
            WideLayer<8, 2>(v, 2);
            WideLayer<8, 1>(v, 4);
            Unrolled<8>([&](auto i) __attribute__((always_inline)) { words[start + i * STRIDE] = v[i]; });
        }
        for (size_t run = 0; run < 8; ++run) {
            Words v[RUN];
            Unrolled<RUN>([&](auto i) __attribute__((always_inline)) { v[i] = words[run * RUN + i]; });
            WideLayer<RUN, RUN / 2>(v, 8 + run);
            if constexpr (RUN == 4) WideLayer<RUN, 1>(v, 16 + 2 * run);
            Unrolled<RUN / 2>([&](auto i) __attribute__((always_inline)) {
                NarrowLayers(v[2 * i], v[2 * i + 1], run * RUN / 2 + i);
            });
            Unrolled<RUN>([&](auto i) __attribute__((always_inline)) { words[run * RUN + i] = v[i]; });
        }
    }

    static void InverseTransform(Polynomial& polynomial)
    {
        auto* const words = reinterpret_cast<Words*>(polynomial.coefficient);
        for (size_t run = 0; run < 8; ++run) {
            Words v[RUN];
            Unrolled<RUN>([&](auto i) __attribute__((always_inline)) { v[i] = words[run * RUN + i]; });
            Unrolled<RUN / 2>([&](auto i) __attribute__((always_inline)) {
                InverseNarrowLayers(v[2 * i], v[2 * i + 1], run * RUN / 2 + i);
            });
            if constexpr (RUN == 4) InverseWideLayer<RUN, 1>(v, 31 - 2 * run);
            InverseWideLayer<RUN, RUN / 2>(v, 15 - run);
            Unrolled<RUN>([&](auto i) __attribute__((always_inline)) { words[run * RUN + i] = v[i]; });
        }
        // The last factor of all coefficients is part of the last layer's root.
        const Factor last_factor = SameFactor(INVERSE_TRANSFORM_FACTOR);
        constexpr int32_t LAST_ROOT =
            MontgomeryReduce(int64_t{-TRANSFORM_ROOTS.root[1]} * INVERSE_TRANSFORM_FACTOR);
        for (size_t start = 0; start < STRIDE; ++start) {
            Words v[8];
            Unrolled<8>([&](auto i) __attribute__((always_inline)) { v[i] = words[start + i * STRIDE]; });
            InverseWideLayer<8, 1>(v, 7);
            InverseWideLayer<8, 2>(v, 3);
            Unrolled<4>([&](auto i) __attribute__((always_inline)) {
                const Words difference = v[i] - v[i + 4];
                words[start + i * STRIDE] = MultiplyByFactor(v[i] + v[i + 4], last_factor);
                words[start + (i + 4) * STRIDE] = MultiplyByFactor(difference, SameFactor(LAST_ROOT));
            });
        }
    }

    static void Multiply(Polynomial& product, const Polynomial& a, const Polynomial& b)
    {
        for (size_t i = 0; i < VECTORS; ++i) {
            const Words x = WordsOf(a, i), y = WordsOf(b, i);
            reinterpret_cast<Words*>(product.coefficient)[i] = ReduceProducts(
                Lanes::MultiplyEven(x, y), Lanes::MultiplyEven(Lanes::OddToEven(x), Lanes::OddToEven(y)));
        }
    }

    // Seven products of a matrix entry and a transformed coefficient stay below 2^52, so that one reduction
    // is enough.
    static void MultiplyRow(Polynomial& sum, const ColumnVector& row, const ColumnVector& vector)
    {
        for (size_t i = 0; i < VECTORS; ++i) {
            Doubles even{}, odd{};
            Unrolled<MLDSA_COLUMNS>([&](auto column) __attribute__((always_inline)) {
                const Words x = WordsOf(row.at[column], i), y = WordsOf(vector.at[column], i);
                even += Lanes::MultiplyEven(x, y);
                odd += Lanes::MultiplyEven(Lanes::OddToEven(x), Lanes::OddToEven(y));
            });
            reinterpret_cast<Words*>(sum.coefficient)[i] = ReduceProducts(even, odd);
        }
    }

    MLDSA_INLINE static Words WordsOf(const Polynomial& a, size_t i)
    {
        return reinterpret_cast<const Words*>(a.coefficient)[i];
    }

    // STREAMS sponges side by side. Word i of every state stands in one vector.
    struct Sponges {
        alignas(64) uint64_t word[25][STREAMS];
    };

    static void Permute(Sponges& sponges)
    {
        StreamWords state[25];
        for (size_t i = 0; i < 25; ++i) std::memcpy(&state[i], sponges.word[i], sizeof(StreamWords));
        KeccakPermute<typename Lanes::Keccak>(state);
        for (size_t i = 0; i < 25; ++i) std::memcpy(sponges.word[i], &state[i], sizeof(StreamWords));
    }

    // Fills one sponge with a seed, a nonce of two bytes and the padding: a whole message in its first block.
    template <size_t RATE>
    static void StartStream(Sponges& sponges, size_t stream, const unsigned char* seed, size_t seed_size,
                            uint16_t nonce)
    {
        const size_t seed_words = seed_size / 8;
        for (size_t i = 0; i < 25; ++i) sponges.word[i][stream] = 0;
        for (size_t i = 0; i < seed_words; ++i) std::memcpy(&sponges.word[i][stream], seed + 8 * i, 8);
        sponges.word[seed_words][stream] = nonce | uint64_t{0x1f} << 16;
        sponges.word[RATE / 8 - 1][stream] ^= uint64_t{0x80} << 56;
    }

    // Five blocks hold enough for every kind of sample, but for one matrix entry in far more than 2^100.
    static constexpr size_t BLOCKS = 5;
    template <size_t RATE>
    struct StreamBytes {
        // Vectors are read beyond the end.
        alignas(64) unsigned char of[STREAMS][BLOCKS * RATE + 64];
    };

    template <size_t RATE>
    static void CopyBlock(StreamBytes<RATE>& bytes, size_t block, const Sponges& sponges, size_t streams)
    {
        for (size_t stream = 0; stream < streams; ++stream) {
            unsigned char* const out = bytes.of[stream] + block * RATE;
            for (size_t i = 0; i < RATE / 8; ++i) std::memcpy(out + 8 * i, &sponges.word[i][stream], 8);
        }
    }

    static void TakeMatrixEntry(Polynomial& entry, const unsigned char* bytes, const unsigned char* seed,
                                size_t row, size_t column)
    {
        const unsigned char* const end = bytes + BLOCKS * SHAKE128_RATE;
        size_t filled = 0;
        for (; filled + WIDTH <= MLDSA_COEFFICIENTS && bytes + 3 * WIDTH <= end; bytes += 3 * WIDTH) {
            filled += Lanes::StoreCandidates(entry.coefficient + filled, bytes);
        }
        for (; filled < MLDSA_COEFFICIENTS && bytes < end; bytes += 3) {
            const int32_t candidate = (bytes[0] | bytes[1] << 8 | bytes[2] << 16) & 0x7fffff;
            if (candidate < MLDSA_PRIME) entry.coefficient[filled++] = candidate;
        }
        if (filled < MLDSA_COEFFICIENTS) SampleMatrixEntry(entry, seed, row, column);
    }

    // Absorbs one block of the public key into the last sponge.
    static void AbsorbKeyBlock(Sponges& sponges, const unsigned char* public_key, size_t block)
    {
        const unsigned char* const in = public_key + block * SHAKE256_RATE;
        const size_t size = std::min(SHAKE256_RATE, PUBLIC_KEY_SIZE - block * SHAKE256_RATE);
        for (size_t i = 0; i < size / 8; ++i) {
            uint64_t word;
            std::memcpy(&word, in + 8 * i, 8);
            sponges.word[i][STREAMS - 1] ^= word;
        }
        if (size == SHAKE256_RATE) return;
        sponges.word[size / 8][STREAMS - 1] ^= 0x1f;
        sponges.word[SHAKE256_RATE / 8 - 1][STREAMS - 1] ^= uint64_t{0x80} << 56;
    }

    // Samples the next entries, one a sponge. With a public key, the last sponge goes on hashing it
    // meanwhile.
    static void SampleEntries(Matrix& matrix, size_t& next, Sponges& sponges, const unsigned char* seed,
                              const unsigned char* public_key, size_t key_block)
    {
        const size_t streams = std::min(STREAMS - (public_key ? 1 : 0), MLDSA_ROWS * MLDSA_COLUMNS - next);
        for (size_t i = 0; i < streams; ++i) {
            const size_t row = (next + i) / MLDSA_COLUMNS, column = (next + i) % MLDSA_COLUMNS;
            StartStream<SHAKE128_RATE>(sponges, i, seed, SEED_SIZE, static_cast<uint16_t>(row << 8 | column));
        }
        StreamBytes<SHAKE128_RATE> bytes;
        for (size_t block = 0; block < BLOCKS; ++block) {
            if (public_key) AbsorbKeyBlock(sponges, public_key, key_block + block);
            Permute(sponges);
            CopyBlock(bytes, block, sponges, streams);
        }
        for (size_t i = 0; i < streams; ++i, ++next) {
            const size_t row = next / MLDSA_COLUMNS, column = next % MLDSA_COLUMNS;
            TakeMatrixEntry(matrix.row[row].at[column], bytes.of[i], seed, row, column);
        }
    }

    static void ExpandMatrix(Matrix& matrix, const unsigned char* seed)
    {
        Sponges sponges;
        for (size_t next = 0; next < MLDSA_ROWS * MLDSA_COLUMNS;) {
            SampleEntries(matrix, next, sponges, seed, nullptr, 0);
        }
    }

    // The hash of the key is a chain of 20 blocks, which one sponge works off beside the first entries.
    static void ExpandMatrixAndHashKey(Matrix& matrix, const unsigned char* public_key,
                                       unsigned char* key_hash)
    {
        constexpr size_t KEY_BLOCKS = PUBLIC_KEY_SIZE / SHAKE256_RATE + 1;
        static_assert(KEY_BLOCKS % BLOCKS == 0);
        Sponges sponges{};
        size_t next = 0;
        for (size_t block = 0; block < KEY_BLOCKS; block += BLOCKS) {
            SampleEntries(matrix, next, sponges, public_key, public_key, block);
        }
        for (size_t i = 0; i < HASH_SIZE / 8; ++i) {
            std::memcpy(key_hash + 8 * i, &sponges.word[i][STREAMS - 1], 8);
        }
        while (next < MLDSA_ROWS * MLDSA_COLUMNS)
            SampleEntries(matrix, next, sponges, public_key, nullptr, 0);
    }

    static void ExpandMasks(ColumnVector& masks, const unsigned char* seed, uint16_t first_nonce)
    {
        Wiped<Sponges> sponges;
        Wiped<StreamBytes<SHAKE256_RATE>> bytes;
        for (size_t next = 0; next < MLDSA_COLUMNS; next += STREAMS) {
            const size_t streams = std::min(STREAMS, MLDSA_COLUMNS - next);
            for (size_t i = 0; i < STREAMS; ++i) {
                StartStream<SHAKE256_RATE>(sponges, i, seed, HASH_SIZE,
                                           static_cast<uint16_t>(first_nonce + next + i));
            }
            for (size_t block = 0; block < BLOCKS; ++block) {
                Permute(sponges);
                CopyBlock(bytes, block, sponges, streams);
            }
            for (size_t i = 0; i < streams; ++i)
                UnpackBelow<20, MLDSA_GAMMA1>(masks.at[next + i], bytes.of[i]);
        }
    }
};

} // namespace
