/*
 * Runs a real connection manager on loopback and talks to it through sockets from the other end.
 * The fixture fills in the options; a test that needs a running manager adjusts them and then
 * calls Start itself. RemotePeer plays the far side, while PongProcessor takes the place of
 * message handling and answers pings. The manager works on threads of its own, so the tests wait
 * for a pong, a close or a node count before they look at its state. Mocked clocks take the place
 * of real waiting where timeouts are tested.
 */
#include "net/connections/connection_manager.h"

#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "net/connections/encrypted_transport.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "system/scheduler.h"
#include "test/support/loopback.h"
#include "test/support/temporary_directory.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/connections/remote_peer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// Answers "ping" with "pong" and counts who comes and goes.
class PongProcessor : public NetEventsInterface
{
public:
    void InitializeNode(const CNode&, ServiceFlags) override { ++m_nodes; }
    void FinalizeNode(const CNode&) override { --m_nodes; }
    bool HasAllDesirableServiceFlags(ServiceFlags) const override { return true; }
    bool ProcessMessages(CNode& node, std::atomic<bool>&) override
    {
        // Set before any message is looked at, so a node counts as connected without a real
        // version handshake.
        node.m_successfully_connected = true;
        while (const auto received = node.TakeReceivedMessage()) {
            if (received->first.m_type == "ping") m_connman->PushMessage(node, Message("pong", 8));
        }
        // The loop ends only when the queue is empty, so there is no work left to report.
        return false;
    }
    bool SendMessages(CNode&) override { return true; }

    CConnman* m_connman{nullptr};
    // Atomic because the manager's threads change it. It must be back at zero once the manager has
    // stopped.
    std::atomic<int> m_nodes{0};
};

// Regtest with a data directory of its own.
class TestEnvironment
{
public:
    TestEnvironment() { SelectChainParams(ChainType::REGTEST); }
    // Runs even if an ASSERT ends a test early, so no mocked time reaches the next test.
    ~TestEnvironment() { SetMockTime(0s); }

    std::filesystem::path Path() const { return m_directory.Path(); }

private:
    const SigningContext m_signing;
    const TemporaryDirectory m_directory;
};

class ConnectionManagerTest : public testing::Test
{
protected:
    ConnectionManagerTest()
    {
        m_processor.m_connman = &m_connman;
        m_options.m_msgproc = &m_processor;
        m_options.m_ui = &g_ui_signals;
        m_options.m_banman = &m_bans;
        m_options.m_local_services = NODE_NETWORK | NODE_P2P_V2;
        // Eleven of these are kept for our own connections, which leaves nine for visitors.
        m_options.m_max_automatic_connections = 20;
        m_options.m_send_buffer_max = 1'000'000;
        m_options.m_receive_flood_size = 5'000'000;
        m_options.m_binds = {LoopbackService(m_port)};
        m_options.m_use_addrman_outgoing = false;
        m_options.m_data_directory = m_environment.Path();
        m_options.m_ask_dns_seeds = false;
    }
    ~ConnectionManagerTest() override
    {
        // Interrupt tells the threads to end and Stop waits for them, so the order matters and the
        // count below is final. Both also run when a test did not call Start or when Start failed.
        m_connman.Interrupt();
        m_connman.Stop();
        EXPECT_EQ(m_processor.m_nodes, 0);
    }

    // Returns the connecting side, which starts the encrypted handshake, hence the true. The 99 is
    // only the id used at the test's end and has nothing to do with the manager's node ids.
    RemotePeer Connect(bool encrypted = true)
    {
        if (encrypted) return {RemotePeer::ConnectTo(m_port), std::make_unique<V2Transport>(99, true)};
        RemotePeer peer{RemotePeer::ConnectTo(m_port), std::make_unique<V1Transport>(99)};
        peer.Send(Message("version", 0)); // by which plain peers are told apart
        return peer;
    }
    // Waits until the peer is known and answers.
    static void ExpectPong(RemotePeer& peer)
    {
        peer.Send(Message("ping", 8));
        const auto pong = peer.Await();
        // A failed ASSERT leaves only this helper, and the calling test goes on.
        ASSERT_TRUE(pong);
        EXPECT_EQ(pong->m_type, "pong");
    }
    // Takes a new snapshot at each call, so a loop can watch a field change. Any count but one
    // fails the test, and with no node an empty record is returned, so that nothing is read past
    // the end.
    CNodeStats OnlyNode()
    {
        std::vector<CNodeStats> stats;
        m_connman.GetNodeStats(stats);
        EXPECT_EQ(stats.size(), 1u);
        return stats.empty() ? CNodeStats{} : stats[0];
    }

