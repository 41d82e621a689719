#pragma once

#include "crypto/muhash.h"
#include "index/base_index.h"
#include "primitives/amount.h"
#include "storage/coin_statistics.h"
#include "util/uint256.h"

#include <cstdint>
#include <memory>
#include <optional>

class CBlockIndex;
class CBlockUndo;
struct UnspentCoin;

// The figures of the coins set after a block.
struct CoinStatsIndexEntry : IssuedCoinTotals {
    uint256 muhash;
    uint64_t transaction_output_count{0};
    uint64_t bogo_size{0};
    CAmount total_amount{0};

    bool operator==(const CoinStatsIndexEntry&) const = default;

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.muhash, self.transaction_output_count, self.bogo_size, self.total_amount,
               self.total_subsidy, self.total_unspendable_amount, self.total_prevout_spent_amount,
               self.total_new_outputs_ex_coinbase_amount, self.total_coinbase_amount,
               self.total_unspendables_genesis_block, self.total_unspendables_bip30,
               self.total_unspendables_scripts, self.total_unspendables_unclaimed_rewards);
    }
};

// Keeps the statistics of the coins set for every block.
class CoinStatsIndex final : public BaseIndex
{
public:
    CoinStatsIndex(IndexServices services, const IndexDatabaseOptions& options);
    ~CoinStatsIndex() override;

    // None for a block that was never indexed. Any thread may ask.
    std::optional<CoinStatsRecord> FindStats(const CBlockIndex& block) const;

    bool AllowPrune() const override { return true; }

private:
    bool CustomInit(const std::optional<IndexBlockRef>& best) override;
    bool CustomAppend(const IndexBlockInfo& block) override;
    bool CustomCommit(CDBWriteBatch& batch) override;
    bool CustomReset() override;
    bool CustomRewind(const IndexBlockRef& current, const IndexBlockRef& new_tip) override;
    IndexDB& GetIndexDB() const override { return *m_db; }

    // Adds a block to the totals, or with -1 takes it out again.
    void ApplyBlock(const CBlock& block, const CBlockUndo& undo, const CBlockIndex& entry, int direction);
    void ApplyOutput(const COutPoint& outpoint, const UnspentCoin& coin, int direction);
    void ApplySpentCoin(const COutPoint& outpoint, const UnspentCoin& coin, int direction);
    void ApplyToSet(const COutPoint& outpoint, const UnspentCoin& coin, int direction);
    bool ReverseBlock(const CBlock& block, const CBlockIndex& entry);
    uint256 FinalizedMuHash();
    std::optional<CoinStatsIndexEntry> ReadParentEntry(const IndexBlockRef& parent, const char* caller) const;

    std::unique_ptr<IndexDB> m_db;
    MultisetHash3072 m_muhash;
    CoinStatsIndexEntry m_totals; // as of the last block
};

// Null when the option is off.
extern std::unique_ptr<CoinStatsIndex> g_coin_statistics_index;
