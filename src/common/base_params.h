#pragma once

#include "common/chain_type.h"

#include <cstdint>
#include <memory>
#include <string>

class ArgsManager;

// What even the client must know of a network.
struct ChainBaseParams {
    uint16_t rpcPort;
    // The network's folder in the data directory; empty for the main network.
    std::string dataDir;
};

std::unique_ptr<ChainBaseParams> CreateChainBaseParams(ChainType type);

// Selects the network of this process, and with it its section of the configuration file.
void SelectBaseParams(ChainType type);

// Only after SelectBaseParams.
const ChainBaseParams& GetChainBaseParams();

// Registers the options that choose a network and shape the test networks.
void AddChainSelectionOptions(ArgsManager& args);
