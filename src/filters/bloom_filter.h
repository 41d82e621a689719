// The connection filter of light clients (BIP37).
#pragma once

#include "primitives/transaction.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// The published 32-bit x86 variant.
uint32_t MurmurHash3(uint32_t seed, std::span<const unsigned char> data);

// Hash number i of the bloom filters.
inline uint32_t BloomHash(uint32_t number, uint32_t tweak, std::span<const unsigned char> key)
{
    return MurmurHash3(number * 0xFBA4C795 + tweak, key);
}

// A set that may claim to hold what was never inserted. An empty filter holds everything.
//
// The owner serializes access.
class BloomFilter
{
public:
    static constexpr size_t MAX_BYTES = 36000;
    static constexpr uint32_t MAX_HASH_FUNCTIONS = 50;

    // Which matched outputs of a transaction are added, so that their spends match as well. Other values add
    // nothing.
    static constexpr uint8_t UPDATE_NONE = 0;
    static constexpr uint8_t UPDATE_ALL = 1;
    static constexpr uint8_t UPDATE_PUBKEY_ONLY = 2;
    static constexpr uint8_t UPDATE_MASK = 3;

    BloomFilter() = default;
    BloomFilter(uint32_t elements, double false_positive_rate, uint32_t tweak, uint8_t flags);

    void Insert(std::span<const unsigned char> key);
    void InsertOutpoint(const COutPoint& outpoint);
    bool Contains(std::span<const unsigned char> key) const;
    bool ContainsOutpoint(const COutPoint& outpoint) const;

    // To be asked of every filter that a peer sent.
    bool IsWithinSizeLimits() const;

    // Whether the transaction is of interest to the filter's owner.
    bool IsRelevantAndUpdate(const CTransaction& transaction);

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.m_data, self.m_hash_function_count, self.m_tweak, self.m_flags);
    }

private:
    bool ScriptMatches(const CScript& script) const;
    bool UpdatesFor(const CScript& output_script) const;

    std::vector<unsigned char> m_data;
    uint32_t m_hash_function_count{0};
    uint32_t m_tweak{0};
    uint8_t m_flags{0};
};
