// How a node is asked to stop, and how it stops.
#pragma once

namespace node {
struct NodeContext;
} // namespace node

// Gives the node the options of the process, its warnings and a way to ask for its shutdown. Once in a
// process.
void InitContext(node::NodeContext& node);
bool ShutdownRequested(const node::NodeContext& node);

// From now on SIGINT, SIGTERM and, unless it was ignored, SIGHUP ask for the shutdown of the node. After
// InitContext.
void HandleStopSignals();
// For std::set_new_handler: a node does not go on without memory.
[[noreturn]] void new_handler_terminate();

// Runs the commands of -shutdownnotify, then wakes all who wait: servers, connections, indexes.
void InterruptNode(node::NodeContext& node);
// Stops the node's parts, whichever it has, and writes what they keep. After InterruptNode.
void Shutdown(node::NodeContext& node);
