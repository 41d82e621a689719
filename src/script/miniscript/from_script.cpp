/*
 * Rebuilds the expression tree behind a script by walking its operations from the last to the
 * first. NodeFromScript splits the script, and a Decoder then runs open tasks from one stack while
 * finished nodes gather on another: an operation either gives a leaf or leaves tasks for the
 * children, followed by the task that joins them. Since the last child is read first, the nodes
 * lie in reverse and joining turns them round. Keys and key hashes are resolved through the
 * caller's KeyContext. An operation that fits no pattern, or a node that fails its check, ends the
 * work with null.
 */
#include "script/miniscript/from_script.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <utility>

namespace miniscript {

namespace {

// Scripts are read from their end, where an expression shows what it is.
enum class DecodeTask {
    SEQUENCE,     // an expression that may be a chain of and_v
    SINGLE,       // one that is not
    BESIDE_TOP,   // one with the type W
    MAYBE_AND_V,  // what may stand before an expression
    SWAP,         // the OP_SWAP before an expression
    TO_ALT_STACK, // the OP_TOALTSTACK before one
    WRAP,         // the last node gets the task's wrapper
    COMBINE,      // the last two nodes become the children of the task's fragment
    // Runs once the first child is read, when all three are on the node stack.
    ANDOR,
    THRESH_MORE, // what stands before n children
    THRESH_DONE,
    // OP_ENDIF and the body before it have been read; what comes next tells d, j, or_i, andor,
    // or_c and or_d apart.
    AFTER_ENDIF,
    // OP_NOTIF itself has been read, so only a possible OP_IFDUP is left to look at.
    AFTER_NOTIF,
    AFTER_ELSE,
};

// The thresh tasks use n, the children counted so far, and k, the threshold; WRAP and COMBINE need
// just the fragment.
struct DecodeStep {
    DecodeTask task;
    Fragment fragment{Fragment::JUST_0};
    int64_t n{0};
    int64_t k{0};
};

// Keeps its open tasks and finished nodes on stacks of its own, so that scripts can nest to any depth.
class Decoder
{
public:
    // Keeps a view of the operations and a reference to the context, so both must outlive the
    // decoder.
    Decoder(std::span<const ScriptOp> operations, KeyContext& context)
        : m_rest{operations}, m_keys{context}, m_context{context.ScriptContextOf()}
    {
    }

    // Null also when a part of the script is left.
    NodePtr Decode()
    {
        Later({{DecodeTask::SEQUENCE}});
        while (!m_tasks.empty()) {
            // A step adds at most one node, so looking at the top before each step checks every
            // node but the last, which is left to IsValidScript below. A bad part stops the work
            // here, before anything is built on it.
            if (!m_nodes.empty() && !m_nodes.back()->IsValidNode()) return nullptr;
            const DecodeStep task = m_tasks.back();
            m_tasks.pop_back();
            if (!Run(task)) return nullptr;
        }
        // Operations can be left over: with OP_SWAP at the very start of the script, the chain of
        // and_v ends in front of it and no task is there to take it.
        if (m_nodes.size() != 1 || !m_rest.empty() || !m_nodes[0]->IsValidScript()) return nullptr;
        MarkDuplicateKeys(*m_nodes[0], [this](uint32_t a, uint32_t b) { return m_keys.KeyLess(a, b); });
        return std::move(m_nodes[0]);
    }

private:
    // Tasks in the order in which they are to run.
    bool Later(std::initializer_list<DecodeStep> tasks)
    {
        // The stack is popped at its back, so the list goes in reversed: for {SEQUENCE}, {SWAP}
        // the SWAP is pushed first and SEQUENCE runs first. Tasks already on the stack wait until
        // these and all that they add are done.
        m_tasks.insert(m_tasks.end(), std::rbegin(tasks), std::rend(tasks));
        return true;
    }

    // Whether the next operations are these.
    bool NextAre(std::initializer_list<Opcode> opcodes) const
    {
        return m_rest.size() >= opcodes.size() &&
               std::equal(opcodes.begin(), opcodes.end(), m_rest.begin(),
                          [](Opcode opcode, const ScriptOp& next) { return opcode == next.opcode; });
    }

