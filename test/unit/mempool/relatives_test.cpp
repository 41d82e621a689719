/*
 * Checks how the mempool finds relatives and holds them to limits: for one transaction, for a
 * package, for clusters and for transactions that return from disconnected blocks. Add doesn't
 * enforce these limits, so tests can build families larger than the defaults and then ask the
 * mempool about them.
 */
#include "test/unit/mempool/mempool_fixture.h"

#include <numeric>

namespace {

MemPoolLimits Limits(int64_t ancestors, int64_t descendants)
{
    return {.ancestor_count = ancestors, .descendant_count = descendants};
}

} // namespace

class RelativesTest : public MempoolTest
{
protected:
    std::string ErrorFor(const TransactionRef& tx, const MemPoolLimits& limits)
    {
        // The entry is built aside and doesn't enter the mempool, so one transaction can be tried
        // against many limits.
        const CTxMemPoolEntry entry{{.tx = tx}, 0};
        return OutcomeErrorText(mempool->CollectAncestorsWithinLimits(entry, limits)).untranslated;
    }
};

TEST_F(RelativesTest, LimitsCountTheTransactionItself)
{
    const auto chain = AddChain(3);
    const std::string top{chain[0]->GetHash().ToString()};
    const auto next = Make({.inputs = {OutputOf(chain[2])}});
    // The chain and next have one input and one output each, so their sizes are equal and the four
    // together take 4 * size.
    const int64_t size = mempool->GetEntry(chain[0]->GetHash())->GetTxSize();

    EXPECT_EQ(ErrorFor(next, Limits(4, 4)), "");
    EXPECT_EQ(ErrorFor(next, Limits(3, 4)), "too many unconfirmed ancestors [limit: 3]");
    // The top of the chain has 3 with itself and would get 4, while chain[1] would just reach 3,
    // so the top is named.
    EXPECT_EQ(ErrorFor(next, Limits(4, 3)), "too many descendants for tx " + top + " [limit: 3]");
    EXPECT_EQ(ErrorFor(next, {.ancestor_size_vbytes = 4 * size}), "");
    EXPECT_EQ(ErrorFor(next, {.ancestor_size_vbytes = 4 * size - 1}),
              "exceeds ancestor size limit [limit: " + std::to_string(4 * size - 1) + "]");
    EXPECT_EQ(ErrorFor(next, {.descendant_size_vbytes = 4 * size - 1}),
              "exceeds descendant size limit for tx " + top + " [limit: " + std::to_string(4 * size - 1) +
                  "]");
}

TEST_F(RelativesTest, ParentsAreCountedOnce)
{
    TxShape shape;
    for (int i = 0; i < 25; ++i) {
        const auto parent = Make({.outputs = 2});
        Add(parent);
        shape.inputs.push_back(OutputOf(parent, 0));
        shape.inputs.push_back(OutputOf(parent, 1));
    }
    EXPECT_EQ(ErrorFor(Make(shape), {}), "too many unconfirmed parents [limit: 25]");
    // 48 inputs are 24 parents with two outputs each; with the transaction itself that makes 25,
    // just the limit.
    shape.inputs.resize(48);
    EXPECT_EQ(ErrorFor(Make(shape), {}), "");
}

TEST_F(RelativesTest, APackageIsJudgedLikeOneTransaction)
{
    const auto chain = AddChain(24);
    const auto parent = Make({.inputs = {OutputOf(chain.back())}});
    const auto child = Make({.inputs = {OutputOf(parent)}});
    const auto error = [&](const Package& package, int64_t size) {
        return OutcomeErrorText(mempool->CheckPackageAncestorLimits(package, size)).untranslated;
    };
    EXPECT_EQ(error({parent}, 100), "");
    // The lowest txid of the chain decides which limit is met first.
    EXPECT_EQ(error({parent, child}, 200).substr(0, 18), "possibly too many ");
    // The same transaction 26 times: the count is enough to refuse. In the next check the size
    // passed in decides, not the real size of the package.
    EXPECT_EQ(error(Package(26, parent), 200), "package count 26 exceeds ancestor count limit [limit: 25]");
    EXPECT_EQ(error({parent}, 1'000'001),
              "package size 1000001 exceeds ancestor size limit [limit: 1000000]");
}

TEST_F(RelativesTest, ClustersHaveABound)
{
    const auto hub = Make({.outputs = 500});
    Add(hub);
    // With the hub that is a cluster of 500, which is still returned; one more child and the
    // answer is empty.
    for (uint32_t i = 0; i < 499; ++i) Add(Make({.inputs = {OutputOf(hub, i)}}));
    const std::vector<uint256> ids{hub->GetHash()};
    EXPECT_EQ(mempool->CollectClusters(ids).size(), 500u);
    Add(Make({.inputs = {OutputOf(hub, 499)}}));
    EXPECT_TRUE(mempool->CollectClusters(ids).empty());
    EXPECT_TRUE(mempool->CollectClusters(std::vector{hub->GetHash(), uint256{}}).empty());
}

// Two transactions return from disconnected blocks while 23 descendants wait for them in the mempool: the
// 24th and last goes, as it has 25 others before it.
TEST_F(RelativesTest, ReturningParentsFindTheirChildren)
{
    const auto first = Make();
    const auto second = Make({.inputs = {OutputOf(first)}, .outputs = 2});
    const auto lone_child = Make({.inputs = {OutputOf(second, 1)}});
    TransactionRef last{second};
    Add(lone_child);
    for (int i = 0; i < 24; ++i) {
        // The chain enters before first and second, so it isn't linked to them until
        // UpdateTransactionsFromBlock runs.
        last = Make({.inputs = {OutputOf(last)}});
        Add(last, 10);
    }
    Add(first);
    Add(second);
    mempool->UpdateTransactionsFromBlock(std::vector{first->GetHash(), second->GetHash()});
    mempool->check(coins, 1'000, 0, 0);

    EXPECT_EQ(removals, std::vector{"sizelimit " + last->GetHash().ToString()});
    // Itself, second, lone_child and the 23 of the chain that remain.
    EXPECT_EQ(mempool->GetEntry(first->GetHash())->GetCountWithDescendants(), 26);
    EXPECT_EQ(mempool->GetEntry(second->GetHash())->GetCountWithDescendants(), 25);
    EXPECT_EQ(mempool->GetEntry(lone_child->GetHash())->GetCountWithAncestors(), 3);
}
