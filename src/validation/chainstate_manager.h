#pragma once

#include "consensus/params.h"
#include "consensus/validation_state.h"
#include "consensus/version_bits.h"
#include "kernel/chain_params.h"
#include "primitives/block.h"
#include "storage/block_manager.h"
#include "util/arith_uint256.h"
#include "util/outcome.h"
#include "validation/block_timings.h"
#include "validation/chainstate.h"
#include "validation/chainstate_options.h"
#include "validation/check_queue.h"
#include "validation/early_blocks.h"
#include "validation/input_script_checks.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

class ShutdownSignal;
struct CoinStatsRecord;
struct MempoolAcceptResult;
namespace node {
struct SnapshotMetadata;
} // namespace node

// How a background validation of a snapshot ended.
enum class SnapshotCheckOutcome {
    VALIDATED,
    NOT_APPLICABLE, // there is none, or it is not at its end
    NO_ASSUMEUTXO_DATA,
    STATS_UNAVAILABLE,
    HASH_MISMATCH,
    BASE_MISMATCH,
};

// The root of chain validation: the block tree, one chainstate or two, and what they share.
//
// Everything here needs cs_main, unless it says otherwise.
class ChainstateManager
{
public:
    ChainstateManager(const ShutdownSignal& interrupt, ChainstateManagerOptions options,
                      node::BlockManagerOptions blockman_options);
    ~ChainstateManager();
    ChainstateManager(const ChainstateManager&) = delete;
    ChainstateManager& operator=(const ChainstateManager&) = delete;

    // [chainstate_manager.cpp]

    const ChainParams& GetParams() const { return m_options.chain_params; }
    const Consensus::ConsensusParams& GetConsensus() const { return m_options.chain_params.consensus; }
    const arith_uint256& MinimumChainWork() const;
    const uint256& AssumedValidBlock() const;
    kernel::Notifications& GetNotifications() const { return m_options.notifications; }
    ValidationSignals* GetSignals() const { return m_options.signals; }

    // Takes cs_main itself.
    Chainstate& GetActiveChainstate() const;
    CBlockIndexChain& ActiveChain() const;
    CBlockIndex* ActiveTip() const { return ActiveChain().Tip(); }

    // Takes cs_main itself, but only until the answer is no for good.
    bool IsInitialBlockDownload() const;
    // The share of the chain's transactions that the block and its ancestors hold, 0 to 1.
    double GuessVerificationProgress(const CBlockIndex* entry) const;
    // Tells the application of a new best header. Without cs_main.
    bool AnnounceHeaderTip();
    bool LoadBlockIndex();
    void DropChainstates();

    // Lets the block tree check itself, on one call in so many, as the options say. Takes cs_main itself.
    void CheckBlockIndex();

    // Headers. [header_acceptance.cpp]

    // The caller vouches for the chain's work where the headers may come from anybody.
    bool AcceptBlockHeader(const CBlockHeader& header, BlockValidationState& state, CBlockIndex** out_entry,
                           bool min_pow_checked);
    // Stops at the first header that fails; those before it stay. Without cs_main.
    bool ProcessNewBlockHeaders(std::span<const CBlockHeader> headers, bool min_pow_checked,
                                BlockValidationState& state, const CBlockIndex** out_entry = nullptr);
    // Shows how far the synchronisation of headers is that are not stored yet. Without cs_main.
    void ReportHeadersPresync(const arith_uint256& work, int64_t height, int64_t timestamp);

    // Blocks. [block_acceptance.cpp]

    // Checks and stores a block and makes it the tip if it is the best. Without cs_main.
    bool ProcessNewBlock(const std::shared_ptr<const CBlock>& block, bool force_processing,
                         bool min_pow_checked, bool* new_block);
    // True also for a block that is not wanted. The position says where it stands in a file already.
    bool AcceptBlock(const std::shared_ptr<const CBlock>& block, BlockValidationState& state,
                     CBlockIndex** out_entry, bool requested, const FlatFilePos* position, bool* new_block,
                     bool min_pow_checked);
    void ReceivedBlockTransactions(const CBlock& block, CBlockIndex* entry, const FlatFilePos& position);
    // Gives a coinbase with a witness commitment the witness value that goes with it. Needs no lock.
    void AddWitnessNonce(CBlock& block, const CBlockIndex* parent) const;

    // Offers a transaction to the active chainstate's mempool. [transaction_acceptance.cpp]
    MempoolAcceptResult SubmitTransaction(const TransactionRef& tx, bool test_accept = false);

    // Chainstates and their roles. [chainstate_roles.cpp]

    Chainstate& InitializeChainstate(CTxMemPool* mempool);
    // The usable ones, the fully validated one first. Takes cs_main itself.
    std::vector<Chainstate*> GetAll() const;
    // Takes cs_main itself.
    bool IsSnapshotActive() const;
    bool IsSnapshotValidated() const;
    // The block of the snapshot in use. Takes cs_main itself.
    std::optional<uint256> SnapshotBlockhash() const;
    const CBlockIndex* GetSnapshotBaseBlock() const;
    std::optional<int> GetSnapshotBaseHeight() const;
    // The chainstate that validates below the snapshot; null when none does. Takes cs_main itself.
    Chainstate* GetBackgroundChainstate() const;
    // The chainstate that the optional indexes follow.
    Chainstate& IndexingChainstate() const;
    // First and last height whose blocks may be pruned on the chainstate's behalf.
    std::pair<int, int> GetPruneRange(const Chainstate& chainstate, int last_prunable_height) const;
    void MaybeRebalanceCaches();

    // The end of a background validation. [snapshot_completion.cpp]

