#include "tools/header_grinder.h"

#include "kernel/chain_params.h"
#include "util/arith_uint256.h"

#include <gtest/gtest.h>

TEST(HeaderGrinder, FindsTheNonceOfAHeader)
{
    CPureHeader header{MakeSigNetParams({})->genesis};
    header.nBits = 0x1f00ffff; // some 65,000 tries
    const auto smallest = GrindHeader(header, 1);
    ASSERT_TRUE(smallest);
    arith_uint256 target;
    target.DecodeCompact(header.nBits);
    for (header.nNonce = 0; header.nNonce < *smallest; ++header.nNonce)
        ASSERT_GT(ToArith256(header.GetHash()), target);
    EXPECT_LE(ToArith256(header.GetHash()), target);

    header.nNonce = *GrindHeader(header, 3);
    EXPECT_LE(ToArith256(header.GetHash()), target);
}

TEST(HeaderGrinder, GivesUpAtOnceWithoutATarget)
{
    CPureHeader header;
    for (const uint32_t bits : {0x1d000000U, 0x1d800001U, 0xff123456U}) {
        header.nBits = bits;
        EXPECT_FALSE(GrindHeader(header, 2)) << bits;
    }
}
