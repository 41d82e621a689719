/*
 * Runs spends through VerifyInputScript and compares the error each one ends with. A row gives
 * both scripts as hex, the flags and the witness; Check decodes and verifies it with
 * TrustingChecker in place of real signature checks, so the outcome depends on the script rules.
 * LeafCase builds such a row for a taproot script path, with an output and a control block that
 * fit together. The last test leaves verification aside and counts signature operations.
 */
#include "script/input_verification.h"

#include "crypto/sha256.h"
#include "keys/public_key.h"
#include "test/support/repeated_text.h"
#include "test/unit/script/script_from_hex.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

Bytes HashWithSha256(const Bytes& data)
{
    // Finalize writes through a bare pointer, so the 32 bytes must exist before the call.
    Bytes hash(32);
    Sha256Hasher{}.Write(data.data(), data.size()).Finalize(hash.data());
    return hash;
}

// Takes every signature for good, and no lock time.
class TrustingChecker : public BaseSignatureChecker
{
public:
    // With this a one-byte item such as {1} serves as a signature. Lock time checks are not
    // overridden, so the base class answers them, and the rows for locks that are not met rely on
    // its refusal.
    bool CheckEcdsaSignature(const Bytes&, const Bytes&, const CScript&, SigVersion) const override
    {
        return true;
    }
    bool CheckSchnorrSignature(std::span<const unsigned char>, std::span<const unsigned char>, SigVersion,
                               ScriptExecData&, ScriptError_t*) const override
    {
        return true;
    }
};

struct Case {
    const char* what;
    std::string script_sig;
    std::string script_pub_key;
    uint32_t flags;
    ScriptError_t expected;
    // Bottom of the stack first, so a witness script or control block stands at the end. The
    // default lets rows without a witness leave it out.
    std::vector<Bytes> witness{};
};

void Check(const Case& test)
{
    SCOPED_TRACE(test.what);
    const CScriptWitness witness{test.witness};
    // No row expects this value, so a verifier that returns without setting the error is caught.
    ScriptError_t error = SCRIPT_ERROR_COUNT;
    const bool valid = VerifyInputScript(ScriptFromHex(test.script_sig), ScriptFromHex(test.script_pub_key),
                                         &witness, test.flags, TrustingChecker{}, &error);
    // Compared as text so that a mismatch prints words instead of two numbers.
    EXPECT_EQ(ScriptErrorText(error), ScriptErrorText(test.expected));
    // Result and error must agree: true goes with SCRIPT_ERROR_NONE and with no other code.
    EXPECT_EQ(valid, test.expected == SCRIPT_ERROR_NONE);
}

// Each set contains the one it builds on, so a row that names TAPROOT also has the witness and
// P2SH rules switched on.
constexpr uint32_t WITNESS = SCRIPT_VERIFY_P2SH | SCRIPT_VERIFY_WITNESS;
constexpr uint32_t TAPROOT = WITNESS | SCRIPT_VERIFY_TAPROOT_RULES;

// The curve's base point.
const Bytes INTERNAL_KEY{ParseHexBytes("79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798")};
// OP_1 and a push of 32 bytes, which is a version 1 program. The key stands here without a tweak,
// so the filler control blocks used below do not lead to it. It must stay after INTERNAL_KEY,
// which has to be initialized first.
const std::string KEY_PROGRAM{"5120" + BytesToHex(INTERNAL_KEY)};

// Spends an output that holds one leaf script.
Case LeafCase(const char* what, const std::string& leaf, std::vector<Bytes> items, uint32_t flags,
              ScriptError_t expected, unsigned char leaf_version = TAPSCRIPT_LEAF_VERSION)
{
    const Bytes script{ParseHexBytes(leaf)};
    // With a single leaf, the leaf hash is also the root of the tree. No sibling hashes are needed
    // and the control block keeps its smallest size, 1 + 32 = 33 bytes.
    const uint256 root{ComputeTapLeafHash(leaf_version, script)};
    const auto [output_key, parity] = *XOnlyKey{INTERNAL_KEY}.TaprootTweak(&root);
    // The lowest bit of the first byte holds the parity of the output key and the other bits the
    // leaf version, so versions must be even: 0xc2 with parity 1 gives 0xc3.
    Bytes control{static_cast<unsigned char>(leaf_version | parity)};
    control.insert(control.end(), INTERNAL_KEY.begin(), INTERNAL_KEY.end());
    // The order is fixed: what the script consumes, then the script, then the control block at the
    // end.
    items.push_back(script);
    items.push_back(control);
    return {what, "", "5120" + BytesToHex(output_key), TAPROOT | flags, expected, std::move(items)};
}

} // namespace

