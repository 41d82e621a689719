/*
 * Runs the README's first walk in a real shell and checks what it prints. The commands are cut out
 * of the README, given the test's own program folder and ports, and framed by lines that start a
 * regtest node and stop it again. The replacements rely on the README's exact wording, so a change
 * there can fail the test.
 */
#include "system/files.h"
#include "test/functional/node_process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>
#include <string>

namespace {

// The commands that the README's first walk shows.
std::string CommandsOfTheWalk()
{
    std::istringstream readme{ReadWholeFile(SOURCE_FOLDER "/README.md").second};
    std::string commands;
    bool inside = false;
    for (std::string line; std::getline(readme, line);) {
        // A "### " heading does not match, so subsections of the walk still count as inside.
        if (line.starts_with("## ")) inside = line == "## A first walk";
        if (inside && line.starts_with("    ")) commands += line + "\n";
    }
    return commands;
}

// The search begins at the front again after each replacement, so the new text must not contain
// the old one, or the loop would not end.
void Replace(std::string& text, const std::string& part, const std::string& by)
{
    const size_t at = text.find(part);
    ASSERT_NE(at, text.npos) << part;
    while (text.find(part) != text.npos) text.replace(text.find(part), part.size(), by);
}

// With other ports, so that a node of the developer's may run beside it.
TEST(Readme, FirstWalkWorksAsShown)
{
    const TemporaryDirectory home;
    const ClaimedPort ports[4];
    std::filesystem::create_directory(home.Path() / ".quorvane");
    std::ofstream{home.Path() / ".quorvane" / "quorvane.conf"} << "[regtest]\nport=" << ports[0].Number()
                                                               << "\nrpcport=" << ports[1].Number() << "\n";

    std::string commands = CommandsOfTheWalk();
    Replace(commands, "PATH=$PWD/build/run/bin:", "PATH=" PROGRAM_FOLDER ":");
    Replace(commands, "-connect=127.0.0.1", "-connect=localhost:" + std::to_string(ports[0].Number()));
    Replace(commands, "18600", std::to_string(ports[2].Number()));
    Replace(commands, "18601", std::to_string(ports[3].Number()));
    const std::string folder = home.Path();
    // With -e a failing command ends the script and shows in its status. The call with -rpcwait
    // holds the walk back until the node answers, and the final wait lets the node finish before
    // the shell does.
    const std::string script = "set -eu\nexport HOME=" + folder + " TMPDIR=" + folder + "\n" +
                               PROGRAM_FOLDER "/quorvaned -regtest -printtoconsole=0 &\n" +
                               PROGRAM_FOLDER "/quorvane-cli -regtest -rpcwait getblockcount\n" + commands +
                               "quorvane-cli -regtest stop\nwait\n";

    ChildProcess shell{"/bin/bash", {"-c", script}};
    const ProcessEnd end = shell.Wait();
    EXPECT_EQ(end.status, 0);
    EXPECT_EQ(end.errors, "");
    EXPECT_THAT(shell.Output(), testing::HasSubstr("\n50.00000000\n"));
    // In the first node, and restored in the second.
    EXPECT_THAT(shell.Output(), testing::ContainsRegex("\n12.50000000\n(.*\n)+12.50000000\n"));
    EXPECT_THAT(shell.Output(), testing::HasSubstr("\nout manual "));
}

} // namespace
