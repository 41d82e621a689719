/*
 * Carries out the vault operations offered by the wallet interface: making addresses and multisig
 * vaults, passing a payment through its stages as text, backing up, and listing vaults and their
 * coins. A payment is created, approved by signers one after another and finalized; between these
 * steps the whole state travels in the payment text. The two lists share one walk over the
 * wallet's transactions, with a cache that recognises vault scripts. Failures mostly come back as
 * an Outcome with an error text, and functions that combine several wallet calls hold the wallet
 * mutex across them.
 */
#include "wallet/interface/vault_operations.h"

#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "consensus/p2qr_multisig.h"
#include "script/p2qr_scripts.h"
#include "util/format.h"
#include "util/hex.h"
#include "wallet/balances.h"
#include "wallet/rpc/vault_backup.h"
#include "wallet/spend/vault_payment.h"
#include "wallet/spend/vault_payment_file.h"
#include "wallet/time_locks.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <limits>
#include <map>
#include <tuple>
#include <variant>

namespace wallet {

namespace {

// These texts fill the kind of coins and of summaries. ListVaults starts a vault as native and may
// switch it to wrapped.
constexpr const char* NATIVE_KIND = "Native P2QR";
constexpr const char* WRAPPED_KIND = "Wrapped P2SH";

std::string NativeAddress(const uint256& program)
{
    return DestinationToAddress(QuorvaneP2QRDestination{program});
}

// The wrapped form is ordinary P2SH whose redeem script is the native P2QR script, so the address
// holds the hash of that script.
ScriptHash WrappedDestination(const uint256& program) { return ScriptHash{GetScriptForP2QR(program)}; }

// A missing entry and an entry without a label both give an empty text. Callers that must tell
// them apart look the entry up themselves, as SummarizePolicies does.
std::string LabelOf(const CWallet& wallet, const TxDestination& destination)
{
    const AddressBookEntry* entry = wallet.LookupAddressBookEntry(destination);
    return entry ? entry->label.value_or("") : "";
}

// Turns addresses into sorted programs and stops at the first one that cannot be used. Both the
// empty list and the upper limit are checked before any address is parsed. Duplicates are not
// removed here; the list goes on to the policy check as it is.
util::Outcome<std::vector<uint256>> ReadSignerAddresses(const std::vector<std::string>& addresses)
{
    if (addresses.empty()) return UntranslatedString("P2QR multisig signer addresses must not be empty");
    if (addresses.size() > P2QR_MULTISIG_MAX_SIGNERS) {
        return UntranslatedString(tinyformat::formatString("too many signer addresses: got %u, maximum is %u",
                                                           addresses.size(), P2QR_MULTISIG_MAX_SIGNERS));
    }
    std::vector<uint256> programs;
    for (const std::string& address : addresses) {
        const TxDestination destination = ParseAddress(address);
        // Only the native form names a signer. The wrapped form parses as a script hash, from
        // which the program cannot be recovered, so it is refused.
        const auto* signer = std::get_if<QuorvaneP2QRDestination>(&destination);
        if (!signer) return UntranslatedString("invalid P2QR multisig signer address");
        programs.push_back(signer->program);
    }
    // Sorting makes the list independent of the order in which the addresses were entered: B, A, C
    // and C, B, A both become A, B, C.
    std::sort(programs.begin(), programs.end());
    return programs;
}

// Computes its texts from the program and policy alone, without asking the wallet. The three
// wrapped fields stay at their defaults unless wrapped_details is set.
interfaces::P2QRVaultInfo DescribeVault(const uint256& program, uint32_t required,
                                        const std::vector<uint256>& signer_programs, bool wrapped_details)
{
    interfaces::P2QRVaultInfo info;
    info.address = NativeAddress(program);
    info.program_hex = BytesToHex(program);
    info.script_pubkey_hex = BytesToHex(GetScriptForP2QR(program));
    info.required = required;
    info.total = signer_programs.size();
    for (const uint256& signer : signer_programs) info.signer_addresses.push_back(NativeAddress(signer));
    if (wrapped_details) {
        info.wrapped_address = DestinationToAddress(WrappedDestination(program));
        // The redeem script of the wrapped form is byte for byte the output script of the native
        // form, so the text is reused.
        info.redeem_script_hex = info.script_pubkey_hex;
        info.wrapped_script_pubkey_hex = BytesToHex(GetScriptForP2SHCarriedP2QR(program));
    }
    return info;
}

// Asks the wallet once for each script, however many outputs carry it.
class VaultFinder
{
public:
    explicit VaultFinder(const CWallet& wallet) : m_wallet{wallet} {}

