/*
 * Fills a CuckooCache with random 256-bit elements and checks which of them a later Lookup still
 * finds. Setup comes first and answers with the number of slots it took; Insert and Lookup then
 * work on those. The generators have fixed seeds, so a run can be repeated with the same elements.
 */
#include "util/cuckoo_cache.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {

uint256 RandomElement(std::mt19937& random)
{
    uint256 element;
    for (unsigned char& byte : element) byte = static_cast<unsigned char>(random());
    return element;
}

} // namespace

TEST(CuckooCache, TakesAsManyElementsAsAskedForButAtLeastTwo)
{
    EXPECT_EQ(CuckooCache{}.Setup(0), 2);
    EXPECT_EQ(CuckooCache{}.Setup(524'288), 524'288);
}

TEST(CuckooCache, KeepsWhatFitsAndPrefersRecentEntries)
{
    std::mt19937 random{1};
    CuckooCache cache;
    constexpr int slots = 20'000;
    cache.Setup(slots);
    std::vector<uint256> elements(3 * slots);
    for (uint256& element : elements) {
        element = RandomElement(random);
        cache.Insert(element);
    }
    // The newest ones, up to an epoch, are all there; the oldest have made room.
    const auto count_found = [&](int from, int to) {
        int found = 0;
        for (int i = from; i < to; ++i) found += cache.Lookup(elements[i], false);
        return found;
    };
    // An epoch is 9,000 of the 20,000 slots here, and 8,991 of its elements must be found, so up
    // to nine may be lost.
    constexpr int epoch = slots * 45 / 100;
    EXPECT_GE(count_found(3 * slots - epoch, 3 * slots), epoch * 999 / 1000);
    EXPECT_LT(count_found(0, slots), slots / 10);
}

TEST(CuckooCache, ErasedEntriesStayUntilTheirSlotIsNeeded)
{
    std::mt19937 random{2};
    CuckooCache cache;
    cache.Setup(1'000);
    const uint256 erased{RandomElement(random)};
    cache.Insert(erased);
    // The true marks the entry as erasable, yet this call and the next one still find it.
    EXPECT_TRUE(cache.Lookup(erased, true));
    EXPECT_TRUE(cache.Lookup(erased, false));

    std::vector<uint256> kept(400);
    for (uint256& element : kept) {
        element = RandomElement(random);
        cache.Insert(element);
    }
    for (const uint256& element : kept) EXPECT_TRUE(cache.Lookup(element, false));
    EXPECT_FALSE(cache.Lookup(RandomElement(random), false));
}
