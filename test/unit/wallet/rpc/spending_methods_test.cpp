/*
 * Covers the methods that fund, sign, send, sweep and bump transactions, and the errors they give.
 * The wallet starts with one P2QR coin, which raw transactions and sendtoaddress can spend but the
 * PSBT based methods refuse. Tests that need those methods to succeed therefore add coins of other
 * kinds and enter them in the chain's coin table. Several tests also check that a refused call
 * leaves locks and balance as they were.
 */
#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "test/unit/wallet/rpc/spending_method_test.h"
#include "util/text.h"

namespace wallet {
namespace {

constexpr const char* P2QR_IN_PSBT{
    "-8 Native P2QR (post-quantum, ML-DSA-87) inputs are not supported in PSBT. Spend them directly with "
    "sendtoaddress/sendmany (single-key), or the vault-payment flow (P2QR multisig)."};

class SpendingMethods : public SpendingMethodTest
{
protected:
    std::string Pay1() const { return R"({")" + payee + R"(": 1})"; }
    // A second receiver, distinct from `payee`, for calls that need two different addresses.
    static std::string OtherPayee()
    {
        return DestinationToAddress(QuorvaneP2QRDestination{
            *ParseUint256Hex("0000000000000000000000000000000000000000000000000000000000000001")});
    }
    // One output of one coin and no inputs, which leaves the choice of coins to the funding call.
    std::string Unfunded()
    {
        CMutableTransaction tx;
        tx.vout.emplace_back(COIN, payee_script);
        return TransactionToHex(CTransaction{tx});
    }
    std::string FundError(const std::string& options)
    {
        return CallError(fundrawtransaction(), R"([")" + Unfunded() + R"(", )" + options + "]");
    }
};

TEST_F(SpendingMethods, ATransactionIsFundedThenSigned)
{
    const UniValue funded = Call(fundrawtransaction(),
                                 R"([")" + Unfunded() + R"(", {"changePosition": 1, "lockUnspents": true}])");
    // The payment is output 0, so the change lands behind it as requested.
    EXPECT_EQ(funded["changepos"].get_int<int>(), 1);
    EXPECT_EQ(funded["fee"].get_number_text(), "0.00019460");
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        // The wallet has one coin, and funding with lockUnspents has locked it.
        EXPECT_EQ(wallet->ListLockedOutputs().size(), 1);
    }

