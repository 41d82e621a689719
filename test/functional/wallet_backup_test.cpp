/*
 * Makes backups of wallets on a running node, restores them under other names and looks at what is
 * refused. The fixture starts the node with one wallet, and the tests name backup files relative
 * to its data directory. The rule behind most of them is that a backup may replace an older file
 * only if nothing in that file would be lost. Refusals show as RPC errors, either thrown or turned
 * into a code by RestoreError.
 */
#include "system/files.h"
#include "test/functional/node_process.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <iterator>
#include <map>
#include <string>
#include <vector>

namespace {

class WalletBackup : public testing::Test
{
protected:
    WalletBackup() { node.Call("createwallet", "w"); }

    std::string PathOf(const char* name) const { return (node.DataDirectory() / name).string(); }
    std::string Balance(const char* wallet)
    {
        return node.CallWallet(wallet, "getbalance").get_number_text();
    }
    // Gives 0 if the wallet was restored, else the code of the RPC error. Other exceptions pass
    // through.
    int RestoreError(const std::string& name, const char* backup)
    {
        try {
            node.Call("restorewallet", name, PathOf(backup));
            return 0;
        } catch (const RpcError& error) {
            return error.code;
        }
    }

    // The index of block filters is there for rescans, and create_bdb permits the old kind of
    // wallet that some tests make.
    NodeProcess node{{"-blockfilterindex=1", "-fallbackfee=0.0001", "-deprecatedrpc=create_bdb"}};
};

} // namespace

TEST_F(WalletBackup, ARestoredWalletFindsWhatWasPaidAfterItsBackup)
{
    const std::string address = node.CallWallet("w", "getnewquorvanep2qraddress").get_str();
    node.CallWallet("w", "backupwallet", PathOf("b.dat"));
    // Paid after the backup, but to a key that is in it. The restored wallet can know the coin
    // only by looking through the chain.
    node.Mine(1, address.c_str());
    node.Mine(100);
    const std::string balance = Balance("w");
    EXPECT_NE(balance, "0.00000000");

    EXPECT_EQ(node.Call("restorewallet", "r", PathOf("b.dat")).Write(), R"({"name":"r"})");
    EXPECT_EQ(Balance("r"), balance);
    // The name is taken, and the line below checks that the wallet which has it was not touched.
    EXPECT_EQ(RestoreError("r", "b.dat"), -36);
    EXPECT_EQ(Balance("r"), balance);
}

TEST_F(WalletBackup, InADirectoryEachWalletHasAFileOfItsOwn)
{
    const std::filesystem::path folder = node.DataDirectory() / "stick";
    std::filesystem::create_directory(folder);
    // The second text goes into the URL, where a percent sign is written as %25: a%252Fb reaches
    // the wallet a%2Fb. That name and a/b are the two most likely to end in one file.
    const std::map<const char*, const char*> paths_by_name{
        {"", ""}, {"default_wallet", "default_wallet"}, {"a/b", "a/b"}, {"a%2Fb", "a%252Fb"}};
    for (const auto& [name, path] : paths_by_name) {
        node.Call("createwallet", name);
        node.CallWallet(path, "backupwallet", folder.string());
    }
    const std::filesystem::directory_iterator files{folder};
    // One file for each wallet, so none has overwritten another.
    EXPECT_EQ(std::distance(begin(files), end(files)), paths_by_name.size());
    EXPECT_EQ(RestoreError("r1", "stick/default_wallet.dat"), 0);
    EXPECT_EQ(RestoreError("r2", "stick/a%2Fb.dat"), 0);
}

TEST_F(WalletBackup, NoKeyIsLostToALaterBackup)
{
    // Once with descriptors and once with the old kind of wallet, which keep their keys in
    // different ways.
    for (const bool descriptors : {true, false}) {
        const std::string wallet = descriptors ? "new" : "old";
        const std::string backup = PathOf((wallet + ".dat").c_str());
        for (const std::string& name : {wallet, wallet + "2"}) {
            node.Call("createwallet", name, /*disable_private_keys=*/false, /*blank=*/false,
                      /*passphrase=*/"", /*avoid_reuse=*/false, descriptors);
        }
        node.CallWallet(wallet, "getnewaddress");
        node.CallWallet(wallet, "backupwallet", backup);
        node.CallWallet(wallet, "encryptwallet", "secret");
        // The wallet may replace its own earlier backup, though that one was made before the
        // encryption.
        EXPECT_NO_THROW(node.CallWallet(wallet, "backupwallet", backup));

        const std::string copy = wallet + "3";
        node.Call("restorewallet", copy, backup);
        node.CallWallet(copy, "walletpassphrase", "secret", 100);
        node.CallWallet(copy, "getnewaddress");
        // From here on the backup holds the state of the copy, which has gone its own way since it
        // was restored.
        node.CallWallet(copy, "backupwallet", backup);
        // The original lacks what the copy has added, and the other wallet never had any of these
        // keys.
        for (const std::string& other : {wallet, wallet + "2"}) {
            EXPECT_THROW(node.CallWallet(other, "backupwallet", backup), RpcError) << other;
        }
    }
}

