/*
 * Sends payments between two wallets of one node and checks fees, mempool and balances over RPC.
 * Each test starts a node of its own at height 103, where the payer holds 150 and the payee
 * nothing, and the amounts and heights in the checks count from there. A call that names no wallet
 * goes to the payer.
 */
#include "test/functional/node_process.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

using testing::HasSubstr;
using testing::StartsWith;

namespace {

// A node with a wallet that has mined three coins of 50, and one that is paid.
class WalletSpending : public testing::Test
{
protected:
    WalletSpending()
    {
        for (const char* wallet : {"payer", "payee"}) node.Call("createwallet", wallet);
        // The temporary string lives until the whole statement ends, so the pointer stays good for
        // the call.
        node.Mine(3, NewAddress("payer").c_str());
        // A mined coin matures under 100 further blocks. The third coin is from height 3, so at
        // height 103 all three can be spent.
        node.Mine(100);
    }

    std::string NewAddress(const char* wallet, const char* type = "p2qr")
    {
        return CallOf(wallet, "getnewaddress", "", type).get_str();
    }
    template <typename... Arguments>
    UniValue CallOf(const char* wallet, const std::string& method, const Arguments&... arguments)
    {
        return node.CallWallet(wallet, method, arguments...);
    }
    template <typename... Arguments>
    UniValue Call(const std::string& method, const Arguments&... arguments)
    {
        return node.CallWallet("payer", method, arguments...);
    }
    // A call that succeeds gives its result as text, so a check for an error then fails and shows
    // what came instead.
    template <typename... Arguments>
    std::string ErrorOf(const std::string& method, const Arguments&... arguments)
    {
        try {
            return Call(method, arguments...).Write();
        } catch (const RpcError& error) {
            return std::to_string(error.code) + " " + error.what();
        }
    }
    // The text keeps every digit, so amounts compare exactly and not as floating point. The fee of
    // a payment sent is negative.
    std::string FeeOf(const UniValue& txid) { return Call("gettransaction", txid)["fee"].get_number_text(); }
    bool IsInMempool(const UniValue& txid)
    {
        const UniValue pool = node.Call("getrawmempool");
        return std::ranges::count(pool.get_array(), txid) == 1;
    }

    const NodeProcess node;
};

TEST_F(WalletSpending, ChangeIsSpentAtOnceAndForTheSameFee)
{
    // With one coin at a time to choose from, every payment has one input.
    UniValue others = Call("listunspent");
    // The last coin stays free. The false in the next call means lock, not unlock.
    others.get_array().pop_back();
    Call("lockunspent", false, others);
    const std::string payee = NewAddress("payee");
    for (int i = 0; i < 6; ++i) {
        // The first payment spends the 50, each later one the unconfirmed change of the one
        // before.
        const UniValue txid = Call("sendtoaddress", payee, 8);
        EXPECT_EQ(FeeOf(txid), "-0.00019460") << i;
        EXPECT_TRUE(IsInMempool(txid));
    }
    node.Mine(1);
    EXPECT_EQ(CallOf("payee", "getbalance").get_number_text(), "48.00000000");
    // 150 - 6 * 8 - 6 * 0.00019460 = 101.99883240. The two locked coins still count.
    EXPECT_EQ(Call("getbalance").get_number_text(), "101.99883240");
}

TEST_F(WalletSpending, AReplacementTakesThePlaceOfThePayment)
{
    const UniValue txid = Call("sendtoaddress", NewAddress("payee"), 1);
    const UniValue bumped = Call("bumpfee", txid);
    EXPECT_EQ(bumped["origfee"].get_number_text(), "0.00019460");
    EXPECT_TRUE(bumped["errors"].empty());
    EXPECT_EQ(node.Call("getrawmempool").Write(), "[" + bumped["txid"].Write() + "]");
    EXPECT_THAT(ErrorOf("bumpfee", txid), StartsWith("-4 Cannot bump transaction " + txid.get_str()));
    node.Mine(1);
    EXPECT_EQ(CallOf("payee", "getbalance").get_number_text(), "1.00000000");
    EXPECT_THAT(ErrorOf("bumpfee", bumped["txid"]), HasSubstr("has been mined"));
}

TEST_F(WalletSpending, ATimeLockedCoinIsSpentInTheBlockThatOpensIt)
{
    const std::string locked = Call("getnewtimelockaddress", "height", 107)["address"].get_str();
    const UniValue funding = Call("sendtoaddress", locked, 3);
    const auto is_listed = [&] {
        const UniValue coins = Call("listunspent", 1, 9'999'999, Json("[\"" + locked + "\"]"));
        return !coins.empty();
    };
    // The funding is mined at 104 and the chain stops at 105, so the next block would be 106, one
    // too early.
    node.Mine(2);
    EXPECT_FALSE(is_listed());
    // At 106 the next block is 107, so the coin is offered before that block exists.
    node.Mine(1);
    ASSERT_EQ(node.Height(), 106);
    EXPECT_TRUE(is_listed());

    const UniValue coin = Call("listunspent", 1, 9'999'999, Json("[\"" + locked + "\"]"))[size_t{0}];
    // Write() puts the quotes around the txid itself, and vout stays a bare number.
    const std::string input = R"([{"txid":)" + funding.Write() + R"(,"vout":)" + coin["vout"].Write() + "}]";
    const UniValue raw =
        node.Call("createrawtransaction", Json(input), Json(R"({")" + NewAddress("payee") + R"(":2})"));
    // With no inputs added, the coin of 3 alone covers the payment of 2 and the fee.
    const UniValue funded = Call("fundrawtransaction", raw, Json(R"({"add_inputs":false})"));
    const UniValue signed_tx = Call("signrawtransactionwithwallet", funded["hex"]);
    EXPECT_TRUE(signed_tx["complete"].get_bool());
    const UniValue txid = node.Call("sendrawtransaction", signed_tx["hex"]);
    node.Mine(1);
    EXPECT_EQ(Call("gettransaction", txid)["confirmations"].get_int<int>(), 1);
}

TEST_F(WalletSpending, ManyCoinsAlsoGoIntoAPaymentToAWrappedAddress)
{
    UniValue amounts = UniValue::Object();
    // The addresses are the names in the object, so each amount needs a new one.
    for (int i = 0; i < 20; ++i) amounts.Add(NewAddress("payee"), 1);
    Call("sendmany", "", amounts);
    node.Mine(1);
    const std::string address = NewAddress("payer", "wrapped-p2sh");
    // With coins of 1, a payment of 15 and its fee take at least 16 inputs.
    EXPECT_TRUE(IsInMempool(CallOf("payee", "sendtoaddress", address, 15)));
}

} // namespace
