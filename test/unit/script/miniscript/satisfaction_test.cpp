/*
 * Checks that FindSatisfaction picks the expected witness for an expression, and that the
 * interpreter accepts what it picks. LetterSatisfier plays both sides: the search asks it for
 * signatures, preimages and locks, and the interpreter asks the same object whether signatures and
 * locks hold. Passes runs a script on a witness, and Describe writes a witness in letters for the
 * table of the first test. The last three tests use expressions of about a thousand parts and
 * more.
 */
#include "script/miniscript/satisfaction.h"

#include "letter_keys.h"
#include "script/interpreter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

using namespace miniscript;

namespace {

using Bytes = std::vector<unsigned char>;

// Not a real signature: the two signature checks below rebuild it from the last byte of the key
// and compare.
Bytes SignatureOf(char letter) { return Bytes(64, letter); }

// Knows the signatures of some letters, the preimage if "#" is among them, and passes locks for "!".
class LetterSatisfier : public MiniscriptSatisfier, public BaseSignatureChecker
{
public:
    // The keys are held by reference and must outlive the satisfier. The tree must have been
    // parsed with them, as key numbers are looked up in their letters.
    LetterSatisfier(const LetterKeys& keys, std::string known) : m_keys{keys}, m_known{std::move(known)} {}

    Availability SignForKey(uint32_t key, Bytes& signature) override
    {
        if (!Knows(m_keys.letters[key])) return Availability::NO;
        signature = SignatureOf(m_keys.letters[key]);
        return Availability::AVAILABLE;
    }
    Bytes KeyBytes(uint32_t key) override { return m_keys.BytesOf(m_keys.letters[key]); }
    // The lock's value plays no part. CheckLockTime and CheckSequence give the interpreter the
    // same answer, so search and script agree.
    bool CheckAbsoluteLock(uint32_t) override { return Knows('!'); }
    bool CheckRelativeLock(uint32_t) override { return Knows('!'); }
    Availability PreimageForSha256(std::span<const unsigned char>, Bytes& out) override { return Find(out); }
    Availability PreimageForHash256(std::span<const unsigned char>, Bytes& out) override { return Find(out); }
    Availability PreimageForRipemd160(std::span<const unsigned char>, Bytes& out) override
    {
        return Find(out);
    }
    Availability PreimageForHash160(std::span<const unsigned char>, Bytes& out) override { return Find(out); }

    bool CheckEcdsaSignature(const Bytes& signature, const Bytes& key, const CScript&,
                             SigVersion) const override
    {
        return signature == SignatureOf(key.back());
    }
    bool CheckSchnorrSignature(std::span<const unsigned char> signature, std::span<const unsigned char> key,
                               SigVersion, ScriptExecData&, ScriptError_t*) const override
    {
        return std::ranges::equal(signature, SignatureOf(key.back()));
    }
    bool CheckLockTime(const CScriptNumber&) const override { return Knows('!'); }
    bool CheckSequence(const CScriptNumber&) const override { return Knows('!'); }

private:
    bool Knows(char letter) const { return m_known.find(letter) != m_known.npos; }
    // Without # the buffer stays as it was and the answer is still AVAILABLE;
    // and_v(v:pk(A),sha256(H)) with only A known must then come out as none.
    Availability Find(Bytes& preimage)
    {
        // An answer without a value must not count.
        if (Knows('#')) preimage = PREIMAGE;
        return Availability::AVAILABLE;
    }

    const LetterKeys& m_keys;
    std::string m_known;
};

bool Passes(ScriptStack stack, const CScript& script, MsContext context, const BaseSignatureChecker& checker)
{
    // These flags refuse what others could alter in a witness, such as a non-empty failed
    // signature or an OP_IF argument other than empty and 1. No flag for signature encoding is
    // among them, since 64 equal bytes are no ECDSA encoding.
    constexpr uint32_t FLAGS = SCRIPT_VERIFY_NULL_DUMMY | SCRIPT_VERIFY_MINIMAL_PUSHES |
                               SCRIPT_VERIFY_MINIMAL_IF | SCRIPT_VERIFY_NULL_FAIL |
                               SCRIPT_VERIFY_LOCKTIME_OPCODE | SCRIPT_VERIFY_SEQUENCE_OPCODE;
    ScriptExecData execution;
    execution.m_validation_weight_left_init = true;
    // Tapscript takes 50 for a signature, so this is enough for 20,000 of them.
    execution.m_validation_weight_left = 1'000'000;
    const SigVersion version = IsTapscript(context) ? SigVersion::TAPSCRIPT : SigVersion::WITNESS_V0;
    return EvaluateScript(stack, script, FLAGS, checker, version, execution) && stack.size() == 1 &&
           StackItemIsTrue(stack.back());
}

// The witness in letters: a signature's or a key's own, the preimage, 1, and _ for an empty element.
std::string Describe(const ScriptStack& stack, const LetterKeys& keys)
{
    std::string text;
    for (const Bytes& element : stack) {
        // Empty elements come first because later branches read the last byte.
        if (element.empty()) {
            text += "_ ";
        } else if (element == Bytes{1}) {
            text += "1 ";
        } else if (element == PREIMAGE) {
            text += "# ";
        } else if (element == keys.BytesOf(static_cast<char>(element.back()))) {
            text += std::string{"key"} + static_cast<char>(element.back()) + " ";
        } else {
            text += std::string(1, static_cast<char>(element.back())) + " ";
        }
    }
    return text.empty() ? text : text.substr(0, text.size() - 1);
}

} // namespace

