#pragma once

#include "consensus/validation_state.h"
#include "policy/fee_rate.h"
#include "policy/packages.h"
#include "primitives/amount.h"
#include "util/uint256.h"

class CTransaction;
class CTxMemPool;

// A dust output may enter the mempool only with a child that spends it, in a transaction that pays no fee:
// then nobody mines it alone. On false the state has the reason.

bool PreCheckEphemeralDust(const CTransaction& tx, CFeeRatePerKvB dust_relay_feerate, CAmount base_fee,
                           CAmount modified_fee, TxValidationState& state);

// Every transaction of the package spends all dust of the unconfirmed parents that it spends from. State and
// wtxid are those of the first that does not.
bool CheckEphemeralDustSpends(const Package& package, CFeeRatePerKvB dust_relay_feerate,
                              const CTxMemPool& mempool, TxValidationState& child_state,
                              uint256& child_wtxid);