    // Takes all of the operations or none, so callers can try one pattern after another. The
    // opcodes are listed as they are read, from the end of the script: OP_DUP OP_IF is written
    // {OP_IF, OP_DUP}.
    bool Consume(std::initializer_list<Opcode> opcodes)
    {
        if (!NextAre(opcodes)) return false;
        Skip(opcodes.size());
        return true;
    }

    // The caller must have checked that this many operations are left, as subspan does not.
    void Skip(size_t operations) { m_rest = m_rest.subspan(operations); }

    // The result is true even for children that do not fit the fragment; Decode finds that out
    // from the node before its next step.
    bool AddNode(Fragment fragment, NodeParts parts = {})
    {
        m_nodes.push_back(MakeNode(m_context, fragment, std::move(parts)));
        return true;
    }

    // Makes the last nodes, which are in reverse order, the children of a new one.
    bool Build(Fragment fragment, size_t subs, uint32_t k = 0)
    {
        if (m_nodes.size() < subs) return false;
        const auto first = m_nodes.end() - static_cast<ptrdiff_t>(subs);
        // Walks from the top of the stack down to first: for or_i(X,Z) the stack holds Z, X and
        // the children become X, Z.
        std::vector<NodePtr> children{std::make_move_iterator(m_nodes.rbegin()),
                                      std::make_move_iterator(std::make_reverse_iterator(first))};
        // What is erased are the emptied pointers, so this has to follow the move above.
        m_nodes.erase(first, m_nodes.end());
        return AddNode(fragment, {.subs = std::move(children), .k = k});
    }

    // The script has the third child before the second.
    bool BuildAndOr()
    {
        if (m_nodes.size() < 3) return false;
        // The script is X OP_NOTIF Z OP_ELSE Y OP_ENDIF, so the stack holds Y, Z, X. The swap
        // makes it Z, Y, X, which Build reverses to X, Y, Z.
        std::swap(m_nodes[m_nodes.size() - 2], m_nodes[m_nodes.size() - 3]);
        return Build(Fragment::ANDOR, 3);
    }

    bool Run(const DecodeStep& task)
    {
        switch (task.task) {
        case DecodeTask::SEQUENCE: return Later({{DecodeTask::SINGLE}, {DecodeTask::MAYBE_AND_V}});
        case DecodeTask::SINGLE: return DecodeSingle();
        case DecodeTask::BESIDE_TOP: return DecodeBesideTop();
        case DecodeTask::MAYBE_AND_V: return DecodeMaybeAndV();
        case DecodeTask::SWAP: return Consume({OP_SWAP}) && Build(Fragment::WRAP_S, 1);
        case DecodeTask::TO_ALT_STACK: return Consume({OP_TOALTSTACK}) && Build(Fragment::WRAP_A, 1);
        case DecodeTask::WRAP: return Build(task.fragment, 1);
        case DecodeTask::COMBINE: return Build(task.fragment, 2);
        case DecodeTask::ANDOR: return BuildAndOr();
        case DecodeTask::THRESH_MORE: return DecodeThreshMore(task);
        case DecodeTask::THRESH_DONE:
            // Only now is the number of children known. The upper bound on k also keeps the cast
            // to 32 bits exact.
            return task.k >= 1 && task.k <= task.n &&
                   Build(Fragment::THRESH, static_cast<size_t>(task.n), static_cast<uint32_t>(task.k));
        case DecodeTask::AFTER_ENDIF: return DecodeAfterEndIf();
        case DecodeTask::AFTER_NOTIF: return DecodeAfterNotIf();
        case DecodeTask::AFTER_ELSE: return DecodeAfterElse();
        }
        return false;
    }

    bool DecodeBesideTop()
    {
        if (m_rest.empty()) return false;
        // A W expression is either OP_TOALTSTACK X OP_FROMALTSTACK or OP_SWAP X. Its end shows
        // which, but its first operation can be taken only after X has been read, hence the second
        // task.
        const DecodeTask before = Consume({OP_FROMALTSTACK}) ? DecodeTask::TO_ALT_STACK : DecodeTask::SWAP;
        return Later({{DecodeTask::SEQUENCE}, {before}});
    }