    // The array is left open so that further arguments can follow.
    const std::string hex = R"([")" + funded["hex"].get_str() + R"(")";
    const UniValue by_name = Call(signrawtransactionwithwallet(), hex + "]");
    EXPECT_TRUE(by_name["complete"].get_bool());
    // The hash type NONE is refused for a P2QR input: the answer reports an error for the input
    // and an incomplete transaction, instead of failing the call.
    const UniValue none = Call(signrawtransactionwithwallet(), hex + R"(, null, "NONE"])");
    EXPECT_FALSE(none["complete"].get_bool());
    EXPECT_TRUE(
        none["errors"][size_t{0}]["error"].get_str().starts_with("QUORVANE_P2QR self-verification failed: "));
}

TEST_F(SpendingMethods, FundingOptionsAreChecked)
{
    // The transaction has one output, so change can go to position 0 or 1 and the fee can be taken
    // from position 0 only. The case with three fee settings shows that the two rates are compared
    // before the target. Without added inputs nothing is preselected, so the target cannot be
    // covered.
    const struct {
        const char* options;
        const char* error;
    } cases[]{
        {R"({"fees": 1})", "-3 Unexpected key fees"},
        {R"({"changeAddress": "x"})", "-5 Change address must be a valid quorvane address"},
        {R"({"change_position": 2})", "-8 changePosition out of bounds"},
        {R"({"change_type": "P2QR"})", "-5 Unknown change type 'P2QR'"},
        {R"({"feeRate": 1, "fee_rate": 1, "conf_target": 1})",
         "-8 Cannot specify both fee_rate (quark/vB) and feeRate (ZEMT/kvB)"},
        {R"({"minconf": -1})", "-8 Negative minconf"},
        {R"({"minconf": 5, "maxconf": 3})", "-8 maxconf can't be lower than minconf: 3 < 5"},
        {R"({"solving_data": {"scripts": [""]}})", "-5 '' is not hex"},
        {R"({"solving_data": {"descriptors": ["pkx"]}})",
         "-8 Unable to parse descriptor 'pkx': Missing checksum"},
        {R"({"input_weights": [{"txid": "x"}]})", "-8 txid must be of length 64 (not 1, for 'x')"},
        {R"({"subtractFeeFromOutputs": [1]})",
         "-8 Invalid parameter 'subtract fee from output', position too large: 1"},
        {R"({"max_tx_weight": 259})", "-4 Maximum transaction weight must be between 260 and 128000000"},
        {R"({"add_inputs": false})",
         "-4 The preselected coins total amount does not cover the transaction target. Please allow other "
         "inputs to be automatically selected or include more coins manually"},
    };
    for (const auto& [options, error] : cases) EXPECT_EQ(FundError(options), error) << options;
    const std::string txid(64, '0');
    // An input with empty script and witness has 32 + 4 + 1 + 4 = 41 bytes at weight 4 and one
    // more for the witness, 165 in all. 164 is just below that, and the other value is refused as
    // too large.
    for (const int weight : {164, 400'001}) {
        EXPECT_NE(FundError(R"({"input_weights": [{"txid": ")" + txid + R"(", "vout": 0, "weight": )" +
                            std::to_string(weight) + "}]}")
                      .find("weight cannot be"),
                  std::string::npos);
    }
}

TEST_F(SpendingMethods, P2QRCoinsNeverGoIntoAPsbt)
{
    EXPECT_EQ(CallError(send(), "[" + Pay1() + "]"), P2QR_IN_PSBT);
    EXPECT_EQ(CallError(sendall(), R"([[")" + payee + R"("]])"), P2QR_IN_PSBT);
    EXPECT_EQ(CallError(walletcreatefundedpsbt(), "[[], " + Pay1() + "]"), P2QR_IN_PSBT);
    // The direct payment succeeds with the same kind of coin. Its id is written back as JSON,
    // which brings its own quotes.
    const UniValue paid = Call(sendtoaddress(), R"([")" + payee + R"(", 1])");
    EXPECT_EQ(CallError(psbtbumpfee(), "[" + paid.Write() + "]"), P2QR_IN_PSBT);
}

TEST_F(SpendingMethods, ARefusedPaymentLocksNoCoins)
{
    // Locked by the user before the refused calls. It must still be locked after them, and nothing
    // else may be.
    const COutPoint locked_before = AddCoin(1);
    const auto locked = [&] {
        const UniqueLock lock{wallet->m_wallet_mutex};
        return wallet->ListLockedOutputs();
    };
    // In lockunspent, false means lock and true means unlock.
    Call(lockunspent(), R"([false, [{"txid": ")" + locked_before.hash.GetHex() + R"(", "vout": 0}]])");
    const std::string options = R"({"lock_unspents": true})";
    EXPECT_EQ(CallError(send(), "[" + Pay1() + ", null, null, null, " + options + "]"), P2QR_IN_PSBT);
    EXPECT_EQ(CallError(sendall(), R"([[")" + payee + R"("], null, null, null, )" + options + "]"),
              P2QR_IN_PSBT);
    EXPECT_EQ(CallError(walletcreatefundedpsbt(), "[[], " + Pay1() + R"(, 0, {"lockUnspents": true}])"),
              P2QR_IN_PSBT);
    // Each of the three calls asked for locks and then failed. A lock left over from any of them
    // would keep a coin out of later payments for no reason.
    EXPECT_EQ(locked(), LockedOutputs{locked_before});
}

TEST_F(SpendingMethods, SendReadsItsFeeFromOnePlace)
{
    EXPECT_EQ(
        CallError(send(), "[" + Pay1() + R"(, 6, "economical", null, {"conf_target": 6}])"),
        "-8 Pass conf_target and estimate_mode either as arguments or in the options object, but not both");
    // A target alone is not enough, since the mode is not assumed.
    EXPECT_EQ(CallError(send(), "[" + Pay1() + ", 6]"), "-8 Specify estimate_mode");
    // A fee_rate of null in the options still counts as given.
    EXPECT_EQ(CallError(send(), "[" + Pay1() + ", null, null, 1, {\"fee_rate\": null}]"),
              "-8 Pass the fee_rate either as an argument, or in the options object, but not both");
    EXPECT_EQ(CallError(send(), "[" + Pay1() + R"(, null, null, null, {"changeAddress": "", "feeRate": 1}])"),
              "-8 Use fee_rate (quark/vB) instead of feeRate");
}

TEST_F(SpendingMethods, AllCoinsAreDividedAmongThoseWithoutAnAmount)
{
    // This coin can go through the PSBT path, unlike the P2QR coin. It is named as the input
    // below, so the other one stays out.
    const COutPoint coin = Fund(3);
    chain.coins[coin] = UnspentCoin{{3 * COIN, CScript{}}, 1, false};
    const std::string input =
        R"({"txid": ")" + coin.hash.GetHex() + R"(", "vout": )" + std::to_string(coin.n) + "}";
    // In capitals, as QR codes hold it.
    const UniValue sent =
        Call(sendall(), R"([[{")" + payee + R"(": 1}, ")" + UppercaseAscii(OtherPayee()) +
                            R"("], null, null, 1, {"inputs": [)" + input + R"(], "add_to_wallet": false}])");
    // The call only returns the hex, as add_to_wallet is false.
    EXPECT_TRUE(sent["complete"].get_bool());
    CMutableTransaction tx;
    ASSERT_TRUE(DecodeTransactionHex(tx, sent["hex"].get_str()));
    ASSERT_EQ(tx.vout.size(), 2);
    // The fixed amount comes first, as in the call, and the receiver without an amount gets the
    // rest.
    EXPECT_EQ(tx.vout[0].nValue, COIN);
    // One witness input and two outputs.
    EXPECT_NEAR(tx.vout[1].nValue, 2 * COIN - 164, 5);

    const auto error = [&](const std::string& options) {
        return CallError(sendall(), R"([[")" + payee + R"("], null, null, null, )" + options + "]");
    };
    // With an amount for each receiver, nobody would be left to take the remainder.
    EXPECT_EQ(CallError(sendall(), "[[" + Pay1() + "]]"),
              "-8 Must provide at least one address without a specified amount");
    // From here on the chain no longer has the coin. Naming it twice is still reported as a
    // duplicate, so that check comes before the lookup.
    chain.coins.erase(coin);
    EXPECT_TRUE(error(R"({"inputs": [)" + input + "]}").starts_with("-4 The coin " + coin.hash.GetHex()));
    EXPECT_EQ(error(R"({"inputs": [)" + input + ", " + input + "]}"),
              "-8 Input " + coin.hash.GetHex() + ":" + std::to_string(coin.n) + " is named twice.");
    // An empty list of inputs and a false send_max both count as given.
    EXPECT_EQ(error(R"({"inputs": [], "send_max": false})"),
              "-8 Cannot combine send_max with specific inputs.");
    // An empty list means no coins at all. It does not fall back to choosing them automatically.
    EXPECT_EQ(
        error(R"({"inputs": []})"),
        "-6 Total value of UTXO pool too low to pay for transaction. Try using lower feerate or excluding "
        "uneconomic UTXOs with 'send_max' option.");
}

