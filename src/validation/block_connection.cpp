/*
 * Applies a block to a view of the coins and takes it off again. ConnectBlock repeats the basic
 * checks, then lets a BlockConnector go through the transactions in order: each is judged by the
 * coins it finds, its scripts are handed over for checking, and its coins are spent and made.
 * Weight, reward and the outcome of the scripts are settled at the end. The spent coins are
 * gathered as undo data, which DisconnectBlock later reads to restore them in reverse order. A
 * failure on either way may leave the view half changed, so the caller must then discard it.
 */
#include "consensus/block_checks.h"
#include "consensus/block_subsidy.h"
#include "consensus/limits.h"
#include "consensus/p2qr_weight.h"
#include "consensus/transaction_inputs.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "script/p2qr_scripts.h"
#include "script/verify_flags.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/translation.h"
#include "validation/block_script_checks.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <chrono>
#include <ranges>

namespace {

// So much work must lie above a block before its scripts may be taken as valid.
constexpr std::chrono::seconds ASSUMED_VALID_DEPTH = std::chrono::weeks{2};
// From here on heights in coinbases no longer keep transactions apart.
constexpr int DUPLICATE_CHECK_HEIGHT = 1'983'702;

// Gives false, so that a check can end with "return Reject(...)".
bool Reject(BlockValidationState& state, const std::string& reason, const std::string& message)
{
    return state.Invalid(BlockValidationResult::BLOCK_CONSENSUS, reason, message);
}

// Applies the transactions of one block to a view, in their order, and judges each by the coins that it
// finds. Their scripts are checked meanwhile.
class BlockConnector
{
public:
    BlockConnector(const CBlock& block, const CBlockIndex& entry, CCoinsViewCache& view,
                   ChainstateManager& chainman, BlockValidationState& state,
                   BlockScriptChecks& script_checks);

    // Leaves the reason in the state when it fails.
    bool Connect(StepClock& clock);

    // One entry for each transaction but the coinbase: entry i - 1 belongs to transaction i.
    // ConnectBlock writes it to disk after Connect has succeeded.
    CBlockUndo m_undo;

private:
    bool CheckNoCoinIsOverwritten();
    bool ConnectTransaction(size_t index);
    bool CheckCoinbaseOutputs(const CTransaction& coinbase);
    bool CheckInputs(const CTransaction& tx);
    bool CountSignatures(size_t index);
    bool CheckScripts(size_t index);
    void ApplyToCoins(const CTransaction& tx);
    bool CheckWeight();
    bool CheckReward();
    bool FinishScriptChecks();

    // These are references, so all that they name must outlive the connector.
    const CBlock& m_block;
    const CBlockIndex& m_entry;
    CCoinsViewCache& m_view;
    ChainstateManager& m_chainman;
    BlockValidationState& m_state;
    BlockScriptChecks& m_script_checks;

    // Members are initialized in the order of their declaration. This one must stay above the
    // flags below, which are worked out from it.
    const Consensus::ConsensusParams& m_consensus;
    // Read from the parent, so a connector cannot be made for genesis; ConnectBlock returns before
    // that.
    const int64_t m_parent_median_time;
    const int m_lock_time_flags;
    const bool m_p2qr_active;
    const bool m_zeip3_active;

