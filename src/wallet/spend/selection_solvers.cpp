/*
 * Searches groups of coins for a selection that pays a target, in four ways: two bounded tree
 * searches, a random draw and a knapsack that tries random subsets. The tree searches copy what
 * they need of the groups into sorted candidates, record the chosen ones by index and add the real
 * groups at the end. Failure comes back through NoSolution or as a weight error, so that a caller
 * can tell a lack of funds from a selection that was too heavy. Amounts are those of
 * GetSelectionAmount throughout the searches.
 */
#include "wallet/spend/selection_solvers.h"

#include "logging/logger.h"
#include "system/fast_random.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <numeric>
#include <optional>
#include <queue>
#include <string>
#include <utility>

namespace wallet {

namespace {

// The trees double with each further group, so both tree searches stop after this many steps and
// keep the best they have found.
constexpr size_t SELECTION_TRIES = 100'000;
constexpr size_t SUBSET_TRIES = 1'000;
// Of the subset search, groups times tries: a wallet may have a hundred thousand coins.
constexpr size_t SUBSET_STEPS{3'000'000};

// What the searches read of a group, side by side in memory.
struct Candidate {
    CAmount amount;
    // Fee now less the long-term fee: 300 against 200 gives 100. It is negative when spending now
    // is the cheaper choice.
    CAmount waste;
    CAmount fee;
    int64_t weight;
    // Borrowed, so the groups must outlive the search.
    const CoinGroup* group;
};

std::vector<Candidate> ReadCandidates(const GroupRefs& groups)
{
    std::vector<Candidate> candidates;
    candidates.reserve(groups.size());
    for (const CoinGroup* group : groups) {
        // The values follow the order of the fields in Candidate, and the two must be changed
        // together.
        candidates.push_back({group->GetSelectionAmount(), group->m_fee - group->m_long_term_fee,
                              group->m_fee, group->m_weight, group});
    }
    return candidates;
}

CAmount TotalAmount(const std::vector<Candidate>& candidates)
{
    // The type of the start value is that of the sum; a plain 0 would add up in int.
    return std::accumulate(candidates.begin(), candidates.end(), CAmount{0},
                           [](CAmount sum, const Candidate& candidate) { return sum + candidate.amount; });
}

SelectionOutcome NoSolution(bool weight_exceeded)
{
    // An empty text says that nothing was found; the weight error says that the limit stood in the
    // way at some point.
    return weight_exceeded ? MaxWeightExceededError() : bilingual_str{};
}

void SortByAmountThenWaste(std::vector<Candidate>& candidates)
{
    std::sort(candidates.begin(), candidates.end(), [](const Candidate& a, const Candidate& b) {
        // Large amounts first lets the searches bound what the rest can bring, and puts equal
        // amounts side by side, where repeats are easy to skip.
        return a.amount != b.amount ? a.amount > b.amount : a.waste < b.waste;
    });
}

void AddGroups(InputSelection& selection, const std::vector<Candidate>& candidates,
               const std::vector<size_t>& chosen)
{
    // The indices hold for the sorted order in which the search ran, so the candidates must not be
    // reordered in between.
    for (const size_t index : chosen) selection.AddGroup(*candidates[index].group);
}

// The groups that a search holds at the moment.
struct Trial {
    // In rising order, as the searches move forward through the candidates; the last one is the
    // deepest decision.
    std::vector<size_t> chosen;
    CAmount amount{0};
    CAmount waste{0};
    int64_t weight{0};

