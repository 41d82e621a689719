#include "chain/active_chain.h"
#include "common/args.h"
#include "common/handler.h"
#include "common/messages.h"
#include "filters/block_filter.h"
#include "index/block_filter_registry.h"
#include "interfaces/chain_interface.h"
#include "interfaces/ui_signals.h"
#include "kernel/block_info.h"
#include "kernel/cs_main.h"
#include "kernel/validation_signals.h"
#include "mempool/fee_bump_miner.h"
#include "mempool/mempool.h"
#include "mempool/replacement_rules.h"
#include "node/coin_lookup.h"
#include "node/interface_makers.h"
#include "node/node_context.h"
#include "node/transaction_broadcast.h"
#include "policy/fee_estimator.h"
#include "policy/transaction_size.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/rpc_server.h"
#include "util/checks.h"
#include "util/interrupts.h"
#include "validation/chainstate_manager.h"
#include "validation/transaction_acceptance.h"

#include <algorithm>
#include <utility>

namespace node {
namespace {

using interfaces::Chain;
using interfaces::Handler;
using interfaces::SettingsAction;

// Hands the events of validation to a wallet.
class NotificationsProxy final : public CValidationInterface
{
public:
    explicit NotificationsProxy(std::shared_ptr<Chain::Notifications> notifications)
        : m_notifications{std::move(notifications)}
    {
    }

    void UpdatedBlockTip(const CBlockIndex*, const CBlockIndex*, bool) override
    {
        m_notifications->tipUpdated();
    }
    void TransactionAddedToMempool(const NewMempoolTransactionInfo& info, uint64_t) override
    {
        m_notifications->transactionAddedToMempool(info.tx);
    }
    void TransactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason reason,
                                       uint64_t) override
    {
        m_notifications->transactionRemovedFromMempool(tx, reason);
    }
    void BlockConnected(ChainstateRole role, const std::shared_ptr<const CBlock>& block,
                        const CBlockIndex* entry) override
    {
        m_notifications->blockAttached(role, BuildBlockInfo(entry, block.get()));
    }
    void BlockDisconnected(const std::shared_ptr<const CBlock>& block, const CBlockIndex* entry) override
    {
        m_notifications->blockDisconnected(BuildBlockInfo(entry, block.get()));
    }
    void ChainStateFlushed(ChainstateRole role, const CBlockLocator& locator) override
    {
        m_notifications->stateFlushed(role, locator);
    }
    void HearTogether(const std::function<void()>& bring_events) override
    {
        m_notifications->hearTogether(bring_events);
    }

private:
    const std::shared_ptr<Chain::Notifications> m_notifications;
};

class NotificationsHandlerImpl final : public Handler
{
public:
    NotificationsHandlerImpl(ValidationSignals& signals, std::shared_ptr<Chain::Notifications> notifications)
        : m_signals{signals}, m_proxy{std::make_shared<NotificationsProxy>(std::move(notifications))}
    {
        m_signals.RegisterSharedValidationInterface(m_proxy);
    }
    ~NotificationsHandlerImpl() override { disconnect(); }

    void disconnect() override
    {
        if (!m_proxy) return;
        m_signals.UnregisterSharedValidationInterface(m_proxy);
        m_proxy.reset();
    }

private:
    ValidationSignals& m_signals;
    std::shared_ptr<NotificationsProxy> m_proxy;
};

// Keeps a client's command in the table. Several clients may have commands of one name.
class RpcHandlerImpl final : public Handler
{
public:
    RpcHandlerImpl(RPCCommandTable& table, const CRPCCommand& client_command)
        : m_table{table}, m_command{client_command}, m_client_command{&client_command}
    {
        m_command.actor = [this](const JSONRPCRequest& request, UniValue& result, bool last_handler) {
            return Forward(request, result, last_handler);
        };
        m_table.appendCommand(m_command.name, &m_command);
    }
    ~RpcHandlerImpl() override { disconnect(); }

    void disconnect() override
    {
        if (!std::exchange(m_client_command, nullptr)) return;
        m_table.dropCommand(m_command.name, &m_command);
    }

private:
    bool Forward(const JSONRPCRequest& request, UniValue& result, bool last_handler) const
    {
        if (!m_client_command) return false;
        try {
            return m_client_command->actor(request, result, last_handler);
        } catch (const UniValue& error) {
            // Another client may know the wallet.
            if (!last_handler && error["code"] == UniValue{int{RPC_WALLET_NOT_FOUND}}) return false;
            throw;
        }
    }

