/*
 * Decides whether one transaction may enter the mempool and, unless it is only a test, puts it
 * there. AcceptSingleTransaction holds the mempool lock and runs the steps in turn; a step that
 * returns false ends the run. What is learnt about the transaction is passed on in its Workspace,
 * while m_sub gathers the staged additions, removals and totals. FetchInputs fills m_view with the
 * coins on which the later checks of size, inputs, fees and scripts rely. The mempool's entries
 * stay as they are until FinalizeSubpackage commits the staged changes.
 */
#include "validation/acceptance_steps.h"

#include "consensus/limits.h"
#include "consensus/p2qr_weight.h"
#include "consensus/transaction_inputs.h"
#include "consensus/transaction_sanity.h"
#include "kernel/validation_signals.h"
#include "logging/logger.h"
#include "mempool/ephemeral_dust.h"
#include "mempool/replacement_rules.h"
#include "mempool/version3_rules.h"
#include "policy/standardness.h"
#include "script/p2qr_scripts.h"
#include "script/verify_flags.h"
#include "serialize/serialize.h"
#include "util/checks.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"
#include "validation/p2qr_size_rules.h"

#include <algorithm>
#include <utility>

namespace {

// Smaller transactions could pass for an inner node of a merkle tree.
constexpr size_t MIN_TX_BYTES_WITHOUT_WITNESS = 65;
constexpr int64_t MAX_STANDARD_TX_SIGOPS_COST = MAX_BLOCK_SIGOPS_COST / 5;

// A small transaction with a single unconfirmed ancestor may exceed that ancestor's limits by this much, so
// that each party to a shared transaction can raise its fee.
constexpr int64_t CARVE_OUT_MAX_VSIZE = 10'000;

bool IsCoinOf(const CTransaction& tx, const COutPoint& outpoint, const UnspentCoin& coin)
{
    // The index is compared with the number of outputs before it is used, since an outpoint may
    // name an output that the transaction does not have.
    return tx.GetHash() == outpoint.hash && outpoint.n < tx.vout.size() && tx.vout[outpoint.n] == coin.out;
}

// Whether a large transaction has an input that spends no P2QR coin, and so is invalid. To be asked before
// its coins are read: anybody can name nearly a million of them, and a slow disk would be busy for an hour.
bool LacksP2QRSignature(const CTransaction& tx)
{
    // Only the length of the scriptSig is judged. A shorter one cannot hold what a P2QR input
    // needs; a longer one may still be wrong, which comes out when the scripts run.
    return TransactionWeight(tx) > MAX_ORDINARY_TX_WEIGHT &&
           std::ranges::any_of(
               tx.vin, [](const CTxIn& input) { return input.scriptSig.size() < P2QR_SINGLE_KEY_PUSHES; });
}

// In smaller transactions coins of other kinds may stand beside them. Fewer inputs are cheap to look up, and
// their scripts tell more plainly what is wrong.
constexpr size_t MAX_INPUTS_READ_UNSIGNED = 20;

bool LacksP2QRSignature(const CTxIn& input, const UnspentCoin& coin)
{
    return input.scriptSig.size() < P2QR_SINGLE_KEY_PUSHES && PaysToP2QRProgram(coin.out.scriptPubKey);
}

// The scripts of fewer inputs and signatures are run in no time, even when they fail.
constexpr size_t MAX_INPUTS_TO_FAIL_FREELY = 20;
constexpr int64_t MAX_SIGOP_COST_TO_FAIL_FREELY = 80;

} // namespace

using enum TxValidationResult;

MemPoolAcceptor::AcceptArgs MemPoolAcceptor::AcceptArgs::Single(int64_t accept_time, bool bypass_limits,
                                                                bool test_accept)
{
    // What bypasses the limits gets no carve-outs, because keeps_relatives lifts the descendant
    // limits altogether. The fields not named here keep their defaults.
    return {.accept_time = accept_time,
            .bypass_limits = bypass_limits,
            .test_accept = test_accept,
            .allow_replacement = true,
            .allow_sibling_eviction = true,
            .allow_carveouts = !bypass_limits,
            .keeps_relatives = bypass_limits};
}

// The view stands on the empty view except while FetchInputs lends it the one over the chainstate
// and the mempool.
MemPoolAcceptor::MemPoolAcceptor(CTxMemPool& mempool, Chainstate& active_chainstate)
    : m_pool{mempool}, m_active_chainstate{active_chainstate},
      m_pool_view{&active_chainstate.CoinsTip(), mempool}, m_view{&m_empty_view}
{
}