    void Include(const std::vector<Candidate>& candidates, size_t index)
    {
        chosen.push_back(index);
        amount += candidates[index].amount;
        waste += candidates[index].waste;
        weight += candidates[index].weight;
    }
    // Needs at least one chosen group. The returned index tells the caller where to go on.
    size_t RemoveLast(const std::vector<Candidate>& candidates)
    {
        const size_t index = chosen.back();
        chosen.pop_back();
        amount -= candidates[index].amount;
        waste -= candidates[index].waste;
        weight -= candidates[index].weight;
        return index;
    }
};

} // namespace

// Walks a tree in which each candidate is first taken and later left out, looking for a sum
// between target and target + cost_of_change. With a target of 100 and a cost of 10, sums from 100
// to 110 will do, and the one of least waste wins.
SelectionOutcome BranchAndBoundSolver(const GroupRefs& groups, CAmount target, CAmount cost_of_change,
                                      int max_weight)
{
    std::vector<Candidate> candidates{ReadCandidates(groups)};
    // The pruning below counts on sums that grow with each group, which zero or negative amounts
    // would break.
    for (const Candidate& candidate : candidates) FATAL_CHECK(candidate.amount > 0);
    // From here on this is the sum of the groups from i to the end, those not yet decided on. The
    // steps forward and back must keep it so.
    CAmount available = TotalAmount(candidates);
    if (candidates.empty() || available < target) return NoSolution(/*weight_exceeded=*/false);
    SortByAmountThenWaste(candidates);

    // When spending now costs more than later, another coin can only add waste.
    const bool more_is_worse = candidates[0].waste > 0;
    Trial trial;
    std::vector<size_t> best;
    CAmount best_waste = MAX_MONEY_AMOUNT;
    bool weight_exceeded = false;

    for (size_t tries = 0, i{0}; tries < SELECTION_TRIES; ++tries, ++i) {
        bool backtrack = true;
        if (trial.amount + available < target || trial.amount > target + cost_of_change ||
            (trial.waste > best_waste && more_is_worse)) {
            // Nothing further down this branch will do.
        } else if (trial.weight > max_weight) {
            weight_exceeded = true;
        } else if (trial.amount >= target) {
            // Whatever exceeds the target is lost to the fee and counts as waste: 104 for a target
            // of 100 adds 4. On a tie the later find replaces the earlier one.
            const CAmount waste = trial.waste + (trial.amount - target);
            if (waste <= best_waste) {
                best = trial.chosen;
                best_waste = waste;
            }
        } else {
            backtrack = false;
        }

        if (backtrack) {
            // With nothing chosen there is no decision left to reverse, and the tree is done.
            if (trial.chosen.empty()) break;
            // The groups after the last chosen one are to be had again; go on without that one.
            for (--i; i > trial.chosen.back(); --i) available += candidates[i].amount;
            // Now i stands on the removed group, and the loop's ++i moves past it. If 1 was chosen
            // last and i was 3, group 2 is given back to the available sum, 1 is dropped, and the
            // search resumes at 2. The amount of group 1 stays out of the sum, since it is behind
            // i.
            trial.RemoveLast(candidates);
            continue;
        }
        // The index is in range: past the last group nothing is available, so a trial short of the
        // target has turned back above.
        const Candidate& next = candidates[i];
        available -= next.amount;
        // After leaving out a group, its equals would only repeat what was tried.
        const bool equal_was_omitted = !trial.chosen.empty() && trial.chosen.back() != i - 1 &&
                                       candidates[i - 1].amount == next.amount &&
                                       candidates[i - 1].fee == next.fee;
        // Of amounts 90, 50 and 50 at equal fees, once 90 is held and the first 50 left out, the
        // second would only rebuild 90 + 50.
        if (!equal_was_omitted) trial.Include(candidates, i);
    }
    if (best.empty()) return NoSolution(weight_exceeded);

    InputSelection result{target, SelectionMethod::BRANCH_AND_BOUND};
    AddGroups(result, candidates, best);
    result.ComputeWaste(cost_of_change, cost_of_change, 0);
    // The waste kept during the search must agree with what the finished selection computes for
    // itself.
    FATAL_CHECK(best_waste == result.GetWaste());
    return result;
}

namespace {

// Looks for the selection of least waste, and among those for the one of least amount. Long-term fees
// hardly count then: waste is what inputs weigh less the discount for their signatures.
class LowestWeightSearch
{
public:
    // Goes from the last candidate to the first, so that each entry covers the groups behind it
    // and not itself: amounts 50, 30 and 20 give 50, 20 and 0, and a total of 100. The last
    // candidate keeps the huge start values for weight and waste, which makes it the least in
    // Evaluate.
    LowestWeightSearch(const GroupRefs& groups, CAmount total_target, int max_weight)
        : m_candidates{ReadCandidates(groups)}, m_total_target{total_target}, m_max_weight{max_weight}
    {
        SortByAmountThenWaste(m_candidates);
        m_amount_after.resize(m_candidates.size());
        m_min_weight_after.resize(m_candidates.size());
        m_min_waste_after.resize(m_candidates.size());
        int64_t min_weight = std::numeric_limits<int64_t>::max();
        CAmount min_waste = MAX_MONEY_AMOUNT;
        for (size_t i = m_candidates.size(); i-- > 0;) {
            m_amount_after[i] = m_total;
            m_min_weight_after[i] = min_weight;
            m_total += m_candidates[i].amount;
            min_weight = std::min(min_weight, m_candidates[i].weight);
            m_min_waste_after[i] = min_waste;
            min_waste = std::min(min_waste, m_candidates[i].waste);
        }
    }

