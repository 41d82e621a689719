// Miniscript expressions as trees, with all that can be said of them before anybody signs.
#pragma once

#include "script/miniscript/fragments.h"
#include "util/checks.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace miniscript {

// A number that is absent where no way leads.
struct OptCount {
    bool valid{false};
    uint32_t value{0};

    constexpr OptCount() = default;
    constexpr OptCount(uint32_t count) : valid{true}, value{count} {}

    friend OptCount operator+(OptCount a, OptCount b);
    // The worse of two ways, of which one is gone.
    friend OptCount operator|(OptCount a, OptCount b);
    friend bool operator==(const OptCount&, const OptCount&) = default;
};

// How ways through a script use the stack, compared to its size at their end: the size at their start and the
// largest size on the way.
struct StackEffect {
    bool valid{false};
    int32_t start_excess{0};
    int32_t peak_excess{0};

    constexpr StackEffect() = default;
    constexpr StackEffect(int32_t start, int32_t peak) : valid{true}, start_excess{start}, peak_excess{peak}
    {
    }

    // First one, then the other.
    friend StackEffect operator+(StackEffect first, StackEffect then);
    // The worse of two ways, of which one is gone.
    friend StackEffect operator|(StackEffect a, StackEffect b);
    friend bool operator==(const StackEffect&, const StackEffect&) = default;
};

struct OpCounts {
    // Operations in the script that are no pushes, whether they run or not.
    uint32_t static_ops{0};
    // The keys of the multisig operations that run as well.
    OptCount sat_ops;
    OptCount nsat_ops;
};

struct StackBounds {
    StackEffect sat;
    StackEffect nsat;
};

// Bytes of the witness, with a length byte for each element and without the script.
struct WitnessBounds {
    OptCount sat;
    OptCount nsat;
};

struct Node;
using NodePtr = std::unique_ptr<Node>;

// What a node consists of, beside its kind; most fragments use one of these.
struct NodeParts {
    std::vector<NodePtr> subs{};
    // Indexes into the key list of whoever made the tree.
    std::vector<uint32_t> keys{};
    std::vector<unsigned char> hash_data{};
    // A threshold or a lock value.
    uint32_t k{0};
};

struct Node {
    const Fragment frag;
    const MsContext ms_ctx;
    const uint32_t k;
    const std::vector<uint32_t> node_keys;
    const std::vector<unsigned char> hash_data;
    std::vector<NodePtr> subs;

    const OpCounts op_counts;
    const StackBounds stack_bounds;
    const WitnessBounds witness_bounds;
    const Type node_type;
    const uint64_t script_len;
    // Whether a key occurs twice in this subtree; known after MarkDuplicateKeys.
    mutable std::optional<bool> dup_keys;

    // The parts must fit the fragment.
    Node(MsContext context, Fragment fragment, NodeParts parts);
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;
    ~Node();

    uint64_t ScriptSize() const { return script_len; }
    bool LeavesStackItem() const { return (node_type & TypeOf("BKW")) != 0; }

    // The worst that a satisfaction can need; none when there is no satisfaction.
    std::optional<uint32_t> SatOps() const;
    std::optional<int32_t> SatStackItems() const;
    std::optional<int32_t> SatExecStack() const;
    std::optional<uint32_t> SatWitnessSize() const;

    bool IsValidNode() const { return node_type != 0 && script_len <= MaxScriptLength(ms_ctx); }
    bool IsValidScript() const { return IsValidNode() && Has(node_type, TypeOf("B")); }
    bool WithinOpsLimit() const;
    bool WithinStackLimit() const;
    bool SatisfactionsWithinLimits() const;
    bool IsNonMalleableNode() const { return Has(node_type, TypeOf("m")); }
    bool RequiresSignature() const { return Has(node_type, TypeOf("s")); }
    bool NoTimeLockMix() const { return Has(node_type, NO_LOCK_MIX); }
    bool NoDuplicateKeys() const { return dup_keys == false; }
    bool IsSaneSub() const;
    bool IsSaneScript() const;
    bool IsUnsatisfiable() const { return !stack_bounds.sat.valid; }
};

NodePtr MakeNode(MsContext context, Fragment fragment, NodeParts parts = {});

// Works out a result for every node, children first, and gives that of the root: without recursion, for trees
// can be of any depth. `evaluate` gets a node and the results of its children, which it may consume.
template <typename Result, typename Evaluate>
Result EvaluateTree(const Node& root, Evaluate evaluate)
{
    struct Place {
        const Node& node;
        size_t next_sub;
    };
    std::vector<Place> path;
    std::vector<Result> results;
    path.push_back({root, 0});
    while (!path.empty()) {
        const Node& node = path.back().node;
        if (path.back().next_sub < node.subs.size()) {
            path.push_back({*node.subs[path.back().next_sub++], 0});
            continue;
        }
        FATAL_CHECK(results.size() >= node.subs.size());
        const size_t first = results.size() - node.subs.size();
        Result result = evaluate(node, std::span<Result>{results}.subspan(first));
        results.erase(std::next(results.begin(), first), results.end());
        results.push_back(std::move(result));
        path.pop_back();
    }
    FATAL_CHECK(results.size() == 1);
    return std::move(results.front());
}

// Says of every node whether a key occurs in it twice; keys of which neither is less are the same.
void MarkDuplicateKeys(const Node& root, const std::function<bool(uint32_t, uint32_t)>& key_less);

// A copy of the tree, in which duplicate keys are not marked.
NodePtr CloneTree(const Node& root);

// The first node that is not sane although everything in it is; null when all are.
const Node* FirstInsaneSub(const Node& root);

} // namespace miniscript