void MemPoolAcceptor::UncacheCoins()
{
    // The list holds the inputs that were not cached when FetchInputs asked for them. The steps
    // here do not evict them by themselves; that is up to their caller.
    for (const COutPoint& outpoint : m_coins_to_uncache)
        m_active_chainstate.CoinsTip().EvictIfClean(outpoint);
}

// The cheapest checks come first.
bool MemPoolAcceptor::PreChecks(const AcceptArgs& args, Workspace& ws)
{
    std::string deferred;
    // The first two steps need no coins. The last two read them from the view and so must follow
    // FetchInputs; CheckInputs also provides the fee and the lock points that StageEntry needs.
    if (!CheckForm(ws, deferred) || !FindConflicts(args, ws) || !FetchInputs(ws) ||
        !CheckDeferredSize(ws, deferred) || !CheckInputs(ws)) {
        return false;
    }
    StageEntry(args, ws);
    if (!CheckFees(args, ws) || !CheckRelatives(args, ws)) return false;
    // Comes after CheckRelatives, which can add a sibling to the conflicts; asked earlier,
    // ReplacementChecks could be passed over.
    m_sub.m_has_conflicts |= !ws.m_conflict_txids.empty();
    return true;
}

bool MemPoolAcceptor::CheckForm(Workspace& ws, std::string& deferred)
{
    const CTransaction& tx = *ws.m_ptx;
    TxValidationState& state = ws.m_tx_state;
    if (!CheckTransactionSanity(tx, state)) return false;
    if (tx.IsCoinBase()) return state.Invalid(TX_CONSENSUS, "coinbase");

    // The two reasons singled out below are not final, because the answer depends on the coins
    // that are spent; they stay in `deferred`. Any other reason refuses at once. With
    // require_standard off, `deferred` stays empty.
    if (m_pool.m_opts.require_standard && !IsStandardTransaction(tx, m_pool.m_opts.relay, deferred)) {
        if (deferred == SCRIPTSIG_SIZE_DEFERRED) {
            LOG_DEBUG(LogCategory::MEMPOOL,
                      "QUORVANE_P2QR policy debug: deferring P2QR scriptSig-size standardness check until "
                      "inputs are available: tx=%s\n",
                      ws.m_txid.GetHex());
        } else if (deferred == TX_SIZE_DEFERRED) {
            LOG_DEBUG(LogCategory::MEMPOOL,
                      "QUORVANE_P2QR policy debug: deferring tx-size standardness check until inputs are "
                      "available: tx=%s weight=%u\n",
                      ws.m_txid.GetHex(), TransactionWeight(tx));
        } else {
            return state.Invalid(TX_NOT_STANDARD, deferred);
        }
    }
    // Holds even when standardness is not required: 64 bytes without witness are refused, 65 pass.
    if (GetSerializedSize(tx, WITHOUT_WITNESS) < MIN_TX_BYTES_WITHOUT_WITNESS) {
        return state.Invalid(TX_NOT_STANDARD, "tx-size-small");
    }

    const CBlockIndex* const tip = m_active_chainstate.m_chain.Tip();
    FATAL_CHECK(tip);
    if (!IsFinalAtNextBlock(*tip, tx)) return state.Invalid(TX_PREMATURE, "non-final");
    // An exact copy shares its txid as well, so the wtxid must be asked first, or the copy would
    // get the reason meant for a different witness.
    if (m_pool.exists(GenTxid::Wtxid(tx.GetWitnessHash()))) {
        return state.Invalid(TX_CONFLICTING, "txn-already-in-mempool");
    }
    if (m_pool.exists(GenTxid::Txid(ws.m_txid))) {
        return state.Invalid(TX_CONFLICTING, "txn-same-nonwitness-data-in-mempool");
    }
    // No block may hold it: it would wait for ever, in the place of others. The transaction without it may
    // still be sound.
    if (tx.HasWitness()) return state.Invalid(TX_WITNESS_BAD, "unexpected-witness");
    if (!LacksP2QRSignature(tx)) return true;
    if (deferred == TX_SIZE_DEFERRED && !CheckOversizedTransaction(tx, state)) return false;
    return state.Invalid(
        TX_CONSENSUS, "bad-txns-large-ordinary-input",
        tinyformat::formatString("a transaction above weight %d needs a P2QR signature for each input",
                                 MAX_ORDINARY_TX_WEIGHT));
}

