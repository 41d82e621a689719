#pragma once

#include "primitives/transaction.h"
#include "rpc/framework/method_description.h"
#include "wallet/address_book.h"
#include "json/univalue.h"

#include <functional>
#include <vector>

namespace wallet {

class CWallet;

// Signs a funded transaction, then records and sends it. The options "psbt" and "add_to_wallet" make it hand
// the transaction back instead, and so do missing signatures.
UniValue FinishSpend(const JSONRPCRequest& request, CWallet& wallet, const UniValue& options,
                     const CMutableTransaction& tx);
std::vector<RPCResult> FinishSpendResult();
// The answer of `finish`. If it fails, inputs that the method has locked, as its options wanted, are free
// again.
UniValue FinishOrUnlock(CWallet& wallet, const UniValue& options, const CTransaction& tx,
                        const LockedOutputs& locked_before, const std::function<UniValue()>& finish);

} // namespace wallet
