/*
 * Builds and destroys the node's context. The constructor makes the RPC server and the port mapper
 * itself and leaves the other parts to their defaults.
 */
#include "node/node_context.h"

#include "interfaces/chain_interface.h"
#include "interfaces/node_warnings.h"
#include "kernel/context.h"
#include "kernel/validation_signals.h"
#include "keys/private_key.h"
#include "mempool/mempool.h"
#include "net/addrman/addrman.h"
#include "net/addrman/ban_list.h"
#include "net/connections/connection_manager.h"
#include "net/network_groups.h"
#include "net/peers/peer_manager.h"
#include "net/port_mapping.h"
#include "net/tor_controller.h"
#include "node/kernel_notifications.h"
#include "node/mining_interface.h"
#include "policy/fee_estimator.h"
#include "rpc/framework/rpc_server.h"
#include "system/scheduler.h"
#include "validation/chainstate_manager.h"

namespace node {

// Here every part is known whole.
NodeContext::NodeContext()
    : rpc_server{std::make_unique<RPCServer>()}, port_mapper{std::make_unique<PortMapper>()}
{
}
// Defaulted here and not in the header, because a unique_ptr can only delete a type whose
// definition is known.
NodeContext::~NodeContext() = default;

} // namespace node
