#include "policy/fee_estimator.h"

#include "common/args.h"
#include "logging/logger.h"
#include "primitives/block.h"
#include "serialize/file_streams.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/paths.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <exception>
#include <functional>
#include <stdexcept>
#include <utility>

namespace {

constexpr FeeHorizonShape MEDIUM_SHAPE{
    .periods = 24, .scale = 2, .decay = 0.9952, .sufficient_transactions = 0.1};
constexpr FeeHorizonShape SHORT_SHAPE{
    .periods = 12, .scale = 1, .decay = 0.962, .sufficient_transactions = 0.5};
constexpr FeeHorizonShape LONG_SHAPE{
    .periods = 42, .scale = 24, .decay = 0.99931, .sufficient_transactions = 0.1};

// Shares of transactions that must have confirmed within half the target, the target and twice the target.
constexpr double HALF_SUCCESS = 0.60;
constexpr double FULL_SUCCESS = 0.85;
constexpr double DOUBLE_SUCCESS = 0.95;

// Blocks after which the statistics of a file say nothing about the present.
constexpr uint32_t OLDEST_USABLE_HISTORY = 6 * 1'008;
constexpr std::chrono::hours MAX_FILE_AGE{60};
// No chain is reorganised as deeply as that: the height came out of a damaged file.
constexpr uint32_t IMPOSSIBLE_REORGANISATION = 100;

// What wallets pay for 1,000 virtual bytes when there is no estimate.
constexpr double USUAL_FEERATE = 10'000;
// Whoever waits for so many blocks is left waiting.
constexpr uint32_t NEXT_BLOCKS = 2;
// Nobody needs to pay so many times what others pay who are left waiting.
constexpr double SAFE_FACTOR = 1.5;
// Bytes for which even the smallest miner has room in his blocks.
constexpr int64_t ROOM_IN_ANY_BLOCK = 1'000'000;
// In a rush, too, there are blocks that hold little; so many of them in a row end it.
constexpr uint32_t BLOCKS_BETWEEN_FULL_ONES = 6;

constexpr int32_t FILE_VERSION = 149'900;
constexpr size_t MAX_BUCKETS_IN_FILE = 1'000;

// What an ordinary payment must pay for the same chance: blocks are filled by plain size, but ordinary
// payments are charged for a quarter of theirs.
double FeerateOf(const CTransaction& tx, CAmount fee, int64_t charged_size)
{
    const bool pays_for_most = WITNESS_SCALE_FACTOR * 2 * charged_size >= TransactionWeight(tx);
    const CFeeRatePerKvB rate{fee, static_cast<uint32_t>(charged_size)};
    return static_cast<double>(rate.FeePerKvB()) * (pays_for_most ? WITNESS_SCALE_FACTOR : 1);
}

// The rate from which on a block's payments fill the room that any block has: nobody needs more to get in. 0
// where they leave some of it, so that nobody waits for his fee.
double RateThatFillsBlock(const std::vector<RemovedMempoolTransactionInfo>& block)
{
    std::vector<std::pair<double, int64_t>> rates_and_sizes;
    for (const RemovedMempoolTransactionInfo& tx : block) {
        rates_and_sizes.emplace_back(FeerateOf(*tx.tx, tx.fee, tx.virtual_size),
                                     TransactionWeight(*tx.tx) / WITNESS_SCALE_FACTOR);
    }
    std::ranges::sort(rates_and_sizes, std::greater{});
    int64_t room = ROOM_IN_ANY_BLOCK;
    for (const auto& [rate, size] : rates_and_sizes) {
        room -= size;
        if (room <= 0) return rate;
    }
    return 0;
}

// Keeps the higher of two estimates, with its detail.
bool TakeIfHigher(double& estimate, FeeEstimateDetail& detail, double other,
                  const FeeEstimateDetail& other_detail)
{
    if (other <= estimate) return false;
    estimate = other;
    detail = other_detail;
    return true;
}

CFeeRatePerKvB RoundEstimate(double feerate)
{
    return feerate < 0 ? CFeeRatePerKvB{} : CFeeRatePerKvB{std::llround(feerate)};
}

} // namespace

