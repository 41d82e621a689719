// Runs the calls of RPC methods, whoever asks for them.
#pragma once

#include "rpc/framework/command_table.h"
#include "util/locks.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// A pending call; destroying it cancels the call, or waits for the end of one that has begun.
class RPCTimerBase
{
public:
    virtual ~RPCTimerBase() = default;
};

// Makes timers on the event loop of whoever serves RPC.
class RPCTimerInterface
{
public:
    virtual ~RPCTimerInterface() = default;
    virtual const char* Name() = 0;
    virtual std::unique_ptr<RPCTimerBase> NewTimer(std::function<void()> function, int64_t milliseconds) = 0;
};

// A call that runs at the moment.
struct ActiveRPCCommand {
    std::string method;
    std::chrono::steady_clock::time_point start;
};

// The methods of one node, whether they may run yet or no more, and what they have put off until later.
class RPCServer
{
public:
    RPCServer() = default;
    RPCServer(const RPCServer&) = delete;
    RPCServer& operator=(const RPCServer&) = delete;

    // Throws when the server runs: the table has no lock.
    RPCCommandTable& EditCommands();
    const RPCCommandTable& Commands() const { return m_commands; }

    // After an interrupt the server does not start again.
    void Start();
    void Interrupt();
    // After the interrupt. Cancels what was to run later and deletes the authentication cookie.
    void Stop();
    bool IsRunning() const { return m_is_running; }
    // Lets calls that take long give up: throws an error object once the server is interrupted.
    void ThrowIfInterrupted() const;

    // While the node starts every call is refused with the status.
    void SetWarmupStatus(const std::string& status);
    // Once.
    void FinishWarmup();
    bool IsWarmingUp(std::string* status = nullptr) const;

    // Throws an error object when the call fails.
    UniValue Execute(const JSONRPCRequest& request);
    // Runs a request and gives the reply. With `catch_errors` failures are part of it; else they are thrown.
    UniValue Answer(const JSONRPCRequest& request, bool catch_errors);
    // Oldest first.
    std::vector<ActiveRPCCommand> ActiveCommands() const;

    // The interface stays the caller's, who clears it before destroying it.
    void SetTimerInterface(RPCTimerInterface* timers);
    void SetTimerInterfaceIfUnset(RPCTimerInterface* timers);
    // Does nothing when another one is set.
    void ClearTimerInterface(RPCTimerInterface* timers);
    // Runs the function once, in place of one that waits under the same name. Hold no lock that a waiting
    // function takes: its cancellation waits for it. Throws an error object when there are no timers.
    void RunLater(const std::string& name, std::function<void()> function, int64_t seconds);

private:
    class ActiveCall;
    using Timers = std::map<std::string, std::unique_ptr<RPCTimerBase>>;

    RPCCommandTable m_commands;

    // Guards the step from one state to the next.
    Mutex m_state_mutex;
    std::atomic<bool> m_is_running{false};
    std::atomic<bool> m_is_interrupted{false};

    mutable Mutex m_warmup_mutex;
    bool m_is_warming_up GUARDED_BY(m_warmup_mutex){true};
    std::string m_warmup_status GUARDED_BY(m_warmup_mutex){"RPC server started"};

    mutable Mutex m_active_commands_mutex;
    std::list<ActiveRPCCommand> m_active_commands GUARDED_BY(m_active_commands_mutex);

    Mutex m_timers_mutex;
    RPCTimerInterface* m_timer_interface GUARDED_BY(m_timers_mutex){nullptr};
    Timers m_timers GUARDED_BY(m_timers_mutex);
};

// How often loops over the positions of a descriptor look whether the server is interrupted.
inline constexpr int POSITIONS_BETWEEN_SHUTDOWN_CHECKS = 1'000;

// Whether the operator asked with -deprecatedrpc for what is about to go.
bool DeprecatedRPCAllowed(std::string_view method);
