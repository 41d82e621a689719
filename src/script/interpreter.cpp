/*
 * Runs one script on a stack machine and reports the first rule that it breaks. EvaluateScript
 * builds a ScriptRun, whose Run calls Step for one operation after another; Step applies the
 * limits and skips branches that are not taken, and Execute hands groups of opcodes to their own
 * methods. They share the caller's stack, an alternative stack, the open conditionals and the
 * point from which signatures cover the script. An operation makes sure that its items exist
 * before it touches them, as the access helpers do no checks.
 */
#include "script/interpreter.h"

#include "crypto/ripemd160.h"
#include "crypto/sha1.h"
#include "crypto/sha256.h"
#include "primitives/opcodes.h"
#include "primitives/script_number.h"
#include "script/signature_encoding.h"
#include "util/checks.h"

#include <algorithm>
#include <array>
#include <exception>
#include <span>
#include <stdexcept>
#include <utility>

namespace {

using StackItem = std::vector<unsigned char>;

const StackItem TRUE_ITEM{1};
// Zero is encoded as no bytes at all, so false and the number 0 are the same item.
const StackItem FALSE_ITEM;

// Step asks this before it looks at the branch, so such an opcode fails the script even where it
// would be skipped.
bool IsDisabled(Opcode opcode)
{
    switch (opcode) {
    case OP_CAT:
    case OP_SUBSTR:
    case OP_LEFT:
    case OP_RIGHT:
    case OP_INVERT:
    case OP_AND:
    case OP_OR:
    case OP_XOR:
    case OP_2MUL:
    case OP_2DIV:
    case OP_MUL:
    case OP_DIV:
    case OP_MOD:
    case OP_LSHIFT:
    case OP_RSHIFT: return true;
    default: return false;
    }
}

template <typename Hasher, size_t Size>
StackItem HashWith(std::span<const unsigned char> data)
{
    // The digest is a vector of its own, so a caller may assign it to the very item that it
    // hashes.
    StackItem digest(Size);
    Hasher{}.Write(data.data(), data.size()).Finalize(digest.data());
    return digest;
}

constexpr auto Sha256Item{HashWith<Sha256Hasher, 32>};
constexpr auto Ripemd160Item{HashWith<Ripemd160Hasher, 20>};
constexpr auto Sha1Item{HashWith<Sha1Hasher, 20>};

// One script on its way through the stack machine. Every operation returns the rule that it found broken, or
// SCRIPT_ERROR_NONE.
class ScriptRun
{
public:
    ScriptRun(ScriptStack& stack, const CScript& script, uint32_t flags, const BaseSignatureChecker& checker,
              SigVersion version, ScriptExecData& execution)
        : m_stack(stack), m_script(script), m_position(script.begin()), m_code_start(script.begin()),
          m_flags(flags), m_checker(checker), m_version(version), m_execution(execution)
    {
    }

    ScriptError_t Run();

private:
    ScriptError_t Step();
    ScriptError_t Execute(Opcode opcode);
    ScriptError_t ExecuteCondition(Opcode opcode);
    ScriptError_t BeginCondition(bool inverted);
    ScriptError_t ExecuteStackOperation(Opcode opcode);
    ScriptError_t PickOrRoll(bool roll);
    ScriptError_t ExecuteUnaryArithmetic(Opcode opcode);
    ScriptError_t ExecuteBinaryArithmetic(Opcode opcode);
    ScriptError_t ExecuteWithin();
    ScriptError_t ExecuteHash(Opcode opcode);
    ScriptError_t ExecuteLockTime(Opcode opcode);

    ScriptError_t ExecuteCheckSig(bool verify);
    ScriptError_t ExecuteCheckSigAdd();
    ScriptError_t ExecuteCheckMultisig(bool verify);
    ScriptError_t MatchSignatures(int key_count, int signature_count, bool& success);
    // One signature check; `success` tells whether the signature is valid.
    ScriptError_t CheckSignature(const StackItem& signature, const StackItem& key, bool& success);
    ScriptError_t CheckLegacySignatureOp(const StackItem& signature, const StackItem& key, bool& success);
    ScriptError_t CheckTapscriptSignatureOp(const StackItem& signature, const StackItem& key, bool& success);
    ScriptError_t CheckEncodings(const StackItem& signature, const StackItem& key) const;
    CScript ScriptCode() const { return CScript(m_code_start, m_script.end()); }
    // Signatures of BASE scripts do not sign themselves.
    ScriptError_t RemoveSignature(CScript& script_code, const StackItem& signature) const;

