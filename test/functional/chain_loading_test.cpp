/*
 * Starts a node on files or options that stand in its way and checks that it recovers, or stops
 * with a message that fits. The tests let NodeProcess mine a chain and stop it before they touch
 * its folder. RunDaemon() then serves for starts that have to end by themselves, Start() for those
 * that have to go on, and BaseArguments() ties both to the same folder. Comparing the tip with the
 * one from before shows whether the chain survived.
 */
#include "test/functional/node_process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Takes the first list by value, so the options that a test shares between several starts stay as
// they are.
std::vector<std::string> With(std::vector<std::string> arguments, const std::vector<std::string>& more)
{
    arguments.insert(arguments.end(), more.begin(), more.end());
    return arguments;
}

TEST(ChainLoading, BlocksOfAnotherNodeAreImported)
{
    // Without XOR the block file holds plain bytes, which another node can read and in which the
    // zero written below stays a zero.
    NodeProcess source{{"-blocksxor=0"}};
    const std::string tip = source.Mine(5);
    source.Stop();

    NodeProcess node;
    node.Stop();
    std::filesystem::remove_all(node.NetworkDirectory()); // as new
    const std::string file = source.NetworkDirectory() / "blocks" / "blk00000.dat";
    // Opening for input as well keeps the content, where output alone would truncate it. The byte
    // spoils the marker before the first block, so the import passes over that record. The stream
    // closes at the end of the statement, before the daemon reads the file.
    std::fstream{file, std::ios::in | std::ios::out | std::ios::binary}.put('\0'); // without a genesis block
    const ProcessEnd end =
        RunDaemon(With(node.BaseArguments(), {"-loadblock=" + file, "-stopafterblockimport"}));
    EXPECT_EQ(end.status, 0);
    node.Start();
    EXPECT_EQ(node.BestBlock(), tip);
}

TEST(ChainLoading, NodeStopsAtTheWantedHeight)
{
    NodeProcess node{{"-stopatheight=3"}};
    try {
        node.Mine(5); // may or may not be answered
    } catch (const std::runtime_error&) {
    }
    // Reaching the height is an orderly end, even in the middle of a call for 5 blocks.
    EXPECT_EQ(node.Process().Wait().status, 0);
    // It is there already, so that the node stops while it starts.
    EXPECT_EQ(RunDaemon(With(node.BaseArguments(), {"-stopatheight=3"})).status, 0);
    // The empty list leaves out -stopatheight, with which the node would stop again.
    node.Start({});
    EXPECT_EQ(node.Height(), 3);
}

TEST(ChainLoading, DamagedCoinsAreRebuiltOnRequest)
{
    NodeProcess node;
    const std::string tip = node.Mine(5);
    node.Stop();
    // CURRENT names LevelDB's manifest and has to end with a line break. Its first three bytes
    // don't, so the database can't be opened.
    std::filesystem::resize_file(node.NetworkDirectory() / "chainstate" / "CURRENT", 3);
    const ProcessEnd end = RunDaemon(node.BaseArguments());
    EXPECT_EQ(end.status, 1);
    EXPECT_THAT(end.errors, HasSubstr("Error opening coins database.\nPlease restart with -reindex or "
                                      "-reindex-chainstate to recover.\n"));
    node.Start({"-reindex"});
    // Reindexing may go on after the node begins to answer, so the tip is awaited, not read once.
    node.WaitForTip(tip);
}

TEST(ChainLoading, FilesThatCannotBeOpenedAreNamed)
{
    NodeProcess node;
    const std::string tip = node.Mine(5);
    node.Stop();
    const auto blocks = node.NetworkDirectory() / "blocks";
    std::filesystem::rename(blocks / "blk00000.dat", blocks / "elsewhere.dat");
    EXPECT_THAT(RunDaemon(node.BaseArguments()).errors,
                HasSubstr("\"" + (blocks / "blk00000.dat").string() + "\" cannot be opened."));
    std::filesystem::rename(blocks / "elsewhere.dat", blocks / "blk00000.dat");

    // The disk with the blocks is not mounted.
    const TemporaryDirectory mount_point;
    std::filesystem::rename(blocks, node.NetworkDirectory() / "elsewhere");
    std::filesystem::create_symlink(mount_point.Path(), blocks);
    EXPECT_THAT(RunDaemon(node.BaseArguments()).errors,
                HasSubstr("there are coins, but no blocks. Before you"));
    // This deletes the link itself, not the folder it leads to.
    std::filesystem::remove(blocks);
    std::filesystem::create_symlink("/no/such", blocks);
    EXPECT_THAT(RunDaemon(node.BaseArguments()).errors, HasSubstr("the link leads nowhere"));
    std::filesystem::remove(blocks);
    std::filesystem::rename(node.NetworkDirectory() / "elsewhere", blocks);

    // To rebuild the coins would not help here.
    const auto lock = node.NetworkDirectory() / "chainstate" / "LOCK";
    std::filesystem::remove(lock);
    // With a folder in place of the lock file, opening fails although the coins are whole.
    std::filesystem::create_directory(lock);
    EXPECT_THAT(RunDaemon(node.BaseArguments()).errors,
                AllOf(HasSubstr(lock.string() + ": "), Not(HasSubstr("-reindex"))));
    std::filesystem::remove(lock);
    // The old tip has to be back without a reindex, so none of the refused starts may have harmed
    // the data.
    node.Start();
    EXPECT_EQ(node.BestBlock(), tip);
}

TEST(ChainLoading, CoinsOfACutOffWriteStayWhenTheDiskWithTheBlocksIsMissing)
{
    // With these options the node quits between two small batches, so its coins are left half
    // written.
    NodeProcess node{{"-dbbatchsize=1", "-dbcrashratio=1"}};
    const std::string tip = node.Mine(5);
    node.Stop();
    const auto blocks = node.NetworkDirectory() / "blocks";
    const auto elsewhere = node.NetworkDirectory() / "elsewhere";
    std::filesystem::rename(blocks, elsewhere);
    // The second round shows that the first refused start left the coins as they were.
    for (int start = 0; start < 2; ++start) {
        EXPECT_THAT(RunDaemon(node.BaseArguments()).errors,
                    HasSubstr("there are coins, but no blocks. Before you"));
    }
    // A refused start may have made a new folder here, and rename() fails on a target that isn't
    // empty. A missing folder is no error for remove_all().
    std::filesystem::remove_all(blocks);
    std::filesystem::rename(elsewhere, blocks);
    node.Start({});
    EXPECT_THAT(node.Log(), HasSubstr("Rolling forward " + tip));
    EXPECT_EQ(node.BestBlock(), tip);
}

TEST(ChainLoading, IndexThatLacksPrunedBlocksStopsTheNode)
{
    const std::vector<std::string> pruning{"-fastprune", "-prune=1"};
    NodeProcess node{pruning};
    node.Mine(700);
    // Unless blocks were really deleted, the index would find all it needs.
    ASSERT_GT(node.Call("pruneblockchain", 400).get_int<int>(), 0);
    node.Stop();
    const ProcessEnd end = RunDaemon(With(With(node.BaseArguments(), pruning), {"-coinstatsindex"}));
    EXPECT_EQ(end.status, 1);
    EXPECT_THAT(end.errors, HasSubstr("Error: coinstatsindex best block of the index goes beyond pruned "
                                      "data. Please disable the index or reindex (which will download the "
                                      "whole blockchain again)\n"));
    EXPECT_THAT(end.errors, HasSubstr("Failed to start indexes, shutting down.."));
    EXPECT_THAT(end.errors, Not(HasSubstr("A fatal internal error")));
}

} // namespace
