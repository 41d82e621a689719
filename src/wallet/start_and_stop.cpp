/*
 * Carries the wallets named in the settings through a node's life. VerifyWallets settles the
 * directory and opens each wallet as a test, LoadStartupWallets opens them for use, and
 * StartWallets ties them to new blocks and to the scheduler. Flushing, closing and unloading take
 * them down again, in that order. Verification leaves the errors of damaged wallets in
 * `context.damaged`, where loading picks them up, and unloading counts on closed databases.
 */
#include "wallet/start_and_stop.h"

#include "common/args.h"
#include "interfaces/chain_interface.h"
#include "logging/logger.h"
#include "system/scheduler.h"
#include "util/paths.h"
#include "wallet/db/database.h"
#include "wallet/loaded_wallets.h"
#include "wallet/waiting_transactions.h"
#include "wallet/wallet.h"
#include "wallet/wallet_files.h"
#include "wallet/wallet_opening.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <system_error>
#include <vector>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using tinyformat::formatBilingual;

namespace wallet {

namespace {

// Returns false so that a caller can show the error and fail in one statement.
bool Refuse(const WalletContext& context, const bilingual_str& error)
{
    context.chain->showInitError(error);
    return false;
}

// The arguments are read first, so that they cannot undo the two fields set after them. With
// `must_exist`, a start opens wallets but creates none. The file is verified once, in
// VerifyNamedWallet, and loading passes false to spare the second run.
WalletDatabaseOptions StartOptions(const WalletContext& context, bool verify)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(*context.args, options);
    options.must_exist = true;
    options.verify_on_open = verify;
    return options;
}

// Later readings of the option give the directory's canonical path.
bool SettleWalletDirectory(WalletContext& context)
{
    // Without the option the default directory applies, and an empty path stands for one that is
    // not there.
    if (!context.args->IsOptionSet("-walletdir")) {
        return !GetWalletDirectory().empty() || Refuse(context, MissingWalletDirectoryError());
    }
    const fs::path given = context.args->OptionPath("-walletdir");
    std::error_code error;
    // Resolves links and fails when the path does not exist, so `error` already covers a missing
    // directory.
    const fs::path canonical = fs::canonical(given, error);
    const std::string text = PathToUtf8String(given);
    if (error || !fs::exists(canonical, error)) return Refuse(context, MissingWalletDirectoryError());
    if (!fs::is_directory(canonical, error)) {
        return Refuse(context, formatBilingual(Tr("Specified -walletdir \"%s\" is not a directory"), text));
    }
    // Asks the path as given, because the canonical one is absolute in any case. A relative path
    // that leads nowhere has already been reported as missing.
    if (!given.is_absolute()) {
        return Refuse(context, formatBilingual(Tr("Specified -walletdir \"%s\" is a relative path"), text));
    }
    context.args->ForceOption("-walletdir", PathToUtf8String(canonical));
    return true;
}

// A wallet right in the wallet directory is the default while no setting names any.
void ChooseUnnamedWallet(WalletContext& context)
{
    if (context.args->IsOptionSet("-wallet")) return;
    // One that cannot be opened now must not be forgotten.
    std::error_code ignored;
    // An error while looking counts as no file, so the setting then stays as it is.
    if (!fs::is_regular_file(SqliteDataFilePath(GetWalletDirectory()), ignored)) return;
    UniValue names = UniValue::Array();
    names.Append("");
    // SKIP_WRITE keeps the choice in memory, so the next start looks at the directory afresh.
    context.chain->overwriteRwSetting("wallet", std::move(names), interfaces::SettingsAction::SKIP_WRITE);
}

bool RefuseSetting(const WalletContext& context)
{
    return Refuse(context, TranslatedLiteralToBilingual(Tr(
                               "Invalid value detected for '-wallet' or '-nowallet'. '-wallet' requires a "
                               "string value, while '-nowallet' accepts only '1' to disable all wallets")));
}

// False ends the start. A missing wallet gives only a warning. For any other failure it matters
// where the name comes from: a wallet of the settings file has its error noted in
// `context.damaged` and the start goes on, while one named elsewhere is refused at once.
bool VerifyNamedWallet(WalletContext& context, const std::string& name)
{
    WalletDatabaseStatus status;
    bilingual_str error;
    const std::optional<WalletClaim> claim = ClaimWallet(name, status, error);
    // The opened database is a temporary and is gone again by the end of the condition. The claim
    // lasts until the method returns.
    if (claim && OpenWalletDatabase(claim->Path(), StartOptions(context, /*verify=*/true), status, error)) {
        return true;
    }
    if (status != WalletDatabaseStatus::NotFound) {
        if (!HasWalletSetting(*context.chain, name)) return Refuse(context, error);
        context.damaged[name] = error;
        return true;
    }
    context.chain->showInitWarning(UntranslatedString(
        tinyformat::formatString("Skipping -wallet path that doesn't exist. %s", error.untranslated)));
    return true;
}

// The break goes before each text but the first: "a" and "b" give two lines with no break at the
// end, and an empty list gives an empty text.
bilingual_str Lines(const std::vector<bilingual_str>& texts)
{
    bilingual_str lines;
    for (const bilingual_str& text : texts) {
        if (!lines.untranslated.empty()) lines += UntranslatedString("\n");
        lines += text;
    }
    return lines;
}

// An operator who names a wallet wants no node without it, unless it needs blocks that only a running node
// can fetch. But the wallets of the settings file are those of the window: there their owner restores a
// backup, and reaches the others.
bool SkipOrRefuse(const WalletContext& context, const std::string& name, const bilingual_str& error)
{
    const bool has_pruned = context.chain->hasPrunedBlocks();
    const bool is_in_settings = HasWalletSetting(*context.chain, name);
    // Refuses only when all three excuses are lacking. A wallet named on the command line ends the
    // start of a node that keeps all its blocks, but gets a warning on one that has pruned some.
    if (!has_pruned && !context.chain->snapshotChainstateActive() && !is_in_settings) {
        return Refuse(context, error);
    }
    std::vector<bilingual_str> texts{formatBilingual(Tr("Wallet \"%s\" is not loaded. %s"), name, error)};
    if (is_in_settings) {
        texts.push_back(TranslatedLiteralToBilingual(
            Tr("If its file is damaged, restore its backup under another name.")));
    }
    if (has_pruned) {
        texts.push_back(TranslatedLiteralToBilingual(
            Tr("This node goes on deleting blocks, also those that the wallet has yet to read.")));
    }
    context.chain->showInitWarning(Lines(texts));
    return true;
}

bool LoadNamedWallet(WalletContext& context, const std::string& name)
{
    // VerifyNamedWallet could not open this one, so it is not tried again and its first error is
    // reported.
    if (const auto damaged = context.damaged.find(name); damaged != context.damaged.end()) {
        return SkipOrRefuse(context, name, damaged->second);
    }
    WalletDatabaseStatus status;
    bilingual_str error;
    const std::optional<WalletClaim> claim = ClaimWallet(name, status, error);
    // Unlike a database that fails to open, a failed claim ends the start without asking
    // SkipOrRefuse.
    if (!claim) return Refuse(context, error);
    std::unique_ptr<WalletDatabase> database =
        OpenWalletDatabase(claim->Path(), StartOptions(context, /*verify=*/false), status, error);
    // Silent, because VerifyNamedWallet has already warned about the missing path.
    if (!database && status == WalletDatabaseStatus::NotFound) return true;
    context.chain->showInitMessage(Tr("Loading wallet…"));
    if (!database) return SkipOrRefuse(context, name, error);

    std::vector<bilingual_str> warnings;
    const WalletRef wallet =
        MakeWallet(context, name, std::move(database), /*creation_flags=*/0, error, warnings);
    // Shown before the wallet is tested for null, so that warnings reach the operator even when
    // the making failed.
    if (!warnings.empty()) context.chain->showInitWarning(Lines(warnings));
    if (!wallet) return SkipOrRefuse(context, name, error);
    AnnounceLoadedWallet(context, wallet);
    RegisterWallet(context, wallet);
    return true;
}

// Every wallet of the setting once, in whatever ways it is written there. False when `use` gives false, for a
// value that is no name, and as soon as the node is to stop.
bool ForEachStartupWallet(WalletContext& context, const std::function<void(const std::string& name)>& skip,
                          const std::function<bool(const std::string& name)>& use)
{
    std::set<fs::path> seen_paths;
    for (const UniValue& entry : context.chain->getEffectiveSettingsList("-wallet")) {
        if (context.chain->isShutdownRequested()) return false;
        if (!entry.IsString()) return RefuseSetting(context);
        const std::string& name = entry.get_str();
        const util::Outcome<fs::path> path = ResolveWalletPath(name);
        // insert gives false for a path already seen, which marks a duplicate. A name that
        // resolves to no path is not compared but goes to `use`, whose own attempt to claim it
        // gives the error.
        if (path && !seen_paths.insert(*path).second) {
            skip(name);
        } else if (!use(name)) {
            return false;
        }
    }
    return true;
}

// A new block may let in payments that the mempool has refused or lost: it frees room, coins and time locks.
// After a start or a reorganisation there may be many.
class TipListener final : public interfaces::Chain::Notifications
{
public:
    explicit TipListener(const WalletContext& context) : m_context{context} {}

