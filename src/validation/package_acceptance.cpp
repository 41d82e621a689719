/*
 * Judges a package of related transactions for the mempool, either as a test or to take it in. A
 * real offer has two rounds: each transaction is tried alone, parents first, and those that others
 * may help are then judged together by their joint feerate. A test goes straight to the joint
 * checks and ends before submission. A workspace carries one transaction through the steps, while
 * m_sub holds the totals and staged changes of the group in hand and must be cleared between
 * attempts. Since trimming comes last, the results are held against the mempool once more before
 * they go out.
 */
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "mempool/ephemeral_dust.h"
#include "mempool/replacement_rules.h"
#include "mempool/version3_rules.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/steady_time.h"
#include "validation/acceptance_steps.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <set>
#include <utility>

using enum PackageValidationResult;
using ResultType = MempoolAcceptResult::ResultType;

namespace {

MempoolAcceptResult MempoolFull()
{
    TxValidationState state;
    state.Invalid(TxValidationResult::TX_POOL_POLICY, "mempool full");
    return MempoolAcceptResult::Rejected(state);
}

// Others in the package may bring what the transaction lacks.
bool MayPassInPackage(const MempoolAcceptResult& result)
{
    return result.m_tx_state.GetResult() == TxValidationResult::TX_RECONSIDERABLE ||
           result.m_tx_state.GetResult() == TxValidationResult::TX_INPUTS_MISSING;
}

PackageMempoolAcceptResult TransactionFailed(const uint256& wtxid, const MempoolAcceptResult& result)
{
    PackageMempoolAcceptResult failed{wtxid, result};
    failed.m_state.Invalid(PKG_TX, "transaction failed");
    return failed;
}

PackageMempoolAcceptResult OfferPackage(Chainstate& active_chainstate, CTxMemPool& mempool,
                                        const Package& package, const MemPoolAcceptor::AcceptArgs& args)
{
    // The caller holds cs_main throughout, so the tip cannot move between the checks and the
    // submission.
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(!package.empty());
    FATAL_CHECK(std::ranges::all_of(package, [](const TransactionRef& tx) { return tx != nullptr; }));

    MemPoolAcceptor acceptor{mempool, active_chainstate};
    PackageMempoolAcceptResult result = args.test_accept ? acceptor.AcceptMultipleTransactions(package, args)
                                                         : acceptor.AcceptPackage(package, args);
    // Coins fetched just to judge a package are not worth their place in the cache when it was a
    // test or failed.
    if (args.test_accept || result.m_state.IsInvalid()) acceptor.UncacheCoins();

    BlockValidationState ignored;
    // The checks may have enlarged the coin cache, so it gets its chance to be written. Whether
    // that works does not change what became of the package.
    active_chainstate.FlushStateToDisk(ignored, FlushMode::Periodic);
    return result;
}

} // namespace

// What came of trying each transaction of a package alone.
struct MemPoolAcceptor::PackageTrial {
    // Holds what was there before as well as what was accepted just now.
    ResultMap in_mempool;
    // Kept for all that failed alone, even those judged again: CollectResults falls back on it
    // when the joint round gives no result.
    ResultMap failed;
    Package left; // to be judged together
    // One member failed for a reason that no other can cure, so the joint round is left out.
    bool hopeless{false};
};

MemPoolAcceptor::AcceptArgs MemPoolAcceptor::AcceptArgs::PackageTest(int64_t accept_time)
{
    return {.accept_time = accept_time, .test_accept = true};
}

MemPoolAcceptor::AcceptArgs
MemPoolAcceptor::AcceptArgs::ChildWithParents(int64_t accept_time,
                                              const std::optional<CFeeRatePerKvB>& client_max_feerate)
{
    return {.accept_time = accept_time,
            .allow_replacement = true,
            .package_submission = true,
            .package_feerates = true,
            .client_max_feerate = client_max_feerate};
}

// Does not hand on package_feerates, since a transaction tried alone is to pay for itself. The
// limit of the client and the test mode still hold for it.
MemPoolAcceptor::AcceptArgs MemPoolAcceptor::AcceptArgs::SingleInPackage(const AcceptArgs& package_args)
{
    return {.accept_time = package_args.accept_time,
            .test_accept = package_args.test_accept,
            .allow_replacement = true,
            .allow_sibling_eviction = true,
            .package_submission = true,
            .client_max_feerate = package_args.client_max_feerate,
            .keeps_relatives = package_args.keeps_relatives};
}

