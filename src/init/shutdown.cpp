#include "init/shutdown.h"

#include "common/args.h"
#include "http/http_server.h"
#include "http/rpc_endpoint.h"
#include "index/block_filter_registry.h"
#include "index/coin_statistics_index.h"
#include "index/transaction_index.h"
#include "init/process_setup.h"
#include "interfaces/chain_interface.h"
#include "interfaces/node_warnings.h"
#include "kernel/context.h"
#include "kernel/cs_main.h"
#include "keys/private_key.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "net/peers/peer_manager.h"
#include "net/port_mapping.h"
#include "net/tor_controller.h"
#include "node/kernel_notifications.h"
#include "node/mempool_file.h"
#include "node/node_context.h"
#include "policy/fee_estimator.h"
#include "rest/rest_server.h"
#include "rpc/framework/rpc_server.h"
#include "system/process.h"
#include "system/scheduler.h"
#include "util/checks.h"
#include "util/interrupts.h"
#include "util/locks.h"
#include "util/paths.h"
#include "util/thread_names.h"
#include "validation/chainstate_manager.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <exception>
#include <filesystem>
#include <functional>
#include <memory>
#include <new>
#include <optional>
#include <string>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include <sys/eventfd.h>
#include <unistd.h>

namespace {

std::optional<ShutdownSignal> g_shutdown;

bool RequestShutdown(node::NodeContext& node)
{
    FATAL_CHECK(node.shutdown_signal);
    if (!node.shutdown_signal->Trigger()) return false;
    const UniqueLock lock{node.notifications->m_tip_block_mutex};
    node.notifications->m_tip_block_cv.notify_all();
    return true;
}

// An eventfd, never closed: signals may arrive until the very end of the process.
int g_stop_descriptor{-1};

void WakeStopSignalThread(int /*signal*/)
{
    const int saved_errno = errno;
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(g_stop_descriptor, &one, sizeof(one));
    errno = saved_errno;
}

// Does for the signal handler what a handler must not do.
class StopSignalThread
{
public:
    explicit StopSignalThread(std::function<bool()> request)
        : m_request{std::move(request)}, m_thread{[this] { Run(); }}
    {
    }
    ~StopSignalThread()
    {
        m_ending = true;
        WakeStopSignalThread(0);
        m_thread.join();
    }

private:
    void Run()
    {
        SetThreadLogName("signals");
        while (true) {
            uint64_t count;
            if (read(g_stop_descriptor, &count, sizeof(count)) != sizeof(count)) continue;
            if (m_ending) return;
            if (!m_request()) LOG_ERROR("Failed to send shutdown signal on Ctrl-C\n");
        }
    }

    const std::function<bool()> m_request;
    std::atomic<bool> m_ending{false};
    std::thread m_thread;
};

std::function<bool()> g_request_shutdown;
std::unique_ptr<StopSignalThread> g_stop_signal_thread;

// Ends everything that brings new work.
void StopServers(node::NodeContext& node)
{
    // Calls that wait for a new block template look at the counter.
    if (node.mempool) node.mempool->BumpUpdateCounter(1);
    node.http_rpc.reset();
    if (node.http_server) StopREST(*node.http_server);
    node.rpc_server->Stop();
    node.http_server.reset();
    for (const auto& client : node.chain_clients) client->flush();
    node.port_mapper->Stop();
    if (node.peerman && node.validation_signals) {
        node.validation_signals->UnregisterValidationInterface(node.peerman.get());
    }
    if (node.connection_manager) node.connection_manager->Stop();
    node.tor_control.reset();
    if (node.background_init_thread.joinable()) node.background_init_thread.join();
    if (node.scheduler) node.scheduler->halt();
}

void DestroyNetwork(node::NodeContext& node)
{
    node.peerman.reset();
    node.connection_manager.reset();
    node.ban_manager.reset();
    node.address_manager.reset();
    node.netgroup_manager.reset();
}

void WriteMempoolAndFees(node::NodeContext& node)
{
    // What was never loaded must not replace what the last run left.
    if (node.mempool && node.mempool->WasLoadAttempted() && node::MempoolPersistEnabled(*node.args)) {
        DumpMempool(*node.mempool, node::MempoolDatPath(*node.args), OpenFileAtPath, /*skip_commit=*/false);
    }
    if (!node.fee_estimator) return;
    node.fee_estimator->FlushOnShutdown();
    if (node.validation_signals) {
        node.validation_signals->UnregisterValidationInterface(node.fee_estimator.get());
    }
}

void FlushChainstates(node::NodeContext& node, bool close)
{
    if (!node.chainman) return;
    const UniqueLock lock{cs_main};
    for (Chainstate* chainstate : node.chainman->GetAll()) {
        if (!chainstate->CanFlushToDisk()) continue;
        chainstate->ForceFlushStateToDisk();
        if (close) chainstate->DestroyCoinsViews();
    }
}

void DestroyIndexes(node::NodeContext& node)
{
    for (BaseIndex* index : node.indexes) {
        // A snapshot that was completed meanwhile has started it again.
        index->Interrupt();
        index->StopSync();
    }
    g_transaction_index.reset();
    g_coin_statistics_index.reset();
    DestroyAllBlockFilterIndexes();
    node.indexes.clear();
}

void DestroyChain(node::NodeContext& node)
{
    for (const auto& client : node.chain_clients) client->stop();
    node.chain_clients.clear();
    node.wallet_loader = nullptr;
    if (node.validation_signals) node.validation_signals->UnregisterAllValidationInterfaces();
    node.mempool.reset();
    node.fee_estimator.reset();
    node.chainman.reset();
    node.validation_signals.reset();
    node.scheduler.reset();
    node.signing_context.reset();
    node.kernel_context.reset();
}

void RunShutdownCommands(const ArgsManager& args)
{
    std::vector<std::thread> commands;
    for (const std::string& command : args.OptionStrings("-shutdownnotify")) {
        commands.push_back(StartCommand(command));
    }
    for (std::thread& command : commands) {
        if (command.joinable()) command.join();
    }
}

void RemovePidFile(const ArgsManager& args)
{
    if (!g_pid_file_created) return;
    const std::filesystem::path path = GetPidFile(args);
    std::error_code error;
    if (std::filesystem::remove(path, error)) return;
    LOG_INFO("Unable to remove PID file (%s): %s\n", PathToUtf8String(path),
             error ? error.message() : "File does not exist");
}

} // namespace