    void tipUpdated() override
    {
        // While the node catches up, blocks come in fast and are old, so offering payments at each
        // would be wasted work.
        if (m_context.chain->isShutdownRequested() || m_context.chain->inInitialBlockDownload()) return;
        OfferWaitingPayments(m_context);
    }

private:
    // Held by reference, and its `chain` is followed at each new tip. UnloadAllWallets must
    // therefore detach the listener before it clears that pointer.
    const WalletContext& m_context;
};

// Looks again every 200 ms until the node is ready to broadcast, then offers the transactions once
// and stops. Each round is a new task of the scheduler, so the rounds do not nest and the thread
// is free in between.
void OfferOnceMempoolIsLoaded(const WalletContext& context)
{
    context.scheduler->scheduleAt(
        [&context] {
            if (!context.chain->readyToBroadcast()) return OfferOnceMempoolIsLoaded(context);
            OfferWaitingTransactions(context);
        },
        std::chrono::steady_clock::now() + 200ms);
}

} // namespace

bool VerifyWallets(WalletContext& context)
{
    FATAL_CHECK(context.args);
    // Must come before GetWalletDirectory is asked, since it fails on a bad directory and puts the
    // canonical path into the option.
    if (!SettleWalletDirectory(context)) return false;
    const fs::path directory = GetWalletDirectory();
    LOG_INFO("Using wallet directory %s\n", PathToUtf8String(directory));
    context.chain->showInitMessage(Tr("Verifying wallet(s)…"));
    // Comes before the loop, because it may add the very name that the loop is to find.
    ChooseUnnamedWallet(context);

    return ForEachStartupWallet(
        context,
        [&](const std::string& name) {
            context.chain->showInitWarning(formatBilingual(Tr("Ignoring duplicate -wallet %s."), name));
        },
        [&](const std::string& name) { return VerifyNamedWallet(context, name); });
}

