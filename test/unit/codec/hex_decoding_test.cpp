/*
 * Checks the decoders that turn text into scripts, sighash numbers, transactions, block headers
 * and blocks. Failure is reported in three ways, and the tests follow each: the script parser
 * throws, the sighash lookup returns an outcome with an error text, and the hex decoders return
 * false. Transactions for the later tests are built in memory and encoded by the codec itself, so
 * these tests also need encoder and decoder to agree.
 */
#include "codec/hex_decoding.h"

#include "codec/json_encoding.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

std::string Hex(const CScript& script) { return BytesToHex({script.data(), script.size()}); }

TEST(ScriptWords, EachWordGivesItsBytes)
{
    // Numbers from -1 to 16 become one opcode, and 007 counts as 7. Others are pushed
    // little-endian with the sign in the top bit, so 128 needs a second byte (8000) and -2 is 82.
    // Words with 0x go in raw, without a length. Quoted text gets a length, and from 76 bytes on
    // the prefix 4c before it. Only the outer quotes count, so 'a'b' holds three characters.
    const std::vector<std::pair<std::string, std::string>> cases{
        {"", ""},
        {" \t\n ", ""},
        {"0 -0 -1 1 16 007", "00004f516057"},
        {"17 128 -128 -2 255", "0111"
                               "028000"
                               "028080"
                               "0182"
                               "02ff00"},
        {"4294967295 -4294967295", "05ffffffff00"
                                   "05ffffffff80"},
        {"0xab 0xAB 0x4c", "abab4c"},
        {"'' 'abc' 'a'b'", "00"
                           "03616263"
                           "03612762"},
        {"'" + std::string(76, 'a') + "'", "4c4c" + BytesToHex(std::vector<unsigned char>(76, 'a'))},
        {"OP_ADD ADD 1ADD 0NOTEQUAL", "93938b92"},
        {"RESERVED CHECKLOCKTIMEVERIFY OP_NOP10", "50b1b9"},
    };
    for (const auto& [text, hex] : cases) EXPECT_EQ(Hex(ParseScriptAsm(text)), hex) << text;
}

TEST(ScriptWords, WordsOfNoKindAreRefused)
{
    // 0xFFFFFFFF is 4294967295, so 4294967296 is the first number refused. Twenty nines would not
    // fit in 64 bits and must give the same message.
    const std::string range{
        "script parse error: decimal numeric value only allowed in the range -0xFFFFFFFF...0xFFFFFFFF"};
    const std::string unknown{"script parse error: unknown opcode"};
    // What is neither number, hex nor quoted text is looked up as an opcode, which is why "+1" and
    // "0x1" give that error. 'a b' is split at the space, and neither half has both quotes. OP_0
    // and OP_1 are refused because small numbers are written as digits.
    const std::vector<std::pair<std::string, std::string>> cases{
        {"4294967296", range},
        {"-4294967296", range},
        {std::string(20, '9'), range},
        {"+1", unknown},
        {"-", unknown},
        {"0x", unknown},
        {"0x1", unknown},
        {"0x0g", unknown},
        {"0XAB", unknown},
        {"'", unknown},
        {"'a b'", unknown},
        {"add", unknown},
        {"OP_CHECKSIGADD", unknown},
        {"OP_0", unknown},
        {"OP_1", unknown},
        {"OP_PUSHDATA1", unknown},
        {"OP_DUP\r", unknown},
        {"OP_INVALIDOPCODE", unknown},
    };
    for (const auto& [text, expected] : cases) {
        try {
            // The valid word in front makes sure that a bad word is also found later in the text.
            ParseScriptAsm("1 " + text);
            FAIL() << text;
        } catch (const std::runtime_error& error) {
            EXPECT_EQ(error.what(), expected) << text;
        }
    }
}

TEST(SighashNames, AreReadExactly)
{
    // ANYONECANPAY adds 128, so NONE (2) becomes 130 and SINGLE (3) becomes 131.
    for (const auto& [name, type] :
         {std::pair{"DEFAULT", 0}, {"ALL", 1}, {"NONE|ANYONECANPAY", 130}, {"SINGLE|ANYONECANPAY", 131}}) {
        const util::Outcome<int> outcome = SighashFromString(name);
        ASSERT_TRUE(outcome) << name;
        EXPECT_EQ(*outcome, type);
    }
    // The order of the two parts, the letter case and the lack of spaces all matter.
    for (const std::string name : {"ANYONECANPAY|ALL", "all", " ALL", ""}) {
        EXPECT_EQ(util::OutcomeErrorText(SighashFromString(name)).untranslated,
                  "'" + name + "' is not a valid sighash parameter.");
    }
}