    CAmount m_fees{0};
    // Includes the single input of the coinbase, which spends nothing.
    size_t m_input_count{0};
    SignatureCounts m_signatures;
    // Stays 0 until P2QR is active; before that CheckWeight measures the whole block at once.
    int64_t m_adjusted_weight{0};
    std::vector<int> m_coin_heights; // of the transaction at hand
};

BlockConnector::BlockConnector(const CBlock& block, const CBlockIndex& entry, CCoinsViewCache& view,
                               ChainstateManager& chainman, BlockValidationState& state,
                               BlockScriptChecks& script_checks)
    : m_block{block}, m_entry{entry}, m_view{view}, m_chainman{chainman}, m_state{state},
      m_script_checks{script_checks}, m_consensus{chainman.GetConsensus()},
      m_parent_median_time{entry.pprev->MedianTimePast()},
      m_lock_time_flags{entry.nHeight >= m_consensus.csvHeight ? LOCKTIME_ENFORCE_SEQUENCE : 0},
      m_p2qr_active{entry.nHeight >= m_consensus.p2qrActivationHeight},
      m_zeip3_active{entry.nHeight >= m_consensus.nZEIP3ActivationHeight}
{
    // The coinbase spends no coins and has no undo entry. A block without transactions would make
    // this subtraction wrap around, so CheckBlock must have passed.
    m_undo.transactions.reserve(block.vtx.size() - 1);
}

// Runs the checks in an order that they depend on: the sums over all transactions are complete
// only after the loop, and the scripts are waited for last.
bool BlockConnector::Connect(StepClock& clock)
{
    BlockTimings& timings = m_chainman.m_timings;
    // Has to come before the first transaction is applied, or the block's own outputs would be
    // taken for coins that it overwrites.
    if (!CheckNoCoinIsOverwritten()) return false;
    timings.Record("    - Fork checks", clock.Lap(), timings.fork_checks);

    for (size_t i = 0; i < m_block.vtx.size(); ++i) {
        if (!ConnectTransaction(i)) return false;
    }
    if (!CheckWeight()) return false;
    const BlockTimings::Duration connect = clock.Lap();
    timings.connect += connect;
    // A coinbase and two transactions with 2 and 3 inputs give a count of 6 and thus 5 spending
    // inputs. A block with just a coinbase gives 0, which per_input must not divide by.
    const size_t spending_inputs = m_input_count - 1;
    const auto per_input = [&](BlockTimings::Duration duration) {
        return spending_inputs == 0 ? 0.0 : ToMilliseconds(duration) / spending_inputs;
    };
    LOG_DEBUG(LogCategory::BENCH, "      - Connect %u transactions: %.2fms (%.3fms/tx, %.3fms/txin) %s\n",
              m_block.vtx.size(), ToMilliseconds(connect), ToMilliseconds(connect) / m_block.vtx.size(),
              per_input(connect), timings.AverageText(timings.connect));

    // The reward needs the fees of all transactions, so it cannot be judged earlier.
    if (!CheckReward() || !FinishScriptChecks()) return false;
    // The time for connecting is counted in here again: this figure covers both stages.
    const BlockTimings::Duration verify = connect + clock.Lap();
    timings.verify += verify;
    LOG_DEBUG(LogCategory::BENCH, "    - Verify %u txins: %.2fms (%.3fms/txin) %s\n", spending_inputs,
              ToMilliseconds(verify), per_input(verify), timings.AverageText(timings.verify));
    return true;
}

// A transaction must not repeat one whose outputs are not all spent (BIP30).
bool BlockConnector::CheckNoCoinIsOverwritten()
{
    // Null while the parent is below bip34Height, and then the coins are looked up. The hash is
    // compared as well, because the shortcut holds just for the chain on which it was established.
    const CBlockIndex* bip34_block = m_entry.pprev->GetAncestor(m_consensus.bip34Height);
    const bool heights_keep_apart = bip34_block && bip34_block->GetBlockHash() == m_consensus.bip34Hash;
    const bool may_repeat = IsDuplicateCoinbaseExceptionBlock(m_entry) || heights_keep_apart;
    // At height 1,983,701 the search may still be skipped; at 1,983,702 it is made whatever the
    // two conditions say.
    if (may_repeat && m_entry.nHeight < DUPLICATE_CHECK_HEIGHT) return true;

    for (const TransactionRef& tx : m_block.vtx) {
        for (uint32_t i = 0; i < tx->vout.size(); ++i) {
            // Spent coins are not in the view, so a repeated transaction passes once all its
            // outputs are spent.
            if (!m_view.HaveCoin({tx->GetHash(), i})) continue;
            return Reject(m_state, "bad-txns-BIP30", "tried to overwrite transaction");
        }
    }
    return true;
}

// All that looks at the spent coins (inputs, signature counts, scripts, adjusted weight) must come
// before ApplyToCoins, which removes them. As each transaction is applied before the next is
// judged, a later one may spend the outputs of an earlier one in the same block, but not the other
// way round.
bool BlockConnector::ConnectTransaction(size_t index)
{
    const CTransaction& tx = *m_block.vtx[index];
    m_input_count += tx.vin.size();
    if (tx.IsCoinBase() ? !CheckCoinbaseOutputs(tx) : !CheckInputs(tx)) return false;
    if (!CountSignatures(index) || !CheckScripts(index)) return false;
    if (m_p2qr_active) {
        m_adjusted_weight +=
            tx.IsCoinBase() ? TransactionWeight(tx) : GetP2QRAdjustedTransactionWeight(tx, m_view);
    }
    ApplyToCoins(tx);
    return true;
}

// Before ZEIP-3 a single time-locked output is enough to refuse the block. The program and the
// lock are read just to learn whether the script has that form.
bool BlockConnector::CheckCoinbaseOutputs(const CTransaction& coinbase)
{
    const auto is_time_locked = [](const CTxOut& output) {
        uint256 program;
        P2QRTimeLockDescriptor lock;
        return ExtractP2QRTimeLockProgram(output.scriptPubKey, program, lock);
    };
    if (m_zeip3_active || std::ranges::none_of(coinbase.vout, is_time_locked)) return true;
    return Reject(m_state, "bad-txns-timelock-output-premature",
                  "P2QR-TIMELOCK: coinbase output creation is not enabled until the ZEIP-3 activation "
                  "height");
}

// Checks amounts and locks and adds the fee to the block's total. A transaction's reason for
// failing is carried over into the state of the block.
bool BlockConnector::CheckInputs(const CTransaction& tx)
{
    TxValidationState tx_state;
    CAmount fee = 0;
    if (!Consensus::CheckTxInputs(tx, tx_state, m_view, m_entry.nHeight, fee,
                                  m_consensus.nZEIP3ActivationHeight, m_parent_median_time)) {
        return Reject(m_state, tx_state.GetRejectReason(),
                      tx_state.GetDebugMessage() + " in transaction " + tx.GetHash().ToString());
    }
    // Tested after every addition, so the total is within the money range whenever the next fee is
    // added, and the sum cannot overflow.
    m_fees += fee;
    if (!MoneyRange(m_fees)) {
        return Reject(m_state, "bad-txns-accumulated-fee-outofrange",
                      "accumulated fee in the block out of range");
    }

    // One height for each input, in the same order, since SequenceLocksPass matches them by
    // position.
    m_coin_heights.clear();
    for (const CTxIn& input : tx.vin) m_coin_heights.push_back(m_view.PeekCoin(input.prevout).nHeight);
    // Before csvHeight the flags are 0 and relative locks are not enforced. Under BIP68 a lock of
    // 10 blocks on a coin from height 100 lets it be spent from block 110 on.
    if (!SequenceLocksPass(tx, m_lock_time_flags, m_coin_heights, m_entry)) {
        return Reject(m_state, "bad-txns-nonfinal",
                      "contains a non-BIP68-final transaction " + tx.GetHash().ToString());
    }
    return true;
}

// The totals run over the whole block, and the first transaction to exceed a limit ends the work.
// A total equal to the limit passes.
bool BlockConnector::CountSignatures(size_t index)
{
    m_signatures += m_script_checks.CountSignatures(index, m_view);
    if (m_signatures.sigop_cost > MAX_BLOCK_SIGOPS_COST) {
        return Reject(m_state, "bad-blk-sigops", "too many sigops");
    }
    if (m_signatures.mldsa_verifications > MAX_MLDSA_VERIFICATIONS) {
        return Reject(m_state, "bad-blk-mldsa-verifications",
                      tinyformat::formatString("too many ML-DSA-87 verifications: %d > %d",
                                               m_signatures.mldsa_verifications, MAX_MLDSA_VERIFICATIONS));
    }
    return true;
}

// Success here need not be final: scripts may still be running, and FinishScriptChecks collects
// their failures.
bool BlockConnector::CheckScripts(size_t index)
{
    TxValidationState tx_state;
    return m_script_checks.Check(index, m_view, tx_state) ||
           Reject(m_state, tx_state.GetRejectReason(), tx_state.GetDebugMessage());
}

// Moves each spent coin into the undo data at the index of its input, then adds the new coins. For
// the third transaction of a block (index 2) that is entry 1.
void BlockConnector::ApplyToCoins(const CTransaction& tx)
{
    if (!tx.IsCoinBase()) {
        std::vector<UnspentCoin>& spent_coins = m_undo.transactions.emplace_back().spent_coins;
        spent_coins.resize(tx.vin.size());
        for (size_t i = 0; i < tx.vin.size(); ++i) {
            // CheckInputs has found these coins already, so a missing one is a fault in the
            // program and not in the block.
            const bool is_spent = m_view.RemoveCoin(tx.vin[i].prevout, &spent_coins[i]);
            FATAL_CHECK(is_spent);
        }
    }
    AddTransactionCoins(m_view, tx, m_entry.nHeight);
}

// The limit is the same before and after P2QR; what changes is the measure. A weight equal to the
// limit passes.
bool BlockConnector::CheckWeight()
{
    const int64_t weight = m_p2qr_active ? m_adjusted_weight : BlockWeight(m_block);
    if (weight <= MAX_BLOCK_WEIGHT) return true;
    return Reject(m_state, "bad-blk-weight",
                  tinyformat::formatString("%s too high: %d > %d",
                                           m_p2qr_active ? "P2QR-adjusted block weight" : "block weight",
                                           weight, MAX_BLOCK_WEIGHT));
}

bool BlockConnector::CheckReward()
{
    const CAmount subsidy = CalculateBlockSubsidy(m_entry, m_consensus);
    // A subsidy above the plain halving schedule marks a bounty block. It is logged here and
    // otherwise treated alike.
    if (subsidy > GetHalvingSubsidy(m_entry.nHeight, m_consensus)) {
        LOG_INFO("ZEIP-2: Zemt Collapse Bounty Block at height %d! Reward: %d.%08d ZEMT\n", m_entry.nHeight,
                 subsidy / COIN, subsidy % COIN);
    }
    // With a subsidy of 1000 and fees of 50 the coinbase may pay 1050, but not 1051. It may pay
    // less, and the rest is then not created.
    const CAmount limit = subsidy + m_fees;
    const CAmount paid = m_block.vtx[0]->GetValueOut();
    if (paid <= limit) return true;
    return Reject(m_state, "bad-cb-amount",
                  tinyformat::formatString("coinbase pays too much (actual=%d vs limit=%d)", paid, limit));
}

// Must be called before the block counts as valid, since a failed script may show up here first.
// The pair holds the script error and the text for the log.
bool BlockConnector::FinishScriptChecks()
{
    const std::optional<ScriptCheckFailure> failure = m_script_checks.Finish();
    if (!failure) return true;
    return Reject(
        m_state,
        tinyformat::formatString("mandatory-script-verify-flag-failed (%s)", ScriptErrorText(failure->first)),
        failure->second);
}

// Puts a coin back that a disconnected block had spent.
DisconnectResult RestoreCoin(UnspentCoin&& coin, CCoinsViewCache& view, const COutPoint& outpoint)
{
    // Asked before the coin is put back. A coin that is there already means that view and undo
    // data disagree: it is replaced, and the result is unclean rather than failed.
    const bool overwrites = view.HaveCoin(outpoint);
    // Height 0 can stand for "not given", because the coins of genesis are not added to the view.
    if (coin.nHeight == 0) {
        // Old undo data gives the height only with the last coin of a transaction.
        const UnspentCoin& sibling = FindAnyCoinOfTx(view, outpoint.hash);
        // Without another coin of the same transaction there is nothing to take the height from.
        if (sibling.IsSpent()) return DISCONNECT_FAILED;
        coin.nHeight = sibling.nHeight;
        coin.fFromCoinbase = sibling.fFromCoinbase;
    }
    view.InsertCoin(outpoint, std::move(coin), /*possible_overwrite=*/overwrites);
    return overwrites ? DISCONNECT_UNCLEAN : DISCONNECT_OK;
}

// Moves the coins out of the undo data, which cannot be used a second time.
DisconnectResult RestoreInputs(const CTransaction& tx, CTxUndo& undo, CCoinsViewCache& view)
{
    if (undo.spent_coins.size() != tx.vin.size()) {
        LOG_ERROR("DisconnectBlock(): transaction and undo data inconsistent\n");
        return DISCONNECT_FAILED;
    }
    DisconnectResult result = DISCONNECT_OK;
    // Goes backwards because of old undo data. If inputs 0 and 1 spend the last two coins of one
    // transaction, just input 1 has the height. Restored first, it is the sibling from which input
    // 0 takes its own.
    for (size_t i = tx.vin.size(); i-- > 0;) {
        // Keeps the worse of the two results, which needs the enum to rise from OK over UNCLEAN to
        // FAILED.
        result = std::max(result, RestoreCoin(std::move(undo.spent_coins[i]), view, tx.vin[i].prevout));
        if (result == DISCONNECT_FAILED) return result;
    }
    return result;
}

// Takes the coins of a transaction away. False when they were not just what it had made.
bool RemoveOutputs(const CTransaction& tx, int height, CCoinsViewCache& view)
{
    bool clean = true;
    for (uint32_t i = 0; i < tx.vout.size(); ++i) {
        // Such outputs are not kept as coins, so looking for one would wrongly report a
        // difference.
        if (tx.vout[i].scriptPubKey.IsProvablyUnspendable()) continue;
        UnspentCoin coin;
        const bool existed = view.RemoveCoin({tx.GetHash(), i}, &coin);
        // A mismatch is remembered but does not stop the loop: the remaining outputs still have to
        // go.
        clean = clean && existed && coin.out == tx.vout[i] && coin.nHeight == uint32_t(height) &&
                coin.IsFromCoinbase() == tx.IsCoinBase();
    }
    return clean;
}

} // namespace

