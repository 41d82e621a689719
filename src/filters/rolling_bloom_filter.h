// A set of the keys seen last, within a fixed amount of memory.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Remembers at least the last `elements` keys and forgets older ones generation by generation.
//
// The owner serializes access.
class RollingBloomFilter
{
public:
    RollingBloomFilter(uint32_t elements, double false_positive_rate);

    void Insert(std::span<const unsigned char> key);
    bool Contains(std::span<const unsigned char> key) const;
    // Forgets everything; later false positives are others than before.
    void Reset();

private:
    void StartNextGeneration();
    uint64_t HashOf(std::span<const unsigned char> key) const;

    int32_t m_entries_per_generation{0};
    int32_t m_entries_this_generation{0};
    int32_t m_generation{1};
    // Word pairs: two bits for each position hold the generation that set it last, or 0.
    std::vector<uint64_t> m_data;
    int32_t m_hash_function_count{0};
    // Nobody can foresee which keys pass for others.
    uint64_t m_k0{0};
    uint64_t m_k1{0};
};
