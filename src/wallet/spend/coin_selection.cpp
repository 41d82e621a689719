/*
 * Chooses the coins that pay a target. CoverTargetFromOneOwner decides whose coins are used,
 * CoverTarget takes off what the preset inputs bring, and SelectFromWallet finds the rest. It
 * groups the coins once, then loosens the filter step by step until SelectPerOutputType and
 * RunSolvers succeed. A failure with an empty text means that coins fall short and other attempts
 * may go on; a text means a specific reason worth showing. Solvers charge each coin for its
 * ancestors separately, so finished selections get a discount for ancestors they share.
 */
#include "wallet/spend/coin_selection.h"

#include "consensus/limits.h"
#include "primitives/block.h"
#include "system/fast_random.h"
#include "util/format.h"
#include "wallet/spend/available_coins.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/selection_solvers.h"
#include "wallet/spend/signed_size.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <limits>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace wallet {

namespace {

// Coins of one address beyond this number go into further groups: 250 coins make groups of 100,
// 100 and 50.
constexpr size_t MAX_GROUP_SIZE = 100;

bilingual_str EnormousClusterError()
{
    return TranslatedLiteralToBilingual(
        Tr("Failed to calculate bump fees, because unconfirmed UTXOs depend on enormous cluster of "
           "unconfirmed transactions."));
}

// How much less unconfirmed ancestors cost all coins together than each coin alone. None when the node cannot
// tell.
std::optional<CAmount> SharedBumpFees(interfaces::Chain& chain, const InputSelection::CoinSet& coins,
                                      CFeeRatePerKvB fee_rate)
{
    std::vector<COutPoint> unconfirmed;
    // Two coins with the same parent may each carry a bump fee of 300. That is 600 separately but
    // 300 together, so the discount is 300. It is never negative.
    CAmount separately = 0;
    for (const CoinRef& coin : coins) {
        // Confirmed coins carry no ancestors' costs, and without unconfirmed ones the node is not
        // asked.
        if (coin->depth > 0) continue;
        unconfirmed.push_back(coin->outpoint);
        separately += coin->ancestor_bump_fee;
    }
    if (unconfirmed.empty()) return 0;
    const std::optional<CAmount> together{chain.combinedBumpFee(unconfirmed, fee_rate)};
    if (!together) return std::nullopt;
    // Ancestors that pay for each other can turn the sums around.
    return std::max<CAmount>(separately - std::max<CAmount>(*together, 0), 0);
}

// What is left for inputs and change.
int WeightForInputs(const SelectionParams& params)
{
    // Sizes are in virtual bytes and limits in weight, hence the factor of 4: a limit of 40,000
    // and 100 bytes without inputs leave 39,600. The result can be zero or less, which RunSolvers
    // must check.
    return params.max_tx_weight.value_or(MAX_ORDINARY_TX_WEIGHT) -
           WITNESS_SCALE_FACTOR * params.tx_noinputs_size;
}

// ---- The inputs that the caller has chosen ----

// The output that the caller wants spent, and how large its input will be; -1 when nothing tells.
struct PresetCoin {
    CTxOut output;
    InputSize size;
};

// The outpoint must come from this coin control, because its entry is used without a test for
// null.
util::Outcome<PresetCoin> FindPresetCoin(const CWallet& wallet, const CoinControlSettings& coin_control,
                                         const COutPoint& outpoint)
{
    const SelectedInput& input = *coin_control.FindInput(outpoint);
    PresetCoin coin;
    // The wallet's own transaction takes precedence over an output that the caller has supplied.
    if (const CWalletTx* wtx = wallet.GetWalletTx(outpoint.hash)) {
        // The caller's index may lie beyond the transaction's outputs.
        if (outpoint.n >= wtx->tx->vout.size()) {
            return tinyformat::formatBilingual(Tr("Invalid pre-selected input %s"), outpoint.ToString());
        }
        coin.output = wtx->tx->vout[outpoint.n];
    } else if (input.txout) {
        coin.output = *input.txout;
    } else {
        return tinyformat::formatBilingual(Tr("Not found pre-selected input %s"), outpoint.ToString());
    }
    const auto signed_input = FindSignedInput(outpoint, coin.output, wallet, &coin_control);
    if (!signed_input) {
        return tinyformat::formatBilingual(Tr("Not solvable pre-selected input %s"), outpoint.ToString());
    }
    coin.size = SignedInputSize(*signed_input);
    return coin;
}

} // namespace

