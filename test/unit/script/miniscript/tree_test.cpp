/*
 * Turns miniscript into trees and back, from text and from script, and checks what a tree says
 * about itself: type, length, limits and sanity. Parse serves tests that only ask the tree, as its
 * keys are gone on return; a test that writes the tree out again keeps the LetterKeys that
 * numbered them. Bad input shows in two ways: text or script that cannot be read gives no tree,
 * while text whose types do not fit can give a tree with a node_type of 0.
 */
#include "letter_keys.h"
#include "test/support/repeated_text.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>

using namespace miniscript;

namespace {

NodePtr Parse(const std::string& text, MsContext context = P2WSH)
{
    LetterKeys keys{context};
    return ParseMiniscript(WithHashes(text), keys);
}

// Each line uses fragments in places where their types allow them; together they use them all.
const std::string EVERYWHERE[]{
    "and_v(v:pk(A),pk(B))",
    "and_v(v:pkh(A),older(17))",
    "and_v(v:older(10),pk(A))",
    "and_b(pk(A),s:pk(B))",
    "and_b(pk(A),a:and_n(pk(B),after(500000000)))",
    "or_b(pk(A),s:pk(B))",
    "t:or_c(pk(A),v:pkh(B))",
    "or_d(pk(A),and_v(v:sha256(H),pk(B)))",
    "or_i(and_v(v:hash256(H),pk(A)),pk(B))",
    "andor(pk(A),or_i(and_v(v:pkh(B),ripemd160(H)),older(1)),pk(C))",
    "thresh(2,pk(A),s:pk(B),sln:older(128))",
    "thresh(1,pk(A),aj:and_v(v:pkh(B),hash160(H)))",
    "and_v(v:after(1),pk(A))",
    "c:or_i(pk_k(A),pk_h(B))",
    "j:and_v(v:pk(A),1)",
    "and_v(v:pk(A),or_d(pk(B),dv:older(32768)))",
    "l:pk(A)",
    "u:pk(A)",
    "uuj:and_v(v:pk(A),pk(B))",
};

// The two ways to write a tree, and the way back from each.
void ExpectRoundTrip(const std::string& text, MsContext context)
{
    LetterKeys keys{context};
    const NodePtr tree = ParseMiniscript(WithHashes(text), keys);
    ASSERT_TRUE(tree) << text;
    EXPECT_TRUE(tree->IsValidScript()) << text;
    const CScript script = keys.ScriptOf(*tree);
    EXPECT_EQ(script.size(), tree->ScriptSize()) << text;

    // The script numbers its keys afresh and perhaps in another order, so the trees are compared
    // by their text.
    LetterKeys found_keys{context};
    const NodePtr found = NodeFromScript(script, found_keys);
    ASSERT_TRUE(found) << text;
    EXPECT_EQ(found_keys.TextOf(*found), keys.TextOf(*tree));
    EXPECT_EQ(found->IsSaneScript(), tree->IsSaneScript()) << text;
}

} // namespace

TEST(Miniscript, EveryFragmentComesBackFromItsScriptAndItsText)
{
    for (const std::string& text : EVERYWHERE) {
        ExpectRoundTrip(text, P2WSH);
        ExpectRoundTrip(text, TAPSCRIPT);
    }
    ExpectRoundTrip("multi(2,A,B,C)", P2WSH);
    ExpectRoundTrip("and_v(v:multi(1,A),pk(B))", P2WSH);
    ExpectRoundTrip("multi_a(2,A,B,C)", TAPSCRIPT);
    ExpectRoundTrip("and_v(v:multi_a(1,A),pk(B))", TAPSCRIPT);
    // 17 is the first threshold without an opcode of its own and must be pushed as a byte; 999
    // keys are the most that multi_a takes.
    ExpectRoundTrip("multi_a(17" + Repeat(",A", 999) + ")", TAPSCRIPT);
}

TEST(Miniscript, WrappersBelongToTheEndOfAChain)
{
    LetterKeys keys{P2WSH};
    // OP_CHECKSIG comes last whether c: wraps the and_v or only its second part, so both trees
    // have the same script and the way back must choose one.
    const CScript script = keys.ScriptOf(*ParseMiniscript("c:and_v(v:after(1),pk_k(A))", keys));
    LetterKeys found{P2WSH};
    EXPECT_EQ(found.TextOf(*NodeFromScript(script, found)), "and_v(v:after(1),pk(A))");
}