TEST(Satisfaction, TheBestWitnessIsFound)
{
    // A fragment that runs first finds its elements on top, so and_v(v:pk(A),pk(B)) reads B A.
    // older(10) gets none even when its lock passes, as its witness would hold no signature. In
    // multi the leading empty element is the dummy of OP_CHECKMULTISIG, while multi_a has one
    // element for each key, the first key's on top. In the thresh of three, C's key is needed even
    // when C does not sign, so the pairs AB, AC and BC cost the same and the later two parts win.
    struct {
        MsContext context;
        std::string text;
        std::string known;
        std::string witness; // the top of the stack last
    } const cases[]{
        {P2WSH, "pk(A)", "A", "A"},
        {P2WSH, "pk(A)", "B", "none"},
        {P2WSH, "pkh(A)", "A", "A keyA"},
        {P2WSH, "and_v(v:pk(A),pk(B))", "AB", "B A"},
        {P2WSH, "older(10)", "!", "none"},
        {P2WSH, "and_v(v:pk(A),older(10))", "A!", "A"},
        {P2WSH, "and_v(v:pk(A),older(10))", "A", "none"},
        {P2WSH, "and_v(v:pk(A),sha256(H))", "A#", "# A"},
        {P2WSH, "and_v(v:pk(A),sha256(H))", "A", "none"},
        // The first branch costs a byte more to choose.
        {P2WSH, "or_i(pk(A),pk(B))", "AB", "B _"},
        {P2WSH, "or_i(pk(A),pkh(B))", "AB", "A 1"},
        {P2WSH, "or_d(pk(A),pkh(B))", "B", "B keyB _"},
        {P2WSH, "andor(pk(A),pk(B),pk(C))", "AC", "C _"},
        {P2WSH, "andor(pk(A),pk(B),pk(C))", "ABC", "C _"},
        {P2WSH, "multi(2,A,B,C)", "AC", "_ A C"},
        {P2WSH, "multi(2,A,B,C)", "ABC", "_ A B"},
        {P2WSH, "multi(2,A,B,C)", "A", "none"},
        {TAPSCRIPT, "multi_a(1,A,B)", "B", "B _"},
        {TAPSCRIPT, "multi_a(2,A,B,C)", "ABC", "C B _"},
        // Later children win a tie.
        {P2WSH, "thresh(1,pk(A),s:pk(B))", "AB", "B _"},
        {P2WSH, "thresh(2,pk(A),s:pk(B),a:pkh(C))", "AC", "C keyC _ A"},
        {P2WSH, "thresh(2,pk(A),s:pk(B),a:pkh(C))", "ABC", "C keyC B _"},
        // Dissatisfactions beside a satisfaction.
        {P2WSH, "or_b(multi(2,A,B),a:pk(C))", "AC", "C _ _ _"},
        {TAPSCRIPT, "or_b(multi_a(2,A,B),a:pk(C))", "AC", "C _ _"},
        {P2WSH, "or_d(j:and_v(v:pk(A),pk(B)),pk(C))", "AC", "C _"},
        {P2WSH, "or_d(thresh(2,pk(A),s:pk(B)),pk(C))", "AC", "C _ _"},
    };
    for (const auto& [context, text, known, witness] : cases) {
        LetterKeys keys{context};
        const NodePtr tree = ParseMiniscript(WithHashes(text), keys);
        LetterSatisfier satisfier{keys, known};
        // The old element shows that a failed search leaves the stack alone and a successful one
        // replaces it, as Describe would print the 9 otherwise.
        ScriptStack stack{{9}};
        if (FindSatisfaction(*tree, satisfier, stack) == Availability::NO) {
            EXPECT_EQ(stack, ScriptStack{{9}});
            EXPECT_EQ(witness, "none") << text << " with " << known;
        } else {
            EXPECT_EQ(Describe(stack, keys), witness) << text << " with " << known;
        }
    }
}