CBlockPolicyEstimator::Statistics::Statistics(FeeBuckets fee_buckets)
    : buckets{std::move(fee_buckets)}, medium_horizon{buckets, MEDIUM_SHAPE},
      short_horizon{buckets, SHORT_SHAPE}, long_horizon{buckets, LONG_SHAPE}
{
}

CBlockPolicyEstimator::CBlockPolicyEstimator(std::filesystem::path file_path, bool accept_stale_file)
    : m_file_path{std::move(file_path)}, m_statistics{std::make_unique<Statistics>(FeeBuckets{})}
{
    LoadFile(accept_stale_file);
}

// Events.

void CBlockPolicyEstimator::TransactionAddedToMempool(const NewMempoolTransactionInfo& info, uint64_t)
{
    processTransaction(info);
}

void CBlockPolicyEstimator::TransactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason,
                                                          uint64_t)
{
    ForgetTransaction(tx->GetHash());
}

void CBlockPolicyEstimator::MempoolTransactionsRemovedForBlock(
    const std::vector<RemovedMempoolTransactionInfo>& removed, uint32_t height)
{
    processBlock(removed, height);
}

void CBlockPolicyEstimator::processTransaction(const NewMempoolTransactionInfo& info)
{
    const UniqueLock lock{m_mutex};
    const uint256& txid = info.tx->GetHash();
    if (trackedByTxid.contains(txid)) {
        LOG_DEBUG(LogCategory::ESTIMATEFEE, "Blockpolicy error mempool tx %s already being tracked\n",
                  txid.ToString());
        return;
    }
    // While blocks are disconnected, or still to be processed, waiting times would be wrong.
    if (info.height != nBestSeenHeight) return;
    // Nor does it tell anything when the fee alone did not decide.
    if (info.limits_bypassed || info.submitted_in_package || !info.chainstate_is_current ||
        !info.has_no_mempool_parents) {
        ++untrackedSinceBlock;
        return;
    }
    ++trackedSinceBlock;
    const double feerate = FeerateOf(*info.tx, info.fee, info.virtual_size);
    const uint32_t bucket = m_statistics->medium_horizon.AddUnconfirmed(info.height, feerate);
    m_statistics->short_horizon.AddUnconfirmed(info.height, feerate);
    m_statistics->long_horizon.AddUnconfirmed(info.height, feerate);
    trackedByTxid.emplace(txid, TrackedTxInfo{info.height, bucket});
}

bool CBlockPolicyEstimator::ForgetTransaction(const uint256& txid)
{
    const UniqueLock lock{m_mutex};
    // Where blocks have room, nobody leaves because of his fee.
    return RemoveTracked(txid, /*in_block=*/m_rate_left_waiting == 0);
}

bool CBlockPolicyEstimator::RemoveTracked(const uint256& txid, bool in_block)
{
    const auto found = trackedByTxid.find(txid);
    if (found == trackedByTxid.end()) return false;
    const auto [entry_height, bucket] = found->second;
    for (FeeConfirmStats* stats : m_statistics->Horizons()) {
        stats->removeTx(entry_height, nBestSeenHeight, bucket, in_block);
    }
    trackedByTxid.erase(found);
    return true;
}

