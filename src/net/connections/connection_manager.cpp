/*
 * Starts and stops the threads that handle connections, and keeps the limits and switches they
 * share. Start applies the options, opens the listening sockets, and creates the slot semaphores
 * before any thread can wait on them. Shutting down needs the order Interrupt, StopThreads,
 * StopNodes: threads must be woken before they are joined, and joined before the nodes they use
 * are deleted. The state of the network is computed in one place from the operator's wish and the
 * number of pauses.
 */
#include "net/connections/connection_manager.h"

#include "interfaces/ui_signals.h"
#include "kernel/chain_params.h"
#include "logging/logger.h"
#include "net/addrman/peers_file.h"
#include "net/local_addresses.h"
#include "net/outbound_connect.h"
#include "system/scheduler.h"
#include "system/thread.h"
#include "util/checks.h"
#include "util/stopwatch.h"

#include <algorithm>

namespace {

constexpr std::chrono::minutes DUMP_PEERS_INTERVAL{15};
constexpr std::chrono::hours ASMAP_HEALTH_CHECK_INTERVAL{24};
// More would tie the start of one run too closely to the end of the last.
constexpr size_t MAX_ANCHORS = 2;
constexpr const char* ANCHORS_FILE = "anchors.dat";

// Those at the front survive, so the order of the list matters.
void KeepFirst(std::vector<CAddress>& addresses, size_t count)
{
    if (addresses.size() > count) addresses.resize(count);
}

} // namespace

std::string g_user_agent;

CConnman::CConnman(uint64_t seed0, uint64_t seed1, AddrMan& addrman, const NetGroupManager& netgroupman,
                   const ChainParams& params, bool network_active)
    : m_addrman{addrman}, m_netgroupman{netgroupman}, m_params{params}, m_seed0{seed0}, m_seed1{seed1}
{
    SetTryNewOutboundPeer(false);
    // Gives the members the values of default options until Start brings the real ones. It has to
    // come before SetNetworkActive, which goes on to read m_ui.
    Init(Options{});
    SetNetworkActive(network_active);
}

CConnman::~CConnman()
{
    // Must come first, as a thread that still waits could not be joined.
    Interrupt();
    Stop();
}

void CConnman::Init(const Options& options)
{
    m_local_services = options.m_local_services;

    m_max_automatic_connections = options.m_max_automatic_connections;
    // Full-relay connections are served first, block-relay ones get what is left, and inbound ones
    // the rest. Were the three constants 8, 2 and 1, a maximum of 125 would give 11 automatic
    // outbound and 114 inbound connections. A maximum of 5 would give 5 full-relay, no
    // block-relay, 6 with the feeler, and no inbound, as the difference of -1 is raised to 0.
    m_max_outbound_full_relay = std::min(MAX_OUTBOUND_FULL_RELAY_CONNECTIONS, m_max_automatic_connections);
    m_max_outbound_block_relay =
        std::min(MAX_BLOCK_RELAY_ONLY_CONNECTIONS, m_max_automatic_connections - m_max_outbound_full_relay);
    m_max_automatic_outbound =
        m_max_outbound_full_relay + m_max_outbound_block_relay + MAX_FEELER_CONNECTIONS;
    m_max_inbound = std::max(0, m_max_automatic_connections - m_max_automatic_outbound);

    m_data_directory = options.m_data_directory;
    m_has_seed_nodes = !options.m_seed_nodes.empty();
    m_ask_dns_seeds = options.m_ask_dns_seeds;
    m_always_ask_dns_seeds = options.m_always_ask_dns_seeds;
    m_use_fixed_seeds = options.m_use_fixed_seeds;
    m_use_addrman_outgoing = options.m_use_addrman_outgoing;
    m_ui = options.m_ui;
    m_msgproc = options.m_msgproc;
    m_banman = options.m_banman;
    m_send_buffer_max = options.m_send_buffer_max;
    m_receive_flood_size = options.m_receive_flood_size;
    m_large_message_budget = options.m_large_message_budget;
    m_peer_connect_timeout = options.m_peer_connect_timeout;
    m_upload_budget.SetLimit(options.m_max_outbound_limit);
    m_whitelisted_incoming = options.m_whitelisted_incoming;
    m_whitelisted_outgoing = options.m_whitelisted_outgoing;
    // AddAll appends without looking for duplicates, so a second Init with the same nodes would
    // list them twice.
    m_added_nodes.AddAll(options.m_added_nodes, HasLocalService(NODE_P2P_V2));
    m_onion_binds = options.m_onion_binds;
    m_shared_onion_target = options.m_shared_onion_target;
    m_whitelist_forcerelay = options.m_whitelist_forcerelay;
    m_whitelist_relay = options.m_whitelist_relay;
}

