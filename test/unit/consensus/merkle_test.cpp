/*
 * Checks the merkle root with its sign of repeated hashes, and the path from a leaf to the root.
 * Expected roots are built by hand from Leaf and Parent, and RootOnPath follows a computed path
 * upwards to compare it with the root.
 */
#include "consensus/merkle.h"

#include "serialize/hash.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

uint256 Leaf(unsigned char number) { return uint256{std::vector<unsigned char>(32, number)}; }

uint256 Parent(const uint256& left, const uint256& right)
{
    std::vector<unsigned char> both(left.begin(), left.end());
    both.insert(both.end(), right.begin(), right.end());
    return DoubleSha256(both);
}

// Walks up from a leaf.
uint256 RootOnPath(uint256 hash, uint32_t position, const std::vector<uint256>& path)
{
    for (const uint256& sibling : path) {
        // An even position is a left child. For the third of three leaves, position 2 is hashed
        // with itself, then position 1 goes to the right of the first pair.
        hash = position % 2 == 0 ? Parent(hash, sibling) : Parent(sibling, hash);
        position /= 2;
    }
    return hash;
}

} // namespace

TEST(MerkleRoot, PairsHashesAndTellsRepetitions)
{
    const uint256 a{Leaf(1)}, b{Leaf(2)}, c{Leaf(3)};
    // An odd leaf is paired with itself, so a, b, c and a, b, c, c share a root and just the flag
    // tells them apart. In a, b, a, b the repetition shows one level up.
    struct {
        std::vector<uint256> leaves;
        uint256 root;
        bool mutated;
    } const cases[]{
        {{}, uint256{}, false},
        {{a}, a, false},
        {{a, a}, Parent(a, a), true},
        {{a, b, c}, Parent(Parent(a, b), Parent(c, c)), false},
        {{a, b, c, c}, Parent(Parent(a, b), Parent(c, c)), true},
        {{a, b, a, b}, Parent(Parent(a, b), Parent(a, b)), true},
    };
    for (const auto& test : cases) {
        // Starting from the wrong answer catches a flag that is not written.
        bool mutated = !test.mutated;
        EXPECT_EQ(MerkleRootOfHashes(test.leaves, &mutated), test.root);
        EXPECT_EQ(mutated, test.mutated);
    }
}

TEST(MerklePath, LeadsFromEveryLeafToTheRoot)
{
    std::vector<uint256> leaves;
    std::vector<uint256> path;
    for (unsigned char count = 1; count <= 18; ++count) {
        leaves.push_back(Leaf(count));
        const uint256 root{MerkleRootOfHashes(leaves)};
        for (uint32_t position = 0; position < leaves.size(); ++position) {
            ComputeMerklePathCore(leaves, position, path);
            EXPECT_EQ(RootOnPath(leaves[position], position, path), root) << int{count} << ' ' << position;
        }
        // The position just past the last leaf must clear the path left by the loop.
        ComputeMerklePathCore(leaves, count, path);
        EXPECT_TRUE(path.empty());
    }
}
