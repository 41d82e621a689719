#pragma once

#include "kernel/block_info.h"
#include "kernel/validation_signals.h"
#include "primitives/block.h"
#include "storage/key_value_database.h"
#include "util/format.h"
#include "util/interrupts.h"
#include "util/uint256.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>

class Chainstate;
class ChainstateManager;

// What an index needs of the node, which must outlive it.
struct IndexServices {
    ChainstateManager& chainman;
    ValidationSignals& signals;
    std::function<void(const std::string& message)> fatal_error; // reports it and stops the node
};

// Where the index of that name keeps its files.
std::filesystem::path IndexDirectory(const IndexServices& services, const std::filesystem::path& name);

struct IndexDatabaseOptions {
    size_t cache_size{0}; // bytes
    bool in_memory{false};
    bool wipe{false}; // start anew
};

struct IndexBlockRef {
    uint256 hash;
    int32_t height;
};

struct IndexSyncSummary {
    std::string name;
    bool synced;
    int32_t best_block_height;
    uint256 best_block_hash;
};

// What all optional indexes share: a database of their own, and a thread that catches up with the chain
// before the index follows it block by block.
//
// What is stored with the best block is consistent with it, so an index goes on from there after any end of
// the process. A derived class does the work for each block; its operations run one at a time, and what they
// throw counts as a failure. After a failure the index stands still and the node stops.
class BaseIndex : public CValidationInterface
{
public:
    BaseIndex(const BaseIndex&) = delete;
    BaseIndex& operator=(const BaseIndex&) = delete;
    virtual ~BaseIndex();

    // Reads where the index stands. False after an error that the user has been told of.
    bool Initialize();
    // Throws std::logic_error unless the index is initialized.
    bool StartBackgroundSync();
    void Interrupt() { m_interrupt.Trigger(); }
    // Waits for the thread, so interrupt first. The index may be initialized and started again.
    void StopSync();

    // These may be called from any thread.

    IndexSyncSummary Summarize() const;
    const std::string& IndexName() const { return m_name; }
    // False while the index catches up; else returns once it knows the tip of this moment. Without cs_main.
    bool BlockUntilSyncedToCurrentChain() const;
    // Whether the index works while old blocks are pruned.
    virtual bool AllowPrune() const = 0;

    void BlockConnected(ChainstateRole role, const std::shared_ptr<const CBlock>& block,
                        const CBlockIndex* entry) override;
    void ChainStateFlushed(ChainstateRole role, const CBlockLocator& locator) override;

protected:
    // The database of an index, which keeps the best block beside the records of the derived class.
    class IndexDB : public CDBWrapper
    {
    public:
        IndexDB(const IndexServices& services, const std::filesystem::path& directory,
                const IndexDatabaseOptions& options);

        // Empty when there is none.
        CBlockLocator ReadBestLocator() const;
        static void WriteBestLocator(CDBWriteBatch& batch, const CBlockLocator& locator);
    };

    BaseIndex(IndexServices services, std::string name);

    // Throws dbwrapper_error with a text that tells the user what to do.
    std::unique_ptr<IndexDB> OpenDatabase(const std::filesystem::path& directory,
                                          const IndexDatabaseOptions& options) const;

    // To be called by destructors of derived classes, since the thread uses them.
    void InterruptAndStop();

    // False when the blocks up to the best one lie elsewhere by now: they were fetched again while the index
    // was off. Then it begins with the genesis block.
    virtual bool FitsStoredBlocks(const CBlockIndex& /*best*/) const { return true; }
    // Takes the state of the best block back into memory; none: start before the genesis block.
    virtual bool CustomInit(const std::optional<IndexBlockRef>& /*best*/) { return true; }
    virtual bool CustomAppend(const IndexBlockInfo&) { return true; }
    // Adds what has to be stored together with the best block.
    virtual bool CustomCommit(CDBWriteBatch&) { return true; }
    // Goes back to an ancestor.
    virtual bool CustomRewind(const IndexBlockRef& /*current*/, const IndexBlockRef& /*new_tip*/)
    {
        return true;
    }
    // Forgets where the index stands, so that it begins with the genesis block again. False where going back
    // never needs that.
    virtual bool CustomReset() { return false; }
    virtual IndexDB& GetIndexDB() const = 0;

    const IndexServices m_services;
    Chainstate* m_chainstate{nullptr}; // the one that is followed; set by Initialize()

private:
    void Sync();
    // Indexes block after block and moves the position along. False when it was interrupted or failed.
    bool CatchUp(const CBlockIndex*& position);
    // Whether the position is the tip, so that events bring all that comes.
    bool MarkSyncedAtTip(const CBlockIndex* position);
    bool AppendFromDisk(const CBlockIndex& next);
    bool Append(const IndexBlockInfo& block);
    bool Rewind(const CBlockIndex& current, const CBlockIndex& new_tip);
    // Moves the position back to an ancestor, or before the genesis block when the way back cannot be read.
    bool GoBack(const CBlockIndex*& position, const CBlockIndex& ancestor);

    // Makes the block the place from which the index goes on after a restart, as soon as that can be.
    void StoreProgress(const CBlockIndex* block);
    void UpdateBestBlock(const CBlockIndex* block);
    // Pruning leaves them alone.
    void KeepBlocksFrom(const CBlockIndex* block) const;
    bool Commit();
    bool WriteBestBlock(const CBlockIndex& best);
    // Whether the node will know the block after a crash.
    bool IsOnDisk(const CBlockIndex& block) const;

    template <typename... Args>
    void FailWithFatalError(tinyformat::FormatLiteral<sizeof...(Args)> format, const Args&... args);
    bool Follows(ChainstateRole role) const;
    bool FollowsActiveChain() const;

    const std::string m_name;
    std::atomic<bool> m_initialized{false};
    std::atomic<bool> m_synced{false}; // follows the chain's events, which are ignored until then
    std::atomic<bool> m_failed{false};
    // Everything up to here is in the index. Null before the genesis block.
    std::atomic<const CBlockIndex*> m_best_block_index{nullptr};
    const CBlockIndex* m_stored_best{nullptr}; // where the index goes on after a crash
    InterruptFlag m_interrupt;
    std::thread m_sync_thread;
};