// All conditions must hold: the block lies below the assumed valid one and on the best header
// chain, that chain has the minimum work, and enough work is on top. Entries are compared by
// address, so one that is not in the tree, as in TestBlockValidity, does not match.
bool ScriptsAreAssumedValid(const CBlockIndex& entry, const ChainstateManager& chainman)
{
    if (chainman.AssumedValidBlock().IsNull()) return false;
    const CBlockIndex* assumed_valid = chainman.m_tree.Find(chainman.AssumedValidBlock());
    const CBlockIndex* best_header = chainman.m_tree.BestHeader();
    return assumed_valid && assumed_valid->GetAncestor(entry.nHeight) == &entry && best_header &&
           best_header->GetAncestor(entry.nHeight) == &entry &&
           best_header->nChainWork >= chainman.MinimumChainWork() &&
           BlockWorkToTimeEquivalent(*best_header, entry, *best_header,
                                     chainman.GetConsensus().targetSpacing) > ASSUMED_VALID_DEPTH.count();
}

// Chooses the script rules by height and, for a few listed blocks, by hash; that is why the entry
// must have one.
uint32_t GetBlockScriptFlags(const CBlockIndex& entry, const ChainstateManager& chainman)
{
    FATAL_CHECK(entry.phashBlock);
    const Consensus::ConsensusParams& consensus = chainman.GetConsensus();
    uint32_t flags = SCRIPT_VERIFY_P2SH | SCRIPT_VERIFY_WITNESS | SCRIPT_VERIFY_TAPROOT_RULES;
    // An exception replaces the three basic flags altogether. The rules by height are added
    // afterwards, so an excepted block at or above bip66Height still has to meet the DER rule.
    const auto exception = consensus.scriptFlagExceptions.find(*entry.phashBlock);
    if (exception != consensus.scriptFlagExceptions.end()) flags = exception->second;

    const std::pair<int32_t, uint32_t> rules_from_height[]{
        {consensus.p2qrActivationHeight, SCRIPT_VERIFY_P2QR},
        {consensus.nZEIP3ActivationHeight, SCRIPT_VERIFY_P2QR_TIMELOCK},
        {consensus.bip66Height, SCRIPT_VERIFY_DER_SIGNATURES},
        {consensus.bip65Height, SCRIPT_VERIFY_LOCKTIME_OPCODE},
        {consensus.csvHeight, SCRIPT_VERIFY_SEQUENCE_OPCODE},
        {consensus.segwitHeight, SCRIPT_VERIFY_NULL_DUMMY},
    };
    for (const auto& [height, flag] : rules_from_height) {
        if (entry.nHeight >= height) flags |= flag;
    }
    return flags;
}

