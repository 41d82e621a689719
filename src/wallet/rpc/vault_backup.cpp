/*
 * Exports a P2QR multisig vault to a JSON package and restores it from one, on top of the wallet's
 * key storage. On export the address is parsed, the wallet's stored policy is turned into a
 * package along with the seeds the wallet holds, and the text goes to a new file. On import the
 * package is first reduced to a validated policy of approvals and sorted signers, from which the
 * vault program is recomputed; seeds, policy and label are then stored in one database
 * transaction. Both file entry points hold the wallet mutex and need an unlocked wallet before
 * they touch keys.
 */
#include "wallet/rpc/vault_backup.h"

#include "address/address_text.h"
#include "consensus/p2qr_multisig.h"
#include "crypto/mldsa87.h"
#include "rpc/protocol/error_codes.h"
#include "rpc/protocol/request.h"
#include "script/p2qr_scripts.h"
#include "system/files.h"
#include "util/format.h"
#include "util/hex.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <set>
#include <string_view>
#include <variant>

namespace wallet {

namespace {

// Written by the export and demanded by ReadPolicy, so changing it makes the import refuse
// packages already on disk.
constexpr std::string_view PACKAGE_TYPE = "quorvane_p2qr_multisig_vault_backup";
// Many times that of a vault with the most signers.
constexpr size_t MAX_PACKAGE_SIZE = 10'000'000;

// For input that is at fault, while Fail below reports trouble in the wallet or the file system.
// Both are noreturn, so code after a check may rely on it, as when a pointer is dereferenced right
// after its null test.
[[noreturn]] void RefuseBackup(const std::string& reason)
{
    throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, reason);
}
[[noreturn]] void Fail(const std::string& reason) { throw JSONRPCErrorObject(RPC_WALLET_ERROR, reason); }

std::string AddressOf(const uint256& program)
{
    return DestinationToAddress(QuorvaneP2QRDestination{program});
}

// ---- What packages and reports both say ----

void AddSigners(UniValue& object, const std::vector<uint256>& signer_programs)
{
    // Both lists are built from the same vector, so position i names the same signer in each.
    // ReadSigners needs just one of them.
    object.Add("signer_programs", ListSignerPrograms(signer_programs));
    object.Add("signer_addresses", ListSignerAddresses(signer_programs));
}

// Expects one count per distinct signer. In a 2-of-3 vault, one seed gives true and false, two
// seeds give true and true, and none gives false twice.
void AddKeyCounts(UniValue& object, size_t seeds, int required)
{
    object.Add("has_local_signing_key", seeds > 0);
    object.Add("can_spend_without_external_signers", seeds >= static_cast<size_t>(required));
}

// The vault's address for miners, whose payments go to P2SH.
void AddMiningForm(UniValue& object, const uint256& program)
{
    // The redeem script is the vault's ordinary P2QR script, and the P2SH address commits to its
    // hash. Spending such a payment means revealing this script, which is why it is reported too.
    const CScript redeem_script = GetScriptForP2QR(program);
    object.Add("mining_address", DestinationToAddress(ScriptHash{redeem_script}));
    object.Add("mining_type", "p2sh_carried_quorvane_p2qr");
    object.Add("mining_redeemScript", BytesToHex(redeem_script));
    object.Add("mining_scriptPubKey", BytesToHex(GetScriptForP2SHCarriedP2QR(program)));
}

// ---- Reading a package ----

std::vector<uint256> ReadSigners(const UniValue& package)
{
    std::vector<uint256> signers;
    // Programs win when both lists are present; addresses are read only if signer_programs is not
    // an array. An empty signer_programs array therefore does not fall back to the addresses but
    // ends at the empty check below.
    if (const UniValue& programs = package["signer_programs"]; programs.IsArray()) {
        for (const UniValue& program : programs.get_array()) {
            if (!program.IsString())
                RefuseBackup("Vault backup signer_programs array contains a non-string value");
            if (!IsHexString(program.get_str()))
                RefuseBackup("Vault backup contains invalid signer program hex");
            // The hex test comes first so that bad text is refused by name, and the length test
            // before the uint256 is built, which needs exactly 32 bytes, or 64 hex digits.
            const std::vector<unsigned char> bytes = ParseHexBytes(program.get_str());
            if (bytes.size() != uint256::size()) RefuseBackup("Vault backup signer program must be 32 bytes");
            signers.emplace_back(bytes);
        }
    } else if (const UniValue& addresses = package["signer_addresses"]; addresses.IsArray()) {
        for (const UniValue& address : addresses.get_array()) {
            if (!address.IsString())
                RefuseBackup("Vault backup signer_addresses array contains a non-string value");
            const TxDestination destination = ParseAddress(address.get_str());
            const auto* signer = std::get_if<QuorvaneP2QRDestination>(&destination);
            if (!signer) RefuseBackup("Vault backup signer address is not a ZEMT P2QR address");
            signers.push_back(signer->program);
        }
    } else {
        RefuseBackup("Vault backup is missing signer_programs or signer_addresses array");
    }
    if (signers.empty()) RefuseBackup("Vault backup contains no signer addresses");
    // Gives one order to the same signers however the package lists them, so the program computed
    // from them comes out the same. Each signer_index in the package is later looked up in this
    // sorted list, not in the order of the package.
    std::sort(signers.begin(), signers.end());
    return signers;
}

// Turns untrusted JSON into a policy or throws; nothing is stored yet at this point, so a refusal
// here leaves the wallet as it was.
P2QRSignerPolicy ReadPolicy(const UniValue& package)
{
    const UniValue& type = package["type"];
    if (!type.IsString() || type.get_str() != PACKAGE_TYPE) {
        RefuseBackup("Input JSON is not a Quorvane P2QR multisig vault backup package");
    }
    if (!package["required"].IsNumber()) RefuseBackup("Vault backup is missing numeric required field");
    const int required = package["required"].get_int<int>();
    if (required <= 0) RefuseBackup("Vault backup required approvals must be greater than zero");
    std::vector<uint256> signers = ReadSigners(package);
    // required is positive by now, so the cast keeps its value. With two signers, 2 approvals pass
    // and 3 are refused.
    if (signers.size() < static_cast<size_t>(required)) {
        RefuseBackup("Vault backup required approvals exceeds signer count");
    }
    // The general policy rules are left to the consensus helper, whose reason is passed on to the
    // caller. The narrowing to uint16_t waits until it has accepted the values.
    std::string reason;
    if (!ValidateP2QRMultisigPolicy(required, signers, &reason)) {
        RefuseBackup("Vault backup contains invalid signer address policy: " + reason);
    }
    return {static_cast<uint16_t>(required), std::move(signers)};
}

// Addresses that nobody names now keep the names that they have.
std::string CurrentLabelOr(const CWallet& wallet, const uint256& program, const std::string& otherwise)
{
    // Falls back both when there is no address book entry and when the entry has no label. A label
    // that is set but empty is kept.
    const AddressBookEntry* entry = wallet.LookupAddressBookEntry(QuorvaneP2QRDestination{program});
    return entry ? entry->label.value_or(otherwise) : otherwise;
}

// Stores the seed of one signer and reports it; null for an entry without one.
UniValue ImportSigner(CWallet& wallet, WalletBatch& batch, const UniValue& entry, const std::string& label,
                      const std::vector<uint256>& signer_programs, int default_index)
{
    // An explicit false skips the entry even if it carries a seed. When the flag is missing or not
    // a boolean, the presence of a seed string decides.
    const UniValue& has_seed = entry["has_local_seed"];
    if (!entry.IsObject() || (has_seed.IsBool() && !has_seed.get_bool()) || !entry["seed"].IsString())
        return {};
    const auto parsed = ParseHexBytes(entry["seed"].get_str());
    const SecureBytes seed{parsed.begin(), parsed.end()};
    if (seed.size() != MLDSA87_SEED_SIZE) {
        RefuseBackup("Vault backup contains a local signer seed with invalid size");
    }
    // An index given in the entry takes precedence over the caller's default. It comes from the
    // package, so is_in_vault must hold before it is used to subscript signer_programs.
    const int index = entry["signer_index"].IsNumber() ? entry["signer_index"].get_int<int>() : default_index;
    const bool is_in_vault = index >= 0 && static_cast<size_t>(index) < signer_programs.size();
    // With the label "Cold" and index 1 this gives "Cold signer 1"; with no label, "Quorvane Vault
    // Signer 1", which yields to a name the address already has.
    std::string signer_label =
        (label.empty() ? "Quorvane Vault Signer " : label + " signer ") + std::to_string(index);
    if (label.empty() && is_in_vault) {
        signer_label = CurrentLabelOr(wallet, signer_programs[index], signer_label);
    }
    uint256 program;
    if (!wallet.ImportP2QRSeed(batch, seed, signer_label, program)) {
        Fail("Failed to import local signer seed from vault backup");
    }
    if (!is_in_vault) RefuseBackup("Vault backup local signer index is out of range");
    // The import derives program from the seed, so this shows that the seed really belongs to the
    // signer at that index. A seed of another signer in the same vault is refused as well.
    if (signer_programs[index] != program) {
        RefuseBackup("Vault backup local signer seed does not match signer address policy");
    }

    UniValue report = UniValue::Object();
    report.Add("signer_index", index);
    report.Add("address", AddressOf(program));
    report.Add("signer_address", AddressOf(program));
    report.Add("p2qr_program", BytesToHex(program));
    report.Add("signer_program", BytesToHex(program));
    report.Add("scriptPubKey", BytesToHex(GetScriptForP2QR(program)));
    // Echoes what the package claimed under a backup_ prefix, next to the values derived from the
    // seed, so that a caller can compare them. A difference here is not an error.
    for (const char* name : {"signer_address", "signer_program", "pubkey"}) {
        if (entry[name].IsString()) report.Add(std::string{"backup_"} + name, entry[name]);
    }
    return report;
}

UniValue ImportSigners(CWallet& wallet, WalletBatch& batch, const UniValue& package, const std::string& label,
                       const std::vector<uint256>& signer_programs)
{
    UniValue imported = UniValue::Array();
    std::set<int> indexes;
    // Packages made here hold an array in local_signers and a plain count in local_signer_seeds.
    // The second name is tried only when the first is absent or null, and a count there is not an
    // array, so it imports nothing.
    const UniValue& entries =
        package[package["local_signers"].IsNull() ? "local_signer_seeds" : "local_signers"];
    if (!entries.IsArray()) return imported;
    for (const UniValue& entry : entries.get_array()) {
        // The default index is the number of reports so far: with seeds that carry no index, the
        // first is taken as signer 0 and the next as signer 1.
        UniValue report = ImportSigner(wallet, batch, entry, label, signer_programs, imported.size());
        // A repeated index is reported once. The length of this array becomes the seed count, and
        // a duplicate would otherwise make one key look like two approvals.
        if (!report.IsNull() && indexes.insert(report["signer_index"].get_int<int>()).second)
            imported.Append(std::move(report));
    }
    return imported;
}

UniValue ReportImport(const uint256& program, const P2QRSignerPolicy& policy, UniValue imported)
{
    // Taken before imported is moved into the report, since its size could not be relied on
    // afterwards. It counts the seeds from this package, not those the wallet held before.
    const size_t seeds = imported.size();
    UniValue report = UniValue::Object();
    report.Add("type", "quorvane_p2qr_multisig_vault_import");
    report.Add("vault_address", AddressOf(program));
    report.Add("address", AddressOf(program));
    report.Add("vault_program", BytesToHex(program));
    report.Add("p2qr_program", BytesToHex(program));
    report.Add("scriptPubKey", BytesToHex(GetScriptForP2QR(program)));
    report.Add("required", policy.required);
    report.Add("total", policy.signer_programs.size());
    report.Add("imported_local_signer_seeds", seeds);
    report.Add("imported_local_signers", std::move(imported));
    AddKeyCounts(report, seeds, policy.required);
    AddSigners(report, policy.signer_programs);
    AddMiningForm(report, program);
    return report;
}

// ---- Making a package ----

UniValue DescribeSigner(const CWallet& wallet, const uint256& program, size_t index)
{
    UniValue entry = UniValue::Object();
    entry.Add("signer_index", index);
    entry.Add("signer_address", AddressOf(program));
    entry.Add("signer_program", BytesToHex(program));
    SecureBytes seed;
    // The seed field exists only when the wallet has the seed, and BuildVaultBackupPackage counts
    // by that field. The public key is asked for separately, so a signer can have one without a
    // seed.
    const bool has_seed = wallet.GetP2QRSeed(program, seed);
    entry.Add("has_local_seed", has_seed);
    if (has_seed) entry.Add("seed", BytesToHex(seed));
    std::vector<unsigned char> pubkey;
    if (wallet.GetP2QRPubKey(program, pubkey)) entry.Add("pubkey", BytesToHex(pubkey));
    return entry;
}

// Leaves either the complete file or an error: a failed write removes the partial file before it
// throws. The directory entry is synced only once the contents are written and the file is closed.
void WriteNewFile(const std::filesystem::path& path, const std::string& text)
{
    std::FILE* file = CreatePrivateFile(path);
    if (!file) Fail("Unable to open vault backup file for writing");
    if (WriteAndClose(file, text)) {
        SyncDirectoryEntry(path.parent_path());
        return;
    }
    RemovePath(path);
    Fail("Failed while writing vault backup file");
}

} // namespace

