/*
 * Decides whether an input may spend an output by running the script signature, the output's
 * script, a P2SH redeem script and a witness program, as far as the flags switch them on.
 * InputVerification carries one stack through the first three. Witness programs go to
 * VerifyWitnessProgramScript, which picks the rules by version and may run a script through
 * ExecuteWitnessStack on a stack of its own. The tap hash functions rebuild the root that a
 * taproot output commits to. Signature operations in witnesses are counted apart, without running
 * a script.
 */
#include "script/input_verification.h"

#include "keys/public_key.h"
#include "primitives/opcodes.h"
#include "serialize/hash.h"
#include "serialize/serialize.h"
#include "util/checks.h"

#include <algorithm>
#include <utility>

namespace {

using StackItem = std::vector<unsigned char>;

// Used when the caller passes a null witness. InputVerification keeps a reference to it, so it
// can't be a temporary.
const CScriptWitness EMPTY_WITNESS;

bool Succeed(ScriptError_t* error)
{
    if (error) *error = SCRIPT_ERROR_NONE;
    return true;
}

CScript ScriptOf(const StackItem& item) { return CScript(item.begin(), item.end()); }

bool TopIsTrue(const ScriptStack& stack) { return !stack.empty() && StackItemIsTrue(stack.back()); }

// One input on its way through the scripts that guard an output.
class InputVerification
{
public:
    // Keeps references to the scripts, the witness and the checker, so they must live until Run
    // returns. One object serves for one Run, since neither the stack nor m_witness_used is reset.
    InputVerification(const CScript& script_sig, const CScript& script_pub_key, const CScriptWitness& witness,
                      uint32_t flags, const BaseSignatureChecker& checker, ScriptError_t* error)
        : m_script_sig(script_sig), m_script_pub_key(script_pub_key), m_witness(witness), m_flags(flags),
          m_checker(checker), m_error(error)
    {
    }

    bool Run()
    {
        if (HasFlag(SCRIPT_VERIFY_PUSH_ONLY_SCRIPTSIG) && !m_script_sig.OnlyPushes()) {
            return FailScript(m_error, SCRIPT_ERROR_SCRIPTSIG_NOT_PUSH_ONLY);
        }
        // The scripts run one after the other and share only m_stack. A conditional left open in
        // the script signature therefore fails here and can't reach into the output's script.
        if (!Evaluate(m_script_sig)) return false;
        const bool is_p2sh = HasFlag(SCRIPT_VERIFY_P2SH) && m_script_pub_key.IsP2SH();
        ScriptStack pushed;
        // Copied before the output's script runs, because that script replaces the redeem script
        // on top of the stack by its hash.
        if (is_p2sh) pushed = m_stack;
        if (!EvaluateToTrue(m_script_pub_key)) return false;
        // A P2SH script doesn't have the form of a witness program, so at most one of the two
        // calls to RunWitnessProgram finds one.
        if (!RunWitnessProgram(m_script_pub_key, /*inside_p2sh=*/false)) return false;
        if (is_p2sh && !RunRedeemScript(std::move(pushed))) return false;
        return CheckLeftovers();
    }

private:
    bool HasFlag(uint32_t flag) const { return m_flags & flag; }

    bool Evaluate(const CScript& script)
    {
        return EvaluateScript(m_stack, script, m_flags, m_checker, SigVersion::BASE, m_error);
    }

    bool EvaluateToTrue(const CScript& script)
    {
        // A failed run has set its own error; only an empty stack or a false top item needs one
        // here.
        return Evaluate(script) && (TopIsTrue(m_stack) || FailScript(m_error, SCRIPT_ERROR_FALSE_RESULT));
    }

    bool RunRedeemScript(ScriptStack pushed)
    {
        // Holds for P2SH spends even without SCRIPT_VERIFY_PUSH_ONLY_SCRIPTSIG.
        if (!m_script_sig.OnlyPushes()) return FailScript(m_error, SCRIPT_ERROR_SCRIPTSIG_NOT_PUSH_ONLY);
        m_stack = std::move(pushed);
        // The output's script has hashed the top item of this same stack, and it would have failed
        // with nothing there.
        FATAL_CHECK(!m_stack.empty());
        // Takes a copy, since the next line destroys the item. What remains on the stack are the
        // redeem script's arguments.
        const CScript redeem_script{ScriptOf(m_stack.back())};
        popstack(m_stack);
        return EvaluateToTrue(redeem_script) && RunWitnessProgram(redeem_script, /*inside_p2sh=*/true);
    }

