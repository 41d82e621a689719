#include "consensus/p2qr_multisig.h"
#include "consensus/p2qr_sighash.h"
#include "psbt/psbt_signing.h"
#include "script/input_verification.h"
#include "script/p2qr_scripts.h"
#include "script/signing/p2qr_input_check.h"
#include "script/signing/signature_creator.h"
#include "script/templates.h"
#include "wallet/keys/p2qr_input_scripts.h"
#include "wallet/wallet.h"

#include <algorithm>

namespace wallet {

namespace {

// What a signed input takes: outpoint, sequence, and the input script with its length.
int32_t SignedP2QRInputSize(const P2QRSpendInfo& info)
{
    static constexpr int32_t OUTPOINT_AND_SEQUENCE = 40;
    static constexpr int32_t SIGNATURE_AND_KEY = 7'225;
    static constexpr int32_t REDEEM_SCRIPT = 35;
    // With the index of its signer.
    static constexpr int32_t APPROVAL = 7'228;
    static constexpr int32_t SIGNER_PROGRAM = 33;
    static constexpr int32_t VAULT_COUNTS = 6;

    int32_t script_size = info.wrapped ? REDEEM_SCRIPT : 0;
    if (info.multisig) {
        const auto signers = static_cast<int32_t>(info.signer_programs.size());
        script_size += SIGNER_PROGRAM * signers + APPROVAL * info.required + VAULT_COUNTS;
    } else {
        script_size += SIGNATURE_AND_KEY;
    }
    return script_size + static_cast<int32_t>(CompactSizeLength(script_size)) + OUTPOINT_AND_SEQUENCE;
}

// The outputs that a transaction spends, in the order of its inputs. Without them all nothing can be signed.
bool CollectSpentOutputs(const CMutableTransaction& tx, const SpentCoins& coins,
                         std::vector<CTxOut>& spent_outputs, InputErrors& errors)
{
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const auto coin = coins.find(tx.vin[i].prevout);
        if (coin == coins.end() || coin->second.IsSpent()) {
            errors[i] = TranslatedLiteralToBilingual(Tr("Input not found or already spent"));
            return false;
        }
        spent_outputs.push_back(coin->second.out);
    }
    return true;
}

// Judges the inputs of a signed transaction by the rules that a node applies.
class SignedInputChecker
{
public:
    SignedInputChecker(const CMutableTransaction& tx, const std::vector<CTxOut>& spent_outputs)
        : m_mutable_tx{tx}, m_tx{tx}, m_spent_outputs{spent_outputs}, m_p2qr_midstate{BuildSighashMidstate(
                                                                          m_tx, spent_outputs)}
    {
        m_precomputed.Init(m_tx, std::vector<CTxOut>{spent_outputs}, /*force=*/true);
    }

    // Empty for a sound input.
    std::string FindFault(size_t i) const
    {
        if (const auto fault = FindP2QRInputFault(m_tx, i, m_spent_outputs, m_p2qr_midstate)) return *fault;
        const CTxIn& input = m_tx.vin[i];
        const CTxOut& spent = m_spent_outputs[i];
        const bool verifies = VerifyInputScript(
            input.scriptSig, spent.scriptPubKey, &input.scriptWitness, STANDARD_SCRIPT_VERIFY_FLAGS,
            MakeInputChecker(m_mutable_tx, i, spent.nValue, &m_precomputed));
        return verifies ? "" : "Input was not signed by its routed wallet signer";
    }

private:
    const CMutableTransaction& m_mutable_tx;
    const CTransaction m_tx;
    const std::vector<CTxOut>& m_spent_outputs;
    const P2QRSighashMidstate m_p2qr_midstate;
    PrecomputedTxData m_precomputed;
};

} // namespace

// ---- Transactions ----

bool CWallet::SignP2QRInputs(CMutableTransaction& tx, const SpentCoins& coins, int hash_type,
                             InputErrors& errors) const
{
    errors.clear();
    std::vector<CTxOut> spent_outputs;
    if (!CollectSpentOutputs(tx, coins, spent_outputs, errors)) return false;

    std::vector<KeyManagers> signers_of_input;
    KeyManagers signers;
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const CScript& script = spent_outputs[i].scriptPubKey;
        const KeyManagers& own = signers_of_input.emplace_back(KeyManagersForScript(script));
        if (own.empty()) {
            errors[i] = UntranslatedString(!m_p2qr_key_manager && PaysToP2QRProgram(script)
                                               ? "QUORVANE_P2QR signer not available"
                                               : "No wallet signer available for input");
            return false;
        }
        for (ScriptPubKeyMan* manager : own) {
            if (std::find(signers.begin(), signers.end(), manager) == signers.end())
                signers.push_back(manager);
        }
    }
    // The others rewrite inputs that they do not know.
    std::stable_partition(signers.begin(), signers.end(),
                          [&](ScriptPubKeyMan* manager) { return manager != m_p2qr_key_manager.get(); });

    // A manager's word counts for its own inputs alone.
    InputErrors signing_errors;
    for (const ScriptPubKeyMan* manager : signers) {
        InputErrors reported;
        manager->SignTx(tx, coins, hash_type, reported);
        for (auto& [i, error] : reported) {
            const KeyManagers& own = signers_of_input.at(i);
            if (std::find(own.begin(), own.end(), manager) != own.end()) signing_errors.try_emplace(i, error);
        }
    }

    const SignedInputChecker checker{tx, spent_outputs};
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const std::string fault = checker.FindFault(i);
        if (fault.empty()) continue;
        const auto reported = signing_errors.find(i);
        errors[i] = reported == signing_errors.end() ? UntranslatedString(fault) : reported->second;
    }
    return errors.empty();
}

