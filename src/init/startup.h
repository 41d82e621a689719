// Brings a node to life.
//
// A step that gives false has told the user why; the program interrupts the node then and shuts it down.
#pragma once

class ArgsManager;
namespace interfaces {
struct BlockAndHeaderTipInfo;
} // namespace interfaces
namespace node {
struct NodeContext;
} // namespace node

void ConfigureLoggingFromArgs(const ArgsManager& args);
// Makes the interfaces for wallets and miners.
bool AppInitInterfaces(node::NodeContext& node);
// Everything else, from the log to the network. Returns once the node runs, and fills in where it stands.
bool AppInitMain(node::NodeContext& node, interfaces::BlockAndHeaderTipInfo* tip_info = nullptr);
