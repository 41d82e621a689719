#pragma once

#include "util/locks.h"

// Guards the block tree, the chainstates and the chain-related state of peers.
//
// Taken after a chainstate's activation lock and before the mempool's.
extern RecursiveMutex cs_main;
