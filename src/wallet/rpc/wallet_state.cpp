/*
 * Reports and changes the state of a whole wallet: its summary, version, flags and its move to
 * descriptors. Each public function at the end returns a method's description with its handler
 * from the unnamed namespace, and the handler finds its wallet or name through the request. The
 * description and the handler have to agree: a member that the handler may leave out must be
 * marked optional. Refusals are thrown as error objects, except that a failed version upgrade is
 * told inside the result.
 */
#include "codec/json_encoding.h"
#include "rpc/framework/help_text.h"
#include "util/checks.h"
#include "util/paths.h"
#include "util/steady_time.h"
#include "wallet/balances.h"
#include "wallet/migration.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <chrono>

using tinyformat::formatString;

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// ---- getwalletinfo ----

UniValue ScanDetails(const ScanState& scan)
{
    // The result is either the plain value false or an object, which is why the description of
    // "scanning" turns off its type check.
    if (!scan.scanning) return false;
    // A steady clock is not moved by changes of the system's time, so the duration cannot jump or
    // turn negative when somebody sets the clock.
    const auto duration = std::chrono::steady_clock::now() - scan.start.load();
    UniValue details = UniValue::Object();
    // The cast cuts off fractions: after 59.9 seconds it reports 59.
    details.Add("duration", std::chrono::duration_cast<std::chrono::seconds>(duration).count());
    details.Add("progress", scan.progress.load());
    return details;
}

void AddKeyPoolDetails(UniValue& info, const CWallet& wallet)
{
    // Read once and used twice, so that the two sizes add up to the whole pool. With 2000 keys,
    // 1000 of them external, both members show 1000. The subtraction is unsigned and relies on the
    // external keys being part of the whole count.
    const size_t external_count = wallet.ExternalKeyPoolCount();
    // No known time means no member, rather than a zero that would read as 1970.
    if (const std::optional<int64_t> oldest = wallet.OldestKeyPoolTime()) info.Add("keypoololdest", *oldest);
    info.Add("keypoolsize", external_count);
    // A wallet whose version lacks the split gets no internal member; its external keys serve for
    // change too.
    if (wallet.CanSupportFeature(FEATURE_HD_SPLIT)) {
        info.Add("keypoolsize_hd_internal", wallet.KeyPoolSize() - external_count);
    }
}

UniValue GetWalletInfo(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Comes before the mutex is taken. Waiting with it held would keep every other user of the
    // mutex out of the wallet for as long as the wait lasts.
    wallet->WaitUntilChainSynced();
    // One lock spans the whole report, so that the balances, the counts and the last block belong
    // to the same moment. The helpers called below rely on it too.
    const UniqueLock lock{wallet->m_wallet_mutex};
    const Balance balance = ComputeBalance(*wallet);
    UniValue info = UniValue::Object();
    info.Add("walletname", wallet->GetName());
    info.Add("walletversion", wallet->GetVersion());
    info.Add("format", wallet->Database().FormatName());
    info.Add("balance", AmountToUniv(balance.mine_trusted));
    info.Add("unconfirmed_balance", AmountToUniv(balance.mine_untrusted_pending));
    info.Add("immature_balance", AmountToUniv(balance.mine_immature));
    info.Add("txcount", wallet->Transactions().size());
    AddKeyPoolDetails(info, *wallet);
    // A wallet may be locked before its time.
    if (wallet->HasMasterKeys()) {
        // Locked keys replace the stored time by 0, the value that the description promises for a
        // locked wallet.
        const std::chrono::seconds relock_time{wallet->IsKeysLocked() ? 0 : wallet->m_relock_time.load()};
        info.Add("unlocked_until", TimeOfDayAt(relock_time).count());
    }
    info.Add("paytxfee", AmountToUniv(wallet->m_settings.pay_fee_rate.FeePerKvB()));
    // The pointer is null for a wallet without a legacy manager, and the seed id is null when no
    // HD seed is active. Both must be tested before the id is shown, in this order.
    const LegacyScriptPubKeyMan* legacy = wallet->LegacyKeyManager();
    if (legacy && !legacy->ActiveChain().seed_id.IsNull()) {
        info.Add("hdseedid", legacy->ActiveChain().seed_id.ToString());
    }
    info.Add("private_keys_enabled", !wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS));
    info.Add("avoid_reuse", wallet->IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE));
    info.Add("scanning", ScanDetails(wallet->Scan()));
    info.Add("descriptors", wallet->IsWalletFlagSet(WALLET_FLAG_DESCRIPTORS));
    info.Add("external_signer", wallet->IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER));
    info.Add("blank", wallet->IsWalletFlagSet(WALLET_FLAG_BLANK_WALLET));
    // Left out when unknown, like the last block that follows.
    if (wallet->HasBirthTime()) info.Add("birthtime", wallet->BirthTime());
    PushLastProcessedBlock(info, *wallet);
    return info;
}