TEST(Miniscript, TextsAreWrittenInTheirShortForm)
{
    // An empty second column means that the text is refused. Wrappers share one colon, so a:s:c:
    // is an error while asc: is not. The c: stays before andor because it melts into pk or pkh
    // only directly on a key.
    struct {
        std::string text;
        std::string written;
    } const cases[]{
        {"and_v(X,1)", ""},
        {"and_v(or_c(pk(A),v:pk(B)),1)", "t:or_c(pk(A),v:pk(B))"},
        {"or_i(0,pk(A))", "l:pk(A)"},
        {"or_i(pk(A),0)", "u:pk(A)"},
        {"andor(pk(A),pk(B),0)", "and_n(pk(A),pk(B))"},
        {"c:pk_h(A)", "pkh(A)"},
        {"a:s:c:pk_k(A)", ""},
        {"asc:pk_k(A)", "as:pk(A)"},
        {"thresh(2,pk(A),s:pk(B))", "thresh(2,pk(A),s:pk(B))"},
        {"c:andor(pk(A),pk_k(B),pk_h(C))", "c:andor(pk(A),pk_k(B),pk_h(C))"},
    };
    for (const auto& [text, written] : cases) {
        LetterKeys keys{P2WSH};
        const NodePtr tree = ParseMiniscript(text, keys);
        EXPECT_EQ(tree ? keys.TextOf(*tree) : "", written) << text;
    }
    LetterKeys keys{P2WSH};
    const NodePtr tree = ParseMiniscript("pk(A)", keys);
    EXPECT_FALSE(EmitText(*tree, [](uint32_t) { return std::nullopt; }));
}

TEST(Miniscript, TheLastOperationTakesTheVerifyForm)
{
    // v: changes the last opcode where that has a VERIFY form, such as OP_CHECKSIG or OP_EQUAL;
    // OP_CHECKSEQUENCEVERIFY has none, so OP_VERIFY is added. andor writes its third part first,
    // because OP_NOTIF is entered when the condition is false.
    struct {
        std::string text;
        CScript script;
    } const cases[]{
        {"and_v(v:pk(A),pk(B))", ScriptFromParts(LetterKeys{P2WSH}.BytesOf('A'), OP_CHECKSIGVERIFY,
                                                 LetterKeys{P2WSH}.BytesOf('B'), OP_CHECKSIG)},
        {"v:older(10)", ScriptFromParts(10, OP_CHECKSEQUENCEVERIFY, OP_VERIFY)},
        {"andor(0,older(1),after(17))", ScriptFromParts(OP_0, OP_NOTIF, 17, OP_CHECKLOCKTIMEVERIFY, OP_ELSE,
                                                        OP_1, OP_CHECKSEQUENCEVERIFY, OP_ENDIF)},
        {"v:thresh(1,0,a:0)",
         ScriptFromParts(OP_0, OP_TOALTSTACK, OP_0, OP_FROMALTSTACK, OP_ADD, OP_1, OP_EQUALVERIFY)},
    };
    for (const auto& [text, script] : cases) {
        LetterKeys keys{P2WSH};
        EXPECT_EQ(keys.ScriptOf(*ParseMiniscript(text, keys)), script) << text;
    }
}