    SnapshotCheckOutcome MaybeCompleteSnapshotValidation();
    // Whether the chainstate stands on a snapshot whose blocks cannot be disconnected yet, this one among
    // them.
    bool IsHeldBySnapshot(Chainstate& chainstate, const CBlockIndex& entry) const;
    // Stops the node; the next start goes on without the snapshot. Always false.
    bool GiveUpSnapshot(BlockValidationState& state);

    // Snapshots. [snapshot_activation.cpp]

    // Loads the coins that follow the metadata in the file and goes on from their block. Without cs_main.
    util::Outcome<CBlockIndex*> ActivateSnapshot(AutoFile& coins_file, const node::SnapshotMetadata& metadata,
                                                 bool in_memory);
    // Goes on with the snapshot that an earlier run was using; false when there is none.
    bool DetectSnapshotChainstate();

    // Only at the start. [snapshot_cleanup.cpp]

    // Completes what a clean-up left that was cut off.
    void FinishSnapshotCleanup();
    // Goes back to the chainstate without a snapshot.
    bool DeleteSnapshotChainstate();
    // Puts the validated snapshot's coins in the place of the others, and closes both.
    bool ValidatedSnapshotCleanup();

    CCheckQueue<CScriptCheck, ScriptCheckFailure>& GetCheckQueue() { return m_script_check_queue; }

    const ShutdownSignal& m_interrupt;
    const ChainstateManagerOptions m_options;
    node::BlockManager m_blockman;
    BlockTree& m_tree{m_blockman.m_tree};
    ValidationCache m_validation_cache;
    mutable VersionBitsCache m_versionbits_cache; // locks itself
    // Runs when a background validation has come to its end.
    std::function<void()> m_snapshot_completed{};
    // Budgets of all chainstates together.
    size_t m_total_coinstip_cache{0};
    size_t m_total_coinsdb_cache{0};
    BlockTimings m_timings{};
    EarlyBlocks m_early_blocks;

private:
    friend class Chainstate;

    // snapshot_activation.cpp
    util::Outcome<CBlockIndex*> FindSnapshotBase(const uint256& base_hash);
    util::Outcome<void> PopulateAndValidateSnapshot(Chainstate& snapshot_chainstate, AutoFile& coins_file,
                                                    const node::SnapshotMetadata& metadata);
    util::Outcome<void> CheckSnapshotHash(Chainstate& snapshot_chainstate, const uint256& expected);
    util::Outcome<void> InstallSnapshot(std::unique_ptr<Chainstate> snapshot_chainstate, CBlockIndex& base,
                                        bool in_memory);
    util::Outcome<void> StoreSnapshotMark(Chainstate& snapshot_chainstate, CBlockIndex& base);
    bilingual_str DiscardSnapshot(std::unique_ptr<Chainstate> snapshot_chainstate, bilingual_str reason);
    void SwitchToSnapshotChainstate();
    // header_acceptance.cpp, block_acceptance.cpp, snapshot_completion.cpp, chainstate_manager.cpp
    static bool IsUsable(const Chainstate* chainstate) { return chainstate && !chainstate->m_disabled; }
    bool CheckNewHeader(const CBlockHeader& header, const uint256& hash, BlockValidationState& state);
    bool IsUnsolicitedBlockWanted(const CBlockIndex& entry) const;
    bool StoreBlock(const std::shared_ptr<const CBlock>& block, BlockValidationState& state,
                    CBlockIndex* entry, const FlatFilePos* position);
    SnapshotCheckOutcome CompareCoinsWithSnapshot(int base_height);
    // None when a coin cannot be read, or when the node is to stop meanwhile.
    std::optional<CoinStatsRecord> CountCoins(const CCoinsViewDB& coins) const;
    void DiscardInvalidSnapshot(int snapshot_tip_height, int base_height);
    bool ShouldCheckBlockIndex() const;

    mutable std::atomic<bool> m_left_ibd{false};
    const CBlockIndex* m_announced_header{nullptr};
    // One for each version bit, for the warning of unknown rules.
    std::array<ThresholdCache, 29> m_unknown_bit_caches{};
    std::chrono::steady_clock::time_point m_last_presync_report{};

    CCheckQueue<CScriptCheck, ScriptCheckFailure> m_script_check_queue;
    std::unique_ptr<Chainstate> m_ibd_chainstate;
    std::unique_ptr<Chainstate> m_snapshot_chainstate;
    Chainstate* m_active_chainstate{nullptr};
};

// What GuessVerificationProgress says at a given time, in seconds. [chainstate_manager.cpp]
double EstimateVerificationProgress(uint64_t chain_tx_count, int64_t block_time, const ChainTxStats& stats,
                                    int64_t now);

// Checks a header against its parent. [header_acceptance.cpp]
bool ContextualCheckBlockHeader(const CBlockHeader& header, BlockValidationState& state,
                                const ChainstateManager& chainman, const CBlockIndex* parent);

// Checks a block against its parent, null for the genesis block. [block_acceptance.cpp]
bool ContextualCheckBlock(const CBlock& block, BlockValidationState& state, const ChainstateManager& chainman,
                          const CBlockIndex* parent);

// Whether the block could follow the chainstate's tip, which must be its parent; changes nothing.
// [block_acceptance.cpp]
bool TestBlockValidity(BlockValidationState& state, Chainstate& chainstate, const CBlock& block,
                       CBlockIndex* parent, bool check_pow = true, bool check_merkle_root = true);

// Whether a block lies deep below the one whose ancestors have valid scripts. [block_connection.cpp]
bool ScriptsAreAssumedValid(const CBlockIndex& entry, const ChainstateManager& chainman);

// The script rules that hold in a block. [block_connection.cpp]
uint32_t GetBlockScriptFlags(const CBlockIndex& entry, const ChainstateManager& chainman);
