/*
 * Brings the node's state to the GUI in two ways: handlers turn node events into Qt signals, and a
 * timer on a thread of its own polls for traffic and mempool figures. Tips pass through
 * onTipChanged, which updates the caches and sends the tip or holds it back for a later poll. The
 * event handlers and the polling thread share the throttles and the last block, which they use
 * inside m_guard. Getters fill the caches from the node when no event has done so yet.
 */
#include "qt/models/client_model.h"

#include "common/args.h"
#include "net/connections/connection_manager.h"
#include "qt/models/ban_table_model.h"
#include "qt/models/peer_table_model.h"
#include "qt/models/peer_table_sort_proxy.h"
#include "qt/support/desktop_files.h"
#include "system/process.h"
#include "util/clock.h"
#include "util/steady_time.h"
#include "util/thread_names.h"
#include "util/version.h"

#include <QDebug>
#include <QThread>
#include <QTimer>

#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr auto POLL_INTERVAL = 250ms;
// A tip held back goes out with the first poll that comes at least this long after the last
// signal, unless a newer tip replaces it.
constexpr auto LEAST_TIME_BETWEEN_TIPS = 250ms;
constexpr auto REPETITION_INTERVAL = 1min;
// Measured against the block's own time, while the repetition interval counts from the last
// signal.
constexpr std::chrono::seconds OLD_BLOCK_AGE = 1h;

} // namespace

ClientModel::ClientModel(interfaces::Node& node, OptionsModel* options_model, QObject* parent)
    : QObject(parent), m_node{node}, m_options{options_model}, peers{new PeerTableModel(node, this)},
      sortedPeers{new PeerTableSortProxy(this)}, bans{new BanTableModel(node, this)}, pollThread{
                                                                                          new QThread(this)}
{
    sortedPeers->setSourceModel(peers);

    // Without a parent, since Qt does not move an object that has one to another thread.
    auto* timer = new QTimer;
    timer->setInterval(POLL_INTERVAL);
    // The timer is also the context object, so poll() runs on the polling thread and not on the
    // one that made the model.
    connect(timer, &QTimer::timeout, timer, [this] { poll(); });
    // With no parent to delete it, the timer is released when its thread ends.
    connect(pollThread, &QThread::finished, timer, &QObject::deleteLater);
    // A QTimer must be started from the thread it lives in, hence only once that thread runs.
    connect(pollThread, &QThread::started, timer, [timer] {
        RenameCurrentThread("qt-clientmodl");
        timer->start();
    });
    timer->moveToThread(pollThread);
    pollThread->start();

    subscribeToCoreSignals();
}

ClientModel::~ClientModel() { stopPolling(); }

void ClientModel::setFirstTips(const interfaces::BlockAndHeaderTipInfo& tips)
{
    // An event may have come before.
    int unknown = -1;
    // Writes only while the cache still holds -1. If an event has already set 120 and the tips say
    // 118, 120 stays. A failed exchange overwrites unknown with the value found, so it is set to
    // -1 again before the next use.
    blockCountCache.compare_exchange_strong(unknown, tips.block_height);
    unknown = -1;
    if (headerHeightCache.compare_exchange_strong(unknown, tips.header_height)) {
        // The time is taken only together with its height, so the two describe the same header.
        headerTimeCache = tips.header_time;
    }
    m_guard.token().call([&] {
        // Gives repeatOldBlock() a block to repeat even if no block event ever comes; a block
        // already sent is kept.
        if (m_last_block) return;
        m_last_block = {SyncState::POST_INITIAL, tips.block_height, tips.block_time,
                        tips.verification_progress, SyncType::BlockSync};
    });
}

// The guard closes and the handlers go before the thread is stopped.
void ClientModel::stopPolling()
{
    m_guard.close();
    nodeHandlers.clear();
    pollThread->quit();
    // A poll() under way uses members of this object, so the destructor must not go on before it
    // has ended.
    pollThread->wait();
}

// ---- What others ask ----

int ClientModel::connectionCount(ConnectionDirection direction) const
{
    return static_cast<int>(m_node.getConnectionCount(direction));
}

std::map<CNetAddr, LocalServiceInfo> ClientModel::localAddresses() const
{
    return m_node.getLocalAddresses();
}

// Succeeds only if the node has a proxy entry for both IPv4 and IPv6, and reports the IPv4 one. On
// false the caller's text is untouched.
bool ClientModel::proxyAddress(QString& address) const
{
    Proxy ipv4;
    Proxy ipv6;
    if (!m_node.getProxyForNetwork(NET_IPV4, ipv4) || !m_node.getProxyForNetwork(NET_IPV6, ipv6)) {
        return false;
    }
    address = QString::fromStdString(ipv4.ToString());
    return true;
}

