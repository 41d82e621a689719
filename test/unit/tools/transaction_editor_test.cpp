#include "tools/transaction_editor.h"

#include "codec/json_encoding.h"
#include "kernel/chain_selection.h"
#include "script/p2qr_scripts.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

#include <unistd.h>

namespace {

// The public keys of the secrets 1 and 2.
const std::string K1 = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
const std::string K2 = "02c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5";
const std::string K1_UNCOMPRESSED = "0479be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"
                                    "483ada7726a3c4655da4fbfc0e1108a8fd17b448a68554199c47d08ffb10d4b8";
const std::string ELEVENS(64, '1');

class TransactionEditorTest : public testing::Test
{
protected:
    static void SetUpTestSuite() { SelectChainParams(ChainType::REGTEST); }

    // The finished transaction, or the error.
    static std::string Edit(const std::vector<std::string>& commands, CMutableTransaction tx = {})
    {
        std::vector<const char*> words;
        for (const std::string& command : commands) words.push_back(command.c_str());
        try {
            RunEditCommands(tx, words);
        } catch (const std::runtime_error& error) {
            return error.what();
        }
        return TransactionToHex(CTransaction{tx});
    }
    // The script of the output that the command adds, after a length of one byte.
    static std::string AddedScript(const std::string& command)
    {
        const std::string hex{Edit({command})};
        if (hex.size() < 38) return hex;
        return hex.substr(30, hex.size() - 38);
    }
};

TEST_F(TransactionEditorTest, CommandsShapeTheTransactionInTheirOrder)
{
    EXPECT_EQ(
        Edit({"nversion=+1", "locktime=4294967295", "in=" + ELEVENS + ":3555555", "outdata=00",
              "in=" + ELEVENS + ":1: 7 :ignored", "replaceable=0", "delin=1", "outdata=1:01", "delout=0"}),
        "0100000001" + ELEVENS +
            "e3403600"
            "00fdffffff"
            "01"
            "00e1f50500000000"
            "036a0101"
            "ffffffff");
    EXPECT_EQ(Edit({"replaceable"}), "02000000000000000000");
}

TEST_F(TransactionEditorTest, OutputsAreWrappedAsTheFlagsSay)
{
    const struct {
        std::string command;
        std::string script;
    } cases[]{
        {"outpubkey=0:" + K1, "21" + K1 + "ac"},
        {"outpubkey=0:" + K1 + ":W", "0014751e76e8199196d454941c45d1b3a323f1433bd6"},
        {"outpubkey=0:" + K1 + ":xSW", "a914bcfeb728b584253d5f3f70bcb780e9ef218a68f487"},
        {"outmultisig=0:1:2:" + K1 + ":" + K2, "5121" + K1 + "21" + K2 + "52ae"},
        {"outscript=0:1:S", "a914da1745e9b549bd0bfa1a569971c77eba30cd5a4b87"},
        {"outscript=0:1:W:S", "51"},
        {"outaddr=0:zdrtqr1qqqsyqcyq5rqwzqfpg9scrgwpugpzysnzs23v9ccrydpk8qarc0sd7vhu2",
         "5020000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f"},
    };
    for (const auto& [command, script] : cases) EXPECT_EQ(AddedScript(command), script) << command;
}

TEST_F(TransactionEditorTest, CommandsThatDoNotFitSayWhy)
{
    std::string sixteen_keys;
    for (int i = 0; i < 16; ++i) sixteen_keys += ":" + K1;
    const struct {
        std::string command;
        std::string error;
    } cases[]{
        {"nosuch=1", "unknown command"},
        {"=1", "unknown command"},
        {"nversion=4", "Invalid TX version requested: '4'"},
        {"locktime=-1", "Invalid TX locktime requested: '-1'"},
        {"replaceable=0", "Invalid TX input index '0'"},
        {"delin=", "Invalid TX input index ''"},
        {"delout=0", "Invalid TX output index '0'"},
        {"in=" + ELEVENS, "TX input missing separator"},
        {"in=" + ELEVENS + "1:0", "invalid TX input txid"},
        {"in=" + ELEVENS + ":3555556", "invalid TX input vout '3555556'"},
        {"in=" + ELEVENS + ":0:-1", "invalid TX sequence id '-1'"},
        {"outaddr=1:a:b", "TX output missing or too many separators"},
        {"outaddr=1e3:a", "invalid TX output value"},
        {"outaddr=231000000.00000001:a", "invalid TX output value"},
        {"outaddr=1:mrCDrCybB6J1vRfbwM5hemdJz73FwDBC8", "invalid TX output address"},
        {"outpubkey=1:" + K1_UNCOMPRESSED + ":W", "Uncompressed pubkeys are not useable for SegWit outputs"},
        {"outpubkey=1:00", "invalid TX output pubkey"},
        {"outmultisig=1:3:2:" + K1 + ":" + K2, "multisig parameter mismatch. Required 3 of 2signatures."},
        {"outmultisig=1:1:4294967295:" + K1, "incorrect number of multisig pubkeys"},
        {"outmultisig=1:1:1:" + K1 + ":S:S", "Too many parameters"},
        {"outmultisig=1:1:16" + sixteen_keys + ":S", "redeemScript exceeds size limit: 547 > 520"},
        {"outscript=1", "TX output missing separator"},
        {"outdata=:00", "TX output value not specified"},
        {"outdata=abc", "invalid TX output data"},
        {"set=a:", "Register input requires NAME:VALUE"},
        {"set=a:[1,", "Cannot parse JSON for key a"},
        {"load=:a", "Register load requires NAME:FILENAME"},
        {"load=a:/nosuch", "Cannot open file /nosuch"},
        {"load=a:/", "Error reading file /"},
    };
    for (const auto& [command, error] : cases) EXPECT_EQ(Edit({command}), error) << command;
}

class EditorSigningTest : public TransactionEditorTest
{
protected:
    const std::string m_multisig = "a91415fc0754e73eb85d1cbce08786fadb7320ecb8dc87";
    const std::string m_redeem_script =
        "5221" + K1 + "21" + K2 + "2102f9308a019258c31049344f85f89d5229b531c845836f99b08601f113bce036f953ae";
    const std::string m_previous = R"({"txid":")" + ELEVENS + R"(","vout":0,"scriptPubKey":")";
    const std::vector<std::string> m_spend{"in=" + ELEVENS + ":0:4294967293",
                                           "outaddr=0.9:2MvMhrRzhzPDeU9QvbpTmybKSBGjUmC6TTu"};

