/*
 * Turns settings of the form -name=value into mempool options and checks units, caps, defaults
 * that follow other options, and error texts. Apply feeds the settings into a fresh ArgsManager,
 * so one call doesn't affect the next.
 */
#include "mempool/mempool_options.h"

#include "common/args.h"
#include "kernel/chain_params.h"

#include <gtest/gtest.h>

#include <chrono>
#include <limits>
#include <string>
#include <vector>

namespace {

struct Result {
    MemPoolOptions options;
    std::string error;
};

Result Apply(const std::vector<std::string>& settings, const ChainParams& params = *MakeRegTestParams({}))
{
    ArgsManager args;
    for (const std::string& setting : settings) {
        // A setting needs its '=': without one, equals + 1 wraps to 0 and the whole text becomes
        // the value.
        const size_t equals = setting.find('=');
        args.ForceOption(setting.substr(0, equals), setting.substr(equals + 1));
    }
    Result result;
    result.error = OutcomeErrorText(ApplyArgsManOptions(args, params, result.options)).untranslated;
    return result;
}

} // namespace

TEST(MempoolOptions, OptionsComeInTheirUnits)
{
    using namespace std::chrono_literals;
    const auto options =
        Apply({"-maxmempool=50", "-mempoolexpiry=2", "-checkmempool=9", "-limitancestorsize=101",
               "-limitdescendantcount=7", "-datacarriersize=40", "-acceptnonstdtxn=1"})
            .options;
    EXPECT_EQ(options.max_size_bytes, 50'000'000);
    EXPECT_EQ(options.expiry, 2h);
    EXPECT_EQ(options.check_ratio, 9);
    EXPECT_EQ(options.limits.ancestor_size_vbytes, 101'000);
    EXPECT_EQ(options.limits.descendant_count, 7);
    EXPECT_EQ(options.relay.max_datacarrier_bytes, 40u);
    EXPECT_FALSE(options.require_standard);
    // Switching data carriers off wins over a size; with neither setting the limit is 83 bytes.
    EXPECT_EQ(Apply({"-datacarrier=0", "-datacarriersize=40"}).options.relay.max_datacarrier_bytes,
              std::nullopt);
    EXPECT_EQ(Apply({}).options.relay.max_datacarrier_bytes, 83u);
}

TEST(MempoolOptions, TheLargestValuesMeanNever)
{
    // Unit factors would overflow here: times 1'000'000 the largest value wraps to -1'000'000. The
    // results must be capped yet still huge, also when the smallest mempool is derived from them.
    const std::string largest = std::to_string(std::numeric_limits<int64_t>::max());
    const auto options =
        Apply({"-maxmempool=" + largest, "-mempoolexpiry=" + largest, "-limitdescendantsize=" + largest})
            .options;
    EXPECT_GT(options.max_size_bytes, int64_t{1} << 50);
    EXPECT_GT(options.expiry, std::chrono::years{1'000});
    EXPECT_GT(SmallestMempoolMegabytes(options.limits), 1'000'000);
}

TEST(MempoolOptions, TheMinimumRateFollowsTheIncrementalOne)
{
    // At 100'000'000 quarks a coin, 0.00002 is 2'000. An explicit minimum wins even when it is
    // below the incremental rate.
    EXPECT_EQ(Apply({"-incrementalrelayfee=0.00002"}).options.min_relay_feerate, CFeeRatePerKvB{2'000});
    EXPECT_EQ(Apply({"-incrementalrelayfee=0.00002", "-minrelaytxfee=0.00001"}).options.min_relay_feerate,
              CFeeRatePerKvB{1'000});
}

TEST(MempoolOptions, WrongOptionsAreNamed)
{
    EXPECT_EQ(Apply({"-dustrelayfee=abc"}).error, "Invalid amount for -dustrelayfee=<amount>: 'abc'");
    EXPECT_EQ(Apply({"-acceptnonstdtxn=1"}, *MakeMainNetParams()).error,
              "acceptnonstdtxn is not currently supported for main chain");
}
