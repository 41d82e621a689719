/*
 * Gathers randomness and facts that are hard to predict, for the most part by hashing their raw
 * bytes into the caller's Sha512Hasher. ReadOsRandomness fills a buffer instead, and
 * FillsEveryByte can test a source of that shape. The Collect functions ask HasRdRand and
 * HasRdSeed first, since a processor without these instructions would fault on them. Pointers are
 * hashed as addresses, not for what they point to.
 */
#include "system/entropy_sources.h"

#include "system/random.h"
#include "util/version.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>

#include <cpuid.h>
#include <immintrin.h>
#include <pthread.h>
#include <sys/random.h>
#include <unistd.h>

namespace {

// Six 32-bit fields leave no padding, which MixValue demands. Leaf and subleaf are hashed with the
// four registers, so equal answers from different leaves still count as different input.
struct CpuidRecord {
    uint32_t leaf;
    uint32_t subleaf;
    uint32_t eax;
    uint32_t ebx;
    uint32_t ecx;
    uint32_t edx;
};

CpuidRecord MixCpuid(Sha512Hasher& hasher, uint32_t leaf, uint32_t subleaf)
{
    CpuidRecord record{leaf, subleaf, 0, 0, 0, 0};
    __cpuid_count(leaf, subleaf, record.eax, record.ebx, record.ecx, record.edx);
    MixValue(hasher, record);
    return record;
}

// Whether the leaf has more to tell. `last_subleaf` is what its subleaf 0 gave in EAX.
bool HasNextSubleaf(const CpuidRecord& record, uint32_t last_subleaf)
{
    // Leaves 4, 11 and 13 are followed until the tested fields are zero, and that final subleaf
    // has been hashed by then. Leaf 7 names its last subleaf in advance: if that is 2, subleaves
    // 0, 1 and 2 are read.
    switch (record.leaf) {
    case 4: return (record.eax & 0x1f) != 0;
    case 7: return record.subleaf < last_subleaf;
    case 11: return (record.ecx & 0xff00) != 0;
    case 13: return (record.eax | record.ebx | record.ecx | record.edx) != 0;
    default: return false;
    }
}

void MixProcessorIdentification(Sha512Hasher& hasher)
{
    constexpr uint32_t EXTENDED = 0x80000000;
    // The caps here and below hold each loop over leaves to 255 rounds, however large a maximum
    // the processor reports.
    const uint32_t last_basic = std::min(MixCpuid(hasher, 0, 0).eax, 0xffu);
    for (uint32_t leaf = 1; leaf <= last_basic; ++leaf) {
        CpuidRecord record{MixCpuid(hasher, leaf, 0)};
        const uint32_t last_subleaf = record.eax;
        while (record.subleaf < 255 && HasNextSubleaf(record, last_subleaf)) {
            record = MixCpuid(hasher, leaf, record.subleaf + 1);
        }
    }
    const uint32_t last_extended = std::min(MixCpuid(hasher, EXTENDED, 0).eax, EXTENDED + 0xff);
    for (uint32_t leaf = EXTENDED + 1; leaf <= last_extended; ++leaf) MixCpuid(hasher, leaf, 0);
}

__attribute__((target("rdrnd"))) uint64_t ReadRdRand()
{
    unsigned long long value = 0;
    // The instruction can come up empty for a moment, so it is tried again, but only ten times to
    // bound the wait.
    for (int attempt = 0; attempt < 10; ++attempt) {
        if (_rdrand64_step(&value)) break;
    }
    return value;
}

// RDSEED delivers no faster than the hardware gathers entropy, so empty results are normal under
// load; the loop pauses between tries until a value arrives.
__attribute__((target("rdseed"))) uint64_t ReadRdSeed()
{
    unsigned long long value = 0;
    while (!_rdseed64_step(&value)) _mm_pause();
    return value;
}

template <typename Clock>
int64_t NanosecondsOf()
{
    return std::chrono::nanoseconds{Clock::now().time_since_epoch()}.count();
}

void MixText(Sha512Hasher& hasher, const char* text)
{
    hasher.Write(reinterpret_cast<const unsigned char*>(text), std::strlen(text));
}

} // namespace

void ReadOsRandomness(std::span<unsigned char, 32> out)
{
    // A call may deliver fewer bytes than asked for or be interrupted by a signal, so each round
    // goes on behind the bytes already filled.
    for (std::size_t filled = 0; filled < out.size();) {
        const ssize_t count = getrandom(out.data() + filled, out.size() - filled, 0);
        if (count > 0) {
            filled += count;
        } else if (errno != EINTR) {
            RandFailure();
        }
    }
}

