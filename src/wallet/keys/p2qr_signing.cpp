#include "consensus/p2qr_sighash.h"
#include "psbt/psbt.h"
#include "script/p2qr_scripts.h"
#include "script/signing/p2qr_input_check.h"
#include "wallet/keys/p2qr_input_scripts.h"
#include "wallet/keys/p2qr_key_manager.h"

namespace wallet {

namespace {

// Signs the inputs of one transaction. Making a key pair costs as much as two signatures, so each is made
// once.
class InputSigner
{
public:
    explicit InputSigner(const QuorvaneP2QRScriptPubKeyMan& manager) : m_manager{manager} {}

    util::Outcome<CScript> Sign(const uint256& program, const uint256& hash)
    {
        P2QRSignerPolicy policy;
        return m_manager.GetMultisigPolicy(program, policy) ? SignAsVault(policy, hash)
                                                            : SignWithKey(program, hash);
    }

private:
    util::Outcome<CScript> SignWithKey(const uint256& program, const uint256& hash)
    {
        const P2QRKeyPair* pair = FindPair(program);
        if (!pair) return UntranslatedString("QUORVANE_P2QR private key not found");
        std::vector<unsigned char> signature;
        if (!pair->Sign(hash, signature)) return UntranslatedString("QUORVANE_P2QR ML-DSA-87 signing failed");
        return ScriptFromParts(signature, pair->PubKey());
    }

    util::Outcome<CScript> SignAsVault(const P2QRSignerPolicy& policy, const uint256& hash)
    {
        std::vector<VaultSignature> signatures;
        for (size_t i = 0; i < policy.signer_programs.size() && signatures.size() < policy.required; ++i) {
            const P2QRKeyPair* pair = FindPair(policy.signer_programs[i]);
            if (!pair) continue;
            VaultSignature& own = signatures.emplace_back();
            own.signer_index = static_cast<uint16_t>(i);
            own.pubkey = pair->PubKey();
            if (!pair->Sign(hash, own.signature)) {
                return UntranslatedString("QUORVANE_P2QR multisig ML-DSA-87 signing failed");
            }
        }
        if (signatures.size() < policy.required) {
            return UntranslatedString(
                tinyformat::formatString("QUORVANE_P2QR multisig private keys not found: have %u, need %u",
                                         signatures.size(), policy.required));
        }
        return VaultInputScript(policy, signatures);
    }

    // Null without the private key.
    const P2QRKeyPair* FindPair(const uint256& program)
    {
        const auto [entry, is_new] = m_pairs.try_emplace(program);
        if (is_new && !m_manager.GetKeyPairForProgram(program, entry->second)) entry->second = {};
        return entry->second.IsValid() ? &entry->second : nullptr;
    }

    const QuorvaneP2QRScriptPubKeyMan& m_manager;
    std::map<uint256, P2QRKeyPair> m_pairs;
};

bool VerifyP2QRInputs(const CTransaction& tx, const std::vector<CTxOut>& spent_outputs, InputErrors& errors)
{
    const P2QRSighashMidstate midstate = BuildSighashMidstate(tx, spent_outputs);
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const auto fault = FindP2QRInputFault(tx, i, spent_outputs, midstate);
        if (!fault || fault->empty()) continue;
        errors[i] = UntranslatedString(*fault);
        return false;
    }
    return true;
}

} // namespace

bool QuorvaneP2QRScriptPubKeyMan::SignTx(CMutableTransaction& tx, const SpentCoins& coins, int hash_type,
                                         InputErrors& errors) const
{
    if (m_storage.IsKeysLocked()) return false;
    if (hash_type != SIGHASH_DEFAULT && hash_type != SIGHASH_ALL) return false;

    // The hash covers all of them.
    std::vector<CTxOut> spent_outputs;
    for (const CTxIn& input : tx.vin) {
        const auto coin = coins.find(input.prevout);
        if (coin == coins.end() || coin->second.IsSpent()) return false;
        spent_outputs.push_back(coin->second.out);
    }

    const CTransaction unsigned_tx{tx};
    const P2QRSighashMidstate midstate = BuildSighashMidstate(unsigned_tx, spent_outputs);
    InputSigner signer{*this};
    bool signed_any = false;
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const CScript& script = spent_outputs[i].scriptPubKey;
        const auto program = ProgramForScript(script);
        if (!program) continue;
        const auto script_sig = signer.Sign(
            *program, P2QRSignatureHashCore(unsigned_tx, i, spent_outputs[i], spent_outputs, midstate));
        if (!script_sig) {
            errors[i] = OutcomeErrorText(script_sig);
            return false;
        }
        tx.vin[i].scriptSig = *script_sig;
        if (script.IsP2SH()) tx.vin[i].scriptSig.AppendPushData(GetScriptForP2QR(*program));
        tx.vin[i].scriptWitness.SetNull();
        signed_any = true;
    }
    return signed_any && VerifyP2QRInputs(CTransaction{tx}, spent_outputs, errors);
}

std::optional<PsbtErrorCode>
QuorvaneP2QRScriptPubKeyMan::FillPsbt(Psbt& psbt, const PrecomputedTxData& /*txdata*/, int /*hash_type*/,
                                      bool /*sign*/, bool /*bip32_derivs*/, int* /*signed_count*/,
                                      bool /*finalize*/) const
{
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        const PsbtInput& input = psbt.inputs[i];
        const uint32_t position = psbt.tx->vin[i].prevout.n;
        const bool has_previous = input.non_witness_utxo && position < input.non_witness_utxo->vout.size();
        const CTxOut& spent = has_previous ? input.non_witness_utxo->vout[position] : input.witness_utxo;
        if (!spent.IsNull() && IsMine(spent.scriptPubKey) != ISMINE_NO)
            return PsbtErrorCode::P2QR_UNSUPPORTED;
    }
    return {};
}

} // namespace wallet
