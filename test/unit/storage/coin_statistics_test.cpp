/*
 * Checks the totals and set hashes that ComputeUTXOStats draws from a coins database held in
 * memory. The fixture adds the genesis header to the block tree, and each flush names genesis as
 * the best block of the coins, so the results are those of height 0. Coins go in through a cache
 * and Flush, and the results are compared with values built by hand or with a running MuHash.
 */
#include "storage/coin_statistics.h"

#include "crypto/muhash.h"
#include "serialize/hash.h"
#include "storage/coins_database.h"
#include "test/unit/storage/block_storage_fixture.h"
#include "util/hex.h"

namespace {

class CoinStatisticsTest : public BlockStorageTest
{
protected:
    CoinStatisticsTest()
    {
        manager->m_tree.AddHeader(params->genesis);
        Flush([](CCoinsViewCache&) {});
    }

    void Flush(const auto& change)
    {
        CCoinsViewCache cache{&coins};
        change(cache);
        // The best block goes down together with the coins, so it is set before the flush. An
        // empty change still records it, which is how the constructor prepares a database without
        // coins.
        cache.SetBestBlock(params->genesis.GetHash());
        ASSERT_TRUE(cache.FlushToBase());
    }

    // Outputs 0 and 2 of one transaction, a coinbase of height 5.
    void AddCoins(CAmount first, CAmount second)
    {
        Flush([&](CCoinsViewCache& cache) {
            cache.InsertCoin({TXID, 0}, {CTxOut{first, CScript{} << OP_1}, 5, true}, true);
            // Only output 0 has the coinbase flag, which makes the height codes 5 * 2 + 1 = 11 and
            // 5 * 2 = 10.
            cache.InsertCoin({TXID, 2}, {CTxOut{second, {}}, 5, false}, true);
        });
    }

    static constexpr uint256 TXID{"1122334455667788990011223344556677889900112233445566778899001122"};
    CCoinsViewDB coins{
        {.directory = "coins", .cache_size = 1 << 20, .in_memory = true, .use_obfuscation = true}, {}};
};

TEST_F(CoinStatisticsTest, CountsAndHashesEveryCoin)
{
    AddCoins(7, 1);
    const std::optional<CoinStatsRecord> stats =
        ComputeUTXOStats(UtxoSetHashKind::SERIALIZED, coins, *manager);
    ASSERT_TRUE(stats);
    EXPECT_EQ(stats->height, 0);
    EXPECT_EQ(stats->block_hash, params->genesis.GetHash());
    EXPECT_EQ(stats->transactions, 1);
    EXPECT_EQ(stats->outputs, 2);
    EXPECT_EQ(stats->coin_count, 2);
    // A coin counts 50 fixed bytes plus its script: 50 + 1 for OP_1 and 50 + 0 for the empty
    // script.
    EXPECT_EQ(stats->bogo_size, 101);
    EXPECT_EQ(stats->total_amount, 8);

    const std::string txid = "2211009988776655443322110099887766554433221100998877665544332211";
    // Each coin is hashed as txid, output number, height code, amount, script length and script.
    // Integers are little-endian, so height code 11 becomes 0b000000, and the txid is in memory
    // order, the reverse of its text.
    const std::string preimages = txid +
                                  "00000000"
                                  "0b000000"
                                  "0700000000000000"
                                  "01"
                                  "51" +
                                  txid +
                                  "02000000"
                                  "0a000000"
                                  "0100000000000000"
                                  "00";
    EXPECT_EQ(stats->set_hash, DoubleSha256(*TryParseHexBytes(preimages)));
}

TEST_F(CoinStatisticsTest, TheMultisetHashKnowsNoOrder)
{
    const auto set_hash = [&] {
        return ComputeUTXOStats(UtxoSetHashKind::MUHASH, coins, *manager)->set_hash;
    };
    const uint256 of_nothing = set_hash();
    AddCoins(7, 1);

    MultisetHash3072 muhash;
    Flush([&](CCoinsViewCache& cache) {
        // The first txid byte wraps at 256, so numbers 0, 256 and 512 share a txid and lie
        // together in the database. The walk there meets the coins in another order than this
        // loop.
        for (uint32_t i = 0; i < 10'000; ++i) {
            const UnspentCoin coin{CTxOut{i, {}}, 4, false};
            uint256 txid;
            *txid.data() = static_cast<unsigned char>(i);
            MuHashInsertCoin(muhash, {txid, i}, coin);
            cache.InsertCoin({txid, i}, UnspentCoin{coin}, false);
        }
    });
    const UnspentCoin extra{CTxOut{3, {}}, 9, false};
    MuHashInsertCoin(muhash, {TXID, 2}, *coins.LookupCoin({TXID, 2}));
    // A coin that is inserted and later removed cancels out, and output 2 going in before output 0
    // makes no difference either.
    MuHashInsertCoin(muhash, {TXID, 1}, extra);
    MuHashInsertCoin(muhash, {TXID, 0}, *coins.LookupCoin({TXID, 0}));
    MuHashRemoveCoin(muhash, {TXID, 1}, extra);
    uint256 running;
    muhash.Finalize(running.data());
    EXPECT_EQ(set_hash(), running);
    EXPECT_NE(set_hash(), of_nothing);
}

TEST_F(CoinStatisticsTest, AnOverflowingSumIsNone)
{
    // Each amount fits into 64 signed bits, whose limit is about 9.22e18, but their sum of 1.8e19
    // does not. Only the total is lost then; the count of outputs stays.
    AddCoins(9'000'000'000'000'000'000, 9'000'000'000'000'000'000);
    const std::optional<CoinStatsRecord> stats = ComputeUTXOStats(UtxoSetHashKind::NONE, coins, *manager);
    ASSERT_TRUE(stats);
    EXPECT_FALSE(stats->total_amount);
    EXPECT_EQ(stats->outputs, 2);
    EXPECT_TRUE(stats->set_hash.IsNull());
    // An exception from the callback ends the computation and reaches the caller.
    const auto stop = [] { throw std::runtime_error("stop"); };
    EXPECT_THROW(ComputeUTXOStats(UtxoSetHashKind::NONE, coins, *manager, stop), std::runtime_error);
}

} // namespace
