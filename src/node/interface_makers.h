// The node as others see it. The objects must not outlive the context.
#pragma once

#include <memory>

namespace interfaces {
class Chain;
class Mining;
class Node;
} // namespace interfaces
namespace node {
struct NodeContext;
} // namespace node

std::unique_ptr<interfaces::Node> MakeNode(node::NodeContext& context);
std::unique_ptr<interfaces::Chain> MakeChain(node::NodeContext& context);
std::unique_ptr<interfaces::Mining> MakeMining(node::NodeContext& context);
