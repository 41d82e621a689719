/*
 * Decides whether a transaction may join its unconfirmed relatives under the version 3 limits, and
 * returns a reason when it may not or an empty optional when it may. SingleTRUCChecks judges a
 * transaction against the mempool alone and can also name a sibling to evict. PackageTRUCChecks
 * judges one member of a package, adding the parents that FindPackageParents finds there to those
 * in the mempool. Both leave their arguments and the mempool unchanged, so acting on a violation
 * is up to the caller.
 */
#include "mempool/version3_rules.h"

#include "primitives/salted_hashers.h"
#include "util/format.h"

#include <algorithm>
#include <unordered_set>

using tinyformat::formatString;

namespace {

// In virtual bytes.
constexpr int64_t MAX_SIZE = 10'000;
constexpr int64_t MAX_CHILD_SIZE = 1'000;
// The transaction included.
constexpr size_t MAX_ANCESTORS = 2;
// The parent itself is counted, as in GetCountWithDescendants(), so 2 leaves room for one child.
constexpr int64_t MAX_DESCENDANTS = 2;

bool IsTRUC(const CTransaction& tx) { return tx.version == TRUC_VERSION; }

std::string NameOf(const CTransaction& tx)
{
    return formatString("tx %s (wtxid=%s)", tx.GetHash().ToString(), tx.GetWitnessHash().ToString());
}

// Serves both directions of the mismatch, since each version text is taken from the transaction it
// describes.
std::string SpendsOtherVersion(const CTransaction& tx, const CTransaction& parent)
{
    const auto version_of = [](const CTransaction& of) { return IsTRUC(of) ? "version=3" : "non-version=3"; };
    return formatString("%s %s cannot spend from %s %s", version_of(tx), NameOf(tx), version_of(parent),
                        NameOf(parent));
}

std::string TooBig(const CTransaction& tx, int64_t size, bool is_child)
{
    return formatString("version=3 %s%s is too big: %u > %u virtual bytes", is_child ? "child " : "",
                        NameOf(tx), size, is_child ? MAX_CHILD_SIZE : MAX_SIZE);
}

std::string TooManyAncestors(const CTransaction& tx) { return NameOf(tx) + " would have too many ancestors"; }

std::string TooManyDescendants(const CTransaction& parent)
{
    return NameOf(parent) + " would exceed descendant count limit";
}

} // namespace

std::optional<TRUCViolation> SingleTRUCChecks(const CTransaction& tx, const EntrySet& ancestors,
                                              const std::set<uint256>& direct_conflicts, int64_t virtual_size)
{
    for (const CTxMemPoolEntry* ancestor : ancestors) {
        // Versions may not mix in either direction, so this runs before transactions of other
        // versions are let through below.
        if (IsTRUC(ancestor->GetTx()) != IsTRUC(tx)) {
            return TRUCViolation{SpendsOtherVersion(tx, ancestor->GetTx()), nullptr};
        }
    }
    if (!IsTRUC(tx)) return std::nullopt;
    if (virtual_size > MAX_SIZE) return TRUCViolation{TooBig(tx, virtual_size, /*is_child=*/false), nullptr};
    // One ancestor gives 1 + 1 = 2 and passes, two give 3 and fail. Past this line the set holds
    // at most one entry, which must then be the direct parent.
    if (ancestors.size() + 1 > MAX_ANCESTORS) return TRUCViolation{TooManyAncestors(tx), nullptr};
    if (ancestors.empty()) return std::nullopt;

    if (virtual_size > MAX_CHILD_SIZE)
        return TRUCViolation{TooBig(tx, virtual_size, /*is_child=*/true), nullptr};
    const CTxMemPoolEntry& parent = **ancestors.begin();
    const EntrySet& siblings = parent.GetMemPoolChildrenConst();
    // A sibling that the transaction conflicts with directly would be replaced by it, so the
    // number of children does not grow.
    const bool replaces_sibling =
        std::any_of(siblings.begin(), siblings.end(), [&](const CTxMemPoolEntry* sibling) {
            return direct_conflicts.contains(sibling->GetTxid());
        });
    // A parent without children counts 1, and 1 + 1 fits the limit. With one child it counts 2,
    // and 3 does not fit.
    if (replaces_sibling || parent.GetCountWithDescendants() + 1 <= MAX_DESCENDANTS) return std::nullopt;

    // After a reorganisation the parent may have more relatives than the rules allow: then evicting one helps
    // nobody.
    const bool sibling_is_alone =
        parent.GetCountWithDescendants() == 2 && (*siblings.begin())->GetCountWithAncestors() == 2;
    return TRUCViolation{TooManyDescendants(parent.GetTx()),
                         sibling_is_alone ? (*siblings.begin())->GetSharedTx() : nullptr};
}