    RPCCommandTable& m_table;
    CRPCCommand m_command;
    const CRPCCommand* m_client_command;
};

// Tells what the caller wants to know of a block; false for null.
bool FillBlock(const CBlockIndex* entry, const FoundBlock& block, UniqueLock<RecursiveMutex>& lock,
               const ChainstateManager& chainman)
{
    if (!entry) return false;
    const CBlockIndexChain& chain = chainman.ActiveChain();
    if (block.m_hash) *block.m_hash = entry->GetBlockHash();
    if (block.m_height) *block.m_height = entry->nHeight;
    if (block.m_time) *block.m_time = entry->GetBlockTime();
    if (block.m_max_time) *block.m_max_time = entry->GetMaxAncestorTime();
    if (block.m_mtp_time) *block.m_mtp_time = entry->MedianTimePast();
    if (block.m_on_active_chain) *block.m_on_active_chain = chain.Contains(*entry);
    if (block.m_locator) *block.m_locator = MakeBlockLocator(entry);
    if (block.m_successor) FillBlock(chain.Next(*entry), *block.m_successor, lock, chainman);
    if (block.m_block_data) {
        const ReverseLockGuard unlocked{lock};
        if (!chainman.m_blockman.ReadBlock(*block.m_block_data, *entry)) *block.m_block_data = CBlock{};
    }
    block.found = true;
    return true;
}

class ChainImpl final : public Chain
{
public:
    explicit ChainImpl(NodeContext& node) : m_node{node} {}

    // ---- Blocks ----

