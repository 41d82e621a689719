// What a payment must pay, on whatever road it is made. Only for a wallet with a chain.
#pragma once

#include "policy/fee_estimate.h"
#include "policy/fee_rate.h"
#include "primitives/amount.h"
#include "util/outcome.h"

#include <algorithm>
#include <cstdint>

namespace wallet {

class CWallet;
class CoinControlSettings;
struct ChargedSizes;

// A payment in the mempool whose place another one is to take.
struct ReplacedPayment {
    CAmount fee{0};
    int64_t plain_size{0};
};

class FeeDemand
{
public:
    FeeDemand() = default;
    // At the rate that the settings name, or at one that the wallet finds; `report` says why it is so much.
    FeeDemand(const CWallet& wallet, const CoinControlSettings& coin_control,
              FeeEstimateReport* report = nullptr);

    // 0 when there is neither an estimate nor a fallback.
    CFeeRatePerKvB Rate() const { return m_rate; }
    // At which coins are compared: enough for whatever their inputs may cost.
    CFeeRatePerKvB SelectionRate() const;

    // To get the unconfirmed ancestors of its coins mined.
    void PayForAncestors(CAmount fee) { m_ancestors_fee = std::max<CAmount>(fee, 0); }
    void Replace(const CWallet& wallet, const ReplacedPayment& replaced);

    CAmount For(const ChargedSizes& sizes) const;
    // The rate at which a full mempool keeps a payment of these sizes. It admits more than it keeps.
    CFeeRatePerKvB RateToStay(const ChargedSizes& sizes) const;
    // Whoever names a rate pays no other one, so it must do.
    util::Outcome<void> CheckNamedRate(const ChargedSizes& sizes) const;

private:
    CFeeRatePerKvB m_rate;
    bool m_is_named{false};
    CAmount m_ancestors_fee{0};
    CFeeRatePerKvB m_relay_rate;
    CFeeRatePerKvB m_entry_rate; // of a mempool that has room again
    // These are asked for the plain size.
    CFeeRatePerKvB m_pool_rate;
    CFeeRatePerKvB m_replacement_rate;
    CFeeRatePerKvB m_increment;
    CAmount m_replaced_fee{0};
};

} // namespace wallet
