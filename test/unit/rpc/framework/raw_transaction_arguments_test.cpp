/*
 * Checks the path from JSON arguments to a raw transaction: building it from inputs and outputs,
 * loading the outputs it spends, and signing it with a report of what failed. The fixture selects
 * the regtest chain before each test, because the addresses are parsed under the chosen chain.
 * Load adds to a signing provider and a coin map that persist through a test, so the result of one
 * call can depend on those before it.
 */
#include "rpc/framework/raw_transaction_arguments.h"

#include "test/unit/rpc/framework/thrown_error.h"

#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "kernel/chain_selection.h"
#include "script/templates.h"
#include "test/unit/script/signing/known_keys.h"

#include <gtest/gtest.h>

namespace {

// All bytes are equal, so the text reads the same in either byte order.
constexpr const char* TXID = "1111111111111111111111111111111111111111111111111111111111111111";
constexpr const char* ADDRESS = "2MvMhrRzhzPDeU9QvbpTmybKSBGjUmC6TTu";
constexpr const char* WITNESS_ADDRESS = "zdrt1qc88jqu9p6we3jf3z898yygxzv82z8w24p2aa2d2rerya49wcdrpsq3ndpk";

UniValue Json(const std::string& text)
{
    const std::optional<UniValue> value = UniValue::Parse(text);
    // Malformed text marks the test as failed and carries on with null instead of throwing.
    EXPECT_TRUE(value) << text;
    return value.value_or(UniValue{});
}

UniValue Inputs(const std::string& more = "")
{
    // The extra text is pasted in after vout and must therefore bring its own leading comma, as in
    // ,"sequence":7.
    return Json(std::string{R"([{"txid":")"} + TXID + R"(","vout":0)" + more + "}]");
}

class RawTransactionArguments : public testing::Test
{
protected:
    void SetUp() override { SelectChainParams(ChainType::REGTEST); }

    // Describes one output with this script and further members; gives the error.
    std::string Load(const CScript& output, const std::string& more)
    {
        // Each call describes the same outpoint, output 0 of TXID, so a second call in a test
        // meets the coin left by the first.
        const UniValue outputs = Json(R"([{"vout":0,"txid":")" + std::string{TXID} + R"(","scriptPubKey":")" +
                                      BytesToHex(output) + "\"" + more + "}]");
        return ErrorOf([&] { LoadPrevoutsFromJson(outputs, &m_provider, m_coins); });
    }

    SigningContext m_context;
    // One script in several forms: plain, as a witness script hash, as a script hash, and as a
    // script hash around the witness form. Its bytes are the 51 that the tests pass as
    // redeemScript or witnessScript.
    const CScript m_script = ScriptFromParts(OP_1);
    const CScript m_witness_form = ScriptForDestination(WitnessV0ScriptHash{m_script});
    const CScript m_p2sh = ScriptForDestination(ScriptHash{m_script});
    const CScript m_wrapped = ScriptForDestination(ScriptHash{m_witness_form});
    FlatSigningProvider m_provider;
    std::map<COutPoint, UnspentCoin> m_coins;
};

} // namespace

TEST_F(RawTransactionArguments, SequenceNumbersFollowLockTimeAndReplaceability)
{
    // Replaceability, which also applies when unset, gives 0xFFFFFFFD. Without it a lock time of 0
    // gives the final value 0xFFFFFFFF, while a nonzero one needs 0xFFFFFFFE, since a lock time
    // has no effect when all inputs are final. An explicit number wins, but the string "7" is not
    // a number and leaves the default in place.
    const struct {
        std::string sequence;
        const char* lock_time;
        std::optional<bool> replaceable;
        uint32_t expected;
    } cases[]{
        {"", "null", {}, 0xFFFFFFFD},        {"", "5", true, 0xFFFFFFFD},
        {"", "0", false, 0xFFFFFFFF},        {"", "4294967295", false, 0xFFFFFFFE},
        {R"(,"sequence":7)", "0", false, 7}, {R"(,"sequence":"7")", "0", {}, 0xFFFFFFFD},
    };
    for (const auto& test : cases) {
        const CMutableTransaction tx =
            BuildRawTransaction(Inputs(test.sequence), Json("{}"), Json(test.lock_time), test.replaceable);
        EXPECT_EQ(tx.vin.at(0).nSequence, test.expected);
    }
}