    // Signs with the key of each secret in a round of its own.
    std::string Sign(const std::vector<std::string>& keys, const std::string& prevtxs,
                     const std::string& type = "") const
    {
        std::vector<std::string> commands{m_spend};
        commands.push_back("set=prevtxs:" + prevtxs);
        for (const std::string& key : keys) {
            commands.push_back("set=privatekeys:[\"" + key + "\"]");
            commands.push_back("sign=" + type);
        }
        return Edit(commands);
    }
};

constexpr const char* W1 = "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA";
constexpr const char* W2 = "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87K7XCyj5v";
constexpr const char* W3 = "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87KcLPVfXz";

TEST_F(EditorSigningTest, RoundsWithOneKeyEachFinishAMultisig)
{
    const std::string prevtxs{"[" + m_previous + m_multisig + R"(","redeemScript":")" + m_redeem_script +
                              "\"}]"};
    const std::string hex{Sign({W2, W3}, prevtxs)};
    EXPECT_EQ(ReadEditedTransaction(hex).GetHash().GetHex(),
              "6a2ec72ced4529752d1611ae0a153b0719db8a020b76691e52e7ea6768ff5eef");
}

TEST_F(EditorSigningTest, OutputsWithoutKeysStayUnsigned)
{
    const std::string unsigned_tx{Edit(m_spend)};
    EXPECT_EQ(Sign({W1}, "[" + m_previous + "5020" + ELEVENS + "\"}]"), unsigned_tx);
    EXPECT_EQ(Sign({W1}, "[]", "ALL|ANYONECANPAY"), unsigned_tx);
}

TEST_F(EditorSigningTest, InputsThatItCannotSignKeepTheirSignatures)
{
    const CScript p2qr = GetScriptForP2QR(uint256{std::vector<unsigned char>(32, 0x11)});
    const CScript carried = ScriptFromParts(OP_HASH160, ScriptId{p2qr}, OP_EQUAL);
    const std::vector<unsigned char> signature(4'627, 5), public_key(2'592, 6);
    CMutableTransaction tx;
    tx.vout.emplace_back(1, carried);
    for (const CScript& script : {p2qr, carried}) {
        tx.vin = {CTxIn{{*ParseUint256Hex(ELEVENS), 0}, ScriptFromParts(signature, public_key)}};
        if (script == carried) tx.vin[0].scriptSig.AppendPushData(p2qr);
        const std::vector<std::string> commands{"set=prevtxs:[" + m_previous + BytesToHex(script) +
                                                    R"(","amount":1}])",
                                                std::string{"set=privatekeys:[\""} + W1 + "\"]", "sign=ALL"};
        EXPECT_EQ(Edit(commands, tx), TransactionToHex(CTransaction{tx}));
    }
}

TEST_F(EditorSigningTest, RegistersThatDoNotFitSayWhy)
{
    const std::string witness_output{m_previous + "0014751e76e8199196d454941c45d1b3a323f1433bd6\""};
    const struct {
        std::string prevtxs;
        std::string error;
    } cases[]{
        {"[1]", "expected prevtxs internal object"},
        {R"([{"txid":"","vout":"0","scriptPubKey":""}])", "prevtxs internal object typecheck fail"},
        {R"([{"txid":"11","vout":0,"scriptPubKey":""}])", "txid must be hexadecimal string (not '11')"},
        {"[" + m_previous + "5\"}]", "scriptPubKey must be hexadecimal string (not '5')"},
        {"[" + m_previous + "51\"}," + m_previous + "52\"}]",
         "Previous output scriptPubKey mismatch:\n1\nvs:\n2"},
        {"[" + witness_output + R"(,"amount":true}])", "Amount is not a number or string"},
        {"[" + witness_output + R"(,"amount":1e-9}])", "Invalid amount"},
        {"[" + witness_output + R"(,"amount":"-1"}])", "Amount out of range"},
        {"[" + witness_output + "}]", "Missing amount for CTxOut with "
                                      "scriptPubKey=0014751e76e8199196d454941c45d1b3a323f1433bd6"},
    };
    for (const auto& [prevtxs, error] : cases) EXPECT_EQ(Sign({W1}, prevtxs), error) << prevtxs;
    EXPECT_EQ(Sign({"x"}, "[]"), "privatekey not valid");
    EXPECT_EQ(Sign({W1}, "[]", "all"), "unknown sighash flag/sign option");
    EXPECT_EQ(Edit({"sign=ALL"}), "privatekeys register variable must be set.");
}

TEST_F(EditorSigningTest, RegistersAreReadFromFiles)
{
    const std::filesystem::path path{std::filesystem::path{testing::TempDir()} /
                                     ("editor_test." + std::to_string(getpid()))};
    std::ofstream{path} << "[]\n";
    EXPECT_EQ(Edit({"load=privatekeys:" + path.string(), "sign="}), "prevtxs register variable must be set.");
    std::filesystem::remove(path);
}

} // namespace
