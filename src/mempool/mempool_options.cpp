/*
 * Turns command-line options into mempool settings, overwriting fields of the options passed in.
 * Order matters for the fee rates: the incremental rate is read before the minimum relay rate,
 * which may be raised to match it. The first error ends the work, and fields set before it keep
 * their new values. Sizes are given in megabytes or kilobytes and stored in bytes or virtual
 * bytes.
 */
#include "mempool/mempool_options.h"

#include "common/args.h"
#include "common/chain_type.h"
#include "common/messages.h"
#include "kernel/chain_params.h"
#include "logging/logger.h"
#include "primitives/amount.h"

#include <algorithm>

namespace {

constexpr int64_t MEGABYTE = 1'000'000;

// Nobody reaches it, and it leaves room for sums.
constexpr int64_t UNBOUNDED = 1'000'000'000'000;

// False for a text that is no amount.
bool ReadFeerate(const ArgsManager& args, const std::string& name, CFeeRatePerKvB& feerate,
                 bilingual_str& error)
{
    const auto text = args.OptionString("-" + name);
    // An option that is not given counts as success and leaves the caller's default in place.
    if (!text) return true;
    const auto amount = ParseCoinAmount(*text);
    if (!amount) {
        error = common::InvalidAmountError(name, *text);
        return false;
    }
    feerate = CFeeRatePerKvB{*amount};
    return true;
}

} // namespace

util::Outcome<void> ApplyArgsManOptions(const ArgsManager& args, const ChainParams& chain_params,
                                        MemPoolOptions& options)
{
    options.check_ratio = static_cast<int32_t>(args.OptionInt("-checkmempool", options.check_ratio));
    if (const auto size = args.OptionInt("-maxmempool")) {
        // Clamping comes before the multiplication so that it cannot overflow: the bound of 10^12
        // times 10^6 is 10^18, below the 64-bit maximum of about 9.2 * 10^18.
        options.max_size_bytes = std::clamp(*size, -UNBOUNDED, UNBOUNDED) * MEGABYTE;
    }
    if (const auto hours = args.OptionInt("-mempoolexpiry")) {
        options.expiry = std::chrono::hours{std::clamp(*hours, -UNBOUNDED, UNBOUNDED)};
    }

    bilingual_str error;
    if (!ReadFeerate(args, "incrementalrelayfee", options.incremental_relay_feerate, error)) return error;
    if (!ReadFeerate(args, "minrelaytxfee", options.min_relay_feerate, error)) return error;
    // Only a default minimum is raised: with -incrementalrelayfee at 5000 per kvB and a minimum of
    // 1000, the minimum becomes 5000. A minimum that the user set stays, even when it is lower.
    if (!args.IsOptionSet("-minrelaytxfee") &&
        options.incremental_relay_feerate > options.min_relay_feerate) {
        options.min_relay_feerate = options.incremental_relay_feerate;
        LOG_INFO("Increasing minrelaytxfee to %s to match incrementalrelayfee\n",
                 options.min_relay_feerate.ToString());
    }

    RelayPolicy& policy = options.relay;
    if (!ReadFeerate(args, "dustrelayfee", policy.dust_relay_feerate, error)) return error;
    policy.permit_bare_multisig = args.OptionBool("-permitbaremultisig", true);
    // Emptied first, so that -datacarrier=0 leaves no size at all. Otherwise the default size
    // comes from a fresh RelayPolicy, not from what the caller had put here.
    policy.max_datacarrier_bytes.reset();
    if (args.OptionBool("-datacarrier", true)) {
        policy.max_datacarrier_bytes =
            static_cast<uint32_t>(args.OptionInt("-datacarriersize", *RelayPolicy{}.max_datacarrier_bytes));
    }

    options.require_standard = !args.OptionBool("-acceptnonstdtxn", false);
    // Other chains accept the option; on the main chain it is an error.
    if (!options.require_standard && chain_params.chainType == ChainType::MAIN) {
        return UntranslatedString(
            tinyformat::formatString("acceptnonstdtxn is not currently supported for %s chain",
                                     ChainTypeName(chain_params.chainType)));
    }
    options.persist_v1_dat = args.OptionBool("-persistmempoolv1", options.persist_v1_dat);
    ApplyArgsManOptions(args, options.limits);
    return {};
}

void ApplyArgsManOptions(const ArgsManager& args, MemPoolLimits& limits)
{
    const auto read_kilobytes = [&](const char* option, int64_t& virtual_bytes) {
        const auto size = args.OptionInt(option);
        if (size) virtual_bytes = std::clamp(*size, -UNBOUNDED, UNBOUNDED) * 1'000;
    };
    // Counts are taken as given, while sizes are clamped and multiplied by 1000:
    // -limitancestorsize=101 becomes 101000 virtual bytes.
    limits.ancestor_count = args.OptionInt("-limitancestorcount", limits.ancestor_count);
    read_kilobytes("-limitancestorsize", limits.ancestor_size_vbytes);
    limits.descendant_count = args.OptionInt("-limitdescendantcount", limits.descendant_count);
    read_kilobytes("-limitdescendantsize", limits.descendant_size_vbytes);
}

int64_t SmallestMempoolMegabytes(const MemPoolLimits& limits)
{
    // There must be room for so many of the largest families of transactions.
    constexpr int64_t FAMILIES = 40;
    // Rounds up to whole megabytes. A descendant limit of 101000 needs 4040000 bytes, which gives
    // 5; the default of 1000000 gives exactly 40. A negative limit counts as zero and gives 0.
    return (std::max<int64_t>(0, FAMILIES * limits.descendant_size_vbytes) + MEGABYTE - 1) / MEGABYTE;
}
