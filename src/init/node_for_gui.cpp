#include "chain/active_chain.h"
#include "common/args.h"
#include "common/signal_handler.h"
#include "init/configuration.h"
#include "init/option_interactions.h"
#include "init/option_validation.h"
#include "init/process_setup.h"
#include "init/shutdown.h"
#include "init/startup.h"
#include "interfaces/node_warnings.h"
#include "interfaces/ui_signals.h"
#include "kernel/context.h"
#include "kernel/cs_main.h"
#include "keys/private_key.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/addrman/ban_list.h"
#include "net/connections/connection_manager.h"
#include "net/port_mapping.h"
#include "node/interface_makers.h"
#include "node/node_context.h"
#include "node/node_interface.h"
#include "node/transaction_broadcast.h"
#include "rpc/framework/rpc_server.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <utility>

namespace node {
namespace {

using interfaces::BlockTip;
using interfaces::Handler;
using interfaces::PeerStatistics;

void SetOrErase(common::SettingsMap& settings, const std::string& name, const UniValue& value)
{
    if (value.IsNull()) {
        settings.erase(name);
    } else {
        settings.insert_or_assign(name, value);
    }
}

bool PrepareStart(NodeContext& node)
{
    if (!AppInitBasicSetup() || !AppInitParameterInteraction(*node.args)) return false;
    node.kernel_context = std::make_unique<KernelContext>();
    node.signing_context.reset(); // there is room for one in the process
    node.signing_context = std::make_unique<SigningContext>();
    return AppInitSanityChecks(*node.kernel_context) && AppInitLockDirectories() && AppInitInterfaces(node);
}

class NodeImpl final : public interfaces::Node
{
public:
    explicit NodeImpl(NodeContext& context) : m_context{&context} {}

    // ---- Start and stop ----

    void configureLogging() override { ConfigureLoggingFromArgs(args()); }
    void applyParameterInteraction() override { InitParameterInteraction(args()); }
    bool baseInitialize() override
    {
        return StartWithSettings([this] { return PrepareStart(context()); });
    }
    bool runAppInitMain(interfaces::BlockAndHeaderTipInfo* tip_info) override
    {
        if (StartWithSettings([&] { return AppInitMain(context(), tip_info); })) return true;
        context().exit_status = 1;
        return false;
    }
    void startShutdown() override
    {
        FATAL_CHECK(context().shutdown_request);
        if (!context().shutdown_request()) LOG_ERROR("Failed to send shutdown signal\n");
        // Calls from the console would go on otherwise.
        if (args().OptionBool("-server", false)) {
            context().rpc_server->Interrupt();
            context().rpc_server->Stop();
        }
    }
    void runAppShutdown() override
    {
        InterruptNode(context());
        Shutdown(context());
    }

    bool shutdownRequested() override { return ShutdownRequested(context()); }
    int getExitStatus() override { return context().exit_status; }
    bilingual_str getWarnings() override
    {
        bilingual_str joined;
        for (const bilingual_str& message : context().warnings->Messages()) {
            if (!joined.untranslated.empty()) joined += UntranslatedString("<hr />");
            joined += message;
        }
        return joined;
    }
    LogCategory getLogCategories() override { return GlobalLog().ActiveCategoryMask(); }

    // ---- Settings ----

    bool isSettingIgnored(const std::string& name) override
    {
        return args().WithSettings([&](const common::SettingsLayers& layers) {
            const auto* values = common::FindNamedEntry(layers.command_line, name);
            return values && !values->empty();
        });
    }
    UniValue getPersistentSetting(const std::string& name) override { return args().PersistentSetting(name); }
    bool updateRwSetting(const std::string& name, const UniValue& value) override
    {
        if (!args().SettingsFilePath()) return false;
        const UniValue old_value = args().WithSettings([&](common::SettingsLayers& layers) {
            const UniValue* stored = common::FindNamedEntry(layers.rw_settings, name);
            UniValue old = stored ? *stored : UniValue{};
            SetOrErase(layers.rw_settings, name, value);
            return old;
        });
        if (args().SaveSettingsFile()) return true;
        args().WithSettings(
            [&](common::SettingsLayers& layers) { SetOrErase(layers.rw_settings, name, old_value); });
        return false;
    }
    void forceSetting(const std::string& name, const UniValue& value) override
    {
        args().WithSettings([&](common::SettingsLayers& layers) { SetOrErase(layers.forced, name, value); });
    }
    bool resetSettings() override
    {
        const bool has_file = args().SettingsFilePath();
        if (has_file) args().SaveSettingsFile(/*errors=*/nullptr, /*backup=*/true);
        args().WithSettings([](common::SettingsLayers& layers) { layers.rw_settings.clear(); });
        return has_file && args().SaveSettingsFile();
    }