void CConnman::ShowError(const bilingual_str& message) const
{
    if (m_ui) m_ui->ThreadSafeMessageBox(message, "", MessageBoxStyle::ERROR);
}

// False means that no port could be opened or that the options for outgoing connections exclude
// each other; the user has been told by then.
bool CConnman::Start(CScheduler& scheduler, const Options& options)
{
    Init(options);

    if (g_listen_enabled && !InitBinds(options)) {
        ShowError(TranslatedLiteralToBilingual(
            Tr("Failed to listen on any port. Use -listen=0 if you want this.")));
        return false;
    }
    Proxy i2p_sam;
    if (GetProxy(NET_I2P, i2p_sam) && options.m_i2p_accept_incoming) {
        m_i2p_session =
            std::make_unique<I2PSession>(m_data_directory / "i2p_private_key", i2p_sam, m_interrupt_net);
    }

    FastRandomGenerator random;
    std::vector<std::string> seed_nodes{options.m_seed_nodes};
    Shuffle(seed_nodes.begin(), seed_nodes.end(), random);

    if (m_use_addrman_outgoing) {
        // Read before the threads start, so that the list is complete when the first connections
        // are opened.
        m_anchors = ReadAnchors(m_data_directory / ANCHORS_FILE);
        KeepFirst(m_anchors, MAX_ANCHORS);
        LOG_INFO("%i block-relay-only anchors will be tried for connections.\n", m_anchors.size());
    }
    if (m_ui) m_ui->InitMessage(Tr("Starting network threads…").Translated());
    // From here on StopNodes writes the address files. A start that fails earlier leaves the files
    // of the last run untouched.
    m_addresses_initialized = true;

    // The feeler can push the outbound number above the total, as in the case of 6 against 5, so
    // the smaller one counts. Semaphores that exist already are kept.
    if (!m_outbound_slots) {
        m_outbound_slots = std::make_unique<CountingSemaphore>(
            std::min(m_max_automatic_outbound, m_max_automatic_connections));
    }
    if (!m_manual_slots) m_manual_slots = std::make_unique<CountingSemaphore>(MAX_ADDNODE_CONNECTIONS);
    if (!StartThreads(options.m_specified_outgoing, seed_nodes)) return false;

    // The task keeps a bare pointer to this object, so the scheduler must not run it once the
    // object is gone.
    scheduler.scheduleEvery([this] { DumpAddresses(); }, DUMP_PEERS_INTERVAL);
    if (m_netgroupman.HasAsmap()) {
        ASMapHealthCheck();
        scheduler.scheduleEvery([this] { ASMapHealthCheck(); }, ASMAP_HEALTH_CHECK_INTERVAL);
    }
    return true;
}