// The first input that cannot be used ends the loading with an error. The total is in the same
// terms as the target: face value when recipients pay the fee, otherwise effective value.
util::Outcome<PresetInputs> LoadPresetInputs(const CWallet& wallet, const CoinControlSettings& coin_control,
                                             const SelectionParams& params)
{
    const std::vector<COutPoint> outpoints{coin_control.SelectedOutpoints()};
    // One request for all inputs; missing answers are sorted out in the loop.
    const auto bump_fees = wallet.chain().bumpFeesPerOutpoint(outpoints, params.effective_feerate);

    PresetInputs preset;
    for (const COutPoint& outpoint : outpoints) {
        const auto found = FindPresetCoin(wallet, coin_control, outpoint);
        if (!found) return util::OutcomeErrorText(found);
        // The depth of 0 is no statement about confirmations. It makes SharedBumpFees ask about
        // every preset input, as it would skip a greater depth.
        const auto coin = std::make_shared<COutput>(
            outpoint, found->output, /*depth=*/0, found->size, /*spendable=*/true, /*solvable=*/true,
            /*safe=*/true, /*tx_time=*/0, /*from_me=*/false, params.effective_feerate);
        const auto bump_fee = bump_fees.find(outpoint);
        // The fee must be applied before the effective value is added up. No answer is harmless
        // for a transaction outside the mempool; for one inside, its cost is unknown and the fee
        // could end up too low.
        if (bump_fee != bump_fees.end()) {
            coin->ApplyAncestorBumpFee(bump_fee->second);
        } else if (wallet.chain().isTxInMempool(outpoint.hash)) {
            return EnormousClusterError();
        }
        preset.total_value += params.subtract_fee_outputs ? coin->txout.nValue : coin->EffectiveValue();
        preset.coins.insert(coin);
        preset.scripts.push_back(coin->txout.scriptPubKey);
    }
    const auto shared = SharedBumpFees(wallet.chain(), preset.coins, params.effective_feerate);
    if (!shared) return EnormousClusterError();
    preset.shared_bump_fees = *shared;
    // Each effective value has already paid for its ancestors in full, so what was counted twice
    // is given back. Face values never paid it.
    if (!params.subtract_fee_outputs) preset.total_value += *shared;
    return preset;
}

namespace {

// The most that the coins can bring, in the same terms as the target.
CAmount UsableValue(const CoinsByType& available, const SelectionParams& params)
{
    return params.subtract_fee_outputs ? available.total_value : available.UsableValue();
}

} // namespace