    // Passes a script that is no witness program.
    bool RunWitnessProgram(const CScript& script, bool inside_p2sh)
    {
        int version;
        std::vector<unsigned char> program;
        if (!HasFlag(SCRIPT_VERIFY_WITNESS) || !script.MatchWitnessProgram(version, program)) return true;
        m_witness_used = true;
        if (inside_p2sh) {
            // The script signature must be this one push and nothing else. Other bytes would take
            // no part in the spend but would change the transaction's id.
            const CScript redeem_push{CScript{}.AppendPushData(script)};
            if (m_script_sig != redeem_push) return FailScript(m_error, SCRIPT_ERROR_WITNESS_P2SH_SCRIPTSIG);
        } else if (!m_script_sig.empty()) {
            return FailScript(m_error, SCRIPT_ERROR_WITNESS_SCRIPTSIG_NOT_EMPTY);
        }
        // The program gets its arguments from the witness alone and sees nothing of m_stack.
        if (!VerifyWitnessProgramScript(m_witness, version, program, m_flags, m_checker, m_error,
                                        inside_p2sh)) {
            return false;
        }
        // A native program leaves two items here, its version and its hash or key, though the
        // witness has run on another stack. Cutting down to the bottom one lets the clean stack
        // rule in CheckLeftovers pass. There is at least one item, as EvaluateToTrue came before.
        m_stack.resize(1);
        return true;
    }

    bool CheckLeftovers()
    {
        if (HasFlag(SCRIPT_VERIFY_CLEAN_STACK)) {
            // Without the P2SH and witness rules, a redeem script's arguments or a program's two
            // pushes would still lie on the stack, and the clean stack rule would refuse spends
            // that the fuller set of flags accepts.
            FATAL_CHECK(HasFlag(SCRIPT_VERIFY_P2SH) && HasFlag(SCRIPT_VERIFY_WITNESS));
            if (m_stack.size() != 1) return FailScript(m_error, SCRIPT_ERROR_STACK_NOT_CLEAN);
        }
        if (HasFlag(SCRIPT_VERIFY_WITNESS)) {
            FATAL_CHECK(HasFlag(SCRIPT_VERIFY_P2SH));
            // No script has looked at such a witness, so its contents could be anything.
            if (!m_witness_used && !m_witness.IsNull())
                return FailScript(m_error, SCRIPT_ERROR_WITNESS_UNEXPECTED);
        }
        return Succeed(m_error);
    }