// When this returns false, some threads are running already, and they still have to be interrupted
// and joined.
bool CConnman::StartThreads(const std::vector<std::string>& connect,
                            const std::vector<std::string>& seed_nodes)
{
    FATAL_CHECK(m_msgproc);
    // Signals left from an earlier run would end the new threads at once, so they are cleared
    // before the first one starts.
    m_interrupt_net.Reset();
    m_msgproc_interrupt = false;
    {
        const UniqueLock lock{m_msgproc_mutex};
        m_msgproc_wake = false;
    }

    m_thread_net = std::thread{TraceThread, "net", [this] { ThreadSocketHandler(); }};
    if (m_ask_dns_seeds) {
        m_thread_dnsseed = std::thread{TraceThread, "dnsseed", [this] { ThreadDNSAddressSeed(); }};
    } else {
        LOG_INFO("DNS seeding disabled\n");
    }
    m_thread_addcon = std::thread{TraceThread, "addcon", [this] { ThreadOpenAddedConnections(); }};

    if (m_use_addrman_outgoing && !connect.empty()) {
        ShowError(TranslatedLiteralToBilingual(Tr("Cannot provide specific connections and have addrman find "
                                                  "outgoing connections at the same time.")));
        return false;
    }
    if (m_use_addrman_outgoing || !connect.empty()) {
        // Both lists are captured by value, since the thread outlives the variables in Start.
        m_thread_opencon = std::thread{TraceThread, "opencon", [this, connect, seed_nodes] {
                                           ThreadOpenConnections(connect, seed_nodes);
                                       }};
    }
    m_thread_msghand = std::thread{TraceThread, "msghand", [this] { ThreadMessageHandler(); }};
    if (m_i2p_session)
        m_thread_i2paccept = std::thread{TraceThread, "i2paccept", [this] { ThreadI2PAccept(); }};
    return true;
}

void CConnman::Interrupt()
{
    {
        // The flag is set under the mutex so that a thread which has just tested it and is about
        // to wait cannot miss the notification.
        const UniqueLock lock{m_msgproc_mutex};
        m_msgproc_interrupt = true;
    }
    m_msgproc_cond.notify_all();

    m_interrupt_net.Trigger();
    g_proxy_interrupt.Trigger();

    // Whoever waits for a slot gets one, and then sees the interruption.
    if (m_outbound_slots) {
        for (int i = 0; i < m_max_automatic_outbound; ++i) m_outbound_slots->Release();
    }
    if (m_manual_slots) {
        for (int i = 0; i < MAX_ADDNODE_CONNECTIONS; ++i) m_manual_slots->Release();
    }
}

void CConnman::StopThreads()
{
    for (std::thread* thread : {&m_thread_i2paccept, &m_thread_msghand, &m_thread_opencon, &m_thread_addcon,
                                &m_thread_dnsseed, &m_thread_net}) {
        // Skips threads that were never started or are joined already, so a second call does no
        // harm.
        if (thread->joinable()) thread->join();
    }
}

void CConnman::StopNodes()
{
    // The flag is cleared after the first write, so a repeated call does not save again. The
    // anchors are taken from m_nodes and must be collected before the list is emptied below.
    if (m_addresses_initialized) {
        DumpAddresses();
        m_addresses_initialized = false;
        if (m_use_addrman_outgoing) {
            std::vector<CAddress> anchors{GetCurrentBlockRelayOnlyConns()};
            KeepFirst(anchors, MAX_ANCHORS);
            DumpAnchors(m_data_directory / ANCHORS_FILE, anchors);
        }
    }

    std::vector<CNode*> nodes;
    {
        // Takes the whole list over in one step, so that the slower work of closing and deleting
        // runs without the lock.
        const UniqueLock lock{m_nodes_mutex};
        nodes.swap(m_nodes);
        m_network_conn_counts = {};
    }
    for (CNode* node : nodes) {
        LOG_DEBUG(LogCategory::NET, "Stopping node, %s\n", node->DisconnectLogText());
        node->CloseSocketDisconnect();
        DestroyNode(node);
    }
    for (CNode* node : m_nodes_disconnected) DestroyNode(node);
    m_nodes_disconnected.clear();
    m_listen_sockets.clear();
    {
        // They hold slots as well.
        const UniqueLock lock{m_reconnections_mutex};
        m_reconnections.clear();
    }
    // The semaphores go last, after the nodes and queued reconnections that may hold their slots.
    m_outbound_slots.reset();
    m_manual_slots.reset();
}

void CConnman::DestroyNode(CNode* node)
{
    FATAL_CHECK(node);
    // The message processor needs the node alive to let go of it, so this comes before the delete.
    m_msgproc->FinalizeNode(*node);
    delete node;
}