    // ---- Network ----

    void setPortMapping(bool enable) override { context().port_mapper->Enable(enable); }
    bool getProxyForNetwork(Network network, Proxy& proxy) override { return GetProxy(network, proxy); }
    size_t getConnectionCount(ConnectionDirection direction) override
    {
        return connections() ? connections()->GetNodeCount(direction) : 0;
    }
    bool getPeerStatistics(std::vector<PeerStatistics>& peers) override
    {
        peers.clear();
        if (!connections()) return false;
        std::vector<CNodeStats> stats;
        connections()->GetNodeStats(stats);
        peers.reserve(stats.size());
        for (CNodeStats& peer : stats) peers.push_back({std::move(peer), /*has_state=*/false, {}});

        if (!context().peerman) return true;
        const UniqueLock lock{cs_main, /*try_only=*/true};
        if (!lock.owns_lock()) return true;
        for (PeerStatistics& peer : peers) {
            peer.has_state = context().peerman->FillPeerStats(peer.connection.m_id, peer.state);
        }
        return true;
    }
    bool getBanList(BanMap& bans) override
    {
        if (!context().ban_manager) return false;
        context().ban_manager->GetBanned(bans);
        return true;
    }
    bool banAddress(const CNetAddr& address, int64_t ban_time) override
    {
        if (!context().ban_manager) return false;
        context().ban_manager->Ban(address, ban_time);
        return true;
    }
    bool unbanSubnet(const CSubNet& subnet) override
    {
        if (!context().ban_manager) return false;
        context().ban_manager->Unban(subnet);
        return true;
    }
    bool disconnectPeerByAddress(const CNetAddr& address) override
    {
        return connections() && connections()->DisconnectNode(address);
    }
    bool disconnectPeerById(NodeId id) override { return connections() && connections()->DisconnectNode(id); }
    uint64_t getTotalBytesRecv() override { return connections() ? connections()->GetTotalBytesRecv() : 0; }
    uint64_t getTotalBytesSent() override
    {
        return connections() ? connections()->GetUploadBudget().TotalSent() : 0;
    }
    std::map<CNetAddr, LocalServiceInfo> getLocalAddresses() override
    {
        return connections() ? CopyLocalAddresses() : std::map<CNetAddr, LocalServiceInfo>{};
    }
    void setNetworkActive(bool active) override
    {
        if (connections()) connections()->SetNetworkActive(active);
    }
    bool getNetworkActive() override { return connections() && connections()->GetNetworkActive(); }
    std::vector<ExternalSignerDevice> listExternalSigners() override { return {}; }

    // ---- Mempool and chain ----

