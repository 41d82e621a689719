#pragma once

#include "node/mining_interface.h"

struct JSONRPCRequest;
class uint256;
namespace node {
struct NodeContext;
} // namespace node

// Waits until the tip is another one, the time is over, the node stops or the client has given up, and gives
// the tip then. A call that nobody waits for would keep a thread of the server from others.
BlockHashAndHeight WaitForTipChange(const JSONRPCRequest& request, const node::NodeContext& node,
                                    const uint256& tip, MillisecondsDouble timeout);
