#include "rpc/framework/rpc_server.h"

#include "test/unit/rpc/framework/thrown_error.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace {

class RpcServer : public testing::Test
{
protected:
    RPCServer m_server;
};

} // namespace

TEST_F(RpcServer, CallsWaitForTheEndOfTheWarmUpAndAreListedWhileTheyRun)
{
    std::string active;
    // Runs inside Execute, so the command finds itself in the list; once the call has returned the
    // list is empty again.
    const auto list_active = [&](const JSONRPCRequest&, UniValue&, bool) {
        for (const ActiveRPCCommand& command : m_server.ActiveCommands()) active += command.method + " ";
        return true;
    };
    const CRPCCommand command{"x", "list", list_active, {}, 1};
    m_server.EditCommands().appendCommand(command.name, &command);
    m_server.SetWarmupStatus("Loading");
    EXPECT_EQ(ErrorOf([&] { m_server.Execute({.method = "list"}); }), "-28 Loading");
    m_server.FinishWarmup();
    m_server.Execute({.method = "list"});
    EXPECT_EQ(active, "list ");
    EXPECT_TRUE(m_server.ActiveCommands().empty());
}

TEST_F(RpcServer, TimersAreReplacedByNameAndEndWithTheServer)
{
    struct Timer : RPCTimerBase {
        // The count goes up and down with the objects, so it shows how many timers the server
        // still owns.
        explicit Timer(int& count) : alive{count} { ++alive; }
        ~Timer() override { --alive; }
        int& alive;
    };
    struct Timers : RPCTimerInterface {
        const char* Name() override { return "test"; }
        std::unique_ptr<RPCTimerBase> NewTimer(std::function<void()>, int64_t milliseconds) override
        {
            last_delay = milliseconds;
            return std::make_unique<Timer>(alive);
        }
        int alive{0};
        int64_t last_delay{0};
    } timers, other;

    const auto run_later = [this](const char* name, int64_t seconds) {
        m_server.RunLater(
            name, [] {}, seconds);
    };
    EXPECT_EQ(ErrorOf([&] { run_later("a", 1); }), "-32603 No timer handler registered for RPC");
    m_server.SetTimerInterface(&timers);
    // An interface is already set, so the other one is not taken, and clearing the other leaves
    // the first in place.
    m_server.SetTimerInterfaceIfUnset(&other);
    m_server.ClearTimerInterface(&other);
    run_later("a", 1);
    run_later("a", 2);
    run_later("b", 3);
    // Three timers were made, but the second a replaced the first. Seconds are passed on as
    // milliseconds, so 3 becomes 3000.
    EXPECT_EQ(timers.alive, 2);
    EXPECT_EQ(timers.last_delay, 3000);

    // Shutdown may have been asked for before the server started.
    m_server.Interrupt();
    m_server.Stop();
    EXPECT_EQ(timers.alive, 0);
    // Starting does not undo an earlier interrupt, so the server stays stopped.
    m_server.Start();
    EXPECT_FALSE(m_server.IsRunning());
    EXPECT_EQ(ErrorOf([&] { m_server.ThrowIfInterrupted(); }), "-9 Shutting down");
    // Interrupting and stopping again must do no harm.
    m_server.Interrupt();
    m_server.Stop();
    // The server belongs to the fixture and outlives this local interface, so its pointer is taken
    // back first.
    m_server.ClearTimerInterface(&timers);
}