// Script checks that were begun earlier can be passed in; with null, new ones are made here. With
// just_check nothing is written, but the view is still changed by the block's transactions.
bool Chainstate::ConnectBlock(const CBlock& block, BlockValidationState& state, CBlockIndex* entry,
                              CCoinsViewCache& view, bool just_check, BlockScriptChecks* begun_checks)
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(entry);
    const uint256 block_hash = block.GetHash();
    // The script flags are looked up by the entry's hash, so entry and block must belong together.
    FATAL_CHECK(*entry->phashBlock == block_hash);
    const Consensus::ConsensusParams& consensus = m_chainman.GetConsensus();
    BlockTimings& timings = m_chainman.m_timings;
    StepClock clock;

    // A trial leaves out proof of work and merkle root, which TestBlockValidity has checked as its
    // caller wished.
    if (!CheckBlock(block, state, consensus, !just_check, !just_check)) {
        if (state.GetResult() == BlockValidationResult::BLOCK_MUTATED) {
            // It was whole when it was stored.
            return ReportFatalError(m_chainman.GetNotifications(), state,
                                    TranslatedLiteralToBilingual(
                                        Tr("Corrupt block found indicating potential hardware failure.")));
        }
        LOG_ERROR("%s: Consensus::CheckBlock: %s\n", __func__, state.ToString());
        return false;
    }
    // The view must stand exactly at the parent, or the coins would be those of another chain. For
    // genesis it must be empty, with a null hash.
    FATAL_CHECK(view.GetBestBlock() == (entry->pprev ? entry->pprev->GetBlockHash() : uint256{}));
    ++timings.num_blocks_total;
    if (block_hash == consensus.hashGenesisBlock) {
        // Its coins were never spendable.
        if (!just_check) view.SetBestBlock(block_hash);
        return true;
    }
    timings.Record("    - Sanity checks", clock.Lap(), timings.sanity_checks);

    // Declared outside the condition, so that new checks live until the connector that refers to
    // them is gone.
    std::optional<BlockScriptChecks> new_checks;
    if (!begun_checks) new_checks.emplace(block, *entry, m_chainman, just_check);
    BlockConnector connector{block,      *entry, view,
                             m_chainman, state,  begun_checks ? *begun_checks : *new_checks};
    if (!connector.Connect(clock)) {
        LOG_INFO("Block validation error: %s\n", state.ToString());
        return false;
    }
    // The view's best block is left at the parent in a trial.
    if (just_check) return true;

    // Written before the view moves on to this block, which could otherwise not be disconnected
    // again.
    if (!m_blockman.WriteBlockUndo(connector.m_undo, state, *entry)) return false;
    timings.Record("    - Write undo data", clock.Lap(), timings.undo_writing);

    // Raised after the scripts have passed; the entry is then marked so that the new level gets
    // written with the index.
    entry->RaiseValidityLevel(BLOCK_VALID_SCRIPTS);
    m_tree.MarkDirty(*entry);
    view.SetBestBlock(block_hash);
    timings.Record("    - Index writing", clock.Lap(), timings.index_writing);
    return true;
}