bool MemPoolAcceptor::FindConflicts(const AcceptArgs& args, Workspace& ws)
{
    for (const CTxIn& input : ws.m_ptx->vin) {
        const CTransaction* const conflict = m_pool.FindSpender(input.prevout);
        if (!conflict) continue;
        if (!args.allow_replacement) {
            return ws.m_tx_state.Invalid(TX_POOL_POLICY, "bip125-replacement-disallowed");
        }
        // One mempool transaction can spend several of these inputs; it is judged once.
        if (ws.m_conflict_txids.contains(conflict->GetHash())) continue;
        if (IsRBFOptIn(*conflict, m_pool) != ReplaceabilityState::REPLACEABLE) {
            return ws.m_tx_state.Invalid(
                TX_POOL_POLICY, "txn-mempool-conflict",
                tinyformat::formatString("conflicting transaction %s does not signal BIP125 replaceability",
                                         conflict->GetHash().GetHex()));
        }
        // These are the direct conflicts; ReplacementChecks widens them to everything that has to
        // go.
        ws.m_conflict_txids.insert(conflict->GetHash());
    }
    return true;
}

// Afterwards the view reads nothing more, so that no coin can get into the chainstate's cache unnoticed.
bool MemPoolAcceptor::FetchInputs(Workspace& ws)
{
    const CCoinsViewCache& coins_tip = m_active_chainstate.CoinsTip();
    // An output of the transaction itself among the cached coins shows that a block has brought it
    // already. Only the cache is asked, so a transaction whose outputs are not cached is reported
    // as one with missing inputs.
    const auto is_known = [&] {
        for (uint32_t n = 0; n < ws.m_ptx->vout.size(); ++n) {
            if (coins_tip.HaveCachedCoin({ws.m_txid, n})) return true;
        }
        return false;
    };

    m_view.ReplaceBase(m_pool_view);
    const bool has_many_inputs = ws.m_ptx->vin.size() > MAX_INPUTS_READ_UNSIGNED;
    bool complete = true;
    bool is_signed = true;
    for (const CTxIn& input : ws.m_ptx->vin) {
        // Noted before the next line, which may bring the coin into the cache; afterwards nobody
        // could tell that it was not there.
        if (!coins_tip.HaveCachedCoin(input.prevout)) m_coins_to_uncache.push_back(input.prevout);
        complete = m_view.HaveCoin(input.prevout);
        // PeekCoin is reached only for a coin that was found. With 21 inputs an unsigned P2QR
        // input ends the loop here; with 20 it is left to the scripts.
        is_signed =
            !complete || !has_many_inputs || !LacksP2QRSignature(input, m_view.PeekCoin(input.prevout));
        if (!complete || !is_signed) break;
    }
    // Has to be asked while the real base is in place. Below it must match the tip, otherwise the
    // coins belong to another block than the checks.
    const uint256 best_block = m_view.GetBestBlock();
    m_view.ReplaceBase(m_empty_view);

    if (!is_signed) {
        return ws.m_tx_state.Invalid(TX_CONSENSUS, "bad-txns-missing-p2qr-signature",
                                     "an input that spends a P2QR coin has no signature");
    }
    if (!complete) {
        return is_known() ? ws.m_tx_state.Invalid(TX_CONFLICTING, "txn-already-known")
                          : ws.m_tx_state.Invalid(TX_INPUTS_MISSING, "bad-txns-inputs-missingorspent");
    }
    // When a full disk ends the move to another block, the coins have made it already, and the node stops.
    return best_block == m_active_chainstate.m_chain.Tip()->GetBlockHash() ||
           ws.m_tx_state.Error("The node is stopping");
}

bool MemPoolAcceptor::CheckDeferredSize(Workspace& ws, std::string_view deferred)
{
    if (deferred != SCRIPTSIG_SIZE_DEFERRED) return true;

    const int32_t zeip3_height = m_active_chainstate.m_chainman.GetConsensus().nZEIP3ActivationHeight;
    // Goes by the next block, the first that could hold the transaction: with activation at height
    // 100 the extended limit applies from a tip of 99 on.
    const bool extended_limit = m_active_chainstate.m_chain.Height() + 1 >= zeip3_height;
    if (!CheckLongInputScripts(*ws.m_ptx, m_view, extended_limit, ws.m_tx_state)) return false;

    std::string reason;
    return IsStandardApartFromSize(*ws.m_ptx, m_pool.m_opts.relay, reason) ||
           ws.m_tx_state.Invalid(TX_NOT_STANDARD, reason);
}

bool MemPoolAcceptor::CheckInputs(Workspace& ws)
{
    const CTransaction& tx = *ws.m_ptx;
    TxValidationState& state = ws.m_tx_state;
    const CBlockIndex* const tip = m_active_chainstate.m_chain.Tip();

    const std::optional<LockPoints> lock_points = CalculateLockPointsAtTip(tip, m_view, tx);
    if (!lock_points || !SequenceLocksPassAtNextBlock(tip, *lock_points)) {
        return state.Invalid(TX_PREMATURE, "non-BIP68-final");
    }
    ws.m_lock_points = *lock_points;

    // Also works out the fee, which StageEntry reads from m_base_fees. The height is that of the
    // next block.
    if (!Consensus::CheckTxInputs(tx, state, m_view, tip->nHeight + 1, ws.m_base_fees,
                                  m_active_chainstate.m_chainman.GetConsensus().nZEIP3ActivationHeight,
                                  tip->MedianTimePast())) {
        return false;
    }
    if (!m_pool.m_opts.require_standard) return true;
    return InputsAreStandard(tx, m_view) ||
           state.Invalid(TX_INPUTS_NOT_STANDARD, "bad-txns-nonstandard-inputs");
}

