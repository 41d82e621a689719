/*
 * Compares the JSON and text forms of amounts, scripts and transactions with fixed values. Small
 * helpers turn hex into scripts and transactions, run the conversion, and reduce an object to the
 * names of its members, so that both the presence and the order of fields are checked. The fixture
 * selects the main chain before each test, because addresses are encoded with the parameters of
 * the chain. Undo data, where given, runs parallel to the inputs and supplies the spent coins for
 * fee and origin.
 */
#include "codec/json_encoding.h"

#include "chain/undo.h"
#include "codec/hex_decoding.h"
#include "kernel/chain_selection.h"
#include "script/signing/provider.h"
#include "util/checks.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <array>
#include <limits>

namespace {

// These 32 bytes serve in turn as the program behind 5020, as the body of a public key after 02,
// and as a previous transaction id.
const std::string PROGRAM{"35e0c8d95d28eaace89cd0b3b3e61991dae60d54be6126c1a81e624b3fc2b625"};

class JsonEncoding : public testing::Test
{
protected:
    JsonEncoding() { SelectChainParams(ChainType::MAIN); }
};

CScript Script(std::string_view hex)
{
    const std::vector<unsigned char> bytes = ParseHexBytes(hex);
    return {bytes.begin(), bytes.end()};
}

CTransaction Decoded(std::string_view hex)
{
    CMutableTransaction transaction;
    // EXPECT and not ASSERT, since ASSERT can only be used in functions that return void. A
    // failure is recorded and the function goes on.
    EXPECT_TRUE(DecodeTransactionHex(transaction, hex));
    return CTransaction{transaction};
}

// No block hash is passed and the hex is switched off, so "blockhash" and "hex" do not appear in
// objects made here.
UniValue Json(const CTransaction& transaction, const CTxUndo* undo = nullptr,
              TxVerbosity verbosity = TxVerbosity::SHOW_DETAILS)
{
    UniValue object = UniValue::Object();
    TxToUniv(transaction, {}, object, false, undo, verbosity);
    return object;
}

std::string Names(const UniValue& object)
{
    std::string names;
    // A space follows each name, so the expected lists end in one too.
    for (const UniValue::Member& member : object.get_object()) names += member.name + " ";
    return names;
}

TEST_F(JsonEncoding, AmountsHaveEightDecimals)
{
    // The sign has to be handled apart from the digits: -1 has a whole part of 0, which cannot
    // carry it. The smallest value has no positive counterpart in 64 bits, so it cannot simply be
    // negated.
    const std::vector<std::pair<CAmount, std::string>> cases{
        {0, "0.00000000"},
        {1, "0.00000001"},
        {-1, "-0.00000001"},
        {150'000'000, "1.50000000"},
        {-150'000'000, "-1.50000000"},
        {MAX_MONEY_AMOUNT, "231000000.00000000"},
        {std::numeric_limits<CAmount>::max(), "92233720368.54775807"},
        {std::numeric_limits<CAmount>::min(), "-92233720368.54775808"},
    };
    for (const auto& [amount, text] : cases) EXPECT_EQ(AmountToUniv(amount).get_number_text(), text);
}

TEST_F(JsonEncoding, ScriptsAreShownInWords)
{
    const std::string hash(40, 'a');
    // The assembly form reads pushes of up to four bytes as numbers: ffffffff is the sign bit with
    // 7fffffff, thus -2147483647, and 80 is a negative zero, shown as 0. The compact form keeps
    // the way a push was written, so 4c00 stays 0x4c00 where assembly shows 0. A push cut short
    // ends in [error] or as its raw byte.
    const std::vector<std::array<std::string, 3>> cases{
        // script, assembly, compact form
        {"", "", ""},
        {"764c", "OP_DUP [error]", "DUP 0x4c"},
        {"04ffffffff", "-2147483647", "0x04 0xffffffff"},
        {"004f5160", "0 -1 1 16", "0 -1 1 16"},
        {"0180", "0", "0x01 0x80"},
        {"76a914" + hash + "88ac", "OP_DUP OP_HASH160 " + hash + " OP_EQUALVERIFY OP_CHECKSIG",
         "DUP HASH160 0x14 0x" + hash + " EQUALVERIFY CHECKSIG"},
        {"5020" + PROGRAM, "OP_RESERVED " + PROGRAM, "0x50 0x20 0x" + PROGRAM},
        {"61ba4c00", "OP_NOP OP_CHECKSIGADD 0", "NOP 0xba 0x4c00"},
    };
    for (const auto& [hex, assembly, compact] : cases) {
        EXPECT_EQ(ScriptToAsmText(Script(hex)), assembly) << hex;
        EXPECT_EQ(ScriptToParseableText(Script(hex)), compact) << hex;
    }
}

TEST_F(JsonEncoding, SignaturesShowTheirType)
{
    // A minimal signature in DER: a sequence of 6 bytes with two integers of value 1. With the
    // type byte it has nine bytes, hence the push length 09.
    const std::string der = "3006020101020101";
    const auto shown = [&der](std::string_view type, std::string_view before = "") {
        return ScriptToAsmText(Script(std::string{before} + "09" + der + std::string{type}), true);
    };
    EXPECT_EQ(shown("01"), der + "[ALL]");
    EXPECT_EQ(shown("83"), der + "[SINGLE|ANYONECANPAY]");
    // Types without a name stay part of the hex, so nothing of the push is lost.
    for (const std::string type : {"00", "04", "80"}) EXPECT_EQ(shown(type), der + type);
    // After OP_RETURN the push is taken as data, and its last byte is not read as a type.
    EXPECT_EQ(shown("01", "6a"), "OP_RETURN " + der + "01");
    EXPECT_EQ(ScriptToAsmText(Script("09" + der + "01")), der + "01");
    EXPECT_EQ(SighashTypeToString(0), "");
}

TEST_F(JsonEncoding, OutputScriptsShowTheirAddress)
{
    UniValue object = UniValue::Object();
    // The two flags ask for the hex and for the address. The descriptor comes with the address
    // flag, as the last case with neither shows.
    ScriptPubKeyToJson(Script("5020" + PROGRAM), object, true, true);
    EXPECT_EQ(object["address"].get_str(), "zeqr1xhsv3k2a9r42e6yu6zem8esej8dwvr25hesjdsdgre3yk07zkcjstdql8x");
    EXPECT_EQ(object["type"].get_str(), "quorvane_p2qr");
    EXPECT_EQ(object["hex"].get_str(), "5020" + PROGRAM);
    EXPECT_EQ(Names(object), "asm desc hex address type ");

    object = UniValue::Object();
    // A push of 33 bytes and OP_CHECKSIG is a bare public key script. It has a type but no
    // address, so the member is missing and not empty.
    ScriptPubKeyToJson(Script("2102" + PROGRAM + "ac"), object, true, true);
    EXPECT_EQ(object["type"].get_str(), "pubkey");
    EXPECT_EQ(object.Find("address"), nullptr);

    object = UniValue::Object();
    ScriptPubKeyToJson(Script("5020" + PROGRAM), object, false);
    EXPECT_EQ(Names(object), "asm type ");
}

TEST_F(JsonEncoding, OutputScriptsShowTheirDescriptor)
{
    UniValue object = UniValue::Object();
    ScriptPubKeyToJson(Script("6a04deadbeef"), object, false, true);
    // The checksum after # is left out of the comparison.
    EXPECT_TRUE(object["desc"].get_str().starts_with("raw(6a04deadbeef)#"));

    const std::string key = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
    const CScript inner = Script("21" + key + "ac");
    const CScript script = ScriptForDestination(ScriptHash{inner});
    FlatSigningProvider provider;
    // A script hash cannot be turned back into its script. Only a provider that knows the inner
    // script allows sh(pk(...)); without it the descriptor falls back to addr(...).
    provider.script_map[ScriptId{inner}] = inner;
    object = UniValue::Object();
    ScriptPubKeyToJson(script, object, false, true, &provider);
    EXPECT_TRUE(object["desc"].get_str().starts_with("sh(pk(" + key + "))#"));
    object = UniValue::Object();
    ScriptPubKeyToJson(script, object, false, true);
    EXPECT_TRUE(object["desc"].get_str().starts_with("addr(" + object["address"].get_str() + ")#"));
}

TEST_F(JsonEncoding, CoinbasesAreShownWithTheirSizes)
{
    // The zero hash with index ffffffff marks a coinbase, so the input shows "coinbase" in place
    // of "txid" and "vout".
    const std::string start{"0200000001" + std::string(64, '0') + "ffffffff0151ffffffff01000000000000000000"};
    const CTransaction plain = Decoded(start + "00000000");
    const std::string id{"4ce7bbdfe2f28b6933e957ca918bd196c3d3730ad993cb3e94bff6ebb21dfce6"};
    const UniValue object = Json(plain);
    EXPECT_EQ(Names(object), "txid hash version size vsize weight locktime vin vout ");
    EXPECT_EQ(object["txid"].get_str(), id);
    EXPECT_EQ(object["hash"].get_str(), id);
    EXPECT_EQ(object["size"].get_int<int>(), 61);
    EXPECT_EQ(object["vsize"].get_int<int>(), 61);
    EXPECT_EQ(object["weight"].get_int<int>(), 244);
    EXPECT_EQ(object["vin"].Write(), R"([{"coinbase":"51","sequence":4294967295}])");
    EXPECT_EQ(object["vout"][0]["value"].get_number_text(), "0.00000000");

    // Marker and flag go in right after the version, the first eight digits. The witness adds six
    // bytes: these two, a count, a length and two of data.
    const std::string with_witness{"02000000"
                                   "0001" +
                                   start.substr(8) +
                                   "0102abcd"
                                   "00000000"};
    const CTransaction extended = Decoded(with_witness);
    const UniValue witness_object = Json(extended);
    // The id leaves the witness out and stays the same, while the hash covers it and changes.
    EXPECT_EQ(witness_object["txid"].get_str(), id);
    EXPECT_EQ(witness_object["hash"].get_str(),
              "d237b7926730445fb363fcf478968140285410c68e37bb3bf4b7579e04e5a75b");
    EXPECT_EQ(witness_object["size"].get_int<int>(), 67);
    EXPECT_EQ(witness_object["vsize"].get_int<int>(), 63);
    // Three times the 61 bytes without witness plus the full 67 make 250. A quarter of that is
    // 62.5, rounded up to the 63 above.
    EXPECT_EQ(witness_object["weight"].get_int<int>(), 250);
    EXPECT_EQ(Names(witness_object["vin"][0]), "coinbase txinwitness sequence ");
    EXPECT_EQ(TransactionToHex(extended), with_witness);
}

TEST_F(JsonEncoding, SpentCoinsShowFeeAndOrigin)
{
    CMutableTransaction building;
    // The index is one below that of a coinbase and must be printed unsigned, as 4294967294 and
    // not as -2.
    building.vin.emplace_back(uint256{ParseHexBytes(PROGRAM)}, 0xfffffffe, Script("51"));
    building.vout.emplace_back(300, Script("51"));
    const CTransaction transaction{building};
    CTxUndo undo;
    // One coin for the one input: 1000 in and 300 out leave a fee of 700. The 7 and true come back
    // as "height" and "generated".
    undo.spent_coins.emplace_back(CTxOut{1000, Script("52")}, 7, true);

    const UniValue plain = Json(transaction, &undo);
    EXPECT_EQ(plain["fee"].get_number_text(), "0.00000700");
    // Undo data alone adds the fee; the spent output is shown only at the higher verbosity.
    EXPECT_EQ(Names(plain["vin"][0]), "txid vout scriptSig sequence ");
    EXPECT_EQ(plain["vin"][0]["vout"].get_number_text(), "4294967294");

    const UniValue detailed = Json(transaction, &undo, TxVerbosity::SHOW_DETAILS_WITH_PREVOUT);
    const UniValue& spent = detailed["vin"][0]["prevout"];
    EXPECT_EQ(Names(spent), "generated height value scriptPubKey ");
    EXPECT_TRUE(spent["generated"].get_bool());
    EXPECT_EQ(spent["height"].get_int<int>(), 7);

    UniValue object = UniValue::Object();
    TxToUniv(transaction, uint256{ParseHexBytes(PROGRAM)}, object);
    EXPECT_EQ(Names(object), "txid hash version size vsize weight locktime vin vout blockhash hex ");
}

TEST_F(JsonEncoding, WhatMakesNoSenseIsAnInternalError)
{
    CMutableTransaction building;
    // With index 0 this is no coinbase, so its spent coin is looked for in the undo data.
    building.vin.emplace_back(uint256{}, 0);
    building.vout.emplace_back(300, Script("51"));
    const CTransaction transaction{building};
    CTxUndo undo;
    EXPECT_THROW(Json(transaction, nullptr, TxVerbosity::SHOW_TXID), NonFatalCheckError);
    EXPECT_THROW(Json(transaction, &undo), NonFatalCheckError); // a coin is missing
    // 299 in and 300 out would make a fee of -1.
    undo.spent_coins.emplace_back(CTxOut{299, Script("52")}, 7, true);
    EXPECT_THROW(Json(transaction, &undo), NonFatalCheckError); // a negative fee
}

} // namespace