// Every expression with everything that can be known of it: a witness exists when it must, and always passes.
TEST(Satisfaction, WhatIsFoundPassesTheInterpreter)
{
    // In the first row A must be known, and B or the lock, which is 3 of 8 cases; C and the
    // preimage do not matter, so 3 x 4 = 12. D and E are never known, so the thresh of 3 needs A,
    // B and C, which leaves 4.
    struct {
        MsContext context;
        std::string text;
        int witnesses; // among the 32 combinations of three signatures, the preimage and the locks
    } const cases[]{
        {P2WSH, "and_v(v:pk(A),or_d(pk(B),dv:older(10)))", 12},
        {TAPSCRIPT, "and_v(v:pk(A),or_d(pk(B),dv:older(10)))", 12},
        {P2WSH, "thresh(2,pk(A),s:pk(B),sln:after(10))", 16},
        {P2WSH, "thresh(3,multi(1,A),a:pkh(B),s:pk(C),aj:and_v(v:pk(D),pk(E)))", 4},
        {P2WSH, "andor(pk(A),or_i(and_v(v:pkh(B),hash160(H)),older(1)),pk(C))", 21},
        {P2WSH, "t:or_c(pk(A),or_c(pk(B),v:pkh(C)))", 28},
        {P2WSH, "or_b(pk(A),a:and_b(pk(B),s:pk(C)))", 20},
        {P2WSH, "and_b(pk(A),a:and_n(pk(B),after(500000000)))", 4},
        {P2WSH, "uuj:and_v(v:pk(A),pk(B))", 8},
        {P2WSH, "c:and_v(v:hash256(H),or_i(pk_k(A),pk_h(B)))", 12},
        {P2WSH, "and_v(v:ripemd160(H),multi(2,A,B,C))", 8},
        {TAPSCRIPT, "and_v(v:sha256(H),multi_a(2,A,B,C))", 8},
        {TAPSCRIPT, "thresh(2,multi_a(1,A,B),a:pk(C),sln:older(7))", 20},
    };
    for (const auto& [context, text, witnesses] : cases) {
        LetterKeys keys{context};
        const NodePtr tree = ParseMiniscript(WithHashes(text), keys);
        ASSERT_TRUE(tree->IsSaneScript()) << text;
        const CScript script = keys.ScriptOf(*tree);
        int found = 0;
        for (int combination = 0; combination < 32; ++combination) {
            std::string known;
            // Bit i stands for sign i of the string: 9 is 01001 in binary and gives A and #.
            for (int i = 0; i < 5; ++i)
                if ((combination >> i & 1) != 0) known += "ABC#!"[i];
            LetterSatisfier satisfier{keys, known};
            ScriptStack stack;
            if (FindSatisfaction(*tree, satisfier, stack) == Availability::NO) continue;
            ++found;
            EXPECT_TRUE(Passes(stack, script, context, satisfier)) << text << " with " << known;
            EXPECT_LE(std::ssize(stack), tree->SatStackItems()) << text;
        }
        // An exact count notices both a witness that is not found and one that should not exist.
        EXPECT_EQ(found, witnesses) << text;
    }
}

TEST(Satisfaction, ManyKeysTakeNoTime)
{
    std::string text = "multi_a(500";
    // Even places get A, which makes 500 of the 999 keys, just the threshold.
    for (int i = 0; i < 999; ++i) text += i % 2 == 0 ? ",A" : ",B";
    LetterKeys keys{TAPSCRIPT};
    const NodePtr tree = ParseMiniscript(text + ")", keys);
    LetterSatisfier satisfier{keys, "A"};
    ScriptStack stack;
    EXPECT_EQ(FindSatisfaction(*tree, satisfier, stack), Availability::AVAILABLE);
    // 500 signatures and an empty element for each of the 499 other keys.
    EXPECT_EQ(stack.size(), 999U);
}

TEST(Satisfaction, MorePartsThanAStackHoldsAreNotTried)
{
    // Each pk takes one element, signed or not, so 1,001 parts need one more than the 1,000 a
    // stack may hold.
    for (const int parts : {1'000, 1'001}) {
        std::string text = "thresh(1,pk(A)";
        for (int i = 1; i < parts; ++i) text += ",s:pk(B)";
        LetterKeys keys{TAPSCRIPT};
        const NodePtr tree = ParseMiniscript(text + ")", keys);
        LetterSatisfier satisfier{keys, "A"};
        ScriptStack stack;
        EXPECT_EQ(FindSatisfaction(*tree, satisfier, stack),
                  parts > 1'000 ? Availability::NO : Availability::AVAILABLE);
    }
}

TEST(Satisfaction, PartsThatNothingSatisfiesTakeNoTime)
{
    // No part can be satisfied, yet the script is valid. Counting each part against each possible
    // number of satisfied ones would take 40,000 x 20,000 = 800 million steps.
    std::string text = "thresh(20000,0";
    for (int i = 1; i < 40'000; ++i) text += ",a:0";
    LetterKeys keys{TAPSCRIPT};
    const NodePtr tree = ParseMiniscript(text + ")", keys);
    EXPECT_TRUE(tree->IsValidScript() && tree->IsUnsatisfiable());
    LetterSatisfier satisfier{keys, ""};
    ScriptStack stack;
    EXPECT_EQ(FindSatisfaction(*tree, satisfier, stack), Availability::NO);
}
