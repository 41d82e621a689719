/*
 * Stands in for a running node behind interfaces::Node, so that windows can be tested without a
 * chain or peers. Questions are answered from public members or with fixed values, and calls that
 * would act on a real node note what was asked, change a member or do nothing. Events run the
 * other way: a window subscribes through a handle method, its function lands in the matching
 * public member, and the test calls that member. A subscription lasts until the returned handler
 * runs its cleanup, which refers back into this object, so the node has to outlive its handlers.
 */
#pragma once

#include "common/handler.h"
#include "node/node_interface.h"
#include "util/checks.h"
#include "json/univalue.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// A node for tests of the windows: it stands still, answers from its public members, and raises an event when
// the test calls the function that was subscribed to it.
class FakeNode : public interfaces::Node
{
public:
    // ---- What a test steers ----

    std::function<bool(interfaces::BlockAndHeaderTipInfo&)> start{[](auto&) { return true; }};
    // The atomics can be changed by the test while another thread asks the node. The plain members
    // have no such guard: set them while no other thread reads them.
    std::atomic<bool> shutdown_requested{false};
    int exit_status{0};
    bilingual_str warnings;

    std::map<std::string, UniValue> settings;     // as in the settings file
    // Only the names count here: a name in this map makes isSettingIgnored() true whatever its
    // value, while getPersistentSetting() goes on giving the value from `settings`.
    std::map<std::string, UniValue> command_line; // what overrides them
    // Kept apart from `settings`, so a forced value does not show up in getPersistentSetting().
    std::map<std::string, UniValue> forced;
    bool can_save_settings{true};

    std::atomic<bool> network_active{true};
    std::atomic<int> inbound{0};
    std::atomic<int> outbound{0};
    std::vector<interfaces::PeerStatistics> peers;
    BanMap bans;
    std::map<Network, Proxy> proxies;
    std::map<CNetAddr, LocalServiceInfo> local_addresses;
    std::atomic<uint64_t> bytes_received{0};
    std::atomic<uint64_t> bytes_sent{0};

    // Nothing ties the two tips together. A node that lags behind is set up by hand: say height
    // 750 here and 800 in `header_tip`, with `progress` and `initial_download` to match.
    interfaces::BlockTip tip;
    interfaces::BlockTip header_tip;
    double progress{1};
    bool initial_download{false};
    bool loading_blocks{false};
    size_t mempool_size{0};
    std::map<COutPoint, UnspentCoin> coins;
    TxSubmitError broadcast_result{};
    std::string broadcast_error;
    std::function<UniValue(const std::string& method, const UniValue& params, const std::string& uri)> rpc;
    std::vector<std::string> rpc_commands;
    // Not owned: the test keeps the loader alive for as long as the node may hand it out.
    interfaces::WalletLoader* wallet_loader{nullptr};

    // ---- What was asked of it ----

    std::atomic<int> starts{0};
    std::atomic<int> shutdowns{0};
    std::vector<NodeId> disconnected;
    std::vector<TransactionRef> broadcast;

    // ---- Events; empty while nobody listens ----

    std::function<void(const std::string& message)> on_init_message;
    std::function<bool(const bilingual_str& message, const std::string& caption, uint32_t style)>
        on_message_box;
    std::function<bool(const bilingual_str& message, const std::string& non_interactive_message,
                       const std::string& caption, uint32_t style)>
        on_question;
    std::function<void(const std::string& title, int percent, bool resume_possible)> on_progress;
    std::function<void()> on_init_wallet;
    std::function<void(int count)> on_connections;
    // The one event that the node raises itself, from setNetworkActive(); the others fire only
    // when the test calls them. Check a member before calling it, as an empty std::function throws
    // std::bad_function_call.
    std::function<void(bool active)> on_network_active;
    std::function<void()> on_alert;
    std::function<void()> on_bans;
    std::function<void(SyncState state, interfaces::BlockTip tip, double progress)> on_block_tip;
    std::function<void(SyncState state, interfaces::BlockTip tip, bool presync)> on_header_tip;

    // ---- The interface ----

