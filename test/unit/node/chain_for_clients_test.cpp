/*
 * Exercises the interfaces::Chain that wallets and other clients use to reach the node: block
 * lookups, notifications, mempool questions, RPC commands and settings. Each test changes the
 * fixture's chain or node directly and then asks through view, so it sees what a client would see.
 * Notifications arrive through a queue, which has to be drained before their effects are compared.
 * Several tests also pin down the answers for unknown blocks, an absent mempool or a failed write.
 */
#include "common/base_params.h"
#include "kernel/block_info.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/rpc_server.h"
#include "test/unit/node/node_chain_fixture.h"

#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

class ChainForClientsTest : public NodeChainTest
{
protected:
    // The height of the tip, 119: the next block mined is announced as 120.
    static constexpr int HEIGHT = MATURE_COINS + 99;

    uint256 HashAt(int height) { return view->getBlockHash(height); }

    const std::unique_ptr<interfaces::Chain> view{MakeChain(node)};
};

TEST_F(ChainForClientsTest, BlocksAreDescribedAsFarAsAsked)
{
    uint256 hash;
    int height = 0;
    int64_t time = 0, max_time = 0, mtp_time = 0;
    bool active = false;
    CBlockLocator locator;
    CBlock block;
    int next_height = 0;
    // A FoundBlock names the variables to fill, and findBlock sets its found flag. A successor is
    // described through a second one, which has to stay alive until its flag is read.
    const FoundBlock next{FoundBlock().height(next_height)};
    ASSERT_TRUE(view->findBlock(HashAt(1), FoundBlock()
                                               .hash(hash)
                                               .height(height)
                                               .time(time)
                                               .maxTime(max_time)
                                               .mtpTime(mtp_time)
                                               .onActiveChain(active)
                                               .locator(locator)
                                               .successor(next)
                                               .blockData(block)));
    EXPECT_EQ(hash, HashAt(1));
    EXPECT_EQ(height, 1);
    // Block 1 is no earlier than genesis, so the greatest time up to it is its own.
    EXPECT_EQ(max_time, time);
    // Of two times the later one is the median.
    EXPECT_EQ(mtp_time, time);
    EXPECT_TRUE(active);
    EXPECT_THAT(locator.vHave, ElementsAre(HashAt(1), HashAt(0)));
    EXPECT_TRUE(next.found);
    EXPECT_EQ(next_height, 2);
    EXPECT_EQ(block.GetHash(), hash);

    const FoundBlock after_tip{FoundBlock().height(next_height)};
    EXPECT_TRUE(view->findBlock(HashAt(HEIGHT), FoundBlock().successor(after_tip)));
    // The tip is found, but nothing follows it. Only the nested flag tells the two apart.
    EXPECT_FALSE(after_tip.found);
    EXPECT_FALSE(view->findBlock(uint256{}, FoundBlock().height(height)));
    // A failed lookup leaves the variable as the first one set it.
    EXPECT_EQ(height, 1);
}

// The branch leaves the active chain at 94 and ends at 114, below the tip at 119, so it never
// becomes active.
TEST_F(ChainForClientsTest, AForkIsFoundThatTheLocatorLeavesOut)
{
    constexpr int FORK = HEIGHT - 25;
    CBlockIndex* last = chain.Tip()->GetAncestor(FORK);
    for (int i = 0; i < 20; ++i) {
        const auto block = chain.MakeBlock(*last);
        ASSERT_TRUE(chain.Process(block));
        const UniqueLock lock{cs_main};
        last = chain.Find(*block);
    }
    const CBlockLocator locator{view->getLocatorOfBlock(last->GetBlockHash())};
    // A locator lists hashes at growing distances and here skips the fork block. Its first entry
    // on the active chain is thus lower than 94, and the right answer needs the ancestors of the
    // branch blocks it names.
    EXPECT_THAT(locator.vHave, Not(Contains(HashAt(FORK))));
    EXPECT_EQ(view->findLocatorForkHeight(locator), FORK);
    // With no known hash, the common ground is genesis.
    EXPECT_EQ(view->findLocatorForkHeight({{uint256{}}}), 0);
}

