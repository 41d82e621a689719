#include "consensus/p2qr_sighash.h"
#include "psbt/psbt.h"
#include "script/p2qr_scripts.h"
#include "wallet/keys/p2qr_key_manager.h"
#include "wallet/keys/p2qr_verification.h"

namespace wallet {

namespace {

// With the low byte first; zero is one byte, too.
std::vector<unsigned char> EncodeMinimalUInt16(uint16_t number)
{
    const auto low = static_cast<unsigned char>(number & 0xff);
    const auto high = static_cast<unsigned char>(number >> 8);
    if (high == 0) return {low};
    return {low, high};
}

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
        CScript signatures;
        CScript indexes;
        CScript pubkeys;
        unsigned int count = 0;
        for (size_t index = 0; index < policy.signer_programs.size() && count < policy.required; ++index) {
            const P2QRKeyPair* pair = FindPair(policy.signer_programs[index]);
            if (!pair) continue;
            std::vector<unsigned char> signature;
            if (!pair->Sign(hash, signature)) {
                return UntranslatedString("QUORVANE_P2QR multisig ML-DSA-87 signing failed");
            }
            signatures.AppendPushData(signature);
            indexes.AppendPushData(EncodeMinimalUInt16(index));
            pubkeys.AppendPushData(pair->PubKey());
            ++count;
        }
        if (count < policy.required) {
            return UntranslatedString(tinyformat::formatString(
                "QUORVANE_P2QR multisig private keys not found: have %u, need %u", count, policy.required));
        }

        CScript script = ScriptFromParts(std::move(signatures), indexes, pubkeys);
        for (const uint256& signer : policy.signer_programs) script.AppendPushData(signer);
        script.AppendPushData(EncodeMinimalUInt16(policy.required));
        script.AppendPushData(EncodeMinimalUInt16(policy.signer_programs.size()));
        return script;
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
