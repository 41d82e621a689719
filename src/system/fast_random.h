#pragma once

#include "crypto/chacha20.h"

#include <chrono>
#include <cstdint>
#include <iterator>
#include <span>
#include <utility>

// Cheap random draws for one user: a ChaCha20 keystream, keyed from the random pool at the first draw. Not
// for keys, and not shared between threads.
class FastRandomGenerator
{
public:
    // A deterministic generator gives the same draws in every run.
    explicit FastRandomGenerator(bool deterministic = false);

    // Takes a new key from the random pool.
    void Reseed();
    void FillBytes(std::span<unsigned char> bytes);
    uint64_t Rand64();
    // Up to 64 random low bits.
    uint64_t RandBits(int bits);
    bool RandBool() { return RandBits(1) != 0; }
    // From 0 to range - 1; range is at least 1.
    uint64_t UniformBelow(uint64_t range);

    // A waiting time with the given mean, as between independent events.
    template <typename Duration>
    Duration RandExponentialDuration(Duration mean);

private:
    uint64_t m_bit_buffer{0};
    int m_bit_count{0};
    bool m_needs_seed;
    ChaCha20Stream m_keystream;
};

// Exponentially distributed with mean 1, from 64 uniform bits.
double ExponentialFromUniform(uint64_t uniform);

template <typename Duration>
Duration FastRandomGenerator::RandExponentialDuration(Duration mean)
{
    using Count = typename Duration::rep;
    return Duration{
        static_cast<Count>(static_cast<double>(mean.count()) * ExponentialFromUniform(Rand64()) + 0.5)};
}

// Every order is equally likely.
template <typename Iterator>
void Shuffle(Iterator first, Iterator last, FastRandomGenerator& random)
{
    for (auto left = std::distance(first, last); left > 1; --left, ++first) {
        std::iter_swap(first, std::next(first, random.UniformBelow(left)));
    }
}
