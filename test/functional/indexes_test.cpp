/*
 * Runs a real node with its indexes through kills, reorganisations, a full disk and a damaged
 * directory, and checks that their answers stay right. The tests drive the node over RPC and call
 * WaitForIndexes before they compare, since the indexes follow the chain in their own time.
 * Answers turns the replies for the whole chain into a list of strings, so that two states of a
 * node can be compared at once, and makes checks of its own on the way.
 */
#include "test/functional/node_process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

using testing::HasSubstr;

namespace {

const std::vector<std::string> ALL_INDEXES{"-txindex", "-coinstatsindex", "-blockfilterindex"};

// Until every index has reached the tip.
void WaitForIndexes(const NodeProcess& node)
{
    // Read once, so the chain must stand still while this waits.
    const int height = node.Height();
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes{1};
    while (std::chrono::steady_clock::now() < end) {
        const UniValue indexes = node.Call("getindexinfo");
        size_t ready = 0;
        for (const char* name : {"txindex", "coinstatsindex", "basic block filter index"}) {
            const UniValue& index = indexes[name];
            // The condition adds 0 or 1. Being synced is not enough: an index counts only when it
            // stands at exactly this height.
            ready += index["synced"].get_bool() && index["best_block_height"].get_int<int>() == height;
        }
        if (ready == 3) return;
    }
    throw std::runtime_error{"the indexes do not catch up"};
}

// What the coins index says of a block, given by height or hash.
template <typename Block>
std::string IndexedCoins(const NodeProcess& node, const Block& block)
{
    // Call wraps the argument by its type, so a height goes out as a number and a hash as a
    // string. With a block named, the figures come from the index and not from a count of the
    // current coins.
    UniValue stats = node.Call("gettxoutsetinfo", "muhash", block);
    return stats.Write();
}

// All that the indexes tell of the chain, from the genesis block on.
std::vector<std::string> Answers(const NodeProcess& node)
{
    std::vector<std::string> answers;
    for (int height = 0; height <= node.Height(); ++height) {
        const std::string hash = node.Call("getblockhash", height).get_str();
        answers.push_back(IndexedCoins(node, height));
        answers.push_back(node.Call("getblockfilter", hash).Write());
        // The coinbase of the genesis block cannot be looked up. So height 0 gives two answers and
        // each later block three: 92 for a chain of 30 blocks.
        if (height == 0) continue;
        const std::string txid = node.Call("getblock", hash)["tx"][size_t{0}].get_str();
        // No block is named in the call, so the node has to find the transaction through its
        // index.
        answers.push_back(node.Call("getrawtransaction", txid, 1)["blockhash"].get_str());
        EXPECT_EQ(answers.back(), hash);
        UniValue txids = UniValue::Array();
        txids.Append(txid);
        // Checking a proof gives back the ids it proves, so the round trip must end with the same
        // list of one.
        EXPECT_EQ(node.Call("verifytxoutproof", node.Call("gettxoutproof", txids)).Write(), txids.Write());
    }
    return answers;
}

void ExpectTrueAtTip(const NodeProcess& node)
{
    const UniValue indexed = node.Call("gettxoutsetinfo", "muhash");
    // The null holds the place of the block; the false after it turns the index off, so that the
    // node counts the coins themselves. Only figures that both ways report can be compared.
    const UniValue counted = node.Call("gettxoutsetinfo", "muhash", UniValue{}, false);
    for (const char* figure : {"bestblock", "txouts", "bogosize", "muhash", "total_amount"}) {
        EXPECT_EQ(indexed[figure].Write(), counted[figure].Write()) << figure;
    }
}

TEST(Indexes, GoOnAfterAKillRightAfterAReorganisation)
{
    NodeProcess node{ALL_INDEXES};
    node.Mine(110);
    WaitForIndexes(node);
    const UniValue genesis = node.Call("gettxoutsetinfo", "muhash", 0);
    // The genesis coinbase never becomes a coin that can be spent: there are no outputs, and its
    // 50 count as unspendable.
    EXPECT_EQ(genesis["txouts"].get_int<int>(), 0);
    EXPECT_EQ(genesis["muhash"].get_str(),
              "dd5ad2a105c2d29495f577245c357409002329b9f4d6182c0af3dc2f462555c8");
    EXPECT_EQ(genesis["total_unspendable_amount"].Write(), "50.00000000");
    EXPECT_THROW(
        node.Call("getrawtransaction",
                  node.Call("getblock", node.Call("getblockhash", 0).get_str())["tx"][size_t{0}].get_str()),
        RpcError);

    // A clean stop writes the chain to the disk, which fixes height 110 as the state that the kill
    // below falls back to.
    node.Stop();
    node.Start();
    WaitForIndexes(node);
    const std::string old_tip = node.BestBlock();
    const std::string old_coins = IndexedCoins(node, old_tip);
    const auto reorganise = [&] {
        // Takes ten blocks off and mines eleven. From height 130, block 121 goes first, 120
        // remains and the new tip is 131. The other address keeps the new blocks from being the
        // same as the old ones.
        node.Call("invalidateblock", node.Call("getblockhash", node.Height() - 9).get_str());
        node.Mine(11, OTHER_ADDRESS);
        WaitForIndexes(node);
    };
    // The disk knows nothing of either branch yet; asking for the coins would bring them there.
    node.Mine(20);
    reorganise();
    node.Kill();
    node.Start();
    EXPECT_EQ(node.BestBlock(), old_tip);
    WaitForIndexes(node);
    EXPECT_EQ(IndexedCoins(node, old_tip), old_coins);
    // Now from height 110, so the branch leaves at 100 and the old tip is no longer in the chain.
    // The index must still know its coins by hash.
    reorganise();
    ExpectTrueAtTip(node);
    EXPECT_EQ(IndexedCoins(node, old_tip), old_coins);
    // Called for the checks inside it; the list is not needed.
    Answers(node);
}

TEST(Indexes, GoOnAfterAKillDuringTheirFirstSync)
{
    NodeProcess node;
    node.Mine(30);
    node.Stop();
    node.Start(ALL_INDEXES);
    // The sync may have got anywhere by now, and the next start has to go on from there.
    node.Kill();
    node.Start();
    WaitForIndexes(node);
    const std::vector<std::string> answers = Answers(node);

    node.Stop();
    // Without the directory the indexes start from nothing, and must come to the same answers as
    // those that were interrupted.
    std::filesystem::remove_all(node.NetworkDirectory() / "indexes");
    node.Start();
    WaitForIndexes(node);
    EXPECT_EQ(Answers(node), answers);
}

TEST(Indexes, AFullDiskStopsTheNodeInOrder)
{
    NodeProcess node;
    const std::string tip = node.Mine(3);
    node.Stop();
    const auto filters = node.NetworkDirectory() / "indexes" / "blockfilter" / "basic";
    std::filesystem::create_directories(filters);
    // Writes to /dev/full fail as they do on a disk without space.
    std::filesystem::create_symlink("/dev/full", filters / "fltr00000.dat");
    // It may stop before it has finished its start.
    std::vector<std::string> arguments = node.BaseArguments();
    arguments.push_back("-blockfilterindex");
    const ProcessEnd end = RunDaemon(arguments);
    // An orderly exit; a crash would show as 128 and the signal.
    EXPECT_EQ(end.status, 1);
    EXPECT_THAT(end.errors, HasSubstr("A fatal internal error occurred, see debug.log for details: "));
    EXPECT_THAT(node.Log(), HasSubstr("Shutdown: done"));

    std::filesystem::remove(filters / "fltr00000.dat");
    node.Start(ALL_INDEXES);
    WaitForIndexes(node);
    EXPECT_EQ(node.BestBlock(), tip);
    Answers(node);
}

TEST(Indexes, ADamagedOneIsBuiltAnewOnceItsDirectoryIsRemoved)
{
    NodeProcess node{ALL_INDEXES};
    node.Mine(3);
    node.Stop();
    const auto directory = node.NetworkDirectory() / "indexes" / "txindex";
    // CURRENT names the manifest that LevelDB opens first, and this one does not exist.
    std::ofstream{directory / "CURRENT"} << "MANIFEST-999999\n";
    std::vector<std::string> arguments = node.BaseArguments();
    arguments.push_back("-txindex");
    const ProcessEnd end = RunDaemon(arguments);
    EXPECT_EQ(end.status, 1);
    EXPECT_THAT(end.errors, HasSubstr("Error: Cannot open the index in \"" + directory.string() + "\": "));

    std::filesystem::remove_all(directory);
    // Brings back all three indexes, though the failed run had asked for one.
    node.Start();
    WaitForIndexes(node);
}

} // namespace
