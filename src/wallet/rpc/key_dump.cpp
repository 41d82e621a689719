/*
 * Writes the private keys and scripts of a legacy wallet to a new text file on the server, and
 * converts labels to and from the form they have there. The handler waits for the chain, locks the
 * wallet, composes the whole text in memory and only then creates the file. The text holds a
 * header, the master key if known, the keys, the scripts and an end mark, in this order. Wallet
 * and key store stay locked while it is composed, so all parts show one state.
 */
#include "wallet/rpc/key_dump.h"

#include "address/address_text.h"
#include "address/output_type.h"
#include "rpc/framework/help_text.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/hex.h"
#include "util/paths.h"
#include "util/secret_allocators.h"
#include "util/version.h"
#include "wallet/rpc/import_helpers.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <filesystem>
#include <vector>

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

using DumpText = std::basic_string<char, std::char_traits<char>, cleansing_allocator<char>>;

std::string BlockLines(const CWallet& wallet)
{
    return tinyformat::formatString("# * Best block at time of backup was %i (%s),\n#   mined on %s\n",
                                    wallet.GetLastBlockHeight(), wallet.GetLastBlockHash().ToString(),
                                    FormatUtcDateTime(TimesOfLastBlock(wallet).block));
}

std::string MasterKeyLine(const LegacyDataSPKM& keys)
{
    CKey seed;
    // A wallet without an HD seed, or without the seed's private key, gets no such line.
    if (keys.ActiveChain().seed_id.IsNull() || !keys.GetKey(keys.ActiveChain().seed_id, seed)) return "";
    ExtKey master_key;
    master_key.InitFromSeed(seed);
    return "# extended private masterkey: " + ExtKeyToString(master_key) + "\n\n";
}

// For keys without an address book entry. The order of the tests matters: the active seed is
// sorted out first, so a key with path "s" further down must be a former seed. Whatever matches
// nothing is taken for change.
std::string RoleWithoutLabel(const LegacyDataSPKM& keys, const CKeyID& id, const KeyMetadata& metadata)
{
    if (id == keys.ActiveChain().seed_id) return "hdseed=1";
    if (keys.PooledKeys().contains(id)) return "reserve=1";
    if (metadata.hdKeypath == "s") return "inactivehdseed=1";
    return "change=1";
}

// Wallets of legacy keys have no address of the newer types.
TxDestination DefaultDestination(const CWallet& wallet, const CPubKey& pubkey)
{
    // A wallet set to BECH32M, for example, gets the LEGACY form here.
    const OutputType type = wallet.m_settings.address_type;
    const bool has_form = type == OutputType::P2SH_SEGWIT || type == OutputType::BECH32;
    return DestinationForPubKey(pubkey, has_form ? type : OutputType::LEGACY);
}

// The role of the key, and its addresses as a comment.
std::string DescribeKey(const CWallet& wallet, const LegacyDataSPKM& keys, const CKeyID& id,
                        const CPubKey& pubkey)
{
    const auto known = keys.KeyMetadataMap().find(id);
    // A key without metadata gets an empty record, and so no key path at the end of its line.
    const KeyMetadata metadata = known == keys.KeyMetadataMap().end() ? KeyMetadata{} : known->second;

    std::string role;
    std::string addresses;
    // One key can have several address forms in the address book. All those found are listed,
    // separated by commas, while the role keeps the label of the last one.
    for (const TxDestination& destination : AllDestinationsForPubKey(pubkey)) {
        const AddressBookEntry* const entry = wallet.LookupAddressBookEntry(destination);
        if (!entry) continue;
        // An entry without a label still counts as found and is written with an empty one.
        role = std::string{DUMP_LABEL_FIELD} + EscapeDumpLabel(entry->label.value_or(""));
        addresses += (addresses.empty() ? "" : ",") + DestinationToAddress(destination);
    }
    if (addresses.empty()) {
        role = RoleWithoutLabel(keys, id, metadata);
        addresses = DestinationToAddress(DefaultDestination(wallet, pubkey));
    }
    std::string text = role + " # addr=" + addresses;
    if (metadata.has_key_origin) {
        text += " hdkeypath=" + KeyPathToString(metadata.origin.path, /*apostrophe=*/true);
    }
    return text + "\n";
}

void AppendKeys(DumpText& text, const CWallet& wallet, const LegacyDataSPKM& keys)
{
    std::vector<KeyBirthOrder> births;
    // Turned from id and time into time and id, so that the list can be sorted in the order of
    // KeyBirthOrder.
    for (const auto& [id, time] : wallet.GetKeyBirthTimes()) births.push_back({time, id});
    std::ranges::sort(births);
    for (const auto& [time, id] : births) {
        CKey key;
        // Birth times can include keys without a private key here; they get no line.
        if (!keys.GetKey(id, key)) continue;
        text += PrivKeyToWif(key);
        text += " " + FormatUtcDateTime(time) + " " + DescribeKey(wallet, keys, id, key.ComputePubKey());
    }
}

void AppendScripts(DumpText& text, const LegacyDataSPKM& keys)
{
    for (const ScriptId& id : keys.ListScriptIds()) {
        CScript script;
        if (!keys.LookupScript(id, script)) continue;
        const auto metadata = keys.ScriptMetadataMap().find(id);
        // A plain 0 marks an unknown creation time.
        const std::string time = metadata == keys.ScriptMetadataMap().end()
                                     ? "0"
                                     : FormatUtcDateTime(metadata->second.create_time);
        // The script's id already is its hash, so the address is made from it without hashing
        // again.
        text += BytesToHex(script) + " " + time +
                " script=1 # addr=" + DestinationToAddress(ScriptHash{Blob160{id}}) + "\n";
    }
}

