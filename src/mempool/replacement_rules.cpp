/*
 * Holds the separate tests that decide whether a transaction may replace mempool entries. They
 * change nothing in the mempool and do not call each other; the caller brings the conflicts, fees
 * and sizes and chooses the order. CollectReplacementConflicts also fills the set of all
 * conflicts, from which the original fees can be summed. The last test compares fee rate diagrams
 * from before and after the pending changes instead of single numbers.
 */
#include "mempool/replacement_rules.h"

#include "primitives/salted_hashers.h"
#include "util/format.h"

#include <algorithm>
#include <unordered_set>

using tinyformat::formatString;

namespace {

// Counts direct conflicts and their descendants; exactly 100 are still allowed.
constexpr int64_t MAX_REPLACEMENTS = 100;

} // namespace

ReplaceabilityState IsRBFOptInWithoutMempool(const CTransaction& tx)
{
    // Without the mempool the ancestors cannot be examined, so a transaction that does not signal
    // is unknown, not final.
    return TxSignalsOptInReplace(tx) ? ReplaceabilityState::REPLACEABLE : ReplaceabilityState::UNKNOWN;
}

ReplaceabilityState IsRBFOptIn(const CTransaction& tx, const CTxMemPool& mempool)
{
    if (TxSignalsOptInReplace(tx)) return ReplaceabilityState::REPLACEABLE;
    const CTxMemPoolEntry* entry = mempool.GetEntry(tx.GetHash());
    // An entry is needed to walk the ancestors; without one the answer stays open, as in
    // IsRBFOptInWithoutMempool.
    if (!entry) return ReplaceabilityState::UNKNOWN;
    const EntrySet ancestors{mempool.CollectAncestors(*entry)};
    const bool signals = std::any_of(ancestors.begin(), ancestors.end(), [](const CTxMemPoolEntry* ancestor) {
        return TxSignalsOptInReplace(ancestor->GetTx());
    });
    return signals ? ReplaceabilityState::REPLACEABLE : ReplaceabilityState::FINAL;
}

std::optional<std::string> CheckAncestorsNotConflicting(const EntrySet& ancestors,
                                                        const std::set<uint256>& direct_conflicts,
                                                        const uint256& txid)
{
    // An ancestor among the direct conflicts would leave together with them, and the replacement
    // would lose its own input.
    for (const CTxMemPoolEntry* ancestor : ancestors) {
        if (direct_conflicts.contains(ancestor->GetTxid())) {
            return formatString("%s spends conflicting transaction %s", txid.ToString(),
                                ancestor->GetTxid().ToString());
        }
    }
    return std::nullopt;
}

std::optional<std::string> CollectReplacementConflicts(const CTransaction& tx, const CTxMemPool& mempool,
                                                       const EntrySet& direct_conflicts,
                                                       EntrySet& all_conflicts)
{
    // Counts shared descendants more than once, and so needs no walk.
    int64_t count = 0;
    // Two conflicts that share a descendant count it twice, so this may refuse slightly fewer than
    // 101 distinct entries, but it never lets more than 100 through. It comes before the walks
    // below to bound their cost.
    for (const CTxMemPoolEntry* conflict : direct_conflicts) {
        count += conflict->GetCountWithDescendants();
        if (count > MAX_REPLACEMENTS) {
            return formatString("rejecting replacement %s; too many potential replacements (%d > %d)",
                                tx.GetHash().ToString(), count, MAX_REPLACEMENTS);
        }
    }
    for (const CTxMemPoolEntry* conflict : direct_conflicts) {
        mempool.CollectDescendants(*conflict, all_conflicts);
    }
    return std::nullopt;
}

std::optional<std::string> CheckReplacementNewInputs(const CTransaction& tx, const CTxMemPool& mempool,
                                                     const EntrySet& direct_conflicts)
{
    // Compares transactions, not single outputs: another output of a parent that a conflict
    // already spends from is accepted.
    std::unordered_set<uint256, TxidSipHasher> known_parents;
    for (const CTxMemPoolEntry* conflict : direct_conflicts) {
        for (const CTxIn& input : conflict->GetTx().vin) known_parents.insert(input.prevout.hash);
    }
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const uint256& parent = tx.vin[i].prevout.hash;
        if (!known_parents.contains(parent) && mempool.GetEntry(parent)) {
            return formatString("replacement %s adds unconfirmed input, idx %d", tx.GetHash().ToString(), i);
        }
    }
    return std::nullopt;
}

std::optional<std::string> CheckReplacementFeeRates(const EntrySet& direct_conflicts,
                                                    CFeeRatePerKvB replacement_feerate, const uint256& txid)
{
    for (const CTxMemPoolEntry* conflict : direct_conflicts) {
        const CFeeRatePerKvB old_feerate{conflict->GetModifiedFee(),
                                         static_cast<uint32_t>(conflict->GetTxSize())};
        // Each direct conflict is compared by its own fee and size, without descendants. An equal
        // rate is not enough.
        if (replacement_feerate <= old_feerate) {
            return formatString("rejecting replacement %s; new feerate %s <= old feerate %s", txid.ToString(),
                                replacement_feerate.ToString(), old_feerate.ToString());
        }
    }
    return std::nullopt;
}

std::optional<std::string> CheckReplacementFees(CAmount original_fees, CAmount replacement_fees,
                                                int32_t replacement_size, CFeeRatePerKvB relay_feerate,
                                                const uint256& txid)
{
    // Equal fees pass here, and then the second test asks for the relay cost on top. This order
    // also means that the difference below is not negative.
    if (replacement_fees < original_fees) {
        return formatString("rejecting replacement %s, less fees than conflicting txs; %s < %s",
                            txid.ToString(), FormatCoinAmount(replacement_fees),
                            FormatCoinAmount(original_fees));
    }
    const CAmount additional_fees = AddSaturating(replacement_fees, -original_fees);
    const CAmount required_fees = relay_feerate.FeeFor(static_cast<uint32_t>(replacement_size));
    // A replacement of size 200 at a relay rate of 1000 needs 200 more: against original fees of
    // 1000, 1200 passes and 1199 does not.
    if (additional_fees < required_fees) {
        return formatString("rejecting replacement %s, not enough additional fees to relay; %s < %s",
                            txid.ToString(), FormatCoinAmount(additional_fees),
                            FormatCoinAmount(required_fees));
    }
    return std::nullopt;
}

std::optional<std::pair<DiagramCheckError, std::string>>
CheckFeerateDiagramImprovement(const CTxMemPool::PendingChanges& changes)
{
    const auto chunks = changes.CalculateChunks();
    if (!chunks) return std::pair{DiagramCheckError::UNCALCULABLE, OutcomeErrorText(chunks).untranslated};
    // Only a strictly better diagram passes; an equal one counts as failure. Chunks that cannot be
    // calculated have their own error, so callers can tell the two apart.
    if (CompareFeerateDiagrams(chunks->after, chunks->before) > 0) return std::nullopt;
    return std::pair{DiagramCheckError::FAILURE,
                     std::string{"insufficient feerate: does not improve feerate diagram"}};
}
