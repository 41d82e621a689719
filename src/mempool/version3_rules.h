#pragma once

#include "mempool/mempool_entry.h"
#include "policy/packages.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

// Transactions of version 3 keep to pairs while they are unconfirmed, a parent and a small child, so that
// they stay cheap to replace.
inline constexpr uint32_t TRUC_VERSION = 3;

struct TRUCViolation {
    std::string reason;
    // The parent's other child, where evicting it would make room; may be null.
    TransactionRef evictable_sibling;
};

// Both need the mempool's lock. The ancestors are those in the mempool.

std::optional<TRUCViolation> SingleTRUCChecks(const CTransaction& tx, const EntrySet& ancestors,
                                              const std::set<uint256>& direct_conflicts,
                                              int64_t virtual_size);
std::optional<std::string> PackageTRUCChecks(const CTransaction& tx, int64_t virtual_size,
                                             const Package& package, const EntrySet& ancestors);

// Positions of the package transactions before this one that it spends from.
std::vector<size_t> FindPackageParents(const Package& package, const CTransaction& tx);
