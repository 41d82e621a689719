/*
 * Turns recipients into a transaction with inputs, change, lock time and fee, signed on request. A
 * drafter makes one attempt in a fixed row of steps that pass results on through its members; when
 * the coins fall short of the fee, a new drafter tries again with a larger reserve. The request
 * carries what attempts share, such as the list of available coins. The result is held against the
 * maximum fee and compared with a draft that spends whole addresses, before the chosen one is
 * signed. The entry points differ in what they preset.
 */
#include "wallet/spend/transaction_building.h"

#include "common/messages.h"
#include "kernel/chain_selection.h"
#include "policy/standardness.h"
#include "primitives/block.h"
#include "script/templates.h"
#include "serialize/serialize.h"
#include "system/fast_random.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "wallet/spend/available_coins.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/coin_selection.h"
#include "wallet/spend/fee_demand.h"
#include "wallet/spend/fee_levels.h"
#include "wallet/spend/p2qr_spend_rules.h"
#include "wallet/spend/signed_size.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <limits>
#include <map>
#include <numeric>
#include <utility>

namespace wallet {

using tinyformat::formatBilingual;
using tinyformat::formatString;

namespace {

constexpr int MIN_TX_WEIGHT = 260;
// Version, lock time, the number of inputs and one byte to spare.
constexpr int FIXED_TX_SIZE = 10;
// Both values are below 0xFFFFFFFF, so the lock time is enforced; this one also signals
// replaceability under BIP 125.
constexpr uint32_t SEQUENCE_REPLACEABLE = 0xFFFFFFFD;
constexpr uint32_t SEQUENCE_NOT_REPLACEABLE = 0xFFFFFFFE;

// How often the coins may turn out to bring too little for the fee.
constexpr int MAX_SELECTIONS = 10;

// In seconds, like the block time that IsTipCurrent compares it with.
constexpr int64_t MAX_TIP_AGE = 8 * 60 * 60;

CTxOut OutputFor(const SpendRecipient& recipient)
{
    return {recipient.amount, ScriptForDestination(recipient.destination)};
}

CAmount SumOf(const std::vector<CTxOut>& outputs)
{
    // The start value fixes the type of the running sum; a plain 0 would add up in int and cut off
    // large amounts.
    return std::accumulate(outputs.begin(), outputs.end(), CAmount{0},
                           [](CAmount sum, const CTxOut& output) { return sum + output.nValue; });
}

// What one attempt produces and later stages need: the fee demand and the spent outputs stay with
// the transaction so that Sign can check the fee against the real signatures.
struct Draft {
    CMutableTransaction tx; // unsigned
    // Stays 0 until CheckResult, when the outputs no longer change.
    CAmount fee{0};
    FeeDemand demand;
    FeeEstimateReport fee_calc;
    // Index of the first change output; further ones follow it directly. Empty without change.
    std::optional<uint32_t> change_pos;
    // In the order of tx.vin, as measuring pairs them by index.
    std::vector<CTxOut> spent_outputs;
    // Whose coins alone are spent.
    std::optional<uint256> vault;
};

// What all attempts at one payment share.
struct PaymentRequest {
    // Wallet and recipients are references even when the request is copied, so the caller's
    // objects must outlive it.
    CWallet& wallet;
    const std::vector<SpendRecipient>& recipients;
    // Empty for a random place.
    std::optional<uint32_t> change_pos;
    // Now, not later or by others.
    bool sign{false};
    std::optional<ReplacedPayment> replaced{};
    // Otherwise more coins than need be may go along while fees are low, also to make change larger.
    bool saves_fee{false};

    // Listing the coins is most of the work.
    std::optional<CoinsByOwner> available{};
    // The rate for which the list was made; coins carry fees and effective values reckoned at it.
    CFeeRatePerKvB available_rate{};

    // Makes the list again only when the fee rate has changed. The reference points into the
    // request and its contents are replaced by the next such change.
    CoinsByOwner& AvailableCoins(const CoinControlSettings& coin_control, CFeeRatePerKvB fee_rate)
    {
        if (!available || available_rate != fee_rate) {
            available =
                DivideByOwner(CollectAvailableCoins(wallet, &coin_control, fee_rate, {.payable_only = true}));
            available_rate = fee_rate;
        }
        return *available;
    }
};

// One attempt at a payment. Under the wallet's mutex.
class PaymentDrafter
{
public:
    // The coins bring `reserve` more than they seem to cost.
    PaymentDrafter(PaymentRequest& request, const CoinControlSettings& coin_control, CAmount reserve)
        : m_request{request}, m_wallet{request.wallet}, m_recipients{request.recipients},
          m_coin_control{coin_control}, m_reserve{reserve}, m_change_position{request.change_pos}
    {
        m_params.group_by_address = coin_control.m_whole_address_groups;
        m_params.include_unsafe_inputs = coin_control.m_allow_unsafe;
        // When saving fees the long-term rate keeps its default, so the consolidation setting does
        // not make extra inputs look worthwhile.
        if (!request.saves_fee) m_params.long_term_feerate = m_wallet.m_settings.consolidate_fee_rate;
    }

