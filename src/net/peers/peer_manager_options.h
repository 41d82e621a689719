#pragma once

#include "net/peers/peer_manager.h"

class ArgsManager;

// Leaves what no option names as it is.
void ApplyPeerManagerArgs(const ArgsManager& args, PeerManager::Options& options);