uint256 ParseP2QRAddress(const std::string& address)
{
    const TxDestination destination = ParseAddressParam(address);
    const auto* p2qr = std::get_if<QuorvaneP2QRDestination>(&destination);
    // get_if yields null for every other kind of destination, so a valid address of another type
    // is refused here too.
    if (!p2qr) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Address is not a native ZEMT P2QR address");
    }
    return p2qr->program;
}

UniValue BuildVaultBackupPackage(const CWallet& wallet, const uint256& program)
{
    // Covers both an address the wallet has no spend information for and a P2QR address that is
    // not multisig.
    const auto vault = wallet.GetP2QRSpendInfo(GetScriptForP2QR(program));
    if (!vault || !vault->multisig) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 "Address is not a ZEMT P2QR multisig vault address");
    }
    UniValue signers = UniValue::Array();
    size_t seeds = 0;
    for (const uint256& signer : vault->signer_programs) {
        // signers.size() is read before the append, so each entry's signer_index is its position
        // in the stored policy.
        signers.Append(DescribeSigner(wallet, signer, signers.size()));
        if (signers[signers.size() - 1].Find("seed")) ++seeds;
    }

    UniValue package = UniValue::Object();
    package.Add("type", PACKAGE_TYPE);
    package.Add("version", 2);
    package.Add("address", AddressOf(program));
    package.Add("vault_address", AddressOf(program));
    package.Add("p2qr_program", BytesToHex(program));
    package.Add("vault_program", BytesToHex(program));
    package.Add("scriptPubKey", BytesToHex(vault->script));
    package.Add("required", vault->required);
    package.Add("total", vault->signer_programs.size());
    AddSigners(package, vault->signer_programs);
    package.Add("local_signers", std::move(signers));
    package.Add("local_signer_seeds", seeds);
    AddKeyCounts(package, seeds, vault->required);
    AddMiningForm(package, program);
    return package;
}

