/*
 * Declares the options and commands of the wallet tool and runs one command per call.
 * RunWalletToolCommand first refuses options that do not fit the command, then turns the -wallet
 * name into a path, and only then hands over to the function for that command. Those functions
 * leave the work to the wallet helpers, write what there is to say to the standard streams and
 * return whether they succeeded. Option and command names are plain strings, so the registered
 * ones and the ones compared or read here must stay the same.
 */
#include "wallet/tool/tool_commands.h"

#include "common/args.h"
#include "common/base_params.h"
#include "util/paths.h"
#include "util/translation.h"
#include "wallet/tool/dump_file.h"
#include "wallet/tool/salvage.h"
#include "wallet/tool/tool_wallet.h"
#include "wallet/wallet.h"
#include "wallet/wallet_files.h"

#include <filesystem>
#include <iostream>
#include <optional>
#include <string>
#include <vector>

namespace wallet {

namespace {

// Why the options do not fit the command; empty when they do.
std::string_view MisplacedOption(const ArgsManager& args, std::string_view command)
{
    // The first misfit decides, so a call with two of them is told of one only. The returned views
    // point at string literals and therefore outlive the call.
    if (args.IsOptionSet("-format") && command != "createfromdump")
        return "The -format option can only be used with the \"createfromdump\" command.";
    if (args.IsOptionSet("-dumpfile") && command != "dump" && command != "createfromdump")
        return "The -dumpfile option can only be used with the \"dump\" and \"createfromdump\" commands.";
    if (args.IsOptionSet("-descriptors") && command != "create")
        return "The -descriptors option can only be used with the 'create' command.";
    if (args.IsOptionSet("-legacy") && command != "create")
        return "The -legacy option can only be used with the 'create' command.";
    // A missing -wallet is an error for this command only. The others go on with the empty name
    // that RunWalletToolCommand falls back to.
    if (command == "create" && !args.IsOptionSet("-wallet"))
        return "Wallet name must be provided when creating a new wallet.";
    return {};
}

void Print(std::ostream& stream, const std::vector<bilingual_str>& warnings)
{
    for (const bilingual_str& warning : warnings) stream << warning.untranslated << '\n';
}

// Gives what went wrong, if anything did, on to the user.
bool Report(bool succeeded, const bilingual_str& error)
{
    // A failure without a text passes in silence, and a text that comes with a success is not
    // shown.
    if (!succeeded && !error.untranslated.empty()) std::cerr << error.untranslated << '\n';
    return succeeded;
}

bool ShowInfo(const WalletRef& wallet)
{
    // LoadToolWallet and CreateToolWallet have written the reason to standard error by now, so
    // nothing is added.
    if (!wallet) return false;
    PrintWalletInfo(*wallet);
    wallet->CloseDatabase();
    return true;
}

bool Create(ArgsManager& args, const std::string& name, const std::filesystem::path& path)
{
    const bool legacy = args.OptionBool("-legacy", false);
    // With neither option given this is true. With only -legacy given it is false, whatever the
    // value of -legacy, so a lone -legacy=0 leaves both false and ends in the second error below.
    // A lone -descriptors=0 ends there too, because legacy defaults to false.
    const bool descriptors = args.IsOptionSet("-descriptors") ? args.OptionBool("-descriptors", true)
                                                              : !args.IsOptionSet("-legacy");
    if (legacy && descriptors) {
        std::cerr << "Only one of -legacy or -descriptors can be set to true, not both\n";
        return false;
    }
    if (!legacy && !descriptors) {
        std::cerr << "One of -legacy or -descriptors must be set to true (or omitted)\n";
        return false;
    }
    // The two checks above leave exactly one of the pair true, so descriptors alone decides the
    // flags.
    return ShowInfo(CreateToolWallet(args, name, path, descriptors ? WALLET_FLAG_DESCRIPTORS : 0));
}

bool Salvage(const ArgsManager& args, const std::filesystem::path& path)
{
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    const bool succeeded = SalvageWalletDatabase(args, path, error, warnings);
    // Warnings come before the error, and they are shown after a success too.
    Print(std::cerr, warnings);
    return Report(succeeded, error);
}

bool Dump(const ArgsManager& args, const std::filesystem::path& path)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(args, options);
    // Set after the options are read, so that it holds whatever the arguments said.
    options.must_exist = true;
    // Both must hold. A file that is not Berkeley DB keeps the format settings read from the
    // arguments, even with -withinternalbdb.
    if (args.OptionBool("-withinternalbdb", false) && IsBDBFile(BerkeleyDataFilePath(path)))
        options.required_format = WalletFileFormat::BerkeleyReadOnly;
    WalletDatabaseStatus status;
    bilingual_str error;
    const auto database = OpenWalletDatabase(path, options, status, error);
    // Both calls report through the same error. If the database did not open, the short circuit
    // keeps the null pointer from being dereferenced.
    if (!database || !WriteWalletDumpFile(args, *database, error)) return Report(false, error);
    std::cout << "The dumpfile may contain private keys. To ensure the safety of your Quorvane, do not share "
                 "the dumpfile.\n";
    return true;
}

bool CreateFromDump(const ArgsManager& args, const std::string& name, const std::filesystem::path& path)
{
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    const bool succeeded = CreateWalletFromDumpFile(args, name, path, error, warnings);
    // These go to standard output, while Salvage sends its warnings to standard error.
    Print(std::cout, warnings);
    return Report(succeeded, error);
}

} // namespace

