/*
 * Keeps the accounts of coin selection: what a coin costs at the current and at the long-term fee
 * rate, what a group of coins adds up to, and what a finished selection wastes. A coin gets its
 * fee at construction, and a group copies the coin's numbers into its totals, so later changes to
 * the coin do not reach the group. Groups or loose coins then flow into a selection, whose waste
 * must be computed before two selections can be compared.
 */
#include "wallet/spend/selection_types.h"

#include "system/fast_random.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <stdexcept>

namespace wallet {

namespace {

// A negative size is unknown and costs nothing; cast to unsigned, -1 would be charged as
// 4,294,967,295 bytes.
CAmount FeeForInput(CFeeRatePerKvB fee_rate, const InputSize& size)
{
    return size.charged_bytes < 0 ? 0 : fee_rate.FeeFor(static_cast<uint32_t>(size.charged_bytes));
}

} // namespace

COutput::COutput(const COutPoint& outpoint, const CTxOut& txout, int depth, const InputSize& input_size,
                 bool spendable, bool solvable, bool safe, int64_t tx_time, bool from_me,
                 const std::optional<CFeeRatePerKvB>& fee_rate)
    : outpoint{outpoint}, txout{txout}, depth{depth}, input_size{input_size}, spendable{spendable},
      solvable{solvable}, safe{safe}, tx_time{tx_time}, from_me{from_me}
{
    // Without a rate both optionals stay empty, and Fee() and EffectiveValue() fail their checks.
    if (!fee_rate) return;
    fee = FeeForInput(*fee_rate, input_size);
    // May be negative: a coin of 500 with a fee of 700 is worth -200.
    effective_value = txout.nValue - *fee;
}

CAmount COutput::Fee() const
{
    FATAL_CHECK(fee.has_value());
    return *fee;
}

CAmount COutput::EffectiveValue() const
{
    FATAL_CHECK(effective_value.has_value());
    return *effective_value;
}

// Call it once per coin and before the coin joins a group: the bump is added to the fee, while
// ancestor_bump_fee is replaced.
void COutput::ApplyAncestorBumpFee(CAmount bump_fee)
{
    FATAL_CHECK(bump_fee >= 0);
    FATAL_CHECK(fee.has_value());
    ancestor_bump_fee = bump_fee;
    *fee += bump_fee;
    effective_value = txout.nValue - *fee;
}

std::string COutput::ToString() const
{
    return tinyformat::formatString("COutput(%s, %d, %d) [%s]", outpoint.hash.GetHex(), outpoint.n, depth,
                                    FormatCoinAmount(txout.nValue));
}

CoinGroup::CoinGroup(const SelectionParams& params)
    : m_long_term_feerate{params.long_term_feerate}, m_subtract_fee_outputs{params.subtract_fee_outputs}
{
}

void CoinGroup::AddCoin(const CoinRef& coin, uint64_t ancestors, uint64_t descendants)
{
    m_coins.push_back(coin);
    // Written to the coin itself, because ComputeWaste reads it there and not from the group.
    coin->long_term_fee = FeeForInput(m_long_term_feerate, coin->input_size);
    m_fee += coin->Fee();
    m_long_term_fee += coin->long_term_fee;
    m_effective_value += coin->EffectiveValue();
    m_value += coin->txout.nValue;
    m_weight += coin->input_size.weight;

    m_all_from_me = m_all_from_me && coin->from_me;
    m_min_depth = std::min(m_min_depth, coin->depth);
    // Ancestors that the coins share are counted more than once.
    m_ancestors += ancestors;
    m_max_descendants = std::max(m_max_descendants, descendants);
}

bool CoinGroup::IsEligible(const CoinFilter& filter) const
{
    // One coin from others holds the whole group to theirs_min_depth: with limits of 1 and 6, own
    // coins at depth 3 pass and a mixed group does not.
    return m_min_depth >= (m_all_from_me ? filter.mine_min_depth : filter.theirs_min_depth) &&
           m_ancestors <= filter.ancestor_limit && m_max_descendants <= filter.descendant_limit;
}

std::string_view SelectionMethodName(SelectionMethod method)
{
    switch (method) {
    case SelectionMethod::BRANCH_AND_BOUND: return "bnb";
    case SelectionMethod::KNAPSACK: return "knapsack";
    case SelectionMethod::RANDOM_DRAW: return "srd";
    case SelectionMethod::LOWEST_WEIGHT: return "cg";
    case SelectionMethod::MANUAL: return "manual";
    }
    FATAL_CHECK(false);
    return {};
}

template <typename Coins>
void InputSelection::InsertInputs(const Coins& coins)
{
    // The set drops duplicates silently, so the sizes tell: 3 held and 2 new coins, one of them
    // held already, make 4 instead of 5.
    const size_t expected = m_selected_inputs.size() + coins.size();
    m_selected_inputs.insert(coins.begin(), coins.end());
    if (m_selected_inputs.size() < expected) {
        throw std::runtime_error{
            FormatInternalBugText("Shared UTXOs among selection results", SourcePath(), __LINE__, __func__)};
    }
}

void InputSelection::AddGroup(const CoinGroup& group)
{
    InsertInputs(group.m_coins);
    m_use_effective_value = !group.m_subtract_fee_outputs;
    m_weight += group.m_weight;
}

void InputSelection::AddCoins(const CoinSet& coins, bool subtract_fee_outputs)
{
    InsertInputs(coins);
    m_use_effective_value = !subtract_fee_outputs;
    for (const CoinRef& coin : coins) m_weight += coin->input_size.weight;
}

// The waste is not merged; it has to be computed again afterwards.
void InputSelection::Combine(const InputSelection& other)
{
    InsertInputs(other.m_selected_inputs);
    m_target += other.m_target;
    m_use_effective_value |= other.m_use_effective_value;
    // A manual part gives its name up to the algorithm that found the rest.
    if (m_method == SelectionMethod::MANUAL) m_method = other.m_method;
    m_weight += other.m_weight;
}

// Target and method stay, so that coins can be gathered anew for the same target.
void InputSelection::Reset()
{
    m_selected_inputs.clear();
    m_waste.reset();
    m_weight = 0;
}

void InputSelection::ComputeWaste(CAmount min_viable_change, CAmount change_cost, CAmount change_fee)
{
    FATAL_CHECK(!m_selected_inputs.empty());
    CAmount waste = -m_bump_fee_discount;
    // Negative when fees are lower now than in the long term, which rewards spending more coins.
    for (const CoinRef& coin : m_selected_inputs) waste += coin->Fee() - coin->long_term_fee;

    if (ChangeAmount(min_viable_change, change_fee) != 0) {
        // Either change is paid for or the excess is lost, never both. Fees of 1,000 against 600
        // in the long term waste 400; change that costs 300 makes it 700, an excess of 250 without
        // change 650.
        waste += change_cost;
    } else {
        const CAmount selected = m_use_effective_value ? SelectedEffectiveValue() : SelectedValue();
        FATAL_CHECK(selected >= m_target);
        waste += selected - m_target;
    }
    m_waste = waste;
}

CAmount InputSelection::GetWaste() const
{
    FATAL_CHECK(m_waste.has_value());
    return *m_waste;
}

CAmount InputSelection::ChangeAmount(CAmount min_viable_change, CAmount change_fee) const
{
    // When recipients pay the fee, the change is not charged for its own output.
    const CAmount change =
        m_use_effective_value ? SelectedEffectiveValue() - m_target - change_fee : SelectedValue() - m_target;
    return change < min_viable_change ? 0 : change;
}

CAmount InputSelection::SelectedValue() const
{
    CAmount sum = 0;
    for (const CoinRef& coin : m_selected_inputs) sum += coin->txout.nValue;
    return sum;
}

CAmount InputSelection::SelectedEffectiveValue() const
{
    // Coins with a common ancestor have each paid its full bump; the discount gives back what was
    // counted twice.
    CAmount sum = m_bump_fee_discount;
    for (const CoinRef& coin : m_selected_inputs) sum += coin->EffectiveValue();
    return sum;
}

CAmount InputSelection::TotalBumpFees() const
{
    CAmount sum = -m_bump_fee_discount;
    for (const CoinRef& coin : m_selected_inputs) sum += coin->ancestor_bump_fee;
    return sum;
}

void InputSelection::SetGroupBumpDiscount(CAmount discount)
{
    FATAL_CHECK(discount >= 0);
    m_bump_fee_discount = discount;
}

std::vector<CoinRef> InputSelection::ShuffledInputs() const
{
    std::vector<CoinRef> coins{m_selected_inputs.begin(), m_selected_inputs.end()};
    FastRandomGenerator random;
    Shuffle(coins.begin(), coins.end(), random);
    return coins;
}

bool InputSelection::operator<(const InputSelection& other) const
{
    // Both sides need a computed waste. On a tie the selection with more inputs sorts first.
    if (GetWaste() != other.GetWaste()) return GetWaste() < other.GetWaste();
    return m_selected_inputs.size() > other.m_selected_inputs.size();
}

bilingual_str MaxWeightExceededError()
{
    return TranslatedLiteralToBilingual(
        Tr("The inputs size exceeds the maximum weight. Please try sending a smaller amount or manually "
           "consolidating your wallet's UTXOs"));
}

CAmount DrawChangeTarget(CAmount payment_value, CAmount change_fee, FastRandomGenerator& random)
{
    if (payment_value <= MIN_CHANGE_TARGET / 2) return change_fee + MIN_CHANGE_TARGET;
    // The early return above keeps twice the payment over the minimum, so the range drawn from is
    // not empty as long as MAX_CHANGE_TARGET exceeds MIN_CHANGE_TARGET.
    const CAmount upper = std::min(payment_value * 2, MAX_CHANGE_TARGET);
    return change_fee + MIN_CHANGE_TARGET +
           static_cast<CAmount>(random.UniformBelow(static_cast<uint64_t>(upper - MIN_CHANGE_TARGET)));
}

} // namespace wallet
