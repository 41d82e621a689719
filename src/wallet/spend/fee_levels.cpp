/*
 * Chooses fee rates from the coin control settings, the wallet's settings and the chain's
 * estimates. MinimumFeeRate takes a named rate if there is one and an estimate otherwise, then
 * raises it to what RequiredFeeRate demands. A rate of zero means that none was found, and it is
 * handed up unchanged. The optional report is overwritten at each stage, so it ends up with the
 * reason that decided last.
 */
#include "wallet/spend/fee_levels.h"

#include "wallet/spend/coin_control.h"
#include "wallet/wallet.h"

#include <algorithm>

namespace wallet {

namespace {

void Explain(FeeEstimateReport* report, FeeEstimateReason reason)
{
    if (report) report->reason = reason;
}

bool EstimatesConservatively(const CWallet& wallet, const CoinControlSettings& coin_control)
{
    // A mode that is set decides alone, and whichever it is, other than CONSERVATIVE, counts as
    // not conservative.
    if (coin_control.m_estimate_mode != FeeMode::UNSET) {
        return coin_control.m_estimate_mode == FeeMode::CONSERVATIVE;
    }
    // A payment that can be replaced may begin low.
    return !coin_control.m_rbf.value_or(wallet.m_settings.signal_replaceability);
}

// 0 when there is neither an estimate nor a fallback.
CFeeRatePerKvB EstimatedFeeRate(const CWallet& wallet, const CoinControlSettings& coin_control,
                                FeeEstimateReport* report)
{
    const unsigned int target = coin_control.m_conf_target.value_or(wallet.m_settings.confirm_target);
    CFeeRatePerKvB rate{wallet.chain().estimateFeeRate(
        static_cast<int>(target), EstimatesConservatively(wallet, coin_control), report)};
    if (rate == CFeeRatePerKvB{}) {
        rate = wallet.m_settings.fallback_fee_rate;
        Explain(report, FeeEstimateReason::FALLBACK);
        // Leaves before the pool minimum could turn "no rate" into a usable one.
        if (rate == CFeeRatePerKvB{}) return rate;
    }
    const CFeeRatePerKvB pool_minimum{wallet.chain().poolMinFeeRate()};
    if (rate >= pool_minimum) return rate;
    Explain(report, FeeEstimateReason::MEMPOOL_MIN);
    return pool_minimum;
}

} // namespace

CFeeRatePerKvB RequiredFeeRate(const CWallet& wallet)
{
    return std::max(wallet.m_settings.min_fee_rate, wallet.chain().relayMinFeeRate());
}

CAmount RequiredFeeFor(const CWallet& wallet, uint32_t virtual_size)
{
    return RequiredFeeRate(wallet).FeeFor(virtual_size);
}

std::optional<CFeeRatePerKvB> NamedFeeRate(const CWallet& wallet, const CoinControlSettings& coin_control)
{
    if (coin_control.m_fee_rate) return coin_control.m_fee_rate;
    const CFeeRatePerKvB pay_fee_rate{wallet.m_settings.pay_fee_rate};
    // A confirmation target asks for an estimate, so it sets the wallet's fixed rate aside: with
    // pay_fee_rate at 5000 and a target of 6 blocks, no rate is named.
    if (coin_control.m_conf_target || pay_fee_rate == CFeeRatePerKvB{}) return std::nullopt;
    return pay_fee_rate;
}

CFeeRatePerKvB MinimumFeeRate(const CWallet& wallet, const CoinControlSettings& coin_control,
                              FeeEstimateReport* report)
{
    CFeeRatePerKvB rate;
    if (const auto fixed = NamedFeeRate(wallet, coin_control)) {
        rate = *fixed;
        Explain(report, FeeEstimateReason::PAYTXFEE);
        // Forcing works for the rate in coin control alone; the wallet's own pay_fee_rate is still
        // raised to the required one.
        if (coin_control.m_fee_rate && coin_control.m_force_fee_rate) return rate;
    } else {
        rate = EstimatedFeeRate(wallet, coin_control, report);
        // Zero must not reach the comparison below, which would raise it to the required rate and
        // hide that there was no estimate.
        if (rate == CFeeRatePerKvB{}) return rate;
    }
    const CFeeRatePerKvB required{RequiredFeeRate(wallet)};
    if (rate >= required) return rate;
    Explain(report, FeeEstimateReason::REQUIRED);
    return required;
}

CAmount MinimumFeeFor(const CWallet& wallet, uint32_t virtual_size, const CoinControlSettings& coin_control,
                      FeeEstimateReport* report)
{
    return MinimumFeeRate(wallet, coin_control, report).FeeFor(virtual_size);
}

CFeeRatePerKvB DiscardFeeRate(const CWallet& wallet)
{
    interfaces::Chain& chain = wallet.chain();
    const CFeeRatePerKvB setting{wallet.m_settings.discard_fee_rate};
    // The longest target gives the rate at which a small leftover could be spent by someone in no
    // hurry.
    const CFeeRatePerKvB estimate{
        chain.estimateFeeRate(static_cast<int>(chain.maxFeeEstimateTarget()), /*conservative=*/false)};
    const CFeeRatePerKvB rate{estimate == CFeeRatePerKvB{} ? setting : std::min(estimate, setting)};
    // With an estimate of 2000, a setting of 10000 and a dust rate of 3000, the estimate caps the
    // setting at 2000 and the dust rate lifts the result to 3000.
    return std::max(rate, chain.relayDustFeeRate());
}

} // namespace wallet
