#pragma once

#include "kernel/validation_signals.h"
#include "policy/fee_confirm_stats.h"
#include "policy/fee_estimate.h"
#include "policy/fee_rate.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <vector>

class ArgsManager;
class AutoFile;

// Learns from the mempool and the blocks how long transactions wait at which fee rate, and estimates the rate
// for a wanted time.
//
// Every operation may be called from any thread. A rate of 0 means that there is no estimate. What was
// learned is kept in a file; no trouble with that file is an error.
class CBlockPolicyEstimator final : public CValidationInterface
{
public:
    // Loads the file, unless it is too old.
    CBlockPolicyEstimator(std::filesystem::path file_path, bool accept_stale_file);
    CBlockPolicyEstimator(const CBlockPolicyEstimator&) = delete;
    CBlockPolicyEstimator& operator=(const CBlockPolicyEstimator&) = delete;

    // The rate with which a transaction confirms within the target, in blocks; `report` may be null. A
    // conservative estimate also asks the longer past.
    CFeeRatePerKvB EstimateSmartFeeRate(int target, FeeEstimateReport* report, bool conservative) const;
    // From one horizon alone, for a wanted share of successes; `detail` may be null.
    CFeeRatePerKvB EstimateRawFeeRate(int target, double success_threshold, FeeHorizon horizon,
                                      FeeEstimateDetail* detail) const;
    CFeeRatePerKvB EstimateFeeRate(int target) const;
    unsigned MaxTrackedTarget(FeeHorizon horizon) const;

    // Counts all transactions that still wait as failed, so that they are not forgotten.
    void FlushUnconfirmed();
    void FlushFeeEstimates();
    void FlushOnShutdown();

    // False, after a line in the log, when that failed; reading then changes nothing.
    bool Write(AutoFile& file) const;
    bool Read(AutoFile& file);

    void processTransaction(const NewMempoolTransactionInfo& info);
    void processBlock(const std::vector<RemovedMempoolTransactionInfo>& removed, uint32_t height);
    // False when the transaction was not tracked.
    bool ForgetTransaction(const uint256& txid);

    void TransactionAddedToMempool(const NewMempoolTransactionInfo& info, uint64_t sequence) override;
    void TransactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason reason,
                                       uint64_t sequence) override;
    void MempoolTransactionsRemovedForBlock(const std::vector<RemovedMempoolTransactionInfo>& removed,
                                            uint32_t height) override;

private:
    struct TrackedTxInfo {
        uint32_t entryHeight;
        uint32_t bucketIndex;
    };
    struct Statistics {
        explicit Statistics(FeeBuckets fee_buckets);
        // In the order of the file.
        std::array<FeeConfirmStats*, 3> Horizons()
        {
            return {&medium_horizon, &short_horizon, &long_horizon};
        }

        const FeeBuckets buckets;
        FeeConfirmStats medium_horizon;
        FeeConfirmStats short_horizon;
        FeeConfirmStats long_horizon;
    };

    const FeeConfirmStats& StatsOf(FeeHorizon horizon) const REQUIRES(m_mutex);
    void LoadFile(bool accept_stale_file);

    bool RemoveTracked(const uint256& txid, bool in_block) REQUIRES(m_mutex);
    bool processBlockTx(uint32_t height, const RemovedMempoolTransactionInfo& removed) REQUIRES(m_mutex);
    uint32_t RecordedBlockSpan() const REQUIRES(m_mutex);
    uint32_t HistoricalBlockSpan() const REQUIRES(m_mutex);
    uint32_t MaxUsableTarget() const REQUIRES(m_mutex);
    double EstimateCombinedFeeRate(uint32_t target, double threshold, bool check_shorter,
                                   FeeEstimateDetail& detail) const REQUIRES(m_mutex);
    double EstimateConservativeFeeRate(uint32_t double_target, FeeEstimateDetail& detail) const
        REQUIRES(m_mutex);

    const std::filesystem::path m_file_path;

    mutable Mutex m_mutex;
    uint32_t nBestSeenHeight GUARDED_BY(m_mutex){0};
    // Of the first block of this run that confirmed a tracked transaction.
    uint32_t firstRecordedHeight GUARDED_BY(m_mutex){0};
    uint32_t historicalFirst GUARDED_BY(m_mutex){0}; // the blocks behind the file's statistics
    uint32_t historicalBest GUARDED_BY(m_mutex){0};
    std::map<uint256, TrackedTxInfo> trackedByTxid GUARDED_BY(m_mutex);
    uint32_t trackedSinceBlock GUARDED_BY(m_mutex){0};
    uint32_t untrackedSinceBlock GUARDED_BY(m_mutex){0};
    double m_rate_left_waiting GUARDED_BY(m_mutex){0}; // by the last block that was not empty
    uint32_t m_last_full_block GUARDED_BY(m_mutex){0}; // its height
    std::unique_ptr<Statistics> m_statistics GUARDED_BY(m_mutex);
};

std::filesystem::path FeeEstimatesPath(const ArgsManager& args);
