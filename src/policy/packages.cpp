/*
 * Judges groups of transactions without looking up the outputs they spend, and gives a group one
 * hash. CheckPackageWellFormed tests count, weight, duplicates, order and conflicts in turn, and
 * the first failure sets the reason. The set of ids built for the duplicate test is handed on to
 * the order test, which uses it up. The child-with-parents checks stand apart from this and take
 * the last transaction as the child.
 */
#include "policy/packages.h"

#include "crypto/sha256.h"
#include "primitives/block.h"
#include "primitives/salted_hashers.h"
#include "util/checks.h"

#include <algorithm>
#include <numeric>
#include <unordered_set>

namespace {

constexpr int64_t MAX_PACKAGE_WEIGHT = MAX_BLOCK_WEIGHT;

using TxidSet = std::unordered_set<uint256, TxidSipHasher>;

// Equal ids collapse into one entry, so a set smaller than the list reveals a duplicate. Each
// pointer is dereferenced, so none may be null.
TxidSet TxidsOf(std::span<const TransactionRef> transactions)
{
    TxidSet txids;
    for (const TransactionRef& tx : transactions) txids.insert(tx->GetHash());
    return txids;
}

bool SpendsFrom(const CTransaction& tx, const TxidSet& txids)
{
    return std::any_of(tx.vin.begin(), tx.vin.end(),
                       [&](const CTxIn& input) { return txids.contains(input.prevout.hash); });
}

bool IsTopoSorted(const Package& package, TxidSet not_yet_seen)
{
    for (const TransactionRef& tx : package) {
        // The set still holds this transaction's own id, so spending from itself fails like
        // spending from a later one. The id may be erased only after this test.
        if (SpendsFrom(*tx, not_yet_seen)) return false;
        not_yet_seen.erase(tx->GetHash());
    }
    return true;
}

// The order of the ids as texts show them.
bool ShownBefore(const uint256& a, const uint256& b)
{
    // Compares from the last byte to the first.
    return std::lexicographical_compare(
        std::make_reverse_iterator(a.end()), std::make_reverse_iterator(a.begin()),
        std::make_reverse_iterator(b.end()), std::make_reverse_iterator(b.begin()));
}

} // namespace

bool CheckPackageWellFormed(const Package& package, PackageValidationState& state, bool require_sorted)
{
    const auto refuse = [&](const char* reason) {
        return state.Invalid(PackageValidationResult::PKG_POLICY, reason);
    };
    if (package.size() > MAX_PACKAGE_COUNT) return refuse("package-too-many-transactions");

    const int64_t weight =
        std::accumulate(package.begin(), package.end(), int64_t{0},
                        [](int64_t sum, const TransactionRef& tx) { return sum + TransactionWeight(*tx); });
    // One transaction alone has limits of its own.
    if (package.size() > 1 && weight > MAX_PACKAGE_WEIGHT) return refuse("package-too-large");

    TxidSet txids{TxidsOf(package)};
    // Must come before the order test, where the first copy of a repeated id would erase it for
    // both, and before the set is moved away.
    if (txids.size() != package.size()) return refuse("package-contains-duplicates");
    if (require_sorted && !IsTopoSorted(package, std::move(txids))) return refuse("package-not-sorted");
    if (!IsConsistentPackage(package)) return refuse("conflict-in-package");
    return true;
}

bool IsTopoSortedPackage(const Package& package) { return IsTopoSorted(package, TxidsOf(package)); }

bool IsConsistentPackage(const Package& package)
{
    std::unordered_set<COutPoint, OutpointSipHasher> spent;
    for (const TransactionRef& tx : package) {
        // Missing inputs count as a conflict, so CheckPackageWellFormed refuses them with the same
        // reason.
        if (tx->vin.empty()) return false;
        for (const CTxIn& input : tx->vin) {
            if (spent.contains(input.prevout)) return false;
        }
        // Only now: an output that one transaction spends twice is not the package's fault.
        for (const CTxIn& input : tx->vin) spent.insert(input.prevout);
    }
    return true;
}

bool IsChildWithParentsPackage(const Package& package)
{
    FATAL_CHECK(std::all_of(package.begin(), package.end(), [](const auto& tx) { return tx != nullptr; }));
    // Also keeps back() and end() - 1 valid below when the package is empty.
    if (package.size() < 2) return false;
    TxidSet spent_txids;
    for (const CTxIn& input : package.back()->vin) spent_txids.insert(input.prevout.hash);
    // Only membership counts here, so the parents may stand in any order.
    return std::all_of(package.begin(), package.end() - 1,
                       [&](const TransactionRef& tx) { return spent_txids.contains(tx->GetHash()); });
}

bool IsChildWithParentsTreePackage(const Package& package)
{
    // Guarantees at least two transactions, which end() - 1 relies on.
    if (!IsChildWithParentsPackage(package)) return false;
    const std::span parents{package.begin(), package.end() - 1};
    const TxidSet parent_txids{TxidsOf(parents)};
    return std::none_of(parents.begin(), parents.end(),
                        [&](const TransactionRef& tx) { return SpendsFrom(*tx, parent_txids); });
}

uint256 ComputePackageHash(std::span<const TransactionRef> transactions)
{
    std::vector<uint256> wtxids;
    wtxids.reserve(transactions.size());
    for (const TransactionRef& tx : transactions) wtxids.push_back(tx->GetWitnessHash());
    // Sorting makes [a, b] and [b, a] hash alike. Since witness hashes go in, a changed witness
    // changes the result.
    std::sort(wtxids.begin(), wtxids.end(), ShownBefore);

    Sha256Hasher hasher;
    for (const uint256& wtxid : wtxids) hasher.Write(wtxid.data(), wtxid.size());
    uint256 hash;
    hasher.Finalize(hash.data());
    return hash;
}