    void configureLogging() override {}
    void applyParameterInteraction() override {}
    bool baseInitialize() override { return true; }
    bool runAppInitMain(interfaces::BlockAndHeaderTipInfo* tip_info) override
    {
        // Counted before `start` runs, so that function can tell a first start, where it reads 1,
        // from a repeat.
        ++starts;
        interfaces::BlockAndHeaderTipInfo info;
        const bool success = start(info);
        // The caller may pass null, which is why `start` fills a local variable. What it filled in
        // is handed over even when the start fails.
        if (tip_info) *tip_info = info;
        return success;
    }
    // Only the request is noted. The shutdown itself is a separate call, counted in `shutdowns`,
    // so a test can tell a shutdown that was asked for from one that was carried out.
    void startShutdown() override { shutdown_requested = true; }
    void runAppShutdown() override { ++shutdowns; }
    bool shutdownRequested() override { return shutdown_requested; }
    int getExitStatus() override { return exit_status; }
    bilingual_str getWarnings() override { return warnings; }
    LogCategory getLogCategories() override { return {}; }

    bool isSettingIgnored(const std::string& name) override { return command_line.contains(name); }
    UniValue getPersistentSetting(const std::string& name) override
    {
        const auto setting = settings.find(name);
        // An unknown name gives a null value, not an error.
        return setting == settings.end() ? UniValue{} : setting->second;
    }
    bool updateRwSetting(const std::string& name, const UniValue& value) override
    {
        if (!can_save_settings) return false;
        // Null means that the setting is to go. It is erased, not stored as null, so a test can
        // check that the name has left `settings`.
        if (value.IsNull()) {
            settings.erase(name);
        } else {
            settings[name] = value;
        }
        return true;
    }
    void forceSetting(const std::string& name, const UniValue& value) override { forced[name] = value; }
    bool resetSettings() override
    {
        settings.clear();
        return can_save_settings;
    }

    void setPortMapping(bool) override {}
    bool getProxyForNetwork(Network network, Proxy& proxy) override
    {
        const auto found = proxies.find(network);
        if (found == proxies.end()) return false;
        proxy = found->second;
        return true;
    }
    size_t getConnectionCount(ConnectionDirection direction) override
    {
        size_t count = 0;
        // The direction is a set of bits, and each one adds its own count: with 3 inbound and 8
        // outbound, a direction holding both bits gives 11.
        if (direction & ConnectionDirection::In) count += inbound;
        if (direction & ConnectionDirection::Out) count += outbound;
        return count;
    }
    bool getPeerStatistics(std::vector<interfaces::PeerStatistics>& out) override
    {
        out = peers;
        return true;
    }
    bool getBanList(BanMap& out) override
    {
        out = bans;
        return true;
    }
    bool banAddress(const CNetAddr& address, int64_t ban_time) override
    {
        // The address is banned as a subnet that holds just itself, so unbanSubnet() needs that
        // same subnet to lift the ban. Banning it again moves the end time of the existing entry.
        // Raising `on_bans` is left to the test.
        bans[CSubNet{address}].m_banned_until = ban_time;
        return true;
    }
    bool unbanSubnet(const CSubNet& subnet) override { return bans.erase(subnet) > 0; }
    bool disconnectPeerByAddress(const CNetAddr&) override { return true; }
    bool disconnectPeerById(NodeId id) override
    {
        // Only written down: the peer stays in `peers`, the connection counts do not change, and
        // an id that no peer has gets true as well.
        disconnected.push_back(id);
        return true;
    }
    uint64_t getTotalBytesRecv() override { return bytes_received; }
    uint64_t getTotalBytesSent() override { return bytes_sent; }
    std::map<CNetAddr, LocalServiceInfo> getLocalAddresses() override { return local_addresses; }
    void setNetworkActive(bool active) override
    {
        // Stored before the event, so a listener that calls getNetworkActive() finds the value it
        // is being told. The event is raised even when the state was the same before.
        network_active = active;
        if (on_network_active) on_network_active(active);
    }
    bool getNetworkActive() override { return network_active; }
    std::vector<ExternalSignerDevice> listExternalSigners() override { return {}; }