    bool DecodeMaybeAndV()
    {
        // The script's start or one of these operations marks the beginning of the enclosing part,
        // so nothing more belongs to this chain. They are not consumed here, because the task that
        // waits for them does that.
        const bool ends = m_rest.empty() || NextAre({OP_IF}) || NextAre({OP_ELSE}) || NextAre({OP_NOTIF}) ||
                          NextAre({OP_TOALTSTACK}) || NextAre({OP_SWAP});
        // A chain nests to the left: for the script a b c, c is read first, then b and a are
        // joined, giving and_v(and_v(a,b),c).
        return ends || Later({{DecodeTask::SEQUENCE}, {DecodeTask::COMBINE, Fragment::AND_V}});
    }

    bool DecodeThreshMore(const DecodeStep& task)
    {
        if (m_rest.empty()) return false;
        // Every child but the first is followed by OP_ADD. With three children, two OP_ADD raise n
        // from 0 to 2, and the child without one makes it 3.
        if (Consume({OP_ADD}))
            return Later(
                {{DecodeTask::BESIDE_TOP}, {DecodeTask::THRESH_MORE, Fragment::THRESH, task.n + 1, task.k}});
        return Later({{DecodeTask::SINGLE}, {DecodeTask::THRESH_DONE, Fragment::THRESH, task.n + 1, task.k}});
    }

    bool DecodeAfterEndIf()
    {
        // Two bodies mean or_i or andor, and the second one is on the node stack already. The
        // order of the tests is free, as each starts with another operation.
        if (Consume({OP_ELSE})) return Later({{DecodeTask::SEQUENCE}, {DecodeTask::AFTER_ELSE}});
        if (Consume({OP_IF, OP_DUP})) return Build(Fragment::WRAP_D, 1);
        if (Consume({OP_IF, OP_0NOTEQUAL, OP_SIZE})) return Build(Fragment::WRAP_J, 1);
        return Consume({OP_NOTIF}) && Later({{DecodeTask::AFTER_NOTIF}});
    }

    bool DecodeAfterNotIf()
    {
        if (m_rest.empty()) return false;
        // or_d is X OP_IFDUP OP_NOTIF Z OP_ENDIF, and or_c is the same without OP_IFDUP.
        const Fragment fragment = Consume({OP_IFDUP}) ? Fragment::OR_D : Fragment::OR_C;
        return Later({{DecodeTask::SINGLE}, {DecodeTask::COMBINE, fragment}});
    }

    bool DecodeAfterElse()
    {
        if (Consume({OP_IF})) return Build(Fragment::OR_I, 2);
        // The node stack holds Y and Z here, so the X still to be read completes andor(X,Y,Z).
        return Consume({OP_NOTIF}) && Later({{DecodeTask::SINGLE}, {DecodeTask::ANDOR}});
    }

    bool DecodeSingle()
    {
        if (m_rest.empty()) return false;
        if (Consume({OP_1})) return AddNode(Fragment::JUST_1);
        if (Consume({OP_0})) return AddNode(Fragment::JUST_0);
        // A push of this size at the very end is a key. The digest of a hash fragment does not get
        // here, since OP_EQUAL follows it and is met first.
        if (const size_t pushed = m_rest[0].data.size(); pushed == 32 || pushed == 33) return DecodeKey();
        // Has to come before the plain OP_VERIFY in DecodeLastOperation, which would take the end
        // of a pk_h for a v: wrapper.
        if (IsKeyHash()) return DecodeKeyHash();
        if (NextAre({OP_CHECKSEQUENCEVERIFY}) && NumberAt(1)) return DecodeLock(Fragment::OLDER);
        if (NextAre({OP_CHECKLOCKTIMEVERIFY}) && NumberAt(1)) return DecodeLock(Fragment::AFTER);
        if (const std::optional hash = NextHash()) return DecodeHash(*hash);
        if (NextAre({OP_CHECKMULTISIG})) return DecodeMulti();
        if (NextAre({OP_NUMEQUAL})) return DecodeMultiA();
        // Must follow the test for hashes, which end in OP_EQUAL too. The third operation is the
        // least that a child needs.
        if (NextAre({OP_EQUAL}) && m_rest.size() >= 3 && NumberAt(1)) return StartThresh();
        return DecodeLastOperation();
    }