    // Null for what is no vault's.
    const P2QRSpendInfo* Find(const CScript& script)
    {
        // A new script is entered with an empty answer, which is then filled. Scripts that are no
        // vault's stay in the map as well, so they are not asked for again either.
        const auto [known, is_new] = m_answers.try_emplace(script);
        if (is_new) known->second = m_wallet.GetP2QRSpendInfo(script);
        // Both tests are needed: the wallet may know nothing of the script, or know it as a P2QR
        // address without a multisig policy. The pointer leads into the map and stays valid while
        // the finder lives, because an unordered_map does not move its elements when it grows.
        return known->second && known->second->multisig ? &*known->second : nullptr;
    }

private:
    // Held by reference, so the wallet must outlive the finder. Answers are not refreshed; the
    // lists below therefore make a new finder for each call and use it under one lock.
    const CWallet& m_wallet;
    std::unordered_map<CScript, std::optional<P2QRSpendInfo>, SipKeyedHasher> m_answers;
};

// But for those under a closed time lock: anybody can pay to a vault for the next hundred years.
template <typename Function>
void ForEachVaultOutput(const CWallet& wallet, VaultFinder& vaults, const Function& function)
{
    // The caller must hold the wallet mutex for the whole walk, since it passes references into
    // the wallet's own transactions to the function.
    TimeLocks time_locks{wallet};
    for (const auto& [txid, wtx] : wallet.Transactions()) {
        // Unconfirmed and immature transactions are let through here, so the callers decide about
        // them: ListVaultCoins leaves out immature coinbase coins, ListVaults counts them.
        if (!CountsAsReceived(wallet, wtx, /*min_depth=*/0, /*include_immature=*/true)) continue;
        for (uint32_t i = 0; i < wtx.tx->vout.size(); ++i) {
            const CScript& script = wtx.tx->vout[i].scriptPubKey;
            const P2QRSpendInfo* vault = vaults.Find(script);
            // The time lock is looked up only for scripts of a vault, which spares the lookup for
            // the wallet's other outputs.
            if (vault && time_locks.StateOf(script) != TimeLock::Closed) {
                function(wtx, COutPoint{txid, i}, *vault);
            }
        }
    }
}

// Describes the signers in the order of the policy, including those whose keys the wallet does not
// have.
std::vector<interfaces::VaultSigner> DescribeSigners(const QuorvaneP2QRScriptPubKeyMan& manager,
                                                     const std::vector<uint256>& signer_programs)
{
    std::vector<interfaces::VaultSigner> signers;
    for (const uint256& program : signer_programs) {
        interfaces::VaultSigner& signer = signers.emplace_back();
        // The entry has been added already, so the first signer sees a size of 1 and gets index 0.
        signer.index = signers.size() - 1;
        signer.address = NativeAddress(program);
        std::vector<unsigned char> pubkey;
        // The entry remains in the list with its index and address; only the key and is_local keep
        // their defaults.
        if (!manager.GetPubKeyForProgram(program, pubkey)) continue;
        signer.pubkey_hex = BytesToHex(pubkey);
        SecureBytes seed;
        // The seed is fetched just to learn whether this wallet can supply it, and is dropped at
        // the end of the round.
        signer.is_local = manager.GetSeed(program, seed);
    }
    return signers;
}

// Starts a summary for each multisig policy, so that vaults which never received a coin are listed
// too. Amounts and counts are left for ListVaults to fill. A wallet without a P2QR key manager
// gives an empty map.
std::map<uint256, interfaces::VaultSummary> SummarizePolicies(const CWallet& wallet)
{
    std::map<uint256, interfaces::VaultSummary> summaries;
    const QuorvaneP2QRScriptPubKeyMan* manager = wallet.P2QRKeyManager();
    if (!manager) return summaries;
    for (const auto& [program, policy] : manager->ListMultisigPolicies()) {
        interfaces::VaultSummary& summary = summaries[program];
        const TxDestination native = QuorvaneP2QRDestination{program};
        const bool has_native_entry = wallet.LookupAddressBookEntry(native) != nullptr;
        // What counts is whether the native address has an entry, not whether that entry has a
        // label. The wrapped address is consulted only when there is no native entry at all, so an
        // empty native label is not replaced by a wrapped one.
        summary.label = LabelOf(wallet, has_native_entry ? native : WrappedDestination(program));
        summary.address = NativeAddress(program);
        summary.program_hex = BytesToHex(program);
        summary.kind = NATIVE_KIND;
        summary.required = policy.required;
        summary.total = policy.signer_programs.size();
        summary.signers = DescribeSigners(*manager, policy.signer_programs);
    }
    return summaries;
}

// Backups are made and read as for RPC, whose errors are JSON objects.
template <typename Operation>
util::Outcome<std::string> ReportAsText(const Operation& operation)
{
    try {
        // The argument makes the JSON text indented by two spaces per level.
        return operation().Write(2);
    } catch (const UniValue& error) {
        // RPC errors are thrown as UniValue objects, which are no std::exception, so they need a
        // handler of their own. The whole error object becomes the text, and the translation stays
        // empty.
        return bilingual_str{error.Write(), ""};
    } catch (const std::exception& error) {
        return bilingual_str{error.what(), ""};
    }
}

} // namespace

// ---- Addresses and vaults ----

util::Outcome<TxDestination> NewLabelledDestination(CWallet& wallet, OutputType type,
                                                    const std::string& label)
{
    UniqueLock lock{wallet.m_wallet_mutex};
    if (type != OutputType::P2QR) return wallet.GetNewDestination(type, label);
    // P2QR has its own call with its own result type, so the error or the destination is wrapped
    // anew to fit the common return type.
    const auto destination = wallet.GetNewP2QRDestination(label);
    if (!destination) return OutcomeErrorText(destination);
    return TxDestination{*destination};
}

util::Outcome<interfaces::P2QRSignerAddress> NewP2QRSignerAddress(CWallet& wallet, const std::string& label)
{
    UniqueLock lock{wallet.m_wallet_mutex};
    // The new key, its public key and both address forms are obtained under one lock. The label
    // goes with the generated address.
    const auto destination = wallet.GetNewP2QRDestination(label);
    if (!destination) return OutcomeErrorText(destination);
    std::vector<unsigned char> pubkey;
    if (!wallet.GetP2QRPubKey(destination->program, pubkey)) {
        return UntranslatedString("failed to retrieve generated P2QR signer pubkey");
    }
    return interfaces::P2QRSignerAddress{NativeAddress(destination->program),
                                         DestinationToAddress(WrappedDestination(destination->program)),
                                         BytesToHex(pubkey)};
}

util::Outcome<interfaces::P2QRVaultInfo>
CreateP2QRMultisigVault(CWallet& wallet, uint32_t required, const std::vector<std::string>& signer_addresses,
                        const std::string& label, bool wrapped_details)
{
    // The bound is that of a 16-bit number: 0 and 65536 are refused, 1 and 65535 pass this test.
    // Whether the number suits the signers is judged by the policy check below.
    if (required < 1 || required > std::numeric_limits<uint16_t>::max()) {
        return UntranslatedString("nrequired must be between 1 and 65535");
    }
    const auto signers = ReadSignerAddresses(signer_addresses);
    if (!signers) return OutcomeErrorText(signers);
    std::string reason;
    // Checked before AddP2QRMultisig, so a refused policy leaves the wallet unchanged and the
    // caller gets the reason.
    if (!ValidateP2QRMultisigPolicy(required, *signers, &reason)) {
        return UntranslatedString("invalid P2QR multisig signer address policy: " + reason);
    }
    const auto program = wallet.AddP2QRMultisig(required, *signers, label);
    if (!program) return OutcomeErrorText(program);
    // Described from the sorted programs, so the signer addresses may come back in another order
    // than the one they were given in.
    return DescribeVault(*program, required, *signers, wrapped_details);
}

// ---- Payments from vaults ----

util::Outcome<std::string> CreateVaultPaymentText(CWallet& wallet,
                                                  const std::vector<SpendRecipient>& recipients,
                                                  const CoinControlSettings& coin_control)
{
    UniqueLock lock{wallet.m_wallet_mutex};
    // Building the package needs the wallet; the returned text is what the signers receive and
    // hand on.
    const auto package = CreateVaultPaymentPackage(wallet, recipients, coin_control);
    if (!package) return OutcomeErrorText(package);
    return WriteVaultPaymentFile(*package);
}

util::Outcome<std::string> ApproveVaultPaymentText(CWallet& wallet, const std::string& payment)
{
    // Parsing needs no wallet, so a malformed text is refused before the mutex is taken. The
    // package is then moved into the approval and must not be used afterwards.
    auto package = ParseVaultPaymentFile(payment);
    if (!package) return OutcomeErrorText(package);
    UniqueLock lock{wallet.m_wallet_mutex};
    const auto approved = ApproveVaultPaymentPackage(wallet, std::move(*package));
    if (!approved) return OutcomeErrorText(approved);
    return WriteVaultPaymentFile(*approved);
}

// Gives the finished transaction as hex and does not send it. Sending is a separate step that
// takes such a hex text.
util::Outcome<std::string> FinalizeVaultPaymentText(const CWallet& wallet, const std::string& payment)
{
    const auto package = ParseVaultPaymentFile(payment);
    if (!package) return OutcomeErrorText(package);
    // The approvals are judged from the package alone, before the lock. The wallet is needed only
    // for the question whether the coins can still be spent.
    const auto tx = CheckVaultApprovals(*package);
    if (!tx) return OutcomeErrorText(tx);
    UniqueLock lock{wallet.m_wallet_mutex};
    // One that was sent before has spent them itself.
    const bool is_known = wallet.GetWalletTx((*tx)->GetHash());
    // For a transaction that the wallet knows, the default Outcome stands for success. Checking
    // its coins would fail on the very payment being finalized, so finalizing the same text twice
    // still gives the hex.
    const auto spendable = is_known ? util::Outcome<void>{} : CheckVaultCoins(wallet, *package);
    if (!spendable) return OutcomeErrorText(spendable);
    return TransactionToHex(**tx);
}

// ---- Backups ----

util::Outcome<std::string> ExportVaultBackup(CWallet& wallet, const std::string& vault_address,
                                             const std::string& filename)
{
    return ReportAsText([&] { return WriteVaultBackupFile(wallet, vault_address, filename); });
}

util::Outcome<std::string> ImportVaultBackup(CWallet& wallet, const std::string& filename,
                                             const std::string& label)
{
    // The backup reader expects a function that supplies the label, so the fixed text is wrapped
    // in one. It captures by reference and is valid only during this call.
    return ReportAsText([&] { return ReadVaultBackupFile(wallet, filename, [&] { return label; }); });
}

// ---- Lists ----

std::vector<interfaces::VaultCoin> ListVaultCoins(const CWallet& wallet)
{
    UniqueLock lock{wallet.m_wallet_mutex};
    std::vector<interfaces::VaultCoin> coins;
    VaultFinder vaults{wallet};
    const auto add = [&](const CWalletTx& wtx, const COutPoint& outpoint, const P2QRSpendInfo& vault) {
        // ForEachVaultOutput has already dropped time-locked outputs; what is spent or immature
        // goes here, leaving the coins that a payment could use.
        if (wallet.IsOutputSpent(outpoint) || wallet.IsImmatureCoinbaseTx(wtx)) return;
        interfaces::VaultCoin& coin = coins.emplace_back();
        coin.txid = outpoint.hash;
        coin.vout = outpoint.n;
        // The label is that of the native address even if the coin came to the wrapped one, and
        // the address below is native too. The kind is what tells the two apart.
        coin.label = LabelOf(wallet, QuorvaneP2QRDestination{vault.program});
        coin.address = NativeAddress(vault.program);
        coin.program_hex = BytesToHex(vault.program);
        coin.kind = vault.wrapped ? WRAPPED_KIND : NATIVE_KIND;
        coin.amount = wtx.tx->vout[outpoint.n].nValue;
        coin.depth = wallet.TxDepthInMainChain(wtx);
    };
    ForEachVaultOutput(wallet, vaults, add);
    // Negated numbers turn the ascending order around: depth 6 gives -6 and stands before depth 1
    // with -1, and of equal depth the larger amount is first. Transaction id and output index
    // settle the rest, so the order does not change between calls.
    std::sort(coins.begin(), coins.end(), [](const interfaces::VaultCoin& a, const interfaces::VaultCoin& b) {
        return std::tuple{-a.depth, -a.amount, a.txid.GetHex(), a.vout} <
               std::tuple{-b.depth, -b.amount, b.txid.GetHex(), b.vout};
    });
    return coins;
}

std::vector<interfaces::VaultSummary> ListVaults(const CWallet& wallet)
{
    UniqueLock lock{wallet.m_wallet_mutex};
    auto summaries = SummarizePolicies(wallet);
    VaultFinder vaults{wallet};
    const auto add = [&](const CWalletTx& wtx, const COutPoint& outpoint, const P2QRSpendInfo& vault) {
        // Relies on SummarizePolicies having made an entry for each vault that the finder can
        // recognise. A program without one would make at() throw.
        interfaces::VaultSummary& summary = summaries.at(vault.program);
        // Spent outputs are only counted; they add nothing to the amount and do not influence the
        // kind.
        if (wallet.IsOutputSpent(outpoint)) {
            ++summary.spent_count;
            return;
        }
        summary.amount += wtx.tx->vout[outpoint.n].nValue;
        ++summary.coin_count;
        // A single unspent wrapped coin is enough to show the vault as wrapped, even if its other
        // coins are native.
        if (vault.wrapped) summary.kind = WRAPPED_KIND;
    };
    ForEachVaultOutput(wallet, vaults, add);

    std::vector<interfaces::VaultSummary> sorted;
    // The summaries are moved out of the map, which must not be read after this.
    for (auto& [program, summary] : summaries) sorted.push_back(std::move(summary));
    std::sort(sorted.begin(), sorted.end(),
              [](const interfaces::VaultSummary& a, const interfaces::VaultSummary& b) {
                  // The amounts are swapped between the sides, so the larger one comes first;
                  // label and program stay ascending. Vaults with 5, 9 and 5 are listed as 9, 5,
                  // 5, the two equal ones by label. The program is unique and settles equal
                  // labels.
                  return std::tie(b.amount, a.label, a.program_hex) <
                         std::tie(a.amount, b.label, b.program_hex);
              });
    return sorted;
}

} // namespace wallet