    const CScript& m_script_sig;
    const CScript& m_script_pub_key;
    const CScriptWitness& m_witness;
    uint32_t m_flags;
    const BaseSignatureChecker& m_checker;
    ScriptError_t* m_error;
    ScriptStack m_stack;
    bool m_witness_used{false};
};

// BIP141.
bool VerifyVersion0Program(const CScriptWitness& witness, const std::vector<unsigned char>& program,
                           uint32_t flags, const BaseSignatureChecker& checker, ScriptError_t* error)
{
    ScriptExecData execution;
    const std::span items{witness.stack};
    // A 32-byte program is the SHA-256 of a script, which the witness brings as its last item; the
    // items before it become that script's stack.
    if (program.size() == 32) {
        if (items.empty()) return FailScript(error, SCRIPT_ERROR_WITNESS_EMPTY);
        if (SingleSha256(items.back()) != uint256{program})
            return FailScript(error, SCRIPT_ERROR_WITNESS_PROGRAM_MISMATCH);
        return ExecuteWitnessStack(items.first(items.size() - 1), ScriptOf(items.back()), flags,
                                   SigVersion::WITNESS_V0, checker, execution, error);
    }
    if (program.size() == 20) {
        // The two items are a signature and a key. Both stay on the stack, since the script is
        // built from the program and not taken from the witness.
        if (items.size() != 2) return FailScript(error, SCRIPT_ERROR_WITNESS_PROGRAM_MISMATCH);
        const CScript script{ScriptFromParts(OP_DUP, OP_HASH160, program, OP_EQUALVERIFY, OP_CHECKSIG)};
        return ExecuteWitnessStack(items, script, flags, SigVersion::WITNESS_V0, checker, execution, error);
    }
    return FailScript(error, SCRIPT_ERROR_WITNESS_PROGRAM_LENGTH);
}

uint256 HashAnnex(const StackItem& annex)
{
    // Writing the vector puts its length before its bytes, and the hash covers both.
    HashingWriter writer;
    writer << annex;
    return writer.Sha256();
}

bool IsControlBlockSize(size_t size)
{
    // With the sizes of BIP341, 33 bytes and 32 for each node, a block of 97 bytes passes with two
    // nodes, as (97 - 33) % 32 is 0. One of 100 bytes fails, as 67 % 32 is 3. The lower bound
    // comes first, because the subtraction would wrap around below it.
    return size >= TAPROOT_CONTROL_BASE_SIZE && size <= TAPROOT_CONTROL_MAX_SIZE &&
           (size - TAPROOT_CONTROL_BASE_SIZE) % TAPROOT_CONTROL_NODE_SIZE == 0;
}

// BIP341.
bool VerifyTaprootProgram(const CScriptWitness& witness, const std::vector<unsigned char>& program,
                          uint32_t flags, const BaseSignatureChecker& checker, ScriptError_t* error)
{
    // Without the taproot rules this is a version without meaning yet, so any witness passes, even
    // an empty one.
    if (!(flags & SCRIPT_VERIFY_TAPROOT_RULES)) return Succeed(error);
    std::span items{witness.stack};
    if (items.empty()) return FailScript(error, SCRIPT_ERROR_WITNESS_EMPTY);

    ScriptExecData execution;
    // A lone item is never an annex, so a signature that happens to begin with the prefix byte is
    // still read as a signature.
    execution.m_annex_present =
        items.size() >= 2 && !items.back().empty() && items.back().front() == TAPROOT_ANNEX_PREFIX;
    if (execution.m_annex_present) {
        execution.m_annex_hash = HashAnnex(items.back());
        items = items.first(items.size() - 1);
    }
    // Set with or without an annex: it tells that the presence has been settled, which the
    // signature hash depends on.
    execution.m_annex_init = true;

    // Key path: the one item left beside the annex must be a signature for the program itself,
    // which is the output's key. No script runs.
    if (items.size() == 1) {
        if (!checker.CheckSchnorrSignature(items[0], program, SigVersion::TAPROOT, execution, error))
            return false;
        return Succeed(error);
    }

    // Script path: the control block comes last and the leaf script before it; the items below are
    // the script's arguments. Two items are sure to be here, as none and one have been dealt with.
    const StackItem& control = items.back();
    const StackItem& leaf_script = items[items.size() - 2];
    if (!IsControlBlockSize(control.size())) return FailScript(error, SCRIPT_ERROR_CONTROL_BLOCK_SIZE);
    // The same byte holds the leaf version and, in its lowest bit, the parity of the output key:
    // 0xc1 stands for version 0xc0 and parity 1.
    const uint8_t leaf_version = control[0] & TAPROOT_LEAF_VERSION_MASK;
    execution.m_tapleaf_hash = ComputeTapLeafHash(leaf_version, leaf_script);
    const XOnlyKey internal_key{std::span{control}.subspan(1, XOnlyKey::size())};
    const uint256 merkle_root{TaprootMerkleRootFromControl(control, execution.m_tapleaf_hash)};
    // Ties the leaf to the output: the program must be the internal key tweaked with the root that
    // the leaf and its path give. Nothing of the leaf may count before this holds.
    if (!XOnlyKey{program}.VerifyTaprootTweak(internal_key, merkle_root, control[0] & 1)) {
        return FailScript(error, SCRIPT_ERROR_WITNESS_PROGRAM_MISMATCH);
    }
    execution.m_tapleaf_hash_init = true;

    // A leaf of another version succeeds without being run, so that later rules can give it a
    // meaning.
    if (leaf_version != TAPSCRIPT_LEAF_VERSION) {
        return flags & SCRIPT_VERIFY_DISCOURAGE_TAPROOT_VERSIONS
                   ? FailScript(error, SCRIPT_ERROR_UPGRADABLE_TAPROOT_VERSION)
                   : Succeed(error);
    }
    // Taken from the whole witness and not from `items`, so the annex, the control block and the
    // script add to the allowance for signature checks.
    execution.m_validation_weight_left = GetSerializedSize(witness.stack) + TAPSCRIPT_WEIGHT_ALLOWANCE;
    execution.m_validation_weight_left_init = true;
    return ExecuteWitnessStack(items.first(items.size() - 2), ScriptOf(leaf_script), flags,
                               SigVersion::TAPSCRIPT, checker, execution, error);
}

// What an OP_SUCCESSx in a tapscript decides; nothing when there is none before the first unreadable
// operation.
enum class SuccessOpcode { NONE, FOUND, UNREADABLE };

SuccessOpcode FindSuccessOpcode(const CScript& script)
{
    Opcode opcode;
    // Goes operation by operation, so a byte within the data of a push isn't taken for an opcode.
    for (auto position = script.begin(); position < script.end();) {
        if (!ReadScriptOp(position, script.end(), opcode)) return SuccessOpcode::UNREADABLE;
        if (IsTapscriptSuccessOpcode(opcode)) return SuccessOpcode::FOUND;
    }
    return SuccessOpcode::NONE;
}

} // namespace