PackageMempoolAcceptResult ProcessPackage(Chainstate& active_chainstate, CTxMemPool& mempool,
                                          const Package& package, bool test_accept,
                                          const std::optional<CFeeRatePerKvB>& client_max_feerate)
{
    using Args = MemPoolAcceptor::AcceptArgs;
    const int64_t now = SteadySecondsNow().count();
    return OfferPackage(active_chainstate, mempool, package,
                        test_accept ? Args::PackageTest(now)
                                    : Args::ChildWithParents(now, client_max_feerate));
}

PackageMempoolAcceptResult TakeBackPackage(Chainstate& active_chainstate, CTxMemPool& mempool,
                                           const Package& package, int64_t accept_time)
{
    auto args =
        MemPoolAcceptor::AcceptArgs::ChildWithParents(accept_time, /*client_max_feerate=*/std::nullopt);
    // Turns off the refusals for TRUC rules and for package ancestor limits in the joint checks.
    args.keeps_relatives = true;
    return OfferPackage(active_chainstate, mempool, package, args);
}

PackageMempoolAcceptResult MemPoolAcceptor::AcceptPackage(const Package& package, const AcceptArgs& args)
{
    PackageValidationState state;
    // A single transaction has no parents in the package to compare, so it skips the second check.
    if (!CheckPackageWellFormed(package, state, /*require_sorted=*/true) ||
        (package.size() > 1 && !CheckParentsAreKnown(package, state))) {
        return {state, {}};
    }

    // Held from the first trial to the collecting of the results. AcceptMultipleTransactions takes
    // the same mutex again, which works because it is recursive.
    const UniqueLock lock{m_pool.cs_mempool};
    PackageTrial trial;
    // The package is sorted, so a parent accepted here is in the mempool when its child has its
    // turn.
    for (const TransactionRef& tx : package) TryTransaction(tx, args, trial);

    PackageMempoolAcceptResult together{state, {}};
    // A lone transaction was already tried by itself, and a second try would tell nothing new.
    if (trial.hopeless || (package.size() == 1 && !trial.left.empty())) {
        together.m_state.Invalid(PKG_TX, "transaction failed");
    } else if (!trial.left.empty()) {
        together = AcceptSubPackage(trial.left, args);
        ClearSubpackage();
    }
    // Runs even when the package failed, as some members may have got in alone.
    LimitMempoolSize(m_pool, m_active_chainstate.CoinsTip());
    return CollectResults(package, trial, std::move(together));
}

// The package is a child with all its unconfirmed parents.
bool MemPoolAcceptor::CheckParentsAreKnown(const Package& package, PackageValidationState& state)
{
    if (!IsChildWithParentsPackage(package)) {
        return state.Invalid(PKG_POLICY, "package-not-child-with-parents");
    }
    std::set<uint256> parents;
    // Leaves out the last one, the child: of three transactions, 0 and 1 are parents.
    for (size_t i = 0; i + 1 < package.size(); ++i) parents.insert(package[i]->GetHash());

    CCoinsViewCache& coins_tip = m_active_chainstate.CoinsTip();
    const std::vector<CTxIn>& inputs = package.back()->vin;
    for (const CTxIn& input : inputs) {
        // Noted before the lookup below brings them into the cache, because afterwards they could
        // not be told from coins that were there already.
        if (!coins_tip.HaveCachedCoin(input.prevout)) m_coins_to_uncache.push_back(input.prevout);
    }
    // The view now sees the coins of the chain but not those of the mempool. A parent that is
    // unconfirmed must thus be in the package even if the mempool has it.
    m_view.ReplaceBase(coins_tip);
    const bool known = std::ranges::all_of(inputs, [&](const CTxIn& input) {
        return parents.contains(input.prevout.hash) || m_view.HaveCoin(input.prevout);
    });
    // Detached on either outcome, so that later lookups do not reach the chain's coins by this
    // path.
    m_view.ReplaceBase(m_empty_view);
    return known || state.Invalid(PKG_POLICY, "package-not-child-with-unconfirmed-parents");
}

