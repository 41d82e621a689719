/*
 * Runs the quorvane-wallet program and checks its output, its exit status and the files it leaves.
 * The tests of the first fixture work in a directory of their own, some under a limit on file size
 * that makes writing fail midway. Those of the second share a data directory with a running node,
 * which has to unload a wallet before the tool can open it. Many tests go by way of a dump, a text
 * file that is written, damaged, restored, or compared line by line. The tool refuses to dump into
 * a file that exists, so each dump needs a name that is still free.
 */
#include "test/functional/build_paths.h"
#include "test/functional/node_process.h"
#include "test/support/temporary_directory.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// Every test gets a new object and with it a new directory, so wallet and dump names can repeat
// from test to test but not freely within one.
class WalletTool : public testing::Test
{
protected:
    // On one wallet of the test's own directory.
    ProgramRun Run(std::vector<std::string> arguments) const
    {
        // The options go in front, so that a command among the arguments still comes after them.
        arguments.insert(arguments.begin(), {"-regtest", "-datadir=" + directory.Path().string()});
        return RunProgram("quorvane-wallet", arguments);
    }
    // As on a full disk, no file grows beyond so many blocks of 512 bytes.
    ProgramRun RunLimited(int blocks, const std::string& arguments) const
    {
        // An ignored signal stays ignored across exec, so a write over the limit fails with an
        // error that the tool can report, where the signal would have killed it. Because of exec
        // the status is the tool's own. The shell splits the arguments at blanks, so no path in
        // them may contain one.
        return RunProgram("/bin/sh",
                          {"-c", "trap '' XFSZ; ulimit -f " + std::to_string(blocks) +
                                     "; exec " + PROGRAM_FOLDER + "/quorvane-wallet -regtest -datadir=" +
                                     directory.Path().string() + " " + arguments});
    }
    std::string File(const std::string& name) const { return (directory.Path() / name).string(); }
    // The tool runs with -regtest and keeps its wallets in that folder of the data directory.
    std::string WalletDirectory(const std::string& name) const { return File("regtest/" + name); }

    // A file that cannot be opened gives no lines. The line ends are dropped, and a binary file
    // can be read too, as long as the result is only compared with another reading.
    static std::vector<std::string> ReadLines(const std::string& path)
    {
        std::ifstream file{path};
        std::vector<std::string> lines;
        for (std::string line; std::getline(file, line);) lines.push_back(line);
        return lines;
    }
    void WriteFile(const std::string& name, const std::string& text) const
    {
        // Binary mode keeps "\r\n" as it is. The stream is a temporary and closes at the end of
        // the statement, so the text is in the file before the tool is started. An older file of
        // that name is replaced.
        std::ofstream{File(name), std::ios::binary} << text;
    }

    const TemporaryDirectory directory;
};

TEST_F(WalletTool, MakesAWalletAndDescribesIt)
{
    // What create prints after its first line, and what info prints for the same wallet, must be
    // this very text.
    const std::string info =
        "Wallet info\n===========\nName: w\nFormat: sqlite\nDescriptors: yes\nEncrypted: no\n"
        "HD (hd seed available): yes\nKeypool Size: 8000\nTransactions: 0\nAddress Book: 0\n";
    const ProgramRun created = Run({"-wallet=w", "create"});
    EXPECT_EQ(created.output, "Topping up keypool...\n" + info);
    EXPECT_EQ(created.errors, "");
    EXPECT_EQ(created.status, 0);
    EXPECT_EQ(Run({"-wallet=w", "info"}).output, info);

    const ProgramRun again = Run({"-wallet=w", "create"});
    EXPECT_EQ(again.status, 1);
    EXPECT_THAT(again.errors, HasSubstr("already exists"));
    // A wallet that nobody made is an error for info.
    EXPECT_EQ(Run({"-wallet=other", "info"}).status, 1);
}

