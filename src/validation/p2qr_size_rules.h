#pragma once

#include "consensus/validation_state.h"

class CCoinsViewCache;
class CTransaction;

// What the mempool takes beyond the ordinary sizes, because ML-DSA-87 signatures and keys are large. On false
// the state has the reason.

// For a transaction above the ordinary weight: it pays to native P2QR outputs alone. That it also spends P2QR
// coins alone is a rule of the network, which Consensus::CheckTxInputs enforces.
bool CheckOversizedTransaction(const CTransaction& tx, TxValidationState& state);

// For input scripts above the ordinary size: each has the form of a P2QR spend. The view holds the coins that
// the transaction spends. `extended_limit` admits the larger policies that come with the ZEIP-3 activation
// height.
bool CheckLongInputScripts(const CTransaction& tx, const CCoinsViewCache& coins, bool extended_limit,
                           TxValidationState& state);
