/*
 * Builds the regtest chain up to the last snapshot entry and recomputes, at each height with an
 * entry, the hashes and the transaction count that the parameters hold.
 */
#include "kernel/chain_params.h"
#include "serialize/hash.h"
#include "storage/coin_statistics.h"
#include "test/support/regtest_blocks.h"

#include <gtest/gtest.h>

#include <map>

TEST(SnapshotPoints, RegtestTrustsTheChainThatTestsBuild)
{
    const auto params = MakeRegTestParams({});
    const auto chain = MakeRegtestChain(params->assumeutxoEntries.back().height);
    // No coin is spent on this chain; the coinbase of the genesis block is none.
    std::map<uint256, UnspentCoin> coins;
    for (size_t height = 1; height < chain.size(); ++height) {
        const CTransaction& coinbase = *chain[height].vtx[0];
        coins.emplace(coinbase.GetHash(), UnspentCoin{coinbase.vout[0], static_cast<uint32_t>(height), true});
        const AssumeutxoEntry* entry = params->SnapshotAtHeight(static_cast<int32_t>(height));
        if (!entry) continue;

        DataStream stream;
        // The map yields the coins in the order of their txids, on which the hash depends.
        for (const auto& [txid, coin] : coins) SerializeCoinForHash(stream, {txid, 0}, coin);
        EXPECT_EQ(DoubleSha256(stream), entry->utxoSetHash) << height;
        EXPECT_EQ(chain[height].GetHash(), entry->blockhash) << height;
        // One coinbase per block and that of genesis: 111 at height 110.
        EXPECT_EQ(entry->chainTxCount, height + 1);
    }
}
