/*
 * Copies what the user set in ArgsManager into the options of the chainstate manager, the block
 * manager and the coins database. An option that is absent leaves its field alone, except -par,
 * which then counts as 0. The chainstate overload also runs the coins database overload, and both
 * larger overloads share LoadDatabaseTuning for their own databases. The first bad value ends the
 * call with an error, and fields set before it keep their new values.
 */
#include "validation/chainstate_options.h"

#include "common/args.h"
#include "system/process.h"
#include "util/format.h"
#include "util/translation.h"

#include <algorithm>
#include <string>

namespace {

constexpr int UINT256_HEX_DIGITS = 64;

util::Outcome<void> InvalidHex(tinyformat::FormatLiteral<2> format, const std::string& text)
{
    return UntranslatedString(tinyformat::formatString(format, text, UINT256_HEX_DIGITS));
}

} // namespace

util::Outcome<void> ApplyArgsManOptions(const ArgsManager& args, ChainstateManagerOptions& options)
{
    if (const auto text = args.OptionString("-checkblockindex")) {
        // Given without a value, the option counts as 1, a check on each call.
        options.check_block_index = text->empty() ? 1 : *args.OptionInt("-checkblockindex");
    }
    if (const auto value = args.OptionBool("-checkpoints")) options.use_checkpoints = *value;
    if (const auto text = args.OptionString("-minimumchainwork")) {
        const std::optional<uint256> work = ParseUint256UserHex(*text);
        if (!work)
            return InvalidHex("Invalid minimum work specified (%s), must be up to %d hex digits", *text);
        options.minimum_chain_work = ToArith256(*work);
    }
    if (const auto text = args.OptionString("-assumevalid")) {
        options.assumed_valid_block = ParseUint256UserHex(*text);
        if (!options.assumed_valid_block) {
            return InvalidHex("Invalid assumevalid block hash specified (%s), must be up to %d hex digits "
                              "(or 0 to disable)",
                              *text);
        }
    }
    if (const auto value = args.OptionInt("-maxtipage")) options.tip_age_limit = std::chrono::seconds{*value};
    LoadDatabaseTuning(args, options.coins_db_tuning);
    ApplyArgsManOptions(args, options.coins_db_options);

    int64_t script_threads = args.OptionInt("-par", 0);
    // Zero asks for as many threads as the hardware has, and a negative number leaves that many
    // out: -2 with 8 hardware threads gives 6. The connecting thread is one of them, so 5 are left
    // as workers; the clamp turns a negative rest into 0.
    if (script_threads <= 0) script_threads += HardwareThreadCount();
    options.script_check_threads = std::clamp<int64_t>(script_threads - 1, 0, MAX_SCRIPT_CHECK_THREADS);

    // With 32, each cache gets 32 << 19 = 16777216 bytes, the same as the default. A negative
    // number counts as 0.
    if (const auto mebibytes = args.OptionInt("-maxsigcachesize")) {
        // Each cache gets half.
        options.script_cache_bytes = options.sig_cache_bytes = size_t(std::max<int64_t>(*mebibytes, 0)) << 19;
    }
    return {};
}

util::Outcome<void> ApplyArgsManOptions(const ArgsManager& args, node::BlockManagerOptions& options)
{
    if (const auto value = args.OptionBool("-blocksxor")) options.blocks_xor = *value;

    if (const auto mebibytes = args.OptionInt("-prune")) {
        // Refused before the cast below, which would turn it into a huge unsigned target.
        if (*mebibytes < 0) {
            return TranslatedLiteralToBilingual(Tr("Prune cannot be configured with a negative value."));
        }
        // The value 1 is no size but selects the manual target. Others are MiB: 550 becomes 550 <<
        // 20 = 576716800 bytes. Zero skips the minimum.
        options.prune_target = *mebibytes == 1 ? node::MANUAL_PRUNE_TARGET : uint64_t(*mebibytes) << 20;
        if (options.prune_target != 0 && options.prune_target < node::MIN_BLOCK_STORAGE_BYTES) {
            return tinyformat::formatBilingual(
                Tr("Prune configured below the minimum of %d MiB.  Please use a higher number."),
                node::MIN_BLOCK_STORAGE_BYTES >> 20);
        }
    }
    if (const auto value = args.OptionBool("-fastprune")) options.fast_prune = *value;
    LoadDatabaseTuning(args, options.database.tuning);
    return {};
}

void ApplyArgsManOptions(const ArgsManager& args, CoinsDatabaseOptions& options)
{
    if (const auto value = args.OptionInt("-dbbatchsize")) options.partial_batch_bytes = *value;
    if (const auto value = args.OptionInt("-dbcrashratio")) options.crash_ratio = *value;
}

void LoadDatabaseTuning(const ArgsManager& args, DatabaseTuning& tuning)
{
    if (const auto value = args.OptionBool("-forcecompactdb")) tuning.compact_on_open = *value;
}
