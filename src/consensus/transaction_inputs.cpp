/*
 * Applies the rules for transactions that depend on the chain and on the coins being spent: lock
 * times, relative sequence locks, signature operation costs, P2QR time locks and amounts.
 * Consensus::CheckTxInputs looks for missing coins first and then lets SpentCoinOf fetch them,
 * which treats an absent coin as fatal. The signature operation counters rely on the same lookup,
 * so their callers must have made sure that the coins exist. Sequence locks are worked out in two
 * steps, first the last locked height and time, then their comparison with a block.
 */
#include "consensus/transaction_inputs.h"

#include "chain/block_index.h"
#include "chain/coins.h"
#include "consensus/large_transactions.h"
#include "consensus/limits.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "script/input_verification.h"
#include "script/p2qr_scripts.h"
#include "script/verify_flags.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <string>

namespace {

using tinyformat::formatString;

// The coin must be present and unspent; anything else is a caller's mistake and stops the program
// instead of rejecting the transaction.
const UnspentCoin& SpentCoinOf(const CTxIn& input, const CCoinsViewCache& coins)
{
    const UnspentCoin& coin = coins.PeekCoin(input.prevout);
    FATAL_CHECK(!coin.IsSpent());
    return coin;
}

// The extracted program and descriptor are discarded: only whether the script has the time-lock
// form counts.
bool CreatesTimeLockOutput(const CTransaction& tx)
{
    uint256 program;
    P2QRTimeLockDescriptor lock;
    return std::any_of(tx.vout.begin(), tx.vout.end(), [&](const CTxOut& output) {
        return ExtractP2QRTimeLockProgram(output.scriptPubKey, program, lock);
    });
}

// Where and when coins are being spent.
struct SpendPoint {
    int32_t height;
    int64_t median_time_past;
};

// Returns what state.Invalid returns, so that callers can reject and leave in one statement.
bool RejectTimeLock(TxValidationState& state, TxValidationResult result, const char* reason,
                    std::string message)
{
    return state.Invalid(result, reason, "P2QR-TIMELOCK: " + std::move(message));
}

// What is too early here may be right for a peer that has the next block already.
bool RejectEarlyTimeLock(TxValidationState& state, const char* reason, std::string message)
{
    return RejectTimeLock(state, TxValidationResult::TX_PREMATURE, reason, std::move(message));
}

// A script without the time-lock form passes. For the others, an unknown version or lock type is a
// consensus failure, since waiting cannot cure it, while a lock that has not yet run out is merely
// premature.
bool CheckTimeLock(const CScript& script, const SpendPoint& now, TxValidationState& state)
{
    uint256 program;
    P2QRTimeLockDescriptor lock;
    if (!ExtractP2QRTimeLockProgram(script, program, lock)) return true;
    if (lock.version != P2QRTimeLockDescriptor::VERSION) {
        return RejectTimeLock(state, TxValidationResult::TX_CONSENSUS, "bad-txns-timelock-bad-version",
                              formatString("unsupported descriptor version %d", lock.version));
    }
    // The lock value is the first height or time at which the coin is free.
    switch (lock.lock_type) {
    case P2QRTimeLockDescriptor::LOCK_HEIGHT:
        // A lock value of 500 refuses a spend at height 499 and allows one at 500. The height is
        // widened to the unsigned type of the comparison, so that large lock values are not cut
        // off.
        return static_cast<uint64_t>(now.height) >= lock.lock_value ||
               RejectEarlyTimeLock(
                   state, "bad-txns-timelock-not-met",
                   formatString("locked until block %d, spend height %d", lock.lock_value, now.height));
    case P2QRTimeLockDescriptor::LOCK_MEDIAN_TIME:
        // Compared with the median time past that the caller supplies, not with any block's own
        // timestamp.
        return static_cast<uint64_t>(now.median_time_past) >= lock.lock_value ||
               RejectEarlyTimeLock(
                   state, "bad-txns-timelock-not-met",
                   formatString("locked until MTP %d, spend MTP %d", lock.lock_value, now.median_time_past));
    default:
        return RejectTimeLock(state, TxValidationResult::TX_CONSENSUS, "bad-txns-timelock-bad-type",
                              formatString("unsupported lock_type %d", lock.lock_type));
    }
}

bool CheckRelease(const UnspentCoin& coin, const SpendPoint& now, TxValidationState& state)
{
    // A coin from height 100 has depth 99 at height 199. With a maturity of 100 it would be
    // released at height 200.
    const int32_t depth = now.height - static_cast<int32_t>(coin.nHeight);
    if (coin.IsFromCoinbase() && depth < COINBASE_MATURITY) {
        return state.Invalid(TxValidationResult::TX_PREMATURE, "bad-txns-premature-spends-coinbase",
                             formatString("tried to spend coinbase at depth %d", depth));
    }
    return CheckTimeLock(coin.out.scriptPubKey, now, state);
}

} // namespace

