// Change of a vault stays in the vault, at an address that others may also pay to. So only the whole payment
// tells whether an output is change. Under the wallet's mutex.
#pragma once

#include "primitives/script.h"
#include "primitives/transaction.h"
#include "util/uint256.h"
#include "wallet/records/transaction_outline.h"

#include <optional>
#include <vector>

namespace wallet {

class CWallet;

// The vault that all the scripts pay to.
std::optional<uint256> FindCommonVault(const CWallet& wallet, const std::vector<CScript>& scripts);

// Whether the scripts pay to one vault, or none of them to any. Change of coins that are mixed otherwise
// would carry money out of a vault.
bool HaveOneOwner(const CWallet& wallet, const std::vector<CScript>& scripts);

// Outputs to vaults are change exactly when all inputs come from the same vault.
bool IsChangeOfPayment(const CWallet& wallet, const std::vector<CTxIn>& inputs, const CTxOut& output);

// Whether a vault has paid to its own address: then nothing tells the payment from its change.
bool StaysInVault(const CWallet& wallet, const TxOutline& payment);

} // namespace wallet