    // Comes first because its constructor selects the chain that GetChainParams returns for
    // m_connman, and its directory is used by m_bans. Being destroyed last, it outlives both.
    const TestEnvironment m_environment;
    const ClaimedPort m_claimed_port;
    const uint16_t m_port{m_claimed_port.Number()};
    CScheduler m_scheduler;
    const NetGroupManager m_groups{{}};
    AddrMan m_addrman{m_groups, true, 1};
    BanMan m_bans{m_environment.Path() / "banlist", nullptr, DEFAULT_MISBEHAVING_BANTIME};
    PongProcessor m_processor;
    CConnman::Options m_options;
    // Declared last and so destroyed first, while the address table, the processor and the other
    // members it was given still exist.
    CConnman m_connman{1, 2, m_addrman, m_groups, GetChainParams()};
};

TEST_F(ConnectionManagerTest, PeersAreServedInEitherTransport)
{
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    for (const bool encrypted : {true, false}) {
        {
            RemotePeer peer{Connect(encrypted)};
            ExpectPong(peer);
            const CNodeStats stats{OnlyNode()};
            // Ids go on counting within one manager, so the second peer is 1 although the first
            // has left.
            EXPECT_EQ(stats.m_id, encrypted ? 0 : 1);
            EXPECT_TRUE(stats.m_inbound);
            EXPECT_EQ(stats.m_transport_type,
                      encrypted ? TransportProtocolType::V2 : TransportProtocolType::V1);
            EXPECT_EQ(stats.m_session_id.size(), encrypted ? 64u : 0u);
            // Encrypted, a ping takes 1 byte for its type, 8 of payload and 20 for the packet, 29
            // in all. In plain it is a header of 24 and the 8, which makes 32.
            EXPECT_EQ(stats.m_recv_bytes_per_type.at("ping"), encrypted ? 29u : 32u);
            EXPECT_EQ(stats.m_send_bytes_per_type.at("pong"), encrypted ? 29u : 32u);
            EXPECT_EQ(stats.m_min_ping_time, std::chrono::microseconds::max());
            peer.Send(Message("unheard-of", 10));
            ExpectPong(peer);
            // Types that are not known share one entry. The name has no short id, so it takes 13 +
            // 10 + 20 = 43 bytes encrypted and 24 + 10 = 34 in plain.
            EXPECT_EQ(OnlyNode().m_recv_bytes_per_type.at("*other*"), encrypted ? 43u : 34u);

            EXPECT_FALSE(m_connman.DisconnectNode(NodeId{7}));
            EXPECT_TRUE(m_connman.DisconnectNode(LookupSubNet("127.0.0.0/8")));
            // The peer may see the close before the manager has dropped the node. Without the wait
            // that follows, OnlyNode could find two nodes in the next round.
            EXPECT_TRUE(peer.AwaitClose());
        }
        while (m_connman.GetNodeCount(ConnectionDirection::Both) > 0) std::this_thread::yield();
    }
}

TEST_F(ConnectionManagerTest, AMessageThatCannotBeSentHoldsUpNoOther)
{
    const CapturedLog log;
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    RemotePeer peer{Connect()};
    ExpectPong(peer);
    ASSERT_TRUE(m_connman.ForNode(0, [this](CNode& node) {
        // One byte more than the largest payload the transport accepts.
        m_connman.PushMessage(node, Message("big", 40'000'001));
        // A refused message must not stay charged to the send buffer.
        EXPECT_EQ(node.m_send_memusage, 0u);
        return true;
    }));
    ExpectPong(peer);
    const std::string text{log.Text()};
    const size_t first = text.find("refusing oversized message type=big payload=40000001");
    ASSERT_NE(first, std::string::npos);
    // A message left in the queue would be refused again at the next try, so a single line shows
    // that it was dropped.
    EXPECT_EQ(text.find("refusing oversized", first + 1), std::string::npos);
}