TEST_F(WalletTool, RefusesWhatDoesNotFitTogether)
{
    // Each case is matched against the whole error text, line end included. The first one has no
    // arguments of its own, but Run still adds its two options, so these alone do not count as a
    // command.
    const struct {
        std::vector<std::string> arguments;
        std::string error;
    } CASES[] = {
        {{}, "No method provided. Run `quorvane-wallet -help` for valid methods.\n"},
        {{"nosuch"}, "Error parsing command line arguments: Invalid command 'nosuch'\n"},
        {{"info", "a", "b"},
         "Error: Additional arguments provided (a, b). Methods do not take arguments. Please refer to "
         "`-help`.\n"},
        {{"-format=sqlite", "info"},
         "The -format option can only be used with the \"createfromdump\" command.\n"},
        {{"-nolegacy", "info"}, "The -legacy option can only be used with the 'create' command.\n"},
        {{"create"}, "Wallet name must be provided when creating a new wallet.\n"},
        {{"-wallet=w", "-descriptors=0", "create"},
         "One of -legacy or -descriptors must be set to true (or omitted)\n"},
        {{"-wallet=w", "-legacy", "-descriptors", "create"},
         "Only one of -legacy or -descriptors can be set to true, not both\n"},
    };
    for (const auto& [arguments, error] : CASES) {
        const ProgramRun run = Run(arguments);
        EXPECT_EQ(run.errors, error);
        // The error text names the case that failed, as all of them share this line.
        EXPECT_EQ(run.status, 1) << error;
    }
    EXPECT_THAT(Run({"-help"}).output, HasSubstr("Usage: quorvane-wallet [options] <command>\n\n"));
    EXPECT_THAT(Run({"-version"}).output, StartsWith("Quorvane Core quorvane-wallet utility version v"));
}

TEST_F(WalletTool, ADumpBecomesTheSameWallet)
{
    ASSERT_EQ(Run({"-wallet=w", "create"}).status, 0);
    const ProgramRun dumped = Run({"-wallet=w", "-dumpfile=" + File("one"), "dump"});
    EXPECT_EQ(dumped.errors, "");
    EXPECT_THAT(dumped.output, StartsWith("The dumpfile may contain private keys."));
    std::vector<std::string> first = ReadLines(File("one"));
    // Stops the test before the first, second and last line are used, which a short or missing
    // dump would not have.
    ASSERT_GT(first.size(), 10U);
    EXPECT_EQ(first[0], "QUORVANE_CORE_WALLET_DUMP,1");
    EXPECT_EQ(first[1], "format,sqlite");
    EXPECT_THAT(first.back(), StartsWith("checksum,"));
    // The file from the first dump is still there, and the tool must not write over it.
    EXPECT_THAT(Run({"-wallet=w", "-dumpfile=" + File("one"), "dump"}).errors, HasSubstr("already exists"));

    // A restore that works says nothing on either stream.
    const ProgramRun restored = Run({"-wallet=v", "-dumpfile=" + File("one"), "createfromdump"});
    EXPECT_EQ(restored.output + restored.errors, "");
    EXPECT_EQ(restored.status, 0);
    ASSERT_EQ(Run({"-wallet=v", "-dumpfile=" + File("two"), "dump"}).status, 0);
    std::vector<std::string> second = ReadLines(File("two"));
    // Sorted, the two dumps may list their records in a different order and still be equal.
    // Nothing is left out of the comparison, so the checksum lines must agree as well.
    std::ranges::sort(first);
    std::ranges::sort(second);
    EXPECT_EQ(first, second);
}

TEST_F(WalletTool, WhatDoesNotFitOnTheDiskGoesAgain)
{
    ASSERT_EQ(Run({"-wallet=w", "create"}).status, 0);
    // 4 blocks of 512 are 2048 bytes, less than the dump needs, so writing fails when part of it
    // may be on the disk already.
    const ProgramRun dumped = RunLimited(4, "-wallet=w -dumpfile=" + File("dump") + " dump");
    EXPECT_EQ(dumped.status, 1);
    EXPECT_THAT(dumped.errors, StartsWith("Error: Unable to write to "));
    EXPECT_FALSE(std::filesystem::exists(File("dump")));

    // The same name works now only because the failed dump took its file away.
    ASSERT_EQ(Run({"-wallet=w", "-dumpfile=" + File("dump"), "dump"}).status, 0);
    // 24 blocks are 12288 bytes. The dump is only read here, so the limit strikes the new wallet,
    // whose directory must be gone afterwards.
    const ProgramRun restored = RunLimited(24, "-wallet=v -dumpfile=" + File("dump") + " createfromdump");
    EXPECT_EQ(restored.status, 1);
    EXPECT_EQ(restored.errors, "Error: Unable to write record to new wallet\n");
    EXPECT_FALSE(std::filesystem::exists(WalletDirectory("v")));
}

