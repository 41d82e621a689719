// Whether the RPC server runs or warms up, and what RPC methods have put off until later.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

// After an interrupt the server does not start again.
void StartRPC();
void InterruptRPCServer();
// After the interrupt. Cancels what was to run later and deletes the authentication cookie.
void StopRPC();
bool IsRPCRunning();
// Lets calls that take long give up: throws an error object once the server is interrupted.
void ThrowIfRPCShuttingDown();
// How often loops over the positions of a descriptor do so.
inline constexpr int POSITIONS_BETWEEN_SHUTDOWN_CHECKS = 1'000;

// While the node starts every call is refused with the status.
void UpdateRPCWarmupStatus(const std::string& status);
// Once.
void FinishRPCWarmup();
bool RPCInWarmup(std::string* status = nullptr);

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

// The interface stays the caller's, who clears it before destroying it.
void SetRPCTimerInterface(RPCTimerInterface* timers);
void SetRPCTimerInterfaceIfUnset(RPCTimerInterface* timers);
// Does nothing when another one is set.
void ClearRPCTimerInterface(RPCTimerInterface* timers);

// Runs the function once, in place of one that waits under the same name. Hold no lock that a waiting
// function takes: its cancellation waits for it. Throws an error object when there are no timers.
void RPCRunLater(const std::string& name, std::function<void()> function, int64_t seconds);

// Whether the operator asked with -deprecatedrpc for what is about to go.
bool DeprecatedRPCAllowed(std::string_view method);
