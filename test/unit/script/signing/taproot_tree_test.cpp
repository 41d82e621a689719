/*
 * Builds Taproot script trees from lists of leaf depths, finalises them with a fixed internal key,
 * and checks the output key, the spend data and the tree rebuilt from it. Leaves are given depth
 * first, and a tree must be complete before it is finalised, because the output key commits to its
 * root. Rebuilding works backwards from scripts and control blocks, so it fails when a part is
 * known by hash alone or when the output key does not match.
 */
#include "script/signing/taproot_tree.h"

#include "util/hex.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using Bytes = std::vector<unsigned char>;

// The keys of the secrets 1, 2 and 3.
const std::string X1{"79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"};
const std::string X2{"c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5"};
const std::string X3{"f9308a019258c31049344f85f89d5229b531c845836f99b08601f113bce036f9"};

// Reads X1, so it has to stay below it: objects at namespace scope in one file are initialised in
// the order of their definitions.
const XOnlyKey INTERNAL{ParseHexBytes(X1)};
constexpr int TAPSCRIPT = 0xc0;

// The second byte makes each script distinct and lets a test get from a script back to its place
// in the list of depths.
Bytes Leaf(unsigned char number) { return {0x51, number}; }

// Leaf i gets number i, which SpendDataGivesTheTreeBack uses as an index. One byte is enough for
// the largest list there, with 129 leaves.
TaprootBuilder Build(const std::vector<int>& depths)
{
    TaprootBuilder builder;
    unsigned char number = 0;
    for (const int depth : depths) builder.AddLeaf(depth, Leaf(number++), TAPSCRIPT);
    return builder;
}

// What RebuildTaprootTree finds, in the form of TreeTuples and in a fixed order.
auto Sorted(const std::optional<std::vector<std::tuple<int, Bytes, int>>>& leaves)
{
    std::vector<std::tuple<uint8_t, uint8_t, Bytes>> tuples;
    // A failed rebuild makes value() throw, which ends the test. Depth comes first and version
    // before script, to match the tuples it is compared with.
    for (const auto& [depth, script, version] : leaves.value()) tuples.emplace_back(depth, version, script);
    std::sort(tuples.begin(), tuples.end());
    return tuples;
}

TEST(TaprootTree, LeavesMustMakeOneTree)
{
    // In {1, 2, 2} the two deep leaves join into a node at depth 1, which joins the first leaf at
    // the root. {1, 2} lacks a partner at depth 2, {2, 1} moves up before its pair is closed, and
    // {3, 3, 2, 1, 1} is already whole when the last leaf arrives. No leaves at all is valid too.
    const std::vector<std::pair<std::vector<int>, bool>> cases{
        {{}, true},        {{0}, true},          {{1, 1}, true},     {{1, 2, 2}, true},
        {{2, 2, 1}, true}, {{2, 2, 2, 2}, true}, {{1}, false},       {{0, 0}, false},
        {{2, 1}, false},   {{1, 2}, false},      {{1, 1, 0}, false}, {{3, 3, 2, 1, 1}, false},
    };
    for (const auto& [depths, complete] : cases) {
        EXPECT_EQ(TaprootBuilder::ValidDepths(depths), complete) << testing::PrintToString(depths);
        EXPECT_EQ(Build(depths).IsComplete(), complete) << testing::PrintToString(depths);
    }
    // Depths run from 0 to 128, so these are the nearest values outside.
    EXPECT_FALSE(TaprootBuilder::ValidDepths({129}));
    EXPECT_FALSE(TaprootBuilder::ValidDepths({-1}));
}

TEST(TaprootTree, TheOutputKeyCommitsToTheScripts)
{
    // tr(X1,{pk(X2),and_v(v:pk(X3),older(10))})
    TaprootBuilder builder;
    // Each script pushes a 32-byte key, hence the 0x20; the second one adds a relative lock of 10
    // blocks.
    builder.AddLeaf(1, ParseHexBytes("20" + X2 + "ac"), TAPSCRIPT)
        .AddLeaf(1, ParseHexBytes("20" + X3 + "ad5ab2"), TAPSCRIPT)
        .FinalizeWithInternalKey(INTERNAL);
    EXPECT_EQ(BytesToHex(std::span{builder.OutputKey().data(), 32}),
              "e3ad7d2fe3a0e1e2b679b503137c815bbd34ffe3b75562386f7a8fdd87b4d2fb");

    TaprootBuilder keys_only;
    keys_only.FinalizeWithInternalKey(INTERNAL);
    // Without scripts the key is still tweaked, with a hash of the internal key and no merkle
    // root.
    EXPECT_EQ(keys_only.OutputKey(), INTERNAL.TaprootTweak(nullptr)->first);
    EXPECT_TRUE(keys_only.SpendInfo().merkle_root.IsNull());
    EXPECT_TRUE(keys_only.SpendInfo().leaf_scripts.empty());
}