void MemPoolAcceptor::TryTransaction(const TransactionRef& tx, const AcceptArgs& args, PackageTrial& trial)
{
    const uint256& wtxid = tx->GetWitnessHash();
    // Looked up by txid, which leaves the witness out, so that a twin with another witness is
    // found too.
    if (const CTxMemPoolEntry* entry = m_pool.GetEntry(tx->GetHash())) {
        // The same transaction may be there with another witness, which then stays.
        trial.in_mempool.emplace(wtxid,
                                 entry->GetWtxid() == wtxid
                                     ? MempoolAcceptResult::AlreadyInPool(entry->GetTxSize(), entry->GetFee())
                                     : MempoolAcceptResult::OtherWitnessInPool(entry->GetWtxid()));
        return;
    }
    const MempoolAcceptResult result = AcceptSingleTransaction(tx, AcceptArgs::SingleInPackage(args));
    // Needed after success and failure alike, or the next attempt would start with this one's
    // totals and coins.
    ClearSubpackage();
    if (result.m_result_type == ResultType::ACCEPTED) {
        FATAL_CHECK(m_pool.exists(GenTxid::Wtxid(wtxid)));
        trial.in_mempool.emplace(wtxid, result);
        return;
    }
    if (MayPassInPackage(result)) {
        // Appending keeps the parents before their children, as the joint checks require.
        trial.left.push_back(tx);
    } else {
        trial.hopeless = true;
    }
    trial.failed.emplace(wtxid, result);
}

// Trimming may have taken out again what was accepted: no result may say otherwise.
PackageMempoolAcceptResult MemPoolAcceptor::CollectResults(const Package& package, PackageTrial& trial,
                                                           PackageMempoolAcceptResult together)
{
    ResultMap results;
    const auto trimmed = [&](const uint256& wtxid) {
        together.m_state.Invalid(PKG_TX, "transaction failed");
        results.emplace(wtxid, MempoolFull());
    };
    for (const TransactionRef& tx : package) {
        const uint256& wtxid = tx->GetWitnessHash();
        // A joint result counts before one from the trial, and a failure alone counts last. A
        // transaction with none of them is left out.
        if (const auto judged = together.m_tx_results.find(wtxid); judged != together.m_tx_results.end()) {
            if (judged->second.m_result_type == ResultType::ACCEPTED &&
                !m_pool.exists(GenTxid::Wtxid(wtxid))) {
                trimmed(wtxid);
            } else {
                results.insert(*judged);
            }
        } else if (const auto present = trial.in_mempool.find(wtxid); present != trial.in_mempool.end()) {
            // Asked by txid: after OtherWitnessInPool the entry has a different wtxid, and a
            // lookup by wtxid would wrongly report it as trimmed.
            if (m_pool.exists(GenTxid::Txid(tx->GetHash()))) {
                results.insert(*present);
            } else {
                trimmed(wtxid);
            }
        } else if (const auto failed = trial.failed.find(wtxid); failed != trial.failed.end()) {
            results.insert(*failed);
        }
    }
    return {together.m_state, std::move(results)};
}

PackageMempoolAcceptResult MemPoolAcceptor::AcceptSubPackage(const Package& transactions,
                                                             const AcceptArgs& args)
{
    // When a parent got in alone, just the child may be left; with no one to share fees, it takes
    // the single path again.
    if (transactions.size() > 1) return AcceptMultipleTransactions(transactions, args);
    const TransactionRef& tx = transactions.front();
    const MempoolAcceptResult result = AcceptSingleTransaction(tx, AcceptArgs::SingleInPackage(args));
    if (result.m_result_type == ResultType::ACCEPTED) return {tx->GetWitnessHash(), result};
    return TransactionFailed(tx->GetWitnessHash(), result);
}

void MemPoolAcceptor::ClearSubpackage()
{
    m_sub = {};
    // Drops coins that m_view copied from the mempool or the package, as their transactions may be
    // gone at the next attempt. The outpoints have to be read before the pool view forgets them
    // below.
    for (const COutPoint& outpoint : m_pool_view.NonBaseOutpoints()) m_view.EvictIfClean(outpoint);
    m_pool_view.ClearTemporaryCoins();
}