TEST_F(WalletBackup, NoScriptIsLostToALaterBackup)
{
    const std::string backup = PathOf("joint.dat");
    node.Call("createwallet", "here", /*disable_private_keys=*/false, /*blank=*/false, /*passphrase=*/"",
              /*avoid_reuse=*/false, /*descriptors=*/false);
    node.CallWallet("here", "backupwallet", backup);
    // Now two wallets have the same keys, and only what is added next tells them apart.
    node.Call("restorewallet", "elsewhere", backup);
    const char* const key = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
    // This adds a script but no private key, so comparing keys alone would not notice the loss.
    node.CallWallet("elsewhere", "addmultisigaddress", 1, std::vector<UniValue>{key}, "joint", "legacy");
    node.CallWallet("elsewhere", "backupwallet", backup);
    EXPECT_THROW(node.CallWallet("here", "backupwallet", backup), RpcError);
    EXPECT_NO_THROW(node.CallWallet("elsewhere", "backupwallet", backup));
}

// The only whole copy of the key may be there.
TEST_F(WalletBackup, NoDamagedWalletTakesThePlaceOfASoundBackup)
{
    const std::string address = node.CallWallet("w", "getnewquorvanep2qraddress").get_str();
    const std::string seed = node.CallWallet("w", "dumpquorvanep2qrseed", address)["seed"].get_str();
    node.CallWallet("w", "backupwallet", PathOf("sound.dat"));
    // The file can be changed only while no node has it open.
    node.Stop();
    const std::filesystem::path file = node.NetworkDirectory() / "wallets" / "w" / "wallet.dat";
    std::string contents = ReadWholeFile(file).second;
    // The wallet is not encrypted, so the seed is expected in the file as plain bytes.
    const std::vector<unsigned char> secret = ParseHexBytes(seed);
    const size_t place = contents.find(std::string(secret.begin(), secret.end()));
    // Without this check a seed stored differently would leave the file undamaged.
    ASSERT_NE(place, std::string::npos);
    // Four bytes for four: the length and everything else in the file stay as they are.
    contents.replace(place, 4, "rust");
    ASSERT_TRUE(WriteWholeFile(file, contents));

    node.Start();
    node.Call("loadwallet", "w");
    EXPECT_THROW(node.CallWallet("w", "backupwallet", PathOf("sound.dat")), RpcError);
    // The damaged wallet can still be saved elsewhere, and the second time over its own equally
    // damaged backup.
    for (int time = 0; time < 2; ++time) node.CallWallet("w", "backupwallet", PathOf("damaged.dat"));
}

TEST_F(WalletBackup, WhatIsNoBackupLeavesNothingBehind)
{
    ASSERT_TRUE(WriteWholeFile(node.DataDirectory() / "text.dat", "hello"));
    // A file that is no wallet and a file that is missing have different codes.
    EXPECT_EQ(RestoreError("t", "text.dat"), -18);
    EXPECT_EQ(RestoreError("t", "missing.dat"), -8);
    // Neither failed attempt may leave a directory that would block the name.
    EXPECT_FALSE(std::filesystem::exists(node.NetworkDirectory() / "wallets" / "t"));
    EXPECT_THROW(node.CallWallet("w", "backupwallet", PathOf("missing/w.dat")), RpcError);
    try {
        node.CallWallet("w", "backupwallet", PathOf("text.dat"));
        ADD_FAILURE() << "a text was replaced";
    } catch (const RpcError& error) {
        // The message has to tell the user that the old file was not changed.
        EXPECT_NE(std::string{error.what()}.find("is as it was"), std::string::npos) << error.what();
    }
}