    util::Outcome<Draft> Run()
    {
        using Step = util::Outcome<void> (PaymentDrafter::*)();
        // The order matters: sizes of recipients and change feed the fee rates, these feed the
        // choice of coins, and the fee can only be subtracted once the change is settled. The
        // first failure ends the attempt.
        for (const Step step :
             {&PaymentDrafter::CheckWeightLimit, &PaymentDrafter::ReadRecipients,
              &PaymentDrafter::PrepareChange, &PaymentDrafter::ChooseFeeRates, &PaymentDrafter::ChooseCoins,
              &PaymentDrafter::AddInputs, &PaymentDrafter::AddOutputs, &PaymentDrafter::AddChange,
              &PaymentDrafter::SubtractFee, &PaymentDrafter::CheckResult}) {
            const auto done = (this->*step)();
            if (!done) return util::OutcomeErrorText(done);
        }
        LogResult();
        // Moves the draft out, so a drafter runs once. The shortage is kept apart and can still be
        // read.
        return std::move(m_draft);
    }
    // What the chosen coins lack; then others may do.
    CAmount Shortage() const { return m_shortage; }

private:
    util::Outcome<void> CheckWeightLimit();
    util::Outcome<void> ReadRecipients();
    util::Outcome<void> PrepareChange();
    util::Outcome<void> ChooseFeeRates();
    util::Outcome<void> ChooseCoins();
    util::Outcome<void> AddInputs();
    util::Outcome<void> AddOutputs();
    util::Outcome<void> AddChange();
    util::Outcome<void> SubtractFee();
    util::Outcome<void> CheckResult();
    void LogResult() const;

    std::vector<CoinRef> OrderedCoins() const;
    util::Outcome<void> CheckRelatives() const;
    // Depends on the outputs added so far: before AddChange it is all that the recipients leave
    // over, at the end it is the fee.
    CAmount FeePaid() const { return m_selection->SelectedValue() - SumOf(m_draft.tx.vout); }
    ChargedSizes SizesWith(const std::vector<CTxOut>& change) const;

    PaymentRequest& m_request;
    CWallet& m_wallet;
    const std::vector<SpendRecipient>& m_recipients;
    const CoinControlSettings& m_coin_control;
    // Raised by DraftPayment from one attempt to the next.
    const CAmount m_reserve;

