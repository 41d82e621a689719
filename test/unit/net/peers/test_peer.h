#pragma once

#include "common/chain_type.h"
#include "interfaces/node_warnings.h"
#include "kernel/chain_selection.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "net/addrman/ban_list.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/peers/peer_manager.h"
#include "net/protocol_versions.h"
#include "test/support/direct_task_runner.h"
#include "test/support/regtest_chain.h"
#include "util/clock.h"
#include "validation/transaction_acceptance.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

// Takes apart what a node writes, and keeps the messages.
class ListeningSocket : public Sock
{
public:
    ListeningSocket() : Sock{INVALID} {}

    ssize_t Send(const void* data, size_t size, int /*flags*/) const override
    {
        std::span bytes{static_cast<const unsigned char*>(data), size};
        while (!bytes.empty()) {
            EXPECT_TRUE(m_transport.ReceiveBytes(bytes));
            if (!m_transport.HasCompleteMessage()) continue;
            bool reject = false;
            m_messages.push_back(m_transport.GetReceivedMessage(std::chrono::microseconds{1}, reject));
        }
        return size;
    }

    mutable V1Transport m_transport{0};
    mutable std::vector<CNetMessage> m_messages;
};

// A peer, and the node's connection to it. No threads are involved: the test gives both their turns.
class TestPeer
{
public:
    struct Settings {
        ConnectionType type{ConnectionType::INBOUND};
        NetPermissionFlags permissions{NetPermissionFlags::None};
        ServiceFlags offered_services{NODE_NETWORK | NODE_WITNESS}; // the node's to the peer
        CAddress address{CService{in_addr{0x0100007f}, 1'000}, NODE_NETWORK | NODE_WITNESS};
    };

    TestPeer(PeerManager& manager, Settings settings)
        : m_manager{manager}, m_socket{std::make_shared<ListeningSocket>()},
          m_node{s_next_id++,
                 m_socket,
                 settings.address,
                 /*keyed_net_group=*/0,
                 /*local_nonce=*/1,
                 CService{},
                 "",
                 settings.type,
                 /*inbound_onion=*/false,
                 CNodeOptions{.permission_flags = settings.permissions}}
    {
        m_manager.InitializeNode(m_node, settings.offered_services);
    }
    ~TestPeer() { m_manager.FinalizeNode(m_node); }
    TestPeer(const TestPeer&) = delete;
    TestPeer& operator=(const TestPeer&) = delete;

    // Queues a message for the node.
    template <typename... Fields>
    void Queue(std::string_view type, const Fields&... fields)
    {
        CSerializedNetMsg message = MakeNetMessage(type, fields...);
        V1Transport& transport = m_socket->m_transport;
        EXPECT_TRUE(transport.SetMessageToSend(message));
        while (true) {
            const std::span bytes = transport.PeekBytesToSend(false).bytes;
            if (bytes.empty()) break;
            bool complete;
            EXPECT_TRUE(m_node.AbsorbReceivedBytes(bytes, complete));
            transport.MarkBytesSent(bytes.size());
        }
        m_node.MoveReceivedToProcessQueue(m_manager);
    }
    // Lets the node take one message. True when it wants to go on.
    bool Process() { return m_manager.ProcessMessages(m_node, m_interrupt); }
    // Lets the node send what is due.
    void Pass() { m_manager.SendMessages(m_node); }
    // Sends a message and waits for all that comes of it at once.
    template <typename... Fields>
    void Say(std::string_view type, const Fields&... fields)
    {
        Queue(type, fields...);
        while (Process()) continue;
    }

    struct Introduction {
        int32_t version{PROTOCOL_VERSION};
        ServiceFlags services{NODE_NETWORK | NODE_WITNESS};
        bool relays_txs{true};
        int32_t start_height{0};
    };
    void Introduce(const Introduction& introduction)
    {
        const CService nobody;
        Say(NetMsgType::VERSION, introduction.version, uint64_t{introduction.services},
            GetMockableTimeSeconds(), uint64_t{0}, WithParams(ADDR_ENCODING_V1, nobody), uint64_t{0},
            WithParams(ADDR_ENCODING_V1, nobody), uint64_t{7}, std::string{"/test/"},
            introduction.start_height, introduction.relays_txs);
    }
    // The whole handshake and the first sending pass, of which nothing is kept.
    void Connect(const Introduction& introduction, bool wtxid_relay = true)
    {
        Pass();
        Introduce(introduction);
        if (wtxid_relay) Say(NetMsgType::WTXIDRELAY);
        Say(NetMsgType::VERACK);
        Pass();
        uint64_t ping_nonce = 0;
        if (std::optional<DataStream> ping = HeardPayload(NetMsgType::PING); ping && !ping->empty()) {
            *ping >> ping_nonce;
        }
        Say(NetMsgType::PONG, ping_nonce);
    }
    void Connect() { Connect({}); }

    // What the node has sent since the last call.
    std::vector<CNetMessage> Heard() { return std::exchange(m_socket->m_messages, {}); }
    std::vector<std::string> HeardTypes()
    {
        std::vector<std::string> types;
        for (const CNetMessage& message : Heard()) types.push_back(message.m_type);
        return types;
    }
    // The first message of the type since the last call; the others are forgotten.
    std::optional<DataStream> HeardPayload(std::string_view type)
    {
        for (CNetMessage& message : Heard()) {
            if (message.m_type == type) return std::move(message.m_payload);
        }
        return std::nullopt;
    }
    // Its messages of these types alone.
    std::vector<std::string> HeardTypesAmong(const std::set<std::string>& wanted)
    {
        std::vector<std::string> types = HeardTypes();
        std::erase_if(types, [&](const std::string& type) { return !wanted.contains(type); });
        return types;
    }
    // The items of all messages of the type, in a row.
    std::vector<CInv> HeardItems(std::string_view type)
    {
        std::vector<CInv> all;
        for (CNetMessage& message : Heard()) {
            if (message.m_type != type) continue;
            std::vector<CInv> items;
            message.m_payload >> items;
            all.insert(all.end(), items.begin(), items.end());
        }
        return all;
    }
    bool IsDisconnected() const { return m_node.IsDisconnecting(); }

    CNode& Node() { return m_node; }

private:
    static inline NodeId s_next_id{0};

    PeerManager& m_manager;
    const std::shared_ptr<ListeningSocket> m_socket;
    CNode m_node;
    std::atomic<bool> m_interrupt{false};
};

// A node on regtest, as far as its peers can tell.
class PeerManagerTest : public testing::Test
{
protected:
    explicit PeerManagerTest(PeerManager::Options options = {.deterministic_rng = true},
                             const RegtestOptions& network = {})
        : chain{{.network = network, .mempool = &mempool}}, manager{PeerManager::Create(
                                                                connman, addrman, &bans, *chain.chainman,
                                                                mempool, warnings, options)}
    {
        chain.signals.RegisterValidationInterface(manager.get());
    }
    ~PeerManagerTest() override
    {
        peers.clear();
        chain.signals.SyncWithValidationInterfaceQueue();
        chain.signals.UnregisterValidationInterface(manager.get());
    }

