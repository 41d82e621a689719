/*
 * Gives a node shell commands for its start, its blocks, its wallet's payments and its stop,
 * brings each event about, and waits for the text that the filled-in command prints.
 */
#include "test/functional/node_process.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

// The commands write to the output of the node.
TEST(NotifyCommands, RunAtStartForEachTipAndAtTheEnd)
{
    NodeProcess node{{"-startupnotify=echo started", "-blocknotify=echo tip %s and %s",
                      "-shutdownnotify=echo first end", "-shutdownnotify=echo second end"}};
    EXPECT_TRUE(node.Process().WaitForOutput("\nstarted\n"));
    const std::string hash = node.Mine(1);
    EXPECT_TRUE(node.Process().WaitForOutput("tip " + hash + " and " + hash + "\n"));
    EXPECT_EQ(node.Stop().status, 0);
    EXPECT_TRUE(node.Process().WaitForOutput("\nfirst end\n"));
    EXPECT_TRUE(node.Process().WaitForOutput("\nsecond end\n"));
}

TEST(NotifyCommands, TheWalletsNameIsOneWord)
{
    // Pasted in without quoting, this name would fall apart in the shell: it holds a quote,
    // spaces, a placeholder, a $1 and a semicolon.
    const std::string name = "it's %s $1; echo";
    NodeProcess node{{"-walletnotify=echo wallet: %w."}};
    node.Call("createwallet", name);
    node.Mine(1, node.CallWallet(name, "getnewaddress").get_str().c_str());
    EXPECT_TRUE(node.Process().WaitForOutput("wallet: " + name + ".\n"));
}

TEST(NotifyCommands, SlowOnesAreNotLostWhenTheNodeStops)
{
    // The pause makes it likely that commands still run or wait when Stop is called.
    NodeProcess node{{"-blocknotify=sleep 0.2; echo tip %s"}};
    std::vector<std::string> tips;
    for (int i = 0; i < 4; ++i) tips.push_back(node.Mine(1));
    EXPECT_EQ(node.Stop().status, 0);
    for (const std::string& tip : tips) EXPECT_TRUE(node.Process().WaitForOutput("tip " + tip));
}

} // namespace
