#pragma once

namespace node {
struct NodeContext;
} // namespace node

// Starts the HTTP server with JSON-RPC and, where it is wanted, REST. On false the log or the user knows why.
bool StartServers(node::NodeContext& node);