TEST_F(WalletTool, ADamagedDumpLeavesNothingBehind)
{
    const std::string head = "QUORVANE_CORE_WALLET_DUMP,1\nformat,sqlite\n";
    // The checksum that the tool computes over the two lines of the head, so a dump of the head
    // and this checksum is complete, though it has no records.
    const std::string checksum = "3243725e5b2239abedab45c370618a4aa35759121b9eda44fa19b007facf3f5e";
    // The first case changes the leading digit from 3 to 4, which keeps the length right and only
    // the value wrong. The third drops two of the 64 digits, so the length is checked on its own.
    // The cases with a bad key or value end before any checksum line, so these errors must come
    // first.
    const struct {
        std::string text;
        std::string error;
    } CASES[] = {
        {head + "checksum,4" + checksum.substr(1) + "\n",
         "Error: Dumpfile checksum does not match. Computed " + checksum + ", expected 4" +
             checksum.substr(1)},
        {head, "Error: Missing checksum"},
        {head + "checksum," + checksum.substr(2) + "\n", "Error: Checksum is not the correct size"},
        {head + "0g,00\n", "Error: Got key that was not hex: 0g"},
        {head + "00,0 0\n", "Error: Got value that was not hex: 0 0"},
        {"QUORVANE_CORE_WALLET_DUMP,1.0\n", "Error: Unable to parse version 1.0 as a uint32_t"},
        {"QUORVANE_CORE_WALLET_DUMP,1\nformat,bdb_ro\n",
         "Unknown wallet file format \"bdb_ro\" provided. Please provide one of \"bdb\" or \"sqlite\"."},
    };
    for (const auto& [text, error] : CASES) {
        WriteFile("dump", text);
        const ProgramRun run = Run({"-wallet=w", "-dumpfile=" + File("dump"), "createfromdump"});
        EXPECT_EQ(run.errors, error + "\n");
        EXPECT_EQ(run.status, 1) << error;
        // No directory may stay behind. The next case also relies on that, since it makes a wallet
        // of the same name.
        EXPECT_FALSE(std::filesystem::exists(WalletDirectory("w"))) << error;
    }
    // As another system ends its lines.
    WriteFile("dump", "QUORVANE_CORE_WALLET_DUMP,1\r\nformat,sqlite\r\nchecksum," + checksum + "\r\n");
    // The checksum is the one for plain line ends, so the carriage returns must not enter into it.
    const ProgramRun run = Run({"-wallet=w", "-dumpfile=" + File("dump"), "createfromdump"});
    EXPECT_EQ(run.output + run.errors, "");
    EXPECT_EQ(run.status, 0);
}

// Whatever was in the directory before stays there.
TEST_F(WalletTool, AFailedWalletTakesNobodysFilesAlong)
{
    std::filesystem::create_directories(WalletDirectory("w"));
    WriteFile("regtest/w/letter", "dear");
    // The checksum is missing, so the restore fails.
    WriteFile("dump", "QUORVANE_CORE_WALLET_DUMP,1\nformat,sqlite\n");
    EXPECT_EQ(Run({"-wallet=w", "-dumpfile=" + File("dump"), "createfromdump"}).status, 1);
    EXPECT_TRUE(std::filesystem::exists(WalletDirectory("w/letter")));
    // What the tool wrote itself must go, but the directory with the letter has to stay, so it
    // cannot simply be removed as a whole.
    EXPECT_FALSE(std::filesystem::exists(WalletDirectory("w/wallet.dat")));
}

