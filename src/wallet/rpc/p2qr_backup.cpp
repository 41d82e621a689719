// Methods that carry P2QR seeds and whole vaults from wallet to wallet.
#include "address/address_text.h"
#include "crypto/mldsa87.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "script/p2qr_scripts.h"
#include "util/format.h"
#include "util/hex.h"
#include "wallet/rpc/vault_backup.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <array>

namespace wallet {

namespace {

using Type = RPCResult::Type;

// Stands between the name and the text of a result member. A member without it is declared as
// required, and ImportedVaultMembers takes the same flag as a parameter, so that one list can
// serve both meanings.
constexpr bool OPTIONAL = true;

// Common report for showing a seed and for importing one; only the type text differs. Address and
// output script are both derived from the program, so the three can't disagree. The seed is passed
// separately and is not checked against the program, so the caller must hand over a matching pair.
// The result holds the seed as readable hex and must be handled as a secret.
UniValue DescribeSeed(const char* type, const uint256& program, std::span<const unsigned char> seed)
{
    UniValue result = UniValue::Object();
    result.Add("type", type);
    result.Add("address", DestinationToAddress(QuorvaneP2QRDestination{program}));
    result.Add("seed", BytesToHex(seed));
    result.Add("p2qr_program", BytesToHex(program));
    result.Add("scriptPubKey", BytesToHex(GetScriptForP2QR(program)));
    return result;
}

// Without seeds.
UniValue SummarizeVault(const CWallet& wallet, const uint256& program)
{
    // Builds the whole package, then copies a fixed list of members out of it. Anything else in
    // the package stays out of the reply, including members that may be added to it later.
    const UniValue package = BuildVaultBackupPackage(wallet, program);
    UniValue result = UniValue::Object();
    result.Add("type", "quorvane_p2qr_multisig_vault_backup_available");
    // These names have to match both the members of the package and those declared in
    // dumpquorvanep2qrseed, so a change to the list needs a change there too. By that declaration
    // local_signer_seeds is a number, not the seeds themselves.
    for (const char* name : {"address", "vault_address", "p2qr_program", "vault_program", "scriptPubKey",
                             "required", "total", "local_signer_seeds", "has_local_signing_key",
                             "can_spend_without_external_signers", "mining_address"}) {
        result.Add(name, package[name]);
    }
    result.Add("warning", "This is a multisig vault address. Use dumpquorvanevaultbackup to export the full "
                          "vault backup package to a file.");
    return result;
}

// Answers in one of two ways. A single-key address gives its seed, and a vault address gives a
// summary, since a vault is spent with the seeds of several signers and has no single seed to
// show.
UniValue DumpSeed(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Asked with the mutex already held, so that the test and the reading of the seed form one
    // step. It stands before the two cases part, so the summary of a vault needs an unlocked
    // wallet as well.
    RequireUnlockedWallet(*wallet);
    const uint256 program = ParseP2QRAddress(call.ArgOrDefault<std::string>("address"));
    const auto info = wallet->GetP2QRSpendInfo(GetScriptForP2QR(program));
    // The address alone does not tell a vault from a single key, as both are a P2QR program. The
    // wallet's spend data decide. If the wallet knows nothing about the script, info is empty and
    // the call goes on to the seed lookup, which then reports that the seed is not known.
    if (info && info->multisig) return SummarizeVault(*wallet, program);
    SecureBytes seed;
    if (!wallet->GetP2QRSeed(program, seed)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Private seed for ZEMT P2QR address is not known");
    }
    return DescribeSeed("quorvane_p2qr_seed", program, seed);
}

// Takes one argument in two forms: a vault package as JSON text, or a single seed as hex. The
// forms part after the checks on the wallet and the label, so these hold for both, and each form
// ends in a report of its own.
UniValue ImportSeed(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // A wallet without private keys has no place for a seed. The test comes before the argument is
    // read, so a vault package is refused in such a wallet too.
    if (wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                 "Cannot import ZEMT P2QR seeds to a wallet with private keys disabled");
    }
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);
    // Parsed before anything is stored, so a bad label leaves the wallet unchanged.
    const std::string label = ParseLabelParam(call["label"]);

