/*
 * Drives a BlockTree, a chain and a set of tip candidates together, much as validation would, but
 * with made-up headers and no files. Announce adds a header, Store adds the data of its block, and
 * Add does both. Best then moves the chain to the best candidate, drops those that fell behind,
 * and runs the consistency check, so most tests check the whole tree at each step. The cases cover
 * data out of order, equal work, failures, pruning, rewinding and writing, and finally deliberate
 * damage that the check must catch.
 */
#include "chain/block_tree.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

// With equal bits on each header the work of a branch depends on its length alone.
constexpr uint32_t EASIEST_BITS = 0x207fffff;

// A tree with one chain to follow. Blocks have two transactions each.
class BlockTreeTest : public testing::Test
{
protected:
    BlockTreeTest()
    {
        // The chain needs a tip before a test calls Best, as the candidates are judged against it.
        genesis = &Add(uint256{});
        chain.SetTip(*genesis);
    }

    CBlockIndex& Announce(const uint256& parent)
    {
        CBlockHeader header;
        header.hashPrevBlock = parent;
        header.nBits = EASIEST_BITS;
        // The rising time gives siblings with the same parent different hashes. Otherwise a second
        // child would be the same header again.
        header.nTime = ++headers;
        return tree.AddHeader(header);
    }
    CBlockIndex& Announce(const CBlockIndex& parent) { return Announce(parent.GetBlockHash()); }
    void Store(CBlockIndex& entry) { tree.AddData(entry, 2, {0, 8}); }
    CBlockIndex& Add(const uint256& parent)
    {
        CBlockIndex& entry = Announce(parent);
        Store(entry);
        return entry;
    }
    CBlockIndex& Add(const CBlockIndex& parent) { return Add(parent.GetBlockHash()); }

    // Follows the best block, as validation does.
    const CBlockIndex* Best()
    {
        // The order matters: the chain must have its new tip before the candidates behind it are
        // dropped, and the check expects both to be done.
        if (CBlockIndex* best = candidates.FindBest()) chain.SetTip(*best);
        candidates.DropWorseThanTip();
        tree.Check(have_pruned);
        return chain.Tip();
    }

    RecursiveMutex mutex;
    // Held for the whole test. Members are built in the order of declaration, so the lock comes
    // after its mutex and before the tree, and the candidates come after the tree and chain they
    // refer to.
    const UniqueLock<RecursiveMutex> lock{mutex};
    uint32_t headers{0};
    bool have_pruned{false};
    BlockTree tree{mutex, [](const CBlockIndex&) { return 50 * COIN; }};
    CBlockIndexChain chain;
    TipCandidates candidates{tree, chain};
    CBlockIndex* genesis;
};

TEST_F(BlockTreeTest, ABlockCountsOnceAllItsAncestorsHaveCome)
{
    CBlockIndex& first = Announce(*genesis);
    CBlockIndex& second = Announce(first);
    EXPECT_EQ(tree.BestHeader(), &second);
    // Two blocks issue 50 coins each; the genesis block adds nothing to the sum.
    EXPECT_EQ(second.m_chain_issued, 100 * COIN);
    Store(second);
    EXPECT_EQ(Best(), genesis);
    Store(first);
    EXPECT_EQ(Best(), &second);
    // Three blocks with two transactions each. The sum can only be made once the data of all
    // ancestors is there.
    EXPECT_EQ(second.m_chain_tx_count, 6);

    // Of two with equal work the first one counts, until the other is preferred.
    CBlockIndex& rival = Add(first);
    EXPECT_EQ(Best(), &second);
    tree.Prefer(rival);
    EXPECT_EQ(Best(), &rival);
    tree.Prefer(second);
    EXPECT_EQ(Best(), &second);
}

TEST_F(BlockTreeTest, ABlockFailsWithAllThatFollowIt)
{
    CBlockIndex& first = Add(*genesis);
    CBlockIndex& side = Add(Add(first));
    CBlockIndex& last = Add(Add(Add(first)));
    // Both branches grow from this block, so nothing but the genesis block stays valid.
    tree.MarkFailed(first);
    EXPECT_EQ(Best(), genesis);
    EXPECT_EQ(tree.BestHeader(), genesis);
    EXPECT_EQ(tree.MostWorkFailed(), &last);

    // Other branches come back with the ancestors, but not what failed itself.
    tree.MarkFailed(*last.pprev);
    // Clears the failure of this block and of its ancestors, including the shared first one. The
    // other branch stays barred at the parent of its last block, which was marked for itself in
    // the line before.
    tree.ClearFailure(side);
    EXPECT_EQ(Best(), &side);
    EXPECT_EQ(tree.BestHeader(), &side);
    EXPECT_EQ(tree.MostWorkFailed(), &last);
    tree.ClearFailure(last);
    EXPECT_EQ(Best(), &last);
    EXPECT_EQ(tree.MostWorkFailed(), nullptr);
}

