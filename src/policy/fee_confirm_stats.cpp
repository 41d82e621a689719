/*
 * Learns from past transactions which fee rates confirm within a number of blocks. Each fee rate
 * falls into a bucket; per bucket there are fading counts of what confirmed and what left
 * unconfirmed, and plain counts of what still waits. AddUnconfirmed gives the bucket that removeTx
 * needs later, and RecordConfirmed adds to the averages. Waiting transactions sit in a ring of
 * rows by entry height, so ClearCurrentBlock has to empty a row before a new height uses it.
 * Estimates join all these counts. The file keeps only the averages, not the waiting transactions.
 */
#include "policy/fee_confirm_stats.h"

#include "logging/logger.h"
#include "serialize/file_streams.h"
#include "serialize/packed_double.h"
#include "util/checks.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>

namespace {

constexpr double LOWEST_BOUNDARY = 1'000;
constexpr double HIGHEST_FINITE_BOUNDARY = 10'000'000;
constexpr double BOUNDARY_STEP = 1.05;
constexpr double CATCH_ALL_BOUNDARY = 1e99;
// By how much sums that fade with every block may miss each other.
constexpr double ROUNDING = 1e-6;

// Of the transactions that confirm, those that pay more than they need to.
constexpr double DEAREST_SHARE = 0.2;

// One week of blocks.
constexpr uint64_t MAX_TARGET_IN_FILE = 1'008;

std::vector<double> BuiltInBoundaries()
{
    std::vector<double> boundaries;
    // Each boundary is the upper end of its bucket: 1000, 1050, 1102.5 and so on. That makes 189
    // finite ones, and the catch-all takes every higher rate.
    for (double boundary = LOWEST_BOUNDARY; boundary <= HIGHEST_FINITE_BOUNDARY; boundary *= BOUNDARY_STEP) {
        boundaries.push_back(boundary);
    }
    boundaries.push_back(CATCH_ALL_BOUNDARY);
    return boundaries;
}

// The counts over a run of buckets.
struct RangeCounts {
    // A part of `confirmed`, which is why All() leaves it out.
    double within_target{0};
    double confirmed{0};
    double in_mempool{0};
    double left_mempool{0};

    double All() const { return confirmed + in_mempool + left_mempool; }
};

// Both indexes are included. A bucket starts where the one below it ends, so with the built-in
// boundaries buckets 1 to 2 give the range 1000 to 1102.5.
FeeBucketRange DescribeRange(const std::vector<double>& boundaries, size_t lowest, size_t highest,
                             const RangeCounts& counts)
{
    return {lowest > 0 ? boundaries[lowest - 1] : 0,
            boundaries[highest],
            counts.within_target,
            counts.confirmed,
            counts.in_mempool,
            counts.left_mempool};
}

float SuccessPercent(const FeeBucketRange& range)
{
    const double all = range.totalConfirmed + range.inMempool + range.leftMempool;
    // An empty range would divide zero by zero.
    return all == 0 ? 0 : static_cast<float>(100 * range.withinTarget / all);
}

// The average fee rate of the bucket that holds the median transaction; -1 without transactions.
double MedianFeerate(std::span<const double> transactions, std::span<const double> feerate_sums)
{
    // Walks up from the cheapest bucket and takes each count off the half. With counts 2, 5 and 3
    // the half is 5; after the first bucket 3 remain, and the second holds them, so its average is
    // the result.
    double half = std::accumulate(transactions.begin(), transactions.end(), 0.0) / 2;
    if (half == 0) return -1;
    for (size_t i = 0; i < transactions.size(); ++i) {
        if (transactions[i] >= half) return feerate_sums[i] / transactions[i];
        half -= transactions[i];
    }
    return -1;
}

// False also when the value is no number.
bool LiesBetween(double value, double lowest, double highest)
{
    // The relative slack vanishes at a limit of 0; the absolute one still lets a tiny rounding
    // error pass there.
    return value >= lowest * (1 - ROUNDING) - ROUNDING && value <= highest * (1 + ROUNDING) + ROUNDING;
}

// Whether the average fee rate of each bucket's transactions lies in the bucket.
bool FeeratesLieInBuckets(std::span<const double> boundaries, std::span<const double> transactions,
                          std::span<const double> feerate_sums)
{
    for (size_t i = 0; i < boundaries.size(); ++i) {
        const double lower = i > 0 ? boundaries[i - 1] : 0;
        // The last bucket also takes rates above its own boundary, so its sum is held against the
        // catch-all instead. For others the boundary counts: 4 transactions between 1000 and 1050
        // must sum to 4000 up to 4200.
        const double upper = i + 1 < boundaries.size() ? boundaries[i] : CATCH_ALL_BOUNDARY;
        if (!LiesBetween(feerate_sums[i], transactions[i] * lower, transactions[i] * upper)) return false;
    }
    return true;
}

bool NoneExceeds(std::span<const double> counts, std::span<const double> limits)
{
    for (size_t i = 0; i < counts.size(); ++i) {
        if (!LiesBetween(counts[i], 0, limits[i])) return false;
    }
    return true;
}

[[noreturn]] void FailAsCorrupt(const char* what)
{
    throw std::runtime_error{std::string{"Corrupt estimates file. "} + what};
}

} // namespace