// One input with the script, and one output.
std::string TransactionWithInputScript(const CScript& script_sig, uint32_t previous_index = 0)
{
    CMutableTransaction transaction;
    transaction.vin.emplace_back(uint256{}, previous_index, script_sig);
    transaction.vout.emplace_back(0, CScript{});
    return TransactionToHex(CTransaction{transaction});
}

// The third argument admits the old form and the fourth the extended one with witnesses. In the
// first string, 00 01 is no inputs and one output in the old form, but marker and flag in the
// extended form, where the rest does not fit.
TEST(TransactionHex, BothReadingsAreTried)
{
    // Without inputs, one byte string is sound in the old form only.
    const std::string old_only{"0200000000"
                               "01"
                               "0000000000000000"
                               "00"
                               "00000000"};
    CMutableTransaction transaction;
    EXPECT_FALSE(DecodeTransactionHex(transaction, old_only, false, true));
    EXPECT_TRUE(transaction.vout.empty());
    EXPECT_TRUE(DecodeTransactionHex(transaction, old_only, true, true));
    EXPECT_EQ(transaction.vout.size(), 1U);

    const std::string plain = TransactionWithInputScript(ScriptFromParts(OP_1));
    EXPECT_TRUE(DecodeTransactionHex(transaction, plain));
    EXPECT_FALSE(DecodeTransactionHex(transaction, plain, false, false));
    // In turn: a surplus byte, a missing first byte, half a byte, letters that are not hex, and no
    // text at all.
    for (const std::string& wrong : {plain + "00", plain.substr(2), plain + "0", plain + "zz", std::string{}})
        EXPECT_FALSE(DecodeTransactionHex(transaction, wrong, true, true)) << wrong;
    // The input still comes from the last successful call, so a failed decoding leaves the target
    // as it was.
    EXPECT_EQ(transaction.vin.size(), 1U);
}

TEST(TransactionHex, OddScriptsAreStillTaken)
{
    // Decoding does not judge scripts: neither the length nor an opcode that ParseScriptAsm
    // refuses by name stands in the way, and the bytes come back unchanged.
    for (const CScript& script :
         {CScript(10000, OP_1), CScript(10001, OP_1), ScriptFromParts(OP_CHECKSIGADD)}) {
        CMutableTransaction transaction;
        EXPECT_TRUE(DecodeTransactionHex(transaction, TransactionWithInputScript(script), true, true));
        EXPECT_EQ(transaction.vin.at(0).scriptSig, script);
    }
}

TEST(BlockHex, TrailingBytesAreIgnored)
{
    // With the eight digits of the version, 152 zeros make 160 digits, the 80 bytes of a plain
    // header.
    const std::string fields(152, '0');
    CBlockHeader header;
    EXPECT_TRUE(DecodeBlockHeaderHex(header, "02000000" + fields));
    EXPECT_EQ(header.nVersion, 2);
    EXPECT_TRUE(DecodeBlockHeaderHex(header, "02000000" + fields + "ffff"));
    // Read little-endian, these four bytes are the version 256, not 1.
    EXPECT_FALSE(DecodeBlockHeaderHex(header, "00010000" + fields)); // a proof is announced
    EXPECT_FALSE(DecodeBlockHeaderHex(header, "0200" + fields));
    EXPECT_FALSE(DecodeBlockHeaderHex(header, ""));

    const std::string transaction = TransactionWithInputScript(ScriptFromParts(OP_1));
    CBlock block;
    // A transaction count follows the header. The extra ff is ignored here, unlike after a lone
    // transaction, but a count of 2 with one transaction runs out of data.
    EXPECT_TRUE(DecodeBlockHex(block, "02000000" + fields + "01" + transaction + "ff"));
    EXPECT_EQ(block.vtx.size(), 1U);
    EXPECT_FALSE(DecodeBlockHex(block, "02000000" + fields + "02" + transaction));
}

} // namespace