    // Must stay declared before m_params, whose initializer takes it.
    FastRandomGenerator m_random;
    SelectionParams m_params{m_random};
    CAmount m_recipients_sum{0};
    // A count, held as an amount because SubtractFee divides amounts by it.
    CAmount m_fee_payers{0};
    P2QRDomain m_context{P2QRDomain::NOT_P2QR};
    CScript m_change_script;
    // Starts as the caller's wish; AddChange draws one if there is none and clears it if no change
    // is made.
    std::optional<uint32_t> m_change_position;
    uint32_t m_change_count{0};
    // Empty until ChooseCoins; FeePaid and OrderedCoins must not be called earlier.
    std::optional<InputSelection> m_selection;
    // Without change.
    SizedTransaction m_sized;
    // Sizes of the final form, change included.
    ChargedSizes m_sizes;
    // Set by AddChange alone. Other errors leave it at 0, and DraftPayment then does not try
    // again.
    CAmount m_shortage{0};
    Draft m_draft;
};

util::Outcome<void> PaymentDrafter::CheckWeightLimit()
{
    const int limit = m_coin_control.m_weight_limit.value_or(MAX_PAYMENT_WEIGHT);
    if (limit < MIN_TX_WEIGHT || limit > MAX_BLOCK_WEIGHT) {
        return formatBilingual(Tr("Maximum transaction weight must be between %d and %d"), MIN_TX_WEIGHT,
                               MAX_BLOCK_WEIGHT);
    }
    // Limits between MAX_PAYMENT_WEIGHT and MAX_BLOCK_WEIGHT are accepted but have no further
    // effect.
    m_params.max_tx_weight = std::min(limit, MAX_PAYMENT_WEIGHT);
    return {};
}

util::Outcome<void> PaymentDrafter::ReadRecipients()
{
    const auto context = DetermineP2QRContext(m_wallet, m_recipients, m_coin_control);
    if (!context) return util::OutcomeErrorText(context);
    m_context = *context;

    const CFeeRatePerKvB dust_rate = m_wallet.chain().relayDustFeeRate();
    // Two recipients give 10 + 1 = 11 bytes before their outputs; from 253 on the count takes 3
    // bytes. Change is left out here and sized in PrepareChange.
    m_params.tx_noinputs_size = FIXED_TX_SIZE + static_cast<int>(CompactSizeLength(m_recipients.size()));
    for (const SpendRecipient& recipient : m_recipients) {
        const CTxOut output = OutputFor(recipient);
        const auto early = CheckTimeLockIsNotEarly(m_wallet, output);
        if (!early) return early;
        if (IsDustOutput(output, dust_rate))
            return TranslatedLiteralToBilingual(Tr("Transaction amount too small"));
        m_params.tx_noinputs_size += static_cast<int>(GetSerializedSize(output));
        m_recipients_sum += recipient.amount;
        // Tested after each addition, so that every sum carried into the next one is a valid
        // amount.
        if (!MoneyRange(m_recipients_sum)) return TranslatedLiteralToBilingual(Tr("Insufficient funds"));
        // Adds 1 for a recipient who shares the fee, else 0.
        m_fee_payers += recipient.subtract_fee_from_amount;
    }
    // One such recipient is enough to take the fee out of the coin target.
    m_params.subtract_fee_outputs = m_fee_payers > 0;
    // Recipients gain nothing when the wallet gets rid of small coins at their expense.
    if (m_params.subtract_fee_outputs) m_params.long_term_feerate = {};
    return {};
}

util::Outcome<void> PaymentDrafter::PrepareChange()
{
    const auto script = SelectChangeScript(m_wallet, m_coin_control, m_context);
    if (!script) return util::OutcomeErrorText(script);
    m_change_script = *script;

    // The amount takes the same number of bytes whatever it is, so 0 does for measuring.
    const CTxOut output{0, m_change_script};
    m_params.change_output_size = static_cast<int>(GetSerializedSize(output));
    P2QRSpendInfo one_new_key;
    one_new_key.input_size = MaxSignedInputVsize(output, m_wallet);
    // If the wallet has no record for the change script, the size of a one-key input stands in.
    const P2QRSpendInfo spend = m_wallet.GetP2QRSpendInfo(m_change_script).value_or(one_new_key);
    // Charged bytes, not weight, since fees for spending the change are reckoned from it.
    m_params.change_spend_size = SignedInputSize(spend).charged_bytes;
    return {};
}

util::Outcome<void> PaymentDrafter::ChooseFeeRates()
{
    FeeDemand& demand = m_draft.demand;
    demand = FeeDemand{m_wallet, m_coin_control, &m_draft.fee_calc};
    // A rate named by the caller is refused when the demand had to go above it, instead of being
    // raised silently.
    if (m_coin_control.m_fee_rate && *m_coin_control.m_fee_rate < demand.Rate()) {
        return formatBilingual(Tr("Fee rate (%s) is lower than the minimum fee rate setting (%s)"),
                               m_coin_control.m_fee_rate->ToString(FeeMode::PER_VB),
                               demand.Rate().ToString(FeeMode::PER_VB));
    }
    // Reads the report that FeeDemand was handed above: a zero rate is an error only if it came
    // from the fallback.
    if (demand.Rate() == CFeeRatePerKvB{} && m_draft.fee_calc.reason == FeeEstimateReason::FALLBACK) {
        return formatBilingual(
            Tr("Fee estimation failed. Fallbackfee is disabled. Wait a few blocks or enable %s."),
            "-fallbackfee");
    }
    // Sums of fees beyond it might not fit into an amount.
    if (demand.Rate().FeeFor(static_cast<uint32_t>(m_params.tx_noinputs_size)) >
        m_wallet.m_settings.max_tx_fee) {
        return common::TransactionErrorText(TxSubmitError::MAX_FEE_EXCEEDED);
    }
    if (m_request.replaced) demand.Replace(m_wallet, *m_request.replaced);
    m_params.effective_feerate = demand.SelectionRate();
    m_params.discard_feerate = DiscardFeeRate(m_wallet);

    // What it will cost to spend the change one day, at the discard rate and not at today's.
    const CAmount spend_fee =
        m_params.discard_feerate.FeeFor(static_cast<uint32_t>(m_params.change_spend_size));
    m_params.change_fee =
        m_params.effective_feerate.FeeFor(static_cast<uint32_t>(m_params.change_output_size));
    m_params.cost_of_change = m_params.change_fee + spend_fee;
    // The average payment sets the scale of the change. Build has refused an empty list, so there
    // is no division by zero.
    m_params.min_change_target = DrawChangeTarget(
        m_recipients_sum / static_cast<CAmount>(m_recipients.size()), m_params.change_fee, m_random);
    // Change must bring more than it costs to spend and must not be dust: with a spending fee of
    // 500 and a dust limit of 294, it starts at 501.
    m_params.min_viable_change =
        std::max(spend_fee + 1, DustThresholdFor({0, m_change_script}, m_params.discard_feerate));
    // Counts only today's cost of the change and aims for the smallest that is allowed, so that
    // fewer inputs are needed.
    if (m_request.saves_fee) {
        m_params.cost_of_change = m_params.change_fee;
        m_params.min_change_target = m_params.change_fee + m_params.min_viable_change;
    }
    return {};
}

util::Outcome<void> PaymentDrafter::ChooseCoins()
{
    // When recipients pay the fee, the target holds no fee for the outputs.
    const int charged_size = m_params.subtract_fee_outputs ? 0 : m_params.tx_noinputs_size;
    // With 100,000 to pay, 200 bytes at 10,000 per kvB and a reserve of 300, the target is 100,000
    // + 2,000 + 300 = 102,300. The cost of inputs is not part of it; effective values account for
    // that.
    const CAmount target =
        m_recipients_sum + m_params.effective_feerate.FeeFor(static_cast<uint32_t>(charged_size)) + m_reserve;
    // With a zero target no coin would be chosen, and a transaction needs an input; preselected
    // ones supply it.
    if (target == 0 && !m_coin_control.HasSelected()) {
        return TranslatedLiteralToBilingual(
            Tr("Transaction requires one destination of non-0 value, a non-0 feerate, or a "
               "pre-selected input"));
    }

    PresetInputs preset;
    if (m_coin_control.HasSelected()) {
        auto loaded = LoadPresetInputs(m_wallet, m_coin_control, m_params);
        if (!loaded) return util::OutcomeErrorText(loaded);
        preset = std::move(*loaded);
        // A payment that has mixed them already can still be replaced.
        if (!m_request.replaced && !HaveOneOwner(m_wallet, preset.scripts)) {
            return TranslatedLiteralToBilingual(Tr("Coins of a vault can only be spent by themselves."));
        }
    }
    // A named empty list, since the reference below must bind to something that lives on.
    CoinsByOwner none;
    CoinsByOwner& available = m_coin_control.m_add_wallet_inputs
                                  ? m_request.AvailableCoins(m_coin_control, m_params.effective_feerate)
                                  : none;
    auto chosen = CoverTargetFromOneOwner(m_wallet, available, preset, target, m_coin_control, m_params);
    // A failure with its own text, such as one on weight, is passed on; a bare one means that the
    // coins do not suffice.
    if (HasDetailedError(chosen)) return util::OutcomeErrorText(chosen);
    if (!chosen) return TranslatedLiteralToBilingual(Tr("Insufficient funds"));
    // Before it is made: a wallet may have coins for gigabytes of inputs.
    if (chosen->Weight() > *m_params.max_tx_weight) {
        return TranslatedLiteralToBilingual(Tr("Transaction too large"));
    }
    m_selection = std::move(*chosen);
    // Bump fees are known only after the choice, and AddChange must already see them in the
    // demand.
    m_draft.demand.PayForAncestors(m_selection->TotalBumpFees());
    return {};
}

// At random, but selected ones first and in their order.
std::vector<CoinRef> PaymentDrafter::OrderedCoins() const
{
    std::vector<CoinRef> coins = m_selection->ShuffledInputs();
    if (!m_coin_control.HasPresetOrder()) return coins;
    const auto position = [&](const CoinRef& coin) -> uint64_t {
        const SelectedInput* input = m_coin_control.FindInput(coin->outpoint);
        // Inputs without a position get the largest one and so go behind all others.
        return input && input->position ? *input->position : std::numeric_limits<uint64_t>::max();
    };
    // Has to be stable: coins with equal positions keep the random order of the shuffle.
    std::stable_sort(coins.begin(), coins.end(),
                     [&](const CoinRef& a, const CoinRef& b) { return position(a) < position(b); });
    return coins;
}

util::Outcome<void> PaymentDrafter::AddInputs()
{
    const bool replaceable = m_coin_control.m_rbf.value_or(m_wallet.m_settings.signal_replaceability);
    const uint32_t default_sequence = replaceable ? SEQUENCE_REPLACEABLE : SEQUENCE_NOT_REPLACEABLE;
    CMutableTransaction& tx = m_draft.tx;
    // Anti-fee-sniping sets the lock time itself and insists on the two default sequences, so a
    // lock time or a sequence from the caller rules it out.
    bool fixed_by_caller = m_coin_control.m_lock_time.has_value();
    std::vector<CScript> spent_scripts;
    for (const CoinRef& coin : OrderedCoins()) {
        // Filled in step with tx.vin; the two must not get out of order.
        m_draft.spent_outputs.push_back(coin->txout);
        spent_scripts.push_back(coin->txout.scriptPubKey);
        CTxIn& input = tx.vin.emplace_back(coin->outpoint, CScript{}, default_sequence);
        const SelectedInput* preset = m_coin_control.FindInput(coin->outpoint);
        if (!preset) continue;
        fixed_by_caller |= preset->sequence.has_value();
        input.nSequence = preset->sequence.value_or(default_sequence);
        // Scripts from the caller are kept in the unsigned draft. Sizing replaces them in a copy,
        // and Sign clears them.
        input.scriptSig = preset->sig_script.value_or(CScript{});
        input.scriptWitness = preset->witness.value_or(CScriptWitness{});
    }
    m_draft.vault = FindCommonVault(m_wallet, spent_scripts);

    if (m_coin_control.m_tx_version) tx.version = *m_coin_control.m_tx_version;
    if (m_coin_control.m_lock_time) tx.nLockTime = *m_coin_control.m_lock_time;
    // Without a last block there is no height to lock to.
    if (!fixed_by_caller && m_wallet.HasLastBlock()) {
        ApplyAntiFeeSnipingLockTime(tx, m_random, m_wallet.chain(), m_wallet.GetLastBlockHash(),
                                    m_wallet.GetLastBlockHeight());
    }
    return {};
}

util::Outcome<void> PaymentDrafter::AddOutputs()
{
    // Recipient i becomes output i; SubtractFee relies on it and allows only for the change put in
    // between.
    for (const SpendRecipient& recipient : m_recipients) m_draft.tx.vout.push_back(OutputFor(recipient));
    // Measured once without change. Trial outputs are then added by arithmetic in SizesWith.
    auto sized = SizeAsSigned(m_draft.tx, m_draft.spent_outputs, m_wallet, &m_coin_control);
    if (!sized)
        return TranslatedLiteralToBilingual(Tr("Missing solving data for estimating transaction size"));
    m_sized = std::move(*sized);
    return {};
}

ChargedSizes PaymentDrafter::SizesWith(const std::vector<CTxOut>& change) const
{
    const size_t count = m_recipients.size();
    // The output count may need a longer prefix: from 252 to 253 outputs it grows from 1 byte to
    // 3, so 2 are added. Outputs have no witness, so the same bytes go on all three sizes.
    size_t size = CompactSizeLength(count + change.size()) - CompactSizeLength(count);
    for (const CTxOut& output : change) size += GetSerializedSize(output);
    const auto added = static_cast<int64_t>(size);
    const ChargedSizes& sizes = m_sized.sizes;
    return {sizes.plain + added, sizes.adjusted + added, sizes.minimum + added};
}

// Whatever the recipients and the fee leave over.
util::Outcome<void> PaymentDrafter::AddChange()
{
    // What a given set of change outputs could hold in all. FeePaid does not count them, as they
    // are not in the transaction yet. If recipients pay, no fee is held back here.
    const auto left_over = [&](const std::vector<CTxOut>& change) {
        return FeePaid() - (m_params.subtract_fee_outputs ? 0 : m_draft.demand.For(SizesWith(change)));
    };
    if (left_over({}) < 0) {
        // Made positive; DraftPayment adds it to the reserve of the next attempt.
        m_shortage = -left_over({});
        return TranslatedLiteralToBilingual(Tr("Insufficient funds"));
    }
    std::vector<CTxOut> change;
    // Tried with one output first: coins of 100,000, a payment of 60,000 and a fee of 2,000 with
    // change leave 38,000.
    if (const CAmount amount = left_over({{0, m_change_script}}); amount >= m_params.min_viable_change) {
        auto made = MakeChangeOutputs(m_wallet, m_coin_control, *m_selection, m_change_script, amount,
                                      m_params.min_viable_change);
        if (!made) return util::OutcomeErrorText(made);
        change = std::move(*made);
    }
    if (!change.empty()) {
        // There may be two outputs, or one that is not worth making.
        CTxOut& largest =
            *std::max_element(change.begin(), change.end(),
                              [](const CTxOut& a, const CTxOut& b) { return a.nValue < b.nValue; });
        // Settles the difference between planned and real outputs. If 38,000 was split into 20,000
        // and 18,000 and the second output costs 340 more, 37,660 are left and the largest becomes
        // 19,660.
        largest.nValue += left_over(change) - SumOf(change);
        // Then all change is dropped and its value goes to the fee, or to the recipients if they
        // pay it.
        if (IsDustOutput(largest, m_wallet.chain().relayDustFeeRate())) change.clear();
    }
    // Needed on both ways out, since the later steps reckon with these sizes.
    m_sizes = SizesWith(change);
    if (change.empty()) {
        m_change_position.reset();
        return {};
    }
    std::vector<CTxOut>& outputs = m_draft.tx.vout;
    if (!m_change_position) {
        // With two recipients it draws 0, 1 or 2; the one added lets change come last.
        m_change_position = static_cast<uint32_t>(m_random.UniformBelow(outputs.size() + 1));
    }
    if (*m_change_position > outputs.size()) {
        return TranslatedLiteralToBilingual(Tr("Transaction change output index out of range"));
    }
    m_change_count = static_cast<uint32_t>(change.size());
    // Inserted as one block, so a single position and a count describe where it is.
    outputs.insert(outputs.begin() + *m_change_position, change.begin(), change.end());
    return {};
}

// In equal parts. What the coins bring beyond the fee goes back to those who pay it.
util::Outcome<void> PaymentDrafter::SubtractFee()
{
    if (!m_params.subtract_fee_outputs) return {};
    const CFeeRatePerKvB dust_rate = m_wallet.chain().relayDustFeeRate();
    // Negative if the coins already bring more than is demanded; the outputs then grow.
    const CAmount to_reduce = m_draft.demand.For(m_sizes) - FeePaid();
    CAmount remainder = to_reduce % m_fee_payers;
    for (size_t i = 0; i < m_recipients.size(); ++i) {
        if (!m_recipients[i].subtract_fee_from_amount) continue;
        // With change at position 1 and two change outputs, recipient 0 stays output 0 and
        // recipient 1 is output 3.
        const bool behind_change = m_change_position && i >= *m_change_position;
        CTxOut& output = m_draft.tx.vout[i + (behind_change ? m_change_count : 0)];
        // The first payer also takes the remainder: 1,000 among three makes 334, 333 and 333.
        // Quotient and remainder have the same sign, so it works for giving back too.
        output.nValue -= to_reduce / m_fee_payers + std::exchange(remainder, 0);
        // ReadRecipients tested the full amount; what is left after the fee has to pass again.
        if (!IsDustOutput(output, dust_rate)) continue;
        return output.nValue < 0
                   ? TranslatedLiteralToBilingual(Tr("The transaction amount is too small to pay the fee"))
                   : TranslatedLiteralToBilingual(
                         Tr("The transaction amount is too small to send after the fee has been deducted"));
    }
    return {};
}

util::Outcome<void> PaymentDrafter::CheckResult()
{
    const auto forms = CheckP2QROutputForms(m_draft.tx.vout);
    if (!forms) return forms;
    const auto rate_suffices = m_draft.demand.CheckNamedRate(m_sizes);
    if (!rate_suffices) return rate_suffices;
    // ChooseCoins compared only the weight of the inputs with the limit; outputs and change are
    // included now.
    if (WITNESS_SCALE_FACTOR * m_sizes.plain > *m_params.max_tx_weight) {
        return TranslatedLiteralToBilingual(Tr("Transaction too large"));
    }
    // Taken from the transaction itself, after the last change to its outputs.
    m_draft.fee = FeePaid();
    m_draft.change_pos = m_change_position;
    return CheckRelatives();
}

// Nodes would refuse a payment that makes its unconfirmed parents' family too large.
util::Outcome<void> PaymentDrafter::CheckRelatives() const
{
    // A replacement has the family of the old payment, which would count beside it.
    if (!m_wallet.m_settings.reject_long_chains || m_request.replaced) return {};
    // The placeholders give the inputs their signed size, and the outputs are those of the draft
    // with change, so the pool judges a payment of realistic size.
    CMutableTransaction tx{*m_sized.tx};
    tx.vout = m_draft.tx.vout;
    return m_wallet.chain().checkPoolChainLimits(MakeTransactionRef(std::move(tx)));
}

double PercentageInTime(const FeeBucketRange& range)
{
    const double total = range.totalConfirmed + range.inMempool + range.leftMempool;
    // An empty bucket gives 0 instead of a division by zero.
    return total > 0 ? 100 * range.withinTarget / total : 0;
}

std::string BucketText(const FeeBucketRange& range)
{
    return formatString("(%g - %g) %.2f%% %.1f/(%.1f %d mem %.1f out)", range.startRange, range.endRange,
                        PercentageInTime(range), range.withinTarget, range.totalConfirmed,
                        static_cast<int64_t>(range.inMempool), range.leftMempool);
}

void PaymentDrafter::LogResult() const
{
    // The selection must come with its waste computed, or GetWaste fails its check.
    m_wallet.WalletLogPrintf("Coin Selection: Algorithm:%s, Waste Metric Score:%d\n",
                             SelectionMethodName(m_selection->Method()), m_selection->GetWaste());
    const FeeEstimateReport& report = m_draft.fee_calc;
    m_wallet.WalletLogPrintf("Fee Calculation: Fee:%d Bytes:%u Tgt:%d (requested %d) Reason:\"%s\" Decay "
                             "%.5f: Estimation: %s Fail: %s\n",
                             m_draft.fee, m_sizes.adjusted, report.returnedTarget, report.desiredTarget,
                             common::FeeReasonText(report.reason), report.detail.decay,
                             BucketText(report.detail.pass), BucketText(report.detail.fail));
}

// ---- From a draft to a payment ----

// The fee rate does not tell all that a payment must pay: what it replaces may ask for more.
util::Outcome<Draft> DraftPayment(PaymentRequest& request, const CoinControlSettings& coin_control)
{
    CAmount reserve = 0;
    for (int i = 1;; ++i) {
        // Each attempt starts from scratch; only the request and the reserve carry over.
        PaymentDrafter drafter{request, coin_control, reserve};
        auto draft = drafter.Run();
        // No shortage means success or an error that more coins would not cure.
        if (drafter.Shortage() == 0 || i == MAX_SELECTIONS) return draft;
        // Adds up: shortages of 300 and then 50 make the third attempt ask for 350 more.
        reserve += drafter.Shortage();
    }
}

util::Outcome<Draft> DraftWithinMaxFee(PaymentRequest& request, const CoinControlSettings& coin_control)
{
    const CAmount max_fee = request.wallet.m_settings.max_tx_fee;
    auto draft = DraftPayment(request, coin_control);
    // Errors are returned at once; only a fee that is too high is worth another try.
    if (!draft || draft->fee <= max_fee) return draft;
    // Stays set in the request, so a later draft with whole addresses saves fees too.
    request.saves_fee = true;
    draft = DraftPayment(request, coin_control);
    if (draft && draft->fee <= max_fee) return draft;
    return common::TransactionErrorText(TxSubmitError::MAX_FEE_EXCEEDED);
}

// All coins of an address go together when that costs hardly more: it tells others less. None when the first
// draft is as good.
std::optional<Draft> DraftWithWholeAddresses(PaymentRequest& request, const Draft& first,
                                             CoinControlSettings coin_control)
{
    CWallet& wallet = request.wallet;
    const CAmount most_extra = wallet.m_settings.max_grouping_fee;
    // A negative max_grouping_fee turns the comparison off, and a draft that is grouped already
    // has nothing to be compared with.
    if (first.fee == 0 || most_extra < 0 || coin_control.m_whole_address_groups) return std::nullopt;
    coin_control.m_whole_address_groups = true;
    // Both drafts are to use one change address, so that a second is not taken for a draft that
    // may be thrown away.
    if (first.change_pos) {
        DestinationFromScript(first.tx.vout[*first.change_pos].scriptPubKey, coin_control.m_change_dest);
    }
    auto grouped = DraftPayment(request, coin_control);
    // The change address is that of the first draft: it must not lead into a vault or out of it.
    if (!grouped || grouped->vault != first.vault) return std::nullopt;
    // With a first fee of 1,000, 500 allowed on top and a maximum of 10,000, the grouped draft may
    // cost up to 1,500.
    const bool is_cheap = grouped->fee <= std::min(first.fee + most_extra, wallet.m_settings.max_tx_fee);
    wallet.WalletLogPrintf("Fee non-grouped = %d, grouped = %d, using %s\n", first.fee, grouped->fee,
                           is_cheap ? "grouped" : "non-grouped");
    if (!is_cheap) return std::nullopt;
    return std::move(*grouped);
}

util::Outcome<void> Sign(const CWallet& wallet, Draft& draft)
{
    // Scripts preset by the caller are dropped first, so signing starts from empty inputs.
    for (CTxIn& input : draft.tx.vin) {
        input.scriptSig = {};
        input.scriptWitness = {};
    }
    if (!wallet.SignWithWalletCoins(draft.tx))
        return TranslatedLiteralToBilingual(Tr("Signing transaction failed"));
    // The fee was set from placeholder sizes; measured again with the real signatures, it must
    // still reach what the demand asks.
    const ChargedSizes sizes = MeasureSignedTransaction(CTransaction{draft.tx}, draft.spent_outputs);
    const CAmount needed = draft.demand.For(sizes);
    if (draft.fee >= needed) return {};
    return formatBilingual(
        Tr("Quorvane final signed transaction fee is too low for P2QR-adjusted relay policy after fee "
           "adjustment: fee %s, required %s, adjusted vsize %d. Refusing to create an unbroadcast "
           "transaction."),
        FormatCoinAmount(draft.fee), FormatCoinAmount(needed), sizes.adjusted);
}

util::Outcome<BuiltTransaction> Build(PaymentRequest request, CoinControlSettings coin_control)
{
    const std::vector<SpendRecipient>& recipients = request.recipients;
    // Also a precondition of ChooseFeeRates, which divides by the number of recipients.
    if (recipients.empty()) {
        return TranslatedLiteralToBilingual(Tr("Transaction must have at least one recipient"));
    }
    if (std::any_of(recipients.begin(), recipients.end(),
                    [](const SpendRecipient& recipient) { return recipient.amount < 0; })) {
        return TranslatedLiteralToBilingual(Tr("Transaction amounts must not be negative"));
    }
    // Held until the end, so the wallet does not change between the choice of coins and signing.
    UniqueLock lock{request.wallet.m_wallet_mutex};
    // What stays behind on an address that is spent from would be lost to later payments.
    coin_control.m_whole_address_groups |= SkipsUsedAddresses(request.wallet, coin_control);
    auto draft = DraftWithinMaxFee(request, coin_control);
    if (!draft) return util::OutcomeErrorText(draft);
    if (auto grouped = DraftWithWholeAddresses(request, *draft, coin_control)) draft = std::move(*grouped);
    // Run on the draft finally chosen, since grouping may have changed the inputs.
    if (const auto are_left = CheckCoinsAreLeft(request.wallet, draft->tx.vin); !are_left) {
        return util::OutcomeErrorText(are_left);
    }
    // Comes last, so no draft is signed that is then given up.
    if (request.sign) {
        const auto is_signed = Sign(request.wallet, *draft);
        if (!is_signed) return util::OutcomeErrorText(is_signed);
    }
    return BuiltTransaction{MakeTransactionRef(std::move(draft->tx)), draft->fee, draft->fee_calc,
                            draft->change_pos};
}

} // namespace

util::Outcome<void> CheckTimeLockIsNotEarly(const CWallet& wallet, const CTxOut& output)
{
    // The payment can be confirmed in the next block at the earliest, so that height counts. With
    // activation at 1,000 a tip of 999 passes and 998 does not. Without a tip it is 0.
    const int next_height = wallet.HasLastBlock() ? wallet.GetLastBlockHeight() + 1 : 0;
    const int first_height = GetChainParams().consensus.nZEIP3ActivationHeight;
    // The template is looked at only before activation; other scripts pass at any height.
    if (next_height >= first_height ||
        MatchScriptTemplate(output.scriptPubKey) != ScriptTemplateType::QUORVANE_P2QR_TIMELOCK) {
        return {};
    }
    if (first_height == Consensus::ConsensusParams::NEVER) {
        return TranslatedLiteralToBilingual(Tr("This network takes no payments to time-locked addresses."));
    }
    return formatBilingual(Tr("Time-locked addresses can be paid from block %d on."), first_height);
}

int64_t RecipientOutputSize(const SpendRecipient& recipient)
{
    // Built by the same helper as the payment's outputs, so size and payment agree.
    return static_cast<int64_t>(GetSerializedSize(OutputFor(recipient)));
}

bool IsDustRecipient(const SpendRecipient& recipient, CFeeRatePerKvB dust_rate)
{
    return IsDustOutput(OutputFor(recipient), dust_rate);
}

util::Outcome<BuiltTransaction> BuildTransaction(CWallet& wallet,
                                                 const std::vector<SpendRecipient>& recipients,
                                                 std::optional<uint32_t> change_pos,
                                                 const CoinControlSettings& coin_control, bool sign)
{
    return Build({wallet, recipients, change_pos, sign}, coin_control);
}

util::Outcome<BuiltTransaction> BuildReplacement(CWallet& wallet,
                                                 const std::vector<SpendRecipient>& recipients,
                                                 const CoinControlSettings& coin_control,
                                                 const ReplacedPayment& replaced)
{
    // The replaced payment changes the rules on the way: it raises what the fee must cover, lets
    // preset coins of several owners pass and skips the check of relatives.
    return Build({wallet, recipients, std::nullopt, /*sign=*/false, replaced}, coin_control);
}

util::Outcome<BuiltTransaction> FundExistingTransaction(CWallet& wallet, const CMutableTransaction& tx,
                                                        const std::vector<SpendRecipient>& recipients,
                                                        std::optional<uint32_t> change_pos, bool lock_inputs,
                                                        CoinControlSettings coin_control)
{
    // Outputs must come in as recipients; any left in the transaction would be lost.
    FATAL_CHECK(tx.vout.empty());
    // Set even when 0, which counts as the caller's choice and keeps the drafter from picking a
    // lock time.
    coin_control.m_lock_time = tx.nLockTime;
    coin_control.m_tx_version = tx.version;

    // Held from looking up the coins to locking them. Build locks the same mutex again inside, so
    // it has to be recursive.
    UniqueLock lock{wallet.m_wallet_mutex};
    std::map<COutPoint, UnspentCoin> coins;
    // Creates an empty entry for each input, which the lookup then fills.
    for (const CTxIn& input : tx.vin) coins[input.prevout];
    wallet.chain().lookUpCoins(coins);
    for (const CTxIn& input : tx.vin) {
        SelectedInput& selected = coin_control.SelectInput(input.prevout);
        if (wallet.IsMineOutPoint(input.prevout) == ISMINE_NO) {
            const UnspentCoin& coin = coins.at(input.prevout);
            if (coin.IsSpent())
                return TranslatedLiteralToBilingual(Tr("Unable to find UTXO for external input"));
            // The wallet has no record of a foreign coin, so its output is supplied here for
            // sizing and amounts.
            selected.txout = coin.out;
        } else if (coins.at(input.prevout).IsSpent() &&
                   wallet.TxDepthInMainChain(*wallet.GetWalletTx(input.prevout.hash)) > 0) {
            // Reported for own coins only if their transaction is confirmed; with an unconfirmed
            // one, a missing coin is let through here.
            return formatBilingual(Tr("Input not available. UTXO (%s:%d) was already spent."),
                                   input.prevout.hash.GetHex(), input.prevout.n);
        }
        // Inputs are to come out as they went in; AddInputs copies these three back.
        selected.sequence = input.nSequence;
        selected.sig_script = input.scriptSig;
        selected.witness = input.scriptWitness;
    }

    auto built = BuildTransaction(wallet, recipients, change_pos, coin_control, /*sign=*/false);
    if (built && lock_inputs) {
        // Covers the inputs given by the caller as well as those added by selection.
        for (const CTxIn& input : built->tx->vin) wallet.LockOutput(input.prevout);
    }
    return built;
}

// ---- Lock time ----

namespace {

// A tip that is old or still being synced would give a lock time that lies far back and sets the
// payment apart.
bool IsTipCurrent(interfaces::Chain& chain, const uint256& block_hash)
{
    if (chain.inInitialBlockDownload()) return false;
    int64_t block_time = 0;
    NONFATAL_CHECK(chain.findBlock(block_hash, FoundBlock().time(block_time)));
    return block_time >= GetMockableTimeSeconds() - MAX_TIP_AGE;
}

} // namespace

// Locks the payment to the current height, so it fits into the next block but not into a
// replacement of the tip. Inputs must already be in place with their sequences.
void ApplyAntiFeeSnipingLockTime(CMutableTransaction& tx, FastRandomGenerator& random,
                                 interfaces::Chain& chain, const uint256& block_hash, int block_height)
{
    FATAL_CHECK(!tx.vin.empty());
    // Stays 0, meaning no lock, if the tip is out of date.
    tx.nLockTime = 0;
    if (!IsTipCurrent(chain, block_hash)) return;

    tx.nLockTime = static_cast<uint32_t>(block_height);
    // Sometimes earlier, so that payments that were delayed do not stand out.
    if (random.UniformBelow(10) == 0) {
        // The smaller of the two is taken off, so the unsigned value cannot wrap: at height 30 a
        // draw of 80 gives 0.
        tx.nLockTime -= std::min(tx.nLockTime, static_cast<uint32_t>(random.UniformBelow(100)));
    }
    // Larger values would be read as a time instead of a height.
    FATAL_CHECK(tx.nLockTime < LOCKTIME_THRESHOLD);
    for (const CTxIn& input : tx.vin) {
        // If all inputs had the final sequence 0xFFFFFFFF, the lock time would be ignored; other
        // values might carry a meaning set by the caller.
        FATAL_CHECK(input.nSequence == SEQUENCE_REPLACEABLE || input.nSequence == SEQUENCE_NOT_REPLACEABLE);
    }
}

} // namespace wallet