void WriteDoubles(AutoFile& file, std::span<const double> numbers)
{
    WriteCompactSize(file, numbers.size());
    for (const double number : numbers) file << PackDouble(number);
}

std::vector<double> ReadDoubles(AutoFile& file)
{
    std::vector<double> numbers;
    // The vector grows with what is read, so a large count takes no memory before its numbers
    // arrive.
    for (uint64_t left = ReadCompactSize(file); left > 0; --left) {
        numbers.push_back(UnpackDouble(ReadInteger<uint64_t>(file)));
    }
    return numbers;
}

FeeBuckets::FeeBuckets() : FeeBuckets{BuiltInBoundaries()} {}

// The list must be ascending and not empty: a bucket's lower end is read from its neighbour, and
// IndexOf steps back from the end of the map.
FeeBuckets::FeeBuckets(std::vector<double> boundaries) : m_boundaries{std::move(boundaries)}
{
    for (uint32_t i = 0; i < m_boundaries.size(); ++i) m_index_of_boundary[m_boundaries[i]] = i;
}

uint32_t FeeBuckets::IndexOf(double feerate) const
{
    // The first boundary not below the rate, so a rate equal to a boundary belongs to that bucket:
    // 1000 goes to bucket 0 of the built-in ones, 1001 to bucket 1.
    const auto found = m_index_of_boundary.lower_bound(feerate);
    // Boundaries from a file need not reach up to every rate.
    return found == m_index_of_boundary.end() ? std::prev(found)->second : found->second;
}

FeeConfirmStats::FeeConfirmStats(const FeeBuckets& buckets, const FeeHorizonShape& shape)
    : m_buckets{buckets}, m_shape{shape}, txCountAvg(buckets.size()), feerateAvg(buckets.size())
{
    // Block counts are divided by the scale to find their period.
    FATAL_CHECK(m_shape.scale != 0 && "the scale must be non-zero");
    confAvg.Resize(m_shape.periods, buckets.size());
    failAvg.Resize(m_shape.periods, buckets.size());
    ResizeUnconfirmedCounters();
}

void FeeConfirmStats::ResizeUnconfirmedCounters()
{
    unconfirmedRing.Resize(HighestTarget(), m_buckets.size());
    unconfirmedOld.assign(m_buckets.size(), 0);
}

uint32_t FeeConfirmStats::AddUnconfirmed(uint32_t height, double feerate)
{
    const uint32_t bucket = m_buckets.IndexOf(feerate);
    // Heights that lie the highest target apart share a row. With a highest target of 12, heights
    // 100 and 112 both use row 4.
    ++unconfirmedRing[height % HighestTarget()][bucket];
    return bucket;
}