PackageMempoolAcceptResult MemPoolAcceptor::AcceptMultipleTransactions(const Package& package,
                                                                       const AcceptArgs& args)
{
    PackageValidationState state;
    if (!CheckPackageWellFormed(package, state, /*require_sorted=*/true)) return {state, {}};

    std::vector<Workspace> workspaces{package.begin(), package.end()};
    const UniqueLock lock{m_pool.cs_mempool};
    for (Workspace& ws : workspaces) {
        // Goes in package order, because a member that passes adds its outputs to the pool view,
        // where its children look for them. The first failure ends it, and that one alone gets a
        // result.
        if (PackageMemberPreChecks(args, ws)) continue;
        return TransactionFailed(ws.m_ptx->GetWitnessHash(), MempoolAcceptResult::Rejected(ws.m_tx_state));
    }

    std::vector<uint256> wtxids;
    for (const Workspace& ws : workspaces) {
        if (!args.keeps_relatives) {
            if (const auto error = PackageTRUCChecks(*ws.m_ptx, ws.m_vsize, package, ws.m_ancestor_entries)) {
                state.Invalid(PKG_POLICY, "TRUC-violation", *error);
                return {state, {}};
            }
        }
        m_sub.m_vsize_total += ws.m_vsize;
        m_sub.m_fees_total = AddSaturating(m_sub.m_fees_total, ws.m_modified_fees);
        wtxids.push_back(ws.m_ptx->GetWitnessHash());
    }

    TxValidationState fee_state;
    // A parent of 200 vbytes paying 0 and a child of 200 paying 2000 count as 2000 for 400, or
    // 5000 per 1000 vbytes, so the child can carry its parent.
    if (args.package_feerates && !CheckFeeRate(m_sub.m_vsize_total, m_sub.m_fees_total, fee_state)) {
        // The result goes to the last member, which is the child in a child-with-parents package.
        return TransactionFailed(wtxids.back(),
                                 MempoolAcceptResult::RejectedForFee(fee_state, m_sub.Feerate(), wtxids));
    }
    if (package.size() > 1 && !PackageMempoolChecks(args, package, workspaces, state)) return {state, {}};

    TxValidationState dust_state;
    uint256 dust_wtxid;
    if (m_pool.m_opts.require_standard &&
        !CheckEphemeralDustSpends(package, m_pool.m_opts.relay.dust_relay_feerate, m_pool, dust_state,
                                  dust_wtxid)) {
        PackageMempoolAcceptResult refused{dust_wtxid, MempoolAcceptResult::Rejected(dust_state)};
        refused.m_state.Invalid(PKG_TX, "unspent-dust");
        return refused;
    }

    ResultMap results;
    for (Workspace& ws : workspaces) {
        // Costly script work waits until the cheaper rules have passed. In a test, the results of
        // earlier members stay beside the failure.
        if (!PolicyScriptChecks(ws) || !CheckIsNoCopy(ws)) {
            state.Invalid(PKG_TX, "transaction failed");
            results.emplace(ws.m_ptx->GetWitnessHash(), MempoolAcceptResult::Rejected(ws.m_tx_state));
            return {state, std::move(results)};
        }
        if (args.test_accept) {
            results.emplace(ws.m_ptx->GetWitnessHash(), PackageMemberResult(args, ws, wtxids));
        }
    }
    if (!args.test_accept) SubmitPackage(args, workspaces, state, results);
    return {state, std::move(results)};
}

bool MemPoolAcceptor::PackageMemberPreChecks(const AcceptArgs& args, Workspace& ws)
{
    if (!PreChecks(args, ws)) return false;
    if (args.client_max_feerate && ws.Feerate() > *args.client_max_feerate) {
        return ws.m_tx_state.Invalid(TxValidationResult::TX_POOL_POLICY, "max feerate exceeded");
    }
    // Comes last, so that the outputs of a refused member stay out of the view.
    m_pool_view.AddPackageTransaction(*ws.m_ptx);
    return true;
}

MempoolAcceptResult MemPoolAcceptor::PackageMemberResult(const AcceptArgs& args, const Workspace& ws,
                                                         const std::vector<uint256>& wtxids)
{
    // A shared feerate names all wtxids it was computed from; otherwise the transaction stands for
    // itself.
    if (args.package_feerates) return MakeAcceptedResult(ws, m_sub.Feerate(), wtxids);
    return MakeAcceptedResult(ws, ws.Feerate(), {ws.m_ptx->GetWitnessHash()});
}

bool MemPoolAcceptor::PackageMempoolChecks(const AcceptArgs& args, const Package& transactions,
                                           std::span<Workspace> workspaces, PackageValidationState& state)
{
    FATAL_CHECK(std::ranges::none_of(transactions, [this](const TransactionRef& tx) {
        return m_pool.exists(GenTxid::Txid(tx->GetHash()));
    }));
    FATAL_CHECK(transactions.size() == workspaces.size());
    if (const auto within_limits = m_pool.CheckPackageAncestorLimits(transactions, m_sub.m_vsize_total);
        !args.keeps_relatives && !within_limits) {
        return state.Invalid(PKG_POLICY, "package-mempool-limits",
                             OutcomeErrorText(within_limits).untranslated);
    }
    // The replacement rules, with their limit to one parent and one child, matter just for a
    // package that conflicts with the mempool.
    return !m_sub.m_has_conflicts || PackageReplacementChecks(transactions, workspaces, state);
}

