#pragma once

#include "consensus/validation_state.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <cstddef>
#include <span>
#include <vector>

// Related transactions that are judged together, parents before children. None is null.
using Package = std::vector<TransactionRef>;

inline constexpr size_t MAX_PACKAGE_COUNT = 25;

// Checks the package's shape alone. On false the state has the reason.
bool CheckPackageWellFormed(const Package& package, PackageValidationState& state, bool require_sorted);

// No transaction spends an output of itself or of a later one.
bool IsTopoSortedPackage(const Package& package);
// Every transaction has inputs, and no two of them spend the same output.
bool IsConsistentPackage(const Package& package);
// The last transaction spends from each of the others; it may spend other outputs too.
bool IsChildWithParentsPackage(const Package& package);
// And no parent spends from another.
bool IsChildWithParentsTreePackage(const Package& package);

// Names a package; the order of its transactions does not matter.
uint256 ComputePackageHash(std::span<const TransactionRef> transactions);
