#pragma once

#include "common/message_codes.h"
#include "primitives/amount.h"

#include <compare>
#include <cstdint>
#include <string>

// A fee rate in quarks per 1,000 virtual bytes.
class CFeeRatePerKvB
{
public:
    constexpr CFeeRatePerKvB() = default;
    constexpr explicit CFeeRatePerKvB(CAmount per_kvb) : m_per_kvb{per_kvb} {}
    // Rounds toward zero. A size of 0 gives a rate of 0.
    CFeeRatePerKvB(CAmount fee, uint32_t virtual_size);

    constexpr CAmount FeePerKvB() const { return m_per_kvb; }
    // Rounds up. Only a size or a rate of 0 costs nothing.
    CAmount FeeFor(uint32_t virtual_size) const;
    // "0.00001000 ZEMT/kvB", or "1.000 quark/vB" with PER_VB.
    std::string ToString(FeeMode mode = FeeMode::PER_KVB) const;

    friend constexpr auto operator<=>(const CFeeRatePerKvB&, const CFeeRatePerKvB&) = default;

private:
    CAmount m_per_kvb{0};
};