DumpText ComposeDump(const CWallet& wallet, const LegacyDataSPKM& keys)
{
    // The caller already holds the wallet's mutex, which BlockLines needs for the last block.
    const UniqueLock lock{keys.StoreMutex()};
    DumpText text{"# Wallet dump created by "};
    text += std::string{PRODUCT_NAME} + " " + FullVersionString() + "\n# * Created on " +
            FormatUtcDateTime(GetMockableTimeSeconds()) + "\n" + BlockLines(wallet) +
            "# * The keys of post-quantum addresses are not in this file, only in backups of the wallet\n\n";
    text += MasterKeyLine(keys);
    AppendKeys(text, wallet, keys);
    text += "\n";
    AppendScripts(text, keys);
    text += "\n# End of dump\n";
    return text;
}

UniValue DumpWallet(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const LegacyScriptPubKeyMan& keys = RequireConstLegacyKeyManager(*wallet);
    // Must come before the lock: the wallet needs its mutex to process the blocks being waited
    // for.
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);

    const std::filesystem::path path =
        std::filesystem::absolute(PathFromUtf8String(call.ArgOrDefault<std::string>("filename")));
    const std::string path_text = PathToUtf8String(path);
    std::error_code ignored;
    // symlink_status looks at the link itself, so a link to a missing target also counts as
    // existing. If the status cannot be read, this test passes and creating the file decides.
    if (std::filesystem::exists(std::filesystem::symlink_status(path, ignored))) {
        Refuse(RPC_INVALID_PARAMETER,
               path_text +
                   " already exists. If you are sure this is what you want, move it out of the way first");
    }
    // Composed before the file is created, so an exception on the way leaves no empty file behind.
    const DumpText text = ComposeDump(*wallet, keys);
    std::FILE* const file = CreatePrivateFile(path);
    if (!file) Refuse(RPC_INVALID_PARAMETER, "Cannot open wallet dump file");
    if (!WriteAndClose(file, text)) {
        // A partial dump could be mistaken for a full backup, and would also block the next try
        // under this name.
        RemovePath(path);
        Refuse(RPC_WALLET_ERROR, "Failed while writing wallet dump file");
    }
    // The name of a new file is kept in its directory, which has to reach the disk as well as the
    // contents.
    SyncDirectoryEntry(path.parent_path());

    UniValue result = UniValue::Object();
    result.Add("filename", path_text);
    return result;
}

// Spaces separate the fields of a line and '%' starts an escape, so neither is plain. The byte is
// unsigned so that those from 0x80 on are not negative.
bool IsPlainInLabels(unsigned char byte) { return byte > 0x20 && byte < 0x80 && byte != '%'; }

} // namespace

// Works byte by byte: "my 5%" becomes "my%205%25". Bytes of UTF-8 text beyond ASCII are each
// escaped on their own.
std::string EscapeDumpLabel(std::string_view label)
{
    std::string text;
    for (const char character : label) {
        const unsigned char byte = character;
        if (IsPlainInLabels(byte)) {
            text += character;
        } else {
            text += "%" + BytesToHex({&byte, 1});
        }
    }
    return text;
}

std::string UnescapeDumpLabel(std::string_view text)
{
    std::string label;
    for (size_t i = 0; i < text.size(); ++i) {
        // A '%' with fewer than two characters after it is kept as it is: "a%2" stays "a%2".
        if (text[i] == '%' && i + 2 < text.size()) {
            // Other characters than digits give what they always gave.
            const int high = static_cast<signed char>(text[i + 1]);
            const int low = static_cast<signed char>(text[i + 2]);
            // Letters have bit 6 set, so the shift gives 1 and adds 9; digits add 0. For "c3",
            // 0x63 + 9 is 0x6c, shifted 0x6c0, and with 3 it is 0x6c3; the cast keeps 0xc3.
            label += static_cast<char>(((high + 9 * (high >> 6)) << 4) | ((low & 0x0f) + 9 * (low >> 6)));
            i += 2;
        } else {
            label += text[i];
        }
    }
    return label;
}

// A relative filename is resolved against the working directory of the server, not of the caller,
// hence the advice to give an absolute path and the full path in the reply.
RPCHelpMan dumpwallet()
{
    return {
        "dumpwallet",
        "\nDumps all wallet keys in a human-readable format to a server-side file. This does not allow "
        "overwriting existing files.\nImported scripts are included in the dumpfile, but corresponding "
        "BIP173 addresses, etc. may not be added automatically by importwallet.\nNote that if your wallet "
        "contains keys which are not derived from your HD seed (e.g. imported keys), these are not covered "
        "by\nonly backing up the seed itself, and must be backed up too (e.g. ensure you back up the whole "
        "dumpfile).\nThe keys of post-quantum addresses are not in the dumpfile: back the wallet up with "
        "\"backupwallet\".\nNote: This command is only compatible with legacy wallets.\n",
        {{"filename", RPCArg::Type::STR, Presence::REQUIRED,
          "The filename with path (absolute path recommended)"}},
        ObjectResult({{Type::STR, "filename", "The filename with full absolute path"}}),
        BothExamples("dumpwallet", "\"test\""),
        DumpWallet,
    };
}

} // namespace wallet