bool VerifyInputScript(const CScript& script_sig, const CScript& script_pub_key,
                       const CScriptWitness* witness, uint32_t flags, const BaseSignatureChecker& checker,
                       ScriptError_t* error)
{
    if (error) *error = SCRIPT_ERROR_UNKNOWN;
    return InputVerification{script_sig, script_pub_key, witness ? *witness : EMPTY_WITNESS,
                             flags,      checker,        error}
        .Run();
}

bool VerifyWitnessProgramScript(const CScriptWitness& witness, int version,
                                const std::vector<unsigned char>& program, uint32_t flags,
                                const BaseSignatureChecker& checker, ScriptError_t* error, bool inside_p2sh)
{
    if (version == 0) return VerifyVersion0Program(witness, program, flags, checker, error);
    // A version 1 program of another length, or one inside P2SH, gets no taproot rules and falls
    // through to the upgrade case at the end.
    if (version == 1 && program.size() == XOnlyKey::size() && !inside_p2sh) {
        return VerifyTaprootProgram(witness, program, flags, checker, error);
    }
    if (IsAnchorProgram(version, program) && !inside_p2sh) return Succeed(error);
    return flags & SCRIPT_VERIFY_DISCOURAGE_WITNESS_UPGRADES
               ? FailScript(error, SCRIPT_ERROR_UPGRADABLE_WITNESS_PROGRAM)
               : Succeed(error);
}

bool ExecuteWitnessStack(std::span<const std::vector<unsigned char>> items, const CScript& script,
                         uint32_t flags, SigVersion version, const BaseSignatureChecker& checker,
                         ScriptExecData& execution, ScriptError_t* error)
{
    // Comes before the limits on the items, since an OP_SUCCESSx settles the result whatever the
    // arguments are.
    if (version == SigVersion::TAPSCRIPT) {
        switch (FindSuccessOpcode(script)) {
        case SuccessOpcode::UNREADABLE: return FailScript(error, SCRIPT_ERROR_BAD_OPCODE);
        case SuccessOpcode::FOUND:
            return flags & SCRIPT_VERIFY_DISCOURAGE_SUCCESS_OPCODES
                       ? FailScript(error, SCRIPT_ERROR_UPGRADABLE_SUCCESS_OPCODE)
                       : Succeed(error);
        case SuccessOpcode::NONE: break;
        }
        // ScriptRun counts the stack only after an operation, so the items it starts with need a
        // check here.
        if (items.size() > SCRIPT_MAX_STACK_ITEMS) return FailScript(error, SCRIPT_ERROR_STACK_TOO_BIG);
    }
    // ScriptRun measures what a script pushes, not what lies on its stack at the start.
    const auto too_long = [](const StackItem& item) { return item.size() > SCRIPT_ELEMENT_MAX_BYTES; };
    if (std::any_of(items.begin(), items.end(), too_long))
        return FailScript(error, SCRIPT_ERROR_PUSH_TOO_BIG);

    ScriptStack stack(items.begin(), items.end());
    if (!EvaluateScript(stack, script, flags, checker, version, execution, error)) return false;
    // A witness script must leave exactly one item whatever the flags say, unlike BASE scripts,
    // where SCRIPT_VERIFY_CLEAN_STACK decides.
    if (stack.size() != 1) return FailScript(error, SCRIPT_ERROR_STACK_NOT_CLEAN);
    return StackItemIsTrue(stack[0]) || FailScript(error, SCRIPT_ERROR_FALSE_RESULT);
}

