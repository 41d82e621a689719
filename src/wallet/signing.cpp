/*
 * Signs transactions, messages and partially signed transactions with the managers that hold the
 * keys, and then judges the result. For a transaction, the spent outputs are collected first, each
 * input is matched to its managers, the managers sign, and a checker verifies every input on its
 * own. Success rests on that verification and not on what the managers report; their reports just
 * give better error texts. The vector of spent outputs runs parallel to the inputs throughout, so
 * its order must not change.
 */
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

// The outputs that a transaction spends, in the order of its inputs. Without them all nothing can be signed.
bool CollectSpentOutputs(const CMutableTransaction& tx, const SpentCoins& coins,
                         std::vector<CTxOut>& spent_outputs, InputErrors& errors)
{
    // Stops at the first coin that is missing or spent and notes the error under that input. On
    // success entry i belongs to input i.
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

// Post-quantum signatures cover the amounts of all coins. Coins that came without one count as all money.
bool RequireAmounts(const KeyManagerRegistry& keys, const std::vector<CTxOut>& spent_outputs,
                    InputErrors& errors)
{
    const auto is_p2qr = [&](const CTxOut& spent) {
        return keys.GetP2QRSpendInfo(spent.scriptPubKey).has_value();
    };
    // Without a post-quantum input the missing amounts are not judged here.
    if (std::ranges::none_of(spent_outputs, is_p2qr)) return true;
    for (size_t i = 0; i < spent_outputs.size(); ++i) {
        // One post-quantum input is enough to need the amount of every coin: if input 0 is of that
        // kind and input 1 came without an amount, the error is noted for input 1.
        if (spent_outputs[i].nValue != MAX_MONEY_AMOUNT) continue;
        errors[i] = TranslatedLiteralToBilingual(Tr("Missing amount"));
        return false;
    }
    return true;
}

// Judges the inputs of a signed transaction by the rules that a node applies.
class SignedInputChecker
{
public:
    // Copies the transaction as it is now, so it has to be built after the last signature. The
    // mutable transaction and the spent outputs are held by reference and must outlive the checker
    // unchanged.
    SignedInputChecker(const CMutableTransaction& tx, const std::vector<CTxOut>& spent_outputs)
        : m_mutable_tx{tx}, m_tx{tx}, m_spent_outputs{spent_outputs}, m_p2qr_midstate{BuildSighashMidstate(
                                                                          m_tx, spent_outputs)}
    {
        // Init gets a vector of its own, since FindFault still reads the outputs of the caller.
        m_precomputed.Init(m_tx, std::vector<CTxOut>{spent_outputs}, /*force=*/true);
    }

    // Empty for a sound input.
    std::string FindFault(size_t i) const
    {
        // The post-quantum check speaks first, because its text names the fault more closely than
        // the failure of the script below.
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
    // Must stay declared before the midstate: members are initialised in the order of their
    // declaration, and the midstate is computed from this copy.
    const CTransaction m_tx;
    const std::vector<CTxOut>& m_spent_outputs;
    const P2QRSighashMidstate m_p2qr_midstate;
    PrecomputedTxData m_precomputed;
};

} // namespace

// ---- Transactions ----

bool KeyManagerRegistry::SignP2QRInputs(CMutableTransaction& tx, const SpentCoins& coins, int hash_type,
                                        InputErrors& errors) const
{
    // The return value is read off this map at the end, so leftovers of an earlier call would turn
    // success into failure.
    errors.clear();
    std::vector<CTxOut> spent_outputs;
    if (!CollectSpentOutputs(tx, coins, spent_outputs, errors)) return false;
    if (!RequireAmounts(*this, spent_outputs, errors)) return false;

    std::vector<KeyManagers> signers_of_input;
    KeyManagers signers;
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const CScript& script = spent_outputs[i].scriptPubKey;
        // The reference points into the growing vector and is good just until the next input is
        // added.
        const KeyManagers& own = signers_of_input.emplace_back(KeyManagersForScript(script));
        // Every input must have a manager before the first signature is made. A refusal here
        // leaves the transaction untouched.
        if (own.empty()) {
            errors[i] = UntranslatedString(!m_p2qr_key_manager && PaysToP2QRProgram(script)
                                               ? "QUORVANE_P2QR signer not available"
                                               : "No wallet signer available for input");
            return false;
        }
        for (ScriptPubKeyMan* manager : own) {
            // A manager that owns three inputs is listed once, as one call of SignTx gets the
            // whole transaction.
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
        // The outcome is not read, since a manager may well fail on inputs that belong to others.
        // The checker below decides.
        manager->SignTx(tx, coins, hash_type, reported);
        for (auto& [i, error] : reported) {
            const KeyManagers& own = signers_of_input.at(i);
            // Keeps the first error for an input: if two of its managers report one, the earlier
            // in signing order wins.
            if (std::find(own.begin(), own.end(), manager) != own.end()) signing_errors.try_emplace(i, error);
        }
    }

    const SignedInputChecker checker{tx, spent_outputs};
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const std::string fault = checker.FindFault(i);
        if (fault.empty()) continue;
        // A manager's own report is preferred to the checker's general text. An error reported for
        // an input that turns out sound is dropped, for instance when a second manager signed what
        // the first could not.
        const auto reported = signing_errors.find(i);
        errors[i] = reported == signing_errors.end() ? UntranslatedString(fault) : reported->second;
    }
    // On false the transaction may still carry the signatures that were made.
    return errors.empty();
}