UniValue ImportVaultBackupPackage(CWallet& wallet, const UniValue& package, const std::string& label)
{
    const P2QRSignerPolicy policy = ReadPolicy(package);
    // Depends only on the approvals and the sorted signers, so the vault is identified by its
    // policy and not by what the package calls it.
    const uint256 program = ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs);
    const std::string program_hex = BytesToHex(program);

    UniValue imported;
    // Seeds, policy and label share one batch. Refusals leave the lambda as exceptions with their
    // own message, while a failed store returns false and becomes the general error below.
    const bool stored = RunWithinTxn(wallet.Database(), "vault import", [&](WalletBatch& batch) {
        imported = ImportSigners(wallet, batch, package, label, policy.signer_programs);
        const UniValue& claimed = package["vault_program"];
        // A missing, non-string or empty claim is let through, as the computed program is used
        // either way. The comparison is on text, so the claim must be spelled just as BytesToHex
        // writes it.
        if (claimed.IsString() && !claimed.get_str().empty() && claimed.get_str() != program_hex) {
            RefuseBackup("Vault backup program mismatch: backup has " + claimed.get_str() + " but computed " +
                         program_hex + " from signer address policy");
        }
        // A label from the caller replaces the present name. Without one the present name stays,
        // or a new vault is named after the first 12 hex digits of its program.
        const std::string vault_label =
            label.empty() ? CurrentLabelOr(wallet, program, "Quorvane Vault " + program_hex.substr(0, 12))
                          : label;
        return wallet.GetOrCreateP2QRKeyManager().AddMultisigPolicy(batch, program, policy) &&
               wallet.StoreAddressBookEntryInBatch(batch, QuorvaneP2QRDestination{program}, vault_label,
                                                   AddressPurpose::RECEIVE);
    });
    if (!stored) Fail("Failed to import Quorvane P2QR multisig vault policy");
    // What the wallet paid into the vault before counts now.
    wallet.ResetCachedAmounts();
    return ReportImport(program, policy, std::move(imported));
}

