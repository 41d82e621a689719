/*
 * Keeps the inputs that a caller has chosen, by outpoint, along with what the caller says about
 * each.
 */
#include "wallet/spend/coin_control.h"

#include "common/args.h"

namespace wallet {

CoinControlSettings::CoinControlSettings()
    : m_whole_address_groups{g_process_args.OptionBool("-avoidpartialspends", false)}
{
}

SelectedInput& CoinControlSettings::SelectInput(const COutPoint& outpoint)
{
    SelectedInput& input = m_preset[outpoint];
    // Choosing an outpoint again keeps its other data but moves it to the latest position.
    input.position = m_next_position++;
    return input;
}

// Creates the entry if there is none, and SelectedOutpoints then lists it.
void CoinControlSettings::SetPresetWeight(const COutPoint& outpoint, int64_t weight)
{
    m_preset[outpoint].weight = weight;
}

const SelectedInput* CoinControlSettings::FindInput(const COutPoint& outpoint) const
{
    const auto found = m_preset.find(outpoint);
    return found == m_preset.end() ? nullptr : &found->second;
}

bool CoinControlSettings::IsExternalInput(const COutPoint& outpoint) const
{
    const SelectedInput* input = FindInput(outpoint);
    return input && input->txout;
}

// In the order of the map, not by position.
std::vector<COutPoint> CoinControlSettings::SelectedOutpoints() const
{
    std::vector<COutPoint> outpoints;
    outpoints.reserve(m_preset.size());
    for (const auto& [outpoint, input] : m_preset) outpoints.push_back(outpoint);
    return outpoints;
}

} // namespace wallet
