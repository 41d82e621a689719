/*
 * Judges a transaction by its own contents, without the coins it spends or the chain.
 * CheckTransactionSanity runs its tests in a fixed order and stops at the first that fails, which
 * leaves its reason in the caller's state. Later steps rest on earlier ones: the coinbase branch
 * may read the first input because an empty list was refused before.
 */
#include "consensus/transaction_sanity.h"

#include "primitives/amount.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "script/templates.h"
#include "serialize/serialize.h"

#include <algorithm>
#include <vector>

namespace {

bool Reject(TxValidationState& state, const char* reason, const char* message = "")
{
    return state.Invalid(TxValidationResult::TX_CONSENSUS, reason, message);
}

// This binds coinbase outputs too, because CheckOutputs runs before the coinbase is told apart.
bool MayBeCreated(const CScript& script)
{
    switch (MatchScriptTemplate(script)) {
    case ScriptTemplateType::SCRIPTHASH:
    case ScriptTemplateType::QUORVANE_P2QR:
    case ScriptTemplateType::QUORVANE_P2QR_TIMELOCK: return true;
    default: return false;
    }
}

bool CheckOutputs(const CTransaction& tx, TxValidationState& state)
{
    CAmount total = 0;
    for (const CTxOut& output : tx.vout) {
        if (output.nValue < 0) return Reject(state, "bad-txns-vout-negative");
        if (output.nValue > MAX_MONEY_AMOUNT) return Reject(state, "bad-txns-vout-toolarge");
        if (!MayBeCreated(output.scriptPubKey)) {
            return Reject(
                state, "bad-txns-forbidden-output",
                "Quorvane transactions may only create native P2QR or wrapped P2SH-compatible outputs");
        }
        // The total is checked after each addition, so it cannot build up to an overflow over many
        // outputs.
        total += output.nValue;
        if (!MoneyRange(total)) return Reject(state, "bad-txns-txouttotal-toolarge");
    }
    return true;
}

bool SpendsAnOutputTwice(const CTransaction& tx)
{
    std::vector<COutPoint> spent;
    spent.reserve(tx.vin.size());
    for (const CTxIn& input : tx.vin) spent.push_back(input.prevout);
    // Sorting puts equal outpoints side by side, so one pass over neighbours finds a duplicate.
    std::sort(spent.begin(), spent.end());
    return std::adjacent_find(spent.begin(), spent.end()) != spent.end();
}

} // namespace

bool CheckTransactionSanity(const CTransaction& tx, TxValidationState& state)
{
    if (tx.vin.empty()) return Reject(state, "bad-txns-vin-empty");
    if (tx.vout.empty()) return Reject(state, "bad-txns-vout-empty");
    // Bytes outside the witness count WITNESS_SCALE_FACTOR times, so this refuses what would
    // exceed a block even with an empty witness.
    if (GetSerializedSize(tx, WITHOUT_WITNESS) * WITNESS_SCALE_FACTOR > MAX_BLOCK_WEIGHT) {
        return Reject(state, "bad-txns-oversize");
    }
    if (!CheckOutputs(tx, state)) return false;
    if (SpendsAnOutputTwice(tx)) return Reject(state, "bad-txns-inputs-duplicate");

    if (tx.IsCoinBase()) {
        const size_t script_size = tx.vin[0].scriptSig.size();
        return (script_size >= 2 && script_size <= 100) || Reject(state, "bad-cb-length");
    }
    // Only a coinbase may have a null prevout, and it has returned above.
    const auto spends_nothing = [](const CTxIn& input) { return input.prevout.IsNull(); };
    if (std::any_of(tx.vin.begin(), tx.vin.end(), spends_nothing))
        return Reject(state, "bad-txns-prevout-null");
    return true;
}