    SelectionOutcome Run(CAmount target)
    {
        if (m_candidates.empty() || m_total < m_total_target) return NoSolution(/*weight_exceeded=*/false);
        InputSelection result{target, SelectionMethod::LOWEST_WEIGHT};
        size_t tries = 0;
        // Running out of tries is not a failure: the result is marked as incomplete and the best
        // selection so far is still used.
        result.SetCompleted(Search(tries));
        result.SetEvaluated(tries);
        if (m_best.empty()) return NoSolution(m_weight_exceeded);
        AddGroups(result, m_candidates, m_best);
        return result;
    }

private:
    // Add the next group, replace the last one by it, or give the last one up as well.
    enum class Step { EXPLORE, SHIFT, CUT };

    // False when it ran out of tries.
    bool Search(size_t& tries)
    {
        // Index of the group to include next; the one before it is the tail that Evaluate judges.
        size_t next = 0;
        while (true) {
            m_trial.Include(m_candidates, next++);
            ++tries;
            Step step = Evaluate(next - 1);
            // Checked after Evaluate, so that the last permitted trial can still become the best.
            if (tries >= SELECTION_TRIES) return false;
            // Nothing is left to add or to put in the tail's place, so the tail has to go.
            if (next == m_candidates.size()) step = Step::CUT;
            if (step == Step::EXPLORE) continue;
            // Shift takes off a group itself, so after a cut two are gone and the search moves on
            // from the earlier one.
            if (step == Step::CUT) m_trial.RemoveLast(m_candidates);
            if (!Shift(next)) return true;
        }
    }

    Step Evaluate(size_t tail)
    {
        // Another group in place of the last one helps only when it is lighter or costs less.
        const bool is_least = m_candidates[tail].weight <= m_min_weight_after[tail] &&
                              m_candidates[tail].waste <= m_min_waste_after[tail];
        // If no later group is lighter or less wasteful than the tail, replacing it cannot cure
        // too much weight or waste, and the whole branch is cut.
        const Step too_much = is_least ? Step::CUT : Step::SHIFT;
        // Even with everything behind the tail the target is out of reach, and a later tail would
        // bring no more.
        if (m_trial.amount + m_amount_after[tail] < m_total_target) return Step::CUT;
        if (m_trial.weight > m_max_weight) {
            m_weight_exceeded = true;
            return too_much;
        }
        // Equal waste goes on, because it can still win by a smaller amount.
        if (m_trial.waste > m_best_waste) return too_much;
        if (m_trial.amount >= m_total_target) {
            // Waste is at most the best here, so the second test decides ties: at equal waste, 105
            // replaces 110.
            if (m_trial.waste < m_best_waste || m_trial.amount < m_best_amount) {
                m_best = m_trial.chosen;
                m_best_waste = m_trial.waste;
                m_best_amount = m_trial.amount;
            }
            return Step::SHIFT;
        }
        // Until something has been found there is no waste to compare with.
        if (!m_best.empty() && LeastFinalWaste(tail) > m_best_waste) return too_much;
        return Step::EXPLORE;
    }

