#pragma once

#include "chain/coins.h"
#include "storage/key_value_database.h"

#include <cstddef>
#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

struct CoinsDatabaseOptions {
    size_t partial_batch_bytes{16 << 20}; // a larger write is cut into batches of about this size
    int crash_ratio{0};                   // ends the process after one partial batch in so many; 0 never
};

// The coins set on disk, as of one block.
//
// A write too large for one batch leaves a record of the two blocks it leads from and to until it is
// complete, so that a start after a crash can finish it. Used under cs_main, except for cursors and for the
// coins of a snapshot that is being loaded.
class CCoinsViewDB final : public CCoinsView
{
public:
    CCoinsViewDB(DatabaseParams params, CoinsDatabaseOptions options);

    std::optional<UnspentCoin> LookupCoin(const COutPoint& outpoint) const override;
    bool HaveCoin(const COutPoint& outpoint) const override;
    uint256 GetBestBlock() const override;
    // Empty, or the block an interrupted write led to and the one it came from.
    std::vector<uint256> ListHeadBlocks() const override;
    bool BatchWrite(CoinsFlushCursor& cursor, const uint256& target) override;
    // Takes over the changes up to a block on the way to the one that an interrupted write led to. The write
    // comes from there from now on, and is complete when it has arrived.
    bool ContinueWrite(CoinsFlushCursor& cursor, const uint256& reached);
    // Sees the database as it is now, however it is written meanwhile.
    std::unique_ptr<CCoinsViewCursor> Cursor() const override;
    // Several such cursors, which share the coins between them. Nothing may write until all of them are made.
    std::vector<std::unique_ptr<CCoinsViewCursor>> PartCursors(size_t count) const;
    size_t EstimateDiskSize() const override;

    // Reopens a database on disk with another cache size, unless a cursor is alive or the disk is full. When
    // that fails it throws, as every use of the database does from then on.
    void ResizeDBCache(size_t cache_size);
    // Whether it holds records of a format that is no longer read.
    bool HasLegacyCoinRecords() const;
    // Null for a database in memory.
    std::optional<std::filesystem::path> StoragePath() const { return Database().StoragePath(); }

private:
    CDBWrapper& Database() const;
    // The block that the coins stand at. After an interrupted write, the one that it came from, and nothing
    // if it led elsewhere.
    std::optional<uint256> FindStartOfWrite(const uint256& target) const;
    // Until the last batch, the database says that it stands between origin and target.
    bool WriteChanges(CoinsFlushCursor& cursor, const uint256& target, const uint256& origin,
                      const uint256& reached);

    DatabaseParams m_params;
    const CoinsDatabaseOptions m_options;
    std::shared_ptr<CDBWrapper> m_database; // shared with its cursors
};