// ---- upgradewallet ----

UniValue UpgradeWalletVersion(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // An upgrade may generate new keys, which an encrypted wallet can store just while it is
    // unlocked.
    RequireUnlockedWallet(*wallet);
    // A missing version is passed on as 0; the method's help promises the latest version for that
    // case.
    const int requested = call.OptionalArg<int>("version").value_or(0);
    // Must be read before the upgrade. Compared with the version read afterwards, it tells an
    // upgrade from a call that had nothing to do.
    const int previous = wallet->GetVersion();
    bilingual_str refusal;
    const bool upgraded = wallet->UpgradeWallet(requested, refusal);
    const int current = wallet->GetVersion();

    UniValue result = UniValue::Object();
    result.Add("wallet_name", wallet->GetName());
    result.Add("previous_version", previous);
    result.Add("current_version", current);
    // A refusal does not throw: the client gets both versions and the reason in one object. So a
    // caller has to look for the "error" member, as the call itself succeeds.
    if (!upgraded) {
        const std::string& error = refusal.untranslated;
        // A refusal without a text would leave the client with an empty reason, so it counts as an
        // internal error.
        NONFATAL_CHECK(!error.empty());
        result.Add("error", error);
    } else if (previous == current) {
        // Reached just after success: equal versions mean that nothing was left to upgrade.
        result.Add("result", "Already at latest version. Wallet version unchanged.");
    } else {
        result.Add("result", formatString("Wallet upgraded successfully from version %i to version %i.",
                                          previous, current));
    }
    return result;
}

// ---- setwalletflag ----

constexpr const char* REUSE_CAVEAT{
    "You need to rescan the blockchain in order to correctly mark used destinations in the past. Until this "
    "is "
    "done, some destinations may be considered unused, even if the opposite is the case."};

// Names the flags that setwalletflag accepts. It filters by the same mask as ChangeableFlag, so
// that the help and the check cannot drift apart when a flag becomes changeable.
std::string ChangeableFlagNames()
{
    std::string names;
    for (const auto& [name, flag] : WALLET_FLAG_NAMES) {
        if ((flag & MUTABLE_WALLET_FLAGS) == 0) continue;
        // The separator goes in front of each name but the first: one name gives "a", two give "a,
        // b", and none gives an empty text.
        if (!names.empty()) names += ", ";
        names += name;
    }
    return names;
}

uint64_t ChangeableFlag(const std::string& name)
{
    // The projection compares the text of each pair with the name, exactly and with regard to
    // case.
    const auto entry =
        std::ranges::find(WALLET_FLAG_NAMES, name, [](const auto& known) { return known.first; });
    // Must come before the entry is read, since the end does not point to a pair. It also tells a
    // misspelt name from a flag that exists but is fixed.
    if (entry == WALLET_FLAG_NAMES.end()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Unknown wallet flag: " + name);
    }
    if ((entry->second & MUTABLE_WALLET_FLAGS) == 0) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Wallet flag is immutable: " + name);
    }
    return entry->second;
}

UniValue SetFlag(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const std::string& name = call.ArgOrDefault<std::string>("flag");
    // True unless the client says otherwise, so that a name alone turns a flag on.
    const bool value = call.ArgOrDefault<bool>("value");
    // Throws for an unknown or fixed flag, before the wallet is asked or changed.
    const uint64_t flag = ChangeableFlag(name);
    // Setting a flag to the state that it has is an error and not a silent success. A client that
    // repeats a call after a lost answer must expect this refusal.
    if (wallet->IsWalletFlagSet(flag) == value) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, formatString("Wallet flag is already set to %s: %s",
                                                                     value ? "true" : "false", name));
    }
    UniValue result = UniValue::Object();
    result.Add("flag_name", name);
    result.Add("flag_state", value);
    if (value) {
        wallet->SetWalletFlag(flag);
    } else {
        wallet->UnsetWalletFlag(flag);
    }
    // Turning the flag on marks no earlier use, hence the caveat. Turning it off, or changing
    // another flag, gives no warning.
    if (value && flag == WALLET_FLAG_AVOID_REUSE) result.Add("warnings", REUSE_CAVEAT);
    return result;
}

// ---- migratewallet ----

