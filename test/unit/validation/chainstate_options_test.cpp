/*
 * Checks how command line settings become options of the block manager and of validation. Each
 * call of the fixture's helper puts a single setting into a new ArgsManager, applies it and
 * returns the error text, which is empty on success. The tests compare the resulting fields,
 * limits and messages.
 */
#include "validation/chainstate_options.h"

#include "common/args.h"
#include "kernel/notifications.h"
#include "system/process.h"

#include <gtest/gtest.h>

namespace {

class ChainstateOptionsTest : public testing::Test
{
protected:
    // Applies one option to fresh settings and gives the error's text.
    std::string Apply(auto& options, const char* name, const char* value)
    {
        ArgsManager args;
        args.ForceOption(name, value);
        return OutcomeErrorText(ApplyArgsManOptions(args, options)).untranslated;
    }

    const std::unique_ptr<const ChainParams> params = MakeRegTestParams({});
    kernel::Notifications notifications;
};

TEST_F(ChainstateOptionsTest, PruningTakesATargetThatIsLargeEnough)
{
    const struct {
        const char* value;
        uint64_t target;
        const char* error;
    } cases[]{
        {"0", 0, ""},
        {"1", node::MANUAL_PRUNE_TARGET, ""},
        {"550", 550ULL << 20, ""},
        {"549", 0, "Prune configured below the minimum of 550 MiB.  Please use a higher number."},
        {"-1", 0, "Prune cannot be configured with a negative value."},
    };
    for (const auto& [value, target, error] : cases) {
        node::BlockManagerOptions options{.chain_params = *params, .notifications = notifications};
        EXPECT_EQ(Apply(options, "-prune", value), error) << value;
        // After an error the target is left unchecked; an error text that is not empty makes the
        // condition true by itself.
        EXPECT_TRUE(*error || options.prune_target == target) << value;
    }
}

TEST_F(ChainstateOptionsTest, ValidationReadsItsOptions)
{
    const auto apply = [&](const char* name, const char* value) {
        // New options for each call, so that no setting carries over into the next expectation.
        ChainstateManagerOptions options{.chain_params = *params, .notifications = notifications};
        EXPECT_EQ(Apply(options, name, value), "") << name;
        return options;
    };
    const int cores = HardwareThreadCount();
    // The number given includes the calling thread, so 3 means two more threads. With 0 it follows
    // the machine: 4 cores give 3 threads, and 16 or more give 15.
    EXPECT_EQ(apply("-par", "0").script_check_threads, std::min(cores - 1, 15));
    EXPECT_EQ(apply("-par", "1").script_check_threads, 0);
    EXPECT_EQ(apply("-par", "3").script_check_threads, 2);
    // An option without a value counts as switched on.
    EXPECT_EQ(apply("-checkblockindex", "").check_block_index, 1);
    EXPECT_EQ(apply("-checkblockindex", "0").check_block_index, 0);
    // A negative size is raised to 0 instead of wrapping round to a huge one.
    EXPECT_EQ(apply("-maxsigcachesize", "-1").script_cache_bytes, 0);
    // The signature cache gets half of the size given: 16 of 32 MiB.
    EXPECT_EQ(apply("-maxsigcachesize", "32").sig_cache_bytes, 16 << 20);
    EXPECT_EQ(apply("-minimumchainwork", "0x1f").minimum_chain_work, arith_uint256{31});
    // Fewer than 64 digits are accepted, so a lone 0 is a valid hash, and it turns the shortcut
    // off.
    EXPECT_EQ(apply("-assumevalid", "0").assumed_valid_block, uint256{});

    ChainstateManagerOptions options{.chain_params = *params, .notifications = notifications};
    EXPECT_EQ(Apply(options, "-assumevalid", "xyz"),
              "Invalid assumevalid block hash specified (xyz), must be up to 64 hex digits (or 0 to disable)");
}

} // namespace
