/*
 * Runs EvaluateScript on short scripts, mostly of a single opcode, and compares the stack or the
 * error it leaves with a table. StackOf turns plain numbers into stack elements, the last one on
 * top, so a row reads like the stack itself. Signature checks go to BaseSignatureChecker, which
 * refuses them, so the tests see how the interpreter treats a refusal without real keys. The last
 * test leaves EvaluateScript aside and cuts patterns out of scripts with ScriptFindAndRemove.
 */
#include "script/interpreter.h"

#include "crypto/sha256.h"
#include "primitives/opcodes.h"
#include "test/unit/script/script_from_hex.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using Numbers = std::vector<int64_t>;

// Zero becomes an empty element, so a 0 in the tables below can stand for false and for an empty
// signature as well.
ScriptStack StackOf(const Numbers& numbers)
{
    ScriptStack stack;
    for (const int64_t number : numbers) stack.push_back(CScriptNumber::Encode(number));
    return stack;
}

} // namespace

TEST(Interpreter, OperationsChangeTheStackAsDefined)
{
    // For OP_PICK {4, 5, 6, 2} the 2 is taken off and the element two below the new top, 4, is
    // copied up; OP_ROLL moves it instead, which leaves {5, 6, 4}. OP_WITHIN includes its lower
    // bound and excludes the upper one, so 2 lies within 2 and 3, but 3 does not.
    struct {
        Opcode opcode;
        Numbers before;
        Numbers after;
    } const cases[]{
        {OP_2DROP, {1, 2, 3}, {1}},
        {OP_2DUP, {1, 2}, {1, 2, 1, 2}},
        {OP_3DUP, {1, 2, 3}, {1, 2, 3, 1, 2, 3}},
        {OP_2OVER, {1, 2, 3, 4}, {1, 2, 3, 4, 1, 2}},
        {OP_2ROT, {1, 2, 3, 4, 5, 6}, {3, 4, 5, 6, 1, 2}},
        {OP_2SWAP, {1, 2, 3, 4}, {3, 4, 1, 2}},
        {OP_IFDUP, {7}, {7, 7}},
        {OP_IFDUP, {0}, {0}},
        {OP_DEPTH, {5, 5, 5}, {5, 5, 5, 3}},
        {OP_DROP, {1, 2}, {1}},
        {OP_DUP, {1, 2}, {1, 2, 2}},
        {OP_NIP, {1, 2, 3}, {1, 3}},
        {OP_OVER, {1, 2}, {1, 2, 1}},
        {OP_PICK, {4, 5, 6, 2}, {4, 5, 6, 4}},
        {OP_ROLL, {4, 5, 6, 2}, {5, 6, 4}},
        {OP_ROT, {1, 2, 3}, {2, 3, 1}},
        {OP_SWAP, {1, 2}, {2, 1}},
        {OP_TUCK, {1, 2}, {2, 1, 2}},
        {OP_SIZE, {256}, {256, 2}},
        {OP_EQUAL, {3, 3}, {1}},
        {OP_EQUAL, {3, 4}, {0}},
        {OP_1ADD, {2'147'483'647}, {2'147'483'648}}, // a result may have more bytes than an operand
        {OP_1SUB, {0}, {-1}},
        {OP_NEGATE, {5}, {-5}},
        {OP_ABS, {-5}, {5}},
        {OP_NOT, {0}, {1}},
        {OP_NOT, {2}, {0}},
        {OP_0NOTEQUAL, {-2}, {1}},
        {OP_ADD, {2, 3}, {5}},
        {OP_SUB, {2, 3}, {-1}},
        {OP_BOOLAND, {1, 0}, {0}},
        {OP_BOOLOR, {1, 0}, {1}},
        {OP_NUMEQUAL, {4, 4}, {1}},
        {OP_NUMNOTEQUAL, {4, 4}, {0}},
        {OP_LESSTHAN, {1, 2}, {1}},
        {OP_GREATERTHAN, {1, 2}, {0}},
        {OP_LESSTHANOREQUAL, {2, 2}, {1}},
        {OP_GREATERTHANOREQUAL, {1, 2}, {0}},
        {OP_MIN, {-1, 2}, {-1}},
        {OP_MAX, {-1, 2}, {2}},
        {OP_WITHIN, {2, 2, 3}, {1}},
        {OP_WITHIN, {3, 2, 3}, {0}},
        {OP_1NEGATE, {}, {-1}},
        {OP_16, {}, {16}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(OpcodeName(test.opcode));
        ScriptStack stack{StackOf(test.before)};
        ScriptError_t error;
        const CScript script{CScript{} << test.opcode};
        EXPECT_TRUE(EvaluateScript(stack, script, 0, BaseSignatureChecker{}, SigVersion::BASE, &error));
        // Elements are compared as bytes, so the right value in a longer encoding would fail too.
        EXPECT_EQ(stack, StackOf(test.after)) << ScriptErrorText(error);
    }
}

TEST(Interpreter, HashesOfNothingAreThePublishedOnes)
{
    struct {
        Opcode opcode;
        const char* digest;
    } const cases[]{
        {OP_RIPEMD160, "9c1185a5c5e9fc54612808977ee8f548b2258d31"},
        {OP_SHA1, "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {OP_SHA256, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {OP_HASH160, "b472a266d0bd89c13706a4132ccfb16f7c3b9fcb"},
        {OP_HASH256, "5df6e0e2761359d30a8275058e299fcc0381534545f55cf43e41983f5d4c9456"},
    };
    for (const auto& test : cases) {
        // The inner braces make one empty element, which is the input to hash.
        ScriptStack stack{{}};
        EXPECT_TRUE(
            EvaluateScript(stack, CScript{} << test.opcode, 0, BaseSignatureChecker{}, SigVersion::BASE));
        EXPECT_EQ(BytesToHex(stack.at(0)), test.digest);
    }
}

TEST(Interpreter, TapscriptSignaturesUseUpTheBudget)
{
    // A key of an unknown kind takes any signature, but not for free.
    const CScript script{ScriptFromHex("0101"
                                       "21" +
                                       std::string(66, '2') + "ac")};
    // The script pushes the one-byte signature 01 and a key of 33 bytes, where tapscript knows
    // keys of 32, and checks them. The check of a non-empty signature costs 50, so a budget of 50
    // ends at 0 and passes, while 49 would fall to -1.
    for (const auto& [budget, expected] :
         {std::pair{50, SCRIPT_ERROR_NONE}, {49, SCRIPT_ERROR_VALIDATION_WEIGHT}}) {
        ScriptExecData execution;
        execution.m_validation_weight_left = budget;
        execution.m_validation_weight_left_init = true;
        ScriptStack stack;
        ScriptError_t error;
        EvaluateScript(stack, script, 0, BaseSignatureChecker{}, SigVersion::TAPSCRIPT, execution, &error);
        EXPECT_EQ(error, expected);
    }
}

TEST(Interpreter, FailedSignaturesMustBeEmpty)
{
    // Without SCRIPT_VERIFY_NULL_FAIL a refused signature just leaves false. With it the script
    // fails unless the signatures were empty, and in a multisig the place of the non-empty one
    // makes no difference. The VERIFY forms turn the remaining false into an error of their own.
    // The last two rows fail on their counts: 3 signatures are more than 2 keys, and 21 keys are
    // one above the limit.
    struct {
        Opcode opcode;
        Numbers before;
        uint32_t flags;
        ScriptError_t expected;
    } const cases[]{
        {OP_CHECKSIG, {7, 2}, SCRIPT_VERIFY_NONE, SCRIPT_ERROR_NONE},
        {OP_CHECKSIG, {7, 2}, SCRIPT_VERIFY_NULL_FAIL, SCRIPT_ERROR_FAILED_SIG_NOT_EMPTY},
        {OP_CHECKSIG, {0, 2}, SCRIPT_VERIFY_NULL_FAIL, SCRIPT_ERROR_NONE},
        {OP_CHECKSIGVERIFY, {0, 2}, SCRIPT_VERIFY_NULL_FAIL, SCRIPT_ERROR_CHECKSIGVERIFY_FAILED},
        // A dummy, two signatures and their number, two keys and theirs.
        {OP_CHECKMULTISIG, {0, 0, 7, 2, 2, 2, 2}, SCRIPT_VERIFY_NONE, SCRIPT_ERROR_NONE},
        {OP_CHECKMULTISIG, {0, 0, 7, 2, 2, 2, 2}, SCRIPT_VERIFY_NULL_FAIL, SCRIPT_ERROR_FAILED_SIG_NOT_EMPTY},
        {OP_CHECKMULTISIG, {0, 7, 0, 2, 2, 2, 2}, SCRIPT_VERIFY_NULL_FAIL, SCRIPT_ERROR_FAILED_SIG_NOT_EMPTY},
        {OP_CHECKMULTISIG, {0, 0, 0, 2, 2, 2, 2}, SCRIPT_VERIFY_NULL_FAIL, SCRIPT_ERROR_NONE},
        {OP_CHECKMULTISIGVERIFY,
         {0, 0, 0, 2, 2, 2, 2},
         SCRIPT_VERIFY_NULL_FAIL,
         SCRIPT_ERROR_CHECKMULTISIGVERIFY_FAILED},
        {OP_CHECKMULTISIG, {0, 7, 7, 3, 2, 2, 2}, SCRIPT_VERIFY_NONE, SCRIPT_ERROR_SIG_COUNT},
        {OP_CHECKMULTISIG, {0, 21}, SCRIPT_VERIFY_NONE, SCRIPT_ERROR_KEY_COUNT},
    };
    for (const auto& test : cases) {
        ScriptStack stack{StackOf(test.before)};
        ScriptError_t error;
        // The checker refuses every signature.
        EvaluateScript(stack, CScript{} << test.opcode, test.flags, BaseSignatureChecker{}, SigVersion::BASE,
                       &error);
        EXPECT_EQ(ScriptErrorText(error), ScriptErrorText(test.expected)) << OpcodeName(test.opcode);
        if (error == SCRIPT_ERROR_NONE) {
            // Only the false result is left, as the opcode has taken off its operands, the
            // multisig dummy included.
            EXPECT_EQ(stack, StackOf({0}));
        }
    }
}

TEST(Interpreter, PatternsAreRemovedWhereOperationsStart)
{
    // The script is cut in place. In 0251515152 the 02 pushes the two bytes 51 51, so only the
    // fourth byte is an operation 51, and 02515152 remains. An empty pattern matches nothing.
    struct {
        const char* script;
        const char* pattern;
        const char* rest;
        int found;
    } const cases[]{
        {"515152", "51", "52", 2},
        {"0251515152", "51", "02515152", 1}, // the bytes of a push are no operations
        {"51", "", "51", 0},
        {"02aabb02aabb", "02aabb", "", 2},
        {"5302aa51", "53", "02aa51", 1}, // the cut-off push stays as it is
        {"0302ff030302ff03", "0302ff03", "", 2},
        {"0302ff030302ff03", "02", "0302ff030302ff03", 0},
    };
    for (const auto& test : cases) {
        CScript script{ScriptFromHex(test.script)};
        EXPECT_EQ(ScriptFindAndRemove(script, ScriptFromHex(test.pattern)), test.found);
        EXPECT_EQ(BytesToHex(script), test.rest);
    }
}