std::string NameToMigrate(const RPCCall& call)
{
    // The name may come from the path, from the argument or from both. An empty name counts as
    // given: "/wallet/" names the wallet without a name, so presence is tested and not length.
    const std::string* const argument = call.OptionalArg<std::string>("wallet_name");
    const std::optional<std::string> path_name = WalletNameFromRequestPath(call.request);
    if (!path_name && !argument) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Either RPC endpoint wallet or wallet_name parameter must be provided");
    }
    // Two names must be identical. With "/wallet/a" the argument "a" passes and "b" is refused,
    // since guessing could migrate the wrong wallet.
    if (path_name && argument && *argument != *path_name) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "RPC endpoint wallet and wallet_name parameter specify different wallets");
    }
    // Here at least one source is present, and if both are they are equal, so the choice does not
    // change the result and the argument is not null when it is read.
    return path_name ? *path_name : *argument;
}

UniValue MigrateWallet(const RPCCall& call)
{
    // The wallet is passed on by name and not looked up here, so GetWalletForJSONRPCRequest and
    // its refusals play no part in a migration.
    const std::string name = NameToMigrate(call);
    const std::string* const passphrase = call.OptionalArg<std::string>("passphrase");
    // A missing passphrase becomes an empty text. A wrong or needed one shows up as a failure of
    // the migration itself.
    const util::Outcome<MigrationResult> migrated =
        MigrateWalletToDescriptors(name, MakeSecureText(passphrase ? *passphrase : std::string{}),
                                   RequireWalletContext(call.request.context));
    if (!migrated) throw JSONRPCErrorObject(RPC_WALLET_ERROR, OutcomeErrorText(migrated).untranslated);
    UniValue result = UniValue::Object();
    result.Add("wallet_name", migrated->wallet_name);
    // Both further wallets are optional: a null pointer means that no such wallet came out of the
    // migration, and its name is then left out.
    if (migrated->watchonly_wallet) result.Add("watchonly_name", migrated->watchonly_wallet->GetName());
    if (migrated->solvables_wallet) result.Add("solvables_name", migrated->solvables_wallet->GetName());
    result.Add("backup_path", PathToUtf8String(migrated->backup_path));
    return result;
}

} // namespace

// The members marked true are those that GetWalletInfo adds under a condition: the oldest key, the
// internal pool, the time of locking, the seed, the birth time and the last block. A condition
// added there needs its mark here.
RPCHelpMan getwalletinfo()
{
    const std::string the_time = std::string{"the "} + UNIX_EPOCH_TIME;
    return {
        "getwalletinfo",
        "Returns an object containing various wallet state info.\n",
        {},
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "walletname", "the wallet name"},
                {Type::NUM, "walletversion", "the wallet version"},
                {Type::STR, "format", "the database format (bdb or sqlite)"},
                {Type::AMOUNT, "balance", "DEPRECATED. Identical to getbalances().mine.trusted"},
                {Type::AMOUNT, "unconfirmed_balance",
                 "DEPRECATED. Identical to getbalances().mine.untrusted_pending"},
                {Type::AMOUNT, "immature_balance", "DEPRECATED. Identical to getbalances().mine.immature"},
                {Type::NUM, "txcount", "the total number of transactions in the wallet"},
                {Type::TIMESTAMP, "keypoololdest", true,
                 the_time + " of the oldest pre-generated key in the key pool. Legacy wallets only."},
                {Type::NUM, "keypoolsize", "how many new keys are pre-generated (only counts external keys)"},
                {Type::NUM, "keypoolsize_hd_internal", true,
                 "how many new keys are pre-generated for internal use (used for change outputs, only "
                 "appears "
                 "if the wallet is using this feature, otherwise external keys are used)"},
                {Type::TIMESTAMP, "unlocked_until", true,
                 the_time + " until which the wallet is unlocked for transfers, or 0 if the wallet is locked "
                            "(only present for passphrase-encrypted wallets)"},
                {Type::AMOUNT, "paytxfee", "the transaction fee configuration, set in ZEMT/kvB"},
                {Type::STR_HEX, "hdseedid", true,
                 "the Hash160 of the HD seed (only present when HD is enabled)"},
                {Type::BOOL, "private_keys_enabled",
                 "false if privatekeys are disabled for this wallet (enforced watch-only wallet)"},
                {Type::BOOL, "avoid_reuse", "whether this wallet tracks clean/dirty coins in terms of reuse"},
                {Type::OBJ,
                 "scanning",
                 "current scanning details, or false if no scan is in progress",
                 {
                     {Type::NUM, "duration", "elapsed seconds since scan start"},
                     {Type::NUM, "progress", "scanning progress percentage [0.0, 1.0]"},
                 },
                 /*no_type_check=*/true},
                {Type::BOOL, "descriptors",
                 "whether this wallet uses descriptors for output script management"},
                {Type::BOOL, "external_signer",
                 "whether this wallet is configured to use an external signer such as a hardware wallet"},
                {Type::BOOL, "blank",
                 "Whether this wallet intentionally does not contain any keys, scripts, or descriptors"},
                {Type::TIMESTAMP, "birthtime", true,
                 "The start time for blocks scanning. It could be modified by (re)importing any descriptor "
                 "with an earlier timestamp."},
                LastProcessedBlockResult(),
            }},
        BothExamples("getwalletinfo"),
        GetWalletInfo,
    };
}

