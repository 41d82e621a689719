/*
 * Feeds small made-up packages to the shape checks, the two child-with-parents tests and the
 * package hash. Spend and SpendCoin build transactions that differ from call to call, and OutputOf
 * links one to the next. ProblemOf returns the reject reason, empty for a well-formed package, and
 * checks that the state agrees with the verdict.
 */
#include "policy/packages.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// Each call gives another transaction.
TransactionRef Spend(const std::vector<COutPoint>& inputs, size_t script_size = 1)
{
    static uint32_t count = 0;
    CMutableTransaction tx;
    // The lock time changes the hash, so two spends of the same output are rivals and not
    // duplicates.
    tx.nLockTime = ++count;
    for (const COutPoint& input : inputs) tx.vin.emplace_back(input);
    tx.vout.emplace_back(0, CScript{});
    tx.vout[0].scriptPubKey.resize(script_size);
    return MakeTransactionRef(tx);
}

TransactionRef SpendCoin(size_t script_size = 1)
{
    // Counting starts at 1, which leaves output 0 of the null hash free as a coin that no
    // SpendCoin call uses.
    static uint32_t count = 0;
    return Spend({{uint256{}, ++count}}, script_size);
}

COutPoint OutputOf(const TransactionRef& tx) { return {tx->GetHash(), 0}; }

std::string ProblemOf(const Package& package, bool require_sorted = true)
{
    PackageValidationState state;
    const bool well_formed = CheckPackageWellFormed(package, state, require_sorted);
    EXPECT_EQ(well_formed, state.IsValid());
    EXPECT_EQ(well_formed, state.GetResult() != PackageValidationResult::PKG_POLICY);
    return state.GetRejectReason();
}

} // namespace

TEST(Packages, ShapesAreChecked)
{
    const auto parent = SpendCoin(), child = Spend({OutputOf(parent)}), rival = Spend({OutputOf(parent)});
    Package many;
    for (int i = 0; i < 25; ++i) many.push_back(SpendCoin());
    EXPECT_EQ(ProblemOf(many), "");
    many.push_back(SpendCoin());
    EXPECT_EQ(ProblemOf(many), "package-too-many-transactions");

    // A lone transaction is not held to the package size; with two, 31,999,000 bytes of script
    // still fit and 32,000,000 do not.
    EXPECT_EQ(ProblemOf({SpendCoin(40'000'000)}), "");
    EXPECT_EQ(ProblemOf({SpendCoin(16'000'000), SpendCoin(15'999'000)}), "");
    EXPECT_EQ(ProblemOf({SpendCoin(16'000'000), SpendCoin(16'000'000)}), "package-too-large");

    EXPECT_EQ(ProblemOf({parent, child}), "");
    EXPECT_EQ(ProblemOf({child, parent}), "package-not-sorted");
    EXPECT_EQ(ProblemOf({child, parent}, false), "");
    EXPECT_EQ(ProblemOf({parent, parent}), "package-contains-duplicates");
    EXPECT_EQ(ProblemOf({child, rival}), "conflict-in-package");
    // A transaction without inputs is reported as a conflict, but one that spends an output twice
    // is left alone here.
    EXPECT_EQ(ProblemOf({Spend({})}), "conflict-in-package");
    EXPECT_EQ(ProblemOf({Spend({OutputOf(parent), OutputOf(parent)})}), "");
}

TEST(Packages, ChildrenAndParentsAreTold)
{
    const auto a = SpendCoin(), b = Spend({OutputOf(a)}), stranger = SpendCoin();
    const auto child = Spend({OutputOf(a), OutputOf(b), OutputOf(stranger)});
    const auto other = Spend({OutputOf(a), {uint256{}, 0}});
    EXPECT_FALSE(IsChildWithParentsPackage({a}));
    // The package lacks the parent called stranger, which is allowed. The tree form refuses b
    // because it spends a, another parent.
    EXPECT_TRUE(IsChildWithParentsPackage({a, b, child}));
    EXPECT_FALSE(IsChildWithParentsTreePackage({a, b, child}));
    EXPECT_TRUE(IsChildWithParentsTreePackage({a, stranger, child}));
    EXPECT_TRUE(IsChildWithParentsTreePackage({a, other}));
    EXPECT_FALSE(IsChildWithParentsPackage({a, stranger, other}));
}

TEST(Packages, TheHashIgnoresTheOrder)
{
    const auto a = SpendCoin(), b = SpendCoin();
    EXPECT_EQ(ComputePackageHash(std::vector{a, b}), ComputePackageHash(std::vector{b, a}));
    EXPECT_NE(ComputePackageHash(std::vector{a, b}), ComputePackageHash(std::vector{a}));
    // SHA-256 of nothing.
    EXPECT_EQ(ComputePackageHash({}),
              uint256{"55b852781b9995a44c939b64e441ae2724b96f99c8f4fb9a141cfc9842c4b0e3"});
}