    CAmount LeastFinalWaste(size_t tail) const
    {
        const CAmount amount = m_candidates[tail].amount;
        // Later groups are no larger than the tail, so dividing by its amount and rounding up
        // gives the fewest inputs still needed. With a total target of 100, 40 held and a tail of
        // 25, 60 are missing and (60 + 24) / 25 makes 3.
        const int64_t inputs_missing = (m_total_target - m_trial.amount + amount - 1) / amount;
        return m_trial.waste + m_min_waste_after[tail] * inputs_missing;
    }

    // Replaces the last group by the next one that has another amount or weighs less. False when the search
    // is complete.
    bool Shift(size_t& next)
    {
        while (!m_trial.chosen.empty()) {
            // The next index exists, because Search has already taken off a group at the very end.
            next = m_trial.RemoveLast(m_candidates) + 1;
            bool ran_out = false;
            // Neighbours of equal amount that are no lighter would repeat the trial. Of 50, 30, 30
            // and 20 at equal weight, dropping the first 30 leads on to 20. When such equals last
            // to the end, the loop gives up an earlier group instead.
            while (!ran_out && m_candidates[next - 1].amount == m_candidates[next].amount &&
                   m_candidates[next - 1].weight <= m_candidates[next].weight) {
                ran_out = next >= m_candidates.size() - 1;
                if (!ran_out) ++next;
            }
            if (!ran_out) return true;
        }
        return false;
    }

    std::vector<Candidate> m_candidates;
    std::vector<CAmount> m_amount_after;
    std::vector<int64_t> m_min_weight_after;
    std::vector<CAmount> m_min_waste_after;
    CAmount m_total{0};
    const CAmount m_total_target;
    const int64_t m_max_weight;

