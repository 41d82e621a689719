/*
 * Runs the RPC methods that sum up, look up, dump and load the set of unspent outputs against
 * regtest chains in the same process. A test takes an answer at the tip, changes something such as
 * a block, the mempool, the disk or the served chain, and compares the answer or the node's state
 * afterwards. A dump of a past height steps the active chain back and forward again, and calls
 * node.rpc_interruption_point on the way; the tests set that hook to look at the node, disturb it
 * or stop the dump. The statistics index is a global, so a test that starts it must stop and reset
 * it before the chain it reads is gone.
 */
#include "codec/json_encoding.h"
#include "index/coin_statistics_index.h"
#include "test/support/regtest_blocks.h"
#include "test/unit/rpc/rpc_node_fixture.h"
#include "util/clock.h"
#include "util/hex.h"

#include <atomic>
#include <chrono>
#include <fstream>
#include <future>
#include <iterator>
#include <map>
#include <thread>

namespace {

class UtxoSetMethods : public RpcNodeTest
{
protected:
    std::string PathOf(const char* name) const { return (chain.directory.Path() / name).string(); }
    // Arguments of dumptxoutset.
    std::string Latest(const char* name) const { return "[" + Quoted(PathOf(name)) + R"(,"latest"])"; }
    // The target goes in as raw JSON: a height is passed as 100, while a block hash has to be
    // quoted by the caller. The arguments are named here, so the snapshot type can be left out.
    std::string Rollback(const char* name, const std::string& target) const
    {
        return R"({"path":)" + Quoted(PathOf(name)) + R"(,"rollback":)" + target + "}";
    }
    // Relies on hash_serialized_3 being the default type, and describes whatever block is the tip
    // at the moment of the call.
    std::string SetHash() { return Call("gettxoutsetinfo")["hash_serialized_3"].get_str(); }

    // Keeps the order of the answer, so a comparison with a list also fails when fields change
    // places.
    static std::vector<std::string> KeysOf(const UniValue& object)
    {
        std::vector<std::string> keys;
        for (const auto& [key, value] : object.get_object()) keys.push_back(key);
        return keys;
    }
};

} // namespace

TEST_F(UtxoSetMethods, TheWholeSetIsAddedUp)
{
    const UniValue info = Call("gettxoutsetinfo");
    EXPECT_EQ(KeysOf(info),
              (std::vector<std::string>{"height", "bestblock", "txouts", "bogosize", "hash_serialized_3",
                                        "transactions", "disk_size", "total_amount"}));
    // Blocks 1 to 119 left one coinbase output of 50 coins each, which makes 119 * 50 = 5950. The
    // output of the genesis block is not part of the set.
    EXPECT_EQ(info["height"], UniValue{119});
    EXPECT_EQ(info["txouts"], UniValue{119});
    EXPECT_EQ(info["bogosize"], UniValue{119 * 73});
    EXPECT_EQ(info["total_amount"].Write(), "5950.00000000");
    EXPECT_FALSE(Call("gettxoutsetinfo", R"(["none"])").Find("hash_serialized_3"));
    EXPECT_TRUE(Call("gettxoutsetinfo", R"(["muhash"])").Find("muhash"));
    EXPECT_EQ(ErrorOf("gettxoutsetinfo", R"(["MuHash"])"), "-8 'MuHash' is not a valid hash_type");
    // No index runs in this test, so a height cannot be answered even with the type that needs no
    // hash.
    EXPECT_EQ(ErrorOf("gettxoutsetinfo", R"(["none", 5])"),
              "-8 Querying specific block heights requires coinstatsindex");
}

