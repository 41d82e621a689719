/*
 * Works out the fee that a payment must reach, as the highest of several floors: its own rate,
 * what nodes relay, what the mempool asks and what a replaced payment paid. The constructor and
 * Replace read rates from the chain and keep them as members, and sizes are later turned into fees
 * from those members alone. PayForAncestors and Replace must therefore run before For if their
 * demands are to count.
 */
#include "wallet/spend/fee_demand.h"

#include "interfaces/chain_interface.h"
#include "primitives/block.h"
#include "util/format.h"
#include "util/translation.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/fee_levels.h"
#include "wallet/spend/signed_size.h"
#include "wallet/wallet.h"

#include <algorithm>

namespace wallet {

namespace {

CFeeRatePerKvB NextAbove(CFeeRatePerKvB rate) { return CFeeRatePerKvB{rate.FeePerKvB() + 1}; }

} // namespace

FeeDemand::FeeDemand(const CWallet& wallet, const CoinControlSettings& coin_control,
                     FeeEstimateReport* report)
    : m_rate{MinimumFeeRate(wallet, coin_control, report)},
      m_is_named{NamedFeeRate(wallet, coin_control).has_value()}
{
    // Set ahead of the return below, so that For holds even a forced rate to the relay floor.
    m_relay_rate = wallet.chain().relayMinFeeRate();
    if (coin_control.m_fee_rate && coin_control.m_force_fee_rate) return;
    const CFeeRatePerKvB pool_minimum{wallet.chain().poolMinFeeRate()};
    if (pool_minimum <= m_relay_rate) return;
    // While there is room again after a busy day, the pool keeps whatever it admits.
    (wallet.chain().isPoolCrowded() ? m_pool_rate : m_entry_rate) = pool_minimum;
}

CFeeRatePerKvB FeeDemand::SelectionRate() const
{
    // The plain size is at most four times the one that is paid for.
    const CFeeRatePerKvB for_pool{m_pool_rate.FeePerKvB() * WITNESS_SCALE_FACTOR};
    // A pool rate of 1000 counts as 4000 here: a found rate of 3000 gives way to it, one of 5000
    // stands.
    return m_is_named ? m_rate : std::max(m_rate, for_pool);
}

void FeeDemand::Replace(const CWallet& wallet, const ReplacedPayment& replaced)
{
    // Nodes compare both the fees and their rates.
    m_replaced_fee = replaced.fee;
    m_increment = wallet.chain().relayIncrementalFeeRate();
    // A fee of 1000 for 500 bytes is 2000 per kvB, so 2001 is asked.
    m_replacement_rate = NextAbove(CFeeRatePerKvB{replaced.fee, static_cast<uint32_t>(replaced.plain_size)});
    // From here on For may go above m_rate to meet the pool rate, and CheckNamedRate has nothing
    // to refuse.
    m_is_named = false;
}

CAmount FeeDemand::For(const ChargedSizes& sizes) const
{
    const auto plain = static_cast<uint32_t>(sizes.plain);
    CAmount own = m_rate.FeeFor(static_cast<uint32_t>(sizes.adjusted));
    if (!m_is_named) own = std::max(own, m_pool_rate.FeeFor(plain));
    // The ancestors' fee is added to the own fee but not to the floors: 500 and 300 make 800,
    // which loses to a replacement floor of 900.
    return std::max({AddSaturating(own, m_ancestors_fee),
                     std::max(m_relay_rate, m_entry_rate).FeeFor(static_cast<uint32_t>(sizes.minimum)),
                     AddSaturating(m_replaced_fee, m_increment.FeeFor(plain)),
                     m_replacement_rate.FeeFor(plain)});
}

CFeeRatePerKvB FeeDemand::RateToStay(const ChargedSizes& sizes) const
{
    const CAmount fee = m_pool_rate.FeeFor(static_cast<uint32_t>(sizes.plain));
    const auto charged_size = static_cast<uint32_t>(sizes.adjusted);
    const CFeeRatePerKvB rate{fee, charged_size};
    // The division may round down and leave the fee short by a little; one step up makes up for
    // it.
    return rate.FeeFor(charged_size) < fee ? NextAbove(rate) : rate;
}

util::Outcome<void> FeeDemand::CheckNamedRate(const ChargedSizes& sizes) const
{
    const CFeeRatePerKvB least{std::max(RateToStay(sizes), m_entry_rate)};
    if (!m_is_named || m_rate >= least) return {};
    return tinyformat::formatBilingual(
        Tr("Fee rate (%s) is lower than what the full mempool asks for this payment (%s)"),
        m_rate.ToString(FeeMode::PER_VB), least.ToString(FeeMode::PER_VB));
}

} // namespace wallet
