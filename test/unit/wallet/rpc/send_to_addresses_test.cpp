/*
 * Drives sendtoaddress, sendmany and settxfee from a wallet with a single coin of 50. Payments are
 * checked through the stored transaction and the pool, and refusals through the exact error text.
 * Where several arguments are wrong at once, the expected message also fixes the order of the
 * checks.
 */
#include "test/unit/wallet/rpc/spending_method_test.h"

#include <algorithm>

namespace wallet {
namespace {

class SendToAddressesTest : public SpendingMethodTest
{
protected:
    std::string SendError(const std::string& arguments)
    {
        return CallError(sendtoaddress(), "[" + arguments + "]");
    }
    // Returns the first output that pays the script, or 0 if there is none.
    CAmount AmountTo(const CWalletTx& payment, const CScript& script)
    {
        const auto& outputs = payment.tx->vout;
        const auto found = std::find_if(outputs.begin(), outputs.end(), [&](const CTxOut& output) {
            return output.scriptPubKey == script;
        });
        return found == outputs.end() ? 0 : found->nValue;
    }
};

TEST_F(SendToAddressesTest, APaymentIsKeptWithItsComments)
{
    const CWalletTx& payment =
        Payment(Call(sendtoaddress(), R"([")" + payee + R"(", "1.5", "rent", "landlord"])"));
    EXPECT_EQ(AmountTo(payment, payee_script), 3 * COIN / 2);
    // Compared as a whole map, so an entry nobody asked for would fail too.
    EXPECT_EQ(payment.mapValue, (std::map<std::string, std::string>{{"comment", "rent"}, {"to", "landlord"}}));
    EXPECT_TRUE(chain.pool.contains(payment.GetHash()));
}

TEST_F(SendToAddressesTest, ReceiversMayPayTheFee)
{
    // Sends the whole coin, which works only because the receiver bears the fee. The last two
    // arguments are the fee rate of 2 and the request for a detailed answer.
    const UniValue sent = Call(sendmany(), R"(["", {")" + payee + R"(": 50}, null, "", [")" + payee +
                                               R"("], null, null, null, 2, true])");
    EXPECT_EQ(sent["fee_reason"].get_str(), "PayTxFee set");
    // At 2 per virtual byte and 1,903 virtual bytes, the receiver gets 3,806 less than 50 coins.
    EXPECT_EQ(AmountTo(Payment(sent["txid"]), payee_script), 50 * COIN - 2 * 1'903);
}

TEST_F(SendToAddressesTest, NothingIsSentForWhoGaveUpWaiting)
{
    has_client_given_up = true;
    EXPECT_EQ(SendError("\"" + payee + "\", 1"),
              "-4 The client did not wait for the payment. Nothing was sent.");
    EXPECT_TRUE(chain.pool.empty());
}

TEST_F(SendToAddressesTest, ArgumentsThatContradictEachOtherAreRefused)
{
    const std::string pay = "\"" + payee + "\", 1";
    // Fills the arguments between the amount and the confirmation target. What follows it is the
    // target, the estimate mode, the reuse flag and the fee rate.
    const std::string rest = ", \"\", \"\", false, null, ";
    const struct {
        std::string arguments;
        const char* error;
    } cases[]{
        {"\"nobody\", 1", "-5 Invalid Quorvane address: nobody"},
        {pay + rest + "6, null, null, 1",
         "-8 Cannot specify both conf_target and fee_rate. Please provide either a confirmation target in "
         "blocks for automatic fee estimation, or an explicit fee rate."},
        {pay + rest + "null, \"UNSET\", null, 1", "-8 Cannot specify both estimate_mode and fee_rate"},
        {pay + rest + "null, \"fast\"",
         "-8 Invalid estimate_mode parameter, must be one of: \"unset\", \"economical\", \"conservative\""},
        {pay + rest + "0", "-8 Invalid conf_target, must be between 1 and 1008"},
        {pay + rest + "null, \"unset\", null, 0.0001", "-3 Invalid amount"},
        // Before what is said of the fee.
        {pay + rest + "6, null, true, 1",
         "-4 wallet does not have the \"avoid reuse\" feature enabled"},
        {"\"" + payee + "\", 60", "-6 Insufficient funds"},
    };
    for (const auto& [arguments, error] : cases) EXPECT_EQ(SendError(arguments), error) << arguments;
    EXPECT_EQ(CallError(sendmany(), R"(["", {}])"), "-6 Transaction must have at least one recipient");
    // "a" is no valid address either, but the list of fee payers is checked first.
    EXPECT_EQ(CallError(sendmany(), R"(["", {"a": 1}, null, "", ["b"]])"),
              "-8 Invalid parameter 'subtract fee from output', destination b not found in tx outputs");
    // Position 0 and the name "a" mean the same output, so it would pay twice.
    EXPECT_EQ(CallError(sendmany(), R"(["", {"a": 1}, null, "", [0, "a"]])"),
              "-8 Invalid parameter 'subtract fee from output', duplicated position: 0");
}

TEST_F(SendToAddressesTest, AFixedFeeRateStaysWithinTheWalletsLimits)
{
    // One unit below the lower limit, and in the next check one unit above the upper one.
    EXPECT_EQ(CallError(settxfee(), "[0.00000999]"),
              "-8 txfee cannot be less than min relay tx fee (0.00001000 ZEMT/kvB)");
    EXPECT_EQ(CallError(settxfee(), "[0.10000001]"),
              "-8 txfee cannot be more than wallet max tx fee (0.10000000 ZEMT/kvB)");
    EXPECT_EQ(CallText(settxfee(), "[0.0002]"), "true");
    // 0.0002 of 100,000,000 units is 20,000 for each 1,000 virtual bytes.
    EXPECT_EQ(wallet->m_settings.pay_fee_rate.FeePerKvB(), 20'000);
    // Zero lies below the minimum but is accepted, as it clears the fixed rate.
    EXPECT_EQ(CallText(settxfee(), "[0]"), "true");
    EXPECT_EQ(wallet->m_settings.pay_fee_rate.FeePerKvB(), 0);
}

} // namespace
} // namespace wallet
