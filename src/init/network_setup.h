// Turns the network options into what the node does with its connections.
#pragma once

#include <cstdint>

class ArgsManager;
namespace node {
struct NodeContext;
} // namespace node

// Sets what holds for the whole process: the user agent, the reachable networks, proxies and addresses of our
// own. On false the user knows why, here and below.
bool ApplyNetworkOptions(const ArgsManager& args);

// Listens and connects. The limit counts bytes a day, 0 for none.
bool StartNetwork(node::NodeContext& node, uint64_t max_outbound_limit);