void RegisterWalletToolOptions(ArgsManager& args)
{
    constexpr auto ANY_VALUE = ArgsManager::ANY_VALUE;
    constexpr auto NO_NEGATION = ArgsManager::NO_NEGATION;
    args.RegisterHelpOptions();
    AddChainSelectionOptions(args);
    args.AddArg("-version", "Print version and exit", ANY_VALUE, OptionCategory::General);
    args.AddArg("-datadir=<dir>", "Specify data directory", ANY_VALUE | NO_NEGATION, OptionCategory::General);
    args.AddArg("-wallet=<wallet-name>", "Specify wallet name", ANY_VALUE | ArgsManager::PER_NETWORK,
                OptionCategory::General);
    args.AddArg(
        "-dumpfile=<file name>",
        "When used with 'dump', writes out the records to this file. When used with 'createfromdump', "
        "loads the records into a new wallet.",
        ANY_VALUE | NO_NEGATION, OptionCategory::General);
    args.AddArg("-debug=<category>", "Output debugging information (default: 0).", ANY_VALUE,
                OptionCategory::Debugging);
    args.AddArg("-descriptors", "Create descriptors wallet. Only for 'create'", ANY_VALUE,
                OptionCategory::General);
    args.AddArg("-legacy", "Create legacy wallet. Only for 'create'", ANY_VALUE, OptionCategory::General);
    args.AddArg("-format=<format>",
                "The format of the wallet file to create. Either \"bdb\" or \"sqlite\". Only used with "
                "'createfromdump'",
                ANY_VALUE, OptionCategory::General);
    args.AddArg("-printtoconsole",
                "Send trace/debug info to console (default: 1 when no -debug is true, 0 otherwise).",
                ANY_VALUE, OptionCategory::Debugging);
    // MisplacedOption does not look at this one. Of the functions here only Dump reads it.
    args.AddArg("-withinternalbdb",
                "Use the internal Berkeley DB parser when dumping a Berkeley DB wallet file (default: false)",
                ANY_VALUE, OptionCategory::Debugging);

    // A new command needs an entry here and a branch in RunWalletToolCommand. Without the branch
    // it ends as an invalid command.
    args.AddCommand("info", "Get wallet info");
    args.AddCommand("create", "Create new wallet file");
    args.AddCommand("salvage", "Attempt to recover private keys from a corrupt wallet. Warning: 'salvage' is "
                               "experimental.");
    args.AddCommand("dump", "Print out all of the wallet key-value records");
    args.AddCommand("createfromdump", "Create new wallet file from dumped records");
}

bool RunWalletToolCommand(ArgsManager& args, std::string_view command)
{
    // This comes before the command name is checked, so an unknown command with -format is told
    // about -format.
    if (const std::string_view error = MisplacedOption(args, command); !error.empty()) {
        std::cerr << error << '\n';
        return false;
    }
    const std::string name = args.OptionString("-wallet", "");
    const util::Outcome<std::filesystem::path> found = CanonicalWalletPath(name);
    if (!found) return Report(false, OutcomeErrorText(found));
    // Refers into found, which must live until the command has returned.
    const std::filesystem::path& path = *found;
    if (command == "create") return Create(args, name, path);
    if (command == "info") return ShowInfo(LoadToolWallet(args, name, path));
    if (command == "salvage") return Salvage(args, path);
    if (command == "dump") return Dump(args, path);
    if (command == "createfromdump") return CreateFromDump(args, name, path);
    std::cerr << "Invalid command: " << command << '\n';
    return false;
}

} // namespace wallet
