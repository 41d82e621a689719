/*
 * Each request hashes fresh input together with the secret state of one pool, and the SHA-512
 * digest supplies both the output and the next state. RunProcessRng gathers input by level and
 * hands the hasher to the pool. While the pool has had no strong input, it goes on to SeedStartup
 * and extracts again, so the first request pays for the seeding. Events collect in a separate
 * SHA-256 hash, whose digest joins the next slow or periodic request. Each of the two hashes has
 * its own mutex, and neither is held while the other is taken.
 */
#include "system/random.h"

#include "crypto/sha256.h"
#include "crypto/sha512.h"
#include "logging/logger.h"
#include "system/entropy_sources.h"
#include "util/checks.h"
#include "util/cleanse.h"
#include "util/clock.h"
#include "util/locks.h"
#include "util/secret_allocators.h"

#include <array>
#include <chrono>
#include <cstdlib>
#include <cstring>

using namespace std::chrono_literals;

namespace {

using Digest = std::array<unsigned char, Sha512Hasher::OUTPUT_SIZE>;

// How much fresh input a request adds first.
enum class RngLevel {
    Fast,
    Slow,
    // Meant for feeding, not for output: it spends at least 10 ms on hashing.
    Periodic,
};

// The secret state of the process, moved on by every extraction.
class RngPool
{
public:
    // Hashes the input with the state; half of the digest is the new state, from the other half comes the
    // output. Returns whether the pool has had strong input. Resets the hasher.
    bool MixAndExtract(unsigned char* out, std::size_t num, Sha512Hasher& input, bool strong_seed)
    {
        FATAL_CHECK(num <= 32);
        // Null with a length of 0 is a request that only feeds the pool.
        FATAL_CHECK(num == 0 || out != nullptr);
        Digest digest;
        bool strongly_seeded;
        {
            UniqueLock lock{m_mutex};
            // Once true, the flag stays true. Threads that find it false at the same moment each
            // run SeedStartup and mix in a seed of their own.
            strongly_seeded = (m_strongly_seeded |= strong_seed);
            MixValue(input, m_state);
            MixValue(input, m_counter);
            ++m_counter;
            input.Finalize(digest.data());
            // Bytes 0 to 31 may leave the pool, bytes 32 to 63 stay as its state, so no output
            // contains the state behind the next one. With num = 16, bytes 16 to 31 are wiped
            // unused.
            std::memcpy(m_state.data(), digest.data() + 32, m_state.size());
        }
        if (num > 0) std::memcpy(out, digest.data(), num);
        // RunProcessRng fills the same hasher again in SeedStartup, so it must be empty by then.
        input.Reset();
        CleanseMemory(digest.data(), digest.size());
        return strongly_seeded;
    }

    // Takes only the events mutex, so an event does not wait for an extraction. The low 32 bits of
    // the counter record its moment.
    void AddEvent(uint32_t event)
    {
        UniqueLock lock{m_events_mutex};
        MixValue(m_events, event);
        MixValue(m_events, static_cast<uint32_t>(ReadTimestampCounter()));
    }

    // The next events continue from the digest.
    void MixEventDigest(Sha512Hasher& hasher)
    {
        std::array<unsigned char, Sha256Hasher::OUTPUT_SIZE> digest;
        UniqueLock lock{m_events_mutex};
        m_events.Finalize(digest.data());
        MixValue(hasher, digest);
        // The hasher must be reset after Finalize before it can take more input; writing the
        // digest back keeps older events in the chain.
        m_events.Reset();
        MixValue(m_events, digest);
    }

private:
    Mutex m_mutex;
    std::array<unsigned char, 32> m_state GUARDED_BY(m_mutex){};
    uint64_t m_counter GUARDED_BY(m_mutex){0};
    bool m_strongly_seeded GUARDED_BY(m_mutex){false};