// Makes the entry that later checks ask for size, fee and signature cost. It needs all coins in
// the view, the fee and the lock points, and it only stages: the mempool gets the entry with
// FinalizeSubpackage.
void MemPoolAcceptor::StageEntry(const AcceptArgs& args, Workspace& ws)
{
    FATAL_CHECK(m_pool.cs_mempool.IsHeld());
    const CTransaction& tx = *ws.m_ptx;
    const auto spends_coinbase = [&](const CTxIn& input) {
        return m_view.PeekCoin(input.prevout).IsFromCoinbase();
    };
    // Made on first use and kept in m_sub until FinalizeSubpackage drops it, so that additions and
    // removals end up in one set.
    if (!m_sub.m_changes) m_sub.m_changes = std::make_unique<CTxMemPool::PendingChanges>(m_pool);
    ws.m_entry = &m_sub.m_changes->StageAddition(
        {.tx = ws.m_ptx,
         .fee = ws.m_base_fees,
         .time = args.accept_time,
         .height = static_cast<uint32_t>(m_active_chainstate.m_chain.Height()),
         .sequence = args.bypass_limits ? 0 : m_pool.GetSequence(),
         .spends_coinbase = std::ranges::any_of(tx.vin, spends_coinbase),
         .sigop_cost = TransactionSigOpCost(tx, m_view, STANDARD_SCRIPT_VERIFY_FLAGS),
         .lock_points = ws.m_lock_points,
         .p2qr_adjusted_weight = static_cast<int32_t>(GetP2QRAdjustedTransactionWeight(tx, m_view))});
    ws.m_modified_fees = ws.m_entry->GetModifiedFee();
    ws.m_vsize = ws.m_entry->GetTxSize();
}

bool MemPoolAcceptor::CheckFees(const AcceptArgs& args, Workspace& ws)
{
    const CTransaction& tx = *ws.m_ptx;
    TxValidationState& state = ws.m_tx_state;
    const MemPoolOptions& options = m_pool.m_opts;
    if (options.require_standard && !PreCheckEphemeralDust(tx, options.relay.dust_relay_feerate,
                                                           ws.m_base_fees, ws.m_modified_fees, state)) {
        return false;
    }
    const int64_t sigop_cost = ws.m_entry->GetSigOpCost();
    // This limit and the next one stand before the return for bypass_limits, so bypassing the
    // limits does not lift them.
    if (sigop_cost > MAX_STANDARD_TX_SIGOPS_COST) {
        return state.Invalid(TX_NOT_STANDARD, "bad-txns-too-many-sigops",
                             tinyformat::formatString("%d", sigop_cost));
    }
    if (m_active_chainstate.m_chain.Height() + 1 >=
        m_active_chainstate.m_chainman.GetConsensus().nZEIP3ActivationHeight) {
        const int64_t count = GetTransactionMLDSAVerificationCount(tx, m_view, /*extended_limit=*/true);
        if (count > MAX_MLDSA_VERIFICATIONS) {
            return state.Invalid(TX_CONSENSUS, "bad-txns-too-many-mldsa-verifications",
                                 tinyformat::formatString("%d > %d", count, MAX_MLDSA_VERIFICATIONS));
        }
    }
    if (args.bypass_limits) return true;

    const int64_t fee_size = GetP2QRFeeSize(tx, m_view, ws.m_vsize);
    const CAmount relay_fee = options.min_relay_feerate.FeeFor(static_cast<uint32_t>(fee_size));
    // Version 3 may pay nothing at all, in a package whose other transaction pays for both. So may what a
    // block has brought.
    if (tx.version != TRUC_VERSION && !args.keeps_relatives && ws.m_modified_fees < relay_fee) {
        return state.Invalid(TX_POOL_POLICY, "min relay fee not met",
                             tinyformat::formatString("%d < %d", ws.m_modified_fees, relay_fee));
    }
    return args.package_feerates || CheckFeeRate(fee_size, ws.m_modified_fees, state);
}