TEST_F(RawTransactionArguments, OutputsComeAsObjectOrArray)
{
    const std::string pair = "\"" + std::string{ADDRESS} + "\":0.9";
    // An object and an array of one-key objects must lead to the same outputs in the same order.
    for (const std::string& outputs :
         {"{" + pair + R"(,"data":"0102"})", "[{" + pair + R"(},{"data":"0102"}])"}) {
        const CMutableTransaction tx = BuildRawTransaction({}, Json(outputs), {}, true);
        ASSERT_EQ(tx.vout.size(), 2);
        EXPECT_EQ(tx.vout[0], KnownPayment(0).vout[0]);
        // Data becomes an output of value 0, whose script ends with the length 02 and the given
        // bytes 0102.
        EXPECT_EQ(tx.vout[1], (CTxOut{0, ScriptFromHex("6a020102")}));
    }
}

TEST_F(RawTransactionArguments, BadTransactionsAreRefused)
{
    const std::string address = "\"" + std::string{ADDRESS} + "\"";
    // The limits are tried from just outside: lock times fit 0 to 4294967295, so -1 and 4294967296
    // both fail. The amount is read before the address, which is why nowhere with -1 complains
    // about the amount and with 1 about the address. Keys must be unique even across separate
    // objects of an array.
    const struct {
        UniValue inputs;
        std::string outputs;
        std::string lock_time;
        std::string error;
    } cases[]{
        {Inputs(), "{}", "-1", "-8 Invalid parameter, locktime out of range"},
        {Inputs(), "{}", "4294967296", "-8 Invalid parameter, locktime out of range"},
        {Json(std::string{R"([{"txid":")"} + TXID + "\"}]"), "{}", "0",
         "-8 Invalid parameter, missing vout key"},
        {Json(std::string{R"([{"vout":-1,"txid":")"} + TXID + "\"}]"), "{}", "0",
         "-8 Invalid parameter, vout cannot be negative"},
        {Inputs(R"(,"sequence":4294967296)"), "{}", "0",
         "-8 Invalid parameter, sequence number is out of range"},
        {Inputs(R"(,"sequence":4294967295)"), "{}", "0",
         "-8 Invalid parameter combination: Sequence number(s) contradict replaceable option"},
        {{}, "null", "0", "-8 Invalid parameter, output argument must be non-null"},
        {{}, "[1]", "0", "-8 Invalid parameter, key-value pair not an object as expected"},
        {{}, "[{}]", "0", "-8 Invalid parameter, key-value pair must contain exactly one key"},
        {{}, R"([{"data":"00"},{"data":"00"}])", "0", "-8 Invalid parameter, duplicate key: data"},
        {{}, R"({"data":""})", "0", "-8 Data must be hexadecimal string (not '')"},
        {{}, R"({"nowhere":-1})", "0", "-3 Amount out of range"},
        {{}, R"({"nowhere":1})", "0", "-5 Invalid Quorvane address: nowhere"},
        {{},
         "[{" + address + ":1},{" + address + ":2}]",
         "0",
         std::string{"-8 Invalid parameter, duplicated address: "} + ADDRESS},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(ErrorOf([&] {
                      // Replaceability is requested for every case; the contradiction with
                      // sequence 4294967295 depends on it.
                      BuildRawTransaction(test.inputs, Json(test.outputs), Json(test.lock_time), true);
                  }),
                  test.error);
    }
}