    bool Has(size_t items) const { return m_stack.size() >= items; }
    bool HasFlag(uint32_t flag) const { return m_flags & flag; }
    // Counted from the top, which is 1.
    StackItem& Item(size_t depth) { return m_stack[m_stack.size() - depth]; }
    // Throws for an item that is too long or, under SCRIPT_VERIFY_MINIMAL_PUSHES, not encoded in
    // the shortest way. EvaluateScript catches that and reports SCRIPT_ERROR_UNKNOWN.
    CScriptNumber Number(size_t depth, size_t max_size = SCRIPT_NUMBER_DEFAULT_BYTES)
    {
        return CScriptNumber{Item(depth), HasFlag(SCRIPT_VERIFY_MINIMAL_PUSHES), max_size};
    }
    // The caller must have checked the count with Has, since the subtraction wraps around if there
    // are fewer items.
    void Pop(size_t items = 1) { m_stack.resize(m_stack.size() - items); }
    void Push(StackItem item) { m_stack.push_back(std::move(item)); }
    void PushBool(bool value) { m_stack.push_back(value ? TRUE_ITEM : FALSE_ITEM); }
    void PushNumber(const CScriptNumber& number) { m_stack.push_back(number.Encode()); }
    void CopyItem(size_t depth) { Push(StackItem{Item(depth)}); }
    // Ends a ..VERIFY operation: its result leaves the stack if it is true.
    ScriptError_t PopTrue(ScriptError_t otherwise);

    ScriptStack& m_stack;
    ScriptStack m_altstack;
    ConditionStack m_conditions;

    const CScript& m_script;
    CScript::const_iterator m_position;
    // Where the code that BASE and WITNESS_V0 signatures cover begins: the script's start, or just
    // behind the last OP_CODESEPARATOR that was executed.
    CScript::const_iterator m_code_start;
    // Counts operations, not bytes, and includes the skipped ones.
    uint32_t m_opcode_index{0};
    // Operations above OP_16 and the keys of each multisig. Stays 0 in a tapscript, which has no
    // such limit.
    int m_counted_ops{0};

