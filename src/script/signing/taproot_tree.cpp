/*
 * Builds Taproot script trees and restores them from spend data. The builder keeps at most one
 * waiting subtree per depth; when its sibling arrives, the two are hashed into their parent, which
 * moves up a level, while tracked leaves collect the sibling hashes on the way. Once a lone root
 * is left, FinalizeWithInternalKey tweaks the key with it, and SpendInfo turns the collected
 * hashes into control blocks. The way back checks control blocks against the root, follows them
 * downwards into a tree of known nodes, and lists the leaves if no part stays unexplored.
 */
#include "script/signing/taproot_tree.h"

#include "script/input_verification.h"
#include "script/verify_flags.h"
#include "util/checks.h"

#include <algorithm>
#include <cstddef>
#include <memory>

namespace {

constexpr size_t TAPROOT_CONTROL_MAX_NODE_COUNT = 128;

// Nothing for an output without scripts, as the tweak wants it.
const uint256* RootOrNone(const uint256& merkle_root)
{
    return merkle_root.IsNull() ? nullptr : &merkle_root;
}

} // namespace

void TaprootSpendInfo::MergeFrom(TaprootSpendInfo other)
{
    // A value that is known here wins over a different one from the other side.
    if (internal_key.IsNull() && !other.internal_key.IsNull()) internal_key = other.internal_key;
    if (merkle_root.IsNull() && !other.merkle_root.IsNull()) merkle_root = other.merkle_root;
    // Creates the entry if the leaf is new. Blocks that are here already stay behind in `other`
    // and vanish with it.
    for (auto& [leaf, control_blocks] : other.leaf_scripts) leaf_scripts[leaf].merge(control_blocks);
}

// ---- Building ----

bool TaprootBuilder::ValidDepths(const std::vector<int>& depths)
{
    // Mirrors Insert without hashes: branch[d] is true while a finished subtree waits at depth d.
    // Depths 1, 2, 2 give {-,1}, then {-,1,2}; the last leaf joins its sibling at 2, the result
    // joins the one at 1, and the lone root remains.
    std::vector<bool> branch;
    for (int depth : depths) {
        // A leaf above the deepest waiting subtree would leave that one without a sibling: after
        // depth 2, depth 1 is refused.
        if (depth < 0 || static_cast<size_t>(depth) > TAPROOT_CONTROL_MAX_NODE_COUNT ||
            static_cast<size_t>(depth) + 1 < branch.size())
            return false;
        while (branch.size() > static_cast<size_t>(depth) && branch[depth]) {
            branch.pop_back();
            // The root has no sibling, so whatever comes after a finished tree is too much, as
            // with depths 0, 0.
            if (depth == 0) return false;
            --depth;
        }
        if (branch.size() <= static_cast<size_t>(depth)) branch.resize(depth + 1);
        FATAL_CHECK(!branch[depth]);
        branch[depth] = true;
    }
    // No leaves at all count as valid. Anything still waiting below the root, as after a single
    // leaf at depth 1, does not.
    return branch.empty() || (branch.size() == 1 && branch[0]);
}

TaprootBuilder::TaprootNode TaprootBuilder::Combine(TaprootNode incoming, TaprootNode waiting)
{
    // Subtrees are joined from the bottom up, so appending here gives the order that control
    // blocks need. A hidden or untracked sibling has no leaves to extend, but its hash still
    // enters the other side's branch.
    for (TaprootLeaf& leaf : incoming.leaves) leaf.merkle_branch.push_back(waiting.hash);
    for (TaprootLeaf& leaf : waiting.leaves) leaf.merkle_branch.push_back(incoming.hash);
    // The branch hash sorts its two inputs, so it does not matter which side came first.
    TaprootNode parent{ComputeTapBranchHash(incoming.hash, waiting.hash), std::move(incoming.leaves)};
    parent.leaves.insert(parent.leaves.end(), std::make_move_iterator(waiting.leaves.begin()),
                         std::make_move_iterator(waiting.leaves.end()));
    return parent;
}

