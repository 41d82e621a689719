// Views of a running node. It must outlive them.
#pragma once

#include "interfaces/chain_interface.h"
#include "node/mining_interface.h"
#include "node/node_interface.h"

#include <memory>

namespace node {
struct NodeContext;
} // namespace node

namespace interfaces {

std::unique_ptr<Node> MakeNode(node::NodeContext& node);
std::unique_ptr<Chain> MakeChain(node::NodeContext& node);
std::unique_ptr<Mining> MakeMining(node::NodeContext& node);

} // namespace interfaces
