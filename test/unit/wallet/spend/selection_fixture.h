/*
 * Builds coins of chosen effective value, fee and weight for tests of coin selection. AddGroup
 * wraps each coin in a group that the fixture owns and lists it in groups, which tests hand to the
 * solvers. ValuesOf turns an outcome into a sorted list for comparison.
 */
#pragma once

#include "system/fast_random.h"
#include "wallet/spend/selection_types.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

namespace wallet {

struct CoinOptions {
    CAmount fee{0};
    CAmount long_term_fee{0};
    int weight{400};
};

// Coins with their fees and weights as a test wants them, one in each group.
class SelectionTest : public ::testing::Test
{
protected:
    CoinRef MakeCoin(CAmount effective_value, const CoinOptions& options = {})
    {
        // The output is larger by the fee, which ApplyAncestorBumpFee takes off again: 5,000 with
        // a fee of 50 becomes an output of 5,050.
        const CTxOut output{effective_value + options.fee, CScript{}};
        auto coin = std::make_shared<COutput>(COutPoint{uint256{}, m_next_index++}, output, 1,
                                              InputSize{0, options.weight}, true, true, true, 0, true,
                                              CFeeRatePerKvB{});
        coin->ApplyAncestorBumpFee(options.fee);
        return coin;
    }
    const CoinGroup* AddGroup(CAmount effective_value, const CoinOptions& options = {})
    {
        CoinGroup& group = m_groups.emplace_back();
        group.AddCoin(MakeCoin(effective_value, options), 0, 0);
        group.m_long_term_fee = group.m_coins[0]->long_term_fee = options.long_term_fee;
        groups.push_back(&group);
        return &group;
    }
    void AddGroups(const std::vector<CAmount>& effective_values)
    {
        for (const CAmount value : effective_values) AddGroup(value);
    }

    GroupRefs groups;
    FastRandomGenerator random{true};

private:
    // Growing a deque at its end leaves its elements in place, so the pointers in groups stay
    // valid.
    std::deque<CoinGroup> m_groups;
    uint32_t m_next_index{0};
};

// The values of the chosen coins, the smallest first.
inline std::vector<CAmount> ValuesOf(const SelectionOutcome& outcome)
{
    std::vector<CAmount> values;
    // A failed selection gives an empty list.
    if (!outcome) return values;
    for (const CoinRef& coin : outcome->InputSet()) values.push_back(coin->EffectiveValue());
    std::sort(values.begin(), values.end());
    return values;
}

} // namespace wallet
