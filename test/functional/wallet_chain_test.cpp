/*
 * Checks what a wallet reports while blocks come, go and are replaced under it. The fixture's node
 * has one wallet, mines to its addresses, and passes each wallet event to a command whose output
 * can be waited for. Blocks are taken away with invalidateblock, both while the wallet is open and
 * while it is closed. The rest is about the list of wallets loaded at the start and about rescans
 * with and without block filters.
 */
#include "test/functional/node_process.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

namespace {

// A wallet follows the chain of a running node, and finds what it has missed.
class WalletOnAChain : public testing::Test
{
protected:
    WalletOnAChain() { node.Call("createwallet", "w"); }

    std::string NewAddress() { return node.CallWallet("w", "getnewaddress").get_str(); }
    // How many mined coins are mature, how many not yet, and how many no longer exist. Their amounts are
    // luck.
    std::array<int, 3> MinedCoins()
    {
        std::array<int, 3> counts{};
        const UniValue entries = node.Call("listtransactions", "*", 1000);
        for (const UniValue& entry : entries.get_array()) {
            const std::string& category = entry["category"].get_str();
            // Everything that is neither mature nor immature falls into the third place, so this
            // suits only wallets that hold nothing but mined coins.
            ++counts.at(category == "generate" ? 0 : category == "immature" ? 1 : 2);
        }
        return counts;
    }

    // The command gets the transaction, its block and the height of that block, and echo brings
    // them to the node's output.
    NodeProcess node{{"-walletnotify=echo tx %s %b %h", "-blockfilterindex=1", "-fallbackfee=0.0001"}};
};

TEST_F(WalletOnAChain, TheUsersCommandHearsOfEachStepOfAPayment)
{
    const std::string address = NewAddress();
    node.Mine(101, address.c_str());
    const std::string txid = node.Call("sendtoaddress", address, 1).get_str();
    // Without a block the last two are "unconfirmed" and -1.
    EXPECT_TRUE(node.Process().WaitForOutput("tx " + txid + " unconfirmed -1\n", 2));
    const std::string block = node.Mine(1);
    EXPECT_TRUE(node.Process().WaitForOutput("tx " + txid + " " + block + " 102\n"));
}

TEST_F(WalletOnAChain, ABlockThatLeavesTheChainTakesItsCoinsWithIt)
{
    const std::string address = NewAddress();
    node.Mine(101, address.c_str());
    const std::string tip = node.BestBlock();
    const std::string coinbase = node.Call("getblock", tip)["tx"][size_t{0}].get_str();
    // At height 101 only the coin of block 1 has a hundred blocks on top.
    EXPECT_EQ(MinedCoins(), (std::array{1, 100, 0}));
    node.Call("invalidateblock", tip);
    const UniValue lost = node.Call("gettransaction", coinbase);
    EXPECT_EQ(lost["confirmations"].get_int<int>(), 0);
    EXPECT_EQ(lost["details"][size_t{0}]["category"].get_str(), "orphan");
    // Back at height 100 the coin of block 1 is immature again, together with the 99 after it, and
    // the coin of block 101 is lost.
    EXPECT_EQ(MinedCoins(), (std::array{0, 100, 1}));
    EXPECT_EQ(node.Call("getbalance").get_number_text(), "0.00000000");
    node.Call("reconsiderblock", tip);
    EXPECT_EQ(MinedCoins(), (std::array{1, 100, 0}));

    // The same while the wallet is closed, with other blocks in its place.
    node.Call("unloadwallet", "w");
    node.Call("invalidateblock", tip);
    node.Mine(2);
    node.Call("loadwallet", "w");
    // The chain is now 102 high, so blocks 1 and 2 are mature and 3 to 100 are not. The two new
    // blocks do not pay this wallet.
    EXPECT_EQ(MinedCoins(), (std::array{2, 98, 1}));
    EXPECT_EQ(node.Call("listunspent").size(), 2u);
}

TEST_F(WalletOnAChain, AClosedWalletCanLeaveTheListOfTheStart)
{
    // This closes the wallet and puts it on the list at the same time.
    node.Call("unloadwallet", "w", /*load_on_startup=*/true);
    EXPECT_THROW(node.Call("unloadwallet", "w"), RpcError);
    // The wallet is closed already, but there is still an entry to remove, so the call succeeds
    // once.
    EXPECT_NO_THROW(node.Call("unloadwallet", "w", /*load_on_startup=*/false));
    EXPECT_THROW(node.Call("unloadwallet", "w", /*load_on_startup=*/false), RpcError); // it has left
}

TEST_F(WalletOnAChain, BlockFiltersHideNoPayment)
{
    node.Mine(50);
    const std::string address = std::string{"addr("} + ANYONE_CAN_SPEND_ADDRESS + ")";
    const std::string descriptor = node.Call("getdescriptorinfo", address)["descriptor"].get_str();
    node.Call("createwallet", "watching", /*disable_private_keys=*/true);
    // Timestamp 0 makes the import search the chain from its beginning.
    const std::string request = R"([{"desc":")" + descriptor + R"(","timestamp":0}])";
    const UniValue imported = node.CallWallet("watching", "importdescriptors", Json(request));
    EXPECT_TRUE(imported[size_t{0}]["success"].get_bool());
    EXPECT_NE(node.Log().find("(fast variant using block filters)"), std::string::npos);
    EXPECT_EQ(node.CallWallet("watching", "getwalletinfo")["txcount"].get_int<int>(), 50);

    // Post-quantum coins may have a lock, which nobody can look for.
    const std::string own_address = NewAddress();
    // Closed while the block is mined, so that loading has something to catch up on.
    node.CallWallet("w", "unloadwallet");
    node.Mine(1, own_address.c_str());
    node.Call("loadwallet", "w");
    // The filter index is running here as well, yet this wallet has to read the blocks themselves.
    EXPECT_NE(node.Log().find("(slow variant inspecting all blocks)"), std::string::npos);
    EXPECT_EQ(node.CallWallet("w", "getwalletinfo")["txcount"].get_int<int>(), 1);
}

} // namespace
