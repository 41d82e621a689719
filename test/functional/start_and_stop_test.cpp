/*
 * Starts and ends real daemons and checks what each leaves behind: exit status, error output, log
 * and the files in the data directory. Tests of a running node use NodeProcess, whose Stop, Kill
 * and Start work on the same directory. Tests of a start that is refused or merely prints
 * something run the daemon directly, mostly with a fresh temporary directory. Error texts are
 * often compared whole, so an additional line of output fails the test.
 */
#include "system/files.h"
#include "test/functional/node_process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <string>
#include <vector>

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {

TEST(StartAndStop, StopRequestAndSignalEndTheNodeAlike)
{
    NodeProcess node;
    const std::string tip = node.Mine(3);
    const auto cookie = node.NetworkDirectory() / ".cookie";
    const auto pid_file = node.NetworkDirectory() / "quorvaned.pid";
    EXPECT_TRUE(std::filesystem::exists(pid_file));
    // The cookie is a password for the RPC port, so nobody but its owner may read it.
    EXPECT_EQ(PermissionsToText(std::filesystem::status(cookie).permissions()), "rw-------");

    for (const bool by_signal : {false, true}) {
        if (!by_signal) {
            EXPECT_EQ(node.Call("stop").get_str(), "Quorvane Core stopping");
        }
        // In the first round the RPC call has already asked the node to end and only its exit is
        // awaited; in the second, Stop does both.
        const ProcessEnd end = by_signal ? node.Stop() : node.Process().Wait();
        EXPECT_EQ(end.status, 0);
        EXPECT_EQ(end.errors, "");
        EXPECT_FALSE(std::filesystem::exists(cookie));
        EXPECT_FALSE(std::filesystem::exists(pid_file));
        EXPECT_THAT(node.Log(), EndsWith("Shutdown: done\n"));
        // Gives the second round a running node, and shows after both that the chain was kept.
        node.Start();
        EXPECT_EQ(node.BestBlock(), tip);
    }
}

TEST(StartAndStop, RestartKeepsChainAndMempool)
{
    NodeProcess node;
    const std::string funding = node.Mine(1);
    // A coinbase can be spent after 100 further blocks, so the one at height 1 is ready with the
    // tip at 101.
    const std::string tip = node.Mine(100);
    const std::string txid = node.SpendCoinbase(funding);
    node.Stop();

    node.Start();
    EXPECT_EQ(node.BestBlock(), tip);
    // The mempool is loaded in the background after the start; without this wait it might still be
    // empty below.
    ASSERT_TRUE(node.Process().WaitForOutput("Imported mempool transactions from file: 1 succeeded"));
    EXPECT_EQ(node.Call("getrawmempool")[0].get_str(), txid);

    // What was not written yet is lost with a sudden end, and no more.
    node.Mine(3);
    node.Kill();
    node.Start();
    // The orderly stop stored height 101. Of the three blocks since then any number may survive,
    // so 101 to 104 are all right.
    EXPECT_GE(node.Height(), 101);
    // A new block and a full check show that the chain is sound and can be built on.
    node.Mine(1);
    EXPECT_TRUE(node.Call("verifychain", 4, 0).get_bool());
}

TEST(StartAndStop, PendingWaitIsAnsweredWhenTheNodeStops)
{
    NodeProcess node;
    const std::string tip = node.BestBlock();
    auto waiting = std::async(std::launch::async, [&] { return node.Call("waitfornewblock"); });
    // getrpcinfo counts itself, so two commands mean that the waiting call has reached the node.
    // Stopping earlier could refuse it instead of answering it.
    while (node.Call("getrpcinfo")["active_commands"].size() < 2) {
    }
    EXPECT_EQ(node.Stop().status, 0);
    const UniValue answer = waiting.get();
    // No block came, so the answer names the unchanged tip, here genesis at height 0.
    EXPECT_EQ(answer["hash"].get_str(), tip);
    EXPECT_EQ(answer["height"].get_int<int>(), 0);
}

// Else whoever still has the cookie of a killed node would be told that his password is wrong.
TEST(StartAndStop, TheNewCookieIsThereBeforeThePortIsOpen)
{
    // The temporary node lives until the end of this statement, long enough for its log to be
    // copied. A missing cookie line would give npos, the largest value, and fail the comparison.
    const std::string log = NodeProcess{}.Log();
    EXPECT_LT(log.find("Generated RPC authentication cookie"), log.find("Binding RPC on address"));
}

TEST(StartAndStop, SecondInstanceLeavesTheFirstAlone)
{
    const NodeProcess node;
    std::vector<std::string> arguments = node.BaseArguments();
    // Would add a line to the error output if the second instance went through a regular shutdown;
    // the exact comparison below rules that out.
    arguments.push_back("-shutdownnotify=echo the node ends >&2");
    const ProcessEnd second = RunDaemon(arguments);
    EXPECT_EQ(second.status, 1);
    EXPECT_EQ(second.errors, "Error: Cannot obtain a lock on directory " + node.NetworkDirectory().string() +
                                 ". Quorvane Core is probably already running.\n");
    EXPECT_EQ(node.Height(), 0);
    // On its way out the second instance must not delete the files of the first.
    EXPECT_TRUE(std::filesystem::exists(node.NetworkDirectory() / "quorvaned.pid"));
}

TEST(StartAndStop, AQuestionForTheVersionWritesNothing)
{
    const TemporaryDirectory directory;
    EXPECT_EQ(RunDaemon({"-regtest", "-datadir=" + directory.Path().string(), "-version"}).status, 0);
    EXPECT_TRUE(std::filesystem::is_empty(directory.Path()));
}

TEST(StartAndStop, BadOptionsEndTheStart)
{
    // File names are limited to 255 bytes on common Linux file systems, so looking up this path
    // fails with an error other than "not found".
    const std::string too_long = "/" + std::string(300, 'a');
    const struct {
        std::vector<std::string> options;
        std::string error;
    } cases[] = {
        {{"foo"},
         "Error: Command line contains unexpected token 'foo', see quorvaned -h for a list of options.\n"},
        {{"-daemon"}, "Error: -daemon is not supported on this operating system\n"},
        {{"-prune=550", "-txindex=1"}, "Error: Prune mode is incompatible with -txindex.\n"},
        {{"-port=65536"}, "Error: Invalid port specified in -port: '65536'\n"},
        {{"-maxuploadtarget=abc"}, "Error: Unable to parse -maxuploadtarget: 'abc'\n"},
        {{"-server=0", "-asmap=" + too_long},
         "Error: filesystem error: status: File name too long [" + too_long + "]\n"},
        // These are found once the chain is loaded.
        {{"-server=0", "-bind=127.0.0.1=i2p"}, "Error: Cannot resolve -bind address: '127.0.0.1=i2p'\n"},
        {{"-server=0", "-whitelist=nobody"}, "Error: Invalid netmask specified in -whitelist: 'nobody'\n"},
        {{"-server=0", "-dns=0", "-i2psam=a.name"}, "Error: Invalid -i2psam address or hostname: 'a.name'\n"},
        {{"-server=0", "-onlynet=i2p"},
         "Error: Outbound connections restricted to i2p (-onlynet=i2p) but -i2psam is not provided\n"},
        // The import that has begun by then would never end.
        {{"-server=0", "-bind=192.0.2.1:18448", "-loadblock=/dev/urandom"},
         "Error: Unable to bind to 192.0.2.1:18448 on this computer (bind returned error Cannot assign "
         "requested address (99))\nError: Failed to listen on any port. Use -listen=0 if you want this.\n"},
    };
    for (const auto& [options, error] : cases) {
        // Fresh for each case, so no lock, settings or chain data carry over from the one before.
        const TemporaryDirectory directory;
        std::vector<std::string> arguments{"-regtest", "-datadir=" + directory.Path().string()};
        arguments.insert(arguments.end(), options.begin(), options.end());
        const ProcessEnd end = RunDaemon(arguments);
        EXPECT_EQ(end.status, 1) << error;
        // Compared whole: a failed start reports its reason and nothing else.
        EXPECT_EQ(end.errors, error);
    }
}

TEST(StartAndStop, VersionAndHelpStartNothing)
{
    const TemporaryDirectory directory;
    const std::string data_directory = "-datadir=" + directory.Path().string();
    // With both options given the version wins, as the missing list of options shows.
    ChildProcess version{"quorvaned", {"-regtest", data_directory, "-version", "-help"}};
    EXPECT_TRUE(version.WaitForOutput("Quorvane Core daemon version v2.1.0\nCopyright"));
    EXPECT_EQ(version.Wait().status, 0);
    EXPECT_THAT(version.Output(), Not(HasSubstr("Options:")));

    ChildProcess help{"quorvaned", {"-regtest", data_directory, "-h"}};
    EXPECT_TRUE(help.WaitForOutput("\nUsage: quorvaned [options]\n\nOptions:"));
    EXPECT_EQ(help.Wait().status, 0);
    // Neither a lock nor a log may appear, since both belong to a node that really starts.
    EXPECT_FALSE(std::filesystem::exists(directory.Path() / "regtest" / ".lock"));
    EXPECT_FALSE(std::filesystem::exists(directory.Path() / "regtest" / "debug.log"));
}

TEST(StartAndStop, FullDiskKeepsTheOldCookie)
{
    NodeProcess node;
    // An orderly stop frees the directory's lock and deletes the cookie, which makes room for the
    // prepared one.
    node.Stop();
    const auto cookie = node.NetworkDirectory() / ".cookie";
    ASSERT_TRUE(WriteWholeFile(cookie, "old"));
    // The node writes a new cookie under this temporary name first. The link makes that write
    // fail, so the step that would replace the old cookie must not follow.
    std::filesystem::create_symlink("/dev/full", cookie.string() + ".tmp");
    const ProcessEnd end = RunDaemon(node.BaseArguments());
    EXPECT_EQ(end.status, 1);
    EXPECT_THAT(end.errors, HasSubstr("Error: Unable to start HTTP server. See debug log for details.\n"));
    EXPECT_EQ(ReadWholeFile(cookie).second, "old");
}

TEST(StartAndStop, BlocksOnlyNodeStartsWithTheSmallestMempool)
{
    const NodeProcess node{{"-blocksonly"}};
    // No -maxmempool is given: the limit of 40'000'000 bytes follows from -blocksonly, and the
    // node has to accept it at its start.
    EXPECT_EQ(node.Call("getmempoolinfo")["maxmempool"].get_int<int64_t>(), 40'000'000);
}

} // namespace
