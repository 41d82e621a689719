#include "filters/rolling_bloom_filter.h"

#include "crypto/siphash.h"
#include "system/fast_random.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr int MAX_HASH_FUNCTIONS = 50;

// Where a position stands: the first of its two words, and the bit in both.
struct Place {
    size_t word;
    int bit;
};

// The positions of a key, one after the other. All come from one hash: a hash for each takes much longer.
class Places
{
public:
    Places(uint64_t key_hash, size_t word_count) : m_state{key_hash}, m_word_count{word_count} {}

    Place Next()
    {
        m_state *= 0xd1342543de82ef95; // the top bits of the products look random
        const uint64_t word = (m_state >> 32) * m_word_count >> 32;
        return {static_cast<size_t>(word & ~uint64_t{1}), static_cast<int>(m_state >> 26 & 63)};
    }

private:
    uint64_t m_state;
    const size_t m_word_count;
};

void SetBit(uint64_t& word, int bit, bool value)
{
    word = (word & ~(uint64_t{1} << bit)) | uint64_t{value} << bit;
}

} // namespace

RollingBloomFilter::RollingBloomFilter(uint32_t elements, double false_positive_rate)
{
    const double log_rate = std::log(false_positive_rate);
    m_hash_function_count =
        std::clamp(static_cast<int>(std::round(log_rate / std::log(0.5))), 1, MAX_HASH_FUNCTIONS);
    m_entries_per_generation = static_cast<int32_t>((uint64_t{elements} + 1) / 2);
    const double most_elements = 3.0 * m_entries_per_generation;
    const auto bits = static_cast<uint32_t>(std::ceil(
        -m_hash_function_count * most_elements / std::log(1.0 - std::exp(log_rate / m_hash_function_count))));
    m_data.resize((uint64_t{bits} + 63) / 64 * 2);
    Reset();
}

void RollingBloomFilter::StartNextGeneration()
{
    m_entries_this_generation = 0;
    m_generation = m_generation % 3 + 1;
    const uint64_t first_mask = m_generation & 1 ? ~uint64_t{0} : 0;
    const uint64_t second_mask = m_generation >> 1 ? ~uint64_t{0} : 0;
    // What still carries the new generation's number is the oldest: forget it.
    for (size_t word = 0; word < m_data.size(); word += 2) {
        const uint64_t keep = (m_data[word] ^ first_mask) | (m_data[word + 1] ^ second_mask);
        m_data[word] &= keep;
        m_data[word + 1] &= keep;
    }
}

void RollingBloomFilter::Insert(std::span<const unsigned char> key)
{
    if (m_entries_this_generation == m_entries_per_generation) StartNextGeneration();
    ++m_entries_this_generation;
    // Each place is a miss of the processor's cache: they are fetched side by side.
    std::array<Place, MAX_HASH_FUNCTIONS> room;
    const std::span places{room.data(), static_cast<size_t>(m_hash_function_count)};
    Places next_places{HashOf(key), m_data.size()};
    for (Place& place : places) {
        place = next_places.Next();
        __builtin_prefetch(&m_data[place.word], 1);
    }
    for (const Place& place : places) {
        SetBit(m_data[place.word], place.bit, m_generation & 1);
        SetBit(m_data[place.word + 1], place.bit, m_generation >> 1);
    }
}

bool RollingBloomFilter::Contains(std::span<const unsigned char> key) const
{
    Places places{HashOf(key), m_data.size()};
    for (int count = 0; count < m_hash_function_count; ++count) {
        const Place place = places.Next();
        if (((m_data[place.word] | m_data[place.word + 1]) >> place.bit & 1) == 0) return false;
    }
    return true;
}

uint64_t RollingBloomFilter::HashOf(std::span<const unsigned char> key) const
{
    return SipHasher{m_k0, m_k1}.Write(key).Finalize();
}

void RollingBloomFilter::Reset()
{
    FastRandomGenerator random;
    m_k0 = random.Rand64();
    m_k1 = random.Rand64();
    m_entries_this_generation = 0;
    m_generation = 1;
    std::fill(m_data.begin(), m_data.end(), 0);
}
