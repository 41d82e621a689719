#pragma once

#include <vector>

namespace wallet {

class CWallet;

// Divides the transactions and addresses of a legacy wallet, all of which the main wallet has, between that
// and those that watch. Throws a MigrationFailure when nobody would have one that the legacy wallet owned.
void DivideBetweenWallets(const CWallet& legacy, CWallet& main, const std::vector<CWallet*>& watching);

} // namespace wallet