bool IsFinalTransaction(const CTransaction& tx, int32_t block_height, int64_t block_time)
{
    if (tx.nLockTime == 0) return true;
    // Values below the threshold are heights, the others are times. The comparison that follows is
    // strict: a lock time of 500 keeps the transaction out of block 500 and lets it into block
    // 501.
    const int64_t reached = tx.nLockTime < LOCKTIME_THRESHOLD ? block_height : block_time;
    if (tx.nLockTime < reached) return true;
    // A lock time that has not been reached still has no effect when every input has the final
    // sequence number.
    return std::all_of(tx.vin.begin(), tx.vin.end(),
                       [](const CTxIn& input) { return input.nSequence == CTxIn::SEQUENCE_FINAL; });
}

// Returns the last height and the last time at which the transaction is still locked, with -1 for
// no lock. Both are maxima over the inputs, so the strictest one governs. `coin_heights` needs one
// entry per input, in the same order; entries of inputs with a disabled lock are overwritten with
// 0.
std::pair<int32_t, int64_t> CalculateSequenceLocks(const CTransaction& tx, int flags,
                                                   std::vector<int32_t>& coin_heights,
                                                   const CBlockIndex& block)
{
    FATAL_CHECK(coin_heights.size() == tx.vin.size());
    int32_t last_locked_height = -1;
    int64_t last_locked_time = -1;
    // Relative locks exist only from version 2 on and only when the flag asks for them. On this
    // path the coin heights stay untouched.
    if (tx.version < 2 || !(flags & LOCKTIME_ENFORCE_SEQUENCE)) return {last_locked_height, last_locked_time};

    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const uint32_t sequence = tx.vin[i].nSequence;
        if (sequence & CTxIn::SEQUENCE_LOCK_DISABLED) {
            coin_heights[i] = 0;
            continue;
        }
        const auto lock = static_cast<int32_t>(sequence & CTxIn::SEQUENCE_LOCK_MASK);
        if (sequence & CTxIn::SEQUENCE_LOCK_BY_TIME) {
            // Time counts from the median time before the coin's block.
            const CBlockIndex* start = block.GetAncestor(std::max(coin_heights[i] - 1, 0));
            FATAL_CHECK(start != nullptr);
            // Time locks count in units of 512 seconds (BIP68): a lock of 3 stands for 1536
            // seconds. One second is taken off below because the result is the last locked time,
            // not the first free one.
            const int64_t seconds = int64_t{lock} << CTxIn::SEQUENCE_LOCK_TIME_SHIFT;
            last_locked_time = std::max(last_locked_time, start->MedianTimePast() + seconds - 1);
        } else {
            // A coin from height 100 with a lock of 10 gives 109, so block 110 is the first that
            // may hold the spend.
            last_locked_height = std::max(last_locked_height, coin_heights[i] + lock - 1);
        }
    }
    return {last_locked_height, last_locked_time};
}

// Both comparisons are strict, to match pairs that name the last locked point. Time is the median
// time past of the parent, so the block must have one.
bool CheckSequenceLockPair(const CBlockIndex& block, const std::pair<int32_t, int64_t>& locks)
{
    FATAL_CHECK(block.pprev != nullptr);
    return locks.first < block.nHeight && locks.second < block.pprev->MedianTimePast();
}

bool SequenceLocksPass(const CTransaction& tx, int flags, std::vector<int32_t>& coin_heights,
                       const CBlockIndex& block)
{
    return CheckSequenceLockPair(block, CalculateSequenceLocks(tx, flags, coin_heights, block));
}

// Reads no coins, so it also works for a coinbase and for transactions whose inputs are unknown.
unsigned int CountLegacySigOps(const CTransaction& tx)
{
    unsigned int count = 0;
    for (const CTxIn& input : tx.vin) count += input.scriptSig.CountSigOps(/*accurate=*/false);
    for (const CTxOut& output : tx.vout) count += output.scriptPubKey.CountSigOps(/*accurate=*/false);
    return count;
}

