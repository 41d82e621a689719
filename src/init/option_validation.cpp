/*
 * Checks the options against each other and against the limits of the system, and stores some of
 * the results in globals for the rest of the start. AppInitParameterInteraction runs the steps in
 * a fixed order and stops at the first that fails, so after a failure some globals may already be
 * changed. Several steps count on values that InitParameterInteraction has derived, so that
 * function has to run first. The last step reads the options of larger components into temporary
 * objects, just to find errors early.
 */
#include "init/option_validation.h"

#include "common/args.h"
#include "common/messages.h"
#include "http/http_connections.h"
#include "init/log_start.h"
#include "init/node_options.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "mempool/mempool_options.h"
#include "net/connections/connection_manager.h"
#include "net/outbound_connect.h"
#include "node/block_template.h"
#include "policy/transaction_size.h"
#include "primitives/amount.h"
#include "system/files.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/outcome.h"
#include "validation/chainstate_options.h"
#include "wallet/interface/startup_options.h"

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

using tinyformat::formatBilingual;
using tinyformat::formatString;

std::set<BlockFilterType> g_enabled_block_filters;
// The steps below only add flags to these.
ServiceFlags g_node_services{NODE_WITNESS | NODE_NETWORK_LIMITED};
int g_usable_fds{0};
int g_max_auto_connections{0};
std::chrono::seconds g_peer_connect_timeout{DEFAULT_PEER_CONNECT_TIMEOUT};

