#pragma once

namespace node {
struct NodeContext;
} // namespace node

// Gives the node its wallets, unless -disablewallet is set. After its chain interface, before its clients are
// called.
void SetUpWallets(node::NodeContext& node);