TEST(Miniscript, TextsThatSayNothingAreRefused)
{
    // A lock lies between 1 and 2147483647, a threshold between 1 and the number of parts, and a
    // digest must have its full length in hex. multi_a does not exist in P2WSH, nor multi in
    // tapscript.
    for (const std::string text : {"",
                                   "x",
                                   "pk()",
                                   "pk(A",
                                   "pk(A)x",
                                   "pk(AB)",
                                   "vv:pk(A)",
                                   "x:pk(A)",
                                   "older(0)",
                                   "older(2147483648)",
                                   "after(-1)",
                                   "after()",
                                   "thresh(0,pk(A))",
                                   "thresh(2,pk(A))",
                                   "thresh(1)",
                                   "multi(3,A,B)",
                                   "multi(0,A)",
                                   "multi(1)",
                                   "multi(1,,A)",
                                   "multi_a(1,A)",
                                   "and_v(pk(A))",
                                   "and_v(v:pk(A),pk(B),pk(C))",
                                   "sha256(00)",
                                   "sha256(H,H)",
                                   "hash160(zz)"})
        EXPECT_FALSE(Parse(text)) << text;
    EXPECT_FALSE(Parse("multi(1,A)", TAPSCRIPT));
    EXPECT_FALSE(Parse("multi(1" + Repeat(",A", 21) + ")"));
    EXPECT_TRUE(Parse("multi(1" + Repeat(",A", 20) + ")"));
    EXPECT_FALSE(Parse("multi_a(1" + Repeat(",A", 1000) + ")", TAPSCRIPT));
    // Parsing refuses v directly on v but does not judge types: n: over v: does not fit, yet a
    // tree comes back.
    EXPECT_TRUE(Parse("vnv:pk(A)"));
    EXPECT_TRUE(Parse("older(2147483647)"));
}

