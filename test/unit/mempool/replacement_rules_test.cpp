/*
 * Builds small transaction families in the fixture's mempool and tries the replacement rules at
 * the values where their answers change. Apart from the signalling queries, the rules return an
 * empty optional when they are met and otherwise a message, which the diagram rule pairs with an
 * error code. Most messages are compared in full, so rewording one breaks a test here.
 */
#include "mempool/replacement_rules.h"

#include "test/unit/mempool/mempool_fixture.h"

namespace {

// The highest sequence number that still signals replaceability; one more, 0xFFFFFFFE, does not.
constexpr uint32_t SIGNALS = 0xFFFFFFFD;
const uint256 TXID;
// Must stay below TXID, because objects in one file are initialised in the order of their
// definitions.
const std::string REJECTING{"rejecting replacement " + TXID.ToString()};

} // namespace

class ReplacementRulesTest : public MempoolTest
{
protected:
    const CTxMemPoolEntry* Entry(const TransactionRef& tx) { return mempool->GetEntry(tx->GetHash()); }
};

TEST_F(ReplacementRulesTest, ASignalReachesDescendants)
{
    using enum ReplaceabilityState;
    const auto signals = Make({.sequence = SIGNALS});
    // This sequence does not signal by itself, so the child can be found replaceable only through
    // its parent in the mempool.
    const auto child = Make({.inputs = {OutputOf(signals)}, .sequence = SIGNALS + 1});
    const auto other = Make(), absent = Make();
    for (const auto& tx : {signals, child, other}) Add(tx);

    EXPECT_EQ(IsRBFOptIn(*signals, *mempool), REPLACEABLE);
    EXPECT_EQ(IsRBFOptIn(*child, *mempool), REPLACEABLE);
    EXPECT_EQ(IsRBFOptIn(*other, *mempool), FINAL);
    EXPECT_EQ(IsRBFOptIn(*absent, *mempool), UNKNOWN);
    // Without the mempool the parent's signal cannot be seen, so the answer is UNKNOWN and not
    // FINAL.
    EXPECT_EQ(IsRBFOptInWithoutMempool(*child), UNKNOWN);
}

TEST_F(ReplacementRulesTest, AtMostAHundredAreReplaced)
{
    EntrySet direct, all;
    // Each family is a hub with 49 children, 50 transactions in all, so two families stand exactly
    // at the limit of 100. Only the hubs go into the direct conflicts; the children have to be
    // found as their descendants.
    for (int family = 0; family < 2; ++family) {
        const auto hub = Make({.outputs = 50});
        direct.insert(&Add(hub));
        for (uint32_t i = 0; i < 49; ++i) Add(Make({.inputs = {OutputOf(hub, i)}}));
    }
    const auto replacement = Make();
    EXPECT_EQ(CollectReplacementConflicts(*replacement, *mempool, direct, all), std::nullopt);
    EXPECT_EQ(all.size(), 100u);

    // One more conflict without descendants makes 101.
    direct.insert(&Add(Make()));
    EXPECT_EQ(CollectReplacementConflicts(*replacement, *mempool, direct, all),
              "rejecting replacement " + replacement->GetHash().ToString() +
                  "; too many potential replacements (101 > 100)");
}

TEST_F(ReplacementRulesTest, AReplacementDependsOnNothingNew)
{
    const auto parent = Make({.outputs = 2}), stranger = Make();
    Add(parent);
    Add(stranger);
    const auto replaced = Make({.inputs = {OutputOf(parent)}});
    const EntrySet direct{&Add(replaced)};

    // Spends the output in conflict, a second output of a parent that the replaced transaction
    // already had, and a coin from outside the mempool. None of these is a new unconfirmed
    // dependency.
    const auto sound = Make({.inputs = {OutputOf(parent), OutputOf(parent, 1), NewCoin()}});
    EXPECT_EQ(CheckReplacementNewInputs(*sound, *mempool, direct), std::nullopt);
    // The stranger is in the mempool but was no parent of the replaced transaction. Its input is
    // the second, hence index 1.
    const auto greedy = Make({.inputs = {OutputOf(parent), OutputOf(stranger)}});
    EXPECT_EQ(CheckReplacementNewInputs(*greedy, *mempool, direct),
              "replacement " + greedy->GetHash().ToString() + " adds unconfirmed input, idx 1");

    EXPECT_EQ(CheckAncestorsNotConflicting({Entry(parent)}, {stranger->GetHash()}, TXID), std::nullopt);
    // The parent is both ancestor and conflict here: the replacement would spend an output of a
    // transaction that it removes.
    EXPECT_EQ(CheckAncestorsNotConflicting({Entry(parent)}, {parent->GetHash()}, TXID),
              TXID.ToString() + " spends conflicting transaction " + parent->GetHash().ToString());
}

TEST_F(ReplacementRulesTest, AReplacementPaysMore)
{
    const EntrySet direct{&Add(Make(), 610)}; // 10 quarks for each of 61 virtual bytes
    EXPECT_EQ(CheckReplacementFeeRates(direct, CFeeRatePerKvB{10'001}, TXID), std::nullopt);
    // An equal rate is refused; the new one must be strictly higher.
    EXPECT_EQ(CheckReplacementFeeRates(direct, CFeeRatePerKvB{10'000}, TXID),
              REJECTING + "; new feerate 0.00010000 ZEMT/kvB <= old feerate 0.00010000 ZEMT/kvB");

    // At 1,000 per 1,000 virtual bytes, the 200 bytes below cost 200. Raising the fee from 10,000
    // to 10,200 just covers that, while 10,100 adds only 100.
    const CFeeRatePerKvB relay{1'000};
    EXPECT_EQ(CheckReplacementFees(10'000, 10'200, 200, relay, TXID), std::nullopt);
    EXPECT_EQ(CheckReplacementFees(10'000, 10'100, 200, relay, TXID),
              REJECTING + ", not enough additional fees to relay; 0.000001 < 0.000002");
    EXPECT_EQ(CheckReplacementFees(10'000, 9'900, 200, relay, TXID),
              REJECTING + ", less fees than conflicting txs; 0.000099 < 0.0001");
}

TEST_F(ReplacementRulesTest, TheDiagramMustImprove)
{
    const auto chain = AddChain(3, 600);
    const auto alone = Make();
    Add(alone, 600);
    const auto problem = [&](CAmount fee, const TransactionRef& replaced) {
        CTxMemPool::PendingChanges changes{*mempool};
        changes.StageAddition({.tx = Make(), .fee = fee});
        // The removal must remain staged: a later call looks up the same entry in the mempool
        // again.
        changes.StageRemoval(*Entry(replaced));
        return CheckFeerateDiagramImprovement(changes);
    };
    EXPECT_EQ(problem(601, alone), std::nullopt);
    EXPECT_EQ(problem(600, alone),
              (std::pair{DiagramCheckError::FAILURE,
                         std::string{"insufficient feerate: does not improve feerate diagram"}}));
    // The middle of the chain has both a parent and a child, and for such a family no diagram is
    // calculated.
    EXPECT_EQ(problem(601, chain[1])->first, DiagramCheckError::UNCALCULABLE);
}
