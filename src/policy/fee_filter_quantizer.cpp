/*
 * Rounds a fee rate to a neighbour on a ladder of boundaries, built once, that grow by a tenth; a
 * random draw picks the lower or the upper one.
 */
#include "policy/fee_filter_quantizer.h"

#include "system/fast_random.h"

#include <algorithm>

namespace {

constexpr double HIGHEST_FEERATE = 10'000'000;
constexpr double STEP = 1.1;

std::vector<double> MakeBoundaries(CAmount min_feerate)
{
    std::vector<double> boundaries{0};
    // From 0 the product would stay 0 and the loop would never end.
    for (double boundary = std::max<CAmount>(1, min_feerate / 2); boundary <= HIGHEST_FEERATE;
         boundary *= STEP) {
        boundaries.push_back(boundary);
    }
    return boundaries;
}

} // namespace

FeeFilterQuantizer::FeeFilterQuantizer(CAmount min_feerate, FastRandomGenerator& random)
    : m_boundaries{MakeBoundaries(min_feerate)}, m_random{random}
{
}

CAmount FeeFilterQuantizer::Round(CAmount feerate)
{
    auto boundary = std::lower_bound(m_boundaries.begin(), m_boundaries.end(), static_cast<double>(feerate));
    if (boundary == m_boundaries.end()) return static_cast<CAmount>(m_boundaries.back());
    if (boundary != m_boundaries.begin()) {
        const UniqueLock lock{m_random_mutex};
        // Between 500 and 550, a rate of 520 becomes 500 in two draws of three; an exact 550 can
        // drop too.
        if (m_random.RandBits(32) % 3 != 0) --boundary;
    }
    return static_cast<CAmount>(*boundary);
}