bool MemPoolAcceptor::PackageReplacementChecks(const Package& transactions, std::span<Workspace> workspaces,
                                               PackageValidationState& state)
{
    const auto refuse = [&](const std::string& reason, const std::string& error = {}) {
        return state.Invalid(PKG_POLICY, "package RBF failed: " + reason, error);
    };
    if (transactions.size() != 2 || !IsChildWithParentsPackage(transactions)) {
        return refuse("package must be 1-parent-1-child");
    }
    EntrySet direct_conflicts;
    for (const Workspace& ws : workspaces) {
        if (!ws.m_ancestor_entries.empty()) return refuse("new transaction cannot have mempool ancestors");
        // A set, so an entry that parent and child both conflict with counts once.
        direct_conflicts.insert(ws.m_conflict_entries.begin(), ws.m_conflict_entries.end());
    }

    const Workspace& parent = workspaces.front();
    const Workspace& child = workspaces.back();
    EntrySet replaced;
    if (const auto error = CollectReplacementConflicts(*child.m_ptx, m_pool, direct_conflicts, replaced)) {
        return refuse("too many potential replacements", *error);
    }
    // Has to come before the checks below, which read the replaced fees and the staged changes.
    StageReplacements(replaced);
    if (const auto error = CheckReplacementFees(m_sub.m_replaced_fees, m_sub.m_fees_total,
                                                static_cast<int32_t>(m_sub.m_vsize_total),
                                                m_pool.m_opts.incremental_relay_feerate, child.m_txid)) {
        return refuse("insufficient anti-DoS fees", *error);
    }
    // Otherwise the parent would be better off without its child.
    if (m_sub.Feerate() <= parent.Feerate()) {
        return refuse("package feerate is less than or equal to parent feerate",
                      tinyformat::formatString("package feerate %s <= parent feerate is %s",
                                               m_sub.Feerate().ToString(), parent.Feerate().ToString()));
    }
    if (const auto error = CheckFeerateDiagramImprovement(*m_sub.m_changes)) return refuse(error->second);

    LOG_DEBUG(LogCategory::TXPACKAGES,
              "package RBF checks passed: parent %s (wtxid=%s), child %s (wtxid=%s), package hash (%s)\n",
              parent.m_txid.GetHex(), parent.m_ptx->GetWitnessHash().GetHex(), child.m_txid.GetHex(),
              child.m_ptx->GetWitnessHash().GetHex(), ComputePackageHash(transactions).GetHex());
    return true;
}

void MemPoolAcceptor::SubmitPackage(const AcceptArgs& args, std::span<Workspace> workspaces,
                                    PackageValidationState& state, ResultMap& results)
{
    FATAL_CHECK(std::ranges::none_of(
        workspaces, [this](const Workspace& ws) { return m_pool.exists(GenTxid::Txid(ws.m_txid)); }));
    // Parents must be in the mempool before the scripts of their children are checked again.
    FinalizeSubpackage();
    for (Workspace& ws : workspaces) {
        // The loop goes on after a failure, so that every member is checked and all that fail
        // leave in one commit.
        if (ConsensusScriptChecks(ws)) continue;
        results.emplace(ws.m_ptx->GetWitnessHash(), MempoolAcceptResult::Rejected(ws.m_tx_state));
        state.Invalid(
            PKG_POOL_ERROR,
            tinyformat::formatString("BUG! PolicyScriptChecks succeeded but ConsensusScriptChecks failed: %s",
                                     ws.m_txid.GetHex()));
        if (!m_sub.m_changes) m_sub.m_changes = std::make_unique<CTxMemPool::PendingChanges>(m_pool);
        m_sub.m_changes->StageRemoval(*ws.m_entry);
    }
    if (m_sub.m_changes) {
        m_sub.m_changes->Commit();
        m_sub.m_changes.reset();
        // Returns before anything is announced or reported as accepted.
        return;
    }

    if (!m_sub.m_replaced.empty()) {
        LOG_DEBUG(LogCategory::MEMPOOL,
                  "replaced %u mempool transactions with %u new one(s) for %s additional fees, %d delta "
                  "bytes\n",
                  m_sub.m_replaced.size(), workspaces.size(),
                  AddSaturating(m_sub.m_fees_total, -m_sub.m_replaced_fees),
                  m_sub.m_vsize_total - m_sub.m_replaced_vsize);
    }
    std::vector<uint256> wtxids;
    // Collected in full first, as each result may name the whole group.
    for (const Workspace& ws : workspaces) wtxids.push_back(ws.m_ptx->GetWitnessHash());
    for (const Workspace& ws : workspaces) {
        results.emplace(ws.m_ptx->GetWitnessHash(), PackageMemberResult(args, ws, wtxids));
        AnnounceAcceptance(args, ws);
    }
}