// Compares a fee with two minimums for the given size: the rolling one of the mempool and the
// fixed one for relay. Both refusals are TX_RECONSIDERABLE, which AcceptSingleTransaction turns
// into a result that carries the fee rate. Coming from CheckFees, the second can fail only for
// version 3 or with keeps_relatives, as the rest has passed the same test already.
bool MemPoolAcceptor::CheckFeeRate(int64_t size, CAmount fee, TxValidationState& state) const
{
    const auto too_low = [&](const char* reason, CAmount minimum) {
        return state.Invalid(TX_RECONSIDERABLE, reason, tinyformat::formatString("%d < %d", fee, minimum));
    };
    const auto virtual_size = static_cast<uint32_t>(size);
    const CAmount mempool_fee = m_pool.GetRollingMinFee(m_pool.m_opts.max_size_bytes).FeeFor(virtual_size);
    if (mempool_fee > 0 && fee < mempool_fee) return too_low("mempool min fee not met", mempool_fee);
    const CAmount relay_fee = m_pool.m_opts.min_relay_feerate.FeeFor(virtual_size);
    return fee >= relay_fee || too_low("min relay fee not met", relay_fee);
}

bool MemPoolAcceptor::CheckRelatives(const AcceptArgs& args, Workspace& ws)
{
    ws.m_conflict_entries = m_pool.FindEntrySet(ws.m_conflict_txids);
    MemPoolLimits limits = m_pool.m_opts.limits;
    // Only the limits on descendants fall away; those on ancestors still hold.
    if (args.keeps_relatives) {
        limits.descendant_count = MemPoolLimits::NoLimits().descendant_count;
        limits.descendant_size_vbytes = MemPoolLimits::NoLimits().descendant_size_vbytes;
    }
    if (ws.m_conflict_txids.size() == 1 && args.allow_carveouts) {
        // The conflict is replaced with its descendants, which are still counted here.
        FATAL_CHECK(ws.m_conflict_entries.size() == 1);
        // Makes room for the conflict, whose place the transaction will take: a descendant limit
        // of 25 becomes 26, and the size limit grows by the conflict with its descendants.
        limits.descendant_count += 1;
        limits.descendant_size_vbytes += (*ws.m_conflict_entries.begin())->GetSizeWithDescendants();
    }

    util::Outcome<EntrySet> ancestors = m_sub.m_changes->CalculateAncestors(*ws.m_entry, limits);
    if (!ancestors) {
        // Saved before a second attempt overwrites the outcome, so that the refusal names the
        // limits of the first.
        const std::string error = OutcomeErrorText(ancestors).untranslated;
        if (args.allow_carveouts && ws.m_vsize <= CARVE_OUT_MAX_VSIZE && ws.m_ptx->version != TRUC_VERSION) {
            // The two are the transaction itself and its one ancestor. The other limits are raised
            // on top of what a single conflict has added, so 25 descendants become 26, or 27 with
            // a conflict.
            limits.ancestor_count = 2;
            limits.descendant_count += 1;
            limits.descendant_size_vbytes += CARVE_OUT_MAX_VSIZE;
            ancestors = m_sub.m_changes->CalculateAncestors(*ws.m_entry, limits);
        }
        if (!ancestors) return ws.m_tx_state.Invalid(TX_POOL_POLICY, "too-long-mempool-chain", error);
    }
    ws.m_ancestor_entries = std::move(*ancestors);

    // Must come before the test below: it can add a sibling to the conflicts, and the ancestors
    // have to be free of that one too.
    if (!args.keeps_relatives && !CheckVersion3Rules(args, ws)) return false;
    // An ancestor that is replaced leaves the mempool, and the output that the transaction builds
    // on goes with it.
    if (const auto error =
            CheckAncestorsNotConflicting(ws.m_ancestor_entries, ws.m_conflict_txids, ws.m_txid)) {
        return ws.m_tx_state.Invalid(TX_CONSENSUS, "bad-txns-spends-conflicting-tx", *error);
    }
    return true;
}

bool MemPoolAcceptor::CheckVersion3Rules(const AcceptArgs& args, Workspace& ws)
{
    const std::optional<TRUCViolation> violation =
        SingleTRUCChecks(*ws.m_ptx, ws.m_ancestor_entries, ws.m_conflict_txids, ws.m_vsize);
    if (!violation) return true;
    if (!args.allow_sibling_eviction || !violation->evictable_sibling) {
        return ws.m_tx_state.Invalid(TX_POOL_POLICY, "TRUC-violation", violation->reason);
    }
    const uint256& sibling = violation->evictable_sibling->GetHash();
    // From here on the sibling is treated as a conflict even though it need not share an input,
    // and it is not asked whether it signals replaceability. Both sets must grow together, as some
    // checks go by txid and others by entry.
    ws.m_conflict_txids.insert(sibling);
    ws.m_conflict_entries.insert(m_pool.GetEntry(sibling));
    ws.m_sibling_eviction = true;
    return true;
}

