/*
 * Replaces an unconfirmed payment of the wallet by one that spends the same coins at a higher fee.
 * The work is split into creating, signing and committing, and each step takes the wallet lock for
 * itself, so the commit repeats the preconditions checked at creation. Creation leads a Replacer
 * through a fixed order: the old inputs yield the old fee, the outputs are parted into recipients
 * and change, the fee rate is settled, and then the builder makes the transaction. A failure
 * travels as a result code together with a text appended to the caller's error list.
 */
#include "wallet/spend/fee_bumping.h"

#include "policy/transaction_size.h"
#include "primitives/block.h"
#include "psbt/psbt.h"
#include "psbt/psbt_signing.h"
#include "script/input_verification.h"
#include "serialize/serialize.h"
#include "util/format.h"
#include "wallet/balances.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/fee_demand.h"
#include "wallet/spend/fee_levels.h"
#include "wallet/spend/p2qr_spend_rules.h"
#include "wallet/spend/signed_size.h"
#include "wallet/spend/transaction_building.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <map>
#include <utility>

namespace wallet::feebumper {

using tinyformat::formatString;

namespace {

// The least that the wallet adds to the old fee rate.
constexpr CFeeRatePerKvB WALLET_INCREMENTAL_RELAY_RATE{5'000};
// Bytes of DER framing (6), r (33), a low s (32) and the hash type (1). A signature may come out
// shorter when r or s has leading zeros.
constexpr int64_t MAX_ECDSA_SIGNATURE_SIZE{72};

// Hands the code straight back, so that a caller can record the text and leave in one statement.
// Earlier entries of the list stay.
BumpResult Fail(std::vector<bilingual_str>& errors, BumpResult result, const std::string& text)
{
    errors.push_back(UntranslatedString(text));
    return result;
}

// Expects an outcome that has failed, since it takes its error text.
BumpResult FailRefused(std::vector<bilingual_str>& errors, const util::Outcome<void>& answer)
{
    return Fail(errors, BumpResult::WalletError,
                "The replacement was refused: " + util::OutcomeErrorText(answer).untranslated);
}

constexpr const char* UNREADABLE = "The transaction could not be read from the wallet's file";

std::string Text(CAmount amount) { return FormatCoinAmount(amount); }

// ---- Whether a payment can be replaced ----

OwnershipFilter OwnInputsFilter(const CWallet& wallet)
{
    // Both conditions count: without a legacy key manager, a wallet whose private keys are
    // disabled still goes by the spendable filter.
    const bool watches =
        wallet.LegacyKeyManager() && wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    return watches ? ISMINE_WATCHED : ISMINE_SPENDABLE;
}

bool NeedsOtherSigners(const CWallet& wallet, const TxOutline& tx)
{
    // With a 2-of-3 vault of which this wallet holds one signer, 1 < 2 holds and the payment is
    // turned down. An input whose previous transaction the wallet does not know, or whose index
    // lies beyond its outputs, counts as no vault.
    return std::ranges::any_of(tx.vin, [&](const CTxIn& input) {
        const CWalletTx* previous = wallet.GetWalletTx(input.prevout.hash);
        if (!previous || input.prevout.n >= previous->tx->vout.size()) return false;
        const auto info = wallet.GetP2QRSpendInfo(previous->tx->vout[input.prevout.n].scriptPubKey);
        return info && info->multisig && info->own_signers < info->required;
    });
}

// Stops at the first rule that is broken, so one call adds at most one error. It reads the
// wallet's state and expects the caller to hold the wallet lock.
BumpResult CheckBumpPreconditions(const CWallet& wallet, const CWalletTx& wtx, bool require_mine,
                                  std::vector<bilingual_str>& errors)
{
    // Only depth zero passes, which is a payment neither mined nor in conflict with a mined one.
    if (wallet.TxDepthInMainChain(wtx) != 0) {
        return Fail(errors, BumpResult::WalletError,
                    "Transaction has been mined, or is conflicted with a mined transaction");
    }
    if (wallet.HasSpentOutput(wtx)) {
        return Fail(errors, BumpResult::InvalidParameter, "Transaction has descendants in the wallet");
    }
    // The wallet knows only its own spends. Somebody else may have spent an output of this
    // payment, and such a child would fall with it.
    if (wallet.chain().hasDescendantsInPool(wtx.GetHash())) {
        return Fail(errors, BumpResult::InvalidParameter, "Transaction has descendants in the mempool");
    }
    const TransactionRef tx = wallet.ReadWholeTransaction(wtx);
    if (!tx) return Fail(errors, BumpResult::WalletError, UNREADABLE);
    // Under BIP 125 a payment signals this when at least one input has a sequence number below
    // 0xfffffffe.
    if (!TxSignalsOptInReplace(*tx)) {
        return Fail(errors, BumpResult::WalletError, "Transaction is not BIP 125 replaceable");
    }
    // A payment that has been bumped is a closed link in the chain: a further bump has to name its
    // replacement.
    if (const auto replacement = wtx.mapValue.find("replaced_by_txid"); replacement != wtx.mapValue.end()) {
        return Fail(errors, BumpResult::WalletError,
                    formatString("Cannot bump transaction %s which was already bumped by transaction %s",
                                 wtx.GetHash().GetHex(), replacement->second));
    }
    if (wtx.IsAbandoned()) {
        return Fail(errors, BumpResult::WalletError, "Cannot bump a transaction that was abandoned");
    }
    // The replacement would also replace that one.
    if (!wtx.mempool_conflicts.empty()) {
        return Fail(errors, BumpResult::WalletError,
                    "Transaction conflicts with another one in the mempool: " +
                        wtx.mempool_conflicts.begin()->GetHex());
    }
    if (NeedsOtherSigners(wallet, *wtx.tx)) {
        return Fail(errors, BumpResult::WalletError,
                    "Transaction spends coins of a vault that needs other signers");
    }
    // Callers that allow foreign inputs pass false. Their weight is then taken from the signatures
    // they already carry, see MaxInputWeight.
    if (require_mine && !AllInputsOwned(wallet, *wtx.tx, OwnInputsFilter(wallet))) {
        return Fail(errors, BumpResult::WalletError,
                    "Transaction contains inputs that don't belong to this wallet");
    }
    return BumpResult::Ok;
}

// A replacement may wait for its owner's yes while another program pays with a coin that it has added: it
// would cancel that payment, too.
bool HasLostCoins(const CWallet& wallet, const TxOutline& original, const CTransaction& replacement)
{
    return std::ranges::any_of(replacement.vin, [&](const CTxIn& input) {
        // The original itself spends its inputs, so asking whether those are spent would report
        // every replacement as lost. Only coins that the replacement adds can show that another
        // payment got there first.
        const bool is_old =
            std::ranges::find(original.vin, input.prevout, &CTxIn::prevout) != original.vin.end();
        return !is_old && wallet.IsOutputSpent(input.prevout);
    });
}

// ---- What foreign inputs weigh ----

// Adds up how much the signatures that it sees could still grow.
class SignatureWeightChecker final : public DeferringSignatureChecker
{
public:
    SignatureWeightChecker(const BaseSignatureChecker& checker, int64_t& growth)
        : DeferringSignatureChecker{checker}, m_growth{growth}
    {
    }

    bool CheckEcdsaSignature(const std::vector<unsigned char>& signature,
                             const std::vector<unsigned char>& public_key, const CScript& script_code,
                             SigVersion version) const override
    {
        // A multisig script may try one signature against several keys. Only the try that succeeds
        // counts, or the same signature would be added more than once.
        if (!m_checker.CheckEcdsaSignature(signature, public_key, script_code, version)) return false;
        // A byte in the scriptSig weighs four units and a byte in the witness one. A signature of
        // 71 bytes thus adds 4 in a legacy input and 1 in a segwit input.
        const int64_t scale = version == SigVersion::BASE ? WITNESS_SCALE_FACTOR : 1;
        m_growth += scale * (MAX_ECDSA_SIGNATURE_SIZE - static_cast<int64_t>(signature.size()));
        return true;
    }

private:
    // A reference, because the check is const and the checker is a temporary: the sum has to
    // outlive it in MaxInputWeight.
    int64_t& m_growth;
};

// Weighs an input as it stands and adds what its ECDSA signatures could grow if signed anew. A
// P2WPKH input with a 71-byte signature has 41 bytes outside the witness and 107 in it: 41 * 4 +
// 107 = 271, and 1 for growth makes 272. The script is run only so that the checker gets to see
// the signatures. The txdata must have been set up with the spent outputs.
int64_t MaxInputWeight(const CTransaction& tx, uint32_t index, const CTxOut& spent_output,
                       const PrecomputedTxData& txdata)
{
    const CTxIn& input = tx.vin[index];
    const auto weight = static_cast<int64_t>(GetSerializedSize(input) * WITNESS_SCALE_FACTOR +
                                             GetSerializedSize(input.scriptWitness.stack));
    const TransactionSignatureChecker checker{&tx, index, spent_output.nValue, txdata,
                                              MissingDataBehavior::FAIL};
    int64_t growth = 0;
    VerifyInputScript(input.scriptSig, spent_output.scriptPubKey, &input.scriptWitness,
                      STANDARD_SCRIPT_VERIFY_FLAGS, SignatureWeightChecker{checker, growth});
    return weight + growth;
}

// ---- The replacement ----

class Replacer
{
public:
    Replacer(CWallet& wallet, const CTransaction& original, const CoinControlSettings& coin_control,
             std::vector<bilingual_str>& errors)
        : m_wallet{wallet}, m_original{original}, m_settings{coin_control}, m_errors{errors}
    {
    }

    // Has to run before the other steps, as they rely on the input value and the spent outputs
    // gathered here.
    BumpResult SelectOldInputs();
    // Inputs of 100000 and outputs of 98000 give 2000. Before SelectOldInputs the input value is
    // zero and the result means nothing.
    CAmount OldFee() const { return m_input_value - m_original.GetValueOut(); }
    BumpResult ChooseRecipients(const std::vector<CTxOut>& new_outputs, std::optional<uint32_t> change_index);
    BumpResult ChooseFeeRate();
    // What the old payment pays for itself, beside what its unconfirmed ancestors lack at the same rate.
    CFeeRatePerKvB OldFeeRate(uint32_t charged_size) const;
    BumpResult Build(CAmount& new_fee, CMutableTransaction& replacement);

private:
    // As it will be charged with other outputs.
    std::optional<ChargedSizes> MeasureWith(const std::vector<CTxOut>& outputs) const;
    BumpResult CheckNewFeeRate(CFeeRatePerKvB rate, const ChargedSizes& sizes);

    CWallet& m_wallet;
    const CTransaction& m_original;
    // A copy, since the steps preselect inputs and change the rate and the change address. The
    // caller's settings stay as they were.
    CoinControlSettings m_settings;
    std::vector<bilingual_str>& m_errors;

    // In the order of the original's inputs, because the signature data and the weights look them
    // up by input index.
    std::vector<CTxOut> m_spent_outputs;
    CAmount m_input_value{0};
    // The outputs wanted, change included. They serve to measure the size when the caller names a
    // rate.
    std::vector<CTxOut> m_outputs;
    // What the builder has to pay. Change is left out, unless there is nothing but change.
    std::vector<SpendRecipient> m_recipients;
};

BumpResult Replacer::SelectOldInputs()
{
    std::map<COutPoint, UnspentCoin> coins;
    // Naming the outpoint creates an empty entry, so that a single lookup can fill in the coins of
    // all inputs.
    for (const CTxIn& input : m_original.vin) coins[input.prevout];
    m_wallet.chain().lookUpCoins(coins);
    for (const CTxIn& input : m_original.vin) {
        const UnspentCoin& coin = coins.at(input.prevout);
        // A coin may be missing because it was spent, or because the unconfirmed payment that
        // creates it has dropped out of the mempool. The two get different errors, as only the
        // second can be cured by abandoning the parent.
        if (coin.IsSpent()) {
            const std::string txid = input.prevout.hash.GetHex();
            const CWalletTx* parent = m_wallet.GetWalletTx(input.prevout.hash);
            const bool is_waiting = parent && m_wallet.TxDepthInMainChain(*parent) == 0;
            if (is_waiting && !m_wallet.chain().isTxInMempool(input.prevout.hash)) {
                return Fail(
                    m_errors, BumpResult::MiscError,
                    formatString("%s:%u comes from a payment that has left the mempool. Abandon that one "
                                 "and pay again.",
                                 txid, input.prevout.n));
            }
            return Fail(m_errors, BumpResult::MiscError,
                        formatString("%s:%u is already spent", txid, input.prevout.n));
        }
        // Preselecting the old inputs makes the new payment conflict with the old one, so that
        // both can never be mined.
        SelectedInput& selected = m_settings.SelectInput(input.prevout);
        if (m_wallet.IsMineOutPoint(input.prevout) == ISMINE_NO) selected.txout = coin.out;
        m_input_value += coin.out.nValue;
        m_spent_outputs.push_back(coin.out);
    }

    PrecomputedTxData txdata;
    // Init receives a copy, because the spent outputs are still needed for the weights below and
    // for measuring later.
    txdata.Init(m_original, std::vector<CTxOut>{m_spent_outputs}, /*force=*/true);
    for (uint32_t i = 0; i < m_original.vin.size(); ++i) {
        const COutPoint& outpoint = m_original.vin[i].prevout;
        if (!m_settings.IsExternalInput(outpoint)) continue;
        // The signatures present in the old payment are the measure for inputs that the wallet
        // does not sign itself.
        m_settings.SetPresetWeight(outpoint, MaxInputWeight(m_original, i, m_spent_outputs[i], txdata));
    }
    return BumpResult::Ok;
}

// Parts the outputs into payments and change. Change is not passed on with its old amount, because
// it has to shrink by what the fee grows.
BumpResult Replacer::ChooseRecipients(const std::vector<CTxOut>& new_outputs,
                                      std::optional<uint32_t> change_index)
{
    m_outputs = new_outputs.empty() ? m_original.vout : new_outputs;
    std::vector<CTxOut> change;
    CAmount total = 0;
    for (uint32_t i = 0; i < m_outputs.size(); ++i) {
        const CTxOut& output = m_outputs[i];
        total += output.nValue;
        // An index from the caller overrules the wallet's own judgement: with index 1, output 1 is
        // change and the others are payments, whatever they look like.
        if (change_index ? i == *change_index : IsChangeOfPayment(m_wallet, m_original.vin, output)) {
            change.push_back(output);
            continue;
        }
        SpendRecipient recipient{{}, output.nValue, false};
        DestinationFromScript(output.scriptPubKey, recipient.destination);
        m_recipients.push_back(std::move(recipient));
    }
    if (change.empty() && m_recipients.empty()) {
        return Fail(m_errors, BumpResult::InvalidParameter,
                    "Unable to create transaction. Transaction must have at least one recipient");
    }
    if (change.empty()) return BumpResult::Ok;

    TxDestination old_change;
    DestinationFromScript(change.back().scriptPubKey, old_change);
    m_settings.m_change_dest = CNoDestination{};
    if (m_recipients.empty()) {
        // The old fee is no change.
        m_recipients.push_back({old_change, new_outputs.empty() ? m_input_value : total, true});
        return BumpResult::Ok;
    }
    // Change in the form of the coins need not have the form of the payment, and there may be two of them:
    // then the wallet divides it anew.
    const auto context = DetermineP2QRContext(m_wallet, m_recipients, m_settings);
    const bool fits = context && *context == ScriptP2QRDomain(change.back().scriptPubKey);
    // Where the caller has named somebody else's output, the builder refuses it.
    const bool is_own = m_wallet.IsMineOutput(change.back()) != ISMINE_NO;
    // The old address is kept for a single change output that suits the coins being spent.
    // Otherwise the destination stays empty and the choice is the builder's.
    if (change.size() == 1 && (fits || !is_own)) m_settings.m_change_dest = old_change;
    return BumpResult::Ok;
}

// Swaps the outputs in a copy of the old payment and sizes it as if signed. The result is empty
// when the wallet cannot tell how an input would be signed.
std::optional<ChargedSizes> Replacer::MeasureWith(const std::vector<CTxOut>& outputs) const
{
    CMutableTransaction tx{m_original};
    tx.vout = outputs;
    const auto sized = SizeAsSigned(std::move(tx), m_spent_outputs, m_wallet, &m_settings);
    if (!sized) return std::nullopt;
    return sized->sizes;
}

BumpResult Replacer::ChooseFeeRate()
{
    // A rate named by the caller is judged by the new outputs, for which it will pay. Without one,
    // the old outputs count, because the old fee was paid for their size.
    const auto sizes = MeasureWith(m_settings.m_fee_rate ? m_outputs : m_original.vout);
    if (!sizes) {
        return Fail(m_errors, BumpResult::WalletError,
                    "Missing solving data for estimating transaction size");
    }
    if (m_settings.m_fee_rate) return CheckNewFeeRate(*m_settings.m_fee_rate, *sizes);

    const CFeeRatePerKvB old_rate = OldFeeRate(static_cast<uint32_t>(sizes->adjusted));
    const CFeeRatePerKvB increment =
        std::max(m_wallet.chain().relayIncrementalFeeRate(), WALLET_INCREMENTAL_RELAY_RATE);
    // From an old rate of 10000 and a relay increment of 1000, the larger wallet increment
    // applies: 10000 + 1 + 5000 = 15001. The 1 makes up for the fraction lost when the old rate
    // was rounded down.
    const CFeeRatePerKvB new_rate{old_rate.FeePerKvB() + 1 + increment.FeePerKvB()};
    m_settings.m_fee_rate = std::max(new_rate, MinimumFeeRate(m_wallet, m_settings));
    return BumpResult::Ok;
}

// Searches by halving for the highest rate at which the charge for this payment and the shortfall
// of its ancestors fit into the old fee. With a fee of 1000 and a size of 200, the search starts
// at 5000; if a parent of the same size paid nothing, it comes down to about 2500. It relies on
// the cost not falling as the rate rises.
CFeeRatePerKvB Replacer::OldFeeRate(uint32_t charged_size) const
{
    const std::vector<COutPoint> coins = m_settings.SelectedOutpoints();
    const auto is_paid = [&](CAmount rate) {
        const CFeeRatePerKvB fee_rate{rate};
        // A shortfall that cannot be worked out counts as zero here, whereas CheckNewFeeRate
        // treats it as an error.
        const CAmount for_ancestors = m_wallet.chain().combinedBumpFee(coins, fee_rate).value_or(0);
        return fee_rate.FeeFor(charged_size) + std::max<CAmount>(for_ancestors, 0) <= OldFee();
    };
    CAmount lowest = 0;
    // Ancestors can only take away from the fee, so the plain quotient of fee and size is the
    // upper bound. Without needy ancestors it is already the answer.
    CAmount highest = CFeeRatePerKvB{OldFee(), charged_size}.FeePerKvB();
    if (is_paid(highest)) return CFeeRatePerKvB{highest};
    while (lowest < highest) {
        // Rounds up on purpose. With 4 and 5 left it tries 5, so each pass narrows the range;
        // rounding down would try 4 again and again.
        const CAmount middle = highest - (highest - lowest) / 2;
        if (is_paid(middle)) {
            lowest = middle;
        } else {
            highest = middle - 1;
        }
    }
    return CFeeRatePerKvB{lowest};
}

// Judges a rate that the caller has named, and refuses it where it falls short instead of raising
// it.
BumpResult Replacer::CheckNewFeeRate(CFeeRatePerKvB rate, const ChargedSizes& sizes)
{
    interfaces::Chain& chain = m_wallet.chain();
    const CFeeRatePerKvB pool_minimum =
        std::max(chain.poolMinFeeRate(), FeeDemand{m_wallet, m_settings}.RateToStay(sizes));
    if (rate < pool_minimum) {
        return Fail(m_errors, BumpResult::WalletError,
                    formatString("New fee rate (%s) is lower than the minimum fee rate (%s) to get into the "
                                 "mempool -- ",
                                 Text(rate.FeePerKvB()), Text(pool_minimum.FeePerKvB())));
    }
    const auto bump_fee = chain.combinedBumpFee(m_settings.SelectedOutpoints(), rate);
    if (!bump_fee) {
        return Fail(m_errors, BumpResult::WalletError,
                    "Failed to calculate bump fees, because unconfirmed UTXOs depend on enormous cluster of "
                    "unconfirmed transactions.");
    }

    const auto charged_size = static_cast<uint32_t>(sizes.adjusted);
    // At a rate of 20000 and a size of 200 the payment costs 4000, and a shortfall of 300 among
    // its ancestors makes 4300. With an old fee of 2000 and an increment of 200, at least 2200 is
    // asked, so it passes. The increment goes by the plain size, the fee by the adjusted one.
    const CAmount new_total = rate.FeeFor(charged_size) + *bump_fee;
    const CAmount increment = chain.relayIncrementalFeeRate().FeeFor(static_cast<uint32_t>(sizes.plain));
    if (new_total < OldFee() + increment) {
        return Fail(
            m_errors, BumpResult::InvalidParameter,
            formatString("Insufficient total fee %s, must be at least %s (oldFee %s + incrementalFee %s)",
                         Text(new_total), Text(OldFee() + increment), Text(OldFee()), Text(increment)));
    }
    const CAmount required = RequiredFeeFor(m_wallet, charged_size);
    if (new_total < required) {
        return Fail(
            m_errors, BumpResult::InvalidParameter,
            formatString("Insufficient total fee (cannot be less than required fee %s)", Text(required)));
    }
    const CAmount maximum = m_wallet.m_settings.max_tx_fee;
    if (new_total > maximum) {
        return Fail(
            m_errors, BumpResult::WalletError,
            formatString("Specified or calculated fee %s is too high (cannot be higher than -maxtxfee "
                         "%s)",
                         Text(new_total), Text(maximum)));
    }
    return BumpResult::Ok;
}

// Allows further wallet coins beside the old inputs, which may no longer cover the payments and
// the higher fee. The two results are written only on success.
BumpResult Replacer::Build(CAmount& new_fee, CMutableTransaction& replacement)
{
    // Another unconfirmed coin would bring relatives that the old payment did not have.
    m_settings.m_add_wallet_inputs = true;
    m_settings.m_min_confirmations = 1;
    const auto built =
        BuildReplacement(m_wallet, m_recipients, m_settings, {OldFee(), GetTxVirtualSize(m_original, 0, 0)});
    if (!built) {
        m_errors.push_back(UntranslatedString("Unable to create transaction. ") +
                           util::OutcomeErrorText(built));
        return BumpResult::WalletError;
    }
    new_fee = built->fee;
    replacement = CMutableTransaction{*built->tx};
    return BumpResult::Ok;
}

} // namespace

// A yes means that the preconditions hold at this moment. Creating the replacement can still fail,
// for instance over its fee, and the reason for a no is dropped.
bool TransactionCanBeBumped(const CWallet& wallet, const uint256& txid)
{
    UniqueLock lock{wallet.m_wallet_mutex};
    const CWalletTx* wtx = wallet.GetWalletTx(txid);
    std::vector<bilingual_str> errors;
    return wtx && CheckBumpPreconditions(wallet, *wtx, /*require_mine=*/true, errors) == BumpResult::Ok;
}

BumpResult CreateBumpTransaction(CWallet& wallet, const uint256& txid,
                                 const CoinControlSettings& coin_control, std::vector<bilingual_str>& errors,
                                 CAmount& old_fee, CAmount& new_fee, CMutableTransaction& replacement,
                                 bool require_mine, const std::vector<CTxOut>& outputs,
                                 std::optional<uint32_t> change_index)
{
    // The index points into the outputs of the old payment, so it has no meaning beside a new
    // list.
    if (!outputs.empty() && change_index) {
        return Fail(errors, BumpResult::InvalidParameter,
                    "The options 'outputs' and 'original_change_index' are incompatible. You can only either "
                    "specify a new set of outputs, or designate a change output to be recycled.");
    }
    UniqueLock lock{wallet.m_wallet_mutex};
    // Old errors must go, because CommitBumpTransaction declines to work with a list that is not
    // empty.
    errors.clear();
    const CWalletTx* wtx = wallet.GetWalletTx(txid);
    if (!wtx) {
        return Fail(errors, BumpResult::InvalidAddressOrKey, "Invalid or non-wallet transaction id");
    }
    if (change_index && *change_index >= wtx->tx->vout.size()) {
        return Fail(errors, BumpResult::InvalidParameter, "Change position is out of range");
    }

    // A mined payment has spent its inputs: that must not be the answer.
    BumpResult result = CheckBumpPreconditions(wallet, *wtx, require_mine, errors);
    if (result != BumpResult::Ok) return result;
    // The full transaction is needed here for its signatures, from which foreign inputs are
    // weighed. It must outlive the Replacer, which keeps a reference.
    const TransactionRef original = wallet.ReadWholeTransaction(*wtx);
    if (!original) return Fail(errors, BumpResult::WalletError, UNREADABLE);
    Replacer replacer{wallet, *original, coin_control, errors};
    result = replacer.SelectOldInputs();
    if (result != BumpResult::Ok) return result;
    // Set before the later steps, so the caller learns the old fee even when one of them fails.
    old_fee = replacer.OldFee();
    result = replacer.ChooseRecipients(outputs, change_index);
    if (result == BumpResult::Ok) result = replacer.ChooseFeeRate();
    if (result == BumpResult::Ok) result = replacer.Build(new_fee, replacement);
    return result;
}

// Returns true only when the replacement is signed in full. An external signer takes the way
// through a PSBT.
bool SignBumpTransaction(CWallet& wallet, CMutableTransaction& replacement)
{
    UniqueLock lock{wallet.m_wallet_mutex};
    if (!wallet.IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER)) return wallet.SignWithWalletCoins(replacement);