TEST(TaprootTree, SpendDataGivesTheTreeBack)
{
    std::vector<int> deepest;
    for (int depth = 1; depth <= 128; ++depth) deepest.push_back(depth);
    // Depth 128 occurs twice, since the deepest leaf needs a sibling for the tree to close.
    deepest.push_back(128);
    for (const std::vector<int>& depths :
         {std::vector<int>{}, {0}, {1, 1}, {2, 2, 1}, {1, 3, 3, 2}, {3, 3, 3, 3, 2, 2}, deepest}) {
        TaprootBuilder builder = Build(depths);
        builder.FinalizeWithInternalKey(INTERNAL);
        const TaprootSpendInfo spend = builder.SpendInfo();
        // A control block has 33 bytes for version and internal key and 32 for each level, so a
        // leaf at depth 2 needs 33 + 64 = 97.
        for (const auto& [leaf, control_blocks] : spend.leaf_scripts)
            EXPECT_EQ(control_blocks.begin()->size(), 33 + 32 * depths[leaf.first[1]]);
        auto expected = builder.TreeTuples();
        // The rebuild need not return the leaves in the order of the builder, so both lists are
        // sorted before they are compared.
        std::sort(expected.begin(), expected.end());
        EXPECT_EQ(Sorted(RebuildTaprootTree(spend, builder.OutputKey())), expected);
        // The scripts belong to the tweaked key; the untweaked internal key must not pass for the
        // output key.
        EXPECT_FALSE(RebuildTaprootTree(spend, INTERNAL));
    }
}

TEST(TaprootTree, TwinSubtreesCountTwice)
{
    TaprootBuilder builder;
    // Both halves have the same scripts, leaf hashes and paths, so the spend data cannot tell them
    // apart. The rebuild has to count a branch twice when it is its own sibling.
    for (int twin = 0; twin < 2; ++twin)
        builder.AddLeaf(2, Leaf(1), TAPSCRIPT).AddLeaf(2, Leaf(2), TAPSCRIPT);
    builder.FinalizeWithInternalKey(INTERNAL);
    EXPECT_EQ(Sorted(RebuildTaprootTree(builder.SpendInfo(), builder.OutputKey())).size(), 4U);
}

TEST(TaprootTree, HiddenPartsCannotBeRebuilt)
{
    // The other half is either given as a bare hash or added as a leaf that is not tracked. In
    // both cases its script is missing from the spend data.
    for (const bool hidden : {true, false}) {
        TaprootBuilder builder;
        builder.AddLeaf(1, Leaf(1), TAPSCRIPT);
        if (hidden)
            builder.AddHiddenNode(1, uint256{ParseHexBytes(X1)});
        else
            builder.AddLeaf(1, Leaf(2), TAPSCRIPT, false);
        builder.FinalizeWithInternalKey(INTERNAL);
        EXPECT_EQ(builder.TreeTuples().size(), 1U);
        EXPECT_FALSE(RebuildTaprootTree(builder.SpendInfo(), builder.OutputKey()));
    }
}

TEST(TaprootTree, SpendDataFromTwoSourcesCompletesEachOther)
{
    TaprootBuilder builder = Build({1, 1});
    builder.FinalizeWithInternalKey(INTERNAL);
    const TaprootSpendInfo whole = builder.SpendInfo();
    TaprootSpendInfo first;
    // Takes over one leaf but no internal key, so the merge below has to bring that as well as the
    // other leaf.
    first.leaf_scripts.insert(*whole.leaf_scripts.begin());
    TaprootSpendInfo second = whole;
    second.leaf_scripts.erase(second.leaf_scripts.begin());
    // The control block of the remaining leaf names its sibling's hash, but the script behind that
    // hash is gone.
    EXPECT_FALSE(RebuildTaprootTree(second, builder.OutputKey()));
    first.MergeFrom(second);
    EXPECT_EQ(Sorted(RebuildTaprootTree(first, builder.OutputKey())).size(), 2U);
}

} // namespace
