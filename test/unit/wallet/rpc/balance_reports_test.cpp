/*
 * Pays scripts of a wallet on a simulated chain and compares what the balance and received-amount
 * methods answer, mostly as exact JSON text. The tests build transactions with Pay, put them in a
 * block through chain.Connect or leave them in the mempool, and then call the methods through
 * Call, CallText or CallError. A payment's confirmations grow with the blocks connected after it,
 * so the order of Connect and Mine decides the expected numbers.
 */
#include "test/unit/wallet/rpc/wallet_method_test.h"

#include "address/address_text.h"
#include "script/p2qr_scripts.h"

namespace wallet {
namespace {

class BalanceReports : public WalletMethodTest
{
protected:
    // Every call makes a fresh address, also for a label used before; the tests that pay two
    // addresses of one label rely on that.
    std::string Address(const std::string& label)
    {
        return DestinationToAddress(*wallet->GetNewDestination(OutputType::BECH32, label));
    }
    static CScript ScriptOf(const std::string& address)
    {
        return ScriptForDestination(ParseAddress(address));
    }
};

TEST_F(BalanceReports, BalancesTellCertainCoinsFromOthers)
{
    // These 3 coins are in block 1 and have one confirmation, so asking for two gives 0. The 2
    // coins in the mempool come from outside and count as pending, not in getbalance.
    Fund(3);
    chain.AddToMempool(Pay({}, {{2, NewScript()}}));
    EXPECT_EQ(CallText(getbalance()), "3.00000000");
    EXPECT_EQ(CallText(getbalance(), R"(["*",2])"), "0.00000000");
    EXPECT_EQ(CallText(getunconfirmedbalance()), "2.00000000");
    EXPECT_EQ(Call(getbalances())["mine"].Write(),
              R"({"trusted":3.00000000,"untrusted_pending":2.00000000,"immature":0.00000000})");
    EXPECT_EQ(Call(getbalances())["lastprocessedblock"]["height"].get_int<int>(), 1);

    EXPECT_EQ(CallError(getbalance(), R"(["x"])"),
              "-32 dummy first argument must be excluded or set to \"*\".");
    EXPECT_EQ(CallError(getbalance(), R"(["*",0,false,true])"),
              "-4 wallet does not have the \"avoid reuse\" feature enabled");
}

TEST_F(BalanceReports, CoinsOfAVaultAreNotPassedOver)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    // The vault needs two signers and the wallet made just one of the two programs, so the coins
    // belong under "watchonly" and not under "mine".
    const uint256 vault = *wallet->AddP2QRMultisig(2, {own, uint256{}}, "");
    // The vault is known by now but holds no coin, and the member is left out until it does.
    EXPECT_TRUE(Call(getbalances())["watchonly"].IsNull());
    chain.Connect({Pay({}, {{3, ScriptForDestination(QuorvaneP2QRDestination{vault})}})});
    EXPECT_EQ(Call(getbalances())["watchonly"].Write(),
              R"({"trusted":3.00000000,"untrusted_pending":0.00000000,"immature":0.00000000})");
}

TEST_F(BalanceReports, ReceivedAmountsCountEveryPaymentToAnAddress)
{
    const std::string first = Address("shop");
    const std::string second = Address("shop");
    // Two outputs of one transaction go to the same address, and both must count: 1 + 2 = 3.
    const TransactionRef payment = Pay({}, {{1, ScriptOf(first)}, {2, ScriptOf(first)}});
    chain.Connect({payment});
    Mine(2);
    // Spending the output of 1 must not lower what was received. The label gets 3 + 4 = 7, with
    // the confirmations of its youngest payment, 1; the first payment has 1 + 2 + 1 = 4, so a
    // minimum of two leaves 3.
    chain.Connect({Pay({}, {{4, ScriptOf(second)}}), Pay({{payment->GetHash(), 0}}, {{1, foreign}})});

    EXPECT_EQ(CallText(getreceivedbyaddress(), "[\"" + first + "\"]"), "3.00000000");
    EXPECT_EQ(CallText(getreceivedbylabel(), R"(["shop"])"), "7.00000000");
    EXPECT_EQ(CallText(getreceivedbylabel(), R"(["shop",2])"), "3.00000000");
    EXPECT_EQ(CallText(listreceivedbylabel()), R"([{"amount":7.00000000,"confirmations":1,"label":"shop"}])");
    const std::string txid = Quoted(payment->GetHash());
    // The fourth argument narrows the list to one address. The transaction id comes twice because
    // it is listed once per output paid.
    EXPECT_EQ(CallText(listreceivedbyaddress(), R"([1,false,false,")" + first + "\"]"),
              R"([{"address":")" + first +
                  R"(","amount":3.00000000,"confirmations":4,"label":"shop","txids":[)" + txid + "," + txid +
                  "]}]");

    EXPECT_EQ(CallError(getreceivedbyaddress(), R"(["nonsense"])"), "-5 Invalid Quorvane address");
    EXPECT_EQ(CallError(getreceivedbylabel(), R"(["nobody"])"), "-4 Label not found in wallet");
    EXPECT_EQ(CallError(listreceivedbyaddress(), R"([1,false,false,"nonsense"])"),
              "-4 address_filter parameter was invalid");
}

