#pragma once

#include "mempool/mempool.h"
#include "policy/fee_rate.h"
#include "policy/replaceability.h"
#include "primitives/amount.h"
#include "util/uint256.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <utility>

class CTransaction;

// When a transaction may take the place of others that spend the same outputs. All but the second need the
// mempool's lock; the checks give the reason against it, or nothing.
//
// Direct conflicts are the entries that spend the same outputs; all conflicts are those and their
// descendants.

// A transaction may be replaced when it or an unconfirmed ancestor says so.
ReplaceabilityState IsRBFOptIn(const CTransaction& tx, const CTxMemPool& mempool);
ReplaceabilityState IsRBFOptInWithoutMempool(const CTransaction& tx);

// The replacement does not depend on what it replaces.
std::optional<std::string> CheckAncestorsNotConflicting(const EntrySet& ancestors,
                                                        const std::set<uint256>& direct_conflicts,
                                                        const uint256& txid);
// Adds all conflicts to the set, unless they are too many.
std::optional<std::string> CollectReplacementConflicts(const CTransaction& tx, const CTxMemPool& mempool,
                                                       const EntrySet& direct_conflicts,
                                                       EntrySet& all_conflicts);
// The replacement needs no unconfirmed transaction that the direct conflicts did not need.
std::optional<std::string> CheckReplacementNewInputs(const CTransaction& tx, const CTxMemPool& mempool,
                                                     const EntrySet& direct_conflicts);
std::optional<std::string> CheckReplacementFeeRates(const EntrySet& direct_conflicts,
                                                    CFeeRatePerKvB replacement_feerate, const uint256& txid);
// The replacement pays for all conflicts and, on top, for its own way through the network.
std::optional<std::string> CheckReplacementFees(CAmount original_fees, CAmount replacement_fees,
                                                int32_t replacement_size, CFeeRatePerKvB relay_feerate,
                                                const uint256& txid);

enum class DiagramCheckError {
    UNCALCULABLE = 0,
    FAILURE = 1, // not better than before
};

std::optional<std::pair<DiagramCheckError, std::string>>
CheckFeerateDiagramImprovement(const CTxMemPool::PendingChanges& changes);
