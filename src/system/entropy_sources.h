#pragma once

#include "crypto/sha512.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>

// What the random pool is fed with. Every step writes into the given hasher.

// Ends the process when the operating system has no randomness to give.
void ReadOsRandomness(std::span<unsigned char, 32> out);

// Whether a source reaches every one of its 32 bytes within 1,024 tries.
bool FillsEveryByte(void (*source)(std::span<unsigned char, 32> out));

// The processor's time-stamp counter.
uint64_t ReadTimestampCounter();

// Whether the processor has the instructions RDRAND and RDSEED.
bool HasRdRand();
bool HasRdSeed();

// Without a system call: a stack address, one RDRAND result, the time-stamp counter.
void CollectFastEntropy(Sha512Hasher& hasher);
// 256 bits from the processor's own source, when it has one.
void CollectHardwareEntropy(Sha512Hasher& hasher);
// Clocks and heap addresses, always 48 bytes.
void AddDynamicEnvironmentEntropy(Sha512Hasher& hasher);
// Build, processor, machine and process.
void AddStaticEnvironmentEntropy(Sha512Hasher& hasher);

// Feeds the bytes of a plain value.
template <typename Hasher, typename T>
void MixValue(Hasher& hasher, const T& value)
{
    static_assert(std::has_unique_object_representations_v<T>);
    hasher.Write(reinterpret_cast<const unsigned char*>(&value), sizeof(value));
}
