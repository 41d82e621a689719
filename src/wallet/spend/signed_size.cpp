/*
 * Tells how large an input will be once it is signed, before a signature exists. For P2QR coins of
 * the wallet the size is on record; for others the weight comes from a preset or from a descriptor
 * inferred from what wallet and settings can solve. The answer becomes a dummy script of matching
 * length, so that a whole unsigned transaction can be measured by the same function as a signed
 * one. Fees reckoned before and after signing are thereby comparable.
 */
#include "wallet/spend/signed_size.h"

#include "chain/coins.h"
#include "consensus/p2qr_weight.h"
#include "crypto/mldsa87.h"
#include "policy/transaction_size.h"
#include "primitives/block.h"
#include "script/descriptor/descriptor.h"
#include "script/p2qr_scripts.h"
#include "script/signing/provider.h"
#include "serialize/serialize.h"
#include "util/checks.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/selection_types.h"
#include "wallet/wallet.h"

#include <algorithm>

namespace wallet {

namespace {

// Signed inputs with one key, in bytes.
constexpr int NATIVE_P2QR_INPUT_SIZE = 7'268;
// The 35 bytes on top of the native size are the push of the redeem script. The native size is 40
// for outpoint and sequence, 3 for the script length, and 4,627 + 3 and 2,592 + 3 for the pushed
// ML-DSA-87 signature and key.
constexpr int WRAPPED_P2QR_INPUT_SIZE = 7'303;

constexpr int64_t OUTPOINT_AND_SEQUENCE_SIZE = 32 + 4 + 4;
// A transaction with a witness has a marker and a flag.
constexpr int64_t WITNESS_MARK_WEIGHT = 2;

int ToVirtualSize(int64_t weight) { return static_cast<int>(VirtualSizeFromWeight(weight, 0, 0)); }

// Signatures that nobody kept short: those of others, and those that only watch-only wallets know of.
bool CountsLongestSignatures(bool is_external, const CoinControlSettings* coin_control, bool can_grind_r)
{
    // One reason is enough: short signatures are assumed just for own coins of a wallet that
    // grinds, with watch-only coins not allowed.
    return !can_grind_r || is_external || (coin_control && coin_control->m_allow_watch_only);
}

bool IsSegwitSpend(const Descriptor& descriptor)
{
    const std::optional<OutputType> type{descriptor.OutputKind()};
    return type && *type != OutputType::LEGACY;
}

std::optional<int64_t> DescriptorInputWeight(const Descriptor& descriptor, bool longest_signatures)
{
    const auto satisfaction = descriptor.SatisfactionWeight(longest_signatures);
    const auto items = descriptor.SatisfactionItems();
    // Both numbers are needed; a script that cannot be satisfied has no size.
    if (!satisfaction || !items) return std::nullopt;
    if (IsSegwitSpend(descriptor)) {
        // The fixed 40 bytes and a one-byte script length count four times, 41 * 4 = 164. A
        // satisfaction of 108 in 2 items thus gives 108 + 164 + 1 = 273.
        return *satisfaction + (OUTPOINT_AND_SEQUENCE_SIZE + 1) * WITNESS_SCALE_FACTOR +
               static_cast<int64_t>(CompactSizeLength(static_cast<uint64_t>(*items)));
    }
    // Without segwit the satisfaction is all script, at weight 4 per byte: 428 stands for 107
    // bytes, whose length takes one byte, and the input weighs 428 + 164 + 1 = 593.
    const size_t script_size = static_cast<size_t>(*satisfaction / WITNESS_SCALE_FACTOR);
    const int64_t length_size = static_cast<int64_t>(CompactSizeLength(script_size));
    // Among segwit inputs it has an empty witness.
    return *satisfaction + (OUTPOINT_AND_SEQUENCE_SIZE + length_size) * WITNESS_SCALE_FACTOR + 1;
}

// From what wallet and settings know of the script.
std::unique_ptr<Descriptor> InferSpendDescriptor(const CScript& script, const CWallet& wallet,
                                                 const CoinControlSettings* coin_control)
{
    MultiSigningProvider providers;
    for (const ScriptPubKeyMan* manager : wallet.KeyManagersForScript(script)) {
        if (auto provider = manager->SolvingProviderFor(script))
            providers.AppendProvider(std::move(provider));
    }
    if (coin_control) {
        // Lets scripts be sized that the wallet itself cannot solve, such as those of external
        // inputs.
        providers.AppendProvider(std::make_unique<FlatSigningProvider>(coin_control->m_solving_data));
    }
    return DescriptorFromScript(script, providers);
}

SignedInput DescribeSignedInput(const P2QRSpendInfo& info)
{
    // Multisig and time-locked inputs do not have the form of one signature and one key, so they
    // get neither its placeholder nor its discount.
    return {info.input_size, /*single_key=*/!info.multisig && !info.time_locked, info.wrapped};
}

// Of the size of the signed input, and of the form that sizes and fees are judged by.
CScript PlaceholderScript(const SignedInput& input)
{
    if (input.single_key) {
        CScript script{ScriptFromParts(std::vector<unsigned char>(MLDSA87_SIGNATURE_SIZE),
                                       std::vector<unsigned char>(MLDSA87_PUBLIC_KEY_SIZE))};
        return input.wrapped ? script.AppendPushData(GetScriptForP2QR({})) : script;
    }
    // Needs a size above 40, or the subtraction would wrap around.
    const size_t script_with_length = static_cast<size_t>(input.size - OUTPOINT_AND_SEQUENCE_SIZE);
    // The length prefix grows with the script, so the length is searched downwards. For 260 bytes
    // in all, 259 and 258 fail with their 3-byte prefix, and 257 + 3 fits.
    size_t length = script_with_length - 1;
    while (length + CompactSizeLength(length) > script_with_length) --length;
    const std::vector<unsigned char> zeros(length);
    return CScript(zeros.begin(), zeros.end());
}

// An output that the placeholder could spend.
CTxOut PlaceholderOutput(const SignedInput& input)
{
    // The zeros of the other placeholder are no P2QR spend, so the output they are paired with
    // must not look like P2QR either.
    if (!input.single_key) return {0, CScript{}};
    return {0, input.wrapped ? GetScriptForP2SHCarriedP2QR({}) : GetScriptForP2QR({})};
}

} // namespace

int MaxSignedInputVsize(const CTxOut& output, const SigningProvider* provider, bool can_grind_r,
                        const CoinControlSettings* coin_control)
{
    Blob160 script_hash;
    if (PaysToP2QRProgram(output.scriptPubKey)) return NATIVE_P2QR_INPUT_SIZE;
    // The output shows a hash only, so a P2SH output is sized as wrapped P2QR without asking the
    // provider.
    if (ExtractP2SHHash(output.scriptPubKey, script_hash)) return WRAPPED_P2QR_INPUT_SIZE;
    if (!provider) return -1;
    const auto descriptor = DescriptorFromScript(output.scriptPubKey, *provider);
    const auto weight = DescriptorInputWeight(
        *descriptor, CountsLongestSignatures(/*is_external=*/false, coin_control, can_grind_r));
    // With -1 for an unknown size, FeeForInput charges nothing.
    return weight ? ToVirtualSize(*weight) : -1;
}

int MaxSignedInputVsize(const CTxOut& output, const CWallet& wallet, const CoinControlSettings* coin_control)
{
    // Has to outlive the call below, which gets a bare pointer.
    const auto provider = wallet.GetSolvingProvider(output.scriptPubKey);
    return MaxSignedInputVsize(output, provider.get(), wallet.SignersGrindLowR(), coin_control);
}

std::optional<SignedInput> FindSignedInput(const COutPoint& outpoint, const CTxOut& output,
                                           const CWallet& wallet, const CoinControlSettings* coin_control)
{
    // What the wallet knows of its own P2QR coin goes before a weight set by the caller.
    if (const auto info = wallet.GetP2QRSpendInfo(output.scriptPubKey)) return DescribeSignedInput(*info);
    const SelectedInput* preset = coin_control ? coin_control->FindInput(outpoint) : nullptr;
    std::optional<int64_t> weight;
    // -1 marks a preset input whose weight was not given.
    if (preset && preset->weight != -1) weight = preset->weight;
    if (!weight) {
        const auto descriptor = InferSpendDescriptor(output.scriptPubKey, wallet, coin_control);
        if (!descriptor) return std::nullopt;
        const bool is_external = coin_control && coin_control->IsExternalInput(outpoint);
        weight = DescriptorInputWeight(
            *descriptor, CountsLongestSignatures(is_external, coin_control, wallet.SignersGrindLowR()));
        if (!weight) return std::nullopt;
    }
    // Somebody else's coin looks like one of our own.
    const bool wrapped = output.scriptPubKey.IsP2SH();
    const int single_key_size = wrapped ? WRAPPED_P2QR_INPUT_SIZE : NATIVE_P2QR_INPUT_SIZE;
    uint256 program;
    // Weight is all there is to go by: exactly 7,268 * 4 = 29,072, or 29,212 when wrapped, is
    // taken for a one-key spend. A native one must also pay to a P2QR program.
    if (*weight == WITNESS_SCALE_FACTOR * single_key_size &&
        (wrapped || ExtractP2QRProgram(output.scriptPubKey, program))) {
        return SignedInput{single_key_size, /*single_key=*/true, wrapped};
    }
    // Not marked as one-key, so it gets no discount and a placeholder of zeros.
    return SignedInput{ToVirtualSize(*weight + WITNESS_MARK_WEIGHT)};
}

InputSize SignedInputSize(const SignedInput& input)
{
    const int weight = input.size * static_cast<int>(WITNESS_SCALE_FACTOR);
    // Taking off three of four units leaves the pushes of signature and key counted once, like
    // witness data. The discount lowers the charged bytes alone; the weight returned beside them
    // stays whole.
    constexpr int DISCOUNT = (WITNESS_SCALE_FACTOR - 1) * static_cast<int>(P2QR_SINGLE_KEY_PUSHES);
    return {ToVirtualSize(weight - (input.single_key ? DISCOUNT : 0)), weight};
}

InputSize SignedInputSize(const P2QRSpendInfo& info) { return SignedInputSize(DescribeSignedInput(info)); }

InputSize PlainInputSize(int virtual_size)
{
    // An unknown size of -1 is passed on as it is but weighs 0, so that sums of weights stay
    // right.
    return {virtual_size, std::max(virtual_size, 0) * static_cast<int>(WITNESS_SCALE_FACTOR)};
}

ChargedSizes MeasureSignedTransaction(const CTransaction& tx, const std::vector<CTxOut>& spent_outputs)
{
    // Outputs are matched to inputs by index, so both lists must have the same order and length.
    FATAL_CHECK(tx.vin.size() == spent_outputs.size());
    CCoinsView no_coins;
    // A throwaway view over an empty one: the P2QR rules look up what each input spends, and the
    // real coins need not be at hand.
    CCoinsViewCache coins{&no_coins};
    for (size_t i = 0; i < spent_outputs.size(); ++i) {
        coins.InsertCoin(tx.vin[i].prevout, UnspentCoin{spent_outputs[i], 0, /*from_coinbase=*/false},
                         /*possible_overwrite=*/true);
    }
    const int64_t plain = GetTxVirtualSize(tx, 0, 0);
    return {plain, GetP2QRAdjustedVirtualSize(tx, coins), GetP2QRFeeSize(tx, coins, plain)};
}

// Works on a copy, so the caller's scripts survive. One input that cannot be sized makes the whole
// result empty.
std::optional<SizedTransaction> SizeAsSigned(CMutableTransaction tx, const std::vector<CTxOut>& spent_outputs,
                                             const CWallet& wallet, const CoinControlSettings* coin_control)
{
    FATAL_CHECK(tx.vin.size() == spent_outputs.size());
    std::vector<CTxOut> placeholder_outputs;
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const auto input = FindSignedInput(tx.vin[i].prevout, spent_outputs[i], wallet, coin_control);
        if (!input) return std::nullopt;
        tx.vin[i].scriptSig = PlaceholderScript(*input);
        tx.vin[i].scriptWitness = {};
        // Measured against made-up outputs, since a placeholder need not fit the script of the
        // real coin.
        placeholder_outputs.push_back(PlaceholderOutput(*input));
    }
    const TransactionRef sized = MakeTransactionRef(std::move(tx));
    return SizedTransaction{sized, MeasureSignedTransaction(*sized, placeholder_outputs)};
}

} // namespace wallet
