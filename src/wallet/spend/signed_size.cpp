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
constexpr int WRAPPED_P2QR_INPUT_SIZE = 7'303;
// What such an input counts before it is signed.
constexpr int64_t UNSIGNED_P2QR_INPUT_WEIGHT = 272;

constexpr int64_t OUTPOINT_AND_SEQUENCE_SIZE = 32 + 4 + 4;

int ToVirtualSize(int64_t weight) { return static_cast<int>(VirtualSizeFromWeight(weight, 0, 0)); }

// Signatures that nobody kept short: those of others, and those that only watch-only wallets know of.
bool CountsLongestSignatures(const CTxIn* txin, const CoinControlSettings* coin_control, bool can_grind_r)
{
    if (!can_grind_r) return true;
    return coin_control &&
           (coin_control->m_allow_watch_only || (txin && coin_control->IsExternalInput(txin->prevout)));
}

bool IsSegwitSpend(const Descriptor& descriptor)
{
    const std::optional<OutputType> type{descriptor.OutputKind()};
    return type && *type != OutputType::LEGACY;
}

bool SpendsSegwit(const CWallet& wallet, const CoinControlSettings* coin_control, const CTxOut& output)
{
    if (wallet.GetP2QRSpendInfo(output.scriptPubKey)) return false;
    const auto descriptor = InferSpendDescriptor(&wallet, coin_control, output.scriptPubKey);
    return descriptor && IsSegwitSpend(*descriptor);
}

// Of the size of a signature with its key, and of the form that sizes and fees are judged by.
CScript PlaceholderScript(const P2QRSpendInfo& info)
{
    if (!info.multisig) {
        CScript script{ScriptFromParts(std::vector<unsigned char>(MLDSA87_SIGNATURE_SIZE),
                                       std::vector<unsigned char>(MLDSA87_PUBLIC_KEY_SIZE))};
        return info.wrapped ? script.AppendPushData(info.script) : script;
    }
    const size_t script_with_length = static_cast<size_t>(info.input_size - OUTPOINT_AND_SEQUENCE_SIZE);
    size_t length = script_with_length - 1;
    while (length + CompactSizeLength(length) > script_with_length) --length;
    const std::vector<unsigned char> zeros(length);
    return CScript(zeros.begin(), zeros.end());
}

} // namespace

int MaxSignedInputVsize(const CTxOut& output, const SigningProvider* provider, bool can_grind_r,
                        const CoinControlSettings* coin_control)
{
    Blob160 script_hash;
    if (PaysToP2QRProgram(output.scriptPubKey)) return NATIVE_P2QR_INPUT_SIZE;
    if (ExtractP2SHHash(output.scriptPubKey, script_hash)) return WRAPPED_P2QR_INPUT_SIZE;
    if (!provider) return -1;
    const auto descriptor = DescriptorFromScript(output.scriptPubKey, *provider);
    const auto weight = DescriptorInputWeight(*descriptor, /*txin=*/nullptr, coin_control,
                                              /*tx_is_segwit=*/true, can_grind_r);
    return weight ? ToVirtualSize(*weight) : -1;
}

int MaxSignedInputVsize(const CTxOut& output, const CWallet& wallet, const CoinControlSettings* coin_control)
{
    const auto provider = wallet.GetSolvingProvider(output.scriptPubKey);
    return MaxSignedInputVsize(output, provider.get(), wallet.SignersGrindLowR(), coin_control);
}

InputSize SignedInputSize(const P2QRSpendInfo& info)
{
    const int weight = info.input_size * static_cast<int>(WITNESS_SCALE_FACTOR);
    // Only plain single keys have a discount.
    if (info.multisig || info.time_locked) return {info.input_size, weight};
    constexpr int DISCOUNT = (WITNESS_SCALE_FACTOR - 1) * static_cast<int>(P2QR_SINGLE_KEY_PUSHES);
    return {ToVirtualSize(weight - DISCOUNT), weight};
}

InputSize SignedInputSize(const CTxOut& output, const CWallet& wallet,
                          const CoinControlSettings* coin_control)
{
    if (const auto info = wallet.GetP2QRSpendInfo(output.scriptPubKey)) return SignedInputSize(*info);
    return PlainInputSize(MaxSignedInputVsize(output, wallet, coin_control));
}

InputSize PlainInputSize(int virtual_size)
{
    return {virtual_size, std::max(virtual_size, 0) * static_cast<int>(WITNESS_SCALE_FACTOR)};
}

std::optional<int64_t> DescriptorInputWeight(const Descriptor& descriptor, const CTxIn* txin,
                                             const CoinControlSettings* coin_control, bool tx_is_segwit,
                                             bool can_grind_r)
{
    const auto satisfaction =
        descriptor.SatisfactionWeight(CountsLongestSignatures(txin, coin_control, can_grind_r));
    const auto items = descriptor.SatisfactionItems();
    if (!satisfaction || !items) return std::nullopt;
    if (IsSegwitSpend(descriptor)) {
        return *satisfaction + (OUTPOINT_AND_SEQUENCE_SIZE + 1) * WITNESS_SCALE_FACTOR +
               static_cast<int64_t>(CompactSizeLength(static_cast<uint64_t>(*items)));
    }
    const size_t script_size = static_cast<size_t>(*satisfaction / WITNESS_SCALE_FACTOR);
    const int64_t length_size = static_cast<int64_t>(CompactSizeLength(script_size));
    // Among segwit inputs it has an empty witness.
    return *satisfaction + (OUTPOINT_AND_SEQUENCE_SIZE + length_size) * WITNESS_SCALE_FACTOR + tx_is_segwit;
}