bool FillsEveryByte(void (*source)(std::span<unsigned char, 32> out))
{
    std::array<bool, 32> seen{};
    for (int attempt = 0; attempt < 1'024; ++attempt) {
        std::array<unsigned char, 32> bytes{};
        source(bytes);
        // A random byte is zero once in 256 tries, so a single zero proves nothing. The buffer is
        // zeroed before each try, so a byte that the source does not write stays unseen.
        for (std::size_t i = 0; i < bytes.size(); ++i) seen[i] |= bytes[i] != 0;
        if (std::ranges::all_of(seen, std::identity{})) return true;
    }
    return false;
}

uint64_t ReadTimestampCounter() { return __rdtsc(); }

bool HasRdRand()
{
    // Asked once and kept, since the answer stays the same and CPUID is slow in virtual machines.
    // Where the leaf is not supported, the call gives 0 and the registers are not looked at.
    static const bool available = [] {
        uint32_t eax, ebx, ecx, edx;
        return __get_cpuid_count(1, 0, &eax, &ebx, &ecx, &edx) && (ecx >> 30 & 1) != 0;
    }();
    return available;
}

bool HasRdSeed()
{
    static const bool available = [] {
        uint32_t eax, ebx, ecx, edx;
        return __get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx) && (ebx >> 18 & 1) != 0;
    }();
    return available;
}

void CollectFastEntropy(Sha512Hasher& hasher)
{
    unsigned char local;
    const unsigned char* address = &local;
    MixValue(hasher, address);
    if (HasRdRand()) MixValue(hasher, ReadRdRand());
    MixValue(hasher, ReadTimestampCounter());
}

void CollectHardwareEntropy(Sha512Hasher& hasher)
{
    if (HasRdSeed()) {
        for (int i = 0; i < 4; ++i) MixValue(hasher, ReadRdSeed());
    } else if (HasRdRand()) {
        // RDRAND stretches its seed; so many results in a row force new ones.
        for (int i = 0; i < 4; ++i) {
            uint64_t combined = 0;
            // XOR folds 1,024 draws into 64 bits; the four rounds take 4,096 draws for 256 bits.
            for (int draw = 0; draw < 1'024; ++draw) combined ^= ReadRdRand();
            MixValue(hasher, combined);
        }
    }
}

void AddDynamicEnvironmentEntropy(Sha512Hasher& hasher)
{
    timespec since_boot{};
    clock_gettime(CLOCK_BOOTTIME, &since_boot);
    MixValue(hasher, int64_t{since_boot.tv_sec * 1'000'000'000 + since_boot.tv_nsec});
    MixValue(hasher, NanosecondsOf<std::chrono::system_clock>());
    MixValue(hasher, NanosecondsOf<std::chrono::steady_clock>());
    MixValue(hasher, NanosecondsOf<std::chrono::high_resolution_clock>());
    // Only the block's address is of use, so it is freed without being written. Four clock values
    // and two pointers, 8 bytes each, make up the 48 bytes.
    void* block = std::malloc(4'097);
    void** address_of_local = &block;
    MixValue(hasher, address_of_local);
    MixValue(hasher, block);
    std::free(block);
}

void AddStaticEnvironmentEntropy(Sha512Hasher& hasher)
{
    MixValue(hasher, static_cast<unsigned char>(CHAR_MIN < 0));
    for (const uint64_t size : {sizeof(void*), sizeof(long), sizeof(int)}) MixValue(hasher, size);
    for (const int32_t part : {__GNUC__, __GNUC_MINOR__, __GNUC_PATCHLEVEL__}) MixValue(hasher, part);
    MixValue(hasher, long{__cplusplus});
    hasher.Write(reinterpret_cast<const unsigned char*>(__VERSION__), sizeof(__VERSION__));
    MixValue(hasher, CLIENT_VERSION);

    MixProcessorIdentification(hasher);

    const Sha512Hasher* const hasher_address = &hasher;
    MixValue(hasher, hasher_address);
    MixValue(hasher, &AddStaticEnvironmentEntropy);
    MixValue(hasher, &std::malloc);
    MixValue(hasher, &errno);
    MixValue(hasher, &environ);

    // The call is offered one byte less than the buffer has, so a zero ends even a name that was
    // cut.
    char host_name[256]{};
    if (gethostname(host_name, sizeof(host_name) - 1) == 0) MixText(hasher, host_name);
    for (char** variable = environ; variable && *variable; ++variable) MixText(hasher, *variable);
    MixValue(hasher, int32_t{getpid()});
    MixValue(hasher, int32_t{gettid()});
    MixValue(hasher, uint64_t{pthread_self()});
}