unsigned int CountP2SHSigOps(const CTransaction& tx, const CCoinsViewCache& coins)
{
    if (tx.IsCoinBase()) return 0;
    unsigned int count = 0;
    for (const CTxIn& input : tx.vin) {
        const CScript& script = SpentCoinOf(input, coins).out.scriptPubKey;
        // The operations of a P2SH spend sit in the redeem script that the input pushes, which is
        // why the input script is handed over here.
        if (script.IsP2SH()) count += script.CountSigOpsForScriptSig(input.scriptSig);
    }
    return count;
}

// Operations outside the witness weigh the scale factor, witness ones count as reported. At a
// factor of 4, two legacy operations, one P2SH operation and a witness count of 3 cost (2 + 1) * 4
// + 3 = 15.
int64_t TransactionSigOpCost(const CTransaction& tx, const CCoinsViewCache& coins, uint32_t script_flags)
{
    int64_t cost = int64_t{CountLegacySigOps(tx)} * WITNESS_SCALE_FACTOR;
    // A coinbase spends no coins, so the lookups below would be fatal for it.
    if (tx.IsCoinBase()) return cost;
    if (script_flags & SCRIPT_VERIFY_P2SH) cost += int64_t{CountP2SHSigOps(tx, coins)} * WITNESS_SCALE_FACTOR;
    for (const CTxIn& input : tx.vin) {
        cost += CountWitnessSignatureOps(input.scriptSig, SpentCoinOf(input, coins).out.scriptPubKey,
                                         &input.scriptWitness, script_flags);
    }
    return cost;
}

// `fee` is written on success alone; on failure the reason is in `state`.
bool Consensus::CheckTxInputs(const CTransaction& tx, TxValidationState& state, const CCoinsViewCache& coins,
                              int32_t spend_height, CAmount& fee, int32_t zeip3_activation_height,
                              int64_t spend_median_time_past)
{
    // Has to come first: the lookups further down stop the program on a missing coin.
    if (!coins.HaveAllInputs(tx)) {
        return state.Invalid(TxValidationResult::TX_INPUTS_MISSING, "bad-txns-inputs-missingorspent",
                             "CheckTxInputs: inputs missing/spent");
    }
    // The activation height itself already falls under the new rules.
    const bool zeip3_active = spend_height >= zeip3_activation_height;
    if (IsTooLargeForItsInputs(tx, coins, zeip3_active)) {
        return state.Invalid(
            TxValidationResult::TX_CONSENSUS, "bad-txns-large-ordinary-input",
            formatString("a transaction above weight %d may only spend P2QR coins", MAX_ORDINARY_TX_WEIGHT));
    }
    if (!zeip3_active && CreatesTimeLockOutput(tx)) {
        return RejectEarlyTimeLock(state, "bad-txns-timelock-output-premature",
                                   "output creation is not enabled until the ZEIP-3 activation height");
    }

    const SpendPoint now{spend_height, spend_median_time_past};
    CAmount value_in = 0;
    for (const CTxIn& input : tx.vin) {
        const UnspentCoin& coin = SpentCoinOf(input, coins);
        if (zeip3_active && !CheckRelease(coin, now, state)) return false;
        // The coin is tested before it is added, and the sum before it is stored. Both operands
        // are then within the money range, so the addition cannot overflow.
        if (!MoneyRange(coin.out.nValue) || !MoneyRange(value_in + coin.out.nValue)) {
            return state.Invalid(TxValidationResult::TX_CONSENSUS, "bad-txns-inputvalues-outofrange");
        }
        value_in += coin.out.nValue;
    }

    const CAmount value_out = tx.GetValueOut();
    // Equal sums are allowed and give a fee of 0. Testing this before the subtraction keeps the
    // fee from becoming negative.
    if (value_in < value_out) {
        return state.Invalid(TxValidationResult::TX_CONSENSUS, "bad-txns-in-belowout",
                             formatString("value in (%s) < value out (%s)", FormatCoinAmount(value_in),
                                          FormatCoinAmount(value_out)));
    }
    if (!MoneyRange(value_in - value_out)) {
        return state.Invalid(TxValidationResult::TX_CONSENSUS, "bad-txns-fee-outofrange");
    }
    fee = value_in - value_out;
    return true;
}