// Goes from the direct conflicts to everything that would be replaced. Refusals for the fee are
// TX_RECONSIDERABLE; those for the number of replacements or for new unconfirmed inputs are
// TX_POOL_POLICY.
bool MemPoolAcceptor::ReplacementChecks(Workspace& ws)
{
    const auto refuse = [&](TxValidationResult result, std::string reason, const std::string& error) {
        if (ws.m_sibling_eviction) reason += " (including sibling eviction)";
        return ws.m_tx_state.Invalid(result, std::move(reason), error);
    };
    if (const auto error = CheckReplacementFeeRates(ws.m_conflict_entries, ws.Feerate(), ws.m_txid)) {
        return refuse(TX_RECONSIDERABLE, "insufficient fee", *error);
    }
    EntrySet replaced;
    if (const auto error = CollectReplacementConflicts(*ws.m_ptx, m_pool, ws.m_conflict_entries, replaced)) {
        return refuse(TX_POOL_POLICY, "too many potential replacements", *error);
    }
    if (const auto error = CheckReplacementNewInputs(*ws.m_ptx, m_pool, ws.m_conflict_entries)) {
        return refuse(TX_POOL_POLICY, "replacement-adds-unconfirmed", *error);
    }
    // Has to come before the last check, which needs the total of replaced fees summed up here.
    // The removals are only staged, so a refusal afterwards leaves the entries in the mempool.
    StageReplacements(replaced);
    if (const auto error =
            CheckReplacementFees(m_sub.m_replaced_fees, ws.m_modified_fees, static_cast<int32_t>(ws.m_vsize),
                                 m_pool.m_opts.incremental_relay_feerate, ws.m_txid)) {
        return refuse(TX_RECONSIDERABLE, "insufficient fee", *error);
    }
    return true;
}

void MemPoolAcceptor::StageReplacements(const EntrySet& entries)
{
    for (const CTxMemPoolEntry* entry : entries) {
        // Saturates, so that modified fees cannot overflow the sum.
        m_sub.m_replaced_fees = AddSaturating(m_sub.m_replaced_fees, entry->GetModifiedFee());
        m_sub.m_replaced_vsize += entry->GetTxSize();
        m_sub.m_changes->StageRemoval(*entry);
    }
}

bool MemPoolAcceptor::PolicyScriptChecks(Workspace& ws)
{
    const CTransaction& tx = *ws.m_ptx;
    const Consensus::ConsensusParams& consensus = m_active_chainstate.m_chainman.GetConsensus();
    const int32_t tip_height = m_active_chainstate.m_chain.Height();
    uint32_t flags = STANDARD_SCRIPT_VERIFY_FLAGS;
    // Decided for the next block: with activation at 100 this flag is set from a tip of 99 on.
    if (tip_height + 1 >= consensus.p2qrActivationHeight) flags |= SCRIPT_VERIFY_P2QR;
    if (tip_height >= consensus.nZEIP3ActivationHeight) flags |= SCRIPT_VERIFY_P2QR_TIMELOCK;

    // Signatures found good are cached, which spares ConsensusScriptChecks the same work. The full
    // result is not, because it holds for these flags and not for those of a block.
    const auto check = [&](uint32_t checked_flags, TxValidationState& state) {
        return CheckInputScripts(tx, state, m_view, checked_flags, /*cache_signatures=*/true,
                                 /*cache_full_result=*/false, ws.m_txdata,
                                 m_active_chainstate.m_chainman.m_validation_cache);
    };
    if (check(flags, ws.m_tx_state)) return true;

    // It was in nobody's mempool. Who sends it wants thousands of signatures checked, again and again, for
    // which nobody pays.
    if (tx.vin.size() > MAX_INPUTS_TO_FAIL_FREELY ||
        ws.m_entry->GetSigOpCost() > MAX_SIGOP_COST_TO_FAIL_FREELY) {
        // The reason and the message stay, and only the kind of result becomes TX_CONSENSUS. One
        // of the two conditions is enough: 21 inputs, or a signature cost of 81.
        return ws.m_tx_state.Invalid(TX_CONSENSUS, ws.m_tx_state.GetRejectReason(),
                                     ws.m_tx_state.GetDebugMessage());
    }
    // A witness that was stripped on the way is not the transaction's fault.
    TxValidationState scratch;
    // Two more runs tell whether only the witness is missing: the scripts must pass without the
    // witness rules and fail with them. The clean-stack rule is off in both, so it cannot make the
    // difference. The scratch state keeps the first reason intact for the result below.
    if (!tx.HasWitness() && check(flags & ~(SCRIPT_VERIFY_WITNESS | SCRIPT_VERIFY_CLEAN_STACK), scratch) &&
        !check(flags & ~SCRIPT_VERIFY_CLEAN_STACK, scratch)) {
        ws.m_tx_state.Invalid(TX_WITNESS_MISSING, ws.m_tx_state.GetRejectReason(),
                              ws.m_tx_state.GetDebugMessage());
    }
    return false;
}

