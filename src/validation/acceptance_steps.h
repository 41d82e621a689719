#pragma once

#include "chain/active_chain.h"
#include "chain/coins.h"
#include "consensus/validation_state.h"
#include "mempool/mempool.h"
#include "mempool/mempool_coins.h"
#include "policy/fee_rate.h"
#include "policy/packages.h"
#include "primitives/amount.h"
#include "primitives/transaction.h"
#include "util/uint256.h"
#include "validation/input_script_checks.h"
#include "validation/transaction_acceptance.h"

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class Chainstate;

// Judges the transactions of one call, and puts them into the mempool when they may enter.
//
// Made for one call, with cs_main held from beginning to end.
class MemPoolAcceptor
{
public:
    // How the transactions are offered.
    struct AcceptArgs {
        int64_t accept_time{0};
        bool bypass_limits{false}; // for transactions that were in a block: no minimum fee, no trimming
        bool test_accept{false};   // judges only
        bool allow_replacement{false};
        bool allow_sibling_eviction{false};
        bool package_submission{false}; // the mempool is trimmed once, after the whole package
        bool package_feerates{false};   // minimum fee rates hold for the package, not for each transaction
        std::optional<CFeeRatePerKvB> client_max_feerate{};
        bool allow_carveouts{false};
        bool keeps_relatives{false}; // was in a mempool, where a reorganisation may join what no newcomer may

        static AcceptArgs Single(int64_t accept_time, bool bypass_limits, bool test_accept);
        static AcceptArgs PackageTest(int64_t accept_time);
        static AcceptArgs ChildWithParents(int64_t accept_time,
                                           const std::optional<CFeeRatePerKvB>& client_max_feerate);
        // For a transaction that is tried alone before its package.
        static AcceptArgs SingleInPackage(const AcceptArgs& package_args);
    };

    MemPoolAcceptor(CTxMemPool& mempool, Chainstate& active_chainstate);

    MempoolAcceptResult AcceptSingleTransaction(const TransactionRef& tx, const AcceptArgs& args);

    // Packages. [package_acceptance.cpp]

    // Takes a child with its parents: each alone where that works, the others together.
    PackageMempoolAcceptResult AcceptPackage(const Package& package, const AcceptArgs& args);
    // Takes all of them or none.
    PackageMempoolAcceptResult AcceptMultipleTransactions(const Package& package, const AcceptArgs& args);

    // Lets the chainstate forget the coins that it read for this call alone.
    void UncacheCoins(); // [acceptance_steps.cpp]

private:
    // What is known of one transaction.
    struct Workspace {
        explicit Workspace(const TransactionRef& tx) : m_ptx{tx}, m_txid{tx->GetHash()} {}

        CFeeRatePerKvB Feerate() const { return {m_modified_fees, static_cast<uint32_t>(m_vsize)}; }

        std::set<uint256> m_conflict_txids; // who spends the same outputs in the mempool
        EntrySet m_conflict_entries;
        EntrySet m_ancestor_entries;
        const CTxMemPoolEntry* m_entry{nullptr}; // staged
        bool m_sibling_eviction{false};          // the conflicts include a sibling that has to make room
        int64_t m_vsize{0};
        CAmount m_base_fees{0};
        CAmount m_modified_fees{0};
        LockPoints m_lock_points;

        const TransactionRef m_ptx;
        const uint256& m_txid;
        TxValidationState m_tx_state;
        TxCheckData m_txdata; // filled by the first script check
    };

    // What transactions that are judged together have in common.
    struct SubpackageContext {
        CFeeRatePerKvB Feerate() const { return {m_fees_total, static_cast<uint32_t>(m_vsize_total)}; }

        CAmount m_fees_total{0};
        int64_t m_vsize_total{0};
        bool m_has_conflicts{false};
        std::list<TransactionRef> m_replaced;
        std::unique_ptr<CTxMemPool::PendingChanges> m_changes;
        CAmount m_replaced_fees{0};
        int64_t m_replaced_vsize{0};
    };

    // Everything but the scripts. [acceptance_steps.cpp]
    bool PreChecks(const AcceptArgs& args, Workspace& ws);
    bool CheckForm(Workspace& ws, std::string& deferred);
    bool FindConflicts(const AcceptArgs& args, Workspace& ws);
    bool FetchInputs(Workspace& ws);
    bool CheckDeferredSize(Workspace& ws, std::string_view deferred);
    bool CheckInputs(Workspace& ws);
    void StageEntry(const AcceptArgs& args, Workspace& ws);
    bool CheckFees(const AcceptArgs& args, Workspace& ws);
    bool CheckFeeRate(int64_t size, CAmount fee, TxValidationState& state) const;
    bool CheckRelatives(const AcceptArgs& args, Workspace& ws);
    bool CheckVersion3Rules(const AcceptArgs& args, Workspace& ws);

    bool ReplacementChecks(Workspace& ws);
    void StageReplacements(const EntrySet& entries);

    bool PolicyScriptChecks(Workspace& ws);
    bool CheckIsNoCopy(Workspace& ws);
    // Under the flags of the latest block: what passes here needs no verification in the next one.
    bool ConsensusScriptChecks(Workspace& ws);

    void FinalizeSubpackage();
    void AnnounceAcceptance(const AcceptArgs& args, const Workspace& ws);
    // Hands the replaced transactions over: only the first result of a package names them.
    MempoolAcceptResult MakeAcceptedResult(const Workspace& ws, CFeeRatePerKvB feerate,
                                           const std::vector<uint256>& wtxids);

    // package_acceptance.cpp
    using ResultMap = std::map<uint256, MempoolAcceptResult>;
    struct PackageTrial;

    bool CheckParentsAreKnown(const Package& package, PackageValidationState& state);
    void TryTransaction(const TransactionRef& tx, const AcceptArgs& args, PackageTrial& trial);
    PackageMempoolAcceptResult CollectResults(const Package& package, PackageTrial& trial,
                                              PackageMempoolAcceptResult together);
    PackageMempoolAcceptResult AcceptSubPackage(const Package& transactions, const AcceptArgs& args);
    void ClearSubpackage();
    // Those that follow in the package may then spend its outputs.
    bool PackageMemberPreChecks(const AcceptArgs& args, Workspace& ws);
    bool PackageMempoolChecks(const AcceptArgs& args, const Package& transactions,
                              std::span<Workspace> workspaces, PackageValidationState& state);
    bool PackageReplacementChecks(const Package& transactions, std::span<Workspace> workspaces,
                                  PackageValidationState& state);
    void SubmitPackage(const AcceptArgs& args, std::span<Workspace> workspaces, PackageValidationState& state,
                       ResultMap& results);
    MempoolAcceptResult PackageMemberResult(const AcceptArgs& args, const Workspace& ws,
                                            const std::vector<uint256>& wtxids);

    CTxMemPool& m_pool;
    Chainstate& m_active_chainstate;
    CCoinsView m_empty_view;
    CCoinsViewMemPool m_pool_view;
    // Holds the inputs once they are fetched, and then reads nothing more: what it read is in the list below.
    CCoinsViewCache m_view;
    std::vector<COutPoint> m_coins_to_uncache;
    SubpackageContext m_sub;
};
