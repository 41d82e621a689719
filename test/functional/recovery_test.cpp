/*
 * Ends nodes by kills, simulated crashes and failing writes, then starts them again on the same
 * data and checks what they come back with. Every test has its own NodeProcess, whose Kill or Stop
 * followed by Start keeps the data directory. What RPC calls report after a restart therefore
 * shows what had reached the disk or could be rebuilt from it. Two tests also cover pruned data
 * and a chain begun from another node's coins.
 */
#include "serialize/streams.h"
#include "test/functional/node_process.h"
#include "test/support/regtest_blocks.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

using testing::HasSubstr;

namespace {

std::string ToHex(const auto& value)
{
    std::vector<unsigned char> bytes;
    ByteVectorWriter{bytes, 0} << value;
    return BytesToHex(bytes);
}

// Two coin sets can be compared by this one string, however each was built.
std::string CoinsHash(const NodeProcess& node)
{
    return node.Call("gettxoutsetinfo")["hash_serialized_3"].get_str();
}

} // namespace

TEST(Recovery, AReconsideredBlockStaysSoAfterAKill)
{
    NodeProcess node;
    node.Mine(5);
    const UniValue barred = node.Call("getblockhash", 3);
    // Barring block 3 of 5 takes the tip back to 2, and the orderly restart shows that this was
    // stored.
    node.Call("invalidateblock", barred);
    node.Stop();
    node.Start();
    EXPECT_EQ(node.Height(), 2);
    node.Call("reconsiderblock", barred);
    EXPECT_EQ(node.Height(), 5);
    node.Kill();
    node.Start();
    // Blocks may still be connected after the start, so this waits up to ten seconds instead of
    // reading the height at once.
    EXPECT_EQ(node.Call("waitforblockheight", 5, 10'000)["height"].get_int<int>(), 5);
}

TEST(Recovery, ANodeKilledAtWorkComesBackWithWhatItStored)
{
    NodeProcess node;
    for (int round = 0; round < 6; ++round) {
        std::atomic<int> stored{0};
        std::thread work{[&] {
            try {
                // Left only by the exception that a call throws once the node is killed.
                while (true) {
                    node.Mine(3);
                    // Everything has to be on the disk for this.
                    stored = node.Call("gettxoutsetinfo")["height"].get_int<int>();
                }
            } catch (const std::runtime_error&) {
                // The node is gone.
            }
        }};
        // At least one write beyond this height must be confirmed in each round, else the kill
        // would prove nothing.
        const int before = node.Height();
        while (stored <= before) std::this_thread::yield();
        // From 0 to 5 * 1777 = 8885 microseconds, so that the rounds hit the node at different
        // points of its work.
        std::this_thread::sleep_for(std::chrono::microseconds{round * 1'777});
        node.Process().Signal(SIGKILL);
        // The thread uses the node too and has to be gone before the node is started again.
        work.join();
        node.Process().Wait();
        node.Start();
        // More than the confirmed height is fine, since later blocks may have been stored as well;
        // less would be a loss.
        EXPECT_GE(node.Height(), stored);
        EXPECT_TRUE(node.Call("verifychain", 4, 0).get_bool());
    }
}

TEST(Recovery, ANodeKilledWhileItDumpsPastCoinsComesBackToItsBestChain)
{
    NodeProcess node;
    const std::string tip = node.Mine(300);
    const std::string file = node.DataDirectory() / "utxo.dat";
    const std::string pipe = file + ".incomplete"; // the dump waits in it
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // In a thread of its own, as the call gets no answer before the kill breaks its connection.
    std::thread dump{[&] {
        UniValue options = UniValue::Object();
        // For the coins at height 200 the node has to leave its tip at 300 for a while, and the
        // kill is to come in that time.
        options.Add("rollback", 200);
        EXPECT_THROW(node.Call("dumptxoutset", file, "rollback", options), std::runtime_error);
    }};
    // Opening a pipe for reading blocks until the node opens it for writing.
    const int reader = open(pipe.c_str(), O_RDONLY | O_CLOEXEC);
    // The system rounds this up to its smallest pipe size, so the dump soon blocks on a full pipe.
    EXPECT_GT(fcntl(reader, F_SETPIPE_SZ, 1), 0);
    char first;
    // One byte proves that the dump has begun to write.
    EXPECT_EQ(read(reader, &first, 1), 1);
    node.Kill();
    close(reader);
    dump.join();
    node.Start();
    node.WaitForTip(tip);
}

TEST(Recovery, ACutOffWriteOfTheCoinsIsFinishedByTheNextStart)
{
    // Tiny batches split the write of the coins into many parts, and a ratio of 1 makes the crash
    // certain after a part is written.
    NodeProcess node{{"-dbbatchsize=1", "-dbcrashratio=1"}};
    const std::string tip = node.Mine(20);
    // The simulated crash has status 0 too, so it takes the log to tell it from an orderly end.
    EXPECT_EQ(node.Stop().status, 0);
    EXPECT_THAT(node.Log(), HasSubstr("Simulating a crash. Goodbye."));

    // Without the options of before, which would bring about the next crash.
    node.Start({});
    EXPECT_THAT(node.Log(), HasSubstr("Replaying blocks"));
    EXPECT_THAT(node.Log(), HasSubstr("Rolling forward " + tip + " (20)"));
    EXPECT_EQ(node.BestBlock(), tip);
    const std::string coins = CoinsHash(node);
    node.Stop();
    // Coins rebuilt from the blocks serve as the measure for the repaired ones.
    node.Start({"-reindex-chainstate"});
    node.WaitForTip(tip);
    EXPECT_EQ(CoinsHash(node), coins);
}

TEST(Recovery, AReindexIsOnTheDiskWhenItIsFinished)
{
    NodeProcess node;
    const std::string tip = node.Mine(200);
    node.Stop();
    ChildProcess reindex{"quorvaned", [&] {
                             std::vector<std::string> arguments = node.BaseArguments();
                             arguments.push_back("-reindex");
                             return arguments;
                         }()};
    ASSERT_TRUE(reindex.WaitForOutput("Reindexing finished"));
    // Killed as soon as the line appears: whatever is written later does not count.
    reindex.Signal(SIGKILL);
    reindex.Wait();
    EXPECT_THAT(node.Log(), HasSubstr("Reindexing block file blk00000.dat..."));
    // Without -reindex, so the node has to go on from what the killed run left behind.
    node.Start();
    node.WaitForTip(tip);
}

TEST(Recovery, AFullDiskStopsTheNodeInOrder)
{
    NodeProcess node;
    node.Stop();
    const auto undo_file = node.NetworkDirectory() / "blocks" / "rev00000.dat";
    std::filesystem::remove(undo_file);
    // Each write to /dev/full fails for lack of space. The chain is still at its genesis block,
    // which has no undo data, so nothing is lost with the file.
    std::filesystem::create_symlink("/dev/full", undo_file);
    node.Start();
    try {
        node.Mine(1); // may or may not be answered
    } catch (const std::runtime_error&) {
    }
    // Nobody signals the node here: it has to end by itself, with an error status but a complete
    // shutdown.
    const ProcessEnd end = node.Process().Wait();
    EXPECT_EQ(end.status, 1);
    EXPECT_THAT(end.errors, HasSubstr("Failed to write undo data."));
    EXPECT_THAT(node.Log(), HasSubstr("Shutdown: done"));

    // Removes the link and not the device, so the node can create a real file again.
    std::filesystem::remove(undo_file);
    node.Start();
    node.Mine(1);
    // If the block of the failed attempt was kept, the new one stands on it at height 2, else at
    // 1.
    EXPECT_GE(node.Height(), 1);
}

TEST(Recovery, AFailedWriteOfTheCoinsIsReportedAsOne)
{
    // By default this signal kills a process that writes past its size limit. It has to be ignored
    // before the node is started, as only then does the setting pass to it.
    std::signal(SIGXFSZ, SIG_IGN); // the node inherits it: its writes fail
    NodeProcess node;
    node.Mine(1);
    // Set from outside once the node runs, so that its start and the mined block are not affected.
    const rlimit full{1, RLIM_INFINITY};
    ASSERT_EQ(prlimit(node.Process().Id(), RLIMIT_FSIZE, &full, nullptr), 0);
    try {
        // This call makes the node write its coins first, which now fails.
        node.Call("gettxoutsetinfo");
        FAIL() << "answered";
    } catch (const RpcError& error) {
        EXPECT_STREQ(error.what(), "Unable to write the UTXO set to disk");
    }
    EXPECT_EQ(node.Process().Wait().status, 1);
}

TEST(Recovery, APrunedNodeStaysPrunedUntilItsChainIsRebuilt)
{
    // -prune=1 leaves pruning to the RPC call, and -fastprune keeps block files small enough for
    // this chain to fill several.
    const std::vector<std::string> pruning{"-fastprune", "-prune=1"};
    NodeProcess node{pruning};
    const std::string tip = node.Mine(1'000);
    // Whole files are removed, so the last pruned height may lie below the 700 asked for.
    EXPECT_GT(node.Call("pruneblockchain", 700).get_int<int>(), 300);
    EXPECT_THAT(node.Log(), HasSubstr("[normal] Prune (Manual): prune_height=700 removed "));
    EXPECT_FALSE(std::filesystem::exists(node.NetworkDirectory() / "blocks" / "blk00000.dat"));
    node.Kill();
    node.Start();
    EXPECT_EQ(node.BestBlock(), tip);
    node.Stop();

    // The base arguments lack -prune, so the node must refuse to start on data with missing
    // blocks.
    const ProcessEnd end = RunDaemon(node.BaseArguments());
    EXPECT_EQ(end.status, 1);
    EXPECT_THAT(end.errors,
                HasSubstr("set -prune as before to go on with them. You need to rebuild the database using "
                          "-reindex to go back to unpruned mode.  This will redownload the entire "
                          "blockchain\n"));
}

TEST(Recovery, ANodeGoesOnFromAnothersCoinsAndChecksThemLater)
{
    constexpr int BASE = 110; // one of the network's snapshot points
    constexpr int TIP = 130;
    const std::vector<CBlock> blocks = MakeRegtestChain(TIP);
    const auto submit = [&](const NodeProcess& node, int from, int to) {
        for (int height = from; height <= to; ++height) {
            EXPECT_TRUE(node.Call("submitblock", ToHex(WithParams(WITH_WITNESS, blocks[height]))).IsNull())
                << height;
        }
    };
    NodeProcess source;
    submit(source, 1, BASE);
    const std::string file = source.DataDirectory() / "utxo.dat";
    // Each block after genesis leaves one coin, its coinbase: 110 blocks, 110 coins.
    EXPECT_EQ(source.Call("dumptxoutset", file, "latest")["coins_written"].get_int<int>(), BASE);

    NodeProcess node;
    node.Call("createwallet", "w");
    node.Call("importquorvanep2qrseed", std::string(64, '7')); // of any age
    node.Call("unloadwallet", "w", /*load_on_startup=*/true);
    EXPECT_THROW(node.Call("loadtxoutset", file), RpcError); // without the headers
    for (int height = 1; height <= TIP; ++height) {
        const CBlockHeader& header = blocks[height];
        node.Call("submitheader", ToHex(header));
    }
    EXPECT_EQ(node.Call("loadtxoutset", file)["base_height"].get_int<int>(), BASE);
    // Blocks 1 to 110 are still missing, so the coins from the file remain unchecked for now.
    submit(node, BASE + 1, TIP);
    node.Kill();
    node.Start();
    // The kill may cost blocks above the snapshot, but not the snapshot itself.
    EXPECT_GE(node.Height(), BASE);
    // One built on the loaded coins, and one that checks the chain from genesis.
    EXPECT_EQ(node.Call("getchainstates")["chainstates"].size(), 2U);
    EXPECT_EQ(node.Call("listwallets").size(), 0U); // it waits for blocks that the node has yet to fetch

    // With these the second chainstate can reach the snapshot's height and confirm its coins.
    submit(node, 1, BASE);
    const auto snapshot_coins = node.NetworkDirectory() / "chainstate_snapshot";
    EXPECT_TRUE(std::filesystem::exists(snapshot_coins));
    node.Stop();
    // The checked snapshot takes the place of the ordinary coins at a start, hence its folder is
    // gone only now. The wallet, too, can load since no block is missing.
    node.Start();
    EXPECT_FALSE(std::filesystem::exists(snapshot_coins));
    EXPECT_EQ(node.Call("getchainstates")["chainstates"].size(), 1U);
    EXPECT_EQ(node.Call("listwallets").size(), 1U);
    EXPECT_GE(node.Height(), BASE);
}
