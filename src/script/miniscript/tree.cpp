/*
 * Computes the costs and the type of a node from its fragment and from the values that its
 * children already have, so a tree is measured while it is built from the leaves up. Operations,
 * stack and witness follow one pattern: a figure for satisfying and one for dissatisfying, where +
 * chains two steps, | takes the worse of two ways and an invalid figure means that there is no
 * such way. The methods of Node turn the figures into limits and sanity checks. Duplicate keys
 * take a separate pass, as comparing keys needs a function from the caller.
 */
#include "script/miniscript/tree.h"

#include "script/standard_limits.h"
#include "script/verify_flags.h"

#include <algorithm>
#include <array>
#include <set>

namespace miniscript {

namespace {

// P2WSH scripts may count no more operations than this; tapscript has no such limit.
constexpr uint32_t MAX_P2WSH_OPS = 201;

// A computed property of the first three children; an empty one where there is no child.
template <typename Value>
std::array<Value, 3> OfFirstSubs(const Node& node, const Value Node::*property)
{
    // Missing children leave default values. A default count is invalid, the mark of a way that
    // does not exist.
    std::array<Value, 3> values{};
    for (size_t i = 0; i < values.size() && i < node.subs.size(); ++i) values[i] = (*node.subs[i]).*property;
    return values;
}

template <typename Value>
struct WorstWays {
    Value sat;
    Value nsat;
};

// The worst ways through a thresh: with exactly k of the children satisfied, and with none. `ways` gives
// those of a child, `between` what runs after every child but the first.
template <typename Value, typename Ways>
WorstWays<Value> WorstOfThresh(const Node& node, Value nothing, Value between, Ways ways)
{
    FATAL_CHECK(node.k <= node.subs.size());
    // By number of satisfied children.
    std::vector<Value> worst{nothing};
    // worst[n] covers the children so far with n of them satisfied. For 2 of 3 children with 73 to
    // satisfy and 1 to dissatisfy it goes from {1, 73} over {2, 74, 146} to {3, 75, 147}, and the
    // answer is 147.
    for (const NodePtr& sub : node.subs) {
        const WorstWays<Value> way = ways(*sub);
        const Value after = sub == node.subs.front() ? nothing : between;
        // Scripts can have many children that nothing satisfies; they add no number. Each satisfied one takes
        // an item of the stack, so that no more than its limit can be.
        if (way.sat.valid && worst.size() <= std::min<size_t>(node.k, SCRIPT_MAX_STACK_ITEMS))
            worst.emplace_back();
        // Downwards, so that worst[count - 1] does not include this child yet.
        for (size_t count = worst.size() - 1; count > 0; --count)
            worst[count] = ((worst[count] + way.nsat) | (worst[count - 1] + way.sat)) + after;
        worst[0] = worst[0] + way.nsat + after;
    }
    // With fewer than k children that can be satisfied the list is too short, and there is no
    // satisfaction.
    return {node.k < worst.size() ? worst[node.k] : Value{}, worst[0]};
}

// Separates the operations that stand in the script, which count whether they run or not, from
// those that a multi adds for its keys when it runs. The results are in the order static,
// satisfied, dissatisfied.
OpCounts ComputeOpCounts(const Node& node)
{
    const auto [x, y, z] = OfFirstSubs(node, &Node::op_counts);
    const auto keys = static_cast<uint32_t>(node.node_keys.size());
    const uint32_t in_subs = x.static_ops + y.static_ops + z.static_ops;
    switch (node.frag) {
    case Fragment::JUST_0: return {0, {}, 0};
    case Fragment::JUST_1: return {0, 0, {}};
    case Fragment::PK_K: return {0, 0, 0};
    // DUP, HASH160 and EQUALVERIFY; pushes do not count.
    case Fragment::PK_H: return {3, 0, 0};
    case Fragment::OLDER:
    case Fragment::AFTER: return {1, 0, {}};
    case Fragment::SHA256:
    case Fragment::HASH256:
    case Fragment::RIPEMD160:
    // SIZE, EQUALVERIFY, the hash operation and EQUAL. There is no figure for dissatisfying,
    // although SatisfactionStep has a malleable way to do it.
    case Fragment::HASH160: return {4, 0, {}};
    case Fragment::WRAP_A: return {in_subs + 2, x.sat_ops, x.nsat_ops};
    case Fragment::WRAP_S:
    case Fragment::WRAP_C:
    case Fragment::WRAP_N: return {in_subs + 1, x.sat_ops, x.nsat_ops};
    case Fragment::WRAP_D: return {in_subs + 3, x.sat_ops, 0};
    case Fragment::WRAP_V:
        // VERIFY is an operation of its own unless it merges with the one before it, as CHECKSIG
        // becomes CHECKSIGVERIFY.
        return {in_subs + (Has(node.subs[0]->node_type, SEPARATE_VERIFY) ? 1 : 0), x.sat_ops, {}};
    case Fragment::WRAP_J: return {in_subs + 4, x.sat_ops, 0};
    case Fragment::AND_V: return {in_subs, x.sat_ops + y.sat_ops, {}};
    case Fragment::AND_B: return {in_subs + 1, x.sat_ops + y.sat_ops, x.nsat_ops + y.nsat_ops};
    case Fragment::OR_B:
        return {in_subs + 1, (x.sat_ops + y.nsat_ops) | (y.sat_ops + x.nsat_ops), x.nsat_ops + y.nsat_ops};
    case Fragment::OR_C: return {in_subs + 2, x.sat_ops | (x.nsat_ops + y.sat_ops), {}};
    case Fragment::OR_D: return {in_subs + 3, x.sat_ops | (x.nsat_ops + y.sat_ops), x.nsat_ops + y.nsat_ops};
    // One branch runs, so the larger key count is taken, but the operations of both stand in the
    // script and in_subs has them all.
    case Fragment::OR_I: return {in_subs + 3, x.sat_ops | y.sat_ops, x.nsat_ops | y.nsat_ops};
    case Fragment::ANDOR:
        return {in_subs + 3, (y.sat_ops + x.sat_ops) | (x.nsat_ops + z.sat_ops), x.nsat_ops + z.nsat_ops};
    case Fragment::THRESH: {
        uint32_t static_ops = 0;
        // One more for each child: with three children, two ADD between them and the EQUAL at the
        // end.
        for (const NodePtr& sub : node.subs) static_ops += sub->op_counts.static_ops + 1;
        const auto worst = WorstOfThresh(node, OptCount{0}, OptCount{0}, [](const Node& sub) {
            return WorstWays<OptCount>{sub.op_counts.sat_ops, sub.op_counts.nsat_ops};
        });
        return {static_ops, worst.sat, worst.nsat};
    }
    // A CHECKMULTISIG that runs counts its keys as well, signed or not, so 2 of 3 costs 1 + 3 = 4.
    case Fragment::MULTI: return {1, keys, keys};
    // A CHECKSIG for the first key, a CHECKSIGADD for each other one, and a comparison at the end.
    case Fragment::MULTI_A: return {keys + 1, 0, 0};
    }
    FATAL_CHECK(false);
    return {};
}

// Heights are measured from where the stack stands at the end: start_excess is how much higher it
// was at the start, peak_excess how much higher at its highest. That way steps can be chained
// without knowing what lies beneath them.
StackBounds ComputeStackBounds(const Node& node)
{
    // What single operations do.
    constexpr StackEffect NOTHING{0, 0};
    // Ends one item higher than it began, hence -1, and is highest at its end.
    constexpr StackEffect PUSH{-1, 0};
    constexpr StackEffect TAKE_ONE{1, 1};  // IF, ADD, EQUAL, CHECKSIG, VERIFY and the like
    constexpr StackEffect TEST_COPY{0, 1}; // DUP IF

    const auto [x, y, z] = OfFirstSubs(node, &Node::stack_bounds);
    const auto keys = static_cast<int32_t>(node.node_keys.size());
    const auto k = static_cast<int32_t>(node.k);
    switch (node.frag) {
    case Fragment::JUST_0: return {{}, PUSH};
    case Fragment::JUST_1:
    case Fragment::OLDER:
    case Fragment::AFTER: return {PUSH, {}};
    case Fragment::PK_K: return {PUSH, PUSH};
    // The key is there at the start and at the end. Its copy and the hash to compare with make two
    // more.
    case Fragment::PK_H: return {{0, 2}, {0, 2}};
    case Fragment::SHA256:
    case Fragment::HASH256:
    case Fragment::RIPEMD160:
    case Fragment::HASH160: return {{0, 2}, {}};
    case Fragment::WRAP_A:
    case Fragment::WRAP_S:
    case Fragment::WRAP_N: return x;
    case Fragment::WRAP_C: return {x.sat + TAKE_ONE, x.nsat + TAKE_ONE};
    case Fragment::WRAP_D:
    case Fragment::WRAP_J: return {TEST_COPY + x.sat, TEST_COPY};
    // The same whether VERIFY stands alone or has merged: the result of x is taken off either way.
    case Fragment::WRAP_V: return {x.sat + TAKE_ONE, {}};
    case Fragment::AND_V: return {x.sat + y.sat, {}};
    case Fragment::AND_B: return {x.sat + y.sat + TAKE_ONE, x.nsat + y.nsat + TAKE_ONE};
    case Fragment::OR_B:
        return {((x.sat + y.nsat) | (x.nsat + y.sat)) + TAKE_ONE, x.nsat + y.nsat + TAKE_ONE};
    case Fragment::OR_C: return {(x.sat + TAKE_ONE) | (x.nsat + TAKE_ONE + y.sat), {}};
    case Fragment::OR_D:
        // IFDUP copies a true value and leaves a false one alone, hence PUSH in one way and
        // NOTHING in the other before NOTIF takes an item.
        return {(x.sat + PUSH + TAKE_ONE) | (x.nsat + NOTHING + TAKE_ONE + y.sat),
                x.nsat + NOTHING + TAKE_ONE + y.nsat};
    case Fragment::OR_I: return {TAKE_ONE + (x.sat | y.sat), TAKE_ONE + (x.nsat | y.nsat)};
    case Fragment::ANDOR:
        return {(x.sat + TAKE_ONE + y.sat) | (x.nsat + TAKE_ONE + z.sat), x.nsat + TAKE_ONE + z.nsat};
    case Fragment::THRESH: {
        const auto worst = WorstOfThresh(node, NOTHING, TAKE_ONE, [](const Node& sub) {
            return WorstWays<StackEffect>{sub.stack_bounds.sat, sub.stack_bounds.nsat};
        });
        // After the last child, k is pushed and EQUAL takes one of the two numbers off.
        return {worst.sat + PUSH + TAKE_ONE, worst.nsat + PUSH + TAKE_ONE};
    }
    // For 2 of 3 there are three elements before and one result after, which gives 2. At the peak
    // three keys and two numbers have joined them, eight items in all, which gives 7.
    case Fragment::MULTI: return {{k, keys + k + 2}, {k, keys + k + 2}};
    // One element for each key turns into a single result, hence keys - 1. The peak comes when the
    // first key is pushed on top of all elements.
    case Fragment::MULTI_A: return {{keys - 1, keys}, {keys - 1, keys}};
    }
    FATAL_CHECK(false);
    return {};
}

WitnessBounds ComputeWitnessBounds(const Node& node)
{
    const auto [x, y, z] = OfFirstSubs(node, &Node::witness_bounds);
    const auto keys = static_cast<uint32_t>(node.node_keys.size());
    // With sighash and length byte: 64 + 2 for a Schnorr signature, at most 71 + 2 for an ECDSA
    // one with a low S.
    const uint32_t signature = IsTapscript(node.ms_ctx) ? 66 : 73;
    const uint32_t key = IsTapscript(node.ms_ctx) ? 33 : 34;
    switch (node.frag) {
    case Fragment::JUST_0: return {{}, 0};
    case Fragment::JUST_1:
    case Fragment::OLDER:
    case Fragment::AFTER: return {0, {}};
    // An empty element still takes the byte for its length, hence 1.
    case Fragment::PK_K: return {signature, 1};
    case Fragment::PK_H: return {signature + key, 1 + key};
    case Fragment::SHA256:
    case Fragment::HASH256:
    case Fragment::RIPEMD160:
    case Fragment::HASH160: return {33, {}};
    case Fragment::WRAP_A:
    case Fragment::WRAP_S:
    case Fragment::WRAP_C:
    case Fragment::WRAP_N: return x;
    // The element that enters x takes two bytes, its length and itself; the empty one that skips x
    // takes one.
    case Fragment::WRAP_D: return {2 + x.sat, 1};
    case Fragment::WRAP_V: return {x.sat, {}};
    case Fragment::WRAP_J: return {x.sat, 1};
    case Fragment::AND_V: return {x.sat + y.sat, {}};
    case Fragment::AND_B: return {x.sat + y.sat, x.nsat + y.nsat};
    case Fragment::OR_B: return {(x.nsat + y.sat) | (x.sat + y.nsat), x.nsat + y.nsat};
    case Fragment::OR_C: return {x.sat | (x.nsat + y.sat), {}};
    case Fragment::OR_D: return {x.sat | (x.nsat + y.sat), x.nsat + y.nsat};
    case Fragment::OR_I: return {(x.sat + 2) | (y.sat + 1), (x.nsat + 2) | (y.nsat + 1)};
    case Fragment::ANDOR: return {(x.sat + y.sat) | (x.nsat + z.sat), x.nsat + z.nsat};
    case Fragment::THRESH: {
        const auto worst = WorstOfThresh(node, OptCount{0}, OptCount{0}, [](const Node& sub) {
            return WorstWays<OptCount>{sub.witness_bounds.sat, sub.witness_bounds.nsat};
        });
        return {worst.sat, worst.nsat};
    }
    // For 2 of 3 this is 73 * 2 + 1 = 147, the last byte being the extra empty element.
    case Fragment::MULTI: return {signature * node.k + 1, node.k + 1};
    // Keys that do not sign take an empty element each: 2 of 3 gives 66 * 2 + 3 - 2 = 133.
    case Fragment::MULTI_A: return {signature * node.k + keys - node.k, keys};
    }
    FATAL_CHECK(false);
    return {};
}

FragmentShape ShapeOf(const Node& node)
{
    return {node.frag, node.ms_ctx, node.k, node.hash_data.size(), node.node_keys.size(), node.subs.size()};
}

Type ComputeNodeType(const Node& node)
{
    // Up to three types fit an array, which saves an allocation. The span is cut to the number of
    // children, so that no type is passed for a missing one.
    if (node.subs.size() <= 3) {
        const std::array types = OfFirstSubs(node, &Node::node_type);
        return TypeForFragment(ShapeOf(node), std::span{types}.first(node.subs.size()));
    }
    std::vector<Type> types;
    types.reserve(node.subs.size());
    for (const NodePtr& sub : node.subs) types.push_back(sub->node_type);
    return TypeForFragment(ShapeOf(node), types);
}

uint64_t ComputeScriptLength(const Node& node)
{
    uint64_t subs_length = 0;
    for (const NodePtr& sub : node.subs) subs_length += sub->script_len;
    return ScriptLengthForFragment(ShapeOf(node), node.subs.empty() ? 0 : node.subs[0]->node_type,
                                   subs_length);
}

template <typename Number>
std::optional<Number> ValueIf(bool valid, Number value)
{
    return valid ? std::optional{value} : std::nullopt;
}

} // namespace

OptCount operator+(OptCount a, OptCount b)
{
    return a.valid && b.valid ? OptCount{a.value + b.value} : OptCount{};
}

// An invalid way cannot be taken, so it does not count as the worse one.
OptCount operator|(OptCount a, OptCount b)
{
    if (!a.valid) return b;
    if (!b.valid) return a;
    return {std::max(a.value, b.value)};
}

// The peak of the first step is measured from its own end, which is where the second starts, so
// the second's start_excess is added to it. A push followed by a step that takes one gives {-1 +
// 1, max(1, 1 + 0)} = {0, 1}.
StackEffect operator+(StackEffect first, StackEffect then)
{
    if (!first.valid || !then.valid) return {};
    return {first.start_excess + then.start_excess,
            std::max(then.peak_excess, then.start_excess + first.peak_excess)};
}

StackEffect operator|(StackEffect a, StackEffect b)
{
    if (!a.valid) return b;
    if (!b.valid) return a;
    // The two maxima may come from different ways; the result is then a bound that no single way
    // reaches.
    return {std::max(a.start_excess, b.start_excess), std::max(a.peak_excess, b.peak_excess)};
}

// The computing functions get the node while it is still being built. Members are initialised in
// the order of their declaration, so the class has to declare the parts ahead of the computed
// fields.
Node::Node(MsContext context, Fragment fragment, NodeParts parts)
    : frag{fragment}, ms_ctx{context}, k{parts.k}, node_keys{std::move(parts.keys)},
      hash_data{std::move(parts.hash_data)}, subs{std::move(parts.subs)}, op_counts{ComputeOpCounts(*this)},
      stack_bounds{ComputeStackBounds(*this)}, witness_bounds{ComputeWitnessBounds(*this)},
      node_type{ComputeNodeType(*this)}, script_len{ComputeScriptLength(*this)}
{
}

// Takes the tree apart node by node: recursion would overflow the call stack on a deep one.
Node::~Node()
{
    while (!subs.empty()) {
        const NodePtr last = std::move(subs.back());
        subs.pop_back();
        // The child's own children move up into this list before the child goes, so its destructor
        // finds none and does not nest.
        std::move(last->subs.begin(), last->subs.end(), std::back_inserter(subs));
        // The moved pointers are null but still in the list; without this the child's destructor
        // would follow them.
        last->subs.clear();
    }
}

std::optional<uint32_t> Node::SatOps() const
{
    return ValueIf(op_counts.sat_ops.valid, op_counts.static_ops + op_counts.sat_ops.value);
}

std::optional<int32_t> Node::SatStackItems() const
{
    // The bounds are relative to the end of the script, where an item may be left. A key with its
    // CHECKSIG has {0, 1}, which makes one item at the start and, in SatExecStack, two at the
    // peak.
    return ValueIf(stack_bounds.sat.valid, stack_bounds.sat.start_excess + int32_t{LeavesStackItem()});
}

std::optional<int32_t> Node::SatExecStack() const
{
    return ValueIf(stack_bounds.sat.valid, stack_bounds.sat.peak_excess + int32_t{LeavesStackItem()});
}

std::optional<uint32_t> Node::SatWitnessSize() const
{
    return ValueIf(witness_bounds.sat.valid, witness_bounds.sat.value);
}

// A node that cannot be satisfied passes with 0, as it has no satisfaction that could exceed the
// limit.
bool Node::WithinOpsLimit() const { return IsTapscript(ms_ctx) || SatOps().value_or(0) <= MAX_P2WSH_OPS; }

bool Node::WithinStackLimit() const
{
    // In tapscript the peak while running is what counts, for P2WSH the number of items at the
    // start.
    if (IsTapscript(ms_ctx))
        return static_cast<uint32_t>(SatExecStack().value_or(0)) <= SCRIPT_MAX_STACK_ITEMS;
    return static_cast<uint32_t>(SatStackItems().value_or(0)) <= MAX_P2WSH_STACK_ITEMS;
}

bool Node::SatisfactionsWithinLimits() const
{
    return IsValidNode() && WithinOpsLimit() && WithinStackLimit();
}

bool Node::IsSaneSub() const
{
    // Applies to any part of a script. What is asked of a whole script besides, such as a
    // signature, is in IsSaneScript.
    return SatisfactionsWithinLimits() && IsNonMalleableNode() && NoTimeLockMix() && NoDuplicateKeys();
}

bool Node::IsSaneScript() const { return IsValidScript() && IsSaneSub() && RequiresSignature(); }

NodePtr MakeNode(MsContext context, Fragment fragment, NodeParts parts)
{
    return std::make_unique<Node>(context, fragment, std::move(parts));
}

void MarkDuplicateKeys(const Node& root, const std::function<bool(uint32_t, uint32_t)>& key_less)
{
    struct Less {
        // A pointer, so that sets can be swapped without copying the function. The function
        // belongs to the caller and outlives the sets.
        const std::function<bool(uint32_t, uint32_t)>* key_less;
        bool operator()(uint32_t a, uint32_t b) const { return (*key_less)(a, b); }
    };
    using Keys = std::set<uint32_t, Less>;
    // The keys of a subtree, or nothing when one of them occurs twice.
    const auto keys_of = [&key_less](const Node& node, std::span<std::optional<Keys>> subs) {
        Keys keys{node.node_keys.begin(), node.node_keys.end(), Less{&key_less}};
        // A set drops equal keys, so a smaller size means that the node repeats one itself.
        bool unique = keys.size() == node.node_keys.size();
        for (std::optional<Keys>& sub : subs) {
            // A child without a set has a duplicate somewhere, and so has this node.
            unique = unique && sub;
            if (!unique) break;
            // Merging the smaller set into the larger keeps a deep tree from moving the same keys
            // again at each level.
            if (keys.size() < sub->size()) std::swap(keys, *sub);
            keys.merge(*sub);
            // merge leaves behind what the target already has, so anything left is a key that
            // occurs on both sides.
            unique = sub->empty();
        }
        node.dup_keys = !unique;
        return unique ? std::optional{std::move(keys)} : std::nullopt;
    };
    EvaluateTree<std::optional<Keys>>(root, keys_of);
}

// The new nodes compute their figures afresh. The mark for duplicate keys is not among the parts
// passed on, so a copy needs its own call of MarkDuplicateKeys.
NodePtr CloneTree(const Node& root)
{
    return EvaluateTree<NodePtr>(root, [](const Node& node, std::span<NodePtr> subs) {
        std::vector<NodePtr> moved{std::make_move_iterator(subs.begin()),
                                   std::make_move_iterator(subs.end())};
        return MakeNode(node.ms_ctx, node.frag, {std::move(moved), node.node_keys, node.hash_data, node.k});
    });
}

// A find in a child goes up unchanged, the leftmost first, so the node returned has no insane one
// below it. Null means that all nodes are sane.
const Node* FirstInsaneSub(const Node& root)
{
    return EvaluateTree<const Node*>(root, [](const Node& node, std::span<const Node*> subs) {
        const auto insane = std::find_if(subs.begin(), subs.end(), [](const Node* sub) { return sub; });
        if (insane != subs.end()) return *insane;
        return node.IsSaneSub() ? nullptr : &node;
    });
}

} // namespace miniscript
