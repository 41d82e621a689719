#pragma once

#include "consensus/validation_state.h"
#include "primitives/amount.h"

#include <cstdint>
#include <utility>
#include <vector>

class CBlockIndex;
class CCoinsViewCache;
class CTransaction;

bool IsFinalTransaction(const CTransaction& tx, int32_t block_height, int64_t block_time);

// The last height and the last time at which relative locks (BIP68) still hold the transaction back; -1 where
// there is no lock. `coin_heights` has one entry for each input; that of an input without a lock becomes 0.
std::pair<int32_t, int64_t> CalculateSequenceLocks(const CTransaction& tx, int flags,
                                                   std::vector<int32_t>& coin_heights,
                                                   const CBlockIndex& block);
bool CheckSequenceLockPair(const CBlockIndex& block, const std::pair<int32_t, int64_t>& locks);
bool SequenceLocksPass(const CTransaction& tx, int flags, std::vector<int32_t>& coin_heights,
                       const CBlockIndex& block);

unsigned int CountLegacySigOps(const CTransaction& tx);
unsigned int CountP2SHSigOps(const CTransaction& tx, const CCoinsViewCache& coins);
// The view holds every coin that the transaction spends.
int64_t TransactionSigOpCost(const CTransaction& tx, const CCoinsViewCache& coins, uint32_t script_flags);

namespace Consensus {

// Checks a transaction, no coinbase, against the coins that it spends; writes the fee on success only.
bool CheckTxInputs(const CTransaction& tx, TxValidationState& state, const CCoinsViewCache& coins,
                   int32_t spend_height, CAmount& fee, int32_t zeip3_activation_height,
                   int64_t spend_median_time_past);

} // namespace Consensus