// Low R values save a byte in a DER signature, and sizes can count on that just when the wallet
// signs by itself and not through a device.
bool KeyManagerRegistry::SignersGrindLowR() const { return !IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER); }

// ---- Messages and devices ----

MessageSigningResult KeyManagerRegistry::SignMessageText(const std::string& message, const PKHash& key_hash,
                                                         std::string& signature) const
{
    const CScript script = ScriptForDestination(key_hash);
    UniqueLock lock{m_wallet_mutex};
    // The first manager that can provide for the script gives the final answer: if it fails, no
    // other is tried.
    for (const auto& [id, manager] : m_spk_managers) {
        InputSigningData data;
        if (manager->CanProvideFor(script, data))
            return manager->SignMessageText(message, key_hash, signature);
    }
    return MessageSigningResult::PrivateKeyNotAvailable;
}

util::Outcome<void> KeyManagerRegistry::ShowAddressOnSigner(const TxDestination& destination) const
{
    UniqueLock lock{m_wallet_mutex};
    for (const ScriptPubKeyMan* manager : KeyManagersForScript(ScriptForDestination(destination))) {
        // Tells which refusal fits: one manager of the external kind among those for the address
        // is enough for the first text.
        if (dynamic_cast<const ExternalSignerScriptPubKeyMan*>(manager)) {
            return UntranslatedString(
                "Compiled without external signing support (required for external signing)");
        }
    }
    return TranslatedLiteralToBilingual(Tr("There is no ScriptPubKeyManager for this address"));
}

// ---- With the coins that the wallet knows ----

bool CWallet::SignWithWalletCoins(CMutableTransaction& tx) const
{
    SpentCoins coins;
    for (const CTxIn& input : tx.vin) {
        const CWalletTx* previous = GetWalletTx(input.prevout.hash);
        // The index comes from the transaction to be signed, so it is checked before it is used.
        // One unknown coin ends the attempt with no input signed.
        if (!previous || input.prevout.n >= previous->tx->vout.size()) return false;
        const auto* confirmed = std::get_if<TxConfirmed>(&previous->m_state);
        // A coin that is not confirmed gets the height 0.
        const int height = confirmed ? confirmed->confirmed_block_height : 0;
        coins[input.prevout] = {previous->tx->vout[input.prevout.n], static_cast<uint32_t>(height),
                                previous->IsCoinBase()};
    }
    // The texts are dropped; the caller learns just whether all inputs are sound.
    InputErrors errors;
    return SignP2QRInputs(tx, coins, SIGHASH_DEFAULT, errors);
}

std::optional<PsbtErrorCode> CWallet::FillPsbt(Psbt& psbt, bool& complete, int hash_type, bool sign,
                                               bool bip32_derivs, size_t* signed_count, bool finalize) const
{
    // Set before anything can fail, so that the caller's number is defined on an early return too.
    if (signed_count) *signed_count = 0;
    UniqueLock lock{m_wallet_mutex};
    size_t added = 0;
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        PsbtInput& input = psbt.inputs[i];
        // Finished inputs need nothing more, and a previous transaction that is already there is
        // not replaced.
        if (input.HasFinalScripts() || input.non_witness_utxo) continue;
        const CWalletTx* previous = GetWalletTx(psbt.tx->vin[i].prevout.hash);
        if (!previous) continue;
        added += previous->tx->total_size;
        // The size is counted before the transaction is attached, so the one that passes the limit
        // stays out, and so do those after it, even small ones. Two inputs that spend the same
        // transaction count it twice.
        if (added > MAX_ADDED_PREVIOUS_SIZE) break;
        input.non_witness_utxo = ReadWholeTransaction(*previous);
    }

    // Computed after the previous transactions were filled in, because the outputs being spent can
    // be taken from them.
    const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);
    for (const ScriptPubKeyMan* manager : AllKeyManagers()) {
        int signed_here = 0;
        const auto error =
            manager->FillPsbt(psbt, txdata, hash_type, sign, bip32_derivs, &signed_here, finalize);
        // An error ends the work midway: the package keeps what earlier managers added, the count
        // covers just those managers, and "complete" is not set.
        if (error) return error;
        if (signed_count) *signed_count += signed_here;
    }

    // Comes after the managers are done, as they may still need the whole previous transactions.
    PsbtDropNonWitnessUtxos(psbt, hash_type);
    const std::vector<bool> is_sound = PsbtFindSoundInputs(psbt, txdata);
    // Complete means that no input is unsound, whoever signed it, so signatures that came with the
    // package count too.
    complete = std::find(is_sound.begin(), is_sound.end(), false) == is_sound.end();
    return {};
}

} // namespace wallet