std::vector<size_t> FindPackageParents(const Package& package, const CTransaction& tx)
{
    // A set, because several inputs may spend outputs of the same parent, which must still be
    // reported once.
    std::unordered_set<uint256, TxidSipHasher> spent_txids;
    for (const CTxIn& input : tx.vin) spent_txids.insert(input.prevout.hash);
    std::vector<size_t> positions;
    // Stops at the transaction itself, so the result relies on parents standing before their
    // children in the package.
    for (size_t i = 0; i < package.size() && package[i]->GetHash() != tx.GetHash(); ++i) {
        if (spent_txids.contains(package[i]->GetHash())) positions.push_back(i);
    }
    return positions;
}

std::optional<std::string> PackageTRUCChecks(const CTransaction& tx, int64_t virtual_size,
                                             const Package& package, const EntrySet& ancestors)
{
    const std::vector<size_t> package_parents{FindPackageParents(package, tx)};
    if (!IsTRUC(tx)) {
        for (const CTxMemPoolEntry* ancestor : ancestors) {
            if (IsTRUC(ancestor->GetTx())) return SpendsOtherVersion(tx, ancestor->GetTx());
        }
        for (const size_t position : package_parents) {
            if (IsTRUC(*package.at(position))) return SpendsOtherVersion(tx, *package.at(position));
        }
        return std::nullopt;
    }
    if (virtual_size > MAX_SIZE) return TooBig(tx, virtual_size, /*is_child=*/false);
    // Both sources count together: one mempool ancestor and one package parent make 2, and with
    // the transaction itself 3, which is too many.
    const size_t parent_count = ancestors.size() + package_parents.size();
    if (parent_count + 1 > MAX_ANCESTORS) return TooManyAncestors(tx);
    if (parent_count == 0) return std::nullopt;

    if (virtual_size > MAX_CHILD_SIZE) return TooBig(tx, virtual_size, /*is_child=*/true);
    // Exactly one parent is left here, so when the mempool has none it is the first and only
    // package position.
    const CTransaction& parent =
        ancestors.empty() ? *package.at(package_parents.front()) : (*ancestors.begin())->GetTx();
    // The branch above covers other versions spending from version 3; this covers the opposite
    // case, for a parent from either source.
    if (!IsTRUC(parent)) return SpendsOtherVersion(tx, parent);
    for (const TransactionRef& other : package) {
        if (other->GetHash() == tx.GetHash()) continue;
        for (const CTxIn& input : other->vin) {
            // Another member spending from the same parent would be its second child.
            if (input.prevout.hash == parent.GetHash()) return TooManyDescendants(parent);
            // A member spending from this transaction would be a third generation, so the reason
            // names that member and not this transaction.
            if (input.prevout.hash == tx.GetHash()) return TooManyAncestors(*other);
        }
    }
    // Only a parent in the mempool can have children there, and its count includes itself, so more
    // than 1 means the place is taken. No sibling is offered for eviction here.
    const bool has_mempool_children =
        !ancestors.empty() && (*ancestors.begin())->GetCountWithDescendants() > 1;
    if (has_mempool_children) return TooManyDescendants(parent);
    return std::nullopt;
}
