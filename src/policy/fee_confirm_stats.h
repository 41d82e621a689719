#pragma once

#include "policy/fee_estimate.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <span>
#include <vector>

class AutoFile;

// Lists of numbers as the estimates file holds them.
void WriteDoubles(AutoFile& file, std::span<const double> numbers);
std::vector<double> ReadDoubles(AutoFile& file);

// The classes of fee rates that are told apart, each named by its upper boundary.
class FeeBuckets
{
public:
    // From 1,000 quarks per 1,000 virtual bytes in steps of 5 %, and one for everything above 10,000,000.
    FeeBuckets();
    // At least two boundaries.
    explicit FeeBuckets(std::vector<double> boundaries);

    uint32_t IndexOf(double feerate) const;
    size_t size() const { return m_boundaries.size(); }
    const std::vector<double>& Boundaries() const { return m_boundaries; }

private:
    std::vector<double> m_boundaries;
    std::map<double, uint32_t> m_index_of_boundary;
};

// How one horizon counts.
struct FeeHorizonShape {
    uint32_t periods;
    uint32_t scale; // blocks in a period
    double decay;   // of every count, with each block
    // Transactions a block that a run of buckets needs before it says anything.
    double sufficient_transactions;
};

// Counts for one horizon how long the transactions of each bucket waited.
//
// Confirmations, failures and fee rates fade with every block; the numbers of waiting transactions do not.
class FeeConfirmStats
{
public:
    // The buckets must outlive the statistics.
    FeeConfirmStats(const FeeBuckets& buckets, const FeeHorizonShape& shape);

    // In blocks.
    uint32_t HighestTarget() const { return m_shape.scale * m_shape.periods; }

    // Gives the bucket.
    uint32_t AddUnconfirmed(uint32_t height, double feerate);
    void removeTx(uint32_t entry_height, uint32_t best_height, uint32_t bucket, bool in_block);
    // Makes room for the transactions that enter at this height.
    void ClearCurrentBlock(uint32_t height);
    void UpdateMovingAverages();
    void RecordConfirmed(int32_t blocks_to_confirm, double feerate);

    // The median fee rate of the cheapest buckets whose share of transactions confirmed within the target
    // reaches the threshold; -1 when there are none.
    double EstimateMedianVal(uint32_t target, double success_threshold, uint32_t height,
                             FeeEstimateDetail* detail = nullptr) const;

    // The highest rate at which not just a few wait for so many blocks, or did when they left; 0 when there
    // is none. Whoever pays more than most of those who confirm does not wait for his fee.
    double RateLeftWaiting(uint32_t blocks, uint32_t height, bool those_who_left) const;

    // Both throw std::exception on failure, reading also when the block makes no sense.
    void Write(AutoFile& file) const;
    void Read(AutoFile& file);

private:
    // One row of counts for each period, or height, with a column for each bucket.
    template <typename Count>
    class Table
    {
    public:
        void Resize(size_t rows, size_t columns)
        {
            m_columns = columns;
            m_cells.assign(rows * columns, 0);
        }
        Count* operator[](size_t row) { return m_cells.data() + row * m_columns; }
        const Count* operator[](size_t row) const { return m_cells.data() + row * m_columns; }
        std::vector<Count>& Cells() { return m_cells; }

    private:
        size_t m_columns{0};
        std::vector<Count> m_cells;
    };

    // The cheapest run of buckets that passes, and the dearest below it that fails.
    struct Verdict {
        FeeBucketRange pass, fail;
        size_t lowest{0}; // of the passing buckets
        size_t count{0};
    };

    void ResizeUnconfirmedCounters();
    double SufficientTransactions() const { return m_shape.sufficient_transactions / (1 - m_shape.decay); }
    Verdict JudgeBuckets(uint32_t target, double success_threshold, uint32_t height) const;
    std::vector<double> WaitingBeyond(uint32_t target, uint32_t height) const;
    void ReadRows(AutoFile& file, Table<double>& table, const char* mismatch) const;

    const FeeBuckets& m_buckets;
    FeeHorizonShape m_shape;
    std::vector<double> txCountAvg;
    std::vector<double> feerateAvg; // sums
    Table<double> confAvg;          // confirmed within so many periods
    Table<double> failAvg;          // left unconfirmed after so many periods
    Table<int32_t> unconfirmedRing; // waiting, by the height at which they came
    std::vector<int32_t> unconfirmedOld;
};
