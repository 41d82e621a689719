/*
 * Asks the processor through CPUID, and the operating system's settings through XGETBV, which
 * instruction sets a program may use, and keeps the answer for the life of the process. A flag
 * that needs wide registers is set only when both agree.
 */
#include "crypto/processor_features.h"

#include <cstdint>

#include <cpuid.h>

namespace {

constexpr bool HasBits(uint32_t value, uint32_t bits) { return (value & bits) == bits; }

// Which register states the operating system saves. Only where it has switched XGETBV on.
uint32_t EnabledRegisterStates()
{
    uint32_t low, high;
    __asm__ volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return low;
}

ProcessorFeatures DetectProcessorFeatures()
{
    constexpr uint32_t SSE41 = 1u << 19, OSXSAVE_AND_AVX = 3u << 27;
    constexpr uint32_t AVX2 = 1u << 5, SHA = 1u << 29;
    constexpr uint32_t AVX512_F_DQ_BW_VL = 1u << 16 | 1u << 17 | 1u << 30 | 1u << 31;
    constexpr uint32_t AVX512_IFMA = 1u << 21;
    constexpr uint32_t AVX_STATES = 0x06, AVX512_STATES = 0xe6;

    ProcessorFeatures features;
    uint32_t eax, ebx, ecx, edx;
    if (!__get_cpuid_count(1, 0, &eax, &ebx, &ecx, &edx)) return features;
    features.sse41 = HasBits(ecx, SSE41);
    // XGETBV faults where the system has not switched it on, so without that bit the states stay 0
    // and the AVX flags below come out false.
    const uint32_t states = HasBits(ecx, OSXSAVE_AND_AVX) ? EnabledRegisterStates() : 0;

    if (!__get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx)) return features;
    features.sha = HasBits(ebx, SHA);
    features.avx2 = HasBits(ebx, AVX2) && HasBits(states, AVX_STATES);
    features.avx512 = features.avx2 && HasBits(ebx, AVX512_F_DQ_BW_VL) && HasBits(states, AVX512_STATES);
    features.avx512ifma = features.avx512 && HasBits(ebx, AVX512_IFMA);
    return features;
}

} // namespace

const ProcessorFeatures& GetProcessorFeatures()
{
    // The language runs this initializer once, even when several threads arrive together.
    static const ProcessorFeatures features = DetectProcessorFeatures();
    return features;
}