// Reads the set on one thread while another mines. A hash taken from one block and reported under
// the name of the next would differ from the hash taken at rest.
TEST_F(UtxoSetMethods, EveryHashIsThatOfOneBlock)
{
    // Written by the reader alone and looked at only after the join, so it needs no lock.
    std::map<std::string, std::string> seen; // hash of the set by block
    std::atomic<bool> done{false};
    std::thread reader{[&] {
        // The body runs before the test of done, so there is at least one reading even if the
        // mining ends first.
        do {
            const UniValue info = Call("gettxoutsetinfo");
            seen[info["bestblock"].get_str()] = info["hash_serialized_3"].get_str();
        } while (!done);
    }};
    std::map<std::string, std::string> at_rest;
    for (int i = 0; i < 30; ++i) {
        at_rest[chain.Tip()->GetBlockHash().GetHex()] = SetHash();
        chain.Mine();
    }
    done = true;
    reader.join();
    // The loop hashes the set before it mines, so the block of its last round is still to be
    // added: 30 rounds and this line give 31 blocks.
    at_rest[chain.Tip()->GetBlockHash().GetHex()] = SetHash();
    EXPECT_FALSE(seen.empty());
    // A block that is not in at_rest gets an empty hash from the subscript and so fails the
    // comparison.
    for (const auto& [block, hash] : seen) EXPECT_EQ(hash, at_rest[block]);
}

