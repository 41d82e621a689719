#pragma once

#include "consensus/validation_state.h"

class CTransaction;

// Everything that can be decided from the transaction alone. Among it: a transaction creates only P2SH, P2QR
// and P2QR time-lock outputs.
bool CheckTransactionSanity(const CTransaction& tx, TxValidationState& state);