// Preset inputs always take part, and the wallet's coins cover what they leave open. The available
// coins may be shuffled on the way.
SelectionOutcome CoverTarget(const CWallet& wallet, CoinsByType& available, const PresetInputs& preset,
                             CAmount target, const CoinControlSettings& coin_control,
                             const SelectionParams& params)
{
    const CAmount remaining = target - preset.total_value;
    if (remaining <= 0) {
        // The preset inputs are enough, so the wallet adds nothing, even if it may.
        InputSelection chosen{target, SelectionMethod::MANUAL};
        chosen.AddCoins(preset.coins, params.subtract_fee_outputs);
        chosen.SetGroupBumpDiscount(preset.shared_bump_fees);
        chosen.ComputeWaste(params.min_viable_change, params.cost_of_change, params.change_fee);
        return chosen;
    }
    if (!coin_control.m_add_wallet_inputs) {
        return TranslatedLiteralToBilingual(
            Tr("The preselected coins total amount does not cover the transaction target. Please allow other "
               "inputs to be automatically selected or include more coins manually"));
    }

    // Not even all coins together would do. The empty text lets CoverTargetFromOneOwner go on to
    // the next vault.
    if (remaining > UsableValue(available, params)) return bilingual_str{};
    if (preset.coins.empty()) return SelectFromWallet(wallet, available, remaining, params);

    // Takes the preset total as its target; together with the remaining amount for the wallet's
    // part, that makes up the whole target.
    InputSelection manual{preset.total_value, SelectionMethod::MANUAL};
    manual.AddCoins(preset.coins, params.subtract_fee_outputs);
    SelectionParams beside_them{params};
    // Preset inputs use up part of the weight: with a limit of 400,000 and 30,000 for them, the
    // wallet's part may weigh 370,000. Preset inputs over the limit leave 0 instead of a negative
    // number.
    const int64_t weight_left = params.max_tx_weight.value_or(MAX_ORDINARY_TX_WEIGHT) - manual.Weight();
    beside_them.max_tx_weight = static_cast<int32_t>(std::max<int64_t>(weight_left, 0));
    SelectionOutcome chosen{SelectFromWallet(wallet, available, remaining, beside_them)};
    if (!chosen) {
        // A second attempt with the full weight serves to find the right message. If it succeeds,
        // the preset inputs' weight was the obstacle; if it fails too, its own error says more.
        const SelectionOutcome alone{SelectFromWallet(wallet, available, remaining, params)};
        if (!alone) return alone;
        return TranslatedLiteralToBilingual(
            Tr("The combination of the pre-selected inputs and the wallet automatic inputs selection exceeds "
               "the transaction maximum weight. Please try sending a smaller amount or manually "
               "consolidating your wallet's UTXOs"));
    }
    chosen->Combine(manual);
    // Asked again for the whole set, because the wallet's coins may share ancestors with the
    // preset inputs.
    const auto shared = SharedBumpFees(wallet.chain(), chosen->InputSet(), params.effective_feerate);
    if (!shared) return EnormousClusterError();
    // The target relies on the answer for the preset inputs alone, and the mempool may have changed since.
    chosen->SetGroupBumpDiscount(std::max(*shared, preset.shared_bump_fees));
    chosen->ComputeWaste(params.min_viable_change, params.cost_of_change, params.change_fee);
    return chosen;
}

// Coins of different vaults, or of a vault and the rest of the wallet, are never offered to one
// selection. Without preset inputs, coins outside vaults are tried first and then one vault after
// another.
SelectionOutcome CoverTargetFromOneOwner(const CWallet& wallet, CoinsByOwner& available,
                                         const PresetInputs& preset, CAmount target,
                                         const CoinControlSettings& coin_control,
                                         const SelectionParams& params)
{
    const auto cover_from = [&](const std::optional<uint256>& vault) {
        SelectionParams for_owner{params};
        // Everybody knows a vault by its one address: nothing is gained by spending all of its coins.
        if (vault) for_owner.group_by_address = false;
        // An owner without coins gets an empty entry here, and the selection then rests on the
        // preset inputs.
        return CoverTarget(wallet, available[vault], preset, target, coin_control, for_owner);
    };
    // Preset inputs settle the owner, so no other one is tried.
    if (!preset.coins.empty()) return cover_from(FindCommonVault(wallet, preset.scripts));

    SelectionOutcome chosen{cover_from(std::nullopt)};
    for (const auto& [vault, coins] : available) {
        // Ends at the first success or specific error. An empty error just means that this owner
        // has too little.
        if (chosen || HasDetailedError(chosen)) break;
        // The vault is already a key of the map, so looking it up adds nothing to the map being
        // walked.
        if (vault) chosen = cover_from(vault);
    }
    return chosen;
}

// ---- The wallet's own choice ----