void FeeConfirmStats::removeTx(uint32_t entry_height, uint32_t best_height, uint32_t bucket, bool in_block)
{
    // An entry height above the best height turns negative through the cast: 99 - 100 gives -1. A
    // best height of 0 counts as no blocks waited.
    const int32_t blocks_ago = best_height == 0 ? 0 : static_cast<int32_t>(best_height - entry_height);
    if (blocks_ago < 0) {
        LOG_DEBUG(LogCategory::ESTIMATEFEE, "Blockpolicy error, blocks ago is negative for mempool tx\n");
        return;
    }
    // By this age ClearCurrentBlock has moved the count out of the ring, and the row belongs to a
    // newer height.
    if (blocks_ago >= static_cast<int32_t>(HighestTarget())) {
        if (unconfirmedOld[bucket] > 0) {
            --unconfirmedOld[bucket];
        } else {
            LOG_DEBUG(LogCategory::ESTIMATEFEE,
                      "Blockpolicy error, mempool tx removed from >25 blocks,bucketIndex=%u already\n",
                      bucket);
        }
    } else {
        const uint32_t row = entry_height % HighestTarget();
        // Kept from going below zero, as a negative count would distort each later estimate.
        if (unconfirmedRing[row][bucket] > 0) {
            --unconfirmedRing[row][bucket];
        } else {
            LOG_DEBUG(LogCategory::ESTIMATEFEE,
                      "Blockpolicy error, mempool tx removed from blockIndex=%u,bucketIndex=%u already\n",
                      row, bucket);
        }
    }
    if (in_block) return;
    // Leaving unconfirmed is a failure only for periods waited through in full. With a scale of 2,
    // leaving after 5 blocks counts for periods 0 and 1, but not for the third, which ends at
    // block 6.
    const uint32_t periods_ago = std::min(static_cast<uint32_t>(blocks_ago) / m_shape.scale, m_shape.periods);
    for (uint32_t period = 0; period < periods_ago; ++period) failAvg[period][bucket] += 1;
}

void FeeConfirmStats::ClearCurrentBlock(uint32_t height)
{
    // The row still holds what entered the highest target of blocks ago. Run this before the first
    // AddUnconfirmed of the same height, or the new transactions are counted as old.
    int32_t* const row = unconfirmedRing[height % HighestTarget()];
    for (size_t bucket = 0; bucket < m_buckets.size(); ++bucket) {
        unconfirmedOld[bucket] += std::exchange(row[bucket], 0);
    }
}

void FeeConfirmStats::UpdateMovingAverages()
{
    // All four fade by the same factor, so the shares between them stay as they were. With a decay
    // of 0.9, a transaction counts 0.81 after two blocks. Those of the new block must be recorded
    // after this to enter with full weight.
    for (std::vector<double>* counts : {&confAvg.Cells(), &failAvg.Cells(), &feerateAvg, &txCountAvg}) {
        for (double& count : *counts) count *= m_shape.decay;
    }
}

void FeeConfirmStats::RecordConfirmed(int32_t blocks_to_confirm, double feerate)
{
    // Below 1 the subtraction for the period would go negative.
    if (blocks_to_confirm < 1) return;
    const uint32_t bucket = m_buckets.IndexOf(feerate);
    const uint32_t first_period = (blocks_to_confirm - 1) / m_shape.scale;
    // The counts are cumulative: with a scale of 2, confirming after 3 blocks counts for period 1,
    // which means within 4 blocks, and for all longer ones. Slower than the last period, a
    // transaction is in no period, but still in txCountAvg, and so lowers the success rate.
    for (uint32_t period = first_period; period < m_shape.periods; ++period) confAvg[period][bucket] += 1;
    txCountAvg[bucket] += 1;
    feerateAvg[bucket] += feerate;
}

// For each bucket, the transactions that have waited for the target or longer.
std::vector<double> FeeConfirmStats::WaitingBeyond(uint32_t target, uint32_t height) const
{
    std::vector<double> waiting(unconfirmedOld.begin(), unconfirmedOld.end());
    // Ages beyond the ring are in unconfirmedOld already. With a highest target of 12, a target of
    // 10 at height 100 adds ages 10 and 11, the rows of heights 90 and 89.
    for (uint32_t age = target; age < HighestTarget(); ++age) {
        const int32_t* const row = unconfirmedRing[(height - age) % HighestTarget()];
        for (size_t bucket = 0; bucket < waiting.size(); ++bucket) waiting[bucket] += row[bucket];
    }
    return waiting;
}

