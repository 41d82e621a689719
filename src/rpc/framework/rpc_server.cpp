/*
 * Checks requests against the warm-up state, runs them through the command table and wraps the
 * outcome as a JSON-RPC reply. Answer calls Execute, which refuses calls during warm-up and lists
 * the others as active while they run. The table can be edited only while the server is not
 * running, and Interrupt has to come before Stop. Warm-up, active calls, timers and state changes
 * have a mutex each, and no method here holds two of these at once.
 */
#include "rpc/framework/rpc_server.h"

#include "common/args.h"
#include "logging/logger.h"
#include "rpc/protocol/auth_cookie.h"
#include "util/checks.h"

#include <algorithm>
#include <utility>

// Lists a call among the active ones for as long as it runs.
class RPCServer::ActiveCall
{
public:
    ActiveCall(RPCServer& server, const std::string& method) : m_server{server}
    {
        const UniqueLock lock{m_server.m_active_commands_mutex};
        m_server.m_active_commands.push_back({method, std::chrono::steady_clock::now()});
        // Still under the lock that covered the push, so the last element is this call's own.
        // Erasing other elements leaves a list iterator valid, so calls may end in any order.
        m_entry = std::prev(m_server.m_active_commands.end());
    }
    ~ActiveCall()
    {
        const UniqueLock lock{m_server.m_active_commands_mutex};
        m_server.m_active_commands.erase(m_entry);
    }
    ActiveCall(const ActiveCall&) = delete;
    ActiveCall& operator=(const ActiveCall&) = delete;

private:
    RPCServer& m_server;
    std::list<ActiveRPCCommand>::iterator m_entry;
};

RPCCommandTable& RPCServer::EditCommands()
{
    // The check runs when the reference is handed out, so do not keep the reference past Start.
    NONFATAL_CHECK(!m_is_running);
    return m_commands;
}

// ---- Start and stop ----

void RPCServer::Start()
{
    LOG_DEBUG(LogCategory::RPC, "Starting RPC\n");
    // Keeps Interrupt out. Otherwise Start could read m_is_interrupted as false, Interrupt could
    // run to its end, and Start would then set m_is_running to true.
    const UniqueLock lock{m_state_mutex};
    m_is_running = !m_is_interrupted;
}

void RPCServer::Interrupt()
{
    const UniqueLock lock{m_state_mutex};
    if (!m_is_interrupted.exchange(true)) LOG_DEBUG(LogCategory::RPC, "Interrupting RPC\n");
    m_is_running = false;
}

void RPCServer::Stop()
{
    FATAL_CHECK(!m_is_running);
    LOG_DEBUG(LogCategory::RPC, "Stopping RPC\n");
    Timers cancelled;
    {
        const UniqueLock lock{m_timers_mutex};
        cancelled.swap(m_timers);
    }
    // Without the lock: this may wait for a function that schedules another one.
    cancelled.clear();
    DeleteAuthCookie();
    LOG_DEBUG(LogCategory::RPC, "RPC stopped.\n");
}

void RPCServer::ThrowIfInterrupted() const
{
    if (m_is_interrupted) throw JSONRPCErrorObject(RPC_CLIENT_NOT_CONNECTED, "Shutting down");
}

void RPCServer::SetWarmupStatus(const std::string& status)
{
    const UniqueLock lock{m_warmup_mutex};
    m_warmup_status = status;
}

void RPCServer::FinishWarmup()
{
    const UniqueLock lock{m_warmup_mutex};
    FATAL_CHECK(m_is_warming_up);
    m_is_warming_up = false;
}

bool RPCServer::IsWarmingUp(std::string* status) const
{
    const UniqueLock lock{m_warmup_mutex};
    if (status) *status = m_warmup_status;
    return m_is_warming_up;
}

// ---- Calls ----

UniValue RPCServer::Execute(const JSONRPCRequest& request)
{
    std::string warmup_status;
    if (IsWarmingUp(&warmup_status)) throw JSONRPCErrorObject(RPC_IN_WARMUP, warmup_status);
    // Made after the warm-up check, so refused calls are not listed. Its destructor removes the
    // entry on return and on a throw alike.
    const ActiveCall call{*this, m_commands.loggableName(request.method)};
    return m_commands.execute(request);
}

UniValue RPCServer::Answer(const JSONRPCRequest& request, bool catch_errors)
{
    const auto reply = [&request](UniValue result, UniValue error) {
        return BuildJSONRPCReply(std::move(result), std::move(error), request.id, request.dialect);
    };
    if (!catch_errors) return reply(Execute(request), {});
    // A thrown error object keeps its own code; a standard exception gets RPC_MISC_ERROR with its
    // text.
    try {
        return reply(Execute(request), {});
    } catch (UniValue& error) {
        return reply({}, std::move(error));
    } catch (const std::exception& error) {
        return reply({}, JSONRPCErrorObject(RPC_MISC_ERROR, error.what()));
    }
}

std::vector<ActiveRPCCommand> RPCServer::ActiveCommands() const
{
    const UniqueLock lock{m_active_commands_mutex};
    return {m_active_commands.begin(), m_active_commands.end()};
}

// ---- Timers ----

void RPCServer::SetTimerInterface(RPCTimerInterface* timers)
{
    const UniqueLock lock{m_timers_mutex};
    m_timer_interface = timers;
}

void RPCServer::SetTimerInterfaceIfUnset(RPCTimerInterface* timers)
{
    const UniqueLock lock{m_timers_mutex};
    if (!m_timer_interface) m_timer_interface = timers;
}

void RPCServer::ClearTimerInterface(RPCTimerInterface* timers)
{
    const UniqueLock lock{m_timers_mutex};
    if (m_timer_interface == timers) m_timer_interface = nullptr;
}

void RPCServer::RunLater(const std::string& name, std::function<void()> function, int64_t seconds)
{
    // Declared before the lock because locals are destroyed in reverse order.
    std::unique_ptr<RPCTimerBase> replaced;
    const UniqueLock lock{m_timers_mutex};
    if (!m_timer_interface) {
        throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "No timer handler registered for RPC");
    }
    LOG_DEBUG(LogCategory::RPC, "queue run of timer %s in %i seconds (using %s)\n", name, seconds,
              m_timer_interface->Name());
    // A new name gets an empty slot, so the exchange yields null and nothing is cancelled. The
    // interface counts in milliseconds: 60 seconds become 60000. A timer whose function has run
    // stays in the map until its name is used again or Stop empties the map.
    std::unique_ptr<RPCTimerBase>& timer = m_timers[name];
    // Destroyed after the lock is released: this may wait for its function, which may come here too.
    replaced = std::exchange(timer, m_timer_interface->NewTimer(std::move(function), seconds * 1000));
}

bool DeprecatedRPCAllowed(std::string_view method)
{
    const std::vector<std::string> allowed = g_process_args.OptionStrings("-deprecatedrpc");
    return std::find(allowed.begin(), allowed.end(), method) != allowed.end();
}
