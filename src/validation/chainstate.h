#pragma once

#include "chain/active_chain.h"
#include "chain/block_index.h"
#include "chain/block_tree.h"
#include "chain/coins.h"
#include "consensus/validation_state.h"
#include "kernel/chainstate_role.h"
#include "kernel/cs_main.h"
#include "primitives/block.h"
#include "storage/block_manager.h"
#include "storage/coins_database.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

class BlockScriptChecks;
class BlockSource;
class ChainstateManager;
class CTxMemPool;
class DisconnectedBlockTransactions;
struct ScriptChecksAhead;

// The newest blocks, which are never pruned.
inline constexpr int MIN_BLOCKS_TO_KEEP = 288;
// What the transactions of disconnected blocks may take until the mempool takes them back.
inline constexpr size_t MAX_DISCONNECTED_POOL_BYTES = 256'000'000;

enum class FlushMode {
    None,       // write only what pruning requires
    IfCritical, // and when the coins cache is over its budget
    Periodic,   // and when it is close to it, or a timer has run out
    Full,       // write everything and empty the coins cache
};

enum class CoinsCacheSizeLevel { Ok, Large, Critical };

enum DisconnectResult {
    DISCONNECT_OK,
    DISCONNECT_UNCLEAN, // done, but the view did not hold exactly what the block had left
    DISCONNECT_FAILED,  // the view is useless
};

// A block that activation has put on the chain.
struct ConnectedBlock {
    const CBlockIndex* entry;
    std::shared_ptr<const CBlock> block;
};

// The coins of one chainstate: on disk, behind a view that ends the process on read errors, and in memory.
class CoinsViews
{
public:
    CoinsViews(DatabaseParams params, CoinsDatabaseOptions options);

    void CreateCache();

    CCoinsViewDB m_dbview;
    CCoinsViewErrorCatcher m_catcherview;
    std::unique_ptr<CCoinsViewCache> m_cacheview;
};

// One view of the block chain: the active chain, its coins and the mempool that follows it.
//
// Everything here needs cs_main, unless it says otherwise. Where the activation lock is taken, cs_main must
// not be held: it comes after it.
class Chainstate
{
public:
    // The hash names the block of the UTXO snapshot that the chainstate is built on.
    Chainstate(CTxMemPool* mempool, node::BlockManager& blockman, ChainstateManager& chainman,
               std::optional<uint256> from_snapshot_blockhash = std::nullopt);
    ~Chainstate();
    Chainstate(const Chainstate&) = delete;
    Chainstate& operator=(const Chainstate&) = delete;

    // Coins. [chainstate.cpp]

    // Opens the database of that name in the data directory; a snapshot's gets "_snapshot" added.
    void OpenCoinsDB(size_t cache_bytes, bool in_memory, bool wipe, std::string name = "chainstate");
    void SetUpCoinsCache(size_t cache_bytes);
    // Closes the database; nothing is written.
    void DestroyCoinsViews() { m_coins_views.reset(); }
    bool CanFlushToDisk() const { return m_coins_views && m_coins_views->m_cacheview; }
    // Each ends the process while its view does not exist.
    CCoinsViewCache& CoinsTip();
    CCoinsViewDB& CoinsDB();
    CCoinsViewErrorCatcher& CoinsErrorCatcher();

    CTxMemPool* GetMempool() const { return m_mempool; }
    // The block of the snapshot it is built on; null without one.
    const CBlockIndex* SnapshotBase();
    ChainstateRole GetChainstateRole() const; // [chainstate_roles.cpp]
    std::string ToString() const;
    // The newest block that both chains share, for a peer or a wallet that tells where it stands.
    const CBlockIndex* FindLocatorFork(const CBlockLocator& locator) const;
    // Whether a block since segregated witness was stored without its witness rules being checked.
    bool TipLacksWitnessValidation() const;

    // The best chain. [best_chain.cpp]

    // Makes the best candidate the tip, with the block just received at hand if it is that one. The next
    // block is one that will follow it soon. Takes the activation lock. False only when the system fails, not
    // for an invalid block.
    bool ActivateBestChain(BlockValidationState& state, std::shared_ptr<const CBlock> block = nullptr,
                           std::shared_ptr<const CBlock> next_block = nullptr);
    // The queue takes the block's transactions. Even after a failure it goes to MaybeUpdateMempoolForReorg.
    bool DisconnectTip(BlockValidationState& state, DisconnectedBlockTransactions* queue);

    // Blocks and coins. [block_connection.cpp]

    // Applies a block to a view that stands at its parent; a failure leaves the view useless. A mere check
    // writes nothing to disk. The block's script checks may have begun already.
    bool ConnectBlock(const CBlock& block, BlockValidationState& state, CBlockIndex* entry,
                      CCoinsViewCache& view, bool just_check = false,
                      BlockScriptChecks* begun_checks = nullptr);
    DisconnectResult DisconnectBlock(const CBlock& block, const CBlockIndex* entry, CCoinsViewCache& view);

    // Mempool. [mempool_after_reorg.cpp]

    // Offers disconnected transactions back and drops what the new tip made invalid. With the mempool locked.
    void MaybeUpdateMempoolForReorg(DisconnectedBlockTransactions& queue, bool add_back);

    // Invalid blocks and manual control. [invalid_blocks.cpp]

    // Rewinds the chain below the block and bars it. When the chain cannot go so far back, the state says
    // why, and the blocks that have left it are barred. Takes the activation lock.
    bool InvalidateBlock(BlockValidationState& state, CBlockIndex* entry);
    // Lets the block win against others of equal work. Takes the activation lock.
    bool MarkPreciousBlock(BlockValidationState& state, CBlockIndex* entry);