// Undoes ConnectBlock on the view. UNCLEAN means that it went through but found coins other than
// expected; FAILED means that it stopped, perhaps halfway.
DisconnectResult Chainstate::DisconnectBlock(const CBlock& block, const CBlockIndex* entry,
                                             CCoinsViewCache& view)
{
    FATAL_CHECK(cs_main.IsHeld());
    CBlockUndo undo;
    if (!m_blockman.ReadBlockUndo(undo, *entry)) {
        LOG_ERROR("DisconnectBlock(): failure reading undo data\n");
        return DISCONNECT_FAILED;
    }
    // The coinbase has no undo entry: a block of 3 transactions needs 2. Checked up front, as the
    // loop indexes without a test.
    if (undo.transactions.size() + 1 != block.vtx.size()) {
        LOG_ERROR("DisconnectBlock(): block and undo data inconsistent\n");
        return DISCONNECT_FAILED;
    }

    DisconnectResult result = DISCONNECT_OK;
    // Last transaction first. If transaction 2 spent an output of transaction 1, undoing 2 puts
    // that coin back, and undoing 1 can then find and remove it.
    for (size_t i = block.vtx.size(); i-- > 0;) {
        const CTransaction& tx = *block.vtx[i];
        const bool clean = RemoveOutputs(tx, entry->nHeight, view);
        const bool is_coinbase = i == 0;
        // In a few old blocks the coinbase's coins were overwritten by a later duplicate, so a
        // difference there is expected.
        if (!clean && !(is_coinbase && IsDuplicateCoinbaseUnspendableBlock(*entry))) {
            // Cannot hide a failure, because FAILED leaves the loop at once.
            result = DISCONNECT_UNCLEAN;
        }
        if (is_coinbase) continue;
        result = std::max(result, RestoreInputs(tx, undo.transactions[i - 1], view));
        if (result == DISCONNECT_FAILED) return result;
    }
    // Set last, when all coins are back as they were. It needs a parent, so genesis cannot be
    // disconnected.
    view.SetBestBlock(entry->pprev->GetBlockHash());
    return result;
}
