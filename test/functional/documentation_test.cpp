// The commands that the pages for people show work as they stand.

#include "system/files.h"
#include "test/functional/build_paths.h"
#include "test/functional/node_process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;

// The indented lines of a page, or of one of its chapters. What can't be tried here stands in fences.
std::string CommandsOf(const std::string& page, const std::string& chapter = "")
{
    std::istringstream text{ReadWholeFile(SOURCE_FOLDER + "/" + page).second};
    std::string commands;
    bool inside = chapter.empty();
    for (std::string line; std::getline(text, line);) {
        if (line.starts_with("## ") && !chapter.empty()) inside = line == "## " + chapter;
        if (inside && line.starts_with("    ")) commands += line + "\n";
    }
    return commands;
}

void Replace(std::string& text, const std::string& part, const std::string& by)
{
    for (size_t at = 0; (at = text.find(part, at)) != text.npos; at += by.size()) {
        text.replace(at, part.size(), by);
    }
}

class Documentation : public testing::Test
{
protected:
    Documentation()
    {
        std::filesystem::create_directory(home.Path() / ".quorvane");
        std::ofstream{home.Path() / ".quorvane" / "quorvane.conf"} << "[regtest]\nport=" << ports[0].Number()
                                                                   << "\nrpcport=" << ports[1].Number()
                                                                   << "\ndeprecatedrpc=create_bdb\n";
    }

    // Beside a node that was started as script/run does, but with other ports, so that one of the developer's
    // may run as well.
    std::string OutputOf(std::string commands) const
    {
        EXPECT_NE(commands, "");
        Replace(commands, "PATH=$PWD/build/run/bin:$PATH", "");
        Replace(commands, "-connect=127.0.0.1", "-connect=localhost:" + std::to_string(ports[0].Number()));
        Replace(commands, "18447", std::to_string(ports[1].Number()));
        Replace(commands, "18600", std::to_string(ports[2].Number()));
        Replace(commands, "18601", std::to_string(ports[3].Number()));
        const std::string folder = home.Path();
        // A node that outlives a failed command would keep the test waiting.
        const std::string script =
            "set -eu\ntrap 'kill $(jobs -p) 2>/dev/null || true' EXIT\nexport HOME=" + folder +
            " TMPDIR=" + folder + " PATH=" + PROGRAM_FOLDER +
            ":$PATH\n"
            "quorvaned -regtest -printtoconsole=0 &\n"
            "quorvane-cli -regtest -rpcwait getblockcount\n"
            "exec <<< 'what a user types'\n" +
            commands + "quorvane-cli -regtest stop\nwait\n";
        const ProgramRun run = RunProgram("/bin/bash", {"-c", script});
        EXPECT_EQ(run.status, 0);
        EXPECT_EQ(run.errors, "");
        return run.output;
    }

    const TemporaryDirectory home;
    const ClaimedPort ports[4];
};

TEST_F(Documentation, TheFirstWalkEndsWithARestoredWallet)
{
    const std::string output = OutputOf(CommandsOf("README.md", "A first walk"));
    EXPECT_THAT(output, HasSubstr("\n50.00000000\n"));
    // In the first node, and restored in the second.
    EXPECT_THAT(output, ContainsRegex("\n12.50000000\n(.*\n)+12.50000000\n"));
    EXPECT_THAT(output, HasSubstr("\nout manual "));
}

TEST_F(Documentation, NoWalletIsLost)
{
    // As it comes from another machine.
    const std::string old_wallet =
        "quorvane-cli -regtest -named createwallet wallet_name=old descriptors=false "
        "passphrase='what a user types'\n"
        "quorvane-cli -regtest -rpcwallet=old backupwallet ~/old-wallet.dat\n"
        "quorvane-cli -regtest unloadwallet old\n";
    const std::string output =
        OutputOf(old_wallet + CommandsOf("doc/wallets.md") +
                 "quorvane-cli -regtest generatetoaddress 1 \"$address\"\nquorvane-cli -regtest -getinfo\n");
    // The backup finds what came after it.
    EXPECT_THAT(output, HasSubstr("\n50.00000000\n"));
    EXPECT_THAT(output, HasSubstr(".legacy.bak"));
    EXPECT_THAT(output, ContainsRegex("\n *49\\.99[0-9]* fresh\n"));
}

TEST_F(Documentation, AllSignersGetTheSameVault)
{
    const std::string output = OutputOf(CommandsOf("doc/vaults.md"));
    EXPECT_THAT(output, ContainsRegex("(\"address\": \"zdrtqr1[a-z0-9]*\"(.|\n)*){3}"));
    EXPECT_THAT(output, HasSubstr("\"local_signer_seeds\": 1,"));
}

TEST_F(Documentation, MinersGetTemplatesAndAuxiliaryBlocks)
{
    EXPECT_THAT(OutputOf(CommandsOf("doc/mining.md")),
                ContainsRegex("\"longpollid\"(.|\n)*\"chainid\": 86(.|\n)*\ntrue\n"));
}

TEST_F(Documentation, ProgramsCallTheInterface)
{
    const std::string output = OutputOf(CommandsOf("doc/json-rpc.md"));
    EXPECT_THAT(output, HasSubstr("\"lastblock\""));
    EXPECT_THAT(output, Not(HasSubstr("\"error\"")));
}

} // namespace
