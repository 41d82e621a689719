/*
 * Folds a list of hashes into a Merkle root and collects the siblings that link one leaf to it.
 * The root is computed level by level inside one vector; the path is gathered in one pass that
 * keeps a row of finished subtrees. Both pair a hash that has no right neighbour with itself, so a
 * path fits the root of the same leaves.
 */
#include "consensus/merkle.h"

#include "crypto/sha256.h"
#include "primitives/block.h"
#include "serialize/hash.h"

#include <array>
#include <bit>

namespace {

bool HasEqualPair(const std::vector<uint256>& hashes)
{
    for (size_t i = 0; i + 1 < hashes.size(); i += 2) {
        if (hashes[i] == hashes[i + 1]) return true;
    }
    return false;
}

std::vector<uint256> TransactionIds(const CBlock& block)
{
    std::vector<uint256> ids;
    ids.reserve(block.vtx.size());
    for (const TransactionRef& tx : block.vtx) ids.push_back(tx->GetHash());
    return ids;
}

// A subtree's hash, and whether the chosen leaf lies below it.
struct Subtree {
    uint256 hash;
    bool has_leaf;
};

// Joins two neighbours; the one without the leaf is a step of the leaf's path.
Subtree Join(const Subtree& left, const Subtree& right, std::vector<uint256>& path)
{
    if (left.has_leaf) {
        path.push_back(right.hash);
    } else if (right.has_leaf) {
        path.push_back(left.hash);
    }
    return {HashMerkleNode(left.hash, right.hash), left.has_leaf || right.has_leaf};
}

} // namespace

uint256 MerkleRootOfHashes(std::vector<uint256> hashes, bool* mutated)
{
    static_assert(sizeof(uint256) == 32);
    bool found_equal_pair = false;
    while (hashes.size() > 1) {
        if (mutated && !found_equal_pair) found_equal_pair = HasEqualPair(hashes);
        // [a, b, c] becomes [a, b, c, c]. The search for equal pairs must come first, or this
        // padding would itself count as one.
        if (hashes.size() % 2 != 0) hashes.push_back(uint256{hashes.back()});
        DoubleSha256Blocks64(hashes[0].data(), hashes[0].data(), hashes.size() / 2);
        hashes.resize(hashes.size() / 2);
    }
    if (mutated) *mutated = found_equal_pair;
    return hashes.empty() ? uint256{} : hashes[0];
}

uint256 ComputeBlockMerkleRoot(const CBlock& block, bool* mutated)
{
    return MerkleRootOfHashes(TransactionIds(block), mutated);
}

uint256 ComputeBlockWitnessMerkleRoot(const CBlock& block, bool* mutated)
{
    std::vector<uint256> ids(block.vtx.size());
    for (size_t i = 1; i < ids.size(); ++i) ids[i] = block.vtx[i]->GetWitnessHash();
    return MerkleRootOfHashes(std::move(ids), mutated);
}

void ComputeMerklePathCore(const std::vector<uint256>& leaves, uint32_t position, std::vector<uint256>& path)
{
    path.clear();
    if (leaves.empty()) return;

    // Complete subtrees that wait for a neighbour on their right, by level: one for each set bit of the
    // count.
    std::array<Subtree, 32> waiting;
    uint32_t count = 0;
    while (count < leaves.size()) {
        Subtree tree{leaves[count], count == position};
        ++count;
        int level = 0;
        // Each trailing zero bit of the count stands for a finished left neighbour: the fourth
        // leaf, at count 4 (binary 100), joins levels 0 and 1, then waits at level 2.
        for (; !(count >> level & 1); ++level) tree = Join(waiting[level], tree, path);
        waiting[level] = tree;
    }

    // An incomplete subtree is its own neighbour.
    int level = std::countr_zero(count);
    Subtree tree{waiting[level]};
    // With three leaves, c waits at level 0: it is joined with itself, the count goes from 3 to 4,
    // and the result meets the pair (a, b) from level 1. A power of two means that one tree is
    // left.
    while (count != 1U << level) {
        if (tree.has_leaf) path.push_back(tree.hash);
        tree.hash = HashMerkleNode(tree.hash, tree.hash);
        count += 1U << level;
        ++level;
        for (; !(count >> level & 1); ++level) tree = Join(waiting[level], tree, path);
    }
}

std::vector<uint256> ComputeTxMerklePath(const CBlock& block, uint32_t position)
{
    std::vector<uint256> path;
    ComputeMerklePathCore(TransactionIds(block), position, path);
    return path;
}
