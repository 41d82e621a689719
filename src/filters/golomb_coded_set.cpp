/*
 * Turns a set of byte strings into a short bit stream and searches that stream without unpacking
 * it into memory. Each element is hashed with the keyed SipHash and scaled into a range that grows
 * with the number of elements; the sorted values are stored as Golomb-Rice codes of their
 * differences, behind a count. A query goes through the same hash and scaling and is then merged
 * with the stream in one pass. Both sides therefore need equal parameters, and each step relies on
 * ascending order.
 */
#include "filters/golomb_coded_set.h"

#include "crypto/siphash.h"
#include "filters/bit_codes.h"
#include "serialize/streams.h"
#include "util/checks.h"

#include <algorithm>
#include <ios>
#include <limits>
#include <stdexcept>
#include <utility>

namespace {

struct HashedElement {
    // Computed once, as sorting compares it many times.
    uint64_t hash;
    // A view of the caller's memory, which must outlive the sorting.
    std::span<const unsigned char> bytes;
};

// Sorts by hash and drops repeated elements. Different ones that share a hash both stay.
void SortUnique(std::vector<HashedElement>& elements)
{
    std::sort(elements.begin(), elements.end(), [](const HashedElement& a, const HashedElement& b) {
        // Equal hashes fall back to the bytes, so that equal elements become neighbours:
        // std::unique only compares neighbours.
        if (a.hash != b.hash) return a.hash < b.hash;
        return std::ranges::lexicographical_compare(a.bytes, b.bytes);
    });
    const auto is_same = [](const HashedElement& a, const HashedElement& b) {
        return a.hash == b.hash && std::ranges::equal(a.bytes, b.bytes);
    };
    elements.erase(std::unique(elements.begin(), elements.end(), is_same), elements.end());
}

} // namespace

// The single zero byte is the count of an empty set, which MatchSorted reads like any other.
GolombCodedSetFilter::GolombCodedSetFilter(const GolombCodedSetParams& params)
    : m_params{params}, m_encoded_set{0}
{
}

GolombCodedSetFilter::GolombCodedSetFilter(const GolombCodedSetParams& params,
                                           std::vector<unsigned char> encoded_set, bool skip_decode_check)
    : m_params{params}, m_encoded_set{std::move(encoded_set)}
{
    SpanReader source{std::span<const unsigned char>{m_encoded_set}};
    m_N = static_cast<uint32_t>(ReadCompactSize(source));
    // Widened before the multiplication, as 1000 elements with an M of 5000000 already exceed 32
    // bits.
    m_F = uint64_t{m_N} * m_params.m_M;
    if (skip_decode_check) return;

    BitReader reader{source};
    // Decodes only to find where the codes end; the values are dropped.
    for (uint32_t i = 0; i < m_N; ++i) GolombRiceDecode(reader, m_params.m_P);
    if (!source.empty()) throw std::ios_base::failure("encoded_filter contains excess data");
}

GolombCodedSetFilter::GolombCodedSetFilter(const GolombCodedSetParams& params,
                                           std::span<const std::span<const unsigned char>> elements)
    : m_params{params}
{
    std::vector<HashedElement> hashed;
    hashed.reserve(elements.size());
    for (const auto& element : elements) hashed.push_back({SipHashOf(element), element});
    SortUnique(hashed);
    // Tested after repeated elements are gone, so only distinct ones count.
    if (hashed.size() > std::numeric_limits<uint32_t>::max()) {
        throw std::invalid_argument("N must be <2^32");
    }
    m_N = static_cast<uint32_t>(hashed.size());
    // Must be set before the first call of MapIntoRange, which scales by it.
    m_F = uint64_t{m_N} * m_params.m_M;

    // A remainder and two or three bits more for each element.
    m_encoded_set.reserve(CompactSizeLength(m_N) + (size_t{m_N} * (m_params.m_P + 3) + 7) / 8);
    ByteVectorWriter sink{m_encoded_set, 0};
    WriteCompactSize(sink, m_N);
    BitWriter writer{sink};
    uint64_t last_value = 0;
    for (const HashedElement& element : hashed) {
        const uint64_t value = MapIntoRange(element.hash);
        // The values 5, 9, 9 are stored as 5, 4, 0. Sorting by hash was enough, because the
        // scaling keeps the order, so no difference is negative.
        GolombRiceEncode(writer, m_params.m_P, value - last_value);
        last_value = value;
    }
    // Writes out the last byte, which may be only partly filled.
    writer.Flush();
}

uint64_t GolombCodedSetFilter::SipHashOf(std::span<const unsigned char> element) const
{
    return SipHasher{m_params.m_sip_k0, m_params.m_sip_k1}.Write(element).Finalize();
}

uint64_t GolombCodedSetFilter::MapIntoRange(uint64_t hash) const
{
    // Computes hash * F / 2^64 without a division: with an F of 1000, a hash of 2^63 becomes 500.
    // The product needs up to 128 bits, and the result stays below F.
    return static_cast<uint64_t>(static_cast<unsigned __int128>(hash) * m_F >> 64);
}

bool GolombCodedSetFilter::MatchOne(std::span<const unsigned char> element) const
{
    const uint64_t query = MapIntoRange(SipHashOf(element));
    return MatchSorted({&query, 1});
}

bool GolombCodedSetFilter::MatchAny(const FilterElementSet& elements) const
{
    std::vector<uint64_t> query;
    query.reserve(elements.size());
    for (const auto& element : elements) query.push_back(MapIntoRange(SipHashOf(element)));
    // MatchSorted never goes back in the query, so an unsorted one would miss matches.
    std::sort(query.begin(), query.end());
    return MatchSorted(query);
}

// Walks the set and the query side by side. With the set 5, 9, 20 and the query 7, 9, the 5 drops
// nothing, then the 9 drops the 7 and meets the 9.
bool GolombCodedSetFilter::MatchSorted(std::span<const uint64_t> query) const
{
    SpanReader source{std::span<const unsigned char>{m_encoded_set}};
    const uint64_t N = ReadCompactSize(source);
    FATAL_CHECK(N == m_N);

    BitReader reader{source};
    uint64_t value = 0;
    auto wanted = query.begin();
    for (uint64_t i = 0; i < N; ++i) {
        // Adding up the differences restores the values.
        value += GolombRiceDecode(reader, m_params.m_P);
        while (wanted != query.end() && *wanted < value) ++wanted;
        // All wanted values were smaller than this one, and the rest of the set is no smaller. An
        // empty query ends here too.
        if (wanted == query.end()) return false;
        if (*wanted == value) return true;
    }
    return false;
}
