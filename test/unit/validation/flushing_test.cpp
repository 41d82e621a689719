#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "test/support/regtest_chain.h"
#include "util/clock.h"
#include "validation/transaction_acceptance.h"

#include <gtest/gtest.h>

#include <sys/statvfs.h>

namespace {

bool g_disk_is_nearly_full{false};

} // namespace

// The standard library asks this one.
extern "C" int statvfs(const char* /*path*/, struct statvfs* result) noexcept
{
    constexpr uint64_t MIB = 1 << 20;
    *result = {};
    result->f_frsize = result->f_bsize = MIB;
    result->f_blocks = 1'000'000;
    result->f_bfree = result->f_bavail = g_disk_is_nearly_full ? 10 : 500'000;
    return 0;
}

namespace {

using std::chrono::minutes;
using std::chrono::seconds;

class FlushCounter : public CValidationInterface
{
public:
    int flushes{0};
    void ChainStateFlushed(ChainstateRole, const CBlockLocator&) override { ++flushes; }
};

class FlushingTest : public testing::Test
{
protected:
    void Open(RegtestChainOptions options = {})
    {
        chain = std::make_unique<RegtestChain>(std::move(options));
    }
    bool Flush(FlushMode mode)
    {
        BlockValidationState state;
        return chain->ActiveChainstate().FlushStateToDisk(state, mode);
    }
    bool BlockFileExists(const char* name)
    {
        return std::filesystem::exists(chain->directory.Path() / "blocks" / name);
    }