bool CWallet::SignWithWalletCoins(CMutableTransaction& tx) const
{
    SpentCoins coins;
    for (const CTxIn& input : tx.vin) {
        const CWalletTx* previous = GetWalletTx(input.prevout.hash);
        if (!previous || input.prevout.n >= previous->tx->vout.size()) return false;
        const auto* confirmed = std::get_if<TxConfirmed>(&previous->m_state);
        const int height = confirmed ? confirmed->confirmed_block_height : 0;
        coins[input.prevout] = {previous->tx->vout[input.prevout.n], static_cast<uint32_t>(height),
                                previous->IsCoinBase()};
    }
    InputErrors errors;
    return SignP2QRInputs(tx, coins, SIGHASH_DEFAULT, errors);
}

std::optional<PsbtErrorCode> CWallet::FillPsbt(Psbt& psbt, bool& complete, int hash_type, bool sign,
                                               bool bip32_derivs, size_t* signed_count, bool finalize) const
{
    if (signed_count) *signed_count = 0;
    UniqueLock lock{m_wallet_mutex};
    size_t added = 0;
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        PsbtInput& input = psbt.inputs[i];
        if (input.HasFinalScripts() || input.non_witness_utxo) continue;
        const CWalletTx* previous = GetWalletTx(psbt.tx->vin[i].prevout.hash);
        if (!previous) continue;
        added += previous->tx->TotalSerializedSize();
        if (added > MAX_ADDED_PREVIOUS_SIZE) break;
        input.non_witness_utxo = previous->tx;
    }

    const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);
    for (const ScriptPubKeyMan* manager : AllKeyManagers()) {
        int signed_here = 0;
        const auto error =
            manager->FillPsbt(psbt, txdata, hash_type, sign, bip32_derivs, &signed_here, finalize);
        if (error) return error;
        if (signed_count) *signed_count += signed_here;
    }

    PsbtDropNonWitnessUtxos(psbt, hash_type);
    const std::vector<bool> is_sound = PsbtFindSoundInputs(psbt, txdata);
    complete = std::find(is_sound.begin(), is_sound.end(), false) == is_sound.end();
    return {};
}

bool CWallet::SignersGrindLowR() const { return !IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER); }

// ---- Messages and devices ----

MessageSigningResult CWallet::SignMessageText(const std::string& message, const PKHash& key_hash,
                                              std::string& signature) const
{
    const CScript script = ScriptForDestination(key_hash);
    UniqueLock lock{m_wallet_mutex};
    for (const auto& [id, manager] : m_spk_managers) {
        InputSigningData data;
        if (manager->CanProvideFor(script, data))
            return manager->SignMessageText(message, key_hash, signature);
    }
    return MessageSigningResult::PrivateKeyNotAvailable;
}

util::Outcome<void> CWallet::ShowAddressOnSigner(const TxDestination& destination) const
{
    UniqueLock lock{m_wallet_mutex};
    for (const ScriptPubKeyMan* manager : KeyManagersForScript(ScriptForDestination(destination))) {
        if (dynamic_cast<const ExternalSignerScriptPubKeyMan*>(manager)) {
            return UntranslatedString(
                "Compiled without external signing support (required for external signing)");
        }
    }
    return TranslatedLiteralToBilingual(Tr("There is no ScriptPubKeyManager for this address"));
}

// ---- P2QR keys and vaults ----

