/*
 * Pays out of multisig vaults by passing a package between the wallets of the signers.
 * CreateVaultPaymentPackage finds the one vault behind the selected coins, builds an unsigned
 * transaction and hands the package to ApproveVaultPaymentPackage, which other signers' wallets
 * can also call on a package they received. Approving checks the package and its coins before any
 * key is used, then adds signatures beside those already there. CheckVaultApprovals turns a
 * package with enough approvals into a final transaction and verifies it. The inputs of the
 * package must stay in the order of the transaction's inputs, because hashes, approvals and spent
 * outputs are matched by position.
 */
#include "wallet/spend/vault_payment.h"

#include "consensus/limits.h"
#include "consensus/p2qr_multisig.h"
#include "consensus/p2qr_sighash.h"
#include "crypto/mldsa87.h"
#include "script/p2qr_scripts.h"
#include "script/signing/p2qr_input_check.h"
#include "util/format.h"
#include "wallet/keys/p2qr_input_scripts.h"
#include "wallet/keys/p2qr_key_pair.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/p2qr_spend_rules.h"
#include "wallet/time_locks.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>

namespace wallet {

namespace {

// Returns a bilingual_str, which the functions below return directly as the failed state of their
// Outcome. The format type carries the number of arguments, so text and arguments have to be
// changed together.
template <typename... Args>
bilingual_str Error(tinyformat::FormatLiteral<sizeof...(Args)> format, const Args&... args)
{
    return UntranslatedString(tinyformat::formatString(tinyformat::RuntimeFormat{format.text}, args...));
}

// Tells whether a script pays to the program in one of three forms: time-locked, native, or
// carried in P2SH. For a time-locked script only the program inside it is compared; whether the
// lock is open is left to the callers' own checks.
bool PaysToVault(const CScript& script, const uint256& program)
{
    uint256 locked_program;
    P2QRTimeLockDescriptor lock;
    if (ExtractP2QRTimeLockProgram(script, locked_program, lock)) return locked_program == program;
    return script == GetScriptForP2QR(program) || script == GetScriptForP2SHCarriedP2QR(program);
}

// ---- Making a payment ----

util::Outcome<P2QRSpendInfo> FindVaultOfCoin(const CWallet& wallet, const COutPoint& coin)
{
    const std::string txid = coin.hash.GetHex();
    const CWalletTx* previous = wallet.GetWalletTx(coin.hash);
    if (!previous) return Error("vault package cannot find previous transaction %s", txid);
    // This check has to come before vout is indexed below. With two outputs, indexes 0 and 1 pass
    // and 2 is refused.
    if (coin.n >= previous->tx->vout.size()) {
        return Error("vault package previous output index %u is out of range", coin.n);
    }
    if (wallet.IsImmatureCoinbaseTx(*previous)) {
        return Error("vault package input %s:%u was mined too recently to be spent", txid, coin.n);
    }
    const CScript& script = previous->tx->vout[coin.n].scriptPubKey;
    const auto info = wallet.GetP2QRSpendInfo(script);
    if (!info) {
        return Error("vault package input %s:%u is not a wallet-recognized Quorvane P2QR output", txid,
                     coin.n);
    }
    // Wallet-recognized P2QR outputs with a single key get this far too, but they have no signer
    // policy from which a package could be made.
    if (!info->multisig) {
        return Error("vault package input %s:%u is not a Quorvane P2QR multisig vault output", txid, coin.n);
    }
    if (TimeLocks{wallet}.StateOf(script) == TimeLock::Closed) {
        return Error("vault package input %s:%u is time-locked and cannot be spent yet", txid, coin.n);
    }
    return *info;
}

// The one vault that holds all coins.
util::Outcome<P2QRSpendInfo> FindVault(const CWallet& wallet, const std::vector<COutPoint>& coins)
{
    // Stays empty until the first coin is resolved, so an empty selection ends in the error after
    // the loop rather than in a default vault.
    std::optional<P2QRSpendInfo> vault;
    for (const COutPoint& coin : coins) {
        const auto info = FindVaultOfCoin(wallet, coin);
        if (!info) return info;
        // Programs are compared, not scripts, so coins that pay to one program in different output
        // forms can be spent together. Coins of vaults A, A and B fail at the third, since a
        // package describes a single vault.
        if (vault && vault->program != info->program) {
            return Error("vault package input %s:%u belongs to a different P2QR multisig vault",
                         coin.hash.GetHex(), coin.n);
        }
        vault = *info;
    }
    if (!vault) return Error("vault package creation requires explicit selected vault UTXOs");
    return *vault;
}

// What a vault does not pay out stays in it.
util::Outcome<TxDestination> ChangeAddressOfVault(const CWallet& wallet, const uint256& program,
                                                  const std::vector<SpendRecipient>& recipients,
                                                  const CoinControlSettings& coin_control)
{
    // The context decides in which form the change returns to the same program: as a script hash
    // of the P2QR script for a wrapped payment, otherwise as the native destination.
    const auto context = DetermineP2QRContext(wallet, recipients, coin_control);
    if (!context) return OutcomeErrorText(context);
    if (*context == P2QRDomain::WRAPPED) return TxDestination{ScriptHash{GetScriptForP2QR(program)}};
    return TxDestination{QuorvaneP2QRDestination{program}};
}

// Records amount and script of the spent outputs in the order of tx.vin. The lookups are not
// checked for null or range, so this may only be given transactions whose inputs are known to the
// wallet, like the selected coins that FindVaultOfCoin has looked up.
std::vector<VaultInput> DescribeInputs(const CWallet& wallet, const CTransaction& tx)
{
    std::vector<VaultInput> inputs;
    for (const CTxIn& input : tx.vin) {
        const CTxOut& spent = wallet.GetWalletTx(input.prevout.hash)->tx->vout[input.prevout.n];
        inputs.push_back({input.prevout, spent.nValue, spent.scriptPubKey});
    }
    return inputs;
}

// ---- Approving it ----

// Whoever signs without these checks could sign away a coin of his own: its hash would be no different.
util::Outcome<void> CheckPackage(const VaultPaymentPackage& package)
{
    const VaultDescription& vault = package.vault;
    const std::vector<CTxIn>& inputs = package.transaction.vin;
    // Equal sizes are established first because the loop below reads package.inputs with an index
    // that runs over the transaction's inputs.
    if (inputs.size() != package.inputs.size()) return Error("vault package input count mismatch");
    if (inputs.empty()) {
        return Error("vault package transaction does not spend a wallet-owned P2QR multisig vault input");
    }
    if (!ValidateP2QRMultisigPolicy(vault.required, vault.signer_programs)) {
        return Error("invalid Quorvane vault package threshold policy");
    }
    // The program is computed again from threshold and signers, so a package cannot show one set
    // of signers while its coins belong to another. The loop below then ties the coins to this
    // same program.
    if (ComputeP2QRSignerPolicyProgram(vault.required, vault.signer_programs) != vault.program) {
        return Error(
            "invalid Quorvane vault package: vault program does not match signer address threshold policy");
    }
    // Entry i must name the coin that input i spends, so the same coins in another order are
    // refused. Amounts are not compared here; CheckVaultCoins does that against the node's coins.
    for (size_t i = 0; i < inputs.size(); ++i) {
        const COutPoint& coin = inputs[i].prevout;
        if (package.inputs[i].outpoint != coin ||
            !PaysToVault(package.inputs[i].script_pub_key, vault.program)) {
            return Error("vault package input %s:%u is not a native or wrapped Quorvane P2QR vault output",
                         coin.hash.GetHex(), coin.n);
        }
    }
    return {};
}

// What the signers of each input sign.
std::vector<uint256> HashesToSign(const VaultPaymentPackage& package,
                                  const std::vector<CTxOut>& spent_outputs)
{
    const CTransaction tx{package.transaction};
    // The midstate is built once from the whole transaction and its spent outputs and then shared
    // by the hashes of the inputs. The spent outputs must be in input order, since index i picks
    // both the input and its output.
    const P2QRSighashMidstate midstate = BuildSighashMidstate(tx, spent_outputs);
    std::vector<uint256> hashes;
    for (size_t i = 0; i < spent_outputs.size(); ++i) {
        hashes.push_back(P2QRSignatureHashCore(tx, i, spent_outputs[i], spent_outputs, midstate));
    }
    return hashes;
}

std::vector<CTxOut> SpentOutputs(const VaultPaymentPackage& package)
{
    std::vector<CTxOut> outputs;
    for (const VaultInput& input : package.inputs) outputs.emplace_back(input.amount, input.script_pub_key);
    return outputs;
}

// The approvals of each input that verify, one for each signer.
std::vector<std::map<uint16_t, const VaultApproval*>> UsableApprovals(const VaultPaymentPackage& package,
                                                                      const std::vector<uint256>& hashes)
{
    // The result has one map per hash, left empty where nothing verifies. The maps hold pointers
    // into package.approvals, so that vector must not change while the result is in use.
    std::vector<std::map<uint16_t, const VaultApproval*>> usable(hashes.size());
    for (const VaultApproval& approval : package.approvals) {
        if (approval.input < 0 || static_cast<size_t>(approval.input) >= hashes.size()) continue;
        auto& of_input = usable[approval.input];
        // The first approval that verifies wins, and duplicates after it are skipped without
        // another signature check. One that fails to verify leaves the slot free, so a bad
        // approval does not block a good one later in the list.
        if (of_input.contains(approval.signer_index)) continue;
        // The signature is verified against the key that the approval itself carries.
        // CheckVaultApprovals compares these keys with the signer programs before it calls this.
        if (MLDSA87Verify(approval.pubkey, hashes[approval.input], approval.signature)) {
            of_input[approval.signer_index] = &approval;
        }
    }
    return usable;
}

// Signs all inputs with one key.
util::Outcome<void> AddApprovals(VaultPaymentPackage& package, const std::vector<uint256>& hashes,
                                 uint16_t signer_index, const P2QRKeyPair& pair)
{
    // Earlier approvals under this signer index are dropped for every input first, so approving a
    // package twice replaces them instead of piling up duplicates.
    std::erase_if(package.approvals,
                  [&](const VaultApproval& each) { return each.signer_index == signer_index; });
    for (size_t i = 0; i < hashes.size(); ++i) {
        VaultApproval approval{static_cast<int32_t>(i), signer_index, pair.PubKey(), {}};
        if (!pair.Sign(hashes[i], approval.signature)) {
            return Error("QUORVANE_P2QR vault approval signing failed");
        }
        package.approvals.push_back(std::move(approval));
    }
    return {};
}

// Empty while the wallet is locked.
std::map<uint16_t, P2QRKeyPair> FindOwnSigners(const QuorvaneP2QRScriptPubKeyMan& manager,
                                               const std::vector<uint256>& signer_programs)
{
    std::map<uint16_t, P2QRKeyPair> signers;
    // The position in signer_programs becomes the signer index used in approvals, so the map keeps
    // the vault's numbering. If the wallet holds only the keys of the first and third signer, the
    // result has the keys 0 and 2.
    for (size_t i = 0; i < signer_programs.size(); ++i) {
        P2QRKeyPair pair;
        if (manager.GetKeyPairForProgram(signer_programs[i], pair)) signers[i] = std::move(pair);
    }
    return signers;
}

} // namespace

util::Outcome<VaultPaymentPackage> CreateVaultPaymentPackage(CWallet& wallet,
                                                             const std::vector<SpendRecipient>& recipients,
                                                             const CoinControlSettings& coin_control)
{
    if (!coin_control.m_fee_rate) {
        return Error("vault package requires an explicit user-selected fee rate");
    }
    // Refuses zero and negative rates; the smallest rate accepted is 1 per kvB.
    if (coin_control.m_fee_rate->FeePerKvB() < 1) {
        return Error("vault package fee rate must be greater than zero");
    }
    const auto vault = FindVault(wallet, coin_control.SelectedOutpoints());
    if (!vault) return OutcomeErrorText(vault);

    CoinControlSettings settings{coin_control};
    // Turned off so that the wallet adds no coins beyond the selected ones. A coin from elsewhere
    // would not pay to this vault, and CheckPackage would refuse the package.
    settings.m_add_wallet_inputs = false;
    // A change address chosen by the caller is kept; only without one does the change go back to
    // the vault.
    if (std::holds_alternative<CNoDestination>(settings.m_change_dest)) {
        const auto change = ChangeAddressOfVault(wallet, vault->program, recipients, settings);
        if (!change) return OutcomeErrorText(change);
        settings.m_change_dest = *change;
    }
    // Built without signatures, because those are collected as approvals in the package and put
    // into the inputs by CheckVaultApprovals.
    const auto built = BuildTransaction(wallet, recipients, {}, settings, /*sign=*/false);
    if (!built) return OutcomeErrorText(built);

    VaultPaymentPackage package;
    package.transaction = CMutableTransaction{*built->tx};
    package.inputs = DescribeInputs(wallet, *built->tx);
    // The label is looked up under the native destination even when the coins are wrapped. Without
    // an entry or a label the name is an empty string.
    const AddressBookEntry* entry = wallet.LookupAddressBookEntry(QuorvaneP2QRDestination{vault->program});
    package.vault = {entry ? entry->label.value_or("") : "", vault->program, vault->program, vault->required,
                     vault->signer_programs};
    // The maker approves at once, so creation also fails if this wallet has no usable signer key,
    // for instance while it is locked.
    return ApproveVaultPaymentPackage(wallet, std::move(package));
}

util::Outcome<VaultPaymentPackage> ApproveVaultPaymentPackage(CWallet& wallet, VaultPaymentPackage package)
{
    // The package may come from another wallet, so its structure is checked before its coins, and
    // both before any key signs.
    const auto sound = CheckPackage(package);
    if (!sound) return OutcomeErrorText(sound);
    const auto spendable = CheckVaultCoins(wallet, package);
    if (!spendable) return OutcomeErrorText(spendable);
    const QuorvaneP2QRScriptPubKeyMan* manager = wallet.P2QRKeyManager();
    if (!manager) return Error("QUORVANE_P2QR ScriptPubKeyMan not available");

    const VaultDescription& vault = package.vault;
    const auto signers = FindOwnSigners(*manager, vault.signer_programs);
    if (signers.empty()) {
        return Error("this wallet does not contain any signer private keys for this vault payment");
    }
    // Anybody can make up a vault for addresses of this wallet. One that it could spend alone would pass for
    // its own money until the maker takes his coins back. His name for it could pass it off as another one.
    const bool needs_others = signers.size() < vault.required;
    // With a threshold of 2, a wallet that holds one signer key imports the policy, while one that
    // holds two does not. A policy it already has is not added again, and the import passes an
    // empty label instead of the name in the package.
    if (needs_others && !manager->HasMultisigPolicy(vault.program) &&
        !wallet.AddP2QRMultisig(vault.required, vault.signer_programs, /*label=*/"")) {
        return Error("failed to import Quorvane vault policy into this wallet");
    }

    const std::vector<uint256> hashes = HashesToSign(package, SpentOutputs(package));
    for (const auto& [index, pair] : signers) {
        const auto added = AddApprovals(package, hashes, index, pair);
        if (!added) return OutcomeErrorText(added);
    }
    // Counted after the new approvals are in, and over those that came with the package as well.
    // With a threshold of 2, one approval from before and one added now give two for an input, and
    // every input has to reach the threshold.
    const auto usable = UsableApprovals(package, hashes);
    package.complete = std::all_of(usable.begin(), usable.end(), [&](const auto& of_input) {
        return of_input.size() >= package.vault.required;
    });
    return package;
}

util::Outcome<void> CheckVaultCoins(const CWallet& wallet, const VaultPaymentPackage& package)
{
    std::map<COutPoint, UnspentCoin> coins;
    // Indexing creates a default entry for each coin to be looked up. A coin the node does not
    // find counts as spent below, which is why that result is only trusted once the node has
    // caught up.
    for (const VaultInput& input : package.inputs) coins[input.outpoint];
    wallet.chain().lookUpCoins(coins);
    // A node that is behind, or never connected, does not know them.
    const bool knows_all = !wallet.chain().inInitialBlockDownload();
    TimeLocks time_locks{wallet};
    for (const VaultInput& input : package.inputs) {
        const std::string txid = input.outpoint.hash.GetHex();
        const uint32_t number = input.outpoint.n;
        // The wallet's own records are consulted first and regardless of how far the node has
        // synced.
        if (wallet.IsOutputSpent(input.outpoint)) {
            return Error("vault package input %s:%u was already spent", txid, number);
        }
        const UnspentCoin& coin = coins.at(input.outpoint);
        // A coin the node does know must match in amount and script, even while it is still
        // syncing, because both go into the hashes that get signed.
        if (!coin.IsSpent() && coin.out != CTxOut{input.amount, input.script_pub_key}) {
            return Error("vault package input %s:%u is another coin than the payment says", txid, number);
        }
        // The network would refuse the payment now. Its receiver would be paid again, and could send it
        // later.
        if (coin.IsSpent() && knows_all) {
            return Error(
                "vault package input %s:%u was spent already, perhaps by this very payment, or has not "
                "reached this node yet",
                txid, number);
        }
        // This test and the next depend on how far the chain has come, so a node that lags behind
        // skips them: it could take an open lock for a closed one.
        if (knows_all && time_locks.StateOf(input.script_pub_key) == TimeLock::Closed) {
            return Error("vault package input %s:%u is time-locked and cannot be spent yet", txid, number);
        }
        // The cast keeps the subtraction signed, so a tip below the coin's height gives a negative
        // depth and counts as too recent. If the maturity were 100, a coin mined at height 500
        // would be refused at tip 599 and pass at 600.
        if (knows_all && coin.IsFromCoinbase() &&
            wallet.GetLastBlockHeight() - static_cast<int>(coin.nHeight) < COINBASE_MATURITY) {
            return Error("vault package input %s:%u was mined too recently to be spent", txid, number);
        }
    }
    return {};
}

util::Outcome<TransactionRef> CheckVaultApprovals(const VaultPaymentPackage& package)
{
    const auto sound = CheckPackage(package);
    if (!sound) return OutcomeErrorText(sound);
    const VaultDescription& vault = package.vault;
    // One approval with an unknown index or a foreign key fails the whole package, whereas one
    // whose signature does not verify is merely skipped by UsableApprovals. The index is tested
    // first because it is then used to read signer_programs.
    for (const VaultApproval& approval : package.approvals) {
        if (approval.signer_index >= vault.signer_programs.size()) {
            return Error("QUORVANE_P2QR vault approval has invalid signer index");
        }
        if (ComputeP2QRProgram(approval.pubkey) != vault.signer_programs[approval.signer_index]) {
            return Error("QUORVANE_P2QR vault approval pubkey does not match signer address");
        }
    }

    const std::vector<CTxOut> spent_outputs = SpentOutputs(package);
    const auto usable = UsableApprovals(package, HashesToSign(package, spent_outputs));
    CMutableTransaction signed_tx{package.transaction};
    for (size_t i = 0; i < usable.size(); ++i) {
        if (usable[i].size() < vault.required) {
            return Error(
                "QUORVANE_P2QR vault package is incomplete: input %u has %u usable approvals, needs %u", i,
                usable[i].size(), vault.required);
        }
        std::vector<VaultSignature> signatures;
        // The map is ordered by signer index, so signatures go in ascending, and surplus ones are
        // left out. With a threshold of 2 and approvals from signers 0, 2 and 3, those of 0 and 2
        // are used.
        for (const auto& [index, approval] : usable[i]) {
            if (signatures.size() == vault.required) break;
            signatures.push_back({index, approval->pubkey, approval->signature});
        }
        CScript& script = signed_tx.vin[i].scriptSig;
        script = VaultInputScript({vault.required, vault.signer_programs}, signatures);
        // A P2SH output commits only to a hash, so the script behind it has to be supplied as the
        // last push of scriptSig.
        if (spent_outputs[i].scriptPubKey.IsP2SH()) script.AppendPushData(GetScriptForP2QR(vault.program));
        signed_tx.vin[i].scriptWitness.SetNull();
    }

    // The finished transaction is checked input by input with a midstate of its own, so it is only
    // returned if the assembled scripts pass too, not just the single signatures.
    const auto tx = std::make_shared<const CTransaction>(std::move(signed_tx));
    const P2QRSighashMidstate midstate = BuildSighashMidstate(*tx, spent_outputs);
    for (size_t i = 0; i < spent_outputs.size(); ++i) {
        const auto fault = FindP2QRInputFault(*tx, i, spent_outputs, midstate);
        // Only a result that is present and empty counts as a pass. A missing result is refused as
        // well, with no reason in the message.
        if (fault && fault->empty()) continue;
        return Error("QUORVANE_P2QR vault final transaction verification failed: %s", fault.value_or(""));
    }
    return tx;
}

std::vector<std::set<size_t>> FindVaultSigners(const VaultPaymentPackage& package)
{
    // Sized by the transaction's inputs before the check, so callers get one set per input even
    // for a package that CheckPackage refuses; the sets are then empty.
    std::vector<std::set<size_t>> signers(package.transaction.vin.size());
    if (!CheckPackage(package)) return signers;
    const auto usable = UsableApprovals(package, HashesToSign(package, SpentOutputs(package)));
    for (size_t i = 0; i < usable.size(); ++i) {
        for (const auto& [signer, approval] : usable[i]) signers[i].insert(signer);
    }
    return signers;
}

} // namespace wallet