    const std::string& text = call.ArgOrDefault<std::string>("seed_or_backup");
    // No hex string starts with a brace, so the first character is enough to tell the two forms
    // apart.
    if (text.starts_with('{')) {
        const auto package = UniValue::Parse(text);
        if (!package) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid vault backup JSON string");
        // Entered with the wallet's mutex held and the wallet unlocked. Its report goes back as it
        // is, without passing through DescribeSeed, and is the reason why the help declares the
        // vault members.
        return ImportVaultBackupPackage(*wallet, *package, label);
    }

    const std::vector<unsigned char> seed = ParseHexValue(call["seed_or_backup"], "seed");
    // Decoding alone does not settle the length. A seed of 32 bytes is 64 hex digits, and a
    // shorter or longer one is refused here, before a transaction is opened.
    if (seed.size() != MLDSA87_SEED_SIZE) {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            tinyformat::formatString("ZEMT P2QR seed must be %u bytes", MLDSA87_SEED_SIZE));
    }
    // Filled by ImportP2QRSeed inside the callback, through the reference capture. It means
    // something only once stored is true, so the check has to stay ahead of DescribeSeed.
    uint256 program;
    // Seed and label go through one batch within one database transaction, so that the wallet file
    // does not end up with a part of them. A false from the callback comes back as stored and
    // becomes the error below.
    const bool stored = RunWithinTxn(wallet->Database(), "P2QR seed import", [&](WalletBatch& batch) {
        return wallet->ImportP2QRSeed(batch, seed, label, program);
    });
    if (!stored) throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Failed to import ZEMT P2QR seed");
    return DescribeSeed("quorvane_p2qr_seed_import", program, seed);
}

// What follows the type in a report about an imported vault.
std::vector<RPCResult> ImportedVaultMembers(bool optional)
{
    return {
        {Type::STR, "vault_address", optional, "The restored vault address"},
        {Type::STR_HEX, "vault_program", optional, "The restored vault program"},
        {Type::NUM, "required", optional, "Required approvals"},
        {Type::NUM, "total", optional, "Total signers"},
        {Type::NUM, "imported_local_signer_seeds", optional,
         "Number of local signer seeds imported from the backup"},
        {Type::ARR,
         "imported_local_signers",
         optional,
         "The signers whose seeds were imported",
         {{Type::OBJ,
           "",
           "",
           {{Type::NUM, "signer_index", "The signer's position among all signers"},
            {Type::STR, "address", "The signer's address"},
            {Type::STR, "signer_address", "The same"},
            {Type::STR_HEX, "p2qr_program", "The signer's 32-byte P2QR program"},
            {Type::STR_HEX, "signer_program", "The same"},
            {Type::STR_HEX, "scriptPubKey", "The signer's output script"},
            {Type::STR, "backup_signer_address", OPTIONAL, "The address as the backup has it"},
            {Type::STR, "backup_signer_program", OPTIONAL, "The program as the backup has it"},
            {Type::STR, "backup_pubkey", OPTIONAL, "The public key as the backup has it"}}}}},
        {Type::BOOL, "has_local_signing_key", optional,
         "Whether at least one local signer seed was restored"},
        {Type::BOOL, "can_spend_without_external_signers", optional,
         "Whether this restored wallet has enough local seeds to spend without external signers"},
        {Type::ARR,
         "signer_programs",
         optional,
         "The P2QR programs of all signers",
         {{Type::STR_HEX, "", "A signer's program"}}},
        {Type::ARR,
         "signer_addresses",
         optional,
         "The addresses of all signers, in the same order",
         {{Type::STR, "", "A signer's address"}}},
        {Type::STR, "mining_address", optional, "The P2SH-carried mining compatibility address"},
        {Type::STR, "mining_type", optional, "The form of the mining address"},
        {Type::STR_HEX, "mining_redeemScript", optional, "The redeem script of the mining address"},
        {Type::STR_HEX, "mining_scriptPubKey", optional, "The output script of the mining address"},
    };
}

// Takes both lists by value, so callers can write the first one in braces on the spot. It is
// extended in place and moved out on return. The order is kept: the members of the first list,
// then those of the second, which is also the order in the help text.
std::vector<RPCResult> Joined(std::vector<RPCResult> first, std::vector<RPCResult> second)
{
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

} // namespace