TEST_F(ChainForClientsTest, BlocksAreFoundByTheirRelatives)
{
    // The branch block stands on height 116 and so has height 117, beside the active block of that
    // height.
    const auto branch = chain.MakeBlock(*chain.Tip()->GetAncestor(HEIGHT - 3));
    ASSERT_TRUE(chain.Process(branch));
    const uint256 stranger;
    int fork = 0, height1 = 0, height2 = 0;
    const auto find_fork = [&](const uint256& a, const uint256& b) {
        // Reset each time, so that a zero afterwards shows a description that was not filled in.
        fork = height1 = height2 = 0;
        return view->findForkPoint(a, b, FoundBlock().height(fork), FoundBlock().height(height1),
                                   FoundBlock().height(height2));
    };
    EXPECT_TRUE(find_fork(HashAt(HEIGHT), branch->GetHash()));
    EXPECT_THAT((std::array{fork, height1, height2}), ElementsAre(HEIGHT - 3, HEIGHT, HEIGHT - 2));
    EXPECT_FALSE(find_fork(stranger, branch->GetHash()));
    // Without the first block there is no fork, but the second is still described.
    EXPECT_THAT((std::array{fork, height1, height2}), ElementsAre(0, 0, HEIGHT - 2));

    EXPECT_TRUE(view->findAncestorWithHash(branch->GetHash(), HashAt(HEIGHT - 3)));
    // The active block of the branch block's own height is its rival and not its ancestor.
    EXPECT_FALSE(view->findAncestorWithHash(branch->GetHash(), HashAt(HEIGHT - 2)));
    // An unknown block cannot contradict the ancestor, which is then found for itself. True
    // therefore proves no descent unless the block is known.
    EXPECT_TRUE(view->findAncestorWithHash(stranger, HashAt(1)));
    EXPECT_FALSE(view->findAncestorByHeight(HashAt(5), 6));
    EXPECT_FALSE(view->findAncestorByHeight(HashAt(5), -1));

    int64_t time = 0;
    ASSERT_TRUE(view->findBlock(HashAt(7), FoundBlock().time(time)));
    // The search starts at height 0 with the exact time of block 7, so it also shows that no
    // earlier block reaches that time.
    EXPECT_TRUE(view->findFirstBlockAtOrAfter(time, 0, FoundBlock().height(height1)));
    EXPECT_EQ(height1, 7);
}

TEST_F(ChainForClientsTest, GapsInTheStoredBlocksAreSeen)
{
    {
        const UniqueLock lock{cs_main};
        // Makes block 50 look pruned without touching the files; the flag is put back at the end.
        chain.chainman->ActiveChain()[50]->nStatus &= ~BLOCK_HAVE_DATA;
    }
    // Both ends of the range count: down to 51 nothing is missing, down to 50 there is a gap, and
    // from 49 to 0 the gap lies above.
    EXPECT_TRUE(view->hasBlockDataDownTo(HashAt(HEIGHT), 51));
    EXPECT_FALSE(view->hasBlockDataDownTo(HashAt(HEIGHT), 50));
    EXPECT_TRUE(view->hasBlockDataDownTo(HashAt(HEIGHT), 0, 49));
    EXPECT_FALSE(view->hasBlockDataAtHeight(50));
    EXPECT_FALSE(view->hasBlockDataAtHeight(-1));
    EXPECT_FALSE(view->hasBlockDataAtHeight(HEIGHT + 1));
    EXPECT_TRUE(view->hasBlockDataAtHeight(HEIGHT));
    const UniqueLock lock{cs_main};
    chain.chainman->ActiveChain()[50]->nStatus |= BLOCK_HAVE_DATA;
}

