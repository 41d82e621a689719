#include "wallet/keys/psbt_filling.h"

#include "psbt/psbt.h"
#include "psbt/psbt_signing.h"

namespace wallet {

namespace {

// None when the input tells nothing of its output; the error code when what it tells cannot be.
std::optional<PsbtErrorCode> FindSpentScript(const PsbtInput& input, const COutPoint& prevout,
                                             const CScript*& script)
{
    script = nullptr;
    if (input.non_witness_utxo) {
        if (prevout.n >= input.non_witness_utxo->vout.size()) return PsbtErrorCode::MISSING_INPUTS;
        script = &input.non_witness_utxo->vout[prevout.n].scriptPubKey;
    } else if (!input.witness_utxo.IsNull()) {
        script = &input.witness_utxo.scriptPubKey;
    }
    return std::nullopt;
}

} // namespace

std::optional<PsbtErrorCode> FillPsbtFrom(const PsbtProviderFinder& find, Psbt& psbt,
                                          const PrecomputedTxData& txdata, const PsbtFilling& filling,
                                          int* signed_count)
{
    for (size_t index = 0; index < psbt.tx->vin.size(); ++index) {
        PsbtInput& input = psbt.inputs.at(index);
        if (input.HasFinalScripts()) continue;
        const auto hash_type = filling.sign ? PsbtHashTypeFor(input, filling.hash_type) : filling.hash_type;
        if (!hash_type) return PsbtErrorCode::SIGHASH_MISMATCH;
        const CScript* script;
        if (const auto error = FindSpentScript(input, psbt.tx->vin[index].prevout, script)) return error;
        if (!script) continue;

        const std::unique_ptr<SigningProvider> provider = find(*script, &input);
        const HidingSigningProvider visible{provider ? provider.get() : &NULL_SIGNING_PROVIDER, !filling.sign,
                                            !filling.bip32_derivs};
        PsbtSignInput(visible, psbt, index, &txdata, *hash_type, nullptr, filling.finalize);
        if (signed_count && (!filling.sign || input.HasFinalScripts())) ++*signed_count;
    }

    for (size_t index = 0; index < psbt.tx->vout.size(); ++index) {
        const std::unique_ptr<SigningProvider> provider = find(psbt.tx->vout[index].scriptPubKey, nullptr);
        if (!provider) continue;
        UpdatePSBTOutput(HidingSigningProvider{provider.get(), /*hide_secret=*/true, !filling.bip32_derivs},
                         psbt, index);
    }
    return std::nullopt;
}

} // namespace wallet