    size_t getMempoolSize() override { return mempool_size; }
    // Derived from the count, so the two cannot disagree: a `mempool_size` of 250 gives 250'000,
    // and one of 300'000 reaches the fixed limit below.
    size_t getMempoolDynamicUsage() override { return mempool_size * 1'000; }
    int64_t getMempoolMaxUsage() override { return 300'000'000; }
    CFeeRatePerKvB getDustRelayFee() override { return CFeeRatePerKvB{3'000}; }
    bool getHeaderTip(int& height, int64_t& block_time) override
    {
        height = header_tip.block_height;
        block_time = header_tip.block_time;
        return true;
    }
    int getNumBlocks() override { return tip.block_height; }
    uint256 getBestBlockHash() override { return tip.block_hash; }
    int64_t getLastBlockTime() override { return tip.block_time; }
    double getVerificationProgress() override { return progress; }
    bool isInitialBlockDownload() override { return initial_download; }
    bool isLoadingBlocks() override { return loading_blocks; }
    std::optional<UnspentCoin> getUnspentOutput(const COutPoint& outpoint) override
    {
        // An outpoint that is not in the map gives nullopt, so a test spends a coin by erasing it.
        const auto coin = coins.find(outpoint);
        return coin == coins.end() ? std::nullopt : std::optional{coin->second};
    }
    TxSubmitError broadcastTransaction(TransactionRef tx, CAmount, std::string& error) override
    {
        // Recorded before the answer is given, so a transaction that the test lets fail is in the
        // list too. `error` is overwritten on each call, also when the result is a success.
        broadcast.push_back(std::move(tx));
        error = broadcast_error;
        return broadcast_result;
    }

    UniValue executeRpcRequest(const std::string& method, const UniValue& params,
                               const std::string& uri) override
    {
        // Without a function each request gets a null value. With one, whatever it throws reaches
        // the caller.
        return rpc ? rpc(method, params, uri) : UniValue{};
    }
    std::vector<std::string> listRpcCommands() override { return rpc_commands; }
    void setRpcTimerInterfaceIfUnset(RPCTimerInterface*) override {}
    void clearRpcTimerInterface(RPCTimerInterface*) override {}
    interfaces::WalletLoader& walletLoader() override
    {
        // The loader has to be set before anyone asks for it, because a reference cannot stand for
        // "none".
        FATAL_CHECK(wallet_loader);
        return *wallet_loader;
    }

    std::unique_ptr<interfaces::Handler>
    handleInitMessage(std::function<void(const std::string& message)> function) override
    {
        return Subscribe(on_init_message, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleMessageBox(
        std::function<bool(const bilingual_str& message, const std::string& caption, uint32_t style)>
            function) override
    {
        return Subscribe(on_message_box, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleQuestion(
        std::function<bool(const bilingual_str& message, const std::string& non_interactive_message,
                           const std::string& caption, uint32_t style)>
            function) override
    {
        return Subscribe(on_question, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleShowProgress(
        std::function<void(const std::string& title, int percent, bool resume_possible)> function) override
    {
        return Subscribe(on_progress, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleInitWallet(std::function<void()> function) override
    {
        return Subscribe(on_init_wallet, std::move(function));
    }
    std::unique_ptr<interfaces::Handler>
    handleNotifyNumConnectionsChanged(std::function<void(int count)> function) override
    {
        return Subscribe(on_connections, std::move(function));
    }
    std::unique_ptr<interfaces::Handler>
    handleNotifyNetworkActiveChanged(std::function<void(bool active)> function) override
    {
        return Subscribe(on_network_active, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleNotifyAlertChanged(std::function<void()> function) override
    {
        return Subscribe(on_alert, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleBannedListChanged(std::function<void()> function) override
    {
        return Subscribe(on_bans, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleNotifyBlockTip(
        std::function<void(SyncState state, interfaces::BlockTip tip, double progress)> function) override
    {
        return Subscribe(on_block_tip, std::move(function));
    }
    std::unique_ptr<interfaces::Handler> handleNotifyHeaderTip(
        std::function<void(SyncState state, interfaces::BlockTip tip, bool presync)> function) override
    {
        return Subscribe(on_header_tip, std::move(function));
    }

    // There is no context behind this node, so code that reaches for it has to cope with null.
    node::NodeContext* nodeContext() override { return nullptr; }
    void attachContext(node::NodeContext*) override {}

private:
    // The type is deduced from both arguments, so they must be the very same std::function type; a
    // bare lambda would not match.
    template <typename Function>
    static std::unique_ptr<interfaces::Handler> Subscribe(Function& event, Function function)
    {
        // Each event has one slot, and a second subscriber takes the place of the first. The
        // cleanup empties the slot without asking whose function is in it, so an old handler must
        // go before a new subscription is made.
        event = std::move(function);
        return common::NewCleanupHandler([&event] { event = nullptr; });
    }
};