TEST_F(SpendingMethods, AllCoinsAreThoseOfOneOwner)
{
    const uint256 key = wallet->GetNewP2QRDestination("")->program;
    const CScript vault = GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {key, uint256{}}, ""));
    const TransactionRef in_vault = Pay({}, {{5, vault}});
    chain.Connect({in_vault});
    // The wallet's own coin of 50 cannot cover 52, and the 5 in the vault are not added to it,
    // although 55 would be enough.
    EXPECT_EQ(CallError(sendall(), R"([[{")" + payee + R"(": 52}, ")" + OtherPayee() + R"("]])"),
              "-6 Assigned more value to outputs than available funds.");
    const auto input = [](const uint256& txid) { return R"({"txid": )" + Quoted(txid) + R"(, "vout": 0})"; };
    // Naming a vault coin together with an ordinary one is refused, since the two are spent under
    // different conditions.
    EXPECT_EQ(CallError(sendall(), R"([[")" + payee + R"("], null, null, 1, {"inputs": [)" +
                                       input(in_vault->GetHash()) + ", " + input(AddCoin(1).hash) + "]}]"),
              "-8 Coins of a vault can only be spent by themselves.");
}

TEST_F(SpendingMethods, APaymentThatNoNodeTakesSpendsNothing)
{
    const CScript lost = ScriptForDestination(*wallet->GetNewDestination(OutputType::P2SH_SEGWIT, ""));
    const CScript sound = ScriptForDestination(*wallet->GetNewDestination(OutputType::LEGACY, ""));
    const TransactionRef coins = Pay({}, {{3, sound}, {2, lost}});
    chain.Connect({coins});
    // The sweep looks its coins up in the chain, so both outputs are entered there.
    for (uint32_t i = 0; i < 2; ++i) chain.coins[{coins->GetHash(), i}] = {coins->vout[i], 1, false};
    // At most one confirmation, which leaves out the older P2QR coin of 50 that would make the
    // call fail.
    const std::string all_new = "[[" + Quoted(payee) + R"(], null, null, 1, {"maxconf": 1}])";

    chain.refusal = "bad-txns-forbidden-output";
    EXPECT_EQ(CallError(sendall(), all_new), "-4 The payment was refused: bad-txns-forbidden-output");
    // The refused payment must not count as spent: 50 + 3 + 2.
    EXPECT_EQ(Trusted(), 55);

    // One for later waits in the wallet.
    chain.refusal = "non-final";
    // A refusal as non-final is not an error, and the payment is kept in the wallet.
    const CWalletTx& sent = Payment(Call(sendall(), all_new)["txid"]);
    ASSERT_EQ(sent.tx->vin.size(), 1);
    // Only the legacy coin of 3 is taken. The P2SH one of 2 stays behind, which leaves 50 + 2 =
    // 52.
    EXPECT_EQ(sent.tx->vin[0].prevout, (COutPoint{coins->GetHash(), 0}));
    EXPECT_EQ(Trusted(), 52);
}