void CBlockPolicyEstimator::processBlock(const std::vector<RemovedMempoolTransactionInfo>& removed,
                                         uint32_t height)
{
    const UniqueLock lock{m_mutex};
    // While a node catches up, its blocks take nothing out of the mempool.
    if (!removed.empty() && height + IMPOSSIBLE_REORGANISATION < nBestSeenHeight) {
        while (!trackedByTxid.empty()) RemoveTracked(trackedByTxid.begin()->first, /*in_block=*/true);
        nBestSeenHeight = height - 1;
        firstRecordedHeight = 0;
    }
    // A height seen before belongs to a reorganisation. How long its transactions waited says nothing, but
    // they no longer do.
    if (height <= nBestSeenHeight) {
        for (const RemovedMempoolTransactionInfo& tx : removed) {
            RemoveTracked(tx.tx->GetHash(), /*in_block=*/true);
        }
        return;
    }
    // Before the removals, whose waiting times end with this block.
    nBestSeenHeight = height;
    for (FeeConfirmStats* stats : m_statistics->Horizons()) {
        stats->ClearCurrentBlock(height);
        stats->UpdateMovingAverages();
    }
    const auto counted = std::ranges::count_if(
        removed, [&](const auto& tx) REQUIRES(m_mutex) { return processBlockTx(height, tx); });
    if (firstRecordedHeight == 0 && counted > 0) {
        firstRecordedHeight = nBestSeenHeight;
        LOG_DEBUG(LogCategory::ESTIMATEFEE, "Blockpolicy first recorded height %u\n", firstRecordedHeight);
    }
    LOG_DEBUG(
        LogCategory::ESTIMATEFEE,
        "Blockpolicy estimates updated by %u of %u block txs, since last block %u of %u tracked, mempool map "
        "size %u, max target %u from %s\n",
        counted, removed.size(), trackedSinceBlock, trackedSinceBlock + untrackedSinceBlock,
        trackedByTxid.size(), MaxUsableTarget(),
        HistoricalBlockSpan() > RecordedBlockSpan() ? "historical" : "current");
    trackedSinceBlock = 0;
    untrackedSinceBlock = 0;
    // An empty block leaves people waiting whatever they pay.
    if (counted == 0) return;
    // Nor does anybody wait for his fee whom miners do not take although there is room.
    double highest = RateThatFillsBlock(removed);
    if (highest > 0) {
        m_last_full_block = height;
    } else if (height - m_last_full_block <= BLOCKS_BETWEEN_FULL_ONES) {
        highest = m_rate_left_waiting;
    }
    m_rate_left_waiting =
        std::min(highest, m_statistics->short_horizon.RateLeftWaiting(NEXT_BLOCKS, height,
                                                                      /*those_who_left=*/false));
}

bool CBlockPolicyEstimator::processBlockTx(uint32_t height, const RemovedMempoolTransactionInfo& removed)
{
    if (!RemoveTracked(removed.tx->GetHash(), /*in_block=*/true)) return false;
    const auto blocks_to_confirm = static_cast<int32_t>(height - removed.height);
    if (blocks_to_confirm <= 0) {
        LOG_DEBUG(LogCategory::ESTIMATEFEE, "Blockpolicy error Transaction had negative blocksToConfirm\n");
        return false;
    }
    const double feerate = FeerateOf(*removed.tx, removed.fee, removed.virtual_size);
    for (FeeConfirmStats* stats : m_statistics->Horizons()) {
        stats->RecordConfirmed(blocks_to_confirm, feerate);
    }
    return true;
}

void CBlockPolicyEstimator::FlushUnconfirmed()
{
    const auto start = std::chrono::steady_clock::now();
    const UniqueLock lock{m_mutex};
    const size_t count = trackedByTxid.size();
    while (!trackedByTxid.empty()) RemoveTracked(trackedByTxid.begin()->first, /*in_block=*/false);
    const std::chrono::duration<double> elapsed{std::chrono::steady_clock::now() - start};
    LOG_DEBUG(LogCategory::ESTIMATEFEE, "Recorded %u unconfirmed txs from mempool in %.3fs\n", count,
              elapsed.count());
}

// Estimates.

uint32_t CBlockPolicyEstimator::RecordedBlockSpan() const
{
    if (firstRecordedHeight == 0) return 0;
    FATAL_CHECK(nBestSeenHeight >= firstRecordedHeight);
    return nBestSeenHeight - firstRecordedHeight;
}

