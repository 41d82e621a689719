#include "util/bit_deque.h"

#include <gtest/gtest.h>

#include <deque>

TEST(BitDequeTest, GivesBitsBackInOrderAcrossBlocks)
{
    BitDeque bits;
    std::deque<bool> expected;
    uint32_t noise = 1;
    for (int i = 0; i < 200'000; ++i) {
        noise = noise * 1'664'525 + 1'013'904'223;
        const bool bit = (noise >> 31) != 0;
        bits.push_back(bit);
        expected.push_back(bit);
        // Two in three come out again at once, so that blocks are freed on the way.
        if (i % 3 == 0) continue;
        ASSERT_EQ(bits.front(), expected.front()) << i;
        bits.pop_front();
        expected.pop_front();
    }
    ASSERT_EQ(bits.size(), expected.size());
    while (!expected.empty()) {
        ASSERT_EQ(bits.front(), expected.front());
        bits.pop_front();
        expected.pop_front();
    }
    EXPECT_TRUE(bits.empty());

    bits.push_back(true);
    EXPECT_TRUE(bits.front());
    bits.clear();
    EXPECT_EQ(bits.size(), 0);
}