namespace {

struct PoolLimits {
    uint64_t ancestors;
    uint64_t descendants;
};

PoolLimits ReadPoolLimits(const CWallet& wallet)
{
    unsigned int ancestors = 0;
    unsigned int descendants = 0;
    wallet.chain().getPoolChainLimits(ancestors, descendants);
    // At least 1, because FilterSteps subtracts 1 from these unsigned limits and 0 would wrap
    // around to a huge number.
    return {std::max(ancestors, 1U), std::max(descendants, 1U)};
}

struct FilterStep {
    CoinFilter filter;
    // Whether coins of several output types may be combined when no single type is enough.
    bool allow_mixed_types{true};
};

// From the safest coins to the last ones.
std::vector<FilterStep> FilterSteps(const CWallet& wallet, const SelectionParams& params,
                                    const PoolLimits& limits)
{
    // Both steps set the limits for ancestors and descendants to 0, and the first also forbids
    // mixing types. Without spend_unconfirmed_change there are no others.
    std::vector<FilterStep> steps{{{1, 6, 0, 0}, false}, {{1, 1, 0, 0}}};
    if (!wallet.m_settings.spend_unconfirmed_change) return steps;

    const auto& [ancestors, descendants] = limits;
    steps.push_back({{0, 1, 2, 2}});
    // The limits for relatives grow from step to step. Pool limits of 25 allow 2, then 4, 12 and
    // 24; with a pool limit of 6, this step allows only 2.
    steps.push_back({{0, 1, std::min<uint64_t>(4, ancestors / 3), std::min<uint64_t>(4, descendants / 3)}});
    steps.push_back({{0, 1, ancestors / 2, descendants / 2}});
    // One less than the pool allows leaves room for the new transaction itself. From here on,
    // partial groups may be used.
    steps.push_back({{0, 1, ancestors - 1, descendants - 1, true}});
    if (params.include_unsafe_inputs) steps.push_back({{0, 0, ancestors - 1, descendants - 1, true}});
    // When long chains are not to be rejected here, a last step drops the limits for relatives.
    if (!wallet.m_settings.reject_long_chains) {
        constexpr uint64_t ANY = std::numeric_limits<uint64_t>::max();
        steps.push_back({{0, 1, ANY, ANY, true}});
    }
    return steps;
}

// The value test looks at the whole group: one coin that costs more than it brings does not rule
// out a group that still adds something.
bool IsEligible(const CandidateGroup& candidate, const CoinFilter& filter)
{
    return candidate.coins.IsEligible(filter) && (!candidate.partial || filter.allow_partial_groups) &&
           (!filter.only_worth_their_fee || candidate.coins.m_effective_value > 0);
}

// Recipients who pay the fee pay for coins that cost more than they bring only when no others do.
std::vector<FilterStep> WorthwhileFirst(const std::vector<FilterStep>& steps)
{
    // The strict copies all come before the first loose step, so six steps become twelve.
    // SelectFromWallet stops at the first that works, and so prefers even risky coins that are
    // worth their fee to cheaper steps without that condition.
    std::vector<FilterStep> all{steps};
    for (FilterStep& step : all) step.filter.only_worth_their_fee = true;
    all.insert(all.end(), steps.begin(), steps.end());
    return all;
}

// Why coins that no step lets through leave too little; nothing when there is enough without them.
std::optional<bilingual_str> ReasonForShortage(const std::vector<CandidateGroup>& candidates,
                                               const std::vector<FilterStep>& steps, const PoolLimits& limits,
                                               CAmount total_value, CAmount value_to_select)
{
    // Lets SelectFromWallet give up before any solver runs. With a total of 100 and 60 discarded,
    // a payment of 50 cannot be made from the 40 left. If 55 of the discarded sit in long chains,
    // the mempool is named as the reason; if only 20 do, the text stays empty.
    CAmount discarded = 0;
    CAmount in_long_chains = 0;
    for (const CandidateGroup& candidate : candidates) {
        // Those for the positive list alone hold coins that others hold, too.
        if (!candidate.for_mixed) continue;
        // A group counts as usable if at least one step accepts it, however late that step comes.
        const auto lets_through = [&](const FilterStep& step) { return IsEligible(candidate, step.filter); };
        if (std::any_of(steps.begin(), steps.end(), lets_through)) continue;
        const CoinGroup& group = candidate.coins;
        discarded += group.GetSelectionAmount();
        // The reverse of the strictest pool condition in FilterSteps, which stops at one below
        // each limit.
        if (group.m_ancestors >= limits.ancestors || group.m_max_descendants >= limits.descendants) {
            in_long_chains += group.GetSelectionAmount();
        }
    }
    if (total_value - discarded >= value_to_select) return std::nullopt;
    if (in_long_chains < value_to_select) return bilingual_str{};
    return TranslatedLiteralToBilingual(
        Tr("Unconfirmed UTXOs are available, but spending them creates a chain of transactions that will be "
           "rejected by the mempool"));
}

} // namespace

