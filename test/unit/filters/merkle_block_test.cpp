/*
 * Builds partial Merkle trees and reads back the root, the matched ids and their positions. Small
 * made-up ids let the expected roots be computed by hand with Parent. Read assembles proofs from
 * raw fields, which is how malformed ones get in, and a null root is the sign that a proof was
 * refused. The last test goes through whole blocks, choosing transactions by a filter or by a set
 * of ids.
 */
#include "filters/merkle_block.h"

#include "serialize/hash.h"
#include "serialize/streams.h"
#include "util/hex.h"

#include <gtest/gtest.h>

namespace {

uint256 Id(unsigned char number)
{
    uint256 id;
    *id.begin() = number;
    return id;
}

// Hashes the 64 bytes of both children twice with SHA-256. The order counts: swapped children give
// another parent.
uint256 Parent(const uint256& left, const uint256& right)
{
    HashingWriter writer;
    writer << left << right;
    return writer.DoubleSha256();
}

struct Extracted {
    uint256 root;
    std::vector<uint256> txids;
    std::vector<uint32_t> positions;
};

// The tree is taken by value, so whatever extraction changes stays in the copy.
Extracted Extract(PartialMerkleTree tree)
{
    Extracted result;
    result.root = tree.ExtractMatches(result.txids, result.positions);
    return result;
}

PartialMerkleTree Read(uint32_t count, const std::vector<uint256>& hashes, std::string_view flags)
{
    DataStream stream;
    stream << count << hashes << ParseHexBytes(flags);
    PartialMerkleTree tree;
    stream >> tree;
    return tree;
}

TEST(PartialMerkleTree, ProvesTheLastOfThree)
{
    // Three leaves leave the second pair incomplete, so the third is paired with itself.
    const uint256 root = Parent(Parent(Id(1), Id(2)), Parent(Id(3), Id(3)));
    const PartialMerkleTree tree{{Id(1), Id(2), Id(3)}, {false, false, true}};
    DataStream stream;
    stream << tree;
    // The count 3 is little-endian, 02 counts the hashes and 01 the flag bytes. The bits of 0d are
    // read from the lowest up as 1, 0, 1, 1: descend from the root, take the left pair as one
    // hash, descend to the right, and the third leaf matches.
    EXPECT_EQ(BytesToHex(stream),
              "0300000002" + BytesToHex(Parent(Id(1), Id(2))) + BytesToHex(Id(3)) + "010d");
    const Extracted extracted = Extract(tree);
    EXPECT_EQ(extracted.root, root);
    EXPECT_EQ(extracted.txids, std::vector<uint256>{Id(3)});
    EXPECT_EQ(extracted.positions, std::vector<uint32_t>{2});
}

TEST(PartialMerkleTree, EverySelectionComesBack)
{
    // Nine leaves give levels of 9, 5, 3, 2 and 1 nodes, so an odd width occurs on several levels
    // of one tree.
    for (unsigned char count = 1; count <= 9; ++count) {
        std::vector<uint256> ids;
        for (unsigned char number = 1; number <= count; ++number) ids.push_back(Id(number));
        uint256 root;
        for (unsigned selection = 0; selection < 1U << count; ++selection) {
            std::vector<bool> matches;
            std::vector<uint256> selected;
            for (unsigned char position = 0; position < count; ++position) {
                // Selection 5, binary 101, picks the positions 0 and 2.
                matches.push_back(selection >> position & 1);
                if (matches.back()) selected.push_back(ids[position]);
            }
            const Extracted extracted = Extract(PartialMerkleTree{ids, matches});
            // The empty selection comes first and its root becomes the reference, since the root
            // must not depend on what is selected.
            if (selection == 0) {
                root = extracted.root;
                ASSERT_FALSE(root.IsNull());
            }
            ASSERT_EQ(extracted.root, root);
            ASSERT_EQ(extracted.txids, selected);
        }
    }
}

TEST(PartialMerkleTree, MalformedProofsProveNothing)
{
    const uint256 left = Parent(Id(1), Id(2));
    // The flags 0d with two hashes are the valid proof for three leaves, and several cases spoil
    // one part of it. Equal children under one node are refused because the lists 1, 2, 3 and 1,
    // 2, 3, 3 would otherwise share a root.
    const std::vector<std::pair<const char*, PartialMerkleTree>> cases{
        {"no tree", PartialMerkleTree{}},
        {"no transactions", Read(0, {}, "00")},
        {"too many transactions", Read(533334, {Id(1)}, "00")},
        {"one flag byte too many", Read(3, {left, Id(3)}, "0d00")},
        {"a hash left over", Read(3, {left, Id(3), Id(4)}, "0d")},
        {"a hash missing", Read(3, {left}, "0d")},
        {"more hashes than transactions", Read(1, {Id(1), Id(2)}, "01")},
        {"no flags", Read(1, {}, "")},
        {"repeated subtree", Read(2, {Id(1), Id(1)}, "07")},
    };
    for (const auto& [name, tree] : cases) EXPECT_TRUE(Extract(tree).root.IsNull()) << name;
    // Spare bits of the last byte mean nothing.
    EXPECT_FALSE(Extract(Read(3, {left, Id(3)}, "fd")).root.IsNull());
    // The single flag is 0, so the walk stops at the top and the one hash is the root. This is the
    // largest count accepted; one more is refused above.
    EXPECT_FALSE(Extract(Read(533333, {Id(1)}, "00")).root.IsNull());
}

TEST(MerkleBlock, TheFilterLearnsWhileItReads)
{
    CMutableTransaction paying;
    paying.vout.emplace_back(1, ScriptFromParts(std::vector<unsigned char>{1, 2, 3}));
    CMutableTransaction spending;
    spending.vin.emplace_back(COutPoint{paying.GetHash(), 0});
    CBlock block;
    block.nTime = 7;
    block.vtx = {MakeTransactionRef(CMutableTransaction{}), MakeTransactionRef(paying),
                 MakeTransactionRef(spending)};

    BloomFilter filter{10, 0.000001, 0, BloomFilter::UPDATE_ALL};
    filter.Insert(std::vector<unsigned char>{1, 2, 3});
    // Transactions are matched in block order: the one at 1 pays to the inserted data and adds its
    // output to the filter, and only therefore the one at 2 matches.
    const MerkleBlock filtered{block, &filter, nullptr};
    EXPECT_EQ(filtered.header.nTime, 7U);
    using Matches = std::vector<std::pair<uint32_t, uint256>>;
    EXPECT_EQ(filtered.matched_transactions, (Matches{{1, paying.GetHash()}, {2, spending.GetHash()}}));

    const std::set<uint256> wanted{spending.GetHash()};
    const MerkleBlock chosen{block, nullptr, &wanted};
    // The list is filled for a filter only; with a set of ids the choice shows in the tree alone.
    EXPECT_TRUE(chosen.matched_transactions.empty());
    EXPECT_EQ(Extract(chosen.tree).txids, std::vector<uint256>{spending.GetHash()});
}

} // namespace