void TaprootBuilder::Insert(TaprootNode node, int depth)
{
    FATAL_CHECK(depth >= 0 && (size_t)depth <= TAPROOT_CONTROL_MAX_NODE_COUNT);
    if (static_cast<size_t>(depth) + 1 < m_branch.size()) {
        m_well_formed = false;
        return;
    }
    // Climbs as long as a sibling waits: the joined node becomes the candidate for the depth
    // above. Popping the slot keeps the vector's last entry the deepest waiting subtree.
    while (m_branch.size() > static_cast<size_t>(depth) && m_branch[depth]) {
        node = Combine(std::move(node), std::move(*m_branch[depth]));
        m_branch.pop_back();
        if (depth == 0) {
            m_well_formed = false;
            return;
        }
        --depth;
    }
    if (m_branch.size() <= static_cast<size_t>(depth)) m_branch.resize(depth + 1);
    FATAL_CHECK(!m_branch[depth].has_value());
    m_branch[depth] = std::move(node);
}

TaprootBuilder& TaprootBuilder::AddLeaf(int depth, std::span<const unsigned char> script, int leaf_version,
                                        bool track)
{
    // The lowest bit must be free, because the control block's first byte keeps the output key's
    // parity there.
    FATAL_CHECK((leaf_version & ~TAPROOT_LEAF_VERSION_MASK) == 0);
    if (!m_well_formed) return *this;
    TaprootNode node{ComputeTapLeafHash(static_cast<uint8_t>(leaf_version), script), {}};
    // An untracked leaf still counts in the root through its hash, but SpendInfo and TreeTuples
    // will not list it.
    if (track) node.leaves.push_back({{script.begin(), script.end()}, leaf_version, {}});
    Insert(std::move(node), depth);
    return *this;
}

TaprootBuilder& TaprootBuilder::AddHiddenNode(int depth, const uint256& hash)
{
    if (m_well_formed) Insert({hash, {}}, depth);
    return *this;
}

bool TaprootBuilder::IsComplete() const
{
    // An empty builder is complete too: it stands for an output that can be spent by key alone.
    return m_well_formed && (m_branch.empty() || (m_branch.size() == 1 && m_branch[0].has_value()));
}

TaprootBuilder& TaprootBuilder::FinalizeWithInternalKey(const XOnlyKey& internal_key)
{
    FATAL_CHECK(IsComplete());
    m_inner_key = internal_key;
    const auto ret = m_inner_key.TaprootTweak(m_branch.empty() ? nullptr : &m_branch[0]->hash);
    // The tweak fails for a key that is not a valid curve point, so callers must check foreign
    // keys before they come here.
    FATAL_CHECK(ret.has_value());
    std::tie(m_output_key, m_output_parity) = *ret;
    return *this;
}

TaprootSpendInfo TaprootBuilder::SpendInfo() const
{
    FATAL_CHECK(IsComplete());
    // The output key is null until FinalizeWithInternalKey has run, and the control blocks need
    // the parity found there.
    FATAL_CHECK(!m_output_key.IsNull());
    TaprootSpendInfo spend;
    spend.internal_key = m_inner_key;
    if (m_branch.empty()) return spend;
    spend.merkle_root = m_branch[0]->hash;
    for (const TaprootLeaf& leaf : m_branch[0]->leaves) {
        std::vector<unsigned char> control_block;
        control_block.reserve(TAPROOT_CONTROL_BASE_SIZE +
                              TAPROOT_CONTROL_NODE_SIZE * leaf.merkle_branch.size());
        // Leaf version 0xc0 with odd parity gives 0xc1. Key and branch follow, so a leaf at depth
        // 2 gets 1 + 32 + 2 * 32 = 97 bytes.
        control_block.push_back(static_cast<unsigned char>(leaf.leaf_version | m_output_parity));
        control_block.insert(control_block.end(), m_inner_key.begin(), m_inner_key.end());
        for (const uint256& hash : leaf.merkle_branch)
            control_block.insert(control_block.end(), hash.begin(), hash.end());
        // The same script may sit in several places of the tree; its control blocks then gather in
        // one set.
        spend.leaf_scripts[{leaf.script, leaf.leaf_version}].insert(std::move(control_block));
    }
    return spend;
}