// Coinbases without a height may be alike, and then so may be what spends them. No block may hold a copy of
// what has unspent outputs: as long as one was here, nobody could make a block.
bool MemPoolAcceptor::CheckIsNoCopy(Workspace& ws)
{
    const CCoinsViewCache& coins_tip = m_active_chainstate.CoinsTip();
    const auto output_count = static_cast<uint32_t>(ws.m_ptx->vout.size());
    // A spent coin stands for none found. FetchInputs looks for the transaction's own outputs only
    // when inputs are missing; here all inputs are there, and a copy is still possible.
    return FindAnyCoinOfTx(coins_tip, ws.m_txid, 0, output_count).IsSpent() ||
           ws.m_tx_state.Invalid(TX_CONFLICTING, "txn-already-known");
}

// Runs the scripts once more, under the flags of the tip's block. Before that it makes sure that
// the coins in the view are still those of the mempool or the chainstate, because a result reached
// with other coins must not be cached.
bool MemPoolAcceptor::ConsensusScriptChecks(Workspace& ws)
{
    const CTransaction& tx = *ws.m_ptx;
    ChainstateManager& chainman = m_active_chainstate.m_chainman;
    FATAL_CHECK(!tx.IsCoinBase());
    for (const CTxIn& input : tx.vin) {
        const UnspentCoin& coin = m_view.PeekCoin(input.prevout);
        if (coin.IsSpent()) return false;
        // A parent in the mempool answers for the coin; without one, the coin must be unspent in
        // the chainstate and have the same output.
        if (const TransactionRef parent = m_pool.get(input.prevout.hash)) {
            FATAL_CHECK(IsCoinOf(*parent, input.prevout, coin));
        } else {
            const UnspentCoin& confirmed = m_active_chainstate.CoinsTip().PeekCoin(input.prevout);
            FATAL_CHECK(!confirmed.IsSpent() && confirmed.out == coin.out);
        }
    }

    const uint32_t flags = GetBlockScriptFlags(*m_active_chainstate.m_chain.Tip(), chainman);
    // The full result may be cached now, since it was reached with the flags of a block, and a
    // block checked with the same flags can use it.
    if (CheckInputScripts(tx, ws.m_tx_state, m_view, flags, /*cache_signatures=*/true,
                          /*cache_full_result=*/true, ws.m_txdata, chainman.m_validation_cache)) {
        return true;
    }
    LOG_INFO("BUG! PLEASE REPORT THIS! CheckInputScripts failed against latest-block but not STANDARD flags "
             "%s, %s\n",
             ws.m_txid.GetHex(), ws.m_tx_state.ToString());
    return false;
}

// Turns the staged changes into real ones. What is needed of the removed entries is gathered
// before Commit, because they leave the mempool with it; the shared pointers in m_replaced keep
// their transactions alive for the result.
void MemPoolAcceptor::FinalizeSubpackage()
{
    std::vector<TransactionRef> added;
    for (const CTxMemPoolEntry* entry : m_sub.m_changes->Additions()) added.push_back(entry->GetSharedTx());

    for (const CTxMemPoolEntry* entry : m_sub.m_changes->Removals()) {
        if (ShouldLogCategory(LogCategory::MEMPOOL, LogLevel::Debug)) {
            const std::string successor =
                added.size() == 1 ? tinyformat::formatString("New tx %s (wtxid=%s, fees=%s, vsize=%s)",
                                                             added[0]->GetHash().GetHex(),
                                                             added[0]->GetWitnessHash().GetHex(),
                                                             m_sub.m_fees_total, m_sub.m_vsize_total)
                                  : tinyformat::formatString("New package %s with %lu txs, fees=%s, vsize=%s",
                                                             ComputePackageHash(added).GetHex(), added.size(),
                                                             m_sub.m_fees_total, m_sub.m_vsize_total);
            LOG_DEBUG(LogCategory::MEMPOOL, "replacing mempool tx %s (wtxid=%s, fees=%s, vsize=%s). %s\n",
                      entry->GetTxid().GetHex(), entry->GetWtxid().GetHex(), entry->GetFee(),
                      entry->GetTxSize(), successor);
        }
        m_sub.m_replaced.push_back(entry->GetSharedTx());
    }
    m_sub.m_changes->Commit();
    m_sub.m_changes.reset();
}

