/*
 * Loads the chainstate four times in one process with the same node context: fresh, damaged,
 * rebuilt and interrupted. The steps build on one another, since a later load finds on disk what
 * the earlier ones left there.
 */
#include "init/chainstate_setup.h"

#include "interfaces/node_warnings.h"
#include "kernel/chain_selection.h"
#include "kernel/context.h"
#include "mempool/mempool.h"
#include "node/kernel_notifications.h"
#include "node/node_context.h"
#include "test/unit/init/node_options_fixture.h"
#include "util/interrupts.h"
#include "validation/chainstate_manager.h"

TEST_F(NodeOptionsTest, DamagedDatabasesAreRebuiltInTheSameProcess)
{
    SelectChainParams(ChainType::REGTEST);
    ASSERT_EQ(Parse(""), "");
    ShutdownSignal shutdown;
    node::NodeContext node;
    node.args = &args;
    node.shutdown_signal = &shutdown;
    node.warnings = std::make_unique<NodeWarnings>();
    node.kernel_context = std::make_unique<KernelContext>();
    node.notifications =
        std::make_unique<node::KernelNotifications>(node.shutdown_request, node.exit_status, *node.warnings);
    const kernel::CacheSizes cache_sizes{1 << 20, 1 << 20, 1 << 20};
    const auto load = [&](bool reindex) {
        return InitAndLoadChainstate(node, reindex, /*do_reindex_chainstate=*/false, cache_sizes);
    };

    ASSERT_EQ(load(/*reindex=*/false).status, LoadStatus::OK);
    BlockValidationState state;
    ASSERT_TRUE(node.chainman->GetActiveChainstate().ActivateBestChain(state));
    // The coins have to be on disk before the manager goes, or there would be no complete database
    // to damage.
    node.chainman->GetActiveChainstate().ForceFlushStateToDisk();
    node.chainman.reset();
    // Three bytes are too few to name the manifest that LevelDB looks up in this file, so the
    // database cannot be opened.
    std::filesystem::resize_file(args.DataDirectory(/*per_network=*/true) / "chainstate" / "CURRENT", 3);

    const LoadResult damaged = load(/*reindex=*/false);
    EXPECT_EQ(damaged.status, LoadStatus::FAILED);
    EXPECT_EQ(damaged.message.untranslated, "Error opening coins database");
    EXPECT_EQ(load(/*reindex=*/true).status, LoadStatus::OK);

    // Stands last because a load after the trigger ends as INTERRUPTED, whatever the databases are
    // like.
    shutdown.Trigger();
    EXPECT_EQ(load(/*reindex=*/false).status, LoadStatus::INTERRUPTED);
}
