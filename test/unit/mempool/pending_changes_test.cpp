/*
 * Stages additions and removals on a mempool and checks that they take effect at Commit and vanish
 * when the set is dropped. It also checks the fee diagrams before and after a replacement, which
 * list chunks of fee and size with the highest rate first, and the refusal where a family is
 * larger than a pair.
 */
#include "test/unit/mempool/mempool_fixture.h"

#include <tuple>

using Changes = CTxMemPool::PendingChanges;

class PendingChangesTest : public MempoolTest
{
protected:
    static constexpr int SIZE{61}; // of a transaction with one input and one output

    const CTxMemPoolEntry& Stage(Changes& changes, const TransactionRef& tx, CAmount fee)
    {
        return changes.StageAddition({.tx = tx, .fee = fee, .time = NOW});
    }
    // The diagrams when a transaction that pays 5,000 replaces these.
    std::tuple<std::vector<FeeAndSize>, std::vector<FeeAndSize>, std::string>
    Replace(const std::vector<TransactionRef>& replaced)
    {
        // Dropped on return without a commit, so several replacements can be tried on one mempool.
        Changes changes{*mempool};
        // Spends a new coin, so it has no relatives in the mempool and stands as a chunk of its
        // own.
        Stage(changes, Make(), 5'000);
        for (const auto& tx : replaced) changes.StageRemoval(*mempool->GetEntry(tx->GetHash()));
        const auto chunks = changes.CalculateChunks();
        if (!chunks) return {{}, {}, OutcomeErrorText(chunks).untranslated};
        return {chunks->before, chunks->after, ""};
    }
};

TEST_F(PendingChangesTest, ADroppedChangeLeavesNothing)
{
    const auto tx = Make();
    mempool->PrioritiseTransaction(tx->GetHash(), 1'000);
    {
        Changes changes{*mempool};
        // A delta set before the transaction arrives already counts while it is staged: 10 +
        // 1'000.
        EXPECT_EQ(Stage(changes, tx, 10).GetModifiedFee(), 1'010);
    }
    EXPECT_EQ(mempool->size(), 0u);
    Changes{*mempool};
}

TEST_F(PendingChangesTest, APackageEntersAndReplaces)
{
    const auto old = Make();
    Add(old, 100);
    // Spends the coin that old spends, so old has to be staged for removal in the same set.
    const auto parent = Make({.inputs = {old->vin[0].prevout}, .outputs = 2});
    const auto child = Make({.inputs = {OutputOf(parent)}});

    Changes changes{*mempool};
    const CTxMemPoolEntry& staged_parent = Stage(changes, parent, 0);
    const CTxMemPoolEntry& staged_child = Stage(changes, child, 900);
    changes.StageRemoval(*mempool->GetEntry(old->GetHash()));
    changes.Commit();

    EXPECT_EQ(removals, std::vector{"replaced " + old->GetHash().ToString()});
    // The address is the same as before the commit, so references taken while staging remain
    // usable.
    EXPECT_EQ(mempool->GetEntry(parent->GetHash()), &staged_parent);
    EXPECT_EQ(staged_parent.GetModFeesWithDescendants(), 900);
    EXPECT_EQ(staged_child.GetCountWithAncestors(), 2);
    EXPECT_TRUE(changes.Additions().empty() && changes.Removals().empty());
}

TEST_F(PendingChangesTest, DiagramsShowPairsAsMinersSeeThem)
{
    using Chunks = std::vector<FeeAndSize>;
    const FeeAndSize replacement{5'000, SIZE};

    const auto alone = AddChain(1, 700);
    EXPECT_EQ(Replace(alone), (std::tuple{Chunks{{700, SIZE}}, Chunks{replacement}, ""}));

    const auto paid_by_child = AddChain(1, 100);
    const auto dear_child = Make({.inputs = {OutputOf(paid_by_child[0])}});
    Add(dear_child, 900);
    // The child's 900 lifts the parent's 100, so both form one chunk of 1'000 for 122 bytes.
    // Without the child the parent stands alone at 100. The earlier, unrelated transaction of 700
    // isn't in these diagrams.
    EXPECT_EQ(Replace({dear_child}),
              (std::tuple{Chunks{{1'000, 2 * SIZE}}, Chunks{replacement, {100, SIZE}}, ""}));
    EXPECT_EQ(Replace({paid_by_child[0], dear_child}),
              (std::tuple{Chunks{{1'000, 2 * SIZE}}, Chunks{replacement}, ""}));

    const auto paid_by_parent = AddChain(1, 900);
    const auto cheap_child = Make({.inputs = {OutputOf(paid_by_parent[0])}});
    Add(cheap_child, 100);
    // The parent has the better rate and gains nothing from its child, so the two are separate
    // chunks.
    EXPECT_EQ(Replace({cheap_child}),
              (std::tuple{Chunks{{900, SIZE}, {100, SIZE}}, Chunks{replacement, {900, SIZE}}, ""}));
}

TEST_F(PendingChangesTest, LargerFamiliesHaveNoDiagram)
{
    const auto chain = AddChain(3);
    const auto id = [](const TransactionRef& tx) { return tx->GetHash().ToString(); };
    EXPECT_EQ(std::get<2>(Replace({chain[2]})), id(chain[2]) + " has 2 ancestors, max 1 allowed");
    EXPECT_EQ(std::get<2>(Replace({chain[0]})), id(chain[0]) + " has 2 descendants, max 1 allowed");
    EXPECT_EQ(std::get<2>(Replace({chain[1]})),
              id(chain[1]) + " has both ancestor and descendant, exceeding cluster limit of 2");

    const auto mother = Make({.outputs = 2}), father = Make();
    Add(mother);
    Add(father);
    const auto child = Make({.inputs = {OutputOf(mother), OutputOf(father)}});
    const auto half_sibling = Make({.inputs = {OutputOf(mother, 1)}});
    Add(child);
    EXPECT_EQ(std::get<2>(Replace({father})), id(father) + " is not the only parent of child " + id(child));
    Add(half_sibling);
    // By its counts this is a pair, one ancestor and no descendant; mother's other child makes the
    // family too large.
    EXPECT_EQ(std::get<2>(Replace({half_sibling})),
              id(half_sibling) + " is not the only child of parent " + id(mother));
}