// Reads ws.m_entry, so the entry must still be in the mempool; that is why it follows both the
// commit and the trimming. Without signals nothing is sent and the sequence does not move on.
void MemPoolAcceptor::AnnounceAcceptance(const AcceptArgs& args, const Workspace& ws)
{
    FATAL_CHECK(m_pool.cs_mempool.IsHeld());
    if (!m_pool.m_opts.signals) return;
    const NewMempoolTransactionInfo info{.tx = ws.m_ptx,
                                         .fee = ws.m_base_fees,
                                         .virtual_size = ws.m_entry->GetP2QRAdjustedSize(),
                                         .height = ws.m_entry->GetHeight(),
                                         .limits_bypassed = args.bypass_limits,
                                         .submitted_in_package = args.package_submission,
                                         .chainstate_is_current =
                                             IsTipCurrentForFeeEstimation(m_active_chainstate),
                                         .has_no_mempool_parents = m_pool.SpendsNoMempoolOutputs(*ws.m_ptx)};
    m_pool.m_opts.signals->TransactionAddedToMempool(info, m_pool.GetAndIncrementSequence());
}

MempoolAcceptResult MemPoolAcceptor::MakeAcceptedResult(const Workspace& ws, CFeeRatePerKvB feerate,
                                                        const std::vector<uint256>& wtxids)
{
    // Hands the list over and leaves it empty, so the log of replacements must come first. After a
    // test there is nothing in it, as FinalizeSubpackage is what fills it.
    return MempoolAcceptResult::Accepted(std::exchange(m_sub.m_replaced, {}), ws.m_vsize, ws.m_base_fees,
                                         feerate, wtxids);
}

MempoolAcceptResult MemPoolAcceptor::AcceptSingleTransaction(const TransactionRef& tx, const AcceptArgs& args)
{
    // Held to the end, so that nobody changes the mempool between the checks and the commit.
    const UniqueLock lock{m_pool.cs_mempool};
    Workspace ws{tx};
    const std::vector<uint256> wtxids{tx->GetWitnessHash()};
    // Others may pay for what fails for its fee alone.
    const auto rejected = [&] {
        return ws.m_tx_state.GetResult() == TX_RECONSIDERABLE
                   ? MempoolAcceptResult::RejectedForFee(ws.m_tx_state, ws.Feerate(), wtxids)
                   : MempoolAcceptResult::Rejected(ws.m_tx_state);
    };

    if (!PreChecks(args, ws)) return rejected();
    m_sub.m_fees_total = ws.m_modified_fees;
    m_sub.m_vsize_total = ws.m_vsize;

    if (args.client_max_feerate && ws.Feerate() > *args.client_max_feerate) {
        ws.m_tx_state.Invalid(TX_POOL_POLICY, "max feerate exceeded");
        return rejected();
    }
    uint256 failed_wtxid;
    if (m_pool.m_opts.require_standard &&
        !CheckEphemeralDustSpends({tx}, m_pool.m_opts.relay.dust_relay_feerate, m_pool, ws.m_tx_state,
                                  failed_wtxid)) {
        return rejected();
    }
    if (m_sub.m_has_conflicts && !ReplacementChecks(ws)) return rejected();
    // The policy run goes first and fills the signature cache; the run that caches the full result
    // comes last, when all other checks have passed.
    if (!PolicyScriptChecks(ws) || !CheckIsNoCopy(ws) || !ConsensusScriptChecks(ws)) return rejected();
    // A test ends here, with its changes staged but not committed.
    if (args.test_accept) return MakeAcceptedResult(ws, ws.Feerate(), wtxids);

    FinalizeSubpackage();
    if (!args.package_submission && !args.bypass_limits) {
        LimitMempoolSize(m_pool, m_active_chainstate.CoinsTip());
        // Trimming can evict the newcomer itself. Then it must not be announced, and ws.m_entry
        // must not be read any more.
        if (!m_pool.exists(GenTxid::Txid(ws.m_txid))) {
            ws.m_tx_state.Invalid(TX_RECONSIDERABLE, "mempool full");
            return rejected();
        }
    }
    AnnounceAcceptance(args, ws);
    if (!m_sub.m_replaced.empty()) {
        LOG_DEBUG(LogCategory::MEMPOOL,
                  "replaced %u mempool transactions with 1 new transaction for %s additional fees, %d delta "
                  "bytes\n",
                  m_sub.m_replaced.size(), AddSaturating(ws.m_modified_fees, -m_sub.m_replaced_fees),
                  ws.m_vsize - m_sub.m_replaced_vsize);
    }
    return MakeAcceptedResult(ws, ws.Feerate(), wtxids);
}