    Trial m_trial;
    std::vector<size_t> m_best;
    CAmount m_best_waste{MAX_MONEY_AMOUNT};
    CAmount m_best_amount{MAX_MONEY_AMOUNT};
    bool m_weight_exceeded{false};
};

} // namespace

SelectionOutcome LowestWeightSolver(const GroupRefs& groups, CAmount target, CAmount change_target,
                                    int max_weight)
{
    // The search must also cover the change, while the selection itself is recorded against the
    // bare target.
    return LowestWeightSearch{groups, target + change_target, max_weight}.Run(target);
}

// Takes groups in random order until they pay for the target and for change. The list is a copy,
// so shuffling leaves the caller's order alone.
SelectionOutcome RandomDrawSolver(GroupRefs groups, CAmount target, CAmount change_fee,
                                  FastRandomGenerator& random, int max_weight)
{
    const CAmount enough = target + MIN_CHANGE_TARGET + change_fee;
    Shuffle(groups.begin(), groups.end(), random);

    // The smallest amount on top: it goes first when the selection becomes too heavy.
    const auto larger = [](const CoinGroup* a, const CoinGroup* b) {
        // A priority queue keeps on top what its comparison puts last, so comparing by "larger"
        // brings up the smallest.
        return a->GetSelectionAmount() > b->GetSelectionAmount();
    };
    std::priority_queue<const CoinGroup*, GroupRefs, decltype(larger)> drawn{larger};
    CAmount selected = 0;
    int64_t weight = 0;
    bool weight_exceeded = false;
    for (const CoinGroup* group : groups) {
        drawn.push(group);
        selected += group->GetSelectionAmount();
        weight += group->m_weight;
        // With a limit of 800 and three groups of weight 300 and amounts 50, 10 and 40, the third
        // makes 900; the 10 is dropped, leaving 90 at weight 600. A dropped group does not come
        // back.
        while (weight > max_weight && !drawn.empty()) {
            weight_exceeded = true;
            selected -= drawn.top()->GetSelectionAmount();
            weight -= drawn.top()->m_weight;
            drawn.pop();
        }
        if (selected < enough) continue;

        InputSelection result{target, SelectionMethod::RANDOM_DRAW};
        for (; !drawn.empty(); drawn.pop()) result.AddGroup(*drawn.top());
        return result;
    }
    return NoSolution(weight_exceeded);
}

namespace {

struct SubsetItem {
    CAmount amount;
    int64_t weight;
};

// The subset that one try holds.
struct Subset {
    // Not bool, because std::vector<bool> packs its bits and has no data() to write through.
    std::vector<char> included;
    CAmount total{0};
    int64_t weight{0};
};

// Takes the groups for which `take_mask` gives -1 and not 0. One that reaches the target is taken out again:
// perhaps another one comes closer. True when there was such a group.
//
// No branch depends on the draws, which no processor foresees.
template <typename TakeMask>
bool TakeGroups(const std::vector<SubsetItem>& items, CAmount target, int64_t max_weight, Subset& subset,
                SubsetSearchResult& best, TakeMask take_mask)
{
    char* const included = subset.included.data();
    CAmount total = subset.total;
    int64_t weight = subset.weight;
    int64_t reached = 0;
    for (size_t i = 0; i < items.size(); ++i) {
        // As a mask, -1 has all bits set and keeps a value, while 0 clears it, so a group that is
        // not taken adds nothing.
        const int64_t take = take_mask(i);
        const CAmount amount = items[i].amount & take;
        const int64_t item_weight = items[i].weight & take;
        total += amount;
        weight += item_weight;
        // Set to -1 when the group was taken, the target is reached and the weight is within the
        // limit. For a target of 100, a sum of 80 and a group of 30 give 110: that may become the
        // best, then the sum returns to 80 and a later 20 can hit 100.
        const int64_t hit = take & -static_cast<int64_t>((total >= target) & (weight <= max_weight));
        included[i] = static_cast<char>(included[i] | (take & 1));
        if (hit & -static_cast<int64_t>(total < best.total)) {
            best.total = total;
            // Copied before the group is taken out again below, so that the best includes it.
            best.included = subset.included;
        }
        reached |= hit;
        total -= amount & hit;
        weight -= item_weight & hit;
        included[i] = static_cast<char>(included[i] & ~hit);
    }
    // Written back so that a second pass continues from this subset.
    subset.total = total;
    subset.weight = weight;
    return reached != 0;
}

} // namespace

SubsetSearchResult RandomSubsetSearch(FastRandomGenerator& random, const GroupRefs& groups,
                                      CAmount total_of_groups, CAmount target, int max_weight)
{
    // Starts from all groups together, whose sum the caller must pass correctly. This first answer
    // is not checked for weight, so the caller has to do that.
    SubsetSearchResult best{std::vector<char>(groups.size(), 1), total_of_groups};
    // Must precede the division by the number of groups.
    if (groups.empty()) return best;
    std::vector<SubsetItem> items;
    items.reserve(groups.size());
    for (const CoinGroup* group : groups) items.push_back({group->GetSelectionAmount(), group->m_weight});

    // A thousand groups get the full 1,000 tries, a hundred thousand get 30, and even the longest
    // list gets one.
    const size_t tries = std::clamp(SUBSET_STEPS / groups.size(), size_t{1}, SUBSET_TRIES);
    for (size_t i = 0; i < tries && best.total != target; ++i) {
        Subset subset{std::vector<char>(groups.size())};
        uint64_t bits = 0;
        const auto draw = [&](size_t index) {
            // One random number serves 64 groups, a bit for each. This relies on indices that rise
            // from 0 one by one; index 0 also brings fresh bits for a new try.
            bits = index % 64 == 0 ? random.Rand64() : bits >> 1;
            return -static_cast<int64_t>(bits & 1);
        };
        // The draw alone reached the target; otherwise the groups it passed over are offered as
        // well.
        if (TakeGroups(items, target, max_weight, subset, best, draw)) continue;
        // Turns 0 into -1 and 1 into 0, so the second pass takes just what is not yet in. Each
        // index is read before TakeGroups changes it.
        const auto rest = [&](size_t index) { return int64_t{subset.included[index]} - 1; };
        TakeGroups(items, target, max_weight, subset, best, rest);
    }
    return best;
}

namespace {

std::string SubsetText(const GroupRefs& groups, const SubsetSearchResult& subset)
{
    std::string text{"Coin selection best subset: "};
    for (size_t i = 0; i < groups.size(); ++i) {
        if (subset.included[i]) text += FormatCoinAmount(groups[i]->m_value) + " ";
    }
    return text;
}

} // namespace

// Prefers an exact match, then weighs the best subset of the smaller groups against the smallest
// single group that covers target and change.
SelectionOutcome KnapsackSolver(GroupRefs groups, CAmount target, CAmount change_target,
                                FastRandomGenerator& random, int max_weight)
{
    InputSelection result{target, SelectionMethod::KNAPSACK};
    // Discards whatever has been gathered, so it can be called at any stage.
    const auto only = [&result](const CoinGroup& group) {
        result.Reset();
        result.AddGroup(group);
        return result;
    };
    Shuffle(groups.begin(), groups.end(), random);

    // Those from which change would be left over that is worth having, and the smallest of all others.
    GroupRefs smaller;
    const CoinGroup* lowest_larger = nullptr;
    CAmount total_smaller = 0;
    bool weight_exceeded = false;
    for (const CoinGroup* group : groups) {
        const CAmount amount = group->GetSelectionAmount();
        if (amount <= 0) continue; // costs more than it brings
        // Such a group could not be used even alone, so it enters neither list and is merely
        // remembered for the error.
        if (group->m_weight > max_weight) {
            weight_exceeded = true;
        } else if (amount == target) {
            return only(*group);
        } else if (amount < target + change_target) {
            smaller.push_back(group);
            total_smaller += amount;
        } else if (!lowest_larger || amount < lowest_larger->GetSelectionAmount()) {
            lowest_larger = group;
        }
    }

    // The smaller groups cannot pay even together, so one larger group has to, if there is one.
    if (total_smaller < target) return lowest_larger ? only(*lowest_larger) : NoSolution(weight_exceeded);
    if (total_smaller == target) {
        for (const CoinGroup* group : smaller) result.AddGroup(*group);
        if (result.Weight() <= max_weight) return result;
        // Too heavy together: emptied, or the groups added further down would come on top of
        // these.
        result.Reset();
    }

    std::vector<Candidate> sorted{ReadCandidates(smaller)};
    SortByAmountThenWaste(sorted);
    // The search reports its choice by position, so the list itself must be in the order that is
    // searched.
    std::transform(sorted.begin(), sorted.end(), smaller.begin(),
                   [](const Candidate& candidate) { return candidate.group; });
    SubsetSearchResult best{RandomSubsetSearch(random, smaller, total_smaller, target, max_weight)};
    // Without an exact hit a second search aims higher, so that the change is worth having,
    // provided the groups can pay for it.
    if (best.total != target && total_smaller >= target + change_target) {
        best = RandomSubsetSearch(random, smaller, total_smaller, target + change_target, max_weight);
    }

    const bool leaves_poor_change = best.total != target && best.total < target + change_target;
    // With a target of 100 and a change target of 20, a best of 110 leaves only 10, so a single
    // group of 130 is preferred. Against a best of 125 the 130 loses, while a single 125 would
    // win.
    if (lowest_larger && (leaves_poor_change || lowest_larger->GetSelectionAmount() <= best.total)) {
        return only(*lowest_larger);
    }
    for (size_t i = 0; i < smaller.size(); ++i) {
        if (best.included[i]) result.AddGroup(*smaller[i]);
    }
    // Needed because the subset may still be the unchecked start value that holds all the smaller
    // groups.
    if (result.Weight() > max_weight) {
        return lowest_larger ? only(*lowest_larger) : SelectionOutcome{MaxWeightExceededError()};
    }
    LOG_DEBUG(LogCategory::SELECTCOINS, "%stotal %s\n", SubsetText(smaller, best),
              FormatCoinAmount(best.total));
    return result;
}

} // namespace wallet
