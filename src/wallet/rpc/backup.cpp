#include "rpc/framework/help_text.h"
#include "util/paths.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"
#include "wallet/wallet_opening.h"

#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

namespace fs = std::filesystem;

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// As far as the destination shows it.
std::string ReasonOfFailure(const std::string& destination)
{
    std::error_code error;
    const fs::path path = fs::absolute(PathFromUtf8String(destination), error);
    const fs::path folder = path.parent_path();
    if (destination.empty() || error) return "No file is named.";
    if (!fs::is_directory(folder, error)) return "There is no folder " + QuotedPathText(folder) + ".";
    if (fs::exists(path, error) && !fs::is_directory(path, error))
        return QuotedPathText(path) +
               " was not replaced and is as it was. Its disk or the wallet's may be full, the file may be "
               "write-protected, or it is no wallet, is open, or has keys that this wallet lacks. Keep it, "
               "and give another name or disk. See debug.log.";
    return "It could not be written: the disk may be full or protected, or have another wallet's keys there. "
           "See debug.log.";
}

UniValue BackUpWallet(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    const auto destination = call.ArgOrDefault<std::string>("destination");
    if (!wallet->BackupToFile(destination)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                 "Error: Wallet backup failed! " + ReasonOfFailure(destination));
    }
    return {};
}

UniValue RestoreWallet(const RPCCall& call)
{
    WalletContext& context = RequireWalletContext(call.request.context);
    WalletDatabaseStatus status;
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    const WalletRef wallet =
        RestoreWalletFromBackup(context, PathFromUtf8String(call.ArgOrDefault<std::string>("backup_file")),
                                call.ArgOrDefault<std::string>("wallet_name"),
                                call.OptionalArg<bool>("load_on_startup"), status, error, warnings);
    ThrowWalletLoadError(wallet, status, error);
    return NameAndWarnings(*wallet, warnings);
}

} // namespace

RPCHelpMan backupwallet()
{
    return {
        "backupwallet",
        "\nSafely copies the current wallet file to the specified destination, which can either be a "
        "directory or a path with a filename. An earlier backup there is replaced, unless it has keys that "
        "this wallet lacks.\n",
        {{"destination", RPCArg::Type::STR, Presence::REQUIRED,
          "The destination directory or file. The node writes it: give the whole path, in a directory "
          "where the node's user may write"}},
        RPCResult{Type::NULL_VALUE, "", ""},
        BothExamples("backupwallet", "\"/path/to/backup.dat\""),
        BackUpWallet,
    };
}

RPCHelpMan restorewallet()
{
    const std::string backup = "/path/to/backup.dat";
    const RPCNamedArgList named{
        {"wallet_name", "testwallet"}, {"backup_file", backup}, {"load_on_startup", true}};
    return {
        "restorewallet",
        "\nRestores and loads a wallet from backup.\n\nThe rescan is significantly faster if a descriptor "
        "wallet is restored\nand block filters are available (using startup option "
        "\"-blockfilterindex=1\").\n",
        {
            {"wallet_name", RPCArg::Type::STR, Presence::REQUIRED,
             "The name that will be applied to the restored wallet"},
            {"backup_file", RPCArg::Type::STR, Presence::REQUIRED,
             "The backup file that will be used to restore the wallet."},
            LoadOnStartupArg(),
        },
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "name", "The wallet name if restored successfully."},
                WarningsResult("Warning messages, if any, related to restoring and loading the wallet."),
            }},
        RPCExampleText{FormatCliExample("restorewallet", "\"testwallet\" \"" + backup + "\"") +
                       FormatRpcCurlExample("restorewallet", "\"testwallet\", \"" + backup + "\"") +
                       FormatCliExampleNamed("restorewallet", named) +
                       FormatRpcCurlExampleNamed("restorewallet", named)},
        RestoreWallet,
    };
}

} // namespace wallet