namespace {

// Each step gives false after telling the user why.

bool CheckConfigSections(const ArgsManager& args)
{
    const std::string network = ChainTypeName(GetChainParams().chainType);
    // All misplaced options are collected first, so the user sees them in one message and need not
    // restart once for each. Unknown sections are gathered the same way but only cause a warning.
    bilingual_str errors;
    for (const std::string& option : args.NetworkOnlyOptionsInDefaultSection()) {
        errors +=
            formatBilingual(Tr("Config setting for %s only applied on %s network when in [%s] section."),
                            option, network, network) +
            UntranslatedString("\n");
    }
    if (!errors.untranslated.empty()) return InitError(errors);

    bilingual_str warnings;
    for (const ConfigSectionRecord& section : args.UnknownConfigSections()) {
        warnings += UntranslatedString(formatString("%s:%i ", section.file_name, section.line_number)) +
                    formatBilingual(Tr("Section [%s] is not recognized."), section.section_name) +
                    UntranslatedString("\n");
    }
    if (!warnings.untranslated.empty()) InitWarning(warnings);
    return true;
}

bool CheckBlocksDirectory(const ArgsManager& args)
{
    if (std::filesystem::is_directory(args.BlocksDirectory())) return true;
    return InitError(formatBilingual(Tr("Specified blocks directory \"%s\" does not exist."),
                                     args.OptionString("-blocksdir", "")));
}

bool ReadFilterTypes(const ArgsManager& args)
{
    const std::string value = args.OptionString("-blockfilterindex", "0");
    // A bare -blockfilterindex or the value 1 selects all types and 0 selects none; anything else
    // is read as a list of names. As the result is a set, a name given twice does no harm.
    if (value.empty() || value == "1") {
        g_enabled_block_filters = AllFilterTypes();
    } else if (value != "0") {
        for (const std::string& name : args.OptionStrings("-blockfilterindex")) {
            const std::optional<BlockFilterType> type = FilterTypeFromName(name);
            if (!type) return InitError(formatBilingual(Tr("Unknown -blockfilterindex value %s."), name));
            g_enabled_block_filters.insert(*type);
        }
    }

    if (!args.OptionBool("-peerblockfilters", false)) return true;
    // Needs the set filled above. The service flag is added only after this check, so peers are
    // not promised filters for which there is no index.
    if (!g_enabled_block_filters.contains(BlockFilterType::BASIC)) {
        return InitError(
            TranslatedLiteralToBilingual(Tr("Cannot set -peerblockfilters without -blockfilterindex.")));
    }
    g_node_services |= NODE_COMPACT_FILTERS;
    return true;
}

bool CheckPruneOptions(const ArgsManager& args)
{
    // Any value but 0 counts as pruning here; how large it is does not matter for the conflicts
    // below.
    if (args.OptionInt("-prune", 0) == 0) return true;
    if (args.OptionBool("-txindex", false)) {
        return InitError(TranslatedLiteralToBilingual(Tr("Prune mode is incompatible with -txindex.")));
    }
    if (args.OptionBool("-reindex-chainstate", false)) {
        return InitError(TranslatedLiteralToBilingual(
            Tr("Prune mode is incompatible with -reindex-chainstate. Use full -reindex instead.")));
    }
    return true;
}

size_t CountBinds(const ArgsManager& args)
{
    return args.OptionStrings("-bind").size() + args.OptionStrings("-whitebind").size();
}

bool CheckConnectionOptions(const ArgsManager& args)
{
    // Only an explicit or derived -dnsseed=0 can conflict, since the default is true. With
    // -connect, for example, InitParameterInteraction derives that 0, and -forcednsseed is then
    // refused.
    if (args.OptionBool("-forcednsseed", false) && !args.OptionBool("-dnsseed", true)) {
        return InitError(TranslatedLiteralToBilingual(
            Tr("Cannot set -forcednsseed to true when setting -dnsseed to false.")));
    }
    if (args.OptionBool("-listen", true)) return true;
    // Happens when the user gives -listen=0 along with an address: -bind turns -listen on only if
    // it is unset.
    if (CountBinds(args) != 0) {
        return InitError(UntranslatedString("Cannot set -bind or -whitebind together with -listen=0"));
    }
    // The default is true, so a plain -listen=0 passes only because InitParameterInteraction has
    // already derived -listenonion=0 from it. Without that earlier call it would be refused here.
    if (args.OptionBool("-listenonion", true)) {
        return InitError(UntranslatedString("Cannot set -listen=0 together with -listenonion=1"));
    }
    return true;
}

// Leaves as many connections as there are descriptors for.
bool LimitConnections(const ArgsManager& args)
{
    constexpr int DESCRIPTORS_FOR_FILES = 9;
    constexpr int MOST_DESCRIPTORS = 1'024;
    // Databases, block files, a few wallets, and whoever calls methods. They come before peers.
    constexpr int RESERVED = 64 + MAX_HTTP_CONNECTIONS;
    // An open wallet takes two, and some services have thousands. Where none is left, no call gets through.
    constexpr int FOR_MANY_WALLETS = 32'768;

    const int64_t requested = args.OptionInt("-maxconnections", DEFAULT_MAX_PEER_CONNECTIONS);
    if (requested < 0) {
        return InitError(UntranslatedString("-maxconnections must be greater or equal than zero"));
    }
    // At least one listening socket is counted even without a -bind. With no binds this is 1 + 9 =
    // 10, with three binds 3 + 9 = 12.
    const int required = std::max<int>(CountBinds(args), 1) + DESCRIPTORS_FOR_FILES;
    // The request is capped before it is narrowed to int, so a huge number cannot overflow. With
    // 10 required, -maxconnections=125 gives 135 and -maxconnections=5000 gives 1024 + 10 = 1034.
    const int wanted = std::min<int64_t>(requested, MOST_DESCRIPTORS) + required;
    const int available = RaiseOpenFileLimit(wanted + RESERVED + FOR_MANY_WALLETS);
    // The reserve is taken off first, but not below what the node itself requires. With 10
    // required, 100 left after the reserve gives 100; 2 left still gives 10 if at least 10 are
    // available in total; only 8 available in total gives 8, and the start fails below.
    g_usable_fds = std::min(std::max(available - RESERVED, std::min(available, required)), MOST_DESCRIPTORS);
    if (g_usable_fds < required) {
        return InitError(formatBilingual(
            Tr("Not enough file descriptors available. %d available, %d required."), g_usable_fds, required));
    }
    // What remains after the required descriptors goes to peers. With 100 usable and 10 required,
    // a request for 125 is cut to 90 with a warning. Even with plenty available, a request for
    // 5000 gets at most 1024 - 10 = 1014. The result can be 0, which is no error.
    g_max_auto_connections = std::min<int64_t>(g_usable_fds - required, requested);
    if (g_max_auto_connections < requested) {
        InitWarning(
            formatBilingual(Tr("Reducing -maxconnections from %d to %d, because of system limitations."),
                            requested, g_max_auto_connections));
    }
    return true;
}

bool ReadLogOptions(const ArgsManager& args)
{
    // Both functions apply their options at once, so the categories and levels chosen hold from
    // here on, for the steps that follow too.
    for (const auto apply : {ApplyDebugCategoryOptions, ApplyLogLevelOptions}) {
        if (const auto applied = apply(args); !applied) return InitError(util::OutcomeErrorText(applied));
    }
    return true;
}

bool ReadTimeouts(const ArgsManager& args)
{
    g_connect_timeout =
        std::chrono::milliseconds{args.OptionInt("-timeout", DEFAULT_CONNECT_TIMEOUT.count())};
    // Zero or less falls back to the default here, while the same in -peertimeout is an error.
    // Note the units: this option is in milliseconds, -peertimeout in seconds.
    if (g_connect_timeout.count() <= 0) g_connect_timeout = DEFAULT_CONNECT_TIMEOUT;

    // Longer times would not fit when they are added to others.
    constexpr std::chrono::seconds NEVER = std::chrono::years{100};
    // The cap works only upwards; zero and negative values pass through it unchanged and are
    // refused next.
    g_peer_connect_timeout = std::min(
        std::chrono::seconds{args.OptionInt("-peertimeout", DEFAULT_PEER_CONNECT_TIMEOUT.count())}, NEVER);
    if (g_peer_connect_timeout.count() <= 0) {
        return InitError(UntranslatedString("peertimeout must be a positive integer."));
    }
    return true;
}

bool CheckBlockCreationOptions(const ArgsManager& args)
{
    // The amount is only tested for being readable, and the parsed value is dropped.
    const std::optional<std::string> fee = args.OptionString("-blockmintxfee");
    if (fee && !ParseCoinAmount(*fee)) {
        return InitError(common::InvalidAmountError("blockmintxfee", *fee));
    }

    // An unset option is an empty optional, which compares as less than any number, so it passes
    // this test and the next one. A weight equal to the maximum is allowed.
    if (const auto weight = args.OptionInt("-blockmaxweight"); weight > MAX_BLOCK_WEIGHT) {
        return InitError(
            formatBilingual(Tr("Specified -blockmaxweight (%d) exceeds consensus maximum block weight (%d)"),
                            *weight, MAX_BLOCK_WEIGHT));
    }
    const std::optional<int64_t> reserved = args.OptionInt("-blockreservedweight");
    if (reserved > MAX_BLOCK_WEIGHT) {
        return InitError(formatBilingual(
            Tr("Specified -blockreservedweight (%d) exceeds consensus maximum block weight (%d)"), *reserved,
            MAX_BLOCK_WEIGHT));
    }
    // Here the test for a value is needed: an empty optional would count as lower than the minimum
    // and refuse every start without the option. The comparison is signed, so negative values are
    // refused too.
    if (reserved && *reserved < int64_t{MINIMUM_BLOCK_RESERVED_WEIGHT}) {
        return InitError(formatBilingual(
            Tr("Specified -blockreservedweight (%d) is lower than minimum safety value of (%d)"), *reserved,
            MINIMUM_BLOCK_RESERVED_WEIGHT));
    }
    return true;
}

bool ReadMockTime(const ArgsManager& args)
{
    const int64_t time = args.OptionInt("-mocktime", 0);
    // Checked before the clock is touched, so a value out of range never reaches SetMockTime. Both
    // ends of the range are allowed.
    if (time < 0 || time > MAX_MOCK_TIME.count()) {
        return InitError(UntranslatedString(
            formatString("Mocktime must be in the range [0, %s], not %s.", MAX_MOCK_TIME.count(), time)));
    }
    SetMockTime(time);
    return true;
}

bool CheckTestOptions(const ArgsManager& args)
{
    const std::vector<std::string> options = args.OptionStrings("-test");
    if (!options.empty() && GetChainParams().chainType != ChainType::REGTEST) {
        return InitError(UntranslatedString("-test=<option> can only be used with regtest"));
    }
    for (const std::string& option : options) {
        const bool known = std::ranges::any_of(TEST_OPTION_DOCS, [&](std::string_view documentation) {
            // The name is the part before " (", so "addrman (use deterministic addrman)" matches
            // the option "addrman". A new entry in TEST_OPTION_DOCS must keep this form to be
            // recognized. An unknown name only causes a warning.
            return documentation.substr(0, documentation.find(" (")) == option;
        });
        if (!known) {
            InitWarning(
                formatBilingual(Tr("Unrecognised option \"%s\" provided in -test=<option>."), option));
        }
    }
    return true;
}

// Reads what the parts of the node will read later, so that a wrong value is found before anything starts.
bool TryComponentOptions(const ArgsManager& args)
{
    const ChainParams& params = GetChainParams();
    // This and the option objects below live only until the function returns; what counts is
    // whether reading into them fails. It is declared first because the other objects are given
    // it.
    kernel::Notifications notifications;

    ChainstateManagerOptions chainman{.chain_params = params,
                                      .datadir = args.DataDirectory(/*per_network=*/true),
                                      .notifications = notifications};
    if (const auto read = ApplyArgsManOptions(args, chainman); !read) {
        return InitError(util::OutcomeErrorText(read));
    }
    node::BlockManagerOptions blockman{
        .chain_params = params, .blocks_dir = args.BlocksDirectory(), .notifications = notifications};
    if (const auto read = ApplyArgsManOptions(args, blockman); !read) {
        return InitError(util::OutcomeErrorText(read));
    }
    MemPoolOptions mempool;
    if (const auto read = ApplyArgsManOptions(args, params, mempool); !read) {
        return InitError(util::OutcomeErrorText(read));
    }
    // These are read late or by threads, where a stored value of a wrong type would end the process.
    for (const char* flag : {"-persistmempool", "-rpcdoccheck", "-stopafterblockimport"})
        args.OptionBool(flag);
    // The results are dropped on purpose, as in the loop above: reading the value is the test.
    args.OptionString("-alertnotify");
    args.OptionStrings("-shutdownnotify");
    return true;
}

} // namespace

bool AppInitParameterInteraction(ArgsManager& args)
{
    if (GetChainParams().chainType == ChainType::SIGNET) {
        LOG_INFO("Signet derived magic (message start): %s\n", BytesToHex(GetChainParams().messageStart));
    }
    // Comes early because later steps read options that might have been written in the wrong
    // section and so not apply to this network.
    if (!CheckConfigSections(args) || !CheckBlocksDirectory(args)) return false;
    if (args.OptionBool("-v2transport", true)) g_node_services |= NODE_P2P_V2;
    if (!ReadFilterTypes(args) || !CheckPruneOptions(args)) return false;
    if (!CheckConnectionOptions(args) || !LimitConnections(args)) return false;
    if (!ReadLogOptions(args) || !ReadTimeouts(args) || !CheckBlockCreationOptions(args)) return false;
    // The current value serves as the default, so without the option it stays as it is.
    g_bytes_per_sigop = args.OptionInt("-bytespersigop", g_bytes_per_sigop);
    if (!wallet::ApplyWalletParameterInteraction(args) || !ReadMockTime(args)) return false;
    if (args.OptionBool("-peerbloomfilters", false)) g_node_services |= NODE_BLOOM;
    return CheckTestOptions(args) && TryComponentOptions(args);
}