UniValue WriteVaultBackupFile(const CWallet& wallet, const std::string& address,
                              const std::filesystem::path& path)
{
    // Held from the unlock check to the end of the write, so the wallet cannot be locked by
    // another thread between that check and the reading of the seeds.
    const UniqueLock lock{wallet.m_wallet_mutex};
    RequireUnlockedWallet(wallet);
    const uint256 program = ParseP2QRAddress(address);
    std::error_code ignored;
    // symlink_status does not follow links, so even a link to a missing target counts as existing.
    // Checking first also means that no seeds are gathered for a file that will not be written.
    if (std::filesystem::exists(std::filesystem::symlink_status(path, ignored))) {
        RefuseBackup("Vault backup file already exists");
    }
    const UniValue package = BuildVaultBackupPackage(wallet, program);
    WriteNewFile(path, package.Write(2) + "\n");

    UniValue report = UniValue::Object();
    report.Add("type", "quorvane_p2qr_multisig_vault_backup_file");
    report.Add("filename", path.string());
    // Copies selected fields only. local_signers is left out, so the reply gives the number of
    // seeds and not the seeds themselves, which go to the file alone.
    for (const char* name :
         {"vault_address", "vault_program", "required", "total", "local_signer_seeds",
          "has_local_signing_key", "can_spend_without_external_signers", "mining_address"}) {
        report.Add(name, package[name]);
    }
    return report;
}