// So it is after a power cut between the writing of the tree and that of the coins.
TEST_F(BlockTreeTest, AFailedTipIsLeft)
{
    CBlockIndex& good = Add(*genesis);
    CBlockIndex& bad = Add(good);
    ASSERT_EQ(Best(), &bad);
    tree.MarkFailed(bad);
    // The chain still ends at the failed block. The good one has less work than that tip and must
    // stay a candidate all the same.
    candidates.DropWorseThanTip(); // as after loading
    EXPECT_EQ(Best(), &good);
}

TEST_F(BlockTreeTest, PrunedBlocksBarThoseAboveUntilTheyComeAgain)
{
    have_pruned = true;
    CBlockIndex& side = Add(*genesis);
    CBlockIndex& tip = Add(Add(*genesis));
    ASSERT_EQ(Best(), &tip);
    tree.RemoveData(side);
    // This branch is longer than the active one, 3 blocks against 2, but cannot be followed while
    // its lowest block has no data.
    CBlockIndex& side_tip = Add(Add(side));
    EXPECT_EQ(Best(), &tip);
    Store(side);
    EXPECT_EQ(Best(), &side_tip);

    // One that goes before its parent came counts as never received.
    CBlockIndex& parent = Announce(side_tip);
    CBlockIndex& orphan = Add(parent);
    // The block was waiting for its parent when its data went. When the parent arrives the block
    // must not be linked as if the data were still there.
    tree.RemoveData(orphan);
    Store(parent);
    EXPECT_EQ(Best(), &parent);
    Store(orphan);
    EXPECT_EQ(Best(), &orphan);
}

TEST_F(BlockTreeTest, ARewoundChainFindsOtherBranches)
{
    CBlockIndex& first = Add(*genesis);
    CBlockIndex& side = Add(first);
    CBlockIndex& last = Add(Add(Add(first)));
    ASSERT_EQ(Best(), &last);
    chain.SetTip(first);
    // Best had dropped the candidates behind the old tip. Now that the chain is shorter, some of
    // them count again and must be collected from the tree.
    candidates.ChooseAnew();
    tree.Check(false);
    tree.MarkFailed(*last.GetAncestor(2));
    EXPECT_EQ(Best(), &side);
}

TEST_F(BlockTreeTest, FailuresThatAreKeptOffTheDiskStayToBeWritten)
{
    CBlockIndex& first = Add(*genesis);
    CBlockIndex& second = Add(first);
    CBlockIndex& third = Add(second);
    tree.KeepFailuresOffDisk(&second);
    // Puts all entries in the written state, so what is listed later comes from the failure alone.
    tree.MarkWritten(tree.ListUnwritten());
    EXPECT_TRUE(tree.IsWritten(third)); // the coins may refer to it
    tree.MarkFailed(second);
    // The failed block and its descendant have changed and count as not written, yet they are not
    // offered for writing until the hold is lifted.
    EXPECT_TRUE(tree.ListUnwritten().empty());
    EXPECT_FALSE(tree.IsWritten(second));
    EXPECT_FALSE(tree.IsWritten(third));
    tree.KeepFailuresOffDisk(nullptr);
    EXPECT_EQ(tree.ListUnwritten().size(), 2U);
}

using BlockTreeDeathTest = BlockTreeTest;

// Each damage is done to a sound tree and must be found by the check. The text beside it is a
// pattern for the message on standard error, so it has to follow the wording of the assertions in
// the tree.
TEST_F(BlockTreeDeathTest, AContradictionEndsTheProcess)
{
    CBlockIndex* tip = genesis;
    for (int i = 0; i < 5; ++i) tip = &Add(*tip);
    ASSERT_EQ(Best(), tip);
    CBlockIndex& rival = Add(*tip->pprev);
    // Has data but a parent without any, so it is not linked to the chain. The damages to waiting
    // blocks use it.
    CBlockIndex& waiting = Add(Announce(*tip));
    tree.Check(false);

    const struct {
        std::function<void()> damage;
        const char* expression;
    } cases[]{
        {[&] { tip->pprev->nChainWork = 1; }, "nChainWork >= "},
        {[&] { waiting.nHeight = 9; }, "entry->nHeight == "},
        {[&] { tip->pskip = nullptr; }, "entry->pskip"},
        {[&] { tip->nTx = 0; }, "entry->nTx > 0"},
        {[&] { tip->pprev->nStatus |= BLOCK_FAILED_ANCESTOR; }, "BLOCK_FAILED_MASK"},
        {[&] { tip->pprev->pprev->nStatus &= ~BLOCK_VALID_MASK; }, "BLOCK_VALID_TRANSACTIONS"},
        {[&] { ++tip->m_chain_tx_count; }, "m_chain_tx_count == "},
        {[&] { rival.nSequenceId = -1; }, "is_candidate"},
        {[&] { tree.Prefer(rival), chain.SetTip(rival); }, "!is_candidate"},
        {[&] { waiting.nStatus &= ~BLOCK_HAVE_DATA; }, "has_data == "},
    };
    // Damage and check run together in the child process of the death test. The tree of this
    // process stays intact, so the cases do not influence each other.
    for (const auto& one : cases) EXPECT_DEATH((one.damage(), tree.Check(false)), one.expression);
}

} // namespace
