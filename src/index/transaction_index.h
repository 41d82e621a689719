#pragma once

#include "index/base_index.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <memory>
#include <optional>

struct IndexedTransaction {
    uint256 block_hash;
    TransactionRef tx;
};

// Finds confirmed transactions by their ids, all but those of the genesis block.
class TxIndex final : public BaseIndex
{
public:
    TxIndex(IndexServices services, const IndexDatabaseOptions& options);
    ~TxIndex() override;

    // Any thread may ask. Transactions of blocks that left the chain are found until they are mined again.
    std::optional<IndexedTransaction> FindTx(const uint256& txid) const;

    bool AllowPrune() const override { return false; }

private:
    bool CustomAppend(const IndexBlockInfo& block) override;
    // Tries blocks all over the chain.
    bool FitsStoredBlocks(const CBlockIndex& best) const override;
    IndexDB& GetIndexDB() const override { return *m_db; }

    const std::unique_ptr<IndexDB> m_db;
};

// Null when the option is off.
extern std::unique_ptr<TxIndex> g_transaction_index;