// From the dearest bucket down, runs of buckets grow until they have enough data to pass or to fail. A
// failing run goes on growing: cheaper buckets may still lift it over the threshold.
FeeConfirmStats::Verdict FeeConfirmStats::JudgeBuckets(uint32_t target, double success_threshold,
                                                       uint32_t height) const
{
    const std::vector<double>& boundaries = m_buckets.Boundaries();
    const std::vector<double> waiting{WaitingBeyond(target, height)};
    // The target must be at least 1, or this wraps around.
    const uint32_t period = (target - 1) / m_shape.scale;
    const double sufficient = SufficientTransactions();

    Verdict verdict;
    RangeCounts counts;
    // Kept apart from the counts of the run: after a failure the run keeps its data, but is judged
    // again only when enough new transactions have come in.
    double transactions_since_verdict = 0;
    size_t run_top = boundaries.size() - 1;
    bool failing = false;
    for (size_t bucket = boundaries.size(); bucket-- > 0;) {
        counts.within_target += confAvg[period][bucket];
        counts.confirmed += txCountAvg[bucket];
        counts.left_mempool += failAvg[period][bucket];
        counts.in_mempool += waiting[bucket];
        transactions_since_verdict += txCountAvg[bucket];
        if (transactions_since_verdict < sufficient) continue;

        transactions_since_verdict = 0;
        const FeeBucketRange range{DescribeRange(boundaries, bucket, run_top, counts)};
        // Those waiting and those that left weigh against success. With 90 of 100 confirmed in
        // time, 5 waiting and 5 gone, the share is 90 of 110, about 82%, which fails a threshold
        // of 85%.
        if (counts.within_target / counts.All() < success_threshold) {
            // Only the first failure of a run is reported, the one nearest below the last pass.
            if (!failing) verdict.fail = range;
            failing = true;
            continue;
        }
        // Each pass replaces the one before, so the cheapest passing run wins, and it clears a
        // failure that the grown run has made good.
        verdict = {.pass = range, .fail = {}, .lowest = bucket, .count = run_top - bucket + 1};
        failing = false;
        // There is no bucket below 0, and the next line would wrap around.
        if (bucket == 0) return verdict;
        run_top = bucket - 1;
        counts = {};
    }
    // The cheapest buckets never had enough data.
    if (!failing) verdict.fail = DescribeRange(boundaries, 0, run_top, counts);
    return verdict;
}

double FeeConfirmStats::EstimateMedianVal(uint32_t target, double success_threshold, uint32_t height,
                                          FeeEstimateDetail* detail) const
{
    // -1 stands for no estimate; `detail` is not filled in this case.
    if (target > HighestTarget()) return -1;
    const Verdict verdict{JudgeBuckets(target, success_threshold, height)};
    // Taken over the passing run alone, from the averages of confirmed transactions.
    const double median = MedianFeerate(std::span{txCountAvg}.subspan(verdict.lowest, verdict.count),
                                        std::span{feerateAvg}.subspan(verdict.lowest, verdict.count));
    const FeeBucketRange& pass = verdict.pass;
    const FeeBucketRange& fail = verdict.fail;
    LOG_DEBUG(LogCategory::ESTIMATEFEE,
              "FeeEst: %d > %.0f%% decay %.5f: feerate: %g from (%g - %g) %.2f%% %.1f/(%.1f %d mem %.1f out) "
              "Fail: (%g - %g) %.2f%% %.1f/(%.1f %d mem %.1f out)\n",
              target, 100.0 * success_threshold, m_shape.decay, median, pass.startRange, pass.endRange,
              SuccessPercent(pass), pass.withinTarget, pass.totalConfirmed,
              static_cast<int32_t>(pass.inMempool), pass.leftMempool, fail.startRange, fail.endRange,
              SuccessPercent(fail), fail.withinTarget, fail.totalConfirmed,
              static_cast<int32_t>(fail.inMempool), fail.leftMempool);
    if (detail) *detail = {pass, fail, m_shape.decay, m_shape.scale};
    return median;
}

double FeeConfirmStats::RateLeftWaiting(uint32_t blocks, uint32_t height, bool those_who_left) const
{
    if (blocks > HighestTarget()) return 0;
    const double* const left = failAvg[(blocks - 1) / m_shape.scale];
    const std::vector<double> waiting{WaitingBeyond(blocks, height)};
    // The dearest fifth of the confirmed transactions is passed over first. Of 100 that is 20: a
    // top bucket of 15 is skipped, and a next one of 10 crosses the line and is counted whole.
    // When nothing has confirmed, the share stays at 0, every bucket is skipped and the result is
    // 0.
    double dearest = DEAREST_SHARE * std::accumulate(txCountAvg.begin(), txCountAvg.end(), 0.0);
    double count = 0;
    // Bucket 0 is left out, as the result is the lower end of the bucket, the boundary before it.
    for (size_t bucket = m_buckets.size() - 1; bucket > 0; --bucket) {
        dearest -= txCountAvg[bucket];
        if (dearest >= 0) continue;
        count += those_who_left ? left[bucket] : waiting[bucket];
        if (count >= SufficientTransactions()) return m_buckets.Boundaries()[bucket - 1];
    }
    return 0;
}