    // The expressions that their last operation alone tells apart.
    bool DecodeLastOperation()
    {
        // The operand is a SINGLE, so a chain in front stays outside the wrapper: a b OP_VERIFY
        // becomes and_v(a,v:b) and not v:and_v(a,b), which has the same script.
        const auto wrapped = [this](Fragment wrapper) {
            return Later({{DecodeTask::SINGLE}, {DecodeTask::WRAP, wrapper}});
        };
        const auto combined = [this](Fragment fragment) {
            // The second operand stands last in the script and is therefore read first.
            return Later({{DecodeTask::BESIDE_TOP}, {DecodeTask::SINGLE}, {DecodeTask::COMBINE, fragment}});
        };
        if (Consume({OP_CHECKSIG})) return wrapped(Fragment::WRAP_C);
        if (Consume({OP_VERIFY})) return wrapped(Fragment::WRAP_V);
        if (Consume({OP_0NOTEQUAL})) return wrapped(Fragment::WRAP_N);
        if (Consume({OP_ENDIF})) return Later({{DecodeTask::SEQUENCE}, {DecodeTask::AFTER_ENDIF}});
        if (Consume({OP_BOOLAND})) return combined(Fragment::AND_B);
        return Consume({OP_BOOLOR}) && combined(Fragment::OR_B);
    }

    // Position 0 is the next operation. Past the end there is no number, so callers need no size
    // check of their own.
    std::optional<int64_t> NumberAt(size_t position) const
    {
        return position < m_rest.size() ? ScriptNumberOf(m_rest[position]) : std::nullopt;
    }

    bool DecodeKey()
    {
        const std::optional key = m_keys.KeyFromBytes(m_rest[0].data);
        if (!key) return false;
        Skip(1);
        return AddNode(Fragment::PK_K, {.keys = {*key}});
    }

    bool IsKeyHash() const
    {
        // OP_DUP is what sets this apart from v:hash160(H), whose end is also OP_HASH160, 20
        // bytes, OP_EQUAL and OP_VERIFY but which has another OP_VERIFY before them.
        return NextAre({OP_VERIFY, OP_EQUAL}) && m_rest.size() >= 5 && m_rest[2].data.size() == 20 &&
               m_rest[3].opcode == OP_HASH160 && m_rest[4].opcode == OP_DUP;
    }

    bool DecodeKeyHash()
    {
        const std::optional key = m_keys.KeyFromHash(m_rest[2].data);
        if (!key) return false;
        Skip(5);
        return AddNode(Fragment::PK_H, {.keys = {*key}});
    }

    bool DecodeLock(Fragment fragment)
    {
        // DecodeSingle has made sure that there is a number, here as in StartThresh.
        const int64_t value = *NumberAt(1);
        if (value < 1 || value > MAX_LOCK_VALUE) return false;
        Skip(2);
        return AddNode(fragment, {.k = static_cast<uint32_t>(value)});
    }

    std::optional<Fragment> NextHash() const
    {
        // Read backwards, the script OP_SIZE 32 OP_EQUALVERIFY, hash operation, digest, OP_EQUAL
        // gives seven operations, as OP_EQUALVERIFY counts as two. A missing number at 5 also
        // differs from 32.
        if (!NextAre({OP_EQUAL}) || m_rest.size() < 7 || m_rest[3].opcode != OP_VERIFY ||
            m_rest[4].opcode != OP_EQUAL || NumberAt(5) != 32 || m_rest[6].opcode != OP_SIZE)
            return std::nullopt;
        const size_t size = m_rest[1].data.size();
        switch (m_rest[2].opcode) {
        case OP_SHA256: return size == 32 ? std::optional{Fragment::SHA256} : std::nullopt;
        case OP_HASH256: return size == 32 ? std::optional{Fragment::HASH256} : std::nullopt;
        case OP_RIPEMD160: return size == 20 ? std::optional{Fragment::RIPEMD160} : std::nullopt;
        case OP_HASH160: return size == 20 ? std::optional{Fragment::HASH160} : std::nullopt;
        default: return std::nullopt;
        }
    }