// May reorder the caller's coins. No shuffle is needed for up to MAX_GROUP_SIZE coins, since no
// address can then fill more than one group.
SelectionOutcome SelectFromWallet(const CWallet& wallet, CoinsByType& available, CAmount value_to_select,
                                  const SelectionParams& params)
{
    // Otherwise groups of an address would always hold the same coins.
    if (params.group_by_address && available.Count() > MAX_GROUP_SIZE) available.Shuffle(params.rng);

    const PoolLimits limits{ReadPoolLimits(wallet)};
    std::vector<FilterStep> steps{FilterSteps(wallet, params, limits)};
    if (params.subtract_fee_outputs) steps = WorthwhileFirst(steps);
    // Built once for all steps. The lists made from them below hold pointers into this vector, so
    // it must neither change nor go away before the loop ends.
    const std::vector<CandidateGroup> candidates{BuildCoinGroups(wallet, available, params)};
    if (const auto reason =
            ReasonForShortage(candidates, steps, limits, available.total_value, value_to_select)) {
        return *reason;
    }

    // The first specific error is kept while later steps are tried, as a looser filter may still
    // succeed. It stays empty if the coins merely fell short.
    bilingual_str first_error;
    for (const FilterStep& step : steps) {
        const GroupsByType groups{EligibleGroups(candidates, step.filter)};
        SelectionOutcome chosen{
            SelectPerOutputType(wallet.chain(), value_to_select, groups, params, step.allow_mixed_types)};
        if (chosen) return chosen;
        if (first_error.untranslated.empty()) first_error = util::OutcomeErrorText(chosen);
    }
    return first_error;
}

namespace {

// Asks the node about each unconfirmed transaction once: the answer takes the mempool's lock.
class RelativesCounter
{
public:
    explicit RelativesCounter(interfaces::Chain& chain) : m_chain{chain} {}

    // Zeros also stand for confirmed coins, which is why they pass filters that allow no
    // relatives.
    struct Counts {
        uint64_t ancestors{0};
        uint64_t descendants{0};
    };