TEST_F(RawTransactionArguments, PreviousOutputsBringTheirScripts)
{
    const std::string redeem = R"(,"redeemScript":"51")";
    const std::string witness = R"(,"witnessScript":"51")";
    const std::string program = R"(,"redeemScript":")" + BytesToHex(m_witness_form) + "\"";
    EXPECT_EQ(Load(m_script, ""), "");
    // Without an amount the coin gets the largest possible value as a mark for unknown, which
    // signing later reports as a missing amount.
    EXPECT_EQ(m_coins.begin()->second.out.nValue, MAX_MONEY_AMOUNT);
    // A plain script contains all that is needed, so nothing is handed to the provider.
    EXPECT_TRUE(m_provider.script_map.empty());
    // What is known stays known.
    for (const std::string amount : {R"(,"amount":1)", ""}) {
        EXPECT_EQ(Load(m_script, amount), "");
        // The first round sets the amount to one coin; the second gives none and must not put the
        // mark for unknown back.
        EXPECT_EQ(m_coins.begin()->second.out.nValue, COIN);
    }

    // A script hash output needs its script. When both scripts are given they must fit each other,
    // and whatever is given must also lead to the output: 52 next to witness script 51 fails the
    // first rule, and 52 alone the second.
    const struct {
        CScript output;
        std::string more;
        std::string error;
    } cases[]{
        {m_p2sh, redeem, ""},
        {m_witness_form, witness, ""},
        {m_wrapped, witness + program, ""},
        {m_p2sh, "", "-8 Missing redeemScript/witnessScript"},
        {m_wrapped, R"(,"redeemScript":"52")" + witness,
         "-8 redeemScript does not correspond to witnessScript"},
        {m_wrapped, R"(,"redeemScript":"52")", "-8 redeemScript/witnessScript does not match scriptPubKey"},
    };
    for (const auto& test : cases) {
        // Coins left from the previous case would conflict with the next script for the same
        // outpoint, and leftover scripts would spoil the count below.
        m_coins.clear();
        m_provider.script_map.clear();
        EXPECT_EQ(Load(test.output, test.more), test.error);
        if (test.error.empty()) {
            // Two entries are expected even in the first two cases, where the caller supplies a
            // single script.
            EXPECT_EQ(m_provider.script_map.size(), 2);
        }
    }
}

TEST_F(RawTransactionArguments, PreviousOutputsDoNotChangeTheirScript)
{
    EXPECT_EQ(ErrorOf([this] { LoadPrevoutsFromJson(Json("[1]"), nullptr, m_coins); }),
              "-22 expected object with {\"txid'\",\"vout\",\"scriptPubKey\"}");
    EXPECT_EQ(Load(m_script, ""), "");
    // The outpoint is already known with another script, so the new one is refused and both are
    // shown.
    EXPECT_EQ(Load(ScriptFromParts(OP_2), ""), "-22 Previous output scriptPubKey mismatch:\n1\nvs:\n2");
}

TEST_F(RawTransactionArguments, SigningTellsWhatFailed)
{
    const CScript output = ScriptForDestination(ParseAddress(WITNESS_ADDRESS));
    FlatSigningProvider provider = ProviderWithKeys({1});
    // Signing for a script hash needs the script itself as well as the key, so the provider is
    // given both.
    AddScriptTo(provider, ScriptFromHex("21" + BytesToHex(KnownPubKey(1)) + "ad5ab2"));
    CMutableTransaction tx = KnownPayment(10);
    std::map<COutPoint, UnspentCoin> coins{{tx.vin[0].prevout, {CTxOut{COIN, output}, 1, false}}};

    UniValue result = UniValue::Object();
    SignRawTransactionToJson(tx, provider, coins, {}, result);
    // The expected hex is taken from tx after the call, so it covers what signing wrote into the
    // transaction.
    EXPECT_EQ(result["hex"].get_str(), TransactionToHex(CTransaction{tx}));
    EXPECT_TRUE(result["complete"].get_bool());
    EXPECT_FALSE(result.Find("errors"));

    // A fresh transaction drops the earlier signatures, and its sequence of 9 reappears in the
    // report.
    tx = KnownPayment(9);
    result.Set("errors", Json(R"(["earlier"])"));
    // The provider is empty, so no witness can be made, and that is the failure reported. The new
    // error comes first and the earlier entry is kept, which makes two.
    SignRawTransactionToJson(tx, {}, coins, "ALL", result);
    EXPECT_FALSE(result["complete"].get_bool());
    ASSERT_EQ(result["errors"].size(), 2);
    EXPECT_EQ(
        result["errors"][0].Write(),
        std::string{R"({"txid":")"} + TXID +
            R"(","vout":0,"witness":[],"scriptSig":"","sequence":9,"error":"Witness program was passed an empty witness"})");

    tx = KnownPayment(10);
    // This value marks an unknown amount. A witness signature commits to the amount, so signing
    // stops instead of using it.
    coins.begin()->second.out.nValue = MAX_MONEY_AMOUNT;
    // Only the first 59 characters are compared, which leaves out the script printed after them.
    EXPECT_EQ(ErrorOf([&] { SignRawTransactionToJson(tx, provider, coins, {}, result); }).substr(0, 59),
              "-3 Missing amount for CTxOut(nValue=231000000.00000000, scr");
}