TEST_F(WalletTool, SalvageSavesTheKeysOfADamagedWallet)
{
    // Dumps the wallet and counts its keys. A record starts with its type in hex, led by the
    // length: 03, then 6b 65 79 for the three letters. Each call needs a file name of its own.
    const auto count_keys = [&](const std::string& dump) {
        EXPECT_EQ(Run({"-wallet=w", "-dumpfile=" + File(dump), "dump"}).status, 0);
        // Those of the type "key".
        return std::ranges::count_if(ReadLines(File(dump)),
                                     [](const std::string& line) { return line.starts_with("036b6579"); });
    };
    ASSERT_EQ(Run({"-wallet=w", "-legacy", "create"}).status, 0);
    const auto keys = count_keys("before");
    EXPECT_EQ(keys, 2001);

    // The page that says where the records are.
    std::fstream file{WalletDirectory("w/wallet.dat"), std::ios::in | std::ios::out | std::ios::binary};
    // The file is open for reading and writing, which keeps its content, where writing alone would
    // empty it. The six bytes are overwritten in place and the size stays the same.
    file.seekp(8212);
    file << "\xff\xff\xff\xff\xff\xff";
    // The bytes must have left the buffer before the tool opens the file.
    file.close();
    // Shows that the damage is real; otherwise the salvage would prove nothing.
    EXPECT_EQ(Run({"-wallet=w", "info"}).status, 1);
    Run({"-wallet=w", "salvage"});
    // Not one key may be lost, although the wallet could not be opened.
    EXPECT_EQ(count_keys("after"), keys);

    // Without -legacy the wallet is in the sqlite format, which salvage turns down. It must be
    // usable afterwards all the same.
    ASSERT_EQ(Run({"-wallet=v", "create"}).status, 0);
    EXPECT_THAT(Run({"-wallet=v", "salvage"}).errors, HasSubstr("required format"));
    EXPECT_EQ(Run({"-wallet=v", "info"}).status, 0);
}

TEST_F(WalletTool, ASalvageThatDoesNotFitOnTheDiskLeavesTheWallet)
{
    ASSERT_EQ(Run({"-wallet=w", "-legacy", "create"}).status, 0);
    const std::string wallet = WalletDirectory("w/wallet.dat");
    const std::vector<std::string> before = ReadLines(wallet);
    // Counts the wallet itself and whatever lies beside it under a name that begins in the same
    // way.
    const auto count_wallet_files = [&] {
        return std::ranges::count_if(
            std::filesystem::directory_iterator{WalletDirectory("w")},
            [](const auto& entry) { return entry.path().filename().string().starts_with("wallet.dat"); });
    };

    // 200 blocks are 102400 bytes, too few for the salvaged wallet.
    const ProgramRun failed = RunLimited(200, "-wallet=w salvage");
    EXPECT_EQ(failed.status, 1);
    EXPECT_THAT(failed.errors, EndsWith("The keys are still in " + wallet + "\n"));
    // Neither a half-written wallet nor a second copy may remain.
    EXPECT_EQ(count_wallet_files(), 1);
    // A plain comparison, since EXPECT_EQ would print the binary lines when they differ.
    EXPECT_TRUE(ReadLines(wallet) == before);

    EXPECT_EQ(Run({"-wallet=w", "salvage"}).status, 0);
    // After a salvage that works there is a second file beside the wallet.
    EXPECT_EQ(count_wallet_files(), 2);
    EXPECT_EQ(Run({"-wallet=w", "info"}).status, 0);
}

// Runs the tool on the data directory of a node that is up all the time, so a wallet can pass from
// one to the other. The two take turns: the node loads and unloads, and the tool runs in between.
class WalletToolBesideNode : public testing::Test
{
protected:
    ProgramRun Run(const std::string& name, std::vector<std::string> arguments) const
    {
        arguments.insert(arguments.begin(),
                         {"-regtest", "-datadir=" + node.DataDirectory().string(), "-wallet=" + name});
        return RunProgram("quorvane-wallet", arguments);
    }