// One result layout covers both answers of DumpSeed. The type, address, p2qr_program and
// scriptPubKey members occur in either and are required. The others belong to one answer only and
// are optional: seed comes with a single key, while the vault members and the warning come with a
// summary. A member added to DescribeSeed or SummarizeVault has to be declared here too.
RPCHelpMan dumpquorvanep2qrseed()
{
    return {
        "dumpquorvanep2qrseed",
        "\nReveals the 32-byte seed corresponding to a native ZEMT P2QR ML-DSA-87 signer address.\n"
        "It opens this address alone. What is left of a payment goes to another one, with another seed.\n"
        "If the address is a ZEMT P2QR multisig vault address, returns a compact summary and points users to "
        "dumpquorvanevaultbackup.\n",
        {{"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
          "The native ZEMT P2QR signer or vault address"}},
        ObjectResult(
            {{Type::STR, "type", "quorvane_p2qr_seed or quorvane_p2qr_multisig_vault_backup_available"},
             {Type::STR, "address", "The native ZEMT P2QR address"},
             {Type::STR_HEX, "seed", OPTIONAL,
              "The 32-byte ML-DSA-87 seed, only for single-key signer addresses"},
             {Type::STR, "vault_address", OPTIONAL, "The vault address"},
             {Type::STR_HEX, "p2qr_program", "The 32-byte P2QR pubkey commitment or vault program"},
             {Type::STR_HEX, "vault_program", OPTIONAL, "The vault program"},
             {Type::STR_HEX, "scriptPubKey", "The native ZEMT P2QR scriptPubKey"},
             {Type::NUM, "required", OPTIONAL, "Required approvals"},
             {Type::NUM, "total", OPTIONAL, "Total signers"},
             {Type::NUM, "local_signer_seeds", OPTIONAL, "Signer seeds that this wallet holds"},
             {Type::BOOL, "has_local_signing_key", OPTIONAL,
              "Whether this wallet holds at least one signer seed"},
             {Type::BOOL, "can_spend_without_external_signers", OPTIONAL,
              "Whether this wallet holds enough signer seeds to spend alone"},
             {Type::STR, "mining_address", OPTIONAL, "The P2SH-carried mining compatibility address"},
             {Type::STR, "warning", OPTIONAL, "How to back up a vault"}}),
        BothExamples("dumpquorvanep2qrseed", "\"zeqr1...\""),
        DumpSeed,
    };
}

// Only the type is required in the result, because the two forms of the argument lead to different
// reports. A plain seed gives type, address, seed, p2qr_program and scriptPubKey, and none of the
// members from ImportedVaultMembers, which are therefore joined in as optional.
RPCHelpMan importquorvanep2qrseed()
{
    return {
        "importquorvanep2qrseed",
        "\nImports a native ZEMT P2QR ML-DSA-87 signer seed, or restores a ZEMT P2QR multisig vault backup "
        "package from a JSON string.\n"
        "For normal vault backups, prefer importquorvanevaultbackup so users do not need to paste giant JSON "
        "blobs.\n"
        "Coins that were paid to it before are found by rescanblockchain, which must be called afterwards.\n"
        "Requires a new wallet backup.\n",
        {{"seed_or_backup", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
          "Either a 32-byte seed hex string, or a vault backup JSON string"},
         {"label", RPCArg::Type::STR, RPCArg::Default{""}, "An optional label"}},
        RPCResult{
            Type::OBJ, "", "",
            Joined({{Type::STR, "type", "quorvane_p2qr_seed_import or quorvane_p2qr_multisig_vault_import"},
                    {Type::STR, "address", OPTIONAL,
                     "The imported native ZEMT P2QR signer or restored vault address"},
                    {Type::STR_HEX, "seed", OPTIONAL, "The imported 32-byte ML-DSA-87 seed"},
                    {Type::STR_HEX, "p2qr_program", OPTIONAL,
                     "The 32-byte P2QR pubkey commitment or restored vault program"},
                    {Type::STR_HEX, "scriptPubKey", OPTIONAL, "The native ZEMT P2QR scriptPubKey"}},
                   ImportedVaultMembers(OPTIONAL))},
        BothExamples("importquorvanep2qrseed",
                     "\"7c4e19a35b0d82f6e3917ac05d4b28f1c6a09e3d7b5f14286ec3a9d0b7f25e41\""),
        ImportSeed,
    };
}

