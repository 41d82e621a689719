/*
 * Parses the text of a miniscript into its expression tree, without recursion. Parser keeps a
 * stack of tasks and a stack of finished nodes: reading a function name leaves tasks for its
 * arguments, the commas, the closing bracket and last the step that joins the nodes. Along the way
 * it adds up the length of the script, so that a text for too long a script is given up early.
 * Only the form, the arguments and this length are checked; whether the types fit has to be asked
 * of the returned tree.
 */
#include "script/miniscript/from_text.h"

#include "script/miniscript/text_span.h"
#include "util/checks.h"
#include "util/hex.h"
#include "util/number_parsing.h"

#include <string>
#include <utility>
#include <vector>

namespace miniscript {

namespace {

enum class ParseTask {
    WRAPPED,    // an expression that may have wrapper letters
    EXPRESSION, // one without
    WRAP,       // the last node gets the task's wrapper
    WRAP_T,     // and_v(X,1)
    WRAP_U,     // or_i(X,0)
    COMBINE,    // the last two nodes become the children of the task's fragment
    AND_N,      // andor(X,Y,0)
    ANDOR,
    COMMA,
    CLOSE,
    // Decides between another child and the end of the thresh.
    THRESH_NEXT, // after the n-th child
};

// The thresh task uses n and k; WRAP and COMBINE use the fragment; the others need no more than
// the task.
struct ParseStep {
    ParseTask task;
    Fragment fragment{Fragment::JUST_0};
    size_t n{0};
    int64_t k{0};
};

// The length is what the wrapper adds to the script. For l and u that is 4: OP_IF, OP_ELSE,
// OP_ENDIF and the 0 of the unused branch.
struct Wrapper {
    char letter;
    uint64_t length;
    ParseStep task;
};

constexpr Wrapper WRAPPERS[]{
    {'a', 2, {ParseTask::WRAP, Fragment::WRAP_A}},
    {'c', 1, {ParseTask::WRAP, Fragment::WRAP_C}},
    {'d', 3, {ParseTask::WRAP, Fragment::WRAP_D}},
    {'j', 4, {ParseTask::WRAP, Fragment::WRAP_J}},
    {'l', 4, {ParseTask::COMBINE, Fragment::OR_I}},
    {'n', 1, {ParseTask::WRAP, Fragment::WRAP_N}},
    {'s', 1, {ParseTask::WRAP, Fragment::WRAP_S}},
    {'t', 1, {ParseTask::WRAP_T}},
    {'u', 4, {ParseTask::WRAP_U}},
    // Its length depends on what it stands before.
    {'v', 0, {ParseTask::WRAP, Fragment::WRAP_V}},
};

struct HashFunction {
    std::string_view prefix;
    Fragment fragment;
    size_t hash_size;
};

constexpr HashFunction HASH_FUNCTIONS[]{
    {"hash160(", Fragment::HASH160, 20},
    {"hash256(", Fragment::HASH256, 32},
    {"ripemd160(", Fragment::RIPEMD160, 20},
    {"sha256(", Fragment::SHA256, 32},
};

// An expression not yet read counts as one byte, so the length is that of the function's own
// operations plus 1 for the additional argument. or_d has OP_IFDUP, OP_NOTIF and OP_ENDIF, which
// gives 4; and_v has none, which gives 1; and_n has three, its 0 and the argument, which gives 5.
struct PairFunction {
    std::string_view prefix;
    uint64_t length;
    ParseStep task;
};

constexpr PairFunction PAIR_FUNCTIONS[]{
    {"and_b(", 2, {ParseTask::COMBINE, Fragment::AND_B}}, {"and_n(", 5, {ParseTask::AND_N}},
    {"and_v(", 1, {ParseTask::COMBINE, Fragment::AND_V}}, {"or_b(", 2, {ParseTask::COMBINE, Fragment::OR_B}},
    {"or_c(", 3, {ParseTask::COMBINE, Fragment::OR_C}},   {"or_d(", 4, {ParseTask::COMBINE, Fragment::OR_D}},
    {"or_i(", 4, {ParseTask::COMBINE, Fragment::OR_I}},
};

// Keeps its open tasks and finished nodes on stacks of its own, so that texts can nest to any depth.
class Parser
{
public:
    Parser(std::string_view text, KeyContext& context)
        : m_text{text}, m_keys{context}, m_context{context.ScriptContextOf()}
    {
    }

