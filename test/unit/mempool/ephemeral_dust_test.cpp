/*
 * Checks the two rules for transactions with dust outputs: they must pay no fee, and a child of
 * such a transaction must spend its dust. Each test wraps the check in a lambda that returns the
 * reject reason and makes sure that the boolean result and the validation state agree.
 */
#include "mempool/ephemeral_dust.h"

#include "test/unit/mempool/mempool_fixture.h"

namespace {

constexpr CFeeRatePerKvB DUST_FEERATE{3'000};

} // namespace

TEST_F(MempoolTest, DustPaysNoFee)
{
    const CTransaction dust{*Make()};
    const auto problem = [&](CAmount base_fee, CAmount modified_fee) {
        TxValidationState state;
        const bool passed = PreCheckEphemeralDust(dust, DUST_FEERATE, base_fee, modified_fee, state);
        EXPECT_EQ(passed, state.IsValid());
        return state.ToString();
    };
    // Either fee alone is enough to refuse, so a fee that exists only after modification counts as
    // well.
    EXPECT_EQ(problem(0, 0), "Valid");
    EXPECT_EQ(problem(1, 1), "dust, tx with dust output must be 0-fee");
    EXPECT_EQ(problem(0, 1), "dust, tx with dust output must be 0-fee");
    EXPECT_EQ(problem(1, 0), "dust, tx with dust output must be 0-fee");
}

TEST_F(MempoolTest, ChildrenSpendTheDustOfTheirParents)
{
    CMutableTransaction draft{DraftTx({.inputs = {NewCoin()}, .outputs = 3})};
    // Lifts the first two outputs above the dust limit and leaves the third as dust. Careful
    // spends output 2; careless does not.
    draft.vout[0].nValue = draft.vout[1].nValue = 10'000;
    const auto parent = MakeTransactionRef(draft);
    const auto careless = Make({.inputs = {OutputOf(parent, 0), OutputOf(parent, 1)}});
    const auto careful = Make({.inputs = {OutputOf(parent, 0), OutputOf(parent, 2)}});
    const auto stranger = Make();

    const auto problem = [&](const Package& package) {
        TxValidationState state;
        uint256 wtxid;
        const bool passed = CheckEphemeralDustSpends(package, DUST_FEERATE, *mempool, state, wtxid);
        EXPECT_EQ(passed, state.IsValid());
        // On failure this names the child at fault, not the parent; on success it stays untouched.
        EXPECT_EQ(wtxid, state.IsValid() ? uint256{} : careless->GetWitnessHash());
        return state.GetRejectReason();
    };
    EXPECT_EQ(problem({parent, careful}), "");
    EXPECT_EQ(problem({parent, stranger}), "");
    EXPECT_EQ(problem({parent, careless}), "missing-ephemeral-spends");
    // Passes because the parent is neither in the package nor in the pool. Once it is added to the
    // pool below, the same child fails.
    EXPECT_EQ(problem({careless}), "");
    // The 20,000 match the two outputs of 10,000.
    coins.InsertCoin(draft.vin[0].prevout, UnspentCoin{{20'000, {}}, 1, false}, true);
    Add(parent);
    EXPECT_EQ(problem({careless}), "missing-ephemeral-spends");
}