uint256 ComputeTapLeafHash(uint8_t leaf_version, std::span<const unsigned char> script)
{
    // The state after the tag is made once and copied for each leaf.
    static const HashingWriter tagged{MakeTaggedHasher("TapLeaf")};
    HashingWriter writer{tagged};
    writer << leaf_version;
    WriteCompactSize(writer, script.size());
    writer.write(script);
    return writer.Sha256();
}

uint256 ComputeTapBranchHash(std::span<const unsigned char> a, std::span<const unsigned char> b)
{
    static const HashingWriter tagged{MakeTaggedHasher("TapBranch")};
    // The smaller hash goes first, so a path need not say on which side each node stands.
    if (std::lexicographical_compare(b.begin(), b.end(), a.begin(), a.end())) std::swap(a, b);
    HashingWriter writer{tagged};
    writer.write(a);
    writer.write(b);
    return writer.Sha256();
}

uint256 TaprootMerkleRootFromControl(std::span<const unsigned char> control, const uint256& leaf_hash)
{
    FATAL_CHECK(IsControlBlockSize(control.size()));
    uint256 root{leaf_hash};
    for (auto path = control.subspan(TAPROOT_CONTROL_BASE_SIZE); !path.empty();
         path = path.subspan(TAPROOT_CONTROL_NODE_SIZE)) {
        // One round for each node, from the leaf upwards. The arguments are read before `root` is
        // overwritten.
        root = ComputeTapBranchHash(root, path.first(TAPROOT_CONTROL_NODE_SIZE));
    }
    return root;
}

unsigned int WitnessProgramSignatureOps(int version, const std::vector<unsigned char>& program,
                                        const CScriptWitness& witness)
{
    // Taproot spends add nothing here; their signature checks are limited by the validation weight
    // instead.
    if (version != 0) return 0;
    if (program.size() == 20) return 1;
    if (program.size() == 32 && !witness.stack.empty())
        return ScriptOf(witness.stack.back()).CountSigOps(/*accurate=*/true);
    return 0;
}

unsigned int CountWitnessSignatureOps(const CScript& script_sig, const CScript& script_pub_key,
                                      const CScriptWitness* witness, uint32_t flags)
{
    if (!(flags & SCRIPT_VERIFY_WITNESS)) return 0;
    FATAL_CHECK(flags & SCRIPT_VERIFY_P2SH);
    const CScriptWitness& given = witness ? *witness : EMPTY_WITNESS;

    int version;
    std::vector<unsigned char> program;
    if (script_pub_key.MatchWitnessProgram(version, program)) {
        return WitnessProgramSignatureOps(version, program, given);
    }
    if (!script_pub_key.IsP2SH() || !script_sig.OnlyPushes()) return 0;
    Opcode opcode;
    std::vector<unsigned char> last_push;
    // The redeem script is the last push, and a script can only be read from its front, so all
    // pushes are passed to reach it.
    for (auto position = script_sig.begin(); position < script_sig.end();) {
        ReadScriptOp(position, script_sig.end(), opcode, &last_push);
    }
    if (!ScriptOf(last_push).MatchWitnessProgram(version, program)) return 0;
    return WitnessProgramSignatureOps(version, program, given);
}
