/*
 * Checks a cache of extended public keys: MergeAndDiff takes in another cache, returns the entries
 * that were new, and throws when a parent key differs from the one already held.
 */
#include "script/descriptor/xpub_cache.h"

#include <gtest/gtest.h>

#include <stdexcept>

TEST(DescriptorXpubCache, MergingTellsWhatIsNew)
{
    ExtPubKey xpub;
    xpub.depth = 1;
    ExtPubKey other = xpub;
    other.depth = 2;

    DescriptorXpubCache cache;
    cache.StoreParentXpub(0, xpub);
    cache.StoreDerivedXpub(1, 5, xpub);
    // Begins as a copy, so only the two entries stored next are new; the parent key and the key at
    // 5 must not be reported.
    DescriptorXpubCache more = cache;
    more.StoreDerivedXpub(1, 6, other);
    more.StoreLastHardenedXpub(0, other);

    const DescriptorXpubCache added = cache.MergeAndDiff(more);
    EXPECT_TRUE(added.ParentXpubs().empty());
    EXPECT_EQ(added.DerivedXpubs().at(1).size(), 1U);
    EXPECT_EQ(added.LastHardenedXpubs().at(0), other);
    ExtPubKey found;
    EXPECT_TRUE(cache.FindDerivedXpub(1, 6, found));
    EXPECT_EQ(found, other);
    EXPECT_FALSE(cache.FindDerivedXpub(1, 7, found));
    EXPECT_TRUE(cache.MergeAndDiff(cache).DerivedXpubs().empty());

    // The same key written for another network.
    DescriptorXpubCache elsewhere;
    xpub.version = {1, 2, 3, 4};
    elsewhere.StoreParentXpub(0, xpub);
    EXPECT_TRUE(cache.MergeAndDiff(elsewhere).ParentXpubs().empty());

    // Depth 2 against the cached depth 1 is a real conflict, unlike the version bytes above. FAIL
    // is reached only if nothing is thrown.
    elsewhere.StoreParentXpub(0, other);
    try {
        cache.MergeAndDiff(elsewhere);
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(),
                     "MergeAndDiff: New cached parent xpub does not match already cached parent xpub");
    }
}
