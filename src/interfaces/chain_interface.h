// How wallets reach the node, and how the node drives them.
#pragma once

#include "chain/coins.h"
#include "common/handler.h"
#include "filters/filter_elements.h"
#include "kernel/chainstate_role.h"
#include "kernel/mempool_events.h"
#include "policy/fee_estimate.h"
#include "policy/fee_rate.h"
#include "policy/replaceability.h"
#include "primitives/amount.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "util/outcome.h"
#include "util/translation.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class CScheduler;
struct CRPCCommand;
enum class BlockFilterType : uint8_t;

// Says what a query shall tell of a block, and where to put it:
// chain.findBlock(hash, FoundBlock().time(time).height(height)).
//
// What the query does not find leaves everything as it was, and `found` false.
class FoundBlock
{
public:
    FoundBlock& hash(uint256& out) { return Set(m_hash, out); }
    FoundBlock& height(int& out) { return Set(m_height, out); }
    FoundBlock& time(int64_t& out) { return Set(m_time, out); }
    // The latest time of the block and all its ancestors.
    FoundBlock& maxTime(int64_t& out) { return Set(m_max_time, out); }
    FoundBlock& mtpTime(int64_t& out) { return Set(m_mtp_time, out); }
    FoundBlock& onActiveChain(bool& out) { return Set(m_on_active_chain, out); }
    FoundBlock& locator(CBlockLocator& out) { return Set(m_locator, out); }
    // The block after it in the active chain.
    FoundBlock& successor(const FoundBlock& out) { return Set(m_successor, out); }
    // Read from disk without cs_main, which the caller must not hold then. A null block when that fails.
    FoundBlock& blockData(CBlock& out) { return Set(m_block_data, out); }

    uint256* m_hash{nullptr};
    int* m_height{nullptr};
    int64_t* m_time{nullptr};
    int64_t* m_max_time{nullptr};
    int64_t* m_mtp_time{nullptr};
    bool* m_on_active_chain{nullptr};
    CBlockLocator* m_locator{nullptr};
    const FoundBlock* m_successor{nullptr};
    CBlock* m_block_data{nullptr};
    mutable bool found{false};

private:
    template <typename T>
    FoundBlock& Set(T*& slot, T& out)
    {
        slot = &out;
        return *this;
    }
};

namespace interfaces {

struct BlockInfo;

// Whether a change of the settings is written to their file at once.
enum class SettingsAction { WRITE, SKIP_WRITE };

// Blocks for merged mining. Any thread may ask; what a caller got wrong, and a node that cannot mine, are
// thrown as error objects.
class MergedMiner
{
public:
    virtual ~MergedMiner() = default;
    // The block to mine for this payout script: "hash", "height", "bits" and what else the miner must know.
    // The same one as before, while it is good.
    virtual UniValue createAuxBlock(const CScript& payout_script) = 0;
    // False when validation refuses the block with its proof.
    virtual bool submitAuxBlock(const std::string& hash, const std::string& auxpow_hex) = 0;
};

// The node as a wallet sees it. Any thread may call it, under none of the node's locks.
class Chain
{
public:
    virtual ~Chain() = default;

    // ---- Blocks ----

    // None while the chain is empty.
    virtual std::optional<int> getTipHeight() = 0;
    // The height must be in the active chain.
    virtual uint256 getBlockHash(int height) = 0;
    virtual bool hasBlockDataAtHeight(int height) = 0;
    virtual CBlockLocator getLocatorOfTip() = 0;
    // Empty for an unknown block.
    virtual CBlockLocator getLocatorOfBlock(const uint256& block_hash) = 0;
    // The height where the locator's chain leaves the active one.
    virtual std::optional<int> findLocatorForkHeight(const CBlockLocator& locator) = 0;
    virtual bool hasFilterIndex(BlockFilterType type) = 0;
    // Nothing when there is no filter of the block.
    virtual std::optional<bool> filterMatchesAnyElement(BlockFilterType type, const uint256& block_hash,
                                                        const FilterElementSet& elements) = 0;

