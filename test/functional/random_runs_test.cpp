// Nodes that live through anything: forks, barred blocks, sudden ends, power cuts, full disks and other
// options at each start. Every other one begins with the coins of another node. In the end each must have the
// right tip and coins.
//
// RANDOM_RUNS sets how many there are, RANDOM_SEED which is the first.
#include "kernel/cs_main.h"
#include "storage/coin_statistics.h"
#include "system/files.h"
#include "test/functional/build_paths.h"
#include "test/functional/node_blocks.h"
#include "test/functional/node_process.h"
#include "test/functional/preload/synced_files.h"
#include "test/support/regtest_blocks.h"
#include "test/support/regtest_chain.h"
#include "test/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <random>
#include <thread>

#include <sys/resource.h>

namespace {

uint32_t NumberFromEnvironment(const char* name, uint32_t otherwise)
{
    const char* const text = std::getenv(name);
    return text ? std::strtoul(text, nullptr, 10) : otherwise;
}

class Dice
{
public:
    explicit Dice(uint32_t seed) : m_engine{seed} {}
    // From zero up to, not including, the bound.
    int Below(int bound) { return std::uniform_int_distribution{0, bound - 1}(m_engine); }
    bool Once(int in) { return Below(in) == 0; }

private:
    std::mt19937 m_engine;
};

// Blocks of a chain with forks, parents first, and what a node must have that knows them all.
struct BranchedChain {
    std::vector<std::string> blocks; // as hex
    std::string tip;
    std::string coins_hash;
};

// One of the network's snapshot points.
constexpr int SNAPSHOT_BASE = 110;

BranchedChain GrowTree(Dice& dice)
{
    constexpr int PLAIN_BLOCKS = 320 - SNAPSHOT_BASE; // more than are ever kept from pruning
    constexpr int FORKED_BLOCKS = 100;
    constexpr int MATURITY = 100;
    RegtestChain chain{{.check_block_index = 0}};
    BranchedChain tree;
    std::map<const CBlockIndex*, TransactionRef> coinbases;
    const auto add_block = [&](const CBlockIndex& parent) {
        std::vector<TransactionRef> transactions;
        if (parent.nHeight > SNAPSHOT_BASE + MATURITY) {
            const auto& funding = coinbases.at(parent.GetAncestor(parent.nHeight + 1 - MATURITY));
            transactions.push_back(MakeTransactionRef(RegtestChain::Spend(*funding, 0)));
            transactions.push_back(MakeTransactionRef(RegtestChain::Spend(*transactions[0], 0)));
        }
        const auto block = chain.MakeBlock(parent, transactions);
        ASSERT_TRUE(chain.Process(block));
        coinbases[chain.Find(*block)] = block->vtx[0];
        tree.blocks.push_back(HexOf(*block));
    };
    const std::vector<CBlock> first_blocks = MakeRegtestChain(SNAPSHOT_BASE);
    for (const CBlock& block : std::span{first_blocks}.subspan(1)) {
        EXPECT_TRUE(chain.Process(std::make_shared<const CBlock>(block)));
        tree.blocks.push_back(HexOf(block));
    }
    for (int i = 0; i < PLAIN_BLOCKS; ++i) add_block(*chain.Tip());
    const CBlockIndex* branch = chain.Tip();
    for (int i = 0; i < FORKED_BLOCKS; ++i) {
        if (dice.Once(8)) branch = chain.Tip()->GetAncestor(chain.Tip()->nHeight - dice.Below(12));
        add_block(*branch);
        // The new block, unless it was left out.
        const std::vector<unsigned char> bytes = ParseHexBytes(tree.blocks.back());
        CBlock block;
        SpanReader{std::span{bytes}} >> WithParams(WITH_WITNESS, block);
        branch = chain.Find(block);
    }
    add_block(*chain.Tip()); // no other tip has as much work
    tree.tip = chain.Tip()->GetBlockHash().GetHex();

    chain.ActiveChainstate().ForceFlushStateToDisk();
    const CCoinsViewDB* coins;
    {
        const UniqueLock lock{cs_main};
        coins = &chain.ActiveChainstate().CoinsDB();
    }
    tree.coins_hash =
        ComputeUTXOStats(UtxoSetHashKind::SERIALIZED, *coins, chain.chainman->m_blockman)->set_hash.GetHex();
    return tree;
}

class RandomRun
{
public:
    explicit RandomRun(uint32_t seed) : m_dice{seed}, m_tree{GrowTree(m_dice)}
    {
        if (seed % 2 == 1) MakeSnapshot();
        setenv(SYNCED_FILES_FOLDER, m_synced_files.Path().c_str(), 1);
        setenv("LD_PRELOAD", SYNCED_FILES_LIBRARY.c_str(), 1);
        m_node.Stop();
        ForEachFile([](const std::filesystem::path& path, const std::filesystem::path& synced) {
            CopyContents(path, synced);
        });
    }
    ~RandomRun()
    {
        unsetenv("LD_PRELOAD");
        unsetenv(SYNCED_FILES_FOLDER);
    }