    Counts Of(const COutput& coin)
    {
        if (coin.depth > 0) return {};
        // The key is the transaction, so several outputs of one transaction cost a single request.
        const auto [entry, is_new] = m_counts.try_emplace(coin.outpoint.hash);
        if (is_new) {
            m_chain.getTxAncestry(coin.outpoint.hash, entry->second.ancestors, entry->second.descendants);
        }
        return entry->second;
    }

private:
    interfaces::Chain& m_chain;
    std::unordered_map<uint256, Counts, TxidSipHasher> m_counts;
};

// All coins of an address, in groups that are not too large. With `positive_only`, those that add something.
void GroupByAddress(std::vector<CandidateGroup>& candidates, const CoinsByType& available,
                    const SelectionParams& params, RelativesCounter& relatives, bool positive_only)
{
    // Types are handled apart, so a group never mixes them. The keys point to scripts inside the
    // coins, which the caller's lists keep alive.
    for (const auto& [type, coins] : available.by_type) {
        // The wallet owns all of these scripts: nobody can choose them so that they collide.
        std::unordered_map<std::string_view, std::vector<CoinGroup>> by_address;
        for (const CoinRef& coin : coins) {
            // Leaving such coins out here, before the groups are filled, lets others take their
            // places.
            if (positive_only && coin->EffectiveValue() <= 0) continue;
            const CScript& script = coin->txout.scriptPubKey;
            std::vector<CoinGroup>& groups =
                by_address[{reinterpret_cast<const char*>(script.data()), script.size()}];
            // A full group is closed and the next coin opens another one. Shuffling beforehand
            // therefore decides which coins end up together.
            if (groups.empty() || groups.back().m_coins.size() >= MAX_GROUP_SIZE) groups.emplace_back(params);
            const auto counts = relatives.Of(*coin);
            groups.back().AddCoin(coin, counts.ancestors, counts.descendants);
        }
        for (auto& [script, groups] : by_address) {
            // Runs from the last group to the first; the test comes before the decrement, so the
            // unsigned index stops properly after 0.
            for (size_t i = groups.size(); i-- > 0;) {
                // Only the last of several groups is partial, the 50 out of 250 for instance. An
                // address with a single group is never partial, however few coins it has, because
                // that group holds them all.
                const bool partial = groups.size() > 1 && i + 1 == groups.size();
                candidates.push_back({std::move(groups[i]), type, positive_only, !positive_only, partial});
            }
        }
    }
}

// True for no coins at all. BuildCoinGroups uses it to see whether a second grouping would differ
// from the first.
bool AllAddSomething(const CoinsByType& available)
{
    return std::all_of(available.by_type.begin(), available.by_type.end(), [](const auto& entry) {
        return std::all_of(entry.second.begin(), entry.second.end(),
                           [](const CoinRef& coin) { return coin->EffectiveValue() > 0; });
    });
}

} // namespace

std::vector<CandidateGroup> BuildCoinGroups(const CWallet& wallet, const CoinsByType& available,
                                            const SelectionParams& params)
{
    // Serves both groupings, so the second one finds its answers in the cache.
    RelativesCounter relatives{wallet.chain()};
    std::vector<CandidateGroup> candidates;
    if (params.group_by_address) {
        GroupByAddress(candidates, available, params, relatives, /*positive_only=*/false);
        // With no coin to leave out, both lists would get equal groups, so the first set is marked
        // for both instead of being built twice.
        if (AllAddSomething(available)) {
            for (CandidateGroup& candidate : candidates) candidate.for_positive = true;
        } else {
            // These groups are meant for the positive list alone. They hold coins that are also in
            // the first set, which is why ReasonForShortage skips them.
            GroupByAddress(candidates, available, params, relatives, /*positive_only=*/true);
        }
        return candidates;
    }
    candidates.reserve(available.Count());
    for (const auto& [type, coins] : available.by_type) {
        for (const CoinRef& coin : coins) {
            const auto counts = relatives.Of(*coin);
            // Each coin forms its own group and keeps the default flags of CandidateGroup.
            CandidateGroup& candidate = candidates.emplace_back(CandidateGroup{CoinGroup{params}, type});
            candidate.coins.AddCoin(coin, counts.ancestors, counts.descendants);
        }
    }
    return candidates;
}

// The lists point into the candidates instead of copying them, so the candidates must outlive the
// result.
GroupsByType EligibleGroups(const std::vector<CandidateGroup>& candidates, const CoinFilter& filter)
{
    GroupsByType groups;
    for (const CandidateGroup& candidate : candidates) {
        if (!IsEligible(candidate, filter)) continue;
        GroupLists& lists = groups[candidate.type];
        // The mark alone is not enough, because a group of a single coin may have a negative
        // amount. A coin worth 200 that costs 300 to spend goes into the mixed list at most.
        if (candidate.for_positive && candidate.coins.GetSelectionAmount() > 0) {
            lists.positive.push_back(&candidate.coins);
        }
        if (candidate.for_mixed) lists.mixed.push_back(&candidate.coins);
    }
    return groups;
}

// Tells a specific error from a plain lack of coins, which has an empty text. Callers stop at the
// former and go on after the latter.
bool HasDetailedError(const SelectionOutcome& outcome)
{
    return !util::OutcomeErrorText(outcome).untranslated.empty();
}

