/*
 * Compares fee diagrams, the lines that running totals of fee over size draw, and sorts single
 * chunks by fee rate. Each table row is compared both ways round, so an order and its mirror image
 * are pinned together. A diagram that ends early goes on flat at its last fee.
 */
#include "policy/feerate_diagram.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

namespace {

using Chunks = std::vector<FeeAndSize>;

std::string TextOf(const Chunks& chunks)
{
    std::string text;
    for (const FeeAndSize& chunk : chunks)
        text += std::to_string(chunk.fee) + "/" + std::to_string(chunk.size) + " ";
    return text;
}

TEST(FeerateDiagram, TheHigherLineWins)
{
    constexpr auto LESS = std::partial_ordering::less;
    constexpr auto EQUIVALENT = std::partial_ordering::equivalent;
    constexpr auto GREATER = std::partial_ordering::greater;
    constexpr auto UNORDERED = std::partial_ordering::unordered;
    const struct {
        Chunks first;
        Chunks second;
        std::partial_ordering order;
        std::partial_ordering swapped;
    } cases[]{
        {{}, {}, EQUIVALENT, EQUIVALENT},
        {{}, {{1, 10}}, LESS, GREATER},
        {{}, {{0, 10}}, EQUIVALENT, EQUIVALENT},
        {{}, {{-1, 10}}, GREATER, LESS},
        {{{10, 10}}, {{5, 5}, {5, 5}}, EQUIVALENT, EQUIVALENT},
        {{{20, 10}}, {{10, 10}}, GREATER, LESS},
        {{{10, 5}, {0, 5}}, {{10, 10}}, GREATER, LESS},
        {{{10, 5}, {0, 10}}, {{12, 15}}, UNORDERED, UNORDERED},
        {{{10, 5}}, {{10, 5}, {1, 100}}, LESS, GREATER},
        // Products beyond 64 bits.
        {{{INT64_MAX, INT32_MAX}}, {{INT64_MAX - 1, INT32_MAX}}, GREATER, LESS},
    };
    // The crossing pair shows why the order is partial: at size 5 the first line stands at 10
    // against 4, at size 15 at 10 against 12.
    for (const auto& [first, second, order, swapped] : cases) {
        EXPECT_TRUE(CompareFeerateDiagrams(first, second) == order)
            << TextOf(first) << "against " << TextOf(second);
        EXPECT_TRUE(CompareFeerateDiagrams(second, first) == swapped)
            << TextOf(first) << "against " << TextOf(second);
    }
}

TEST(FeeAndSize, OrdersByRateThenSmallerFirst)
{
    Chunks chunks{{10, 10}, {30, 10}, {20, 20}, {5, 1}};
    // The rates are 1, 3, 1 and 5. The best comes first, and of the two chunks at rate 1 the
    // smaller. HasHigherFeerate looks at the rate alone, so that tie is no win.
    std::sort(chunks.begin(), chunks.end(), std::greater{});
    EXPECT_EQ(chunks, (Chunks{{5, 1}, {30, 10}, {10, 10}, {20, 20}}));
    EXPECT_FALSE(HasHigherFeerate({10, 10}, {20, 20}));
    EXPECT_TRUE(HasHigherFeerate({11, 10}, {20, 20}));
}

} // namespace
