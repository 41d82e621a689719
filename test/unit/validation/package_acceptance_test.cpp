/*
 * Submits transactions in packages to the mempool of a regtest chain and checks the verdict on the
 * package as well as those on its members. A child's fee carries a parent that pays none, one bad
 * parent fails the package, a child has to come with its unconfirmed parents, and one pair can
 * replace another. The spends start from the fixture's coins, and a later transaction is built
 * from the finished earlier one because it refers to its hash.
 */
#include "test/unit/validation/mempool_chain_fixture.h"

using Result = MempoolAcceptResult::ResultType;

namespace {

class PackageAcceptance : public MempoolChainTest
{
protected:
    static CMutableTransaction Version3(CMutableTransaction tx)
    {
        tx.version = 3;
        return tx;
    }
    static const MempoolAcceptResult& ResultOf(const PackageMempoolAcceptResult& result,
                                               const TransactionRef& tx)
    {
        // The results are keyed by witness hash, and at() throws for a transaction that has none,
        // so a missing result fails the test. The reference points into the result, which has to
        // outlive it.
        return result.m_tx_results.at(tx->GetWitnessHash());
    }
};

} // namespace

TEST_F(PackageAcceptance, AChildPaysForItsParent)
{
    const TransactionRef parent = MakeTransactionRef(Version3(RegtestChain::Spend(*coins[0], 0)));
    const TransactionRef child = MakeTransactionRef(Version3(RegtestChain::Spend(*parent, 1'000)));
    // Alone the parent pays nothing and is refused. It does not enter the mempool, so the same
    // parent can come again with its child.
    EXPECT_EQ(Submit(CMutableTransaction{*parent}).m_tx_state.GetRejectReason(), "min relay fee not met");

    const PackageMempoolAcceptResult result = SubmitPackage({parent, child});
    ASSERT_TRUE(result.m_state.IsValid()) << result.m_state.ToString();
    EXPECT_EQ(ResultOf(result, parent).m_result_type, Result::ACCEPTED);
    EXPECT_EQ(ResultOf(result, child).m_feerate_wtxids->size(), 2U);
    EXPECT_EQ(mempool.size(), 2U);

    // Both are in the mempool by now, which is no error: the parent is reported as an entry and
    // the child with its fee of 1,000.
    const PackageMempoolAcceptResult again = SubmitPackage({parent, child});
    EXPECT_EQ(ResultOf(again, parent).m_result_type, Result::MEMPOOL_ENTRY);
    EXPECT_EQ(ResultOf(again, child).m_fee_paid, 1'000);
}

TEST_F(PackageAcceptance, ABadParentStopsThePackage)
{
    CMutableTransaction bad = RegtestChain::Spend(*coins[0], 1'000);
    // A redeem script of a lone OP_0 makes the evaluation end with false. The hash covers this
    // input, so the child is built after the change.
    bad.vin[0].scriptSig = CScript{}.AppendPushData(CScript{} << OP_0);
    const TransactionRef parent = MakeTransactionRef(bad);
    const TransactionRef child = MakeTransactionRef(RegtestChain::Spend(*parent, 1'000));
    const PackageMempoolAcceptResult result = SubmitPackage({parent, child});
    EXPECT_EQ(result.m_state.GetResult(), PackageValidationResult::PKG_TX);
    EXPECT_EQ(result.m_state.GetRejectReason(), "transaction failed");
    EXPECT_EQ(ResultOf(result, parent).m_tx_state.GetResult(), TxValidationResult::TX_CONSENSUS);
    EXPECT_EQ(ResultOf(result, child).m_tx_state.GetResult(), TxValidationResult::TX_INPUTS_MISSING);
    EXPECT_EQ(mempool.size(), 0U);
}

TEST_F(PackageAcceptance, OnlyAChildWithAllItsParentsIsSubmitted)
{
    const TransactionRef parent = MakeTransactionRef(RegtestChain::Spend(*coins[0], 1'000));
    const TransactionRef stranger = MakeTransactionRef(RegtestChain::Spend(*coins[1], 1'000));
    CMutableTransaction both = RegtestChain::Spend(*parent, 1'000);
    both.vin.emplace_back(COutPoint{stranger->GetHash(), 0}, AnyoneCanSpendInput());
    const TransactionRef child = MakeTransactionRef(both);

    EXPECT_EQ(SubmitPackage({parent, stranger}).m_state.GetRejectReason(), "package-not-child-with-parents");
    EXPECT_EQ(SubmitPackage({parent, child}).m_state.GetRejectReason(),
              "package-not-child-with-unconfirmed-parents");
    EXPECT_TRUE(SubmitPackage({parent, stranger, child}, /*test_accept=*/true).m_state.IsValid());
    EXPECT_EQ(mempool.size(), 0U);
    EXPECT_TRUE(SubmitPackage({parent, stranger, child}).m_state.IsValid());
    EXPECT_EQ(mempool.size(), 3U);
}

TEST_F(PackageAcceptance, APairReplacesAPair)
{
    const TransactionRef old_parent =
        MakeTransactionRef(Version3(Replaceable(RegtestChain::Spend(*coins[0], 0))));
    const TransactionRef old_child = MakeTransactionRef(Version3(RegtestChain::Spend(*old_parent, 1'000)));
    ASSERT_TRUE(SubmitPackage({old_parent, old_child}).m_state.IsValid());

    // The same coin, moved by other transactions.
    CMutableTransaction other = Version3(RegtestChain::Spend(*coins[0], 0));
    other.nLockTime = 1;
    const TransactionRef parent = MakeTransactionRef(other);
    // This pair would pay 1,050 for pushing out 1,000. The 50 more do not cover the relay of its
    // own size, while the 2,000 more of the next attempt do.
    const TransactionRef cheap = MakeTransactionRef(Version3(RegtestChain::Spend(*parent, 1'050)));
    EXPECT_EQ(SubmitPackage({parent, cheap}).m_state.GetRejectReason(),
              "package RBF failed: insufficient anti-DoS fees");

    const TransactionRef child = MakeTransactionRef(Version3(RegtestChain::Spend(*parent, 3'000)));
    const PackageMempoolAcceptResult result = SubmitPackage({parent, child});
    ASSERT_TRUE(result.m_state.IsValid()) << result.m_state.ToString();
    EXPECT_EQ(ResultOf(result, parent).m_replaced_txs.size(), 2U);
    EXPECT_EQ(mempool.size(), 2U);
    EXPECT_FALSE(mempool.exists(GenTxid::Txid(old_child->GetHash())));
}
