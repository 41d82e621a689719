// Where a node that knows too few addresses learns of the first ones.
#pragma once

#include "net/message_types.h"
#include "net/peer_address.h"

#include <span>
#include <vector>

// What a node must offer to be a seed, or to be asked for from one.
inline constexpr ServiceFlags SEED_SERVICES = NODE_NETWORK | NODE_WITNESS;

// The addresses that the program itself brings along, from a table as ChainParams::fixedSeeds has it. Throws
// std::ios_base::failure when it is cut short.
std::vector<CAddress> ConvertSeeds(std::span<const unsigned char> table);