UniValue ReadVaultBackupFile(CWallet& wallet, const std::filesystem::path& path,
                             const std::function<std::string()>& label)
{
    // Applies even to a package without seeds, and comes before the file is looked at.
    if (wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        Fail("Cannot import ZEMT P2QR vault backups to a wallet with private keys disabled");
    }
    const UniqueLock lock{wallet.m_wallet_mutex};
    RequireUnlockedWallet(wallet);
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored)) RefuseBackup("Vault backup file does not exist");
    // Directories, pipes and devices are not opened at all; they end in the same error as a file
    // that cannot be read.
    const bool is_file = std::filesystem::is_regular_file(path, ignored);
    const auto [is_read, text] =
        is_file ? ReadWholeFile(path, MAX_PACKAGE_SIZE) : std::pair{false, std::string{}};
    if (!is_read) Fail("Unable to open vault backup file for reading");
    const auto package = UniValue::Parse(text);
    if (!package || !package->IsObject()) RefuseBackup("Invalid vault backup JSON file");

    // The label is asked for only once the file has parsed as an object, so problems with the file
    // are reported ahead of any error that label() raises.
    UniValue report = ImportVaultBackupPackage(wallet, *package, label());
    report.Add("filename", path.string());
    return report;
}

} // namespace wallet
