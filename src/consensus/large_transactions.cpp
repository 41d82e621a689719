/*
 * Reports a transaction above the ordinary weight limit when at least one of its inputs spends a
 * coin that is not P2QR, directly or through P2SH.
 */
#include "consensus/large_transactions.h"

#include "chain/coins.h"
#include "consensus/limits.h"
#include "consensus/p2qr_spend.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "script/p2qr_scripts.h"

#include <algorithm>

bool IsTooLargeForItsInputs(const CTransaction& tx, const CCoinsViewCache& coins, bool zeip3_active)
{
    // The weight is tested first, so a transaction of at most 400,000 needs no coin lookups.
    return TransactionWeight(tx) > MAX_ORDINARY_TX_WEIGHT &&
           !std::ranges::all_of(tx.vin, [&](const CTxIn& input) {
               const CScript& script = coins.PeekCoin(input.prevout).out.scriptPubKey;
               return PaysToP2QRProgram(script) ||
                      IsP2SHCarriedP2QRSpend(script, input.scriptSig, zeip3_active);
           });
}
