/*
 * Checks that a node whose process dies at a bad moment comes back without losing what it had
 * stored. The work runs in a forked child that is either killed after a random time or ends itself
 * at a chosen point. The parent then opens the same directory and compares the height of the
 * chain. Parent and child must not have the directory open together, so the chain is closed, or
 * not yet opened, at each fork.
 */
#include "storage/block_index_database.h"
#include "system/fast_random.h"
#include "test/support/regtest_blocks.h"
#include "test/support/stored_chain.h"
#include "test/support/temporary_directory.h"
#include "util/clock.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr int HEIGHT = 150;

const std::vector<CBlock>& Blocks()
{
    static const std::vector<CBlock> blocks = MakeRegtestChain(HEIGHT);
    return blocks;
}

class CrashRecovery : public testing::Test
{
protected:
    // This also builds the blocks before the first fork, so the children inherit them instead of
    // mining them again.
    CrashRecovery() { SetMockTime(Blocks().back().GetBlockTime()); }
    ~CrashRecovery() override { SetMockTime(0); }

    // Runs the work in a process of its own and kills that at some point. Gives the last height that it
    // reported as stored; -1 when there was none.
    static int KillWhile(const std::function<void(const std::function<void(int)>& report)>& work)
    {
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        const pid_t process = fork();
        if (process == 0) {
            work([&](int height) { EXPECT_EQ(write(ends[1], &height, sizeof(height)), sizeof(height)); });
            // Leaves without running destructors or returning into the test framework, which
            // belongs to the parent.
            _exit(0);
        }
        // Without this the read below would not see the end of the pipe after the child's death,
        // as the parent would still hold a writing end.
        close(ends[1]);
        std::this_thread::sleep_for(std::chrono::microseconds{FastRandomGenerator{}.UniformBelow(150'000)});
        // A child that has already finished keeps its process id until waitpid, so the signal
        // cannot hit a stranger.
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        int stored = -1;
        // What was written before the kill is still in the pipe. The last complete number wins.
        for (int height; read(ends[0], &height, sizeof(height)) == sizeof(height);) stored = height;
        close(ends[0]);
        return stored;
    }

    // Runs work in a process of its own that is to die on the way.
    static void LetDie(const std::function<void()>& work)
    {
        const pid_t process = fork();
        if (process == 0) {
            work();
            // The work has to exit with success on its own; reaching this line means that it did
            // not die, and the assertion below fails.
            _exit(EXIT_FAILURE);
        }
        int status;
        waitpid(process, &status, 0);
        ASSERT_TRUE(WIFEXITED(status));
        ASSERT_EQ(WEXITSTATUS(status), EXIT_SUCCESS);
    }

    void Open(StoredChain& chain, StoredChain::Rebuild rebuild = StoredChain::Rebuild::NOTHING)
    {
        chain.coins_db_options.partial_batch_bytes = 1; // every write is cut into many
        const LoadResult result = chain.Open(rebuild);
        ASSERT_EQ(result.status, LoadStatus::OK) << result.message.untranslated;
    }

    TemporaryDirectory directory;
};

} // namespace

TEST_F(CrashRecovery, NothingThatWasStoredIsLost)
{
    for (int round = 0; round < 12; ++round) {
        const int stored = KillWhile([&](const auto& report) {
            StoredChain chain{directory.Path()};
            Open(chain);
            while (chain.Height() < HEIGHT) {
                for (int i = 0; i < 5 && chain.Height() < HEIGHT; ++i) {
                    chain.Process(Blocks()[chain.Height() + 1]);
                }
                // Taken before the flush and reported after it, so a kill in between can make the
                // reported height too low but not too high. More may have been stored than was
                // reported, hence the comparison with "at least".
                const int height = chain.Height();
                chain.ActiveChainstate().ForceFlushStateToDisk();
                report(height);
            }
        });
        StoredChain chain{directory.Path()};
        Open(chain);
        EXPECT_GE(chain.Height(), stored);
    }
}

TEST_F(CrashRecovery, AReindexThatWasCutOffIsFinished)
{
    StoredChain chain{directory.Path()};
    Open(chain);
    for (const CBlock& block : Blocks()) chain.Process(block);
    chain.Close();
    for (int round = 0; round < 6; ++round) {
        // The child opens its own copy of the chain object; the parent's copy stays closed until
        // the child is dead.
        KillWhile([&](const auto&) { Open(chain, StoredChain::Rebuild::EVERYTHING); });
        Open(chain);
        EXPECT_EQ(chain.Height(), HEIGHT);
        chain.Close();
    }
}

// Its first block file may be gone, which tells other nodes that there is something to index.
TEST_F(CrashRecovery, AReindexOfAPrunedNodeMayBeCutOffBeforeTheCoinsAreGone)
{
    StoredChain chain{directory.Path()};
    chain.prune_target = node::MANUAL_PRUNE_TARGET;
    Open(chain);
    for (const CBlock& block : Blocks()) chain.Process(block);
    chain.Close();
    const auto blocks = directory.Path() / "blocks";
    std::filesystem::remove(blocks / "blk00000.dat");
    // Leaves an empty index with the reindexing mark set, while the coins are still those of
    // height 150. The database closes at the end of the statement, so the chain can open it next.
    CBlockIndexDB{{.directory = blocks / "index", .wipe_existing = true}}.WriteReindexing(true);
    Open(chain);
    EXPECT_EQ(chain.Height(), 0);
}

TEST_F(CrashRecovery, AKillDuringARollbackLosesNoBlockThatTheCoinsReferTo)
{
    constexpr int BARRED = 100;
    constexpr int REACHED = 120;
    StoredChain chain{directory.Path()};
    LetDie([&] {
        Open(chain);
        for (const CBlock& block : Blocks()) chain.Process(block);
        const auto find = [&](int height) {
            const UniqueLock lock{cs_main};
            return chain.chainman->m_tree.Find(Blocks()[height].GetHash());
        };
        chain.chainman->m_tree.KeepFailuresOffDisk(find(BARRED));
        BlockValidationState state;
        // The tip is at 150; invalidating block 121 takes it back to 120. Blocks() starts with the
        // genesis block, so an index is also a height.
        chain.ActiveChainstate().InvalidateBlock(state, find(REACHED + 1));
        chain.ActiveChainstate().ForceFlushStateToDisk();
        _exit(EXIT_SUCCESS);
    });
    Open(chain);
    EXPECT_GE(chain.Height(), REACHED);
}

TEST_F(CrashRecovery, BlocksArePrunedOnlyOnceTheCoinsAreStored)
{
    constexpr int LONG_ENOUGH = 700; // to fill a file and leave it behind
    const std::vector<CBlock> blocks = MakeRegtestChain(LONG_ENOUGH);
    // The fixture's clock stands at the end of a chain of 150 blocks, which is too early for one
    // of 700.
    SetMockTime(blocks.back().GetBlockTime());
    StoredChain chain{directory.Path()};
    chain.prune_target = node::MANUAL_PRUNE_TARGET;
    chain.fast_prune = true;
    LetDie([&] {
        // Set in the child alone, so that the parent's chain can load and prune without crashing.
        chain.coins_db_options.crash_ratio = 20;
        Open(chain);
        for (const CBlock& block : blocks) chain.Process(block);
        PruneBlockFilesManual(chain.ActiveChainstate(), LONG_ENOUGH);
    });
    Open(chain);
    // The full height shows that no block needed to bring the coins up to date was deleted before
    // the crash.
    EXPECT_EQ(chain.Height(), LONG_ENOUGH);
    PruneBlockFilesManual(chain.ActiveChainstate(), LONG_ENOUGH);
    EXPECT_FALSE(std::filesystem::exists(directory.Path() / "blocks" / "blk00000.dat"));
}