    // The queries give false when there is no such block.
    virtual bool findBlock(const uint256& hash, const FoundBlock& block = {}) = 0;
    // The first block of the active chain with maxTime() and height at least these.
    virtual bool findFirstBlockAtOrAfter(int64_t min_time, int min_height, const FoundBlock& block = {}) = 0;
    virtual bool findAncestorByHeight(const uint256& block_hash, int ancestor_height,
                                      const FoundBlock& ancestor = {}) = 0;
    // Whether one is an ancestor of the other. True for a known ancestor of an unknown block.
    virtual bool findAncestorWithHash(const uint256& block_hash, const uint256& ancestor_hash,
                                      const FoundBlock& ancestor = {}) = 0;
    // The last block that both have in common. Tells of each block that it knows, even when it gives false.
    virtual bool findForkPoint(const uint256& hash1, const uint256& hash2, const FoundBlock& ancestor = {},
                               const FoundBlock& block1 = {}, const FoundBlock& block2 = {}) = 0;
    // Whether all blocks from this one, or its ancestor at the greatest height, down to the least are stored.
    virtual bool hasBlockDataDownTo(const uint256& block_hash, int min_height,
                                    std::optional<int> max_height = {}) = 0;
    // From 0 to 1, how much of the chain is verified with this block.
    virtual double guessProgress(const uint256& block_hash) = 0;

    // Pruning leaves the blocks from this height on alone for as long as the handler lives.
    virtual std::unique_ptr<Handler> keepBlocksFrom(int height) = 0;
    virtual bool hasPrunedBlocks() = 0;
    virtual std::optional<int> pruneHeight() = 0;
    virtual bool readyToBroadcast() = 0;
    virtual bool inInitialBlockDownload() = 0;
    virtual bool snapshotChainstateActive() = 0;

    // ---- Coins, mempool and fees; a node may be without mempool and fee estimator ----

    // Fills in the coin of each outpoint; a spent one where there is none.
    virtual void lookUpCoins(std::map<COutPoint, UnspentCoin>& coins) = 0;
    virtual ReplaceabilityState getReplaceability(const CTransaction& tx) = 0;
    virtual bool isTxInMempool(const uint256& txid) = 0;
    virtual bool hasDescendantsInPool(const uint256& txid) = 0;
    // Fails with the mempool's reason when it would refuse the transaction.
    virtual util::Outcome<void> testTransaction(const TransactionRef& tx) = 0;
    // On false `error` says why.
    virtual bool submitTransaction(const TransactionRef& tx, CAmount max_fee, bool relay,
                                   std::string& error) = 0;
    // Counts include the transaction itself; 0 when it is not in the mempool.
    virtual void getTxAncestry(const uint256& txid, uint64_t& ancestors, uint64_t& descendants,
                               uint64_t* ancestor_size = nullptr, CAmount* ancestor_fees = nullptr) = 0;
    // What it costs to bring the unconfirmed ancestors of each outpoint to the fee rate. An empty map when
    // that cannot be computed.
    virtual std::map<COutPoint, CAmount> bumpFeesPerOutpoint(const std::vector<COutPoint>& outpoints,
                                                             const CFeeRatePerKvB& target) = 0;
    // The same for all of them together, common ancestors counted once.
    virtual std::optional<CAmount> combinedBumpFee(const std::vector<COutPoint>& outpoints,
                                                   const CFeeRatePerKvB& target) = 0;
    virtual void getPoolChainLimits(unsigned int& ancestor_limit, unsigned int& descendant_limit) = 0;
    virtual util::Outcome<void> checkPoolChainLimits(const TransactionRef& tx) = 0;
    // Zero when there is no estimate.
    virtual CFeeRatePerKvB estimateFeeRate(int target, bool conservative,
                                           FeeEstimateReport* report = nullptr) = 0;
    virtual unsigned int maxFeeEstimateTarget() = 0;
    virtual CFeeRatePerKvB poolMinFeeRate() = 0;
    // Whether the mempool may soon throw payments out for their fees.
    virtual bool isPoolCrowded() = 0;
    virtual CFeeRatePerKvB relayMinFeeRate() = 0;
    virtual CFeeRatePerKvB relayIncrementalFeeRate() = 0;
    virtual CFeeRatePerKvB relayDustFeeRate() = 0;

