// What a node does beside its start, and what it does when something happens later.
#pragma once

#include <filesystem>
#include <vector>

class ArgsManager;
namespace node {
struct NodeContext;
} // namespace node

// On a thread of its own: finishes a reindex, imports the files, then lets the indexes catch up and loads the
// mempool. Gives up as soon as the node stops.
void LoadInBackground(node::NodeContext& node, const std::vector<std::filesystem::path>& import_paths);

// Lets all indexes catch up with the chain. False, after telling the user, when one lacks pruned blocks.
bool StartIndexBackgroundSync(node::NodeContext& node);

// Once all blocks below a snapshot are validated: the node serves them, and the indexes go on above it.
// Without cs_main.
void FollowSnapshotChain(node::NodeContext& node);

// Stops the node before the disk is full.
void CheckDiskSpace(node::NodeContext& node);

// Runs -blocknotify for every new tip from now on.
void NotifyOfNewTips(const ArgsManager& args);
// Runs -startupnotify.
void StartupNotify(const ArgsManager& args);