TEST_F(ConnectionManagerTest, LargeMessagesAreTakenAfterTheHandshake)
{
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    for (const bool encrypted : {true, false}) {
        RemotePeer peer{Connect(encrypted)};
        // This verack is the only difference from the hasty peer below, which loses its connection
        // over an equal tx.
        peer.Send(Message("verack", 0));
        peer.Send(Message("tx", 100'000));
        ExpectPong(peer);
        RemotePeer hasty{Connect(encrypted)};
        hasty.Send(Message("tx", 100'000));
        EXPECT_TRUE(hasty.AwaitClose());
    }
}

TEST_F(ConnectionManagerTest, WhoHoldsBackTheLargestMessagesIsLeft)
{
    m_options.m_large_message_budget = 50'000'000;
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    RemotePeer modest{Connect(/*encrypted=*/false)};
    // Waiting for the pong before the next connection fixes the ids: modest is 0 and greedy is 1.
    ExpectPong(modest);
    RemotePeer greedy{Connect(/*encrypted=*/false)};
    ExpectPong(greedy);
    for (const NodeId id : {0, 1}) {
        m_connman.ForNode(id, [&](CNode& node) {
            // Nobody reads at the other end, so the messages stay queued. Together they are
            // 59'000'000 bytes against a budget of 50'000'000, and the node that holds the most
            // has to go.
            m_connman.PushMessage(node, Message("block", id == 0 ? 20'000'000 : 39'000'000));
            return true;
        });
    }
    while (m_connman.GetNodeCount(ConnectionDirection::Both) > 1) std::this_thread::yield();
    EXPECT_EQ(OnlyNode().m_id, 0);
}

TEST_F(ConnectionManagerTest, WhoDoesNotReadMakesRoomWhenOthersWait)
{
    m_options.m_large_message_budget = 50'000'000;
    std::chrono::seconds time{1'000};
    SetSteadyMockTime(time);
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    RemotePeer idle{Connect(/*encrypted=*/false)};
    ExpectPong(idle);
    RemotePeer waiting{Connect(/*encrypted=*/false)};
    ExpectPong(waiting);
    m_connman.ForNode(0, [&](CNode& node) {
        EXPECT_TRUE(m_connman.HasMemoryForBlock(node));
        m_connman.PushMessage(node, Message("block", 39'000'000));
        return true;
    });
    m_connman.ForNode(1, [&](CNode& node) {
        // With 39'000'000 bytes held for the idle peer, 11'000'000 of the budget are left, too few
        // for another block by this check.
        EXPECT_FALSE(m_connman.HasMemoryForBlock(node));
        // PongProcessor does not set this flag, so the test does it in its place.
        node.m_awaits_memory = true;
        return true;
    });
    ExpectPong(waiting);
    // While the steady clock stands still the idle peer may stay, even with another one waiting.
    // Only the steps of ten seconds in the next loop drive it out.
    EXPECT_EQ(m_connman.GetNodeCount(ConnectionDirection::Both), 2u);
    while (m_connman.GetNodeCount(ConnectionDirection::Both) > 1) SetSteadyMockTime(time += 10s);
    EXPECT_EQ(OnlyNode().m_id, 1);
    // TestEnvironment puts back only the time set by SetMockTime, so the steady clock is cleared
    // here.
    ClearSteadyMockTime();
}

TEST_F(ConnectionManagerTest, APeerThatHangsUpOnTheEncryptedHandshakeIsAskedInPlain)
{
    const CapturedLog log;
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    LocalListener listener;
    const CAddress address{listener.Service(), NODE_NETWORK};
    m_connman.OpenNetworkConnection(address, false, {}, nullptr, ConnectionType::OUTBOUND_FULL_RELAY, true);
    {
        // The socket lives only to the end of this block. Its destruction hangs up without an
        // answer, which is what makes the manager try again in plain.
        const auto sock = listener.Accept();
        ASSERT_TRUE(sock);
        sock->Wait(20s, Sock::RECV);
        std::array<unsigned char, 5000> handshake;
        // The handshake opens with a key of 64 bytes. Garbage of random length may follow, so only
        // the lower bound is certain.
        ASSERT_GE(sock->Recv(handshake.data(), handshake.size(), 0), 64);
    }
    RemotePeer peer{listener.Accept(), std::make_unique<V1Transport>(99)};
    ExpectPong(peer);
    EXPECT_THAT(log.Text(), HasSubstr("retrying with v1 transport protocol for peer=0"));
    EXPECT_EQ(OnlyNode().m_transport_type, TransportProtocolType::V1);
    EXPECT_EQ(OnlyNode().m_conn_type, ConnectionType::OUTBOUND_FULL_RELAY);

    // The same address is not connected to twice.
    m_connman.OpenNetworkConnection(address, false, {}, nullptr, ConnectionType::OUTBOUND_FULL_RELAY, true);
    // The same target, now given as text and as a manual connection, must be recognised too.
    m_connman.OpenNetworkConnection(CAddress{}, false, {}, listener.Service().ToAddrPortString().c_str(),
                                    ConnectionType::MANUAL, true);
    EXPECT_EQ(m_connman.GetNodeCount(ConnectionDirection::Out), 1u);
}

TEST_F(ConnectionManagerTest, VisitorsFromTorAreKnownByTheirPort)
{
    const ClaimedPort onion_port;
    m_options.m_shared_onion_target = LoopbackService(m_port);
    m_options.m_onion_binds = {CService{in_addr{INADDR_ANY}, onion_port.Number()}};
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    // Connects to the port, notes the network the manager sees and waits until the node is gone,
    // because OnlyNode in the next call allows no second one.
    const auto network_at = [&](uint16_t port) {
        RemotePeer peer{RemotePeer::ConnectTo(port), std::make_unique<V2Transport>(99, true)};
        ExpectPong(peer);
        const Network network = OnlyNode().m_network;
        m_connman.DisconnectNode(LookupSubNet("127.0.0.0/8"));
        while (m_connman.GetNodeCount(ConnectionDirection::Both) > 0) std::this_thread::yield();
        return network;
    };
    EXPECT_EQ(network_at(onion_port.Number()), NET_ONION);
    // The other port is for everybody. It leads to our service once there is one.
    EXPECT_EQ(network_at(m_port), NET_UNROUTABLE);
    const CService service{
        LookupNumericService("aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kead.onion:1")};
    AddLocal(service, LOCAL_MANUAL);
    EXPECT_EQ(network_at(m_port), NET_ONION);
    // Local addresses are kept outside the manager, so one left behind would reach later tests.
    RemoveLocal(service);
}

TEST_F(ConnectionManagerTest, WhoComesWhenAllSlotsAreTakenIsDropped)
{
    const CapturedLog log;
    m_options.m_max_automatic_connections = 12; // eleven of them for our own connections
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    RemotePeer first{Connect()};
    ExpectPong(first);
    // The temporary peer lives to the end of the statement, so the close it sees comes from the
    // manager.
    EXPECT_TRUE(Connect().AwaitClose());
    EXPECT_THAT(log.Text(), HasSubstr("failed to find an eviction candidate - connection dropped (full)"));
    ExpectPong(first);
}

TEST_F(ConnectionManagerTest, UnwantedAddressesAreRefused)
{
    const CapturedLog log;
    m_options.m_max_automatic_connections = 13; // two inbound
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    // Only the address counts here, so the port may be 0 although peers come from other ports.
    m_bans.Discourage(LoopbackService(0));
    RemotePeer first{Connect()};
    ExpectPong(first);
    // A discouraged address gets the first of the two slots but not the last free one.
    EXPECT_TRUE(Connect().AwaitClose());
    EXPECT_THAT(log.Text(), HasSubstr("dropped (discouraged)"));

    m_bans.Ban(LoopbackService(0));
    // The address is now both discouraged and banned, and the ban is the reason given.
    EXPECT_TRUE(Connect().AwaitClose());
    EXPECT_THAT(log.Text(), HasSubstr("dropped (banned)"));
}

TEST_F(ConnectionManagerTest, ASilentPeerIsLeft)
{
    const CapturedLog log;
    SetMockTime(1'700'000'000s);
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    // Made without Connect, whose version message would break the silence.
    RemotePeer peer{RemotePeer::ConnectTo(m_port), std::make_unique<V1Transport>(99)};
    while (m_connman.GetNodeCount(ConnectionDirection::In) == 0) std::this_thread::yield();
    // The clock moves only once the node is counted, so its connection time is the old one, and 61
    // seconds are just past the limit of 60.
    SetMockTime(1'700'000'061s);
    EXPECT_TRUE(peer.AwaitClose());
    EXPECT_THAT(
        log.Text(),
        HasSubstr("socket no message in first 60 seconds, never received from peer, never sent to peer, "
                  "disconnecting peer=0"));
}

TEST_F(ConnectionManagerTest, WhoOnlySendsIsNotSilent)
{
    const CapturedLog log;
    constexpr std::chrono::seconds START{1'700'000'000};
    SetMockTime(START);
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    RemotePeer peer{Connect()};
    ExpectPong(peer);
    for (const std::chrono::seconds time : {START + 1'200s, START + 2'400s}) {
        SetMockTime(time);
        // A block gets no answer, so only the time of the last receipt moves on. At the second
        // step nothing has been sent for 2'400 seconds, yet the connection must still stand.
        peer.Send(Message("block", 8));
        while (OnlyNode().m_last_recv < time) std::this_thread::yield();
    }
    ExpectPong(peer);
    while (OnlyNode().m_last_send < START + 2'400s)
        std::this_thread::yield(); // the pong is faster than the note
    // Both sides were last active at 2'400 seconds, and 3'601 - 2'400 gives the 1'201 in the log
    // line.
    SetMockTime(START + 3'601s);
    EXPECT_TRUE(peer.AwaitClose());
    EXPECT_THAT(log.Text(), HasSubstr("socket sending timeout: 1201s, disconnecting peer=0"));
}

TEST_F(ConnectionManagerTest, ATakenPortStopsTheStart)
{
    std::vector<std::string> messages;
    // The slot writes to messages, which is declared earlier and so outlives the connection. The
    // signals are global, and the scoped connection takes the slot out again at the end of the
    // test.
    const boost::signals2::scoped_connection connection{g_ui_signals.ConnectThreadSafeMessageBox(
        [&](const bilingual_str& message, const std::string&, uint32_t style) {
            EXPECT_EQ(style, 0x10000402u);
            messages.push_back(message.untranslated);
            return false;
        })};
    const LocalListener other;
    m_options.m_binds = {other.Service()};
    EXPECT_FALSE(m_connman.Start(m_scheduler, m_options));
    EXPECT_THAT(messages,
                testing::ElementsAre("Unable to bind to " + other.Service().ToAddrPortString() +
                                         " on this computer. Quorvane Core is probably already running.",
                                     "Failed to listen on any port. Use -listen=0 if you want this."));
}

TEST_F(ConnectionManagerTest, WhatIsSentCountsAgainstTheUploadBudget)
{
    SetMockTime(1'700'000'000s);
    m_options.m_max_outbound_limit = 4'608'000'000;
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    const UploadBudget& budget = m_connman.GetUploadBudget();
    EXPECT_EQ(budget.TimeLeft(), 24h);
    EXPECT_EQ(budget.BytesLeft(), 4'608'000'000u);
    EXPECT_FALSE(budget.IsReached(false));
    // With a whole day ahead, the stricter question, asked with true, finds the budget used up
    // before a byte is sent. Some ten minutes later it no longer does.
    EXPECT_TRUE(budget.IsReached(true));

    RemotePeer peer{Connect(/*encrypted=*/false)};
    ExpectPong(peer);
    while (budget.TotalSent() == 0) std::this_thread::yield(); // counted after they went out
    SetMockTime(1'700'000'601s);
    EXPECT_EQ(budget.TimeLeft(), 24h - 601s);
    // The pong in plain, 24 + 8 = 32 bytes, is all that was sent.
    EXPECT_EQ(budget.BytesLeft(), 4'608'000'000u - 32);
    EXPECT_FALSE(budget.IsReached(true));
}

TEST_F(ConnectionManagerTest, AnswersToAddressRequestsStayTheSameForADay)
{
    SetMockTime(1'700'000'000s);
    std::vector<CAddress> addresses;
    for (int i = 1; i <= 200; ++i) {
        // The second number is i itself, so all 200 addresses differ in their first two numbers;
        // the first runs from 20 to 69.
        addresses.emplace_back(LookupNumericService(tinyformat::formatString("%d.%d.1.1:1", 20 + i % 50, i)),
                               NODE_NETWORK, 1'699'999'000s);
    }
    const CNetAddr source = *LookupHostFirst("250.1.2.3", false);
    // Builds an inbound node without a socket, as the manager is not started here. Only the local
    // address the visitor came to varies between calls.
    const auto ask = [&](const char* bind) {
        CNode node{0,
                   nullptr,
                   CAddress{LookupNumericService("8.8.8.8:1"), NODE_NONE},
                   0,
                   0,
                   LookupNumericService(bind),
                   "",
                   ConnectionType::INBOUND,
                   false};
        return m_connman.GetAddressesForPeer(node, 1000, 23);
    };
    // In a young network everybody hears at once of whoever comes.
    for (size_t count = 1; count <= 3; ++count) {
        m_addrman.Add({addresses[count]}, source);
        // 23 percent of three addresses would round down to none, so small tables are exempt from
        // the share. The growing count also shows that these answers are not kept.
        EXPECT_EQ(ask("1.2.3.4:5").size(), count);
    }

    m_addrman.Add(addresses, source);
    const auto answer = ask("1.2.3.4:5");
    // Reckoned from Size because the table may not have taken all 200. If it had, the answer would
    // hold 46.
    EXPECT_EQ(answer.size(), m_addrman.Size() * 23 / 100);
    EXPECT_EQ(ask("1.2.3.4:5"), answer);
    // Each local address has a kept answer of its own.
    EXPECT_NE(ask("1.2.3.4:6"), answer);
    SetMockTime(1'700'000'000s + 21h);
    EXPECT_EQ(ask("1.2.3.4:5"), answer);
    SetMockTime(1'700'000'000s + 28h);
    // A kept answer thus lasts at least 21 hours and is replaced by the time 28 have passed.
    EXPECT_NE(ask("1.2.3.4:5"), answer);
}

TEST_F(ConnectionManagerTest, AddedNodesAreConnected)
{
    LocalListener listener;
    m_connman.GetAddedNodes().Add({listener.Service().ToAddrPortString(), true});
    EXPECT_FALSE(m_connman.GetAddedNodeInfo(true).at(0).m_is_connected);
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    // The manager is the one that connects here, so the test's end is the responder, hence the
    // false.
    RemotePeer peer{listener.Accept(), std::make_unique<V2Transport>(99, false)};
    ExpectPong(peer);
    const AddedNodeStatus status{m_connman.GetAddedNodeInfo(true).at(0)};
    EXPECT_EQ(status.m_resolved, listener.Service());
    EXPECT_TRUE(status.m_is_connected);
    EXPECT_FALSE(status.m_is_inbound);
    // With false, nodes that are connected are left out.
    EXPECT_TRUE(m_connman.GetAddedNodeInfo(false).empty());
    EXPECT_EQ(OnlyNode().m_conn_type, ConnectionType::MANUAL);
}

TEST_F(ConnectionManagerTest, SwitchedOffTheNetworkHasNoConnections)
{
    ASSERT_TRUE(m_connman.Start(m_scheduler, m_options));
    RemotePeer peer{Connect()};
    ExpectPong(peer);
    m_connman.SetNetworkActive(false);
    EXPECT_TRUE(peer.AwaitClose());
    // New visitors are turned away as well, not only the present ones dropped.
    EXPECT_TRUE(Connect().AwaitClose());
}

TEST_F(ConnectionManagerTest, APauseOfTheNetworkLeavesTheSwitchAsItIs)
{
    for (const bool wanted : {false, true}) {
        m_connman.PauseNetwork();
        m_connman.PauseNetwork();
        m_connman.SetNetworkActive(wanted);
        // Pauses are counted, so two of them need two resumes. A switch made meanwhile is
        // remembered and shows only after the last resume.
        EXPECT_FALSE(m_connman.GetNetworkActive());
        m_connman.ResumeNetwork();
        EXPECT_FALSE(m_connman.GetNetworkActive());
        m_connman.ResumeNetwork();
        EXPECT_EQ(m_connman.GetNetworkActive(), wanted);
    }
}

} // namespace
