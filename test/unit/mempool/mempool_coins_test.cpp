/*
 * Lays the outputs of mempool transactions, and of a package added for a time, over a base view of
 * coins, and checks what a lookup finds in each case.
 */
#include "mempool/mempool_coins.h"

#include "test/unit/mempool/mempool_fixture.h"

TEST_F(MempoolTest, UnconfirmedOutputsLookLikeCoins)
{
    const auto tx = Make({.outputs = 2});
    const auto packaged = Make();
    Add(tx);
    const COutPoint confirmed{NewCoin()}, missing{OutputOf(tx, 2)};
    // The transaction has outputs 0 and 1. A coin for index 2 in the base must stay hidden, as the
    // mempool alone answers for a txid it holds.
    coins.InsertCoin(missing, UnspentCoin{{5, {}}, 1, false}, false);
    CCoinsViewMemPool view{&coins, *mempool};

    EXPECT_EQ(view.LookupCoin(OutputOf(tx, 1))->nHeight, MEMPOOL_COIN_HEIGHT);
    EXPECT_EQ(view.LookupCoin(confirmed)->nHeight, 1u);
    EXPECT_EQ(view.LookupCoin(missing), std::nullopt);
    EXPECT_EQ(view.LookupCoin(OutputOf(packaged)), std::nullopt);
    EXPECT_EQ(view.NonBaseOutpoints().size(), 1u);

    view.AddPackageTransaction(*packaged);
    EXPECT_TRUE(view.LookupCoin(OutputOf(packaged)));
    EXPECT_EQ(view.NonBaseOutpoints().size(), 2u);
    view.ClearTemporaryCoins();
    EXPECT_FALSE(view.LookupCoin(OutputOf(packaged)));
    EXPECT_TRUE(view.NonBaseOutpoints().empty());
}