TEST_F(BalanceReports, WhatIsPaidToAnotherFormOfAnAddressHasItsLabel)
{
    const TxDestination address = *wallet->GetNewP2QRDestination("shop");
    // The same program inside P2SH is a different script with an address of its own, though the
    // wallet gave out just the plain form.
    const CScript wrapped = GetScriptForP2SHCarriedP2QR(std::get<QuorvaneP2QRDestination>(address).program);
    chain.Connect({Pay({}, {{1, ScriptForDestination(address)}, {2, wrapped}})});
    EXPECT_EQ(CallText(getreceivedbylabel(), R"(["shop"])"), "3.00000000");
    EXPECT_EQ(CallText(listreceivedbylabel()), R"([{"amount":3.00000000,"confirmations":1,"label":"shop"}])");
    // By address there are two rows, while the label adds both forms up to 1 + 2 = 3. Asking for
    // the plain address gives its own 1 alone.
    EXPECT_EQ(Call(listreceivedbyaddress()).size(), 2);
    EXPECT_EQ(Call(listtransactions(), R"(["shop"])").size(), 2);
    EXPECT_EQ(CallText(getreceivedbyaddress(), "[\"" + DestinationToAddress(address) + "\"]"), "1.00000000");
}

TEST_F(BalanceReports, ACoinUnderAClosedTimeLockPaysNoInvoice)
{
    const uint256 program = wallet->GetNewP2QRDestination("invoice")->program;
    // The program is the wallet's, but somebody else chose the lock around it, so the payment must
    // not pass for a paid invoice before the lock opens.
    const CScript locked = GetScriptForP2QRTimeLock(program, {.lock_type = 0, .lock_value = 4});
    const TransactionRef payment = Pay({}, {{1, locked}});
    // Joins five views of the one payment into a single text, so that they are compared at the
    // same moment and cannot disagree: category, label, label total, label list and transaction
    // amount.
    const auto shown = [&] {
        const UniValue entry = Call(listtransactions())[size_t{0}];
        return entry["category"].get_str() + " " + entry["label"].Write() + " " +
               CallText(getreceivedbylabel(), R"(["invoice"])") + " " + CallText(listreceivedbylabel()) +
               " " + Call(gettransaction(), "[" + Quoted(payment->GetHash()) + "]")["amount"].Write();
    };
    // The payment is in block 1 and the next block would be 2, below the lock value 4. After two
    // more blocks the next one is 4, the lock is open and the payment has three confirmations.
    chain.Connect({payment});
    EXPECT_EQ(shown(), "immature null 0.00000000 [] 0.00000000");
    Mine(2); // block 4 can spend it
    EXPECT_EQ(shown(), R"(receive "invoice" 1.00000000 )"
                       R"([{"amount":1.00000000,"confirmations":3,"label":"invoice"}] 1.00000000)");

    // The wallet's own savings are no news to it.
    const auto savings = wallet->GetNewP2QRTimeLockDestination(false, 1'000, "savings");
    // The wallet made this lock itself, so the 2 coins count under their label at once.
    chain.Connect({Pay({}, {{2, ScriptForDestination(*savings)}})});
    EXPECT_EQ(CallText(getreceivedbylabel(), R"(["savings"])"), "2.00000000");
}

TEST_F(BalanceReports, AReplacedPaymentIsReceivedOnce)
{
    const std::string address = Address("shop");
    const COutPoint coin = ForeignCoin();
    const TransactionRef payment = Pay({coin}, {{3, ScriptOf(address)}});
    chain.AddToMempool(payment);
    chain.RemoveFromMempool(payment, MemPoolRemovalReason::REPLACED);
    // Both payments spend the same coin, so at most one can ever confirm. With a minimum of 0
    // confirmations the total must be 2 and not 3 + 2 = 5.
    chain.AddToMempool(Pay({coin}, {{2, ScriptOf(address)}}));
    EXPECT_EQ(CallText(getreceivedbyaddress(), "[\"" + address + "\",0]"), "2.00000000");
    EXPECT_EQ(CallText(listreceivedbylabel(), "[0]"),
              R"([{"amount":2.00000000,"confirmations":0,"label":"shop"}])");
}

TEST_F(BalanceReports, EmptyAddressesAndYoungCoinsAreListedOnRequest)
{
    // A coinbase output of one confirmation is immature and is left out unless the fourth argument
    // asks for it.
    chain.Connect({Coinbase(ScriptOf(Address("mined")))});
    Address("unused");
    EXPECT_EQ(CallText(listreceivedbylabel()), "[]");
    EXPECT_EQ(CallText(listreceivedbylabel(), "[1,false,false,true]"),
              R"([{"amount":50.00000000,"confirmations":1,"label":"mined"}])");
    // The second argument adds labels that received nothing. "mined" then shows 0 as well, because
    // its immature coin still does not count.
    EXPECT_EQ(CallText(listreceivedbylabel(), "[1,true]"),
              R"([{"amount":0.00000000,"confirmations":0,"label":"mined"},)"
              R"({"amount":0.00000000,"confirmations":0,"label":"unused"}])");
}

} // namespace
} // namespace wallet
