#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

class AddrMan;
class ArgsManager;
class BanMan;
class BaseIndex;
class CBlockPolicyEstimator;
class CConnman;
class CScheduler;
class CTxMemPool;
class ChainstateManager;
class HTTPRPCEndpoint;
class HTTPServer;
class KernelContext;
class NetGroupManager;
class NodeWarnings;
class PeerManager;
class PortMapper;
class RPCServer;
class ShutdownSignal;
class SigningContext;
class TorControlThread;
class ValidationSignals;
namespace interfaces {
class Chain;
class ChainClient;
class Init;
class MergedMiner;
class Mining;
class WalletLoader;
} // namespace interfaces

namespace node {

class KernelNotifications;

// The parts of a running node.
//
// Start-up fills it and shutdown empties it, each on one thread; in between any thread may read it. Any part
// may be missing. Plain pointers are not owned.
struct NodeContext {
    NodeContext();
    // The thread must have been joined.
    ~NodeContext();
    NodeContext(const NodeContext&) = delete;
    NodeContext& operator=(const NodeContext&) = delete;

    // Destroyed in reverse order.
    std::unique_ptr<KernelContext> kernel_context;
    std::unique_ptr<SigningContext> signing_context;
    interfaces::Init* init{nullptr};
    // False when the request could not be made.
    std::function<bool()> shutdown_request;
    ShutdownSignal* shutdown_signal{nullptr};
    const std::unique_ptr<RPCServer> rpc_server; // always there
    std::unique_ptr<AddrMan> address_manager;
    std::unique_ptr<CConnman> connection_manager;
    std::unique_ptr<CTxMemPool> mempool;
    std::unique_ptr<const NetGroupManager> netgroup_manager;
    std::unique_ptr<CBlockPolicyEstimator> fee_estimator;
    std::unique_ptr<PeerManager> peerman;
    std::unique_ptr<ChainstateManager> chainman;
    std::unique_ptr<BanMan> ban_manager;
    std::unique_ptr<TorControlThread> tor_control;
    const std::unique_ptr<PortMapper> port_mapper; // always there
    ArgsManager* args{nullptr};
    std::vector<BaseIndex*> indexes;
    std::unique_ptr<interfaces::Chain> chain;
    std::vector<std::unique_ptr<interfaces::ChainClient>> chain_clients;
    std::unique_ptr<interfaces::Mining> mining;
    std::unique_ptr<interfaces::MergedMiner> merged_miner;
    interfaces::WalletLoader* wallet_loader{nullptr};
    std::unique_ptr<CScheduler> scheduler;
    // Each has one owner; shared pointers can destroy what is only declared here.
    std::shared_ptr<HTTPServer> http_server;
    std::shared_ptr<HTTPRPCEndpoint> http_rpc;
    // Throws once the RPC server is interrupted.
    std::function<void()> rpc_interruption_point{[] {}};
    std::unique_ptr<KernelNotifications> notifications;
    std::unique_ptr<ValidationSignals> validation_signals;
    std::atomic<int32_t> exit_status{0};
    std::unique_ptr<NodeWarnings> warnings;
    std::thread background_init_thread;
};

} // namespace node