    // ---- The user ----

    virtual bool isShutdownRequested() = 0;
    virtual void showInitMessage(const std::string& message) = 0;
    virtual void showInitWarning(const bilingual_str& message) = 0;
    virtual void showInitError(const bilingual_str& message) = 0;
    virtual void reportProgress(const std::string& title, int percent, bool resume_possible) = 0;

    // ---- Events ----

    // What a wallet hears of chain and mempool, one event at a time and in their order.
    class Notifications
    {
    public:
        virtual ~Notifications() = default;
        // Calls the function, which brings events of the mempool: those that waited one behind the other.
        virtual void hearTogether(const std::function<void()>& bring_events) { bring_events(); }
        virtual void transactionAddedToMempool(const TransactionRef& /*tx*/) {}
        virtual void transactionRemovedFromMempool(const TransactionRef& /*tx*/, MemPoolRemovalReason) {}
        virtual void blockAttached(ChainstateRole, const BlockInfo&) {}
        virtual void blockDisconnected(const BlockInfo&) {}
        virtual void tipUpdated() {}
        virtual void stateFlushed(ChainstateRole, const CBlockLocator&) {}
    };
    // Until the handler is disconnected or destroyed.
    virtual std::unique_ptr<Handler> attachNotifications(std::shared_ptr<Notifications> notifications) = 0;
    // Waits until all events so far are delivered, unless the tip is still the given one.
    virtual void syncNotificationsIfTipChanged(const uint256& known_tip) = 0;
    // Tells of every transaction in the mempool, with cs_main and the mempool's lock held: the caller must
    // hold the locks that its listener takes.
    virtual void replayMempoolTransactions(Notifications& notifications) = 0;

    // ---- Mining ----

    virtual MergedMiner& mergedMiner() = 0;

    // ---- RPC ----

    // The command must outlive the handler. Only while the RPC server does not run.
    virtual std::unique_ptr<Handler> registerRpcCommand(const CRPCCommand& command) = 0;
    virtual bool isDeprecatedRpcEnabled(const std::string& method) = 0;
    // Replaces what waits under the same name.
    virtual void runRpcLater(const std::string& name, std::function<void()> function, int64_t seconds) = 0;

    // ---- Settings ----

    // Merged from all sources. These two take the name with its dash.
    virtual UniValue getEffectiveSetting(const std::string& name) = 0;
    virtual std::vector<UniValue> getEffectiveSettingsList(const std::string& name) = 0;
    // From the settings file; null when it is not there. All of these take the name without its dash.
    virtual UniValue getRwSetting(const std::string& name) = 0;
    // Changes the value in place; null removes it. No action, or a file that cannot be written, gives false.
    using SettingsUpdate = std::function<std::optional<SettingsAction>(UniValue& value)>;
    virtual bool updateRwSetting(const std::string& name, const SettingsUpdate& update) = 0;
    virtual bool overwriteRwSetting(const std::string& name, UniValue value,
                                    SettingsAction action = SettingsAction::WRITE) = 0;
    virtual bool deleteRwSetting(const std::string& name, SettingsAction action = SettingsAction::WRITE) = 0;
};

// What the node starts and stops along with itself. Called in this order, on the node's start-up and shutdown
// threads.
class ChainClient
{
public:
    virtual ~ChainClient() = default;

    virtual void registerRpcs() = 0;
    // On false the node does not start; the user knows why.
    virtual bool verify() = 0;
    virtual bool load() = 0;
    virtual void start(CScheduler& scheduler) = 0;
    virtual void flush() = 0;
    virtual void stop() = 0;

    // For tests.
    virtual void setMockTime(int64_t time) = 0;
    virtual void schedulerMockForward(std::chrono::seconds delta) = 0;
};

} // namespace interfaces