uint32_t CBlockPolicyEstimator::HistoricalBlockSpan() const
{
    if (historicalFirst == 0) return 0;
    FATAL_CHECK(historicalBest >= historicalFirst);
    if (nBestSeenHeight - historicalBest > OLDEST_USABLE_HISTORY) return 0;
    return historicalBest - historicalFirst;
}

// Nothing is said about a target before twice as many blocks have been watched.
uint32_t CBlockPolicyEstimator::MaxUsableTarget() const
{
    return std::min(m_statistics->long_horizon.HighestTarget(),
                    std::max(RecordedBlockSpan(), HistoricalBlockSpan()) / 2);
}

const FeeConfirmStats& CBlockPolicyEstimator::StatsOf(FeeHorizon horizon) const
{
    switch (horizon) {
    case FeeHorizon::SHORT: return m_statistics->short_horizon;
    case FeeHorizon::MEDIUM: return m_statistics->medium_horizon;
    case FeeHorizon::LONG: return m_statistics->long_horizon;
    }
    FATAL_CHECK(false);
    return m_statistics->long_horizon;
}

unsigned CBlockPolicyEstimator::MaxTrackedTarget(FeeHorizon horizon) const
{
    const UniqueLock lock{m_mutex};
    return StatsOf(horizon).HighestTarget();
}

CFeeRatePerKvB CBlockPolicyEstimator::EstimateFeeRate(int target) const
{
    // The next block is never certain.
    if (target <= 1) return {};
    return EstimateRawFeeRate(target, DOUBLE_SUCCESS, FeeHorizon::MEDIUM, nullptr);
}

CFeeRatePerKvB CBlockPolicyEstimator::EstimateRawFeeRate(int target, double success_threshold,
                                                         FeeHorizon horizon, FeeEstimateDetail* detail) const
{
    const UniqueLock lock{m_mutex};
    const FeeConfirmStats& stats = StatsOf(horizon);
    if (target <= 0 || static_cast<uint32_t>(target) > stats.HighestTarget() || success_threshold > 1)
        return {};
    return RoundEstimate(stats.EstimateMedianVal(target, success_threshold, nBestSeenHeight, detail));
}

CFeeRatePerKvB CBlockPolicyEstimator::EstimateSmartFeeRate(int target, FeeEstimateReport* report,
                                                           bool conservative) const
{
    const UniqueLock lock{m_mutex};
    FeeEstimateReport unused;
    FeeEstimateReport& result = report ? *report : unused;
    result.desiredTarget = target;
    result.returnedTarget = target;
    if (target <= 0 || static_cast<uint32_t>(target) > m_statistics->long_horizon.HighestTarget()) return {};

    const uint32_t usable = std::min(std::max<uint32_t>(target, 2), MaxUsableTarget());
    result.returnedTarget = static_cast<int32_t>(usable);
    if (usable <= 1) return {};

    // The highest of the estimates for half the target, the target and twice the target: with only one of
    // them, a longer target could cost more than a shorter one.
    double median = EstimateCombinedFeeRate(usable / 2, HALF_SUCCESS, /*check_shorter=*/true, result.detail);
    result.reason = FeeEstimateReason::HALF_ESTIMATE;
    FeeEstimateDetail detail;
    const double full = EstimateCombinedFeeRate(usable, FULL_SUCCESS, /*check_shorter=*/true, detail);
    if (TakeIfHigher(median, result.detail, full, detail)) result.reason = FeeEstimateReason::FULL_ESTIMATE;
    const bool nobody_was_in_time = median == -1;
    const double twice = EstimateCombinedFeeRate(2 * usable, DOUBLE_SUCCESS, !conservative, detail);
    if (TakeIfHigher(median, result.detail, twice, detail))
        result.reason = FeeEstimateReason::DOUBLE_ESTIMATE;
    if (conservative || median == -1) {
        const double longer_past = EstimateConservativeFeeRate(2 * usable, detail);
        if (TakeIfHigher(median, result.detail, longer_past, detail)) {
            result.reason = FeeEstimateReason::CONSERVATIVE;
        }
    }
    // Confirmed payments tell what others chose to pay, not what it takes: a stranger's tiny ones would set
    // the price for all on a quiet day. Those who are left waiting tell it, after a start those of the last
    // run.
    const bool has_just_started = RecordedBlockSpan() < NEXT_BLOCKS;
    const double left_waiting =
        has_just_started ? m_statistics->short_horizon.RateLeftWaiting(NEXT_BLOCKS, nBestSeenHeight,
                                                                       /*those_who_left=*/true)
                         : m_rate_left_waiting;
    const double enough = std::max(USUAL_FEERATE, SAFE_FACTOR * left_waiting);
    if (has_just_started && enough == USUAL_FEERATE && median > enough) return {};
    // Where nobody was in time, cheaper times long ago are no example.
    if (nobody_was_in_time && enough > USUAL_FEERATE) median = enough;
    return RoundEstimate(std::min(median, enough));
}