    Psbt psbt{replacement};
    bool complete = false;
    // The first pass adds the key derivations without signing, so that the signer can find its
    // keys in the second.
    wallet.FillPsbt(psbt, complete, SIGHASH_ALL, /*sign=*/false, /*bip32_derivs=*/true);
    // FillPsbt answers with an error, so a result that is set means failure.
    if (wallet.FillPsbt(psbt, complete, SIGHASH_ALL, /*sign=*/true, /*bip32_derivs=*/false)) return false;
    return FinalizeAndExtractPSBT(psbt, replacement);
}

BumpResult CommitBumpTransaction(CWallet& wallet, const uint256& txid, CMutableTransaction&& replacement,
                                 std::vector<bilingual_str>& errors, uint256& replacement_txid)
{
    UniqueLock lock{wallet.m_wallet_mutex};
    // Errors left from an earlier step mean that the replacement may be unfinished.
    if (!errors.empty()) return BumpResult::MiscError;
    const CWalletTx* original = wallet.GetWalletTx(txid);
    if (!original) return Fail(errors, BumpResult::MiscError, "Invalid or non-wallet transaction id");
    // The lock was free since creation, and the old payment may have been mined or bumped
    // meanwhile. Ownership is not asked again, as the caller may have allowed foreign inputs.
    const BumpResult result = CheckBumpPreconditions(wallet, *original, /*require_mine=*/false, errors);
    if (result != BumpResult::Ok) return result;

    // From here on the caller's replacement is used up, even if a later step fails.
    const TransactionRef tx = MakeTransactionRef(std::move(replacement));
    if (HasLostCoins(wallet, *original->tx, *tx)) {
        return Fail(errors, BumpResult::MiscError,
                    "Some coins of the replacement were spent in the meantime. Please try again.");
    }
    // Nobody hears of a replacement that comes to nothing.
    if (wallet.m_broadcast_transactions) {
        const auto tested = wallet.chain().testTransaction(tx);
        if (!tested) return FailRefused(errors, tested);
    }
    // The notes and the order form of the old payment carry over, with a link back to it.
    std::map<std::string, std::string> value_map = original->mapValue;
    value_map["replaces_txid"] = txid.GetHex();
    const auto sent = wallet.CommitTransaction(tx, std::move(value_map), original->vOrderForm);
    if (!sent) {
        // Nothing has changed: the old payment stands, and other coins are free.
        if (!wallet.RemoveTxs({tx->GetHash()})) wallet.AbandonTransaction(tx->GetHash());
        return FailRefused(errors, sent);
    }

    replacement_txid = tx->GetHash();
    // The replacement is already out, so a failure to mark the old payment does not undo it. The
    // result stays Ok with a text in the errors, which a caller should therefore read on success,
    // too.
    if (!wallet.MarkReplaced(txid, replacement_txid)) {
        errors.push_back(UntranslatedString(
            "Created new bumpfee transaction but could not mark the original transaction as replaced"));
    }
    return BumpResult::Ok;
}

} // namespace wallet::feebumper
