/*
 * Checks three steps of node start-up: the ports in host options, the PID file and the lock on the
 * data directory. Each test feeds options to the shared argument managers of the fixture, calls
 * one set-up function, and compares its result with the text gathered in messages, so options must
 * be set before the call they influence.
 */
#include "init/process_setup.h"

#include "kernel/chain_selection.h"
#include "kernel/context.h"
#include "keys/private_key.h"
#include "test/unit/init/node_options_fixture.h"
#include "util/paths.h"

#include <unistd.h>

TEST_F(NodeOptionsTest, EveryOptionWithAPortNeedsAGoodOne)
{
    // An empty message marks a line that passes. 65535 is the last good port, so 0 and 65536 both
    // fail. An address without a port passes too, even the bare ::1 with its many colons.
    const struct {
        const char* line;
        const char* message;
    } cases[]{
        {"-port=0", "Invalid port specified in -port: '0'"},
        {"-port=65536", "Invalid port specified in -port: '65536'"},
        {"-port=65535", ""},
        {"-rpcport=abc", "Invalid port specified in -rpcport: 'abc'"},
        {"-rpcbind=127.0.0.1:0", "Invalid port specified in -rpcbind: '127.0.0.1:0'"},
        {"-proxy=127.0.0.1:abc", "Invalid port specified in -proxy: '127.0.0.1:abc'"},
        {"-rpcbind=::1 -rpcbind=[::1]:7778 -onion=127.0.0.1", ""},
    };
    for (const auto& [line, message] : cases) {
        // Each case starts with no settings and no messages, so its result depends on its own line
        // alone.
        args.WithSettings([](common::SettingsLayers& layers) { layers = {}; });
        messages.clear();
        ASSERT_EQ(Parse(line), "");
        EXPECT_EQ(CheckHostPortOptions(args), *message == '\0') << line;
        EXPECT_EQ(messages, message);
    }
}

TEST_F(NodeOptionsTest, ThePidFileHoldsTheProcessId)
{
    SelectChainParams(ChainType::MAIN);
    ASSERT_EQ(Parse("-nopid"), "");
    EXPECT_TRUE(CreatePidFile(args));
    EXPECT_FALSE(g_pid_file_created);

    // The directory "missing" does not exist, so opening the file fails with error 2 and the flag
    // must stay false.
    ASSERT_EQ(Parse("-pid=missing/node.pid"), "");
    EXPECT_FALSE(CreatePidFile(args));
    EXPECT_EQ(messages, "Unable to create the PID file '" + GetPidFile(args).string() +
                            "': No such file or directory (2)");
    EXPECT_FALSE(g_pid_file_created);

    ASSERT_EQ(Parse("-pid=node.pid"), "");
    EXPECT_TRUE(CreatePidFile(args));
    EXPECT_TRUE(g_pid_file_created);
    EXPECT_EQ(ReadFile("node.pid"), std::to_string(getpid()) + "\n");
}

TEST_F(NodeOptionsTest, TwoProcessesCannotShareADataDirectory)
{
    SelectChainParams(ChainType::MAIN);
    g_process_args.ForceOption("-datadir", directory.Path().string());
    // The data directory path is cached, so a forced -datadir counts only after this reset.
    g_process_args.ResetCachedPaths();
    const KernelContext kernel;
    const SigningContext signing;
    EXPECT_TRUE(AppInitSanityChecks(kernel));

    ExclusiveFileLock other_process{directory.Path() / ".lock"};
    // This succeeds only because the passing check above did not keep its lock.
    ASSERT_TRUE(other_process.TryLock());
    EXPECT_FALSE(AppInitSanityChecks(kernel));
    EXPECT_EQ(messages, "Cannot obtain a lock on directory " + directory.Path().string() +
                            ". Quorvane Core is probably already running.");
}