// The estimate of the shortest horizon that knows the target. With `check_shorter`, a shorter horizon that
// asks less for its own highest target wins.
double CBlockPolicyEstimator::EstimateCombinedFeeRate(uint32_t target, double threshold, bool check_shorter,
                                                      FeeEstimateDetail& detail) const
{
    const FeeConfirmStats& short_horizon = m_statistics->short_horizon;
    const FeeConfirmStats& medium_horizon = m_statistics->medium_horizon;
    const FeeConfirmStats& long_horizon = m_statistics->long_horizon;
    if (target < 1 || target > long_horizon.HighestTarget()) return -1;

    const FeeConfirmStats& stats = target <= short_horizon.HighestTarget()    ? short_horizon
                                   : target <= medium_horizon.HighestTarget() ? medium_horizon
                                                                              : long_horizon;
    double estimate = stats.EstimateMedianVal(target, threshold, nBestSeenHeight, &detail);
    if (!check_shorter) return estimate;
    for (const FeeConfirmStats* shorter : {&medium_horizon, &short_horizon}) {
        const uint32_t highest_target = shorter->HighestTarget();
        if (target <= highest_target) continue;
        FeeEstimateDetail shorter_detail;
        const double other =
            shorter->EstimateMedianVal(highest_target, threshold, nBestSeenHeight, &shorter_detail);
        if (other > 0 && (estimate == -1 || other < estimate)) {
            estimate = other;
            detail = shorter_detail;
        }
    }
    return estimate;
}

// The higher estimate of the horizons that are longer than the target needs.
double CBlockPolicyEstimator::EstimateConservativeFeeRate(uint32_t double_target,
                                                          FeeEstimateDetail& detail) const
{
    double estimate = -1;
    if (double_target <= m_statistics->short_horizon.HighestTarget()) {
        estimate = m_statistics->medium_horizon.EstimateMedianVal(double_target, DOUBLE_SUCCESS,
                                                                  nBestSeenHeight, &detail);
    }
    if (double_target <= m_statistics->medium_horizon.HighestTarget()) {
        FeeEstimateDetail long_detail;
        const double long_estimate = m_statistics->long_horizon.EstimateMedianVal(
            double_target, DOUBLE_SUCCESS, nBestSeenHeight, &long_detail);
        TakeIfHigher(estimate, detail, long_estimate, long_detail);
    }
    return estimate;
}

// The file.

std::filesystem::path FeeEstimatesPath(const ArgsManager& args)
{
    return args.DataDirectory(/*per_network=*/true) / "fee_estimates.dat";
}