int ClientModel::headerTipHeight() const
{
    // -1 stands for unknown. If the node has no header tip either, -1 is returned and the next
    // call asks again.
    if (headerHeightCache == -1) {
        int height = 0;
        int64_t time = 0;
        if (m_node.getHeaderTip(height, time)) {
            headerHeightCache = height;
            headerTimeCache = time;
        }
    }
    return headerHeightCache;
}

int64_t ClientModel::headerTipTime() const
{
    // Called for its effect: it fills the time along with the height.
    headerTipHeight();
    return headerTimeCache;
}

int ClientModel::blockCount() const
{
    if (blockCountCache == -1) {
        int unknown = -1;
        // An event may set the count while the node is being asked; the exchange then fails and
        // the event's value stays.
        blockCountCache.compare_exchange_strong(unknown, m_node.getNumBlocks());
    }
    return blockCountCache;
}

uint256 ClientModel::bestBlockHash() const
{
    {
        const UniqueLock lock{tipHashLock};
        if (!tipHashCache.IsNull()) return tipHashCache;
    }
    // The node is asked without holding tipHashLock, so an event that sets the hash is not kept
    // waiting. The second look at the cache lets such an event win.
    const uint256 hash = m_node.getBestBlockHash();
    const UniqueLock lock{tipHashLock};
    if (tipHashCache.IsNull()) tipHashCache = hash;
    return tipHashCache;
}

BlockSourceKind ClientModel::blockSource() const
{
    // Loading from disk comes first, even when peers are connected.
    if (m_node.isLoadingBlocks()) return BlockSourceKind::FromDisk;
    if (connectionCount(ConnectionDirection::Both) > 0) return BlockSourceKind::FromNetwork;
    return BlockSourceKind::NoSource;
}

QString ClientModel::warningsText() const { return QString::fromStdString(m_node.getWarnings().translated); }

QString ClientModel::versionText() const { return QString::fromStdString(FullVersionString()); }

QString ClientModel::userAgentText() const { return QString::fromStdString(g_user_agent); }

QString ClientModel::startupTimeText() const
{
    return QDateTime::fromSecsSinceEpoch(TimeOfDayAt(std::chrono::seconds{ProcessStartTime()}).count())
        .toString();
}

QString ClientModel::dataDirectoryText() const
{
    return GUIUtil::PathToText(g_process_args.DataDirectory(/*per_network=*/true));
}

QString ClientModel::blocksDirectoryText() const
{
    return GUIUtil::PathToText(g_process_args.BlocksDirectory());
}

// ---- Events of the node ----

void ClientModel::subscribeToCoreSignals()
{
    // Each handler carries a copy of this token and does its work through it, which ties the
    // handlers to the guard that stopPolling() closes.
    const CallbackGuard::Token guard = m_guard.token();
    nodeHandlers.push_back(
        m_node.handleShowProgress([this, guard](const std::string& title, int percent, bool) {
            guard.call([&] { Q_EMIT showProgress(QString::fromStdString(title), percent); });
        }));
    nodeHandlers.push_back(m_node.handleNotifyNumConnectionsChanged(
        [this, guard](int count) { guard.call([&] { Q_EMIT numConnectionsChanged(count); }); }));
    nodeHandlers.push_back(m_node.handleNotifyNetworkActiveChanged(
        [this, guard](bool active) { guard.call([&] { Q_EMIT networkActiveChanged(active); }); }));
    nodeHandlers.push_back(m_node.handleNotifyAlertChanged([this, guard] {
        qDebug() << "ClientModel: NotifyAlertChanged";
        guard.call([&] { Q_EMIT alertsChanged(warningsText()); });
    }));
    nodeHandlers.push_back(m_node.handleBannedListChanged([this, guard] {
        qDebug() << "ClienModel: Requesting update for peer banlist";
        // If the event comes on another thread, invokeMethod queues the refresh, so the table
        // resets on the thread it belongs to.
        guard.call([&] { QMetaObject::invokeMethod(bans, &BanTableModel::refresh); });
    }));
    nodeHandlers.push_back(m_node.handleNotifyBlockTip(
        [this, guard](SyncState state, const interfaces::BlockTip& tip, double progress) {
            guard.call([&] { onTipChanged(state, tip, progress, SyncType::BlockSync); });
        }));
    nodeHandlers.push_back(m_node.handleNotifyHeaderTip(
        [this, guard](SyncState state, const interfaces::BlockTip& tip, bool presync) {
            guard.call([&] {
                // Header events bring no verification progress, so 0 is passed on.
                onTipChanged(state, tip, 0, presync ? SyncType::HeaderPresync : SyncType::HeaderSync);
            });
        }));
}

