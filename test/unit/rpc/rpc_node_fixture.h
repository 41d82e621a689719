/*
 * Builds a node context on top of the regtest chain of the base fixture, so that tests can run RPC
 * methods in the same process. The constructor fills the context in order of dependency, registers
 * the methods, starts the server and hooks up a reporter that passes tip changes on to the
 * notifications. Call and ErrorOf both go through Execute: one expects success, the other turns an
 * error into text. The mempool, the chain manager and the signals are borrowed, and the destructor
 * hands them back.
 */
#pragma once

#include "common/args.h"
#include "interfaces/node_warnings.h"
#include "kernel/chain_selection.h"
#include "net/addrman/addrman.h"
#include "net/addrman/ban_list.h"
#include "net/connections/connection_manager.h"
#include "net/network_groups.h"
#include "node/interface_makers.h"
#include "node/kernel_notifications.h"
#include "node/mining_interface.h"
#include "node/node_context.h"
#include "policy/fee_estimator.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/merged_mining.h"
#include "rpc/method_tables.h"
#include "test/unit/node/lonely_peer_manager.h"
#include "test/unit/validation/mempool_chain_fixture.h"

#include <memory>
#include <string>
#include <vector>

// A regtest node without peers, whose methods are called the way the server calls them. Every result is
// checked against its description.
class RpcNodeTest : public MempoolChainTest
{
protected:
    // Anybody can spend what it receives.
    static constexpr const char* OPEN_ADDRESS = "2ND8PB9RrfCaAcjfjP1Y6nAgFd9zWHYX4DN";

    RpcNodeTest()
    {
        PrepareProcess();
        node.args = &g_process_args;
        node.shutdown_signal = &chain.interrupt;
        node.shutdown_request = [this] { return chain.interrupt.Trigger(); };
        node.warnings = std::make_unique<NodeWarnings>();
        // Takes the shutdown request and dereferences the warnings, so both are set before. The
        // address and connection managers below depend on their predecessors in the same way.
        node.notifications = std::make_unique<node::KernelNotifications>(node.shutdown_request,
                                                                         node.exit_status, *node.warnings);
        node.netgroup_manager = std::make_unique<const NetGroupManager>(AsmapProgram{});
        node.address_manager = std::make_unique<AddrMan>(*node.netgroup_manager, /*deterministic=*/true,
                                                         /*check_ratio=*/0);
        node.connection_manager =
            std::make_unique<CConnman>(0, 0, *node.address_manager, *node.netgroup_manager, *chain.params);
        node.fee_estimator = std::make_unique<CBlockPolicyEstimator>(chain.directory.Path() / "estimates",
                                                                     /*accept_stale_file=*/true);
        node.peerman = std::make_unique<LonelyPeerManager>();
        // Lent by the chain.
        node.mempool.reset(&mempool);
        node.chainman.reset(chain.chainman.get());
        node.validation_signals.reset(&chain.signals);
        node.mining = MakeMining(node);
        node.merged_miner = std::make_unique<AuxpowMiningState>(node);
        RegisterNodeMethods(node.rpc_server->EditCommands());
        node.rpc_server->Start();
        node.rpc_server->FinishWarmup();
        chain.signals.RegisterValidationInterface(&m_tip_reporter);
        // The chain had its tip before the reporter was registered, so no signal will come for it
        // and the first report is made by hand.
        m_tip_reporter.ActiveTipChange(*chain.Tip(), false);
    }
    ~RpcNodeTest() override
    {
        // The signals outlive this object, so they must let go of the reporter before it is
        // destroyed.
        chain.signals.UnregisterValidationInterface(&m_tip_reporter);
        // Gives up the pointers without deleting. The context would otherwise destroy objects that
        // have another owner.
        node.mempool.release();
        node.chainman.release();
        node.validation_signals.release();
    }

    // The parameters are JSON: an array, or an object of named ones.
    UniValue Call(const std::string& method, const std::string& params = "[]")
    {
        try {
            return Execute(method, params);
        } catch (const UniValue& error) {
            ADD_FAILURE() << method << ": " << error.Write();
            // The null value lets the test go on after the failure is recorded, so later checks on
            // the result may fail too.
            return {};
        }
    }
    // Code and message of a call that fails.
    std::string ErrorOf(const std::string& method, const std::string& params = "[]")
    {
        try {
            // An unexpected success gives a text that matches no expected error, and the failed
            // comparison then shows the result.
            return "no error: " + Execute(method, params).Write();
        } catch (const UniValue& error) {
            return error["code"].get_number_text() + " " + error["message"].get_str();
        }
    }
    LonelyPeerManager& Peers() { return static_cast<LonelyPeerManager&>(*node.peerman); }

    // Nothing is escaped, so a text with a quote or a backslash in it would break the JSON.
    static std::string Quoted(const std::string& text) { return '"' + text + '"'; }
    static std::string ArrayOf(const std::string& text) { return "[\"" + text + "\"]"; }

    node::NodeContext node;

private:
    // Errors of a method arrive as a thrown UniValue. Parameters that aren't JSON make value()
    // throw something else, which neither caller catches.
    UniValue Execute(const std::string& method, const std::string& params)
    {
        return node.rpc_server->Execute(
            {.method = method, .params = UniValue::Parse(params).value(), .context = &node});
    }

    // Tells those who wait for a new tip.
    struct TipReporter final : CValidationInterface {
        explicit TipReporter(node::NodeContext& context) : node{context} {}
        void ActiveTipChange(const CBlockIndex& tip, bool) override
        {
            node.notifications->blockTip(SyncState::POST_INITIAL, tip);
        }
        node::NodeContext& node;
    };

    static void PrepareProcess()
    {
        // A static local is initialized once per process, while the constructor runs for each
        // test.
        static const bool once = [] {
            SelectChainParams(ChainType::REGTEST);
            g_process_args.ForceOption("-rpcdoccheck", "1");
            return true;
        }();
        static_cast<void>(once);
    }

    TipReporter m_tip_reporter{node};
};