    NodePtr Parse()
    {
        m_tasks.push_back({ParseTask::WRAPPED});
        while (!m_tasks.empty()) {
            // Tested before each step, so a text that has gone over the limit builds no further
            // nodes.
            if (IsTooLong()) return nullptr;
            const ParseStep task = m_tasks.back();
            m_tasks.pop_back();
            if (!Run(task)) return nullptr;
        }
        // Bad text has returned null by now, so a failure of these checks is a mistake in the
        // parser's own bookkeeping.
        FATAL_CHECK(m_nodes.size() == 1);
        // For or_i(0,1) the count starts at 1, the function adds 4 and the two leaves nothing: 5
        // bytes, as in OP_IF 0 OP_ELSE 1 OP_ENDIF.
        FATAL_CHECK(m_nodes[0]->ScriptSize() == m_script_size);
        // Text after a complete expression, such as a bracket too many, makes the whole invalid.
        if (!m_text.empty()) return nullptr;
        MarkDuplicateKeys(*m_nodes[0], [this](uint32_t a, uint32_t b) { return m_keys.KeyLess(a, b); });
        return std::move(m_nodes[0]);
    }

private:
    bool IsTooLong() const { return m_script_size > MaxScriptLength(m_context); }

    bool Run(const ParseStep& task)
    {
        switch (task.task) {
        case ParseTask::WRAPPED: return ReadWrappers();
        case ParseTask::EXPRESSION: return ReadExpression();
        case ParseTask::WRAP:
            // Where the last operation has a VERIFY form, v changes it in place and costs nothing,
            // as with OP_EQUAL and OP_EQUALVERIFY; otherwise it adds OP_VERIFY. The child must be
            // looked at before Build moves it into the new node.
            if (task.fragment == Fragment::WRAP_V && Has(m_nodes.back()->node_type, SEPARATE_VERIFY))
                ++m_script_size;
            return Build(task.fragment, 1);
        case ParseTask::WRAP_T: return AddLeaf(Fragment::JUST_1) && Build(Fragment::AND_V, 2);
        case ParseTask::WRAP_U: return AddLeaf(Fragment::JUST_0) && Build(Fragment::OR_I, 2);
        case ParseTask::COMBINE: return Build(task.fragment, 2);
        // X and Y are on the stack, and the 0 goes on top as the third child.
        case ParseTask::AND_N: return AddLeaf(Fragment::JUST_0) && Build(Fragment::ANDOR, 3);
        case ParseTask::ANDOR: return Build(Fragment::ANDOR, 3);
        case ParseTask::COMMA: return ConsumePrefix(",", m_text);
        case ParseTask::CLOSE: return ConsumePrefix(")", m_text);
        case ParseTask::THRESH_NEXT: return ContinueThresh(task.n, task.k);
        }
        return false;
    }

    // Always true, so that it can end a chain of conditions. Build uses it too, for nodes with
    // children.
    bool AddLeaf(Fragment fragment, NodeParts parts = {})
    {
        m_nodes.push_back(MakeNode(m_context, fragment, std::move(parts)));
        return true;
    }

    // Makes the last nodes the children of a new one.
    bool Build(Fragment fragment, size_t subs, uint32_t k = 0)
    {
        // Needs no size check: a building task runs only after the tasks for all its children have
        // succeeded. They were read from left to right, so they are already in order.
        const auto first = m_nodes.end() - static_cast<ptrdiff_t>(subs);
        std::vector<NodePtr> children{std::make_move_iterator(first), std::make_move_iterator(m_nodes.end())};
        m_nodes.erase(first, m_nodes.end());
        return AddLeaf(fragment, {.subs = std::move(children), .k = k});
    }

    bool ReadWrappers()
    {
        // Starts at 1 since a colon needs a letter before it. That first character is not tested
        // here; AddWrapper refuses it if it is no wrapper.
        size_t letters = 1;
        while (letters < m_text.size() && m_text[letters] >= 'a' && m_text[letters] <= 'z') ++letters;
        const bool has_wrappers = letters < m_text.size() && m_text[letters] == ':';
        if (has_wrappers) {
            // The letters are pushed from left to right and so applied from right to left: in
            // dv:older(144) v wraps the lock first, then d wraps the result.
            for (size_t i = 0; i < letters; ++i) {
                // v adds nothing to the count at this point, so the length limit would not stop a
                // long run of them. No valid expression is lost, as v needs a B and gives a V.
                if (m_text[i] == 'v' && i > 0 && m_text[i - 1] == 'v') return false;
                // The length is tested per letter because this loop runs within a single task.
                if (!AddWrapper(m_text[i]) || IsTooLong()) return false;
            }
            m_text.remove_prefix(letters + 1);
        }
        // Goes on top of the wrappers' tasks, so the inner expression is read before they run.
        m_tasks.push_back({ParseTask::EXPRESSION});
        return true;
    }