std::optional<P2QRSpendInfo> CWallet::GetP2QRSpendInfo(const CScript& script) const
{
    if (!m_p2qr_key_manager) return {};
    const auto program = m_p2qr_key_manager->ProgramForScript(script);
    if (!program) return {};

    P2QRSpendInfo info;
    info.program = *program;
    info.script = GetScriptForP2QR(*program);
    info.wrapped = script.IsP2SH();
    info.time_locked = !info.wrapped && script != info.script;
    P2QRSignerPolicy policy;
    if (m_p2qr_key_manager->GetMultisigPolicy(*program, policy)) {
        info.multisig = true;
        info.required = policy.required;
        info.signer_programs = std::move(policy.signer_programs);
        info.own_signers = static_cast<uint16_t>(
            std::count_if(info.signer_programs.begin(), info.signer_programs.end(),
                          [&](const uint256& signer) { return m_p2qr_key_manager->HasKeyRecord(signer); }));
    } else if (!m_p2qr_key_manager->HasKeyRecord(*program)) {
        return {};
    }
    info.input_size = SignedP2QRInputSize(info);
    return info;
}

bool CWallet::GetP2QRProgramForScript(const CScript& script, uint256& program) const
{
    if (!m_p2qr_key_manager || MatchScriptTemplate(script) == ScriptTemplateType::QUORVANE_P2QR_TIMELOCK) {
        return false;
    }
    const auto found = m_p2qr_key_manager->ProgramForScript(script);
    if (!found || !m_p2qr_key_manager->HasKeyRecord(*found)) return false;
    program = *found;
    return true;
}

bool CWallet::GetP2QRPubKey(const uint256& program, std::vector<unsigned char>& pubkey) const
{
    return m_p2qr_key_manager && m_p2qr_key_manager->GetPubKeyForProgram(program, pubkey);
}

bool CWallet::GetP2QRSeed(const uint256& program, SecureBytes& seed) const
{
    return m_p2qr_key_manager && m_p2qr_key_manager->GetSeed(program, seed);
}

bool CWallet::ImportP2QRSeed(WalletBatch& batch, std::span<const unsigned char> seed,
                             const std::string& label, uint256& program)
{
    UniqueLock lock{m_wallet_mutex};
    if (!GetOrCreateP2QRKeyManager().ImportSeed(batch, seed, program)) return false;
    // What the wallet paid to the address before is its own now.
    batch.WhenStored([this] { ResetCachedAmounts(); });
    const QuorvaneP2QRDestination destination{program};
    const AddressBookEntry* known = LookupAddressBookEntry(destination);
    const bool keeps_label = label.empty() && known && known->label;
    return StoreAddressBookEntryInBatch(batch, destination, keeps_label ? std::string{*known->label} : label,
                                        AddressPurpose::RECEIVE);
}

util::Outcome<uint256> CWallet::AddP2QRMultisig(unsigned int required, std::vector<uint256> signer_programs,
                                                const std::string& label)
{
    std::sort(signer_programs.begin(), signer_programs.end());
    std::string reason;
    if (!ValidateP2QRMultisigPolicy(required, signer_programs, &reason)) {
        return UntranslatedString("Invalid QUORVANE_P2QR multisig policy: " + reason);
    }
    const P2QRSignerPolicy policy{static_cast<uint16_t>(required), std::move(signer_programs)};
    const uint256 program = ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs);

    UniqueLock lock{m_wallet_mutex};
    if (!m_p2qr_key_manager) return UntranslatedString("QUORVANE_P2QR ScriptPubKeyMan not available");
    // Another vault's address looks like a signer's, but has no key.
    const auto can_sign = std::ranges::count_if(policy.signer_programs, [this](const uint256& signer) {
        return !m_p2qr_key_manager->HasMultisigPolicy(signer);
    });
    if (can_sign < policy.required) {
        return UntranslatedString("Invalid QUORVANE_P2QR multisig policy: vaults cannot sign for a vault");
    }
    const bool stored = RunWithinTxn(Database(), "adding a P2QR vault", [&](WalletBatch& batch) {
        return m_p2qr_key_manager->AddMultisigPolicy(batch, program, policy) &&
               (label.empty() || StoreAddressBookEntryInBatch(batch, QuorvaneP2QRDestination{program}, label,
                                                              AddressPurpose::RECEIVE));
    });
    if (!stored) return UntranslatedString("Failed to store QUORVANE_P2QR multisig policy");
    ResetCachedAmounts();
    return program;
}

bool CWallet::LoadQuorvaneP2QRKey(const uint256& program, const P2QRKeyRecord& record)
{
    const bool loaded = GetOrCreateP2QRKeyManager().LoadKey(program, record);
    if (!loaded) m_has_damaged_p2qr_keys = true;
    return loaded;
}

bool CWallet::LoadCryptedQuorvaneP2QRKey(const uint256& program, const P2QRCryptedKeyRecord& record)
{
    const bool loaded = GetOrCreateP2QRKeyManager().LoadCryptedKey(program, record);
    if (!loaded) m_has_damaged_p2qr_keys = true;
    return loaded;
}

bool CWallet::LoadQuorvaneP2QRMultisig(const uint256& program, const P2QRSignerPolicy& policy)
{
    return GetOrCreateP2QRKeyManager().LoadMultisigPolicy(program, policy);
}

} // namespace wallet
