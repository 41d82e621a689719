/*
 * Applies two rules to transactions with dust outputs: they must pay no fee, and an unconfirmed
 * child must spend all the dust of each parent it spends from. The first looks at a single
 * transaction, the second at a whole package together with the mempool.
 */
#include "mempool/ephemeral_dust.h"

#include "mempool/mempool.h"
#include "policy/standardness.h"
#include "util/format.h"

#include <algorithm>
#include <map>
#include <set>

namespace {

using PackageByTxid = std::map<uint256, const CTransaction*>;

// The dust of all unconfirmed parents, in the package or in the mempool.
std::set<COutPoint> DustOfParents(const CTransaction& tx, const PackageByTxid& package,
                                  CFeeRatePerKvB dust_relay_feerate, const CTxMemPool& mempool)
{
    std::set<COutPoint> dust;
    std::set<uint256> seen;
    for (const CTxIn& input : tx.vin) {
        const uint256& txid = input.prevout.hash;
        // Several inputs may spend from one parent; its outputs are examined once.
        if (!seen.insert(txid).second) continue;
        const auto in_package = package.find(txid);
        // Holds a reference so that the raw `parent` pointer stays valid during the loop body. The
        // package is searched first.
        const TransactionRef in_mempool{in_package == package.end() ? mempool.get(txid) : nullptr};
        const CTransaction* parent = in_package == package.end() ? in_mempool.get() : in_package->second;
        // A parent found in neither place adds no dust.
        if (!parent) continue;
        for (const uint32_t position : GetDustOutputs(*parent, dust_relay_feerate))
            dust.emplace(txid, position);
    }
    return dust;
}

} // namespace

bool PreCheckEphemeralDust(const CTransaction& tx, CFeeRatePerKvB dust_relay_feerate, CAmount base_fee,
                           CAmount modified_fee, TxValidationState& state)
{
    // Both fees must be zero: with a base fee of 0 and a modified fee of 500, dust is still
    // refused.
    if (base_fee == 0 && modified_fee == 0) return true;
    if (GetDustOutputs(tx, dust_relay_feerate).empty()) return true;
    return state.Invalid(TxValidationResult::TX_NOT_STANDARD, "dust", "tx with dust output must be 0-fee");
}

bool CheckEphemeralDustSpends(const Package& package, CFeeRatePerKvB dust_relay_feerate,
                              const CTxMemPool& mempool, TxValidationState& child_state, uint256& child_wtxid)
{
    // Filled before the check, so a parent is found wherever it stands in the package.
    PackageByTxid by_txid;
    for (const TransactionRef& tx : package) by_txid.emplace(tx->GetHash(), tx.get());
    for (const TransactionRef& tx : package) {
        std::set<COutPoint> unspent{DustOfParents(*tx, by_txid, dust_relay_feerate, mempool)};
        // If a parent has dust at output 2 and the child spends only output 0, output 2 remains
        // and the package fails.
        for (const CTxIn& input : tx->vin) unspent.erase(input.prevout);
        if (unspent.empty()) continue;
        // Set only on failure, for the first offending child.
        child_wtxid = tx->GetWitnessHash();
        return child_state.Invalid(
            TxValidationResult::TX_POOL_POLICY, "missing-ephemeral-spends",
            tinyformat::formatString("tx %s (wtxid=%s) did not spend parent's ephemeral dust",
                                     tx->GetHash().ToString(), child_wtxid.ToString()));
    }
    return true;
}
