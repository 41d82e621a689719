// What a wallet's file says of a search for old coins that is still to be finished.
#pragma once

struct CBlockLocator;

namespace wallet {

class WalletDatabase;

// The search sets the best block back to its beginning. This is where the wallet stood before it: null when
// no search is due.
bool WriteSeenBeforeSearch(WalletDatabase& database, const CBlockLocator& seen);
CBlockLocator ReadSeenBeforeSearch(WalletDatabase& database);
void EraseSeenBeforeSearch(WalletDatabase& database);

} // namespace wallet