TEST_F(ChainForClientsTest, WalletsHearOfBlocksAndTransactions)
{
    struct Listener : interfaces::Chain::Notifications {
        void transactionAddedToMempool(const TransactionRef&) override { heard += "transaction "; }
        void transactionRemovedFromMempool(const TransactionRef&, MemPoolRemovalReason) override
        {
            heard += "removed ";
        }
        void blockAttached(ChainstateRole, const interfaces::BlockInfo& block) override
        {
            heard += "block " + std::to_string(block.height) + " ";
        }
        void tipUpdated() override { heard += "tip "; }
        std::string heard;
    };
    // Events from the fixture's setup may still be queued, and the listener would hear them.
    chain.signals.SyncWithValidationInterfaceQueue();
    const auto listener = std::make_shared<Listener>();
    const auto handler = view->attachNotifications(listener);
    const CMutableTransaction payment{RegtestChain::Spend(*coins[0], 10'000)};
    NewMempoolTransactionInfo entered{};
    entered.tx = MakeTransactionRef(payment);
    // The signal is raised by hand, without going through acceptance.
    chain.signals.TransactionAddedToMempool(entered, 1);
    chain.Mine({MakeTransactionRef(payment)});
    // A null hash never equals the tip, so this waits until the queue is delivered. Without it the
    // comparison could come too early.
    view->syncNotificationsIfTipChanged(uint256{});
    EXPECT_EQ(listener->heard, "transaction block 120 tip ");

    handler->disconnect();
    // A second disconnect has to be harmless.
    handler->disconnect();
    chain.Mine();
    view->syncNotificationsIfTipChanged(uint256{});
    EXPECT_EQ(listener->heard, "transaction block 120 tip ");

    const CMutableTransaction parent{RegtestChain::Spend(*coins[1], 10'000)};
    ASSERT_EQ(Verdict(parent), "accepted");
    EXPECT_FALSE(view->hasDescendantsInPool(parent.GetHash()));
    ASSERT_EQ(Verdict(RegtestChain::Spend(CTransaction{parent}, 10'000)), "accepted");
    EXPECT_TRUE(view->hasDescendantsInPool(parent.GetHash()));
    listener->heard.clear();
    // Replay calls the listener it is given, so this one hears both pool transactions although it
    // is disconnected.
    view->replayMempoolTransactions(*listener);
    EXPECT_EQ(listener->heard, "transaction transaction ");
}

TEST_F(ChainForClientsTest, ANodeWithoutMempoolAnswersWithTheUsualValues)
{
    // Takes the pool away from the node without destroying it, as reset would.
    node.mempool.release();
    const COutPoint outpoint{coins[0]->GetHash(), 0};
    unsigned ancestors = 0, descendants = 0;
    view->getPoolChainLimits(ancestors, descendants);
    EXPECT_EQ(ancestors, 25u);
    EXPECT_EQ(descendants, 25u);
    EXPECT_EQ(view->relayMinFeeRate(), CFeeRatePerKvB{1'000});
    EXPECT_EQ(view->relayDustFeeRate(), CFeeRatePerKvB{3'000});
    EXPECT_TRUE(view->checkPoolChainLimits(coins[0]));
    EXPECT_EQ(view->combinedBumpFee({outpoint}, CFeeRatePerKvB{5'000}), 0);
    // The outpoint is asked for twice but appears once, as the result is a map.
    EXPECT_EQ(view->bumpFeesPerOutpoint({outpoint, outpoint}, CFeeRatePerKvB{5'000}),
              (std::map<COutPoint, CAmount>{{outpoint, 0}}));
    EXPECT_EQ(view->estimateFeeRate(6, true), CFeeRatePerKvB{});
}

// Several clients can register the same command, and they are tried in order of registration.
// "Wallet not found", -18, passes the request on to the next; any other error, such as -4 here, is
// the final answer.
TEST_F(ChainForClientsTest, ClientsMayShareTheNameOfACommand)
{
    const auto refuse_with = [](int code) {
        return [code](const JSONRPCRequest&, UniValue&, bool) -> bool { throw JSONRPCErrorObject(code, ""); };
    };
    const auto answer = [](const JSONRPCRequest&, UniValue& result, bool) {
        result = "second";
        return true;
    };
    const CRPCCommand absent{"test", "shared", refuse_with(RPC_WALLET_NOT_FOUND), {}, 1};
    const CRPCCommand broken{"test", "shared", refuse_with(RPC_WALLET_ERROR), {}, 1};
    const CRPCCommand second{"test", "shared", answer, {}, 2};
    // Until warm-up is over, the server answers requests with an error instead of running the
    // command.
    node.rpc_server->FinishWarmup();
    JSONRPCRequest request;
    request.method = "shared";
    request.params = UniValue::Array();
    const auto run = [&] {
        const UniValue reply{node.rpc_server->Answer(request, /*catch_errors=*/true)};
        return reply["error"].IsNull() ? reply["result"].get_str() : reply["error"]["code"].Write();
    };

    auto first_handler = view->registerRpcCommand(absent);
    // With nobody else to ask, the refusal itself is returned.
    EXPECT_EQ(run(), "-18");
    const auto second_handler = view->registerRpcCommand(second);
    EXPECT_EQ(run(), "second");
    first_handler->disconnect();
    EXPECT_EQ(run(), "second");
    second_handler->disconnect();
    // Registered before the second again, so that its error comes first and has to stop the
    // search.
    first_handler = view->registerRpcCommand(broken);
    const auto last_handler = view->registerRpcCommand(second);
    EXPECT_EQ(run(), "-4");
}

TEST_F(ChainForClientsTest, SettingsAreChangedInPlace)
{
    const std::filesystem::path file{chain.directory.Path() / "settings.json"};
    SelectBaseParams(ChainType::REGTEST);
    args.ForceOption("-datadir", chain.directory.Path().string());
    args.AddArg("-settings", "", ArgsManager::ANY_VALUE, OptionCategory::General);
    args.ForceOption("-settings", file.string());
    using interfaces::SettingsAction;
    // The first call finds null and makes an array, and later ones append to it.
    const auto add = [&](const char* name, SettingsAction action) {
        return view->updateRwSetting("wallet", [&](UniValue& value) {
            if (value.IsNull()) value = UniValue::Array();
            value.Append(name);
            return std::optional{action};
        });
    };
    // Changes the value in memory only. The next call writes the file, with both names.
    EXPECT_TRUE(add("a", SettingsAction::SKIP_WRITE));
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_TRUE(add("b", SettingsAction::WRITE));
    EXPECT_TRUE(std::filesystem::exists(file));
    EXPECT_EQ(view->getRwSetting("wallet").Write(), R"(["a","b"])");
    // Without an action the update reports failure.
    EXPECT_FALSE(view->updateRwSetting("wallet", [](UniValue&) { return std::nullopt; }));

    EXPECT_TRUE(view->deleteRwSetting("wallet"));
    EXPECT_TRUE(view->getRwSetting("wallet").IsNull());

    // Else whoever tries again would find it done.
    std::filesystem::create_directory(file.string() + ".tmp");
    // A directory stands where the temporary file would go, so writing fails and the appended name
    // has to be taken back.
    EXPECT_FALSE(add("a", SettingsAction::WRITE));
    EXPECT_TRUE(view->getRwSetting("wallet").IsNull());
    // With the settings file switched off there is nowhere to write, which must undo the change in
    // the same way.
    args.WithSettings([](common::SettingsLayers& layers) { layers.forced["settings"] = false; });
    EXPECT_FALSE(add("a", SettingsAction::WRITE));
    EXPECT_TRUE(view->getRwSetting("wallet").IsNull());
}
