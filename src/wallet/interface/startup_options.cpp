/*
 * Declares the wallet's command-line options with their help texts and later settles how some of
 * them act on each other. RegisterWalletOptions passes an option group to four helpers; the
 * defaults shown in the texts come mostly from freshly constructed settings objects, so the help
 * follows the structs when a default there changes. ApplyWalletParameterInteraction works on the
 * same ArgsManager, reads the values given by the user and may set one itself. It therefore
 * belongs after parsing and before other code reads -walletbroadcast.
 */
#include "wallet/interface/startup_options.h"

#include "address/output_type.h"
#include "common/args.h"
#include "common/option_group.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "primitives/amount.h"
#include "util/format.h"
#include "wallet/db/bdb_environment.h"
#include "wallet/db/database.h"
#include "wallet/wallet_settings.h"

#include <string>

using tinyformat::formatString;

namespace wallet {

namespace {

// Both masks keep ANY_VALUE and add one bit of their own. This one goes with the options of
// AddDebuggingOptions.
constexpr uint32_t DEBUG = ArgsManager::ANY_VALUE | ArgsManager::DEBUG_HELP;
// Carried by -wallet and -walletdir, the two options that say where wallet data lies.
constexpr uint32_t NETWORK = ArgsManager::ANY_VALUE | ArgsManager::PER_NETWORK;

// Takes the fee for 1000 virtual bytes out of the rate, so the result fits texts that say
// "%s/kvB". Absolute amounts, such as the one for -maxapsfee, go to FormatCoinAmount directly.
std::string RateText(const CFeeRatePerKvB& rate) { return FormatCoinAmount(rate.FeePerKvB()); }

void AddFileOptions(const OptionGroup& group)
{
    // A default-constructed object, not the settings of a loaded wallet: the help shows what
    // applies when the user gives nothing.
    const WalletSettings defaults;

    group.Add("-disablewallet", "Do not load the wallet and disable wallet RPC calls");
    group.Add(
        "-wallet=<path>",
        "Specify wallet path to load at startup. Can be used multiple times to load multiple wallets. "
        "Path is to a directory containing wallet data and log files. If the path is not absolute, it "
        "is interpreted relative to <walletdir>. This only loads existing wallets and does not create "
        "new ones. For backwards compatibility this also accepts names of existing top-level data files "
        "in <walletdir>.",
        NETWORK);
    group.Add("-walletdir=<dir>",
              "Specify directory to hold wallets (default: <datadir>/wallets if it exists, otherwise "
              "<datadir>)",
              NETWORK);
    group.Add(
        "-keypool=<n>",
        formatString(
            "Set key pool size to <n> (default: %u). Warning: Smaller sizes may increase the risk of losing "
            "funds when restoring from an old backup, if none of the addresses in the original keypool have "
            "been used. Post-quantum addresses come from no pool: a backup never has those that are made "
            "later.",
            defaults.keypool_size));
    // The text goes to Add as it is, because %s, %w, %b and %h are meant for the reader. Passed
    // through formatString, they would be taken for placeholders that lack arguments.
    group.Add("-walletnotify=<cmd>",
              "Execute command when a wallet transaction changes. %s in cmd is replaced by TxID, %w is "
              "replaced by wallet name, %b is replaced by the hash of the block including the transaction "
              "(set to 'unconfirmed' if the transaction is not included) and %h is replaced by the block "
              "height (-1 if not included). %w is not currently implemented on windows. On systems where %w "
              "is supported, it should NOT be quoted because this would break shell escaping used to invoke "
              "the command.");
}

void AddPaymentOptions(const OptionGroup& group)
{
    const WalletSettings defaults;

    // The default is an enum value, so it is turned into its name before it can fill the quoted
    // %s.
    group.Add("-addresstype",
              formatString(
                  "What type of addresses to use (\"legacy\", \"p2sh-segwit\", \"bech32\", or \"bech32m\", "
                  "default: \"%s\")",
                  OutputTypeToString(defaults.address_type)));
    // No value is filled in here, since the default depends on -addresstype and is no single field
    // of the settings.
    group.Add("-changetype",
              "What type of change to use (\"legacy\", \"p2sh-segwit\", \"bech32\", or \"bech32m\"). Default "
              "is \"legacy\" when -addresstype=legacy, else it is an implementation detail.");
    // The default is a literal instead of a field of the settings, so it must be kept in step by
    // hand with the code that reads the option. With %u, tinyformat prints a bool as a number:
    // false appears as 0.
    group.Add(
        "-avoidpartialspends",
        formatString(
            "Group outputs by address, selecting many (possibly all) or none, instead of selecting on a "
            "per-output basis. Privacy is improved as addresses are mostly swept with fewer transactions "
            "and outputs are aggregated in clean change addresses. It may result in higher fees due to less "
            "optimal coin selection caused by this added limitation and possibly a larger-than-necessary "
            "number of inputs being used. Always enabled for wallets with \"avoid_reuse\" enabled, "
            "otherwise default: %u.",
            false));
    group.Add("-spendzeroconfchange",
              formatString("Spend unconfirmed change when sending transactions (default: %u)",
                           defaults.spend_unconfirmed_change));
    // Here too the default is written out, and the help shows it as 1.
    group.Add("-walletbroadcast", formatString("Make the wallet broadcast transactions (default: %u)", true));
    group.Add("-walletrbf",
              formatString("Send transactions with full-RBF opt-in enabled (RPC only, default: %u)",
                           defaults.signal_replaceability));
}

void AddFeeOptions(const OptionGroup& group)
{
    const WalletSettings defaults;

    // The arguments follow the order of the placeholders: first the coin's name for the unit, then
    // the rate. The other fee texts that name a unit do the same.
    group.Add("-paytxfee=<amt>",
              formatString("Fee rate (in %s/kvB) to add to transactions you send (default: %s)", COIN_NAME,
                           RateText(defaults.pay_fee_rate)));
    group.Add("-txconfirmtarget=<n>",
              formatString(
                  "If paytxfee is not set, include enough fee so transactions begin confirmation on average "
                  "within n blocks (default: %u)",
                  defaults.confirm_target));
    group.Add("-fallbackfee=<amt>",
              formatString(
                  "A fee rate (in %s/kvB) that will be used when fee estimation has insufficient data. 0 to "
                  "entirely disable the fallbackfee feature. (default: %s)",
                  COIN_NAME, RateText(defaults.fallback_fee_rate)));
    group.Add("-mintxfee=<amt>",
              formatString(
                  "Fee rates (in %s/kvB) smaller than this are considered zero fee for transaction creation "
                  "(default: %s)",
                  COIN_NAME, RateText(defaults.min_fee_rate)));
    group.Add(
        "-discardfee=<amt>",
        formatString(
            "The fee rate (in %s/kvB) that indicates your tolerance for discarding change by adding it to "
            "the fee (default: %s). Note: An output is discarded if it is dust at this rate, but we will "
            "always discard up to the dust relay fee and a discard fee above that is limited by the fee "
            "estimate for the longest target",
            COIN_NAME, RateText(defaults.discard_fee_rate)));
    group.Add(
        "-consolidatefeerate=<amt>",
        formatString("The maximum feerate (in %s/kvB) at which transaction building may use more inputs than "
                     "strictly necessary so that the wallet's UTXO pool can be reduced (default: %s).",
                     COIN_NAME, RateText(defaults.consolidate_fee_rate)));
    // This is an absolute fee and not a rate, hence the unit without /kvB and the direct call of
    // FormatCoinAmount.
    group.Add(
        "-maxapsfee=<n>",
        formatString(
            "Spend up to this amount in additional (absolute) fees (in %s) if it allows the use of partial "
            "spend avoidance (default: %s)",
            COIN_NAME, FormatCoinAmount(defaults.max_grouping_fee)));
}

void AddDebuggingOptions(const OptionGroup& group)
{
    // The defaults for the log size and for -privdb belong to the database layer, so they come
    // from its options and not from WalletSettings.
    const WalletDatabaseOptions database;

    group.Add("-dblogsize=<n>",
              formatString(
                  "Flush wallet database activity from memory to disk log every <n> megabytes (default: %u)",
                  database.max_log_mb),
              DEBUG);
    group.Add("-flushwallet", formatString("Run a thread to flush wallet periodically (default: %u)", true),
              DEBUG);
    // The option and the field have opposite senses: with shared_memory false the help shows 1,
    // with true it shows 0. Without the negation the text would state the reverse of the default.
    group.Add("-privdb",
              formatString("Sets the DB_PRIVATE flag in the wallet db environment (default: %u)",
                           !database.shared_memory),
              DEBUG);
    group.Add("-swapbdbendian", "Swaps the internal endianness of BDB wallet databases (default: false)",
              DEBUG);
    group.Add(
        "-unsafesqlitesync",
        "Set SQLite synchronous=OFF to disable waiting for the database to sync to disk. This is unsafe "
        "and can cause data loss and corruption. This option is only used by tests to improve their "
        "performance (default: false)",
        DEBUG);
    // Only one wallet setting is needed in this function, so a temporary object supplies it.
    group.Add(
        "-walletrejectlongchains",
        formatString("Wallet will not create transactions that violate mempool chain limits (default: %u)",
                     WalletSettings{}.reject_long_chains),
        DEBUG);
    group.Add("-walletcrosschain",
              formatString("Allow reusing wallet files across chains (default: %u)", false), DEBUG);
}

} // namespace

// Fills three help categories: the file, payment and fee options go under Wallet, the debugging
// helper gets WalletDebug, and -maxtxfee is put under Debugging.
void RegisterWalletOptions(ArgsManager& args)
{
    const OptionGroup group{args, OptionCategory::Wallet};
    AddFileOptions(group);
    AddPaymentOptions(group);
    AddFeeOptions(group);
    // The braces build a temporary OptionGroup, which lives until the call returns. The helper
    // must not keep a reference to it.
    AddDebuggingOptions({args, OptionCategory::WalletDebug});
    OptionGroup{args, OptionCategory::Debugging}.Add(
        "-maxtxfee=<amt>",
        formatString(
            "Maximum total fees (in %s) to use in a single wallet transaction; setting this too low may "
            "abort large transactions (default: %s)",
            COIN_NAME, FormatCoinAmount(WalletSettings{}.max_tx_fee)));
}

// Returns true when start-up may go on, which includes the case of a disabled wallet. On a
// BerkeleyDB mismatch it returns the result of InitError, which also reports the message to the
// user.
bool ApplyWalletParameterInteraction(ArgsManager& args)
{
    // This comes before the look at -disablewallet, so a mismatch of the library is reported even
    // when no wallet is to be loaded.
    if (!BerkeleyDatabaseSanityCheck()) {
        return InitError(UntranslatedString("A version conflict was detected between the run-time BerkeleyDB "
                                            "library and the one used during compilation."));
    }
    // The loop only logs the names that will have no effect; it does not remove them from the
    // arguments. Returning here also skips the -blocksonly rule, which matters only to a loaded
    // wallet.
    if (args.OptionBool("-disablewallet", false)) {
        for (const std::string& name : args.OptionStrings("-wallet")) {
            LOG_INFO("ParameterInteraction: parameter interaction: -disablewallet -> ignoring -wallet=%s\n",
                     name);
        }
        return true;
    }
    // The order of the two conditions matters, because the second one changes the arguments: it
    // may run only when -blocksonly is on. A choice made by the user wins. With -blocksonly=1
    // -walletbroadcast=1 nothing is set and nothing is logged, while -blocksonly=1 alone turns
    // broadcasting off and logs it.
    if (args.OptionBool("-blocksonly", false) && args.SetFlagIfUnset("-walletbroadcast", false)) {
        LOG_INFO(
            "ParameterInteraction: parameter interaction: -blocksonly=1 -> setting -walletbroadcast=0\n");
    }
    return true;
}

} // namespace wallet
