/*
 * Runs the version 3 rules on single transactions and on packages, with parents that stand in the
 * mempool, in the package or in neither. The helpers first collect the ancestors from the mempool,
 * then pass them on with a stated size and turn the outcome into text, where an empty string means
 * that no rule was broken. Whether a test calls Add for a parent therefore decides which way the
 * relationship is discovered.
 */
#include "mempool/version3_rules.h"

#include "test/unit/mempool/mempool_fixture.h"

namespace {

std::string NameOf(const TransactionRef& tx)
{
    return "tx " + tx->GetHash().ToString() + " (wtxid=" + tx->GetWitnessHash().ToString() + ")";
}

} // namespace

class Version3RulesTest : public MempoolTest
{
protected:
    EntrySet AncestorsOf(const TransactionRef& tx)
    {
        const CTxMemPoolEntry entry{{.tx = tx}, 0};
        // Without limits the collection is not refused for its size, so the result is dereferenced
        // unchecked.
        return *mempool->CollectAncestorsWithinLimits(entry, MemPoolLimits::NoLimits());
    }
    // The size is passed in and not measured, so a limit can be tried without building a large
    // transaction. The default of 100 lies below both limits and keeps size out of the other
    // tests.
    std::string SingleProblem(const TransactionRef& tx, int64_t size = 100)
    {
        const auto violation = SingleTRUCChecks(*tx, AncestorsOf(tx), {}, size);
        return violation ? violation->reason : "";
    }
    std::string PackageProblem(const TransactionRef& tx, const Package& package, int64_t size = 100)
    {
        return PackageTRUCChecks(*tx, size, package, AncestorsOf(tx)).value_or("");
    }
    TransactionRef ChildOf(const TransactionRef& parent, uint32_t output = 0, uint32_t version = 3)
    {
        return Make({.inputs = {OutputOf(parent, output)}, .outputs = 2, .version = version});
    }

    // Not in the mempool until a test adds it. Its several outputs let siblings spend it without
    // conflicting with each other.
    const TransactionRef m_parent{Make({.outputs = 3, .version = 3})};
};

TEST_F(Version3RulesTest, SizesAreLimited)
{
    Add(m_parent);
    // With its parent in the mempool the child falls under the limit of 1,000, whereas a
    // transaction without unconfirmed parents may have 10,000.
    const auto alone = Make({.version = 3}), child = ChildOf(m_parent);
    EXPECT_EQ(SingleProblem(alone, 10'000), "");
    EXPECT_EQ(SingleProblem(alone, 10'001),
              "version=3 " + NameOf(alone) + " is too big: 10001 > 10000 virtual bytes");
    EXPECT_EQ(SingleProblem(child, 1'000), "");
    EXPECT_EQ(SingleProblem(child, 1'001),
              "version=3 child " + NameOf(child) + " is too big: 1001 > 1000 virtual bytes");
    EXPECT_EQ(PackageProblem(child, {child}, 1'001),
              "version=3 child " + NameOf(child) + " is too big: 1001 > 1000 virtual bytes");
}

TEST_F(Version3RulesTest, VersionsDoNotMix)
{
    const auto ordinary = Make();
    const auto ordinary_child = ChildOf(m_parent, 0, 2), child = ChildOf(ordinary);
    const std::string from_version3{"non-version=3 " + NameOf(ordinary_child) +
                                    " cannot spend from version=3 " + NameOf(m_parent)};
    const std::string from_other{"version=3 " + NameOf(child) + " cannot spend from non-version=3 " +
                                 NameOf(ordinary)};
    // Nothing has been added yet, so the parent can be found only in the package.
    EXPECT_EQ(PackageProblem(ordinary_child, {m_parent, ordinary_child}), from_version3);
    EXPECT_EQ(PackageProblem(child, {ordinary, child}), from_other);
    Add(m_parent);
    Add(ordinary);
    EXPECT_EQ(SingleProblem(ordinary_child), from_version3);
    EXPECT_EQ(SingleProblem(child), from_other);
    // Now the package lacks the parent, and it is found among the mempool ancestors.
    EXPECT_EQ(PackageProblem(ordinary_child, {ordinary_child}), from_version3);
}

TEST_F(Version3RulesTest, FamiliesArePairs)
{
    Add(m_parent);
    const auto child = ChildOf(m_parent), sibling = ChildOf(m_parent, 1);
    Add(child);
    const auto grandchild = ChildOf(child);
    // The child and the parent are two ancestors, one more than allowed.
    EXPECT_EQ(SingleProblem(grandchild), NameOf(grandchild) + " would have too many ancestors");

    const std::string full{NameOf(m_parent) + " would exceed descendant count limit"};
    const auto violation = SingleTRUCChecks(*sibling, AncestorsOf(sibling), {}, 100);
    EXPECT_EQ(violation->reason, full);
    // The refusal names the present child, which could be evicted to make room for the sibling.
    EXPECT_EQ(violation->evictable_sibling, child);
    // A child that is already among the direct conflicts is not counted, so its place is free.
    EXPECT_FALSE(SingleTRUCChecks(*sibling, AncestorsOf(sibling), {child->GetHash()}, 100));
    EXPECT_EQ(PackageProblem(sibling, {sibling}), full);

    Add(grandchild);
    // The child now has a child of its own and is no longer offered for eviction.
    EXPECT_EQ(SingleTRUCChecks(*sibling, AncestorsOf(sibling), {}, 100)->evictable_sibling, nullptr);
}

TEST_F(Version3RulesTest, PackagesArePairs)
{
    const auto child = ChildOf(m_parent), sibling = ChildOf(m_parent, 1), grandchild = ChildOf(child);
    EXPECT_EQ(PackageProblem(m_parent, {m_parent, child}), "");
    EXPECT_EQ(PackageProblem(child, {m_parent, child}), "");
    EXPECT_EQ(PackageProblem(child, {m_parent, child, sibling}),
              NameOf(m_parent) + " would exceed descendant count limit");
    // The check of the middle transaction also looks at its children in the package, so the
    // message names the grandchild.
    EXPECT_EQ(PackageProblem(child, {m_parent, child, grandchild}),
              NameOf(grandchild) + " would have too many ancestors");
    // Gives positions of direct parents: the child is at 1, and the grandparent at 0 is left out.
    EXPECT_EQ(FindPackageParents({m_parent, child, grandchild}, *grandchild), std::vector<size_t>{1});
}