void FeeConfirmStats::Write(AutoFile& file) const
{
    file << PackDouble(m_shape.decay) << m_shape.scale;
    WriteDoubles(file, feerateAvg);
    WriteDoubles(file, txCountAvg);
    for (const Table<double>* table : {&confAvg, &failAvg}) {
        // The number of periods goes before each of the two tables, and Read compares them. The
        // order of all fields here must match the order there.
        WriteCompactSize(file, m_shape.periods);
        for (uint32_t period = 0; period < m_shape.periods; ++period) {
            WriteDoubles(file, std::span{(*table)[period], m_buckets.size()});
        }
    }
}

// The buckets must be the ones the file was written with, since each row is measured against them.
// A throw comes after some fields have been replaced, so the object is then not fit for estimates.
void FeeConfirmStats::Read(AutoFile& file)
{
    uint64_t decay;
    file >> decay >> m_shape.scale;
    m_shape.decay = UnpackDouble(decay);
    // Written as a negation so that a value that is no number fails, too.
    if (!(m_shape.decay > 0 && m_shape.decay < 1)) {
        FailAsCorrupt("Decay must be between 0 and 1 (non-inclusive)");
    }
    if (m_shape.scale == 0) FailAsCorrupt("Scale must be non-zero");

    feerateAvg = ReadDoubles(file);
    if (feerateAvg.size() != m_buckets.size()) FailAsCorrupt("Mismatch in feerate average bucket count");
    txCountAvg = ReadDoubles(file);
    if (txCountAvg.size() != m_buckets.size()) FailAsCorrupt("Mismatch in tx count bucket count");

    const uint64_t periods = ReadCompactSize(file);
    const uint64_t highest_target = m_shape.scale * periods;
    // Checked before the tables are sized by it. A scale of 24 with 42 periods gives just 1008 and
    // is allowed.
    if (highest_target == 0 || highest_target > MAX_TARGET_IN_FILE) {
        FailAsCorrupt(" Must maintain estimates for between 1 and 1008 (one week) confirms");
    }
    m_shape.periods = static_cast<uint32_t>(periods);
    ReadRows(file, confAvg, "Mismatch in feerate conf average bucket count");
    if (ReadCompactSize(file) != periods) FailAsCorrupt("Mismatch in confirms tracked for failures");
    ReadRows(file, failAvg, "Mismatch in one of failure average bucket counts");
    bool is_sound = FeeratesLieInBuckets(m_buckets.Boundaries(), txCountAvg, feerateAvg);
    for (uint32_t period = 0; period < m_shape.periods; ++period) {
        // What confirmed in time is a part of what confirmed. The failures have no such limit, as
        // they count other transactions.
        is_sound = is_sound && NoneExceeds(std::span{confAvg[period], m_buckets.size()}, txCountAvg);
    }
    if (!is_sound) FailAsCorrupt("Averages contradict each other");

    // The ring's size follows from the shape just read, so this cannot come earlier.
    ResizeUnconfirmedCounters();
    LOG_DEBUG(LogCategory::ESTIMATEFEE, "Reading estimates: %u buckets counting confirms up to %u blocks\n",
              m_buckets.size(), HighestTarget());
}

void FeeConfirmStats::ReadRows(AutoFile& file, Table<double>& table, const char* mismatch) const
{
    table.Resize(m_shape.periods, m_buckets.size());
    for (uint32_t period = 0; period < m_shape.periods; ++period) {
        const std::vector<double> row{ReadDoubles(file)};
        // A longer row would be copied past the end of the table's row.
        if (row.size() != m_buckets.size()) FailAsCorrupt(mismatch);
        std::copy(row.begin(), row.end(), table[period]);
    }
}