    const NodeProcess node;
};

TEST_F(WalletToolBesideNode, TheNodeUsesWhatTheToolMadeAndKeepsItToItself)
{
    ASSERT_EQ(Run("w", {"create"}).status, 0);
    node.Call("loadwallet", "w");
    // Listing looks into the wallet directory while w is loaded, and the node must still hold its
    // lock afterwards.
    node.Call("listwalletdir");
    const ProgramRun locked_out = Run("w", {"info"});
    EXPECT_EQ(locked_out.status, 1);
    EXPECT_THAT(
        locked_out.errors,
        StartsWith("SQLiteDatabase: Unable to obtain an exclusive lock on the database, is it being used "
                   "by another instance of Quorvane Core?"));
    node.Mine(1, node.Call("getnewaddress").get_str().c_str());
    // The wallet hears of the block through a queue. Without waiting for it, the wallet could be
    // unloaded before it has recorded the transaction.
    node.Call("syncwithvalidationinterfacequeue");
    node.Call("unloadwallet", "w");
    // One block was mined to one new address, hence one of each.
    EXPECT_THAT(Run("w", {"info"}).output, HasSubstr("Transactions: 1\nAddress Book: 1\n"));
}

TEST_F(WalletToolBesideNode, SalvageKeepsScriptsAndNamesWhatItLeavesOut)
{
    ASSERT_EQ(Run("w", {"-legacy", "create"}).status, 0);
    node.Call("loadwallet", "w");
    node.Call("importprivkey", "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA", "", false);
    const UniValue keys{
        std::vector<UniValue>{"0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"}};
    // The label gives the salvage something that it leaves out and has to name.
    const std::string address = node.Call("addmultisigaddress", 1, keys, "rent")["address"].get_str();
    node.Call("unloadwallet", "w");
    const ProgramRun salvaged = Run("w", {"salvage"});
    EXPECT_EQ(salvaged.status, 0);
    EXPECT_THAT(salvaged.errors, HasSubstr("left out: labels."));
    node.Call("loadwallet", "w");
    // The address is the wallet's own only if the script came through the salvage.
    EXPECT_TRUE(node.Call("getaddressinfo", address)["ismine"].get_bool());
}

TEST_F(WalletToolBesideNode, SalvageKeepsAllKeysAndVaults)
{
    node.Call("createwallet", "w");
    const std::string address = node.Call("getnewquorvanep2qraddress").get_str();
    // The vault takes one signature of two, and both signers are addresses of this wallet.
    const UniValue signers{std::vector<UniValue>{address, node.Call("getnewaddress")}};
    const std::string vault = node.Call("createp2qrmultisig", 1, signers)["address"].get_str();
    const std::string descriptor = node.Call("listdescriptors")["descriptors"][0]["desc"].get_str();
    // The address at index 0 of the first descriptor stands for the keys that come from
    // descriptors.
    const std::string classic = node.Call("deriveaddresses", descriptor, 0)[0].get_str();
    node.Call("unloadwallet", "w");
    const std::string dump = "-dumpfile=" + (node.DataDirectory() / "dump").string();
    ASSERT_EQ(Run("w", {dump, "dump"}).status, 0);
    // Salvage does not take sqlite, so the dump is restored in the other format under a new name.
    // The option wins over the format line in the dump and only causes a warning.
    EXPECT_EQ(Run("v", {dump, "-format=bdb", "createfromdump"}).output,
              "Warning: Dumpfile wallet format \"sqlite\" does not match command line specified format "
              "\"bdb\".\n");
    const ProgramRun salvaged = Run("v", {"salvage"});
    EXPECT_EQ(salvaged.status, 0);
    // No errors means that nothing was left out.
    EXPECT_EQ(salvaged.errors, "");
    node.Call("loadwallet", "v");
    for (const std::string& own : {address, vault, classic})
        EXPECT_TRUE(node.Call("getaddressinfo", own)["ismine"].get_bool()) << own;
}

} // namespace