    std::unique_ptr<RegtestChain> chain;
};

TEST_F(FlushingTest, TimeDecidesWhenNothingIsUrgent)
{
    seconds now{1'000'000};
    SetSteadyMockTime(now);
    Open();
    FlushCounter counter;
    chain->signals.RegisterValidationInterface(&counter);
    chain->Mine();
    // The index is written when its database knows the block; the coins when listeners hear of it.
    const auto expect_written = [&](bool index, int coins) {
        {
            const UniqueLock lock{cs_main};
            EXPECT_EQ(chain->chainman->m_tree.IsWritten(*chain->chainman->ActiveTip()), index);
        }
        chain->signals.SyncWithValidationInterfaceQueue();
        EXPECT_EQ(counter.flushes, coins);
    };
    EXPECT_TRUE(Flush(FlushMode::Periodic)); // starts the timers
    now += minutes{10};
    SetSteadyMockTime(now);
    EXPECT_TRUE(Flush(FlushMode::Periodic));
    expect_written(false, 0);
    SetSteadyMockTime(now += seconds{1});
    EXPECT_TRUE(Flush(FlushMode::None));
    EXPECT_TRUE(Flush(FlushMode::IfCritical));
    expect_written(false, 0);
    EXPECT_TRUE(Flush(FlushMode::Periodic));
    expect_written(true, 1);
    SetSteadyMockTime(now += minutes{60});
    EXPECT_TRUE(Flush(FlushMode::Periodic));
    expect_written(true, 1);
    SetSteadyMockTime(now += seconds{1});
    EXPECT_TRUE(Flush(FlushMode::Periodic));
    expect_written(true, 2);
    EXPECT_TRUE(Flush(FlushMode::Full));
    expect_written(true, 3);
    chain->signals.UnregisterValidationInterface(&counter);
    chain.reset();
    ClearSteadyMockTime();
}

TEST_F(FlushingTest, TheCacheMayUseWhatTheMempoolLeaves)
{
    Open();
    const UniqueLock lock{cs_main};
    Chainstate& chainstate = chain->ActiveChainstate();
    const size_t usage = chainstate.CoinsTip().DynamicMemoryUsage();
    constexpr size_t HEADROOM = 10 << 20;
    const struct {
        size_t coins, mempool;
        CoinsCacheSizeLevel level;
    } cases[]{
        {usage - 1, 0, CoinsCacheSizeLevel::Critical},  {usage, 0, CoinsCacheSizeLevel::Large},
        {0, usage, CoinsCacheSizeLevel::Large},         {usage / 2, usage * 2, CoinsCacheSizeLevel::Ok},
        {usage + HEADROOM, 0, CoinsCacheSizeLevel::Ok},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(chainstate.GetCoinsCacheSizeState(one.coins, one.mempool), one.level)
            << one.coins << " " << one.mempool;
    }
}

TEST_F(FlushingTest, PruningMakesRoomOnAFullDisk)
{
    RegtestChainOptions options{.prune_target = node::MANUAL_PRUNE_TARGET, .check_block_index = 0};
    options.network.fastPrune = true;
    Open(std::move(options));
    chain->MineBlocks(700);
    g_disk_is_nearly_full = true;
    PruneBlockFilesManual(chain->ActiveChainstate(), 700);
    EXPECT_FALSE(BlockFileExists("blk00000.dat"));
    EXPECT_FALSE(Flush(FlushMode::Full));
    g_disk_is_nearly_full = false;
}

// Its coins are a block ahead of the chain by then.
TEST_F(FlushingTest, ABlockThatFindsTheDiskFullStopsTheNodeInOrder)
{
    bilingual_str error;
    CTxMemPool mempool{{.max_size_bytes = 20'000}, error};
    Open({.mempool = &mempool});
    const TransactionRef coinbase = chain->Mine()->vtx[0];
    chain->MineBlocks(100);
    const TransactionRef spend = MakeTransactionRef(RegtestChain::Spend(*coinbase, 10'000));
    {
        const UniqueLock lock{cs_main};
        ASSERT_EQ(chain->chainman->SubmitTransaction(spend).m_tx_state.ToString(), "Valid");
        ASSERT_TRUE(chain->ActiveChainstate().ResizeCoinsCaches(/*coinstip_bytes=*/0, 1 << 20));
    }
    g_disk_is_nearly_full = true;
    EXPECT_FALSE(chain->Process(chain->MakeBlock(*chain->Tip(), {spend})));
    chain->interrupt.Trigger(); // peers go on sending
    EXPECT_FALSE(chain->Process(chain->MakeBlock(*chain->Tip())));
    g_disk_is_nearly_full = false;
    EXPECT_EQ(chain->notifications.fatal_errors, std::vector<std::string>{"Disk space is too low!"});
}

TEST_F(FlushingTest, ADamagedDatabaseIsReportedWithTheWayToRebuildIt)
{
    Open({.coins_in_memory = false});
    std::filesystem::resize_file(chain->directory.Path() / "chainstate" / "CURRENT", 3);
    {
        const UniqueLock lock{cs_main};
        EXPECT_FALSE(chain->ActiveChainstate().ResizeCoinsCaches(1 << 20, 1 << 20));
    }
    ASSERT_EQ(chain->notifications.fatal_errors.size(), 1);
    EXPECT_NE(chain->notifications.fatal_errors[0].find("start once with -reindex-chainstate"),
              std::string::npos);
}

TEST_F(FlushingTest, ManualPruningStopsAtLocksAndAtTheNewestBlocks)
{
    RegtestChainOptions options{.prune_target = node::MANUAL_PRUNE_TARGET, .check_block_index = 0};
    options.network.fastPrune = true;
    Open(std::move(options));
    chain->MineBlocks(700);
    const int last_of_first_file = chain->chainman->m_blockman.GetBlockFileInfo(0).nMaxHeight;
    ASSERT_LT(last_of_first_file, 700 - 288);

    const auto set_lock = [&](int first_height) {
        const UniqueLock lock{cs_main};
        chain->chainman->m_blockman.SetPruneLock("index", first_height);
    };
    set_lock(last_of_first_file + 10);
    PruneBlockFilesManual(chain->ActiveChainstate(), 700);
    EXPECT_TRUE(BlockFileExists("blk00000.dat"));
    set_lock(last_of_first_file + 11);
    PruneBlockFilesManual(chain->ActiveChainstate(), last_of_first_file - 1);
    EXPECT_TRUE(BlockFileExists("blk00000.dat"));
    PruneBlockFilesManual(chain->ActiveChainstate(), 700);
    EXPECT_FALSE(BlockFileExists("blk00000.dat"));
    EXPECT_FALSE(BlockFileExists("rev00000.dat"));

    set_lock(std::numeric_limits<int>::max());
    PruneBlockFilesManual(chain->ActiveChainstate(), 700);
    EXPECT_TRUE(chain->Tip()->GetAncestor(700 - 287)->nStatus & BLOCK_HAVE_DATA);
    bool pruned = false;
    EXPECT_TRUE(chain->chainman->m_blockman.BlockTreeDb().ReadFlag(node::PRUNED_FLAG, pruned));
    EXPECT_TRUE(pruned);
}

} // namespace