    std::optional<int> getTipHeight() override
    {
        const UniqueLock lock{cs_main};
        const int height = chainman().ActiveChain().Height();
        return height < 0 ? std::nullopt : std::optional{height};
    }
    uint256 getBlockHash(int height) override
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* entry = chainman().ActiveChain()[height];
        FATAL_CHECK(entry);
        return entry->GetBlockHash();
    }
    bool hasBlockDataAtHeight(int height) override
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* entry = chainman().ActiveChain()[height];
        return entry && (entry->nStatus & BLOCK_HAVE_DATA) && entry->nTx > 0;
    }
    CBlockLocator getLocatorOfTip() override
    {
        const UniqueLock lock{cs_main};
        return chainman().ActiveChain().GetTipLocator();
    }
    CBlockLocator getLocatorOfBlock(const uint256& block_hash) override
    {
        const UniqueLock lock{cs_main};
        return MakeBlockLocator(Find(block_hash));
    }
    std::optional<int> findLocatorForkHeight(const CBlockLocator& locator) override
    {
        const UniqueLock lock{cs_main};
        const CBlockIndexChain& chain = chainman().ActiveChain();
        const CBlockIndex* fork = chain.Genesis();
        // The tree knows the branch. Lower hashes lie ever farther apart, and blocks there may be pruned.
        const auto known =
            std::ranges::find_if(locator.vHave, [&](const uint256& hash) { return Find(hash); });
        if (known != locator.vHave.end()) fork = chain.FindFork(Find(*known));
        return fork ? std::optional{fork->nHeight} : std::nullopt;
    }
    bool hasFilterIndex(BlockFilterType type) override { return FindBlockFilterIndex(type) != nullptr; }
    std::optional<bool> filterMatchesAnyElement(BlockFilterType type, const uint256& block_hash,
                                                const FilterElementSet& elements) override
    {
        const BlockFilterIndex* index = FindBlockFilterIndex(type);
        const CBlockIndex* entry = index ? FindLocked(block_hash) : nullptr;
        if (!entry) return std::nullopt;
        const std::optional<BlockFilter> filter = index->FindFilter(*entry);
        if (!filter) return std::nullopt;
        return filter->CodedSet().MatchAny(elements);
    }

    bool findBlock(const uint256& hash, const FoundBlock& block) override
    {
        UniqueLock lock{cs_main};
        return FillBlock(Find(hash), block, lock, chainman());
    }
    bool findFirstBlockAtOrAfter(int64_t min_time, int min_height, const FoundBlock& block) override
    {
        UniqueLock lock{cs_main};
        return FillBlock(chainman().ActiveChain().FirstBlockAtOrAfter(min_time, min_height), block, lock,
                         chainman());
    }
    bool findAncestorByHeight(const uint256& block_hash, int ancestor_height,
                              const FoundBlock& ancestor) override
    {
        UniqueLock lock{cs_main};
        const CBlockIndex* entry = Find(block_hash);
        return FillBlock(entry ? entry->GetAncestor(ancestor_height) : nullptr, ancestor, lock, chainman());
    }
    bool findAncestorWithHash(const uint256& block_hash, const uint256& ancestor_hash,
                              const FoundBlock& ancestor) override
    {
        UniqueLock lock{cs_main};
        const CBlockIndex* entry = Find(block_hash);
        const CBlockIndex* candidate = Find(ancestor_hash);
        if (entry && candidate && entry->GetAncestor(candidate->nHeight) != candidate) candidate = nullptr;
        return FillBlock(candidate, ancestor, lock, chainman());
    }
    bool findForkPoint(const uint256& hash1, const uint256& hash2, const FoundBlock& ancestor,
                       const FoundBlock& block1, const FoundBlock& block2) override
    {
        UniqueLock lock{cs_main};
        const CBlockIndex* entry1 = Find(hash1);
        const CBlockIndex* entry2 = Find(hash2);
        const CBlockIndex* fork = entry1 && entry2 ? FindCommonAncestor(entry1, entry2) : nullptr;
        // Every block that is known gets filled in.
        const bool found_fork = FillBlock(fork, ancestor, lock, chainman());
        const bool found1 = FillBlock(entry1, block1, lock, chainman());
        const bool found2 = FillBlock(entry2, block2, lock, chainman());
        return found_fork && found1 && found2;
    }
    bool hasBlockDataDownTo(const uint256& block_hash, int min_height, std::optional<int> max_height) override
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* entry = Find(block_hash);
        if (entry && max_height && entry->nHeight >= *max_height) entry = entry->GetAncestor(*max_height);
        for (; entry && (entry->nStatus & BLOCK_HAVE_DATA); entry = entry->pprev) {
            if (entry->nHeight <= min_height || !entry->pprev) return true;
        }
        return false;
    }
    double guessProgress(const uint256& block_hash) override
    {
        const UniqueLock lock{cs_main};
        return chainman().GuessVerificationProgress(Find(block_hash));
    }

    std::unique_ptr<Handler> keepBlocksFrom(int height) override
    {
        const UniqueLock lock{cs_main};
        const std::string name = tinyformat::formatString("wallet %u", ++m_last_reader);
        chainman().m_blockman.SetPruneLock(name, height);
        return common::NewCleanupHandler([this, name] {
            const UniqueLock lock{cs_main};
            chainman().m_blockman.m_prune_locks.erase(name);
        });
    }
    bool hasPrunedBlocks() override
    {
        const UniqueLock lock{cs_main};
        return chainman().m_blockman.m_have_pruned;
    }
    std::optional<int> pruneHeight() override
    {
        const UniqueLock lock{cs_main};
        return GetPruneHeight(chainman().m_blockman, chainman().ActiveChain());
    }
    // Whether the mempool has back what it held before the start: it knows which payments were replaced.
    bool readyToBroadcast() override
    {
        return !chainman().m_blockman.IsImportingOrIndexing() && mempool() && mempool()->WasLoadAttempted();
    }
    bool inInitialBlockDownload() override { return chainman().IsInitialBlockDownload(); }
    bool snapshotChainstateActive() override { return chainman().IsSnapshotActive(); }

    // ---- Coins, mempool and fees ----

    void lookUpCoins(std::map<COutPoint, UnspentCoin>& coins) override
    {
        FATAL_CHECK(mempool());
        LookupCoins(chainman(), *mempool(), coins);
    }
    ReplaceabilityState getReplaceability(const CTransaction& tx) override
    {
        if (!mempool()) return IsRBFOptInWithoutMempool(tx);
        const UniqueLock lock{mempool()->cs_mempool};
        return IsRBFOptIn(tx, *mempool());
    }
    bool isTxInMempool(const uint256& txid) override
    {
        return mempool() && mempool()->exists(GenTxid::Txid(txid));
    }
    bool hasDescendantsInPool(const uint256& txid) override
    {
        if (!mempool()) return false;
        const UniqueLock lock{mempool()->cs_mempool};
        const CTxMemPoolEntry* entry = mempool()->GetEntry(txid);
        return entry && entry->GetCountWithDescendants() > 1;
    }
    util::Outcome<void> testTransaction(const TransactionRef& tx) override
    {
        const UniqueLock lock{cs_main};
        const MempoolAcceptResult result = chainman().SubmitTransaction(tx, /*test_accept=*/true);
        if (result.m_result_type == MempoolAcceptResult::ResultType::ACCEPTED) return {};
        return UntranslatedString(result.m_tx_state.ToString());
    }
    bool submitTransaction(const TransactionRef& tx, CAmount max_fee, bool relay, std::string& error) override
    {
        const TxSubmitError result =
            BroadcastTransaction(m_node, tx, error, max_fee, relay, /*wait_for_listeners=*/false);
        if (result == TxSubmitError::OK) return true;
        if (error.empty()) error = common::TransactionErrorText(result).untranslated;
        return false;
    }
    void getTxAncestry(const uint256& txid, uint64_t& ancestors, uint64_t& descendants,
                       uint64_t* ancestor_size, CAmount* ancestor_fees) override
    {
        ancestors = descendants = 0;
        if (mempool()) {
            mempool()->GetAncestryCounts(txid, ancestors, descendants, ancestor_size, ancestor_fees);
        }
    }
    std::map<COutPoint, CAmount> bumpFeesPerOutpoint(const std::vector<COutPoint>& outpoints,
                                                     const CFeeRatePerKvB& target) override
    {
        if (mempool()) return BumpFeeMiner{*mempool(), outpoints}.CalculateBumpFees(target);
        std::map<COutPoint, CAmount> fees;
        for (const COutPoint& outpoint : outpoints) fees.emplace(outpoint, 0);
        return fees;
    }
    std::optional<CAmount> combinedBumpFee(const std::vector<COutPoint>& outpoints,
                                           const CFeeRatePerKvB& target) override
    {
        if (!mempool()) return 0;
        return BumpFeeMiner{*mempool(), outpoints}.CalculateTotalBumpFee(target);
    }
    void getPoolChainLimits(unsigned int& ancestor_limit, unsigned int& descendant_limit) override
    {
        const MemPoolLimits limits = MempoolOptions().limits;
        ancestor_limit = limits.ancestor_count;
        descendant_limit = limits.descendant_count;
    }
    util::Outcome<void> checkPoolChainLimits(const TransactionRef& tx) override
    {
        if (!mempool()) return {};
        const int64_t virtual_size = GetTxVirtualSize(*tx, /*sigop_cost=*/0, g_bytes_per_sigop);
        const UniqueLock lock{mempool()->cs_mempool};
        // One without unconfirmed parents may be of any size.
        const bool has_parents = std::ranges::any_of(
            tx->vin, [&](const CTxIn& input) { return isTxInMempool(input.prevout.hash); });
        if (!has_parents) return {};
        return mempool()->CheckPackageAncestorLimits({tx}, virtual_size);
    }
    CFeeRatePerKvB estimateFeeRate(int target, bool conservative, FeeEstimateReport* report) override
    {
        if (!m_node.fee_estimator) return {};
        return m_node.fee_estimator->EstimateSmartFeeRate(target, report, conservative);
    }
    unsigned int maxFeeEstimateTarget() override
    {
        return m_node.fee_estimator ? m_node.fee_estimator->MaxTrackedTarget(FeeHorizon::LONG) : 0;
    }
    CFeeRatePerKvB poolMinFeeRate() override
    {
        if (!mempool()) return {};
        return mempool()->GetRollingMinFee(mempool()->m_opts.max_size_bytes);
    }
    bool isPoolCrowded() override
    {
        if (!mempool()) return false;
        return static_cast<int64_t>(mempool()->DynamicMemoryUsage()) > mempool()->m_opts.max_size_bytes / 2;
    }
    CFeeRatePerKvB relayMinFeeRate() override { return MempoolOptions().min_relay_feerate; }
    CFeeRatePerKvB relayIncrementalFeeRate() override { return MempoolOptions().incremental_relay_feerate; }
    CFeeRatePerKvB relayDustFeeRate() override { return MempoolOptions().relay.dust_relay_feerate; }

    // ---- The user ----

    bool isShutdownRequested() override
    {
        FATAL_CHECK(m_node.shutdown_signal);
        return m_node.shutdown_signal->IsSet();
    }
    void showInitMessage(const std::string& message) override { g_ui_signals.InitMessage(message); }
    void showInitWarning(const bilingual_str& message) override { InitWarning(message); }
    void showInitError(const bilingual_str& message) override { InitError(message); }
    void reportProgress(const std::string& title, int percent, bool resume_possible) override
    {
        g_ui_signals.ShowProgress(title, percent, resume_possible);
    }

    // ---- Events ----

    std::unique_ptr<Handler> attachNotifications(std::shared_ptr<Notifications> notifications) override
    {
        return std::make_unique<NotificationsHandlerImpl>(signals(), std::move(notifications));
    }
    void syncNotificationsIfTipChanged(const uint256& known_tip) override
    {
        if (!known_tip.IsNull()) {
            const UniqueLock lock{cs_main};
            const CBlockIndex* tip = chainman().ActiveTip();
            if (tip && tip->GetBlockHash() == known_tip) return;
        }
        signals().SyncWithValidationInterfaceQueue();
    }
    void replayMempoolTransactions(Notifications& notifications) override
    {
        if (!mempool()) return;
        const UniqueLock lock{cs_main};
        const UniqueLock mempool_lock{mempool()->cs_mempool};
        for (const CTxMemPoolEntry* entry : mempool()->GetSortedEntries()) {
            notifications.transactionAddedToMempool(entry->GetSharedTx());
        }
    }

    // ---- Mining ----

    interfaces::MergedMiner& mergedMiner() override
    {
        FATAL_CHECK(m_node.merged_miner);
        return *m_node.merged_miner;
    }

    // ---- RPC ----

    std::unique_ptr<Handler> registerRpcCommand(const CRPCCommand& command) override
    {
        return std::make_unique<RpcHandlerImpl>(m_node.rpc_server->EditCommands(), command);
    }
    bool isDeprecatedRpcEnabled(const std::string& method) override { return DeprecatedRPCAllowed(method); }
    void runRpcLater(const std::string& name, std::function<void()> function, int64_t seconds) override
    {
        m_node.rpc_server->RunLater(name, std::move(function), seconds);
    }

    // ---- Settings ----

    UniValue getEffectiveSetting(const std::string& name) override { return args().EffectiveSetting(name); }
    std::vector<UniValue> getEffectiveSettingsList(const std::string& name) override
    {
        return args().EffectiveSettingsList(name);
    }
    UniValue getRwSetting(const std::string& name) override
    {
        return args().WithSettings([&](const common::SettingsLayers& layers) {
            const UniValue* value = common::FindNamedEntry(layers.rw_settings, name);
            return value ? *value : UniValue{};
        });
    }
    bool updateRwSetting(const std::string& name, const SettingsUpdate& update) override
    {
        return args().WithSettings([&](common::SettingsLayers& layers) {
            const auto store = [&](UniValue value) {
                if (value.IsNull()) {
                    layers.rw_settings.erase(name);
                } else {
                    layers.rw_settings.insert_or_assign(name, std::move(value));
                }
            };
            UniValue old_value = getRwSetting(name);
            UniValue value = old_value;
            const std::optional<SettingsAction> action = update(value);
            store(std::move(value));
            if (action != SettingsAction::WRITE) return action.has_value();
            if (args().SettingsFilePath() && args().SaveSettingsFile()) return true;
            // Or the next attempt would find nothing to write.
            store(std::move(old_value));
            return false;
        });
    }
    bool overwriteRwSetting(const std::string& name, UniValue value, SettingsAction action) override
    {
        return updateRwSetting(name, [&](UniValue& setting) {
            setting = std::move(value);
            return action;
        });
    }
    bool deleteRwSetting(const std::string& name, SettingsAction action) override
    {
        return overwriteRwSetting(name, UniValue{}, action);
    }

private:
    ChainstateManager& chainman() const
    {
        FATAL_CHECK(m_node.chainman);
        return *m_node.chainman;
    }
    ArgsManager& args() const
    {
        FATAL_CHECK(m_node.args);
        return *m_node.args;
    }
    ValidationSignals& signals() const
    {
        FATAL_CHECK(m_node.validation_signals);
        return *m_node.validation_signals;
    }
    // May be null.
    CTxMemPool* mempool() const { return m_node.mempool.get(); }
    // The usual ones without a mempool.
    MemPoolOptions MempoolOptions() const { return mempool() ? mempool()->m_opts : MemPoolOptions{}; }

    // Null for an unknown block. Needs cs_main.
    const CBlockIndex* Find(const uint256& hash) const { return chainman().m_tree.Find(hash); }
    const CBlockIndex* FindLocked(const uint256& hash) const
    {
        const UniqueLock lock{cs_main};
        return Find(hash);
    }

    NodeContext& m_node;
    uint64_t m_last_reader{0}; // of blocks that are kept, under cs_main
};

} // namespace
} // namespace node

std::unique_ptr<interfaces::Chain> MakeChain(node::NodeContext& context)
{
    return std::make_unique<node::ChainImpl>(context);
}
