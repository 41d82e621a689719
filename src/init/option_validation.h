#pragma once

#include "filters/block_filter.h"
#include "net/message_types.h"

#include <chrono>
#include <set>

class ArgsManager;

// What the options say, for the rest of the start. Other options go where they are used: the connect timeout,
// the weight of a signature check, the mocked time.
extern std::set<BlockFilterType> g_enabled_block_filters;
extern ServiceFlags g_node_services; // without NODE_NETWORK
extern int g_usable_fds;
extern int g_max_auto_connections;
extern std::chrono::seconds g_peer_connect_timeout;

// Refuses options that do not go together and takes over the ones above. The network must be chosen. On false
// the user knows why.
bool AppInitParameterInteraction(ArgsManager& args);