    size_t getMempoolSize() override { return mempool() ? mempool()->size() : 0; }
    size_t getMempoolDynamicUsage() override { return mempool() ? mempool()->DynamicMemoryUsage() : 0; }
    int64_t getMempoolMaxUsage() override { return mempool() ? mempool()->m_opts.max_size_bytes : 0; }
    CFeeRatePerKvB getDustRelayFee() override
    {
        return (mempool() ? mempool()->m_opts : MemPoolOptions{}).relay.dust_relay_feerate;
    }
    bool getHeaderTip(int& height, int64_t& block_time) override
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* best = chainman().m_tree.BestHeader();
        if (!best) return false;
        height = best->nHeight;
        block_time = best->GetBlockTime();
        return true;
    }
    int getNumBlocks() override
    {
        const UniqueLock lock{cs_main};
        return chainman().ActiveChain().Height();
    }
    uint256 getBestBlockHash() override
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* tip = chainman().ActiveTip();
        return tip ? tip->GetBlockHash() : chainman().GetConsensus().hashGenesisBlock;
    }
    int64_t getLastBlockTime() override
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* tip = chainman().ActiveTip();
        return tip ? tip->GetBlockTime() : chainman().GetParams().genesis.GetBlockTime();
    }
    double getVerificationProgress() override
    {
        const UniqueLock lock{cs_main};
        return chainman().GuessVerificationProgress(chainman().ActiveTip());
    }
    bool isInitialBlockDownload() override { return chainman().IsInitialBlockDownload(); }
    bool isLoadingBlocks() override { return chainman().m_blockman.IsImportingOrIndexing(); }
    std::optional<UnspentCoin> getUnspentOutput(const COutPoint& outpoint) override
    {
        const UniqueLock lock{cs_main};
        return chainman().GetActiveChainstate().CoinsTip().LookupCoin(outpoint);
    }
    TxSubmitError broadcastTransaction(TransactionRef tx, CAmount max_fee, std::string& error) override
    {
        return BroadcastTransaction(context(), tx, error, max_fee, /*relay=*/true,
                                    /*wait_for_listeners=*/false);
    }

    // ---- RPC and wallets ----

    UniValue executeRpcRequest(const std::string& method, const UniValue& params,
                               const std::string& uri) override
    {
        JSONRPCRequest request;
        request.method = method;
        request.params = params;
        request.uri = uri;
        request.context = m_context;
        return context().rpc_server->Execute(request);
    }
    std::vector<std::string> listRpcCommands() override
    {
        return context().rpc_server->Commands().listCommands();
    }
    void setRpcTimerInterfaceIfUnset(RPCTimerInterface* timers) override
    {
        context().rpc_server->SetTimerInterfaceIfUnset(timers);
    }
    void clearRpcTimerInterface(RPCTimerInterface* timers) override
    {
        context().rpc_server->ClearTimerInterface(timers);
    }
    interfaces::WalletLoader& walletLoader() override
    {
        FATAL_CHECK(context().wallet_loader);
        return *context().wallet_loader;
    }

    // ---- Events ----

    std::unique_ptr<Handler>
    handleInitMessage(std::function<void(const std::string& message)> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectInitMessage(std::move(function)));
    }
    std::unique_ptr<Handler> handleMessageBox(
        std::function<bool(const bilingual_str& message, const std::string& caption, uint32_t style)>
            function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectThreadSafeMessageBox(std::move(function)));
    }
    std::unique_ptr<Handler> handleQuestion(
        std::function<bool(const bilingual_str& message, const std::string& non_interactive_message,
                           const std::string& caption, uint32_t style)>
            function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectThreadSafeQuestion(std::move(function)));
    }
    std::unique_ptr<Handler> handleShowProgress(
        std::function<void(const std::string& title, int percent, bool resume_possible)> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectShowProgress(std::move(function)));
    }
    std::unique_ptr<Handler> handleInitWallet(std::function<void()> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectInitWallet(std::move(function)));
    }
    std::unique_ptr<Handler>
    handleNotifyNumConnectionsChanged(std::function<void(int count)> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectNotifyNumConnectionsChanged(std::move(function)));
    }
    std::unique_ptr<Handler>
    handleNotifyNetworkActiveChanged(std::function<void(bool active)> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectNotifyNetworkActiveChanged(std::move(function)));
    }
    std::unique_ptr<Handler> handleNotifyAlertChanged(std::function<void()> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectNotifyAlertChanged(std::move(function)));
    }
    std::unique_ptr<Handler> handleBannedListChanged(std::function<void()> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectBannedListChanged(std::move(function)));
    }
    std::unique_ptr<Handler> handleNotifyBlockTip(
        std::function<void(SyncState state, BlockTip tip, double progress)> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectNotifyBlockTip(
            [this, function = std::move(function)](SyncState state, const CBlockIndex* tip) {
                function(state, {tip->nHeight, tip->GetBlockTime(), tip->GetBlockHash()}, ProgressAt(tip));
            }));
    }
    std::unique_ptr<Handler>
    handleNotifyHeaderTip(std::function<void(SyncState state, BlockTip tip, bool presync)> function) override
    {
        return common::NewSignalHandler(g_ui_signals.ConnectNotifyHeaderTip(
            [function = std::move(function)](SyncState state, int64_t height, int64_t time, bool presync) {
                function(state, {static_cast<int>(height), time, uint256{}}, presync);
            }));
    }

    NodeContext* nodeContext() override { return m_context; }
    void attachContext(NodeContext* context) override { m_context = context; }

private:
    NodeContext& context() const
    {
        FATAL_CHECK(m_context);
        return *m_context;
    }
    ArgsManager& args() const
    {
        FATAL_CHECK(context().args);
        return *context().args;
    }
    ChainstateManager& chainman() const
    {
        FATAL_CHECK(context().chainman);
        return *context().chainman;
    }
    // These two may be null.
    CConnman* connections() const { return context().connection_manager.get(); }
    CTxMemPool* mempool() const { return context().mempool.get(); }

    // Not every event comes with cs_main held.
    double ProgressAt(const CBlockIndex* tip) const
    {
        const UniqueLock lock{cs_main};
        return chainman().GuessVerificationProgress(tip);
    }

    NodeContext* m_context;
};

} // namespace
} // namespace node

std::unique_ptr<interfaces::Node> MakeNode(node::NodeContext& context)
{
    return std::make_unique<node::NodeImpl>(context);
}