    bool AddWrapper(char letter)
    {
        for (const Wrapper& wrapper : WRAPPERS) {
            if (wrapper.letter != letter) continue;
            // l stands for or_i(0,X), so the 0 must be on the node stack before X is read. For u,
            // which has it second, WRAP_U adds it afterwards.
            if (letter == 'l') AddLeaf(Fragment::JUST_0);
            m_script_size += wrapper.length;
            m_tasks.push_back(wrapper.task);
            return true;
        }
        return false;
    }

    bool ReadExpression()
    {
        // Only the digit is taken; whatever follows it is left to the next task, or to the check
        // for remaining text.
        if (ConsumePrefix("0", m_text)) return AddLeaf(Fragment::JUST_0);
        if (ConsumePrefix("1", m_text)) return AddLeaf(Fragment::JUST_1);
        // The bracket is part of each prefix, so pk( cannot match the start of pk_k( and the order
        // of these tests does not matter. pk and pkh are short for c:pk_k and c:pk_h.
        if (ConsumePrefix("pk(", m_text)) return ReadKey(Fragment::PK_K) && WrapInCheck();
        if (ConsumePrefix("pkh(", m_text)) return ReadKey(Fragment::PK_H) && WrapInCheck();
        if (ConsumePrefix("pk_k(", m_text)) return ReadKey(Fragment::PK_K);
        if (ConsumePrefix("pk_h(", m_text)) return ReadKey(Fragment::PK_H);
        for (const HashFunction& hash : HASH_FUNCTIONS)
            if (ConsumePrefix(hash.prefix, m_text)) return ReadHash(hash.fragment, hash.hash_size);
        if (ConsumePrefix("after(", m_text)) return ReadLock(Fragment::AFTER);
        if (ConsumePrefix("older(", m_text)) return ReadLock(Fragment::OLDER);
        if (ConsumePrefix("multi(", m_text)) return ReadMulti(Fragment::MULTI);
        if (ConsumePrefix("multi_a(", m_text)) return ReadMulti(Fragment::MULTI_A);
        if (ConsumePrefix("thresh(", m_text)) return StartThresh();
        if (ConsumePrefix("andor(", m_text)) return StartCall({ParseTask::ANDOR}, 3, 5);
        for (const PairFunction& pair : PAIR_FUNCTIONS)
            if (ConsumePrefix(pair.prefix, m_text)) return StartCall(pair.task, 2, pair.length);
        return false;
    }

    // Leaves a function's arguments, and the task that builds it from them, for later.
    bool StartCall(const ParseStep& build, int arguments, uint64_t length)
    {
        // Pushed first to run last. With two arguments the order of running is WRAPPED, COMMA,
        // WRAPPED, CLOSE and then the building task.
        m_tasks.push_back(build);
        m_tasks.push_back({ParseTask::CLOSE});
        for (int i = 0; i < arguments; ++i) {
            if (i > 0) m_tasks.push_back({ParseTask::COMMA});
            m_tasks.push_back({ParseTask::WRAPPED});
        }
        m_script_size += length;
        return true;
    }

    // The text before the character, which is taken off as well; none if it is missing or nothing is left.
    std::optional<std::string_view> ReadUntil(char end)
    {
        // The length is 0 for an empty argument, which is refused like a missing end character.
        const int length = FindArgumentEnd(m_text, end);
        if (length < 1) return std::nullopt;
        const std::string_view argument = m_text.substr(0, length);
        m_text.remove_prefix(argument.size() + 1);
        return argument;
    }

    std::optional<int64_t> ReadNumberUntil(char end)
    {
        const std::optional text = ReadUntil(end);
        return text ? ParseIntegral<int64_t>(*text) : std::nullopt;
    }

    bool ReadKey(Fragment fragment)
    {
        const std::optional text = ReadUntil(')');
        const std::optional key = text ? m_keys.KeyFromText(*text) : std::nullopt;
        if (!key) return false;
        // The byte counted for the unread expression is replaced by the real length, hence the 1
        // taken off.
        m_script_size += ScriptLengthForFragment({fragment, m_context}, 0, 0) - 1;
        return AddLeaf(fragment, {.keys = {*key}});
    }

