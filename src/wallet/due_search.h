// A search for old coins, which goes on at the next start when it is cut off.
//
// While one is due, the best block in the wallet's file is the first one that it has yet to read. What the
// wallet has seen without it stands in a record of its own, and moves on meanwhile.
#pragma once

#include "primitives/block.h"

namespace wallet {

class WalletBatch;
class WalletDatabase;

bool IsSearchDue(WalletBatch& batch);
void NoteSearch(WalletBatch& batch, const CBlockLocator& first_block);
void ForgetSearch(WalletBatch& batch);

// Where the wallet goes on when no search is due.
CBlockLocator ReadSeenBlocks(WalletBatch& batch);
CBlockLocator ReadSeenBlocks(WalletDatabase& database);
bool WriteSeenBlocks(WalletBatch& batch, const CBlockLocator& seen);

} // namespace wallet
