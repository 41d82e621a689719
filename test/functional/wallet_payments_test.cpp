/*
 * Follows payments between two wallets of one node through restarts, a crash, a reorganisation,
 * encryption and merged mining. The fixture mines 101 blocks to the first wallet, which gives it
 * one mature coin to pay from. After a restart the tests load only the wallet they need, so that
 * calls without a wallet name reach it.
 */
#include "codec/json_encoding.h"
#include "consensus/proof_of_work.h"
#include "kernel/chain_params.h"
#include "primitives/auxpow.h"
#include "test/functional/node_blocks.h"
#include "test/support/merged_mining.h"

#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <string>
#include <thread>

namespace {

// A node with two wallets, of which the first has coins.
class WalletPayments : public testing::Test
{
protected:
    WalletPayments()
    {
        for (const char* wallet : {"shop", "friend"}) node.Call("createwallet", wallet);
        Mine(101);
    }

    std::string NewAddress(const std::string& wallet, const char* type = "p2qr")
    {
        return node.CallWallet(wallet, "getnewaddress", "", type).get_str();
    }
    void Mine(int blocks) { node.Mine(blocks, NewAddress("shop").c_str()); }
    std::string Balance(const std::string& wallet)
    {
        return node.CallWallet(wallet, "getbalance").get_number_text();
    }
    // Gives 0 if the call went well, else the code of the RPC error.
    int ErrorOf(const std::string& wallet, const std::string& method)
    {
        try {
            node.CallWallet(wallet, method);
            return 0;
        } catch (const RpcError& error) {
            return error.code;
        }
    }

    NodeProcess node{{"-fallbackfee=0.0001"}};
};

TEST_F(WalletPayments, ArriveAndCanBeSpentAgainAfterARestart)
{
    node.CallWallet("shop", "sendtoaddress", NewAddress("friend"), 1);
    node.CallWallet("shop", "sendtoaddress", NewAddress("friend", "wrapped-p2sh"), 2);
    Mine(1);
    EXPECT_EQ(Balance("friend"), "3.00000000");
    EXPECT_EQ(node.Stop().status, 0);
    node.Start();
    node.Call("loadwallet", "friend");
    // The fee comes out of the amount, so the whole balance can be sent. This takes both coins,
    // the plain and the wrapped one, and leaves a single new coin.
    node.CallWithParams("sendtoaddress", Json(R"({"address":")" + NewAddress("friend") +
                                              R"(","amount":3,"subtractfeefromamount":true})"));
    node.Mine(1);
    const UniValue coins = node.Call("listunspent");
    ASSERT_EQ(coins.size(), 1u);
    EXPECT_GT(coins[size_t{0}]["amount"].get_real(), 2.999);
}

TEST_F(WalletPayments, AreBackAsSoonAsTheNodeTakesThem)
{
    // A clean stop writes the first 101 blocks to the disk, so the kill below can cost only what
    // came later.
    EXPECT_EQ(node.Stop().status, 0);
    node.Start();
    node.Call("loadwallet", "shop");
    // Kept in raw form, because the killed node may not have it any more.
    const std::string block = node.Call("getblock", node.Mine(1), 0).get_str();
    node.Call("sendtoaddress", ANYONE_CAN_SPEND_ADDRESS, 1);
    // With the payment already taken off, which is what must be seen again after the crash.
    const std::string balance = Balance("shop");
    node.Kill();
    node.Start();
    node.Call("loadwallet", "shop");
    while (!node.Call("getmempoolinfo")["loaded"].get_bool()) std::this_thread::yield();
    // Without the last block the payment is early.
    node.Call("submitblock", block);
    // The wallet hears of blocks and payments through this queue, so the balance is read only when
    // it is empty.
    node.Call("syncwithvalidationinterfacequeue");
    EXPECT_EQ(Balance("shop"), balance);
}

TEST_F(WalletPayments, SurviveAReorganisationInLongChains)
{
    // The friend has this one coin, so each of the forty payments below spends the change of the
    // one before.
    node.CallWallet("shop", "sendtoaddress", NewAddress("friend"), 10);
    Mine(1);
    std::string first_block, last_payment;
    for (int block = 0; block < 2; ++block) {
        for (int payment = 0; payment < 20; ++payment) {
            last_payment =
                node.CallWallet("friend", "sendtoaddress", ANYONE_CAN_SPEND_ADDRESS, 0.1).get_str();
        }
        const std::string hash = node.Mine(1);
        if (block == 0) first_block = hash;
    }
    node.Call("invalidateblock", first_block);
    // Both blocks are undone, but forty payments in one chain are more than the mempool takes back
    // at once.
    EXPECT_LT(node.Call("getrawmempool").size(), 40u);
    for (int block = 0; block < 2; ++block) {
        node.Mine(1);
        // The first block makes room, and the wallet has to hand in the remaining payments before
        // the second is mined.
        node.Call("syncwithvalidationinterfacequeue");
    }
    // The end of the chain made it into the second block.
    EXPECT_EQ(node.CallWallet("friend", "gettransaction", last_payment)["confirmations"].get_int<int>(), 1);
}

TEST_F(WalletPayments, NeedThePassphraseUntilItsTimeIsOver)
{
    constexpr int UNLOCK_NEEDED = -13;
    node.CallWallet("friend", "encryptwallet", "p");
    EXPECT_EQ(ErrorOf("friend", "getnewaddress"), UNLOCK_NEEDED);
    node.CallWallet("friend", "walletpassphrase", "p", 2);
    EXPECT_EQ(ErrorOf("friend", "getnewaddress"), 0);
    // Ends the wait if the wallet never locks itself, and the last check then fails instead of the
    // test hanging.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes{1};
    while (ErrorOf("friend", "getnewaddress") == 0 && std::chrono::steady_clock::now() < deadline)
        std::this_thread::sleep_for(std::chrono::milliseconds{100});
    EXPECT_EQ(ErrorOf("friend", "getnewaddress"), UNLOCK_NEEDED);
}

TEST_F(WalletPayments, ComeFromMergedMiningToo)
{
    // Up to 149, so that the next block is the first that may be merged-mined.
    Mine(149 - node.Height());
    const UniValue block = node.CallWallet("friend", "getauxblock");
    EXPECT_EQ(block["height"].get_int<int>(), 150);
    const std::unique_ptr<CAuxPow> proof = MakeProof(HashFrom(block["hash"]));
    const std::unique_ptr<const ChainParams> params = MakeRegTestParams({});
    const uint32_t bits = std::stoul(block["bits"].get_str(), nullptr, 16);
    // A reference into the proof: the nonce found below is part of what is sent.
    CPureHeader& work = proof->parentBlock;
    while (!CheckProofOfWorkHash(work.GetHash(), bits, params->consensus)) ++work.nNonce;
    EXPECT_TRUE(node.CallWallet("friend", "getauxblock", block["hash"], HexOf(*proof)).get_bool());
    // Makes the friend's mined coin mature, so that it counts in the balance and can be spent.
    Mine(100);
    // 50, or the bounty that about one block in five hundred pays.
    EXPECT_EQ(Balance("friend"), AmountToUniv(block["coinbasevalue"].get_int<CAmount>()).get_number_text());
    node.CallWallet("friend", "sendtoaddress", NewAddress("shop"), 49);
}

} // namespace
