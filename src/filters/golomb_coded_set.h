// Sets of byte strings, coded so small that they may claim to hold what they don't (BIP158).
#pragma once

#include "filters/filter_elements.h"

#include <cstdint>
#include <span>
#include <vector>

struct GolombCodedSetParams {
    // The SipHash key.
    uint64_t m_sip_k0{0};
    uint64_t m_sip_k1{0};
    uint8_t m_P{0};  // bits of each code's remainder
    uint32_t m_M{1}; // one in so many strangers matches
};

// Never changes once it is built.
class GolombCodedSetFilter
{
public:
    // The empty set.
    explicit GolombCodedSetFilter(const GolombCodedSetParams& params = {});
    // Reads a coded set; throws std::ios_base::failure when it is malformed. Bytes known to be good need no
    // check of their codes.
    GolombCodedSetFilter(const GolombCodedSetParams& params, std::vector<unsigned char> encoded_set,
                         bool skip_decode_check);
    // Codes the elements, of which equal ones count once. The bytes are only needed during the call.
    GolombCodedSetFilter(const GolombCodedSetParams& params,
                         std::span<const std::span<const unsigned char>> elements);

    uint32_t ElementCount() const { return m_N; }
    const GolombCodedSetParams& GetParameters() const { return m_params; }
    const std::vector<unsigned char>& EncodedBytes() const { return m_encoded_set; }

    bool MatchOne(std::span<const unsigned char> element) const;
    // Whether the set holds one of the elements or more.
    bool MatchAny(const FilterElementSet& elements) const;

private:
    uint64_t SipHashOf(std::span<const unsigned char> element) const;
    // Brings a 64-bit hash into the range of the coded values; keeps the order.
    uint64_t MapIntoRange(uint64_t hash) const;
    bool MatchSorted(std::span<const uint64_t> query) const;

    GolombCodedSetParams m_params;
    uint32_t m_N{0};
    uint64_t m_F{0}; // coded values are smaller
    std::vector<unsigned char> m_encoded_set;
};