    uint32_t m_flags;
    const BaseSignatureChecker& m_checker;
    SigVersion m_version;
    ScriptExecData& m_execution;
};

ScriptError_t ScriptRun::Run()
{
    // This value means that no OP_CODESEPARATOR has been executed. It must be set before the first
    // signature check, as tapscript signatures commit to the position.
    m_execution.m_codeseparator_pos = 0xFFFFFFFF;
    m_execution.m_codeseparator_pos_init = true;
    if (m_version != SigVersion::TAPSCRIPT && m_script.size() > SCRIPT_MAX_BYTES)
        return SCRIPT_ERROR_SCRIPT_TOO_BIG;
    // ReadScriptOp moves m_position forward within Step, so the loop itself advances only the
    // index.
    for (; m_position < m_script.end(); ++m_opcode_index) {
        if (const ScriptError_t error = Step()) return error;
        // Both stacks count together, so moving items to the alternative stack gains no room.
        if (m_stack.size() + m_altstack.size() > SCRIPT_MAX_STACK_ITEMS) return SCRIPT_ERROR_STACK_TOO_BIG;
    }
    return m_conditions.Empty() ? SCRIPT_ERROR_NONE : SCRIPT_ERROR_UNBALANCED_IF;
}

ScriptError_t ScriptRun::Step()
{
    Opcode opcode;
    StackItem data;
    if (!ReadScriptOp(m_position, m_script.end(), opcode, &data)) return SCRIPT_ERROR_BAD_OPCODE;
    // Applies in a branch that is not taken, too, as do the checks down to OP_CODESEPARATOR.
    if (data.size() > SCRIPT_ELEMENT_MAX_BYTES) return SCRIPT_ERROR_PUSH_TOO_BIG;
    // The order of the conditions matters: the counter must grow only for opcodes above OP_16 and
    // outside tapscripts.
    if (m_version != SigVersion::TAPSCRIPT && opcode > OP_16 && ++m_counted_ops > SCRIPT_MAX_COUNTED_OPS) {
        return SCRIPT_ERROR_TOO_MANY_OPS;
    }
    if (IsDisabled(opcode)) return SCRIPT_ERROR_DISABLED_OPCODE;
    if (opcode == OP_CODESEPARATOR && m_version == SigVersion::BASE &&
        HasFlag(SCRIPT_VERIFY_CONST_SCRIPT_CODE)) {
        return SCRIPT_ERROR_CODESEPARATOR_IN_BASE;
    }

    const bool executing = m_conditions.AllTrue();
    // The opcodes up to OP_PUSHDATA4 bring their data with them. OP_0 is one of them and pushes an
    // empty item.
    if (executing && opcode <= OP_PUSHDATA4) {
        if (HasFlag(SCRIPT_VERIFY_MINIMAL_PUSHES) && !IsMinimalPush(data, opcode)) {
            return SCRIPT_ERROR_NOT_MINIMAL_PUSH;
        }
        Push(std::move(data));
        return SCRIPT_ERROR_NONE;
    }
    // The conditionals keep the nesting right in a branch that is not taken.
    if (executing || (opcode >= OP_IF && opcode <= OP_ENDIF)) return Execute(opcode);
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::Execute(Opcode opcode)
{
    if (opcode == OP_1NEGATE || (opcode >= OP_1 && opcode <= OP_16)) {
        // OP_RESERVED lies between OP_1NEGATE and OP_1, so the difference is the value: -1 for
        // OP_1NEGATE, 1 for OP_1 and 16 for OP_16.
        PushNumber(CScriptNumber{opcode - OP_RESERVED});
        return SCRIPT_ERROR_NONE;
    }
    // These ranges rely on the numeric order of the opcodes. They also span disabled ones such as
    // OP_2MUL and OP_MUL, which Step has stopped already; without that, the default cases of the
    // methods would run them as another operation.
    if (opcode >= OP_IF && opcode <= OP_ENDIF) return ExecuteCondition(opcode);
    if (opcode >= OP_TOALTSTACK && opcode <= OP_TUCK) return ExecuteStackOperation(opcode);
    if (opcode >= OP_1ADD && opcode <= OP_0NOTEQUAL) return ExecuteUnaryArithmetic(opcode);
    if (opcode >= OP_ADD && opcode <= OP_MAX) return ExecuteBinaryArithmetic(opcode);
    if (opcode >= OP_RIPEMD160 && opcode <= OP_HASH256) return ExecuteHash(opcode);

    switch (opcode) {
    case OP_NOP: return SCRIPT_ERROR_NONE;
    case OP_VERIFY: return Has(1) ? PopTrue(SCRIPT_ERROR_VERIFY_FAILED) : SCRIPT_ERROR_STACK_UNDERFLOW;
    case OP_RETURN: return SCRIPT_ERROR_OP_RETURN;
    case OP_SIZE:
        if (!Has(1)) return SCRIPT_ERROR_STACK_UNDERFLOW;
        PushNumber(CScriptNumber{static_cast<int64_t>(Item(1).size())});
        return SCRIPT_ERROR_NONE;
    case OP_EQUAL:
    case OP_EQUALVERIFY: {
        if (!Has(2)) return SCRIPT_ERROR_STACK_UNDERFLOW;
        // Compares bytes and not values: a single zero byte differs from an empty item, though
        // both count as false.
        const bool equal = Item(2) == Item(1);
        Pop(2);
        PushBool(equal);
        return opcode == OP_EQUALVERIFY ? PopTrue(SCRIPT_ERROR_EQUALVERIFY_FAILED) : SCRIPT_ERROR_NONE;
    }
    case OP_WITHIN: return ExecuteWithin();
    case OP_CODESEPARATOR:
        // m_position is already behind this opcode, so the signed code starts with the next one,
        // while the index below is that of the OP_CODESEPARATOR itself.
        m_code_start = m_position;
        m_execution.m_codeseparator_pos = m_opcode_index;
        return SCRIPT_ERROR_NONE;
    case OP_CHECKSIG:
    case OP_CHECKSIGVERIFY: return ExecuteCheckSig(opcode == OP_CHECKSIGVERIFY);
    case OP_CHECKSIGADD: return ExecuteCheckSigAdd();
    case OP_CHECKMULTISIG:
    case OP_CHECKMULTISIGVERIFY: return ExecuteCheckMultisig(opcode == OP_CHECKMULTISIGVERIFY);
    case OP_CHECKLOCKTIMEVERIFY:
    case OP_CHECKSEQUENCEVERIFY: return ExecuteLockTime(opcode);
    case OP_NOP1:
    case OP_NOP4:
    case OP_NOP5:
    case OP_NOP6:
    case OP_NOP7:
    case OP_NOP8:
    case OP_NOP9:
    case OP_NOP10:
        return HasFlag(SCRIPT_VERIFY_DISCOURAGE_NOP_UPGRADES) ? SCRIPT_ERROR_UPGRADABLE_NOP
                                                              : SCRIPT_ERROR_NONE;
    default: return SCRIPT_ERROR_BAD_OPCODE;
    }
}

ScriptError_t ScriptRun::PopTrue(ScriptError_t otherwise)
{
    // A false item stays on the stack, as the error ends the run anyway.
    if (!StackItemIsTrue(Item(1))) return otherwise;
    Pop();
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::ExecuteCondition(Opcode opcode)
{
    switch (opcode) {
    case OP_IF:
    case OP_NOTIF: return BeginCondition(opcode == OP_NOTIF);
    case OP_ELSE:
        if (m_conditions.Empty()) return SCRIPT_ERROR_UNBALANCED_IF;
        // Nothing forbids a second OP_ELSE for the same OP_IF; each one turns the branch over
        // again.
        m_conditions.ToggleTop();
        return SCRIPT_ERROR_NONE;
    case OP_ENDIF:
        if (m_conditions.Empty()) return SCRIPT_ERROR_UNBALANCED_IF;
        m_conditions.Pop();
        return SCRIPT_ERROR_NONE;
    default: // OP_VERIF and OP_VERNOTIF fail even in a branch that is not taken
        return SCRIPT_ERROR_BAD_OPCODE;
    }
}

ScriptError_t ScriptRun::BeginCondition(bool inverted)
{
    // In a branch that is not taken no argument may be consumed. The entry only gives the matching
    // OP_ENDIF something to remove, and an OP_ELSE can't bring it to life, because a false entry
    // lies below it.
    if (!m_conditions.AllTrue()) {
        m_conditions.Push(false);
        return SCRIPT_ERROR_NONE;
    }
    if (!Has(1)) return SCRIPT_ERROR_UNBALANCED_IF;
    const StackItem& argument = Item(1);
    // Only an empty item and the single byte 1 are proper arguments. The byte 2 is true as well,
    // but a tapscript refuses it always, witness version 0 by flag, and a BASE script not at all.
    if (!argument.empty() && argument != TRUE_ITEM) {
        if (m_version == SigVersion::TAPSCRIPT) return SCRIPT_ERROR_TAPSCRIPT_IF_ARG;
        if (m_version == SigVersion::WITNESS_V0 && HasFlag(SCRIPT_VERIFY_MINIMAL_IF)) {
            return SCRIPT_ERROR_IF_ARG_NOT_MINIMAL;
        }
    }
    // Worked out before the pop, which ends the life of `argument`. The comparison inverts for
    // OP_NOTIF: true != true gives false.
    const bool value = StackItemIsTrue(argument) != inverted;
    Pop();
    m_conditions.Push(value);
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::ExecuteStackOperation(Opcode opcode)
{
    // By opcode, from OP_TOALTSTACK to OP_TUCK.
    static constexpr std::array<uint8_t, 19> NEEDED_ITEMS{1, 0, 2, 2, 3, 4, 6, 4, 1, 0,
                                                          1, 1, 2, 2, 2, 2, 3, 2, 2};
    // The index is the distance from OP_TOALTSTACK: OP_ROT lies 16 behind it and finds 3. The
    // cases below rely on this check and make none of their own for m_stack, except for the depth
    // of OP_PICK and OP_ROLL.
    if (!Has(NEEDED_ITEMS[opcode - OP_TOALTSTACK])) return SCRIPT_ERROR_STACK_UNDERFLOW;

    switch (opcode) {
    case OP_TOALTSTACK:
        m_altstack.push_back(std::move(Item(1)));
        Pop();
        break;
    case OP_FROMALTSTACK:
        if (m_altstack.empty()) return SCRIPT_ERROR_ALTSTACK_UNDERFLOW;
        Push(std::move(m_altstack.back()));
        m_altstack.pop_back();
        break;
    case OP_2DROP: Pop(2); break;
    case OP_2DUP:
        // The depth stays the same because each copy pushes the items down by one: [a, b] becomes
        // [a, b, a], where b is now second and is copied next. OP_3DUP and OP_2OVER work likewise.
        for (int i = 0; i < 2; ++i) CopyItem(2);
        break;
    case OP_3DUP:
        for (int i = 0; i < 3; ++i) CopyItem(3);
        break;
    case OP_2OVER:
        for (int i = 0; i < 2; ++i) CopyItem(4);
        break;
    // [a, b, c, d, e, f] becomes [c, d, e, f, a, b].
    case OP_2ROT: std::rotate(m_stack.end() - 6, m_stack.end() - 4, m_stack.end()); break;
    case OP_2SWAP: std::rotate(m_stack.end() - 4, m_stack.end() - 2, m_stack.end()); break;
    case OP_IFDUP:
        if (StackItemIsTrue(Item(1))) CopyItem(1);
        break;
    case OP_DEPTH: PushNumber(CScriptNumber{static_cast<int64_t>(m_stack.size())}); break;
    case OP_DROP: Pop(); break;
    case OP_DUP: CopyItem(1); break;
    case OP_NIP: m_stack.erase(m_stack.end() - 2); break;
    case OP_OVER: CopyItem(2); break;
    case OP_PICK:
    case OP_ROLL: return PickOrRoll(opcode == OP_ROLL);
    // [a, b, c] becomes [b, c, a].
    case OP_ROT: std::rotate(m_stack.end() - 3, m_stack.end() - 2, m_stack.end()); break;
    case OP_SWAP: std::swap(Item(2), Item(1)); break;
    default: // OP_TUCK
        // [a, b] becomes [b, a, b].
        m_stack.insert(m_stack.end() - 2, StackItem{Item(1)});
        break;
    }
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::PickOrRoll(bool roll)
{
    const int64_t depth = Number(1).GetInt();
    Pop();
    // Compared after the pop, so the depth item itself doesn't count. Depth 0 is the new top,
    // hence a depth equal to the size is already too deep.
    if (depth < 0 || depth >= std::ssize(m_stack)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    if (roll) {
        // With depth 2, [a, b, c, d] becomes [a, c, d, b]; OP_PICK would copy instead and give [a,
        // b, c, d, b].
        std::rotate(m_stack.end() - depth - 1, m_stack.end() - depth, m_stack.end());
    } else {
        CopyItem(depth + 1);
    }
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::ExecuteUnaryArithmetic(Opcode opcode)
{
    if (!Has(1)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    // The length limit holds for operands and not for results. Adding 1 to 2147483647 gives a
    // number of five bytes, which can be pushed but fails when arithmetic reads it again.
    CScriptNumber number{Number(1)};
    switch (opcode) {
    case OP_1ADD: number += 1; break;
    case OP_1SUB: number -= 1; break;
    case OP_NEGATE: number = -number; break;
    case OP_ABS:
        if (number < 0) number = -number;
        break;
    case OP_NOT: number = CScriptNumber{number == 0}; break;
    default: // OP_0NOTEQUAL
        number = CScriptNumber{number != 0};
        break;
    }
    Pop();
    PushNumber(number);
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::ExecuteBinaryArithmetic(Opcode opcode)
{
    if (!Has(2)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    // The deeper item is the left operand: [7, 3] with OP_SUB gives 4.
    const CScriptNumber a{Number(2)};
    const CScriptNumber b{Number(1)};
    const auto result = [&]() -> CScriptNumber {
        switch (opcode) {
        case OP_ADD: return a + b;
        case OP_SUB: return a - b;
        case OP_BOOLAND: return CScriptNumber{a != 0 && b != 0};
        case OP_BOOLOR: return CScriptNumber{a != 0 || b != 0};
        case OP_NUMEQUAL:
        case OP_NUMEQUALVERIFY: return CScriptNumber{a == b};
        case OP_NUMNOTEQUAL: return CScriptNumber{a != b};
        case OP_LESSTHAN: return CScriptNumber{a < b};
        case OP_GREATERTHAN: return CScriptNumber{a > b};
        case OP_LESSTHANOREQUAL: return CScriptNumber{a <= b};
        case OP_GREATERTHANOREQUAL: return CScriptNumber{a >= b};
        case OP_MIN: return a < b ? a : b;
        default: // OP_MAX
            return a > b ? a : b;
        }
    }();
    Pop(2);
    PushNumber(result);
    return opcode == OP_NUMEQUALVERIFY ? PopTrue(SCRIPT_ERROR_NUMEQUALVERIFY_FAILED) : SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::ExecuteWithin()
{
    if (!Has(3)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    const CScriptNumber number{Number(3)};
    const CScriptNumber lowest{Number(2)};
    const CScriptNumber end{Number(1)};
    Pop(3);
    // The lower bound belongs to the range and the upper one doesn't: for 5 and 8, the number 5 is
    // within and 8 is not.
    PushBool(lowest <= number && number < end);
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::ExecuteHash(Opcode opcode)
{
    if (!Has(1)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    StackItem& item = Item(1);
    switch (opcode) {
    case OP_RIPEMD160: item = Ripemd160Item(item); break;
    case OP_SHA1: item = Sha1Item(item); break;
    case OP_SHA256: item = Sha256Item(item); break;
    case OP_HASH160: item = Ripemd160Item(Sha256Item(item)); break;
    default: // OP_HASH256
        item = Sha256Item(Sha256Item(item));
        break;
    }
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::ExecuteLockTime(Opcode opcode)
{
    const bool absolute = opcode == OP_CHECKLOCKTIMEVERIFY;
    // Without its flag the opcode does nothing, not even a check of the stack, just like the
    // OP_NOP that it once was.
    if (!HasFlag(absolute ? SCRIPT_VERIFY_LOCKTIME_OPCODE : SCRIPT_VERIFY_SEQUENCE_OPCODE))
        return SCRIPT_ERROR_NONE;
    if (!Has(1)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    // Lock times take up to 32 bits without a sign, which a signed script number can hold only
    // with a fifth byte.
    const CScriptNumber lock{Number(1, SCRIPT_NUMBER_LOCKTIME_BYTES)};
    if (lock < 0) return SCRIPT_ERROR_NEGATIVE_LOCKTIME;
    // A disabled relative lock asks for nothing.
    if (!absolute && (lock & CTxIn::SEQUENCE_LOCK_DISABLED) != 0) return SCRIPT_ERROR_NONE;
    // The operand stays on the stack in every case, so the stack looks the same whether or not the
    // opcode is enforced.
    const bool met = absolute ? m_checker.CheckLockTime(lock) : m_checker.CheckSequence(lock);
    return met ? SCRIPT_ERROR_NONE : SCRIPT_ERROR_LOCKTIME_UNSATISFIED;
}

ScriptError_t ScriptRun::ExecuteCheckSig(bool verify)
{
    if (!Has(2)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    bool success = false;
    // An error ends the script, while a signature that merely doesn't match comes back as
    // `success` false and is pushed as such. Both items are passed by reference, so they are
    // popped only afterwards.
    if (const ScriptError_t error = CheckSignature(Item(2), Item(1), success)) return error;
    Pop(2);
    PushBool(success);
    return verify ? PopTrue(SCRIPT_ERROR_CHECKSIGVERIFY_FAILED) : SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::ExecuteCheckSigAdd()
{
    if (m_version != SigVersion::TAPSCRIPT) return SCRIPT_ERROR_BAD_OPCODE;
    if (!Has(3)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    // The stack holds signature, count and key, with the key on top. A count of 1 becomes 2 with a
    // valid signature and stays 1 with an empty one.
    CScriptNumber count{Number(2)};
    bool success = false;
    if (const ScriptError_t error = CheckTapscriptSignatureOp(Item(3), Item(1), success)) return error;
    if (success) count += 1;
    Pop(3);
    PushNumber(count);
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::CheckSignature(const StackItem& signature, const StackItem& key, bool& success)
{
    return m_version == SigVersion::TAPSCRIPT ? CheckTapscriptSignatureOp(signature, key, success)
                                              : CheckLegacySignatureOp(signature, key, success);
}

ScriptError_t ScriptRun::CheckLegacySignatureOp(const StackItem& signature, const StackItem& key,
                                                bool& success)
{
    CScript script_code{ScriptCode()};
    if (const ScriptError_t error = RemoveSignature(script_code, signature)) return error;
    if (const ScriptError_t error = CheckEncodings(signature, key)) return error;
    success = m_checker.CheckEcdsaSignature(signature, key, script_code, m_version);
    // Under this rule an empty signature is the only one that may fail and still let the script go
    // on.
    if (!success && HasFlag(SCRIPT_VERIFY_NULL_FAIL) && !signature.empty())
        return SCRIPT_ERROR_FAILED_SIG_NOT_EMPTY;
    return SCRIPT_ERROR_NONE;
}

// BIP342.
ScriptError_t ScriptRun::CheckTapscriptSignatureOp(const StackItem& signature, const StackItem& key,
                                                   bool& success)
{
    // An empty signature means that this key doesn't sign, which is no error and costs nothing.
    // For a key of the known size, any other signature must be valid, or the whole script fails
    // instead of getting a false result.
    success = !signature.empty();
    if (success) {
        FATAL_CHECK(m_execution.m_validation_weight_left_init);
        // Charged before the key is looked at, so signatures for unknown kinds of keys cost the
        // same.
        m_execution.m_validation_weight_left -= TAPSCRIPT_SIGOP_WEIGHT;
        if (m_execution.m_validation_weight_left < 0) return SCRIPT_ERROR_VALIDATION_WEIGHT;
    }
    if (key.empty()) return SCRIPT_ERROR_BAD_KEY_ENCODING;
    if (key.size() != XOnlyKey::size()) {
        // A key of a kind yet to come; any signature passes.
        return HasFlag(SCRIPT_VERIFY_DISCOURAGE_PUBKEY_TYPES) ? SCRIPT_ERROR_UPGRADABLE_KEY_TYPE
                                                              : SCRIPT_ERROR_NONE;
    }
    ScriptError_t error = SCRIPT_ERROR_UNKNOWN;
    if (success && !m_checker.CheckSchnorrSignature(signature, key, m_version, m_execution, &error))
        return error;
    return SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::RemoveSignature(CScript& script_code, const StackItem& signature) const
{
    if (m_version != SigVersion::BASE) return SCRIPT_ERROR_NONE;
    // Searches for the signature as AppendPushData writes it. The same bytes pushed in another
    // form stay in the code.
    const int removed = ScriptFindAndRemove(script_code, CScript{}.AppendPushData(signature));
    return removed > 0 && HasFlag(SCRIPT_VERIFY_CONST_SCRIPT_CODE) ? SCRIPT_ERROR_SIG_IN_SCRIPT_CODE
                                                                   : SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::CheckEncodings(const StackItem& signature, const StackItem& key) const
{
    ScriptError_t error = SCRIPT_ERROR_NONE;
    // The key is checked only when the signature passes, so if both are malformed the signature's
    // error is reported.
    if (CheckSigEncoding(signature, m_flags, &error)) CheckKeyEncoding(key, m_flags, m_version, &error);
    return error;
}

ScriptError_t ScriptRun::ExecuteCheckMultisig(bool verify)
{
    // From the top: key count, keys, signature count, signatures, and one item more than needed.
    if (m_version == SigVersion::TAPSCRIPT) return SCRIPT_ERROR_TAPSCRIPT_CHECKMULTISIG;
    if (!Has(1)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    const int key_count = Number(1).GetInt();
    if (key_count < 0 || key_count > static_cast<int>(MULTISIG_MAX_KEYS)) return SCRIPT_ERROR_KEY_COUNT;
    // All keys count as operations, whether or not a signature is ever tried against them.
    m_counted_ops += key_count;
    if (m_counted_ops > SCRIPT_MAX_COUNTED_OPS) return SCRIPT_ERROR_TOO_MANY_OPS;
    if (!Has(key_count + 2)) return SCRIPT_ERROR_STACK_UNDERFLOW;
    const int signature_count = Number(key_count + 2).GetInt();
    if (signature_count < 0 || signature_count > key_count) return SCRIPT_ERROR_SIG_COUNT;
    // For 2 of 3, the key count is item 1, the keys are items 2 to 4, the signature count is item
    // 5, the signatures are items 6 and 7 and the extra item is 8, which is 3 + 2 + 3.
    if (!Has(key_count + signature_count + 3)) return SCRIPT_ERROR_STACK_UNDERFLOW;

    bool success = true;
    if (const ScriptError_t error = MatchSignatures(key_count, signature_count, success)) return error;

    // Takes off the key count, the keys and the signature count, five items for three keys, so
    // that the signatures are on top for the loop.
    Pop(key_count + 2);
    for (int i = 0; i < signature_count; ++i) {
        // Can be checked only now that the outcome is known: after a failure every signature must
        // be empty, including those that were never tried.
        if (!success && HasFlag(SCRIPT_VERIFY_NULL_FAIL) && !Item(1).empty()) {
            return SCRIPT_ERROR_FAILED_SIG_NOT_EMPTY;
        }
        Pop();
    }
    // No signature check uses this item, so without the flag it may hold anything.
    if (HasFlag(SCRIPT_VERIFY_NULL_DUMMY) && !Item(1).empty()) return SCRIPT_ERROR_DUMMY_NOT_EMPTY;
    Pop();
    PushBool(success);
    return verify ? PopTrue(SCRIPT_ERROR_CHECKMULTISIGVERIFY_FAILED) : SCRIPT_ERROR_NONE;
}

ScriptError_t ScriptRun::MatchSignatures(int key_count, int signature_count, bool& success)
{
    // Both depths start at the item nearest to the top, so matching begins with the last key and
    // the last signature of the script's order.
    int key_depth = 2;
    int signature_depth = key_count + 3;
    CScript script_code{ScriptCode()};
    for (int i = 0; i < signature_count; ++i) {
        // All signatures are taken out before the first check, because every check uses the same
        // script_code.
        if (const ScriptError_t error = RemoveSignature(script_code, Item(signature_depth + i))) return error;
    }
    // Keys and signatures come in the same order, so each key is tried once.
    while (success && signature_count > 0) {
        const StackItem& signature = Item(signature_depth);
        const StackItem& key = Item(key_depth);
        // Done for each pair as it is tried. Keys that are left over when the loop ends keep their
        // encoding unchecked.
        if (const ScriptError_t error = CheckEncodings(signature, key)) return error;
        if (m_checker.CheckEcdsaSignature(signature, key, script_code, m_version)) {
            ++signature_depth;
            --signature_count;
        }
        ++key_depth;
        --key_count;
        // Gives up once there are fewer keys than signatures. With keys A, B, C and signatures by
        // A and B in that order, B's fails on C and matches B, then A's matches A. In the wrong
        // order, A's fails on C and on B, and two signatures face one key.
        success = signature_count <= key_count;
    }
    return SCRIPT_ERROR_NONE;
}

} // namespace

bool EvaluateScript(ScriptStack& stack, const CScript& script, uint32_t flags,
                    const BaseSignatureChecker& checker, SigVersion version, ScriptExecData& execution,
                    ScriptError_t* error)
{
    FATAL_CHECK(version == SigVersion::BASE || version == SigVersion::WITNESS_V0 ||
                version == SigVersion::TAPSCRIPT);
    ScriptError_t result = SCRIPT_ERROR_UNKNOWN;
    try {
        // Works directly on the caller's stack, which keeps whatever state the script had reached
        // when it failed. An exception leaves `result` at SCRIPT_ERROR_UNKNOWN.
        result = ScriptRun{stack, script, flags, checker, version, execution}.Run();
    } catch (const std::exception&) {
        // An operand that is no number, or no memory left.
    }
    if (error) *error = result;
    return result == SCRIPT_ERROR_NONE;
}

bool EvaluateScript(ScriptStack& stack, const CScript& script, uint32_t flags,
                    const BaseSignatureChecker& checker, SigVersion version, ScriptError_t* error)
{
    // Starts without a validation weight, so a tapscript that checks signatures needs the other
    // overload.
    ScriptExecData execution;
    return EvaluateScript(stack, script, flags, checker, version, execution, error);
}

bool StackItemIsTrue(const std::vector<unsigned char>& item)
{
    const auto nonzero = std::find_if(item.begin(), item.end(), [](unsigned char byte) { return byte != 0; });
    if (nonzero == item.end()) return false;
    // Numbers carry their sign in the highest bit of the last byte, so 0x00 0x80 is a negative
    // zero and false, while 0x80 0x00 is 128 and true.
    const bool negative_zero = nonzero + 1 == item.end() && *nonzero == 0x80;
    return !negative_zero;
}

void popstack(ScriptStack& stack)
{
    if (stack.empty()) throw std::runtime_error("popstack(): stack empty");
    stack.pop_back();
}

int ScriptFindAndRemove(CScript& script, const CScript& pattern)
{
    // An empty pattern would match without moving forward, and the inner loop would never end.
    if (pattern.empty()) return 0;
    int found = 0;
    CScript result;
    const unsigned char* position = script.begin();
    const unsigned char* copied_until = position;
    const unsigned char* const end = script.end();
    Opcode opcode;
    do {
        const unsigned char* const start = position;
        // Looks only where an operation begins or right behind a match, so a pattern inside the
        // data of a push is left alone.
        while (static_cast<size_t>(end - position) >= pattern.size() &&
               std::equal(pattern.begin(), pattern.end(), position)) {
            position += pattern.size();
            ++found;
        }
        // `continue` goes to the loop's condition, which reads one operation and so moves
        // `position` to the next place to look.
        if (position == start) continue;
        result.insert(result.end(), copied_until, start);
        copied_until = position;
    } while (ReadScriptOp(position, end, opcode));
    if (found > 0) {
        // Also keeps a tail that can't be read as operations. Without a match the script isn't
        // written to at all.
        result.insert(result.end(), copied_until, end);
        script = std::move(result);
    }
    return found;
}

void ConditionStack::Push(bool value)
{
    // Instead of every value, only the number of entries and the place of the lowest false one are
    // kept. After true, false, false these are 3 and 1; what lies above the first false entry
    // can't matter while it is there.
    if (!value && m_first_false == NO_FALSE) m_first_false = m_size;
    ++m_size;
}

void ConditionStack::Pop()
{
    FATAL_CHECK(m_size > 0);
    --m_size;
    // Once the lowest false entry itself is removed, all entries below it are true.
    if (m_first_false == m_size) m_first_false = NO_FALSE;
}

void ConditionStack::ToggleTop()
{
    FATAL_CHECK(m_size > 0);
    // With no false entry the top turns false. If the top is the lowest false one, it turns true.
    // With a false entry further down nothing is stored, as the top's value makes no difference
    // then.
    if (m_first_false == NO_FALSE) {
        m_first_false = m_size - 1;
    } else if (m_first_false == m_size - 1) {
        m_first_false = NO_FALSE;
    }
}
