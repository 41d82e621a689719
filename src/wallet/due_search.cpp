/*
 * Two records change roles here: while a search is due, the best block record marks where it reads
 * on, and what the wallet has seen has its own record, whose presence decides which one is read or
 * written.
 */
#include "wallet/due_search.h"

#include "wallet/records/record_batch.h"

namespace wallet {

bool IsSearchDue(WalletBatch& batch) { return batch.HasDueRecord(record_type::SEEN_BEFORE_SEARCH); }

void NoteSearch(WalletBatch& batch, const CBlockLocator& first_block)
{
    // Without the other record, the wallet would need old blocks that may go.
    if (IsSearchDue(batch) || batch.WriteSeenBeforeSearchRecord(ReadSeenBlocks(batch))) {
        batch.WriteBestBlockRecord(first_block);
    }
}

void ForgetSearch(WalletBatch& batch)
{
    // The position is copied back before its record goes, so a stop in between leaves it in both
    // records.
    if (IsSearchDue(batch) && batch.WriteBestBlockRecord(ReadSeenBlocks(batch))) {
        batch.EraseDueRecord(record_type::SEEN_BEFORE_SEARCH);
    }
}

CBlockLocator ReadSeenBlocks(WalletBatch& batch)
{
    CBlockLocator seen;
    if (!batch.ReadSeenBeforeSearchRecord(seen)) batch.ReadBestBlockRecord(seen);
    return seen;
}

CBlockLocator ReadSeenBlocks(WalletDatabase& database)
{
    WalletBatch batch{database};
    return ReadSeenBlocks(batch);
}

bool WriteSeenBlocks(WalletBatch& batch, const CBlockLocator& seen)
{
    return IsSearchDue(batch) ? batch.WriteSeenBeforeSearchRecord(seen) : batch.WriteBestBlockRecord(seen);
}

} // namespace wallet
