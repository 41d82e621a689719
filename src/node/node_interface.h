// The whole node as the graphical program sees it.
#pragma once

#include "chain/coins.h"
#include "common/handler.h"
#include "common/message_codes.h"
#include "kernel/notifications.h"
#include "logging/categories.h"
#include "net/addrman/ban_entry.h"
#include "net/connections/peer_connection.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/network_address.h"
#include "net/peers/peer_manager.h"
#include "policy/fee_rate.h"
#include "primitives/amount.h"
#include "primitives/transaction.h"
#include "psbt/external_signer.h"
#include "util/translation.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class RPCTimerInterface;
namespace node {
struct NodeContext;
} // namespace node

namespace interfaces {

class WalletLoader;

struct BlockTip {
    int block_height{0};
    int64_t block_time{0};
    uint256 block_hash;
};

// Where the node stands when it has started.
struct BlockAndHeaderTipInfo {
    int block_height{0};
    int64_t block_time{0};
    int header_height{0};
    int64_t header_time{0};
    double verification_progress{0};
};

struct PeerStatistics {
    CNodeStats connection;
    // Whether `state` is filled; it is not while validation is busy.
    bool has_state{false};
    CNodeStateStats state;
};

// The node as programs around it see it; our windows don't use all of it. Any thread may call it. Parts that
// the node runs without answer with zero, false or nothing.
class Node
{
public:
    virtual ~Node() = default;

    // ---- Start and stop, in this order ----

    // A program that needs the log and its settings before it makes the node does these two itself.
    virtual void configureLogging() = 0;
    virtual void applyParameterInteraction() = 0;
    // On false the user knows why, here and below.
    virtual bool baseInitialize() = 0;
    virtual bool runAppInitMain(BlockAndHeaderTipInfo* tip_info = nullptr) = 0;
    // Asks for it; returns at once.
    virtual void startShutdown() = 0;
    virtual void runAppShutdown() = 0;

    virtual bool shutdownRequested() = 0;
    virtual int getExitStatus() = 0;
    // All of them, with a rule between.
    virtual bilingual_str getWarnings() = 0;
    virtual LogCategory getLogCategories() = 0;

    // ---- Settings; names come without their dash ----

    // Whether the command line overrides what is stored.
    virtual bool isSettingIgnored(const std::string& name) = 0;
    // What will hold after a restart.
    virtual UniValue getPersistentSetting(const std::string& name) = 0;
    // A null value removes the setting. False when the settings file was not written.
    virtual bool updateRwSetting(const std::string& name, const UniValue& value) = 0;
    // For this run only.
    virtual void forceSetting(const std::string& name, const UniValue& value) = 0;
    // Keeps a backup of the settings file.
    virtual bool resetSettings() = 0;

    // ---- Network ----

    virtual void setPortMapping(bool enable) = 0;
    virtual bool getProxyForNetwork(Network network, Proxy& proxy) = 0;
    virtual size_t getConnectionCount(ConnectionDirection direction) = 0;
    virtual bool getPeerStatistics(std::vector<PeerStatistics>& peers) = 0;
    virtual bool getBanList(BanMap& bans) = 0;
    // The time counts from now, in seconds.
    virtual bool banAddress(const CNetAddr& address, int64_t ban_time) = 0;
    virtual bool unbanSubnet(const CSubNet& subnet) = 0;
    virtual bool disconnectPeerByAddress(const CNetAddr& address) = 0;
    virtual bool disconnectPeerById(NodeId id) = 0;
    virtual uint64_t getTotalBytesRecv() = 0;
    virtual uint64_t getTotalBytesSent() = 0;
    virtual std::map<CNetAddr, LocalServiceInfo> getLocalAddresses() = 0;
    virtual void setNetworkActive(bool active) = 0;
    virtual bool getNetworkActive() = 0;
    virtual std::vector<ExternalSignerDevice> listExternalSigners() = 0;

    // ---- Mempool and chain ----

    virtual size_t getMempoolSize() = 0;
    virtual size_t getMempoolDynamicUsage() = 0;
    virtual int64_t getMempoolMaxUsage() = 0;
    virtual CFeeRatePerKvB getDustRelayFee() = 0;
    virtual bool getHeaderTip(int& height, int64_t& block_time) = 0;
    virtual int getNumBlocks() = 0;
    virtual uint256 getBestBlockHash() = 0;
    virtual int64_t getLastBlockTime() = 0;
    virtual double getVerificationProgress() = 0;
    virtual bool isInitialBlockDownload() = 0;
    virtual bool isLoadingBlocks() = 0;
    virtual std::optional<UnspentCoin> getUnspentOutput(const COutPoint& outpoint) = 0;
    virtual TxSubmitError broadcastTransaction(TransactionRef tx, CAmount max_fee, std::string& error) = 0;

    // ---- RPC and wallets ----

    // Throws an error object when the call fails. "/wallet/NAME" as URI chooses a wallet.
    virtual UniValue executeRpcRequest(const std::string& method, const UniValue& params,
                                       const std::string& uri) = 0;
    virtual std::vector<std::string> listRpcCommands() = 0;
    virtual void setRpcTimerInterfaceIfUnset(RPCTimerInterface* timers) = 0;
    virtual void clearRpcTimerInterface(RPCTimerInterface* timers) = 0;
    virtual WalletLoader& walletLoader() = 0;

    // ---- Events; the functions run on the thread that raises them, until the handler is gone ----

    virtual std::unique_ptr<Handler>
    handleInitMessage(std::function<void(const std::string& message)> function) = 0;
    virtual std::unique_ptr<Handler> handleMessageBox(
        std::function<bool(const bilingual_str& message, const std::string& caption, uint32_t style)>
            function) = 0;
    virtual std::unique_ptr<Handler> handleQuestion(
        std::function<bool(const bilingual_str& message, const std::string& non_interactive_message,
                           const std::string& caption, uint32_t style)>
            function) = 0;
    virtual std::unique_ptr<Handler> handleShowProgress(
        std::function<void(const std::string& title, int percent, bool resume_possible)> function) = 0;
    virtual std::unique_ptr<Handler> handleInitWallet(std::function<void()> function) = 0;
    virtual std::unique_ptr<Handler>
    handleNotifyNumConnectionsChanged(std::function<void(int count)> function) = 0;
    virtual std::unique_ptr<Handler>
    handleNotifyNetworkActiveChanged(std::function<void(bool active)> function) = 0;
    virtual std::unique_ptr<Handler> handleNotifyAlertChanged(std::function<void()> function) = 0;
    virtual std::unique_ptr<Handler> handleBannedListChanged(std::function<void()> function) = 0;
    virtual std::unique_ptr<Handler>
    handleNotifyBlockTip(std::function<void(SyncState state, BlockTip tip, double progress)> function) = 0;
    // The tip comes without its hash.
    virtual std::unique_ptr<Handler>
    handleNotifyHeaderTip(std::function<void(SyncState state, BlockTip tip, bool presync)> function) = 0;

    virtual node::NodeContext* nodeContext() = 0;
    virtual void attachContext(node::NodeContext* context) = 0;
};

} // namespace interfaces