    // Writing to disk; takes cs_main itself. [flushing.cpp]

    // Writes what is due, and prunes. False after a fatal error, which it has reported.
    bool FlushStateToDisk(BlockValidationState& state, FlushMode mode, int manual_prune_height = 0);
    bool ForceFlushStateToDisk();
    void PruneAndFlush();
    CoinsCacheSizeLevel GetCoinsCacheSizeState();
    CoinsCacheSizeLevel GetCoinsCacheSizeState(size_t coinstip_budget, size_t mempool_budget);
    bool ResizeCoinsCaches(size_t coinstip_bytes, size_t coinsdb_bytes);

    // Start. [tip_replay.cpp, block_acceptance.cpp]

    // Finishes a coins write that a crash cut off. What that changes goes to the disk whenever it takes more
    // than the cache may have.
    bool ReplayBlocks(size_t cache_bytes);
    // Sets the tip to the block that the coins are current with.
    bool LoadChainTip();
    bool LoadGenesisBlock();

    node::BlockManager& m_blockman;
    BlockTree& m_tree;
    ChainstateManager& m_chainman;
    CBlockIndexChain m_chain;
    const std::optional<uint256> m_from_snapshot_blockhash;
    size_t m_coinsdb_cache_bytes{0};
    size_t m_coinstip_cache_bytes{0};

private:
    friend class ChainstateManager;

    // chainstate.cpp
    bool IsDisabled() const;
    // Holds nothing without a mempool. The mempool's lock comes after cs_main.
    std::unique_lock<RecursiveMutex> LockMempool() const;

    // best_chain.cpp
    enum class Activation { FAILED, NOTHING_TO_DO, INTERRUPTED, MOVED };
    // Follows the target until the chain has more work than before; a null target is chosen first.
    Activation AdvanceChain(BlockValidationState& state, BlockSource& blocks, CBlockIndex*& target);
    bool ActivateBestChainStep(BlockValidationState& state, CBlockIndex* target, BlockSource& blocks,
                               bool& invalid_found, std::vector<ConnectedBlock>& connected);
    bool DisconnectDownTo(BlockValidationState& state, const CBlockIndex* fork,
                          DisconnectedBlockTransactions& queue);
    bool ConnectTowards(BlockValidationState& state, CBlockIndex* target, const CBlockIndex* old_tip,
                        BlockSource& blocks, bool& invalid_found, std::vector<ConnectedBlock>& connected,
                        DisconnectedBlockTransactions& queue);
    // The next blocks on the way to the target are read meanwhile.
    bool ConnectTip(BlockValidationState& state, CBlockIndex* entry, const CBlockIndex& target,
                    BlockSource& blocks, std::vector<ConnectedBlock>& connected,
                    DisconnectedBlockTransactions& queue);
    // Begins to check the scripts of a block that will be connected soon.
    void CheckScriptsAhead(std::shared_ptr<const CBlock> block);
    void UpdateTip(const CBlockIndex* new_tip);
    std::string WarnOfUnknownRules(const CBlockIndex& tip);
    // Lets the listeners catch up when they are far behind. Without any lock that they take.
    void AwaitListeners() const;

    // invalid_blocks.cpp
    void RecordInvalidBlock(CBlockIndex& entry, const BlockValidationState& state);
    void ReportInvalidChain(const CBlockIndex& entry);
    void CheckForkWarningConditions();
    CBlockIndex* RewindBelow(CBlockIndex& entry, BlockValidationState& state);
    void AnnounceInvalidation(const CBlockIndex& new_tip);

    // flushing.cpp
    bool FlushWhatIsDue(BlockValidationState& state, FlushMode mode, int manual_prune_height);
    std::set<int> FindFilesToPrune(int manual_prune_height);
    int LastPrunableHeight() const;
    bool WriteBlockData(BlockValidationState& state, bool is_pruning);
    bool Prune(BlockValidationState& state, const std::set<int>& files);
    bool WriteCoins(BlockValidationState& state, bool empty_cache, bool is_pruning);

    // tip_replay.cpp
    bool RollBack(const CBlockIndex* from, const CBlockIndex* fork, CCoinsViewCache& cache,
                  size_t cache_bytes);
    bool RollForward(const CBlockIndex* fork, const CBlockIndex& to, CCoinsViewCache& cache,
                     size_t cache_bytes);
    bool RollforwardBlock(const CBlockIndex* entry, CCoinsViewCache& cache);

    // The activation lock: one thread at a time moves the tip, invalidates or prefers blocks.
    Mutex m_chain_mutex;

    std::unique_ptr<ScriptChecksAhead> m_checks_ahead; // of the block after the one that is being connected
    TipCandidates m_candidates;
    CTxMemPool* m_mempool; // only the active chainstate has one
    std::unique_ptr<CoinsViews> m_coins_views;
    bool m_disabled{false}; // never to be used again
    const CBlockIndex* m_snapshot_base_cache{nullptr};
    // The epoch until the first flush sets them.
    std::chrono::steady_clock::time_point m_last_write{};
    std::chrono::steady_clock::time_point m_last_flush{};
};

// Prunes block files up to the height, as far as anything allows it. [flushing.cpp]
void PruneBlockFilesManual(Chainstate& chainstate, int height);

// Whether new transactions tell anything about the fees of the coming blocks. [chainstate.cpp]
bool IsTipCurrentForFeeEstimation(Chainstate& chainstate);
