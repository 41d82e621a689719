/*
 * Pins how fee rates round and print, and how signature operations and witness bytes raise a
 * virtual size.
 */
#include "policy/fee_rate.h"

#include "policy/transaction_size.h"
#include "primitives/transaction.h"

#include <gtest/gtest.h>

#include <limits>

TEST(FeeRate, RatesRoundDownAndFeesRoundUp)
{
    EXPECT_EQ((CFeeRatePerKvB{1'999, 2'000}.FeePerKvB()), 999);
    EXPECT_EQ((CFeeRatePerKvB{-1'999, 2'000}.FeePerKvB()), -999);
    EXPECT_EQ((CFeeRatePerKvB{1'000, 0}.FeePerKvB()), 0);
    const struct {
        CAmount rate;
        uint32_t size;
        CAmount fee;
    } cases[]{
        {0, 1'000, 0},
        {1'000, 0, 0},
        {1, 1, 1},
        {1, 1'000, 1},
        {1, 1'001, 2},
        {1'000, 121, 121},
        {123, 9'999, 1'230},
        {-1, 1, -1},
        {-1'500, 1'001, -1'501},
        {std::numeric_limits<CAmount>::max(), 2'000, std::numeric_limits<CAmount>::max()},
    };
    // 123 x 9,999 / 1,000 is 1,229.877 and gives 1,230, while -1,501.5 gives -1,501. A tiny
    // negative fee stays at -1 instead of vanishing, and the last case stops at the maximum rather
    // than overflowing.
    for (const auto& test : cases)
        EXPECT_EQ(CFeeRatePerKvB{test.rate}.FeeFor(test.size), test.fee) << test.rate;
}

TEST(FeeRate, RatesAreShownInTwoUnits)
{
    EXPECT_EQ(CFeeRatePerKvB{123'456'789}.ToString(), "1.23456789 ZEMT/kvB");
    EXPECT_EQ(CFeeRatePerKvB{1'000}.ToString(FeeMode::ECONOMICAL), "0.00001000 ZEMT/kvB");
    EXPECT_EQ(CFeeRatePerKvB{1'234}.ToString(FeeMode::PER_VB), "1.234 quark/vB");
    EXPECT_EQ(CFeeRatePerKvB{5}.ToString(FeeMode::PER_VB), "0.005 quark/vB");
}

TEST(TransactionSize, SignatureOperationsCostSpace)
{
    EXPECT_EQ(VirtualSizeFromWeight(401, 0, 20), 101);
    // 20 operations at 20 each make 400, below the weight of 401; 21 make 420, which takes over,
    // and 420 / 4 is 105.
    EXPECT_EQ(VirtualSizeFromWeight(401, 20, 20), 101);
    EXPECT_EQ(VirtualSizeFromWeight(401, 21, 20), 105);

    CTxIn input{COutPoint{}, CScript{} << OP_1};
    EXPECT_EQ(GetInputVirtualSize(input, 0, 20), 43); // 4 x 42 and an empty witness
    input.scriptWitness.stack = {std::vector<unsigned char>(72), std::vector<unsigned char>(300)};
    // One byte counts the items, 73 and 303 hold them with their lengths; 545 / 4 rounds up to
    // 137.
    EXPECT_EQ(GetInputVirtualSize(input, 0, 20), (4 * 42 + 1 + 73 + 303 + 3) / 4);
}