// In the rows for a branch not taken, 00 63 and 68 51 stand for 0 OP_IF and OP_ENDIF 1. What lies
// between is not run, so OP_VER and OP_RESERVED pass, while OP_VERIF, OP_CAT and an oversized push
// fail all the same. The length in 4d0902 is little-endian: 0x0209 is 521, one more than allowed.
TEST(InputVerification, BaseScriptsObeyEveryLimit)
{
    // 0x21 pushes 33 bytes, the prefix 02 and 32 bytes of 0x11. The row that uses it puts the
    // empty signature, 00, into the very script it signs, and that is the fault it expects.
    const std::string key_push{"2102" + std::string(64, '1')};
    // Twenty needs a data push, 0114, because the number opcodes end at 16. The multisig counts 1
    // for itself and 20 for its keys, so 180 more operations reach the limit of 201 and 181 exceed
    // it.
    const std::string two_of_twenty{"52" + Repeat("51", 20) + "0114ae"};
    // Lock time operands may have five bytes where arithmetic stops at four, so 05ffffffff00 reads
    // as 4294967295 and only six bytes are too many. In the row for the relative lock switched
    // off, 050000008000 is 2^31 in little-endian: that bit disables the lock, so it passes
    // although the checker accepts no lock time.
    const Case cases[]{
        {"true", "51", "", 0, SCRIPT_ERROR_NONE},
        {"negative zero", "0180", "", 0, SCRIPT_ERROR_FALSE_RESULT},
        {"OP_VERIF in a branch not taken", "", "0063656851", 0, SCRIPT_ERROR_BAD_OPCODE},
        {"OP_VER in a branch not taken", "", "0063626851", 0, SCRIPT_ERROR_NONE},
        {"OP_RESERVED in a branch not taken", "", "0063506851", 0, SCRIPT_ERROR_NONE},
        {"OP_CAT in a branch not taken", "", "00637e6851", 0, SCRIPT_ERROR_DISABLED_OPCODE},
        {"521 bytes in a branch not taken", "", "00634d0902" + Repeat("00", 521) + "6851", 0,
         SCRIPT_ERROR_PUSH_TOO_BIG},
        {"201 operations", "51", Repeat("61", 201), 0, SCRIPT_ERROR_NONE},
        {"202 operations", "51", Repeat("61", 202), 0, SCRIPT_ERROR_TOO_MANY_OPS},
        {"2 of 20 counts 21", "005151", two_of_twenty + Repeat("61", 180), 0, SCRIPT_ERROR_NONE},
        {"2 of 20 and one too many", "005151", two_of_twenty + Repeat("61", 181), 0,
         SCRIPT_ERROR_TOO_MANY_OPS},
        {"10001 bytes", "51", Repeat("00", 10'001), 0, SCRIPT_ERROR_SCRIPT_TOO_BIG},
        {"1000 items", Repeat("51", 1'000), "", 0, SCRIPT_ERROR_NONE},
        {"1001 items", Repeat("51", 1'001), "", 0, SCRIPT_ERROR_STACK_TOO_BIG},
        {"-1 pushed as data", "0181", "", SCRIPT_VERIFY_MINIMAL_PUSHES, SCRIPT_ERROR_NOT_MINIMAL_PUSH},
        {"-1 pushed by its opcode", "4f", "", SCRIPT_VERIFY_MINIMAL_PUSHES, SCRIPT_ERROR_NONE},
        {"operand of five bytes", "050000000001", "8b", 0, SCRIPT_ERROR_UNKNOWN},
        {"OP_IF takes any truth", "52", "635168", 0, SCRIPT_ERROR_NONE},
        {"OP_ELSE alone", "51", "67", 0, SCRIPT_ERROR_UNBALANCED_IF},
        {"OP_ENDIF alone", "51", "68", 0, SCRIPT_ERROR_UNBALANCED_IF},
        {"OP_IF left open", "51", "6351", 0, SCRIPT_ERROR_UNBALANCED_IF},
        {"OP_PICK beyond the stack", "", "515179", 0, SCRIPT_ERROR_STACK_UNDERFLOW},
        {"lock time of six bytes", "06ffffffff0000", "b1", SCRIPT_VERIFY_LOCKTIME_OPCODE,
         SCRIPT_ERROR_UNKNOWN},
        {"negative lock time", "4f", "b1", SCRIPT_VERIFY_LOCKTIME_OPCODE, SCRIPT_ERROR_NEGATIVE_LOCKTIME},
        {"lock time not met", "05ffffffff00", "b1", SCRIPT_VERIFY_LOCKTIME_OPCODE,
         SCRIPT_ERROR_LOCKTIME_UNSATISFIED},
        {"lock time not enforced", "51", "b1", SCRIPT_VERIFY_DISCOURAGE_NOP_UPGRADES, SCRIPT_ERROR_NONE},
        {"relative lock not met", "51", "b2", SCRIPT_VERIFY_SEQUENCE_OPCODE,
         SCRIPT_ERROR_LOCKTIME_UNSATISFIED},
        {"relative lock switched off", "050000008000", "b2", SCRIPT_VERIFY_SEQUENCE_OPCODE,
         SCRIPT_ERROR_NONE},
        {"empty signature in its own script", "", "00" + key_push + "ac", SCRIPT_VERIFY_CONST_SCRIPT_CODE,
         SCRIPT_ERROR_SIG_IN_SCRIPT_CODE},
        {"multisig with a dummy", "5151",
         "5151"
         "51ae",
         SCRIPT_VERIFY_NULL_DUMMY, SCRIPT_ERROR_DUMMY_NOT_EMPTY},
        {"items left behind", "5151", "", WITNESS | SCRIPT_VERIFY_CLEAN_STACK, SCRIPT_ERROR_STACK_NOT_CLEAN},
        {"P2QR output", "", "5020" + Repeat("11", 32), 0, SCRIPT_ERROR_BAD_OPCODE},
    };
    for (const Case& test : cases) Check(test);
}

TEST(InputVerification, WitnessProgramsAreMatchedWithTheirWitness)
{
    const Bytes item{1};
    const Bytes checksigadd{0xba};
    // Holds the true hash of the script, so that verification gets past the hash comparison and
    // fails at the opcode itself.
    const std::string checksigadd_program{"0020" + BytesToHex(HashWithSha256(checksigadd))};
    const std::string key_hash{"0014" + Repeat("11", 20)};
    // A key hash wants exactly two items, signature and key. 52021111 is version 2 with a program
    // of two bytes: unknown, so it passes unless the flag discourages it. The anchor, 51024e73, is
    // version 1 with two bytes and passes under that same flag, even with a witness item.
    const Case cases[]{
        {"key hash with three items",
         "",
         key_hash,
         WITNESS,
         SCRIPT_ERROR_WITNESS_PROGRAM_MISMATCH,
         {item, item, item}},
        {"21 bytes", "", "0015" + Repeat("11", 21), WITNESS, SCRIPT_ERROR_WITNESS_PROGRAM_LENGTH, {item}},
        {"script hash without witness", "", "0020" + Repeat("11", 32), WITNESS, SCRIPT_ERROR_WITNESS_EMPTY},
        {"input script", "51", key_hash, WITNESS, SCRIPT_ERROR_WITNESS_SCRIPTSIG_NOT_EMPTY, {item, item}},
        {"OP_CHECKSIGADD outside tapscript",
         "",
         checksigadd_program,
         WITNESS,
         SCRIPT_ERROR_BAD_OPCODE,
         {checksigadd}},
        {"witness without a program", "51", "", WITNESS, SCRIPT_ERROR_WITNESS_UNEXPECTED, {item}},
        {"unknown version", "", "52021111", WITNESS, SCRIPT_ERROR_NONE},
        {"unknown version, discouraged", "", "52021111", WITNESS | SCRIPT_VERIFY_DISCOURAGE_WITNESS_UPGRADES,
         SCRIPT_ERROR_UPGRADABLE_WITNESS_PROGRAM},
        {"anchor",
         "",
         "51024e73",
         WITNESS | SCRIPT_VERIFY_DISCOURAGE_WITNESS_UPGRADES,
         SCRIPT_ERROR_NONE,
         {item}},
    };
    for (const Case& test : cases) Check(test);
}

TEST(InputVerification, CarriedProgramsNeedTheirExactPush)
{
    // 22 bytes in all: the version, the length 0x14 and 20 bytes of hash. That is why the pushes
    // below have the length 0x16.
    const std::string program{"0014" + Repeat("11", 20)};
    const std::string output{"a914" + BytesToHex(ScriptId{ScriptFromHex(program)}) + "87"};
    const std::vector<Bytes> witness{{1}, {1}};
    // 4c16 pushes the same 22 bytes as 16 does, so the P2SH hash matches. A witness program
    // carried this way still demands the direct push as the whole input script.
    Check({"pushed with a length byte", "4c16" + program, output, WITNESS,
           SCRIPT_ERROR_WITNESS_P2SH_SCRIPTSIG, witness});
    // The rule for short pushes applies while the input script runs, before the witness program is
    // looked at, so its error comes first.
    Check({"the same where pushes must be short", "4c16" + program, output,
           WITNESS | SCRIPT_VERIFY_MINIMAL_PUSHES, SCRIPT_ERROR_NOT_MINIMAL_PUSH, witness});
    // The push is right, so the key is looked at: it does not hash to the program.
    Check({"pushed directly", "16" + program, output, WITNESS, SCRIPT_ERROR_EQUALVERIFY_FAILED, witness});
}

// Leaf scripts are free of two limits of base scripts: 10,001 no-ops and a final 51 pass here,
// beyond both 10,000 bytes and 201 operations. The limit of 1,000 stack items remains.
TEST(InputVerification, TaprootSpendsFollowTheirPath)
{
    // The last item is an annex if it begins with 0x50 and at least one other item is there.
    // Alone, the same bytes are the signature of a key path spend.
    const Bytes annex{0x50, 1};
    // A control block has 33 + 32 * n bytes with n up to 128. So 4129 = 33 + 4096 is the largest,
    // 4161 would need n = 129, and 32 is one byte short of the smallest. Blocks of a good size go
    // on to the comparison with the output key, which these filler bytes fail.
    const auto control_block = [](size_t size) { return Bytes(size, 0xc0); };
    // A success opcode settles the result as soon as the scan meets it. In 504c05 it comes first
    // and the cut-off push no longer matters; in 4c0550 the push wants five bytes and has one, so
    // the scan fails before 50 is read as an opcode. The OP_CHECKSIGADD row adds 1 for the
    // signature to 2 and compares with 3. With leaf version 0xc2 even 6a, OP_RETURN, passes,
    // because the script is not run.
    const Case cases[]{
        {"key path", "", KEY_PROGRAM, TAPROOT, SCRIPT_ERROR_NONE, {{1}}},
        {"key path with annex", "", KEY_PROGRAM, TAPROOT, SCRIPT_ERROR_NONE, {{1}, annex}},
        {"a signature that looks like an annex", "", KEY_PROGRAM, TAPROOT, SCRIPT_ERROR_NONE, {annex}},
        {"no witness", "", KEY_PROGRAM, TAPROOT, SCRIPT_ERROR_WITNESS_EMPTY},
        {"control block of 32 bytes",
         "",
         KEY_PROGRAM,
         TAPROOT,
         SCRIPT_ERROR_CONTROL_BLOCK_SIZE,
         {{}, control_block(32)}},
        {"of 33", "", KEY_PROGRAM, TAPROOT, SCRIPT_ERROR_WITNESS_PROGRAM_MISMATCH, {{}, control_block(33)}},
        {"of 4129",
         "",
         KEY_PROGRAM,
         TAPROOT,
         SCRIPT_ERROR_WITNESS_PROGRAM_MISMATCH,
         {{}, control_block(4129)}},
        {"of 4161", "", KEY_PROGRAM, TAPROOT, SCRIPT_ERROR_CONTROL_BLOCK_SIZE, {{}, control_block(4161)}},

        LeafCase("leaf script", "51", {}, 0, SCRIPT_ERROR_NONE),
        LeafCase("more than 10000 bytes", Repeat("61", 10'001) + "51", {}, 0, SCRIPT_ERROR_NONE),
        LeafCase("success opcode after a cut-off push", "4c0550", {}, 0, SCRIPT_ERROR_BAD_OPCODE),
        LeafCase("success opcode before it", "504c05", {}, 0, SCRIPT_ERROR_NONE),
        LeafCase("success opcode, discouraged", "50", {}, SCRIPT_VERIFY_DISCOURAGE_SUCCESS_OPCODES,
                 SCRIPT_ERROR_UPGRADABLE_SUCCESS_OPCODE),
        LeafCase("1001 items", "51", std::vector<Bytes>(1'001), 0, SCRIPT_ERROR_STACK_TOO_BIG),
        LeafCase("1001 items and a success opcode", "50", std::vector<Bytes>(1'001), 0, SCRIPT_ERROR_NONE),
        LeafCase("OP_IF takes 1 alone", "635168", {{2}}, 0, SCRIPT_ERROR_TAPSCRIPT_IF_ARG),
        LeafCase("multisig", "00005151ae", {}, 0, SCRIPT_ERROR_TAPSCRIPT_CHECKMULTISIG),
        LeafCase("empty key", "00ac", {{1}}, 0, SCRIPT_ERROR_BAD_KEY_ENCODING),
        LeafCase("unknown kind of key", "21" + std::string(66, '2') + "ac", {{1}}, 0, SCRIPT_ERROR_NONE),
        LeafCase("unknown kind of key, discouraged", "21" + std::string(66, '2') + "ac", {{1}},
                 SCRIPT_VERIFY_DISCOURAGE_PUBKEY_TYPES, SCRIPT_ERROR_UPGRADABLE_KEY_TYPE),
        LeafCase("OP_CHECKSIGADD", "5220" + BytesToHex(INTERNAL_KEY) + "ba5387", {{1}}, 0, SCRIPT_ERROR_NONE),
        LeafCase("unknown leaf version", "6a", {}, 0, SCRIPT_ERROR_NONE, 0xc2),
        LeafCase("unknown leaf version, discouraged", "6a", {}, SCRIPT_VERIFY_DISCOURAGE_TAPROOT_VERSIONS,
                 SCRIPT_ERROR_UPGRADABLE_TAPROOT_VERSION, 0xc2),
    };
    for (const Case& test : cases) Check(test);
}

TEST(InputVerification, WitnessSignatureOperationsAreCounted)
{
    // An empty item and a script for 2 of 3 keys, each key being the single byte 0x11. The count
    // comes from the 53 in front of ae.
    const CScriptWitness two_of_three{{{},
                                       ParseHexBytes("52"
                                                     "0111"
                                                     "0111"
                                                     "0111"
                                                     "53ae")}};
    EXPECT_EQ(CountWitnessSignatureOps({}, ScriptFromHex("0014" + Repeat("11", 20)), nullptr, WITNESS), 1);
    // The program is not the hash of that script, yet 3 are counted: counting reads the last
    // witness item without comparing hashes.
    EXPECT_EQ(CountWitnessSignatureOps({}, ScriptFromHex("0020" + Repeat("11", 32)), &two_of_three, WITNESS),
              3);
    EXPECT_EQ(CountWitnessSignatureOps({}, ScriptFromHex("0020" + Repeat("11", 32)), &two_of_three,
                                       SCRIPT_VERIFY_P2SH),
              0);
    // A version 1 program adds nothing to this count, even when the last witness item is a
    // multisig script.
    EXPECT_EQ(CountWitnessSignatureOps({}, ScriptFromHex(KEY_PROGRAM), &two_of_three, TAPROOT), 0);
    // The input script is a single push of a key hash program. The hash in the output does not
    // belong to it, which again makes no difference to the count of 1.
    const CScript carried{ScriptFromHex("160014" + Repeat("11", 20))};
    EXPECT_EQ(
        CountWitnessSignatureOps(carried, ScriptFromHex("a914" + Repeat("22", 20) + "87"), nullptr, WITNESS),
        1);
}