void CConnman::DumpAddresses()
{
    const Stopwatch stopwatch;
    DumpPeerAddresses(m_data_directory, m_addrman);
    LOG_DEBUG(LogCategory::NET, "Flushed %d addresses to peers.dat  %dms\n", m_addrman.Size(),
              stopwatch.Milliseconds());
}

void CConnman::SetNetworkActive(bool active)
{
    LOG_INFO("%s: %s\n", __func__, active);
    SwitchNetwork([&]() REQUIRES(m_network_switch_mutex) { m_network_wanted = active; });
}

void CConnman::PauseNetwork()
{
    // Pauses are counted and can overlap: after two pauses and one resume the network is still
    // off. Each pause needs exactly one resume.
    SwitchNetwork([&]() REQUIRES(m_network_switch_mutex) { ++m_network_pauses; });
}

void CConnman::ResumeNetwork()
{
    SwitchNetwork([&]() REQUIRES(m_network_switch_mutex) { --m_network_pauses; });
}

// Applies the change and works out the state under one lock, so that two callers cannot leave a
// stale result. With the network wanted and two pauses, a resume leaves one pause: the state stays
// off and nobody is notified.
void CConnman::SwitchNetwork(const std::function<void()>& change)
{
    bool active = false;
    {
        const UniqueLock lock{m_network_switch_mutex};
        change();
        active = m_network_wanted && m_network_pauses == 0;
        if (m_network_active.exchange(active) == active) return;
    }
    // Called without the mutex, so that a listener can itself switch the network without a
    // deadlock.
    if (m_ui) m_ui->NotifyNetworkActiveChanged(active);
}

void CConnman::SetTryNewOutboundPeer(bool try_another)
{
    m_try_another_outbound_peer = try_another;
    LOG_DEBUG(LogCategory::NET, "setting try another outbound peer=%s\n", try_another ? "true" : "false");
}

void CConnman::StartExtraBlockRelayPeers()
{
    LOG_DEBUG(LogCategory::NET, "enabling extra block-relay-only peers\n");
    m_start_extra_block_relay_peers = true;
}

// Only fully connected peers count, so one that is still being set up does not make another look
// superfluous.
int CConnman::ExtraCount(ConnectionType conn_type, int limit) const
{
    const UniqueLock lock{m_nodes_mutex};
    const auto count = std::ranges::count_if(m_nodes, [&](const CNode* node) {
        return node->m_conn_type == conn_type && IsNodeFullyConnected(node);
    });
    // Ten peers with a limit of 8 give 2, and six give 0. The cast keeps the subtraction signed.
    return std::max(0, static_cast<int>(count) - limit);
}

int CConnman::ExtraFullOutboundCount() const
{
    return ExtraCount(ConnectionType::OUTBOUND_FULL_RELAY, m_max_outbound_full_relay);
}

int CConnman::ExtraBlockRelayCount() const
{
    return ExtraCount(ConnectionType::BLOCK_RELAY_ONLY, m_max_outbound_block_relay);
}

std::vector<CAddress> CConnman::GetCurrentBlockRelayOnlyConns() const
{
    const UniqueLock lock{m_nodes_mutex};
    std::vector<CAddress> addresses;
    for (const CNode* node : m_nodes) {
        // Unlike ExtraCount this does not ask for a full connection. The order is that of m_nodes,
        // and StopNodes keeps the first ones as anchors.
        if (node->IsBlockRelayOnly()) addresses.push_back(node->m_addr);
    }
    return addresses;
}

void CConnman::ASMapHealthCheck() const
{
    std::vector<CNetAddr> addresses;
    // Only these two networks have addresses that a map of autonomous systems can place.
    for (const Network network : {NET_IPV4, NET_IPV6}) {
        for (const CAddress& address : GetAddresses(0, 0, network, /*filtered=*/false))
            addresses.push_back(address);
    }
    m_netgroupman.ASMapHealthCheck(addresses);
}