// The declared reply names the file and describes the vault, but has only the number of seeds in
// it. The seeds themselves belong to the file, so it is the file that has to be kept secret.
RPCHelpMan dumpquorvanevaultbackup()
{
    return {
        "dumpquorvanevaultbackup",
        "\nWrites a ZEMT P2QR multisig vault backup package to a local file.\n"
        "This is the preferred way to back up vaults. It avoids copying giant JSON blobs through the "
        "console.\n",
        {{"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
          "The native ZEMT P2QR multisig vault address"},
         {"filename", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The destination backup filename"}},
        ObjectResult({{Type::STR, "type", "quorvane_p2qr_multisig_vault_backup_file"},
                      {Type::STR, "filename", "The written backup filename"},
                      {Type::STR, "vault_address", "The backed up vault address"},
                      {Type::STR_HEX, "vault_program", "The backed up vault program"},
                      {Type::NUM, "required", "Required approvals"},
                      {Type::NUM, "total", "Total signers"},
                      {Type::NUM, "local_signer_seeds", "Local signer seeds included in this backup"},
                      {Type::BOOL, "has_local_signing_key",
                       "Whether this wallet included at least one local signer seed"},
                      {Type::BOOL, "can_spend_without_external_signers",
                       "Whether this backup has enough local signer seeds to spend without external signers"},
                      {Type::STR, "mining_address", "The P2SH-carried mining compatibility address"}}),
        RPCExampleText{FormatCliExample("dumpquorvanevaultbackup",
                                        "\"zeqr1...\" \"/home/user/vault.quorvanevaultbackup.json\"") +
                       FormatRpcCurlExample("dumpquorvanevaultbackup",
                                            "\"zeqr1...\", \"/home/user/vault.quorvanevaultbackup.json\"")},
        [](const RPCCall& call) -> UniValue {
            // The mutex is not taken here, in contrast to DumpSeed, so WriteVaultBackupFile is
            // entered without it. A lock added at this place would be held for as long as the file
            // is being written.
            const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
            return WriteVaultBackupFile(*wallet, call.ArgOrDefault<std::string>("address"),
                                        call.ArgOrDefault<std::string>("filename"));
        },
    };
}

// A file of this kind always stands for a vault, so the members that were optional for
// importquorvanep2qrseed are required here, by way of !OPTIONAL. Within each imported signer the
// three backup_ members stay optional, as they don't follow the parameter.
RPCHelpMan importquorvanevaultbackup()
{
    return {
        "importquorvanevaultbackup",
        "\nRestores a ZEMT P2QR multisig vault backup package from a local file.\n"
        "Coins that were paid to the vault before are found by rescanblockchain, which must be called "
        "afterwards.\n",
        {{"filename", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The vault backup filename"},
         {"label", RPCArg::Type::STR, RPCArg::Default{""}, "An optional label for the restored vault"}},
        ObjectResult(Joined({{Type::STR, "type", "quorvane_p2qr_multisig_vault_import"},
                             {Type::STR, "address", "The restored vault address"},
                             {Type::STR_HEX, "p2qr_program", "The restored vault program"},
                             {Type::STR_HEX, "scriptPubKey", "The native ZEMT P2QR scriptPubKey"},
                             {Type::STR, "filename", "The vault backup filename"}},
                            ImportedVaultMembers(!OPTIONAL))),
        RPCExampleText{
            FormatCliExample("importquorvanevaultbackup",
                             "\"/home/user/vault.quorvanevaultbackup.json\" \"Restored Vault\"") +
            FormatRpcCurlExample("importquorvanevaultbackup",
                                 "\"/home/user/vault.quorvanevaultbackup.json\", \"Restored Vault\"")},
        [](const RPCCall& call) -> UniValue {
            // As with the dump, the wallet is handed on without its mutex held, so reading the
            // file does not by itself block other users of the wallet.
            const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
            // The label is passed as a callable, not as a string, so ReadVaultBackupFile decides
            // when it is parsed and thus when a bad label is reported. The lambda refers to call
            // and must not be kept beyond this handler.
            return ReadVaultBackupFile(*wallet, call.ArgOrDefault<std::string>("filename"),
                                       [&] { return ParseLabelParam(call["label"]); });
        },
    };
}

} // namespace wallet
