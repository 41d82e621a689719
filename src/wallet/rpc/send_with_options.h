#pragma once

#include "primitives/transaction.h"
#include "rpc/framework/method_description.h"
#include "json/univalue.h"

#include <vector>

namespace wallet {

class CWallet;

// Signs a funded transaction, then records and sends it. The options "psbt" and "add_to_wallet" make it hand the
// transaction back instead, and so do missing signatures.
UniValue FinishSpend(CWallet& wallet, const UniValue& options, const CMutableTransaction& tx);
std::vector<RPCResult> FinishSpendResult();

} // namespace wallet