    void Live()
    {
        constexpr int STARTS = 6;
        for (int i = 0; i < STARTS; ++i) {
            m_node.Start(ChooseOptions());
            if (m_has_snapshot && (i == 0 || m_dice.Once(4))) LoadSnapshot();
            Work();
        }
        Note("last start");
        m_node.Start(m_pruned ? std::vector<std::string>{"-prune=1", "-fastprune"}
                              : std::vector<std::string>{"-fastprune"});
        m_node.Call("reconsiderblock", m_node.Call("getblockhash", 0));
        for (const std::string& block : m_tree.blocks) Submit(block);
        m_node.WaitForTip(m_tree.tip);
        EXPECT_EQ(m_node.Call("gettxoutsetinfo")["hash_serialized_3"].get_str(), m_tree.coins_hash);
        EXPECT_TRUE(m_node.Call("verifychain", 4, 20).get_bool());
        EXPECT_EQ(m_node.Stop().status, 0);
    }
    const std::string& History() const { return m_history; }
    // Gives its last words.
    std::string EndNode()
    {
        m_node.Process().Signal(SIGKILL);
        const std::string errors = m_node.Process().Id() > 0 ? m_node.Process().Wait().errors : "";
        const std::string log = m_node.Log();
        return log.substr(log.size() - std::min<size_t>(log.size(), 3'000)) + errors;
    }

private:
    void Note(const std::string& event) { m_history += event + "\n"; }

    std::string SnapshotFile() const { return m_synced_files.Path() / "utxo.dat"; }

    void MakeSnapshot()
    {
        const NodeProcess source;
        for (int i = 0; i < SNAPSHOT_BASE; ++i) source.Call("submitblock", m_tree.blocks[i]);
        source.Call("dumptxoutset", SnapshotFile(), "latest");
        m_has_snapshot = true;
        m_position = SNAPSHOT_BASE;
    }

    void LoadSnapshot()
    {
        constexpr int HEADER_DIGITS = 160;
        try {
            for (const std::string& block : m_tree.blocks) {
                m_node.Call("submitheader", block.substr(0, HEADER_DIGITS));
            }
            m_node.Call("loadtxoutset", SnapshotFile());
            Note("snapshot loaded");
        } catch (const RpcError& error) {
            Note(std::string{"snapshot not loaded: "} + error.what());
        }
    }

    std::vector<std::string> ChooseOptions()
    {
        std::vector<std::string> options{"-fastprune"};
        if (m_dice.Once(6)) m_pruned = true;
        if (m_pruned) options.push_back("-prune=1");
        const bool reindex = m_dice.Once(8);
        if (reindex) {
            options.push_back("-reindex");
        } else if (!m_pruned && m_dice.Once(8)) {
            options.push_back("-reindex-chainstate");
        }
        // An index that is left out of a reindex, or while blocks are pruned, cannot come back.
        if (!m_pruned && (reindex || m_dice.Once(2))) options.push_back("-txindex");
        for (const char* index : {"-coinstatsindex", "-blockfilterindex"}) {
            if (reindex || m_keeps_indexes || (!m_pruned && m_dice.Once(2))) options.push_back(index);
        }
        if (m_dice.Once(3)) options.push_back("-dbbatchsize=500");
        std::string event = "start";
        for (const std::string& option : options) event += " " + option;
        Note(event);
        return options;
    }

    // Hands blocks over, not quite in their order, until the node ends in one way or the other.
    void Work()
    {
        const int way = m_dice.Below(4);
        const std::chrono::microseconds time{m_dice.Below(700'000)};
        Note(std::array{"stop", "kill", "power cut", "full disk"}[way] + std::string{" after "} +
             std::to_string(time.count()) + " us at block " + std::to_string(m_position));
        std::thread end{[&, way, time] {
            std::this_thread::sleep_for(time);
            if (way == 3) FillDisk(Dice{static_cast<uint32_t>(time.count())});
            m_node.Process().Signal(way == 0 || way == 3 ? SIGTERM : SIGKILL);
        }};
        try {
            while (true) SubmitNext();
        } catch (const std::runtime_error&) {
            // The node is gone.
        }
        end.join();
        const ProcessEnd ended = m_node.Process().Wait();
        EXPECT_TRUE(way != 0 || ended.status == 0) << ended.status << ended.errors;
        EXPECT_TRUE(way != 3 || ended.status <= 1) << ended.status << ended.errors;
        if (way == 2) CutPower();
    }

    void SubmitNext()
    {
        const int count = m_tree.blocks.size();
        if (m_position >= count || m_dice.Once(60)) m_position = std::max(0, m_position - m_dice.Below(150));
        // With a snapshot, blocks above and below it come by turns.
        int& position = m_has_snapshot && m_dice.Once(2) ? m_lower_position : m_position;
        const int block = std::min(position + (m_dice.Once(10) ? m_dice.Below(5) : 0), count - 1);
        ++position;
        Submit(m_tree.blocks[block]);
        if (m_pruned && m_dice.Once(100) && m_node.Height() > 300) {
            m_node.Call("pruneblockchain", m_node.Height() - 288);
        }
        if (m_dice.Once(100)) m_node.Call("gettxoutsetinfo"); // writes everything
        if (m_dice.Once(100)) BarOrClear();
    }

    void BarOrClear()
    {
        const int height = m_node.Height();
        const int barred = height - m_dice.Below(10);
        try {
            if (m_dice.Once(2)) {
                m_node.Call("reconsiderblock", m_node.Call("getblockhash", 0));
            } else if (barred > 0) {
                m_node.Call("invalidateblock", m_node.Call("getblockhash", barred));
            }
        } catch (const RpcError&) {
            // The chain has moved, or a snapshot holds the block.
        }
    }

    void Submit(const std::string& block)
    {
        while (true) {
            try {
                m_node.Call("submitblock", block);
                return;
            } catch (const RpcError&) {
                // It still reads its own blocks.
                std::this_thread::sleep_for(std::chrono::milliseconds{10});
            }
        }
    }

    // From now on hardly any file of the node can grow, for a moment or until it ends. Another thread uses
    // m_dice meanwhile.
    void FillDisk(Dice dice)
    {
        const rlimit full{static_cast<rlim_t>(dice.Below(20'000)), RLIM_INFINITY};
        const rlimit free{RLIM_INFINITY, RLIM_INFINITY};
        prlimit(m_node.Process().Id(), RLIMIT_FSIZE, &full, nullptr);
        std::this_thread::sleep_for(std::chrono::milliseconds{dice.Below(100)});
        if (dice.Once(2)) prlimit(m_node.Process().Id(), RLIMIT_FSIZE, &free, nullptr);
    }

    // Of what a file got since it was last synced, a part may be lost.
    void CutPower()
    {
        ForEachFile([this](const std::filesystem::path& path, const std::filesystem::path& synced) {
            const bool was_synced = std::filesystem::exists(synced);
            if (m_dice.Once(2)) {
                const int64_t size = std::filesystem::file_size(path);
                const int64_t safe = was_synced ? std::filesystem::file_size(synced) : 0;
                if (size > safe && m_dice.Once(2)) {
                    std::filesystem::resize_file(path, safe + m_dice.Below(size - safe));
                } else if (was_synced) {
                    CopyContents(synced, path);
                }
            }
            CopyContents(path, synced);
        });
    }

    // Calls it with each file of the node and the place for what was last synced.
    void ForEachFile(const auto& action) const
    {
        for (const auto& file : std::filesystem::recursive_directory_iterator{m_node.DataDirectory()}) {
            const std::string name = SyncedFileName(AT_FDCWD, file.path().c_str());
            if (!name.empty()) action(file.path(), m_synced_files.Path() / name);
        }
    }

    // The file stays the same one.
    static void CopyContents(const std::filesystem::path& from, const std::filesystem::path& to)
    {
        const std::string contents = ReadWholeFile(from).second;
        std::ofstream{to, std::ios::binary | std::ios::trunc} << contents;
    }

    Dice m_dice;
    const BranchedChain m_tree;
    const TemporaryDirectory m_synced_files;
    NodeProcess m_node;
    int m_position{0};
    int m_lower_position{0};
    bool m_has_snapshot{false};
    bool m_pruned{false};
    const bool m_keeps_indexes{m_dice.Once(3)};
    std::string m_history;
};

} // namespace

TEST(RandomRuns, EndWithTheRightTipAndCoins)
{
    std::signal(SIGXFSZ, SIG_IGN); // the nodes inherit it: writes to a full disk fail
    const uint32_t runs = NumberFromEnvironment("RANDOM_RUNS", 2);
    const uint32_t first_seed = NumberFromEnvironment("RANDOM_SEED", 1);
    for (uint32_t seed = first_seed; seed != first_seed + runs; ++seed) {
        RandomRun run{seed};
        try {
            run.Live();
        } catch (const std::runtime_error& error) {
            ADD_FAILURE() << error.what() << '\n' << run.EndNode();
        }
        ASSERT_FALSE(HasFailure()) << "RANDOM_SEED=" << seed << " RANDOM_RUNS=1\n" << run.History();
    }
}