TEST(Miniscript, ScriptsThatNoMiniscriptHasAreRefused)
{
    const std::vector<unsigned char> key = LetterKeys{P2WSH}.BytesOf('A');
    const std::vector<unsigned char> short_key = LetterKeys{TAPSCRIPT}.BytesOf('A');
    // Among the reasons are a key without its check, OP_VERIFY written apart from OP_CHECKSIG, a
    // key of the other context's length, 2 signatures for 1 key and operations left over before a
    // complete expression. The last script is one byte over the 3,600 allowed in P2WSH.
    struct {
        MsContext context;
        CScript script;
    } const cases[]{
        {P2WSH, {}},
        {P2WSH, ScriptFromParts(key)},
        {P2WSH, ScriptFromParts(key, OP_CHECKSIG, OP_VERIFY, OP_1)},
        {P2WSH, ScriptFromParts(key, OP_CHECKSIG, OP_NOP)},
        {P2WSH, ScriptFromParts(OP_1, key, OP_CHECKSIG)},
        {P2WSH, ScriptFromParts(short_key, OP_CHECKSIG, 1, OP_NUMEQUAL)},
        {P2WSH, ScriptFromParts(2, key, 1, OP_CHECKMULTISIG)},
        {TAPSCRIPT, ScriptFromParts(1, key, 1, OP_CHECKMULTISIG)},
        {TAPSCRIPT, ScriptFromParts(key, OP_CHECKSIG)},
        {TAPSCRIPT, ScriptFromParts(short_key, OP_CHECKSIG, 2, OP_NUMEQUAL)},
        {P2WSH, ScriptFromParts(OP_EQUAL)},
        {P2WSH, ScriptFromParts(OP_ENDIF)},
        {P2WSH, ScriptFromParts(OP_ELSE, OP_ENDIF)},
        {P2WSH, ScriptFromParts(OP_NOTIF, OP_1, OP_ENDIF)},
        {P2WSH, CScript(3'601, OP_1)},
    };
    for (const auto& [context, script] : cases) {
        LetterKeys keys{context};
        EXPECT_FALSE(NodeFromScript(script, keys)) << BytesToHex(script);
    }
}

TEST(Miniscript, OperationsAreSplitOnlyWhenPushedTheShortestWay)
{
    // SplitScriptOps lists the last operation first; -1 stands for a refused split.
    const auto opcodes = [](const CScript& script) {
        std::vector<int> found;
        const auto operations = SplitScriptOps(script);
        if (!operations) return std::vector<int>{-1};
        for (const ScriptOp& operation : *operations) found.push_back(operation.opcode);
        return found;
    };
    const std::vector<int> refused{-1};
    // A VERIFY form counts as two operations. The same two written apart are refused, so that one
    // list cannot come from two scripts.
    EXPECT_EQ(opcodes(ScriptFromParts(OP_5, OP_EQUALVERIFY)), (std::vector<int>{OP_VERIFY, OP_EQUAL, OP_5}));
    EXPECT_EQ(opcodes(ScriptFromParts(OP_EQUAL, OP_VERIFY)), refused);
    // This pushes the byte 1, for which OP_1 is shorter. With only its first byte the push is cut
    // off.
    const unsigned char one_as_push[]{1, 1};
    EXPECT_EQ(opcodes(CScript(one_as_push, one_as_push + 2)), refused);
    EXPECT_EQ(opcodes(CScript(one_as_push, one_as_push + 1)), refused);

    // 01 02 is 1 + 2 x 256 = 513, and the 00 behind it adds nothing, so this is not the shortest
    // form. Five bytes are over the four that an operand may have.
    const std::vector<unsigned char> padded{1, 2, 0};
    const std::vector<unsigned char> long_number(5, 1);
    EXPECT_EQ(ScriptNumberOf((*SplitScriptOps(ScriptFromParts(OP_16)))[0]), 16);
    EXPECT_EQ(ScriptNumberOf((*SplitScriptOps(ScriptFromParts(OP_0)))[0]), 0);
    for (const CScript& script :
         {ScriptFromParts(OP_1NEGATE), ScriptFromParts(padded), ScriptFromParts(long_number)})
        EXPECT_EQ(ScriptNumberOf((*SplitScriptOps(script))[0]), std::nullopt);
}

TEST(Miniscript, TypesFollowFromTheParts)
{
    const auto has = [](const std::string& text, Type properties, MsContext context = P2WSH) {
        return Has(Parse(text, context)->node_type, properties);
    };
    // 4194304 is 2^22, the bit that makes a relative lock count time and not blocks; absolute
    // locks count time from 500000000 on.
    EXPECT_TRUE(has("older(4194304)", RELATIVE_TIME));
    EXPECT_TRUE(has("older(4194303)", RELATIVE_HEIGHT));
    EXPECT_TRUE(has("after(500000000)", ABSOLUTE_TIME));
    EXPECT_TRUE(has("after(499999999)", ABSOLUTE_HEIGHT));
    // One input cannot meet a relative height and a relative time together. That matters where
    // both parts are needed, as in and_v or a threshold of 2, but not where one is enough.
    EXPECT_FALSE(has("and_v(v:older(10),older(4194305))", NO_LOCK_MIX));
    EXPECT_TRUE(has("or_i(older(10),older(4194305))", NO_LOCK_MIX));
    EXPECT_FALSE(has("thresh(2,ln:older(10),sln:older(4194305))", NO_LOCK_MIX));
    EXPECT_TRUE(has("thresh(1,ln:older(10),sln:older(4194305))", NO_LOCK_MIX));
    // d: leaves the OP_IF argument as its result, and only tapscript forces that to be exactly 1
    // by consensus.
    EXPECT_FALSE(has("dv:older(1)", TypeOf("u")));
    EXPECT_TRUE(has("dv:older(1)", TypeOf("u"), TAPSCRIPT));
    EXPECT_TRUE(has("or_d(pk(A),pk(B))", SEPARATE_VERIFY));

    // A thresh needs parts that can be dissatisfied, which older is not, and s: wraps what takes
    // exactly one element, while pkh takes two. In the last row c:pk(A) is checked twice, and its
    // 0 spreads to the root.
    for (const std::string nonsense :
         {"thresh(1,older(10))", "thresh(1,pk(A),pk(B))", "c:pk(A)", "and_v(pk(A),pk(B))", "v:pk_k(A)",
          "or_b(pk(A),pk(B))", "s:pkh(A)", "and_b(c:pk(A),s:pk(B))"})
        EXPECT_EQ(Parse(nonsense)->node_type, 0U) << nonsense;
}

TEST(Miniscript, NoMorePartsAreSatisfiedThanTheStackHolds)
{
    // Both have 1,200 parts, so only the number to satisfy makes the difference.
    const std::string more = Repeat(",s:pk(A)", 1'199);
    EXPECT_FALSE(Parse("thresh(1000,pk(A)" + more + ")", TAPSCRIPT)->IsUnsatisfiable());
    EXPECT_TRUE(Parse("thresh(1001,pk(A)" + more + ")", TAPSCRIPT)->IsUnsatisfiable());
}

TEST(Miniscript, LengthsAreKnownWithoutTheScript)
{
    // Up to 16 a number is one opcode, 17 takes two bytes, and 128 takes three, since the byte 80
    // alone would set the sign bit. v:pk(A) is a key push of 34 bytes and OP_CHECKSIGVERIFY; pk_k
    // has no opcode to change and gets an OP_VERIFY, so it is as long.
    struct {
        std::string text;
        uint64_t length;
    } const cases[]{{"older(16)", 2},  {"older(17)", 3},   {"older(128)", 4}, {"v:pk(A)", 35},
                    {"v:pk_k(A)", 35}, {"multi(1,A)", 37}, {"v:1", 2},        {"v:multi(1,A)", 37}};
    for (const auto& [text, length] : cases) EXPECT_EQ(Parse(text)->ScriptSize(), length) << text;
    EXPECT_EQ(Parse("multi_a(1,A)", TAPSCRIPT)->ScriptSize(), 36U);
}

TEST(Miniscript, SatisfactionsAreBounded)
{
    // For multi(2,A,B,C) the operations are the opcode and its 3 keys, the items a dummy and 2
    // signatures. The stack holds these 3, the 3 keys and both numbers, which makes 8. A signature
    // counts 73 bytes with its length, or 66 in tapscript, so the witness is 1 + 2 x 73 = 147. For
    // or_d the dearer branch counts: 1 + 73 + 33 = 107.
    struct {
        MsContext context;
        std::string text;
        uint32_t ops;
        int32_t items;
        int32_t stack;
        uint32_t witness;
    } const cases[]{
        {P2WSH, "pk(A)", 1, 1, 2, 73},
        {TAPSCRIPT, "pk(A)", 1, 1, 2, 66},
        {P2WSH, "pkh(A)", 4, 2, 4, 107},
        {TAPSCRIPT, "pkh(A)", 4, 2, 4, 99},
        {P2WSH, "multi(2,A,B,C)", 4, 3, 8, 147},
        {TAPSCRIPT, "multi_a(2,A,B,C)", 4, 3, 4, 133},
        {P2WSH, "thresh(2,pk(A),s:pk(B),s:pk(C))", 8, 3, 4, 147},
        {P2WSH, "or_d(pk(A),and_v(v:sha256(H),pk(B)))", 9, 3, 4, 107},
    };
    for (const auto& [context, text, ops, items, stack, witness] : cases) {
        const NodePtr tree = Parse(text, context);
        EXPECT_EQ(tree->SatOps(), ops) << text;
        EXPECT_EQ(tree->SatStackItems(), items) << text;
        EXPECT_EQ(tree->SatExecStack(), stack) << text;
        EXPECT_EQ(tree->SatWitnessSize(), witness) << text;
    }
    EXPECT_TRUE(Parse("0")->IsUnsatisfiable());
    // Without a satisfaction there is no count, and so no limit to exceed.
    EXPECT_EQ(Parse("0")->SatOps(), std::nullopt);
    EXPECT_TRUE(Parse("0")->SatisfactionsWithinLimits());
}

TEST(Miniscript, LimitsAreMetExactly)
{
    // A key check, then 4 operations and a stack item for each hash.
    const auto with_hashes = [](int count, const std::string& last) {
        return Repeat("and_v(v:sha256(H),", count) + last + std::string(count, ')');
    };
    // 50 x 4 + 1 = 201 operations are the most a P2WSH script may have, and n: adds one. Tapscript
    // has no such limit.
    EXPECT_TRUE(Parse(with_hashes(50, "pk(A)"))->WithinOpsLimit());
    EXPECT_FALSE(Parse(with_hashes(50, "n:pk(A)"))->WithinOpsLimit());
    EXPECT_TRUE(Parse(with_hashes(999, "pk(A)"), TAPSCRIPT)->WithinOpsLimit());

    const auto with_signatures = [](int count) {
        return Repeat("and_v(v:pk(A),", count - 1) + "pk(B)" + std::string(count - 1, ')');
    };
    EXPECT_TRUE(Parse(with_signatures(100))->WithinStackLimit());
    EXPECT_FALSE(Parse(with_signatures(101))->WithinStackLimit());
    // The last key lies on the stack beside the signatures.
    EXPECT_TRUE(Parse(with_signatures(999), TAPSCRIPT)->WithinStackLimit());
    // 1,000 signatures and a key pushed beside them would be 1,001 elements.
    EXPECT_FALSE(Parse(with_signatures(1'000), TAPSCRIPT)->WithinStackLimit());

    // 100 checked signatures of 35 bytes, a last one, and wrappers of one byte.
    const std::string keys = Repeat("and_v(v:pk(A),", 101);
    const auto with_length = [&](int wrappers) {
        return keys + std::string(wrappers, 'n') + ":pk(B)" + std::string(101, ')');
    };
    // The 101 and_v parts have 101 x 35 bytes, pk(B) has 35 and the wrappers 30, which makes
    // 3,600. One wrapper more and there is no tree at all.
    const NodePtr longest = Parse(with_length(30));
    ASSERT_TRUE(longest);
    EXPECT_EQ(longest->ScriptSize(), 3'600U);
    EXPECT_TRUE(longest->IsValidNode());
    EXPECT_FALSE(Parse(with_length(31)));
}

TEST(Miniscript, RepeatedKeysAreMarkedUpToTheRoot)
{
    // D occurs twice under the innermost and_b, so the mark is set there and on the nodes above
    // it, but not on v:pk(C) beside it. FirstInsaneSub gives that and_b and not the root.
    const NodePtr tree = Parse("and_b(and_b(pk(A),s:pk(B)),a:and_v(v:pk(C),and_b(pk(D),s:pk(D))))");
    EXPECT_EQ(tree->dup_keys, true);
    EXPECT_EQ(tree->subs[0]->dup_keys, false);
    EXPECT_EQ(tree->subs[1]->dup_keys, true);
    EXPECT_EQ(tree->subs[1]->subs[0]->subs[0]->dup_keys, false);
    EXPECT_EQ(FirstInsaneSub(*tree), tree->subs[1]->subs[0]->subs[1].get());
    EXPECT_EQ(Parse("multi(1,A,A)")->dup_keys, true);
    EXPECT_EQ(Parse("and_b(pk(A),s:pk(A))")->dup_keys, true);

    const NodePtr sane = Parse("thresh(2,pk(A),s:pk(B),s:pk(C))");
    EXPECT_TRUE(sane->IsSaneScript());
    EXPECT_EQ(FirstInsaneSub(*sane), nullptr);
    // The copy has a script of the same size but does not count as sane, so the verdict on the
    // original does not carry over.
    const NodePtr copy = CloneTree(*sane);
    EXPECT_EQ(copy->ScriptSize(), sane->ScriptSize());
    EXPECT_FALSE(copy->IsSaneScript());
}

TEST(Miniscript, SanityAsksForSignaturesThatOnlySignersCanChange)
{
    // This needs no signature at all. In the or_b below, a hash is dissatisfied by 32 wrong bytes
    // of any kind, so others could change the witness. The last expression has a signature but
    // needs a height and a time lock together.
    EXPECT_FALSE(Parse("older(10)")->IsSaneScript());
    EXPECT_FALSE(Parse("older(10)")->RequiresSignature());
    EXPECT_FALSE(Parse("or_b(sha256(H),a:sha256(H))")->IsNonMalleableNode());
    EXPECT_FALSE(Parse("and_v(v:pk(A),and_v(v:older(10),older(4194305)))")->IsSaneScript());
}

TEST(Miniscript, TreesCanBeAsDeepAsScriptsAreLong)
{
    // A function that called itself for each level could exhaust the call stack; this goes for
    // parsing, copying, writing, reading back and freeing the tree.
    constexpr int DEPTH = 329'000;
    LetterKeys keys{TAPSCRIPT};
    const NodePtr tree = ParseMiniscript(std::string(DEPTH, 'n') + ":pk(A)", keys);
    ASSERT_TRUE(tree);
    const NodePtr copy = CloneTree(*tree);
    const CScript script = keys.ScriptOf(*copy);
    // Each n is one byte, and pk(A) has 34: the push of a 32-byte key and OP_CHECKSIG.
    EXPECT_EQ(script.size(), DEPTH + 34U);
    EXPECT_EQ(keys.TextOf(*copy), std::string(DEPTH, 'n') + ":pk(A)");
    LetterKeys found{TAPSCRIPT};
    EXPECT_TRUE(NodeFromScript(script, found));
}