void CBlockPolicyEstimator::LoadFile(bool accept_stale_file)
{
    AutoFile file{OpenFileAtPath(m_file_path, "rb")};
    if (file.IsNull()) {
        LOG_INFO("%s is not found. Continue anyway.\n", m_file_path.string());
        return;
    }
    std::error_code error;
    const auto written = std::filesystem::last_write_time(m_file_path, error);
    const auto age =
        std::chrono::floor<std::chrono::hours>(std::filesystem::file_time_type::clock::now() - written);
    if (!error && age > MAX_FILE_AGE && !accept_stale_file) {
        LOG_INFO(
            "Fee estimation file %s too old (age=%d > %d hours) and will not be used to avoid serving stale "
            "estimates.\n",
            m_file_path.string(), age.count(), MAX_FILE_AGE.count());
        return;
    }
    if (!Read(file)) {
        LOG_INFO("Failed to read fee estimates from %s. Continue anyway.\n", m_file_path.string());
    }
}

void CBlockPolicyEstimator::FlushFeeEstimates()
{
    std::filesystem::path new_path{m_file_path};
    new_path += ".new";
    AutoFile file{OpenFileAtPath(new_path, "wb")};
    // What was learned before stays until all of this is safely written.
    if (file.IsNull() || !Write(file) || !file.SyncToDisk() || file.close() != 0 ||
        !RenameReplacing(new_path, m_file_path)) {
        LOG_INFO("Failed to write fee estimates to %s. Continue anyway.\n", m_file_path.string());
        return;
    }
    LOG_INFO("Flushed fee estimates to %s.\n", m_file_path.filename().string());
}

void CBlockPolicyEstimator::FlushOnShutdown()
{
    const bool somebody_waits_for_his_fee = [&] {
        const UniqueLock lock{m_mutex};
        return m_rate_left_waiting > 0;
    }();
    if (somebody_waits_for_his_fee) FlushUnconfirmed();
    FlushFeeEstimates();
}

bool CBlockPolicyEstimator::Write(AutoFile& file) const
{
    const UniqueLock lock{m_mutex};
    try {
        file << FILE_VERSION << int32_t{0} << nBestSeenHeight;
        if (RecordedBlockSpan() > HistoricalBlockSpan() / 2) {
            file << firstRecordedHeight << nBestSeenHeight;
        } else {
            file << historicalFirst << historicalBest;
        }
        WriteDoubles(file, m_statistics->buckets.Boundaries());
        for (const FeeConfirmStats* stats : m_statistics->Horizons()) stats->Write(file);
        return true;
    } catch (const std::exception&) {
        LOG_WARNING("Unable to write policy estimator data (non-fatal)\n");
        return false;
    }
}

bool CBlockPolicyEstimator::Read(AutoFile& file)
{
    const UniqueLock lock{m_mutex};
    try {
        int32_t version_required, version_written;
        uint32_t best_seen, first, best;
        file >> version_required >> version_written;
        if (version_required > FILE_VERSION) {
            throw std::runtime_error{
                tinyformat::formatString("File version (%d) too high to be read.", version_required)};
        }
        file >> best_seen;
        if (version_required < FILE_VERSION) {
            LOG_WARNING("Incompatible old fee estimation data (non-fatal). Version: %d\n", version_required);
            return true;
        }
        file >> first >> best;
        if (first > best || best > best_seen) {
            throw std::runtime_error{
                "Corrupt estimates file. Historical block range for estimates is invalid"};
        }
        std::vector<double> boundaries{ReadDoubles(file)};
        if (boundaries.size() < 2 || boundaries.size() > MAX_BUCKETS_IN_FILE) {
            throw std::runtime_error{"Corrupt estimates file. Must have between 2 and 1000 feerate buckets"};
        }
        auto statistics = std::make_unique<Statistics>(FeeBuckets{std::move(boundaries)});
        for (FeeConfirmStats* stats : statistics->Horizons()) stats->Read(file);

        m_statistics = std::move(statistics);
        nBestSeenHeight = best_seen;
        historicalFirst = first;
        historicalBest = best;
        return true;
    } catch (const std::exception& error) {
        LOG_WARNING("Unable to read policy estimator data (non-fatal): %s\n", error.what());
        return false;
    }
}
