/*
 * Reads and changes a node through the interface that a GUI holds, and compares the answers with
 * the chain, the settings file and the signals underneath. The view is made over the node context
 * of the fixture and looks there when it is asked, so tests can add or remove parts of the node
 * while the view exists.
 */
#include "common/base_params.h"
#include "interfaces/ui_signals.h"
#include "node/node_interface.h"
#include "test/unit/node/node_chain_fixture.h"

#include <fstream>
#include <sstream>

class NodeForGuiTest : public NodeChainTest
{
protected:
    // Must equal the height of the tip that the base class builds, since the tests compare the
    // view with it.
    static constexpr int HEIGHT = MATURE_COINS + 99;

    const std::unique_ptr<interfaces::Node> view{MakeNode(node)};
};

TEST_F(NodeForGuiTest, PartsThatTheNodeRunsWithoutAnswerWithNothing)
{
    // Starts with three entries, so that the emptying by the failed call can be seen.
    std::vector<interfaces::PeerStatistics> peers(3);
    EXPECT_FALSE(view->getPeerStatistics(peers));
    EXPECT_TRUE(peers.empty());
    EXPECT_EQ(view->getConnectionCount(ConnectionDirection::Both), 0u);
    EXPECT_FALSE(view->getNetworkActive());
    view->setNetworkActive(true);
    EXPECT_FALSE(view->disconnectPeerById(0));
    EXPECT_TRUE(view->getLocalAddresses().empty());
    BanMap bans;
    EXPECT_FALSE(view->getBanList(bans));
    EXPECT_FALSE(view->banAddress({}, 1));

    EXPECT_EQ(view->getMempoolMaxUsage(), 1'000'000'000);
    // From here on the node has no mempool: its limit turns to 0, while the dust fee is still
    // answered.
    node.mempool.release();
    EXPECT_EQ(view->getMempoolMaxUsage(), 0);
    EXPECT_EQ(view->getDustRelayFee(), CFeeRatePerKvB{3'000});
}

TEST_F(NodeForGuiTest, TheChainIsShownAsItStands)
{
    int height = 0;
    int64_t time = 0;
    EXPECT_TRUE(view->getHeaderTip(height, time));
    EXPECT_EQ(height, HEIGHT);
    EXPECT_EQ(time, view->getLastBlockTime());
    EXPECT_EQ(view->getNumBlocks(), HEIGHT);
    EXPECT_EQ(view->getBestBlockHash(), chain.Tip()->GetBlockHash());
    const COutPoint coin{coins[0]->GetHash(), 0};
    EXPECT_EQ(view->getUnspentOutput(coin)->out, coins[0]->vout[0]);
    EXPECT_FALSE(view->getUnspentOutput({coin.hash, 1}));

    // Replaces the warnings by a set with nothing in it, so the two added below are the only ones
    // shown.
    node.warnings = std::make_unique<NodeWarnings>();
    EXPECT_EQ(view->getWarnings(), bilingual_str{});
    node.warnings->Set(NodeWarningId::CLOCK_OUT_OF_SYNC, {"clock", "Uhr"});
    node.warnings->Set(NodeWarningId::FATAL_INTERNAL_ERROR, {"error", "Fehler"});
    // Both warnings are joined by an HTML rule, separately for the untranslated text and for the
    // translation.
    EXPECT_EQ(view->getWarnings(), (bilingual_str{"clock<hr />error", "Uhr<hr />Fehler"}));
}

TEST_F(NodeForGuiTest, TipsAreDescribedUntilTheHandlerGoes)
{
    // Both handlers add to the same list, so its length tells how many signals arrived and its
    // order which came first.
    std::vector<interfaces::BlockTip> tips;
    auto block_handler =
        view->handleNotifyBlockTip([&](SyncState, interfaces::BlockTip tip, double) { tips.push_back(tip); });
    const auto header_handler =
        view->handleNotifyHeaderTip([&](SyncState, interfaces::BlockTip tip, bool) { tips.push_back(tip); });
    g_ui_signals.NotifyBlockTip(SyncState::POST_INITIAL, chain.Tip());
    // Destroying the handler disconnects it. Of the three signals sent in this test, the second
    // block tip is therefore lost and two entries remain.
    block_handler.reset();
    g_ui_signals.NotifyBlockTip(SyncState::POST_INITIAL, chain.Tip());
    g_ui_signals.NotifyHeaderTip(SyncState::POST_INITIAL, 7, 8, false);
    ASSERT_EQ(tips.size(), 2u);
    EXPECT_EQ(tips[0].block_height, HEIGHT);
    EXPECT_EQ(tips[0].block_hash, chain.Tip()->GetBlockHash());
    EXPECT_EQ(tips[1].block_height, 7);
    // The header signal carries no block index, so there is no hash to pass on and it stays null.
    EXPECT_TRUE(tips[1].block_hash.IsNull());
}

TEST_F(NodeForGuiTest, SettingsAreStoredInTheirFile)
{
    SelectBaseParams(ChainType::REGTEST);
    args.ForceOption("-datadir", chain.directory.Path().string());
    const std::filesystem::path folder{args.DataDirectory(/*per_network=*/true)};
    // The settings file is written into the folder of the network, which has to exist beforehand.
    std::filesystem::create_directories(folder);
    // Gives the stored value as JSON. A file that is missing or cannot be parsed gives "null",
    // just as a missing entry does.
    const auto stored = [&](const char* name) {
        std::ostringstream contents;
        contents << std::ifstream{folder / name}.rdbuf();
        return UniValue::Parse(contents.str()).value_or(UniValue{})["prune"].Write();
    };
    EXPECT_TRUE(view->updateRwSetting("prune", 550));
    EXPECT_EQ(stored("settings.json"), "550");
    EXPECT_EQ(view->getPersistentSetting("prune").Write(), "550");
    EXPECT_FALSE(view->isSettingIgnored("prune"));
    // A value on the command line goes before the stored one, which then has no effect and counts
    // as ignored.
    args.WithSettings([](common::SettingsLayers& layers) { layers.command_line["prune"] = {"1"}; });
    EXPECT_TRUE(view->isSettingIgnored("prune"));

    EXPECT_TRUE(view->resetSettings());
    EXPECT_EQ(stored("settings.json"), "null");
    // The reset keeps the former contents in a backup beside the emptied file.
    EXPECT_EQ(stored("settings.json.bak"), "550");

    // As with -nosettings, there is no settings file any more, so nothing can be stored or reset.
    view->forceSetting("settings", false);
    EXPECT_FALSE(view->updateRwSetting("prune", 551));
    EXPECT_FALSE(view->resetSettings());
}