void ClientModel::onTipChanged(SyncState state, const interfaces::BlockTip& tip, double progress,
                               SyncType type)
{
    // The caches change even when the signal is held back below, so the getters are not delayed. A
    // presync tip touches neither cache.
    if (type == SyncType::HeaderSync) {
        headerHeightCache = tip.block_height;
        headerTimeCache = tip.block_time;
    } else if (type == SyncType::BlockSync) {
        blockCountCache = tip.block_height;
        const UniqueLock lock{tipHashLock};
        tipHashCache = tip.block_hash;
    }

    const bool is_block = type == SyncType::BlockSync;
    // Blocks are throttled until the node is past its initial sync, headers only while it
    // reindexes.
    const bool throttled = is_block ? state != SyncState::POST_INITIAL : state == SyncState::REINDEXING;
    TipThrottle& throttle = is_block ? m_block_throttle : m_header_throttle;
    const TipSignal signal{state, tip.block_height, tip.block_time, progress, type};
    const auto now = std::chrono::steady_clock::now();
    if (throttled && now < throttle.last_signal + LEAST_TIME_BETWEEN_TIPS) {
        // Only the latest tip is kept. After a signal at 0 ms, tips at 100 ms and 200 ms are both
        // held, and the second replaces the first.
        throttle.held_back = signal;
        return;
    }
    // This tip is newer than the one held back, which would otherwise be sent after it.
    throttle.held_back.reset();
    // A tip that is not throttled clears the time, so a throttled one after it need not wait.
    throttle.last_signal = throttled ? now : std::chrono::steady_clock::time_point{};
    sendTip(signal);
}

void ClientModel::sendTip(const TipSignal& tip)
{
    if (tip.type == SyncType::BlockSync) {
        m_last_block = tip;
        // Repetitions pass through here too, so this also spaces them at least a minute apart.
        m_last_block_sent = GetMockableSteadyTime();
    }
    Q_EMIT numBlocksChanged(tip.height, QDateTime::fromSecsSinceEpoch(tip.time), tip.progress, tip.type,
                            tip.state);
}

void ClientModel::sendHeldBackTip(TipThrottle& throttle)
{
    const auto now = std::chrono::steady_clock::now();
    if (!throttle.held_back || now < throttle.last_signal + LEAST_TIME_BETWEEN_TIPS) return;
    throttle.last_signal = now;
    // The exchange empties the slot, so the tip is sent once.
    sendTip(*std::exchange(throttle.held_back, std::nullopt));
}

// Sends the last block again, with fresh progress, when it is at least an hour old and was last
// sent at least a minute ago. The check and the sending enter the guard separately, with the node
// asked in between.
void ClientModel::repeatOldBlock()
{
    bool is_due = false;
    m_guard.token().call([&] {
        is_due = m_last_block && GetMockableSteadyTime() >= m_last_block_sent + REPETITION_INTERVAL &&
                 GetMockableTimeSeconds() >= m_last_block->time + OLD_BLOCK_AGE.count();
    });
    if (!is_due) return;
    // Whoever raises an event may hold the lock that this takes.
    const double progress = m_node.getVerificationProgress();
    m_guard.token().call([&] {
        // A new block may have arrived since the check; the progress then goes to that block.
        m_last_block->progress = progress;
        // A copy, because sendTip() assigns its argument to m_last_block.
        sendTip(TipSignal{*m_last_block});
    });
}

// On the polling thread.
void ClientModel::poll()
{
    Q_EMIT mempoolSizeChanged(static_cast<long>(m_node.getMempoolSize()), m_node.getMempoolDynamicUsage(),
                              static_cast<size_t>(m_node.getMempoolMaxUsage()));
    Q_EMIT bytesChanged(m_node.getTotalBytesRecv(), m_node.getTotalBytesSent());
    // Held-back tips go first: a block sent here restarts the minute that repeatOldBlock()
    // measures.
    m_guard.token().call([this] {
        sendHeldBackTip(m_block_throttle);
        sendHeldBackTip(m_header_throttle);
    });
    repeatOldBlock();
}
