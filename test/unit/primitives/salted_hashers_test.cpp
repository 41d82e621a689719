/*
 * Salted hashers draw keys of their own for each object, so equal inputs hash differently across
 * objects unless OutpointSipHasher is told to use fixed keys.
 */
#include "primitives/salted_hashers.h"

#include <gtest/gtest.h>

namespace {

TEST(SaltedHashers, EachHasKeysOfItsOwnUnlessTheyAreFixed)
{
    const COutPoint outpoint{uint256{}, 1};
    EXPECT_NE(TxidSipHasher{}(uint256{}), TxidSipHasher{}(uint256{}));
    EXPECT_EQ(OutpointSipHasher{true}(outpoint), OutpointSipHasher{true}(outpoint));
    EXPECT_NE(OutpointSipHasher{true}(outpoint), OutpointSipHasher{}(outpoint));
    EXPECT_NE(OutpointSipHasher{true}(outpoint), OutpointSipHasher{true}(COutPoint{uint256{}, 0}));
}

} // namespace
