// The table of the blockchain methods, and what several of them share. Failures throw an error object.
#pragma once

#include "json/univalue.h"

#include <cstdint>

class CBlockIndex;
class ChainstateManager;
class RPCCommandTable;
class uint256;

void RegisterBlockchainMethods(RPCCommandTable& table);

// With cs_main held.
CBlockIndex& RequireBlockIndex(ChainstateManager& chainman, const uint256& hash);
// A height of the active chain, or the hash of any known block. Takes cs_main.
const CBlockIndex& ParseHashOrHeight(const UniValue& value, ChainstateManager& chainman);

// How much harder the target of the bits is to meet than that of 0x1d00ffff.
double DifficultyFromBits(uint32_t bits);