TEST_F(UtxoSetMethods, TheIndexKnowsEveryBlock)
{
    const IndexServices services{*chain.chainman, chain.signals, [](const std::string&) {}};
    g_coin_statistics_index =
        std::make_unique<CoinStatsIndex>(services, IndexDatabaseOptions{.in_memory = true});
    ASSERT_TRUE(g_coin_statistics_index->Initialize());
    g_coin_statistics_index->StartBackgroundSync();
    while (!g_coin_statistics_index->Summarize().synced) std::this_thread::yield();
    // Block 120 spends a coin of 50 and pays 1000 satoshis, 0.00001, as fee. What goes in, 50
    // spent and 50 of subsidy, equals what comes out: 50 of coinbase, 49.99999 of new outputs and
    // 0.00001 unclaimed.
    chain.Mine({MakeTransactionRef(RegtestChain::Spend(*coins[0], 1'000))});

    const UniValue info = Call("gettxoutsetinfo", R"(["muhash", 120])");
    // The index answers without a look at the coin database, so there is no size on disk to tell.
    // A scan of the set does report it, as the default hash type shows further down.
    EXPECT_FALSE(info.Find("disk_size"));
    // The coinbase of this chain leaves the fee unclaimed.
    EXPECT_EQ(info["block_info"].Write(),
              R"({"prevout_spent":50.00000000,"coinbase":50.00000000,"new_outputs_ex_coinbase":49.99999000,)"
              R"("unspendable":0.00001000,"unspendables":{"genesis_block":0.00000000,"bip30":0.00000000,)"
              R"("scripts":0.00000000,"unclaimed_rewards":0.00001000}})");
    // The last argument turns the index off. The hash that the index kept up block by block must
    // equal the one computed from the whole set.
    EXPECT_EQ(info["muhash"], Call("gettxoutsetinfo", R"(["muhash", null, false])")["muhash"]);
    EXPECT_EQ(
        Call("gettxoutsetinfo", R"(["none", 0])")["block_info"]["unspendables"]["genesis_block"].Write(),
        "50.00000000");
    EXPECT_TRUE(Call("gettxoutsetinfo").Find("disk_size"));
    EXPECT_EQ(ErrorOf("gettxoutsetinfo", R"(["hash_serialized_3", 5])"),
              "-8 hash_serialized_3 hash type cannot be queried for a specific block");
    EXPECT_EQ(ErrorOf("gettxoutsetinfo", R"(["none", 5, false])"),
              "-8 Cannot set use_index to false when querying for a specific block");
    // Order matters: first the sync ends, then the queued notifications run out, and only then may
    // the index be destroyed.
    g_coin_statistics_index->StopSync();
    chain.signals.SyncWithValidationInterfaceQueue(); // it may be hearing of a block
    g_coin_statistics_index.reset();
}

// Looks up two outputs with and without the mempool: one that an unconfirmed transaction creates
// and one that it spends.
TEST_F(UtxoSetMethods, TheMempoolAddsAndTakesOutputs)
{
    const CMutableTransaction spend = RegtestChain::Spend(*coins[0], 1'000);
    ASSERT_EQ(Verdict(spend), "accepted");
    const auto look_up = [&](const uint256& txid, bool with_mempool) {
        return Call("gettxout",
                    "[" + Quoted(txid.GetHex()) + ",0," + (with_mempool ? "true" : "false") + "]");
    };
    EXPECT_EQ(look_up(spend.GetHash(), true)["confirmations"], UniValue{0});
    EXPECT_TRUE(look_up(spend.GetHash(), false).IsNull());
    EXPECT_TRUE(look_up(coins[0]->GetHash(), true).IsNull());
    const UniValue spent = look_up(coins[0]->GetHash(), false);
    // The coin lies in block 1 and the tip is 119, so it has 119 - 1 + 1 confirmations. The spend
    // in the mempool does not count here.
    EXPECT_EQ(spent["confirmations"], UniValue{119});
    EXPECT_EQ(spent["coinbase"], UniValue{true});
    EXPECT_EQ(spent["scriptPubKey"]["address"], UniValue{OPEN_ADDRESS});
}

TEST_F(UtxoSetMethods, ASnapshotHoldsTheSet)
{
    const std::string hash = SetHash();
    const UniValue result = Call("dumptxoutset", Latest("utxo.dat"));
    EXPECT_EQ(result["coins_written"], UniValue{119});
    EXPECT_EQ(result["base_height"], UniValue{119});
    EXPECT_EQ(result["txoutset_hash"], UniValue{hash});
    // One more than the coins, because the transaction of the genesis block counts too.
    EXPECT_EQ(result["nchaintx"], UniValue{120});

    std::ifstream file{PathOf("utxo.dat"), std::ios::binary};
    // The size checked below comes to 51 + 119 * 57 + 56 = 6890 bytes. The 56 are the heights 64
    // to 119: a coinbase at height 63 has the code 2 * 63 + 1 = 127, the last that fits one byte.
    const std::vector<unsigned char> bytes{std::istreambuf_iterator<char>{file}, {}};
    EXPECT_EQ(BytesToHex(std::span{bytes}.first(11)), "7574786fff0200fbbbb6db");
    // Each group: txid, count, index; the coin's code (two bytes from height 64 on), amount and script.
    EXPECT_EQ(bytes.size(), 51u + 119 * (32 + 1 + 1 + 1 + 1 + 21) + (119 - 63));

    EXPECT_EQ(ErrorOf("dumptxoutset", Latest("utxo.dat")),
              "-8 " + PathOf("utxo.dat") +
                  " already exists. If you are sure this is what you want, move it out of the way first");
    // With neither a type nor a rollback target the type counts as empty, and nothing is dumped by
    // default.
    EXPECT_EQ(ErrorOf("dumptxoutset", R"(["x"])"),
              "-8 Invalid snapshot type \"\" specified. Please specify \"rollback\" or \"latest\"");
    EXPECT_EQ(ErrorOf("loadtxoutset", ArrayOf(PathOf("none"))),
              "-8 Couldn't open file " + PathOf("none") + " for reading.");
    // The file opens and its metadata is read, but block 119 is no snapshot point of this network.
    // Only the start of the message is compared.
    EXPECT_EQ(ErrorOf("loadtxoutset", ArrayOf(PathOf("utxo.dat"))).substr(0, 88),
              "-32603 Unable to load UTXO snapshot: assumeutxo block hash in snapshot metadata not reco");
}

TEST_F(UtxoSetMethods, APastSetIsDumpedFromAPastChain)
{
    const UniValue tip = Call("getbestblockhash");
    // On the older chain nobody can spend it yet.
    ASSERT_EQ(Verdict(RegtestChain::Spend(*coins[5], 1'000)), "accepted");
    // With block 100 as tip only the coinbase of block 1 is mature, so the spend accepted above is
    // invalid while the dump runs. It must be in the mempool again afterwards.
    const UniValue result = Call("dumptxoutset", Rollback("old.dat", "100"));
    EXPECT_EQ(Call("getrawmempool").size(), 1U);
    EXPECT_EQ(result["base_height"], UniValue{100});
    EXPECT_EQ(result["coins_written"], UniValue{100});
    EXPECT_EQ(Call("getbestblockhash"), tip);
    EXPECT_TRUE(node.connection_manager->GetNetworkActive());

    // A node that is killed during the dump must not find its best chain barred.
    const CBlockIndex* const best = chain.Tip();
    int steps = 0;
    // The flush brings to disk what a killed node would find on its next start. In memory the old
    // tip is marked invalid to hold the chain back, but that mark must not be among the written
    // entries.
    node.rpc_interruption_point = [&] {
        const UniqueLock lock{cs_main};
        chain.ActiveChainstate().ForceFlushStateToDisk();
        EXPECT_FALSE(best->IsValid());
        EXPECT_FALSE(chain.chainman->m_tree.IsWritten(*best));
        EXPECT_TRUE(chain.notifications.warnings.empty()); // peers have not diverged
        ++steps;
    };
    Call("dumptxoutset", Rollback("killed.dat", "100"));
    // Without a call of the hook its checks would have passed unseen.
    EXPECT_GT(steps, 0);

    // An exception from the hook ends the dump midway. The caller gets it as the error, and the
    // chain still has to return to its tip.
    node.rpc_interruption_point = [] { throw JSONRPCErrorObject(RPC_CLIENT_NOT_CONNECTED, "Shutting down"); };
    EXPECT_EQ(ErrorOf("dumptxoutset", Rollback("new.dat", "100")), "-9 Shutting down");
    EXPECT_EQ(Call("getbestblockhash"), tip);

    // A sibling of the tip: a valid block at the same height that does not become part of the
    // active chain. The hook set above still throws, so the refusals that follow must come before
    // the first step back.
    const auto stale = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(stale));
    EXPECT_EQ(ErrorOf("dumptxoutset", Rollback("x", Quoted(stale->GetHash().GetHex()))),
              "-8 Block is not in main chain");
    EXPECT_FALSE(std::filesystem::exists(PathOf("x.incomplete")));

    // It would lose the blocks that it reads meanwhile.
    chain.chainman->m_blockman.m_importing = true;
    EXPECT_EQ(ErrorOf("dumptxoutset", Rollback("x", "100")),
              "-1 Could not roll back while blocks are being imported.");
    EXPECT_FALSE(std::filesystem::exists(PathOf("x.incomplete")));
    chain.chainman->m_blockman.m_importing = false;
}

TEST_F(UtxoSetMethods, ADumpOfThePastLeavesTheOperatorsBranchAndTheMempoolAsTheyWere)
{
    // A parent that pays nothing came with the child that pays for it. On the older chain neither is valid.
    CMutableTransaction parent = RegtestChain::Spend(*coins[5], 0);
    // The parent is submitted together with its child, whose fee of 100000 covers both; a return
    // of the mempool one transaction at a time would lose the parent.
    parent.version = 3; // may pay nothing
    CMutableTransaction child = RegtestChain::Spend(CTransaction{parent}, 100'000);
    child.version = 3;
    Call("submitpackage", "[[" + Quoted(TransactionToHex(CTransaction{parent})) + "," +
                              Quoted(TransactionToHex(CTransaction{child})) + "]]");
    ASSERT_EQ(Call("getrawmempool").size(), 2U);

    // His own branch is shorter than the one that he has barred.
    const CBlockIndex* const barred = chain.Tip()->pprev;
    // This bars blocks 118 and 119 and leaves 117 as tip; the block mined next makes a new 118.
    // After the dump the node must come back to this one and not to the longer branch up to 119.
    Call("invalidateblock", ArrayOf(barred->GetBlockHash().GetHex()));
    chain.Mine();
    const UniValue tip = Call("getbestblockhash");
    Call("dumptxoutset", Rollback("old.dat", "100"));
    EXPECT_EQ(Call("getbestblockhash"), tip);
    EXPECT_EQ(Call("getrawmempool").size(), 2U);

    // What he bars meanwhile stays so too.
    node.rpc_interruption_point = [&, is_first = true]() mutable {
        // The operator bars his own tip while the dump is under way. Block 118 of his branch is
        // then invalid as well, so the chain ends at 117. Write gives the hash with its quotes,
        // ready for the argument list.
        if (std::exchange(is_first, false)) Call("invalidateblock", "[" + tip.Write() + "]");
    };
    Call("dumptxoutset", Rollback("again.dat", "110"));
    EXPECT_EQ(Call("getblockcount"), UniValue{barred->nHeight - 1});
}

// As when a user asks again because the client gave up waiting.
TEST_F(UtxoSetMethods, ADumpWaitsForTheOneBeforeIt)
{
    // Atomic because the hook belongs to the node, and the dumps started on other threads may call
    // it too.
    std::atomic<bool> is_first{true};
    // The future of std::async waits in its destructor. Were the two local to the hook, it would
    // wait for dumps that wait for the dump it is holding up; for the same reason get is called
    // only after that dump has returned.
    std::future<UniValue> latest;
    std::future<std::string> same_file;
    node.rpc_interruption_point = [&] {
        // Acts once, when the chain has reached the target, so that both requests arrive while the
        // tip is 100.
        if (!is_first || chain.Tip()->nHeight != 100) return;
        is_first = false;
        latest = std::async(std::launch::async, [&] { return Call("dumptxoutset", Latest("new.dat")); });
        same_file = std::async(std::launch::async,
                               [&] { return ErrorOf("dumptxoutset", Rollback("old.dat", "100")); });
        // Gives both requests time to arrive while the first dump is still held up.
        std::this_thread::sleep_for(std::chrono::milliseconds{100});
    };
    EXPECT_EQ(Call("dumptxoutset", Rollback("old.dat", "100"))["base_height"], UniValue{100});
    // It waited until the chain was back, or it would have reported 100.
    EXPECT_EQ(latest.get()["base_height"], UniValue{119});
    EXPECT_EQ(same_file.get(),
              "-8 " + PathOf("old.dat") +
                  " already exists. If you are sure this is what you want, move it out of the way first");
}

TEST_F(UtxoSetMethods, AFullDiskFailsTheDumpAndLeavesTheNodeAsItWas)
{
    const UniValue tip = Call("getbestblockhash");
    // The first case writes 6890 bytes and fails while writing. The second has 51 + 10 * 57 = 621
    // bytes, which wait in the buffer, so the error shows only at the close and must be looked for
    // there.
    const struct {
        std::string arguments;
        const char* error;
    } cases[]{
        {Latest("utxo.dat"), "-1 AutoFile::write: write failed: iostream error"},
        // So few coins reach the disk only when the file is closed.
        {Rollback("utxo.dat", "10"), "-1 The snapshot could not be written to the disk."},
    };
    for (const auto& [arguments, error] : cases) {
        // A dump writes to the name with .incomplete first and renames the file at the end. The
        // link sends those writes to a Linux device that refuses them for lack of space.
        std::filesystem::create_symlink("/dev/full", PathOf("utxo.dat.incomplete"));
        EXPECT_EQ(ErrorOf("dumptxoutset", arguments), error);
        EXPECT_FALSE(std::filesystem::exists(PathOf("utxo.dat")));
        // Needed before the next round, as create_symlink fails on a name that exists; remove
        // accepts one that is already gone.
        std::filesystem::remove(PathOf("utxo.dat.incomplete"));
        EXPECT_EQ(Call("getbestblockhash"), tip);
        EXPECT_TRUE(node.connection_manager->GetNetworkActive());
    }
}

// The network's first snapshot point lies on the common test chain.
TEST_F(UtxoSetMethods, ALoadedSnapshotIsUsedWhileTheBlocksBelowItAreMissing)
{
    const std::vector<CBlock> blocks = MakeRegtestChain(110);
    const std::string path = PathOf("utxo.dat");
    // node.chainman only borrows a manager that a RegtestChain owns. The release lets go of the
    // previous one first, because reset alone would delete it.
    const auto serve = [this](const RegtestChain& other) {
        node.chainman.release();
        node.chainman.reset(other.chainman.get());
    };
    {
        RegtestChain source;
        serve(source);
        for (const CBlock& block : blocks) ASSERT_TRUE(source.Process(std::make_shared<CBlock>(block)));
        EXPECT_EQ(Call("dumptxoutset", Latest("utxo.dat"))["base_height"], UniValue{110});
    }

    // The source chain is destroyed by now and node.chainman still points to its manager, so no
    // RPC may be called before serve.
    RegtestChain target{{.mempool = &mempool}};
    serve(target);
    SetMockTime(blocks.back().GetBlockTime());
    EXPECT_NE(ErrorOf("loadtxoutset", ArrayOf(path)).find("must appear in the headers chain"),
              std::string::npos);
    const std::vector<CBlockHeader> headers{blocks.begin() + 1, blocks.end()};
    BlockValidationState state;
    // Headers alone make the base block known. The blocks themselves stay absent, which is the
    // state the rest of the test needs.
    ASSERT_TRUE(target.chainman->ProcessNewBlockHeaders(headers, true, state)) << state.ToString();
    // Claimed here so that the load has something to take back: a node without the older blocks
    // may only offer the limited service.
    node.connection_manager->AddLocalServices(NODE_NETWORK);
    const IndexServices services{*target.chainman, target.signals, [](const std::string&) {}};
    g_coin_statistics_index =
        std::make_unique<CoinStatsIndex>(services, IndexDatabaseOptions{.in_memory = true});
    ASSERT_TRUE(g_coin_statistics_index->Initialize());
    // Only the genesis block is connected, so the index is in sync at height 0 and stays there
    // after the load.
    g_coin_statistics_index->StartBackgroundSync();
    while (!g_coin_statistics_index->Summarize().synced) std::this_thread::yield();

    const UniValue loaded = Call("loadtxoutset", ArrayOf(path));
    EXPECT_EQ(loaded["coins_loaded"], UniValue{110});
    EXPECT_EQ(loaded["tip_hash"], Call("getbestblockhash"));
    EXPECT_EQ(node.connection_manager->GetLocalServices(), NODE_NETWORK_LIMITED);
    const UniValue states = Call("getchainstates")["chainstates"];
    ASSERT_EQ(states.size(), 2u);
    // The chain built from blocks comes first and the one from the snapshot second. The index is
    // typed because a plain 0 could also be taken for a null pointer to a key.
    EXPECT_EQ(states[size_t{0}]["validated"], UniValue{true});
    EXPECT_EQ(states[1]["validated"], UniValue{false});
    EXPECT_EQ(states[1]["snapshot_blockhash"], loaded["tip_hash"]);
    EXPECT_EQ(ErrorOf("loadtxoutset", ArrayOf(path)),
              "-32603 Unable to load UTXO snapshot: Can't activate a snapshot-based chainstate more than "
              "once. (" +
                  path + ")");
    // The index has to wait for the blocks below.
    EXPECT_FALSE(g_coin_statistics_index->Summarize().synced);
    EXPECT_EQ(ErrorOf("gettxoutsetinfo", R"(["muhash"])"),
              "-32603 Unable to get data because coinstatsindex is still syncing. Current height: 0");
    // This type scans the active set, the one from the snapshot, and so does not depend on the
    // index.
    EXPECT_EQ(Call("gettxoutsetinfo")["height"], UniValue{110});
    g_coin_statistics_index->StopSync();
    g_coin_statistics_index.reset();
    // There are no blocks to go back through.
    EXPECT_EQ(ErrorOf("dumptxoutset", Rollback("old.dat", "50")),
              "-1 Could not roll back to requested height since necessary block data is already pruned.");
    // Without this both the node and target would delete the same manager.
    node.chainman.release();
}