    Mutex m_events_mutex;
    Sha256Hasher m_events GUARDED_BY(m_events_mutex);
};

RngPool& GetRngPool()
{
    // The first call makes the pool; threads that arrive meanwhile wait until it is complete.
    static const SecureUniquePtr<RngPool> pool{MakeSecureUnique<RngPool>()};
    return *pool;
}

// Hashes for a fixed time, so that guessing the pool's input costs an attacker as much for every guess.
void StrengthenSeed(Sha512Hasher& hasher, RngPool& pool, std::chrono::nanoseconds time)
{
    Digest buffer;
    // MixAndExtract resets the hasher it gets. The copy keeps the caller's collected input in
    // place for its own extraction later.
    Sha512Hasher copy{hasher};
    pool.MixAndExtract(buffer.data(), 32, copy, /*strong_seed=*/false);
    Sha512Hasher inner;
    inner.Write(buffer.data(), 32);
    const auto stop = std::chrono::steady_clock::now() + time;
    // The clock is read once per 1000 rounds, so at least one batch runs and the time may be
    // exceeded by part of a batch.
    do {
        for (int round = 0; round < 1'000; ++round) {
            inner.Finalize(buffer.data());
            inner.Reset().Write(buffer.data(), buffer.size());
        }
        MixValue(hasher, ReadTimestampCounter());
    } while (std::chrono::steady_clock::now() < stop);
    inner.Finalize(buffer.data());
    // Only here does the result of the long chain reach the caller's hasher; without it the rounds
    // would add nothing but the counter values.
    MixValue(hasher, buffer);
    inner.Reset();
    CleanseMemory(buffer.data(), buffer.size());
}

void CollectSlowEntropy(Sha512Hasher& hasher, RngPool& pool)
{
    CollectFastEntropy(hasher);
    std::array<unsigned char, 32> os_randomness;
    ReadOsRandomness(os_randomness);
    MixValue(hasher, os_randomness);
    CleanseMemory(os_randomness.data(), os_randomness.size());
    pool.MixEventDigest(hasher);
    MixValue(hasher, ReadTimestampCounter());
}

void SeedPeriodic(Sha512Hasher& hasher, RngPool& pool)
{
    CollectFastEntropy(hasher);
    MixValue(hasher, ReadTimestampCounter());
    pool.MixEventDigest(hasher);
    // The difference leaves out what was hashed before, so the log shows the environment data
    // alone.
    const uint64_t before = hasher.BytesWritten();
    AddDynamicEnvironmentEntropy(hasher);
    LOG_DEBUG(LogCategory::RAND, "Feeding %i bytes of dynamic environment data into RNG\n",
              hasher.BytesWritten() - before);
    StrengthenSeed(hasher, pool, 10ms);
}

void SeedStartup(Sha512Hasher& hasher, RngPool& pool)
{
    CollectHardwareEntropy(hasher);
    CollectSlowEntropy(hasher, pool);
    const uint64_t before = hasher.BytesWritten();
    AddDynamicEnvironmentEntropy(hasher);
    AddStaticEnvironmentEntropy(hasher);
    LOG_DEBUG(LogCategory::RAND, "Feeding %i bytes of environment data into RNG\n",
              hasher.BytesWritten() - before);
    StrengthenSeed(hasher, pool, 100ms);
}

void RunProcessRng(unsigned char* out, std::size_t num, RngLevel level)
{
    RngPool& pool = GetRngPool();
    FATAL_CHECK(num <= 32);
    Sha512Hasher hasher;
    switch (level) {
    case RngLevel::Fast: CollectFastEntropy(hasher); break;
    case RngLevel::Slow: CollectSlowEntropy(hasher, pool); break;
    case RngLevel::Periodic: SeedPeriodic(hasher, pool); break;
    }
    // On a pool without strong input this output is provisional: the second extraction overwrites
    // it before the caller sees it. Passing true only after SeedStartup keeps the flag honest.
    if (!pool.MixAndExtract(out, num, hasher, /*strong_seed=*/false)) {
        SeedStartup(hasher, pool);
        pool.MixAndExtract(out, num, hasher, /*strong_seed=*/true);
    }
}

} // namespace

// More than 32 bytes fail the check in RunProcessRng; larger needs take several calls.
void FillRandomBytes(std::span<unsigned char> bytes)
{
    RunProcessRng(bytes.data(), bytes.size(), RngLevel::Fast);
}

void FillStrongRandomBytes(std::span<unsigned char> bytes)
{
    RunProcessRng(bytes.data(), bytes.size(), RngLevel::Slow);
}

void MixPeriodicEntropy() { RunProcessRng(nullptr, 0, RngLevel::Periodic); }

void MixEventIntoRng(uint32_t event) { GetRngPool().AddEvent(event); }

bool RandomSelfTest()
{
    const uint64_t start = ReadTimestampCounter();
    if (!FillsEveryByte(ReadOsRandomness)) return false;
    // Gives the time-stamp counter time to move between the two readings.
    SleepMicroseconds(1ms);
    const uint64_t stop = ReadTimestampCounter();
    if (stop == start) return false;
    Sha512Hasher hasher;
    MixValue(hasher, start);
    MixValue(hasher, stop);
    // The readings are mixed in as weak input, so the first real request still runs SeedStartup.
    GetRngPool().MixAndExtract(nullptr, 0, hasher, /*strong_seed=*/false);
    return true;
}

void ReportHardwareRand()
{
    // Asks for no bytes; as the first request it brings the seeding forward to this call.
    RunProcessRng(nullptr, 0, RngLevel::Fast);
    if (HasRdSeed()) LOG_INFO("Using RdSeed as an additional entropy source\n");
    if (HasRdRand()) LOG_INFO("Using RdRand as an additional entropy source\n");
}

void RandFailure()
{
    LOG_ERROR("Failed to read randomness, aborting\n");
    std::abort();
}