std::vector<std::tuple<uint8_t, uint8_t, std::vector<unsigned char>>> TaprootBuilder::TreeTuples() const
{
    FATAL_CHECK(IsComplete());
    std::vector<std::tuple<uint8_t, uint8_t, std::vector<unsigned char>>> tuples;
    if (m_branch.empty()) return tuples;
    for (const TaprootLeaf& leaf : m_branch[0]->leaves) {
        FATAL_CHECK(leaf.merkle_branch.size() <= TAPROOT_CONTROL_MAX_NODE_COUNT);
        // A leaf's branch has one hash per level, so its length is the depth.
        tuples.emplace_back(static_cast<uint8_t>(leaf.merkle_branch.size()),
                            static_cast<uint8_t>(leaf.leaf_version), leaf.script);
    }
    return tuples;
}

// ---- Rebuilding ----

namespace {

using LeafScript = std::pair<std::vector<unsigned char>, int>;

// A node of the tree as far as the control blocks have shown it.
struct KnownNode {
    // Zero while unknown.
    uint256 hash;
    // Both are set once `inner` is. Their order is that of discovery, since the hashes do not tell
    // left from right.
    std::array<std::unique_ptr<KnownNode>, 2> children;
    // Points into the spend data's map, which must outlive the node.
    const LeafScript* leaf{nullptr};
    // Set when a control block leads through or to this node. With a hash alone it stays false,
    // and the content is unknown.
    bool explored{false};
    bool inner{false};
    // Scratch state of ListLeaves: this subtree has been listed in the current walk.
    bool done{false};
};

bool ProvesLeaf(const std::vector<unsigned char>& control_block, const LeafScript& leaf,
                const uint256& leaf_hash, const uint256& merkle_root)
{
    const size_t size = control_block.size();
    // The size is checked first, since the later steps read the block's first byte and its branch.
    // Valid sizes are 33, 65, 97 and so on.
    return size >= TAPROOT_CONTROL_BASE_SIZE && size <= TAPROOT_CONTROL_MAX_SIZE &&
           (size - TAPROOT_CONTROL_BASE_SIZE) % TAPROOT_CONTROL_NODE_SIZE == 0 &&
           (control_block[0] & TAPROOT_LEAF_VERSION_MASK) == leaf.second &&
           TaprootMerkleRootFromControl(control_block, leaf_hash) == merkle_root;
}

// The child on the leaf's side, when its sibling's hash is the partner; null when that contradicts what is
// known.
KnownNode* DescendBeside(KnownNode& node, const uint256& partner)
{
    // A known leaf cannot have children.
    if (node.explored && !node.inner) return nullptr;
    if (!node.explored) {
        node.explored = true;
        node.inner = true;
        node.children = {std::make_unique<KnownNode>(), std::make_unique<KnownNode>()};
        node.children[1]->hash = partner;
        return node.children[0].get();
    }
    for (int side = 0; side < 2; ++side) {
        KnownNode& sibling = *node.children[side];
        KnownNode& child = *node.children[1 - side];
        // Say the first block had partner B, so children[1] is B and children[0] is unnamed. A
        // block with partner A then names children[0] A and goes down into B. Another with partner
        // B must not name children[0] B as well, hence the second test; it matches on the next
        // round and goes to children[0].
        if (sibling.hash == partner || (sibling.hash.IsNull() && child.hash != partner)) {
            sibling.hash = partner;
            return &child;
        }
    }
    return nullptr;
}

bool PlaceLeaf(KnownNode& root, const std::vector<unsigned char>& control_block, const LeafScript& leaf,
               const uint256& leaf_hash)
{
    KnownNode* node = &root;
    const std::span<const unsigned char> branch = std::span{control_block}.subspan(TAPROOT_CONTROL_BASE_SIZE);
    // The branch runs from the leaf upwards, so it is read from its end to go down from the root.
    for (size_t end = branch.size(); end > 0; end -= TAPROOT_CONTROL_NODE_SIZE) {
        const uint256 partner{branch.subspan(end - TAPROOT_CONTROL_NODE_SIZE, TAPROOT_CONTROL_NODE_SIZE)};
        node = DescendBeside(*node, partner);
        if (!node) return false;
    }
    if (node->inner) return false;
    node->explored = true;
    node->leaf = &leaf;
    // Lets later blocks that name this leaf as partner find it.
    node->hash = leaf_hash;
    return true;
}

// Twin subtrees share their control blocks, so that only one of them gets explored.
bool IsUnexploredTwin(const KnownNode& parent)
{
    const KnownNode& twin = *parent.children[1];
    // If hashing the right child with itself gives the parent, both children are equal, and the
    // left one's leaves are the right one's too.
    return !twin.explored && !twin.hash.IsNull() && ComputeTapBranchHash(twin.hash, twin.hash) == parent.hash;
}

std::optional<std::vector<std::tuple<int, std::vector<unsigned char>, int>>> ListLeaves(KnownNode& root)
{
    std::vector<std::tuple<int, std::vector<unsigned char>, int>> leaves;
    std::vector<KnownNode*> path{&root};
    while (!path.empty()) {
        KnownNode& node = *path.back();
        // Part of the tree is known by hash at most, so no full list can be given.
        if (!node.explored) return std::nullopt;
        if (!node.inner) {
            leaves.emplace_back(static_cast<int>(path.size()) - 1, node.leaf->first, node.leaf->second);
            node.done = true;
            path.pop_back();
            continue;
        }
        KnownNode& left = *node.children[0];
        KnownNode& right = *node.children[1];
        if (left.done && !right.done && IsUnexploredTwin(node)) {
            // Walk the left one a second time in its place.
            left.done = false;
            right.done = true;
        } else if (left.done && right.done) {
            left.done = false;
            right.done = false;
            node.done = true;
            path.pop_back();
        } else {
            path.push_back(left.done ? &right : &left);
        }
    }
    return leaves;
}

} // namespace

