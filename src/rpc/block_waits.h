#pragma once

#include "http/http_server.h"
#include "node/mining_interface.h"

struct JSONRPCRequest;
class uint256;
namespace node {
struct NodeContext;
} // namespace node

// The wait of a call for another tip. Meanwhile the server has another thread for the calls of others.
class TipWait
{
public:
    TipWait(const JSONRPCRequest& request, const node::NodeContext& node) : m_request{request}, m_node{node}
    {
    }

    // Whether the call is to answer with what there is: the node stops, the client has given up, or the
    // server needs his connection.
    bool IsOver() const;
    // Until the tip is another one, the time is over or the wait is. Gives the tip then.
    BlockHashAndHeight AwaitChange(const uint256& tip, MillisecondsDouble timeout) const;

private:
    const JSONRPCRequest& m_request;
    const node::NodeContext& m_node;
    const HTTPWorkerBreak m_worker_break;
};
