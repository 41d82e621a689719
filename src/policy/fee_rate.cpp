/*
 * Turns fees into rates and back with 128-bit integers, clamping results to the range of CAmount
 * instead of letting them wrap.
 */
#include "policy/fee_rate.h"

#include "util/format.h"

#include <algorithm>
#include <limits>

namespace {

constexpr int RATE_SIZE = 1'000;

CAmount ClampToAmount(__int128 value)
{
    using Limits = std::numeric_limits<CAmount>;
    return static_cast<CAmount>(std::clamp<__int128>(value, Limits::min(), Limits::max()));
}

} // namespace

CFeeRatePerKvB::CFeeRatePerKvB(CAmount fee, uint32_t virtual_size)
    : m_per_kvb{virtual_size == 0 ? 0 : ClampToAmount(static_cast<__int128>(fee) * RATE_SIZE / virtual_size)}
{
}

CAmount CFeeRatePerKvB::FeeFor(uint32_t virtual_size) const
{
    const __int128 product = static_cast<__int128>(m_per_kvb) * virtual_size;
    // Adding 999 before the division rounds up: 1,001 per kvB for 1 byte costs 2, not 1.
    if (product > 0) return ClampToAmount((product + RATE_SIZE - 1) / RATE_SIZE);
    const CAmount fee = ClampToAmount(product / RATE_SIZE);
    // A small negative product truncates to 0, as -500 / 1,000 does; -1 keeps its sign.
    return fee == 0 && product < 0 ? -1 : fee;
}

std::string CFeeRatePerKvB::ToString(FeeMode mode) const
{
    if (mode == FeeMode::PER_VB) {
        return tinyformat::formatString("%d.%03d %s/vB", m_per_kvb / RATE_SIZE, m_per_kvb % RATE_SIZE,
                                        QUARK_NAME);
    }
    return tinyformat::formatString("%d.%08d %s/kvB", m_per_kvb / COIN, m_per_kvb % COIN, COIN_NAME);
}