    bool DecodeHash(Fragment fragment)
    {
        const std::span hash = m_rest[1].data;
        Skip(7);
        return AddNode(fragment, {.hash_data = {hash.begin(), hash.end()}});
    }

    bool DecodeMulti()
    {
        // Tapscript has no OP_CHECKMULTISIG; multi_a takes its place.
        if (IsTapscript(m_context)) return false;
        const std::optional count = NumberAt(1);
        if (!count || *count < 1 || *count > MAX_PUBKEYS_PER_MULTISIG) return false;
        const auto key_count = static_cast<size_t>(*count);
        // Besides the keys there are OP_CHECKMULTISIG, the count and k. For 2 of 3 that makes six
        // operations, with the keys at 2 to 4 and k at 5.
        if (m_rest.size() < key_count + 3) return false;
        std::vector<uint32_t> keys;
        for (size_t i = 0; i < key_count; ++i) {
            const std::span bytes = m_rest[2 + i].data;
            const std::optional key = bytes.size() == 33 ? m_keys.KeyFromBytes(bytes) : std::nullopt;
            if (!key) return false;
            keys.push_back(*key);
        }
        const std::optional k = NumberAt(2 + key_count);
        if (!k || *k < 1 || *k > *count) return false;
        Skip(key_count + 3);
        std::reverse(keys.begin(), keys.end());
        return AddNode(Fragment::MULTI, {.keys = std::move(keys), .k = static_cast<uint32_t>(*k)});
    }

    bool DecodeMultiA()
    {
        if (!IsTapscript(m_context)) return false;
        const std::optional k = NumberAt(1);
        if (!k || *k < 1 || *k > MAX_PUBKEYS_PER_MULTI_A) return false;
        std::vector<uint32_t> keys;
        // The script does not state the number of keys. Each takes two operations, and the first
        // key is the one with OP_CHECKSIG instead of OP_CHECKSIGADD, which ends the loop.
        for (bool is_first = false; !is_first;) {
            const size_t position = 2 + 2 * keys.size();
            if (m_rest.size() < position + 2 || keys.size() == MAX_PUBKEYS_PER_MULTI_A) return false;
            const ScriptOp& check = m_rest[position];
            const std::span bytes = m_rest[position + 1].data;
            is_first = check.opcode == OP_CHECKSIG;
            if ((!is_first && check.opcode != OP_CHECKSIGADD) || bytes.size() != 32) return false;
            const std::optional key = m_keys.KeyFromBytes(bytes);
            if (!key) return false;
            keys.push_back(*key);
        }
        // Can be tested only now that the keys are counted.
        if (std::cmp_less(keys.size(), *k)) return false;
        Skip(2 + 2 * keys.size());
        std::reverse(keys.begin(), keys.end());
        return AddNode(Fragment::MULTI_A, {.keys = std::move(keys), .k = static_cast<uint32_t>(*k)});
    }

    bool StartThresh()
    {
        const int64_t k = *NumberAt(1);
        Skip(2);
        // The count starts at 0; whether k exceeds it is seen in THRESH_DONE.
        return k >= 1 && Later({{DecodeTask::THRESH_MORE, Fragment::THRESH, 0, k}});
    }

    std::span<const ScriptOp> m_rest;
    KeyContext& m_keys;
    const MsContext m_context;
    std::vector<DecodeStep> m_tasks;
    std::vector<NodePtr> m_nodes;
};

} // namespace

NodePtr NodeFromScript(const CScript& script, KeyContext& context)
{
    // Bounds the work before the script is even split.
    if (script.size() > MaxScriptLength(context.ScriptContextOf())) return nullptr;
    const std::optional operations = SplitScriptOps(script);
    // The operations stay alive until Decode has returned, which the decoder's view of them needs.
    return operations ? Decoder{*operations, context}.Decode() : nullptr;
}

} // namespace miniscript
