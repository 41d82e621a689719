/*
 * Checks that one block is held at a time, found by its hash and its transactions by either of
 * their hashes, until a newer block takes its place.
 */
#include "net/relay/recent_block.h"

#include <gtest/gtest.h>

namespace {

// The amount doubles as the nonce, so that blocks of different amounts differ in hash although no
// merkle root is computed. The witness makes the two hashes of the transaction differ.
std::shared_ptr<const CBlock> MakeBlock(CAmount amount)
{
    CMutableTransaction tx;
    tx.vin.resize(1);
    tx.vin[0].scriptWitness.stack = {{1}};
    tx.vout.emplace_back(amount, CScript{});
    auto block = std::make_shared<CBlock>();
    block->nNonce = static_cast<uint32_t>(amount);
    block->vtx.push_back(MakeTransactionRef(tx));
    return block;
}

} // namespace

TEST(RecentBlockTest, OnlyTheNewestBlockIsAtHand)
{
    RecentBlock recent;
    EXPECT_EQ(recent.Get(), nullptr);
    EXPECT_EQ(recent.Find(uint256{}), nullptr);

    const auto old_block = MakeBlock(1);
    const uint256 old_hash{old_block->GetHash()};
    recent.Set(old_hash, old_block);
    EXPECT_EQ(recent.Find(old_hash), old_block);
    const TransactionRef tx = old_block->vtx[0];
    EXPECT_EQ(recent.FindTransaction(tx->GetHash()), tx);
    EXPECT_EQ(recent.FindTransaction(tx->GetWitnessHash()), tx);

    const auto new_block = MakeBlock(2);
    const uint256 new_hash{new_block->GetHash()};
    recent.Set(new_hash, new_block);
    EXPECT_EQ(recent.Get(), new_block);
    EXPECT_EQ(recent.Find(old_hash), nullptr);
    EXPECT_EQ(recent.FindTransaction(tx->GetHash()), nullptr);
}