// Tries each type by itself and mixes them only if none succeeds. A mixture is thus not considered
// even if it would be the better selection.
SelectionOutcome SelectPerOutputType(interfaces::Chain& chain, CAmount target, const GroupsByType& groups,
                                     const SelectionParams& params, bool allow_mixed_types)
{
    std::vector<InputSelection> results;
    for (const auto& [type, lists] : groups) {
        SelectionOutcome result{RunSolvers(chain, target, lists, params)};
        // A specific error ends the search although another type might still have succeeded.
        if (HasDetailedError(result)) return result;
        if (result) results.push_back(std::move(*result));
    }
    if (!results.empty()) return *std::min_element(results.begin(), results.end());
    // With fewer than two types, a mixture would just repeat the attempt above.
    if (!allow_mixed_types || groups.size() < 2) return bilingual_str{};

    GroupLists all;
    for (const auto& [type, lists] : groups) {
        all.positive.insert(all.positive.end(), lists.positive.begin(), lists.positive.end());
        all.mixed.insert(all.mixed.end(), lists.mixed.begin(), lists.mixed.end());
    }
    return RunSolvers(chain, target, all, params);
}

// Runs several solvers on the same groups and returns the best result. One success is enough;
// errors matter only when every solver fails.
SelectionOutcome RunSolvers(interfaces::Chain& chain, CAmount target, const GroupLists& groups,
                            const SelectionParams& params)
{
    int max_weight = WeightForInputs(params);
    if (max_weight <= 0) {
        return TranslatedLiteralToBilingual(
            Tr("Maximum transaction weight is less than transaction weight without inputs"));
    }
    std::vector<InputSelection> results;
    bilingual_str first_error;
    // Keeps each success, and of the failures only the first text that says something.
    const auto keep = [&](SelectionOutcome result) {
        if (result) {
            results.push_back(std::move(*result));
        } else if (first_error.untranslated.empty()) {
            first_error = util::OutcomeErrorText(result);
        }
    };

    // Looks for a sum so close to the target that no change is needed, and so may use the weight
    // that change would take. It is left out when recipients pay the fee.
    if (!params.subtract_fee_outputs) {
        keep(BranchAndBoundSolver(groups.positive, target, params.cost_of_change, max_weight));
    }
    // All others may make change.
    max_weight -= WITNESS_SCALE_FACTOR * params.change_output_size;
    // A result without change needs no room for a change output and still counts. With 100 left
    // for inputs and a change output of 31 bytes, the limit falls to 100 - 124 = -24, which is an
    // error only if nothing has been found yet.
    if (max_weight < 0 && results.empty()) {
        return TranslatedLiteralToBilingual(
            Tr("Maximum transaction weight is too low, can not accommodate change output"));
    }
    // The one solver that also gets groups that do not add anything after fees.
    keep(KnapsackSolver(groups.mixed, target, params.min_change_target, params.rng, max_weight));
    // Runs only when fees are high: with a long-term rate of 10,000 per kvB, from above 30,000,
    // but not at exactly that rate.
    if (params.effective_feerate.FeePerKvB() > 3 * params.long_term_feerate.FeePerKvB()) {
        keep(LowestWeightSolver(groups.positive, target, params.min_change_target, max_weight));
    }
    keep(RandomDrawSolver(groups.positive, target, params.change_fee, params.rng, max_weight));
    if (results.empty()) return first_error;

    // The discount is set before the waste is computed, and both are done for each result before
    // any are compared. Otherwise selections with shared ancestors would be judged by costs they
    // do not have.
    for (InputSelection& result : results) {
        // Solvers know only what each coin's ancestors cost alone.
        const auto shared = SharedBumpFees(chain, result.InputSet(), params.effective_feerate);
        if (!shared) return EnormousClusterError();
        result.SetGroupBumpDiscount(*shared);
        result.ComputeWaste(params.min_viable_change, params.cost_of_change, params.change_fee);
    }
    return *std::min_element(results.begin(), results.end());
}

} // namespace wallet
