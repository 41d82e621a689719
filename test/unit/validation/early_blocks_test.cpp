/*
 * Tests the memory store for blocks that arrive before their parents. The first two tests fill it
 * with blocks of about 60 MB to find which ones it keeps when space runs out, counting scripts and
 * merged mining proofs alike. The last one shows on a real chain that a block kept this way
 * connects without being read from disk.
 */
#include "validation/early_blocks.h"

#include "kernel/cs_main.h"
#include "test/support/regtest_chain.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace {

TEST(EarlyBlocks, OnlyTheNextOnesTakeMemory)
{
    CMutableTransaction large;
    large.vin.emplace_back(COutPoint{}, CScript(60'000'000, OP_1));
    CBlock block;
    block.vtx.push_back(MakeTransactionRef(std::move(large)));
    const auto shared = std::make_shared<const CBlock>(std::move(block));
    CBlockIndex entries[5];
    for (int i = 0; i < 5; ++i) entries[i].nHeight = i;

    EarlyBlocks blocks;
    // Two such blocks fit and three do not, so adding height 1 pushes out the highest, 4. The
    // repeated height 1 takes no further space.
    for (const int height : {4, 3, 1, 1}) blocks.Add(entries[height], shared);
    EXPECT_FALSE(blocks.Contains(entries[4]));
    EXPECT_TRUE(blocks.Contains(entries[3]));
    EXPECT_EQ(blocks.Take(entries[1]), shared);
    EXPECT_EQ(blocks.Take(entries[1]), nullptr);
    EXPECT_EQ(blocks.Take(entries[4]), nullptr);
    EXPECT_FALSE(blocks.Contains(entries[3])); // passed by
    // The store has let go of its references, leaving just the one held here.
    EXPECT_EQ(shared.use_count(), 1);
}

TEST(EarlyBlocks, ProofsTakeMemoryToo)
{
    CMutableTransaction parent_coinbase;
    parent_coinbase.vin.emplace_back(COutPoint{}, CScript(60'000'000, OP_1));
    CBlock block;
    block.auxpow = std::make_shared<CAuxPow>();
    block.auxpow->parentCoinbase = MakeTransactionRef(std::move(parent_coinbase));
    const auto shared = std::make_shared<const CBlock>(std::move(block));
    CBlockIndex entries[4];

    EarlyBlocks blocks;
    for (int i = 0; i < 4; ++i) {
        entries[i].nHeight = i;
        blocks.Add(entries[i], shared);
    }
    // Heights 0 and 1 fill the space, and a block higher than those kept does not displace them.
    EXPECT_TRUE(blocks.Contains(entries[1]));
    EXPECT_FALSE(blocks.Contains(entries[2]));
}

TEST(EarlyBlocks, AreNotReadBackFromTheDisk)
{
    RegtestChain chain;
    const auto parent = chain.MakeBlock(*chain.Tip());
    const CBlockHeader header = *parent;
    const CBlockIndex* entry = nullptr;
    BlockValidationState state;
    // The parent's header alone gives an entry to build on, so the child can arrive before the
    // parent's transactions.
    ASSERT_TRUE(chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state, &entry));
    const auto child = chain.MakeBlock(*entry);
    ASSERT_TRUE(chain.Process(child));

    // With the block file gone, the child can come from memory alone once the parent connects.
    std::filesystem::remove(chain.chainman->m_blockman.BlockFilePath(0));
    EXPECT_TRUE(chain.Process(parent));
    EXPECT_EQ(chain.Tip()->GetBlockHash(), child->GetHash());
}

} // namespace