// The default is given as a text for the reader, and the handler itself deals with a missing
// argument. Of "result" and "error" exactly one appears in each answer, so both are optional.
RPCHelpMan upgradewallet()
{
    return {
        "upgradewallet",
        "\nUpgrade the wallet. Upgrades to the latest version if no version number is specified.\nNew keys "
        "may "
        "be generated and a new wallet backup will need to be made.",
        {
            {"version", RPCArg::Type::NUM, RPCArg::DefaultText{std::to_string(LATEST_WALLET_VERSION)},
             "The version number to upgrade to. Default is the latest wallet version."},
        },
        ObjectResult({
            {Type::STR, "wallet_name", "Name of wallet this operation was performed on"},
            {Type::NUM, "previous_version", "Version of wallet before this operation"},
            {Type::NUM, "current_version", "Version of wallet after this operation"},
            {Type::STR, "result", true, "Description of result, if no error"},
            {Type::STR, "error", true, "Error message (if there is one)"},
        }),
        BothExamples("upgradewallet", "169900"),
        UpgradeWalletVersion,
    };
}

// The default of "value" stands here as a real value, which the handler reads through
// ArgOrDefault. The list of names is built anew whenever the description is, from the same table
// that the handler searches.
RPCHelpMan setwalletflag()
{
    return {
        "setwalletflag",
        "\nChange the state of the given wallet flag for a wallet.\n",
        {
            {"flag", RPCArg::Type::STR, Presence::REQUIRED,
             "The name of the flag to change. Current available flags: " + ChangeableFlagNames()},
            {"value", RPCArg::Type::BOOL, RPCArg::Default{true}, "The new state."},
        },
        ObjectResult({
            {Type::STR, "flag_name", "The name of the flag that was modified"},
            {Type::BOOL, "flag_state", "The new state of the flag"},
            {Type::STR, "warnings", true, "Any warnings associated with the change"},
        }),
        RPCExampleText{FormatCliExample("setwalletflag", "avoid_reuse") +
                       FormatRpcCurlExample("setwalletflag", "\"avoid_reuse\"")},
        SetFlag,
    };
}

// The name is declared as optional because the path can supply it; NameToMigrate insists on at
// least one of the two. The names of the two further wallets are optional as well, while the path
// of the backup is part of each success.
RPCHelpMan migratewallet()
{
    return {
        "migratewallet",
        "\nMigrate the wallet to a descriptor wallet.\nA new wallet backup will need to be made.\n\nThe "
        "migration first writes a backup of the wallet, which restorewallet can restore if the migration "
        "went "
        "wrong. It is\nin the wallet's directory and is named <wallet name>-<timestamp>.legacy.bak.\n\n"
        "Encrypted wallets need their passphrase as an argument. With -stdin, quorvane-cli reads it from "
        "standard\ninput instead, so that it does not stay in the shell's history. The call may take a long "
        "time: give the\nclient a longer time-out.",
        {
            {"wallet_name", RPCArg::Type::STR, RPCArg::DefaultText{"the wallet name from the RPC endpoint"},
             "The name of the wallet to migrate. If provided both here and in the RPC endpoint, the two must "
             "be "
             "identical."},
            {"passphrase", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT, "The wallet passphrase"},
        },
        ObjectResult({
            {Type::STR, "wallet_name", "The name of the primary migrated wallet"},
            {Type::STR, "watchonly_name", true,
             "The name of the migrated wallet containing the watchonly scripts"},
            {Type::STR, "solvables_name", true,
             "The name of the migrated wallet containing solvable but not watched scripts"},
            {Type::STR, "backup_path", "The location of the backup of the original wallet"},
        }),
        BothExamples("migratewallet"),
        MigrateWallet,
    };
}

} // namespace wallet