    bool WrapInCheck()
    {
        // For the OP_CHECKSIG after the key.
        ++m_script_size;
        return Build(Fragment::WRAP_C, 1);
    }

    bool ReadHash(Fragment fragment, size_t hash_size)
    {
        const std::optional text = ReadUntil(')');
        // Two hex digits make a byte, so the text has 40 or 64 of them.
        if (!text || !IsHexString(*text) || text->size() != 2 * hash_size) return false;
        // Around the digest stand OP_SIZE, a push of 32 in two bytes, OP_EQUALVERIFY, the hash
        // operation, the digest's push opcode and OP_EQUAL: seven bytes, of which one was counted
        // already.
        m_script_size += hash_size + 6;
        return AddLeaf(fragment, {.hash_data = ParseHexBytes(*text)});
    }

    bool ReadLock(Fragment fragment)
    {
        const std::optional value = ReadNumberUntil(')');
        if (!value || *value < 1 || *value > MAX_LOCK_VALUE) return false;
        // The lock operation itself is the byte counted already. For older(144) the push takes 3
        // bytes, which makes 4 in all.
        m_script_size += NumberPushLength(*value);
        return AddLeaf(fragment, {.k = static_cast<uint32_t>(*value)});
    }

    bool ReadMulti(Fragment fragment)
    {
        const bool is_multi_a = fragment == Fragment::MULTI_A;
        // multi belongs to P2WSH and multi_a to tapscript; neither is accepted in the other
        // context.
        if (is_multi_a != IsTapscript(m_context)) return false;
        const std::optional k = ReadNumberUntil(',');
        if (!k) return false;
        std::vector<uint32_t> keys;
        for (bool is_last = false; !is_last;) {
            // Without a further comma this key is the last one and reaches to the closing bracket.
            is_last = FindArgumentEnd(m_text, ',') < 0;
            const std::optional text = ReadUntil(is_last ? ')' : ',');
            const std::optional key = text ? m_keys.KeyFromText(*text) : std::nullopt;
            if (!key) return false;
            keys.push_back(*key);
        }
        const size_t limit = is_multi_a ? MAX_PUBKEYS_PER_MULTI_A : MAX_PUBKEYS_PER_MULTISIG;
        // k comes first in the text, but its upper bound is known only after the last key.
        if (*k < 1 || *k > std::ssize(keys) || keys.size() > limit) return false;
        const auto threshold = static_cast<uint32_t>(*k);
        m_script_size += ScriptLengthForFragment({fragment, m_context, threshold, 0, keys.size()}, 0, 0) - 1;
        return AddLeaf(fragment, {.keys = std::move(keys), .k = threshold});
    }

    bool StartThresh()
    {
        const std::optional k = ReadNumberUntil(',');
        if (!k || *k < 1) return false;
        // For k and OP_EQUAL; the byte counted already stands for the first child.
        m_script_size += 1 + NumberPushLength(*k);
        // Runs when the first child is finished, so it starts with n at 1.
        m_tasks.push_back({ParseTask::THRESH_NEXT, Fragment::THRESH, 1, *k});
        m_tasks.push_back({ParseTask::WRAPPED});
        return true;
    }

    bool ContinueThresh(size_t n, int64_t k)
    {
        if (ConsumePrefix(",", m_text)) {
            // One byte for OP_ADD and one for the child that is still to be read.
            m_script_size += 2;
            m_tasks.push_back({ParseTask::THRESH_NEXT, Fragment::THRESH, n + 1, k});
            m_tasks.push_back({ParseTask::WRAPPED});
            return true;
        }
        // For thresh(2,X,Y,Z) n goes from 1 to 3, and the three nodes are joined with k at 2. With
        // k at most n, the cast below cannot cut it off.
        if (std::cmp_greater(k, n) || !ConsumePrefix(")", m_text)) return false;
        return Build(Fragment::THRESH, n, static_cast<uint32_t>(k));
    }

    std::string_view m_text;
    KeyContext& m_keys;
    const MsContext m_context;
    std::vector<ParseStep> m_tasks;
    std::vector<NodePtr> m_nodes;
    // Never less than the script length that the finished tree will have, so that no text builds a huge one.
    uint64_t m_script_size{1};
};

} // namespace

NodePtr ParseMiniscript(std::string_view text, KeyContext& context) { return Parser{text, context}.Parse(); }

} // namespace miniscript