void InitContext(node::NodeContext& node)
{
    FATAL_CHECK(!g_shutdown);
    g_shutdown.emplace();
    g_request_shutdown = [&node] { return RequestShutdown(node); };
    node.args = &g_process_args;
    node.shutdown_signal = &*g_shutdown;
    node.shutdown_request = g_request_shutdown;
    node.warnings = std::make_unique<NodeWarnings>();
    // A request may come at any moment, and wakes who waits for a tip.
    node.notifications =
        std::make_unique<node::KernelNotifications>(node.shutdown_request, node.exit_status, *node.warnings);
}

bool ShutdownRequested(const node::NodeContext& node)
{
    FATAL_CHECK(node.shutdown_signal);
    return node.shutdown_signal->IsSet();
}

void HandleStopSignals()
{
    FATAL_CHECK(g_request_shutdown);
    g_stop_descriptor = eventfd(0, EFD_CLOEXEC);
    if (g_stop_descriptor == -1) throw std::system_error{errno, std::system_category(), "eventfd"};
    g_stop_signal_thread = std::make_unique<StopSignalThread>(g_request_shutdown);

    struct sigaction wake = {};
    wake.sa_handler = WakeStopSignalThread;
    wake.sa_flags = SA_RESTART;
    sigaction(SIGINT, &wake, nullptr);
    sigaction(SIGTERM, &wake, nullptr);
    struct sigaction hangup = {};
    sigaction(SIGHUP, nullptr, &hangup);
    if (hangup.sa_handler != SIG_IGN) sigaction(SIGHUP, &wake, nullptr);
}

void new_handler_terminate()
{
    // Logging may need memory too.
    std::set_new_handler(std::terminate);
    LOG_ERROR("Out of memory. Terminating.\n");
    std::terminate();
}

void InterruptNode(node::NodeContext& node)
{
    // A start that was refused ends nothing: the node that holds the directories goes on.
    if (g_directories_locked) RunShutdownCommands(*node.args);

    if (node.http_server) node.http_server->Interrupt();
    if (node.http_rpc) node.http_rpc->Interrupt();
    node.rpc_server->Interrupt();
    if (node.tor_control) node.tor_control->Interrupt();
    node.port_mapper->Interrupt();
    if (node.connection_manager) node.connection_manager->Interrupt();
    for (BaseIndex* index : node.indexes) index->Interrupt();
}

void Shutdown(node::NodeContext& node)
{
    static Mutex shutdown_mutex;
    const UniqueLock lock{shutdown_mutex, /*try_only=*/true};
    if (!lock.owns_lock()) return;

    LOG_INFO("%s: In progress...\n", __func__);
    FATAL_CHECK(node.args);
    RenameCurrentThread("shutoff");

    StopServers(node);
    DestroyNetwork(node);
    WriteMempoolAndFees(node);
    FlushChainstates(node, /*close=*/false);
    // The indexes still hear of that flush.
    if (node.validation_signals) node.validation_signals->FlushBackgroundCallbacks();
    DestroyIndexes(node);
    FlushChainstates(node, /*close=*/true);
    DestroyChain(node);
    StartWaitingCommands();
    g_stop_signal_thread.reset();
    RemovePidFile(*node.args);
    LOG_INFO("%s: done\n", __func__);
}
