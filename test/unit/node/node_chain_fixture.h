/*
 * Wires the parts of a regtest chain into a node::NodeContext, for tests of code that takes one.
 * The context holds owning pointers, so the constructor lends it the parts and the destructor
 * takes them back.
 */
#pragma once

#include "common/args.h"
#include "interfaces/chain_interface.h"
#include "interfaces/node_warnings.h"
#include "net/peers/peer_manager.h"
#include "node/interface_makers.h"
#include "node/kernel_notifications.h"
#include "node/mining_interface.h"
#include "node/node_context.h"
#include "policy/fee_estimator.h"
#include "system/scheduler.h"
#include "test/unit/validation/mempool_chain_fixture.h"

#include <functional>
#include <memory>

// A node context around a regtest chain with its mempool.
class NodeChainTest : public MempoolChainTest
{
protected:
    NodeChainTest()
    {
        node.chainman.reset(chain.chainman.get());
        node.mempool.reset(&mempool);
        node.validation_signals.reset(&chain.signals);
        node.shutdown_signal = &chain.interrupt;
        node.args = &args;
        node.notifications =
            std::make_unique<node::KernelNotifications>(node.shutdown_request, node.exit_status, warnings);
    }
    // The parts stay the chain's.
    ~NodeChainTest() override
    {
        // Gives the pointers up without deleting, before node itself is destroyed; otherwise these
        // parts would be deleted twice.
        node.chainman.release();
        node.mempool.release();
        node.validation_signals.release();
    }

    // Declared before node, args and warnings outlive it and the notifications it owns.
    ArgsManager args;
    NodeWarnings warnings;
    node::NodeContext node;
};