std::optional<std::vector<std::tuple<int, std::vector<unsigned char>, int>>>
RebuildTaprootTree(const TaprootSpendInfo& spend, const XOnlyKey& output_key)
{
    const auto tweaked = spend.internal_key.TaprootTweak(RootOrNone(spend.merkle_root));
    // The tweaked key ties internal key and root to the output; spend data for another output ends
    // here.
    if (!tweaked || tweaked->first != output_key) return std::nullopt;
    if (spend.merkle_root.IsNull()) return std::vector<std::tuple<int, std::vector<unsigned char>, int>>{};
    KnownNode root;
    root.hash = spend.merkle_root;
    for (const auto& [leaf, control_blocks] : spend.leaf_scripts) {
        const int leaf_version = leaf.second;
        if (leaf_version < 0 || leaf_version > 0xff || (leaf_version & 1) != 0) continue;
        const uint256 leaf_hash = ComputeTapLeafHash(static_cast<uint8_t>(leaf_version), leaf.first);
        for (const std::vector<unsigned char>& control_block : control_blocks) {
            // Blocks that do not lead to the root are skipped, whereas proven ones that contradict
            // each other end the search.
            if (!ProvesLeaf(control_block, leaf, leaf_hash, spend.merkle_root)) continue;
            if (!PlaceLeaf(root, control_block, leaf, leaf_hash)) return std::nullopt;
        }
    }
    return ListLeaves(root);
}