// Duplicates are passed over without a word, as VerifyWallets has warned of them. A
// std::runtime_error from any wallet becomes an error shown at the start, and the result is false.
bool LoadStartupWallets(WalletContext& context)
{
    try {
        return ForEachStartupWallet(
            context, [](const std::string&) {},
            [&](const std::string& name) { return LoadNamedWallet(context, name); });
    } catch (const std::runtime_error& error) {
        return Refuse(context, UntranslatedString(error.what()));
    }
}

// The listener is attached first, so a block that arrives while the wallets complete their startup
// already leads to an offer. The tasks handed to the scheduler hold a reference to the context and
// use its chain, so they must have stopped before UnloadAllWallets clears it.
void StartWallets(WalletContext& context)
{
    context.tip_handler = context.chain->attachNotifications(std::make_shared<TipListener>(context));
    for (const WalletRef& wallet : ListLoadedWallets(context)) wallet->CompleteStartup();
    // The balances need them now, and the mempool's file may bring payments of others on which some build.
    OfferWaitingTransactions(context);
    OfferOnceMempoolIsLoaded(context);
    // On unless the option turns it off. It looks twice a second for a moment to flush.
    if (context.args->OptionBool("-flushwallet", true)) {
        context.scheduler->scheduleEvery([&context] { FlushWalletsWhenIdle(context); }, 500ms);
    }
    context.scheduler->scheduleEvery([&context] { ResubmitAllWalletTransactions(context); }, 1min);
}

void FlushAllWallets(WalletContext& context)
{
    for (const WalletRef& wallet : ListLoadedWallets(context)) wallet->FlushDatabase();
}

void CloseAllWallets(WalletContext& context)
{
    for (const WalletRef& wallet : ListLoadedWallets(context)) {
        // Caught for each wallet, so that one that fails does not keep the rest from being closed.
        // StoreNextResend comes first because it still needs the open database.
        try {
            wallet->StoreNextResend();
            wallet->CloseDatabase();
        } catch (const std::exception& error) {
            wallet->WalletLogPrintf("Error: cannot close the database: %s\n", std::string{error.what()});
        }
    }
}

void UnloadAllWallets(WalletContext& context)
{
    // Detached before the chain pointer goes, which tipUpdated would otherwise follow as null.
    context.tip_handler.reset();
    // The databases are closed by now, and take nothing more.
    context.chain = nullptr;
    std::vector<WalletRef> wallets = ListLoadedWallets(context);
    while (!wallets.empty()) {
        // Moved out and popped, so that the list holds no reference of its own while
        // WaitForWalletRelease waits for the remaining holders to let go.
        WalletRef wallet = std::move(wallets.back());
        wallets.pop_back();
        std::vector<bilingual_str> warnings;
        // The empty `load_on_start` says neither yes nor no, so the wallet stays in the startup
        // settings as it was.
        UnregisterWallet(context, wallet, /*load_on_start=*/{}, warnings);
        WaitForWalletRelease(std::move(wallet));
    }
}

} // namespace wallet