std::unique_ptr<Descriptor>
InferSpendDescriptor(const CWallet* wallet, const CoinControlSettings* coin_control, const CScript& script)
{
    MultiSigningProvider providers;
    if (wallet) {
        for (const ScriptPubKeyMan* manager : wallet->KeyManagersForScript(script)) {
            if (auto provider = manager->SolvingProviderFor(script))
                providers.AppendProvider(std::move(provider));
        }
    }
    if (coin_control) {
        providers.AppendProvider(std::make_unique<FlatSigningProvider>(coin_control->m_solving_data));
    }
    return DescriptorFromScript(script, providers);
}

std::optional<int64_t> SignedInputWeight(const CWallet* wallet, const CoinControlSettings* coin_control,
                                         const CTxIn& txin, const CTxOut& spent_output, bool tx_is_segwit,
                                         bool can_grind_r)
{
    const SelectedInput* preset = coin_control ? coin_control->FindInput(txin.prevout) : nullptr;
    if (preset && preset->weight) return preset->weight;
    if (wallet && wallet->GetP2QRSpendInfo(spent_output.scriptPubKey)) return UNSIGNED_P2QR_INPUT_WEIGHT;
    const auto descriptor = InferSpendDescriptor(wallet, coin_control, spent_output.scriptPubKey);
    if (!descriptor) return std::nullopt;
    return DescriptorInputWeight(*descriptor, &txin, coin_control, tx_is_segwit, can_grind_r);
}

bool FillPlaceholderSignatures(CMutableTransaction& tx, const CWallet& wallet,
                               const std::vector<CTxOut>& spent_outputs)
{
    FATAL_CHECK(tx.vin.size() == spent_outputs.size());
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const auto info = wallet.GetP2QRSpendInfo(spent_outputs[i].scriptPubKey);
        if (!info) return false;
        tx.vin[i].scriptSig = PlaceholderScript(*info);
        tx.vin[i].scriptWitness = {};
    }
    return true;
}

ChargedSizes MeasureSignedTransaction(const CTransaction& tx, const std::vector<CTxOut>& spent_outputs)
{
    FATAL_CHECK(tx.vin.size() == spent_outputs.size());
    CCoinsView no_coins;
    CCoinsViewCache coins{&no_coins};
    for (size_t i = 0; i < spent_outputs.size(); ++i) {
        coins.InsertCoin(tx.vin[i].prevout, UnspentCoin{spent_outputs[i], 0, /*from_coinbase=*/false},
                         /*possible_overwrite=*/true);
    }
    const int64_t plain = GetTxVirtualSize(tx, 0, 0);
    return {plain, GetP2QRAdjustedVirtualSize(tx, coins), GetP2QRFeeSize(tx, coins, plain)};
}

TxSizeEstimate EstimateSignedTxSize(const CTransaction& tx, const CWallet& wallet,
                                    const std::vector<CTxOut>& spent_outputs,
                                    const CoinControlSettings* coin_control)
{
    int64_t plain_size = 4 + 4;
    plain_size += static_cast<int64_t>(CompactSizeLength(tx.vin.size()) + CompactSizeLength(tx.vout.size()));
    for (const CTxOut& output : tx.vout) plain_size += static_cast<int64_t>(GetSerializedSize(output));
    int64_t weight = plain_size * WITNESS_SCALE_FACTOR;

    const bool is_segwit = std::any_of(spent_outputs.begin(), spent_outputs.end(), [&](const CTxOut& output) {
        return SpendsSegwit(wallet, coin_control, output);
    });
    if (is_segwit) weight += 2;

    const bool can_grind_r = wallet.SignersGrindLowR();
    for (size_t i = 0; i < spent_outputs.size(); ++i) {
        const auto input_weight =
            SignedInputWeight(&wallet, coin_control, tx.vin[i], spent_outputs[i], is_segwit, can_grind_r);
        if (!input_weight) return {};
        FATAL_CHECK(*input_weight > -1);
        weight += *input_weight;
    }
    return {ToVirtualSize(weight), weight};
}

std::optional<std::vector<CTxOut>> FindSpentOutputs(const std::vector<CTxIn>& inputs, const CWallet& wallet,
                                                    const CoinControlSettings* coin_control)
{
    std::vector<CTxOut> outputs;
    outputs.reserve(inputs.size());
    for (const CTxIn& input : inputs) {
        if (const CWalletTx* wtx = wallet.GetWalletTx(input.prevout.hash)) {
            FATAL_CHECK(input.prevout.n < wtx->tx->vout.size());
            outputs.push_back(wtx->tx->vout[input.prevout.n]);
            continue;
        }
        const SelectedInput* preset = coin_control ? coin_control->FindInput(input.prevout) : nullptr;
        if (!preset || !preset->txout) return std::nullopt;
        outputs.push_back(*preset->txout);
    }
    return outputs;
}

TxSizeEstimate EstimateSignedTxSize(const CTransaction& tx, const CWallet& wallet,
                                    const CoinControlSettings* coin_control)
{
    const auto spent_outputs = FindSpentOutputs(tx.vin, wallet, coin_control);
    if (!spent_outputs) return {};
    return EstimateSignedTxSize(tx, wallet, *spent_outputs, coin_control);
}

} // namespace wallet
