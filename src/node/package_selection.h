#pragma once

#include "chain/coins.h"
#include "mempool/mempool.h"
#include "mempool/mempool_coins.h"
#include "node/block_template.h"
#include "node/modified_package_set.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

// What is in a block that is being assembled, with what is reserved for header and coinbase.
struct BlockTotals {
    uint64_t weight;   // P2QR spends discounted
    uint64_t raw_size; // virtual bytes without the discount
    uint64_t sigop_cost;
    uint64_t transaction_count{0};
    CAmount fees{0};
    int descendants_updated{0};
};

// Fills a block with the mempool's transactions: each with its ancestors, those with the best fee rate first,
// as long as there is room. Made for one block, with cs_main held.
class PackageSelector
{
public:
    PackageSelector(const CTxMemPool& mempool, CCoinsViewCache& coins_tip,
                    const BlockTemplateBuilder::Options& options, int32_t height, int64_t lock_time_cutoff);

    // Takes the mempool's lock.
    void addPackageTxs(BlockTotals& totals, AssembledBlockTemplate& block_template);

private:
    enum class Status : uint8_t {
        UNTOUCHED,
        MODIFIED, // an ancestor is in the block
        REFUSED,
        IN_BLOCK,
    };
    struct Progress {
        Status status{Status::UNTOUCHED};
        uint32_t visited_in{0}; // the last walk that met the entry
        int32_t fee_size{0};    // once it is known
    };
    enum class Outcome { TAKEN, NO_ROOM, PASSED_OVER };

    Progress& ProgressOf(const CTxMemPoolEntry& entry) { return m_progress[entry.GetRandomizedPosition()]; }
    Outcome TryPackage(const ModifiedPackageEntry& package, BlockTotals& totals,
                       AssembledBlockTemplate& block_template);
    void CollectMembers(const CTxMemPoolEntry& entry);
    bool MayBeMined(const CTransaction& tx) const;
    bool PaysEnough(CAmount fees, int64_t raw_size);
    int32_t FeeSizeOf(const CTxMemPoolEntry& entry);
    void AddToBlock(const CTxMemPoolEntry& entry, BlockTotals& totals,
                    AssembledBlockTemplate& block_template);
    int UpdateDescendants(const ModifiedPackageEntry& mined);
    int RemoveFromDescendants(const CTxMemPoolEntry& ancestor, int64_t size, FeeSum modified_fees,
                              int64_t sigop_cost, uint32_t settled_walk);

    const CTxMemPool& m_mempool;
    CCoinsViewMemPool m_unconfirmed_coins;
    std::optional<CCoinsViewCache> m_coins; // made when it is needed
    const BlockTemplateBuilder::Options& m_options;
    const int32_t m_height;
    const int64_t m_lock_time_cutoff;

    std::vector<Progress> m_progress; // by the entries' positions in the mempool
    uint32_t m_walk{0};
    ModifiedPackageSet m_modified;
    std::vector<const CTxMemPoolEntry*> m_members; // of the package at hand
    std::vector<const CTxMemPoolEntry*> m_descendants;
};
