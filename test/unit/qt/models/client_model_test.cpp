/*
 * Plays the node's part towards a ClientModel: the tests call the callbacks that FakeNode holds,
 * or change its figures, and watch which signals and cached values result. The fixture records
 * numBlocksChanged in m_seen. Where a signal comes from a timer or is held back, the test waits
 * with WaitUntil; elsewhere it reads m_seen at once and so relies on direct delivery.
 */
#include "qt/models/client_model.h"

#include "test/support/fake_node.h"
#include "test/support/qt_test.h"

#include "util/clock.h"

#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

const uint256 HASH{std::vector<unsigned char>(32, 1)};

class ClientModelTest : public QtTest
{
protected:
    ClientModelTest()
    {
        // Qt can queue a signal only if its argument types are registered.
        qRegisterMetaType<SyncType>("SyncType");
        qRegisterMetaType<SyncState>("SyncState");
        QObject::connect(&m_model, &ClientModel::numBlocksChanged, &m_model,
                         [this](int height, const QDateTime&, double progress, SyncType type) {
                             m_seen.push_back({height, progress, type});
                         });
    }

    struct Seen {
        int height;
        double progress;
        SyncType type;
    };
    // Looks at the latest signal alone, so a test that expects the same height again must clear
    // m_seen first.
    bool HasSeen(int height) const { return !m_seen.empty() && m_seen.back().height == height; }

    FakeNode m_node;
    ClientModel m_model{m_node, nullptr};
    std::vector<Seen> m_seen;
};

} // namespace

TEST_F(ClientModelTest, CatchingUpSendsFewTipsButTheLast)
{
    for (int height = 1; height <= 100; ++height) {
        m_node.on_block_tip(SyncState::INITIAL_DOWNLOAD, {height, 1'000 + height, HASH}, 0.5);
    }
    // The count and hash are current at once, although the signals are thinned out: of 100 tips
    // the first goes through, and the last follows later. After the download each of the three
    // tips is signalled without delay.
    EXPECT_EQ(m_model.blockCount(), 100);
    EXPECT_EQ(m_model.bestBlockHash(), HASH);
    ASSERT_TRUE(WaitUntil([&] { return HasSeen(100); }));
    EXPECT_EQ(m_seen.size(), 2U);
    EXPECT_EQ(m_seen.front().height, 1);

    m_seen.clear();
    for (int height = 101; height <= 103; ++height) {
        m_node.on_block_tip(SyncState::POST_INITIAL, {height, 1'000 + height, HASH}, 1);
    }
    EXPECT_EQ(m_seen.size(), 3U);
}

TEST_F(ClientModelTest, ABlockThatGrowsOldComesAgain)
{
    SetSteadyMockTime(1s);
    m_model.setFirstTips({.block_height = 7, .block_time = 1'000, .verification_progress = 1});
    m_node.progress = 0.5;
    // Both times lie 61 seconds after the one before, so the repeat is shown to happen more than
    // once. The progress is asked from the node anew: 0.5, not the 1 given at the start.
    for (const auto time : {62s, 123s}) {
        m_seen.clear();
        SetSteadyMockTime(time);
        ASSERT_TRUE(WaitUntil([&] { return HasSeen(7); }));
        EXPECT_EQ(m_seen.back().progress, 0.5);
    }
    ClearSteadyMockTime();
}

TEST_F(ClientModelTest, OnlyStoredHeadersCountAsHeaderTip)
{
    m_model.setFirstTips({.block_height = 1, .header_height = 5, .header_time = 50});
    // A presync header is signalled with its own type but leaves the stored tip at 5, however high
    // it is.
    m_node.on_header_tip(SyncState::INITIAL_DOWNLOAD, {900, 9'000, {}}, /*presync=*/true);
    EXPECT_EQ(m_seen.back().type, SyncType::HeaderPresync);
    EXPECT_EQ(m_model.headerTipHeight(), 5);

    m_node.on_header_tip(SyncState::INITIAL_DOWNLOAD, {6, 60, {}}, /*presync=*/false);
    EXPECT_EQ(m_model.headerTipHeight(), 6);
    EXPECT_EQ(m_model.headerTipTime(), 60);
    EXPECT_EQ(m_seen.size(), 2U);
}

TEST_F(ClientModelTest, FiguresArriveWithoutBeingAskedFor)
{
    m_node.bytes_received = 5;
    quint64 received = 0;
    QObject::connect(&m_model, &ClientModel::bytesChanged, &m_model, [&](quint64 in) { received = in; });
    EXPECT_TRUE(WaitUntil([&] { return received == 5; }));
}

TEST_F(ClientModelTest, AProxyCountsWhenItServesBothProtocols)
{
    const Proxy proxy{*LookupService("127.0.0.1", 9050, /*allow_lookup=*/false)};
    QString address = "unchanged";
    m_node.proxies[NET_IPV4] = proxy;
    // With a proxy for IPv4 alone the call returns false and must leave the caller's string
    // untouched.
    EXPECT_FALSE(m_model.proxyAddress(address));
    EXPECT_EQ(address, "unchanged");
    m_node.proxies[NET_IPV6] = proxy;
    EXPECT_TRUE(m_model.proxyAddress(address));
    EXPECT_EQ(address, "127.0.0.1:9050");
}

// A node thread may be in the middle of an event when the model goes.
TEST_F(ClientModelTest, EventsDuringTheEndReachNobody)
{
    auto model = std::make_unique<ClientModel>(m_node, nullptr);
    // A copy, so that the thread can go on calling it after the model has removed its callback
    // from the node.
    const auto tip_event = m_node.on_block_tip;
    std::atomic<bool> stop{false};
    std::thread node_thread{[&] {
        while (!stop) tip_event(SyncState::POST_INITIAL, {1, 1, {}}, 1);
    }};
    // The thread is stopped only after the model is gone, so calls may come before, during and
    // after its destruction.
    model->stopPolling();
    model.reset();
    stop = true;
    node_thread.join();
    EXPECT_FALSE(m_node.on_block_tip);
}
