#include "rpc/framework/server_state.h"

#include "common/args.h"
#include "logging/logger.h"
#include "rpc/protocol/auth_cookie.h"
#include "rpc/protocol/request.h"
#include "util/checks.h"
#include "util/locks.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <utility>

namespace {

std::atomic<bool> g_rpc_running{false};
// Guards the step from one state to the next.
Mutex g_rpc_state_mutex;
std::atomic<bool> g_rpc_interrupted{false};

Mutex g_warmup_mutex;
bool g_rpc_in_warmup{true};
std::string g_rpc_warmup_status{"RPC server started"};

using DeadlineTimers = std::map<std::string, std::unique_ptr<RPCTimerBase>>;

Mutex g_timers_mutex;
RPCTimerInterface* g_rpc_timer_interface{nullptr};
DeadlineTimers g_deadline_timers;

} // namespace

void StartRPC()
{
    LOG_DEBUG(LogCategory::RPC, "Starting RPC\n");
    const UniqueLock lock{g_rpc_state_mutex};
    g_rpc_running = !g_rpc_interrupted;
}

void InterruptRPCServer()
{
    const UniqueLock lock{g_rpc_state_mutex};
    if (!g_rpc_interrupted.exchange(true)) LOG_DEBUG(LogCategory::RPC, "Interrupting RPC\n");
    g_rpc_running = false;
}

void StopRPC()
{
    FATAL_CHECK(!g_rpc_running);
    LOG_DEBUG(LogCategory::RPC, "Stopping RPC\n");
    DeadlineTimers cancelled;
    {
        const UniqueLock lock{g_timers_mutex};
        cancelled.swap(g_deadline_timers);
    }
    // Without the lock: this may wait for a function that schedules another one.
    cancelled.clear();
    DeleteAuthCookie();
    LOG_DEBUG(LogCategory::RPC, "RPC stopped.\n");
}

bool IsRPCRunning() { return g_rpc_running; }

void ThrowIfRPCShuttingDown()
{
    if (g_rpc_interrupted) throw JSONRPCErrorObject(RPC_CLIENT_NOT_CONNECTED, "Shutting down");
}

void UpdateRPCWarmupStatus(const std::string& status)
{
    const UniqueLock lock{g_warmup_mutex};
    g_rpc_warmup_status = status;
}

void FinishRPCWarmup()
{
    const UniqueLock lock{g_warmup_mutex};
    FATAL_CHECK(g_rpc_in_warmup);
    g_rpc_in_warmup = false;
}

bool RPCInWarmup(std::string* status)
{
    const UniqueLock lock{g_warmup_mutex};
    if (status) *status = g_rpc_warmup_status;
    return g_rpc_in_warmup;
}

void SetRPCTimerInterface(RPCTimerInterface* timers)
{
    const UniqueLock lock{g_timers_mutex};
    g_rpc_timer_interface = timers;
}

void SetRPCTimerInterfaceIfUnset(RPCTimerInterface* timers)
{
    const UniqueLock lock{g_timers_mutex};
    if (!g_rpc_timer_interface) g_rpc_timer_interface = timers;
}

void ClearRPCTimerInterface(RPCTimerInterface* timers)
{
    const UniqueLock lock{g_timers_mutex};
    if (g_rpc_timer_interface == timers) g_rpc_timer_interface = nullptr;
}

void RPCRunLater(const std::string& name, std::function<void()> function, int64_t seconds)
{
    std::unique_ptr<RPCTimerBase> replaced;
    const UniqueLock lock{g_timers_mutex};
    if (!g_rpc_timer_interface) {
        throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "No timer handler registered for RPC");
    }
    LOG_DEBUG(LogCategory::RPC, "queue run of timer %s in %i seconds (using %s)\n", name, seconds,
              g_rpc_timer_interface->Name());
    std::unique_ptr<RPCTimerBase>& timer = g_deadline_timers[name];
    // Destroyed after the lock is released: this may wait for its function, which may come here too.
    replaced = std::exchange(timer, g_rpc_timer_interface->NewTimer(std::move(function), seconds * 1000));
}

bool DeprecatedRPCAllowed(std::string_view method)
{
    const std::vector<std::string> allowed = g_process_args.OptionStrings("-deprecatedrpc");
    return std::find(allowed.begin(), allowed.end(), method) != allowed.end();
}