TEST_F(SpendingMethods, AllCoinsGoToNoTimeLockBeforeTheNetworkHasThem)
{
    // The chain parameters are shared by the whole process, so they must be set back at the end or
    // later tests would run on the wrong chain. The check in between is an EXPECT, which does not
    // skip that step when it fails.
    SelectChainParams(ChainType::MAIN);
    const std::string locked =
        DestinationToAddress(QuorvaneP2QRTimeLockDestination{uint256{}, {.lock_value = 100'000}});
    EXPECT_EQ(CallError(sendall(), "[[" + Quoted(locked) + "]]"),
              "-4 Time-locked addresses can be paid from block 32000 on.");
    SelectChainParams(ChainType::REGTEST);
}

TEST_F(SpendingMethods, AFeeIsRaisedOnce)
{
    // Written as JSON, the id keeps its quotes and can be pasted into the calls below.
    const std::string txid = Call(sendtoaddress(), R"([")" + payee + R"(", 1])").Write();
    EXPECT_EQ(CallError(bumpfee(), "[" + txid + R"(, {"confTarget": 1, "conf_target": 1}])"),
              "-8 confTarget and conf_target options should not both be set. Use conf_target (confTarget is "
              "deprecated).");
    EXPECT_EQ(CallError(bumpfee(), "[" + txid + R"(, {"outputs": []}])"),
              "-8 Invalid parameter, output argument cannot be an empty array");
    EXPECT_EQ(CallError(bumpfee(), "[" + Quoted(uint256{}) + "]"), "-5 Invalid or non-wallet transaction id");

    const UniValue bumped = Call(bumpfee(), "[" + txid + "]");
    EXPECT_EQ(bumped["origfee"].get_number_text(), "0.00019460");
    EXPECT_TRUE(bumped["errors"].empty());
    // A replaced payment cannot be bumped again. The error ends with the id of its replacement,
    // the one that could be.
    EXPECT_TRUE(CallError(bumpfee(), "[" + txid + "]").ends_with(bumped["txid"].get_str()));
}

} // namespace
} // namespace wallet