    TestPeer& AddPeer(TestPeer::Settings settings)
    {
        // Nobody is told of blocks that were there before.
        chain.signals.SyncWithValidationInterfaceQueue();
        return *peers.emplace_back(std::make_unique<TestPeer>(*manager, std::move(settings)));
    }
    TestPeer& ConnectPeer(TestPeer::Settings settings, const TestPeer::Introduction& introduction)
    {
        TestPeer& peer = AddPeer(std::move(settings));
        peer.Connect(introduction);
        return peer;
    }
    TestPeer& ConnectPeer() { return ConnectPeer({}, {}); }

    // Lets time go by, which starts at that of the newest block.
    static void Wait(std::chrono::seconds time) { SetMockTime(GetMockableTimeSeconds() + time.count()); }
    // Whether the node has patience with the peer for just this time.
    static bool IsLeftAfter(TestPeer& peer, std::chrono::seconds time)
    {
        Wait(time);
        peer.Pass();
        if (peer.IsDisconnected()) return false;
        Wait(std::chrono::seconds{1});
        peer.Pass();
        return peer.IsDisconnected();
    }
    CNodeStateStats StatsOf(TestPeer& peer) const
    {
        CNodeStateStats stats;
        EXPECT_TRUE(manager->FillPeerStats(peer.Node().m_id, stats));
        return stats;
    }

    const bool network_selected = (SelectChainParams(ChainType::REGTEST), true);
    bilingual_str mempool_error;
    ValidationSignals mempool_signals{std::make_unique<DirectTaskRunner>()};
    CTxMemPool mempool{{.check_ratio = 1, .signals = &mempool_signals}, mempool_error};
    RegtestChain chain;
    const NetGroupManager groups{{}};
    AddrMan addrman{groups, /*deterministic=*/true, /*check_ratio=*/1};
    BanMan bans{chain.directory.Path() / "banlist", nullptr, DEFAULT_MISBEHAVING_BANTIME};
    NodeWarnings warnings;
    CConnman connman{1, 2, addrman, groups, *chain.params};
    const std::unique_ptr<PeerManager> manager;
    std::vector<std::unique_ptr<TestPeer>> peers;
};

// The same with coins that are mature and spendable without keys.
class PeerManagerWithCoinsTest : public PeerManagerTest
{
protected:
    static constexpr int MATURE_COINS = 12;

    explicit PeerManagerWithCoinsTest(const RegtestOptions& network = {})
        : PeerManagerTest{{.deterministic_rng = true}, network}
    {
        for (int i = 0; i < MATURE_COINS; ++i) coins.push_back(chain.Mine()->vtx[0]);
        chain.MineBlocks(99);
    }

    // Puts a transaction into the mempool and into the queues of the peers.
    TransactionRef Submit(const CMutableTransaction& transaction)
    {
        const TransactionRef tx = MakeTransactionRef(transaction);
        {
            const UniqueLock lock{cs_main};
            const MempoolAcceptResult result = chain.chainman->SubmitTransaction(tx);
            EXPECT_EQ(result.m_result_type, MempoolAcceptResult::ResultType::ACCEPTED)
                << result.m_tx_state.ToString();
        }
        manager->AnnounceTransaction(tx->GetHash(), tx->GetWitnessHash());
        return tx;
    }
    bool IsPending(const CTransaction& tx) const { return mempool.exists(GenTxid::Txid(tx.GetHash())); }

    std::vector<TransactionRef> coins;
};
