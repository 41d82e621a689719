/*
 * Checks the fee estimator by feeding it arrivals and blocks and reading the rates it then gives,
 * and by writing and reading its file. Enter reports an arrival, Removed turns it into the record
 * that a block is made of, and processBlock takes such records. An arrival counts only at the
 * height of the last block processed, so tests begin with an empty block. Load builds a new
 * estimator on the same path, so a flush followed by Load acts as a restart.
 */
#include "policy/fee_estimator.h"

#include "policy/fee_filter_quantizer.h"
#include "primitives/block.h"
#include "serialize/file_streams.h"
#include "serialize/packed_double.h"
#include "system/fast_random.h"
#include "system/files.h"
#include "test/support/temporary_directory.h"
#include "test/unit/system/captured_log.h"
#include "util/paths.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <csignal>
#include <set>
#include <utility>

#include <sys/resource.h>

using namespace std::chrono_literals;

class FeeEstimatorTest : public testing::Test
{
protected:
    std::unique_ptr<CBlockPolicyEstimator> Load(bool accept_stale_file = false) const
    {
        return std::make_unique<CBlockPolicyEstimator>(m_path, accept_stale_file);
    }

    // A transaction that enters at the height and pays for 1,000 virtual bytes. An ordinary one is four times
    // as large.
    static NewMempoolTransactionInfo Enter(CBlockPolicyEstimator& estimator, CAmount feerate, uint32_t height,
                                           size_t signature_size = 4'000)
    {
        // The estimator finds transactions by hash, and the counter in nLockTime gives each one a
        // hash of its own.
        static uint32_t count = 0;
        CMutableTransaction tx;
        tx.nLockTime = ++count;
        tx.vin.emplace_back();
        // Sets the real size, while the size paid for stays at 1,000. The fee in satoshis is thus
        // also the rate per 1,000 virtual bytes.
        tx.vin[0].scriptSig.resize(signature_size);
        NewMempoolTransactionInfo info{.tx = MakeTransactionRef(tx),
                                       .fee = feerate,
                                       .virtual_size = 1'000,
                                       .height = height,
                                       .limits_bypassed = false,
                                       .submitted_in_package = false,
                                       .chainstate_is_current = true,
                                       .has_no_mempool_parents = true};
        estimator.processTransaction(info);
        return info;
    }
    // Changes nothing in the estimator; the transaction stops waiting when the record is passed to
    // processBlock.
    static RemovedMempoolTransactionInfo Removed(const NewMempoolTransactionInfo& info)
    {
        return {info.tx, info.fee, info.virtual_size, info.height};
    }

    // Leaves no room in its block for what pays less.
    static RemovedMempoolTransactionInfo Filler(CAmount feerate = 10'000'000)
    {
        // 1,000,000 bytes outside the witness weigh 4,000,000 units, the limit for a block. It is
        // built once and shared, and it does not pass through processTransaction, so it fills
        // blocks without having waited.
        static const TransactionRef large_tx = [] {
            CMutableTransaction tx;
            tx.vin.emplace_back();
            tx.vin[0].scriptSig.resize(1'000'000);
            return MakeTransactionRef(tx);
        }();
        return {large_tx, feerate, /*virtual_size=*/1'000, /*height=*/0};
    }

    // In every block, one transaction at 8,000 that confirms at once and one at 2,000 that waits 5 blocks.
    static void Learn(CBlockPolicyEstimator& estimator, uint32_t first_height, uint32_t last_height)
    {
        std::vector<NewMempoolTransactionInfo> cheap;
        // Sets the height, without which the first arrivals would not count.
        estimator.processBlock({}, first_height);
        for (uint32_t height = first_height; height < last_height; ++height) {
            std::vector block{Removed(Enter(estimator, 8'000, height))};
            cheap.push_back(Enter(estimator, 2'000, height));
            // With a first height of 100, the fifth cheap one arrives at 104, and the one from 100
            // goes into block 105. The last four still wait when Learn returns.
            if (cheap.size() >= 5) block.push_back(Removed(cheap[cheap.size() - 5]));
            estimator.processBlock(block, height + 1);
        }
    }

    void WriteFile(const std::function<void(AutoFile&)>& write) const
    {
        AutoFile file{OpenFileAtPath(m_path, "wb")};
        write(file);
        // Buffered data may be written only on closing, so a failure can first show here.
        ASSERT_EQ(file.close(), 0);
    }

    const TemporaryDirectory m_folder;
    const std::filesystem::path m_path{m_folder.Path() / "fee_estimates.dat"};
};

TEST_F(FeeEstimatorTest, RatesFollowTheWaitingTime)
{
    const auto estimator = Load();
    FeeEstimateReport report;
    EXPECT_EQ(estimator->EstimateSmartFeeRate(6, &report, false), CFeeRatePerKvB{});
    EXPECT_EQ(report.returnedTarget, 0);

    Learn(*estimator, 100, 300);
    // Within 2 blocks only the 8,000 ones confirm; a target of 6 also leaves time for the 2,000
    // ones with their 5 blocks.
    EXPECT_EQ(estimator->EstimateFeeRate(2), CFeeRatePerKvB{8'000});
    EXPECT_EQ(estimator->EstimateFeeRate(6), CFeeRatePerKvB{2'000});
    EXPECT_EQ(estimator->EstimateSmartFeeRate(1, &report, false), CFeeRatePerKvB{8'000});
    // A target of 1 is answered with the estimate for 2.
    EXPECT_EQ(report.returnedTarget, 2);
    EXPECT_EQ(estimator->EstimateSmartFeeRate(12, &report, false), CFeeRatePerKvB{2'000});
    // Half of 12 is 6, and within 6 blocks the cheap ones already confirm.
    EXPECT_EQ(report.reason, FeeEstimateReason::HALF_ESTIMATE);
    // 199 blocks since the first confirmation.
    EXPECT_EQ(estimator->EstimateSmartFeeRate(1'008, &report, true), CFeeRatePerKvB{2'000});
    EXPECT_EQ(report.desiredTarget, 1'008);
    // The first confirmation came in block 101 and the last block is 300. Half of those 199
    // blocks, rounded down, is the longest target the data bear out.
    EXPECT_EQ(report.returnedTarget, 99);
    // Targets below 1 or above 1,008 give no rate, but the report still repeats what was asked.
    for (const int target : {-1, 0, 1'009}) {
        EXPECT_EQ(estimator->EstimateSmartFeeRate(target, &report, false), CFeeRatePerKvB{});
        EXPECT_EQ(report.desiredTarget, target);
    }
    // The short horizon ends at 12 blocks, and a share of successes cannot exceed 1.
    EXPECT_EQ(estimator->EstimateRawFeeRate(13, 0.5, FeeHorizon::SHORT, nullptr), CFeeRatePerKvB{});
    EXPECT_EQ(estimator->EstimateRawFeeRate(2, 1.1, FeeHorizon::SHORT, nullptr), CFeeRatePerKvB{});
}

TEST_F(FeeEstimatorTest, OrdinaryPaymentsPayFourTimesTheRateOfWhatPaysForAllOfItsSize)
{
    const auto estimator = Load();
    estimator->processBlock({}, 100);
    for (uint32_t height = 100; height < 300; ++height) {
        // Without the large signature the rate of 2,000 is recorded as 4 * 2,000 = 8,000.
        const auto tx = Enter(*estimator, 2'000, height, /*signature_size=*/0);
        estimator->processBlock({Removed(tx)}, height + 1);
    }
    EXPECT_EQ(estimator->EstimateFeeRate(2), CFeeRatePerKvB{8'000});
}

TEST_F(FeeEstimatorTest, NobodySetsThePriceFarAboveWhatIsLeftWaiting)
{
    auto estimator = Load();
    estimator->processBlock({}, 100);
    uint32_t height = 100;
    const auto add_blocks = [&](int count) {
        for (; count > 0; --count) {
            // What is mined pays far more than needed, and the Filler makes every block full, so
            // only what is left waiting can tell the price.
            const auto tx = Enter(*estimator, 1'000'000, height, /*signature_size=*/0);
            estimator->processBlock({Removed(tx), Filler()}, ++height);
        }
    };
    Enter(*estimator, 500'000, height); // no miner takes it
    add_blocks(200);
    EXPECT_EQ(estimator->EstimateSmartFeeRate(6, nullptr, false), CFeeRatePerKvB{10'000});
    for (int i = 0; i < 20; ++i) Enter(*estimator, 40'000, height);
    add_blocks(2);
    // One and a half times what waits, as far as its bucket tells.
    EXPECT_GE(estimator->EstimateSmartFeeRate(6, nullptr, false), CFeeRatePerKvB{57'000});
    // 1.5 * 40,000 is 60,000; the lower bound leaves some 5 percent for the width of a bucket.
    EXPECT_LE(estimator->EstimateSmartFeeRate(6, nullptr, false), CFeeRatePerKvB{60'000});

    // Those still count after a quick start, but not for long.
    const CFeeRatePerKvB rate{estimator->EstimateSmartFeeRate(6, nullptr, false)};
    estimator->FlushOnShutdown();
    estimator = Load();
    // The new estimator has seen no arrivals, so this rate comes from the file. After 30 more
    // blocks it gives no estimate at all.
    EXPECT_EQ(estimator->EstimateSmartFeeRate(6, nullptr, false), rate);
    for (int i = 0; i < 30; ++i) estimator->processBlock({}, ++height);
    EXPECT_EQ(estimator->EstimateSmartFeeRate(6, nullptr, false), CFeeRatePerKvB{});
}

TEST_F(FeeEstimatorTest, WhatWaitsAboveTheUsualPriceTellsNothing)
{
    const auto estimator = Load();
    estimator->processBlock({}, 100);
    // These 500 stay unmined throughout, while those at 10,000 confirm in the next block, so
    // 10,000 is evidently enough.
    for (int i = 0; i < 500; ++i) Enter(*estimator, 1'000'000, 100);
    for (uint32_t height = 100; height < 200; ++height) {
        std::vector block{Filler()};
        for (int i = 0; i < 10; ++i) block.push_back(Removed(Enter(*estimator, 10'000, height)));
        estimator->processBlock(block, height + 1);
    }
    EXPECT_LE(estimator->EstimateSmartFeeRate(6, nullptr, false), CFeeRatePerKvB{10'000});
}

TEST_F(FeeEstimatorTest, NobodyWaitsForHisFeeWhereBlocksHaveRoom)
{
    auto estimator = Load();
    estimator->processBlock({}, 100);
    uint32_t height = 100;
    // Refers to the variable estimator, so it goes on working after the reload below. Each block
    // holds the given others and one small payment, whose 250,000 counts as 1,000,000, the same
    // rate as the stranger's.
    const auto rate_after = [&](int blocks, std::vector<RemovedMempoolTransactionInfo> others) {
        for (; blocks > 0; --blocks) {
            std::vector block{others};
            block.push_back(Removed(Enter(*estimator, 250'000, height, /*signature_size=*/0)));
            estimator->processBlock(block, ++height);
        }
        return estimator->EstimateSmartFeeRate(6, nullptr, false);
    };
    // A stranger's, which miners do not take, and one a block that they do.
    for (int i = 0; i < 20; ++i) Enter(*estimator, 1'000'000, height);
    EXPECT_LE(rate_after(50, {}), CFeeRatePerKvB{10'000});

    // Full blocks cost what those pay who fill them.
    EXPECT_EQ(rate_after(1, {Filler(40'000)}), CFeeRatePerKvB{60'000});
    // The one full block, whose filler paid 40,000, sets 1.5 * 40,000 and keeps that price up for
    // six blocks with room. The seventh lets it fall.
    EXPECT_EQ(rate_after(6, {}), CFeeRatePerKvB{60'000});
    EXPECT_LE(rate_after(1, {}), CFeeRatePerKvB{10'000});

    std::vector<TransactionRef> replaced;
    for (int i = 0; i < 20; ++i) replaced.push_back(Enter(*estimator, 1'000'000, height).tx);
    // Only the two blocks matter here, not the rate. They pass while the 20 wait, and then their
    // owners replace them, which must not count as a sign of scarce room, even after a restart.
    rate_after(2, {});
    for (const TransactionRef& tx : replaced) estimator->ForgetTransaction(tx->GetHash());

    estimator->FlushOnShutdown();
    estimator = Load();
    for (int i = 0; i < 20; ++i) Enter(*estimator, 1'000'000, height);
    // Checks after each block, as a rise might last for just a few of them.
    for (int i = 0; i < 10; ++i) ASSERT_LE(rate_after(1, {}), CFeeRatePerKvB{10'000}) << i;
}

TEST_F(FeeEstimatorTest, EmptyBlocksRaiseNoPrice)
{
    const auto estimator = Load();
    estimator->processBlock({}, 100);
    std::vector<RemovedMempoolTransactionInfo> waiting;
    for (uint32_t height = 100; height < 300; ++height) {
        for (int i = 0; i < 3; ++i) waiting.push_back(Removed(Enter(*estimator, 10'000, height)));
        waiting.push_back(Filler());
        // Only every tenth block takes anything. What arrives at 101 confirms in block 111, ten
        // blocks later, though its rate was not the reason for the wait.
        const bool is_empty = height % 10 != 0;
        estimator->processBlock(
            is_empty ? std::vector<RemovedMempoolTransactionInfo>{} : std::exchange(waiting, {}), height + 1);
        ASSERT_LE(estimator->EstimateSmartFeeRate(6, nullptr, false), CFeeRatePerKvB{10'000}) << height;
    }
}

TEST_F(FeeEstimatorTest, CheapTimesLongAgoAreNoExampleWhereTooManyWait)
{
    const auto estimator = Load();
    estimator->processBlock({}, 100);
    std::vector<uint256> waiting;
    for (uint32_t height = 100; height < 180; ++height) {
        std::vector block{Filler()};
        for (int i = 0; i < 8; ++i) {
            // For 40 blocks 10,000 is enough. From 140 on all pay 50,000, and yet half of them,
            // four a block, are left waiting.
            const bool is_busy = height >= 140;
            const auto tx = Enter(*estimator, is_busy ? 50'000 : 10'000, height);
            if (is_busy && i % 2 == 0) {
                waiting.push_back(tx.tx->GetHash());
            } else {
                block.push_back(Removed(tx));
            }
        }
        estimator->processBlock(block, height + 1);
        // Their owners replace them.
        if (waiting.size() <= 32) continue;
        // The ninth busy block brings the number to 36, and dropping the four oldest holds it at
        // 32 from then on.
        for (int i = 0; i < 4; ++i) estimator->ForgetTransaction(waiting[i]);
        waiting.erase(waiting.begin(), waiting.begin() + 4);
    }
    // The price follows the crowd, 1.5 * 50,000 = 75,000 less up to a bucket's width, and not the
    // cheap blocks before it.
    EXPECT_GE(estimator->EstimateSmartFeeRate(6, nullptr, false), CFeeRatePerKvB{71'000});
    EXPECT_LE(estimator->EstimateSmartFeeRate(6, nullptr, false), CFeeRatePerKvB{75'000});
}

TEST_F(FeeEstimatorTest, DetailsTellWhichRatesPassAndFail)
{
    const auto estimator = Load();
    Learn(*estimator, 100, 300);
    FeeEstimateDetail detail;
    // Nearly all must confirm within 2 blocks, so the ranges part between the two rates that Learn
    // uses: 8,000 passes and 2,000 fails.
    estimator->EstimateRawFeeRate(2, 0.95, FeeHorizon::SHORT, &detail);
    EXPECT_GT(detail.pass.startRange, 2'000);
    EXPECT_GE(detail.pass.endRange, 20'000);
    EXPECT_DOUBLE_EQ(detail.pass.withinTarget, detail.pass.totalConfirmed);
    EXPECT_LE(detail.fail.startRange, 2'000);
    EXPECT_EQ(detail.fail.withinTarget, 0);
    // They arrived at 296, 297 and 298; the one from 299 has waited for a single block.
    EXPECT_EQ(detail.fail.inMempool, 3); // those that wait for two blocks or more
    EXPECT_EQ(detail.scale, 1u);
}

TEST_F(FeeEstimatorTest, OnlyTellingTransactionsAreTracked)
{
    const auto estimator = Load();
    estimator->processBlock({}, 10);
    auto info = Enter(*estimator, 1'000, 10);
    // ForgetTransaction returns true just for what is tracked, so the tests use it as a probe. It
    // also ends the tracking, hence the false on the second call.
    EXPECT_TRUE(estimator->ForgetTransaction(info.tx->GetHash()));
    EXPECT_FALSE(estimator->ForgetTransaction(info.tx->GetHash()));
    // Arrives at height 9 while the estimator stands at 10.
    EXPECT_FALSE(estimator->ForgetTransaction(Enter(*estimator, 1'000, 9).tx->GetHash()));
    for (bool NewMempoolTransactionInfo::*flag :
         {&NewMempoolTransactionInfo::limits_bypassed, &NewMempoolTransactionInfo::submitted_in_package,
          &NewMempoolTransactionInfo::chainstate_is_current,
          &NewMempoolTransactionInfo::has_no_mempool_parents}) {
        // Flips one flag at a time and restores it afterwards, so each refusal is due to that flag
        // alone.
        info.*flag = !(info.*flag);
        estimator->processTransaction(info);
        EXPECT_FALSE(estimator->ForgetTransaction(info.tx->GetHash()));
        info.*flag = !(info.*flag);
    }
}

TEST_F(FeeEstimatorTest, TransactionsThatLeaveUnminedCountAsFailed)
{
    const auto estimator = Load();
    Learn(*estimator, 100, 130);
    // The five cheap ones that still wait, and another ten that never make it.
    for (int i = 0; i < 10; ++i) Enter(*estimator, 2'000, 130);
    // At 160 the youngest have waited 30 blocks and the oldest 34, all more than one period of 24
    // and less than two.
    for (uint32_t height = 131; height <= 160; ++height) estimator->processBlock({}, height);
    estimator->FlushUnconfirmed();
    FeeEstimateDetail detail;
    estimator->EstimateRawFeeRate(1, 1.0, FeeHorizon::LONG, &detail);
    // The ten entered here and the four that Learn leaves waiting.
    EXPECT_EQ(detail.fail.leftMempool, 14); // one period of 24 blocks has passed for all of them
    EXPECT_EQ(detail.fail.inMempool, 0);
}

TEST_F(FeeEstimatorTest, WhatAnyBlockConfirmsNoLongerWaits)
{
    const auto estimator = Load();
    estimator->processBlock({}, 10);
    const auto info = Enter(*estimator, 1'000, 10);
    estimator->processBlock({}, 11); // loses against the next
    // A second block at height 11 brings no new height, but what it confirms must still stop being
    // tracked.
    estimator->processBlock({Removed(info)}, 11);
    EXPECT_FALSE(estimator->ForgetTransaction(info.tx->GetHash()));
}

TEST_F(FeeEstimatorTest, AnImpossibleHeightIsForgotten)
{
    const auto estimator = Load();
    Learn(*estimator, 100, 300);
    estimator->processBlock({}, 1'000'000); // as out of a damaged file
    estimator->processBlock({}, 301);       // may be a node that catches up
    // One block at a lower height does not convince the estimator, so an arrival at 301 does not
    // count yet. Block 302, which follows on 301, does, and arrivals at 302 are tracked again.
    EXPECT_FALSE(estimator->ForgetTransaction(Enter(*estimator, 1'000, 301).tx->GetHash()));
    estimator->processBlock({Removed(Enter(*estimator, 1'000, 301))}, 302);
    EXPECT_TRUE(estimator->ForgetTransaction(Enter(*estimator, 1'000, 302).tx->GetHash()));
}

TEST_F(FeeEstimatorTest, TheFileRestoresWhatWasLearned)
{
    auto estimator = Load();
    estimator->FlushFeeEstimates();
    const std::string fresh{ReadWholeFile(m_path).second};
    EXPECT_EQ(fresh.size(), 247'985u);
    // The length is passed explicitly because the literal contains zero bytes.
    EXPECT_EQ(fresh.substr(0, 8), std::string("\x8c\x49\x02\0\0\0\0\0", 8));

    Learn(*estimator, 100, 300);
    estimator->FlushOnShutdown();
    FeeEstimateDetail before, after;
    // Taken after the flush, so that anything the shutdown changes in the estimator is part of
    // both sides of the comparison.
    const CFeeRatePerKvB rate{estimator->EstimateRawFeeRate(6, 0.95, FeeHorizon::MEDIUM, &before)};
    estimator = Load();
    EXPECT_EQ(estimator->EstimateRawFeeRate(6, 0.95, FeeHorizon::MEDIUM, &after), rate);
    EXPECT_EQ(after.pass.withinTarget, before.pass.withinTarget);
    EXPECT_EQ(estimator->EstimateSmartFeeRate(12, nullptr, false), rate);
}

TEST_F(FeeEstimatorTest, AFailedWriteLeavesTheOldFile)
{
    auto estimator = Load();
    Learn(*estimator, 100, 300);
    estimator->FlushFeeEstimates();
    const CFeeRatePerKvB rate{estimator->EstimateFeeRate(6)};

    const CapturedLog log;
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    // Well below the 247,985 bytes of even a fresh file, so the write breaks off midway. Only the
    // soft limit drops; with the hard one kept, it can be raised again.
    const rlimit small{100'000, limit.rlim_max};
    // Writing past the limit raises SIGXFSZ, which by default ends the process. Ignored, it turns
    // into an ordinary write error.
    const auto old_handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    estimator->FlushFeeEstimates();
    // Restored before any check, as the limit holds for the whole process. The limit goes first,
    // so that no write meets it with the old handler back in place.
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, old_handler);

    EXPECT_TRUE(log.Shows("Failed to write fee estimates to " + m_path.string()));
    EXPECT_EQ(Load()->EstimateFeeRate(6), rate);
}

TEST_F(FeeEstimatorTest, OldFilesAreNotTrusted)
{
    const auto estimator = Load();
    Learn(*estimator, 100, 300);
    estimator->FlushFeeEstimates();
    const auto rate_after = [&](std::chrono::minutes age, bool accept_stale) {
        // Ages the file by its modification time. The moment until Load adds to the age, which the
        // minute below 61 hours leaves room for.
        std::filesystem::last_write_time(m_path, std::filesystem::file_time_type::clock::now() - age);
        return Load(accept_stale)->EstimateFeeRate(6);
    };
    EXPECT_EQ(rate_after(60h + 59min, false), CFeeRatePerKvB{2'000});
    EXPECT_EQ(rate_after(61h, false), CFeeRatePerKvB{});
    EXPECT_EQ(rate_after(61h, true), CFeeRatePerKvB{2'000});
}

TEST_F(FeeEstimatorTest, SenselessFilesAreRefused)
{
    // The defaults make a file that is accepted, and each case spoils it in one respect. The
    // longest target is rows times scale: 12 * 1 here, but 43 * 24 = 1,032 in the case that
    // exceeds 1,008.
    struct Content {
        int32_t version{149'900};
        uint32_t best_seen{100}, first{10}, best{90};
        std::vector<double> boundaries{1'000, 2'000};
        double decay{0.9};
        uint32_t scale{1};
        uint32_t rows{12}, failure_rows{12};
        size_t row_size{2};
        // A sum of 2,002 for 2 transactions averages 1,001, above the first boundary of 1,000. Nor
        // can 3 have confirmed in time where 2 confirmed at all.
        double feerate_sum{0}, confirmed{0}, confirmed_in_time{0}; // of the first bucket

        void Write(AutoFile& file) const
        {
            file << version << int32_t{0} << best_seen << first << best;
            WriteDoubles(file, boundaries);
            // The three horizons are written alike, so a wrong value appears in each of them.
            for (int horizon = 0; horizon < 3; ++horizon) {
                const auto write_row = [&](double first_bucket) {
                    std::vector<double> row(row_size);
                    row[0] = first_bucket;
                    WriteDoubles(file, row);
                };
                file << PackDouble(decay) << scale;
                write_row(feerate_sum);
                write_row(confirmed);
                // Two tables in the same form, a count and then that many rows: first what
                // confirmed in time, then the failures, here all zero.
                for (const auto& [count, value] : {std::pair{rows, confirmed_in_time}, {failure_rows, 0.0}}) {
                    WriteCompactSize(file, count);
                    for (uint32_t i = 0; i < count; ++i) write_row(value);
                }
            }
        }
    };
    const struct {
        Content content;
        const char* message;
    } cases[]{
        {{.version = 149'901}, "File version (149901) too high to be read."},
        {{.version = 149'899}, "Incompatible old fee estimation data (non-fatal). Version: 149899"},
        {{.first = 91}, "Historical block range for estimates is invalid"},
        {{.best = 101}, "Historical block range for estimates is invalid"},
        {{.boundaries = {1}}, "Must have between 2 and 1000 feerate buckets"},
        {{.boundaries = std::vector<double>(1'001)}, "Must have between 2 and 1000 feerate buckets"},
        {{.decay = 1}, "Decay must be between 0 and 1 (non-inclusive)"},
        {{.scale = 0}, "Scale must be non-zero"},
        {{.scale = 24, .rows = 43},
         "file.  Must maintain estimates for between 1 and 1008 (one week) confirms"},
        {{.failure_rows = 11}, "Mismatch in confirms tracked for failures"},
        {{.row_size = 3}, "Mismatch in feerate average bucket count"},
        {{.feerate_sum = 2'002, .confirmed = 2}, "Averages contradict each other"},
        {{.feerate_sum = std::nan("")}, "Averages contradict each other"},
        {{.feerate_sum = 2'000, .confirmed = 2, .confirmed_in_time = 3}, "Averages contradict each other"},
    };
    for (const auto& test : cases) {
        WriteFile([&](AutoFile& file) { test.content.Write(file); });
        const CapturedLog log;
        // A refused file leaves the estimator with its own 1,008; values taken from the file would
        // give 12.
        EXPECT_EQ(Load()->MaxTrackedTarget(FeeHorizon::LONG), 1'008u);
        EXPECT_TRUE(log.Shows(test.message)) << log.Text();
        // An old version is reported but is not a failed read.
        EXPECT_EQ(log.Shows("Failed to read fee estimates"), test.content.version != 149'899);
    }

    // A rate above the last boundary belongs to the last bucket.
    WriteFile([](AutoFile& file) { Content{}.Write(file); });
    const auto estimator = Load();
    EXPECT_EQ(estimator->MaxTrackedTarget(FeeHorizon::LONG), 12u);
    // The file names 100 as the best height seen, so learning goes on at 101.
    estimator->processBlock({}, 101);
    for (uint32_t height = 101; height < 150; ++height) {
        const auto tx = Enter(*estimator, 5'000, height);
        estimator->processBlock({Removed(tx)}, height + 1);
    }
    FeeEstimateDetail detail;
    // The bucket ends at 2,000, but the estimate is the average of what was really paid, 5,000.
    EXPECT_EQ(estimator->EstimateRawFeeRate(2, 0.9, FeeHorizon::SHORT, &detail), CFeeRatePerKvB{5'000});
    EXPECT_EQ(detail.pass.startRange, 1'000);
    EXPECT_EQ(detail.pass.endRange, 2'000);
}

TEST(FeeFilterQuantizer, RatesFallIntoFewClasses)
{
    // A fixed sequence makes every run draw the same choices.
    FastRandomGenerator random{/*deterministic=*/true};
    FeeFilterQuantizer quantizer{1'000, random};
    const auto results = [&](CAmount feerate) {
        std::set<CAmount> seen;
        // With 100 draws, both neighbours of a rate that lies between two classes turn up.
        for (int i = 0; i < 100; ++i) seen.insert(quantizer.Round(feerate));
        return seen;
    };
    EXPECT_EQ(results(0), std::set<CAmount>{0});
    // A rate goes at random to the first class not below it or to the one before. The classes
    // start with 0, 500 and 550, so 500 gives 0 or 500, and 501 gives 500 or 550.
    EXPECT_EQ(results(500), (std::set<CAmount>{0, 500}));
    EXPECT_EQ(results(501), (std::set<CAmount>{500, 550}));
    // Above the last class there is no choice left, and every draw gives that class.
    EXPECT_EQ(results(20'000'000).size(), 1u);
    EXPECT_GT(*results(20'000'000).begin(), 9'000'000);
}
